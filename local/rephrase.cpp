/*
 * Takes an encoded answer apart, alters it in place along its type, and encodes it again.
 * `rephrase` walks lists, optionals and records, and `rephrase_members` handles the keys of one
 * object; the two call each other down to the leaves. What a row becomes depends on its type's
 * name and on the traits of its fields.
 */
#include "local/rephrase.h"

#include <algorithm>

#include "core/json/codec.h"
#include "core/json/value.h"

namespace local {
namespace {

using json::Kind;
using json::Type;
using json::Value;

constexpr char of_later[] = "of_later";

// They stand here once more, apart from what the program reads by, so that a mistake there is found.
struct Member {
  std::string_view record, key, other_key;  // without another key it is left out
};
constexpr Member others[] = {{"BooksSection", "books", "works"},
                             {"PeopleSection", "people", "readers"},
                             {"DiscoverBook", "explanation", ""},
                             {"ImportSummary", "audience", ""}};

// Whether an odd row takes nothing from the others. Edits are read in their order, or not at all.
bool has_rows(const Type& record) {
  constexpr std::string_view more[] = {"Discover",     "BooksSection", "PeopleSection",
                                       "ClubsSection", "ListsSection", "FeedSuggestions"};
  return (record.name.contains("Page") && record.name != "SyncPage") || std::ranges::count(more, record.name);
}

// Replaces a word of a closed list, or an id. False: there is neither.
bool spoil(const Type& type, Value::Object& row) {
  // Stops at the first field that it can replace, so a row gets one odd value, perhaps deep within
  // an inner object.
  for (const json::Field& field : type.fields) {
    const Type& member = field.type();
    const auto found = row.find(field.key);
    if (found == row.end()) continue;
    const bool is_id = member.kind == Kind::own && field.key.ends_with("id");
    if (is_id || (member.kind == Kind::choice && !member.is_open)) return found->second = of_later, true;
    if (Value::Object* const inner = found->second.object(); inner && spoil(member, *inner)) return true;
  }
  return false;
}

// Two rows become four: a spoiled copy of the first in front, and at the end one that has only
// `kind` and `type`. An empty list gets the last alone.
void add_odd_rows(const Type& type, Value::List& rows) {
  if (Value odd = rows.empty() ? Value() : rows[0]; odd.object() && spoil(type, *odd.object()))
    rows.insert(rows.begin(), std::move(odd));
  rows.push_back(Value::Object{{"kind", of_later}, {"type", of_later}});
}

void rephrase(const Type& type, Value& value);

void rephrase_members(const Type& type, Value::Object& object) {
  if (type.kind == Kind::tagged) {
    // The tag must be there and be one of `words`; its place in that list picks the type in
    // `inner`.
    const auto word = std::ranges::find(type.words, *object.find(type.tag)->second.text());
    return rephrase_members(type.inner[word - type.words.begin()](), object);
  }
  for (const json::Field& field : type.fields) {
    const Type& member = field.type();
    // The fields of a flat member lie in this same object, so there is no key of its own to take
    // out.
    if (field.has(json::trait::flat)) {
      rephrase_members(member, object);
      continue;
    }
    // The member is out of the object from here on. Each `continue` below leaves it out, and only
    // the `insert` at the end brings it back.
    auto said = object.extract(std::string(field.key));
    if (said.empty()) {
      if (member.kind == Kind::optional) object.emplace(field.key, nullptr);
      continue;
    }
    Value::List* const list = said.mapped().list();
    if (list && list->empty() && field.has(json::trait::dflt)) continue;
    const auto* const other = std::ranges::find_if(
        others, [&](const Member& one) { return one.record == type.name && one.key == field.key; });
    if (other != std::end(others)) {
      if (other->other_key.empty()) continue;
      said.key() = other->other_key;
    }
    rephrase(member, said.mapped());
    // After `rephrase`, so that the odd rows are not themselves rephrased.
    if (list && has_rows(type)) add_odd_rows(member.inner[0](), *list);
    object.insert(std::move(said));
  }
}

void rephrase(const Type& type, Value& value) {
  if (Value::List* const list = value.list(); list && type.kind == Kind::list)
    for (Value& item : *list) rephrase(type.inner[0](), item);
  if (type.kind == Kind::optional && !type.inner.empty() && !value.is_null()) rephrase(type.inner[0](), value);
  const bool has_members = type.kind == Kind::record || (type.kind == Kind::tagged && !type.tag.empty());
  if (Value::Object* const object = value.object(); object && has_members) {
    rephrase_members(type, *object);
    // Done here and not in `rephrase_members`, which also runs for flat members and would come by
    // the same object repeatedly.
    object->emplace(of_later, Value::List{1, Value::Object{{"id", 7}}});
  }
}

}  // namespace

std::string rephrased(const Type& type, const std::string& answer) {
  Value value;
  if (json::Error error; !json::decode(answer, value, error)) return answer;
  rephrase(type, value);
  return json::encode(value);
}

}  // namespace local
