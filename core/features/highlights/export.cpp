/*
 * Asks the service for an export of the highlights and hands on its bytes with a content type and
 * a file name made here. The name comes from the book's title in the cache, and the extension from
 * the format asked for or, when the answer is a zip archive, from that.
 */
#include "core/features/highlights/export.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/api_client/addresses.h"
#include "core/base/enumeration.h"
#include "core/base/text.h"
#include "core/features/invalid.h"

namespace features {
namespace {

constexpr std::size_t longest_name = 80;  // characters

std::string file_name(std::string_view title) {
  std::string name;
  for (std::size_t at = 0; at < title.size();) {
    // next_character moves `at` on, so the loop has no step of its own. "A/B: C" becomes "A_B_ C".
    const char32_t character = core::next_character(title, at);
    core::append(name, core::is_word_character(character) || std::u32string_view(U" -_.,'").contains(character)
                           ? character
                           : U'_');
  }
  const std::string_view trimmed = core::trim(name);
  // Dots go from both ends: in "..ab." `begin` is 2 and the last other character is at 3, so 3 + 1
  // - 2 = 2 characters stay. A title that is empty or all dots gets the fixed name.
  const std::size_t begin = trimmed.find_first_not_of('.');
  if (begin == trimmed.npos) return "Highlights";
  return std::string(core::cut(trimmed.substr(begin, trimmed.find_last_not_of('.') + 1 - begin), longest_name));
}

std::string content_type(const net::Headers& headers) {
  const std::string* type = headers.find("Content-Type");
  // Tabs and printable ASCII pass. A missing header, or one with any other character, gives the
  // general type instead.
  const bool is_good = type && std::ranges::all_of(*type, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
  return is_good ? *type : "application/octet-stream";
}

}  // namespace

interface::HighlightExportFile export_highlights(const Context& context, interface::HighlightExportFormat format,
                                                 const std::optional<core::Id>& book, const core::Stop& stop) {
  // The name that the service knows each format by, and its files' extension.
  constexpr std::pair<const char*, const char*> formats[] = {{"markdown", "md"}, {"csv", "csv"}, {"json", "json"}};
  const auto& [name, extension] = core::row_of(formats, format);
  if (book && !*book) throw invalid("book_id", "Not a book id.");

  const auto account = context.core.session.account(stop);
  std::optional<model::BookSummary> known;
  try {
    if (book) known = account->cache->book(*book);
  } catch (const core::Failure&) {}  // only the file's name is lost
  api_client::Answer answer = context.service_for(*account).send(
      Errors::plain,
      {.address =
           api_client::with_query("/v1/highlights/export",
                                  {{"format", name}, {"book_id", book ? std::optional(book->text()) : std::nullopt}})},
      stop);
  std::string type = content_type(answer.headers);
  // Parameters after a semicolon don't count. This has to be known before `type` is moved into the
  // result.
  const bool is_zip = core::trim(std::string_view(type).substr(0, type.find(';'))) == "application/zip";
  return {file_name(known ? known->metadata.title : "") + "." + (is_zip ? "zip" : extension), std::move(type),
          std::move(answer.body)};
}

}  // namespace features
