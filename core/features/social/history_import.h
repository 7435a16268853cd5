#pragma once
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/features/asking.h"
#include "core/interface/community.h"
#include "core/model/social/history_csv.h"

// A reading history from another service. The service works it off; this computer only checks the file.
namespace features {

// history_import.cpp
model::ImportFile read_import_file(const std::filesystem::path& path, model::ImportFormat format);
model::ImportSummary start_import(const Asking& service, const std::string& csv, model::ImportFormat format,
                                  model::Audience audience);
std::optional<model::ImportSummary> current_import(const Asking& service);
model::ImportedRowPage import_rows(const Asking& service, const core::Id& import,
                                   std::optional<model::ImportOutcome> outcome,
                                   const std::optional<std::string>& after);
model::ImportSummary retry_import(const Asking& service, const core::Id& import);
interface::ImportUndone undo_import(const Asking& service, const core::Id& import);

// import_follow.cpp: until the import stops running, or for ten minutes; a failed one is thrown. Without `report` no
// rows are read.
model::ImportSummary follow_import(const Asking& service, const core::Id& import, std::optional<std::string> after,
                                   const std::function<void(interface::ImportProgress)>& report);

// ratings_import.cpp: the ratings of another library, as files in the generic layout. Only cancelling is thrown.
struct ImportedRatings {
  std::optional<core::Id> import;
  std::uint64_t added = 0;
  std::optional<model::PublishRateLimited> rate_limit;
  std::optional<std::string> note;  // where the reader must act or wait
};
ImportedRatings import_ratings(const Asking& service, const std::vector<std::string>& files);
// The digests of their files, until an import is undone; then "|" and their imports, of which nobody needs to hear
// again.
inline constexpr std::string_view brought_ratings = "import.ratings";

}  // namespace features
