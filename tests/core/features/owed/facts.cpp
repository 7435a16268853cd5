/*
 * Puts the state of a computer, the service and the e-readers' folders into sorted lines of text,
 * so that two runs can be compared line by line. A run collects its facts with facts_of and may
 * add to the same set with add_service and add_files; difference then takes two such sets. They
 * build most lines as a thing, then ": " and a detail, and difference leans on that form to keep
 * its answer short.
 */
#include "tests/core/features/owed/facts.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "core/api_client/reviews.h"
#include "core/api_client/shelves.h"
#include "core/base/files.h"
#include "core/interface/reading.h"
#include "local/sample/catalog.h"

namespace player {
namespace {

using core::Id;

// Goes through the record's JSON, so a member that is added to a type is compared without a change
// here. The record has to become a JSON object.
template <class T>
void add_members(Facts& facts, const std::string& thing, const T& record) {
  const json::Value value = json::to_value(record);
  for (const auto& [name, member] : *value.object())
    if (name != "id" && !name.ends_with("_at")) facts.insert(thing + ": " + name + " " + json::encode(member));
}

}  // namespace

Facts facts_of(Computer& computer) {
  const interface::Clients& clients = *computer.operator->();
  Facts facts;
  std::map<Id, std::string> titles;
  for (const model::BookSummary& book : computer.cache().list_books()) {
    // Kept by id for the highlights further down. The reference stays valid while the map grows,
    // as a std::map does not move its entries.
    const std::string& title = titles[book.id] = book.metadata.title;
    facts.insert(title);
    add_members(facts, title, book.metadata);
    for (const std::string& shelf : book.collections) facts.insert(title + ": on " + shelf);
    facts.insert(title + ": " + book.media_type.value_or("no file") + (book.work_id ? ", matched" : ""));
    const auto reading = computer.get(clients.reading->bookReading(book.id));
    facts.insert(title + ": " + model::status_word(reading.status) + ", finished " +
                 reading.finished_at.value_or("never").substr(0, 10));
    const auto personal = computer.get(clients.reading_sessions->bookPersonal(book.id));
    facts.insert(title + ": note " + json::encode(json::Value(personal.private_note.value_or(""))));
  }
  for (const auto& column : computer.get(clients.reading->readingBoard({})))
    for (const auto& card : column.cards) {
      // Books in the library were told above; here come the works without one.
      if (card.in_library) continue;
      const auto note = computer.get(clients.reading_sessions->workReads(card.id)).personal.private_note;
      facts.insert("work " + card.title + ": " + model::status_word(card.status) + ", note " + note.value_or("none"));
    }
  for (const auto& mark : computer.cache().list_highlights({}))
    facts.insert("highlight of " + (mark.book_id ? titles[*mark.book_id] : "no book") + ", " + mark.text.substr(0, 20) +
                 ": note " + mark.note.value_or("none"));
  // Facts is a multiset, so two reads with the same dates are two lines, and a doubled read shows.
  for (const auto& read : computer.cache().all_reading_sessions())
    facts.insert("a read from " + read.started_on.value_or("?") + " to " + read.finished_on.value_or("?"));
  for (const cache::Owed& owed : computer.cache().owed()) facts.insert("still owed, " + owed.kind);
  const model::PendingSummary pending = computer.cache().pending_summary();
  if (pending.queued + pending.parked) facts.insert("an edit still here, " + pending.last_error.value_or("unsent"));
  return facts;
}

void add_service(Computer& computer, Facts& facts) {
  const auto account = computer.core.accounts.current();
  const auto credential = computer.core.session.fresh_credential(*account, {});
  // A 404 means that there is nothing to tell and adds no line; other errors reach the caller.
  const auto add = [&](const std::string& thing, const auto& request) {
    try {
      add_members(facts, thing, computer.core.api.ask(request, credential, {}).value);
    } catch (const api_client::ApiError& error) {
      if (error.status != 404) throw;
    }
  };
  for (const char* title : {"Emma", "A Study in Scarlet", "Pride and Prejudice"}) {
    const Id work = local::sample::id_of("work", title);
    add(std::string("status for others, ") + title, api_client::my_work_shelf(work));
    add(std::string("rating, ") + title, api_client::my_rating(work));
  }
}

void add_files(const fs::path& readers, Facts& facts) {
  // Matched anywhere in the path below readers, so ".sqlite" also leaves out a ".sqlite-wal".
  constexpr std::string_view not_compared[] = {"/.morvenhale/", "/.kobo-images/", "/serial", ".sqlite"};
  if (!fs::exists(readers)) return;
  for (const auto& entry : fs::recursive_directory_iterator(readers)) {
    const std::string path = entry.path().lexically_relative(readers);
    if (!entry.is_regular_file() || std::ranges::any_of(not_compared, [&](auto name) { return path.contains(name); }))
      continue;
    facts.insert("file " + path + ": " + core::hash_file(entry.path(), {}).hash.text().substr(0, 8));
  }
}

std::string difference(const Facts& wanted, const Facts& found) {
  std::string all;
  const auto tell = [&](const char* what, const Facts& here, const Facts& there) {
    Facts only;
    // Counts duplicates: three equal lines here and one there leave two in only.
    std::ranges::set_difference(here, there, std::inserter(only, only.end()));
    // If "Emma" itself is in only, "Emma: on Shelf" is skipped, as its first part is found there;
    // the bare "Emma" has no ": " and is told.
    for (const std::string& fact : only)
      if (!only.contains(fact.substr(0, fact.find(": "))) || !fact.contains(": ")) all += what + fact + "\n";
  };
  tell("    missing: ", wanted, found);
  tell("    new: ", found, wanted);
  return all;
}

}  // namespace player
