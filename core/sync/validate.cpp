/*
 * Decides whether a client's operation may be taken. validate_client_op checks the stamp, finds
 * the rules of the entity in a table, and goes on from the id, size and kind of the operation to
 * its field and value. The first rule that is broken gives the refusal. What a value must look
 * like is left to the check functions that the table points to, and for sets to read_add and
 * read_removal.
 */
#include "core/sync/validate.h"

#include <algorithm>
#include <limits>

#include "core/model/library/metadata_form.h"
#include "core/sync/op.h"

namespace core::sync {
namespace {

using model::OpKind;
using model::SyncOp;

constexpr std::uint32_t last_counter = 65'535;

// What a client may do with one kind of entity.
struct Rules {
  std::string_view entity;
  std::size_t limit;  // bytes of a value
  bool may_create, may_set_fields, may_change_sets, may_delete;
  // Called without a test for null, so a kind that may be created must have one.
  Refusal (*check_new)(const json::Value&);
  Refusal (*check_field)(std::string_view, const json::Value&);  // none: all fields are fixed at create

  bool allows(OpKind kind) const {
    switch (kind) {
      case OpKind::create: return may_create;
      case OpKind::set_field: return may_set_fields;
      case OpKind::add_to_set:
      case OpKind::remove_from_set: return may_change_sets;
      case OpKind::delete_: return may_delete;
    }
    return false;
  }
};

constexpr std::size_t no_limit = std::numeric_limits<std::size_t>::max();
// The four flags stand for create, set field, change sets and delete. Events and sessions may set
// fields here though they have no check_field: that way the refusal says that the field is fixed
// at create, not that the operation is server-only.
constexpr Rules all_rules[] = {
    {"book", model::largest_book_value, false, true, true, true, nullptr, check_book_field},
    {"settings", 4'096, false, true, false, false, nullptr, check_setting},
    {"highlight", 98'304, true, true, true, true, check_new_highlight, check_highlight_field},
    {"collection", 16'384, false, true, false, true, nullptr, check_collection_field},
    {"shelved_work", 4'096, false, true, true, false, nullptr, check_shelved_work_field},
    {"reading_event", 2'048, true, true, true, true, check_new_reading_event, nullptr},
    {"reading_session", no_limit, true, true, false, true, check_new_reading_session, nullptr},
};

// The exceptions come before the general limit of the entity. A book's private note may thus take
// 65536 bytes, whatever limit its row has.
std::size_t limit_of(const Rules& rules, std::string_view field) {
  const bool is_book = rules.entity == "book";
  if (is_book && (field == "description" || field == "metadata")) return model::largest_book_description;
  if ((is_book || rules.entity == "shelved_work") && field == "private_note") return 65'536;
  return rules.limit;
}

// Names are reserved for books alone; another entity may have a field called "status".
bool is_service_field(std::string_view entity, std::string_view field) {
  constexpr std::string_view fields[] = {
      "status", "blake3", "size", "media_type", "format", "catalog_link", "catalog_suggestion", "subjects"};
  return entity == "book" && std::ranges::find(fields, field) != std::end(fields);
}

OpError about(OpKind kind, std::string_view text) { return {std::string(name(kind)) + std::string(text)}; }
OpError about(std::string_view field, std::string_view text) { return {std::string(field) + std::string(text)}; }
OpError bad_set_value(std::string_view reason) { return {"bad set op value: " + std::string(reason)}; }

Refusal check_stamp(std::string_view text, std::string_view replica, std::uint64_t now_ms) {
  const auto stamp = model::Hlc::parse(text);
  if (!stamp) return OpError{"malformed hlc: " + std::string(stamp.error())};
  if (stamp->replica != replica)
    return OpError{"hlc replica " + stamp->replica + " does not match pushing replica " + std::string(replica)};
  // The first comparison keeps the unsigned subtraction from wrapping for stamps of the past,
  // which pass however old they are. With the clock at 1000000, a stamp of 1300000 passes and
  // 1300001 is refused.
  if (stamp->ms > now_ms && stamp->ms - now_ms > most_ahead_ms) {
    return OpError{"hlc is " + std::to_string(stamp->ms - now_ms) + " ms ahead of the server clock (max " +
                   std::to_string(most_ahead_ms) + ")"};
  }
  if (stamp->counter > last_counter)
    return OpError{"hlc counter " + std::to_string(stamp->counter) + " is above " + std::to_string(last_counter)};
  return {};
}

Refusal check_set_value(const SyncOp& op) {
  if (op.kind == OpKind::add_to_set) {
    const auto add = read_add(op.value);
    return add ? Refusal() : bad_set_value(add.error());
  }
  const auto removal = read_removal(op.value);
  // The element is read from the removal next, so a malformed one has to end here.
  if (!removal) return bad_set_value(removal.error());
  // The remover's element is held to the rule of adds.
  const auto element = read_add(json::to_value(model::SetAdd{removal->element}));
  return element ? Refusal() : bad_set_value(element.error());
}

}  // namespace

Refusal validate_client_op(const SyncOp& op, std::string_view replica, std::uint64_t now_ms) {
  if (Refusal refusal = check_stamp(op.hlc, replica, now_ms)) return refusal;
  const Rules* rules = std::ranges::find(all_rules, op.entity, &Rules::entity);
  if (rules == std::end(all_rules)) return OpError{"unknown entity " + op.entity};
  // There is one settings entity, so its id must be the fixed one; for other kinds the form of the
  // id is enough.
  if (!Id::is_canonical(op.entity_id) || (op.entity == "settings" && op.entity_id != settings_id))
    return OpError{"entity_id must be a UUID in hyphenated lower-case form"};

  // A missing field becomes an empty name, which gets the general limit. Whether there was one is
  // asked of op.field further down.
  const std::string field = op.field.value_or("");
  const std::size_t limit = limit_of(*rules, field);
  // Measures the encoded JSON, so quotes and escapes count. Without a limit the value isn't
  // encoded at all.
  if (limit != no_limit && json::encode(op.value).size() > limit) return too_large(limit);
  if (!rules->allows(op.kind)) return about(op.kind, " ops are server-only");

  if (op.kind == OpKind::create || op.kind == OpKind::delete_) {
    if (op.field) return about(op.kind, " must not carry a field");
    // A delete has no rule for its value beyond the size.
    return op.kind == OpKind::create ? rules->check_new(op.value) : Refusal();
  }
  // Must come before the call of check_field at the end, which would otherwise go through a null
  // pointer.
  if (op.kind == OpKind::set_field && !rules->check_field) return fixed_at_create(field);
  if (!op.field) return about(op.kind, " requires a field");
  // Both set operations end here; from the next step on, the operation is a set_field.
  if (op.kind != OpKind::set_field)
    return is_set_field(op.entity, field) ? check_set_value(op) : about(field, " is not a set field");

  if (!is_field_name(field)) return OpError{"field name must match [a-z][a-z0-9_]{0,63}"};
  if (is_service_field(op.entity, field)) return OpError{"field " + field + " is server-owned"};
  // A set can't be written as a whole, as that would pass over the tags of its adds.
  if (is_set_field(op.entity, field)) return use_set_ops(field);
  return rules->check_field(field, op.value);
}

}  // namespace core::sync
