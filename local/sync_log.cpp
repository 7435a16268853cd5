/*
 * Keeps readers' operations as JSON rows in sync_ops and adds them up to the states of entities.
 * Operations from clients come through push, which checks them, and those of the service through
 * say, which stamps them itself; both end in add, which drops what is known and looks after the
 * keys of highlights. The seq of a new row gives the order of the log: page uses it as its cursor,
 * and snapshot replays the rows in that order. The tables must have been made by prepare before.
 */
#include "local/sync_log.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <utility>

#include "core/base/error.h"
#include "core/sync/validate.h"
#include "local/answers.h"

namespace local {
namespace {

using core::ErrorCategory;
using model::OpKind;
using model::SyncOp;

constexpr std::size_t largest_page = 500;
// Five minutes: with the clock at 1'000'000 a stamp of 1'300'000 passes and 1'300'001 is refused.
constexpr std::uint64_t most_ahead_ms = 300'000;

// The rows were encoded by add, so one that cannot be decoded is an internal failure and not the
// caller's.
SyncOp parsed(std::string_view body) {
  SyncOp op;
  json::Error error;
  if (!json::decode(body, op, error)) throw core::Failure(ErrorCategory::internal, "log: " + error.message);
  return op;
}

// The greater stamp wins, whatever the order of arrival, and between equal stamps the greater
// op_id. Because of >= the same operation applied twice changes nothing.
void write_field(model::EntityState& state, const std::string& name, const json::Value& value, const SyncOp& op) {
  const auto found = state.fields.find(name);
  if (found != state.fields.end() &&
      std::pair(found->second.hlc.text(), found->second.op_id.text()) >= std::pair(op.hlc, op.op_id.text()))
    return;
  state.fields[name] = {value, *model::Hlc::parse(op.hlc), op.op_id};
}

void merge(model::EntityState& state, const SyncOp& op) {
  // Called for the two set kinds only, since other operations need have neither a field nor an
  // element.
  const auto element = [&]() -> model::SetElement& { return state.sets[*op.field][*op.value["element"].text()]; };
  switch (op.kind) {
    case OpKind::create:
      state.created = true;
      for (const auto& [name, value] : *op.value.object()) write_field(state, name, value, op);
      break;
    case OpKind::set_field: write_field(state, *op.field, op.value, op); break;
    case OpKind::add_to_set:
      if (!element().removed.contains(op.op_id)) element().adds.insert(op.op_id);
      break;
    case OpKind::remove_from_set:
      for (const json::Value& tag : *op.value["observed"].list()) {
        // A removed tag is remembered, so that an add which arrives after its removal does not
        // bring the element back.
        const auto id = model::Id::parse(*tag.text());
        element().adds.erase(id);
        element().removed.insert(id);
      }
      break;
    case OpKind::delete_: state.deleted = {*model::Hlc::parse(op.hlc), op.op_id};
  }
}

}  // namespace

// Calling it again changes nothing. SQLite can use sync_deletions only where a query repeats its
// expressions and its condition, so queries for deletions must spell json_extract in the same way.
void SyncLog::prepare(core::Database& database) {
  database.script(
      "CREATE TABLE IF NOT EXISTS sync_ops(seq INTEGER PRIMARY KEY, reader TEXT, op_id TEXT, body TEXT,"
      " UNIQUE(reader, op_id));"
      "CREATE INDEX IF NOT EXISTS sync_ops_of_reader ON sync_ops(reader);"
      "CREATE INDEX IF NOT EXISTS sync_deletions ON sync_ops(reader, json_extract(body, '$.entity_id'))"
      " WHERE json_extract(body, '$.kind') = 'delete';"
      "CREATE TABLE IF NOT EXISTS source_keys(reader TEXT, source_key TEXT, highlight_id TEXT,"
      " PRIMARY KEY(reader, source_key))");
}

model::PushResult SyncLog::push(const model::PushOps& push, std::uint64_t now_ms) {
  core::Transaction transaction(database_);
  model::PushResult result;
  for (const SyncOp& op : push.ops) {
    const auto stamp = model::Hlc::parse(op.hlc);
    // A stamp that cannot be parsed gets past this check and goes on to validate_client_op.
    if (stamp && stamp->ms > now_ms + most_ahead_ms)
      throw refused(400, "clock-skew", ErrorCategory::invalid_input, "the stamp is ahead of the server clock");
    if (const auto refusal = core::sync::validate_client_op(op, push.replica_id, now_ms))
      throw refused(400, "invalid-operation", ErrorCategory::invalid_input, refusal->message);
    // add also sees the rows of this transaction: an id that comes twice in one push counts once
    // as accepted and once as a duplicate.
    ++(add(op) ? result.accepted : result.duplicates);
  }
  transaction.commit();
  return result;
}

bool SyncLog::has_highlight(std::string_view source_key) {
  return database_.query("SELECT 1 FROM source_keys WHERE reader = ? AND source_key = ?", reader_, source_key).next();
}

core::Id SyncLog::say(const core::Id& book, OpKind kind, std::optional<std::string> field, json::Value value,
                      std::uint64_t now_ms, std::string entity) {
  std::uint32_t counter = 0;  // rises also while the clock of a test stands
  // Each operation said adds a row, so two in the same millisecond get different counters: 2345
  // after row 12345, then 2346.
  if (core::Statement last = database_.query("SELECT ifnull(max(seq), 0) % 10000 FROM sync_ops"); last.next())
    counter = last.integer(0);
  const auto id = core::Id::at(now_ms);
  add({.op_id = id,
       .hlc = model::Hlc{now_ms, counter, "api"}.text(),
       .entity = std::move(entity),
       .entity_id = book.text(),
       .kind = kind,
       .field = std::move(field),
       .value = std::move(value)});
  return id;
}

bool SyncLog::add(const SyncOp& op) {
  // Must come before the keys are looked at: a repeated operation returns here and leaves
  // source_keys alone.
  if (database_.query("SELECT 1 FROM sync_ops WHERE reader = ? AND op_id = ?", reader_, op.op_id.text()).next())
    return false;
  if (op.entity == "highlight" && op.kind == OpKind::create) {
    const std::string& key = *op.value["source_key"].text();
    // The first highlight with a key holds it. If the key is taken the insert does nothing, and
    // the query then tells whose it is.
    database_.run("INSERT OR IGNORE INTO source_keys VALUES (?, ?, ?)", reader_, key, op.entity_id);
    core::Statement known =
        database_.query("SELECT highlight_id FROM source_keys WHERE reader = ? AND source_key = ?", reader_, key);
    known.next();
    if (known.text(0) != op.entity_id) {
      Refused conflict = refused(409, "source-key-conflict", ErrorCategory::conflict, "the highlight is known");
      conflict.more = {{"op_id", op.op_id.text()}, {"existing_entity_id", known.text(0)}};
      throw conflict;
    }
  }
  // Frees the key, so that the same source can come in again under a new highlight id.
  if (op.kind == OpKind::delete_)
    database_.run("DELETE FROM source_keys WHERE reader = ? AND highlight_id = ?", reader_, op.entity_id);
  database_.run("INSERT INTO sync_ops(reader, op_id, body) VALUES (?, ?, ?)", reader_, op.op_id.text(),
                json::encode(op));
  return true;
}

model::SyncPage SyncLog::page(std::string_view cursor, std::size_t limit) {
  std::int64_t last = 0;
  const char* const end = cursor.data() + cursor.size();
  if (!cursor.empty() && std::from_chars(cursor.data(), end, last).ptr != end)
    throw refused(400, "invalid-cursor", ErrorCategory::invalid_input, "no such cursor");
  model::SyncPage page;
  core::Statement row =
      database_.query("SELECT seq, body FROM sync_ops WHERE reader = ? AND seq > ? ORDER BY seq", reader_, last);
  // One row beyond the page is read to learn whether there is more. With limit 2 and rows 5, 7 and
  // 9 the page holds 5 and 7, has_more is set at 9 and the cursor stays at 7.
  while (!page.has_more && row.next()) {
    if (page.ops.size() == std::min(limit, largest_page)) {
      page.has_more = true;
    } else {
      last = row.integer(0);
      page.ops.push_back(parsed(row.text(1)));
      page.ops.back().seq = last;
    }
  }
  page.next_cursor = std::to_string(last);
  return page;
}

SyncOp SyncLog::operation(const core::Id& id) {
  core::Statement row =
      database_.query("SELECT seq, body FROM sync_ops WHERE reader = ? AND op_id = ?", reader_, id.text());
  row.next();
  SyncOp op = parsed(row.text(1));
  // The body was encoded before the row had its seq, so the number comes from the column.
  op.seq = row.integer(0);
  return op;
}

model::Snapshot SyncLog::snapshot() {
  std::map<std::pair<std::string, std::string>, model::EntityState> entities;
  model::Snapshot snapshot{.cursor = "0"};
  for (core::Statement row = database_.query("SELECT seq, body FROM sync_ops WHERE reader = ? ORDER BY seq", reader_);
       row.next();) {
    const SyncOp op = parsed(row.text(1));
    merge(entities[{op.entity, op.entity_id}], op);
    // Ends as the last row counted in, so that page can go on right behind it.
    snapshot.cursor = row.text(0);
  }
  for (auto& [key, state] : entities) snapshot.entities.push_back({key.first, key.second, std::move(state)});
  return snapshot;
}

}  // namespace local
