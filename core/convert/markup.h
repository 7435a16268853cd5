#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/formats/xml.h"

namespace convert {

// Copies a document and changes only what it is told to: time and memory stay linear. Changes come in the order of the
// text.
class Rewriter {
 public:
  explicit Rewriter(std::string_view source) : source_(source) {}

  void insert(std::size_t at, std::string_view text) { replace(at, at, text); }
  void replace(std::size_t begin, std::size_t end, std::string_view text);
  void replace(std::string_view part, std::string_view text) {  // `part` lies in the source
    const std::size_t begin = part.data() - source_.data();
    replace(begin, begin + part.size(), text);
  }

  std::size_t size() const { return result_.size(); }
  std::string finish();

 private:
  std::string_view source_;
  std::size_t copied_ = 0;
  std::string result_;
};

std::string escape(std::string_view text);  // for text and for attributes in double quotes

// The same document with plain characters in place of references that only HTML knows, such as "&nbsp;", or that need
// none, and with a sound declaration and type. Absent when it is not well-formed XML.
std::optional<std::string> strict_xml(std::string_view document);

// When the reader stands at a declaration or tag that names the document's encoding, makes it UTF-8.
void declare_utf8(Rewriter& rewriter, const formats::xml::Reader& at);

using formats::xml::html_entity;

}  // namespace convert
