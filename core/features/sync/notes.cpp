#include <algorithm>
#include <iterator>
#include <string>
#include <tuple>
#include <utility>

#include "core/base/log.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/pass.h"
#include "core/json/codec.h"
#include "core/model/reading/notes.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"

namespace features {
namespace {

using model::SyncOp;

constexpr std::string_view sent_notes = "sync.sent_notes";  // that have not come back yet

bool is_note(const SyncOp& op) {
  return op.kind == model::OpKind::set_field && (op.field == "note" || op.field == "private_note");
}

std::vector<SyncOp> sent(const cache::Cache& cache) {
  std::vector<SyncOp> ops;
  json::Error none;
  return json::decode(cache.get_meta(sent_notes).value_or("[]"), ops, none) ? ops : std::vector<SyncOp>();
}

std::string text_of(const auto& written) { return written.value.text() ? *written.value.text() : ""; }

// Of two texts of a note. Both together may be too long.
void keep_both(cache::Cache& cache, const std::string& newer, const std::string& older, model::SyncOp note) {
  note.value = model::joined_notes(newer, older);
  if (note.value != json::Value(newer)) try {
      cache.record({std::move(note)});
    } catch (const core::Failure& error) {
      core::log(core::Level::warn, "qvl_core", "a text of a note is not kept", {{"error", error}});
    }
}

}  // namespace

void note_sent_notes(cache::Cache& cache, std::span<const SyncOp> ops) {
  if (std::ranges::none_of(ops, is_note)) return;
  std::vector<SyncOp> all = sent(cache);
  std::ranges::copy_if(ops, std::back_inserter(all), is_note);
  cache.set_meta(sent_notes, json::encode(all));
}

NotesApart::NotesApart(cache::Cache& cache) : cache_(cache), sent_(sent(cache)), known_(sent_.size()) {}

void NotesApart::take(Notes& notes, const SyncOp& op) {
  const auto [newest, is_first] = notes.try_emplace({op.entity_id, *op.field}, op);
  if (!is_first && std::tie(op.hlc, op.op_id) > std::tie(newest->second.hlc, newest->second.op_id)) newest->second = op;
}

void NotesApart::compare(const SyncOp& own) {
  if (is_note(own) && theirs_.contains({own.entity_id, *own.field})) take(ours_, own);
}

void NotesApart::see(std::span<const SyncOp> ops) {
  for (const SyncOp& op : ops) {
    if (!is_note(op)) continue;
    const auto own = std::ranges::find(sent_, op.op_id, &SyncOp::op_id);
    const auto stamp = model::Hlc::parse(op.hlc);
    if (own != sent_.end())
      compare(op), sent_.erase(own);  // whoever writes later knows it
    else if (stamp && stamp->replica != cache_.replica_id())
      take(theirs_, op);
  }
}

void NotesApart::join(bool has_all) {
  for (const SyncOp& op : sent_) compare(op);
  if (!theirs_.empty())
    for (const SyncOp& op : cache_.pending_batch(cache_.pending_summary().queued).ops) compare(op);
  for (const auto& [note, own] : ours_) {
    const SyncOp& other = theirs_.at(note);
    const bool is_newer = std::tie(own.hlc, own.op_id) > std::tie(other.hlc, other.op_id);
    const auto& [older, newer] = is_newer ? std::tie(other, own) : std::tie(own, other);
    keep_both(cache_, text_of(newer), text_of(older), core::sync::set_field(own.entity, own.entity_id, *own.field, {}));
  }
  if (has_all) sent_.clear();
  if (sent_.size() != known_) cache_.set_meta(sent_notes, json::encode(sent_));
}

void keep_overtaken_note(cache::Cache& cache, const core::Id& id, std::string_view matched) {
  const auto book = cache.book(id);
  if (!book || !book->work_id) return;
  const auto of_book = cache.entity_state(id.text()).fields, of_work = cache.entity_state(book->work_id->text()).fields;
  const auto own = of_book.find("private_note"), shelved = of_work.find("private_note");
  auto other = note_of_copies(cache, *book->work_id, id);
  if (shelved != of_work.end() && (!other || core::sync::is_newer(shelved->second, *other))) other = shelved->second;
  if (own == of_book.end() || !other) return;
  const model::FieldState *newer = &own->second, *older = &*other;
  if (!core::sync::is_newer(*newer, *older)) std::swap(newer, older);
  if (newer->hlc.text() < matched)
    keep_both(cache, text_of(*newer), text_of(*older), core::sync::set_field("book", id.text(), "private_note", {}));
}

}  // namespace features
