/*
 * Gives the JSON tests plain data types to read and write, and ties them to their JSON forms.
 * Cursor and Position carry hand-written json_read and json_write; the others are declared to the
 * codec after their definition and described in one block at the end. The four hand-written
 * functions are not inline, so a second source of the same program that included this header would
 * define them twice.
 */
#pragma once

// Records with every trait, form and kind of member, for one source a program.

#include "core/base/ids.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/value.h"
#include "core/json/writer.h"

namespace library {

enum class Shelf { want_to_read, reading, read };
JSON_DECLARE(Shelf);
enum class Policy : std::uint8_t { open, request };
JSON_DECLARE(Policy);
enum class Format { epub, pdf, other };
JSON_DECLARE(Format);

struct Author {
  std::string name;
  std::optional<std::string> role;
};
JSON_DECLARE(Author);

// Absent, null and the empty text: no more.
struct Cursor : std::optional<std::string> {
  using optional::optional;
  bool operator==(const Cursor&) const = default;
};
// Leaves the target as it is when the text is empty, so a fresh Cursor stays without a value.
bool json_read(json::Reader& reader, Cursor& to) {
  std::string_view text;
  if (!reader.text(text)) return false;
  if (!text.empty()) to = std::string(text);
  return true;
}
// The dereference needs a Cursor that holds a text; an empty one must not get here.
void json_write(json::Writer& writer, const Cursor& from) { writer.text(*from); }

// A page number or a text, told apart by the JSON type alone.
struct Position : std::variant<double, std::string> {
  using variant::variant;
};
// Asks next() what is coming before it picks an alternative, since that one must be emplaced and
// then filled in place: 5 makes a double, "5" a text, and true fails.
bool json_read(json::Reader& reader, Position& to) {
  if (reader.next() == json::Reader::Next::text) return json::read(reader, to.emplace<std::string>());
  if (reader.next() == json::Reader::Next::number) return json::read(reader, to.emplace<double>());
  return reader.fail("neither number nor text");
}
void json_write(json::Writer& writer, const Position& from) {
  std::visit([&](const auto& value) { json::write(writer, value); }, from);
}

// A default Book has one copy, and shelf{} makes its shelf want_to_read; without the braces the
// enum would be indeterminate. The key of is_private is private, which as a C++ keyword cannot
// name a member.
struct Book {
  core::Id id;
  std::string title;
  std::uint8_t half_stars = 0;
  std::optional<double> price;
  std::vector<Author> authors;
  Shelf shelf{};
  std::uint32_t copies = 1;
  std::optional<Position> start;
  std::vector<std::string> subjects;
  bool is_private = false;
};
JSON_DECLARE(Book);

struct Draft {
  std::optional<std::string> file;
  std::string status;
  std::optional<std::string> reason;
};
JSON_DECLARE(Draft);

struct Removal {
  std::string element;
  std::vector<core::Id> observed;
};
JSON_DECLARE(Removal);
struct Addition {
  std::string element;
};
JSON_DECLARE(Addition);

struct Link {
  std::string name, author_id;
};
JSON_DECLARE(Link);

// Is an alternative of Happening, Section and Change, so a changed member shows in all three.
// Being the first one, it is also what each of them holds when default-constructed.
struct Rated {
  std::uint8_t half_stars = 0;
  std::optional<std::string> finished_on;
};
JSON_DECLARE(Rated);
struct Met {
  std::string starts_at;
  std::uint32_t guests = 0;
};
JSON_DECLARE(Met);
struct Unknown {};
JSON_DECLARE(Unknown);
struct Happening : std::variant<Rated, Met, Unknown> {
  using variant::variant;
};
JSON_DECLARE(Happening);
struct Extras {
  std::optional<std::string> note;
  std::optional<bool> saved;
};
JSON_DECLARE(Extras);
struct Item {
  std::string id;
  Happening kind;
  std::optional<Author> actor;
  Extras extras;
};
JSON_DECLARE(Item);

struct Section : std::variant<Rated, Met> {
  using variant::variant;
};
JSON_DECLARE(Section);

template <class T>
struct Page {
  std::vector<T> items;
  Cursor next_cursor;
};
JSON_DECLARE(Page<Item>);
JSON_DECLARE(Page<Format>);

struct Change : std::variant<Rated, std::string> {
  using variant::variant;
};
JSON_DECLARE(Change);

struct Reply {
  std::string text;
  // A vector may be declared of a type that is still incomplete, which lets Reply nest in itself.
  std::vector<Reply> replies;
};
JSON_DECLARE(Reply);

struct State {
  json::Value value;
  std::map<std::string, std::map<std::string, Author>> sets;
  std::map<core::Id, std::uint64_t> marks;
  std::set<core::Id> adds;
  std::optional<float> index;
  std::int32_t year = 0;
  std::int64_t seq = 0;
};
JSON_DECLARE(State);

// Names stand in the order of the enumerators. The unions name their alternatives in the order of
// the variant in the same way: Change has "rate" for Rated and "rename" for the string. Keep both
// sides in step when adding one.
JSON_ENUM(Shelf, "want_to_read", "reading", "read")
JSON_ENUM(Policy, "open", "request")
JSON_OPEN_ENUM(Format, "epub", "pdf", "other")
JSON_RECORD(Author, F(name), F(role))
JSON_RECORD(Book, F(id), F(title), F(half_stars), F(price), F(authors), F(shelf), F(copies, dflt), F(start),
            F(subjects, omit), F(is_private, omit, key("private")))
JSON_DOCUMENT(Draft, F(file), F(status), F(reason, omit))
JSON_STRICT(Removal, F(element), F(observed))
JSON_STRICT(Addition, F(element))
JSON_TUPLE(Link, F(name), F(author_id))
JSON_RECORD(Rated, F(half_stars), F(finished_on))
JSON_RECORD(Met, F(starts_at), F(guests, dflt))
JSON_EMPTY(Unknown)
JSON_OPEN_UNION(Happening, "type", "rated", "met", "unknown")
JSON_RECORD(Extras, F(note), F(saved))
JSON_RECORD(Item, F(id), F(kind, flat), F(actor), F(extras, flat))
JSON_UNION(Section, "kind", "rated", "met")
JSON_RECORD(Page<Item>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<Format>, F(items), F(next_cursor))
JSON_KEYED_UNION(Change, "rate", "rename")
JSON_RECORD(Reply, F(text), F(replies, also("answers")))
JSON_RECORD(State, F(value), F(sets, dflt), F(marks, dflt), F(adds, dflt), F(index), F(year, dflt), F(seq, dflt))

}  // namespace library
