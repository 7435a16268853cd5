#pragma once
#include <string>
#include <string_view>

// JPEG files, drawn here. The same name always gives the same picture.
namespace local::sample {

std::string cover(std::string_view title);    // 400 x 600
std::string portrait(std::string_view name);  // a silhouette

}  // namespace local::sample
