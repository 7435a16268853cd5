#include "core/features/reading/shelved_works.h"

#include <algorithm>
#include <map>
#include <utility>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/cache/text.h"
#include "core/features/reading/reading.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace features {
namespace {

using core::Id;
using model::EntityState;

// `entities` are sorted by their ids.
auto find(const cache::Cache::Entities& entities, const Id& id) {
  const auto at = std::ranges::lower_bound(entities, id, {}, &cache::Cache::Entities::value_type::first);
  return at != entities.end() && at->first == id ? at : entities.end();
}

std::optional<std::uint64_t> status_ms(const EntityState& state) {
  const auto status = state.fields.find("reading_status");
  return status == state.fields.end() ? std::nullopt : std::optional(status->second.hlc.ms);
}

}  // namespace

std::optional<Id> library_copy_of(const service::Account& account, const Id& work) {
  return standing_alone(account, work).copy;
}

bool is_shelved_only(const service::Account& account, const Id& id) {
  return !account.cache->book_entity(id) && account.cache->shelved_work(id);
}

std::optional<Id> shelve_work(service::Account& account, const core::Clock& clock, const Id& work,
                              std::optional<model::Shelf> status, const std::optional<std::string>& day,
                              const model::WorkSnapshot& about) {
  if (const auto copy = library_copy_of(account, work)) {
    if (status == model::Shelf::read)
      mark_read_on(account, clock, *copy, day);
    else
      set_reading_status(account, clock, *copy, status);
    return copy;
  }
  const auto state = account.cache->shelved_work(work);
  std::optional<std::string> finished = state ? core::sync::text_of(*state, "finished_at") : std::nullopt;
  if (day) finished = *day + "T12:00:00Z";
  std::optional<model::WorkSnapshot> snapshot;
  if (!core::trim(about.title).empty()) snapshot = core::sync::work_snapshot(about.title, about.authors);
  const std::string now = reading_time(core::utc_text(clock.unix_ms() / 1000));
  core::sync::Edits edits = core::sync::set_work_status(work, state, status, std::optional(finished), snapshot, now);
  complete(account, edits, standing(account, work), now);
  account.cache->record(std::move(edits));
  return {};
}

std::vector<ReadingEntry> reading_entries(const service::Account& account) {
  std::vector<cache::TitledBook> books = account.cache->titled_books();
  const auto fields = account.cache->reading_fields(), works = account.cache->shelved_works();
  const EntityState nothing;
  std::vector<bool> has_copy(works.size());
  std::multimap<Id, const EntityState*> copies;  // what is said of each work's
  for (const cache::TitledBook& book : books)
    if (const auto own = find(fields, book.id); book.work_id && own != fields.end())
      copies.emplace(*book.work_id, &own->second);
  std::vector<ReadingEntry> entries;
  entries.reserve(books.size() + works.size());
  for (cache::TitledBook& book : books) {
    const auto own = find(fields, book.id), work = find(works, book.work_id.value_or(Id()));
    if (work != works.end()) has_copy[work - works.begin()] = true;
    const EntityState& of_work = work == works.end() ? nothing : work->second;
    const EntityState* of_book = own == fields.end() ? &nothing : &own->second;
    EntityState together;
    if (const auto [first, last] = copies.equal_range(book.work_id.value_or(Id()));
        first != last && (std::next(first) != last || first->second != of_book)) {
      together = *of_book;
      for (auto copy = first; copy != last; ++copy) core::sync::add_copy(together, *copy->second);
      of_book = &together;
    }
    ReadingEntry& entry =
        entries.emplace_back(ReadingEntry{std::move(book.id), std::move(book.work_id), true, std::move(book.title),
                                          std::move(book.sort_title), std::move(book.authors)});
    entry.reading = core::sync::merged_reading(*of_book, of_work);
    entry.status_ms = std::max(status_ms(*of_book), status_ms(of_work));
  }
  for (std::size_t i = 0; i < works.size(); ++i) {
    const auto& [id, work] = works[i];
    model::BookReading reading = core::sync::merged_reading({}, work);
    if (has_copy[i] || !reading.status) continue;  // without a status it stands on shelves of the reader's own only
    auto about = core::sync::read_snapshot(work).value_or(model::WorkSnapshot());
    if (about.title.empty()) about.title = "Untitled";
    entries.push_back(
        {id, id, false, about.title, cache::sort_key(about.title), about.authors, std::move(reading), status_ms(work)});
  }
  return entries;
}

}  // namespace features
