#pragma once
#include <optional>
#include <string_view>

#include "core/model/library/format.h"

// The names under which the service keeps book files. Several formats share one.
namespace model {

std::string_view media_type(const std::optional<BookFormat>& format);
std::optional<BookFormat> format_of(std::string_view media_type);  // the first format of that name, in any case

}  // namespace model
