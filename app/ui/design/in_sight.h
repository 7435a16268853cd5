#pragma once
#include <optional>
#include <utility>

#include "app/ui/design/tokens.h"
#include "view/touch.h"

namespace app {

// Keeps a page up to date while it is in sight: `follow` reads it when it comes up, also because those above it have
// closed, and when `key` changes. What `follow` returns, if anything, runs when the page is covered or goes.
template <class K, class F>
struct InSight {
  View page;
  K key;
  F follow;

  View body() const {
    return page.task(inSight ? std::optional(key) : std::nullopt,
                     [isSeen = inSight.get(), follow = follow]() -> Action {
                       if (!isSeen) return {};
                       if constexpr (requires { Action(follow()); }) return follow();
                       return follow(), Action();
                     });
  }
};
template <class K, class F>
View whileInSight(View page, K key, F follow) {
  return InSight<K, F>{std::move(page), std::move(key), std::move(follow)};
}

}  // namespace app
