/*
 * Turns the raw metadata of a book into what a page or a list shows, and titles into keys that can
 * be compared. facts() gathers the short lines about a book from the helpers for dates, languages,
 * formats and identifiers. paragraphs() sends a description through without_tags(), then
 * with_entities_read(), and cuts the result at empty lines. Besides constant tables nothing is
 * kept between calls, so the functions can be called in any order.
 */
#include "core/model/library/texts.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <ranges>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/html_entity.h"
#include "core/base/ids.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/sync/stamp.h"

namespace model {
namespace {

using Table = std::pair<std::string_view, std::string_view>;

// Compares exactly, so callers bring the key into the form of the table first. The view that it
// returns is of the table's text, which here is always a literal and so outlives the table.
template <std::size_t count>
std::optional<std::string_view> look_up(const Table (&table)[count], std::string_view key) {
  for (const auto& [known, text] : table)
    if (known == key) return text;
  return {};
}

// Both two-letter and three-letter codes lead to one name, and some languages have two of the
// latter, as "fre" and "fra". language_words() finds the codes that belong together by that name,
// so it must be spelled the same in each entry.
constexpr Table languages[] = {
    {"en", "English"},   {"eng", "English"}, {"fr", "French"},     {"fre", "French"},     {"fra", "French"},
    {"de", "German"},    {"ger", "German"},  {"deu", "German"},    {"es", "Spanish"},     {"spa", "Spanish"},
    {"it", "Italian"},   {"ita", "Italian"}, {"pt", "Portuguese"}, {"por", "Portuguese"}, {"nl", "Dutch"},
    {"dut", "Dutch"},    {"nld", "Dutch"},   {"ru", "Russian"},    {"rus", "Russian"},    {"ja", "Japanese"},
    {"jpn", "Japanese"}, {"zh", "Chinese"},  {"chi", "Chinese"},   {"zho", "Chinese"},    {"ko", "Korean"},
    {"kor", "Korean"},   {"sv", "Swedish"},  {"swe", "Swedish"},   {"pl", "Polish"},      {"pol", "Polish"},
    {"la", "Latin"},     {"lat", "Latin"},   {"el", "Greek"},      {"gre", "Greek"},      {"ell", "Greek"},
};

// Text without its tags, its lines ending with "\n". Tags that begin or end a block leave an empty line, scripts and
// styles nothing at all.
std::string without_tags(std::string_view html) {
  constexpr std::string_view blocks[] = {"p",  "br", "li", "ul", "ol",  "h1",         "h2",     "h3",
                                         "h4", "h5", "h6", "tr", "div", "blockquote", "section"};
  // Only ASCII letters change, so a position in this copy is the same position in html.
  const std::string lower = core::lower_ascii(html);
  const std::size_t last_end = html.rfind('>');
  std::string text;
  for (std::size_t at = 0; at < html.size();) {
    // A "<" counts as a tag only before a letter, "!" or "/" and with a ">" further on, so "a < b"
    // stays as text. This also makes sure that the search for the end below finds one.
    const bool is_tag = html[at] == '<' && last_end != html.npos && at + 1 < last_end &&
                        (core::is_letter(html[at + 1]) || html[at + 1] == '!' || html[at + 1] == '/');
    if (!is_tag) {
      // Drops the "\r" so that two Windows line ends become "\n\n", the mark at which paragraphs()
      // cuts.
      if (html.substr(at, 2) == "\r\n") ++at;
      text += html[at++];
      continue;
    }
    std::size_t end = html.find('>', at);
    // Skips the "/" of a closing tag, so "</p>" gives the name "p" and leaves an empty line just
    // as "<p>" does. The name cannot run past the ">", which is neither letter nor digit.
    const std::size_t name_at = std::min(html.find_first_not_of('/', at + 1), end);
    std::size_t name_end = name_at;
    while (core::is_letter(html[name_end]) || core::is_digit(html[name_end])) ++name_end;
    const std::string name = lower.substr(name_at, name_end - name_at);
    if (std::ranges::find(blocks, name) != std::end(blocks)) text += "\n\n";
    // Only an opening tag has its name right after the "<". For it the end moves to the ">" of the
    // closing tag, so what lies between is skipped. Without a closing tag the rest of the text is
    // dropped.
    if (name_at == at + 1 && (name == "script" || name == "style")) {
      end = html.find('>', std::min(lower.find("</" + name, end), html.size()));
      if (end == html.npos) break;
    }
    at = end + 1;
  }
  return text;
}

// Takes what stands between "&" and ";". Both "#8217" and "#x2019" give the same curly apostrophe.
std::optional<char32_t> entity(std::string_view name) {
  if (!name.starts_with('#')) return name == "apos" ? '\'' : core::html_entity(name);
  name.remove_prefix(1);
  const bool is_hex = name.starts_with('x') || name.starts_with('X');
  if (is_hex) name.remove_prefix(1);
  const auto number = core::read_number<std::uint32_t>(name, is_hex ? 16 : 10);
  // Beyond 0x10FFFF there is no Unicode character, and 0xD800 to 0xDFFF are surrogates, which
  // UTF-8 may not hold. Such a number gives nothing, and the caller leaves the text as written.
  const bool is_character = number && *number <= 0x10FFFF && !(*number >= 0xD800 && *number <= 0xDFFF);
  return is_character ? std::optional<char32_t>(*number) : std::nullopt;
}

}  // namespace

std::vector<std::string> author_names(const BookMetadata& book) {
  std::vector<std::string> names;
  for (const Author& author : book.authors) names.push_back(author.name);
  return names;
}

// Goes through the text once and does not read its own result again: "&amp;lt;" becomes "&lt;",
// not "<".
std::string with_entities_read(std::string_view text) {
  // The most bytes a name may have between "&" and ";". It keeps a lone "&" from searching the
  // whole text for a distant ";".
  constexpr std::size_t longest = 10;
  std::string read;
  for (std::size_t at = 0; at < text.size();) {
    if (text[at] == '&') {
      const std::size_t length = text.substr(at + 1, longest + 1).find(';');
      const auto character = length == text.npos ? std::nullopt : entity(text.substr(at + 1, length));
      if (character) {
        core::append(read, *character);
        // Steps over the name and both signs around it: for "&amp;" the length is 3 and the step
        // 5.
        at += length + 2;
        continue;
      }
    }
    read += text[at++];
  }
  return read;
}

std::string unwrapped(std::string title) { return title.contains('\n') ? core::collapse(title) : std::move(title); }

std::string series_label(const Series& series) {
  return series.index ? series.name + " #" + core::number_text(*series.index) : series.name;
}

// A negative or infinite number, or one that is none, leaves just the name. 0 is shown, as "Book
// 0".
std::string series_line(const Series& series) {
  const bool has_number = series.index && std::isfinite(*series.index) && *series.index >= 0;
  return has_number ? series.name + " · Book " + core::number_text(*series.index) : series.name;
}

// Cuts the title, splits it into runs of word characters, then joins these in lower case with
// single spaces: "The River: A Novel" gives "river".
std::string title_key(std::string_view title) {
  std::vector<std::string> words;
  bool is_inside = false;
  title = title.substr(0, title.find_first_of("(:["));
  for (std::size_t at = 0; at < title.size();) {
    const char32_t character = core::next_character(title, at);
    const bool was_inside = std::exchange(is_inside, core::is_word_character(character));
    if (!is_inside) continue;
    if (!was_inside) words.emplace_back();
    core::append(words.back(), character);
  }
  std::string key;
  for (std::string& word : words) {
    word = core::lower(word);
    const bool is_article = word == "a" || word == "an" || word == "the";
    // Only a first article goes, and only if a word follows, so a book called "A" keeps the key
    // "a".
    if (&word == &words.front() && is_article && words.size() > 1) continue;
    key.append(key.empty() ? "" : " ").append(word);
  }
  return key;
}

// Without the check for an empty key, any two titles made of signs alone would be the same.
bool is_same_title(std::string_view one, std::string_view other) {
  const std::string key = title_key(one);
  return !key.empty() && key == title_key(other);
}

std::string_view protection_note(std::string_view protection) {
  constexpr Table notes[] = {
      {"kobo_store", "Store book — read it on your Kobo."},
      {"kindle_store", "Store book — read it on your Kindle."},
      {"adobe", "Copy-protected book — read it in an app or reader authorised for it."},
  };
  return look_up(notes, protection).value_or("Copy-protected book — read it on the device it came from.");
}

std::optional<std::string_view> protection_note(const BookDocument& book) {
  if (!book.protection) return {};
  return protection_note(*book.protection);
}

std::string format_label(std::string_view media_type) {
  constexpr Table labels[] = {
      {"text/plain", "Plain text"},
      {"application/pdf", "PDF"},
      {"application/x-cbz", "CBZ"},
      {"application/vnd.comicbook+zip", "CBZ"},
      {"application/vnd.comicbook-rar", "CBR"},
      {"application/x-cbr", "CBR"},
      {"application/x-fictionbook+xml", "FB2"},
      {"image/vnd.djvu", "DJVU"},
      {"application/epub+zip", "EPUB"},
      {"application/vnd.amazon.ebook", "AZW3"},
      {"application/vnd.amazon.mobi8-ebook", "AZW3"},
      {"application/x-mobipocket-ebook", "MOBI"},
  };
  // Parameters are cut off first, so "text/plain; charset=utf-8" is found as "text/plain".
  media_type = core::trim(media_type.substr(0, media_type.find(';')));
  if (const auto label = look_up(labels, media_type)) return std::string(*label);
  // An unlisted type shows what follows its last "/": "image/png" gives "PNG". Without a "/",
  // rfind() gives npos, which plus 1 is 0, so the whole text is used.
  return core::upper_ascii(media_type.substr(media_type.rfind('/') + 1));
}

std::string identifier_label(const IdentifierScheme& scheme) {
  // Indexed by scheme.kind, so the order must follow that enum. The kind "other" has no entry and
  // must not reach the index.
  constexpr const char* labels[] = {"ISBN", "ASIN", "UUID", "DOI"};
  if (scheme.kind != IdentifierScheme::other) return labels[scheme.kind];
  return scheme.name.empty() || scheme.name == "unknown" ? "Identifier" : core::upper_ascii(scheme.name);
}

std::string language_name(std::string_view code) {
  const std::string lower = core::lower_ascii(code);
  // Looks up only the part before "_" or "-", but gives an unknown code back whole and in its own
  // case.
  return std::string(look_up(languages, std::string_view(lower).substr(0, lower.find_first_of("_-"))).value_or(code));
}

// The word must already be in lower case. The name comes first in the result, then its codes in
// the order of the table.
std::vector<std::string> language_words(std::string_view word) {
  for (const auto& [known, name] : languages) {
    const std::string lower = core::lower_ascii(name);
    if (word != known && word != lower) continue;
    std::vector<std::string> words{lower};
    for (const auto& [code, named] : languages)
      if (named == name) words.emplace_back(code);
    return words;
  }
  return {};
}

// Splits at "-" into up to three parts, and missing ones stay empty: "2024-03" has no day and
// gives "March 2024".
std::string friendly_date(std::string_view date) {
  date = core::trim(date);
  const std::string_view day_part = date.substr(0, date.find_first_of("T "));
  std::string_view parts[3];  // year, month, day
  std::size_t at = 0;
  for (std::string_view& part : parts) {
    if (at > day_part.size()) break;
    part = day_part.substr(at, day_part.find('-', at) - at);
    at += part.size() + 1;
  }
  const auto& [year, month_text, day_text] = parts;
  const auto month = core::read_number<unsigned>(month_text), day = core::read_number<unsigned>(day_text);
  const bool has_month = month && *month >= 1 && *month <= 12, has_day = day && *day >= 1 && *day <= 31;
  const bool has_year = year.size() == 4 && std::ranges::all_of(year, core::is_digit);
  // A day without a usable month would mislead, so "2024-00-05" is shown as it came. A bad month
  // without a day is just left out: "2024-13" gives "2024".
  if (!has_year || (has_day && !has_month)) return std::string(date);
  std::string text = has_day ? std::to_string(*day) + " " : "";
  if (has_month) text.append(core::month_name(*month)) += ' ';
  return text.append(year);
}

std::string without_time(std::string_view date) {
  // The length is tested first, as the positions after it need at least 11 bytes.
  const bool has_time = date.size() > 10 && date[4] == '-' && date[7] == '-' && (date[10] == 'T' || date[10] == ' ');
  return std::string(has_time ? date.substr(0, 10) : date);
}

std::optional<std::string> calibre_day(std::string_view time) {
  const auto day = core::parse_day(time.substr(0, 10));
  // Compared as text, which works because the year is written with four digits: "0101-01-01" sorts
  // before "0102".
  if (!day || time < "0102") return {};
  const std::string_view clock = time.size() > 18 ? time.substr(11, 8) : "";
  constexpr std::string_view midnights[] = {"00:00", "15:00", "30:00", "45:00"};  // in whatever zone
  // "22:00:00" is midnight two hours east, so the day is the next one; "04:00:00" is midnight four
  // hours west, on the day named. The minutes allow for zones such as 5:30 east, which gives
  // "18:30:00". A missing clock is empty and fails the first test, so substr(3) is not reached.
  const bool is_next_day = clock > "10:00:00" && std::ranges::count(midnights, clock.substr(3)) > 0;
  return core::day_text(*day + std::chrono::days(is_next_day));
}

bool is_unknown(std::string_view name) {
  constexpr std::string_view words[] = {"unknown",     "unbekannt",    "desconocido", "inconnu",    "inconnu(e)",
                                        "sconosciuto", "desconhecido", "onbekend",    "неизвестно", "неизвестный"};
  return std::ranges::count(words, core::lower(name)) > 0;
}

std::vector<std::string> paragraphs(std::string_view description) {
  // Tags go before entities are read. The other way round, a written "&lt;b&gt;" would turn into a
  // tag and vanish.
  const std::string text = with_entities_read(without_tags(description));
  std::vector<std::string> found;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.find("\n\n", at), text.size());
    std::string paragraph = core::collapse(std::string_view(text).substr(at, end - at));
    if (paragraph == "**" || paragraph.ends_with(" **"))  // as shops' pages leave it in calibre's libraries
      paragraph.resize(paragraph.size() - std::min<std::size_t>(paragraph.size(), 3));
    if (!paragraph.empty()) found.push_back(std::move(paragraph));
    at = end + 2;
  }
  return found;
}

// Entities are read before the split, or the ";" of "&amp;" would cut "Crime &amp; Mystery" in
// two. The limit counts the pieces before empty ones are dropped.
std::vector<std::string> subjects_in(std::string_view text) {
  constexpr int most = 100;
  std::vector<std::string> subjects;
  for (const auto subject : std::views::split(with_entities_read(text), ';') | std::views::take(most))
    if (const auto name = core::trim(std::string_view(subject)); !name.empty()) subjects.emplace_back(name);
  return subjects;
}

// The facts come in the order in which they are shown, and one whose value is missing is left out.
std::vector<BookFact> facts(const BookSummary& book) {
  const BookMetadata& about = book.metadata;
  std::vector<BookFact> facts;
  if (about.publisher) facts.push_back({"Publisher", *about.publisher});
  if (about.published) facts.push_back({"Published", friendly_date(*about.published)});
  if (about.language && about.language != "und")  // as calibre writes for none
    facts.push_back({"Language", language_name(*about.language)});
  for (const Identifier& identifier : about.identifiers) {
    // Skips identifiers that are UUIDs by scheme, and values that read as an Id whatever their
    // scheme says.
    if (identifier.scheme.kind == IdentifierScheme::uuid || core::Id::parse(identifier.value)) continue;
    const BookFact fact{identifier_label(identifier.scheme), identifier.value};
    if (!std::ranges::count(facts, fact)) facts.push_back(fact);  // calibre writes an ASIN under two names
  }

  std::string file = book.media_type ? format_label(*book.media_type) : "";
  // The size is signed, and a negative one would become huge in the cast below.
  if (book.size && *book.size >= 0) {
    if (!file.empty()) file += " · ";
    file += core::human_bytes(static_cast<std::uint64_t>(*book.size));
  }
  if (!file.empty()) facts.push_back({"File", std::move(file)});

  // The day comes from the milliseconds of the stamp, in local time. A stamp that cannot be read
  // gives no line.
  const auto added = Hlc::parse(book.created_hlc.value_or(""));
  if (added) facts.push_back({"Added", friendly_date(core::day_text(core::local_day(added->ms)))});
  return facts;
}

}  // namespace model
