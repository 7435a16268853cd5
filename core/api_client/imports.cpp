/*
 * Builds the requests that take an import from its CSV upload through its status, rows and
 * corrections to publishing, undoing or deletion. All addresses grow from one stem, and enums go
 * into queries under their JSON names. The order of these steps is the caller's to keep; nothing
 * here checks it.
 */
#include "core/api_client/imports.h"

#include "core/api_client/addresses.h"

namespace api_client {
namespace {

// Built during static initialisation, so no initialiser in another source file may call these
// functions.
const std::string imports = "/v1/social/me/imports";
std::string import_address(const core::Id& import) { return imports + "/" + import.text(); }

}  // namespace

RequestFor<model::ImportSummary> start_import(std::string csv, model::ImportFormat format, model::Audience audience) {
  std::optional<std::string> layout;
  // The automatic format is expressed by leaving the parameter out; the audience is always sent.
  if (format != model::ImportFormat::auto_) layout = *json::to_value(format).text();
  return {{"POST", with_query(imports, {{"format", layout}, {"audience", *json::to_value(audience).text()}}),
           Body{"text/csv", std::move(csv)}}};
}

// Asks for the first 20 and offers no cursor for more.
RequestFor<model::Page<model::ImportSummary>> latest_imports() { return {{.address = page_address(imports, {}, 20)}}; }

RequestFor<model::ImportSummary> import_status(const core::Id& import) { return {{.address = import_address(import)}}; }

RequestFor<model::ImportedRowPage> import_rows(const core::Id& import, std::optional<std::uint32_t> limit,
                                               std::optional<model::ImportOutcome> outcome,
                                               const std::optional<std::string>& after) {
  std::optional<std::string> name;
  if (outcome) name = *json::to_value(*outcome).text();
  // The rows are paged by "after", so page_address gets no cursor. with_query continues whatever
  // it returns: limit 50 and after=x give "/rows?limit=50&after=x", and without a limit
  // "/rows?after=x".
  return {{.address = with_query(page_address(import_address(import) + "/rows", {}, limit),
                                 {{"outcome", name}, {"after", after}})}};
}

RequestFor<model::ImportedRow> fix_import_row(const core::Id& import, const core::Id& row,
                                              const std::optional<core::Id>& work) {
  // Sends either the chosen work or skip, not both: an absent work means that the row is to be
  // skipped.
  return {{"PUT", import_address(import) + "/rows/" + row.text(),
           json_body(work ? model::FixImportRow{.work_id = work} : model::FixImportRow{.skip = true})}};
}

RequestFor<model::ImportSummary> set_import_audience(const core::Id& import, model::Audience audience) {
  return {{"PATCH", import_address(import), json_body(model::UpdateImport{audience})}};
}

RequestFor<model::ImportSummary> retry_import(const core::Id& import) {
  return {{"POST", import_address(import) + "/retry"}};
}

RequestFor<model::PublishResult> publish_import(const core::Id& import, model::Audience audience) {
  return {{"POST", import_address(import) + "/publish", json_body(model::PublishImport{audience})}};
}

RequestFor<model::UndoneImport> undo_import(const core::Id& import) {
  // Undo and retry are POSTs without a body, so they carry no Content-Type.
  return {{"POST", import_address(import) + "/undo"}};
}

Request delete_import(const core::Id& import) { return {"DELETE", import_address(import)}; }

}  // namespace api_client
