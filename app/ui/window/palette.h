#pragma once
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/library/model.h"

namespace app {

struct PaletteCommand {
  std::string id, title;
  const char* symbol;
  Action run;
};

// What is typed into the command palette, and the books that it finds. Both are forgotten when it closes.
class Palette final : public AccountModel {
 public:
  explicit Palette(LibraryModel&);
  static constexpr std::uint32_t mostBooks = 8;

  Prop<bool> shown{false};
  Prop<std::string> text{};
  Prop<std::vector<model::BookSummary>> books{};  // of an earlier text while the search runs
  Prop<std::string> answered{};                   // what they were found by
  Prop<std::size_t> chosen{0};                    // the row that Return takes

  void run(Action command);        // after closing
  void whenAnswered(Action take);  // once the search for the present text has ended, so perhaps at once

 private:
  void search();
  bool isSearching() const;

  LibraryModel& library_;
  Action waiting_;
  Job job_;
};

// A sheet.
struct CommandPalette {
  LibraryModel& library;
  View body() const;
};

}  // namespace app
