/*
 * Moves a book's metadata into an editable form and back, merges two edits of it and checks it
 * before it is stored. The table form_texts carries the four optional texts through these steps by
 * member pointers, while title, authors and series are handled by hand. clean_metadata gathers the
 * issues of the fields instead of stopping at the first, and validate_metadata runs the same
 * checks for the issues alone.
 */
#include "core/model/library/metadata_form.h"

#include <algorithm>
#include <string_view>
#include <tuple>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/json/codec.h"
#include "core/model/library/texts.h"

namespace model {
namespace {

constexpr std::size_t longest_title = 1000, longest_description = 100'000;  // characters
constexpr std::size_t longest_language = 35;
constexpr std::size_t most_authors = 100;
constexpr double highest_series_index = 100'000;

void trim(std::string& text) { text = std::string(core::trim(text)); }
// A text of nothing but blanks becomes no text, so later checks needn't deal with an empty one.
void trim(std::optional<std::string>& text) {
  if (text) trim(*text);
  if (text && text->empty()) text.reset();
}

// Measures the JSON, so quotes and escapes count too: a text within its limit of characters can
// still be too large here.
template <class T>
bool fits(const T& value, std::size_t largest = largest_book_value) {
  return json::encode(value).size() <= largest;
}

bool is_language(const std::string& text) {
  return text.size() <= longest_language &&
         std::ranges::all_of(text, [](char c) { return core::is_digit(c) || core::is_letter(c) || c == '-'; });
}

// YYYY, YYYY-MM or YYYY-MM-DD
bool is_published(const std::string& text) {
  constexpr std::string_view form = "dddd-dd-dd";
  if (text.size() != 4 && text.size() != 7 && text.size() != 10) return false;
  const auto matches = [](char c, char wanted) { return wanted == 'd' ? core::is_digit(c) : c == wanted; };
  if (!std::ranges::equal(text, form.substr(0, text.size()), matches)) return false;
  // Two digits compare as text just as they do as numbers. In "2024-11" the month lies between
  // "01" and "12", and the day passes unasked, as 7 characters end before position 8.
  const auto in_range = [&](std::size_t at, std::string_view last) {
    return text.size() < at || (text.substr(at, 2) >= "01" && text.substr(at, 2) <= last);
  };
  return in_range(5, "12") && in_range(8, "31");
}

// Files and catalogs describe books in HTML. Pages show its paragraphs, so these are what there is to edit.
std::string without_markup(std::string_view description) {
  const bool is_html = description.contains("</") || description.contains("<br");
  return is_html ? core::joined(paragraphs(description), "\n\n") : std::string(description);
}
std::string as_it_is(std::string_view text) { return std::string(text); }

bool is_name(const std::string& text) { return fits(text); }

bool is_description(const std::string& text) {
  return core::length(text) <= longest_description && fits(text, largest_book_description);
}

}  // namespace

constexpr std::array<FormText, 4> form_texts{{
    {"publisher", "Publisher", "", &MetadataInput::publisher, &BookMetadata::publisher, as_it_is, is_name,
     "Publisher is too long."},
    {"published", "Published", "YYYY-MM-DD", &MetadataInput::published, &BookMetadata::published, without_time,
     is_published, "Use YYYY, YYYY-MM or YYYY-MM-DD."},
    {"language", "Language", "e.g. en", &MetadataInput::language, &BookMetadata::language, as_it_is, is_language,
     R"(Use a language tag such as "en" or "pt-BR".)"},
    {"description", "Description", "", &MetadataInput::description, &BookMetadata::description, without_markup,
     is_description, "Description is too long."},
}};
// A member added to MetadataInput breaks the build here until it has a row above, or is handled by
// hand in the functions below and counted in the 4.
static_assert(json::has_members<MetadataInput, std::tuple_size_v<decltype(form_texts)> + 4>,
              "a row for each but title, authors and series");

MetadataInput metadata_input(const BookSummary& book) {
  const BookMetadata& about = book.metadata;
  MetadataInput input{.title = about.title, .authors = author_names(about)};
  if (about.series) input.series = about.series->name, input.series_index = about.series->index;
  for (const FormText& text : form_texts) input.*text.input = (about.*text.own).transform(text.shown);
  return input;
}

BookMetadata book_metadata(MetadataInput input) {
  BookMetadata about{.title = std::move(input.title)};
  for (std::string& name : input.authors) about.authors.push_back({std::move(name), {}});
  // Without a name the number is dropped, as it has no place of its own in the metadata.
  if (input.series) about.series = {*std::move(input.series), input.series_index};
  for (const FormText& text : form_texts) about.*text.own = std::move(input.*text.input);
  return about;
}

// Compares field by field, with the authors as one value: with "A" before and "B" now, a title
// still "A" becomes "B", but one changed to "C" stays.
MetadataInput merged(MetadataInput mine, const MetadataInput& before, const MetadataInput& now) {
  const auto take = [&](auto member) {
    if (mine.*member == before.*member) mine.*member = now.*member;
  };
  take(&MetadataInput::title);
  take(&MetadataInput::authors);
  take(&MetadataInput::series);
  take(&MetadataInput::series_index);
  for (const FormText& text : form_texts) take(text.input);
  return mine;
}

core::Result<MetadataInput> clean_metadata(MetadataInput input, const MetadataInput& shown) {
  std::vector<core::FieldIssue> issues;
  // Hands the result back, so that a check can depend on an earlier one and a field gets no second
  // message for the same mistake.
  const auto expect = [&](bool holds, std::string_view field, const char* message) {
    if (!holds) issues.push_back({std::string(field), message});
    return holds;
  };

  input.title = unwrapped(std::move(input.title));
  trim(input.title);
  if (expect(!input.title.empty(), "title", "Title can't be empty."))
    expect(core::length(input.title) <= longest_title, "title", "Title is too long.");

  std::vector<std::string> authors, seen;
  for (std::string& author : input.authors) {
    trim(author);
    std::string folded = core::lower(author);
    // Names that differ in case alone count as one, and the first spelling stays.
    if (author.empty() || std::ranges::find(seen, folded) != seen.end()) continue;
    seen.push_back(std::move(folded));
    authors.push_back(std::move(author));
    // Stopping at the 101st leaves a list longer than the limit, which keeps the size check below
    // from adding a second issue for the authors.
    if (!expect(authors.size() <= most_authors, "authors", "Too many authors.")) break;
  }
  input.authors = std::move(authors);

  std::vector<Author> records;
  for (const std::string& author : input.authors) records.push_back({author, {}});
  if (input.authors.size() <= most_authors) expect(fits(records), "authors", "These names are too long.");

  trim(input.series);
  expect(!input.series || fits(Series{*input.series, input.series_index}), "series", "Series name is too long.");
  // NaN fails both comparisons and is refused as well.
  if (input.series_index && expect(*input.series_index >= 0 && *input.series_index <= highest_series_index,
                                   "series_index", "Series number must be between 0 and 100000."))
    expect(input.series.has_value(), "series_index", "A series number needs a series name.");

  for (const FormText& text : form_texts) {
    std::optional<std::string>& written = input.*text.input;
    // Compared before trimming, since the shown text may itself have blanks around it and would
    // otherwise no longer match.
    const bool is_same = written == shown.*text.input;
    trim(written);
    expect(is_same || !written || text.is_valid(*written), text.field, text.issue);
  }

  if (!issues.empty()) return std::unexpected(core::CoreError::invalid(std::move(issues)));
  return input;
}

std::vector<core::FieldIssue> validate_metadata(const MetadataInput& input, const MetadataInput& shown) {
  auto clean = clean_metadata(input, shown);
  return clean ? std::vector<core::FieldIssue>() : std::move(clean.error().issues);
}

}  // namespace model
