#pragma once

// The tables behind declared records. Only sources include this header.
//
// Records
//   JSON_RECORD(T, F(member), ...)     sent and answered by the service: an empty optional is left out
//   JSON_DOCUMENT(T, F(member), ...)   kept in our own files: an empty optional is written as null
//   JSON_STRICT(T, F(member), ...)     as JSON_RECORD, but an unknown key fails
//   JSON_TUPLE(T, F(member), ...)      always an array of exactly these values
//   JSON_EMPTY(T)                      no members
//
// F(member, traits...) stands for one member, in the order of the JSON. A std::optional may be absent or null,
// every other member must be there unless a trait says otherwise:
//   dflt       an absent key leaves the value that the struct starts with; null fails
//   omit       as dflt, also for null, and not written while empty, false or 0 (in a document also for an optional)
//   tolerant   a list drops elements that do not read or are of an unknown kind, and an optional such a content
//   flat       the members of this record or union stand in the enclosing object
//   key("x")   the JSON key, where it is not the member's name
//   also("x")  another key under which it may arrive; where both do, the first one holds
//
// Enumerations: values 0, 1, 2 ... in the order of their texts
//   JSON_ENUM(E, "open", "request")            another text fails
//   JSON_OPEN_ENUM(E, "epub", "pdf", "other")  another text gives the last value
//
// Tagged unions: struct U : std::variant<A, B, C> { using variant::variant; }; one tag for each alternative
//   JSON_UNION(U, "kind", "a", "b", "c")       another tag fails
//   JSON_OPEN_UNION(U, "kind", "a", "b", "c")  another tag gives the last alternative
//   JSON_KEYED_UNION(U, "a", "b", "c")         {"a": ...}: the tag is the only key; alternatives of any type
//
// All of these need JSON_DECLARE(T) in the header. A template's instance is declared and described like any type:
// JSON_DECLARE(Page<Review>); JSON_RECORD(Page<Review>, F(items, tolerant), F(next_cursor)).
//
// A type with a form of its own has no macro but these two functions in its namespace, and its own ==
// (reader.h and writer.h show what they can use):
//   bool json_read(json::Reader&, T&);
//   void json_write(json::Writer&, const T&);
// If it derives from std::optional, an absent key and null give an empty one, and json_read sees neither.
//
// Members may be: bool, whole numbers, float, double, std::string, json::Value, declared types, types with a form of
// their own, and std::optional, std::vector, std::set and std::map (keys: texts or types read from one) of these.

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "core/base/enumeration.h"
#include "core/json/record.h"

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace core {
class Id;
class BlobHash;
bool json_read(json::Reader&, Id&);
void json_write(json::Writer&, const Id&);
bool json_read(json::Reader&, BlobHash&);
void json_write(json::Writer&, const BlobHash&);
}  // namespace core

namespace json {

using TypeGetter = const Type& (*)();

enum class Kind : std::uint8_t {
  boolean,
  integer,
  real,
  text,
  any,     // json::Value
  own,     // json_read and json_write
  choice,  // an enumeration
  optional,
  list,  // std::vector and std::set
  map,
  record,
  tagged,  // a union
};

enum class Form : std::uint8_t { service, document, strict, tuple };

struct Trait {
  std::uint8_t bit;
  const char* key = nullptr;
  const char* other_key = nullptr;
};
namespace trait {
inline constexpr Trait dflt{1}, omit{2}, tolerant{4}, flat{8};
constexpr Trait key(const char* text) { return {0, text}; }
constexpr Trait also(const char* text) { return {0, nullptr, text}; }
}  // namespace trait

struct Field {
  std::string_view key;
  std::size_t offset;
  TypeGetter type;
  std::uint8_t traits;
  std::string_view other_key{};

  constexpr bool has(Trait trait) const { return traits & trait.bit; }
};

// What the engine cannot do without knowing the C++ type.
struct Access {
  // Reads the value that stands next: one more element, the content of an optional, a form of its own.
  bool (*read)(Reader&, void* to, bool tolerant) = nullptr;
  // Writes all elements, the content of an optional, a form of its own.
  void (*write)(Writer&, const void* from) = nullptr;
  bool (*equal)(const void* a, const void* b) = nullptr;
  std::size_t (*count)(const void*) = nullptr;             // elements; for a union the alternative it holds
  void* (*choose)(void* to, std::size_t which) = nullptr;  // makes a union hold a fresh alternative
  const void* (*held)(const void* from) = nullptr;         // the alternative that a union holds
  bool (*takes)(Reader&) = nullptr;  // whether a form of its own reads what stands next; for makers of random values
};

struct Type {
  Kind kind;
  std::string_view name;  // as messages call it: "u8", "Problem"
  std::uint8_t size = 0;  // bytes of a number or an enumeration
  bool is_signed = false;
  bool is_open = false;  // an unknown text gives the last value
  Form form = Form::service;
  std::span<const Field> fields{};            // of a record
  std::span<const std::string_view> words{};  // texts of an enumeration, tags of a union
  std::string_view tag{};                     // the key that holds a union's tag; empty: the tag is the only key
  std::span<const TypeGetter> inner{};        // elements; a map's key and value; a union's alternatives
  const Access* access = nullptr;
};

// For types with a form of their own: read and write a value of any described type as a part of it.
bool read(Reader& reader, const Type& type, void* to);
void write(Writer& writer, const Type& type, const void* from);

template <class T>
bool read(Reader& reader, T& to) {
  return read(reader, TypeOf<T>::get(), &to);
}
template <class T>
void write(Writer& writer, const T& from) {
  write(writer, TypeOf<T>::get(), &from);
}

// Reads an element of a list. False: it is not to be kept, and unless `tolerant` the reader has failed.
bool read_element(Reader& reader, const Type& type, void* to, bool tolerant);
void write_element(Writer& writer, const Type& type, const void* from);
bool read_key(Reader& reader, const Type& type, void* to);
void write_key(Writer& writer, const Type& type, const void* from);

#define JSON_PLAIN_TYPE(T) \
  template <>              \
  const Type& TypeOf<T>::get();
JSON_PLAIN_TYPE(bool)
JSON_PLAIN_TYPE(std::uint8_t)
JSON_PLAIN_TYPE(std::uint16_t)
JSON_PLAIN_TYPE(std::uint32_t)
JSON_PLAIN_TYPE(std::uint64_t)
JSON_PLAIN_TYPE(std::int8_t)
JSON_PLAIN_TYPE(std::int16_t)
JSON_PLAIN_TYPE(std::int32_t)
JSON_PLAIN_TYPE(std::int64_t)
JSON_PLAIN_TYPE(float)
JSON_PLAIN_TYPE(double)
JSON_PLAIN_TYPE(std::string)
#undef JSON_PLAIN_TYPE

template <class T>
bool same(const void* a, const void* b) {
  return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

template <class T>
concept OwnForm = requires(Reader& reader, Writer& writer, T& to, const T& from) {
  { json_read(reader, to) } -> std::same_as<bool>;
  json_write(writer, from);
};

template <class T>
std::true_type derives_from_optional(const std::optional<T>*);
std::false_type derives_from_optional(const void*);

template <OwnForm T>
struct TypeOf<T> {
  static bool read_own(Reader& reader, void* to, bool) { return json_read(reader, *static_cast<T*>(to)); }
  static void write_own(Writer& writer, const void* from) { json_write(writer, *static_cast<const T*>(from)); }
  static std::size_t count(const void* from) { return static_cast<const T*>(from)->has_value(); }
  static bool takes(Reader& reader) {
    T value{};
    return json_read(reader, value);
  }

  static const Type& get() {
    if constexpr (decltype(derives_from_optional(static_cast<const T*>(nullptr)))::value) {
      static constexpr Access access{
          .read = read_own, .write = write_own, .equal = same<T>, .count = count, .takes = takes};
      static constexpr Type type{.kind = Kind::optional, .name = "an optional value", .access = &access};
      return type;
    } else {
      static constexpr Access access{.read = read_own, .write = write_own, .equal = same<T>, .takes = takes};
      static constexpr Type type{.kind = Kind::own, .name = "a value", .access = &access};
      return type;
    }
  }
};

template <class T>
struct TypeOf<std::optional<T>> {
  static bool read_content(Reader& reader, void* to, bool tolerant) {
    auto& optional = *static_cast<std::optional<T>*>(to);
    if (read_element(reader, TypeOf<T>::get(), &optional.emplace(), tolerant)) return true;
    optional.reset();
    return false;
  }
  static void write_content(Writer& writer, const void* from) {
    write(writer, TypeOf<T>::get(), &**static_cast<const std::optional<T>*>(from));
  }
  static std::size_t count(const void* from) { return static_cast<const std::optional<T>*>(from)->has_value(); }

  static const Type& get() {
    static constexpr TypeGetter inner[] = {&TypeOf<T>::get};
    static constexpr Access access{
        .read = read_content, .write = write_content, .equal = same<std::optional<T>>, .count = count};
    static constexpr Type type{.kind = Kind::optional, .name = "an optional value", .inner = inner, .access = &access};
    return type;
  }
};

template <class T>
struct TypeOf<std::vector<T>> {
  static bool read_next(Reader& reader, void* to, bool tolerant) {
    auto& list = *static_cast<std::vector<T>*>(to);
    if (read_element(reader, TypeOf<T>::get(), &list.emplace_back(), tolerant)) return true;
    list.pop_back();
    return false;
  }
  static void write_all(Writer& writer, const void* from) {
    for (const T& item : *static_cast<const std::vector<T>*>(from)) write_element(writer, TypeOf<T>::get(), &item);
  }
  static std::size_t count(const void* from) { return static_cast<const std::vector<T>*>(from)->size(); }

  static const Type& get() {
    static constexpr TypeGetter inner[] = {&TypeOf<T>::get};
    static constexpr Access access{
        .read = read_next, .write = write_all, .equal = same<std::vector<T>>, .count = count};
    static constexpr Type type{.kind = Kind::list, .name = "a sequence", .inner = inner, .access = &access};
    return type;
  }
};

template <class T>
struct TypeOf<std::set<T>> {
  static bool read_next(Reader& reader, void* to, bool tolerant) {
    T item{};
    if (!read_element(reader, TypeOf<T>::get(), &item, tolerant)) return false;
    static_cast<std::set<T>*>(to)->insert(std::move(item));
    return true;
  }
  static void write_all(Writer& writer, const void* from) {
    for (const T& item : *static_cast<const std::set<T>*>(from)) write_element(writer, TypeOf<T>::get(), &item);
  }
  static std::size_t count(const void* from) { return static_cast<const std::set<T>*>(from)->size(); }

  static const Type& get() {
    static constexpr TypeGetter inner[] = {&TypeOf<T>::get};
    static constexpr Access access{.read = read_next, .write = write_all, .equal = same<std::set<T>>, .count = count};
    static constexpr Type type{.kind = Kind::list, .name = "a sequence", .inner = inner, .access = &access};
    return type;
  }
};

// As in any JSON object that is not a record, a later member replaces an earlier one.
template <class K, class T>
struct TypeOf<std::map<K, T>> {
  static bool read_next(Reader& reader, void* to, bool) {
    K key{};
    T value{};
    if (!read_key(reader, TypeOf<K>::get(), &key) || !read(reader, TypeOf<T>::get(), &value)) return false;
    static_cast<std::map<K, T>*>(to)->insert_or_assign(std::move(key), std::move(value));
    return true;
  }
  static void write_all(Writer& writer, const void* from) {
    for (const auto& [key, value] : *static_cast<const std::map<K, T>*>(from)) {
      write_key(writer, TypeOf<K>::get(), &key);
      write(writer, TypeOf<T>::get(), &value);
    }
  }
  static std::size_t count(const void* from) { return static_cast<const std::map<K, T>*>(from)->size(); }

  static const Type& get() {
    static constexpr TypeGetter inner[] = {&TypeOf<K>::get, &TypeOf<T>::get};
    static constexpr Access access{
        .read = read_next, .write = write_all, .equal = same<std::map<K, T>>, .count = count};
    static constexpr Type type{.kind = Kind::map, .name = "a map", .inner = inner, .access = &access};
    return type;
  }
};

template <class U, class Variant = typename U::variant>
struct Union;

template <class U, class... Alternatives>
struct Union<U, std::variant<Alternatives...>> {
  static void* choose(void* to, std::size_t which) {
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      void* chosen = nullptr;
      ((which == I ? void(chosen = &static_cast<U*>(to)->template emplace<I>()) : void()), ...);
      return chosen;
    }(std::index_sequence_for<Alternatives...>());
  }
  static const void* held(const void* from) {
    const std::variant<Alternatives...>& all = *static_cast<const U*>(from);
    return [&]<std::size_t... I>(std::index_sequence<I...>) {
      const void* held = nullptr;
      ((all.index() == I ? void(held = std::get_if<I>(&all)) : void()), ...);
      return held;
    }(std::index_sequence_for<Alternatives...>());
  }
  static std::size_t count(const void* from) { return static_cast<const U*>(from)->index(); }

  static constexpr TypeGetter alternatives[] = {&TypeOf<Alternatives>::get...};
  static constexpr Access access{.count = count, .choose = choose, .held = held};
};

constexpr Field field(std::string_view key, std::size_t offset, TypeGetter type, std::initializer_list<Trait> traits) {
  Field field{key, offset, type, 0};
  for (const Trait& trait : traits) {
    field.traits |= trait.bit;
    if (trait.key) field.key = trait.key;
    if (trait.other_key) field.other_key = trait.other_key;
  }
  return field;
}

// Whether a plain struct has as many members as this: it can be made of so many values, and of no more. All that it
// inherits counts as one.
struct Anything {
  template <class T>
  operator T() const;
};
template <class T, std::size_t... I>
constexpr bool is_made_of(std::index_sequence<I...>) {
  return requires { T{(void(I), Anything())...}; };
}
template <class T, std::size_t count>
constexpr bool has_members =
    is_made_of<T>(std::make_index_sequence<count>()) && !is_made_of<T>(std::make_index_sequence<count + 1>());

// How tests reach every declared record and union of a program; see tests/support/json_types.h.
struct Listed {
  const Type* type;
  void* (*make)();
  void (*drop)(void*);
};
template <class T>
void* make() {
  return new T{};
}
template <class T>
void drop(void* made) {
  delete static_cast<T*>(made);
}

}  // namespace json

// Records hold strings and lists, whose places in them the compilers know although the standard does not promise it.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

#define F(member, ...) \
  json::field(#member, offsetof(Record, member), &json::TypeOf<decltype(Record::member)>::get, {__VA_ARGS__})

#define JSON_RECORD(T, ...) JSON_FIELDS_(T, json::Form::service, __VA_ARGS__)
#define JSON_DOCUMENT(T, ...) JSON_FIELDS_(T, json::Form::document, __VA_ARGS__)
#define JSON_STRICT(T, ...) JSON_FIELDS_(T, json::Form::strict, __VA_ARGS__)
#define JSON_TUPLE(T, ...) JSON_FIELDS_(T, json::Form::tuple, __VA_ARGS__)

#define JSON_FIELDS_(T, FORM, ...)                                                                   \
  const json::Type& json_type(const T*) {                                                            \
    using Record = T;                                                                                \
    using namespace json::trait;                                                                     \
    static constexpr json::Field fields[] = {__VA_ARGS__};                                           \
    static_assert(std::size(fields) <= 64, "one bit each");                                          \
    static_assert(json::has_members<T, std::size(fields)> || json::has_members<T, 1>, "one F each"); \
    JSON_LISTED_(T, json::Kind::record, .form = FORM, .fields = fields)                              \
  }                                                                                                  \
  JSON_EQUAL_(T)

#define JSON_EMPTY(T) \
  const json::Type& json_type(const T*){JSON_LISTED_(T, json::Kind::record, .fields = {})} JSON_EQUAL_(T)

#define JSON_UNION(T, TAG, ...) JSON_TAGGED_(T, TAG, false, __VA_ARGS__)
#define JSON_OPEN_UNION(T, TAG, ...) JSON_TAGGED_(T, TAG, true, __VA_ARGS__)

#define JSON_KEYED_UNION(T, ...) JSON_TAGGED_(T, "", false, __VA_ARGS__)

#define JSON_TAGGED_(T, TAG, OPEN, ...)                                                                  \
  const json::Type& json_type(const T*) {                                                                \
    static constexpr std::string_view tags[] = {__VA_ARGS__};                                            \
    static_assert(std::size(tags) == std::size(json::Union<T>::alternatives), "one tag an alternative"); \
    JSON_LISTED_(T, json::Kind::tagged, .is_open = OPEN, .words = tags, .tag = TAG,                      \
                 .inner = json::Union<T>::alternatives, .access = &json::Union<T>::access)               \
  }                                                                                                      \
  JSON_EQUAL_(T)

#define JSON_ENUM(T, ...) JSON_CHOICE_(T, false, __VA_ARGS__)
#define JSON_OPEN_ENUM(T, ...) JSON_CHOICE_(T, true, __VA_ARGS__)

#define JSON_CHOICE_(T, OPEN, ...)                                                                     \
  const json::Type& json_type(const T*) {                                                              \
    static constexpr std::string_view words[] = {__VA_ARGS__};                                         \
    static_assert(core::is_named<T(std::size(words) - 1)>() && !core::is_named<T(std::size(words))>(), \
                  "one text each");                                                                    \
    static constexpr json::Type type{                                                                  \
        .kind = json::Kind::choice, .name = #T, .size = sizeof(T), .is_open = OPEN, .words = words};   \
    return type;                                                                                       \
  }

#define JSON_LISTED_(T, KIND, ...)                                                            \
  static constexpr json::Type type{.kind = KIND, .name = #T, __VA_ARGS__};                    \
  static constexpr json::Listed listed{&type, json::make<T>, json::drop<T>};                  \
  [[gnu::section("json_types"), gnu::used]] static const json::Listed* const entry = &listed; \
  return type;

#define JSON_EQUAL_(T) \
  bool operator==(const T& a, const T& b) { return json::equal(json_type(&a), &a, &b); }
