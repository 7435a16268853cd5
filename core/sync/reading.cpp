/*
 * Turns the fields of a book and the entries of its reading log into models, builds the values for
 * new entries, and decides what fresh progress sets off. Incoming values pass the check functions,
 * where an empty Refusal means accepted. The read functions are lenient with a stored state: an
 * optional value they can't use is left out, while a progress or an event without a readable time
 * is dropped whole. Progress of a source stands in a field of its own, and read_reading sorts
 * these so that the newest is the one shown.
 */
#include "core/sync/reading.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/json/codec.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {

using model::Shelf;

namespace {

constexpr std::string_view progress_prefix = "reading_progress_";
constexpr std::size_t longest_progress = 4096, longest_position = 1024, longest_source = 256;  // bytes
constexpr std::size_t longest_origin = 5 + longest_source;                                     // "auto:" and a source
constexpr std::size_t longest_note = 10'000;                                                   // characters
constexpr std::uint64_t log_interval_ms = 12 * 3'600'000;

constexpr std::string_view not_utc = "must be an RFC 3339 UTC timestamp (…Z)";

std::string at_most(std::size_t limit, std::string_view unit) {
  return "at most " + std::to_string(limit) + ' ' + std::string(unit);
}

bool is_token(const json::Value& value) { return value.text() && is_field_name(*value.text()); }
bool is_id(const json::Value& value) { return value.text() && Id::parse(*value.text()); }
// NaN fails both comparisons, so it counts as out of range.
bool is_percent(double percent) { return percent >= 0 && percent <= 100; }
// The bytes are counted with the blanks around them, and a source of blanks alone is refused.
bool is_source(std::string_view source) { return source.size() <= longest_source && !trim(source).empty(); }

// Asks for a readable shape and time and no more; the limits of check_progress are not applied
// again here.
std::optional<model::ReadingProgress> read_progress(const json::Value& value) {
  model::ReadingProgress progress;
  json::Error unread;
  if (!json::from_value(value, progress, unread) || !instant_key(progress.updated_at)) return {};
  return progress;
}

// Goes from the whole to the parts: the size as encoded JSON first, then the shape, then the
// values, which can be judged once from_value has filled them in. The first mismatch is the one
// reported.
Refusal check_progress(std::string_view field, const json::Value& value) {
  if (json::encode(value).size() > longest_progress) return bad_value(field, at_most(longest_progress, "bytes"));
  model::ReadingProgress progress;
  json::Error unread;
  if (!json::from_value(value, progress, unread)) return bad_value(field, unread.message);
  // A missing furthest_percent counts as 0, which is in range.
  if (!is_percent(progress.percent) || !is_percent(progress.furthest_percent.value_or(0)))
    return bad_value(field, "percent and furthest_percent must be 0-100");
  if (!is_source(progress.source))
    return bad_value(field, "source must be 1..=" + std::to_string(longest_source) + " bytes");
  // Ties the name to the source inside, so that one source's progress can't be put under the name
  // of another.
  if (field != progress_field(progress.source)) return bad_value(field, "field name must be progress_field(source)");
  if (progress.position.value_or("").size() > longest_position)
    return bad_value(field, "position " + at_most(longest_position, "bytes"));
  // "x" is itself a valid name, so a missing scheme or source_kind passes.
  if (!is_field_name(progress.scheme.value_or("x")) || !is_field_name(progress.source_kind.value_or("x")))
    return bad_value(field, "scheme and source_kind must match [a-z][a-z0-9_]{0,63}");
  if (!instant_key(progress.updated_at)) return bad_value(field, "updated_at " + std::string(not_utc));
  return {};
}

}  // namespace

// A source other than the manual one is named by the first 16 hex digits of its BLAKE3 hash.
// Whatever characters it holds, the name is then 17 + 16 = 33 long. "manual" has letters that are
// no hex digits, so it can't coincide with a hash.
std::string progress_field(std::string_view source) {
  if (source == manual_source) return std::string(progress_prefix) + std::string(source);
  return std::string(progress_prefix) + hex(blake3(source)).substr(0, 16);
}

bool is_progress_field(std::string_view name) { return name.starts_with(progress_prefix); }

// The place of the word in the list is cast to the enum, so the two must keep the same order.
std::optional<model::Shelf> read_status(const json::Value& value) {
  const auto words = json::TypeOf<model::Shelf>::get().words;
  const auto word = std::ranges::find(words, value.text() ? std::string_view(*value.text()) : "");
  return word == words.end() ? std::nullopt : std::optional(model::Shelf(word - words.begin()));
}

model::BookReading read_reading(const model::EntityState& state) {
  std::vector<ProgressField> fields;
  for (const auto& [name, field] : state.fields) {
    if (!is_progress_field(name)) continue;
    // The stamp and the op id go along just for the sort and are dropped after it.
    if (auto progress = read_progress(field.value)) fields.push_back({std::move(*progress), field.hlc, field.op_id});
  }
  sort_newest_first(fields);
  model::BookReading reading;
  for (ProgressField& field : fields) reading.sources.push_back(std::move(field.progress));
  // A copy: the newest progress also stays in the sources.
  if (!reading.sources.empty()) reading.progress = reading.sources.front();
  reading.status = read_status(value_of(state, "reading_status"));
  reading.started_at = text_of(state, "started_at");
  reading.finished_at = text_of(state, "finished_at");
  return reading;
}

// An unusable day or a blank note is left empty without touching the other. The note comes out as
// it is stored, untrimmed.
model::BookPersonal read_personal(const json::Value& shelved_on, const json::Value& private_note) {
  model::BookPersonal personal;
  if (shelved_on.text() && is_day(*shelved_on.text())) personal.shelved_on = *shelved_on.text();
  if (private_note.text() && !trim(*private_note.text()).empty()) personal.private_note = *private_note.text();
  return personal;
}

// A missing or blank note is a success with nothing in it, one that is too long an error, so
// callers must tell the two apart. The limit applies after trimming.
std::expected<std::optional<std::string>, OpError> clean_note(const std::optional<std::string>& note) {
  const std::string_view text = note ? trim(*note) : "";
  if (text.empty()) return std::nullopt;
  if (length(text) > longest_note)
    return std::unexpected(bad_value("private_note", at_most(longest_note, "characters")));
  return std::string(text);
}

// Compares with the last logged progress of the same source, which is the first match because the
// events stand newest first. After 40 % an entry is due at 41 % or 39 % at once, but at 40.5 % not
// before twelve hours have passed.
bool is_worth_logging(const model::ReadingProgress& progress, std::span<const model::ReadingEvent> events) {
  const InstantKey key = instant_key(progress.updated_at);
  if (!key) return false;
  const auto last = std::ranges::find_if(events, [&](const model::ReadingEvent& event) {
    return event.kind == "progress" && event.source == progress.source && event.percent;
  });
  if (last == events.end()) return true;
  // The same instant again is a repeat, whatever percent it brings.
  if (instant_key(last->at) == key) return false;
  const auto before = parse_time(last->at), now = parse_time(progress.updated_at);
  if (!before || !now || std::abs(*last->percent - progress.percent) >= 1) return true;
  // The times are unsigned, so the smaller is taken from the larger: the progress may be older
  // than the event.
  return std::max(*before, *now) - std::min(*before, *now) >= log_interval_ms;
}

AutoAction auto_action(const model::EntityState& book, bool is_automatic, const model::ReadingProgress& progress,
                       bool marks_finished_read) {
  const auto at = parse_time(progress.updated_at);
  if (!at) return {};
  const auto field = book.fields.find("reading_status");
  // A status set in the same millisecond as the progress does not count as later.
  if (field != book.fields.end() && field->second.hlc.ms > *at && !is_automatic) return {};

  const json::Value& value = value_of(book, "reading_status");
  const auto status = read_status(value);
  const bool is_unread = value.is_null() || status == Shelf::want_to_read;
  // A word that read_status doesn't know is neither unread nor reading, so it stays untouched.
  if (!is_unread && status != Shelf::reading) return {};
  if (progress.reached_end && marks_finished_read) return {Shelf::read};
  AutoAction action;
  // Without marks_finished_read the end becomes a question to the user, and an unread book moves
  // to reading meanwhile.
  action.asks_to_mark_read = progress.reached_end;
  // Exact progress of 0 % does not begin a book; approximate progress does, even at 0.
  if (is_unread && (progress.reached_end || progress.approximate || progress.percent > 0))
    action.status = Shelf::reading;
  return action;
}

std::string auto_origin(std::string_view source) { return "auto:" + std::string(source); }

json::Value progress_event(const model::Id& book, const model::ReadingProgress& progress) {
  return json::Value::Object{{"book_id", book.text()},      {"at", progress.updated_at},
                             {"kind", "progress"},          {"source", progress.source},
                             {"percent", progress.percent}, {"approximate", progress.approximate}};
}

// The kind follows from the status: want_to_read, or none, gives "status_change". Percent and
// origin are left out when missing, whereas the status key is there in any case.
json::Value status_event(const model::Id& book, std::optional<Shelf> status, std::string_view at,
                         std::string_view source, std::optional<double> percent,
                         const std::optional<std::string>& origin) {
  const char* const kind = status == Shelf::read ? "finished" : status == Shelf::reading ? "started" : "status_change";
  json::Value::Object event{
      {"book_id", book.text()}, {"at", at}, {"kind", kind}, {"source", source}, {"status", status}};
  if (percent) event["percent"] = *percent;
  if (origin) event["origin"] = *origin;
  return event;
}

// Without a book, a readable time, a kind and a source there is no event. A percent out of range
// merely falls away, and a missing approximate reads as false.
std::optional<model::ReadingEvent> read_event(std::string_view id, const model::EntityState& state) {
  const auto book = text_of(state, "book_id"), at = text_of(state, "at"), kind = text_of(state, "kind"),
             source = text_of(state, "source");
  if (!state.created || state.deleted || !book || !at || !instant_key(*at) || !kind || !source) return {};
  model::ReadingEvent event{std::string(id), *book, *at, *kind, *source};
  const auto percent = value_of(state, "percent").number();
  if (percent && is_percent(*percent)) event.percent = percent;
  const bool* approximate = value_of(state, "approximate").boolean();
  event.approximate = approximate && *approximate;
  event.status = read_status(value_of(state, "status"));
  event.origin = text_of(state, "origin");
  return event;
}

bool is_reading_field(std::string_view field) {
  constexpr std::string_view fields[] = {"reading_status", "started_at",   "finished_at", "shelved_on",
                                         "edition",        "read_edition", "private_note"};
  return std::ranges::find(fields, field) != std::end(fields) || is_progress_field(field);
}

// Null is accepted for all of these fields. A field that isn't one of reading passes here
// unjudged.
Refusal check_reading_field(std::string_view field, const json::Value& value) {
  const std::string* text = value.text();
  if (value.is_null() || !is_reading_field(field)) return {};
  if (is_progress_field(field)) return check_progress(field, value);
  // Asks for the form of a word, not for a known one, so a status can be stored in which
  // read_status finds none.
  if (field == "reading_status" && !is_token(value)) return bad_value(field, "must be a status token or null");
  if (field == "started_at" || field == "finished_at") {
    if (!text) return bad_value(field, "must be an RFC 3339 timestamp or null");
    // A time of any zone will do here, unlike in the updated_at of progress.
    if (!has_time_form(*text)) return bad_value(field, "must be an RFC 3339 timestamp");
  }
  if ((field == "edition" || field == "read_edition") && !is_id(value))
    return bad_value(field, "must be a catalog edition id (UUID) or null");
  if (field == "shelved_on" && (!text || !is_day(*text)))
    return bad_value(field, "must be a day YYYY-MM-DD (1000-9999) or null");
  if (field == "private_note") {
    if (!text) return bad_value(field, "must be a string or null");
    if (length(*text) > longest_note) return bad_value(field, at_most(longest_note, "characters"));
  }
  return {};
}

// The order matters: the kind must be known to be text before the check of the percent
// dereferences it.
Refusal check_new_reading_event(const json::Value& value) {
  if (!value.object()) return bad_value("value", "reading_event create value must be an object");
  const json::Value &at = value["at"], &source = value["source"], &percent = value["percent"];
  const json::Value &status = value["status"], &origin = value["origin"];
  if (!is_id(value["book_id"])) return bad_value("book_id", "must be a book UUID");
  if (!at.text() || !instant_key(*at.text())) return bad_value("at", not_utc);
  if (!is_token(value["kind"])) return bad_value("kind", "must match [a-z][a-z0-9_]{0,63}");
  if (!source.text() || !is_source(*source.text()))
    return bad_value("source", "must be 1..=" + std::to_string(longest_source) + " bytes");
  // A percent that is no number becomes -1 and so falls out of the range.
  if (percent.is_null() ? *value["kind"].text() == "progress" : !is_percent(percent.number().value_or(-1)))
    return bad_value("percent", "must be 0-100 (required for progress)");
  if (!value["approximate"].is_null() && !value["approximate"].boolean())
    return bad_value("approximate", "must be a boolean");
  if (!status.is_null() && !is_token(status)) return bad_value("status", "must be a status token or null");
  if (!origin.is_null() && (!origin.text() || origin.text()->size() > longest_origin))
    return bad_value("origin", "must be a short string or null");
  return {};
}

}  // namespace core::sync
