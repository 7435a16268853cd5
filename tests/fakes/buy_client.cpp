/*
 * Answers from menus, where asking for an unknown work adds an empty one.
 */
#include "tests/fakes/buy_client.h"

namespace fakes {

core::Call<model::BuyMenu> FakeBuyClient::buyLinks(core::Id work) {
  return library_.later("buyLinks", [&] { return menus[work]; });
}

}  // namespace fakes
