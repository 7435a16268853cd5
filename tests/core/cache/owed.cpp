/*
 * Checks that striking out removes only what had been read: a debt noted after the read stays,
 * even if it is equal to the old one.
 */
#include <gtest/gtest.h>

#include "tests/core/cache/library.h"

TEST(Owed, WhatWasNotedSinceItWasReadIsNotStruckOut) {
  support::Library library;
  cache::Cache& cache = library.cache;
  cache.owe({{{"status", "Emma"}}});
  const auto read = cache.owed("status");
  cache.owe({{{"status", "Emma"}}});  // anew
  cache.strike_out(read);
  ASSERT_EQ(cache.owed("status").size(), 1u);

  const auto again = cache.owed("status");
  cache.strike_out(again);  // by another thread
  cache.owe({{{"status", "Persuasion"}}});
  // The list is stale by now; striking it out again must not touch "Persuasion".
  cache.strike_out(again);
  EXPECT_EQ(cache.owed("status").size(), 1u);
}
