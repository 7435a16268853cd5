#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/social/history_csv.h"

// What the reader is told about an import of their reading history, and which one is shown.
namespace model {

bool is_active(const ImportSummary& summary);   // running or paused
bool is_running(const ImportSummary& summary);  // or about to
std::uint64_t done_rows(const ImportSummary& summary);
// The first that is active, else the first that has ended within a week and was not undone.
std::optional<ImportSummary> pick_current_import(std::span<const ImportSummary> imports, std::uint64_t now_ms);

bool needs_check(const ImportedRow& row);  // it may have gone on the wrong book
bool can_fix(const ImportedRow& row);

std::string_view import_format_label(ImportFormat format);
std::vector<std::string> left_out_lines(const ImportPreview& preview);
std::string import_headline(const ImportSummary& summary);
std::string import_progress_line(const ImportSummary& summary);
std::optional<std::string> import_paused_text(const ImportSummary& summary);
std::optional<std::string> import_wait_note(const ImportSummary& summary);
std::vector<std::string> import_count_lines(const ImportSummary& summary);
std::string import_row_status(const ImportedRow& row);
std::string import_undone_text(std::uint64_t removed, std::uint64_t kept);

}  // namespace model
