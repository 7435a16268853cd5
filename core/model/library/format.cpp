/*
 * Maps book formats between the service's words, file name endings and the Kind enum. An unknown
 * word is no error: it is kept beside `other`, so json_write gives back what json_read took.
 */
#include "core/model/library/format.h"

#include <algorithm>
#include <iterator>

#include "core/base/ascii.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {
namespace {

constexpr std::string_view words[] = {"epub", "kepub", "mobi", "azw3",  "kfx", "pdf", "cbz",
                                      "txt",  "azw",   "azw4", "topaz", "fb2", "cbr", "djvu"};
// Checks the number of words only; their order must follow Kind by hand, as both from_word and
// word() rely on it.
static_assert(std::size(words) == BookFormat::other);

struct Ending {
  std::string_view text;
  BookFormat::Kind kind;
};
constexpr Ending endings[] = {
    {"epub", BookFormat::epub},  {"kepub.epub", BookFormat::kepub}, {"kepub", BookFormat::kepub},
    {"mobi", BookFormat::mobi},  {"prc", BookFormat::mobi},         {"azw3", BookFormat::azw3},
    {"kfx", BookFormat::kfx},    {"pdf", BookFormat::pdf},          {"cbz", BookFormat::cbz},
    {"txt", BookFormat::txt},    {"azw", BookFormat::azw},          {"azw4", BookFormat::azw4},
    {"azw1", BookFormat::topaz}, {"tpz", BookFormat::topaz},        {"fb2", BookFormat::fb2},
    {"cbr", BookFormat::cbr},    {"djvu", BookFormat::djvu},        {"djv", BookFormat::djvu}};

bool ends_with(std::string_view name, std::string_view ending) {
  // The size test also keeps the index of the dot from going below zero. "epub" alone has no
  // ending.
  if (name.size() <= ending.size() || name[name.size() - ending.size() - 1] != '.') return false;
  return core::is_same_ascii(name.substr(name.size() - ending.size()), ending);
}

}  // namespace

BookFormat BookFormat::from_word(std::string_view word) {
  // A word that is not found gives the index past the last, which is `other`.
  BookFormat format = static_cast<Kind>(std::ranges::find(words, word) - words);
  if (format.kind == other) format.name = word;
  return format;
}

std::optional<BookFormat> BookFormat::from_filename(std::string_view name) {
  const Ending* longest = nullptr;
  for (const Ending& ending : endings) {
    // "a.kepub.epub" ends in "epub" as well as "kepub.epub"; the longer one wins, wherever it
    // stands in the table.
    if (ends_with(name, ending.text) && (!longest || ending.text.size() > longest->text.size())) longest = &ending;
  }
  return longest ? std::optional<BookFormat>(longest->kind) : std::nullopt;
}

// The view of another format's word lives only as long as this object.
std::string_view BookFormat::word() const { return kind == other ? std::string_view(name) : words[kind]; }

bool json_read(json::Reader& reader, BookFormat& to) {
  std::string_view text;
  if (!reader.text(text, "a book format string")) return false;
  to = BookFormat::from_word(text);
  return true;
}

void json_write(json::Writer& writer, const BookFormat& from) { writer.text(from.word()); }

}  // namespace model
