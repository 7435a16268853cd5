/*
 * Walks through a decoded document token by token, gathering text and reading attributes, and
 * traps if the tokens leave a gap or overlap.
 */
#include "core/formats/xml.h"
#include "core/formats/error.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace formats::xml;
  try {
    const std::string text = decode(std::string_view(reinterpret_cast<const char*>(data), size), "a.xml");
    std::string collected;
    std::size_t at = 0;
    for (Reader reader(text, "a.xml"); reader.next() != Token::finished;) {
      // A token must also have some source, or the loop might never come to an end.
      if (reader.offset() != at || reader.source().empty()) __builtin_trap();  // the tokens cover the document
      at += reader.source().size();
      reader.append_text(collected);
      // Tokens that sort after empty are not asked for a tag.
      if (reader.token() > Token::empty) continue;
      reader.tag().attribute("href");
      for (const auto& attribute : reader.tag().attributes()) attribute_value(attribute.raw);
    }
  } catch (const formats::FormatError&) {}
  return 0;
}
