#pragma once
#include <cstdint>
#include <optional>

#include "core/base/time.h"
#include "core/model/reading/year.h"
#include "core/service/account.h"

namespace features {

model::ReadingYear reading_year(const service::Account& account, int year, core::Day today);
void set_reading_goal(service::Account& account, int year, std::optional<std::uint32_t> books);

}  // namespace features
