#include <algorithm>
#include <iterator>
#include <optional>
#include <string>
#include <utility>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/reading/shelved_works.h"
#include "core/interface/reading.h"
#include "core/sync/edits.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"

// Each time that a work was read, and the reader's private notes. All of it stands with the work's copy in the library,
// else with the work itself.
namespace features {
namespace {

using core::Failure;
using core::Id;
using core::sync::Edits;
using model::EntityState;

// A work with what is kept of it. Its edits go to the copy in the library, else to the work itself.
struct Work {
  Work(const service::Account& account, const Id& id)
      : id(id),
        copy(library_copy_of(account, id)),
        own(account.cache->shelved_work(id).value_or(EntityState())),
        sessions(account.cache->reading_sessions({&id, 1})) {
    if (copy) book = account.cache->book_entity(*copy).value_or(EntityState());
  }
  model::BookReading reading() const { return core::sync::merged_reading(book, own); }
  model::BookPersonal personal() const { return core::sync::merged_personal(book, own); }
  std::string_view entity() const { return copy ? "book" : "shelved_work"; }
  const std::string& entity_id() const { return copy ? copy->text() : id.text(); }

  const Id id;
  const std::optional<Id> copy;
  EntityState book, own;
  const std::vector<model::ReadingSession> sessions;
};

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
  const Work work(account, id);
  return {id, work.copy, core::sync::reads(work.sessions, work.reading()), work.personal()};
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

  const Work work(account, id);
  const model::ReadingSession session{
      Id::at(clock.unix_ms()), id, std::string(core::sync::manual_source), work.copy, started, finished};
  Edits edits{core::sync::create_session(session)};
  const Edits changes =
      core::sync::after_adding(session, work.reading(), core::sync::merged_edition(work.book, work.own, "read_edition"),
                               work.entity(), work.entity_id());
  if (!changes.empty() && !work.copy && !core::sync::read_snapshot(work.own) && !core::trim(read.about.title).empty())
    edits.push_back(
        core::sync::set_field("shelved_work", id.text(), "work",
                              json::to_value(core::sync::work_snapshot(read.about.title, read.about.authors))));
  std::ranges::copy(changes, std::back_inserter(edits));
  account.cache->record(std::move(edits));
  return work_reads(account, id);
}

model::WorkReads remove_read(service::Account& account, const Id& id, const Id& session) {
  const Work work(account, id);
  const auto removed = std::ranges::find(work.sessions, session, &model::ReadingSession::id);
  if (removed == work.sessions.end()) throw Failure(core::ErrorCategory::not_found, "That read isn't in your library.");
  Edits edits = core::sync::after_removing(*removed, work.reading(), work.sessions, work.entity(), work.entity_id());
  edits.push_back(core::sync::delete_entity("reading_session", session.text()));
  account.cache->record(std::move(edits));
  return work_reads(account, id);
}

model::WorkReads set_work_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  check_work(id);
  const auto text = checked_note(note);
  const Work work(account, id);
  if (text != work.personal().private_note)
    account.cache->record({core::sync::set_field(work.entity(), work.entity_id(), "private_note", text)});
  return work_reads(account, id);
}

model::BookPersonal book_personal(const service::Account& account, const Id& id) {
  const auto state = account.cache->book_entity(id);
  if (!state) throw Failure(core::ErrorCategory::not_found, "That book isn't in your library.");
  const auto book = account.cache->book(id);
  const auto work = book && book->work_id ? account.cache->shelved_work(*book->work_id) : std::nullopt;
  return core::sync::merged_personal(*state, work.value_or(EntityState()));
}

model::BookPersonal set_book_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  const auto text = checked_note(note);
  if (text != book_personal(account, id).private_note)
    account.cache->record({core::sync::set_field("book", id.text(), "private_note", text)});
  return book_personal(account, id);
}

using core::Call;
using core::Result;
using model::BookPersonal;
using model::WorkReads;
using service::Account;
using Text = std::optional<std::string>;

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
