/*
 * Turns what the user does into the operations that record it. Most functions compare the wish
 * with the state they are given and return an empty list where nothing would change; mark_read
 * gets no state and writes in any case. Books and works without a copy share change_status, which
 * moves the start and the end of a read along with the status. Nothing is stored here: the
 * operations are returned in a list, and the state passed in stays as it was.
 */
#include "core/sync/edits.h"

#include <algorithm>

#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace core::sync {

using model::Shelf;

namespace {

model::SyncOp set_book(const Id& book, std::string_view field, json::Value value) {
  return set_field("book", book.text(), field, std::move(value));
}

// Writes status, day and a place at 100 percent together. The place has the manual source, which
// is_slip passes over, so a book marked by hand today can still count as a slip.
Edits finish(const Id& book, json::Value finished_at, std::string_view now) {
  model::ReadingProgress progress = manual_progress(100, now);
  progress.reached_end = true;
  return {set_book(book, "reading_status", Shelf::read), set_book(book, "finished_at", std::move(finished_at)),
          set_progress(book, progress)};
}

// The fields tell of one read only: they are freed for the next one, also where that had begun before they were heard
// of. Any other status leaves the day there, and "read" brings it back.
Edits change_status(std::string_view entity, const Id& id, const model::BookReading& reading,
                    std::optional<Shelf> status, std::string_view now) {
  Edits edits;
  const auto set = [&](std::string_view field, json::Value value) {
    edits.push_back(set_field(entity, id.text(), field, std::move(value)));
  };
  // These three are taken from the reading as it was. A finished read that was no slip is over,
  // and only then may the next status touch its start.
  const bool is_finished = reading.finished_at.has_value();
  const bool was_slip = reading.status == Shelf::read && is_slip(reading, now);
  const bool is_over = is_finished && !was_slip;
  set("reading_status", status);
  // To "read": now is written if no day is there, or if the old day belongs to a read before the
  // present one. From "read" to no status, a true read keeps its day, and a slip loses it.
  // "Reading" and "want to read" clear any day that is there.
  if (status == Shelf::read ? !is_finished || is_to_read(reading.status)
                            : is_finished && (was_slip || is_to_read(status) || is_to_read(reading.status)))
    set("finished_at", status == Shelf::read ? json::Value(now) : json::Value());
  // After a read that is over, the next one starts now. After a slip the old start stays, since
  // the same read goes on: started on the 1st, marked read and set back on the 9th, it still says
  // the 1st.
  if (status == Shelf::reading && (is_over || !reading.started_at)) set("started_at", now);
  if (status == Shelf::want_to_read && is_over && reading.started_at) set("started_at", {});
  return edits;
}

}  // namespace

bool is_to_read(std::optional<Shelf> status) { return status == Shelf::reading || status == Shelf::want_to_read; }

// The first ten characters of a time are its date, and dates in this form compare as text in the
// order of time. A place speaks against a slip if it reached the end on or after the day of the
// start. Without a start the date is empty and any such place counts; without places, a finish of
// today is a slip.
bool is_slip(const model::BookReading& reading, std::string_view now) {
  const auto day = [](std::string_view time) { return time.substr(0, 10); };
  // A named copy, because `day` returns a view that must not outlive its text.
  const std::string started_at = reading.started_at.value_or("");
  return reading.finished_at && day(*reading.finished_at) == day(now) &&
         std::ranges::none_of(reading.sources, [&](const model::ReadingProgress& place) {
           return place.reached_end && place.source != manual_source && day(place.updated_at) >= day(started_at);
         });
}

Edits set_status(const Id& book, const model::BookReading& reading, std::optional<Shelf> status, std::string_view now) {
  // Choosing the same status again must not reach change_status, which would at least write the
  // status once more.
  return status == reading.status ? Edits() : change_status("book", book, reading, status, now);
}

Edits mark_read(const Id& book, std::string_view now) { return finish(book, now, now); }

Edits mark_read_on(const Id& book, const model::BookReading& reading, const std::optional<std::string>& day,
                   std::string_view now) {
  // Noon UTC falls on the same date in any zone from 12 hours behind to just under 12 hours ahead,
  // so the day the user chose is the one shown there.
  const json::Value finished_at = day ? json::Value(*day + "T12:00:00Z") : json::Value();
  if (reading.status != Shelf::read) return finish(book, finished_at, now);
  // Only dates are compared, so the time of day of an earlier mark is kept when the day is the
  // same. An unknown day on both sides gives two empty texts and no edit.
  if (reading.finished_at.value_or("").substr(0, 10) == day.value_or("")) return {};
  return {set_book(book, "finished_at", finished_at)};  // only the day was wrong
}

model::ReadingProgress manual_progress(double percent, std::string_view now) {
  model::ReadingProgress progress;
  progress.percent = percent;
  progress.source = manual_source;
  progress.source_kind = manual_source;
  progress.updated_at = now;
  return progress;
}

model::SyncOp set_progress(const Id& book, const model::ReadingProgress& progress) {
  // The field is derived from the source in the progress, so the source must be set before this is
  // called.
  return set_book(book, progress_field(progress.source), json::to_value(progress));
}

// The outer optional of `finished` says whether the caller speaks of a day at all, the inner one
// whether the day is known. A work with neither state nor status gets no edits, not even its
// snapshot.
Edits set_work_status(const Id& id, const std::optional<model::EntityState>& work, std::optional<Shelf> status,
                      const std::optional<std::optional<std::string>>& finished,
                      const std::optional<model::WorkSnapshot>& snapshot, std::string_view now) {
  if (!work && !status) return {};
  const auto set = [&](std::string_view field, json::Value value) {
    return set_field("shelved_work", id.text(), field, std::move(value));
  };
  const model::BookReading reading = work ? read_reading(*work) : model::BookReading();
  const bool is_new = status != reading.status;
  Edits edits = is_new ? change_status("shelved_work", id, reading, status, now) : Edits();
  if (status == Shelf::read && finished && (is_new || *finished != reading.finished_at)) {
    // change_status may already have put in now as the day. It is taken out so that the list holds
    // one value for the field: from "want to read" to "read" with an unknown day, null replaces
    // now.
    std::erase_if(edits, [](const model::SyncOp& edit) { return edit.field == "finished_at"; });
    edits.push_back(set("finished_at", *finished));
  }
  // The snapshot is written for a work that has no state yet, and later only if it differs from
  // the one kept.
  if (snapshot && (!work || snapshot != read_snapshot(*work))) edits.push_back(set("work", json::to_value(*snapshot)));
  return edits;
}

Edits set_member(const Entity& entity, std::string_view set, std::string_view element, bool is_member) {
  const std::vector<Id> tags = observed(entity.state, set, element);
  // An element is in the set as long as tags are observed for it. So this returns early both for
  // adding what is there and for removing what is not. A removal names just the tags seen in this
  // state.
  if (is_member != tags.empty()) return {};
  if (is_member) return {add_to_set(entity.kind, entity.id.text(), set, element)};
  return {remove_from_set(entity.kind, entity.id.text(), set, element, tags)};
}

Edits rename_member(const Entity& entity, std::string_view set, std::string_view from, std::string_view to) {
  // An element that is not in the set is not renamed, else the rename would add `to` out of
  // nothing.
  if (from == to || observed(entity.state, set, from).empty()) return {};
  Edits edits = set_member(entity, set, from, false);
  // If `to` is already a member, set_member gives nothing here and the rename is a removal alone,
  // which merges the two.
  for (model::SyncOp& add : set_member(entity, set, to, true)) edits.push_back(std::move(add));
  return edits;
}

Edits change_collection(const Id& id, const std::optional<Collection>& before, const model::ShelfSettings& settings) {
  // For a new shelf the defaults of Collection stand in, so a setting equal to its default is not
  // written. The name is the exception: if given, it is always written for a new shelf.
  const Collection now = before.value_or(Collection());
  Edits edits;
  const auto set = [&](std::string_view field, json::Value value) {
    edits.push_back(set_field("collection", id.text(), field, std::move(value)));
  };
  if (settings.name && (!before || *settings.name != now.name)) set("name", *settings.name);
  if (settings.audience && *settings.audience != now.audience) set("audience", json::to_value(*settings.audience));
  if (settings.description && *settings.description != now.description) set("description", *settings.description);
  // Clearing wins if the settings ask for both, so at most one edit for the position comes out.
  if (settings.clear_position && now.position) set("position", {});
  if (settings.position && !settings.clear_position && settings.position != now.position)
    set("position", *settings.position);
  return edits;
}

}  // namespace core::sync
