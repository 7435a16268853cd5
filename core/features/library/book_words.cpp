/*
 * Judges whether passages fit a book by ticking their distinct words off against its text, page by
 * page. The answer leans towards yes: too few words, a book or file that isn't cached, a short
 * text or a failure to read give true, and false needs a long text in which fewer than half of the
 * words turned up.
 */
#include "core/features/library/book_words.h"

#include <set>
#include <string>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/text.h"
#include "core/features/library/files.h"
#include "core/features/library/library.h"
#include "core/features/reader/anchor.h"
#include "core/features/reader/epub_file.h"

namespace features {
namespace {

constexpr formats::Limit page_size{"content document size", 32 << 20};
constexpr std::size_t least_words = 12, least_text = 10'000;  // a picture book has no words to compare

// In small letters, without the shortest. Each sign of a script that has no spaces counts as a word.
template <class See>
void each_word(const std::string& text, const See& see) {
  // The views handed to see point into this lowered copy, so a word that is to be kept must be
  // copied.
  const std::string small = core::lower(text);
  std::size_t begin = 0, at = 0;
  const auto end_at = [&](std::size_t end) {
    // Counted in bytes, not characters: "the" has 3 and is dropped, "été" has 5 in UTF-8 and
    // passes.
    if (end - begin >= 4) see(std::string_view(small).substr(begin, end - begin));
  };
  while (at < small.size()) {
    const std::size_t before = at;
    const char32_t c = core::next_character(small, at);
    const bool is_sign = c >= 0x3040 && c < 0xFF00;
    const bool is_letter = c < 0x80 ? core::is_letter(small[before]) : c >= 0xC0 && !(c >= 0x2000 && c < 0x3040);
    if (is_letter && !is_sign) continue;
    end_at(before);
    if (is_sign) see(std::string_view(small).substr(before, at - before));
    begin = at;
  }
  end_at(at);
}

}  // namespace

bool may_be_from(service::Account& account, const core::Id& id, std::string_view passages, const core::Stop& stop) try {
  std::set<std::string, std::less<>> missing;
  each_word(std::string(passages), [&](std::string_view word) { missing.emplace(word); });
  const std::size_t half = missing.size() / 2;  // the other language has the names, and a few words more
  const auto book = missing.size() < least_words ? std::nullopt : account.cache->book(id);
  if (!book) return true;
  auto file = cached_reading_copy(account, *book);
  if (!file) file = cached_file(account, id);
  if (!file) return true;

  const EpubFile epub(*file);
  std::size_t read = 0;
  for (const model::SpineEntry& page : epub.publication().spine()) {
    core::check(stop);
    const auto entry = epub.archive().find(page.href);
    if (!entry) continue;
    const std::string text = xhtml_text(convert::decode_text(epub.archive().read(*entry, page_size)));
    read += text.size();
    each_word(text, [&](std::string_view word) {
      if (const auto found = missing.find(word); found != missing.end()) missing.erase(found);
    });
    // Of 13 distinct words half is 6, so the seventh one found settles it and the remaining pages
    // aren't read.
    if (missing.size() <= half) return true;
  }
  return read < least_text;
} catch (const core::Failure& failure) {
  // Cancelling must reach the caller; any other core::Failure leaves the question open, which
  // counts as yes.
  if (failure.error().is_cancelled()) throw;
  return true;
}

}  // namespace features
