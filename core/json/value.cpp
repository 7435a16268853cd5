/*
 * Holds a JSON value as a variant and moves it between text and typed records. read_any builds the
 * tree by recursion from a Reader, and write_any walks it back into a Writer. to_value and
 * from_value go by way of JSON text, so the rules by which a Type is written and read hold here as
 * well. Whole numbers are kept as unsigned unless they are below 0, and number, integer and
 * natural rest on that.
 */
#include "core/json/value.h"

#include <cmath>

#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace json {

// bits has a negative number in two's complement, so the cast gives it back: 2^64 - 5 becomes -5.
Value::Value(Whole whole) {
  if (whole.is_negative) {
    data_ = static_cast<std::int64_t>(whole.bits);
  } else {
    data_ = whole.bits;
  }
}
Value::Value(double value) {
  // JSON has no infinity or NaN; for these data_ stays at its first alternative, null.
  if (std::isfinite(value)) data_ = value;
}
Value::Value(std::string value) : data_(std::move(value)) {}
Value::Value(std::string_view value) : data_(std::string(value)) {}
Value::Value(const char* value) : data_(std::string(value)) {}
Value::Value(List value) : data_(std::move(value)) {}
Value::Value(Object value) : data_(std::move(value)) {}
Value::Value(const Value&) = default;
Value::Value(Value&&) noexcept = default;
Value& Value::operator=(const Value&) = default;
Value& Value::operator=(Value&&) noexcept = default;
Value::~Value() = default;

bool operator==(const Value& a, const Value& b) { return a.data_ == b.data_; }

std::optional<double> Value::number() const {
  if (const auto* natural = std::get_if<std::uint64_t>(&data_)) return static_cast<double>(*natural);
  if (const auto* negative = std::get_if<std::int64_t>(&data_)) return static_cast<double>(*negative);
  if (const auto* real = std::get_if<double>(&data_)) return *real;
  return {};
}

std::optional<std::int64_t> Value::integer() const {
  if (const auto* negative = std::get_if<std::int64_t>(&data_)) return *negative;
  // A natural above INT64_MAX would turn negative in the cast, so it gives nothing.
  if (const auto found = natural(); found && *found <= INT64_MAX) return static_cast<std::int64_t>(*found);
  return {};
}

std::optional<std::uint64_t> Value::natural() const {
  if (const auto* found = std::get_if<std::uint64_t>(&data_)) return *found;
  return {};
}

const Value& Value::operator[](std::string_view key) const {
  // The result is a reference and must outlive the call, so one static null stands for whatever is
  // missing. That lets lookups be chained.
  static const Value null;
  const Object* members = object();
  if (!members) return null;
  const auto found = members->find(key);
  return found == members->end() ? null : found->second;
}

const Type& json_type(const Value*) {
  static constexpr Type type{.kind = Kind::any, .name = "a value"};
  return type;
}

bool read_any(Reader& reader, Value& to) {
  switch (reader.next()) {
    case Reader::Next::null: return reader.null();
    case Reader::Next::boolean: return reader.boolean(to.data_.emplace<bool>());
    case Reader::Next::number: {
      Number number;
      if (!reader.number(number, {})) return false;
      if (number.is_real) {
        to.data_ = number.real;
      } else {
        // A whole -0 becomes the natural 0, as the signed alternative is for numbers below 0. For
        // -5 the unsigned minus wraps to 2^64 - 5, the bits that Whole expects.
        const bool is_negative = number.is_negative && number.magnitude > 0;
        to = Value(Value::Whole{is_negative, is_negative ? -number.magnitude : number.magnitude});
      }
      return true;
    }
    case Reader::Next::text: {
      std::string_view text;
      if (!reader.text(text)) return false;
      to.data_.emplace<std::string>(text);
      return true;
    }
    case Reader::Next::list: {
      auto& list = to.data_.emplace<Value::List>();
      if (!reader.open('[', {})) return false;
      while (reader.more('[')) {
        if (!read_any(reader, list.emplace_back())) return false;
      }
      // The loop may also have ended because of an error, so failed() decides.
      return !reader.failed();
    }
    case Reader::Next::object: {
      auto& object = to.data_.emplace<Value::Object>();
      if (!reader.open('{', {})) return false;
      while (reader.more('{')) {
        std::string_view key;
        if (!reader.key(key)) return false;
        Value& member = object[std::string(key)];
        // The null case above leaves its target as it was. Without this reset, {"a":1,"a":null}
        // would keep the 1.
        member = {};
        if (!read_any(reader, member)) return false;
      }
      return !reader.failed();
    }
    case Reader::Next::nothing: break;
  }
  return reader.skip();  // says what is wrong
}

// The order of the questions matters for numbers: integer() also answers for naturals, and
// number() for both. Were number() asked first, 12 would be written as 12.0 and read back as
// another value.
void write_any(Writer& writer, const Value& from) {
  if (const bool* boolean = from.boolean()) {
    writer.boolean(*boolean);
  } else if (const std::string* text = from.text()) {
    writer.text(*text);
  } else if (const Value::List* list = from.list()) {
    writer.open('[');
    for (const Value& item : *list) {
      writer.item();
      write_any(writer, item);
    }
    writer.close('[');
  } else if (const Value::Object* object = from.object()) {
    writer.open('{');
    for (const auto& [key, member] : *object) {
      writer.key(key);
      write_any(writer, member);
    }
    writer.close('{');
  } else if (const auto natural = from.natural()) {
    writer.integer(*natural);
  } else if (const auto integer = from.integer()) {
    writer.integer(*integer);
  } else if (const auto real = from.number()) {
    writer.real(*real);
  } else {
    writer.null();
  }
}

Value to_value(const Type& type, const void* from) {
  const std::string text = write_whole(type, from, false);
  Reader reader(text);
  Value value;
  read_any(reader, value);
  return value;
}

// Nothing here restores `to` after a failure. The template in the header therefore reads into a
// fresh T and moves it over on success.
bool from_value(const Value& value, const Type& type, void* to, Error& error) {
  Writer writer;
  write_any(writer, value);
  const std::string text = writer.take();
  Reader reader(text, true);
  if (read(reader, type, to)) return true;
  error = reader.error();
  return false;
}

}  // namespace json
