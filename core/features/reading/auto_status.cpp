#include "core/features/reading/auto_status.h"

#include "core/base/time.h"
#include "core/features/reading/reading.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace features {
namespace {

using core::Id;
using core::sync::Edits;
using model::EntityState;

// The status that is shown may be that of the book's work on a shelf.
bool is_of_work(const EntityState& book, const EntityState& work) {
  const auto of_book = book.fields.find("reading_status"), of_work = work.fields.find("reading_status");
  if (of_work == work.fields.end()) return false;
  return of_book == book.fields.end() || core::sync::is_newer(of_work->second, of_book->second);
}

// Once the book has a status of its own, its own dates are shown too.
Edits status_edits(const Id& id, const EntityState& book, const model::BookReading& shown, const std::string& status,
                   const std::string& read_at) {
  Edits edits{core::sync::set_field("book", id.text(), "reading_status", status)};
  const auto set = [&](std::string_view field, const std::optional<std::string>& time) {
    if (time && time != core::sync::text_of(book, field))
      edits.push_back(core::sync::set_field("book", id.text(), field, *time));
  };
  set("started_at",
      shown.started_at.value_or(reading_time(core::utc_text(core::parse_time(read_at).value_or(0) / 1000))));
  set("finished_at", status == "read" ? reading_time(read_at) : shown.finished_at);
  return edits;
}

}  // namespace

AutoStatus auto_status(service::Account& account, const core::Clock& clock, const Id& id, const std::string& title,
                       const model::ReadingProgress& progress, const std::string& device_name) {
  const auto book = account.cache->book_entity(id);
  if (!book) return {};
  const auto summary = account.cache->book(id);
  const auto work_id = summary ? summary->work_id : std::nullopt;
  const EntityState work = (work_id ? account.cache->shelved_work(*work_id) : std::nullopt).value_or(EntityState());
  const auto automatic = account.reading_notices.lock()->automatic;
  const auto action = core::sync::auto_action(is_of_work(*book, work) ? work : *book, automatic, progress,
                                              marks_read_on_finish(account));

  AutoStatus result;
  if (action.asks_to_mark_read)
    result.prompt = {id, title, device_name, "You reached the end of “" + title + "”. Mark it as read?"};
  if (!action.status) return result;

  const model::BookReading shown = core::sync::merged_reading(*book, work);
  const service::StatusChange before{Id::at(clock.unix_ms()), Id::at(clock.unix_ms()), shown.status, shown.started_at,
                                     shown.finished_at};
  result.change = {{before.operation, id, title, shown.status, *action.status, device_name,
                    "Moved to " + std::string(model::reading_title(action.status)) + " — " + device_name},
                   before};
  result.edits = status_edits(id, *book, shown, *action.status, progress.updated_at);
  result.edits.front().op_id = before.operation;
  result.edits.push_back(
      core::sync::create("reading_event", before.event.text(),
                         core::sync::status_event(id, action.status, core::utc_text(clock.unix_ms() / 1000),
                                                  progress.source, {}, core::sync::auto_origin(progress.source))));
  return result;
}

void tell(service::Account& account, const AutoStatus& status) {
  auto notices = account.reading_notices.lock();
  if (status.change) notices->add(*status.change);
  if (status.prompt) notices->ask(*status.prompt);
}

}  // namespace features
