#pragma once
#include <set>
#include <utility>

#include "core/base/workers.h"
#include "core/model/catalog/records.h"
#include "local/live.h"
#include "local/routes.h"
#include "local/sample/catalog.h"

namespace local {

// Works, authors and series, as State::catalog has them.
class Catalog {
 public:
  Catalog(Routes& routes, State& state, Live& live);

 private:
  model::Work work(const sample::Work& row, const core::Id& reader);
  model::AuthorDetail author(const sample::Author& row, const core::Id& reader);
  model::Page<model::AuthorWork> works_of_author(const Request& request);
  model::CatalogSeries series(const Request& request);
  model::CatalogSearchPage search(const Request& request);

  // What is pending becomes complete a few seconds after it is first asked for, and who has asked is told.
  model::Enrichment enrichment(const char* kind, const core::Id& id, unsigned traits, const core::Id& reader);

  State& state_;
  Live& live_;
  core::Guarded<std::set<std::pair<core::Id, core::Id>>> waiting_;  // readers, and for what
  core::Workers workers_;                                           // goes first: its jobs use the others
};

sample::Author author_of(const sample::Catalog& catalog, const std::string& key);  // an unknown key is the name
std::vector<std::string> author_names(const sample::Catalog& catalog, const sample::Work& work);
std::optional<model::CatalogCover> catalog_cover(const sample::Work& work);
std::string sort_name(const sample::Author& author);  // "Austen, Jane"
std::optional<model::SeriesRef> series_ref(const sample::Catalog& catalog, const sample::Work& work);

}  // namespace local
