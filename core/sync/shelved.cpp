/*
 * Handles works that are on shelves, with or without a copy in the library. It cuts a title and
 * authors to a snapshot that fits the limits, merges what was said of a work in several entities,
 * and checks the fields that clients write to a work. The merge goes by the stamps of the fields,
 * except that the reading times mostly follow the status.
 */
#include "core/sync/shelved.h"

#include <algorithm>
#include <iterator>

#include "core/base/text.h"
#include "core/sync/edits.h"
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
// The other limits don't ensure this one: 16 authors of 512 bytes are 8192 bytes already. So
// work_snapshot drops authors from the end until the JSON fits.
constexpr std::size_t longest_snapshot = 4096;  // bytes as JSON, that the service takes

}  // namespace

model::WorkSnapshot work_snapshot(std::string_view title, const std::vector<std::string>& authors) {
  model::WorkSnapshot snapshot{std::string(cut_bytes(trim(title), longest_title))};
  for (const std::string& author : authors) {
    const std::string_view name = cut_bytes(trim(author), longest_title);
    // Blank names are skipped before they are counted, so they take no place among the 16.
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

bool says_later(const EntityState& one, const EntityState& other, const std::string& field) {
  const auto said = one.fields.find(field), known = other.fields.find(field);
  // A field that one lacks is never later; one that just the other lacks always is. The stamps are
  // compared when both have it.
  return said != one.fields.end() && (known == other.fields.end() || is_newer(said->second, known->second));
}

void add_said(EntityState& all, const EntityState& other) {
  // Decided before the loop, which replaces the status in all and would change the answer for the
  // times after it.
  const bool is_status_later = says_later(other, all, "reading_status");  // the times come with it
  // But who begins a work anew, or wishes to, frees its finish. So they had not heard of one that is later.
  const bool is_to_be_read = is_to_read(read_status(value_of(is_status_later ? other : all, "reading_status")));
  for (const std::string field : said_of_works) {
    // If the later status is to read, finished_at goes by its own stamp instead of following the
    // status.
    const bool is_of_status =
        field == "reading_status" || field == "started_at" || (field == "finished_at" && !is_to_be_read);
    if (is_of_status ? !is_status_later : !says_later(other, all, field)) continue;
    // Erased even if other has no such field: a later status without started_at takes the old
    // start away. Also, insert would not overwrite.
    all.fields.erase(field);
    if (const auto said = other.fields.find(field); said != other.fields.end()) all.fields.insert(*said);
  }
}

std::vector<std::string> merged_collections(const EntityState& book, const EntityState& work) {
  std::vector<std::string> merged;
  // set_union needs both lists sorted, as members gives them; a collection in both comes out once.
  std::ranges::set_union(members(book, "collections"), members(work, "collections"), std::back_inserter(merged));
  return merged;
}

Refusal check_shelved_work_field(std::string_view field, const json::Value& value) {
  if (field != "work") return check_reading_field(field, value);
  model::WorkSnapshot work;
  json::Error unread;
  if (!json::from_value(value, work, unread)) return bad_value(field, unread.message);
  const std::string limit = std::to_string(longest_title) + " bytes";
  // The size counts surrounding blanks, but a title of blanks alone is refused.
  if (work.title.size() > longest_title || trim(work.title).empty())
    return bad_value(field, "title must be 1..=" + limit);
  const auto is_long = [](const std::string& author) { return author.size() > longest_title; };
  if (work.authors.size() > most_authors || std::ranges::any_of(work.authors, is_long))
    return bad_value(field, "at most " + std::to_string(most_authors) + " authors of at most " + limit);
  return {};
}

}  // namespace core::sync
