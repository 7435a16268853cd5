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
#include "core/sync/state.h"

// Each time that a work was read, and the reader's private notes. All of it stands with the work's copy in the library,
// else with the work itself.
namespace features {
namespace {

using core::Failure;
using core::Id;
using core::sync::Edits;
using core::sync::Standing;
using model::Shelf;

using Sessions = std::vector<model::ReadingSession>;
using Text = std::optional<std::string>;

Sessions sessions_of(const service::Account& account, const Standing& work) {
  return account.cache->reading_sessions({&work.work, 1});
}

model::BookPersonal personal(const Standing& work) { return core::sync::merged_personal(work.book, work.shelved); }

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
  if (!changes.empty() && !work.copy && !core::sync::read_snapshot(work.shelved) &&
      !core::trim(read.about.title).empty())
    edits.push_back(work.set("work", json::to_value(core::sync::work_snapshot(read.about.title, read.about.authors))));
  std::ranges::copy(changes, std::back_inserter(edits));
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
  account.cache->record(core::sync::remove_read(*removed, work, sessions));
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

bool has_finished(const std::vector<model::WorkRead>& reads) {
  return std::ranges::any_of(reads, [](const model::WorkRead& read) { return read.finished_on.has_value(); });
}

// What a work on a shelf goes on with when a copy leaves the library.
class Heritage {
 public:
  Heritage(Edits& edits, const Standing& before, const service::Account& account)
      : edits_(edits), before_(before), account_(account) {}

  // Reads are listed by the work's title.
  void name(const model::BookMetadata& book) {
    if (!core::sync::read_snapshot(before_.shelved) && !core::trim(book.title).empty())
      set("work", json::to_value(core::sync::work_snapshot(book.title, model::author_names(book))));
  }

  // The work takes over where its last copy stands.
  void take_all(const model::BookMetadata& book, const std::vector<std::string>& shelves) {
    name(book);
    set_status(before_.status());
    set("started_at", before_.reading.started_at);
    set("finished_at", before_.reading.finished_at);
    const model::BookPersonal own = personal_of_all();
    set("shelved_on", own.shelved_on);
    set("private_note", own.private_note);
    for (const char* const field : {"edition", "read_edition"})
      set(field, core::sync::merged_edition(before_.book, before_.shelved, field));
    const core::sync::Entity work{"shelved_work", before_.work, before_.shelved};
    for (const std::string& shelf : shelves)
      std::ranges::move(core::sync::set_member(work, "collections", shelf, true), std::back_inserter(edits_));
  }

  // What the work said before its copy came must not come back.
  void end_overtaken() {
    if (core::sync::value_of(before_.shelved, "reading_status") != before_.status()) set_status({});
    if (before_.shelved.fields.contains("private_note")) set("private_note", personal_of_all().private_note);
  }

 private:
  void set(std::string_view field, json::Value value) {
    if (value != core::sync::value_of(before_.shelved, field))
      edits_.push_back(core::sync::set_field("shelved_work", before_.work.text(), field, std::move(value)));
  }

  model::BookPersonal personal_of_all() const {
    Standing all = standing(account_, before_.work);
    core::sync::add_copy(all.book, before_.book);  // which may be gone already
    return personal(all);
  }

  // A moment older than that of the copy, which speaks again if its deletion is undone.
  void set_status(const json::Value& status) {
    const auto of_copy = before_.book.fields.find("reading_status");
    if (status == core::sync::value_of(before_.shelved, "reading_status") || of_copy == before_.book.fields.end())
      return;
    model::Hlc stamp = of_copy->second.hlc;
    if (stamp.counter)
      --stamp.counter;
    else
      --stamp.ms, stamp.counter = 65'535;
    stamp.replica = account_.cache->replica_id();
    set("reading_status", status);
    const auto own = before_.shelved.fields.find("reading_status");
    if (!status.is_null() && own != before_.shelved.fields.end() && own->second.hlc >= stamp)
      return;  // it would not count
    edits_.back().hlc = stamp.text();
  }

  Edits& edits_;
  const Standing& before_;
  const service::Account& account_;
};

// A read from before the match was corrected names another work, which it would fall back to without its book.
void rename_work(Edits& edits, const service::Account& account, const model::ReadingSession& session) {
  const auto named = core::sync::text_of(account.cache->entity_state(session.id.text()), "work_id");
  if (named == session.work_id.text()) return;
  model::ReadingSession renamed = session;
  renamed.id = Id::random();
  edits.push_back(core::sync::create_session(renamed));
  edits.push_back(core::sync::delete_entity("reading_session", session.id.text()));
}

}  // namespace

Edits note_edits(const service::Account& account, const Id& work, const Text& note) {
  Edits edits;
  for (const model::BookSummary& copy : account.cache->books_of_work(work))
    edits.push_back(core::sync::set_field("book", copy.id.text(), "private_note", note));
  const bool is_book = account.cache->book(work).has_value();  // without a match
  // What the work on a shelf says was there first, and would come back when another copy is matched.
  if (edits.empty() || account.cache->entity_state(work.text()).fields.contains("private_note"))
    edits.push_back(core::sync::set_field(is_book ? "book" : "shelved_work", work.text(), "private_note", note));
  return edits;
}

Edits settle_match(const service::Account& account, const Id& book, std::string_view matched) {
  const cache::Cache& cache = *account.cache;
  const Standing now = standing(account, book);
  if (now.work == book) return {};
  std::vector<Standing> parts{{now.work, {}, {}, now.shelved}};
  for (const model::BookSummary& copy : cache.books_of_work(now.work))
    parts.push_back({now.work, copy.id, cache.entity_state(copy.id.text()), {}});
  // Who wrote later has seen all of them, but for this computer, which hears of the match only now.
  const auto is_unseen = [&](const model::FieldState& newest) {
    return newest.hlc.text() < matched || newest.hlc.replica == cache.replica_id();
  };

  Edits edits;
  const auto& says = core::sync::work_says_status(now.book, now.shelved) ? now.shelved : now.book;
  const auto status = says.fields.find("reading_status");
  Sessions sessions = sessions_of(account, now);
  std::vector<std::string> ends;
  if (now.reading.status == Shelf::read) ends.push_back(now.reading.finished_at.value_or(""));
  for (const Standing& part : parts) {
    if (status == says.fields.end() || !is_unseen(status->second)) break;
    const Text& end = part.reading.finished_at;
    if (part.reading.status != Shelf::read || !end ||
        std::ranges::any_of(ends, [&](const std::string& other) { return is_one_read(*end, other); }))
      continue;
    ends.push_back(*end);
    Edits next{part.set("finished_at", now.reading.finished_at)};
    const auto kept = core::sync::keep_read(next, part, sessions, "");
    if (kept && cache.entity_state(kept->text()).fields.empty())
      std::move(next.begin() + 1, next.end(), std::back_inserter(edits));
  }

  std::vector<model::FieldState> notes;
  for (const Standing& part : parts)
    for (const model::EntityState* state : {&part.book, &part.shelved})
      if (const auto note = state->fields.find("private_note"); note != state->fields.end())
        notes.push_back(note->second);
  std::ranges::sort(notes, [](const auto& a, const auto& b) { return core::sync::is_newer(a, b); });
  if (notes.empty() || !is_unseen(notes[0])) return edits;
  const auto text_of = [](const model::FieldState& note) { return note.value.text() ? *note.value.text() : ""; };
  std::string all = text_of(notes[0]);
  for (const model::FieldState& older : notes) all = model::joined_notes(all, text_of(older));
  if (all != text_of(notes[0]) && core::sync::clean_note(all))  // both together may be too long
    std::ranges::move(note_edits(account, now.work, all), std::back_inserter(edits));
  return edits;
}

Edits keep_unheard_read(const service::Account& account, const Id& book) {
  const cache::Cache& cache = *account.cache;
  const model::EntityState state = cache.entity_state(book.text());
  const auto about = core::sync::layered_metadata(state);
  const std::string* const link = core::sync::value_of(state, "catalog_link")["work_id"].text();
  if (!about || !link) return {};
  const Id work = Id::parse(*link);
  const Standing before{work, book, state, cache.shelved_work(work).value_or(model::EntityState())};
  if (before.reading.status != Shelf::read ||
      core::sync::read_status(core::sync::value_of(before.shelved, "reading_status")) == Shelf::read ||
      cache.book_of_work(work))
    return {};
  Edits edits;
  Heritage(edits, before, account).take_all(about->effective, core::sync::merged_collections(state, before.shelved));
  return edits;
}

Edits leave_with_works(const service::Account& account, std::span<const Id> books, bool for_good) {
  std::map<Id, std::vector<std::pair<model::BookSummary, Standing>>> going;  // by their works
  cache::BookClues works;
  const std::set gone(books.begin(), books.end());
  for (const Id& id : gone)
    if (auto book = account.cache->book(id); book && book->work_id)
      going[*book->work_id].emplace_back(*std::move(book), standing_alone(account, id));
  if (going.empty()) return {};
  for (const auto& [work, copies] : going) works.works.push_back(work);
  std::multimap<Id, Id> staying;  // copies by their works
  for (const model::BookSummary& book : account.cache->books_with(works))
    if (book.work_id && !gone.contains(book.id)) staying.emplace(*book.work_id, book.id);
  std::map<Id, Sessions> sessions;
  for (model::ReadingSession& session : account.cache->all_reading_sessions())
    sessions[session.work_id].push_back(std::move(session));

  Edits edits;
  for (auto& [work, copies] : going) {
    for (const model::ReadingSession& session : sessions[work])
      if (session.book_id && gone.contains(*session.book_id)) rename_work(edits, account, session);

    // Of several copies, the one that was finished last speaks for the work. So does one that goes while those that
    // stay say nothing.
    std::ranges::stable_sort(copies, std::greater(), [](const auto& copy) {
      const model::BookReading& reading = copy.second.reading;
      return std::pair(reading.status == Shelf::read, reading.finished_at);
    });
    const auto [first, last] = staying.equal_range(work);
    if (first != last) {  // one of them goes on with the note
      const std::string other = first->second.text();
      const Text note = personal(standing(account, copies.front().first.id)).private_note;
      if (note != core::sync::text_of(account.cache->entity_state(other), "private_note"))
        edits.push_back(core::sync::set_field("book", other, "private_note", note));
    }
    bool speaks = std::none_of(first, last, [&](const auto& copy) {
      return !for_good || !standing_alone(account, copy.second).status().is_null();
    });
    for (const auto& [book, before] : copies) {
      const std::vector<model::WorkRead> reads = core::sync::reads(sessions[work], before.reading);
      const auto own = std::ranges::find_if(reads, [](const model::WorkRead& read) { return !read.session_id; });
      Heritage heritage(edits, before, account);
      if (std::exchange(speaks, false)) {
        if (before.reading.status == Shelf::read || has_finished(reads))
          heritage.take_all(book.metadata, book.collections);
        else
          heritage.end_overtaken();
        continue;
      }
      if (for_good && has_finished(reads)) heritage.name(book.metadata);  // the other copies may be of another work
      if (own != reads.end() && own->finished_on)
        edits.push_back(core::sync::create_session(
            {Id::random(), work, std::string(core::sync::manual_source), book.id, own->started_on, own->finished_on}));
    }
  }
  return edits;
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
