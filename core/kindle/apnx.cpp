/*
 * Builds the page file for a MOBI book from the book's bytes. mobi_facts reads name, identifiers,
 * text length and format from record 0; offsets_for finds where pages begin by the method asked
 * for, and falls back on fixed slices when that yields none; for_book puts two JSON headers and
 * the offsets into one big-endian file. Offsets count bytes of the unpacked text, markup included.
 * The number of pages has to fit into 16 bits, as the file stores it so.
 */
#include "core/kindle/apnx.h"

#include <algorithm>
#include <array>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/devices/error.h"
#include "core/formats/mobi.h"
#include "core/formats/palm_db.h"
#include "core/formats/palmdoc.h"
#include "core/formats/text.h"
#include "core/json/value.h"
#include "core/kindle/model.h"

namespace kindle::apnx {
namespace {

using formats::ByteView;
using Offsets = std::vector<std::uint32_t>;

constexpr std::uint32_t fast_page = 2300, most_pages = 65'535;
constexpr std::size_t line_length = 70, lines_a_page = 32;

// The table of records begins at byte 78 and has 8 bytes for each, the start first, so record 0
// ends where the number at 86 says. The last record ends with the book. An end beyond the book is
// cut to its size, so record 0 can be had from the head of a file. An index past the last is
// treated as the last, so callers must check it.
std::optional<ByteView> record(ByteView book, std::uint64_t index) {
  const bool is_last = index + 1 >= book.u16be(76).value_or(0);
  const auto start = book.u32be(78 + 8 * index), next = book.u32be(86 + 8 * index);
  if (!start || (!is_last && !next)) return {};
  return book.slice(*start, is_last ? book.size() : std::min<std::uint64_t>(*next, book.size()));
}

std::optional<std::string> exth_value(ByteView header, std::uint32_t type) {
  // The length at 20 leaves out the 16 bytes that stand before the header: with a length of 232
  // the block begins at 248.
  const std::uint64_t block = 16 + std::uint64_t{header.u32be(20).value_or(0)};
  if (!(header[131] & 0x40) || !header.has(block, "EXTH")) return {};
  std::uint64_t at = block + 12;
  for (std::uint32_t left = header.u32be(block + 8).value_or(0); left > 0; --left) {
    const std::uint32_t length = header.u32be(at + 4).value_or(0);
    // An entry's length includes the 8 bytes of its type and length. A smaller one is damage, and
    // 0 would read the same entry again until `left` runs out.
    if (length < 8) break;
    if (header.u32be(at) == type) {
      const auto value = header.slice(at + 8, at + length);
      return value && !value->empty() ? std::optional(formats::decode_utf8(*value)) : std::nullopt;
    }
    at += length;
  }
  return {};
}

// Letters, digits, blanks and hyphens stay, a run of other bytes makes one underscore, and the
// zero bytes that fill up the name are dropped. "A: B/C" becomes "A_ B_C".
std::string sanitise_acr(std::string_view name) {
  std::string acr;
  for (const char c : name) {
    if (core::is_letter(c) || core::is_digit(c) || c == ' ' || c == '-')
      acr += c;
    else if (c != '\0' && !acr.ends_with('_'))
      acr += '_';
  }
  return acr;
}

MobiFacts facts_of(ByteView book) {
  auto facts = mobi_facts(book);
  if (!facts) throw ApnxError("not a MOBI file");
  // The length from record 0 stands unless text_lengths finds one for the KF8 text.
  if (facts->kf8)
    devices::attempt([&] { facts->text_length = formats::mobi::text_lengths(book).kf8.value_or(facts->text_length); });
  return *std::move(facts);
}

// As much as can be read: none of a protected book, or of one with another compression.
std::string text_of(ByteView book, std::uint32_t length) {
  // Callers have been through facts_of with the same book, so record 0 is there.
  const ByteView header = *record(book, 0);
  const std::uint16_t compression = *header.u16be(0);
  if (header.u16be(12) != 0 || (compression != 1 && compression != 2)) return "";
  // The flags are the two bytes at 242, which a header length of 228 just covers: 16 + 228 is 244.
  const bool has_flags = header.u32be(20).value_or(0) >= 228;
  const std::uint16_t trailing = has_flags ? header.u16be(242).value_or(0) : 0;
  std::string text;
  // i is held below the book's number of records too, because record() would take a later index
  // for the last one. Unpacking ends once `length` is reached.
  for (std::uint64_t i = 1; i <= *header.u16be(8) && i < *book.u16be(76) && text.size() < length; ++i) {
    const auto stored = record(book, i);
    if (!stored) break;
    const ByteView packed = formats::mobi::strip_trailing_entries(*stored, trailing);
    text += compression == 1 ? std::string(packed.text()) : formats::palmdoc::decompress_start(packed);
  }
  text.resize(std::min<std::size_t>(text.size(), length));
  return text;
}

std::size_t end_of_tag(std::string_view text, std::size_t start) {
  // A tag that is never closed takes the rest of the text.
  const std::size_t close = text.find('>', start);
  return close == text.npos ? text.size() : close + 1;
}

bool ends_line(std::string_view tag) {
  constexpr std::array blocks{"p",  "div", "h1",         "h2",  "h3",    "h4", "h5", "h6", "li",
                              "dt", "dd",  "blockquote", "pre", "table", "tr", "hr", "br"};
  // The tag must begin with "<". What is left up to a blank, slash or ">" is its name: "</P>"
  // gives "p" and "<br/>" gives "br".
  tag.remove_prefix(tag.starts_with("</") ? 2 : 1);
  return std::ranges::count(blocks, core::lower_ascii(tag.substr(0, tag.find_first_of("\t\n\r />"))));
}

// Sets the text in lines as a small screen would.
Offsets by_lines(std::string_view text, bool is_utf8) {
  Offsets pages;
  std::size_t lines = 0, characters = 0;  // on the open line; none: it is closed
  bool has_blank = false;
  for (std::size_t at = 0, next = 0; at < text.size(); at = next) {
    const char c = text[at];
    next = at + 1;
    if (std::string_view("\t\n\r ").contains(c)) {
      // A blank is noted, not counted, so that a run of them takes one place, and those at the
      // start of a line none.
      has_blank = characters > 0;
    } else if (c == '<') {
      next = end_of_tag(text, at);
      if (ends_line(text.substr(at, next - at))) characters = 0, has_blank = false;
    } else {
      // The blank takes its place once something visible follows. On a full line of 70 it becomes
      // the line break, and the 0 opens a new line below.
      if (std::exchange(has_blank, false)) characters = characters < line_length ? characters + 1 : 0;
      // The later bytes of a UTF-8 character take no place, and so no page begins inside of one.
      if (is_utf8 && (c & 0xC0) == 0x80) continue;
      if (characters == 0 || characters == line_length) {
        if (lines++ % lines_a_page == 0) pages.push_back(pages.empty() ? 0 : at);
        characters = 0;
      }
      ++characters;
      // An entity counts as one character if its semicolon is among the next 9 bytes; otherwise
      // the ampersand stands for itself.
      if (const std::size_t end = c == '&' ? text.substr(next, 9).find(';') : text.npos; end != text.npos)
        next += end + 1;
    }
  }
  return pages;
}

Offsets by_breaks(std::string_view text) {
  Offsets pages;
  for (std::size_t at = 0, end = 0; (at = text.find('<', end)) != text.npos;) {
    end = end_of_tag(text, at);
    if (!core::lower_ascii(text.substr(at, end - at)).contains("pagebreak")) continue;
    // The text before the first break is a page too, while a break at the very end opens none.
    // "abc", a break tag of 16 bytes and "def" give 0 and 19.
    if (pages.empty()) pages.push_back(0);
    if (end < text.size()) pages.push_back(end);
  }
  return pages;
}

void check_count(std::uint64_t pages) {
  if (pages > most_pages) throw ApnxError("too many pages (" + std::to_string(pages) + "; max 65535)");
}

Offsets slices(std::uint64_t length, std::uint64_t size, std::uint64_t at_most) {
  // Rounded up: 5,000 bytes in slices of 2,300 begin at 0, 2300 and 4600. `at_most` leaves the
  // remainder to the last page: 10 bytes on 3 pages have size 3, which would else make a fourth
  // page. `size` must not be 0.
  const std::uint64_t count = std::min(at_most, (length + size - 1) / size);
  check_count(count);
  Offsets pages;
  for (std::uint64_t page = 0; page < count; ++page) pages.push_back(page * size);
  return pages;
}

// A Kindle wants the members in this order.
std::string object_of(const std::vector<std::pair<std::string_view, std::string>>& members) {
  std::string text;
  for (const auto& [key, value] : members)
    text += (text.empty() ? "{\"" : ",\"") + std::string(key) + "\":" + json::encode(json::Value(value));
  return text + "}";
}

}  // namespace

std::optional<MobiFacts> mobi_facts(ByteView book) {
  const auto header = book.has(60, "BOOKMOBI") ? record(book, 0) : std::nullopt;
  if (!header || header->size() < 14) return {};
  return MobiFacts{.acr = sanitise_acr(book.first(32).text()),
                   .asin = exth_value(*header, formats::mobi::exth::asin),
                   .cde_type = exth_value(*header, formats::mobi::exth::content_type),
                   .text_length = *header->u32be(4),
                   .kf8 = header->u32be(104) == 8u,
                   .utf8 = header->u32be(28) == formats::mobi::utf8};
}

bool applies_to(std::string_view file_name) {
  return std::ranges::count(std::array{"azw", "azw3", "mobi", "prc"}, extension_of(file_name));
}

Offsets offsets_for(ByteView book, PageMethod method) {
  const MobiFacts facts = facts_of(book);
  const std::uint32_t length = facts.text_length;
  if (length == 0) throw ApnxError("no pages");
  Offsets pages;
  // A count of 0 would divide by zero, and one above the length would make slices of 0 bytes. Both
  // leave `pages` empty and so end with the fast method.
  if (method.kind == PageMethod::count && method.pages >= 1 && method.pages <= length)
    pages = slices(length, length / method.pages, method.pages);
  if (method.kind == PageMethod::lines) pages = by_lines(text_of(book, length), facts.utf8);
  if (method.kind == PageMethod::pagebreak) pages = by_breaks(text_of(book, length));
  check_count(pages.size());
  return pages.empty() ? slices(length, fast_page, length) : pages;
}

std::string for_book(ByteView book, PageMethod method) {
  const MobiFacts facts = facts_of(book);
  const Offsets pages = offsets_for(book, method);
  const std::string asin = facts.asin.value_or("");

  std::vector<std::pair<std::string_view, std::string>> members{
      {"contentGuid", core::hex(core::blake3(book.text())).substr(0, 8)},
      {"asin", asin},
      {"cdeType", facts.cde_type.value_or("EBOK")}};
  if (facts.kf8) members.emplace_back("format", "MOBI_8");
  members.emplace_back("fileRevisionId", "1");
  if (facts.kf8) members.emplace_back("acr", facts.acr);
  // From the first page on, Arabic numbers that begin with 1.
  const std::string header = object_of(members), page_header = object_of({{"asin", asin}, {"pageMap", "(1,a,1)"}});
  // The lengths are written below in 16 and 32 bits.
  if (page_header.size() > UINT16_MAX || header.size() > UINT32_MAX) throw ApnxError("header too long");

  constexpr std::size_t magic = 0x0001'0001, offset_bits = 32;
  std::string file;
  // The second number is where the second part begins: behind three numbers of 4 bytes and the
  // header.
  for (const std::size_t number : {magic, 12 + header.size(), header.size()}) formats::append_u32be(file, number);
  file += header;
  // offset_bits has to agree with the width in which the offsets are appended below.
  for (const std::size_t number : {std::size_t{1}, page_header.size(), pages.size(), offset_bits})
    formats::append_u16be(file, number);
  file += page_header;
  for (const std::uint32_t offset : pages) formats::append_u32be(file, offset);
  return file;
}

}  // namespace kindle::apnx
