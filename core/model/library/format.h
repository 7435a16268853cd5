#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

// The format of a book file. One that this program does not know keeps the service's word for it.
struct BookFormat {
  enum Kind { epub, kepub, mobi, azw3, kfx, pdf, cbz, txt, azw, azw4, topaz, fb2, cbr, djvu, other };
  Kind kind = other;
  std::string name;  // of another format

  BookFormat() = default;
  BookFormat(Kind kind) : kind(kind) {}

  static BookFormat from_word(std::string_view word);                     // as the service calls it, in its exact case
  static std::optional<BookFormat> from_filename(std::string_view name);  // by the longest known ending, in any case
  std::string_view word() const;

  bool operator==(const BookFormat&) const = default;
};
bool json_read(json::Reader&, BookFormat&);
void json_write(json::Writer&, const BookFormat&);

}  // namespace model
