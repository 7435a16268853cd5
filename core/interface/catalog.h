#pragma once
#include <memory>
#include <string>

#include "core/base/call.h"
#include "core/model/catalog/buy.h"
#include "core/model/catalog/search.h"

namespace interface {

class BuyClient {
 public:
  virtual ~BuyClient() = default;
  virtual core::Call<model::BuyMenu> buyLinks(core::Id work) = 0;  // for the reader's country
};

// Only the newest of these calls gives results; an older one answers "superseded". So each model searches by a client
// of its own.
class CatalogSearchClient {
 public:
  using Search = core::Call<model::CatalogSearchOutcome>;
  virtual ~CatalogSearchClient() = default;
  virtual std::unique_ptr<CatalogSearchClient> another() const = 0;
  virtual Search searchCatalog(std::string text) = 0;        // for every keystroke
  virtual Search searchCatalogMore(std::string query) = 0;   // while more is coming: asks again, for 30 seconds
  virtual Search retryCatalogSearch(std::string query) = 0;  // once, at once
  virtual void cancelCatalogSearch() = 0;
};

}  // namespace interface
