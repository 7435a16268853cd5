#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/pdf/cipher.h"

namespace formats::pdf {

// What reading one file may cost: bytes looked at, of which the limit grows with the file, and the objects that are in
// memory at a time. Too many of these exhaust it too.
struct WorkBudget {
  std::uint64_t limit = 0, used = 0, objects = 0;

  bool exhausted() const { return used > limit; }
  void check() const;  // throws when exhausted
  void charge(std::uint64_t work);
};

// The part of a text, array or dictionary in the objects of the budget, given back when that goes. What is larger than
// a plain object counts for several.
class Claim {
 public:
  explicit Claim(WorkBudget* budget) : budget_(budget) {}
  Claim(Claim&& other) noexcept : budget_(std::exchange(other.budget_, nullptr)), objects_(other.objects_) {}
  ~Claim() {
    if (budget_) budget_->objects -= objects_;
  }
  void add(std::uint64_t objects);

 private:
  WorkBudget* budget_;
  std::uint64_t objects_ = 0;
};

struct Object;
using Array = std::vector<Object>;
using Dict = std::vector<std::pair<std::string, Object>>;  // in source order, also repeated keys

struct String {
  std::shared_ptr<const std::string> bytes;
};
struct Name {
  std::shared_ptr<const std::string> bytes;
};
struct Reference {
  std::uint32_t number = 0;
  std::uint16_t generation = 0;
};
struct Stream {
  std::shared_ptr<const Dict> dict;
  ByteView data;                                   // still encoded, inside the file
  std::shared_ptr<const std::string> decrypted{};  // what `data` is then part of
};

// Immutable and small: a copy shares what it holds, so that a file cannot make us copy one big object again and again.
// It must not outlive the budget that its lexer has.
struct Object {
  std::variant<std::monostate, bool, std::int64_t, double, String, Name, std::shared_ptr<const Array>,
               std::shared_ptr<const Dict>, Reference, std::shared_ptr<const Stream>>
      content;

  template <class T>
  const T* as() const {
    return std::get_if<T>(&content);
  }
  bool is_null() const { return content.index() == 0; }
  bool is_name(std::string_view name) const { return as<Name>() && *as<Name>()->bytes == name; }
  const std::string* string() const { return as<String>() ? as<String>()->bytes.get() : nullptr; }
  const Array* array() const;
  const Dict* dict() const;  // also of a stream
  const Stream* stream() const;
  std::optional<std::int64_t> number() const;  // an integer, or a real number without its fraction
};

const Object* get(const Dict& dict, std::string_view key);  // the last entry with the key, or null

bool is_white_space(char c);
bool is_regular(char c);  // neither white space nor a delimiter

class Lexer {
 public:
  explicit Lexer(ByteView data, std::uint64_t pos = 0, WorkBudget* budget = nullptr)
      : data(data), pos(pos), budget(budget) {}

  std::string_view token();  // a run of regular bytes; empty in front of a delimiter
  void expect_keyword(std::string_view keyword);
  Object object(int depth = 0);

  ByteView data;
  std::uint64_t pos;
  WorkBudget* budget;
  std::uint64_t parsed = 0;        // objects so far, also those inside others
  const Cipher* cipher = nullptr;  // of the strings

 private:
  void skip();  // white space and comments
  Object literal_string();
  Object hex_string();
  Object string(std::string bytes, Claim claim);
  Object array(int depth);
  Object dictionary(int depth);
  Object number_or_keyword();
  std::string name(Claim& claim);
};

}  // namespace formats::pdf
