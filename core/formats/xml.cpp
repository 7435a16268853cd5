/*
 * Decodes a document to UTF-8, mends references that XML would not accept, and splits the text
 * into tokens. `decode` comes first and yields the string that a `Reader` then walks with `next`,
 * which dispatches on the characters at `at_` and records the token through `take`. Names,
 * contents and tags are views into that string, so nothing is copied until `append_text` or
 * `attribute_value` resolves references. The reader is strict about nesting and unclosed
 * constructs, while attributes are parsed on demand and malformed ones are skipped.
 */
#include "core/formats/xml.h"

#include <unordered_set>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/formats/text.h"

namespace formats::xml {
namespace {

constexpr std::string_view xml_space = " \t\r\n";

std::string_view trim_start(std::string_view text) {
  // Text of nothing but white space gives `npos`, which `substr` would answer with an exception;
  // the minimum turns it into an empty rest.
  return text.substr(std::min(text.find_first_not_of(xml_space), text.size()));
}

// When nothing but white space is found, `npos` + 1 wraps to 0 and the result is empty.
std::string_view trim_end(std::string_view text) { return text.substr(0, text.find_last_not_of(xml_space) + 1); }

// Surrogates, U+FFFE, U+FFFF and most control characters are not allowed in XML, not even as a
// numeric reference such as "&#0;".
bool is_character(std::uint32_t c) {
  return c == '\t' || c == '\n' || c == '\r' || (c >= 0x20 && c < 0xD800) || (c >= 0xE000 && c < 0xFFFE) ||
         (c >= 0x10000 && c < 0x110000);
}

bool is_name_character(char c) {
  // The high bit admits the bytes of UTF-8 sequences beyond ASCII, and "#" lets numeric references
  // pass as names.
  return core::is_letter(c) || core::is_digit(c) || (c & 0x80) || std::string_view("#_:-.").contains(c);
}

std::optional<char32_t> character_of(std::string_view name) {
  if (name.starts_with('#')) {
    // "#x41" and "#65" both give "A"; the "x" must be a small letter.
    const bool hexadecimal = name.starts_with("#x");
    name.remove_prefix(hexadecimal ? 2 : 1);
    const auto c = core::read_number<std::uint32_t>(name, hexadecimal ? 16 : 10);
    return c && is_character(*c) ? std::optional<char32_t>(*c) : std::nullopt;
  }
  if (name == "lt") return '<';
  if (name == "gt") return '>';
  if (name == "amp") return '&';
  if (name == "apos") return '\'';
  if (name == "quot") return '"';
  return {};
}

void append_lines(std::string& to, std::string_view text) {  // each kind of line end becomes a line feed
  while (true) {
    const std::size_t end = text.find('\r');
    to += text.substr(0, end);
    if (end == text.npos) return;
    to += '\n';
    // CR LF is skipped as a pair, so "a\r\nb\rc" gets two line feeds and not three.
    text.remove_prefix(end + (text.substr(end).starts_with("\r\n") ? 2 : 1));
  }
}

// Takes the next well-formed attribute off the front of `rest`.
std::optional<Attribute> take_attribute(std::string_view& rest) {
  // Malformed pieces are passed over and the search goes on: of `a b=1 c="2"` only `c` is
  // returned.
  while (true) {
    rest = trim_start(rest);
    if (rest.empty()) return {};
    const std::size_t name_end = std::min(rest.find_first_of(" \t\r\n="), rest.size());
    const std::string_view name = rest.substr(0, name_end);
    rest = trim_start(rest.substr(name_end));
    if (!rest.starts_with('=')) continue;  // a name without a value
    rest = trim_start(rest.substr(1));
    if (!rest.starts_with('"') && !rest.starts_with('\'')) {  // a value without quotes
      rest.remove_prefix(std::min(rest.find_first_of(xml_space), rest.size()));
      continue;
    }
    const std::size_t end = rest.find(rest[0], 1);
    // Without the closing quote there is no telling where the next attribute starts, so the rest
    // of the tag is given up.
    if (end == rest.npos) return {};
    const std::string_view raw = rest.substr(1, end - 1);
    rest.remove_prefix(end + 1);
    if (!name.empty()) return Attribute{name, raw};
  }
}

}  // namespace

std::string decode(ByteView bytes, std::string_view document) {
  if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) {
    bool damaged = false;
    // The mark FE FF means big endian, FF FE little endian; the mark itself is not decoded.
    std::string text = decode_utf16(bytes.from(2), bytes[0] == 0xFE, &damaged);
    if (damaged) throw FormatError::xml(document, "invalid UTF-16: unpaired surrogate");
    return mend_references(std::move(text));
  }
  if (bytes.starts_with("\xEF\xBB\xBF")) bytes = bytes.from(3);
  // Damaged input is refused here and not replaced by U+FFFD; the position counts from after a
  // byte order mark.
  if (const auto fault = first_utf8_fault(bytes))
    throw FormatError::xml(document, "invalid UTF-8 at byte " + std::to_string(*fault));
  return mend_references(std::string(bytes.text()));
}

std::string mend_references(std::string text) {
  constexpr std::size_t longest = 8'388'608;  // what is mended may be five times as long
  if (text.size() > longest) return text;
  constexpr std::string_view section_mark = "<![CDATA[";  // in there "&" is a character as any other
  std::string mended;
  // `copied` is how much of `text` is already dealt with in `mended`; `section` and `section_end`
  // follow the CDATA sections and only move forward, which keeps the work linear.
  std::size_t copied = 0, section = text.find(section_mark), section_end = 0;
  for (std::size_t at = text.find('&'); at != text.npos; at = text.find('&', at + 1)) {
    // Moves on to the last section that starts before this "&". An unclosed one reaches to the end
    // of the text, and `npos` ends the loop when no more follow.
    for (; section < at; section = text.find(section_mark, section_end))
      section_end = std::min(text.find("]]>", section), text.size());
    if (at < section_end) continue;
    const auto end = std::find_if_not(text.begin() + at + 1, text.end(), is_name_character);
    const std::string_view name(text.begin() + at + 1, end);
    if (name.empty() || end == text.end() || *end != ';') {
      // "R&D" becomes "R&amp;D": no semicolon ends the name, so the "&" was meant as a character.
      mended.append(text, copied, at + 1 - copied) += "amp;";
      copied = at + 1;
    } else if (const auto character = html_entity(name); character && !character_of(name)) {
      // Names that XML knows stay references, since a "<" put in for "&lt;" would be read as
      // markup. Names that neither side knows stay as written too. The 2 stands for "&" and ";".
      core::append(mended.append(text, copied, at - copied), *character);
      copied = at + name.size() + 2;
    }
  }
  // A mended reference leaves `copied` at 1 or more, so 0 means that the text is unchanged.
  if (copied == 0) return text;
  return std::move(mended.append(text, copied));
}

std::string_view local_name(std::string_view name) { return name.substr(name.rfind(':') + 1); }

void push_entity(std::string& to, std::string_view name) {
  if (const auto c = character_of(name)) core::append(to, *c);
}

std::optional<std::string> attribute_value(std::string_view raw) {
  std::string value;
  value.reserve(raw.size());
  for (std::size_t at = 0; at < raw.size(); ++at) {
    const char c = raw[at];
    if (c == '&') {
      const std::size_t end = raw.find(';', at);
      if (end == raw.npos) return {};
      const auto character = character_of(raw.substr(at + 1, end - at - 1));
      if (!character) return {};
      core::append(value, *character);
      // The loop's own step then moves past the semicolon.
      at = end;
    } else if (xml_space.find(c) == xml_space.npos) {
      // White space written as a reference does not come this way: "&#10;" keeps its line feed,
      // while a bare one becomes a blank.
      value += c;
    } else if (c != '\n' || at == 0 || raw[at - 1] != '\r') {  // CR LF is one line end
      value += ' ';
    }
  }
  return value;
}

// `rest_` is computed from `name_`, which relies on `name_` being declared before it.
Tag::Tag(std::string_view inside)
    : name_(inside.substr(0, inside.find_first_of(xml_space))), rest_(inside.substr(name_.size())) {}

std::optional<std::string> Tag::attribute(std::string_view local_name) const {
  std::string_view rest = rest_;
  // "href" also finds "xlink:href". The first match decides, even when its value cannot be
  // resolved.
  while (const auto attribute = take_attribute(rest))
    if (xml::local_name(attribute->name) == local_name) return attribute_value(attribute->raw);
  return {};
}

std::vector<Attribute> Tag::attributes() const {
  std::vector<Attribute> attributes;
  std::unordered_set<std::string_view> seen;
  std::string_view rest = rest_;
  // Whole names are compared, so "id" and "a:id" both stay.
  while (const auto attribute = take_attribute(rest))
    if (seen.insert(attribute->name).second) attributes.push_back(*attribute);
  return attributes;
}

void Reader::fail(std::string_view message, std::size_t at) const {
  throw FormatError::xml(document_, std::string(message) + " at byte " + std::to_string(at));
}

std::size_t Reader::find_end(std::string_view mark, std::size_t from, std::string_view what) const {
  const std::size_t end = text_.find(mark, from);
  // The error gives the start of the token, not the place where the search began.
  if (end == text_.npos) fail(std::string("unclosed ").append(what), at_);
  return end + mark.size();
}

// A ">" inside quotes belongs to an attribute.
std::size_t Reader::tag_end() const {
  for (std::size_t at = at_ + 1; (at = text_.find_first_of("\"'>", at)) != text_.npos; ++at) {
    if (text_[at] == '>') return at + 1;
    // Jumps to the matching quote, so in `<a t="x>y">` the first ">" is passed over.
    at = text_.find(text_[at], at + 1);
    if (at == text_.npos) break;
  }
  fail("unclosed tag", at_);
}

// A document type may hold declarations of its own, with quotes and comments.
std::size_t Reader::document_type_end() const {
  // Counts open "<". The scan starts on the one of the document type itself, so the count is at
  // least 1 before a ">" can lower it: `<!DOCTYPE a [<!ENTITY b ">">]>` goes 1, 2, 1, 0, the
  // quoted ">" being skipped.
  std::size_t open = 0;
  for (std::size_t at = at_; (at = text_.find_first_of("\"'<>", at)) != text_.npos; ++at) {
    if (text_.substr(at).starts_with("<!--")) {
      // Comments are skipped whole, since an apostrophe in one would otherwise open a quoted
      // string.
      at = find_end("-->", at + 4, "comment") - 1;
    } else if (text_[at] == '<') {
      ++open;
    } else if (text_[at] == '>') {
      if (--open == 0) return at + 1;
    } else if ((at = text_.find(text_[at], at + 1)) == text_.npos) {
      break;
    }
  }
  fail("unclosed document type", at_);
}

Token Reader::take(Token token, std::size_t end) {
  // The source needs the old `at_`, so it is set before the position moves.
  source_ = text_.substr(at_, end - at_);
  at_ = end;
  return token_ = token;
}

Token Reader::next() {
  const std::string_view rest = text_.substr(at_);
  if (rest.empty()) return take(Token::finished, at_);
  if (rest[0] == '&') {
    // Stopping at "&" and "<" too keeps a bare "&" from swallowing markup up to some distant
    // semicolon.
    const std::size_t end = text_.find_first_of(";&<", at_ + 1);
    if (end == text_.npos || text_[end] != ';') fail("unclosed reference", at_);
    content_ = text_.substr(at_ + 1, end - at_ - 1);
    return take(Token::reference, end + 1);
  }
  if (rest[0] != '<') {
    // Text also ends at a reference, so "a&amp;b" comes as three tokens, which callers can join
    // with `append_text`.
    const std::size_t end = std::min(text_.find_first_of("<&", at_), text_.size());
    content_ = text_.substr(at_, end - at_);
    return take(Token::text, end);
  }
  if (rest.starts_with("</")) return read_end_tag();
  if (rest.starts_with("<?")) return take(Token::other, find_end("?>", at_ + 2, "processing instruction"));
  if (rest.starts_with("<!--")) return take(Token::other, find_end("-->", at_ + 4, "comment"));
  if (rest.starts_with("<![CDATA[")) {
    const std::size_t end = find_end("]]>", at_ + 9, "CDATA section");
    content_ = text_.substr(at_ + 9, end - 3 - (at_ + 9));
    return take(Token::cdata, end);
  }
  // Must follow the tests for comments and CDATA sections, which start with "<!" as well.
  if (rest.starts_with("<!")) return take(Token::other, document_type_end());
  return read_tag();
}

Token Reader::read_tag() {
  const std::size_t end = tag_end();
  // `end` lies after the ">", so the character before that is at `end` - 2. For "<a/>" the length
  // is 4 - 3 = 1, which leaves "a" without the slash.
  const bool empty = text_[end - 2] == '/';
  tag_ = Tag(text_.substr(at_ + 1, end - at_ - (empty ? 3 : 2)));
  name_ = tag_.name();
  if (name_.empty()) fail("tag without a name", at_);
  // The whole name is kept, prefix included, for `read_end_tag` to compare; an empty element has
  // no end tag and never enters the stack.
  if (!empty) open_.push_back(name_);
  return take(empty ? Token::empty : Token::start, end);
}

Token Reader::read_end_tag() {
  const std::size_t end = find_end(">", at_ + 2, "tag");
  // Blanks are allowed after the name, as in "</a >", but not before it.
  name_ = trim_end(text_.substr(at_ + 2, end - at_ - 3));
  if (open_.empty() || open_.back() != name_) fail("end tag without its start tag", at_);
  open_.pop_back();
  return take(Token::end, end);
}

void Reader::append_text(std::string& to) const {
  // Line ends are made uniform in plain text, while a carriage return written as "&#13;" arrives
  // as a reference and stays one.
  if (token_ == Token::text) append_lines(to, content_);
  if (token_ == Token::cdata) to += content_;
  if (token_ == Token::reference) push_entity(to, content_);
}

}  // namespace formats::xml
