/*
 * Describes changes to entities as operations, the batches in which they travel, and the state
 * held for an entity. A SyncOp names its entity, a kind and perhaps a field, with the value as
 * free JSON. In an EntityState each field has a stamp and an operation id beside its value, and
 * each set element has two groups of ids.
 */
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/json/value.h"
#include "core/model/refs.h"
#include "core/model/sync/stamp.h"

namespace model {

// ops.cpp gives each enumerator its JSON word by position, so a new one needs its word at the same
// place there.
enum class OpKind { create, set_field, add_to_set, remove_from_set, delete_ };
JSON_DECLARE(OpKind);

struct SyncOp {
  std::optional<std::int64_t> seq;
  Id op_id;
  // The stamp is plain text here, so reading an operation does not check its form; Stamp and
  // FieldState hold a parsed Hlc.
  std::string hlc, entity, entity_id;
  OpKind kind{};
  std::optional<std::string> field;
  json::Value value;
};
JSON_DECLARE(SyncOp);

struct SyncPage {
  std::vector<SyncOp> ops;
  std::string next_cursor;
  bool has_more = false;
};
JSON_DECLARE(SyncPage);

struct PushOps {
  std::string replica_id;
  std::vector<SyncOp> ops;
};
JSON_DECLARE(PushOps);

struct PushResult {
  std::uint32_t accepted = 0, duplicates = 0;
};
JSON_DECLARE(PushResult);

struct Stamp {
  Hlc hlc;
  Id op_id;
};
JSON_DECLARE(Stamp);

struct FieldState {
  json::Value value;
  Hlc hlc;
  Id op_id;
};
JSON_DECLARE(FieldState);

struct SetElement {
  std::set<Id> adds, removed;
};
JSON_DECLARE(SetElement);

struct EntityState {
  bool created = false;
  std::optional<Stamp> deleted;
  std::map<std::string, FieldState> fields;
  std::map<std::string, std::map<std::string, SetElement>> sets;
};
JSON_DECLARE(EntityState);

struct EntitySnapshot {
  std::string entity, entity_id;
  EntityState state;
};
JSON_DECLARE(EntitySnapshot);

struct Snapshot {
  std::vector<EntitySnapshot> entities;
  std::string cursor;
};
JSON_DECLARE(Snapshot);

struct SetAdd {
  std::string element;
};
JSON_DECLARE(SetAdd);

struct SetRemove {
  std::string element;
  std::vector<Id> observed;
};
JSON_DECLARE(SetRemove);

// Keeps the ids of an account's e-readers from being matched with those of other accounts.
struct DeviceIdSalt {
  std::string salt, created_at;
};
JSON_DECLARE(DeviceIdSalt);

}  // namespace model
