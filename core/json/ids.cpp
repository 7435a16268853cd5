/*
 * Maps Id and BlobHash to JSON strings and back: the reader supplies the text, parse converts it,
 * and a result that tests false becomes the reader's failure.
 */
#include "core/base/ids.h"

#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace core {

bool json_read(json::Reader& reader, Id& to) {
  std::string_view text;
  if (!reader.text(text, "a formatted UUID string")) return false;
  to = Id::parse(text);
  // fail gives false, so one expression both tests the id and reports it.
  return to || reader.fail("UUID parsing failed: " + json::quoted(text) + " is none");
}
void json_write(json::Writer& writer, const Id& from) { writer.text(from.text()); }

bool json_read(json::Reader& reader, BlobHash& to) {
  std::string_view text;
  if (!reader.text(text)) return false;
  to = BlobHash::parse(text);
  return to || reader.fail(std::string(BlobHash::invalid));
}
void json_write(json::Writer& writer, const BlobHash& from) { writer.text(from.text()); }

}  // namespace core
