/*
 * Compares list cursors and moves them between JSON text and an optional string.
 */
#include "core/model/page.h"

#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {

bool operator==(const Cursor& a, const Cursor& b) {
  // The casts pick the comparison of the base class; a plain a == b would call this function again
  // without end.
  return static_cast<const std::optional<std::string>&>(a) == static_cast<const std::optional<std::string>&>(b);
}

bool json_read(json::Reader& reader, Cursor& to) {
  std::string_view text;
  if (!reader.text(text)) return false;
  to.reset();
  if (!text.empty()) to.emplace(text);
  return true;
}

// The cursor must hold a text, since it is dereferenced unchecked.
void json_write(json::Writer& writer, const Cursor& from) { writer.text(*from); }

}  // namespace model
