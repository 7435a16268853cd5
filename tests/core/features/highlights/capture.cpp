#include "core/features/highlights/capture.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "tests/core/features/desk.h"
#include "tests/support/seed.h"

namespace {

using model::AnnotationKind;
using model::DeviceAnnotation;
using model::Highlight;
using model::Vendor;
using Annotations = std::vector<DeviceAnnotation>;
using Report = model::HighlightCaptureReport;
using Texts = std::multiset<std::string>;

DeviceAnnotation clipping(std::string location, std::optional<std::string> text) {
  return {.title = "Emma", .authors = {"Austen, Jane"}, .location = std::move(location), .text = std::move(text)};
}
DeviceAnnotation note(std::string location, std::string text) {
  DeviceAnnotation made = clipping(std::move(location), {});
  made.kind = AnnotationKind::note;
  made.note = std::move(text);
  return made;
}

struct Capture : testing::Test, support::Desk {
  Report capture(Annotations annotations, Vendor vendor = Vendor::amazon) {
    return features::capture_highlights(*core.accounts.current(), clock,
                                        {vendor, source, std::move(annotations), books},
                                        features::MatchIndex(cache().list_books()));
  }
  std::vector<Highlight> stored() {
    auto all = cache().highlights_with_key_prefix("k");
    std::erase_if(all, [&](const Highlight& one) { return !one.source_key.contains(":" + source.id + ":"); });
    return all;
  }
  Texts texts() {
    Texts all;
    for (const Highlight& one : stored())
      if (!one.deleted) all.insert(one.kind == "note" ? one.note.value() : one.text);
    return all;
  }

  features::SourceIds source{"one"};
  std::vector<model::DeviceBook> books;
};

TEST_F(Capture, AClippingBecomesAHighlightOfItsBook) {
  const core::Id emma = add_book({{"metadata", json::to_value(model::BookMetadata{"Emma", {{"Jane Austen"}}})}});
  DeviceAnnotation first = clipping("loc:120-100", "Handsome, clever"), foreign = clipping("loc:x", "Sand");
  first.created = " 2024-03-05 10:20";
  foreign.title = "Dune";
  foreign.created = "2024-03-05T10:20:00+01:00";
  const Annotations all{first, foreign, {.kind = AnnotationKind::other}, clipping("loc:1", std::string(40'000, 'x'))};
  EXPECT_EQ(capture(all), (Report{.added = 2, .unmatched = 1, .skipped = 2}));

  const Highlight made = stored().at(0);
  EXPECT_EQ(made.source_key, "kc:one:emma/austen jane:highlight:100");
  EXPECT_EQ(made.book_id, emma);
  EXPECT_EQ(made.location, (model::Location{"kindle_location", 100.0, 120.0}));
  EXPECT_EQ(made.highlighted_at, "2024-03-05T10:20:00Z");
  EXPECT_EQ(stored().at(1).highlighted_at, foreign.created);

  const auto queued = cache().pending_summary().queued;
  EXPECT_EQ(capture(all), (Report{.unchanged = 2, .skipped = 2}));
  EXPECT_EQ(cache().pending_summary().queued, queued);
  EXPECT_THROW(capture(all, Vendor::boox), core::Failure);
}

TEST_F(Capture, ClippingsAreOneOnlyWhenTheyAreOnePassage) {
  const std::pair<Annotations, Texts> cases[] = {
      {{clipping("loc:1-2", "It rained."), clipping("loc:2-3", "We stayed in.")}, {"It rained.", "We stayed in."}},
      {{clipping("loc:1", "It rained."), clipping("loc:1", "We stayed in.")}, {"It rained.", "We stayed in."}},
      {{clipping("page:iv", "It rained."), clipping("page:iv", "We stayed.")}, {"It rained.", "We stayed."}},
      {{clipping("page:iv", "It rained"), clipping("page:iv", "It rained on.")}, {"It rained on."}},
      {{clipping("loc:2", "rained"), clipping("loc:1-3", "It rained on.")}, {"It rained on."}},
      {{clipping("loc:1-2", "It rained all the day"), clipping("loc:2-3", "rained all the day long")},
       {"rained all the day long"}},
      {{clipping("loc:1-2", "the end of the"), clipping("loc:2-3", "the next")}, {"the end of the", "the next"}},
      {{clipping("loc:1", "Yes."), clipping("loc:9", "Yes.")}, {"Yes.", "Yes."}},
      {{clipping("loc:1", "Kept."), clipping("loc:1", {})}, {"Kept."}},
      {{clipping("loc:1", "Marked."), note("loc:1", "Noted.")}, {"Marked.", "Noted."}}};
  int number = 0;
  for (const auto& [annotations, expected] : cases) {
    source.id = "together" + std::to_string(++number);
    capture(annotations);
    EXPECT_EQ(texts(), expected) << source.id;
    source.id = "apart" + std::to_string(number);  // with the reader's file emptied between them
    for (const DeviceAnnotation& one : annotations) capture({one});
    EXPECT_EQ(texts(), expected) << source.id;
  }
}

TEST_F(Capture, ShuffledExtendedAndNeighbouringHighlightsGiveOneAPassage) {
  std::mt19937 random(support::seed());
  constexpr int passages = 60, words_of_passage = 6, words_of_location = 8;
  const auto mark = [&](int passage, int first, int last) {
    first += passage * words_of_passage, last += passage * words_of_passage;
    std::string text;
    for (int word = first; word <= last; ++word) text += "<" + std::to_string(word) + ">";
    return clipping("loc:" + std::to_string(first / words_of_location) + "-" + std::to_string(last / words_of_location),
                    text);
  };
  Annotations file;
  for (int passage = 0; passage < passages; ++passage) file.push_back(mark(passage, 2, 3));
  std::ranges::shuffle(file, random);
  EXPECT_EQ(capture(file).added, std::uint32_t{passages});
  const Highlight noted = stored().at(0), deleted = stored().at(1);
  cache().record({core::sync::set_field("highlight", noted.id.text(), "note", "Mine."),
                  core::sync::delete_entity("highlight", deleted.id.text())});

  for (const int wider : {1, 2}) {
    for (int passage = 0; passage < passages; ++passage)
      if (random() % 2) file.push_back(mark(passage, 2 - wider, 3 + wider));
    std::ranges::shuffle(file, random);
    for (DeviceAnnotation& one : file) one.note = "The reader's.";
    EXPECT_EQ(capture(file).added, 0u);
    EXPECT_EQ(capture(file), (Report{.unchanged = passages}));
  }
  std::set<int> seen;
  for (const std::string& text : texts()) seen.insert(std::stoi(text.substr(1)) / words_of_passage);
  EXPECT_EQ(seen.size(), passages - 1u);
  EXPECT_EQ(cache().highlight(noted.id)->note, "Mine.");
  EXPECT_TRUE(cache().highlight(deleted.id)->deleted);
}

TEST_F(Capture, WhatAKoboNoLongerHasIsKeptAndMarkedUnderEitherId) {
  const model::Identifier isbn{{}, "9780141439587"};
  const core::Id emma =
      add_book({{"metadata", json::to_value(model::BookMetadata{.title = "Emma", .identifiers = {isbn}})}});
  books = {{.device_key = "file", .metadata = {.title = "Эмма", .identifiers = {isbn}}}};
  DeviceAnnotation mark{.id = "a", .device_key = "file", .location = "span", .text = "Clever", .colour = "blue"};
  capture({mark}, Vendor::kobo);
  const Highlight made = stored().at(0);
  EXPECT_EQ(made.book_id, emma);
  EXPECT_EQ(made.source_title, "Эмма");

  source = {"two", "one"};
  EXPECT_EQ(capture({}, Vendor::kobo), (Report{.hidden = 1}));
  EXPECT_EQ(capture({}, Vendor::kobo), Report());
  mark.text.reset();
  EXPECT_EQ(capture({mark}, Vendor::tolino), (Report{.updated = 1}));
  EXPECT_EQ(cache().highlight(made.id), made);
}

// Other ids would bring all highlights of all readers a second time.
TEST(SourceIds, NeverChange) {
  using features::source_device_ids;
  const core::Digest salt = core::blake3("salt");
  const features::SourceIds ids = source_device_ids(Vendor::amazon, " G090G1 ", "stable", salt);
  EXPECT_EQ(ids.id, "kd9d094b5959d76b35c888b1f");
  EXPECT_EQ(ids.former, "89b827608369b29746c7188c");
  EXPECT_EQ(source_device_ids(Vendor::amazon, "G090G1", "other", {}), features::SourceIds{*ids.former});
  EXPECT_EQ(source_device_ids(Vendor::kobo, " ", "AB-12 cd/34", salt), features::SourceIds{"iAB12cd34"});
}

}  // namespace
