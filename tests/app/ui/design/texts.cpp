/*
 * Checks how messages about wrong input are reworded for readers and when a passage gets quotation
 * marks of its own.
 */
#include "app/ui/design/texts.h"

#include <gtest/gtest.h>

using namespace app;

TEST(Texts, WhatIsWrongWithAFieldIsToldInWordsForReaders) {
  const std::pair<const char*, const char*> rules[] = {
      {"the video link must be an http or https URL", "The link must begin with http:// or https://."},
      {"name must not be empty", "Name must not be empty."},
      {"That handle is taken.", "That handle is taken."}};
  for (const auto& [said, told] : rules) EXPECT_EQ(firstIssue(core::CoreError::invalid({{"field", said}})), told);
}

TEST(Texts, APassageWithQuotationMarksGetsNoSecondPair) {
  for (const char* passage : {"“Call me Ishmael.”", "„Komm!“", "「名前はまだ無い。」", "« Viens ! »"})
    EXPECT_EQ(inQuotes(passage), passage);
  // The first mark is closed in mid-sentence, so it does not enclose the passage and an outer pair
  // is added.
  EXPECT_EQ(inQuotes("“Yes,” he said."), "““Yes,” he said.”");
}
