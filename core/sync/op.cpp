/*
 * Builds the operations that change the library and checks the values that those on sets carry.
 * The builders all go through edit, which leaves whatever it is not given, such as the id and
 * stamp, at its default. read_add and read_removal parse a value and answer with either the result
 * or a message. metadata_tags and seed_tag serve the tags of old metadata: the first lists them,
 * the second derives an id for one of them.
 */
#include "core/sync/op.h"

#include <algorithm>

#include "core/base/digest.h"
#include "core/base/enumeration.h"
#include "core/base/text.h"

namespace core::sync {
namespace {

using model::OpKind;
using model::SyncOp;

SyncOp edit(std::string_view entity, std::string_view id, OpKind kind, std::optional<std::string> field,
            json::Value value) {
  SyncOp op;
  op.entity = entity;
  op.entity_id = id;
  op.kind = kind;
  op.field = std::move(field);
  op.value = std::move(value);
  return op;
}

// Counts bytes, not characters: 128 letters of two bytes each are the most that fit.
bool fits_element(std::string_view text) { return !text.empty() && text.size() <= longest_element; }

}  // namespace

SyncOp create(std::string_view entity, std::string_view id, json::Value value) {
  return edit(entity, id, OpKind::create, {}, std::move(value));
}

SyncOp set_field(std::string_view entity, std::string_view id, std::string_view field, json::Value value) {
  return edit(entity, id, OpKind::set_field, std::string(field), std::move(value));
}

SyncOp add_to_set(std::string_view entity, std::string_view id, std::string_view set, std::string_view element) {
  return edit(entity, id, OpKind::add_to_set, std::string(set), json::to_value(model::SetAdd{std::string(element)}));
}

SyncOp remove_from_set(std::string_view entity, std::string_view id, std::string_view set, std::string_view element,
                       const std::vector<model::Id>& observed) {
  return edit(entity, id, OpKind::remove_from_set, std::string(set),
              json::to_value(model::SetRemove{std::string(element), observed}));
}

SyncOp delete_entity(std::string_view entity, std::string_view id) { return edit(entity, id, OpKind::delete_, {}, {}); }

std::string_view name(OpKind kind) {
  // These must stand in the order of OpKind's values, by which the row is picked; a new kind needs
  // its name at the same place.
  constexpr std::string_view names[] = {"Create", "SetField", "AddToSet", "RemoveFromSet", "Delete"};
  return core::row_of(names, kind);
}

// The same field name can be a set in one entity and not in another: "tags" is one in a book or
// highlight, but not in a shelved_work.
bool is_set_field(std::string_view entity, std::string_view field) {
  if (entity == "book") return field == "tags" || field == "collections" || field == "hidden_genres";
  return (entity == "highlight" && field == "tags") || (entity == "shelved_work" && field == "collections");
}

bool is_field_name(std::string_view text) {
  const auto is_letter = [](char c) { return c >= 'a' && c <= 'z'; };
  // "hidden_genres" passes, while "2nd", "_x" and "Tags" do not. The length is tested before
  // text[0] is read, since an empty text has no first character.
  return !text.empty() && text.size() <= 64 && is_letter(text[0]) &&
         std::ranges::all_of(text, [&](char c) { return is_letter(c) || (c >= '0' && c <= '9') || c == '_'; });
}

std::expected<model::SetAdd, std::string> read_add(const json::Value& value) {
  model::SetAdd add;
  json::Error error;
  if (!json::from_value(value, add, error)) return std::unexpected(error.message);
  if (!fits_element(add.element))
    return std::unexpected("element must be 1..=" + std::to_string(longest_element) + " bytes");
  return add;
}

std::expected<model::SetRemove, std::string> read_removal(const json::Value& value) {
  model::SetRemove removal;
  json::Error error;
  if (!json::from_value(value, removal, error)) return std::unexpected(error.message);
  if (removal.observed.size() > most_observed)
    return std::unexpected("at most " + std::to_string(most_observed) + " observed tags");
  return removal;
}

std::vector<std::string> metadata_tags(const json::Value& metadata) {
  std::vector<std::string> tags;
  // Metadata without a list of tags gives none, and entries that are not texts are skipped below.
  const json::Value::List* list = metadata["tags"].list();
  if (!list) return tags;
  for (const json::Value& value : *list) {
    if (!value.text()) continue;
    const std::string_view tag = trim(*value.text());
    // Trimming comes first, so " Sea" and "Sea" give one tag. The order of first appearance is
    // kept.
    if (fits_element(tag) && std::ranges::find(tags, tag) == tags.end()) tags.emplace_back(tag);
  }
  return tags;
}

model::Id seed_tag(std::string_view metadata_op, std::string_view tag) {
  using namespace std::string_view_literals;
  // The zero bytes keep the parts apart: without the middle one, "ab" with "c" would hash like "a"
  // with "bc". The sv suffix is needed, since a plain literal would end at its zero byte. Any
  // change to these bytes or their order gives other ids, and devices would no longer agree.
  return Id::from_digest(Blake3().add("kvz-seed-tag\0"sv).add(metadata_op).add("\0"sv).add(tag).digest());
}

}  // namespace core::sync
