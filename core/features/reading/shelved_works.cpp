/*
 * Puts a work on a reading shelf and builds the lists of what the reader reads. A status goes to
 * the copy of the work if there is one, else to an entity of the work itself. The lists have to
 * bring both together again: `reading_entries` groups what copies, shelved works and hidden books
 * say by their work, and lets an entry show the reading of its whole work. `reading_works` then
 * narrows that list to one entry for each work. The lists only read from the cache, while
 * `shelve_work` records edits in it.
 */
#include "core/features/reading/shelved_works.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/cache/text.h"
#include "core/features/reading/reading.h"
#include "core/model/library/texts.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace features {
namespace {

using core::Id;
using model::EntityState;

// `entities` are sorted by their ids. Null for one that is not among them.
const EntityState* find(const cache::Cache::Entities& entities, const Id& id) {
  // The search gives the first id that is not smaller, which can be another one: among 1, 3 and 5,
  // looking for 4 ends at 5. So the id is compared again.
  const auto at = std::ranges::lower_bound(entities, id, {}, &cache::Cache::Entities::value_type::first);
  return at != entities.end() && at->first == id ? &at->second : nullptr;
}

// A status that came from the service gives no time, just as a missing one, so that it does not
// pass for a choice of the reader.
std::optional<std::uint64_t> status_ms(const EntityState& state) {
  const auto status = state.fields.find("reading_status");
  if (status == state.fields.end() || core::sync::is_from_service(status->second)) return {};
  return status->second.hlc.ms;
}

}  // namespace

bool is_shelved_only(const service::Account& account, const Id& id) {
  return !account.cache->book_entity(id) && account.cache->shelved_work(id);
}

std::optional<Id> shelve_work(service::Account& account, const core::Clock& clock, const Id& work,
                              std::optional<model::Shelf> status, const std::optional<std::string>& day,
                              const model::WorkSnapshot& about) {
  // Taken before any edit, since `complete` below needs what was said until now.
  const core::sync::Standing before = standing(account, work);
  // With a copy the status belongs to the book, and nothing is written to the work here. `day`
  // counts for "read" only.
  if (const auto& copy = before.copy) {
    if (status == model::Shelf::read)
      mark_read_on(account, clock, *copy, day);
    else
      set_reading_status(account, clock, *copy, status);
    return copy;
  }
  const auto state = before.said.fields.empty() ? std::nullopt : std::optional(before.said);
  // A day such as 2024-03-05 becomes 2024-03-05T12:00:00Z. Noon keeps it the same day in time
  // zones less than twelve hours away from UTC.
  const auto finished = day.transform([](const std::string& known) { return known + "T12:00:00Z"; });
  std::optional<model::WorkSnapshot> snapshot;
  // A blank title gives no snapshot, rather than one that names nothing.
  if (!core::trim(about.title).empty()) snapshot = core::sync::work_snapshot(about.title, about.authors);
  const std::string now = reading_time(core::utc_text(clock.unix_ms() / 1000));
  core::sync::Edits edits = core::sync::set_work_status(work, state, status, std::optional(finished), snapshot, now);
  complete(account, edits, before, now);
  account.cache->record(std::move(edits));
  return {};
}

std::vector<ReadingEntry> reading_entries(const service::Account& account, std::optional<ReadingPart> wanted) {
  std::vector<model::BookSummary> hidden_books = account.cache->hidden_books();
  std::map<Id, core::sync::Standing> leaving;  // works, and what their hidden copies say is among it
  for (model::BookSummary& book : hidden_books) {
    // From here on each hidden book has a work id, which the loops below rely on when they
    // dereference it.
    if (!book.work_id) book.work_id = work_left_by(book.id);
    leaving.emplace(*book.work_id, standing(account, *book.work_id, {&book.id, 1}));
  }
  cache::Cache::Part part;
  if (wanted) {
    std::vector<Id> left;
    for (const auto& [work, standing] : leaving) left.push_back(work);
    part = account.cache->reading_part(wanted->shelf, wanted->year, std::move(left));
  }

  // `said_of_books` runs parallel to `books`, with null for a book without fields. Its pointers
  // and those in `said` lead into `fields` and `works`, so both must stay unchanged until the
  // entries are made.
  std::vector<cache::TitledBook> books = account.cache->titled_books(part);
  const auto fields = account.cache->reading_fields(part), works = account.cache->shelved_works(part);
  std::vector<const EntityState*> said_of_books;
  std::multimap<Id, const EntityState*> said;  // of each work, to its copies and itself
  for (const cache::TitledBook& book : books) {
    const EntityState* const own = said_of_books.emplace_back(find(fields, book.id));
    if (book.work_id && own) said.emplace(*book.work_id, own);
  }
  for (const auto& [id, work] : works) said.emplace(id, &work);

  const auto stored = wanted ? std::unordered_set<Id>() : account.cache->sessions();  // of a part, few are looked for
  const core::sync::IsStored is_stored = [&](const Id& session) {
    return wanted ? account.cache->is_session(session) : stored.contains(session);
  };
  std::vector<ReadingEntry> entries;
  entries.reserve(books.size() + works.size());
  const auto add = [&](ReadingEntry entry, const EntityState* own) {
    // Read before `own` may be turned to the merged state, because afterwards the time of this
    // copy could not be told from that of the work.
    if (own) entry.own_status_ms = status_ms(*own);
    EntityState together;
    const auto [first, last] = said.equal_range(entry.work_id.value_or(Id()));
    const auto hidden = leaving.find(entry.work_id.value_or(Id()));
    // Merging is skipped if the entry's own state is all there is. A single copy without a shelved
    // work finds just itself in the range; a second copy, a shelved work or a hidden copy makes
    // the states come together.
    if (hidden != leaving.end() || (first != last && (std::next(first) != last || first->second != own))) {
      const bool has_several = hidden != leaving.end() || std::next(first) != last;
      const auto hear = [&](EntityState state) {
        if (has_several) core::sync::forget_spent(state, is_stored);
        return state;
      };
      if (own) together = hear(*own);
      for (auto one = first; one != last; ++one) {
        const EntityState heard = hear(*one->second);
        if (auto read = core::sync::told_read(heard, *entry.work_id, {})) entry.told.push_back(*std::move(read));
        core::sync::add_said(together, heard);
      }
      if (hidden != leaving.end()) {
        core::sync::add_said(together, hidden->second.said);
        std::ranges::copy(hidden->second.told, std::back_inserter(entry.told));
      }
      // The reading and `status_ms` below now speak for the whole work.
      own = &together;
    }
    if (own) entry.reading = core::sync::read_reading(*own), entry.status_ms = status_ms(*own);
    // A book of the library is listed even when nothing is known of its reading; a work without a
    // copy needs a status.
    if (entry.in_library || entry.reading.status) entries.push_back(std::move(entry));
  };
  std::set<Id> owned;
  auto own = said_of_books.begin();
  for (cache::TitledBook& book : books) {
    if (book.work_id) owned.insert(*book.work_id);
    add({std::move(book.id), std::move(book.work_id), true, std::move(book.title), std::move(book.sort_title),
         std::move(book.authors)},
        *own++);
  }
  // Without a status a work stands on shelves of the reader's own only.
  const auto add_work = [&](const Id& id, model::WorkSnapshot about) {
    // Works with a copy in the library are in `owned` already, and so is one that was added a
    // moment ago. A work with both a hidden book and a shelved entity therefore appears once, with
    // the title of the hidden book, as those come first.
    if (!owned.insert(id).second) return;
    if (about.title.empty()) about.title = "Untitled";
    // No state is passed as its own: what the work says is found through `said` and `leaving`.
    add({id, id, false, about.title, cache::sort_key(about.title), std::move(about.authors)}, nullptr);
  };
  for (const model::BookSummary& book : hidden_books)
    add_work(*book.work_id, {book.metadata.title, model::author_names(book.metadata)});
  for (const auto& [id, work] : works) add_work(id, core::sync::read_snapshot(work).value_or(model::WorkSnapshot()));
  return entries;
}

std::vector<ReadingEntry> reading_works(const service::Account& account, std::optional<ReadingPart> part) {
  // Pairs compare the time of the progress first and the copy's own status second. An empty
  // optional is less than any value, so a copy with a known time wins over one without.
  const auto last_read = [](const ReadingEntry& copy) {
    const auto& place = copy.reading.progress;
    return std::pair(place ? core::parse_time(place->updated_at) : std::nullopt, copy.own_status_ms);
  };
  std::vector<ReadingEntry> works = reading_entries(account, part);
  std::map<Id, ReadingEntry*> known;
  for (ReadingEntry& entry : works) {
    if (!entry.work_id) continue;
    const auto [first, is_new] = known.emplace(*entry.work_id, &entry);
    if (is_new) continue;
    // The swap puts the copy that was read last where the work first appeared. With copies at
    // places 2 and 7, the later read one at 7 moves to 2, and place 7 is emptied.
    if (last_read(entry) > last_read(*first->second)) std::swap(entry, *first->second);
    entry.id = Id();  // its work has a place already
  }
  // Erased only now, because `known` points into the vector during the loop.
  std::erase_if(works, [](const ReadingEntry& entry) { return !entry.id; });
  return works;
}

}  // namespace features
