#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/social/imports.h"

// A file of highlights that the service takes in.
namespace model {

inline constexpr std::uint64_t largest_highlight_file = 10 << 20;
std::optional<std::string> highlight_file_issue(std::uint64_t bytes);  // why a file of this size is not sent

inline bool is_finished(const HighlightImport& job) { return job.state != "processing"; }
inline bool has_failed(const HighlightImport& job) { return job.state == "failed"; }
std::string summary(const HighlightImport& job);                   // "3 new, 0 updated, 1 unchanged"
std::vector<std::string> error_lines(const HighlightImport& job);  // the first ten: "line 7: ..."

}  // namespace model
