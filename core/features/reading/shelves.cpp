/*
 * Keeps the reader's own shelves, which are names in a set on books and works, with an optional
 * entity for settings such as audience and description. `custom_shelves` joins both sources by
 * name, and the other functions look shelves up through it. Changes are gathered as edits from the
 * state in the cache and handed over in a single `record` at the end, so a check that throws
 * before it leaves nothing half done. Several functions then read the cache again to give back the
 * result. The client class at the end passes calls from the interface on to these functions.
 */
#include "core/features/reading/shelves.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/features/invalid.h"
#include "core/features/library/library.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/interface/shelves.h"
#include "core/sync/edits.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace features {

using core::Id;
using core::sync::Edits;
using model::EntityState;
using model::MyShelf;
using model::MyShelfWork;
using model::ShelfSettings;
using Names = std::vector<std::string>;

namespace {

constexpr std::string_view shelves_of = "collections";  // the set with the names of a book's or a work's shelves

// Gives the name in its cleaned form, which may differ from what was typed, so callers must go on
// with the result. A refusal is thrown for `field`, which lets the caller name the input that it
// came from.
std::string checked_name(std::string_view name, const char* field = "name") {
  auto cleaned = core::sync::clean_element(name);
  if (!cleaned) throw invalid(field, std::move(cleaned.error().message));
  return *std::move(cleaned);
}

void check_description(const std::optional<std::string>& description) {
  // The check gives a value when it objects. No description at all is fine.
  if (description && core::sync::check_collection_field("description", *description))
    throw invalid("description", "Keep the description under 2000 characters, on plain lines.");
}

// By their ids. Two devices can have made the same shelf.
std::vector<MyShelf> stored_shelves(const service::Account& account) {
  std::vector<MyShelf> stored;
  for (const auto& [id, state] : account.cache->collection_entities()) {
    // An entity that cannot be read as a shelf, or has no name, is passed over, so callers can
    // rely on a name here.
    if (auto shelf = core::sync::read_collection(id, state); shelf && !shelf->name.empty())
      stored.push_back(std::move(*shelf));
  }
  return stored;
}

// Searches the joined list, so a shelf that only books or works name is found too. The name must
// match exactly. Callers also use the failure as their test that the shelf exists.
MyShelf shelf_named(const service::Account& account, std::string_view name) {
  for (MyShelf& shelf : custom_shelves(account)) {
    if (shelf.name == name) return std::move(shelf);
  }
  throw core::Failure(core::ErrorCategory::not_found, "That shelf doesn't exist.");
}

// Runs `change` on each book and work that stands on the shelf.
template <class Change>
void for_members(const service::Account& account, std::string_view shelf, const Change& change) {
  // Books are looked up by shelf, while shelved works are all gone through. A work stands on the
  // shelf if its set still has an observed entry for the name.
  for (const Id& book : account.cache->books_on_shelf(shelf))
    change({"book", book, account.cache->entity_state(book.text())});
  for (const auto& [id, state] : account.cache->shelved_works()) {
    if (!core::sync::observed(state, shelves_of, shelf).empty()) change({"shelved_work", id, state});
  }
}

void append(Edits& all, Edits edits) { std::ranges::move(edits, std::back_inserter(all)); }

// Both forms only make edits and leave the recording to the caller. This one writes to the entity
// of a copy, the other to that of the work, starting from an empty state if the work has none yet.
Edits set_on_shelf(const service::Account& account, const model::BookSummary& copy, std::string_view shelf,
                   bool present) {
  const EntityState book = account.cache->entity_state(copy.id.text());
  return core::sync::set_member({"book", copy.id, book}, shelves_of, shelf, present);
}
Edits set_on_shelf(const service::Account& account, const Id& work, std::string_view shelf, bool present) {
  const EntityState shelved = account.cache->shelved_work(work).value_or(EntityState());
  return core::sync::set_member({"shelved_work", work, shelved}, shelves_of, shelf, present);
}

}  // namespace

std::vector<MyShelf> custom_shelves(const service::Account& account) {
  std::map<std::string, MyShelf> shelves;
  for (const MyShelf& stored : stored_shelves(account)) {
    // The first entity of a name gives the settings, and later ones can only raise the audience.
    // The map also has the names in order.
    MyShelf& shelf = shelves.try_emplace(stored.name, stored).first->second;
    shelf.audience = std::max(shelf.audience, stored.audience);  // whoever sees one of them sees the shelf
  }
  for (const auto& [name, count] : account.cache->shelf_counts()) {
    // Adds a shelf for a name without an entity; such a shelf has no id. Shelves with an entity
    // that nothing stands on keep the count they were read with.
    MyShelf& shelf = shelves[name];
    shelf.name = name;
    shelf.count = count;
  }

  std::vector<MyShelf> list;
  for (auto& [name, shelf] : shelves) list.push_back(std::move(shelf));
  // The sort is stable, so shelves with an equal order stay sorted by name, as they left the map.
  std::ranges::stable_sort(list, {},
                           [](const MyShelf& shelf) { return core::sync::shelf_order(shelf.position, shelf.name); });
  return list;
}

MyShelf create_custom_shelf(service::Account& account, const core::Clock& clock, std::string_view name,
                            std::optional<model::Audience> audience, std::optional<std::string> description) {
  const std::string checked = checked_name(name);
  check_description(description);
  // Compares the cleaned name, as that is the one to be stored. Names without an entity count as
  // taken as well.
  if (std::ranges::count(custom_shelves(account), checked, &MyShelf::name))
    throw invalid("name", "You already have a shelf with that name.");
  account.cache->record(
      core::sync::change_collection(Id::at(clock.unix_ms()), {}, {checked, audience, std::move(description)}));
  // Read back from the cache, so the caller gets the shelf as any later list shows it.
  return shelf_named(account, checked);
}

MyShelf update_custom_shelf(service::Account& account, const core::Clock& clock, std::string_view name,
                            ShelfSettings settings) {
  // From here on `settings.name` has a value. The present name is taken over without a check, so a
  // shelf whose name the rules would now refuse can still get other settings.
  settings.name = settings.name ? checked_name(*settings.name) : std::string(name);
  check_description(settings.description);
  // What few could see is not shown to more because its shelf becomes one with another.
  model::Audience audience = shelf_named(account, name).audience;
  // Without a new name the loop meets just the shelf itself, and the audience stays. It is only a
  // default: an audience given in the settings wins.
  for (const MyShelf& other : custom_shelves(account))
    if (other.name == settings.name) audience = std::min(audience, other.audience);
  if (!settings.audience) settings.audience = audience;

  // One entity goes on: that of the new name, if there is such a shelf. Any other would bring back the old name, or
  // keep showing the shelf to those who may no longer see it.
  Edits edits;
  std::vector<MyShelf> stored = stored_shelves(account);
  std::erase_if(stored, [&](const MyShelf& shelf) { return shelf.name != name && shelf.name != settings.name; });
  // Entities of the new name move to the front and the first one is kept. If the old name has a1
  // and a2 and the new one has b1, the order is b1, a1, a2: b1 goes on, and a1 and a2 are deleted.
  // If the new name has none, a1 goes on under it.
  std::ranges::stable_partition(stored, [&](const MyShelf& shelf) { return shelf.name == settings.name; });
  for (std::size_t i = 1; i < stored.size(); ++i)
    edits.push_back(core::sync::delete_entity("collection", stored[i].id->text()));
  // A shelf that existed by name only gets its first entity here, with an id made from the clock.
  const auto kept = stored.empty() ? std::nullopt : std::optional(stored.front());
  append(edits, core::sync::change_collection(kept ? *kept->id : Id::at(clock.unix_ms()), kept, settings));
  // The books follow: the service must never have them on a shelf that more people see.
  if (settings.name != name) {
    // The cache has not been changed yet, so the members are still found under the old name.
    for_members(account, name, [&](const core::sync::Entity& member) {
      append(edits, core::sync::rename_member(member, shelves_of, name, *settings.name));
    });
  }
  account.cache->record(std::move(edits));
  return shelf_named(account, *settings.name);
}

std::uint32_t delete_custom_shelf(service::Account& account, std::string_view name) {
  // Called for its failure only: an unknown name must not pass for an empty shelf.
  shelf_named(account, name);
  Edits edits;
  for_members(account, name, [&](const core::sync::Entity& member) {
    append(edits, core::sync::set_member(member, shelves_of, name, false));
  });
  // Counted before the deletions of the shelf's own entities join the list, as those are not
  // members.
  const auto count = static_cast<std::uint32_t>(edits.size());
  for (const MyShelf& shelf : stored_shelves(account)) {
    // Every entity of the name has to go, since one left over would keep the shelf in the list.
    if (shelf.name == name) edits.push_back(core::sync::delete_entity("collection", shelf.id->text()));
  }
  account.cache->record(std::move(edits));
  return count;
}

std::vector<MyShelfWork> custom_shelf_works(const service::Account& account, std::string_view name) {
  std::vector<MyShelfWork> works;
  for (const auto& [id, state] : account.cache->shelved_works()) {
    // A work with a copy is left out here even if its own entity names the shelf.
    if (core::sync::observed(state, shelves_of, name).empty() || standing(account, id).copy) continue;
    const model::WorkSnapshot about = core::sync::read_snapshot(state).value_or(model::WorkSnapshot());
    works.push_back({id, about.title.empty() ? "Untitled" : about.title, about.authors,
                     core::sync::read_reading(state).status, core::sync::members(state, shelves_of)});
  }
  // The id decides between equal titles, so the order does not change from call to call.
  std::ranges::sort(works, {},
                    [](const MyShelfWork& work) { return std::pair(core::folded(work.title), work.work_id); });
  return works;
}

// With copies, the shelves are those of all copies together: one on A and B and another on B and C
// give A, B and C, sorted and without repeats. The work's own entity is asked only when there is
// no copy.
Names work_custom_shelves(const service::Account& account, const Id& work) {
  const std::vector<model::BookSummary> copies = account.cache->books_of_work(work);
  if (copies.empty()) return core::sync::members(account.cache->shelved_work(work).value_or(EntityState()), shelves_of);
  std::set<std::string> names;
  for (const model::BookSummary& copy : copies) names.insert(copy.collections.begin(), copy.collections.end());
  return {names.begin(), names.end()};
}

Names set_work_custom_shelf(service::Account& account, const Id& work, std::string_view shelf, bool present,
                            std::string_view title, const Names& authors) {
  const std::string name = checked_name(shelf);
  const Names names = work_custom_shelves(account, work);
  // Nothing is recorded if the work already stands as wished.
  if (present == (std::ranges::count(names, name) > 0)) return names;
  const std::vector<model::BookSummary> copies = account.cache->books_of_work(work);
  Edits edits;
  // One copy is enough to put the work on the shelf, because the names of its copies are joined
  // when read.
  if (present && !copies.empty()) {
    edits = set_on_shelf(account, copies[0], name, true);
  } else {
    // A work without a copy has to say what it is.
    if (present && !core::trim(title).empty() &&
        !core::sync::read_snapshot(account.cache->shelved_work(work).value_or(EntityState())))
      edits.push_back(core::sync::set_field("shelved_work", work.text(), "work",
                                            json::to_value(core::sync::work_snapshot(title, authors))));
    // Taking it off must reach each copy and the work's own entity, as any one left could still
    // name the shelf. When a work without a copy is added, this loop has nothing to do.
    for (const model::BookSummary& copy : copies) append(edits, set_on_shelf(account, copy, name, false));
    append(edits, set_on_shelf(account, work, name, present));
  }
  account.cache->record(std::move(edits));
  return work_custom_shelves(account, work);
}

void set_collection(service::Account& account, std::span<const Id> books, std::string_view shelf, bool present) {
  Edits edits;
  // A book that is given twice is handled once.
  const std::set<Id> chosen(books.begin(), books.end());
  std::set<Id> works;  // that leave the shelf
  for (const Id& id : chosen) {
    const model::BookSummary book = library_book(account, id);
    // A name that is there already is meant as it is, whatever the rules are by now.
    const bool is_there = std::ranges::count(book.collections, shelf) > 0;
    const std::string name = is_there ? std::string(shelf) : checked_name(shelf, "tags");
    // The name may have been changed by cleaning, so its presence is tested again with the cleaned
    // one.
    if (present == (std::ranges::count(book.collections, name) > 0)) continue;
    append(edits, set_on_shelf(account, book, name, present));
    // The work's own entity is dealt with once, even if several of its copies leave together.
    if (present || !book.work_id || !works.insert(*book.work_id).second) continue;
    const Edits leaving = set_on_shelf(account, *book.work_id, name, false);
    // No edits mean that the work itself did not stand on the shelf, so its other copies need
    // nothing.
    if (leaving.empty()) continue;
    append(edits, leaving);
    // Other copies stood there with the work, and stay.
    for (const model::BookSummary& copy : account.cache->books_of_work(*book.work_id))
      if (!chosen.contains(copy.id)) append(edits, set_on_shelf(account, copy, name, true));
  }
  account.cache->record(std::move(edits));
}

namespace {

// Reads go through `read`, changes through `edit`. Their functions capture the arguments by value,
// so they do not depend on the parameters once the method has returned a `Call`.
class CustomShelves final : public interface::CustomShelvesClient {
 public:
  explicit CustomShelves(const Context& context) : context_(context) {}

  core::Call<std::vector<MyShelf>> customShelves() override {
    return context_.read([](service::Account& account) { return custom_shelves(account); });
  }
  core::Call<MyShelf> createCustomShelf(std::string name, std::optional<model::Audience> audience,
                                        std::optional<std::string> description) override {
    return context_.edit([=, &clock = context_.clock](service::Account& account) {
      return create_custom_shelf(account, clock, name, audience, description);
    });
  }
  core::Call<MyShelf> updateCustomShelf(std::string name, ShelfSettings settings) override {
    return context_.edit([=, &clock = context_.clock](service::Account& account) {
      return update_custom_shelf(account, clock, name, settings);
    });
  }
  core::Call<std::uint32_t> deleteCustomShelf(std::string name) override {
    return context_.edit([=](service::Account& account) { return delete_custom_shelf(account, name); });
  }
  core::Call<std::vector<MyShelfWork>> customShelfWorks(std::string name) override {
    return context_.read([=](service::Account& account) { return custom_shelf_works(account, name); });
  }
  core::Result<Names> workCustomShelves(const Id& work) override {
    // Capturing by reference works here because the finished result is returned, not a `Call`, so
    // the function has run while `work` is still there.
    return context_.now([&](service::Account& account) { return work_custom_shelves(account, work); });
  }
  core::Call<Names> setWorkCustomShelf(Id work, std::string shelf, bool present, std::string title,
                                       Names authors) override {
    return context_.edit([=](service::Account& account) {
      return set_work_custom_shelf(account, work, shelf, present, title, authors);
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::CustomShelvesClient> make_custom_shelves(const Context& context) {
  return std::make_unique<CustomShelves>(context);
}

}  // namespace features
