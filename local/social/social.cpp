/*
 * Prepares the database for Community and then lets each social part add its routes; the lock is
 * let go before the first of them does.
 */
#include "local/social/social.h"

#include "local/social/comments.h"
#include "local/social/feed.h"
#include "local/social/lists.h"
#include "local/social/notifications.h"

namespace local {

void add_social(Routes& routes, State& state) {
  using namespace social;
  Community::prepare(*state.database.lock());
  for (const auto add : {add_people, add_search, add_ratings, add_reviews, add_comments, add_lists, add_notifications,
                         add_account_data, add_shelves, add_feed, add_discovery})
    add(routes);
}

}  // namespace local
