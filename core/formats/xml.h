#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/html_entity.h"
#include "core/formats/bytes.h"

// XML as books hold it. Nothing is ever expanded or fetched: an entity that only a document type could define is
// absent.
namespace formats::xml {

// The text of a document in UTF-8 or, by its mark, UTF-16, with mended references. `document` names it in the error.
std::string decode(ByteView bytes, std::string_view document);

// The same text as XML where somebody wrote it as in a web page: "&amp;" for a bare "&", and the characters of names
// that only HTML knows, such as "&nbsp;". A text of more than 8 MiB stays as it is.
std::string mend_references(std::string text);

using core::html_entity;

std::string_view local_name(std::string_view name);  // what follows the last colon

// The character of a reference, given what stands between "&" and ";"; nothing for a name that XML itself does not
// know.
void push_entity(std::string& to, std::string_view name);

// An attribute's value with its references replaced and white space turned into blanks; nothing when it holds a
// reference that cannot be replaced.
std::optional<std::string> attribute_value(std::string_view raw);

struct Attribute {
  std::string_view name, raw;  // both point into the document; `raw` without its quotes
};

// A start tag, or one that also ends its element. It points into the document and outlives the reader.
class Tag {
 public:
  Tag() = default;
  explicit Tag(std::string_view inside);  // what stands between "<" and ">"

  std::string_view name() const { return name_; }
  std::string_view local_name() const { return xml::local_name(name_); }

  // The value of the first attribute with this local name, whatever its prefix.
  std::optional<std::string> attribute(std::string_view local_name) const;
  // All well-formed attributes in document order; of a repeated name the first.
  std::vector<Attribute> attributes() const;

 private:
  std::string_view name_, rest_;
};

enum class Token {
  start,
  empty,
  end,  // <a>, <a/>, </a>
  text,
  cdata,
  reference,  // &name; between tags
  other,      // a comment, declaration, processing instruction or document type
  finished
};

// Reads a document token by token, in time and memory linear in its length. Its text must outlive the reader and all
// that the reader gives. End tags must match their start tags; elements may stay open at the end.
class Reader {
 public:
  Reader(std::string_view text, std::string document) : text_(text), document_(std::move(document)) {}

  Token next();  // throws FormatError (xml)

  Token token() const { return token_; }
  std::string_view source() const { return source_; }  // the whole token as written
  std::size_t offset() const { return source_.data() - text_.data(); }
  std::size_t depth() const { return open_.size(); }  // of open elements, after this token

  const Tag& tag() const { return tag_; }          // of start and empty
  std::string_view name() const { return name_; }  // of start, empty and end
  std::string_view local_name() const { return xml::local_name(name_); }
  std::string_view content() const { return content_; }  // of text and cdata; of reference its name

  // Appends what text, cdata or reference stand for; other tokens stand for nothing.
  void append_text(std::string& to) const;

 private:
  [[noreturn]] void fail(std::string_view message, std::size_t at) const;
  std::size_t find_end(std::string_view mark, std::size_t from, std::string_view what) const;
  std::size_t tag_end() const;
  std::size_t document_type_end() const;
  Token take(Token token, std::size_t end);
  Token read_tag();
  Token read_end_tag();

  std::string_view text_;
  std::string document_;
  std::size_t at_ = 0;
  std::vector<std::string_view> open_;

  Token token_ = Token::finished;
  std::string_view source_, name_, content_;
  Tag tag_;
};

}  // namespace formats::xml
