/*
 * Feeds one search text to the searches for readers, clubs and books, according to the scope and
 * the device. A change of scope runs search() again.
 */
#include "app/ui/catalog/explore_model.h"

#include "app/ui/clubs/list_model.h"
#include "app/ui/social/people_model.h"

namespace app {

ExploreModel::ExploreModel(LibraryModel& library)
    : WorkSearch(library.clients.catalog_search),
      library_copies_(library.clients.covers),
      is_combined_(!library.hooks.isPhone) {
  if (library.clients.social) people = std::make_unique<PeopleModel>(library);
  if (hasClubs(library.clients)) clubs = std::make_unique<ClubSearch>(library);
  scope.react([this] { search(); });
}

// Defined here because the header merely declares PeopleModel and ClubSearch, and the unique
// pointers need the whole types to delete them.
ExploreModel::~ExploreModel() = default;

void ExploreModel::reload() {
  // Changes a copy and assigns it once, after all hits are marked.
  auto now = hits.peek();
  for (model::CatalogHit& hit : now)
    if (library_copies_) hit.library_book_id = library_copies_->ownedBook(hit.work_id);
  hits = std::move(now);
}

void ExploreModel::search() {
  const auto seeks = [this](Scope kind) { return is_combined_ || scope.peek() == kind; };
  // A kind that is not sought gets an empty text, so it drops the previous search.
  if (people) people->text = seeks(Scope::readers) ? text.peek() : "";
  if (clubs) clubs->text = seeks(Scope::clubs) ? text.peek() : "";
  if (clubs && seeks(Scope::clubs) && clubs->text.peek() != text.peek()) return text.set("");  // it was an invitation
  if (seeks(Scope::books)) WorkSearch::search();
}

}  // namespace app
