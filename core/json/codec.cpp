/*
 * Turns JSON text into C++ values and back by walking the `Type` tables. `read` and `write` choose
 * by `Kind` and come back to themselves for each part; where the C++ type must be known, as for
 * the elements of a list, they go through `type.access`. The `Reader` carries the state that the
 * reading functions share: its place, its failure and the members set aside. Unions inside an
 * object and records with flat members take two passes: unclaimed members are first set aside,
 * then read again once their owner is known. False usually means that the reader has failed, but
 * for a tolerant element only that it was dropped.
 */
#include "core/json/codec.h"

#include <bit>
#include <charconv>
#include <cstring>

#include "core/base/log.h"
#include "core/json/reader.h"
#include "core/json/value.h"
#include "core/json/writer.h"

namespace json {

// Each line below defines a `get` that the header declares. `size` and `is_signed` are what
// `read_integer` takes its limits from and `write` its sign extension, and `name` goes into error
// messages as it stands.
#define JSON_PLAIN_TYPE(T, KIND, NAME, IS_SIGNED)                                                            \
  template <>                                                                                                \
  const Type& TypeOf<T>::get() {                                                                             \
    static constexpr Type type{.kind = (KIND), .name = (NAME), .size = sizeof(T), .is_signed = (IS_SIGNED)}; \
    return type;                                                                                             \
  }
JSON_PLAIN_TYPE(bool, Kind::boolean, "a boolean", false)
JSON_PLAIN_TYPE(std::uint8_t, Kind::integer, "u8", false)
JSON_PLAIN_TYPE(std::uint16_t, Kind::integer, "u16", false)
JSON_PLAIN_TYPE(std::uint32_t, Kind::integer, "u32", false)
JSON_PLAIN_TYPE(std::uint64_t, Kind::integer, "u64", false)
JSON_PLAIN_TYPE(std::int8_t, Kind::integer, "i8", true)
JSON_PLAIN_TYPE(std::int16_t, Kind::integer, "i16", true)
JSON_PLAIN_TYPE(std::int32_t, Kind::integer, "i32", true)
JSON_PLAIN_TYPE(std::int64_t, Kind::integer, "i64", true)
JSON_PLAIN_TYPE(float, Kind::real, "f32", true)
JSON_PLAIN_TYPE(double, Kind::real, "f64", true)
JSON_PLAIN_TYPE(std::string, Kind::text, "a string", false)

namespace {

static_assert(std::endian::native == std::endian::little);  // numbers are stored by their lowest bytes

// Finds a member by its byte offset alone, so `record` must point at the very struct whose table
// holds `field`; the caller then casts by the field's kind.
void* member_of(const Field& field, void* record) { return static_cast<char*>(record) + field.offset; }
const void* member_of(const Field& field, const void* record) {
  return static_cast<const char*>(record) + field.offset;
}

// The largest `std::size_t`, which can't be an index, stands for not found.
constexpr std::size_t nowhere = static_cast<std::size_t>(-1);

std::size_t find_word(std::span<const std::string_view> words, std::string_view word) {
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (words[i] == word) return i;
  }
  return nowhere;
}

// The empty check matters: a JSON key may itself be empty, and would otherwise match any field
// that has no second key.
bool is_called(const Field& field, std::string_view key) {
  return field.key == key || (!field.other_key.empty() && field.other_key == key);
}

// Members mostly come in their declared order, so the search starts behind the one found last.
std::size_t find_field(const Type& record, std::string_view key, std::size_t expected) {
  const std::size_t count = record.fields.size();
  for (std::size_t i = 0; i < count; ++i) {
    // Wraps around at the end: with 5 fields and `expected` 3 the order is 3, 4, 0, 1, 2.
    // `expected` may equal `count` after the last field was found, and the search then starts at
    // 0.
    const std::size_t at = expected + i < count ? expected + i : expected + i - count;
    // A flat field's own name is no key of the object, so it must not be matched; its members are
    // found through `read_flat`.
    if (is_called(record.fields[at], key) && !record.fields[at].has(trait::flat)) return at;
  }
  return nowhere;
}

bool has_flat(const Type& record) {
  for (const Field& field : record.fields) {
    if (field.has(trait::flat)) return true;
  }
  return false;
}

// The tail of a message: one word gives ", expected `a`", two give ", expected `a` or `b`", three
// give ", expected one of `a`, `b`, `c`".
std::string expected_one_of(std::span<const std::string_view> words) {
  std::string text = words.size() > 2 ? ", expected one of " : ", expected ";
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (i > 0) text += words.size() == 2 ? " or " : ", ";
    text.append("`").append(words[i]).append("`");
  }
  return text;
}

std::string described(const Type& record) {
  return "struct " + std::string(record.name) + " with " + std::to_string(record.fields.size()) +
         (record.fields.size() == 1 ? " element" : " elements");
}

// The place of a text among the texts of an enumeration or the tags of a union.
bool choose(Reader& reader, const Type& type, std::string_view word, std::size_t& to) {
  to = find_word(type.words, word);
  if (to != nowhere) return true;
  // An open type takes its last word for whatever it doesn't know, so that word has to be the
  // catch-all. A closed type gets the same index, but the reader fails and the index goes unused.
  to = type.words.size() - 1;
  return type.is_open || reader.fail("unknown variant " + quoted(word, '`') + expected_one_of(type.words));
}

// Takes an enumeration either as a plain text or as an object with that text as its only key and
// null as its value.
bool read_choice(Reader& reader, const Type& type, void* to) {
  std::string_view word;
  std::size_t chosen = 0;
  if (reader.next() == Reader::Next::object) {  // {"text": null}
    reader.open('{', {});
    if (!reader.more('{')) return reader.fail("expected value");
    if (!reader.key(word) || !choose(reader, type, word, chosen)) return false;
    if (reader.next() != Reader::Next::null) return reader.wrong_type("null");
    if (!reader.null()) return false;
    // `more` has to be asked once again even after the only member: it steps over the closing
    // brace, and a second member is an error.
    if (reader.more('{')) return reader.fail("expected `}`");
    if (reader.failed()) return false;
  } else if (!reader.text(word) || !choose(reader, type, word, chosen)) {
    return false;
  }
  // The index is the value itself, since enumerators count 0, 1, 2 in the order of their texts.
  // Only the lowest `size` bytes are copied, as the enumeration may be narrower than the index.
  std::memcpy(to, &chosen, type.size);
  return true;
}

bool read_integer(Reader& reader, const Type& type, void* to) {
  Number number;
  if (!reader.number(number, type.name)) return false;
  // A number written as a real is refused even where its value is whole.
  if (number.is_real) {
    return reader.fail("invalid type: floating point " + quoted(number.digits, '`') + ", expected " +
                       std::string(type.name));
  }
  // The largest value of the unsigned type of this width: for one byte the shift is 56 and leaves
  // 255, for eight bytes it is 0 and leaves all bits.
  const std::uint64_t unsigned_largest = ~std::uint64_t{0} >> (64 - 8 * type.size);
  // Limits the magnitude, which is kept apart from the sign. For i8 that is 127, or 128 when
  // negative, since two's complement reaches one further down; an unsigned type admits no negative
  // magnitude but 0.
  const std::uint64_t largest = !type.is_signed      ? number.is_negative ? 0 : unsigned_largest
                                : number.is_negative ? unsigned_largest / 2 + 1
                                                     : unsigned_largest / 2;
  if (number.magnitude > largest) {
    return reader.fail("invalid value: integer " + quoted(number.digits, '`') + ", expected " + std::string(type.name));
  }
  // Negating an unsigned number wraps round, which gives the two's complement bits: for -128 in an
  // i8 the lowest byte becomes 0x80. This also holds for the smallest i64, whose magnitude no
  // signed type could hold.
  const std::uint64_t bits = number.is_negative ? -number.magnitude : number.magnitude;
  std::memcpy(to, &bits, type.size);
  return true;
}

bool read_real(Reader& reader, const Type& type, void* to) {
  Number number;
  if (!reader.number(number, type.name)) return false;
  if (type.size == sizeof(double)) {
    *static_cast<double*>(to) = number.real;
    return true;
  }
  // Not from the double: a number would be rounded twice.
  auto& real = *static_cast<float*>(to);
  const char* start = number.digits.data();
  // `from_chars` reports numbers that are too large and too close to zero alike and leaves `real`
  // untouched. The double tells them apart: 1e39 fails, while 1e-60 becomes 0.
  if (std::from_chars(start, start + number.digits.size(), real).ec == std::errc::result_out_of_range) {
    if (number.real > 1 || number.real < -1) return reader.fail("number out of range");
    real = 0;
  }
  return true;
}

// Whether the member keeps what it starts with when neither key nor element gives it.
bool may_be_absent(const Field& field) {
  // An object may leave out any optional, whatever the record's form; an array is judged by
  // `may_end_before`.
  return field.has(trait::dflt) || field.has(trait::omit) || field.type().kind == Kind::optional;
}
// Whether an array of values may stop before this field. It is stricter than `may_be_absent`: in
// documents and tuples even an optional must have its place, unless a trait lets it go.
bool may_end_before(const Type& record, const Field& field) {
  if (field.has(trait::dflt) || field.has(trait::omit)) return true;
  return (record.form == Form::service || record.form == Form::strict) && field.type().kind == Kind::optional;
}

bool read_list(Reader& reader, const Type& type, void* to, bool tolerant) {
  if (!reader.open('[', type.name)) return false;
  while (reader.more('[')) {
    // False with a sound reader means that a tolerant element was dropped, and the list goes on.
    // Only a failed reader ends it.
    if (!type.access->read(reader, to, tolerant) && reader.failed()) return false;
  }
  return !reader.failed();
}

// Null succeeds without touching the target, which therefore keeps what it held before. With
// `tolerant`, content that was dropped counts as read too, and leaves the optional empty.
bool read_optional(Reader& reader, const Type& type, void* to, bool tolerant) {
  return reader.null() ||
         (!reader.failed() && (type.access->read(reader, to, tolerant) || (tolerant && !reader.failed())));
}

bool read_field(Reader& reader, const Field& field, void* record) {
  const Type& type = field.type();
  void* const to = member_of(field, record);
  // `null` returns true only when it has taken a null. The field then keeps its starting value,
  // although its type might not accept null.
  if (field.has(trait::omit) && reader.null()) return true;
  if (!field.has(trait::tolerant)) return !reader.failed() && read(reader, type, to);
  return type.kind == Kind::optional ? read_optional(reader, type, to, true) : read_list(reader, type, to, true);
}

// The keys of one object as they arrive at a record.
struct Seen {
  const Type& record;
  std::uint64_t bits = 0;
  std::size_t expected = 0;

  // The field of a key; null for one that is skipped and, with the reader failed, for one that must not be.
  const Field* field(Reader& reader, std::string_view key) {
    // For a union `record` has no fields, so every key ends up as not found and `read_with_aside`
    // sets it aside.
    const std::size_t at = find_field(record, key, expected);
    if (at == nowhere) {
      if (record.form == Form::strict) {
        std::vector<std::string_view> keys;
        for (const Field& field : record.fields) keys.push_back(field.key);
        reader.fail("unknown field " + quoted(key, '`') + expected_one_of(keys));
      }
      return nullptr;
    }
    // One bit for each field by its index; `JSON_FIELDS_` asserts that there are at most 64. A
    // repeated key fails, but a field with a second key may rightly arrive under both, so the
    // later one is passed over.
    if (bits >> at & 1) {
      if (record.fields[at].other_key.empty()) reader.fail("duplicate field `" + std::string(key) + "`");
      return nullptr;
    }
    bits |= std::uint64_t{1} << at;
    expected = at + 1;
    return &record.fields[at];
  }

  // The field behind the one found last, when its key stands next, as in all that this program writes.
  const Field* next_field(Reader& reader) {
    // A quick way past the search: it only compares the next key with one expected name. A false
    // `key_if` leaves the key in place, so the caller can read it and turn to `field`. It doesn't
    // look at the flat trait, so it serves only records without flat members.
    if (expected == record.fields.size() || bits >> expected & 1 || !reader.key_if(record.fields[expected].key))
      return nullptr;
    bits |= std::uint64_t{1} << expected;
    return &record.fields[expected++];
  }

  bool complete(Reader& reader) const {
    for (std::size_t i = 0; i < record.fields.size(); ++i) {
      const Field& field = record.fields[i];
      // Flat fields are passed over here since no key stands for them; `read_aside` checks what
      // their own types require.
      if (!(bits >> i & 1) && !field.has(trait::flat) && !may_be_absent(field)) {
        return reader.fail("missing field `" + std::string(field.key) + "`");
      }
    }
    return true;
  }
};

// Members that were set aside: they are read once it is known what they belong to.
struct Aside {
  std::size_t first, last;  // among the reader's
  int depth;                // of their values
  Reader::Place behind;     // the object
};

// Declared ahead because `read_flat` and this function call each other: a flat member may have
// flat members of its own.
bool read_aside(Reader& reader, const Type& type, void* to, const Aside& aside);

bool read_flat(Reader& reader, const Type& record, void* to, const Aside& aside) {
  for (const Field& field : record.fields) {
    if (field.has(trait::flat) && !read_aside(reader, field.type(), member_of(field, to), aside)) return false;
  }
  return true;
}

// The depth is restored along with the position, because the reader may come from a place that was
// nested differently.
void go_to_value(Reader& reader, const Aside& aside, std::size_t member) {
  reader.go_to({reader.members[member].value, aside.depth, false});
}

bool read_tag(Reader& reader, const Type& type, std::size_t& chosen) {
  std::string_view tag;
  return reader.text(tag, "variant identifier") && choose(reader, type, tag, chosen);
}

// Reads a record or union from the members set aside between `first` and `last`. These are reached
// by index, not by reference, since reading a value may append to `reader.members` and move its
// storage. Members are not used up: several flat fields may look at the same ones, and those that
// fit none are ignored unless the type is strict.
bool read_aside(Reader& reader, const Type& type, void* to, const Aside& aside) {
  if (type.kind == Kind::tagged) {
    std::size_t tag = nowhere, chosen = 0;
    for (std::size_t i = aside.first; i < aside.last; ++i) {
      // The loop runs on after the first tag to find a second one, and moves to that value before
      // it fails.
      if (reader.members[i].key != type.tag) continue;
      go_to_value(reader, aside, i);
      if (tag != nowhere) return reader.fail("duplicate field `" + std::string(type.tag) + "`");
      tag = i;
    }
    if (tag == nowhere) return reader.fail("missing field `" + std::string(type.tag) + "`");
    go_to_value(reader, aside, tag);
    if (!read_tag(reader, type, chosen)) return false;
    reader.go_to(aside.behind);
    // The alternative gets the same members, the tag among them. The tag was needed first because
    // it may stand anywhere in the object, even behind the members it explains.
    return read_aside(reader, type.inner[chosen](), type.access->choose(to, chosen), aside);
  }
  Seen seen{type};
  for (std::size_t i = aside.first; i < aside.last; ++i) {
    go_to_value(reader, aside, i);
    if (const Field* field = seen.field(reader, reader.members[i].key)) {
      if (!read_field(reader, *field, to)) return false;
    } else if (reader.failed()) {
      return false;
    }
  }
  // Reading the values has moved the reader about; errors about absent fields belong to the end of
  // the object.
  reader.go_to(aside.behind);
  return seen.complete(reader) && read_flat(reader, type, to, aside);
}

// Records with flat members, and unions.
bool read_with_aside(Reader& reader, const Type& type, void* to) {
  if (!reader.open('{', "a map")) return false;
  Seen seen{type};
  // Objects within objects share one list in the reader, so this one's share starts at its present
  // size. An inner object cuts the list back when it is done, which keeps the share in one piece.
  // The depth is taken after `open`, so it is that of the values.
  Aside aside{.first = reader.members.size(), .last = 0, .depth = reader.place().depth, .behind = {}};
  while (reader.more('{')) {
    std::string_view key;
    if (!reader.key(key)) return false;
    if (const Field* field = seen.field(reader, key)) {
      if (!read_field(reader, *field, to)) return false;
    } else {
      if (reader.failed()) return false;
      // Only the key and the place of its value are noted; `skip` then passes over the value,
      // which is read later if somebody claims it.
      reader.set_aside(key);
      if (!reader.skip()) return false;
    }
  }
  if (reader.failed()) return false;
  aside.last = reader.members.size();
  aside.behind = reader.place();
  const bool is_read = seen.complete(reader) && (type.kind == Kind::tagged ? read_aside(reader, type, to, aside)
                                                                           : read_flat(reader, type, to, aside));
  // Takes this object's share off again, for the sake of the enclosing one. The early returns
  // above don't do so; where a failure is forgiven, `read_element` cuts the list back itself.
  reader.members.resize(aside.first);
  if (is_read) reader.go_to(aside.behind);
  return is_read;
}

// The rest of an array that holds a record's values in their declared order.
bool read_values(Reader& reader, const Type& record, void* to) {
  std::size_t count = 0;
  for (; count < record.fields.size() && reader.more('['); ++count) {
    if (!read_field(reader, record.fields[count], to)) return false;
  }
  if (reader.failed()) return false;
  if (count == record.fields.size()) {
    // With every field read the array must end here, and `more` is also what steps over its
    // closing bracket.
    if (reader.more('[')) return reader.too_long(count);
    return !reader.failed();
  }
  for (std::size_t i = count; i < record.fields.size(); ++i) {
    if (!may_end_before(record, record.fields[i])) {
      // The number is the index of the first field that may not be absent, not the count of values
      // found. With one value given, an optional second and a required third field of a service
      // record, it says 2.
      return reader.fail("invalid length " + std::to_string(i) + ", expected " + described(record));
    }
  }
  return true;
}

bool read_record(Reader& reader, const Type& type, void* to) {
  const Reader::Next next = reader.next();
  const bool is_flat = has_flat(type);
  // A record may also arrive as an array of its values, unless it has flat members, whose values
  // have no place of their own. A tuple accepts nothing but the array.
  if (next == Reader::Next::list && !is_flat) return reader.open('[', {}) && read_values(reader, type, to);
  if (next != Reader::Next::object || type.form == Form::tuple) {
    return reader.wrong_type(type.form == Form::tuple ? described(type) : "struct " + std::string(type.name));
  }
  if (is_flat) return read_with_aside(reader, type, to);
  if (!reader.open('{', {})) return false;
  Seen seen{type};
  while (reader.more('{')) {
    // The expected key is tried first; only when another one stands there is it read and searched
    // for.
    const Field* field = seen.next_field(reader);
    if (!field) {
      std::string_view key;
      if (!reader.key(key)) return false;
      field = seen.field(reader, key);
    }
    if (field) {
      if (!read_field(reader, *field, to)) return false;
    } else if (reader.failed() || !reader.skip()) {
      return false;
    }
  }
  return !reader.failed() && seen.complete(reader);
}

// {"tag": the alternative}
bool read_keyed(Reader& reader, const Type& type, void* to) {
  std::string_view tag;
  std::size_t chosen = 0;
  if (!reader.open('{', "enum " + std::string(type.name))) return false;
  if (!reader.more('{')) return reader.fail("expected value");
  if (!reader.key(tag) || !choose(reader, type, tag, chosen)) return false;
  if (!read(reader, type.inner[chosen](), type.access->choose(to, chosen))) return false;
  // A second key is an error, as the tag must be the only one.
  return reader.more('{') ? reader.fail("expected `}`") : !reader.failed();
}

bool read_tagged(Reader& reader, const Type& type, void* to) {
  if (type.tag.empty()) return read_keyed(reader, type, to);
  const Reader::Next next = reader.next();
  if (next == Reader::Next::object) return read_with_aside(reader, type, to);
  if (next != Reader::Next::list) return reader.wrong_type("internally tagged enum " + std::string(type.name));
  if (!reader.open('[', {})) return false;
  // As an array a union has its tag in front and the alternative's values behind it: ["a", 1, 2]
  // gives the alternative tagged `a` the values 1 and 2.
  if (!reader.more('[')) return reader.fail("missing field `" + std::string(type.tag) + "`");
  std::size_t chosen = 0;
  return read_tag(reader, type, chosen) && read_values(reader, type.inner[chosen](), type.access->choose(to, chosen));
}

// Of a kind that this program does not know.
bool is_unknown(const Type& type, const void* value) {
  // An open union that holds its last alternative counts as unknown, whether the tag was a strange
  // one or that alternative's own. A tolerant list drops both.
  if (type.kind == Kind::tagged) return type.is_open && type.access->count(value) == type.words.size() - 1;
  for (const Field& field : type.fields) {
    if (field.has(trait::flat) && is_unknown(field.type(), member_of(field, value))) return true;
  }
  return false;
}

// Decides whether a member with `omit`, or an optional outside a document, is left out.
// Enumerations, records, unions and values with a form of their own never count as empty, so
// `omit` doesn't keep them from being written.
bool is_empty(const Type& type, const void* value) {
  static constexpr char zeros[8]{};
  switch (type.kind) {
    case Kind::boolean:
    case Kind::integer: return std::memcmp(value, zeros, type.size) == 0;
    case Kind::real:
      return type.size == sizeof(float) ? *static_cast<const float*>(value) == 0
                                        : *static_cast<const double*>(value) == 0;
    case Kind::text: return static_cast<const std::string*>(value)->empty();
    case Kind::any: return static_cast<const Value*>(value)->is_null();
    case Kind::optional:
    case Kind::list:
    case Kind::map: return type.access->count(value) == 0;
    case Kind::own:
    case Kind::choice:
    case Kind::record:
    case Kind::tagged: break;
  }
  return false;
}

// Writes members without braces, which the caller has opened. This lets flat fields and the
// alternatives of a union put theirs into the same object.
void write_members(Writer& writer, const Type& type, const void* from) {
  if (type.kind == Kind::tagged) {
    const std::size_t held = type.access->count(from);
    if (type.tag.empty()) {
      writer.key(type.words[held]);
      write(writer, type.inner[held](), type.access->held(from));
      return;
    }
    writer.key(type.tag);
    writer.text(type.words[held]);
    write_members(writer, type.inner[held](), type.access->held(from));
    return;
  }
  for (const Field& field : type.fields) {
    const Type& member_type = field.type();
    const void* member = member_of(field, from);
    if (field.has(trait::flat)) {
      write_members(writer, member_type, member);
      continue;
    }
    // An empty optional is left out in all forms but a document, which writes null unless the
    // field has `omit`.
    const bool omits = field.has(trait::omit) || (member_type.kind == Kind::optional && type.form != Form::document);
    if (omits && is_empty(member_type, member)) continue;
    writer.key(field.key);
    write(writer, member_type, member);
  }
}

}  // namespace

// On failure `to` may be filled in part, since members are stored as they arrive.
bool read(Reader& reader, const Type& type, void* to) {
  switch (type.kind) {
    case Kind::boolean: return reader.boolean(*static_cast<bool*>(to));
    case Kind::integer: return read_integer(reader, type, to);
    case Kind::real: return read_real(reader, type, to);
    case Kind::text: {
      std::string_view text;
      if (!reader.text(text)) return false;
      static_cast<std::string*>(to)->assign(text);
      return true;
    }
    case Kind::any: return read_any(reader, *static_cast<Value*>(to));
    case Kind::own: return type.access->read(reader, to, false);
    case Kind::choice: return read_choice(reader, type, to);
    case Kind::optional: return read_optional(reader, type, to, false);
    case Kind::list: return read_list(reader, type, to, false);
    case Kind::map:
      if (!reader.open('{', type.name)) return false;
      while (reader.more('{')) {
        if (!type.access->read(reader, to, false)) return false;
      }
      return !reader.failed();
    case Kind::record: return read_record(reader, type, to);
    case Kind::tagged: return read_tagged(reader, type, to);
  }
  return false;
}

// Without `tolerant` this is plain `read`. With it, a value that doesn't fit or is of an unknown
// kind gives false while the reader stays usable behind it, and the caller discards what it had
// made for the element.
bool read_element(Reader& reader, const Type& type, void* to, bool tolerant) {
  if (!tolerant) return read(reader, type, to);
  reader.next();
  const Reader::Place start = reader.place();
  const std::size_t members = reader.members.size();
  std::string why;
  if (read(reader, type, to)) {
    if (!is_unknown(type, to)) return true;
    why = "unknown kind";
  } else {
    // The message must be taken before going back, as the reader is then put to use again. The
    // list of set-aside members is cut to its old size too, because a failed read may have left
    // some there.
    why = reader.error().message;
    reader.members.resize(members);
    reader.go_to(start);
    if (!reader.skip()) return false;  // what is no JSON fails the list
  }
  if (type.kind != Kind::choice)  // a newer program's words stand in many rows
    core::log(core::Level::warn, "qvl_json", "left out what can't be read", {{"type", type.name}, {"error", why}});
  return false;
}

// A type that is read from a text can be a key, since a key is one.
bool read_key(Reader& reader, const Type& type, void* to) {
  // Checked first, so that a key that is no text gets a message about keys and not about the type.
  if (reader.next() != Reader::Next::text) return reader.fail("key must be a string");
  return read(reader, type, to) && reader.colon();
}

void write_key(Writer& writer, const Type& type, const void* from) {
  writer.item();
  write(writer, type, from);
  writer.colon();
}

void write(Writer& writer, const Type& type, const void* from) {
  switch (type.kind) {
    case Kind::boolean: writer.boolean(*static_cast<const bool*>(from)); break;
    case Kind::integer: {
      std::uint64_t bits = 0;
      std::memcpy(&bits, from, type.size);
      // The bytes were copied into the low end of a zeroed word. Shifting up and down again
      // spreads the sign: an i8 of -1 is 0xFF, and after 56 places each way it is -1 in 64 bits.
      if (type.is_signed) {
        const int unused = 64 - 8 * type.size;
        writer.integer(static_cast<std::int64_t>(bits << unused) >> unused);
      } else {
        writer.integer(bits);
      }
      break;
    }
    case Kind::real:
      if (type.size == sizeof(float)) {
        writer.real(*static_cast<const float*>(from));
      } else {
        writer.real(*static_cast<const double*>(from));
      }
      break;
    case Kind::text: writer.text(*static_cast<const std::string*>(from)); break;
    case Kind::any: write_any(writer, *static_cast<const Value*>(from)); break;
    case Kind::own: type.access->write(writer, from); break;
    case Kind::choice: {
      std::size_t chosen = 0;
      std::memcpy(&chosen, from, type.size);
      // A value beyond the last enumerator is written as the last text, which keeps the index
      // within `words`.
      writer.text(type.words[std::min(chosen, type.words.size() - 1)]);
      break;
    }
    case Kind::optional:
      if (type.access->count(from)) {
        type.access->write(writer, from);
      } else {
        writer.null();
      }
      break;
    case Kind::list:
    case Kind::map: {
      const char bracket = type.kind == Kind::list ? '[' : '{';
      writer.open(bracket);
      type.access->write(writer, from);
      writer.close(bracket);
      break;
    }
    case Kind::record:
      if (type.form == Form::tuple) {
        writer.open('[');
        // Nothing is left out here, not even an empty optional, which becomes null: a gap would
        // shift all values behind it.
        for (const Field& field : type.fields) write_element(writer, field.type(), member_of(field, from));
        writer.close('[');
        break;
      }
      [[fallthrough]];
    case Kind::tagged:
      writer.open('{');
      write_members(writer, type, from);
      writer.close('{');
      break;
  }
}

void write_element(Writer& writer, const Type& type, const void* from) {
  writer.item();
  write(writer, type, from);
}

// Compares by the tables, member by member, so padding between members has no say. Reals are
// compared by `==`: 0 equals -0, and a record that holds a NaN differs even from itself.
bool equal(const Type& type, const void* a, const void* b) {
  switch (type.kind) {
    case Kind::boolean:
    case Kind::integer:
    case Kind::choice: return std::memcmp(a, b, type.size) == 0;
    case Kind::real:
      return type.size == sizeof(float) ? *static_cast<const float*>(a) == *static_cast<const float*>(b)
                                        : *static_cast<const double*>(a) == *static_cast<const double*>(b);
    case Kind::text: return *static_cast<const std::string*>(a) == *static_cast<const std::string*>(b);
    case Kind::any: return *static_cast<const Value*>(a) == *static_cast<const Value*>(b);
    case Kind::own:
    case Kind::optional:
    case Kind::list:
    case Kind::map: return type.access->equal(a, b);
    case Kind::record:
      for (const Field& field : type.fields) {
        if (!equal(field.type(), member_of(field, a), member_of(field, b))) return false;
      }
      return true;
    case Kind::tagged: {
      const std::size_t held = type.access->count(a);
      // The alternatives have to match before their contents are compared, because both pointers
      // are then read as the same type.
      return held == type.access->count(b) && equal(type.inner[held](), type.access->held(a), type.access->held(b));
    }
  }
  return false;
}

bool read_whole(std::string_view text, const Type& type, void* to, Error& error) {
  Reader reader(text);
  // The reader may have failed as soon as it was made. `end` is asked last, so that text left over
  // after a complete value is an error too. `error` is set only on failure.
  if (!reader.failed() && read(reader, type, to) && reader.end()) return true;
  error = reader.error();
  return false;
}

std::string write_whole(const Type& type, const void* from, bool pretty) {
  Writer writer(pretty);
  write(writer, type, from);
  return writer.take();
}

}  // namespace json
