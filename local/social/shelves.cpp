// The shelves that readers have made, as their computers have synced them.
#include <algorithm>

#include "core/base/time.h"
#include "core/sync/collection.h"
#include "core/sync/state.h"
#include "local/catalog.h"
#include "local/social/asked.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local::social {
namespace {

constexpr std::size_t most_covers = 4;

// The number puts the works in order, and the same operation tells when the work was added.
struct Shelved {
  std::int64_t number = 0;  // of the operation that put it there
  model::CustomShelfWork work;
};

// own has the position, by which shelves are sorted; shown is what the routes give out.
struct MadeShelf {
  std::int64_t number = 0;
  model::MyShelf own;
  model::CustomShelf shown;
  std::vector<Shelved> works;  // the last added first
};

// Books that the catalog does not know stay their owner's secret.
const sample::Work* work_of(const Community& community, const model::EntitySnapshot& entity) {
  if (entity.state.deleted) return nullptr;
  // A shelved work has the work's id as its own, while a book names it in its link to the catalog.
  // Entities of other kinds have no work.
  const std::string* id = entity.entity == "shelved_work" ? &entity.entity_id
                          : entity.entity == "book"
                              ? core::sync::value_of(entity.state, "catalog_link")["work_id"].text()
                              : nullptr;
  if (!id) return nullptr;
  const auto found = std::ranges::find(community.catalog.works, Id::parse(*id), &sample::Work::id);
  return found == community.catalog.works.end() ? nullptr : &*found;
}

std::vector<Shelved> works_on(const Community& community, const Id& owner, const model::Snapshot& library,
                              const std::string& name) {
  std::vector<Shelved> works;
  for (const model::EntitySnapshot& entity : library.entities) {
    // The additions of this shelf's name that still hold. If there are none, the work is not on
    // the shelf.
    const std::vector<Id> adds = core::sync::observed(entity.state, "collections", name);
    const sample::Work* row = adds.empty() ? nullptr : work_of(community, entity);
    // One work can be in the library as a book and as a shelved work, or as two books. It is shown
    // once, for the entity that comes first.
    if (!row || std::ranges::count(works, row->id(), [](const Shelved& other) { return other.work.work.id; })) continue;
    const model::SyncOp add = SyncLog(community.database, owner).operation(adds.front());
    works.push_back({add.seq.value(),
                     {{row->id(), row->title},
                      author_names(community.catalog, *row),
                      catalog_cover(*row),
                      core::utc_text(model::Hlc::parse(add.hlc).value().ms / 1000)}});
  }
  std::ranges::sort(works, std::greater(), &Shelved::number);
  return works;
}

std::size_t books_unknown_to_catalog(const Community& community, const model::Snapshot& library,
                                     const std::string& shelf) {
  // Deleted books are ruled out here by name, because work_of gives null for them too and they
  // would be counted as unknown.
  return std::ranges::count_if(library.entities, [&](const model::EntitySnapshot& entity) {
    return entity.entity == "book" && !entity.state.deleted && !work_of(community, entity) &&
           !core::sync::observed(entity.state, "collections", shelf).empty();
  });
}

std::vector<MadeShelf> shelves_of(const Community& community, const Id& owner) {  // in their owner's order
  const model::Snapshot library = SyncLog(community.database, owner).snapshot();
  std::vector<MadeShelf> all;
  for (const model::EntitySnapshot& entity : library.entities) {
    const Id id = Id::parse(entity.entity_id);
    const auto own = entity.entity == "collection" ? core::sync::read_collection(id, entity.state) : std::nullopt;
    // A shelf that the viewer may not see is passed over in silence, so asking for it by id ends
    // in the same "no such shelf" as for one that was never made.
    if (!own || !community.sees(owner, own->audience)) continue;
    MadeShelf shelf{0,
                    *own,
                    {id, community.summary(owner), own->name, own->description, own->audience},
                    works_on(community, owner, library, own->name)};
    model::CustomShelf& shown = shelf.shown;
    shown.work_count = shelf.works.size();
    // Only the owner learns of these, and only their number. With five works from the catalog and
    // two other books the owner reads 7, and others read 5.
    if (owner == community.viewer) shown.work_count += books_unknown_to_catalog(community, library, own->name);
    // The latest change to a field or addition of a work that is still there. The texts are
    // compared as they are, which relies on utc_text giving texts that sort by time.
    for (const auto& [name, field] : entity.state.fields)
      shown.updated_at = std::max(shown.updated_at, core::utc_text(field.hlc.ms / 1000));
    for (const Shelved& shelved : shelf.works) {
      shown.updated_at = std::max(shown.updated_at, shelved.work.added_at);
      // Works without a cover are skipped and take no place, so the covers are those of the last
      // added works that have one.
      if (shelved.work.cover && shown.covers.size() < most_covers) shown.covers.push_back(*shelved.work.cover);
    }
    all.push_back(std::move(shelf));
  }
  std::ranges::sort(all, {},
                    [](const MadeShelf& shelf) { return core::sync::shelf_order(shelf.own.position, shelf.own.name); });
  // Numbered only after sorting, and downwards: three shelves get 3, 2 and 1. So the numbers fall
  // from first to last, as those of the works do.
  for (std::int64_t number = std::ssize(all); MadeShelf & shelf : all) shelf.number = number--;
  return all;
}

std::vector<MadeShelf> shelves(const Asked& asked) {
  return shelves_of(asked, asked.reader(asked.handle(), Sight::all));
}

MadeShelf shelf(const Asked& asked) {
  // Builds all of the reader's visible shelves to find one, so the rules of sight and audience
  // hold here as well.
  for (MadeShelf& shelf : shelves(asked))
    if (shelf.shown.id == asked.request.id()) return std::move(shelf);
  throw not_found("there is no such shelf");
}

}  // namespace

std::map<Id, Id> library_books(const Community& community) {
  std::map<Id, Id> books;
  const model::Snapshot library = SyncLog(community.database, community.viewer).snapshot();
  for (const model::EntitySnapshot& entity : library.entities)
    if (const sample::Work* work = entity.entity == "book" ? work_of(community, entity) : nullptr)
      books.emplace(work->id(), Id::parse(entity.entity_id));
  return books;
}

// Whole and without pages, for the viewer alone, so no sight of another reader is asked for.
json::Value own_shelves(const Community& community) {
  json::Value::List all;
  for (const MadeShelf& shelf : shelves_of(community, community.viewer)) {
    json::Value::List works;
    for (const Shelved& one : shelf.works) works.push_back(json::to_value(one.work));
    all.push_back(json::Value::Object{{"shelf", json::to_value(shelf.shown)}, {"works", std::move(works)}});
  }
  return all;
}

void add_shelves(Routes& routes) {
  add(routes, "GET /users/{handle}/custom-shelves",
      [](Asked& asked) { return asked.page(shelves(asked), [](const MadeShelf& row) { return row.shown; }); });
  add(routes, "GET /users/{handle}/custom-shelves/{id}", [](Asked& asked) { return shelf(asked).shown; });
  add(routes, "GET /users/{handle}/custom-shelves/{id}/works",
      [](Asked& asked) { return asked.page(shelf(asked).works, [](const Shelved& row) { return row.work; }); });
}

}  // namespace local::social
