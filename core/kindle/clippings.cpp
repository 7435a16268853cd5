/*
 * Reads the entries that a Kindle appends to its clippings files and turns them into annotations.
 * files finds such files by name or by how they begin, and read joins them from oldest to newest.
 * parse cuts the text into entries at lines of equals signs, read_entry takes title, facts and
 * text apart, and mark_superseded marks what a later entry has replaced, which relies on the order
 * of the entries. Words from several languages tell kinds, places and dates. A Clipping points
 * into the parsed text, which must outlive it.
 */
#include "core/kindle/clippings.h"

#include <unicode/dtfmtsym.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <ranges>
#include <span>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/convert/text.h"
#include "core/devices/volume/files.h"
#include "core/devices/volume/naming.h"
#include "core/formats/text.h"
#include "core/kindle/model.h"
#include "core/kindle/records.h"
#include "core/sync/highlight.h"

namespace kindle::clippings {
namespace {

using Texts = std::span<const std::string_view>;

// `unknown` also means that no field has named a kind yet, so read_entry goes on looking while it
// stands.
enum class Kind { highlight, note, bookmark, clip, unknown };
using enum Kind;

// The first that a field holds counts.
constexpr std::pair<std::string_view, Kind> kind_words[] = {
    {"clip this article", clip},
    {"highlight", highlight},
    {"underline", highlight},
    {"note", note},
    {"bookmark", bookmark},
    {"clip", clip},
    {"subrayado", highlight},
    {"nota", note},
    {"marcador", bookmark},
    {"recorte", clip},
    {"destaque", highlight},
    {"markierung", highlight},
    {"notiz", note},
    {"lesezeichen", bookmark},
    {"ausschnitt", clip},
    {"surlignage", highlight},
    {"surlignement", highlight},
    {"signet", bookmark},
    {"extrait", clip},
    {"evidenziazione", highlight},
    {"segnalibro", bookmark},
    {"ritaglio", clip},
    {"markering", highlight},
    {"notitie", note},
    {"bladwijzer", bookmark},
    {"knipsel", clip},
    {"выделение", highlight},
    {"выделенный", highlight},
    {"заметка", note},
    {"закладка", bookmark},
    {"вырезка", clip},
    {"ハイライト", highlight},
    {"メモ", note},
    {"ブックマーク", bookmark},
    {"クリップ", clip},
    {"标注", highlight},
    {"標註", highlight},
    {"笔记", note},
    {"筆記", note},
    {"书签", bookmark},
    {"書籤", bookmark},
    {"剪贴", clip},
    {"하이라이트", highlight},
    {"북마크", bookmark},
    {"클립", clip},
    {"vurgu", highlight},
    {"notu", note},
    {"yer im", bookmark},
    {"zaznacz", highlight},
    {"podkreśl", highlight},
    {"zakładk", bookmark},
};
// How they begin: endings differ.
constexpr std::string_view page_words[] = {"page", "pagin", "págin",  "seite", "страниц", "ページ",
                                           "页",   "頁",    "페이지", "sayfa", "stron"};
// These and page_words must be in lower case, since `beside` looks for them in a lowered field,
// one after the other in this order.
constexpr std::string_view location_words[] = {"loc",  "pos",  "emplacement", "позици",  "мест",
                                               "位置", "위치", "konum",       "lokaliz", "pozycj"};
// The Latin marks have blanks around them so that they match whole words; parse_date frames its
// words with blanks for that. The Asian ones may touch their neighbours and have none.
constexpr std::string_view afternoon[] = {" pm ", "下午", "午後", "오후"}, morning[] = {" am ", "上午", "午前", "오전"};

constexpr std::string_view dashes[] = {"-", "–", "—", "−"};
// By their names in the languages of Kindles, as dates have them.
const std::map<std::string, std::uint32_t, std::less<>>& months() {
  // Built at the first call and kept, so that ICU is not asked again for each date.
  static const auto all = [] {
    std::map<std::string, std::uint32_t, std::less<>> names;
    for (const char* language : {"en", "de", "es", "fr", "pt", "it", "nl", "ru", "tr", "pl"}) {
      UErrorCode error = U_ZERO_ERROR;
      const icu::DateFormatSymbols symbols(icu::Locale(language), error);
      std::int32_t count = 0;
      const icu::UnicodeString* const months = symbols.getMonths(count);
      std::uint32_t number = 0;
      for (const icu::UnicodeString& month : std::span(months, std::size_t(count))) {
        std::string name;
        // The names come in the order of the year, so the running number is the month. A name that
        // two languages share keeps its first entry.
        names.emplace(core::lower(month.toUTF8String(name)), ++number);
      }
    }
    return names;
  }();
  return all;
}

constexpr std::string_view byte_order_mark = "\uFEFF", digits = "0123456789";
constexpr std::size_t longest_facts = 1'000, longest_text = core::sync::longest_text;  // in bytes; more is not kept

struct Location {
  std::uint64_t first = 0;
  std::optional<std::uint64_t> last;
};

// title_line is a view into the text given to `parse`; the other members own what they hold.
struct Clipping {
  Kind kind = unknown;
  std::string_view title_line;
  std::optional<std::string> page;
  std::optional<Location> location;
  std::optional<std::string> added;
  std::string text;
  bool is_superseded = false;
};

std::vector<std::string_view> split(std::string_view text, char between) {
  std::vector<std::string_view> pieces;
  for (const auto piece : std::views::split(text, between)) pieces.emplace_back(piece.begin(), piece.end());
  return pieces;
}

// Takes marks off the start for as long as one fits, in whatever order they stand. An empty mark
// would never let the loop end.
std::string_view skip(std::string_view text, std::initializer_list<std::string_view> marks) {
  for (;;) {
    const auto mark = std::ranges::find_if(marks, [&](std::string_view mark) { return text.starts_with(mark); });
    if (mark == marks.end()) return text;
    text.remove_prefix(mark->size());
  }
}

std::string_view without_end(std::string_view text, std::string_view characters) {
  // When nothing else is found, npos + 1 wraps to 0 and the result is empty.
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

std::string_view trim_end(std::string_view text) {
  const std::string_view inner = core::trim(text);
  // core::trim cuts both ends, so the view is stretched back to the beginning of `text`. For blank
  // text there is nothing to stretch.
  return inner.empty() ? inner : std::string_view(text.begin(), inner.end());
}

// Gives the longest stretches of characters for which `belongs` is true, as views into `text`: for
// digits, "12, 7" gives "12" and "7". next_character moves `at` forward; `here` keeps where the
// character began, which is where a run before it ends. A run that reaches the end of the text is
// closed there.
template <class Belongs>
std::vector<std::string_view> runs(std::string_view text, Belongs belongs) {
  std::vector<std::string_view> found;
  for (std::size_t at = 0, start = 0; at < text.size();) {
    const std::size_t here = at;
    const bool goes_on = belongs(core::next_character(text, at));
    if (const std::size_t end = goes_on ? at : here; (!goes_on || at == text.size()) && start < end)
      found.push_back(text.substr(start, end - start));
    if (!goes_on) start = at;
  }
  return found;
}

Kind kind_of(std::string_view field) {
  const std::string lower = core::lower(field);
  for (const auto& [word, kind] : kind_words)
    if (lower.contains(word)) return kind;
  // The two syllables are looked for separately, as they need not stand side by side.
  return lower.contains("메") && lower.contains("모") ? note : unknown;
}

// The place behind a word for it: "73-74", and so of "73–74" and "73 t/m 74".
std::string place_behind(std::string_view text) {
  constexpr char32_t first_asian = 0x2E80;  // of the letters that need no blanks between words
  std::size_t ending = 0;                   // of the word
  // Passes over the rest of the word, of which the tables have just the beginning: behind "págin"
  // comes "a 12", and `ending` stops after the "a". Digits and Asian letters end the word even
  // without a blank.
  for (std::size_t next = 0; next < text.size(); ending = next) {
    const char32_t c = core::next_character(text, next);
    if (c >= first_asian || (c >= '0' && c <= '9') || !(core::is_word_character(c) || c == '\'')) break;
  }
  // Punctuation goes first and a sign for "number" after it, so ". 73-74" behind "loc" becomes
  // "73-74".
  const std::string_view rest = skip(skip(text.substr(ending), {" ", ".", ":", "\u00A0"}), {"No.", "#"});
  const auto tokens = runs(rest, [](char32_t c) { return !core::is_white_space(c); });
  if (tokens.empty()) return "";
  std::string place(tokens[0]);
  if (const std::size_t dash = place.find("–"); dash != place.npos) place.replace(dash, std::strlen("–"), "-");
  constexpr std::size_t longest_between = 4;  // bytes: "t/m", "bis", "до"
  // Joins "73 t/m 74" to "73-74". The third token must look like a page, and the second may have
  // no full stop: in "5 Pos. 73" the 73 belongs to another word and is no end of a range.
  if (tokens.size() > 2 && tokens[1].size() <= longest_between && !tokens[1].contains('.') && is_page(tokens[2]))
    place.append("-").append(tokens[2]);
  return place;
}

std::string place_before(std::string_view text) {
  // The last run of ASCII letters, digits and hyphens: of "第 5 " before "页" it is the 5, since "第"
  // is not ASCII.
  const auto tokens = runs(text, [](char32_t c) { return c < 0x80 && (core::is_word_character(c) || c == '-'); });
  return std::string(tokens.empty() ? "" : tokens.back());
}

// What `read` makes of the place behind or before the first of the words that has one.
template <class Read>
auto beside(std::string_view field, Texts words, const Read& read) -> decltype(read("")) {
  // Positions found in the lowered copy are used in `field`, so both must have the same length.
  // Otherwise the copy replaces the field; where it does not, the place keeps its capitals, which
  // first_page looks at.
  const std::string lower = core::lower(field);
  if (lower.size() != field.size()) field = lower;  // a few capitals are shorter
  for (const std::string_view word : words) {
    const std::size_t at = lower.find(word);
    if (at == lower.npos) continue;
    // The place behind the word is tried first, and the one before it if `read` makes nothing of
    // that.
    for (const std::string& place : {place_behind(field.substr(at + word.size())), place_before(field.substr(0, at))})
      if (auto value = read(place)) return value;
  }
  return {};
}

// "page 5", or "第 5 页".
std::optional<std::string> page_in(std::string_view field) {
  return beside(field, page_words, [](const std::string& place) -> std::optional<std::string> {
    if (!is_page(place)) return {};
    // Half of "12-12" is 2, and what follows, "-12", is a hyphen and the same two characters
    // again, so the page is "12".
    const std::size_t half = place.size() / 2;
    return place.substr(half) == "-" + place.substr(0, half) ? place.substr(0, half) : place;  // "3-3"
  });
}

// "1234-56" is short for 1234 to 1256.
std::optional<Location> expand_range(std::string_view place) {
  const auto numbers = runs(place, [](char32_t c) { return c >= '0' && c <= '9'; });
  // The place must begin with its number, so "A-3" is no location.
  if (numbers.empty() || numbers[0].data() != place.data()) return {};
  const auto number = core::read_number<std::uint64_t>;
  const auto first = number(numbers[0], 10);
  if (!first) return {};
  if (numbers.size() == 1) return Location{*first};

  std::optional<std::uint64_t> last = number(numbers[1], 10);
  // A shorter second number has lost its leading digits, which are taken from the first. One of
  // full length is kept as it is.
  if (last && numbers[1].size() < numbers[0].size()) {
    // With at most 18 digits `step` is no more than 10^18, and with `first` in the lower half of
    // the range the sums below cannot overflow. Otherwise the end is given up and the start kept.
    if (numbers[1].size() > 18 || *first > UINT64_MAX / 2) return Location{*first};  // it might not fit
    // For "1234-56" step becomes 100, and 1234 - 34 + 56 makes 1256.
    std::uint64_t step = 1;
    for (std::size_t i = 0; i < numbers[1].size(); ++i) step *= 10;
    *last += *first - *first % step;
    // The end has passed a round number: "1298-03" first gives 1203, which lies before the start,
    // and then 1303.
    if (last < first) *last += step;
  }
  return Location{*first, last};
}

// In most languages it begins with a dash.
bool is_facts(std::string_view line) {
  if (std::ranges::any_of(dashes, [&](std::string_view dash) { return line.starts_with(dash); })) return true;
  // Without a dash, the line is known by a date behind its last bar.
  const std::size_t last = line.rfind('|');
  return last != line.npos && parse_date(line.substr(last));
}

std::optional<Clipping> read_entry(Texts lines) {
  const auto has_text = [](std::string_view line) { return !core::trim(line).empty(); };
  const auto title = std::ranges::find_if(lines, has_text);
  // An entry needs a title and, right behind it, a line of facts. An overlong second line is
  // refused before it is searched for a date.
  if (lines.end() - title < 2 || title[1].size() > longest_facts || !is_facts(title[1])) return {};

  Clipping clipping{.title_line = skip(*title, {byte_order_mark})};
  Texts text(title + 2, lines.end());
  // One empty line parts the facts from the text. Further ones belong to the text.
  if (!text.empty() && text[0].empty()) text = text.subspan(1);
  // Lines are added until the limit is passed, and of each no more than a little over the limit,
  // so that a huge entry is not copied whole before it is cut below.
  for (const std::string_view line : text)
    if (clipping.text.size() <= longest_text)
      clipping.text.append(skip(line, {byte_order_mark}).substr(0, longest_text + 1)) += '\n';
  clipping.text.resize(without_end(core::cut_bytes(clipping.text, longest_text), "\n").size());
  // without_notice returns a view into this same string, so a copy is made before the string is
  // replaced.
  clipping.text = std::string(without_notice(clipping.text));

  std::vector<std::string_view> fields = split(title[1], '|');
  if (fields.size() > 1) {
    // The date stands in the last field. It is taken off even when it cannot be read, so that its
    // numbers are not mistaken for a place. A single field is kept, as it has the kind and the
    // place.
    clipping.added = parse_date(core::trim(fields.back()));
    fields.pop_back();
  }
  for (const std::string_view field : fields) {
    // For kind, page and location alike, the first field that yields one counts.
    if (clipping.kind == unknown) clipping.kind = kind_of(field);
    if (!clipping.page) clipping.page = page_in(field);
    if (!clipping.location)
      clipping.location = beside(field, location_words, [](std::string_view place) { return expand_range(place); });
  }
  // The first number of a field is taken for the location. A later field with digits replaces what
  // an earlier one gave.
  if (!clipping.page && !clipping.location)  // in a language whose words are missing here
    for (const std::string_view field : fields)
      if (const std::size_t at = field.find_first_of(digits); at != field.npos)
        clipping.location = expand_range(place_behind(field.substr(at)));
  return clipping;
}

// not_understood counts the entries with some text that read_entry refused; to_annotations shows
// them when nothing else was found.
struct Entries {
  std::vector<Clipping> clippings;
  std::size_t not_understood = 0;
};

// An entry without its closing line may be half written, and waits for the next time.
Entries parse(std::string_view text) {
  Entries entries;
  std::vector<std::string_view> lines;
  // Ends the entry gathered in `lines`. One that has nothing but empty lines, as between two
  // closing lines, is not counted.
  const auto end_entry = [&] {
    if (auto clipping = read_entry(lines))
      entries.clippings.push_back(std::move(*clipping));
    else
      entries.not_understood += !std::ranges::all_of(lines, &std::string_view::empty);
    lines.clear();
  };
  for (const auto piece : std::views::split(skip(text, {byte_order_mark}), '\n')) {
    const std::string_view line(piece.begin(), piece.end());
    // The closing line may have a carriage return behind it and a byte order mark before it.
    if (skip(without_end(line, "\r"), {byte_order_mark}) == "==========") {
      end_entry();
      continue;
    }
    // Where the Kindle lost its power, the next entry begins within one that has no end.
    const std::size_t end = lines.size() > 1 ? lines.back().find(byte_order_mark) : line.npos;
    // The line before the facts is a title. A mark in it shows where the title begins, perhaps
    // behind a line that was never finished: what stands before the mark ends the old entry, and
    // the rest opens the new one. With a single line gathered, the mark is that of the entry's own
    // title.
    if (end != line.npos && is_facts(line)) {
      // Kept aside, because end_entry clears `lines`.
      const std::string_view last = lines.back();
      lines.back() = last.substr(0, end);
      end_entry();
      lines.push_back(last.substr(end));
    }
    // Caps the number of lines in an endless entry. The last one is replaced rather than the new
    // one dropped, because the check above needs the line just before.
    if (lines.size() > longest_text) lines.pop_back();
    lines.push_back(without_end(line, "\t\r "));
  }
  return entries;
}

// As other.contains(text), which takes for ever where long texts repeat themselves.
bool holds(std::string_view other, std::string_view text) {
  return text.empty() || ::memmem(other.data(), other.size(), text.data(), text.size());
}

// Whether `text` begins where `other` ends, and the two agree there.
bool runs_into(std::string_view other, std::string_view text) {
  constexpr std::size_t least_shared = 16;  // bytes; neighbours share a word or two by chance
  // The overlap can be no longer than `other`.
  text = text.substr(0, other.size());
  // Should the two overlap by enough, the first 16 bytes of `text` occur in `other`. This quick
  // search spares most pairs the table below.
  if (text.size() < least_shared || !holds(other, text.substr(0, least_shared))) return false;
  // With each byte of `other`, `length` is how much of the beginning of `text` has just been said. When it goes on
  // otherwise, `shorter` has the next shorter beginning that has been said as well.
  std::vector<std::size_t> shorter(text.size());
  // Takes the length matched so far and the next byte to the new length. After a full match there
  // is no next byte to compare, so that case steps down to a shorter beginning first.
  const auto with = [&](std::size_t length, char next) {
    while (length > 0 && (length == text.size() || text[length] != next)) length = shorter[length - 1];
    return length + (text[length] == next);
  };
  // The table is built with the same step, which reads just the entries already filled; so it must
  // go upwards from 1.
  for (std::size_t i = 1; i < text.size(); ++i) shorter[i] = with(shorter[i - 1], text[i]);
  std::size_t length = 0;
  // An overlap lies within the last text.size() bytes of `other`, so the rest is skipped. For "the
  // quick brown fox jumps" and "quick brown fox jumps over" the length at the end is 21, and the
  // answer is yes.
  for (const char next : other.substr(other.size() - text.size())) length = with(length, next);
  return length >= least_shared;
}

// A location is long enough for several short highlights, and they may begin alike. One whose text the Kindle has
// withheld, or had no power left to write, takes no other's place.
bool replaces(const Clipping& later, const Clipping& earlier) {
  // An earlier entry without text gives way to whatever comes later, and a later one without text
  // replaces no earlier text.
  if (earlier.text.empty() || later.text.empty()) return earlier.text.empty();
  return later.kind == note ? is_same_note(earlier.text, later.text) : is_one_passage(earlier.text, later.text);
}

void mark_superseded(std::vector<Clipping>& clippings) {
  constexpr std::size_t most_at_a_place = 16;
  // The end of the location is not part of the key, so a highlight that was made longer or shorter
  // from the same start still finds its earlier self.
  std::map<std::tuple<std::uint64_t, Kind, std::string_view>, std::vector<Clipping*>> by_place;
  for (Clipping& later : clippings) {
    if (!later.location || (later.kind != highlight && later.kind != note)) continue;
    auto& here = by_place[{later.location->first, later.kind, later.title_line}];
    // What `later` replaces is marked and leaves the list, so it is not compared again. The
    // pointers stay valid because `clippings` does not grow here.
    std::erase_if(here, [&](Clipping* earlier) { return earlier->is_superseded = replaces(later, *earlier); });
    // The oldest is forgotten, not marked: it stays an annotation of its own. This limits the
    // comparisons for each entry to 16.
    if (here.size() == most_at_a_place) here.erase(here.begin());
    here.push_back(&later);
  }
}

// "Dune (Book 1) (Frank Herbert)"
void add_book(model::DeviceAnnotation& to, std::string_view title_line) {
  const std::string_view line = trim_end(title_line);
  to.title = line;
  if (!line.ends_with(')')) return;
  // Goes backwards from the last ")" to the "(" that belongs to it, counting nested pairs. depth
  // is at least 1 when a "(" is met, because the line ends with ")". The example gives the title
  // "Dune (Book 1)" and the author "Frank Herbert".
  for (std::size_t at = line.size(), depth = 0; at-- > 0;) {
    depth += line[at] == ')';
    if (line[at] != '(' || --depth > 0) continue;
    // A line that is nothing but parentheses stays the title as a whole, without an author.
    if (const std::string_view title = trim_end(line.substr(0, at)); !title.empty()) {
      to.title = title;
      to.authors.emplace_back(line.substr(at + 1, line.size() - at - 2));
    }
    return;
  }
}

model::DeviceAnnotation to_annotation(Clipping clipping) {
  using model::AnnotationKind;
  model::DeviceAnnotation annotation{.created = std::move(clipping.added)};
  add_book(annotation, clipping.title_line);
  switch (clipping.kind) {
    case highlight: annotation.kind = AnnotationKind::highlight; break;
    case note: annotation.kind = AnnotationKind::note; break;
    case bookmark: annotation.kind = AnnotationKind::bookmark; break;
    case clip:
    case unknown:
      annotation.kind = AnnotationKind::other;
      annotation.other_kind = clipping.kind == clip ? "clip" : "unknown";
  }
  // What the reader wrote goes into `note`, what the book says into `text`, which stays unset when
  // empty.
  if (clipping.kind == note)
    annotation.note = std::move(clipping.text);
  else if (!clipping.text.empty())
    annotation.text = std::move(clipping.text);

  // A location is preferred, and the page is used where there is none. An end equal to the start
  // is left out.
  if (const auto& place = clipping.location) {
    annotation.location = "loc:" + std::to_string(place->first);
    if (place->last && place->last != place->first) annotation.location += "-" + std::to_string(*place->last);
  } else if (clipping.page) {
    annotation.location = "page:" + std::string(*clipping.page);
  }
  return annotation;
}

// Editors save it in other encodings. A Kindle marks each entry as UTF-8.
std::string decoded(std::string_view file) {
  return file.contains(byte_order_mark) ? formats::decode_utf8(file) : convert::decode_text(file);
}

}  // namespace

bool is_clippings_file(std::string_view file) {
  return core::is_same_ascii(devices::name_of(file), devices::name_of(path));
}

std::vector<std::string> files(devices::ReaderFiles& storage, const core::Stop& stop) {
  const auto begins_as_one = [&](const std::string& file) {
    bool begins = false;
    devices::attempt([&] {
      // The first 16 KiB must hold the first entry and its closing line, or the file is not
      // recognised.
      const std::string text = decoded(storage.read(file, 0, 16 << 10, stop));
      const std::vector<Clipping> first = parse(text).clippings;
      // Other text files can have such lines by chance, so the first entry must also have a place,
      // and a known kind or a date.
      begins = !first.empty() && (first[0].kind != unknown || first[0].added) && (first[0].location || first[0].page);
    });
    return begins;
  };
  std::vector<std::string> found;
  for (const devices::FolderEntry& entry : storage.list(documents, stop)) {
    const std::string file = devices::join_path(documents, entry.name);
    // The name is checked first, so that files with the usual name need not be opened.
    if (!entry.is_folder && extension_of(file) == "txt" && (is_clippings_file(file) || begins_as_one(file)))
      found.push_back(file);
  }
  return found;
}

std::string read(devices::ReaderFiles& storage, const core::Stop& stop) {
  // Of a changed highlight the last entry counts. After a change of the language that is in the other file.
  std::vector<std::pair<std::optional<std::chrono::nanoseconds>, std::string>> by_time;
  for (std::string& file : files(storage, stop))
    if (const auto facts = storage.stat(file, stop)) by_time.emplace_back(facts->modified, std::move(file));
  // Files without a time come first and so count as the oldest; those of the same time are ordered
  // by name.
  std::ranges::sort(by_time);

  std::string text;
  for (const auto& [modified, file] : by_time) {
    constexpr std::uint64_t most = devices::ReaderFiles::small_limit;  // of all together
    // Each file may use what the ones before it have left of the limit; std::min keeps the
    // difference from wrapping once the text has passed it. The line break keeps the last line of
    // one file apart from the first of the next.
    text += decoded(read_whole(storage, file, most - std::min(most, text.size()), stop).value_or("")) + '\n';
  }
  return text;
}

bool is_one_passage(std::string_view one, std::string_view other) {
  // A changed highlight may have grown, shrunk or moved at either end, so both directions are
  // tried.
  return holds(one, other) || holds(other, one) || runs_into(one, other) || runs_into(other, one);
}

bool is_same_note(std::string_view one, std::string_view other) {
  if (holds(one, other) || holds(other, one)) return true;
  const std::size_t length = std::min(one.size(), other.size());
  const auto same_start = [&](const auto& a, const auto& b) { return std::ranges::mismatch(a, b).in1 - a.begin(); };
  // Counts the bytes that agree from the start and from the end, which suits a note corrected in
  // the middle. "buy milk" and "buy silk" share 4 and 3 bytes; twice 7 is more than 8, so they are
  // the same note.
  const std::size_t same = same_start(one, other) + same_start(one | std::views::reverse, other | std::views::reverse);
  return 2 * same > length;
}

bool is_page(std::string_view text) {
  if (text.empty() || !(core::is_letter(text[0]) || core::is_digit(text[0]))) return false;
  // Needs a digit somewhere, or nothing but Roman numerals and hyphens: "xiv" and "A-3" are pages,
  // "of" is none.
  return text.find_first_of(digits) != text.npos || text.find_first_not_of("-ivxlcdmIVXLCDM") == text.npos;
}

std::string_view first_page(std::string_view pages) {
  // Searched from the second character on, so there is a character before the hyphen to look at:
  // "xi-xii" gives "xi".
  const std::size_t dash = pages.find('-', 1);
  if (dash == pages.npos) return pages;
  const char before = pages[dash - 1];
  return core::lower_letter(before) == before ? pages.substr(0, dash) : pages;  // "A-3" is a page of an appendix
}

// A publisher's limit lets a Kindle write no more of a book. In its language, "<You have reached the clipping limit for
// this item>" stands instead then, and behind the beginning of the passage that reached the limit. It has no full stop,
// unlike what is said or thought in "<" and ">" in some novels.
std::string_view without_notice(std::string_view text) {
  constexpr std::size_t shortest = 30;  // bytes; the Chinese one has 38
  const std::string_view line = core::trim(text);
  const std::size_t start = line.rfind('<');
  // Ordinary text is returned untouched, with its outer blanks, here and below.
  if (!line.ends_with('>') || start == line.npos || line.size() - start < shortest) return text;
  const std::string_view before = line.substr(0, start), notice = line.substr(start + 1, line.size() - start - 2);
  const bool is_markup = notice.find_first_of("\n>=/\"") != notice.npos;
  // `line` is trimmed, so if `before` loses something to core::trim it is a blank at its end. The
  // notice must not be joined to a word.
  const bool stands_alone = before.empty() || core::trim(before).size() < before.size();
  char32_t last = 0;
  // Ends with the last character in `last`, decoded as a whole, since it may take several bytes. A
  // full stop there is no word character, and the text stays as it is.
  for (std::size_t at = 0; at < notice.size();) last = core::next_character(notice, at);
  return is_markup || !stands_alone || !core::is_word_character(last) ? text : trim_end(before);
}

std::optional<std::string> parse_date(std::string_view field) {
  const std::string text = core::lower(field);
  const auto is_digit = [](char32_t c) { return c >= '0' && c <= '9'; };
  std::vector<std::uint32_t> numbers;  // at last: year, month, day, hour, minute and perhaps second
  for (const std::string_view run : runs(text, is_digit))
    if (const auto number = core::read_number<std::uint32_t>(run)) numbers.push_back(*number);
  // The least that can do is day, year, hour and minute beside the name of a month.
  if (numbers.size() < 4) return {};

  const auto words_of = [&](std::string_view part) {
    return runs(part, [&](char32_t c) { return core::is_word_character(c) && !is_digit(c); });
  };
  const auto words = words_of(text);
  const auto named = std::ranges::find_if(words, [](std::string_view word) { return months().contains(word); });
  if (named != words.end()) {
    // Brings the year to the front: "23 March 2014 10:15" gives 23, 2014, 10, 15, then 2014, 23,
    // 10, 15, and with the month put in second place 2014, 3, 23, 10, 15.
    if (numbers[0] < 32) std::swap(numbers[0], numbers[1]);
    // "23 March 12" on older Kindles in British English, and "1 January 70" where the clock was lost.
    if (numbers[0] < 100) numbers[0] += numbers[0] < 70 ? 2000 : 1900;
    numbers.insert(numbers.begin() + 1, months().find(*named)->second);
  } else if (numbers.size() < 5 || numbers[0] < 1000) {
    return {};
  }
  const std::uint32_t month = numbers[1], day = numbers[2], minute = numbers[4];
  // Not before the date: the "am" of "Hinzugefügt am" is no time of day. "p. m." is "pm".
  std::string behind;
  // Joins the words from the first digit on with blanks between them, except that two single
  // letters in a row are put together.
  for (std::size_t last = 0;
       const std::string_view word : words_of(std::string_view(text).substr(text.find_first_of(digits)))) {
    behind.append(last == 1 && word.size() == 1 ? "" : " ").append(word);
    last = word.size();
  }
  behind += ' ';
  const auto says = [&](Texts marks) {
    return std::ranges::any_of(marks, [&](std::string_view mark) { return behind.contains(mark); });
  };
  std::uint32_t hour = numbers[3];
  // 12 in the afternoon stays 12, and 12 in the morning becomes 0. Hours above 12 are taken as
  // they are.
  if (says(afternoon) && hour < 12) hour += 12;
  if (says(morning) && hour == 12) hour = 0;
  if (day < 1 || day > 31 || month < 1 || month > 12 || hour > 23 || minute > 59) return {};

  using core::padded;
  // Seconds are added if the field had them: 10:15:30 PM on 23 March 2014 becomes
  // 2014-03-23T22:15:30.
  return padded(numbers[0], 4) + "-" + padded(month, 2) + "-" + padded(day, 2) + "T" + padded(hour, 2) + ":" +
         padded(minute, 2) + (numbers.size() > 5 ? ":" + padded(numbers[5], 2) : "");
}

std::vector<model::DeviceAnnotation> to_annotations(std::string_view file,
                                                    const std::optional<model::DeviceBook>& book) {
  // `text` is kept for the whole call, as the clippings point into it.
  const std::string text = decoded(file), wanted = book ? devices::match_form(book->metadata.title) : "";
  auto [clippings, not_understood] = parse(text);
  // Has to come before the loop below, which moves the texts out that are compared here.
  mark_superseded(clippings);

  std::vector<model::DeviceAnnotation> annotations;
  // When nothing could be read and no book is asked for, each entry that was not understood gives
  // one placeholder, so that the result tells of them.
  if (clippings.empty() && !book)
    annotations.resize(not_understood, {.kind = model::AnnotationKind::other, .other_kind = std::string(unreadable)});
  for (Clipping& clipping : clippings) {
    if (clipping.is_superseded) continue;
    model::DeviceAnnotation annotation = to_annotation(std::move(clipping));
    // Titles are compared in their match form. The title is there to read, because add_book sets
    // it for each annotation.
    if (book && devices::match_form(*annotation.title) != wanted) continue;
    if (book) annotation.device_key = book->device_key;
    annotations.push_back(std::move(annotation));
  }
  return annotations;
}

}  // namespace kindle::clippings
