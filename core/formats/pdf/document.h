#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/pdf/lexer.h"

namespace formats::pdf {

// What reading one file may cost; exhausted when more is used than the limit.
struct WorkBudget {
  std::uint64_t limit = 0, used = 0;

  bool exhausted() const { return used > limit; }
  void charge(std::uint64_t work);
};

// An opened PDF. It borrows the file's bytes and the budget.
class Document {
 public:
  Document(ByteView file, WorkBudget& budget);

  const Dict& trailer() const { return trailer_; }
  // The object that a reference names, null when it cannot be loaded; any other object as it is.
  Object resolve(const Object& object);
  Object get_resolved(const Object& object, std::string_view key);
  std::vector<std::uint32_t> object_numbers() const;

 private:
  ByteView file_;
  WorkBudget& budget_;
  Dict trailer_;
  std::unordered_map<std::uint32_t, std::uint64_t> offsets_;
  std::vector<std::uint64_t> stream_ends_;
  std::optional<std::unordered_map<std::uint32_t, Object>> packed_;  // objects inside object streams
};

std::string stream_data(const Stream& stream);  // decoded

}  // namespace formats::pdf
