/*
 * Keeps the operations that wait in `pending_ops` to be pushed. A batch is handed out in the order
 * of its stamps but stays in the table until it is acknowledged, so a push that broke off is
 * simply handed out again. Operations that cannot be read or are parked by the caller stay out of
 * batches until a retry. The push generation is a counter in the meta table, and restamping takes
 * back stamps that lie too far in the future. All changes go through `writer_`.
 */
#include <algorithm>
#include <set>

#include "core/base/ascii.h"
#include "core/cache/apply.h"
#include "core/cache/cache.h"
#include "core/cache/entity_rows.h"
#include "core/cache/meta.h"
#include "core/cache/projection.h"
#include "core/sync/validate.h"

namespace cache {
namespace {

constexpr std::string_view set_parked =
    "UPDATE pending_ops SET attempts = attempts + 1, last_error = ?2, parked = 1 WHERE op_id = ?1";

// Who reads without the service leaves a place every few seconds, and only the last one tells anybody anything.
constexpr std::string_view drop_overtaken_places = R"(
DELETE FROM pending_ops WHERE parked = 0 AND body GLOB '*"field":"reading_progress_*' AND NOT EXISTS (
  SELECT 1 FROM fields WHERE entity_id = pending_ops.entity_id AND op_id = pending_ops.op_id))";

// A note that is absent or no number counts as generation 0.
std::uint64_t read_generation(core::Database& database) {
  return core::read_number<std::uint64_t>(read_meta(database, meta::push_generation).value_or("")).value_or(0);
}

// Reads and then writes, so the caller must hold the writer and a transaction, or two raises could
// end in the same number.
void raise_generation(core::Database& database) {
  write_meta(database, meta::push_generation, std::to_string(read_generation(database) + 1));
}

}  // namespace

PendingBatch Cache::pending_batch(std::uint32_t limit) {
  PendingBatch batch;
  auto writer = writer_.lock();
  // Of two places in the same field, `fields` names only the operation that won; the other is
  // deleted unsent. The pattern looks for the field's name in the encoded body without a space
  // behind the colon, so it depends on how bodies are encoded.
  writer->database.run(drop_overtaken_places);
  std::vector<std::pair<std::string, std::string>> unreadable;  // ids, and what is wrong
  {
    core::Statement rows =
        writer->database.query("SELECT op_id, body FROM pending_ops WHERE parked = 0 ORDER BY hlc, op_id");
    // Only readable operations count towards the limit: with a limit of 2, a damaged row and two
    // good ones give two operations and one parked. The statement ends with this block, before the
    // rows that it walks over are changed.
    while (batch.ops.size() < limit && rows.next()) {
      json::Error error;
      if (model::SyncOp op; json::decode(rows.text(1), op, error))
        batch.ops.push_back(std::move(op));
      else
        unreadable.emplace_back(rows.text(0), error.message);
    }
  }
  if (unreadable.empty()) return batch;
  core::Transaction transaction(writer->database);
  for (const auto& [id, error] : unreadable) writer->database.run(set_parked, id, error);
  transaction.commit();
  batch.parked = static_cast<std::uint32_t>(unreadable.size());
  return batch;
}

// The deletions, the newest stamp and what is owed become visible together, so nothing owed is
// lost for an operation that has already left the queue.
void Cache::ack_pushed(std::span<const Id> ops, std::span<const Owed> owed) {
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  for (const Id& op : ops) {
    // The stamp is taken from the deleted row itself. An operation that is acknowledged again
    // gives no row and changes nothing.
    core::Statement row = writer->database.query("DELETE FROM pending_ops WHERE op_id = ? RETURNING hlc", op.text());
    if (row.next()) raise_meta(writer->database, meta::newest_from_service, row.text(0));
  }
  write_owed(writer->database, owed);
  transaction.commit();
}

void Cache::park(const Id& op, std::string_view error) { writer_.lock()->database.run(set_parked, op.text(), error); }

std::uint32_t Cache::retry_parked() {
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  const auto count = writer->database.run("UPDATE pending_ops SET parked = 0, attempts = 0 WHERE parked = 1");
  raise_generation(writer->database);  // also for those that only wait: the service may have kept its refusal by key
  transaction.commit();
  return static_cast<std::uint32_t>(count);
}

// `last_error` belongs to the newest operation by stamp that has one. It can be of an operation
// that is no longer parked, as `retry_parked` leaves the text in place.
model::PendingSummary Cache::pending_summary() const {
  auto lookups = lookups_.lock();
  model::PendingSummary summary;
  for (core::Statement row = lookups->query("SELECT parked, count(*) FROM pending_ops GROUP BY parked"); row.next();)
    (row.integer(0) ? summary.parked : summary.queued) = static_cast<std::uint32_t>(row.integer(1));
  core::Statement row =
      lookups->query("SELECT last_error FROM pending_ops WHERE last_error IS NOT NULL ORDER BY hlc DESC LIMIT 1");
  if (row.next()) summary.last_error = row.optional_text(0);
  return summary;
}

std::uint64_t Cache::push_generation() const { return read_generation(*lookups_.lock()); }

void Cache::next_push_generation() {
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  raise_generation(writer->database);
  transaction.commit();
}

std::uint32_t Cache::restamp() {
  auto writer = writer_.lock();
  core::Database& database = writer->database;
  const std::uint64_t now = clock_.unix_ms();
  // A computer whose clock is slow stamps by what it saw last, and the service may have those edits already.
  const auto known = model::Hlc::parse(read_meta(database, meta::newest_from_service).value_or(""));
  const std::uint64_t latest = std::max(now, known ? known->ms : 0) + core::sync::most_ahead_ms;
  // If the clock says 1000, the service's newest stamp 4000 and 500 is allowed, `latest` is 4500,
  // and only edits from 4501 on are stamped anew. If the writer's own stamps have not passed that,
  // there is nothing to do.
  if (writer->stamps.ms() <= latest) return 0;
  const std::string limit = model::Hlc{latest + 1, 0, ""}.text();  // sorts before all stamps that are too far ahead

  // Parked edits are included. Those that cannot be decoded keep their old stamps, since the stamp
  // is also in the body, which cannot be rewritten.
  std::vector<model::SyncOp> edits;
  for (core::Statement row = database.query("SELECT body FROM pending_ops WHERE hlc > ? ORDER BY hlc, op_id", limit);
       row.next();) {
    json::Error unread;
    if (model::SyncOp op; json::decode(row.text(0), op, unread)) edits.push_back(std::move(op));
  }
  // The new stamps follow those of all other edits, so that each field keeps its last writer.
  core::sync::StampClock stamps(replica_id_);
  if (known) stamps.observe(*known, now);
  {
    core::Statement row = database.query("SELECT max(hlc) FROM pending_ops WHERE hlc < ?", limit);
    if (const auto queued = model::Hlc::parse(row.next() ? row.text(0) : "")) stamps.observe(*queued, now);
  }

  core::Transaction transaction(database);
  // These are views into `edits`, which must neither grow nor lose these texts before the
  // projection below. As a set, it has each entity projected once, however many edits it had.
  std::set<std::pair<std::string_view, std::string_view>> touched;
  for (model::SyncOp& op : edits) {
    // The old stamp is kept because it tells whether this edit created the entity: only then does
    // `created_hlc` change with it. In `fields` just the rows that this operation still holds are
    // changed.
    const std::string old = std::exchange(op.hlc, stamps.tick(now).text());
    database.run("UPDATE pending_ops SET hlc = ?, body = ? WHERE op_id = ?", op.hlc, json::encode(op), op.op_id.text());
    database.run("UPDATE fields SET hlc = ? WHERE entity_id = ? AND op_id = ?", op.hlc, op.entity_id, op.op_id.text());
    database.run(
        "UPDATE " + std::string(entity_table(op.entity)) + " SET created_hlc = ? WHERE id = ? AND created_hlc = ?",
        op.hlc, op.entity_id, old);
    if (op.entity == "highlight" && op.field == "review") {  // it counts for the day of its stamp
      database.run("DELETE FROM highlight_reviews WHERE op_id = ?", op.op_id.text());
      record_review(database, op.op_id.text(), op.hlc, op.value);
    }
    touched.emplace(op.entity, op.entity_id);
  }
  // Written outright, as `raise_meta` would keep the greater stamp, and this one has to go down.
  write_meta(database, meta::newest_stamp, stamps.tick(now).text());
  for (const auto& [entity, id] : touched) project(database, entity, id);
  transaction.commit();
  // Only after the commit: if something fails before it, the old clock still fits the old rows.
  writer->stamps = std::move(stamps);
  return static_cast<std::uint32_t>(edits.size());
}

}  // namespace cache
