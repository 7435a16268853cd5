#pragma once
#include <filesystem>
#include <optional>

#include "app/ui/highlights/model.h"
#include "core/model/highlights/import.h"

namespace app {

// Highlights on their way into a file and out of one. Neither waits for the other, nor ends it. Failures go to the
// HighlightsModel.
class HighlightFiles final : public AccountModel {
 public:
  explicit HighlightFiles(LibraryModel&);

  Prop<bool> isExporting{false}, isImporting{false};
  Prop<std::optional<model::HighlightImport>> importStatus{};  // of the running or the last one

  void exportFile(interface::HighlightExportFormat, const std::optional<core::Id>& book);  // then asks where to
  void chooseImport();                                                                     // asks for the file
  void importFile(const std::filesystem::path&);  // in place of one that is still followed
  void cancelImport();                            // what the service has got goes on there

 private:
  void offer(interface::HighlightExportFile);
  template <class T, class F>
  void importStep(core::Call<T>, F next);

  LibraryModel& library_;
  HighlightsModel& highlights_;
  core::Workers files_{core::Workers::Order::as_asked};  // so a file is written also when the program ends
  Job export_, import_;
};

}  // namespace app
