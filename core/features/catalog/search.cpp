/*
 * Searches the service's catalog for what a reader types and turns the answer into an outcome to
 * show. The three searches share search and run, and differ in their Plan: the waits before
 * requests, whether remembered hits may answer, and whether to give up. run asks again while the
 * service's provider search is pending; catalog_outcome then picks the phase and marks the hits
 * that the library holds. Copies of the client on the workers share live_, and so its remembered
 * hits.
 */
#include "core/features/catalog/search.h"

#include <utility>

#include "core/api_client/catalog.h"
#include "core/base/text.h"
#include "core/features/asking.h"
#include "core/features/catalog/work.h"
#include "core/features/live_search.h"
#include "core/features/makers.h"
#include "core/interface/catalog.h"

namespace features {

using model::CatalogPhase;

model::CatalogSearchOutcome catalog_outcome(const service::Account& account, std::string query,
                                            std::vector<model::CatalogHit> hits, bool cached, CatalogAnswer answer,
                                            bool gives_up) {
  // An answer to come counts as such just while the search still waits for it. With gives_up it
  // ends as unreachable, the same as a failed one.
  const bool more_coming = answer == CatalogAnswer::to_come && !gives_up;
  const bool is_unreachable = answer != CatalogAnswer::arrived && !more_coming;
  // Hits go before everything else: three hits and a failed answer give the phase results, and the
  // notice tells of the failure.
  const CatalogPhase phase = !hits.empty()    ? CatalogPhase::results
                             : more_coming    ? CatalogPhase::searching
                             : is_unreachable ? CatalogPhase::unreachable
                                              : CatalogPhase::no_results;
  model::CatalogSearchOutcome outcome{std::move(query), std::move(hits), cached, more_coming, phase, {}};
  if (is_unreachable) outcome.notice = model::unreachable_notice(!outcome.items.empty());
  for (model::CatalogHit& hit : outcome.items) hit.library_book_id = owned_copy(account, hit.work_id);
  return outcome;
}

namespace {

using namespace std::chrono_literals;
using core::Stop;
using Outcome = model::CatalogSearchOutcome;

class CatalogSearch final : public interface::CatalogSearchClient {
 public:
  explicit CatalogSearch(const Context& context) : context_(context) {}
  std::unique_ptr<CatalogSearchClient> another() const override { return std::make_unique<CatalogSearch>(context_); }

  Search searchCatalog(std::string text) override {
    const auto query = model::normalize_query(text);
    // An empty query never reaches live_->start, so a search that still runs has to be cancelled
    // here.
    if (!query) cancelCatalogSearch();
    return search(query, {.waits = {250ms}, .recalls = true});
  }
  Search searchCatalogMore(std::string query) override {
    // Eight requests at most, after 1+2+3+4+5+5+5+5 = 30 seconds of waiting in all.
    return search(model::normalize_query(query), {.waits = {1s, 2s, 3s, 4s, 5s, 5s, 5s, 5s}, .gives_up = true});
  }
  Search retryCatalogSearch(std::string query) override {
    return search(model::normalize_query(query), {.waits = {0s}});
  }
  void cancelCatalogSearch() override { live_->cancel(); }

 private:
  using Live = LiveSearch<model::CatalogHit>;
  struct Plan {
    std::vector<core::Clock::Time> waits;  // before each request, for as long as more is to come
    bool recalls = false, gives_up = false;
  };

  Search search(const std::optional<std::string>& query, const Plan& plan) {
    if (!query) return core::Result<Outcome>(Outcome{.kind = Outcome::idle});
    // With a copy, since it may outlast this.
    return live_->start(context_.workers, [=, self = *this](const Stop& stop) { return self.run(*query, plan, stop); });
  }

  Outcome run(const std::string& query, const Plan& plan, const Stop& stop) const {
    // The generation keeps hits from being recalled for another account; lower case lets "Dune"
    // and "dune" share an entry.
    const std::string key = std::to_string(context_.accounts.current()->generation) + " " + core::lower(query);
    if (auto hits = plan.recalls ? live_->recall(key) : std::nullopt)
      return catalog_outcome(*context_.accounts.current(), query, *std::move(hits), true, CatalogAnswer::arrived);

    Live::Hits hits;
    CatalogAnswer answer = CatalogAnswer::to_come;
    for (auto wait = plan.waits.begin(); wait != plan.waits.end() && answer == CatalogAnswer::to_come; ++wait) {
      context_.clock.sleep(*wait, stop);
      const auto page = Asking(context_, Errors::social, stop).ask(api_client::search_catalog(query));
      // The same query is asked again in full, so a new page replaces the last one; adding to it
      // would show hits twice.
      hits.clear();
      std::ranges::transform(page.items, std::back_inserter(hits), model::catalog_hit);
      if (page.provider_search == model::ProviderSearchState::pending) continue;
      answer = page.provider_search == model::ProviderSearchState::unavailable ? CatalogAnswer::failed
                                                                               : CatalogAnswer::arrived;
    }
    // A partial answer is not remembered, since a recall is shown as complete. The hits are kept
    // unmarked, and catalog_outcome marks them afresh at each recall.
    if (answer == CatalogAnswer::arrived) live_->remember(key, hits);
    // The library is that of now: another reader may have signed in during the waits.
    return catalog_outcome(*context_.accounts.current(), query, std::move(hits), false, answer, plan.gives_up);
  }

  const Context context_;
  std::shared_ptr<Live> live_ = std::make_shared<Live>();  // its keys begin with the account's generation
};

}  // namespace

std::unique_ptr<interface::CatalogSearchClient> make_catalog_search(const Context& context) {
  return std::make_unique<CatalogSearch>(context);
}

}  // namespace features
