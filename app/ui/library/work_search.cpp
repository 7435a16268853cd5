/*
 * Searches the catalog for a text and publishes the outcome as properties. A change of the text
 * cancels the running job, then either asks the client or goes back to idle. Answers go through
 * take(), which asks again as long as more is announced.
 */
#include "app/ui/library/work_search.h"

#include "app/ui/design/texts.h"
#include "core/base/text.h"

namespace app {

WorkSearch::WorkSearch(interface::CatalogSearchClient* client) : client_(client ? client->another() : nullptr) {
  // The call is virtual, so a later change reaches the search() of a derived class.
  text.react([this] { search(); });
}

bool WorkSearch::isSearching() const { return !core::trim(*text).empty(); }

void WorkSearch::search() {
  job_.cancel();
  if (client_ && isSearching()) return ask(client_->searchCatalog(text.peek()));
  if (client_) client_->cancelCatalogSearch();
  rest();
}

void WorkSearch::retry() {
  if (!client_ || !isSearching()) return;
  job_.cancel();
  notice = std::nullopt;
  ask(client_->retryCatalogSearch(text.peek()));
}

void WorkSearch::ask(core::Call<model::CatalogSearchOutcome> call) {
  // With hits in place the phase stays, so the old list isn't replaced by a waiting line.
  if (hits.peek().empty()) phase = Phase::searching;
  job_.run(std::move(call), [this](core::Result<model::CatalogSearchOutcome> outcome) {
    if (outcome) return take(std::move(*outcome));
    if (outcome.error().is_cancelled()) return;
    // Old hits excuse a failure only if they belong to the present text. With hits for "dune" and
    // the text now "emma", the phase becomes failed.
    const bool hasFound = !hits.peek().empty() && model::normalize_query(text.peek()) == resultsQuery.peek();
    moreComing = false;
    notice = hasFound ? std::optional(model::unreachable_notice(true)) : std::nullopt;
    failure = readable(outcome.error());
    phase = hasFound ? Phase::results : Phase::failed;
  });
}

static WorkSearch::Phase phaseOf(model::CatalogPhase phase) {
  switch (phase) {
    case model::CatalogPhase::searching: return WorkSearch::Phase::searching;
    case model::CatalogPhase::results: return WorkSearch::Phase::results;
    case model::CatalogPhase::no_results: return WorkSearch::Phase::noResults;
    case model::CatalogPhase::unreachable: break;
  }
  return WorkSearch::Phase::unreachable;
}

void WorkSearch::take(model::CatalogSearchOutcome outcome) {
  if (outcome.kind == model::CatalogSearchOutcome::superseded) return;
  if (outcome.kind == model::CatalogSearchOutcome::idle) return rest();
  resultsQuery = outcome.query;
  hits = std::move(outcome.items);
  moreComing = outcome.more_coming;
  notice = std::move(outcome.notice);
  // This comes before the phase is set: without hits, ask() sets searching, and the outcome's own
  // phase must win.
  if (outcome.more_coming) ask(client_->searchCatalogMore(std::move(outcome.query)));
  phase = phaseOf(outcome.phase);
}

void WorkSearch::rest() {
  phase = Phase::idle;
  hits.set({});
  moreComing = false;
  notice = std::nullopt;
}

}  // namespace app
