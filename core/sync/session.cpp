#include "core/sync/session.h"

#include <algorithm>

#include "core/base/time.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

constexpr std::size_t largest_session = 2048;  // bytes as JSON

std::optional<model::Id> id_of(const model::EntityState& state, std::string_view field) {
  const model::Id id = model::Id::parse(text_of(state, field).value_or(""));
  return id ? std::optional(id) : std::nullopt;
}

std::optional<std::string> day_of(const model::EntityState& state, std::string_view field) {
  const auto day = text_of(state, field);
  return day && is_day(*day) ? day : std::nullopt;
}

// The day that a time begins with.
std::optional<std::string> day_at(const std::optional<std::string>& time) {
  const std::string day = time.value_or("").substr(0, 10);
  return is_day(day) ? std::optional(day) : std::nullopt;
}

std::string noon_of(const std::string& day) { return day + "T12:00:00Z"; }

}  // namespace

std::optional<model::ReadingSession> read_session(const model::Id& id, const model::EntityState& state) {
  const auto work = id_of(state, "work_id");
  const auto source = text_of(state, "source");
  if (!state.created || state.deleted || !work || !source || !is_field_name(*source)) return {};
  return model::ReadingSession{id,
                               *work,
                               *source,
                               id_of(state, "book_id"),
                               day_of(state, "started_on"),
                               day_of(state, "finished_on"),
                               id_of(state, "edition")};
}

model::SyncOp create_session(const model::ReadingSession& session) {
  const auto text = [](const std::optional<model::Id>& id) { return id ? json::Value(id->text()) : json::Value(); };
  return create("reading_session", session.id.text(),
                json::Value::Object{{"work_id", session.work_id.text()},
                                    {"book_id", text(session.book_id)},
                                    {"started_on", session.started_on},
                                    {"finished_on", session.finished_on},
                                    {"edition", text(session.edition)},
                                    {"source", session.source}});
}

std::vector<model::WorkRead> reads(std::vector<model::ReadingSession> sessions, const model::BookReading& reading) {
  sort_sessions(sessions);
  std::vector<model::WorkRead> reads;
  for (model::ReadingSession& session : sessions)
    reads.push_back({std::move(session.id), std::move(session.started_on), std::move(session.finished_on)});

  const auto finished = day_at(reading.finished_at);
  if (reading.status != "read" || !finished) return reads;
  if (std::ranges::find(reads, finished, &model::WorkRead::finished_on) != reads.end()) return reads;
  auto started = day_at(reading.started_at);
  if (started > finished) started.reset();
  const auto later = std::ranges::find_if(reads, [&](const auto& read) { return read.finished_on < finished; });
  reads.insert(later, {{}, started, finished});
  return reads;
}

std::vector<model::SyncOp> after_adding(const model::ReadingSession& session, const model::BookReading& reading,
                                        const std::optional<std::string>& read_edition, std::string_view entity,
                                        std::string_view id) {
  std::vector<model::SyncOp> edits;
  if (!reading.status || reading.status == "want_to_read")
    edits.push_back(set_field(entity, id, "reading_status", "read"));
  if (session.finished_on > day_at(reading.finished_at)) {
    edits.push_back(set_field(entity, id, "finished_at", noon_of(*session.finished_on)));
    if (session.edition && session.edition->text() != read_edition)
      edits.push_back(set_field(entity, id, "read_edition", session.edition->text()));
  }
  return edits;
}

std::vector<model::SyncOp> after_removing(const model::ReadingSession& session, const model::BookReading& reading,
                                          const std::vector<model::ReadingSession>& sessions, std::string_view entity,
                                          std::string_view id) {
  const auto finished = day_at(reading.finished_at);
  if (!finished || session.finished_on != finished) return {};
  std::optional<std::string> latest;
  for (const model::ReadingSession& other : sessions)
    if (other.id != session.id) latest = std::max(latest, other.finished_on);
  if (!latest || latest == finished) return {};
  return {set_field(entity, id, "finished_at", noon_of(*latest))};
}

Refusal check_new_reading_session(const json::Value& value) {
  if (json::encode(value).size() > largest_session) return too_large(largest_session);
  if (!value.object()) return bad_value("value", "must be an object");
  const auto is_id = [&](std::string_view key) { return value[key].text() && Id::is_canonical(*value[key].text()); };
  if (!is_id("work_id")) return bad_value("work_id", "must be a UUID");
  for (const std::string_view key : {"book_id", "edition"})
    if (!value[key].is_null() && !is_id(key)) return bad_value(key, "must be a UUID or null");
  const std::string* source = value["source"].text();
  if (!source || !is_field_name(*source)) return bad_value("source", "must be a token [a-z][a-z0-9_]{0,63}");
  for (const std::string_view key : {"started_on", "finished_on"}) {
    const std::string* day = value[key].text();
    if (!value[key].is_null() && (!day || !is_day(*day)))
      return bad_value(key, "must be a day YYYY-MM-DD (1000-9999) or null");
  }
  const std::string *started = value["started_on"].text(), *finished = value["finished_on"].text();
  if (started && finished && *finished < *started) return bad_value("finished_on", "must not be before started_on");
  return {};
}

}  // namespace core::sync
