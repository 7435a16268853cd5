/*
 * Rewrites a book's style sheets in one pass from left to right: imported sheets take the place of
 * their rule, font and charset rules vanish, and links to images become what `image_` gives.
 * convert() finds these places and hands import rules to imported(), which fetches the other sheet
 * and calls convert() again, one level deeper. The import budget and the two flags for vertical
 * text belong to the object and add up over its calls, so the flags are complete only when all
 * style text has been converted.
 */
#include "core/convert/azw3_css.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/formats/epub.h"

namespace convert {
namespace {

constexpr int deepest_import = 8;
constexpr std::string_view css_space = " \t\r\n\f";

std::string_view trim(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(css_space), text.size()));
  return text.substr(0, text.find_last_not_of(css_space) + 1);
}

bool is_name_character(char c) { return core::is_letter(c) || core::is_digit(c) || c == '-' || c == '_' || (c & 0x80); }

// Whether the word stands there, whole.
bool has_word(std::string_view css, std::size_t at, std::string_view word) {
  // Only the far end is checked, so a caller has to start where a name begins; `word` must be in
  // lower case.
  return (css[at] | 0x20) == word[0] && core::is_same_ascii(css.substr(at, word.size()), word) &&
         (at + word.size() == css.size() || !is_name_character(css[at + word.size()]));
}

// Behind what starts there: a string, a comment, the inside of "url(", or one character.
std::size_t skip(std::string_view css, std::size_t at) {
  const auto behind = [&](std::size_t end, std::size_t size) { return end == css.npos ? css.size() : end + size; };
  // An escape covers two bytes, so an escaped brace or quote closes nothing. The result lies
  // behind `at` but not past the end, which lets the loops that call this finish.
  if (css[at] == '\\') return std::min(at + 2, css.size());
  if (css.substr(at, 2) == "/*") return behind(css.find("*/", at + 2), 2);
  if (css[at] != '"' && css[at] != '\'') return at + 1;
  const char marks[] = {css[at], '\\', '\n'};  // an open string ends with its line
  for (++at; (at = css.find_first_of(std::string_view(marks, 3), at)) != css.npos; at += 2)
    if (css[at] != '\\') return at + 1;
  return css.size();
}

// Gives the place of the ")" itself, or the size of the text if there is none. Strings are skipped
// whole, so a ")" in quotes does not count.
std::size_t link_end(std::string_view css, std::size_t at) {  // `at` is behind "url("
  while (at < css.size() && css[at] != ')') at = skip(css, at);
  return at;
}

std::string_view unquoted(std::string_view text) {
  text = trim(text);
  if (text.size() >= 2 && (text[0] == '"' || text[0] == '\'') && text.back() == text[0])
    return text.substr(1, text.size() - 2);
  return text;
}

// Behind the rule that starts there: its ";", or the end of its block.
std::size_t rule_end(std::string_view css, std::size_t at) {
  std::size_t open = 0;
  while (at < css.size()) {
    const char c = css[at];
    // This "}" closes a block around the rule, as in "@media print { @import 'a.css' }", so it is
    // left in place.
    if (open == 0 && c == '}') return at;
    // A link such as "url(data:image/png;base64,...)" holds a ";" that must not end the rule.
    if (has_word(css, at, "url") && css.substr(at + 3).starts_with('(')) {
      at = link_end(css, at + 4);
      continue;
    }
    at = skip(css, at);
    if (c == '{') ++open;
    if (c == '}') --open;
    if (open == 0 && (c == '}' || c == ';')) return at;
  }
  return at;
}

// Whether the property whose name ends there begins with that value.
bool has_value(std::string_view css, std::size_t at, std::string_view value) {
  at = css.find_first_not_of(css_space, at);
  if (at == css.npos || css[at] != ':') return false;
  at = css.find_first_not_of(css_space, at + 1);
  return at != css.npos && has_word(css, at, value);
}

}  // namespace

std::string_view scheme_of(std::string_view link) {
  const std::size_t end = link.find_first_of(":/?#");
  return end != link.npos && link[end] == ':' ? link.substr(0, end) : "";
}

bool is_data_link(std::string_view link) { return core::is_same_ascii(link.substr(0, 5), "data:"); }

std::string KindleStyles::convert(std::string_view css, std::string_view path, int depth) {
  formats::epub::Links links(path);
  Rewriter rewriter(css);
  std::string_view word;  // the last one; before a block, what its rule is for
  bool is_of_pages = false;
  for (std::size_t at = 0; at < css.size();) {
    if (css[at] == '@' && has_word(css, at + 1, "import")) {
      const std::size_t end = rule_end(css, at);
      rewriter.replace(at, end, imported(css.substr(at + 7, end - at - 7), path, depth));
      at = end;
    } else if (css[at] == '@' && (has_word(css, at + 1, "font-face") || has_word(css, at + 1, "charset"))) {
      const std::size_t end = rule_end(css, at);
      rewriter.replace(at, end, {});
      at = end;
    } else if (has_word(css, at, "url") && css.substr(at + 3).starts_with('(')) {
      const std::size_t end = link_end(css, at + 4);
      const std::string_view target = unquoted(css.substr(at + 4, end - at - 4));
      const std::size_t behind = std::min(end + 1, css.size());
      if (!target.starts_with('#')) {  // else a part of a drawing
        // Data links go to `image_` as they stand, and paths once resolved against this sheet. Any
        // other scheme, such as "https", becomes "none", which CSS accepts where an image could
        // be.
        const auto link = is_data_link(target)        ? image_(target)
                          : scheme_of(target).empty() ? image_(links.resolve(target))
                                                      : std::nullopt;
        rewriter.replace(at, behind, link ? "url(" + *link + ")" : "none");
      }
      at = behind;
    } else if (is_name_character(css[at])) {
      constexpr std::string_view mode = "writing-mode";  // or "-epub-writing-mode"
      const std::size_t begin = at;
      while (at < css.size() && is_name_character(css[at])) ++at;
      word = css.substr(begin, at - begin);
      // Of "-epub-writing-mode", 18 characters long, the last 12 are compared, so the prefix does
      // not matter.
      if (word.size() >= mode.size() && has_word(css, at - mode.size(), mode) && has_value(css, at, "vertical-rl"))
        has_vertical_lines_ = true, has_vertical_pages_ |= is_of_pages;
    } else {
      // In "html, body {" the last name is "body", so the rule is for whole pages; in "body p {"
      // it is "p".
      if (css[at] == '{') is_of_pages = core::is_same_ascii(word, "html") || core::is_same_ascii(word, "body");
      at = skip(css, at);
    }
  }
  return rewriter.finish();
}

std::string KindleStyles::imported(std::string_view rule, std::string_view path, int depth) {
  rule = trim(rule.substr(0, rule.find_last_not_of(';') + 1));
  std::size_t end = 0;
  std::string_view link;
  if (has_word(rule, 0, "url") && rule.substr(3).starts_with('(')) {
    end = link_end(rule, 4);
    // `end` moves behind the ")". If that is missing, it lies one past the text, hence the
    // std::min further down.
    link = rule.substr(4, end++ - 4);
  } else if (!rule.empty()) {
    link = rule.substr(0, end = skip(rule, 0));
  }
  const std::string target = formats::epub::resolve(unquoted(link), path);
  const auto sheet = depth < deepest_import && left_ > 0 && !link.empty() ? sheet_(target) : std::nullopt;
  if (!sheet) return {};
  // The extra byte makes empty sheets cost something too. The depth limit alone would not do: two
  // sheets that import each other twice double the work at each level.
  left_ -= std::min<std::uint64_t>(sheet->size() + 1, left_);
  if (left_ == 0) return {};  // and none is read any more, which would count against the book
  std::string css = convert(*sheet, target, depth + 1);
  const std::string_view media = trim(rule.substr(std::min(end, rule.size())));
  // The rule `@import "a.css" print;` becomes an "@media print" block around the sheet.
  return media.empty() ? css : "@media " + std::string(media) + " {\n" + css + "\n}";
}

}  // namespace convert
