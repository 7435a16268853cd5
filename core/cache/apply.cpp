/*
 * Brings sync operations into the cache's tables. `apply` takes them one by one: `fault` judges
 * the operation, its id goes into applied_ops, and `apply_one` writes it if it is well formed and
 * new. Entities are projected after the loop, once for each one touched. `apply_remote` wraps this
 * in one transaction with the cursor and the owed entries, so that they are committed together.
 */
#include "core/cache/apply.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "core/base/log.h"
#include "core/cache/entity_rows.h"
#include "core/cache/error.h"
#include "core/cache/meta.h"
#include "core/cache/projection.h"
#include "core/sync/op.h"

namespace cache {
namespace {

using model::OpKind;
using model::SyncOp;

// Why the operation cannot be applied; empty when it can. The rules for what a client may send are stricter.
std::string fault(const SyncOp& op) {
  if (const auto stamp = model::Hlc::parse(op.hlc); !stamp) return std::string(stamp.error());
  if (entity_table(op.entity).empty()) return "unknown entity " + op.entity;
  if (op.entity_id.empty()) return "empty entity_id";
  const std::string field = op.field.value_or("");
  const bool is_set = core::sync::is_set_field(op.entity, field);
  // Gives the reason of a failed read. `apply_one` relies on this check when it dereferences the
  // same reads.
  const auto unread = [](const auto& read) { return read ? "" : read.error(); };
  switch (op.kind) {
    // A null value is accepted too: it creates the entity and writes no field.
    case OpKind::create: return op.value.object() || op.value.is_null() ? "" : "create value must be an object";
    case OpKind::set_field:
      if (!op.field) return "set_field without field";
      return is_set ? field + " is a set; use add_to_set/remove_from_set" : "";
    case OpKind::add_to_set: return is_set ? unread(core::sync::read_add(op.value)) : field + " is not a set field";
    case OpKind::remove_from_set:
      return is_set ? unread(core::sync::read_removal(op.value)) : field + " is not a set field";
    case OpKind::delete_: break;
  }
  return {};
}

void apply_one(core::Database& database, const SyncOp& op) {
  const std::string table(entity_table(op.entity)), &id = op.entity_id, &op_id = op.op_id.text();
  const std::string field = op.field.value_or("");
  // Operations may arrive before their entity's create. They make the row without created_hlc,
  // which the create then fills in.
  if (op.kind != OpKind::create) database.run("INSERT OR IGNORE INTO " + table + "(id) VALUES (?)", id);
  switch (op.kind) {
    case OpKind::create:
      // Creates may come twice or out of order; the earliest stamp stays. coalesce covers a row
      // without a stamp, since min() with a NULL gives NULL.
      database.run("INSERT INTO " + table +
                       "(id, created_hlc) VALUES (?, ?) ON CONFLICT(id) DO UPDATE "
                       "SET created_hlc = min(coalesce(created_hlc, excluded.created_hlc), excluded.created_hlc)",
                   id, op.hlc);
      if (const auto* members = op.value.object()) {
        for (const auto& [name, value] : *members) write_field(database, id, name, value, op.hlc, op_id);
      }
      break;
    case OpKind::set_field:
      write_field(database, id, field, op.value, op.hlc, op_id);
      if (op.entity == "highlight" && field == "review") record_review(database, op_id, op.hlc, op.value);
      break;
    case OpKind::add_to_set: write_add(database, id, field, core::sync::read_add(op.value)->element, op_id); break;
    case OpKind::remove_from_set:
      // `removal` lives in the loop's init so that `observed` stays valid. Adds whose tags are not
      // listed are left alone.
      for (const auto removal = *core::sync::read_removal(op.value); const Id& tag : removal.observed)
        write_removal(database, id, field, tag.text());
      break;
    case OpKind::delete_: database.run("UPDATE " + table + " SET deleted = 1 WHERE id = ?", id);
  }
}

}  // namespace

Applied apply(core::Database& database, std::span<const SyncOp> ops, Malformed malformed) {
  Applied result;
  std::string_view newest;
  // This and `newest` hold views into `ops`, which outlives them. The set merges repeats: ten
  // edits of one book lead to one projection.
  std::set<std::pair<std::string_view, std::string_view>> touched;
  for (const SyncOp& op : ops) {
    const std::string reason = fault(op);
    if (!reason.empty()) {
      const CacheError error = CacheError::corrupt_op("op " + op.op_id.text() + ": " + reason);
      if (malformed == Malformed::fails) throw error;
      core::log(core::Level::warn, "qvl_cache", "skipping malformed remote op",
                {{"op_id", op.op_id.text()}, {"error", error}});
    }
    // The insert changes a row just for an unknown id: of two equal ids in a batch the first is
    // applied and the second counts as duplicate. Ids of skipped malformed operations are recorded
    // too.
    const bool is_new = database.run("INSERT OR IGNORE INTO applied_ops(op_id) VALUES (?)", op.op_id.text()) > 0;
    if (!reason.empty()) {
      ++result.malformed;
    } else if (!is_new) {
      ++result.duplicate;
    } else {
      ++result.applied;
      apply_one(database, op);
      newest = std::max(newest, std::string_view(op.hlc));
      touched.emplace(op.entity, op.entity_id);
    }
  }
  if (result.applied) raise_meta(database, meta::newest_stamp, newest);
  for (const auto& [entity, id] : touched) project(database, entity, id);
  return result;
}

std::optional<std::string> Cache::cursor() const { return get_meta(meta::cursor); }

bool Cache::is_news(const SyncOp& op) const {
  const auto database = lookups_.lock();
  // With no stamp stored yet, the empty text sorts before any other, so the id alone decides.
  return op.hlc > read_meta(*database, meta::newest_known).value_or("") &&
         !database->query("SELECT 1 FROM applied_ops WHERE op_id = ?", op.op_id.text()).next();
}

Applied Cache::apply_remote(std::span<const SyncOp> ops, std::string_view next_cursor, std::span<const Owed> owed) {
  std::optional<model::Hlc> newest;
  for (const SyncOp& op : ops) {
    // Stamps that do not parse are passed over here; `apply` logs and counts those operations.
    if (auto stamp = model::Hlc::parse(op.hlc); stamp && (!newest || *stamp > *newest)) newest = std::move(*stamp);
  }
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  const Applied result = apply(writer->database, ops, Malformed::is_skipped);
  if (newest) {
    raise_meta(writer->database, meta::newest_from_service, newest->text());
    // A stamp that the clock does not accept is logged and does not hold back the batch.
    if (!writer->stamps.observe(*newest, clock_.unix_ms()))
      core::log(core::Level::warn, "qvl_cache", "clock observe failed", {{"hlc", newest->text()}});
  }
  write_meta(writer->database, meta::cursor, next_cursor);
  write_owed(writer->database, owed);
  transaction.commit();
  return result;
}

}  // namespace cache
