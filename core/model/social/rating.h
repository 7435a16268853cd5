#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/time.h"
#include "core/model/refs.h"

// What a reader says about a work: a rating, in half stars, and on which shelf it stands.
namespace model {

std::string rating_label(std::optional<std::uint8_t> half_stars);  // "4½ stars", "Not rated"
std::uint8_t half_stars_at(double fraction);  // where somebody taps, along five stars; at least one star

std::string finished_label(std::string_view day);  // "Finished 5 March 2024"

// The day on which a book was read, as it is stored, or what is wrong.
std::expected<std::string, std::string_view> check_read_on(std::string_view typed, core::Day today);

}  // namespace model
