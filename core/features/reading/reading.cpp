/*
 * Works out how a work is being read and records what the reader says about it. standing merges
 * the states of a work's copies and its shelf entry, and the setters start from that. They build
 * edits, complete adds what past reads need, and the cache records the result, with a log line
 * when there is a copy to log for. A StatusChange holds what undo_status_change needs to go back.
 * The account's notices, shared with auto_status behind a lock, hold automatic changes, open
 * questions and the books whose status was chosen by hand.
 */
#include "core/features/reading/reading.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/reading/board.h"
#include "core/features/reading/shelved_works.h"
#include "core/interface/reading.h"
#include "core/model/reading/notes.h"
#include "core/sync/edits.h"
#include "core/sync/locator.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/settings.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace features {

using core::Failure;
using core::Id;
using core::sync::Edits;
using core::sync::Standing;
using model::BookReading;
using model::EntityState;
using model::Shelf;
using service::StatusChange;
using Status = std::optional<Shelf>;

namespace {

constexpr std::string_view finish_setting = "auto_mark_read_on_finish";

Failure not_in_library() { return {core::ErrorCategory::not_found, "That book isn't in your library."}; }

std::string now(const core::Clock& clock) { return core::utc_text(clock.unix_ms() / 1000); }

// Stricter than set_reading_status: a work that only stands on a shelf, a hidden copy or another
// copy of the same work won't do.
Standing find(const service::Account& account, const Id& book) {
  Standing found = standing(account, book);
  if (found.copy != book) throw not_in_library();
  return found;
}

// Later than the newest place, which is shown: that of an e-reader whose clock is ahead must not hide what the reader
// says.
std::string time_of_place(const core::Clock& clock, const Standing& book) {
  return core::sync::time_of_place(clock.unix_ms(), book.reading.progress);
}

void forget_prompt(service::Account& account, const Id& book) {
  account.reading_notices.lock()->forget_prompt(book);
  service::keep_prompts(account);
}

// `edits` begin with the status.
StatusChange record_status(service::Account& account, const core::Clock& clock, const Standing& before, Status status,
                           std::optional<double> percent, Edits edits) {
  const BookReading& reading = before.reading;
  // Keeps the status and dates from before the edits. The event stays empty until there is a copy
  // to log it for, and the undo checks that.
  StatusChange change{Id::at(clock.unix_ms()), {}, before.status(), reading.started_at, reading.finished_at};
  // The first edit gets the id under which is_last_word looks for this change. With another edit
  // in front, the undo would no longer recognise its status.
  edits.front().op_id = change.operation;
  change.kept_read = complete(account, edits, before, reading_time(now(clock)));
  if (before.copy) {  // the log is of books
    change.event = Id::at(clock.unix_ms());
    edits.push_back(core::sync::create(
        "reading_event", change.event.text(),
        core::sync::status_event(*before.copy, status, now(clock), core::sync::manual_source, percent)));
  }
  // Status, dates, kept read and log line go to the cache in one call, so they are recorded
  // together.
  account.cache->record(std::move(edits));
  if (status == Shelf::read) forget_prompt(account, before.id());
  return change;
}

std::optional<double> percent_of(const BookReading& reading) {
  return reading.progress ? std::optional(reading.progress->percent) : std::nullopt;
}

}  // namespace

static Id match_of(const EntityState& book, const Id& otherwise) {
  // Copies linked to the same work id share one standing. Without a link, or with a text that
  // isn't an id, the book is a work by itself under its own id.
  const std::string* const work = core::sync::value_of(book, "catalog_link")["work_id"].text();
  const Id match = Id::parse(work ? *work : "");
  return match ? match : otherwise;
}

Id work_of(const service::Account& account, const Id& id) {
  return match_of(account.cache->entity_state(id.text()), id);
}

Id work_left_by(const Id& book) { return core::sync::seed_tag("deleted_book", book.text()); }

// Copies may have been noted apart before they were known to be of one work.
static json::Value joined(std::vector<model::FieldState> notes) {
  std::ranges::sort(notes, [](const auto& one, const auto& other) { return core::sync::is_newer(one, other); });
  std::string all;
  for (const model::FieldState& note : notes)
    if (const std::string* const text = note.value.text()) {
      std::string both = model::joined_notes(all, *text);
      // A note that doesn't fit is left out, but the loop goes on: of A, an overlong B and a short
      // C, A and C remain.
      if (core::sync::clean_note(both)) all = std::move(both);  // together they may be too long
    }
  return all.empty() ? json::Value() : json::Value(std::move(all));
}

Standing standing(const service::Account& account, const Id& id, std::span<const Id> leaving) {
  const cache::Cache& cache = *account.cache;
  // An id without a stored book is taken as the work's own, so a shelved work can be asked for
  // directly.
  Standing now{.work = match_of(cache.book_entity(id).value_or(EntityState()), id)};
  std::vector<cache::Copy> copies = cache.copies(now.work);
  std::erase_if(copies, [&](const cache::Copy& copy) { return std::ranges::count(leaving, copy.book) > 0; });
  // Books that are leaving count as hidden: what they say is still heard, but none can become the
  // copy. The result is how things stand once they are gone.
  for (const Id& book : leaving) copies.push_back({book, true});
  EntityState shelved = cache.shelved_work(now.work).value_or(EntityState());
  // The shelf entry counts as one more: one copy and an entry make 2, and that is several.
  const bool has_several = copies.size() + !shelved.fields.empty() > 1;
  std::vector<model::FieldState> notes;
  // Called on each state before it is swapped or merged, while its told read and its note can
  // still be told apart from the others'.
  const auto hear = [&](EntityState& state, const std::optional<Id>& copy) {
    if (has_several) core::sync::forget_spent(state, [&](const Id& session) { return cache.is_session(session); });
    if (auto read = core::sync::told_read(state, now.work, copy)) now.told.push_back(*std::move(read));
    if (const auto note = state.fields.find("private_note"); note != state.fields.end()) notes.push_back(note->second);
  };
  std::vector<EntityState> others;
  for (const cache::Copy& copy : copies) {
    EntityState state = cache.entity_state(copy.book.text());
    hear(state, copy.book);
    // The book asked for wins if it is visible; failing that, the visible copy with the latest
    // status.
    const bool speaks = copy.book == id || (now.copy != id && core::sync::says_later(state, now.own, "reading_status"));
    // The swap hands back the state that spoke so far, and the next line keeps it among the
    // others. Say A is own and B has a later status: B becomes own and A joins the others.
    if (!copy.is_hidden && (!now.copy || speaks)) now.copy = copy.book, std::swap(now.own, state);
    others.push_back(std::move(state));
  }
  hear(shelved, {});
  // Without a visible copy the shelf entry speaks for the work. The swap leaves `shelved` empty,
  // so merging it below doesn't count it twice.
  if (!now.copy) std::swap(now.own, shelved);
  now.said = now.own;
  for (const EntityState& other : others) core::sync::add_said(now.said, other);
  core::sync::add_said(now.said, shelved);
  now.reading = core::sync::read_reading(now.said);
  if (notes.size() > 1) now.said.fields.at("private_note").value = joined(std::move(notes));

  // What the last copy said stays with a work that was finished, or that stands on a shelf by itself.
  const bool is_shelved =
      core::sync::text_of(now.own, "reading_status") && !core::sync::says_later(now.said, now.own, "reading_status");
  // What follows is for a work whose copies are all hidden or leaving, that isn't finished and has
  // no shelf status that still holds.
  if (now.copy || copies.empty() || is_shelved || now.reading.status == Shelf::read) return now;
  std::vector<Id> works(leaving.begin(), leaving.end());  // a book without a match is one
  works.push_back(now.work);
  auto sessions = cache.reading_sessions(works);
  core::sync::add_told(sessions, now.told, now.reading, [&](const Id& session) { return cache.is_session(session); });
  const auto reads = core::sync::reads(std::move(sessions), now.reading);
  if (std::ranges::any_of(reads, [](const auto& read) { return read.finished_on.has_value(); })) return now;
  now.is_over = true;
  // Fields that the shelf entry holds itself stay; those known only from the copies go.
  for (const char* const field : core::sync::said_of_works)
    if (!now.own.fields.contains(field)) now.said.fields.erase(field);
  // The field stays with an empty value, so the status reads as cleared while its time and
  // operation id are kept.
  if (const auto status = now.said.fields.find("reading_status"); status != now.said.fields.end())
    status->second.value = {};
  now.reading = core::sync::read_reading(now.said);
  return now;
}

BookReading book_reading(const service::Account& account, const Id& book) { return find(account, book).reading; }

std::vector<model::ReadingSession> sessions_of(const service::Account& account, const Standing& work) {
  auto sessions = account.cache->reading_sessions({&work.work, 1});
  core::sync::add_told(sessions, work.told, work.reading, [&](const Id& id) { return account.cache->is_session(id); });
  return sessions;
}

std::optional<Id> complete(const service::Account& account, Edits& edits, const Standing& before,
                           std::string_view now) {
  // Both are asked of the caller's edits, before the calls below can add to them. Without a status
  // edit, the dates of the same read are being corrected. With one, the read before it may be kept
  // as a session, whose id is returned for the undo.
  const bool is_same_read = std::ranges::find(edits, "reading_status", &model::SyncOp::field) == edits.end();
  const bool has_new_day = std::ranges::find(edits, "finished_at", &model::SyncOp::field) != edits.end();
  core::sync::take_over(edits, before);
  const auto sessions = sessions_of(account, before);
  std::optional<Id> kept;
  if (is_same_read)
    core::sync::correct_read(edits, before, sessions);
  else
    kept = core::sync::keep_read(edits, before, sessions, now);
  core::sync::keep_undated(edits, before, sessions);
  core::sync::keep_told(edits, before, sessions);
  if (has_new_day && !kept) core::sync::forget_told(edits, before, before.reading.finished_at, sessions);
  return kept;
}

std::string reading_time(const std::string& utc) {
  // Puts a time on the reader's local day, since end_of_read takes the first ten characters for
  // the day. At 23:30 UTC on the 1st it is already the 2nd in a zone two hours ahead, so the
  // result is the 2nd at 12:00 UTC. When both days agree, the time is kept.
  const auto moment = core::parse_time(utc);
  const std::string day = moment ? core::day_text(core::local_day(*moment)) : "";
  return utc.starts_with(day) ? utc : day + "T12:00:00Z";
}

// Finds when the current read ended: now, or earlier when a device reached the end before. If
// today is the 10th and an e-reader came to the end on the 7th, the 7th is taken.
std::string end_of_read(const service::Account& account, const core::Clock& clock, const Standing& book) {
  std::string end = reading_time(now(clock));
  const auto day = [](std::string_view time) { return std::optional<std::string>(time.substr(0, 10)); };
  if (book.reading.status != Shelf::reading) return end;
  const auto others = sessions_of(account, book);
  for (const model::ReadingProgress& place : book.reading.sources) {
    if (!place.reached_end || place.source == core::sync::manual_source) continue;
    const std::string reached = reading_time(place.updated_at), started = book.reading.started_at.value_or("");
    // Who then looks something up here begins the book behind its end, before the e-reader is plugged in.
    const bool is_of_read =
        day(reached) >= day(started) || (others.empty() && core::sync::is_one_read(reached, started));
    // A day on which a known session finished belongs to that other read. The times are texts that
    // begin with the date, so the smaller text is the earlier one.
    if (is_of_read && !std::ranges::count(others, day(reached), &model::ReadingSession::finished_on))
      end = std::min(end, reached);
  }
  return end;
}

// The manual source goes by the program's name. Otherwise the name stored for the source counts,
// then its kind with a capital, so "phone" gives "Phone".
std::string source_name(const service::Account& account, const model::ReadingProgress& progress) {
  if (progress.source == core::sync::manual_source) return "Quarrendel";
  if (auto name = account.cache->get_meta("reading.source_name." + progress.source)) return *std::move(name);
  if (!progress.source_kind) return "a reader";
  const std::string_view kind = *progress.source_kind, first = core::cut(kind, 1);
  return core::upper(first) + std::string(kind.substr(first.size()));
}

std::optional<StatusChange> set_reading_status(service::Account& account, const core::Clock& clock, const Id& id,
                                               Status status) {
  const Standing before = standing(account, id);
  if (!before.copy && !is_shelved_only(account, id)) throw not_in_library();
  const std::string time = status == Shelf::read ? end_of_read(account, clock, before) : reading_time(now(clock));
  Edits edits = core::sync::set_status(before, status, time);
  if (edits.empty()) return {};
  // From here on auto_status leaves the status alone when the book is read on here, short of its
  // end.
  account.reading_notices.lock()->chosen.insert(before.id());
  return record_status(account, clock, before, status, percent_of(before.reading), std::move(edits));
}

// Nobody has set the status since, here or elsewhere.
static bool is_last_word(const Standing& now, const StatusChange& change) {
  // A status set later has another operation id, even if its value is the same.
  const auto status = now.said.fields.find("reading_status");
  return status != now.said.fields.end() && status->second.op_id == change.operation;
}

void undo_status_change(service::Account& account, const Id& id, const StatusChange& change) {
  const Standing now = standing(account, id);
  if (!now.copy && !is_shelved_only(account, id)) throw not_in_library();
  Edits edits;
  // After a later change the status and dates stay as they are, and only the log line is taken
  // back.
  if (is_last_word(now, change)) {
    edits.push_back(now.set("reading_status", change.status));
    // An absent date clears the field. One that is unchanged is left out, so it isn't written
    // anew.
    for (const auto& [field, before] :
         {std::pair("started_at", change.started_at), {"finished_at", change.finished_at}})
      if (before != core::sync::text_of(now.own, field)) edits.push_back(now.set(field, before));
    if (change.kept_read) edits.push_back(core::sync::delete_entity("reading_session", change.kept_read->text()));
  }
  if (change.event) edits.push_back(core::sync::delete_entity("reading_event", change.event.text()));
  account.cache->record(std::move(edits));
  // Going back is a choice by hand too, so reading on here won't simply set the status again.
  account.reading_notices.lock()->chosen.insert(now.id());
}

void mark_as_read(service::Account& account, const core::Clock& clock, const Id& id) {
  const Standing book = find(account, id);
  Edits edits = core::sync::mark_read(id, time_of_place(clock, book));
  // mark_read is given a time past the newest place, which may lie ahead of today, so the finish
  // is set separately. This relies on mark_read having made a finished_at edit.
  std::ranges::find(edits, "finished_at", &model::SyncOp::field)->value = end_of_read(account, clock, book);
  record_status(account, clock, book, Shelf::read, 100, std::move(edits));
}

void mark_read_on(service::Account& account, const core::Clock& clock, const Id& id,
                  const std::optional<std::string>& day) {
  const Standing book = find(account, id);
  Edits edits = core::sync::mark_read_on(id, book.reading, day, time_of_place(clock, book));
  if (edits.empty()) return;
  // A book that wasn't read goes through the full change with a log line; for one already read the
  // edits are recorded without one.
  if (book.reading.status != Shelf::read)
    return void(record_status(account, clock, book, Shelf::read, 100, std::move(edits)));
  complete(account, edits, book, "");
  account.cache->record(std::move(edits));
}

void set_manual_progress(service::Account& account, const core::Clock& clock, const Id& id, std::uint8_t percent) {
  if (percent > 100) throw invalid("percent", "Progress is 0 to 100 %.");
  if (percent == 100) return mark_as_read(account, clock, id);
  const Standing book = find(account, id);
  const auto& current = book.reading.progress;
  const bool is_reading = book.reading.status == Shelf::reading;
  // Compared as whole percent, as the board shows it: at 42.7, asking for 42 changes nothing.
  if (is_reading && current && static_cast<int>(std::clamp(current->percent, 0.0, 100.0)) == percent) return;

  const auto progress = core::sync::manual_progress(percent, time_of_place(clock, book));
  Edits edits = core::sync::set_status(book, Shelf::reading, reading_time(now(clock)));
  edits.push_back(core::sync::set_progress(id, progress));
  edits.push_back(
      core::sync::create("reading_event", Id::at(clock.unix_ms()).text(), core::sync::progress_event(id, progress)));
  // The status stays the same, so only the progress is logged. Otherwise record_status needs the
  // status edit that set_status put first.
  if (is_reading) return account.cache->record(std::move(edits));
  record_status(account, clock, book, Shelf::reading, percent, std::move(edits));
}

static bool stands(const service::Account& account, const service::AutoChange& change) {
  const Standing now = standing(account, change.shown.book_id);
  return now.copy == change.shown.book_id && is_last_word(now, change.change);
}

// A question is off once the book was finished, given up or deleted, wherever that was done.
static std::vector<model::MarkReadPrompt> open_prompts(service::Account& account) {
  // Copied, so that the lock isn't held while the standing of each book is worked out.
  std::vector<model::MarkReadPrompt> prompts = account.reading_notices.lock()->prompts;
  std::erase_if(prompts, [&](const model::MarkReadPrompt& prompt) {
    // The book is looked up first, since book_reading throws when it isn't in the library.
    if (account.cache->book(prompt.book_id) && book_reading(account, prompt.book_id).status == Shelf::reading)
      return false;
    account.reading_notices.lock()->forget_prompt(prompt.book_id);
    return true;
  });
  return prompts;
}

void undo_auto_change(service::Account& account, const Id& id) {
  std::optional<service::AutoChange> found;
  {
    auto notices = account.reading_notices.lock();
    const auto at = std::ranges::find(notices->changes, id, [](const auto& change) { return change.shown.id; });
    if (at == notices->changes.end()) throw Failure(core::ErrorCategory::not_found, "There's nothing to undo.");
    // Taken out of the list under the same lock that found it, so that a second call can't undo it
    // again.
    found = std::move(*at);
    notices->changes.erase(at);
  }
  // The notice is already gone here: a change that was overtaken fails once with a conflict and
  // isn't offered again.
  if (!stands(account, *found))
    throw Failure(core::ErrorCategory::conflict, "The reading status changed since, so it wasn't undone.");
  undo_status_change(account, found->shown.book_id, found->change);
}

bool marks_read_on_finish(const service::Account& account) {
  return core::sync::get_bool(account.cache->settings_state(), finish_setting).value_or(false);
}

namespace {

using core::Call;
using core::Result;
using service::Account;

// Hands its requests to the context, which supplies the open account. `now` gives its result
// directly, while `read` and `edit` return a Call.
class Reading final : public interface::ReadingClient {
  // Nothing, when no account is open.
  template <class F>
  auto notices(const F& look) const {
    // `look` runs while the lock is held, so it should be short and not ask for the notices again.
    // It has to return a value, as value_or needs one for the case without an account.
    return context_.now([&](Account& account) { return look(*account.reading_notices.lock()); })
        .value_or(std::invoke_result_t<F, service::ReadingNotices&>());
  }
  void keep_prompts() const {
    context_.edits.start([&now = context_.accounts](const core::Stop&) { service::keep_prompts(*now.current()); });
  }

 public:
  explicit Reading(const Context& context) : context_(context) {}

  Call<std::vector<model::BoardColumn>> readingBoard(model::BoardSort sort) override {
    return context_.read([=](Account& account) { return reading_board(account, sort); });
  }
  bool isRead(const Id& book) override {
    return context_.now([&](Account& account) { return book_reading(account, book).status == Shelf::read; })
        .value_or(false);
  }
  Result<model::BookReadingInfo> bookReading(const Id& book) override {
    return context_.now([&](Account& account) {
      BookReading reading = book_reading(account, book);
      model::BookReadingInfo info{reading.status, reading.started_at, reading.finished_at, {}};
      info.progress = reading.progress;
      for (model::ReadingProgress& progress : reading.sources) {
        std::string name = source_name(account, progress);
        info.sources.push_back({std::move(progress), std::move(name)});
      }
      return info;
    });
  }
  Call<void> setReadingStatus(Id book, Status status) override {
    // The arguments are captured by value, since the edit may run after this method has returned.
    // The clock is a reference and must outlive the edit.
    return context_.edit(
        [=, &clock = context_.clock](Account& account) { set_reading_status(account, clock, book, status); });
  }
  Call<void> markAsRead(Id book) override {
    return context_.edit([=, &clock = context_.clock](Account& account) {
      if (book_reading(account, book).status != Shelf::read) return mark_as_read(account, clock, book);
      forget_prompt(account, book);  // the question was late: the finish that stands is the one
    });
  }

  bool readingLogAvailable() override { return true; }
  Result<std::vector<model::ReadingTimelineItem>> readingTimeline(const Id& book) override {
    return context_.now([&](Account& account) { return reading_timeline(account, book); });
  }

  std::vector<model::ReadingAutoChange> readingAutoChanges() override {
    using Changes = std::vector<model::ReadingAutoChange>;
    const auto shown = [](Account& account) {
      // Works on a copy of the list. Changes that no longer stand are dropped from the back until
      // one does; those before it aren't checked.
      std::vector<service::AutoChange> changes = account.reading_notices.lock()->changes;
      while (!changes.empty() && !stands(account, changes.back())) changes.pop_back();
      Changes shown;
      for (service::AutoChange& change : changes) shown.push_back(std::move(change.shown));
      return shown;
    };
    return context_.now(shown).value_or(Changes());
  }
  void dismissReadingAutoChange(const Id& id) override {
    notices([&](service::ReadingNotices& notices) {
      return std::erase_if(notices.changes, [&](const auto& change) { return change.shown.id == id; });
    });
  }
  Call<void> undoReadingAutoChange(Id change) override {
    return context_.edit([=](Account& account) { undo_auto_change(account, change); });
  }
  std::vector<model::MarkReadPrompt> markReadPrompts() override {
    // Counted before open_prompts drops the settled ones; fewer afterwards means that the stored
    // list is out of date.
    const std::size_t asked = notices([](const auto& notices) { return notices.prompts.size(); });
    auto open = context_.now(open_prompts).value_or(std::vector<model::MarkReadPrompt>());
    if (open.size() < asked) keep_prompts();  // else one would come back when its book is read again
    return open;
  }
  void dismissMarkReadPrompt(const Id& book) override {
    notices([&](service::ReadingNotices& notices) { return notices.forget_prompt(book), 0; });
    keep_prompts();
  }
  bool autoMarkReadOnFinish() override { return context_.now(marks_read_on_finish).value_or(false); }
  Call<void> setAutoMarkReadOnFinish(bool on) override {
    return context_.edit(
        [=](Account& account) { account.cache->record({core::sync::set_setting(finish_setting, on).value()}); });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::ReadingClient> make_reading(const Context& context) {
  return std::make_unique<Reading>(context);
}

}  // namespace features
