/*
 * Checks how two notes on one thing are merged: the newer comes first, and what it already says is
 * not repeated.
 */
#include "core/model/reading/notes.h"

#include <gtest/gtest.h>

TEST(Notes, KeepBothTextsWhenTheyAreJoined) {
  const struct {
    const char *newer, *older, *both;
  } cases[] = {
      {"Good", "Ask Ann", "Good\n\nAsk Ann"},
      {"Good, but long", "Good", "Good, but long"},  // the same note, further on
      {"Good", "Good, but long", "Good, but long"},
      {"Good\nLong", "Long\n\nAsk Ann\nGood", "Good\nLong\n\nAsk Ann"},
      {"", "Good", "Good"},
      {"See page 12", "See page 1", "See page 12\n\nSee page 1"},
      {"See page 1", "See page 12", "See page 1\n\nSee page 12"},
      {"Ask Anna. Ask Ann", "Ask Ann", "Ask Anna. Ask Ann"},
  };
  // Repeats count by whole words: "See page 1" is not found within "See page 12".
  for (const auto& [newer, older, both] : cases) EXPECT_EQ(model::joined_notes(newer, older), both);
}
