#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/highlights/place.h"
#include "core/model/social/content.h"

// A passage of a book that a reader shares. Its limits count letters as readers see them (core::grapheme_count).
namespace model {

std::string normalize_quote(std::string_view text);
Checked<> validate_quote_text(std::string_view text, std::size_t limit);
Checked<std::optional<ValidReviewBody>> validate_quote_comment(std::string_view text);  // a blank one is none
Checked<std::optional<std::string>> validate_quote_location(std::string_view text);     // the same

std::uint32_t clamp_quote_cap(std::optional<std::uint32_t> limit);  // of the service's policy: 50 to 2000, or 600

struct FittedQuote {
  std::string text;
  bool clipped = false;
  bool operator==(const FittedQuote&) const = default;
};
FittedQuote fit_quote(std::string_view text, std::size_t limit);

// "— A Long Road, Ann Lee (Page 1)"
std::string quote_attribution(std::string_view title, const std::vector<std::string>& authors,
                              const std::optional<std::string>& location);
std::optional<std::string> quote_location_label(const Location& location);  // of a highlight, if it may be sent

}  // namespace model
