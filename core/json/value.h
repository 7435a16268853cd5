#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "core/json/record.h"

namespace json {

class Reader;
class Writer;

// Any JSON value. Members of an object are sorted by the bytes of their keys; a later one replaces an earlier one.
class Value {
 public:
  using List = std::vector<Value>;
  using Object = std::map<std::string, Value, std::less<>>;

  Value() = default;  // null
  Value(std::nullptr_t) {}
  Value(std::same_as<bool> auto value) : data_(value) {}
  template <std::integral T>
    requires(!std::same_as<T, bool>)
  Value(T value) : Value(Whole{value < 0, static_cast<std::uint64_t>(value)}) {}
  Value(double value);  // null when not finite
  Value(std::string value);
  Value(std::string_view value);
  Value(const char* value);
  Value(List value);
  Value(Object value);
  template <class E>
    requires std::is_enum_v<E>
  Value(E value);  // the text of a declared enumeration
  template <class T>
  Value(const std::optional<T>& value) : Value(value ? Value(*value) : Value()) {}

  Value(const Value&);
  Value(Value&&) noexcept;
  Value& operator=(const Value&);
  Value& operator=(Value&&) noexcept;
  ~Value();

  // Each of these gives nothing when the value is of another kind.
  bool is_null() const { return data_.index() == 0; }
  const bool* boolean() const { return std::get_if<bool>(&data_); }
  const std::string* text() const { return std::get_if<std::string>(&data_); }
  const List* list() const { return std::get_if<List>(&data_); }
  List* list() { return std::get_if<List>(&data_); }
  const Object* object() const { return std::get_if<Object>(&data_); }
  Object* object() { return std::get_if<Object>(&data_); }
  std::optional<double> number() const;          // whole or not
  std::optional<std::int64_t> integer() const;   // only a whole one in range
  std::optional<std::uint64_t> natural() const;  // only a whole one that is not negative

  const Value& operator[](std::string_view key) const;  // null where there is no such member, or no object

  // 12 and 12.0 differ.
  friend bool operator==(const Value&, const Value&);

 private:
  // Whole numbers below 0 are kept as signed, all others as unsigned.
  struct Whole {
    bool is_negative;
    std::uint64_t bits;
  };
  explicit Value(Whole whole);

  friend bool read_any(Reader&, Value&);
  friend void write_any(Writer&, const Value&);

  std::variant<std::nullptr_t, bool, std::uint64_t, std::int64_t, double, std::string, List, Object> data_;
};

const Type& json_type(const Value*);

Value to_value(const Type& type, const void* from);
bool from_value(const Value& value, const Type& type, void* to, Error& error);

template <class T>
Value to_value(const T& from) {
  return to_value(TypeOf<T>::get(), &from);
}

template <class E>
  requires std::is_enum_v<E>
Value::Value(E value) : Value(to_value(value)) {}

// As `decode`; the message names no place.
template <class T>
[[nodiscard]] bool from_value(const Value& value, T& to, Error& error) {
  T fresh{};
  if (!from_value(value, TypeOf<T>::get(), &fresh, error)) return false;
  to = std::move(fresh);
  return true;
}

}  // namespace json
