#pragma once
#include <string>
#include <vector>

#include "core/model/catalog/search.h"
#include "core/service/account.h"

namespace features {

enum class CatalogAnswer { arrived, to_come, failed };  // of the service

// What a search of the catalogue shows: the hits found so far, with those marked that are in the library, and what is
// to be said about them. One that gives up no longer waits for an answer that is still to come.
model::CatalogSearchOutcome catalog_outcome(const service::Account& account, std::string query,
                                            std::vector<model::CatalogHit> hits, bool cached, CatalogAnswer answer,
                                            bool gives_up = false);

}  // namespace features
