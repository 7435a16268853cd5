/*
 * Edits markup as text: a Rewriter copies the source up to each change and the rest in finish(),
 * and declare_utf8() uses it to correct the encoding that a document states.
 */
#include "core/convert/markup.h"

#include <utility>

#include "core/base/text.h"

namespace convert {

void Rewriter::replace(std::size_t begin, std::size_t end, std::string_view text) {
  // `begin` must not lie before copied_, or the unsigned difference wraps. With "abcdef",
  // replacing 2 to 4 by "X" gives "abX", and finish() adds "ef".
  result_ += source_.substr(copied_, begin - copied_);
  result_ += text;
  copied_ = end;
}

std::string Rewriter::finish() {
  replace(source_.size(), source_.size(), {});
  return std::move(result_);
}

std::string escape(std::string_view text) {
  std::string escaped;
  escaped.reserve(text.size());
  for (std::size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (c == '&') {
      escaped += "&amp;";
    } else if (c == '<') {
      escaped += "&lt;";
    } else if (c == '>') {
      escaped += "&gt;";
    } else if (c == '"') {
      escaped += "&quot;";
    } else if (const auto rest = text.substr(at, 3); rest == "\uFFFE" || rest == "\uFFFF") {
      // Each is three bytes in UTF-8; the loop itself steps over the third.
      at += 2;  // XML has no such characters, nor most control characters
    } else if (static_cast<unsigned char>(c) >= 0x20 || c == '\t' || c == '\n' || c == '\r') {
      escaped += c;
    }
  }
  return escaped;
}

void declare_utf8(Rewriter& rewriter, const formats::xml::Reader& at) {
  using formats::xml::Token;
  formats::xml::Tag tag;
  if (at.token() == Token::other && at.source().starts_with("<?xml ")) {
    // Without "<?" and "?>" the declaration reads like a tag named "xml".
    tag = formats::xml::Tag(at.source().substr(2, at.source().size() - 4));
  } else if ((at.token() == Token::start || at.token() == Token::empty) && at.local_name() == "meta") {
    tag = at.tag();
  }
  for (const auto& [name, raw] : tag.attributes()) {
    constexpr std::string_view key = "charset=";
    const std::size_t found = name == "content" ? core::lower(raw).find(key) : raw.npos;
    if (name == "encoding" || name == "charset") {
      rewriter.replace(raw, "utf-8");
    } else if (found != raw.npos) {
      // In "text/html; charset=iso-8859-1" the key is at 11, so the part from 19 on is replaced.
      const std::string_view encoding = raw.substr(found + key.size());
      rewriter.replace(encoding.substr(0, encoding.find_first_of("; ")), "utf-8");
    }
  }
}

}  // namespace convert
