/*
 * Keeps custom shelves and works in two lists that are joined by shelf name, not by id. Which
 * works a shelf holds is written only in each work's list of names, so a rename or a delete has to
 * go through the works too. The number in a shelf is derived from them and is brought up to date
 * by count when shelves are listed, updated or deleted.
 */
#include "tests/fakes/custom_shelves_client.h"

namespace fakes {

core::Call<std::vector<model::MyShelf>> FakeCustomShelvesClient::customShelves() {
  return library_.later("customShelves", [&] {
    // Needed on each listing because setWorkCustomShelf leaves the numbers alone.
    for (model::MyShelf& shelf : shelves) count(shelf);
    return shelves;
  });
}

core::Call<model::MyShelf> FakeCustomShelvesClient::createCustomShelf(std::string name,
                                                                      std::optional<model::Audience> audience,
                                                                      std::optional<std::string> description) {
  return library_.later("createCustomShelf", [&] {
    // Names have to be unique, since the works refer to shelves by them.
    if (std::ranges::count(shelves, name, &model::MyShelf::name))
      throw core::Failure(core::CoreError::invalid({{"name", "You already have a shelf with that name."}}));
    return shelves.emplace_back(library_.new_id(), name, audience.value_or(model::Audience::private_),
                                description.value_or(""));
  });
}

core::Call<model::MyShelf> FakeCustomShelvesClient::updateCustomShelf(std::string name, model::ShelfSettings settings) {
  return library_.later("updateCustomShelf", [&] {
    // Called for its failure: an unknown name has to stop here, before any work is changed.
    find(name);
    if (settings.name && *settings.name != name) {
      // Renaming "Sea" to "Boats" while "Boats" exists moves the works over, drops "Sea" and
      // applies the other settings to "Boats".
      for (model::MyShelfWork& work : works) std::ranges::replace(work.shelves, name, *settings.name);
      if (std::ranges::count(shelves, *settings.name, &model::MyShelf::name))  // the two become that one
        std::erase_if(shelves, [&](const model::MyShelf& each) { return each.name == name; });
      else
        find(name).name = *settings.name;
    }
    // Looked up again under the name that holds now, since the first shelf may have been merged
    // away.
    model::MyShelf& shelf = find(settings.name.value_or(name));
    if (settings.audience) shelf.audience = *settings.audience;
    if (settings.description) shelf.description = *settings.description;
    // With clear_position and no position this assigns an empty one; if both are set, the position
    // wins.
    if (settings.position || settings.clear_position) shelf.position = settings.position;
    return count(shelf);
  });
}

core::Call<std::uint32_t> FakeCustomShelvesClient::deleteCustomShelf(std::string name) {
  return library_.later("deleteCustomShelf", [&] {
    // Counted before the names are erased, or the answer would be 0.
    const std::uint32_t held = count(find(name)).count;
    for (model::MyShelfWork& work : works) std::erase(work.shelves, name);
    std::erase_if(shelves, [&](const model::MyShelf& shelf) { return shelf.name == name; });
    return held;
  });
}

// An unknown name gives an empty list and no failure.
core::Call<std::vector<model::MyShelfWork>> FakeCustomShelvesClient::customShelfWorks(std::string name) {
  return library_.later("customShelfWorks", [&] {
    std::vector<model::MyShelfWork> found;
    for (const model::MyShelfWork& work : works)
      if (std::ranges::count(work.shelves, name)) found.push_back(work);
    return found;
  });
}

auto FakeCustomShelvesClient::workCustomShelves(const core::Id& work) -> core::Result<Names> {
  return library_.now("workCustomShelves", [&] {
    const auto found = std::ranges::find(works, work, &model::MyShelfWork::work_id);
    Names names = found == works.end() ? Names() : found->shelves;
    // The collections of the library's copies are added as they stand, so a name can come up more
    // than once.
    for (const model::BookSummary& copy : library_.books)
      if (copy.work_id == work) names.insert(names.end(), copy.collections.begin(), copy.collections.end());
    return names;
  });
}

auto FakeCustomShelvesClient::setWorkCustomShelf(core::Id id, std::string shelf, bool present, std::string title,
                                                 std::vector<std::string> authors) -> core::Call<Names> {
  return library_.later("setWorkCustomShelf", [&] {
    auto work = std::ranges::find(works, id, &model::MyShelfWork::work_id);
    // The title and authors are used only for a work not yet in the list, which is added even when
    // present is false.
    if (work == works.end()) work = works.insert(works.end(), {.work_id = id, .title = title, .authors = authors});
    std::erase(work->shelves, shelf);
    if (present) work->shelves.push_back(shelf);
    return work->shelves;
  });
}

model::MyShelf& FakeCustomShelvesClient::find(const std::string& name) {
  const auto found = std::ranges::find(shelves, name, &model::MyShelf::name);
  if (found == shelves.end()) throw core::Failure(core::ErrorCategory::not_found, "That shelf doesn't exist.");
  return *found;
}

// It is const because it only reads the works; the shelf passed in is changed. A work counts once,
// however often its list repeats the name.
model::MyShelf& FakeCustomShelvesClient::count(model::MyShelf& shelf) const {
  shelf.count = static_cast<std::uint32_t>(std::ranges::count_if(
      works, [&](const model::MyShelfWork& work) { return std::ranges::count(work.shelves, shelf.name) > 0; }));
  return shelf;
}

}  // namespace fakes
