#include "app/ui/catalog/explore_model.h"

#include "app/ui/clubs/list_model.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/people_model.h"
#include "core/base/text.h"
#include "core/interface/catalog.h"

namespace app {

ExploreModel::ExploreModel(interface::CatalogSearchClient* client) : client_(client ? client->another() : nullptr) {
  text.react([this] { search(); });
  scope.react([this] { search(); });
}

ExploreModel::ExploreModel(LibraryModel& library) : ExploreModel(library.clients.catalog_search) {
  is_combined_ = !library.hooks.isPhone;
  library_copies_ = library.clients.covers;
  if (library.clients.social) people = std::make_unique<PeopleModel>(library);
  if (hasClubs(library.clients)) clubs = std::make_unique<ClubSearch>(library);
}

ExploreModel::~ExploreModel() = default;

bool ExploreModel::isSearching() const { return !core::trim(*text).empty(); }

void ExploreModel::reload() {
  auto now = hits.peek();
  for (model::CatalogHit& hit : now)
    if (library_copies_) hit.library_book_id = library_copies_->coverBook(hit.work_id);
  hits = std::move(now);
}

void ExploreModel::search() {
  const auto seeks = [this](Scope kind) { return is_combined_ || scope.peek() == kind; };
  if (people) people->text = seeks(Scope::readers) ? text.peek() : "";
  if (clubs) clubs->text = seeks(Scope::clubs) ? text.peek() : "";
  if (clubs && seeks(Scope::clubs) && clubs->text.peek() != text.peek()) return text.set("");  // it was an invitation
  if (!seeks(Scope::books)) return;
  job_.cancel();
  if (client_ && isSearching()) return ask(client_->searchCatalog(text.peek()));
  if (client_) client_->cancelCatalogSearch();
  rest();
}

void ExploreModel::retry() {
  if (!client_ || !isSearching()) return;
  job_.cancel();
  notice = std::nullopt;
  ask(client_->retryCatalogSearch(text.peek()));
}

void ExploreModel::ask(core::Call<model::CatalogSearchOutcome> call) {
  if (hits.peek().empty()) phase = Phase::searching;
  job_.run(std::move(call), [this](core::Result<model::CatalogSearchOutcome> outcome) {
    if (outcome) return take(std::move(*outcome));
    if (outcome.error().is_cancelled) return;
    moreComing = false;
    notice = std::nullopt;
    failure = readable(outcome.error());
    phase = Phase::failed;
  });
}

static ExploreModel::Phase phaseOf(model::CatalogPhase phase) {
  switch (phase) {
    case model::CatalogPhase::searching: return ExploreModel::Phase::searching;
    case model::CatalogPhase::results: return ExploreModel::Phase::results;
    case model::CatalogPhase::no_results: return ExploreModel::Phase::noResults;
    case model::CatalogPhase::unreachable: break;
  }
  return ExploreModel::Phase::unreachable;
}

void ExploreModel::take(model::CatalogSearchOutcome outcome) {
  if (outcome.kind == model::CatalogSearchOutcome::superseded) return;
  if (outcome.kind == model::CatalogSearchOutcome::idle) return rest();
  resultsQuery = outcome.query;
  hits = std::move(outcome.items);
  moreComing = outcome.more_coming;
  notice = std::move(outcome.notice);
  if (outcome.more_coming) ask(client_->searchCatalogMore(std::move(outcome.query)));
  phase = phaseOf(outcome.phase);
}

void ExploreModel::rest() {
  phase = Phase::idle;
  hits.set({});
  moreComing = false;
  notice = std::nullopt;
}

}  // namespace app
