#include "local/social/social.h"

namespace local {

void add_social(Routes& routes, State& state) {
  using namespace social;
  Community::prepare(*state.database.lock());
  for (const auto add : {add_people, add_search, add_ratings, add_reviews, add_shelves, add_feed}) add(routes);
}

}  // namespace local
