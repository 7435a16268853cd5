#include "app/ui/design/texts.h"

#include <gtest/gtest.h>

using namespace app;

TEST(Texts, FailuresAreToldInWordsForReaders) {
  const std::pair<const char*, const char*> cases[] = {
      {"network: timed out", "Can't reach Quarrendel. Check your connection and try again."},
      {"could not decode response: unknown variant `x`, expected `open` or `request` at line 1 column 9",
       "The answer of Quarrendel's service can't be read. Check your connection, or look for an update."},
      {"unexpected HTTP 429", "Too many requests at once. Try again in a moment."},
      {"unexpected HTTP 503", "Quarrendel's service has a problem. Try again in a few minutes."},
      {"unexpected HTTP 400", "Quarrendel's service didn't accept this. Try again, or look for an update."},
      {"The device didn't respond. io: conversion failed: input is malformed: no pages",
       "Couldn't convert the book for the reader. Its file may be damaged."},
      {"Too Many Clubs: ", "Too Many Clubs."},
      {"That read isn't in your library.", "That read isn't in your library."}};
  for (const auto& [said, told] : cases) EXPECT_EQ(readable(core::CoreError{.message = said}), told);

  const std::pair<const char*, const char*> rules[] = {
      {"the video link must be an http or https URL", "The link must begin with http:// or https://."},
      {"name must not be empty", "Name must not be empty."},
      {"That handle is taken.", "That handle is taken."}};
  for (const auto& [said, told] : rules) EXPECT_EQ(firstIssue(core::CoreError::invalid({{"field", said}})), told);
}
