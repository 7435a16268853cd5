#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/formats/bytes.h"

namespace formats::pdf {

struct Object;
using Array = std::vector<Object>;
using Dict = std::vector<std::pair<std::string, Object>>;  // in source order, also repeated keys

struct Name {
  std::string text;
};
struct Reference {
  std::uint32_t number = 0;
  std::uint16_t generation = 0;
};
struct Stream {
  std::shared_ptr<const Dict> dict;
  ByteView data;  // still encoded, inside the file
};

// Immutable: a copy shares what it holds, so that a file cannot make us copy one big object again and again.
struct Object {
  std::variant<std::monostate, bool, std::int64_t, double, std::string, Name, std::shared_ptr<const Array>,
               std::shared_ptr<const Dict>, Reference, Stream>
      content;

  bool is_null() const { return content.index() == 0; }
  const Array* array() const;
  const Dict* dict() const;  // also of a stream
};

const Object* get(const Dict& dict, std::string_view key);  // the last entry with the key, or null

class Lexer {
 public:
  explicit Lexer(ByteView data, std::uint64_t pos = 0) : data(data), pos(pos) {}

  std::string_view token();  // a run of regular bytes; empty in front of a delimiter
  void expect_keyword(std::string_view keyword);
  Object object(int depth = 0);

  ByteView data;
  std::uint64_t pos;
};

}  // namespace formats::pdf
