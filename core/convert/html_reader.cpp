/*
 * Splits HTML of any quality into text, raw text, start tags and end tags. next() moves at_
 * forward and leaves the token's source, content and attributes in members; comments and
 * declarations are stepped over without a token. A "<" that begins nothing readable comes out as
 * text. Two memories keep broken input from being searched to its end again and again: find()
 * reuses its results, and ran_off_ confines tags after one that never closed.
 */
#include "core/convert/html_reader.h"

#include <algorithm>

#include "core/base/ascii.h"

namespace convert {
namespace {

constexpr std::string_view white_space = " \t\r\n\f";
constexpr std::size_t most_attributes = 100'000;  // of a tag: each takes far more room here than in the document

}  // namespace

std::size_t HtmlReader::find(Mark mark) {
  // In the order of Mark; those before script_end are searched for exactly as written.
  constexpr std::string_view marks[] = {"-->", "]]>", ">", "</script", "</style", "]"};
  const std::string_view text = marks[mark];
  std::size_t& found = found_[mark];
  // A result not yet passed is reused. npos is larger than every position, so a missing mark is
  // searched for once; 0 counts as not searched.
  if (found >= at_ && found != 0) return found;
  if (mark < script_end) return found = html_.find(text, at_);
  if (mark == subset_end) {  // the ">" behind it
    for (found = at_; (found = html_.find(text, found)) != html_.npos;) {
      // White space may stand between the bracket and the ">". Otherwise the search goes on from
      // the character found, which may be a bracket itself.
      found = html_.find_first_not_of(white_space, found + 1);
      if (found == html_.npos || html_[found] == '>') break;
    }
    return found;
  }
  for (found = at_; (found = html_.find("</", found)) != html_.npos; ++found)
    if (core::is_same_ascii(html_.substr(found, text.size()), text)) break;
  return found;
}

HtmlReader::Token HtmlReader::take(Token token, std::size_t end, std::string_view content) {
  source_ = html_.substr(at_, end - at_);
  content_ = content;
  at_ = end;
  return token_ = token;
}

HtmlReader::Token HtmlReader::next() {
  // After a script or style tag all up to its end tag is raw. Without an end tag the rest is read
  // as ordinary markup.
  if (!raw_element_.empty()) {
    const std::size_t end = find(core::is_same_ascii(raw_element_, "script") ? script_end : style_end);
    raw_element_ = {};
    if (end != html_.npos && end > at_) return take(Token::raw, end, html_.substr(at_, end - at_));
  }
  while (at_ < html_.size()) {
    const std::string_view rest = html_.substr(at_);
    if (rest[0] != '<') {
      const std::size_t end = std::min(rest.find('<'), rest.size());
      return take(Token::text, at_ + end, rest.substr(0, end));
    }
    if (rest.starts_with("<![CDATA[") && find(cdata_end) != html_.npos) {
      const std::size_t end = find(cdata_end);
      return take(Token::raw, end + 3, html_.substr(at_ + 9, end - at_ - 9));
    }
    if (rest.starts_with("<!--") && find(comment_end) != html_.npos) {
      at_ = find(comment_end) + 3;
    } else if ((rest.starts_with("<!") || rest.starts_with("<?")) && find(declaration_end) != html_.npos) {
      // An unclosed comment gets here too and ends at the next ">".
      at_ = behind_declaration();
    } else if (read_tag()) {
      return token_;
    } else {
      // "a < b" gives the texts "a ", "<" and " b".
      return take(Token::text, at_ + 1, rest.substr(0, 1));
    }
  }
  return take(Token::finished, at_, {});
}

// A document type may hold declarations of its own, in brackets.
std::size_t HtmlReader::behind_declaration() {
  // When the brackets declare an entity, the first ">" ends that entity and not the document type.
  // Without a closing bracket the first ">" has to do.
  const std::string_view front = html_.substr(at_, find(declaration_end) - at_);
  const bool has_subset = core::is_same_ascii(front.substr(0, 9), "<!DOCTYPE") && front.contains('[');
  return find(has_subset && find(subset_end) != html_.npos ? subset_end : declaration_end) + 1;
}

bool HtmlReader::read_tag() {
  const bool is_end = html_.substr(at_, 2) == "</";
  const std::size_t begin = at_ + (is_end ? 2 : 1);
  if (begin >= html_.size() || !core::is_letter(html_[begin]) || find(declaration_end) == html_.npos) return false;
  const std::size_t end = std::min(html_.find_first_of(" \t\r\n\f/<>", begin), html_.size());
  const std::string_view name = html_.substr(begin, end - begin);
  if (!read_attributes(end)) return false;
  if (!is_end && !is_empty_ && (core::is_same_ascii(name, "script") || core::is_same_ascii(name, "style")))
    raw_element_ = name;
  return true;
}

// Takes the whole tag, unless the document ends inside it. Every tag within such a one could run as far, so from then
// on a tag must end before the next begins.
bool HtmlReader::read_attributes(std::size_t at) {
  const std::string_view html = ran_off_ ? html_.substr(0, html_.find('<', at)) : html_;
  const std::string_view name = html.substr(at_, at - at_);
  const bool is_end = name.starts_with("</");
  attributes_.clear();
  is_empty_ = false;
  while ((at = html.find_first_not_of(white_space, at)) != html.npos) {
    if (html[at] == '>') {
      take(is_end ? Token::end : Token::start, at + 1, name.substr(is_end ? 2 : 1));
      return true;
    }
    // Stays true only if nothing but white space follows the slash; a later name or "=" resets it.
    is_empty_ = html[at] == '/';
    if (is_empty_ || html[at] == '=') {
      ++at;
      continue;
    }
    const std::size_t name_end = html.find_first_of(" \t\r\n\f/=>", at);
    if (name_end == html.npos) break;
    Attribute attribute{html.substr(at, name_end - at), {}};
    at = html.find_first_not_of(white_space, name_end);
    if (at == html.npos) break;
    if (html[at] == '=') {
      at = html.find_first_not_of(white_space, at + 1);
      if (at == html.npos) break;
      const bool is_quoted = html[at] == '"' || html[at] == '\'';
      std::size_t end = 0;
      if (is_quoted) {
        end = html.find(html[at], at + 1);
        ++at;
      } else {
        end = html.find_first_of(" \t\r\n\f>", at);
        // In src=a/> the slash belongs to the tag: the value is "a", and the loop meets the slash
        // next.
        if (end != html.npos && end > at && html[end] == '>' && html[end - 1] == '/') --end;
      }
      if (end == html.npos) break;
      attribute.raw = html.substr(at, end - at);
      at = end + (is_quoted ? 1 : 0);
    }
    if (attributes_.size() < most_attributes) attributes_.push_back(attribute);
  }
  // at_ has not moved, so next() gives the "<" as text and goes on behind it.
  ran_off_ = true;
  return false;
}

}  // namespace convert
