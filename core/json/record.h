#pragma once

// Records that are read from JSON and written to it.
//
//   // book.h: a plain struct, and one line in the struct's own namespace
//   struct Series { std::string name; std::optional<double> index; };
//   JSON_DECLARE(Series);                                  // how it is read and written, and ==
//
//   // book.cpp
//   #include "core/json/codec.h"                           // describes all macros; no header includes it
//   JSON_RECORD(Series, F(name), F(index))
//
//   // anywhere
//   json::Error error;
//   Series series;
//   if (!json::decode(text, series, error)) show(error.message);
//   std::string text = json::encode(series);

#include <string>
#include <string_view>
#include <utility>

namespace json {

struct Type;

struct Error {
  std::string message;  // from a text with the place: "missing field `title` at line 1 column 14"
};

// The description of T. `codec.h` adds numbers, texts, containers and types with a form of their own.
template <class T>
struct TypeOf {
  static const Type& get() { return json_type(static_cast<const T*>(nullptr)); }
};

// What JSON_DECLARE compares: records and unions. Enumerations have their own ==.
struct Nothing;
template <class T, bool is_enum = __is_enum(T)>
struct ComparedAs {
  using Type = T;
};
template <class T>
struct ComparedAs<T, true> {
  using Type = Nothing;
};
template <class T>
using Compared = typename ComparedAs<T>::Type;

bool read_whole(std::string_view text, const Type& type, void* to, Error& error);
std::string write_whole(const Type& type, const void* from, bool pretty);
bool equal(const Type& type, const void* a, const void* b);

// Reads the whole text; `to` is changed only when that succeeds.
template <class T>
[[nodiscard]] bool decode(std::string_view text, T& to, Error& error) {
  T fresh{};
  if (!read_whole(text, TypeOf<T>::get(), &fresh, error)) return false;
  to = std::move(fresh);
  return true;
}

template <class T>
std::string encode(const T& from) {
  return write_whole(TypeOf<T>::get(), &from, false);
}

// Each member on a line of its own, two blanks a level.
template <class T>
std::string encode_pretty(const T& from) {
  return write_whole(TypeOf<T>::get(), &from, true);
}

}  // namespace json

#define JSON_DECLARE(T)                  \
  const json::Type& json_type(const T*); \
  bool operator==(const json::Compared<T>&, const json::Compared<T>&)
