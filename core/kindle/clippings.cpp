#include "core/kindle/clippings.h"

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

enum class Kind { highlight, note, bookmark, clip, unknown };
using enum Kind;

// The first that a field holds counts.
constexpr std::pair<std::string_view, Kind> kind_words[] = {
    {"clip this article", clip},
    {"highlight", highlight},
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
};
constexpr std::string_view page_words[] = {"page",     "página", "seite", "pagina", "страница",
                                           "странице", "ページ", "页",    "頁",     "페이지"};
constexpr std::string_view location_words[] = {"loc.",        "location",  "posición", "posição", "position",
                                               "emplacement", "posizione", "posiz.",   "locatie", "позиция",
                                               "место",       "месте",     "位置",     "위치"};
// Twelve each in English, German, Spanish, French, Portuguese, Italian, Dutch and Russian.
constexpr std::string_view months[] = {
    "january", "february", "march",     "april",   "may",       "june",       "july",    "august",    "september",
    "october", "november", "december",  "januar",  "februar",   "märz",       "april",   "mai",       "juni",
    "juli",    "august",   "september", "oktober", "november",  "dezember",   "enero",   "febrero",   "marzo",
    "abril",   "mayo",     "junio",     "julio",   "agosto",    "septiembre", "octubre", "noviembre", "diciembre",
    "janvier", "février",  "mars",      "avril",   "mai",       "juin",       "juillet", "août",      "septembre",
    "octobre", "novembre", "décembre",  "janeiro", "fevereiro", "março",      "abril",   "maio",      "junho",
    "julho",   "agosto",   "setembro",  "outubro", "novembro",  "dezembro",   "gennaio", "febbraio",  "marzo",
    "aprile",  "maggio",   "giugno",    "luglio",  "agosto",    "settembre",  "ottobre", "novembre",  "dicembre",
    "januari", "februari", "maart",     "april",   "mei",       "juni",       "juli",    "augustus",  "september",
    "oktober", "november", "december",  "января",  "февраля",   "марта",      "апреля",  "мая",       "июня",
    "июля",    "августа",  "сентября",  "октября", "ноября",    "декабря"};
constexpr std::string_view afternoon[] = {" pm", "下午", "오후"}, morning[] = {" am", "上午", "오전"};

constexpr std::string_view byte_order_mark = "\uFEFF", digits = "0123456789";
constexpr std::size_t longest_facts = 1'000, longest_text = core::sync::longest_text;  // in bytes; more is not kept

struct Location {
  std::uint64_t first = 0;
  std::optional<std::uint64_t> last;
};

struct Clipping {
  Kind kind = unknown;
  std::string_view title_line;
  std::optional<std::string_view> page;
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

std::string_view skip(std::string_view text, std::initializer_list<std::string_view> marks) {
  for (;;) {
    const auto mark = std::ranges::find_if(marks, [&](std::string_view mark) { return text.starts_with(mark); });
    if (mark == marks.end()) return text;
    text.remove_prefix(mark->size());
  }
}

std::string_view without_end(std::string_view text, std::string_view characters) {
  return text.substr(0, text.find_last_not_of(characters) + 1);
}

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
  return lower.contains("메") && lower.contains("모") ? note : unknown;
}

// What `read` finds beside the first of the words that it can use: in the text before it or behind it.
template <class Read>
auto beside(std::string_view field, Texts words, const Read& read) -> decltype(read(field, field)) {
  const std::string lower = core::lower(field);
  for (const std::string_view word : words) {
    const std::size_t at = lower.find(word), end = at + word.size();
    if (at == lower.npos) continue;
    if (core::cut_bytes(field, end).size() != end) return {};  // lower case has changed the length
    if (auto value = read(field.substr(0, at), field.substr(end))) return value;
  }
  return {};
}

std::string_view first_token(std::string_view text) {
  const std::string_view rest = skip(skip(text, {" ", ".", ":", "\u00A0"}), {"No.", "#"});
  const auto tokens = runs(rest, [](char32_t c) { return !core::is_white_space(c); });
  return tokens.empty() ? "" : tokens[0];
}

// "page 5", or "第 5 页".
std::optional<std::string_view> page_in(std::string_view field) {
  return beside(field, page_words, [](std::string_view before, std::string_view behind) {
    const auto tokens = runs(before, [](char32_t c) { return c > ' ' && c <= '~'; });
    for (const std::string_view token : {first_token(behind), tokens.empty() ? "" : tokens.back()})
      if (is_page(token)) return std::optional(token);
    return std::optional<std::string_view>();
  });
}

// "1234-56" is short for 1234 to 1256.
std::optional<Location> expand_range(std::string_view token) {
  const auto up_to_last_digit = [](std::string_view text) { return text.substr(0, text.find_last_of(digits) + 1); };
  const auto number = [](std::string_view text) { return core::read_number<std::uint64_t>(core::without_plus(text)); };
  const std::size_t dash = std::min(token.find('-'), token.find("–"));
  const std::string_view from = up_to_last_digit(token.substr(0, dash));
  const auto first = number(from);
  if (!first) return {};
  if (dash == token.npos) return Location{*first, first};

  const std::string_view to = up_to_last_digit(skip(token.substr(dash), {"-", "–"}));
  std::optional<std::uint64_t> last = number(to);
  if (last && to.size() < from.size()) {
    if (to.size() > 18 || *first > UINT64_MAX / 2) return Location{*first};  // it might not fit
    std::uint64_t step = 1;
    for (std::size_t i = 0; i < to.size(); ++i) step *= 10;
    *last += *first - *first % step;
    if (last < first) *last += step;
  }
  return Location{*first, last};
}

std::optional<Clipping> read_entry(Texts lines) {
  const auto has_text = [](std::string_view line) { return !core::trim(line).empty(); };
  const auto title = std::ranges::find_if(lines, has_text);
  if (lines.end() - title < 2 || !title[1].starts_with('-') || title[1].size() > longest_facts) return {};

  Clipping clipping{.title_line = skip(*title, {byte_order_mark})};
  Texts text(title + 2, lines.end());
  if (!text.empty() && text[0].empty()) text = text.subspan(1);
  for (const std::string_view line : text)
    if (clipping.text.size() <= longest_text) clipping.text.append(line.substr(0, longest_text + 1)) += '\n';
  clipping.text.resize(without_end(core::cut_bytes(clipping.text, longest_text), "\n").size());
  if (core::trim(clipping.text) == "<You have reached the clipping limit for this item>") clipping.text.clear();

  std::vector<std::string_view> fields = split(title[1], '|');
  if (fields.size() > 1) {
    clipping.added = parse_date(core::trim(fields.back()));
    fields.pop_back();
  }
  for (const std::string_view field : fields) {
    if (clipping.kind == unknown) clipping.kind = kind_of(field);
    if (!clipping.page) clipping.page = page_in(field);
    if (!clipping.location)
      clipping.location =
          beside(field, location_words, [](auto, auto behind) { return expand_range(first_token(behind)); });
  }
  return clipping;
}

// An entry without its closing line may be half written, and waits for the next time.
std::vector<Clipping> parse(std::string_view text) {
  std::vector<Clipping> clippings;
  std::vector<std::string_view> lines;
  const auto end_entry = [&] {
    if (auto clipping = read_entry(lines)) clippings.push_back(std::move(*clipping));
    lines.clear();
  };
  for (const auto piece : std::views::split(skip(text, {byte_order_mark}), '\n')) {
    const std::string_view line(piece.begin(), piece.end());
    if (skip(without_end(line, "\r"), {byte_order_mark}) == "==========") {
      end_entry();
      continue;
    }
    // Where the Kindle lost its power, the next entry begins within one that has no end.
    const bool is_facts = lines.size() > 1 && line.starts_with('-');
    if (const std::size_t end = is_facts ? lines.back().find(byte_order_mark) : line.npos; end != line.npos) {
      const std::string_view last = lines.back();
      lines.back() = last.substr(0, end);
      end_entry();
      lines.push_back(last.substr(end));
    }
    if (lines.size() > longest_text) lines.pop_back();
    lines.push_back(without_end(line, "\t\r "));
  }
  return clippings;
}

// As other.contains(text), which takes for ever where long texts repeat themselves.
bool holds(std::string_view other, std::string_view text) {
  return text.empty() || ::memmem(other.data(), other.size(), text.data(), text.size());
}

// Whether `text` begins where `other` ends, and the two agree there.
bool runs_into(std::string_view other, std::string_view text) {
  constexpr std::size_t least_shared = 16;  // bytes; neighbours share a word or two by chance
  text = text.substr(0, other.size());
  if (text.size() < least_shared || !holds(other, text.substr(0, least_shared))) return false;
  // With each byte of `other`, `length` is how much of the beginning of `text` has just been said. When it goes on
  // otherwise, `shorter` has the next shorter beginning that has been said as well.
  std::vector<std::size_t> shorter(text.size());
  const auto with = [&](std::size_t length, char next) {
    while (length > 0 && (length == text.size() || text[length] != next)) length = shorter[length - 1];
    return length + (text[length] == next);
  };
  for (std::size_t i = 1; i < text.size(); ++i) shorter[i] = with(shorter[i - 1], text[i]);
  std::size_t length = 0;
  for (const char next : other.substr(other.size() - text.size())) length = with(length, next);
  return length >= least_shared;
}

// A location is long enough for several short highlights, and they may begin alike. One whose text the Kindle has
// withheld, or had no power left to write, takes no other's place.
bool replaces(const Clipping& later, const Clipping& earlier) {
  if (earlier.text.empty() || later.text.empty()) return earlier.text.empty();
  return later.kind == note ? is_same_note(earlier.text, later.text) : is_one_passage(earlier.text, later.text);
}

void mark_superseded(std::vector<Clipping>& clippings) {
  constexpr std::size_t most_at_a_place = 16;
  std::map<std::tuple<std::uint64_t, Kind, std::string_view>, std::vector<Clipping*>> by_place;
  for (Clipping& later : clippings) {
    if (!later.location || (later.kind != highlight && later.kind != note)) continue;
    auto& here = by_place[{later.location->first, later.kind, later.title_line}];
    std::erase_if(here, [&](Clipping* earlier) { return earlier->is_superseded = replaces(later, *earlier); });
    if (here.size() == most_at_a_place) here.erase(here.begin());
    here.push_back(&later);
  }
}

// "Dune (Book 1) (Frank Herbert)"
void add_book(model::DeviceAnnotation& to, std::string_view title_line) {
  const auto trim_end = [](std::string_view text) {
    const std::string_view inner = core::trim(text);
    return inner.empty() ? inner : std::string_view(text.begin(), inner.end());
  };
  const std::string_view line = trim_end(title_line);
  to.title = line;
  if (!line.ends_with(')')) return;
  for (std::size_t at = line.size(), depth = 0; at-- > 0;) {
    depth += line[at] == ')';
    if (line[at] != '(' || --depth > 0) continue;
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
  if (clipping.kind == note)
    annotation.note = std::move(clipping.text);
  else if (!clipping.text.empty())
    annotation.text = std::move(clipping.text);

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
      const std::string text = decoded(storage.read(file, 0, 16 << 10, stop));
      const std::vector<Clipping> first = parse(text);
      begins = !first.empty() && first[0].kind != unknown && (first[0].location || first[0].page);
    });
    return begins;
  };
  std::vector<std::string> found;
  for (const devices::FolderEntry& entry : storage.list(documents, stop)) {
    const std::string file = devices::join_path(documents, entry.name);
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
  std::ranges::sort(by_time);

  std::string text;
  for (const auto& [modified, file] : by_time) {
    constexpr std::uint64_t most = devices::ReaderFiles::small_limit;  // of all together
    text += decoded(read_whole(storage, file, most - std::min(most, text.size()), stop).value_or("")) + '\n';
  }
  return text;
}

bool is_one_passage(std::string_view one, std::string_view other) {
  return holds(one, other) || holds(other, one) || runs_into(one, other) || runs_into(other, one);
}

bool is_same_note(std::string_view one, std::string_view other) {
  if (holds(one, other) || holds(other, one)) return true;
  const std::size_t length = std::min(one.size(), other.size());
  const auto same_start = [&](const auto& a, const auto& b) { return std::ranges::mismatch(a, b).in1 - a.begin(); };
  const std::size_t same = same_start(one, other) + same_start(one | std::views::reverse, other | std::views::reverse);
  return 2 * same > length;
}

bool is_page(std::string_view text) {
  if (text.empty() || !(core::is_letter(text[0]) || core::is_digit(text[0]))) return false;
  return text.find_first_of(digits) != text.npos || text.find_first_not_of("ivxlcdmIVXLCDM") == text.npos;
}

std::optional<std::string> parse_date(std::string_view field) {
  const std::string text = core::lower(field);
  const auto is_digit = [](char32_t c) { return c >= '0' && c <= '9'; };
  const auto says = [&](Texts marks) {  // not before the date: the "am" of "Hinzugefügt am" is no time of day
    const std::size_t date = text.find_first_of(digits);
    return std::ranges::any_of(marks, [&](std::string_view mark) { return text.find(mark, date) != text.npos; });
  };
  std::vector<std::uint32_t> numbers;  // at last: year, month, day, hour, minute and perhaps second
  for (const std::string_view run : runs(text, is_digit))
    if (const auto number = core::read_number<std::uint32_t>(run)) numbers.push_back(*number);
  if (numbers.size() < 4) return {};

  const auto words = runs(text, [&](char32_t c) { return core::is_word_character(c) && !is_digit(c); });
  if (const auto name = std::ranges::find_first_of(months, words); name != std::end(months)) {
    if (numbers[0] < 32) std::swap(numbers[0], numbers[1]);
    numbers.insert(numbers.begin() + 1, (name - months) % 12 + 1);
  } else if (numbers.size() < 5 || numbers[0] < 1000) {
    return {};
  }
  const std::uint32_t month = numbers[1], day = numbers[2], minute = numbers[4];
  std::uint32_t hour = numbers[3];
  if (says(afternoon) && hour < 12) hour += 12;
  if (says(morning) && hour == 12) hour = 0;
  if (day < 1 || day > 31 || month < 1 || month > 12 || hour > 23 || minute > 59) return {};

  using core::padded;
  return padded(numbers[0], 4) + "-" + padded(month, 2) + "-" + padded(day, 2) + "T" + padded(hour, 2) + ":" +
         padded(minute, 2) + (numbers.size() > 5 ? ":" + padded(numbers[5], 2) : "");
}

std::vector<model::DeviceAnnotation> to_annotations(std::string_view file,
                                                    const std::optional<model::DeviceBook>& book) {
  const std::string text = decoded(file), wanted = book ? devices::match_form(book->metadata.title) : "";
  std::vector<Clipping> clippings = parse(text);
  mark_superseded(clippings);

  std::vector<model::DeviceAnnotation> annotations;
  for (Clipping& clipping : clippings) {
    if (clipping.is_superseded) continue;
    model::DeviceAnnotation annotation = to_annotation(std::move(clipping));
    if (book && devices::match_form(*annotation.title) != wanted) continue;
    if (book) annotation.device_key = book->device_key;
    annotations.push_back(std::move(annotation));
  }
  return annotations;
}

}  // namespace kindle::clippings
