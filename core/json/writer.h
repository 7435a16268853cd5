#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace json {

// Writes one value after the other. Inside of brackets `key` stands before each member, `item` before each element.
class Writer {
 public:
  explicit Writer(bool is_pretty = false) : is_pretty_(is_pretty) {}

  void null() { to_ += "null"; }
  void boolean(bool value) { to_ += value ? "true" : "false"; }
  void integer(std::uint64_t value);
  void integer(std::int64_t value);
  void real(double value);  // the shortest text that reads back the same; null when not finite
  void real(float value);
  void text(std::string_view value);

  void open(char bracket);  // '[' or '{'
  void close(char bracket);
  void item();
  void key(std::string_view key);
  void colon() { to_ += is_pretty_ ? ": " : ":"; }

  std::string take() { return std::move(to_); }

 private:
  void line();

  std::string to_;
  int depth_ = 0;
  bool is_pretty_;
  bool is_first_ = true;
};

// For messages: between marks, cut when long.
std::string quoted(std::string_view text, char mark = '"');

}  // namespace json
