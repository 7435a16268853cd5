#pragma once
#include <optional>
#include <string>

#include "core/features/asking.h"
#include "core/model/social/pages.h"

// What is shown of a reader. The page, and the first page of each list of people, are stored.
namespace features {

// A section that fails stays empty and is named in `failed`.
model::ProfilePageData profile_page(const Asking& service, const std::string& handle);
std::optional<model::ProfilePageData> cached_profile_page(service::Account& account, const std::string& handle);

model::Page<model::ProfileSummary> profile_people(const Asking& service, const std::string& handle, bool followers,
                                                  const std::optional<std::string>& cursor);
std::optional<model::Page<model::ProfileSummary>> cached_profile_people(service::Account& account,
                                                                        const std::string& handle, bool followers);

void forget_reader(service::Account& account, const std::string& handle);

}  // namespace features
