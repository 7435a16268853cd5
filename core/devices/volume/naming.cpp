/*
 * Turns book metadata into a path that FAT can hold, and file names back into metadata. build_path
 * fills the pattern through tokens_of and value_of, splits the result into levels, cleans them
 * with sanitize_component and lets shorten fit them into the budget; cleaning comes first because
 * it can lengthen a name. infer_from_filename reads the last level of a pattern in the other
 * direction and undoes the doubled "&" of value_of. path_key and match_key make strings for
 * comparing, not for opening files.
 */
#include "core/devices/volume/naming.h"

#include <unicode/brkiter.h>
#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utext.h>

#include <algorithm>
#include <charconv>

#include "core/base/ascii.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/devices/volume/files.h"

namespace devices {
namespace {

using model::BookMetadata;

constexpr std::size_t name_units = 240;  // leaves room for the temporary name among the 255 of FAT

std::string normalized(const icu::Normalizer2* (*form)(UErrorCode&), std::string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  std::string result;
  icu::StringByteSink<std::string> sink(&result);
  form(error)->normalizeUTF8(0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr, error);
  return result;
}

// The search goes on behind the inserted text, so that replacing "&" by "&&" ends, and "&&&&"
// turned back gives "&&". `from` must not be empty, or the loop would not end.
std::string replaced(std::string text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) text.replace(at, from.size(), to);
  return text;
}

template <class List, class Text>
std::string joined(const List& list, std::string_view between, Text text_of) {
  std::string text;
  for (const auto& item : list) text.append(&item == &list.front() ? "" : between).append(text_of(item));
  return text;
}

// The folders and the name that a text with "/" stands for.
std::vector<std::string> levels(std::string_view text) {
  std::vector<std::string> names;
  for (const std::string_view name : split_path(text)) {
    if (!core::trim(name).empty()) names.emplace_back(core::trim(name));
  }
  return names;
}

struct Token {
  std::string_view text;
  bool is_placeholder = false;
};

// Splits "{title} - {authors}" into the placeholder "title", the text " - " and the placeholder
// "authors". Where no closed pair of braces is left, the rest is text. The tokens point into
// `pattern`, which must outlive them.
std::vector<Token> tokens_of(std::string_view pattern) {
  std::vector<Token> tokens;
  while (!pattern.empty()) {
    const std::size_t open = pattern.find('{'), close = pattern.find('}', open);
    if (close == pattern.npos) {
      tokens.push_back({pattern});
      break;
    }
    if (open > 0) tokens.push_back({pattern.substr(0, open)});
    tokens.push_back({pattern.substr(open + 1, close - open - 1), true});
    pattern.remove_prefix(close + 1);
  }
  return tokens;
}

std::string value_of(std::string_view name, const BookMetadata& book, std::vector<std::string> tags, bool title_as_is) {
  using model::Author;
  if (name == "title") return title_as_is ? book.title : title_sort(book.title);
  // Doubling the "&" within a name keeps the separator " & " unique: one author called "A & B"
  // becomes "A && B", which infer_from_filename does not split.
  if (name == "authors")
    return joined(book.authors, " & ", [](const Author& a) { return replaced(a.name, "&", "&&"); });
  if (name == "author" || name == "author_sort")
    return joined(book.authors, " & ",
                  [](const Author& a) { return a.sort.value_or(core::family_name_first(a.name)); });
  if (name == "series" && book.series) return book.series->name;
  if (name == "series_index" && book.series && book.series->index) {
    char digits[400];  // the longest number without an exponent
    // Adding 0.0 turns -0.0 into 0. The shortest fixed form writes 1.0 as "1" and 1.5 as "1.5".
    return {digits, std::to_chars(digits, std::end(digits), *book.series->index + 0.0, std::chars_format::fixed).ptr};
  }
  if (name == "tags") return std::ranges::sort(tags), joined(tags, ", ", std::identity());
  return name == "pubdate" ? book.published.value_or("") : "";
}

// "2024-3-9"
std::string issue_date(std::string_view published) {
  constexpr std::size_t date_size = 10;
  constexpr const char* unknown = "2026-1-1";
  std::string_view rest = core::cut_bytes(published, date_size);
  if (rest.size() < date_size) return unknown;
  std::string date;
  for (const char* before : {"", "-", "-"}) {
    const std::string_view piece = rest.substr(0, rest.find('-'));
    const auto number = core::read_number<std::uint32_t>(core::without_plus(piece));
    if (!number) return unknown;
    date += before + std::to_string(*number);
    rest.remove_prefix(std::min(rest.size(), piece.size() + 1));
  }
  return date;
}

std::string to_ascii(std::string_view text) {
  const std::string apart = core::decomposed(text);
  std::string ascii;
  for (std::size_t at = 0; at < apart.size();) {
    const char32_t c = core::next_character(apart, at);
    // Marks vanish, and what is still not ASCII becomes "_": "é", taken apart into "e" and its
    // accent, gives "e", while "ß" gives "_".
    if (!(U_GET_GC_MASK(static_cast<UChar32>(c)) & U_GC_M_MASK)) ascii += c < 0x80 ? static_cast<char>(c) : '_';
  }
  return ascii;
}

// Windows keeps these names for devices, whatever their capitals. "COM1" and "LPT²" match; "COM10"
// does not, since just one digit may follow.
bool is_reserved(std::string_view stem) {
  const std::string name = core::upper(stem);
  if (name == "CON" || name == "PRN" || name == "AUX" || name == "NUL" || name == "CLOCK$") return true;
  if (!name.starts_with("COM") && !name.starts_with("LPT")) return false;
  const std::string number = name.substr(3);
  return (number.size() == 1 && core::is_digit(number[0])) || number == "¹" || number == "²" || number == "³";
}

void trim_end(std::string& name) { name.erase(name.find_last_not_of(". ") + 1); }

// Counts UTF-16 units, in which FAT measures its long names: an emoji beyond U+FFFF takes 2 here,
// but 4 bytes in UTF-8.
std::size_t units(std::string_view text) {
  std::size_t count = 0;
  for (std::size_t at = 0; at < text.size();) count += core::next_character(text, at) > 0xFFFF ? 2 : 1;
  return count;
}

// A folder or file name that loses its letters, as readers see them, from the end.
class Shrinking {
 public:
  Shrinking(std::string name, bool is_file, icu::BreakIterator& letters) : text(std::move(name)), is_file_(is_file) {
    text.resize(core::cut_bytes(text, 2 * name_limit).size());  // what lies beyond would go anyway
    UErrorCode error = U_ZERO_ERROR;
    const icu::LocalUTextPointer bytes(utext_openUTF8(nullptr, text.data(), std::ssize(text), &error));
    letters.setText(bytes.getAlias(), error);
    // The breaks are byte offsets into `text`, without its start and end, so a name of a single
    // letter has none. They are gathered at once because the shared iterator only refers to the
    // bytes, which cuts change.
    for (int at = letters.next(); at != icu::BreakIterator::DONE && at < std::ssize(text); at = letters.next())
      breaks_.push_back(at);
    length = units(text);
  }

  bool can_be_cut() const { return !breaks_.empty(); }
  void cut() {
    // Needs can_be_cut, as there must be a last break. Trimming may take more than that one
    // letter, so the breaks at or behind the new end go too; otherwise the next cut would not
    // shorten anything.
    text.resize(breaks_.back());
    trim_end(text);
    while (!breaks_.empty() && breaks_.back() >= text.size()) breaks_.pop_back();
    if (text.empty()) text = is_file_ ? "x" : "_";
    length = units(text);
  }

  std::string text;
  std::size_t length;

 private:
  bool is_file_;
  std::vector<std::size_t> breaks_;
};

// `ending` follows the last name, and `taken` units of the budget stand before the first.
void shorten(std::vector<std::string>& names, std::string_view ending, std::size_t taken, std::size_t budget) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::BreakIterator> letters(icu::BreakIterator::createCharacterInstance({""}, error));
  std::vector<Shrinking> all;
  // What stands before the names, a "/" between each two, and the ending. `names` must not be
  // empty, or size() - 1 would wrap around.
  std::size_t total = taken + names.size() - 1 + units(ending);
  for (const std::string& text : names) {
    const bool is_file = &text == &names.back();
    const std::string_view after = is_file ? ending : "";
    Shrinking& name = all.emplace_back(text, is_file, *letters);
    // Each name first has to fit alone, in bytes and in units, whatever the budget: with ".epub"
    // behind it, a file name is cut to 250 bytes and 235 units.
    while (name.can_be_cut() &&
           (name.text.size() + after.size() > name_limit || name.length + units(after) > name_units))
      name.cut();
    total += name.length;
  }
  while (total > budget) {
    Shrinking* longest = nullptr;
    for (Shrinking& name : all) {
      // With ">=" the later of two equally long names loses its letter, so the file name gives way
      // before a folder.
      if (name.can_be_cut() && (!longest || name.length >= longest->length)) longest = &name;
    }
    if (!longest) break;
    total -= longest->length;
    longest->cut();
    total += longest->length;
  }
  std::ranges::transform(all, names.begin(), &Shrinking::text);
}

}  // namespace

std::string sanitize_component(std::string_view name, bool ascii, bool is_file) {
  std::string text = normalized(icu::Normalizer2::getNFCInstance, name);
  text = core::collapse(ascii ? to_ascii(text) : text);
  constexpr std::u32string_view forbidden = U"\"*/:<>?\\|\x7F\uFFFD";
  std::string safe;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = core::next_character(text, at);
    if (!U_IS_UNICODE_NONCHAR(c))
      core::append(safe, c < 0x20 || forbidden.contains(c) || (ascii && c == '+') ? '_' : c);
  }
  if (safe == "." || safe == "..") return "_";
  // Trimming comes before the test for emptiness, so that "..." ends as "x" or "_". The result is
  // never empty, on which build_path relies when it looks at the first character.
  trim_end(safe);
  if (safe.empty()) return is_file ? "x" : "_";
  if (safe[0] == '.') safe[0] = '_';
  // Only the part up to the first dot decides, as "con.notes" is no less reserved than "con"; it
  // becomes "con_.notes".
  const std::size_t dot = std::min(safe.find('.'), safe.size());
  if (is_reserved(safe.substr(0, dot))) safe.insert(dot, "_");
  return safe;
}

std::string title_sort(std::string_view title) {
  title = core::trim(title);
  for (const std::string_view article : {"the ", "an ", "a "}) {
    if (core::is_same_ascii(title.substr(0, article.size()), article))
      return std::string(title.substr(article.size())).append(", ").append(title.substr(0, article.size() - 1));
  }
  return std::string(title);
}

std::string build_path(const BookMetadata& book, std::string_view extension, std::string_view folder,
                       const NamingOptions& options) {
  const std::vector<std::string> tags = export_subjects(book);
  std::string rendered;
  std::string_view before;
  // A "/" within a value becomes "_", so that only those of the pattern split the result: the
  // title "1/2" does not put a file "2" into a folder "1".
  for (const Token& token : tokens_of(options.pattern)) {
    const std::string value =
        token.is_placeholder ? replaced(value_of(token.text, book, tags, options.title_as_is), "/", "_") : "";
    // Of a book without authors, "Dune - " is no name.
    if (token.is_placeholder && value.empty() && !before.contains('/'))
      rendered.resize(rendered.size() - before.size());
    // Remembers text only until the next placeholder. With "{title} - {authors}" and no authors,
    // the " - " is taken back; clearing it after a placeholder keeps a second empty one from
    // removing it again. Text with a "/" stays, as levels drops empty folders anyway.
    before = token.is_placeholder ? "" : token.text;
    rendered.append(value).append(before);
  }
  std::vector<std::string> names = levels(rendered);
  std::string file = names.empty() ? "book" : names.back();
  names.resize(names.empty() || !options.use_subdirs ? 0 : names.size() - 1);

  const auto place = std::ranges::find_if(tags, [](const std::string& tag) { return tag.starts_with('/'); });
  // News wins over a tag such as "/Fiction/SF". That tag replaces just the folders, while News
  // also replaces the file name by title and date, as in "Daily_2024-3-9".
  if (std::ranges::count(tags, "News")) {
    file = book.title + "_" + issue_date(book.published.value_or(""));
    names.assign(options.news_folder ? 1 : 0, "News");
  } else if (place != tags.end()) {
    names = levels(*place);
  }

  for (std::string& name : names) name = sanitize_component(name, options.ascii, false);
  names.push_back(sanitize_component(file, options.ascii, true));
  if (names.back()[0] == '_') names.back()[0] = 'x';  // readers hide such files

  const std::string ending = extension.empty() ? "" : "." + std::string(extension);
  shorten(names, ending, folder.empty() ? 0 : units(folder) + 1, options.path_budget);
  return join_path(folder, joined(names, "/", std::identity()) + ending);
}

std::string_view book_stem(std::string_view name) {
  constexpr std::string_view kepub = ".kepub.epub";
  return name.ends_with(kepub) ? name.substr(0, name.size() - kepub.size()) : stem_of(name);
}

// "Dune.epub" with 2 becomes "Dune_2.epub". To stay within 255 bytes the stem is cut and not the
// ending: "_2.epub" leaves it 248.
std::string numbered(std::string_view name, int number) {
  const std::size_t end = book_stem(name).size();
  const std::string ending = "_" + std::to_string(number) + std::string(name.substr(end));
  return std::string(core::cut_bytes(name.substr(0, end), name_limit - ending.size())) + ending;
}

std::string_view without_loose_end(std::string_view stem) {
  constexpr std::string_view loose = " -";
  return stem.size() > loose.size() && stem.ends_with(loose) ? stem.substr(0, stem.size() - loose.size()) : stem;
}

BookMetadata infer_from_filename(std::string_view stem, std::string_view pattern) {
  const std::size_t number = stem.find_last_not_of("0123456789");
  // Takes off the count that numbered adds, so "Dune_2" is read as "Dune". A stem of digits alone,
  // such as "1984", stays whole.
  if (number != stem.npos && number + 1 < stem.size() && stem[number] == '_') stem = stem.substr(0, number);
  stem = without_loose_end(stem);

  const std::vector<Token> tokens = tokens_of(name_of(pattern));
  std::optional<std::string_view> title, authors;
  std::string_view rest = stem;
  // Text has to stand right here; a placeholder reaches to the first place where the text behind
  // it is found, or to the end. Under "{title} - {authors}", "Dune - A & B" gives 4 bytes to the
  // title, 3 to the text and the rest to the authors. Where text is missing, the whole stem
  // becomes the title.
  for (auto token = tokens.begin(); token != tokens.end(); ++token) {
    std::size_t end = rest.size();
    if (!token->is_placeholder)
      end = rest.starts_with(token->text) ? token->text.size() : rest.npos;
    else if (token + 1 != tokens.end() && !token[1].is_placeholder)
      end = rest.find(token[1].text);
    if (end == rest.npos) return {.title = std::string(stem), .authors = {{"Unknown"}}};

    const std::string_view name = token->is_placeholder ? token->text : "", value = core::trim(rest.substr(0, end));
    if (!title && name == "title") title = value;
    if (!authors && (name == "author" || name == "authors" || name == "author_sort")) authors = value;
    rest.remove_prefix(end);
  }

  BookMetadata book{.title = std::string(title && !title->empty() ? *title : stem)};
  const std::string_view names = authors && !authors->empty() ? *authors : "Unknown", between = " & ";
  // The last name ends at the size, which puts `at` past it: "A & B" gives pieces at 0 and 4, then
  // `at` is 8 and the loop ends.
  for (std::size_t at = 0, end; at <= names.size(); at = end + between.size()) {
    end = std::min(names.find(between, at), names.size());
    book.authors.push_back({replaced(std::string(names.substr(at, end - at)), "&&", "&")});
  }
  return book;
}

std::string path_key(std::string_view path) {
  // exFAT compares capitals, and both small sigmas have the same.
  return replaced(core::lower(normalized(icu::Normalizer2::getNFCInstance, path)), "ς", "σ");
}

// NFKC also replaces compatibility forms, so that a title with the ligature "ﬁ" matches one
// spelled with "fi".
std::string match_form(std::string_view text) {
  // Lower case letter by letter: a capital sigma is the only one whose neighbours would count.
  return core::lower(replaced(normalized(icu::Normalizer2::getNFKCInstance, text), "Σ", "σ"));
}

// Only the first author counts, so that books still match when one side leaves out the others.
// Without authors the key ends in "|".
std::string match_key(const BookMetadata& book) {
  return match_form(book.title) + "|" + (book.authors.empty() ? "" : match_form(book.authors[0].name));
}

}  // namespace devices
