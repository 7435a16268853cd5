/*
 * Makes a document fit for a strict XML parser, or gives nothing if that can't be done by small
 * replacements. Strict walks the reader's tokens once: what breaks a rule throws through `require`
 * and ends the attempt, while references, declarations and document types that can be mended are
 * handed to the rewriter. The mended text is put together only after the last token has passed.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/markup.h"
#include "core/formats/error.h"

namespace convert {
namespace {

using formats::xml::Token;

constexpr std::string_view xml_space = " \t\r\n";

// Whether a character may stand as it is: in text, which has no quotes to end, or also in an attribute's value.
bool is_plain(char32_t c, bool in_text) {
  // In text `&quot;` can become a bare quote, but in an attribute it stays a reference, where it
  // might end the value. `&amp;` and `&lt;` stay in both. So does `&#10;`, since a parser would
  // turn a bare line break in an attribute into a space.
  return c >= 0xA0 || (in_text && c >= 0x20 && c < 0x7F && c != '<' && c != '>' && c != '&');
}

void require(bool condition) {
  // The error carries no details because `strict_xml` catches it and turns it into an empty
  // result.
  if (!condition) throw formats::FormatError::xml({}, {});
}

bool take(std::string_view& text, std::string_view part) {
  const bool is_there = text.starts_with(part);
  if (is_there) text.remove_prefix(part.size());
  return is_there;
}

// Of a text in UTF-8.
bool is_declaration(std::string_view source) {
  std::string text = core::collapse(source);
  std::ranges::replace(text, '\'', '"');
  std::string_view rest = text;
  if (!take(rest, R"(<?xml version="1.0")")) return false;
  // Both parts may be absent, but their order is fixed: `take` moves on only after a match, so an
  // encoding behind `standalone` is left in the rest and fails the last comparison.
  take(rest, R"( encoding="utf-8")") || take(rest, R"( encoding="UTF-8")");
  take(rest, R"( standalone="yes")") || take(rest, R"( standalone="no")");
  return rest == "?>" || rest == " ?>";
}

// Compares only the shape. `<!DOCTYPE html PUBLIC "a" "b">` becomes `<!DOCTYPE html PUBLIC " "`,
// and behind the name ` PUBLIC " "` is left, which fits. With a single text behind PUBLIC it
// doesn't fit. What follows a `[` is not looked at.
bool is_document_type(std::string_view source) {
  std::string form;  // one quote for each text in quotes
  for (std::size_t at = 0; at < source.size() && source[at] != '[' && source[at] != '>'; ++at) {
    form += source[at] == '\'' ? '"' : source[at];
    // Jumps to the closing quote of the same sort, so that a `>` or `[` inside the quotes doesn't
    // end the loop. An unclosed quote goes to the end of the source.
    if (form.back() == '"') at = std::min(source.find(source[at], at + 1), source.size());
  }
  form = core::collapse(form);
  std::string_view rest = form;
  if (!take(rest, "<!DOCTYPE ")) return false;
  rest.remove_prefix(std::min(rest.find(' '), rest.size()));  // its name
  return rest.empty() || rest == " SYSTEM \"" || rest == " PUBLIC \" \"";
}

void check_name(std::string_view name) {
  const auto fits = [](char c) {
    // Bytes from 0x80 on pass unexamined, so letters beyond ASCII are accepted without being
    // decoded.
    return core::is_letter(c) || core::is_digit(c) || (c & 0x80) || c == '_' || c == ':' || c == '-' || c == '.';
  };
  require(!name.empty() && std::ranges::all_of(name, fits));
  require(name[0] != '-' && name[0] != '.' && !core::is_digit(name[0]));
  const std::size_t colon = name.find(':');
  // One colon may part a prefix from a name: `a:b` passes, `:a`, `a:` and `a:b:c` don't.
  require(colon == name.npos || (colon > 0 && colon == name.rfind(':') && colon + 1 < name.size()));
}

void check_characters(std::string_view text) {
  // Taken as unsigned, or the bytes of longer UTF-8 characters could count as negative and fail.
  require(std::ranges::all_of(text, [](unsigned char c) { return c >= 0x20 || c == '\t' || c == '\n' || c == '\r'; }));
  require(text.find("\uFFFE") == text.npos && text.find("\uFFFF") == text.npos);
}

class Strict {
 public:
  explicit Strict(std::string_view document) : reader_(document, {}), rewriter_(document) {
    check_characters(document);
  }

  std::string read() {
    bool has_root = false;
    while (reader_.next() != Token::finished) {
      const std::string_view source = reader_.source();
      const Token token = reader_.token();
      if (token == Token::start || token == Token::empty) {
        // A start tag is already counted in the depth and an empty one isn't, so a second root
        // shows as depth 1 or 0.
        require(!has_root || reader_.depth() > (token == Token::start ? 1 : 0));
        has_root = true;
        // Cuts off the brackets, and the slash of an empty tag: `<br/>` has 5 characters, of which
        // the 2 from position 1 are left.
        check_tag(source.substr(1, source.size() - (token == Token::start ? 2 : 3)));
      } else if (token == Token::other) {
        check_other(source);
      } else if (token != Token::end && reader_.depth() == 0) {
        // Outside the root only white space may stand; even a reference to a space is refused.
        require(token == Token::text && source.find_first_not_of(xml_space) == source.npos);
      } else if (token == Token::reference) {
        check_reference(source, true);
      } else if (token == Token::text) {
        require(source.find("]]>") == source.npos);
      }
    }
    require(has_root && reader_.depth() == 0);
    return rewriter_.finish();
  }

 private:
  void check_tag(std::string_view inside) {
    std::size_t at = std::min(inside.find_first_of(xml_space), inside.size());
    check_name(inside.substr(0, at));
    std::vector<std::string_view> names;
    while (true) {
      const std::size_t begin = inside.find_first_not_of(xml_space, at);
      if (begin == inside.npos) break;
      // Behind a value `at` is just past its closing quote, so `a="1"b="2"` fails for want of a
      // space.
      require(begin > at);
      const std::size_t name_end = inside.find_first_of(" \t\r\n=", begin);
      // An attribute without a value, as in `<input checked>`, finds no equals sign here and the
      // whole document is refused.
      const std::size_t equals = inside.find_first_not_of(xml_space, name_end);
      require(equals != inside.npos && inside[equals] == '=');
      names.push_back(inside.substr(begin, name_end - begin));
      check_name(names.back());
      const std::size_t quote = inside.find_first_not_of(xml_space, equals + 1);
      require(quote != inside.npos && (inside[quote] == '"' || inside[quote] == '\''));
      const std::size_t end = inside.find(inside[quote], quote + 1);
      require(end != inside.npos);
      // XML namespaces allow an empty value for `xmlns` but not for a prefix.
      require(end > quote + 1 || !names.back().starts_with("xmlns:"));
      check_value(inside.substr(quote + 1, end - quote - 1));
      at = end + 1;
    }
    // Sorting brings equal names together, so one look at neighbours finds a repeated attribute.
    std::ranges::sort(names);
    require(std::ranges::adjacent_find(names) == names.end());
  }

  void check_value(std::string_view value) {
    require(value.find('<') == value.npos);
    for (std::size_t at = 0; (at = value.find('&', at)) != value.npos;) {
      const std::size_t end = value.find(';', at);
      // A bare ampersand with no semicolon behind it in the value is not mended but refuses the
      // document.
      require(end != value.npos);
      check_reference(value.substr(at, end + 1 - at), false);
      at = end + 1;
    }
  }

  void check_reference(std::string_view source, bool in_text) {
    const std::string_view name = source.substr(1, source.size() - 2);
    std::string text;
    formats::xml::push_entity(text, name);
    // Names that `push_entity` leaves without text are looked up among those of HTML, as a strict
    // parser knows `&nbsp;` only from a document type. One unknown there too refuses the document.
    if (text.empty()) {
      const auto character = html_entity(name);
      require(character.has_value());
      core::append(text, *character);
    }
    std::size_t start = 0;
    if (is_plain(core::next_character(text, start), in_text)) rewriter_.replace(source, text);
  }

  void check_other(std::string_view source) {
    if (source.starts_with("<!--")) {
      // The 7 characters taken off are the opening 4 and the closing 3. XML allows no double
      // hyphen between them, nor a hyphen right before the end.
      require(source.substr(4, source.size() - 7).find("--") == source.npos && !source.ends_with("--->"));
    } else if (source.starts_with("<?")) {
      const std::string_view name = source.substr(2, source.find_first_of(" \t\r\n?", 2) - 2);
      const bool is_declared = core::is_same_ascii(name, "xml");
      require(!is_declared || reader_.offset() == 0);
      // An unusual declaration gives way to a plain one in UTF-8; another instruction is dropped
      // if its name is empty or has a colon.
      if (is_declared ? !is_declaration(source) : name.empty() || name.contains(':'))
        rewriter_.replace(source, is_declared ? R"(<?xml version="1.0" encoding="utf-8"?>)" : "");
    } else {
      require(reader_.depth() == 0);
      // The flag is set even when the first type is dropped, so a later one never takes its place.
      if (std::exchange(has_type_, true) || !is_document_type(source)) rewriter_.replace(source, "");
    }
  }

  formats::xml::Reader reader_;
  Rewriter rewriter_;
  bool has_type_ = false;
};

}  // namespace

std::optional<std::string> strict_xml(std::string_view document) try {
  return Strict(document).read();
} catch (const formats::FormatError&) { return {}; }

}  // namespace convert
