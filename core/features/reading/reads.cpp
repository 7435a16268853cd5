#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/features/invalid.h"
#include "core/features/library/match.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"
#include "core/model/reading/notes.h"
#include "core/sync/edits.h"
#include "core/sync/layered.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"
#include "core/sync/stamp.h"
#include "core/sync/state.h"

// Each time that a work was read, and the reader's private notes. All of it stands with the work's copy in the library,
// else with the work itself. An example:
//
//   1. The book "A Diary" is finished on 2024-03-10, with the note "Lovely". Its fields say so.
//   2. It is deleted: now the work that it leaves says so (`leave_with_works`).
//   3. It is added again: the new book says so (`take_up_left_works`).
//   4. That is matched to a work which a shelf has as read on 2022-05-01, "Dull, at school" (`standing`). Its
//      fields go on telling of that read, a session tells of the other, and the note is "Lovely\n\nDull, at school".
//
// Fields tell of one finished read only; each further one is a session.
namespace features {
namespace {

using core::Failure;
using core::Id;
using core::sync::Edits;
using core::sync::Standing;
using model::Shelf;

using Sessions = std::vector<model::ReadingSession>;
using Text = std::optional<std::string>;

model::BookPersonal personal(const Standing& work) {
  return core::sync::read_personal(core::sync::value_of(work.said, "shelved_on"),
                                   core::sync::value_of(work.said, "private_note"));
}

void check_work(const Id& work) {
  if (!work) throw invalid("work_id", "That book isn't in the catalog.");
}

std::optional<std::string> checked_day(const std::optional<std::string>& text, const char* field, core::Day today) {
  if (core::trim(text.value_or("")).empty()) return {};
  const auto day = core::parse_day(core::trim(*text));
  if (!day) throw invalid(field, "That isn't a date.");
  if (*day > today) throw invalid(field, "The date can't be in the future.");
  if (!core::is_day(core::day_text(*day))) throw invalid(field, "The date can't be before the year 1000.");
  return core::day_text(*day);
}

std::optional<std::string> checked_note(const std::optional<std::string>& note) {
  if (auto clean = core::sync::clean_note(note)) return *std::move(clean);
  throw invalid("private_note", "Keep the note under 10,000 characters.");
}

model::WorkReads work_reads(const service::Account& account, const Id& id) {
  const Standing work = standing(account, id);
  return {id, work.copy, core::sync::reads(sessions_of(account, work), work.reading), personal(work)};
}

struct NewRead {
  std::optional<std::string> started_on, finished_on;  // days, as they were typed
  model::WorkSnapshot about;                           // kept with a work that stands on no shelf yet
};
model::WorkReads add_read(service::Account& account, const core::Clock& clock, const Id& id, const NewRead& read) {
  check_work(id);
  const core::Day today = core::local_day(clock.unix_ms());
  const auto started = checked_day(read.started_on, "started_on", today);
  const auto finished = checked_day(read.finished_on, "finished_on", today);
  if (started && finished && *finished < *started)
    throw invalid("finished_on", "The finish can't be before the start.");

  const Standing work = standing(account, id);
  const model::ReadingSession session{
      Id::at(clock.unix_ms()), work.work, std::string(core::sync::manual_source), work.copy, started, finished};
  Edits edits{core::sync::create_session(session)};
  const Edits changes = core::sync::after_adding(session, work, sessions_of(account, work));
  if (!changes.empty() && !work.copy && !core::sync::read_snapshot(work.own) && !core::trim(read.about.title).empty())
    edits.push_back(work.set("work", json::to_value(core::sync::work_snapshot(read.about.title, read.about.authors))));
  std::ranges::copy(changes, std::back_inserter(edits));
  core::sync::keep_told(edits, work, sessions_of(account, work));
  account.cache->record(std::move(edits));
  return work_reads(account, id);
}

// Without a session: the read that only the work's status and times tell of.
model::WorkReads remove_read(service::Account& account, const Id& id, const Id& session) {
  const Standing work = standing(account, id);
  const Sessions sessions = sessions_of(account, work);
  const auto reads = core::sync::reads(sessions, work.reading);
  const auto removed =
      std::ranges::find(reads, session, [](const auto& read) { return read.session_id.value_or(Id()); });
  if (removed == reads.end()) throw Failure(core::ErrorCategory::not_found, "That read isn't in your library.");
  Edits edits = core::sync::remove_read(*removed, work, sessions);
  core::sync::keep_told(edits, work, sessions);
  core::sync::forget_told(edits, work, removed->finished_on, sessions);
  if (const auto finish = work.said.fields.find("finished_at");
      !removed->session_id && finish != work.said.fields.end())
    edits.push_back(core::sync::delete_entity("reading_session", finish->second.op_id.text()));  // kept elsewhere
  account.cache->record(std::move(edits));
  return work_reads(account, id);
}

model::WorkReads set_work_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  check_work(id);
  const auto text = checked_note(note);
  const Standing work = standing(account, id);
  if (text != personal(work).private_note) account.cache->record(note_edits(account, work.work, text));
  return work_reads(account, id);
}

model::BookPersonal book_personal(const service::Account& account, const Id& id) {
  const Standing book = standing(account, id);
  if (book.copy != id) throw Failure(core::ErrorCategory::not_found, "That book isn't in your library.");
  return personal(book);
}

model::BookPersonal set_book_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  const auto text = checked_note(note);
  if (text != book_personal(account, id).private_note)
    account.cache->record(note_edits(account, standing(account, id).work, text));
  return book_personal(account, id);
}

// A read from before the match was made or corrected names another work, which it would fall back to without its book.
void rename_work(Edits& edits, const service::Account& account, const model::ReadingSession& session, const Id& work) {
  const auto named = core::sync::text_of(account.cache->entity_state(session.id.text()), "work_id");
  if (named == work.text()) return;
  model::ReadingSession renamed = session;
  renamed.work_id = work;
  renamed.id = core::sync::seed_tag(session.id.text(), work.text());  // the same on all computers
  edits.push_back(core::sync::create_session(renamed));
  edits.push_back(core::sync::delete_entity("reading_session", session.id.text()));
}

// Only just newer than what it repeats or ends: another computer may have said more, which is on its way.
void stamp_after(model::SyncOp& edit, const service::Account& account, const model::EntityState& said) {
  core::sync::StampClock stamps(account.cache->replica_id());
  stamps.observe(said.fields.at(*edit.field).hlc, 0);
  edit.hlc = stamps.tick(0).text();
}

// What else is said of the work than by these copies.
Standing without(const service::Account& account, const Id& work, std::span<const Id> books) {
  const model::EntityState shelved = account.cache->shelved_work(work).value_or(model::EntityState());
  model::EntityState said = shelved;
  for (const cache::Copy& copy : account.cache->copies(work))
    if (!copy.is_hidden && !std::ranges::count(books, copy.book))
      core::sync::add_said(said, account.cache->entity_state(copy.book.text()));
  return {work, {}, shelved, said};
}

// The finished read that `silent` tells of, as a session. Nothing: another computer has kept it, or the reader has
// removed it since.
Edits as_session(const service::Account& account, const Standing& silent, const Sessions& sessions) {
  Edits edits{silent.set("finished_at", {})};
  const auto kept = core::sync::keep_read(edits, silent, sessions, "");
  edits.erase(edits.begin());
  if (kept && !account.cache->entity_state(kept->text()).fields.empty()) edits.clear();
  return edits;
}

bool has_read(const Standing& work, const Sessions& sessions, std::string_view finished) {
  return std::ranges::any_of(core::sync::reads(sessions, work.reading), [&](const model::WorkRead& read) {
    return read.finished_on && core::sync::is_one_read(finished, *read.finished_on);
  });
}

}  // namespace

Edits lost_read(const service::Account& account, const model::SyncOp& finish, const Text& started_at) {
  const Id id = Id::parse(finish.entity_id);
  const Id work = work_of(account, id);
  const bool is_deleted =
      finish.entity == "book" && !std::ranges::count(account.cache->copies(work), id, &cache::Copy::book);
  const Standing now = standing(account, !is_deleted ? id : work == id ? work_left_by(id) : work);
  const Sessions sessions = sessions_of(account, now);
  if (has_read(now, sessions, *finish.value.text())) return {};
  model::EntityState said = account.cache->entity_state(finish.entity_id);
  said.fields["reading_status"].value = json::to_value(Shelf::read);
  said.fields["finished_at"] = {finish.value, model::Hlc::parse(finish.hlc).value(), finish.op_id};
  if (started_at) said.fields["started_at"].value = *started_at;
  const auto copy = finish.entity == "book" && !is_deleted ? std::optional(id) : std::nullopt;
  return as_session(account, {now.work, copy, said, said}, sessions);
}

Edits note_edits(const service::Account& account, const Id& work, const Text& note) {
  Edits edits;
  const std::vector<cache::Copy> copies = account.cache->copies(work);
  for (const cache::Copy& copy : copies)  // what a hidden one says counts, too
    edits.push_back(core::sync::set_field("book", copy.book.text(), "private_note", note));
  // What the work on a shelf says was there first, and would come back when another copy is matched.
  const auto shelved = account.cache->shelved_work(work);
  if (std::ranges::all_of(copies, &cache::Copy::is_hidden) || (shelved && shelved->fields.contains("private_note")))
    edits.push_back(core::sync::set_field("shelved_work", work.text(), "private_note", note));
  return edits;
}

namespace {

// All that is said of the work that a deleted book has left, to what that has come back as.
Edits hand_over(const service::Account& account, const Id& left, const Id& to) {
  const Standing was = standing(account, left), now = standing(account, to);
  const Sessions sessions = sessions_of(account, now), own = sessions_of(account, was);
  const Text& end = was.reading.finished_at;
  Edits edits;
  const auto set = [&](const Standing& work, const std::string& field, const json::Value& value) {
    edits.push_back(work.set(field, value));
    stamp_after(edits.back(), account, was.own);
  };
  if (!now.said.fields.contains("reading_status")) {
    for (const std::string field : core::sync::said_of_works)
      if (const auto& value = core::sync::value_of(was.own, field); !value.is_null() && field != "private_note")
        set(now, field, value);
  } else if (end && !has_read(now, sessions, *end)) {
    Standing read{now.work, {}, was.own, was.said};
    read.said.fields.at("finished_at").op_id = core::sync::seed_tag(left.text(), *end);  // the same on all computers
    edits = as_session(account, read, own);
  }
  for (const model::ReadingSession& session : own) {
    if (session.finished_on && has_read(now, sessions, *session.finished_on))
      edits.push_back(core::sync::delete_entity("reading_session", session.id.text()));
    else
      rename_work(edits, account, session, now.work);
  }
  const json::Value& about = core::sync::value_of(was.own, "work");
  if (!edits.empty() && !now.copy && !core::sync::read_snapshot(now.own) && !about.is_null())
    edits.push_back(now.set("work", about));
  const std::string note = personal(now).private_note.value_or(""),
                    both = model::joined_notes(note, personal(was).private_note.value_or(""));
  const bool fits = core::sync::clean_note(both).has_value();  // else the older one stays where it is
  if (fits && both != note) std::ranges::move(note_edits(account, now.work, both), std::back_inserter(edits));
  for (const std::string& shelf : core::sync::members(was.own, "collections")) {
    std::ranges::move(core::sync::set_member({now.entity(), now.id(), now.own}, "collections", shelf, true),
                      std::back_inserter(edits));
    std::ranges::move(core::sync::set_member({"shelved_work", left, was.own}, "collections", shelf, false),
                      std::back_inserter(edits));
  }
  for (const std::string field : core::sync::said_of_works)
    if (!core::sync::value_of(was.own, field).is_null() && (fits || field != "private_note")) set(was, field, {});
  return edits;
}

}  // namespace

Edits settle_match(const service::Account& account, const Id& book) {
  const Id work = work_of(account, book);
  return work == book || account.cache->book_entity(book) ? Edits() : hand_over(account, work_left_by(book), work);
}

namespace {

Edits leave_with_work(const service::Account& account, const Id& work, std::span<const Id> leaving) {
  const Standing was = standing(account, work, leaving), rest = without(account, work, leaving);
  const auto differs = [&](std::string_view field) {
    return core::sync::value_of(was.said, field) != core::sync::value_of(rest.said, field);
  };
  Edits edits;
  for (const char* const field : core::sync::said_of_works)
    if (differs(field)) edits.push_back(rest.set(field, core::sync::value_of(was.said, field)));
  // These three count together, by the time of the status. So that goes over also where another copy says the same: the
  // work's days may be corrected before this deletion is heard of once more.
  if (differs("reading_status") || differs("started_at") || differs("finished_at") ||
      (!was.status().is_null() && core::sync::says_later(was.said, rest.said, "reading_status")))
    core::sync::take_over(edits, {work, {}, rest.own, was.said});
  for (model::SyncOp& edit : edits) {
    if (edit.field == "private_note") {  // the copies may have been noted apart, and matched only then
      const auto text = [](const Standing& part) {
        return core::sync::text_of(part.said, "private_note").value_or("");
      };
      if (auto both = core::sync::clean_note(model::joined_notes(text(was), text(rest)))) edit.value = *std::move(both);
    }
    if (core::sync::says_later(was.said, rest.own, *edit.field)) stamp_after(edit, account, was.said);
  }
  // The work says it now, and may say something else by the time that the deletion is heard of once more.
  const auto stays = [&](const model::ReadingSession& read) {
    return !read.book_id || !std::ranges::count(leaving, *read.book_id);
  };
  for (const model::ReadingSession& read : was.told)
    if (!stays(read)) edits.push_back(core::sync::spend_told(read));
  for (const Id& book : leaving) {
    const model::EntityState copy = account.cache->entity_state(book.text());
    if (!core::sync::text_of(copy, "private_note")) continue;
    edits.push_back(core::sync::set_field("book", book.text(), "private_note", {}));
    stamp_after(edits.back(), account, copy);
  }
  if (was.is_over) return edits;

  std::vector<Id> works(leaving.begin(), leaving.end());  // as in `standing`
  works.push_back(work);
  Sessions sessions = account.cache->reading_sessions(works);
  const auto is_stored = [&](const Id& session) { return account.cache->is_session(session); };
  model::BookReading left = core::sync::read_reading(rest.own);  // what the work tells of from now on
  for (const model::SyncOp& edit : edits)
    if (edit.field == "finished_at" && edit.entity_id == work.text())
      left.finished_at = edit.value.text() ? std::optional(*edit.value.text()) : std::nullopt;
  const auto listed = core::sync::reads(sessions_of(account, was), was.reading);
  Sessions told = was.told;
  std::erase_if(told, [&](const model::ReadingSession& read) {
    const auto is_still_told = [&](const model::ReadingSession& other) {
      return other.book_id && stays(other) && core::sync::is_one_read(*other.finished_on, *read.finished_on);
    };
    return std::ranges::any_of(was.told, is_still_told) ||
           !std::ranges::count(listed, read.finished_on, &model::WorkRead::finished_on);
  });
  core::sync::add_told(sessions, told, left, is_stored);
  const bool is_known = !edits.empty() || !sessions.empty();  // reads are listed by the work's title
  for (const model::ReadingSession& session : sessions)
    if (!is_stored(session.id))
      edits.push_back(core::sync::create_session(session));
    else if (session.work_id != work || (session.book_id && std::ranges::count(leaving, *session.book_id)))
      rename_work(edits, account, session, work);
  for (const Id& book : leaving) {
    const model::EntityState copy = account.cache->entity_state(book.text());
    const auto about = core::sync::layered_metadata(copy);
    if (is_known && about && !core::sync::read_snapshot(rest.own) && !core::trim(about->effective.title).empty())
      edits.push_back(rest.set("work", json::to_value(core::sync::work_snapshot(
                                           about->effective.title, model::author_names(about->effective)))));
    if (was.copy || !is_known) continue;
    for (const std::string& shelf : core::sync::members(copy, "collections"))
      for (model::SyncOp& add : core::sync::set_member({"shelved_work", work, rest.own}, "collections", shelf, true)) {
        // The same each time, and on all computers: a work that was taken off the shelf since does not come back.
        add.op_id = core::sync::seed_tag(core::sync::observed(copy, "collections", shelf).front().text(), work.text());
        edits.push_back(std::move(add));
      }
  }
  return edits;
}

}  // namespace

Edits leave_with_works(const service::Account& account, std::span<const Id> leaving) {
  std::map<Id, std::vector<Id>> copies;  // by their works
  for (const Id& book : leaving) {
    const Id work = work_of(account, book);
    copies[work == book ? work_left_by(book) : work].push_back(book);
  }
  Edits edits;
  for (const auto& [work, books] : copies)
    std::ranges::move(leave_with_work(account, work, books), std::back_inserter(edits));
  return edits;
}

void take_up_left_works(const service::Account& account, std::span<const Id> come) {
  const cache::Cache& cache = *account.cache;
  std::map<Id, model::BookSummary> left;  // by what they have left
  std::set<Id> gone;                      // also where the reader has taken all of that back
  for (model::BookSummary& book : cache.deleted_books()) {
    const Id work = *gone.insert(work_left_by(book.id)).first;
    const auto state = book.work_id ? std::nullopt : cache.shelved_work(work);
    if (state && (core::sync::text_of(*state, "reading_status") || !cache.reading_sessions({&work, 1}).empty()))
      left.emplace(work, std::move(book));
  }
  if (left.empty()) return;

  std::vector<model::BookSummary> books;
  for (const Id& id : come) {
    if (auto book = cache.book(id)) {
      books.push_back(*std::move(book));
    } else if (const auto work = cache.shelved_work(id); work && !gone.contains(id)) {
      const auto about = core::sync::read_snapshot(*work);
      if (!about) continue;
      books.emplace_back().id = id;
      books.back().metadata.title = about->title;
      for (const std::string& name : about->authors) books.back().metadata.authors.push_back({name});
    }
  }
  const MatchIndex names(books);
  for (const auto& [work, book] : left) {
    const auto same =
        std::ranges::find_if(books, [&](const auto& one) { return book.blake3 && one.blake3 == book.blake3; });
    const Match match = same != books.end() ? Match(Match::file, same->id) : names.match(book.metadata);
    // Without an author, one title may be that of many books.
    const bool is_same =
        match.sign() <= Match::identifier || (match.sign() <= Match::several && !book.metadata.authors.empty());
    if (is_same) account.cache->record(hand_over(account, work, match.any()));
  }
}

namespace {

using core::Call;
using core::Result;
using model::BookPersonal;
using model::WorkReads;
using service::Account;

class ReadingSessions final : public interface::ReadingSessionsClient {
 public:
  explicit ReadingSessions(const Context& context) : context_(context) {}

  Result<WorkReads> workReads(const Id& work) override {
    return context_.now([&](Account& account) { return work_reads(account, work); });
  }
  Call<WorkReads> addReadingSession(Id work, Text started_on, Text finished_on, std::string title,
                                    std::vector<std::string> authors) override {
    return context_.edit([=, &clock = context_.clock](Account& account) {
      return add_read(account, clock, work, {started_on, finished_on, {title, authors}});
    });
  }
  Call<WorkReads> removeReadingSession(Id work, Id session) override {
    return context_.edit([=](Account& account) { return remove_read(account, work, session); });
  }
  Call<WorkReads> setWorkPrivateNote(Id work, Text note) override {
    return context_.edit([=](Account& account) { return set_work_note(account, work, note); });
  }
  Result<BookPersonal> bookPersonal(const Id& book) override {
    return context_.now([&](Account& account) { return book_personal(account, book); });
  }
  Call<BookPersonal> setBookPrivateNote(Id book, Text note) override {
    return context_.edit([=](Account& account) { return set_book_note(account, book, note); });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::ReadingSessionsClient> make_reading_sessions(const Context& context) {
  return std::make_unique<ReadingSessions>(context);
}

}  // namespace features
