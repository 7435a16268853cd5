#pragma once
#include <string>
#include <string_view>

#include "core/model/timeline/discover.h"

namespace model {

std::string explain(const BookReason& reason);  // why a book is suggested: "More by Ann Lee"
bool is_suggestion_id(std::string_view id);     // of a suggestion in the feed

}  // namespace model
