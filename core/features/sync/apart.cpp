#include <algorithm>
#include <optional>
#include <set>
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

// An example. At the desk a reader notes "Ask Ann" of a book, and a minute later on the laptop "Chapter 3!", before
// either computer has heard of the other. Then they sync:
//
//   desk     sends "Ask Ann"
//   laptop   sends "Chapter 3!"       `sent_words`: from now on it is owed to look for what was said before it
//            reads "Ask Ann"          `see`: an older word of another computer, which loses its place: a `lost_text`
//            reads "Chapter 3!"       `see`: its own is back, and whoever writes after that knows it
//            ends the pass            `keep_lost_text` writes "Chapter 3!\n\nAsk Ann", which the next one sends
//   desk     reads both texts of the laptop, and keeps nothing: nobody had said anything before its own
//
// Finished reads go the same way, and `keep_lost_read` makes a session of the one that lost.
namespace features {
namespace {

using model::SyncOp;

bool is_note(const SyncOp& op) {
  return op.kind == model::OpKind::set_field && (op.field == "note" || op.field == "private_note");
}

bool is_of_read(const SyncOp& op) {
  return op.kind == model::OpKind::set_field && (op.field == "started_at" || op.field == "finished_at");
}

// The copies of a work tell of its reads together.
std::string name_of_read(const service::Account& account, const std::string& id, const std::string& field) {
  return work_of(account, core::Id::parse(id)).text() + ' ' + field;
}

std::string name_of(const service::Account& account, const SyncOp& op) {
  if (is_of_read(op)) return name_of_read(account, op.entity_id, *op.field);
  return op.entity + ' ' + op.entity_id + ' ' + *op.field;
}

bool is_newer(const SyncOp& one, const SyncOp& other) {
  return std::tie(one.hlc, one.op_id) > std::tie(other.hlc, other.op_id);
}

std::string text_of(const auto& written) { return written.value.text() ? *written.value.text() : ""; }

bool is_word(const SyncOp& op) { return is_note(op) || is_of_read(op); }

bool is_of_shelved_read(const SyncOp& op) { return is_of_read(op) && op.entity == "shelved_work"; }

// Of edits made here. What a deleted book leaves to its work was said before, perhaps on another computer.
std::vector<SyncOp> words(const service::Account& account, std::span<const SyncOp> edits) {
  std::set<std::string> works;
  for (const SyncOp& edit : edits)
    if (is_of_shelved_read(edit)) works.insert(edit.entity_id);
  std::set<std::tuple<std::string, std::string, std::string>> left;  // works, fields and their texts
  for (const model::BookSummary& book :
       works.empty() ? std::vector<model::BookSummary>() : account.cache->deleted_books()) {
    const std::string work = book.work_id.value_or(work_left_by(book.id)).text();
    if (!works.contains(work)) continue;
    for (const auto& [name, field] : account.cache->entity_state(book.id.text()).fields)
      if (field.value.text()) left.emplace(work, name, *field.value.text());
  }
  std::vector<SyncOp> all;
  for (const SyncOp& edit : edits) {
    const bool is_left = is_of_shelved_read(edit) && left.contains({edit.entity_id, *edit.field, text_of(edit)});
    if (is_word(edit) && !is_left) all.push_back(edit);
  }
  return all;
}

}  // namespace

std::vector<cache::Owed> sent_words(const service::Account& account, std::span<const SyncOp> ops) {
  std::vector<cache::Owed> all;
  for (const SyncOp& word : words(account, ops))
    all.push_back(owed(OwedKind::sent_word, name_of(account, word), json::encode(word)));
  return all;
}

SaidApart::SaidApart(const service::Account& account) : account_(account) {
  // A text that a pull which broke off has found lost is still owed, and stays beside what this one finds.
  if (!all_owed(*account.cache, OwedKind::lost_text).empty()) since_ = ' ' + core::Id::random().text();
  for (const cache::Owed& one : all_owed(*account.cache, OwedKind::sent_word)) {
    json::Error is_back;
    if (SyncOp op; json::decode(one.details, op, is_back)) keep(std::move(op));
  }
}

void SaidApart::keep(SyncOp own) {
  const auto [known, is_first] = unseen_.try_emplace(name_of(account_, own), Own{own, {}, is_note(own) ? since_ : ""});
  if (!is_first && is_newer(own, known->second.newest)) known->second.newest = std::move(own);
}

std::vector<cache::Owed> SaidApart::see(std::span<const SyncOp> ops) {
  for (const std::string& name : std::exchange(of_matched_, {}))
    if (auto own = unseen_.extract(name)) keep(std::move(own.mapped().newest));
  std::vector<cache::Owed> all;
  cache::Cache& cache = *account_.cache;
  if (std::ranges::any_of(ops, is_word)) {
    for (SyncOp& word : words(account_, cache.pending_batch(cache.pending_summary().queued).ops)) keep(std::move(word));
  }
  if (unseen_.empty()) return all;
  for (const SyncOp& op : ops) {
    if (op.field == "catalog_link") {
      for (const char* const field : {"started_at", "finished_at"})
        of_matched_.push_back(name_of_read(account_, op.entity_id, field));
    }
    if (!is_word(op)) continue;
    const std::string name = name_of(account_, op);
    const auto own = unseen_.find(name);
    const auto stamp = model::Hlc::parse(op.hlc);
    if (own == unseen_.end() || !stamp) continue;
    auto& [newest, heard, since] = own->second;
    if (op.op_id == newest.op_id) {  // whoever writes later knows it
      unseen_.erase(own);
      all.push_back(owed(OwedKind::sent_word, name));
    } else if (stamp->replica == cache.replica_id()) {
      if (is_newer(op, heard)) since = ' ' + op.op_id.text();
    } else if (cache.is_news(op)) {
      // Whoever has sent an older one later keeps it. The same again is what a deleted book has left.
      if (!heard.hlc.empty() && (op.hlc < heard.hlc || op.value == heard.value)) continue;
      heard = op;
      // Apart from what others have lost: the word of a third computer must not take its place.
      const bool is_own = is_newer(op, newest);
      const SyncOp& lost = is_own ? newest : op;
      // A read's name changes when its book is matched; whoever takes a day back does so for the same book.
      std::string about = is_note(op) ? name : lost.entity_id + ' ' + *lost.field;
      about += (is_own ? " own" : "") + since;
      if (is_own && is_note(op)) about += ' ' + lost.op_id.text();
      all.push_back(is_note(op) ? owed(OwedKind::lost_text, about, text_of(lost))
                                : owed(OwedKind::lost_read, about, json::encode(lost)));
    }
  }
  return all;
}

void keep_lost_text(const service::Account& account, const std::string& note, const std::string& text) {
  std::string entity, id, field;
  std::istringstream(note) >> entity >> id >> field;
  const cache::Cache& cache = *account.cache;
  const auto fields = cache.entity_state(id).fields;
  const auto now = fields.find(field);
  std::string shown = now == fields.end() ? "" : text_of(now->second);
  core::sync::Edits edits{core::sync::set_field(entity, id, field, model::joined_notes(shown, text))};
  const core::Id book = core::Id::parse(id);
  if (field == "private_note" && (entity == "shelved_work" || cache.book(book))) {  // all copies of a work have one
    const core::sync::Standing work = standing(account, book);
    shown = core::sync::text_of(work.said, field).value_or("");
    edits = note_edits(account, work.work, model::joined_notes(shown, text));
  }
  if (edits.front().value != json::Value(shown)) try {
      account.cache->record(std::move(edits));
    } catch (const core::Failure& error) {  // both together may be too long
      if (!is_refusal(error)) throw;
      core::log(core::Level::warn, "qvl_core", "a text of a note is not kept", {{"error", error}});
    }
}

void keep_lost_read(const service::Account& account, const cache::Owed& lost) {
  const auto read = [](const cache::Owed& one) {
    SyncOp op;
    json::Error unread;
    return json::decode(one.details, op, unread) ? op : SyncOp();
  };
  const SyncOp finish = read(lost);
  if (finish.field != "finished_at" || !finish.value.text()) return;
  const auto whose = [](const SyncOp& op) { return model::Hlc::parse(op.hlc).value_or(model::Hlc()).replica; };
  std::optional<std::string> started_at;
  for (const cache::Owed& one : all_owed(*account.cache, OwedKind::lost_read))
    if (const SyncOp start = read(one); !started_at && start.field == "started_at" &&
                                        start.entity_id == finish.entity_id && whose(start) == whose(finish))
      started_at = text_of(start);
  account.cache->record(lost_read(account, finish, started_at));
}

}  // namespace features
