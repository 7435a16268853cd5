#pragma once
#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/xml.h"

namespace convert {

// Reads the tags and texts of any HTML, well-formed or not, in time linear in its length. Never fails: what cannot be a
// tag is text. All that it gives points into the document. Encodings that keep ASCII may be read undecoded.
class HtmlReader {
 public:
  enum class Token {
    start,
    end,
    text,  // with its references
    raw,   // text without references: CDATA, and what a style or a script holds
    finished
  };

  explicit HtmlReader(std::string_view html) : html_(html) {}

  Token next();  // comments, declarations and instructions are passed over

  Token token() const { return token_; }
  std::string_view source() const { return source_; }  // the whole token as written
  std::size_t offset() const { return source_.data() - html_.data(); }
  std::string_view text() const { return content_; }
  std::string_view name() const { return content_; }  // of a tag, as written
  bool is_empty() const { return is_empty_; }         // of a start tag: "<a/>"

  using Attribute = formats::xml::Attribute;
  const std::vector<Attribute>& attributes() const { return attributes_; }  // also those that stand there twice

 private:
  enum Mark { comment_end, cdata_end, declaration_end, script_end, style_end, subset_end };
  std::size_t find(Mark mark);
  Token take(Token token, std::size_t end, std::string_view content);
  std::size_t behind_declaration();
  bool read_tag();
  bool read_attributes(std::size_t at);

  std::string_view html_;
  std::size_t at_ = 0;
  std::array<std::size_t, 6> found_{};  // where each mark is next: a document may ask for one many times in vain
  std::string_view raw_element_;        // whose content comes next
  bool ran_off_ = false;                // a tag had no end

  Token token_ = Token::finished;
  std::string_view source_, content_;
  bool is_empty_ = false;
  std::vector<Attribute> attributes_;
};

}  // namespace convert
