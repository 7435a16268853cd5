#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/social/markdown.h"
#include "core/model/social/reviews.h"

// The rule of each field that holds a text for others. The service applies the same.
namespace model {

inline constexpr std::size_t longest_comment = 2000, longest_note = 1000;  // in characters
inline constexpr std::size_t longest_progress_note = 280;                  // in letters as readers see them

Checked<> check_text(std::string_view text, std::string_view field, std::size_t limit, bool may_be_empty);
Checked<> validate_list_title(std::string_view text);
Checked<> validate_list_description(std::string_view text);
Checked<> validate_list_note(std::string_view text);
Checked<> validate_note(std::string_view text);  // of a report; may be empty

struct ValidComment {
  std::string body;
  std::vector<std::string> mentions;
};
Checked<ValidComment> validate_comment(std::string_view body);

struct ValidReviewBody {
  std::string body;
  Document document;
};
Checked<ValidReviewBody> validate_review_body(std::string_view body);

// What goes with an announced reading status. A blank one is none.
Checked<std::optional<std::string>> validate_progress_note(const std::optional<std::string>& note, bool announce);

// One line of at most 280 characters, spoilers hidden. None of a review that is a spoiler as a whole, nor of one that
// breaks the markup, whose spoilers cannot be told.
std::optional<std::string> review_excerpt(std::string_view body, bool spoiler);

std::string etag(const Review& review);  // of this version, for "If-Match"

}  // namespace model
