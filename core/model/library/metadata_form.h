#pragma once
#include <array>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/library/book.h"

namespace model {

// Bytes that an edit of a book may have, as JSON: of its description, and of any other field.
inline constexpr std::size_t largest_book_description = 262'144, largest_book_value = 16'384;

// What the user may write about a book, as it stands in the form.
struct MetadataInput {
  std::string title;
  std::vector<std::string> authors;
  std::optional<std::string> series;
  std::optional<double> series_index;
  std::optional<std::string> description, language, publisher, published;
  bool operator==(const MetadataInput&) const = default;
};

// One of its texts that may be left empty.
struct FormText {
  std::string_view field;  // by this name issues tell of it
  const char *label, *hint;
  std::optional<std::string> MetadataInput::* input;
  std::optional<std::string> BookMetadata::* own;
  std::string (*shown)(std::string_view);  // as there is to edit it
  bool (*is_valid)(const std::string&);
  const char* issue;  // of one that isn't
};
extern const std::array<FormText, 4> form_texts;  // in the order of the form

MetadataInput metadata_input(const BookSummary& book);
BookMetadata book_metadata(MetadataInput input);  // all that the form says

// What is still in `mine` as it was `before` takes the value that it has `now`.
MetadataInput merged(MetadataInput mine, const MetadataInput& before, const MetadataInput& now);

// The form as it is stored: trimmed, without empty texts and repeated authors. Else the issues, by field.
// Files write dates and languages as they like: one that is still as in `shown`, the form at first, passes.
core::Result<MetadataInput> clean_metadata(MetadataInput input, const MetadataInput& shown = {});
std::vector<core::FieldIssue> validate_metadata(const MetadataInput& input, const MetadataInput& shown = {});

}  // namespace model
