/*
 * Feeds lists of marks, as read from a reader, into the capture and checks both the counts it
 * reports and the highlights it leaves in the cache. Most tests capture, change something on one
 * side, and capture again: an unchanged list must add nothing, and what was edited or deleted in
 * the library must stay so. The reader's id is part of each key under which a mark is stored, so
 * changing `source` between captures stands for another reader or a fresh start. Two tests use a
 * clock of their own to step in while a capture is still running.
 */
#include "core/features/highlights/capture.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <thread>

#include "core/base/time.h"
#include "core/sync/highlight.h"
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

// An absent text is a mark whose words the reader does not give, which the tests keep apart from
// an empty one.
DeviceAnnotation clipping(std::string location, std::optional<std::string> text) {
  return {.title = "Emma", .authors = {"Austen, Jane"}, .location = std::move(location), .text = std::move(text)};
}
DeviceAnnotation note(std::string location, std::string text) {
  DeviceAnnotation made = clipping(std::move(location), {});
  made.kind = AnnotationKind::note;
  made.note = std::move(text);
  return made;
}

// The members below are read anew at each capture, so a test sets them between calls to change the
// reader, its books or the links to the library.
struct Capture : testing::Test, support::Desk {
  // The index of the library is built for each call, so a book added since the last capture can
  // already be matched.
  Report capture(Annotations annotations, Vendor vendor = Vendor::amazon) {
    return features::capture_highlights(core.edits, *core.accounts.current(), clock,
                                        {vendor, source, std::move(annotations), books, library_books},
                                        features::MatchIndex(cache().list_books()), {});
  }
  // Gives only what was captured under the current `source.id`. After a change of source the
  // earlier highlights are still in the cache but no longer here.
  std::vector<Highlight> stored() {
    auto all = cache().highlights_with_key_prefix("k");
    std::erase_if(all, [&](const Highlight& one) { return !one.source_key.contains(":" + source.id + ":"); });
    return all;
  }
  // A multiset, so that a passage stored twice shows up as a difference. Deleted highlights are
  // left out.
  Texts texts() {
    Texts all;
    for (const Highlight& one : stored())
      if (!one.deleted) all.insert(one.kind == "note" ? one.note.value() : one.text);
    return all;
  }

  features::SourceIds source{"one"};
  std::vector<model::DeviceBook> books;
  std::map<std::string, core::Id> library_books;
};

TEST_F(Capture, AClippingBecomesAHighlightOfItsBook) {
  const core::Id emma = add_book({{"metadata", json::to_value(model::BookMetadata{"Emma", {{"Jane Austen"}}})}});
  // The range is given backwards and is stored as 100 to 120, with the lower end in the key.
  // "loc:x" is no place, yet the passage is taken in.
  DeviceAnnotation first = clipping("loc:120-100", "Handsome, clever"), foreign = clipping("loc:x", "Sand");
  first.created = " 2024-03-05 10:20";
  foreign.title = "Dune";
  // A time that names its zone is kept as it is, while the one above, without a zone, gets its
  // seconds and a "Z".
  foreign.created = "2024-03-05T10:20:00+01:00";
  const Annotations all{first, foreign, {.kind = AnnotationKind::other}};
  // A mark without a book in the library counts as added and as unmatched. The second capture
  // below finds both again and reports nothing as unmatched.
  EXPECT_EQ(capture(all), (Report{.added = 2, .unmatched = 1, .skipped = 1}));

  const Highlight made = stored().at(0);
  EXPECT_EQ(made.source_key, "kc:one:emma/austen jane:highlight:100");
  EXPECT_EQ(made.book_id, emma);
  EXPECT_EQ(made.location, (model::Location{"kindle_location", 100.0, 120.0}));
  EXPECT_EQ(made.highlighted_at, "2024-03-05T10:20:00Z");
  EXPECT_EQ(stored().at(1).highlighted_at, foreign.created);

  const auto queued = cache().pending_summary().queued;
  EXPECT_EQ(capture(all), (Report{.unchanged = 2, .skipped = 1}));
  // An unchanged capture must leave nothing to sync, or each connection of a reader would cause
  // traffic.
  EXPECT_EQ(cache().pending_summary().queued, queued);
  EXPECT_THROW(capture(all, Vendor::boox), core::Failure);
}

// Text and note are cut to 32,768 characters. The second capture brings the full 40,000 again and
// must see that they are the same marks, not longer ones.
TEST_F(Capture, ALongPassageOfManyAuthorsKeepsItsBeginning) {
  DeviceAnnotation chapter = clipping("loc:100-900", std::string(40'000, 'x')), other = clipping("loc:2000", "Short.");
  for (int i = 0; i < 300; ++i) chapter.authors[0] += "; Writer " + std::to_string(i);
  other.authors = chapter.authors;
  const Annotations all{chapter, other, note("loc:7", std::string(40'000, 'n'))};
  EXPECT_EQ(capture(all).added, 3u);
  EXPECT_EQ(texts(), (Texts{std::string(32'768, 'x'), "Short.", std::string(32'768, 'n')}));
  EXPECT_EQ(capture(all), (Report{.unchanged = 3}));
}

TEST_F(Capture, OneThatIsTooLargeForTheLibraryKeepsNoOtherOut) {
  // JSON writes this character with six, so even 32,768 of them take 196,608. This mark is skipped
  // by itself, while the other, with its long chapter name, still arrives.
  DeviceAnnotation odd{.id = "odd", .text = std::string(40'000, '\1')}, named{.id = "named", .text = "Salt."};
  named.chapter = std::string(2'000, 'c');
  EXPECT_EQ(capture({odd, named}, Vendor::kobo), (Report{.added = 1, .unmatched = 1, .skipped = 1}));
  EXPECT_EQ(texts(), Texts{"Salt."});
}

// An entry of unknown kind is kept as soon as it has words, since they would be lost otherwise.
// Without words there is nothing to show, and it is skipped each time.
TEST_F(Capture, WordsInAnUnknownLanguageAreKept) {
  DeviceAnnotation odd = clipping("", "Noted."), mark = clipping("", {});
  odd.kind = mark.kind = AnnotationKind::other;
  odd.other_kind = mark.other_kind = "unknown";
  EXPECT_EQ(capture({odd, mark}), (Report{.added = 1, .unmatched = 1, .skipped = 1}));
  EXPECT_EQ(capture({odd, mark}), (Report{.unchanged = 1, .skipped = 1}));
}

// A Kindle that has reached its limit gives a notice, or nothing, in place of the passage. Neither
// may become a highlight, and those already stored disappear at the next capture unless the user
// has made them a favourite.
TEST_F(Capture, WhatAKindleWithholdsIsInNoList) {
  const std::string notice = " <このアイテムのクリップの上限に達しました>";
  // Records a highlight straight into the cache under the key that a capture would give it, so
  // that captures find it as their own.
  const auto store = [&](const std::string& place, const std::string& text, bool is_favourite) {
    json::Value::Object fields{{"source", "kindle_clippings"},
                               {"source_key", "kc:one:emma/austen jane:highlight:" + place},
                               {"kind", "highlight"},
                               {"text", text},
                               {"source_title", "Emma"},
                               {"favourite", is_favourite},
                               {"location", json::to_value(model::Location{"kindle_location", std::stod(place)})}};
    cache().record({core::sync::create("highlight", core::Id::random().text(), std::move(fields))});
  };
  store("1", notice, false);  // as former versions did
  store("2", "", false);
  store("3", notice, true);
  EXPECT_EQ(capture({clipping("loc:1", {}), clipping("loc:4", {}), note("loc:5", "")}), (Report{.skipped = 3}));
  // The notice at 1 and the empty text at 2 are gone; the favourite at 3 remains. The report does
  // not count the removals.
  EXPECT_EQ(texts(), Texts{notice});
  // The removals were not the user's, so the real words may still come in at the same places.
  EXPECT_EQ(capture({clipping("loc:1", "Handsome"), clipping("loc:2", "and clever")}).added, 2u);
  EXPECT_EQ(texts(), (Texts{notice, "Handsome", "and clever"}));
}

// An entry that cannot be read counts twice in the report, as skipped and as unreadable, so that
// the summary can tell the user of it instead of showing nothing.
TEST_F(Capture, AFileThatCannotBeReadIsNoEmptyOne) {
  const DeviceAnnotation odd{.kind = AnnotationKind::other, .other_kind = "unreadable"};
  const Report report = capture({odd, odd});
  EXPECT_EQ(report, (Report{.skipped = 2, .unreadable = 2}));
  EXPECT_TRUE(summary(report).contains("2 entries"));
}

// Two marks are one passage if their places touch and one text contains the other, or if the end
// of one runs into the start of the other for long enough; the longer or later one then stays.
// "rained all the day" is enough to join two marks, a shared "the" is not. Equal texts at distant
// places stay two, and a highlight never merges with a note.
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
      {{note("loc:1", "Kept."), note("loc:1", "")}, {"Kept."}},
      {{clipping("loc:1", "Marked."), note("loc:1", "Noted.")}, {"Marked.", "Noted."}}};
  int number = 0;
  for (auto [annotations, expected] : cases) {
    // A new source and title for each run, so that nothing stored by an earlier case can be taken
    // for a match.
    const auto read_in = [&](const std::string& book) {
      source.id = book;
      for (DeviceAnnotation& one : annotations) one.title = book;
    };
    read_in("together" + std::to_string(++number));
    capture(annotations);
    EXPECT_EQ(texts(), expected) << source.id;
    // Marks that arrive one capture at a time must end up the same as those read together. Here
    // the first is known only from the cache.
    read_in("apart" + std::to_string(number));  // with the reader's file emptied between them
    for (const DeviceAnnotation& one : annotations) capture({one});
    EXPECT_EQ(texts(), expected) << source.id;
  }
}

TEST_F(Capture, ShuffledExtendedAndNeighbouringHighlightsGiveOneAPassage) {
  std::mt19937 random(support::seed());
  constexpr int passages = 60, words_of_passage = 6, words_of_location = 8;
  // Words are numbered through the whole book and eight share a location. Passage 1 starts as
  // words 8 to 9 at location 1; widened by two it is words 6 to 11 at locations 0 to 1. It then
  // shares location 0 with passage 0, so the place alone cannot keep them apart.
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
  // Both changes have to outlast the captures below, though the file goes on bringing these two
  // passages.
  cache().record({core::sync::set_field("highlight", noted.id.text(), "note", "Mine."),
                  core::sync::delete_entity("highlight", deleted.id.text())});

  for (const int wider : {1, 2}) {
    // About half of the passages get a wider mark in each round, and the narrower ones stay in the
    // file, as in a list that is only ever added to.
    for (int passage = 0; passage < passages; ++passage)
      if (random() % 2) file.push_back(mark(passage, 2 - wider, 3 + wider));
    std::ranges::shuffle(file, random);
    for (DeviceAnnotation& one : file) one.note = "The reader's.";
    // Not even the deleted passage may be added again when a wider mark of it turns up.
    EXPECT_EQ(capture(file).added, 0u);
    EXPECT_EQ(capture(file), (Report{.unchanged = passages}));
  }
  std::set<int> seen;
  // The text begins with "<" and the number of its first word, and dividing by six gives the
  // passage however far the mark was widened: both 8 and 6 give 1.
  for (const std::string& text : texts()) seen.insert(std::stoi(text.substr(1)) / words_of_passage);
  // All but the deleted one.
  EXPECT_EQ(seen.size(), passages - 1u);
  // The reader's own note does not replace the one written here.
  EXPECT_EQ(cache().highlight(noted.id)->note, "Mine.");
  EXPECT_TRUE(cache().highlight(deleted.id)->deleted);
}

// The title on the reader is in another script, so only the ISBN can lead to the library's book.
// The highlight still shows the title that the reader gives.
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

  // The reader now goes by "two" and was formerly "one", under which the highlight is stored.
  source = {"two", "one"};
  // A Kobo's list is complete, so what is missing from it is marked as hidden but kept. Doing so
  // again changes nothing.
  EXPECT_EQ(capture({}, Vendor::kobo), (Report{.hidden = 1}));
  EXPECT_EQ(capture({}, Vendor::kobo), Report());
  mark.text.reset();
  // The mark comes back without its text. This only takes the hidden mark away: the stored words
  // stay, as the comparison with `made` shows.
  EXPECT_EQ(capture({mark}, Vendor::tolino), (Report{.updated = 1}));
  EXPECT_EQ(cache().highlight(made.id), made);
}

TEST_F(Capture, ANoteFollowsWhatTheReaderAddsToItAndItsNeighbourStays) {
  const auto dated = [](std::string text, const char* time) {
    DeviceAnnotation made = note("loc:7", std::move(text));
    made.created = time;
    return made;
  };
  const DeviceAnnotation first = dated("Ask Marit.", "2024-03-05 10:20"), other = dated("True!", "2024-03-06 10:20");
  capture({first});
  // An emptied file of clippings does not hide what came from it earlier, and a second note at the
  // same place is not taken for a new wording of the first.
  EXPECT_EQ(capture({other}), (Report{.added = 1, .unmatched = 1}));  // the file was emptied between them
  EXPECT_EQ(capture({first, other}), (Report{.unchanged = 2}));
  const DeviceAnnotation more = dated("Ask Marit. And Jonas.", "2024-03-07 10:20");
  // The new text begins with the old one and is dated later, so it is the same note, continued.
  // The neighbour at the same place is left alone.
  EXPECT_EQ(capture({other, more}), (Report{.updated = 1, .unchanged = 1}));
  EXPECT_EQ(texts(), (Texts{"Ask Marit. And Jonas.", "True!"}));

  // Shortens each note as a user might. The file still holds the longer texts, which were taken in
  // before and must not come back over the edits.
  for (const Highlight& one : stored())
    cache().record({core::sync::set_field("highlight", one.id.text(), "note", one.note->substr(0, 4))});
  EXPECT_EQ(capture({other, more}), (Report{.unchanged = 2}));
  EXPECT_EQ(texts(), (Texts{"Ask ", "True"}));
}

TEST_F(Capture, AKobosNoteFollowsWhatWasAddedSinceItWasEditedHere) {
  DeviceAnnotation mark{.id = "a", .location = "span", .text = "Clever", .note = "Ask"};
  capture({mark}, Vendor::kobo);
  // Lets an hour pass and captures the mark with a new note, changed on the reader at a time
  // relative to now. `later` is negative in each call, so the change lies in the past.
  const auto add = [&](const char* note, std::chrono::milliseconds later) {
    clock.advance(std::chrono::hours(1));
    mark.note = note;
    mark.modified = core::utc_text((clock.unix_ms() + later.count()) / 1000);
    capture({mark}, Vendor::kobo);
    return stored().at(0).note;
  };
  // Changed since the last capture, and it continues the stored note: taken.
  EXPECT_EQ(add("Ask Marit", -std::chrono::minutes(1)), "Ask Marit");
  // Two hours back is before the last capture, an hour ago, so the longer text is not taken.
  EXPECT_EQ(add("Ask Marit, too", -std::chrono::hours(2)), "Ask Marit");
  // Recent enough, but it does not continue the stored note and would wipe it out.
  EXPECT_EQ(add("Tell her", -std::chrono::minutes(1)), "Ask Marit");

  // Another computer has brought it as it was then, and the sync kept both.
  const Highlight older = stored().at(0);
  // The copy gets the older key with an addition made from its own words, so that both can stand
  // side by side.
  const json::Value::Object fields{{"source", "kobo"},
                                   {"source_key", core::sync::key_beside(older.source_key, "CleverTell her")},
                                   {"text", "Clever"},
                                   {"note", "Tell her"}};
  cache().record({core::sync::create("highlight", core::Id::random().text(), fields)});
  // The mark now fits the copy, whose note it has, so the older one counts as no longer on the
  // reader.
  EXPECT_EQ(capture({mark}, Vendor::kobo), (Report{.updated = 1, .hidden = 1}));
  EXPECT_TRUE(cache().highlight(older.id)->hidden_at_source);
}

// Runs something when the first portion of a capture is recorded, which happens on another thread than the test's.
struct FirstPortion final : core::Clock {
  explicit FirstPortion(std::function<void()> then) : then(std::move(then)) {}
  Time now() const override { return {}; }
  // The action is swapped for an empty one before it runs, so it happens once even if it asks for
  // the time itself. The test's own thread never sets it off. The time returned is the same at
  // each call.
  std::uint64_t unix_ms() const override {
    if (std::this_thread::get_id() != test) std::exchange(then, [] {})();
    return support::ManualClock().unix_ms();
  }
  void wait(std::unique_lock<std::mutex>&, std::condition_variable_any&, const core::Stop&, Time,
            const std::function<bool()>&) const override {}
  const std::thread::id test = std::this_thread::get_id();
  // Mutable because `unix_ms` is const and yet has to use the action up.
  mutable std::function<void()> then;
};

// A stop requested during the first portion ends the capture with an exception, but what was
// recorded by then stays. The next capture counts on from there: if 100 were stored, it adds 900
// and finds 100 unchanged.
TEST_F(Capture, EndsWhenAskedToAndTheNextGoesOn) {
  Annotations all;
  for (int i = 0; i < 1'000; ++i) all.push_back(note("loc:" + std::to_string(i), "Note " + std::to_string(i)));
  std::stop_source stop;
  const FirstPortion asking([&] { stop.request_stop(); });
  const features::MatchIndex library({});
  const features::HighlightCapture marks{Vendor::amazon, source, all};
  EXPECT_THROW(
      features::capture_highlights(core.edits, *core.accounts.current(), asking, marks, library, stop.get_token()),
      core::Cancelled);
  const auto begun = static_cast<std::uint32_t>(stored().size());
  // At least one portion has to be there and most of the list must be missing, or the stop came
  // too late to show anything.
  EXPECT_GT(begun, 0u);
  EXPECT_LT(begun, 500u);
  EXPECT_EQ(capture(all), (Report{.added = 1'000 - begun, .unchanged = begun, .unmatched = 1'000 - begun}));
  EXPECT_EQ(stored().size(), 1'000u);
}

// The user edits a highlight while a capture is busy changing all 1,000 of them. The capture must
// not write over the edit from what it knew when it began.
TEST_F(Capture, WhatIsEditedMeanwhileStays) {
  Annotations all;
  for (int i = 0; i < 1'000; ++i) all.push_back(note("loc:" + std::to_string(i), "Note " + std::to_string(i)));
  capture(all);
  for (DeviceAnnotation& one : all) one.note->append(", and more"), one.created = "2024-03-05 10:20";
  // The edit aims at the highest id, to reach a highlight that the first portion does not hold.
  const core::Id last = std::ranges::max(stored(), {}, &Highlight::id).id;
  const FirstPortion editing([&] {
    // Handed to `core.edits`, through which the capture runs too, instead of being recorded from
    // within the clock's call.
    core.edits.start([&](const core::Stop&) {
      cache().record({core::sync::set_field("highlight", last.text(), "note", "My own.")});
    });
  });
  features::capture_highlights(core.edits, *core.accounts.current(), editing, {Vendor::amazon, source, all},
                               features::MatchIndex({}), {});
  const Texts now = texts();
  EXPECT_TRUE(now.contains("My own."));
  // One fewer than 1,000, as the edited note keeps the user's words.
  EXPECT_EQ(std::ranges::count_if(now, [](const std::string& text) { return text.ends_with(", and more"); }), 999);
}

TEST_F(Capture, AColourChosenHereStaysUntilTheKoboChangesTheHighlight) {
  DeviceAnnotation mark{.id = "a", .location = "span", .text = "Clever", .colour = "yellow"};
  capture({mark}, Vendor::kobo);
  const auto colour = [&] { return stored().at(0).colour; };
  // The Kobo goes on saying yellow with no newer change, which must not undo the choice made here.
  cache().record({core::sync::set_field("highlight", stored().at(0).id.text(), "colour", "green")});
  EXPECT_EQ(capture({mark}, Vendor::kobo), (Report{.unchanged = 1}));
  EXPECT_EQ(colour(), "green");

  clock.advance(std::chrono::hours(1));
  mark.colour = "pink";
  // A change on the reader an hour after the choice here is the newer one, so its colour wins.
  mark.modified = core::utc_text(clock.unix_ms() / 1000);
  capture({mark}, Vendor::kobo);
  EXPECT_EQ(colour(), "pink");
}

TEST_F(Capture, ASecondKindleAddsOnlyWhatTheFirstLacks) {
  DeviceAnnotation dated = note("loc:7", "Mine.");
  dated.created = "2024-03-05 10:20";
  Annotations all{clipping("loc:1-2", "It rained."), clipping("page:iv", "We stayed."), dated,
                  clipping("loc:x", "Lost.")};
  // A bookmark without a book is stored but not counted as unmatched, hence four of five.
  all.push_back({.kind = AnnotationKind::bookmark, .title = "Emma", .authors = {"Austen, Jane"}, .location = "loc:9"});
  EXPECT_EQ(capture(all), (Report{.added = 5, .unmatched = 4})) << "no list shows bookmarks";
  for (const Highlight& one : stored()) {
    if (one.note) cache().record({core::sync::set_field("highlight", one.id.text(), "note", "Mine, edited.")});
    if (one.text == "We stayed.") cache().record({core::sync::delete_entity("highlight", one.id.text())});
  }
  const auto queued = cache().pending_summary().queued;
  source.id = "two";
  // The marks are recognised by passage, place and date although the second reader's keys differ.
  // Neither the edited note nor the deleted highlight comes back, and nothing is queued for the
  // sync.
  EXPECT_EQ(capture(all), (Report{.unchanged = 5}));
  EXPECT_EQ(cache().pending_summary().queued, queued);

  all[0].text = "It rained all day.";  // as this one has it
  all[2].note = "Another.";
  all[2].created = "2024-03-06 10:20";
  // Within one reader a longer text would extend the stored one. From another Kindle it is added
  // beside it, and so is the note with other words and another date.
  EXPECT_EQ(capture(all), (Report{.added = 2, .unchanged = 3, .unmatched = 2}));
  EXPECT_EQ(capture(all), (Report{.unchanged = 5}));
}

TEST_F(Capture, ASecondKoboThatHoldsTheSameAddsNothing) {
  DeviceAnnotation mark{
      .id = "a", .title = "Emma", .location = "span", .text = "Clever", .created = "2024-03-05T10:20:00Z"};
  capture({mark}, Vendor::kobo);
  const core::Id made = stored().at(0).id;
  // Leaves the highlight marked as hidden, which the second reader has to undo.
  capture({}, Vendor::kobo);  // it was emptied for the next owner
  source.id = "two";
  mark.text = "Handsome, clever";
  // The same mark under another reader's id updates the one highlight, with its longer text,
  // instead of adding a second.
  EXPECT_EQ(capture({mark}, Vendor::kobo), (Report{.updated = 1}));
  EXPECT_EQ(cache().highlight(made)->text, mark.text);
  EXPECT_FALSE(cache().highlight(made)->hidden_at_source);
  // The highlight is stored under the first reader's id, so its absence from the second does not
  // hide it.
  EXPECT_EQ(capture({}, Vendor::kobo), Report());  // the first one may have it
}

TEST_F(Capture, WhatAFileHasBroughtComesNotAgain) {
  // Stores a highlight as an import from a file does, with its own id as its key. Such a key does
  // not contain the reader's id, so `stored` and `texts` leave these out.
  const auto import = [&](const char* title, const char* text, const char* note) {
    const std::string id = core::Id::random().text();
    json::Value::Object fields{{"source", "import_readwise"}, {"source_key", id}, {"source_title", title}};
    fields["text"] = text, fields["note"] = note;
    cache().record({core::sync::create("highlight", id, fields)});
    return id;
  };
  import("Emma: A Novel", "It  rained.", "Mine.");
  cache().record({core::sync::delete_entity("highlight", import("Emma", "Unwanted.", "x"))});
  import("Persuasion", "We stayed.", "x");
  const Annotations all{clipping("loc:1", "It rained."), note("loc:1", "Mine."), clipping("loc:5", "Unwanted."),
                        clipping("loc:7", "We stayed."), clipping("loc:9", "It rained.")};
  // The import covers the first passage, despite its double space and the subtitle, as well as the
  // note attached to it. A deleted import counts too. "We stayed." was imported for another book,
  // and one import stands for one passage only, so the same words at 9 are new.
  EXPECT_EQ(capture(all), (Report{.added = 2, .unchanged = 3, .unmatched = 2}));
  EXPECT_EQ(texts(), (Texts{"It rained.", "We stayed."}));
  EXPECT_EQ(capture(all), (Report{.unchanged = 5}));

  const DeviceAnnotation mark{
      .id = "a", .title = "Persuasion", .location = "span", .text = "We stayed.", .note = "New"};
  // Text and book are those of an import, but the note is another, so this mark is not the same.
  EXPECT_EQ(capture({mark}, Vendor::kobo).added, 1u);
}

TEST_F(Capture, WhatTwoComputersTakeInBeforeTheySyncIsOneHighlight) {
  Annotations all{clipping("loc:1-2", "It rained."), clipping("loc:9", "Unwanted."), note("loc:7", "Mine.")};
  for (DeviceAnnotation& one : all) one.created = "2024-03-05 10:20";
  capture(all);
  for (const Highlight& one : stored()) {
    if (one.note) cache().record({core::sync::set_field("highlight", one.id.text(), "note", "Mine, edited.")});
    if (one.text == "Unwanted.") cache().record({core::sync::delete_entity("highlight", one.id.text())});
  }

  // The other computer takes the marks in an hour after the edits here. Its later records must not
  // win over them.
  clock.advance(std::chrono::hours(1));
  const auto other = core.accounts.prepare(folder / "other", {});
  features::capture_highlights(core.edits, *other, clock, {Vendor::amazon, {"two"}, all}, features::MatchIndex({}), {});
  // Both batches are fetched before either is applied, so each side receives just what the other
  // recorded by itself.
  const auto here = cache().pending_batch(100).ops, there = other->cache->pending_batch(100).ops;
  cache().apply_remote(there, "1");
  other->cache->apply_remote(here, "1");
  for (const cache::Cache* each : {&cache(), other->cache.get()}) {
    Texts texts;
    for (const Highlight& one : each->list_highlights({})) texts.insert(one.text + one.note.value_or(""));
    // Both computers end with one highlight per passage, with the note as edited here and without
    // the one deleted here.
    EXPECT_EQ(texts, (Texts{"It rained.", "Mine, edited."}));
  }
  EXPECT_EQ(capture(all), (Report{.unchanged = 3}));
}

// As former versions have stored clippings whose places they could not read, and the only note of a page.
TEST_F(Capture, KnowsWhatIsStoredUnderOlderKeys) {
  using Location = std::optional<model::Location>;
  // `key` is the end of an old key, from its kind on, and `location` is what was stored with it.
  // `read` is how the same reader's entry is understood now; `added` is 1 only if it is a
  // different mark.
  struct Case {
    std::string key;
    Location location;
    DeviceAnnotation read;
    std::uint32_t added = 0;  // beside it
  };
  const auto dated = [](DeviceAnnotation one, const char* time) {
    one.created = time;
    return one;
  };
  // Has no text by which it could be recognised.
  DeviceAnnotation mark = clipping("loc:9", {});
  mark.kind = AnnotationKind::bookmark;
  // In the second case the words differ and only the equal date shows that it is the same note. In
  // the third the words are equal but the page is another, so it has to be added.
  const Case cases[] = {{"note:p5", {{"page", "5"}}, note("page:5", "first")},
                        {"note:p5", {{"page", "5"}}, dated(note("page:5", "since edited"), "2024-03-05 10:20")},
                        {"note:p5", {{"page", "5"}}, note("page:6", "first"), 1},
                        {"note:p（位置", {{"page", "（位置"}}, note("loc:74", "first")},
                        {"highlight:p（位置", {{"page", "（位置"}}, clipping("loc:73-74", "first")},
                        {"highlight:t0123456789abcdef", {}, clipping("loc:73-74", "first")},
                        {"highlight:p5", {{"page", "5"}}, clipping("loc:73-74", "first")},
                        {"highlight:p5-5", {{"page", "5-5"}}, clipping("page:5", "first")},
                        {"highlight:p5", {{"page", "5"}}, clipping("page:5-6", "first")},
                        {"bookmark:p（位置", {{"page", "（位置"}}, mark}};
  int number = 0;
  for (const auto& [key, location, read, added] : cases) {
    source.id = "old" + std::to_string(++number);  // and so is the book
    const std::string kind = key.substr(0, key.find(':'));
    json::Value::Object fields{{"source", "kindle_clippings"},
                               {"source_key", "kc:" + source.id + ":" + source.id + "/austen jane:" + key},
                               {"kind", kind},
                               {"text", kind == "highlight" ? "first" : ""},
                               {"book_id", nullptr},
                               {"source_title", source.id},
                               {"highlighted_at", "2024-03-05T10:20:00Z"}};
    if (kind == "note") fields["note"] = "first";
    if (location) fields["location"] = json::to_value(*location);
    cache().record({core::sync::create("highlight", core::Id::random().text(), std::move(fields))});
    // A second mark goes on the same page where pages are known, to show that it is not taken for
    // the stored one.
    const std::string there = read.location.starts_with("page:") ? read.location : "loc:99";
    Annotations file{read, kind == "note" ? note(there, "second") : clipping(there, "second")};
    for (DeviceAnnotation& one : file) one.title = source.id;
    // The second mark is new in each case, which is the 1.
    EXPECT_EQ(capture(file).added, 1 + added) << number << key;
    EXPECT_EQ(capture(file), (Report{.unchanged = 2})) << number << key;
  }
}

// Former versions took "23 March 12" for a day of the year 12.
TEST_F(Capture, MarksFromTheYear12GetTheirYearAndAreTheSame) {
  Annotations file{clipping("loc:7", "Handsome, clever, and rich"), note("loc:9", "Ask Marit")};
  for (DeviceAnnotation& one : file) one.created = "2012-03-23 08:30";
  capture(file);
  const std::string day = stored().at(0).highlighted_at.value();
  // Turns "2012" into "0012", as it would have been stored, and adds a note that the correction
  // has to spare.
  for (const Highlight& one : stored())
    cache().record({core::sync::set_field("highlight", one.id.text(), "highlighted_at", "00" + day.substr(2)),
                    core::sync::set_field("highlight", one.id.text(), "note", "Marit knows")});
  EXPECT_EQ(capture(file).added, 0u);
  for (const Highlight& one : stored()) {
    EXPECT_EQ(one.highlighted_at, day);
    EXPECT_EQ(one.note, "Marit knows");
  }
}

// The volumes share a series title, an author and even their marks, and only the subtitle tells
// them apart. Three marks in each of two volumes have to remain six.
TEST_F(Capture, VolumesKeepTheirOwnMarksAndGetTheirOwnBooks) {
  const char* const titles[] = {"The Lantern Road: The First Night", "The Lantern Road: The Second Night"};
  Annotations all;
  for (const char* title : titles)
    for (DeviceAnnotation one : {clipping("loc:7", "It rained."), note("loc:7", "Mine."), note("page:7", "Mine.")}) {
      one.title = title;
      all.push_back(one);
    }
  const auto add = [&](const char* title) {
    return add_book({{"metadata", json::to_value(model::BookMetadata{title, {{"Jane Austen"}}})}});
  };
  const core::Id first = add(titles[0]);
  books = {{.device_key = "file", .metadata = {titles[1], {{"Jane Austen"}}}}};
  // Links the second volume's file to the first volume. All six marks then get that book, so none
  // is unmatched.
  library_books = {{"file", first}};  // as former versions took it for
  EXPECT_EQ(capture(all), (Report{.added = 6}));
  library_books = {};
  // Without the link there is still no better book for the second volume, so its marks stay where
  // they are.
  EXPECT_EQ(capture(all), (Report{.unchanged = 6}));

  const core::Id second = add(titles[1]);
  const std::string unwanted = stored().at(3).id.text();  // of any book
  // Taking a highlight away from its book is the user's choice, and a later match must not reverse
  // it.
  cache().record({core::sync::set_field("highlight", unwanted, "book_id", nullptr)});
  // Two of the second volume's marks move to their own book. The three of the first volume and the
  // one without a book stay.
  EXPECT_EQ(capture(all), (Report{.updated = 2, .unchanged = 4}));
  for (const Highlight& one : stored()) {
    const auto book =
        one.id.text() == unwanted ? std::nullopt : std::optional(one.source_title == titles[0] ? first : second);
    EXPECT_EQ(one.book_id, book) << one.source_key;
  }
}

// A known link between the reader's file and the library outweighs the titles, which have nothing
// in common here.
TEST_F(Capture, ABookThatTheReaderIsKnownToHaveTakesItsHighlights) {
  const core::Id arrakis = add_book({{"title", "Arrakis"}});
  books = {{.device_key = "file", .metadata = {.title = "Emma", .authors = {{"Jane Austen"}}}}};
  library_books = {{"file", arrakis}};
  capture({clipping("loc:7", "It rained.")});
  EXPECT_EQ(stored().at(0).book_id, arrakis);
}

// Other ids would bring all highlights of all readers a second time.
TEST(SourceIds, NeverChange) {
  using features::source_device_ids;
  const core::Digest salt = core::blake3("salt");
  // The spaces around the second argument do not count: the former id below is the same without
  // them, and with another third argument.
  const features::SourceIds ids = source_device_ids(Vendor::amazon, " G090G1 ", "stable", salt);
  EXPECT_EQ(ids.id, "kd9d094b5959d76b35c888b1f");
  EXPECT_EQ(ids.former, "89b827608369b29746c7188c");
  EXPECT_EQ(source_device_ids(Vendor::amazon, "G090G1", "other", {}), features::SourceIds{*ids.former});
  // With nothing but a space in the second argument, the third takes its place, reduced to its
  // letters and digits and put after an "i". There is no former id in this case.
  EXPECT_EQ(source_device_ids(Vendor::kobo, " ", "AB-12 cd/34", salt), features::SourceIds{"iAB12cd34"});
}

}  // namespace
