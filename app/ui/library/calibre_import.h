#pragma once
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "app/ui/library/model.h"
#include "core/interface/calibre.h"

namespace app {

// Brings a library of calibre into this one, one import at a time. Only where there is a calibre client.
class CalibreImportModel final : public AccountModel {
 public:
  explicit CalibreImportModel(LibraryModel&);

  using Stopped = std::monostate;
  // While it runs, its last progress; then its report, or why it ended early.
  using Outcome = std::variant<interface::CalibreProgress, interface::CalibreImportReport, core::CoreError, Stopped>;
  Prop<std::string> libraryName{};
  Prop<std::optional<Outcome>> state{};  // nothing: before the first import, and after `dismiss`

  bool isRunning() const;
  double fraction() const;
  std::string summary() const;

  // The library that calibre's settings name, else one that the reader chooses, with the columns that it suggests. They
  // are asked also when that one has no new books, or only such as couldn't be added, since they may have another.
  void importFromCalibre();
  void start(const std::string& path, const model::CalibreReadColumns&, bool ratings);  // unless one runs
  void cancel();
  void stop() override { cancel(); }
  void dismiss();  // once it has ended

  // `chosen` is not called when the reader cancels or has signed out; what it captures must last as the account does.
  void chooseFolder(std::function<void(const std::string& path)> chosen,
                    const std::string& title = "Choose the folder of your calibre library. Nothing in it is changed.");

 private:
  void begin(const std::string& path);
  void read(const std::string& path, bool isWanted);  // also when it has no new books

  LibraryModel& library_;
  interface::CalibreClient& client_;
  Timer refresh_;                               // of the list, now and then
  std::map<std::string, std::size_t> refused_;  // books, by libraries whose last import added none
  Job job_;
};

struct CalibreImportBar {  // below the sidebar; nothing while there is no import
  CalibreImportModel& model;
  State<bool> showsFailures{false};
  View body() const;
};

}  // namespace app
