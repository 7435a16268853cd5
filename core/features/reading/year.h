#pragma once
#include <cstdint>
#include <optional>

#include "core/base/time.h"
#include "core/features/reading/shelved_works.h"
#include "core/model/reading/year.h"
#include "core/service/account.h"

namespace features {

model::ReadingYear reading_year(const service::Account& account, int year, core::Day today);
// `works` hold those that were finished in the year. Only they are counted by their status.
model::ReadingYear reading_year(const service::Account& account, int year, core::Day today,
                                const std::vector<ReadingEntry>& works);
void set_reading_goal(service::Account& account, int year, std::optional<std::uint32_t> books);

}  // namespace features
