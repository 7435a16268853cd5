#include "core/api_client/imports.h"

#include "core/api_client/addresses.h"

namespace api_client {
namespace {

std::string import_address(const core::Id& import) { return "/v1/social/me/imports/" + import.text(); }

}  // namespace

RequestFor<model::ImportSummary> import_status(const core::Id& import) { return {{.address = import_address(import)}}; }

RequestFor<model::ImportedRowPage> import_rows(const core::Id& import, std::optional<std::uint32_t> limit,
                                               std::optional<model::ImportOutcome> outcome,
                                               const std::optional<std::string>& after) {
  std::optional<std::string> name;
  if (outcome) name = *json::to_value(*outcome).text();
  return {{.address = with_query(page_address(import_address(import) + "/rows", {}, limit),
                                 {{"outcome", name}, {"after", after}})}};
}

}  // namespace api_client
