#include "core/sync/shelved.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

using model::EntityState;

constexpr std::size_t longest_title = 512;  // bytes of a title or an author
constexpr std::size_t most_authors = 16;
constexpr std::size_t longest_snapshot = 4096;  // bytes as JSON, that the service takes

// The one that was written last.
const model::FieldState* newest(const EntityState& book, const EntityState& work, const std::string& field) {
  const auto of_book = book.fields.find(field), of_work = work.fields.find(field);
  if (of_work == work.fields.end()) return of_book == book.fields.end() ? nullptr : &of_book->second;
  if (of_book == book.fields.end() || is_newer(of_work->second, of_book->second)) return &of_work->second;
  return &of_book->second;
}

json::Value newest_value(const EntityState& book, const EntityState& work, const std::string& field) {
  const model::FieldState* found = newest(book, work, field);
  return found ? found->value : json::Value();
}

}  // namespace

model::WorkSnapshot work_snapshot(std::string_view title, const std::vector<std::string>& authors) {
  model::WorkSnapshot snapshot{std::string(cut_bytes(trim(title), longest_title))};
  for (const std::string& author : authors) {
    const std::string_view name = cut_bytes(trim(author), longest_title);
    if (!name.empty() && snapshot.authors.size() < most_authors) snapshot.authors.emplace_back(name);
  }
  while (!snapshot.authors.empty() && json::encode(snapshot).size() > longest_snapshot) snapshot.authors.pop_back();
  return snapshot;
}

std::optional<model::WorkSnapshot> read_snapshot(const EntityState& work) {
  model::WorkSnapshot snapshot;
  json::Error unread;
  return json::from_value(value_of(work, "work"), snapshot, unread) ? std::optional(snapshot) : std::nullopt;
}

void add_copy(EntityState& copies, const EntityState& copy) {
  const auto take = [&](const std::string& field) {
    const auto said = copy.fields.find(field);
    if (said == copy.fields.end())
      copies.fields.erase(field);
    else
      copies.fields.insert_or_assign(field, said->second);
  };
  if (work_says_status(copies, copy))
    for (const char* const field : {"reading_status", "started_at", "finished_at"}) take(field);
  for (const char* const field : {"private_note", "shelved_on", "edition", "read_edition"})
    if (const auto said = copy.fields.find(field);
        said != copy.fields.end() && newest(copies, copy, field) == &said->second)
      take(field);
}

std::vector<std::string> merged_collections(const EntityState& book, const EntityState& work) {
  std::vector<std::string> merged = members(book, "collections");
  for (std::string& name : members(work, "collections")) {
    if (std::ranges::find(merged, name) == merged.end()) merged.push_back(std::move(name));
  }
  return merged;
}

bool work_says_status(const EntityState& book, const EntityState& work) {
  const auto of_work = work.fields.find("reading_status");
  return of_work != work.fields.end() && newest(book, work, "reading_status") == &of_work->second;
}

model::BookReading merged_reading(const EntityState& book, const EntityState& work) {
  model::BookReading reading = read_reading(book);
  if (!work_says_status(book, work)) return reading;
  model::BookReading newer = read_reading(work);
  reading.status = std::move(newer.status);
  reading.started_at = std::move(newer.started_at);
  reading.finished_at = std::move(newer.finished_at);
  return reading;
}

model::BookPersonal merged_personal(const EntityState& book, const EntityState& work) {
  return read_personal(newest_value(book, work, "shelved_on"), newest_value(book, work, "private_note"));
}

std::optional<std::string> merged_edition(const EntityState& book, const EntityState& work, std::string_view field) {
  const json::Value value = newest_value(book, work, std::string(field));
  return value.text() ? std::optional(*value.text()) : std::nullopt;
}

Refusal check_shelved_work_field(std::string_view field, const json::Value& value) {
  if (field != "work") return check_reading_field(field, value);
  model::WorkSnapshot work;
  json::Error unread;
  if (!json::from_value(value, work, unread)) return bad_value(field, unread.message);
  const std::string limit = std::to_string(longest_title) + " bytes";
  if (work.title.size() > longest_title || trim(work.title).empty())
    return bad_value(field, "title must be 1..=" + limit);
  const auto is_long = [](const std::string& author) { return author.size() > longest_title; };
  if (work.authors.size() > most_authors || std::ranges::any_of(work.authors, is_long))
    return bad_value(field, "at most " + std::to_string(most_authors) + " authors of at most " + limit);
  return {};
}

}  // namespace core::sync
