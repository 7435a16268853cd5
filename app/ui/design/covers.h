#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

// One cover in one size, shared by all views that show it.
struct CoverSlot {
  Prop<Picture> picture{};            // null: there is none yet
  Prop<std::optional<Color>> tint{};  // its mean colour; stays when the picture is let go

  // For the store.
  double decoded = 0, wanted = 0;  // pixels
  int interested = 0;              // views
  std::string path{};
};

// Covers as pictures. They go, oldest first, when those that no view shows pass the budget.
class CoverStore {
 public:
  static constexpr std::size_t budget = 256 << 20;  // bytes

  CoverStore(interface::CoverClient&, view::Decoder&);
  CoverSlot& slot(const core::Id& book, interface::CoverSize);
  // Loads the picture, at least so many pixels high. The function returned ends the interest.
  Action want(const core::Id& book, interface::CoverSize, double pixels);
  std::optional<core::Id> bookOf(const core::Id& work) const;
  void clear();  // when the account goes

 private:
  struct Load;
  interface::CoverClient& client_;
  view::Decoder& decoder_;
  std::map<std::pair<core::Id, interface::CoverSize>, std::unique_ptr<CoverSlot>> slots_;
  core::Feed<interface::CoverReady>::Listening ready_;
  Job job_;
};

extern const Environment<CoverStore*> covers;  // null: placeholders only

// A book's cover, or its placeholder.
struct BookCover {
  std::optional<core::Id> book{}, work{};  // `book` wins
  std::string title;
  std::optional<std::string> author{};
  interface::CoverSize size = interface::CoverSize::thumbnail;
  double width = 120;
  bool showsTitle = true, lifted = false, liftMoves = true;
  View body() const;
  bool operator==(const BookCover&) const = default;
};

}  // namespace app
