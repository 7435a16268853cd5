/*
 * Works out what new progress does to a book's status, without recording it. auto_status compares
 * the progress with the stored state and returns edits, a notice that can be undone and perhaps a
 * question. The caller records the edits together with the progress, and then tell puts the notice
 * and the question into the account's reading notices.
 */
#include "core/features/reading/auto_status.h"

#include <algorithm>

#include "core/base/time.h"
#include "core/features/reading/reading.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"

namespace features {

using core::Id;
using core::sync::Edits;
using model::Shelf;

// Progress has set the status of this book or its work, not the reader. The line in the log that came with it tells so
// also of another computer, and of what was before this start.
static bool is_automatic(const service::Account& account, const Id& book, const model::EntityState& state) {
  const auto status = state.fields.find("reading_status");
  const auto events = account.cache->reading_events(book);  // the newest first
  // Asked with an empty source, so that automatic changes match whatever source the progress came
  // from.
  const auto last = std::ranges::find_if(
      events, [](const auto& event) { return event.origin.value_or("").starts_with(core::sync::auto_origin("")); });
  if (status == state.fields.end() || last == events.end()) return false;
  // Equal times mean that the status was written along with this log line. A status set later by
  // hand has a later time and gives false.
  return account.cache->entity_state(last->id).fields.at("origin").hlc.ms == status->second.hlc.ms;
}

AutoStatus auto_status(service::Account& account, const core::Clock& clock, const Id& id, const std::string& title,
                       const model::ReadingProgress& progress, const std::string& device_name) {
  const core::sync::Standing book = standing(account, id);
  if (book.copy != id) return {};
  const auto& places = book.reading.sources;
  const auto last = std::ranges::find(places, progress.source, &model::ReadingProgress::source);
  // Only a first arrival at the end from this source ends a read. The progress must not be stored
  // yet, or was_at_end would already be true.
  const bool was_at_end = last != places.end() && last->reached_end;
  const bool ends_read = book.reading.status == Shelf::reading && progress.reached_end && !was_at_end;
  const bool is_here = progress.source == core::sync::reader_source(account.cache->replica_id());
  // After a choice by hand, reading on here leaves the status alone, unless this progress ends the
  // read.
  if (is_here && !ends_read && account.reading_notices.lock()->chosen.contains(id)) return {};
  const auto action =
      core::sync::auto_action(book.said, is_automatic(account, id, book.said), progress, marks_read_on_finish(account));

  AutoStatus result;
  if (action.asks_to_mark_read)
    result.prompt = {id, title, device_name, "You reached the end of “" + title + "”. Mark it as read?"};
  if (!action.status) return result;

  // A copy is changed for set_status; `book` keeps the old status, which the undo needs.
  model::BookReading reading = book.reading;
  if (action.status == Shelf::read) reading.status = Shelf::reading;  // who comes to the end has been at it
  const std::string read_at = reading_time(progress.updated_at),
                    started_at = reading_time(core::utc_text(core::parse_time(progress.updated_at).value_or(0) / 1000));
  Edits& edits = result.edits;
  edits = core::sync::set_status(id, reading, action.status, action.status == Shelf::read ? read_at : started_at);
  if (!reading.started_at && action.status == Shelf::read) edits.push_back(book.set("started_at", started_at));

  service::StatusChange before{Id::at(clock.unix_ms()), Id::at(clock.unix_ms()), book.status(), book.reading.started_at,
                               book.reading.finished_at};
  // The status edit comes first and gets the id by which is_last_word later tells whether this
  // change still stands.
  edits.front().op_id = before.operation;
  before.kept_read = complete(account, edits, book, read_at);
  edits.push_back(
      core::sync::create("reading_event", before.event.text(),
                         core::sync::status_event(id, action.status, core::utc_text(clock.unix_ms() / 1000),
                                                  progress.source, {}, core::sync::auto_origin(progress.source))));
  // The notice carries the operation's id, and undo_auto_change finds it by that.
  result.change = {{before.operation, id, title, book.reading.status, *action.status, device_name,
                    "Moved to " + std::string(model::reading_title(action.status)) + " — " + device_name},
                   before};
  return result;
}

void tell(service::Account& account, const AutoStatus& status) {
  if (!status.change && !status.prompt) return;
  {
    // Locked only inside the block, so this lock is released before keep_prompts runs.
    auto notices = account.reading_notices.lock();
    if (status.change) notices->add(*status.change);
    if (status.prompt) notices->ask(*status.prompt);
  }
  service::keep_prompts(account);
}

}  // namespace features
