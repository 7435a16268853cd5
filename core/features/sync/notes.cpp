#include <string>
#include <tuple>
#include <utility>

#include "core/base/log.h"
#include "core/features/sync/pass.h"
#include "core/model/reading/notes.h"
#include "core/sync/op.h"

namespace features {
namespace {

using model::SyncOp;

bool is_note(const SyncOp& op) {
  return op.kind == model::OpKind::set_field && (op.field == "note" || op.field == "private_note");
}

bool is_newer(const SyncOp& op, const SyncOp& other) {
  return std::tie(op.hlc, op.op_id) > std::tie(other.hlc, other.op_id);
}

std::string text_of(const SyncOp& op) { return op.value.text() ? *op.value.text() : ""; }

// An own one that is not was written after the backup from which this library was brought back.
bool is_here(const cache::Cache& cache, const SyncOp& op) {
  const auto fields = cache.entity_state(op.entity_id).fields;
  const auto field = fields.find(*op.field);
  return field != fields.end() && field->second.hlc.text() >= op.hlc;
}

}  // namespace

void NotesApart::see(std::span<const SyncOp> ops) {
  for (const SyncOp& op : ops) {
    if (!is_note(op)) continue;
    const auto stamp = model::Hlc::parse(op.hlc);
    const bool is_own = stamp && stamp->replica == cache_.replica_id();
    const std::pair note(op.entity_id, *op.field);
    if (is_own && (!theirs_.contains(note) || !is_here(cache_, op))) continue;
    const auto [last, is_first] = (is_own ? ours_ : theirs_).try_emplace(note, op);
    if (!is_first && is_newer(op, last->second)) last->second = op;
  }
}

void NotesApart::join() {
  if (theirs_.empty()) return;
  see(cache_.pending_batch(cache_.pending_summary().queued).ops);
  for (const auto& [note, own] : ours_) {
    const SyncOp& other = theirs_.at(note);
    const auto& [older, newer] = is_newer(own, other) ? std::tie(other, own) : std::tie(own, other);
    const std::string text = model::joined_notes(text_of(newer), text_of(older));
    if (text != text_of(newer)) try {
        cache_.record({core::sync::set_field(own.entity, own.entity_id, *own.field, text)});
      } catch (const core::Failure& error) {
        core::log(core::Level::warn, "qvl_core", "two texts of a note are too long together", {{"error", error}});
      }
  }
}

}  // namespace features
