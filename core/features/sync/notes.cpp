/*
 * When two computers write the same note before either hears of the other, one text takes the
 * field; this code finds the other and puts it back beside it. `sent_notes` turns notes that go
 * out into owed entries, from which a new `NotesApart` learns what others may not have seen yet.
 * Its `see` compares incoming operations with those and names each losing text, and
 * `keep_lost_text` later joins such a text to the note as a new edit.
 */
#include <algorithm>
#include <sstream>
#include <string>
#include <tuple>
#include <utility>

#include "core/base/log.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/pass.h"
#include "core/json/codec.h"
#include "core/model/reading/notes.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/session.h"
#include "core/sync/state.h"

namespace features {
namespace {

using model::SyncOp;

bool is_note(const SyncOp& op) {
  return op.kind == model::OpKind::set_field && (op.field == "note" || op.field == "private_note");
}

std::string name_of(const SyncOp& note) { return note.entity + ' ' + note.entity_id + ' ' + *note.field; }

// The operation's id decides between equal stamps, so two different operations always have an
// order.
bool is_newer(const SyncOp& one, const SyncOp& other) {
  return std::tie(one.hlc, one.op_id) > std::tie(other.hlc, other.op_id);
}

std::string text_of(const auto& written) { return written.value.text() ? *written.value.text() : ""; }

}  // namespace

std::vector<cache::Owed> sent_notes(std::span<const SyncOp> ops) {
  std::vector<cache::Owed> all;
  for (const SyncOp& op : ops)
    if (is_note(op)) all.push_back(owed(OwedKind::sent_note, name_of(op), json::encode(op)));
  return all;
}

NotesApart::NotesApart(cache::Cache& cache) : cache_(cache) {
  for (const cache::Owed& one : all_owed(cache, OwedKind::sent_note)) {
    json::Error is_back;
    if (SyncOp op; json::decode(one.details, op, is_back)) keep(std::move(op));
  }
}

void NotesApart::keep(SyncOp own) {
  // `own` is copied here, not moved, as the next line still compares it and may move it.
  const auto [newest, is_first] = unseen_.try_emplace(name_of(own), own);
  if (!is_first && is_newer(own, newest->second)) newest->second = std::move(own);
}

std::vector<cache::Owed> NotesApart::see(std::span<const SyncOp> ops) {
  std::vector<cache::Owed> all;
  if (std::ranges::none_of(ops, is_note)) return all;
  // The limit is the length of the queue, so notes not sent yet count as well.
  for (const SyncOp& op : cache_.pending_batch(cache_.pending_summary().queued).ops)
    if (is_note(op)) keep(op);
  for (const SyncOp& op : ops) {
    if (!is_note(op)) continue;
    const std::string note = name_of(op);
    const auto own = unseen_.find(note);
    const auto stamp = model::Hlc::parse(op.hlc);
    if (own == unseen_.end() || !stamp) continue;
    // Only the newest own text ends the wait. An older one of this computer matches neither branch
    // and changes nothing.
    if (op.op_id == own->second.op_id) {  // whoever writes later knows it
      unseen_.erase(own);
      all.push_back(owed(OwedKind::sent_note, note));
    } else if (stamp->replica != cache_.replica_id()) {
      // Apart from what others have lost: the text of a third computer must not take its place.
      const bool is_own = is_newer(op, own->second);
      // With an own text of 10:01, one of 10:00 from elsewhere is owed under the note's name; had
      // it come from 10:02, the own text would be owed under that name with " own".
      all.push_back(owed(OwedKind::lost_text, is_own ? note + " own" : note, text_of(is_own ? own->second : op)));
    }
  }
  return all;
}

void keep_lost_text(const service::Account& account, const std::string& note, const std::string& text) {
  std::string entity, id, field;
  // Takes apart what `name_of` put together; a trailing " own" is left unread.
  std::istringstream(note) >> entity >> id >> field;
  const cache::Cache& cache = *account.cache;
  const auto fields = cache.entity_state(id).fields;
  const auto now = fields.find(field);
  std::string shown = now == fields.end() ? "" : text_of(now->second);
  core::sync::Edits edits{core::sync::set_field(entity, id, field, model::joined_notes(shown, text))};
  const core::Id book = core::Id::parse(id);
  if (field == "private_note" && (entity == "shelved_work" || cache.book(book))) {  // all copies of a work have one
    const core::sync::Standing work = standing(account, book);
    // `shown` has to follow the work's note too, or the comparison below would be with another
    // text.
    shown = core::sync::text_of(work.said, field).value_or("");
    edits = note_edits(account, work.work, model::joined_notes(shown, text));
  }
  // Where joining changes nothing, no edit is made. The first edit must be the one that sets the
  // note.
  if (edits.front().value != json::Value(shown)) try {
      account.cache->record(std::move(edits));
    } catch (const core::Failure& error) {  // both together may be too long
      // After a refusal the note stays as it stands; other failures reach the caller.
      if (!is_refusal(error)) throw;
      core::log(core::Level::warn, "qvl_core", "a text of a note is not kept", {{"error", error}});
    }
}

}  // namespace features
