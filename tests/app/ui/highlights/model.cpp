/*
 * Runs the highlights and review models without a window, on the fake library service and a
 * hand-driven event loop. Two tests mix random operations with failing requests and compare the
 * model with the fake's own answer or with a record of what was typed; the others pin down single
 * behaviours, from fetching to dates. Requests are answered while the loop runs, so calls made
 * without a run_steps() between them overlap on purpose. Where a test edits `stored` directly, it
 * plays another computer.
 */
#include <random>

#include "app/ui/highlights/review_model.h"
#include "app/ui/highlights/style.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/reader/model.h"
#include "core/base/time.h"
#include "tests/app/ui/highlights/marked.h"
#include "tests/support/seed.h"

namespace app {
namespace {

using Order = HighlightsModel::Order;
using Scope = HighlightScope;

// One generator feeds all draws, so adding or reordering a below() call changes every later step
// for the same seed.
struct HighlightsAtRandom : Marked {
  std::mt19937 random{support::seed()};

  // Gives 0 to n - 1; n must be positive, as the remainder by zero is undefined.
  int below(int n) { return int(random() % unsigned(n)); }
  // Stops at a marker of its own instead of calling run_steps(), so requests may still be open
  // when the next random step comes. The captured local is sound because until() returns only
  // after the marker has set it.
  void answerSome() {  // those that are on their way now
    bool is_through = false;
    loop.post([&] { is_through = true; });
    loop.until([&] { return is_through; });
  }
  // Clears the method's earlier error first, so a failure lasts until the next draw for that
  // method, about one time in three.
  void failSometimes(const char* method) {
    fakes.library.errors.erase(method);
    if (below(3) == 0) fakes.library.errors[method] = full;
  }
};

// Not built on Marked, whose constructor reloads the library and would hide whether the counts
// come without that.
struct HighlightsAtStart : Screen {};

}  // namespace

TEST_F(HighlightsAtRandom, TheListIsThatOfTheNewestFilterAndHoldsTheSelection) {
  // Without a watcher the model reads no list, and the items could not follow the steps.
  const Action unwatch = model.watch();
  const Scope scopes[] = {{}, {Scope::favourites}, {Scope::unmatched}, {Scope::book, book(1)}, {Scope::tag, "sea"}};
  for (int round = 0; round < 300; ++round) {
    for (int step = below(8); step-- > 0;) {
      const core::Id id = mark(1 + below(5));
      failSometimes("setHighlightFavourite"), failSometimes("setHighlightTags");
      switch (below(11)) {
        case 0: model.show(scopes[below(5)]); break;
        // Half the searches are empty; of the others, "0" occurs in none of the passages and so
        // covers the empty list.
        case 1: model.search = below(2) ? "" : std::to_string(below(5)); break;
        case 2: model.colour = below(2) ? std::nullopt : std::optional("green"); break;
        case 3: model.toggleFavourite(id); break;
        case 4: below(2) ? model.addTag(id, " #sea") : model.removeTag(id, "sea"); break;
        case 5: model.link(id, below(2) ? std::nullopt : std::optional(fakes::id(1))); break;
        // Selects only what the model can find and otherwise clears the selection, so the
        // assertion below tests the model's upkeep and not a bad choice made here.
        case 6: model.selectedID = model.find(id) ? id.text() : ""; break;
        case 7: library.reload(); break;
        // Removes while five are stored and otherwise performs the toast's action, the undo of a
        // removal, so the set does not run empty.
        case 8: stored.size() == 5 ? model.remove(id) : library.toasts.performAction(); break;
        default: answerSome();
      }
    }
    loop.run_steps();
    // The fake is asked with the filters the model holds now. An answer to an older filter that
    // arrived late and replaced the list would show as a difference, in order as well as in
    // content.
    const auto wanted = loop.result(
        fakes.highlights.highlights({.book_id = model.scope->bookId(),
                                     .tag = model.scope->kind == Scope::tag ? std::optional("sea") : std::nullopt,
                                     .search = *model.search,
                                     .colour = *model.colour,
                                     .favourites_only = model.scope->kind == Scope::favourites,
                                     .unmatched_only = model.scope->kind == Scope::unmatched}));
    ASSERT_EQ(*model.items, *wanted);
    ASSERT_TRUE(model.selectedID->empty() || model.selected());
    // The total ignores the filters, so it is compared with the whole store.
    ASSERT_EQ(model.counts->all, stored.size());
  }
}

// Each text is stored, still there, or given up by the reader.
TEST_F(HighlightsAtRandom, NothingTypedIsLost) {
  ReviewModel& review = library.get<ReviewModel>();
  const Action unwatch = model.watch();
  std::map<core::Id, std::string> notes;  // typed last
  // Quotes that must still be found, in the store or in the draft; those typed over or discarded
  // are taken out.
  std::set<std::string> quotes;
  const auto storedNote = [&](const core::Id& id) { return fakes.highlights.highlight(id)->note.value_or(""); };
  const auto isStored = [&](const std::string& text) {
    return std::ranges::count(stored, text, &model::Highlight::text);
  };
  for (int step = 0; step < 3000; ++step) {
    // A copy, because a created highlight is appended to `stored` and may move its elements.
    const model::Highlight one = stored[std::size_t(below(5))];
    // The step number makes each text unique, so finding it tells exactly which typing survived.
    const std::string text = "text " + std::to_string(step);
    failSometimes("setHighlightNote"), failSometimes("createHighlight");
    switch (below(10)) {
      case 0:
      case 1: model.note(one).set(notes[one.id] = text); break;
      case 2: model.saveNote(one.id); break;
      case 3: model.show(Scope{Scope::Kind(below(3))}); break;
      case 4:
        // Sends the card back with the note as it was stored, while a newer one may be typed in
        // the model; the check after the switch expects the typed one to win.
        review.editingNote = one;
        review.saveNote();
        break;
      case 5:
        model.adding = true;
        quotes.erase(model.draft->text);  // typed over
        model.draft = HighlightsModel::Draft{*quotes.insert(text).first};
        break;
      case 6: model.add(); break;
      case 7: {
        // Leaving is tried in about one step of fifty, so unsaved texts can pile up in between.
        if (below(5)) break;
        std::optional<bool> may_leave;
        library.save([&](bool may) { may_leave = may; });
        // While no verdict has come, a question must be standing; value() throws if there is none,
        // so a stuck save fails the test instead of looping.
        for (loop.run_steps(); !may_leave; loop.run_steps()) {
          LeaveQuestion& question = library.get<LeaveQuestion>();
          const std::string message = question.message.get().value();
          // Cuts the text out of its quotation marks: “text 12” in the message gives "text 12".
          const std::size_t from = message.find("text ");
          const std::string asked = message.substr(from, message.rfind("”") - from);
          const bool discard = below(2);
          // The question does not tell the test whether it means a note or a quote, so the text is
          // dropped from both records.
          if (discard)
            quotes.erase(asked), std::erase_if(notes, [&](const auto& note) { return note.second == asked; });
          question.answer(discard);
        }
        if (!*may_leave) break;
        // Permission to leave means that all remaining texts are stored, and a quote exactly once:
        // a repeated request that stored it twice fails here.
        for (const auto& [id, note] : notes) ASSERT_EQ(storedNote(id), note);
        for (const std::string& quote : quotes) ASSERT_EQ(isStored(quote), 1);
        break;
      }
      default: answerSome();
    }
    // Holds after every step, even with failed or open requests: noteOf() must give the typed note
    // although the highlight read from the fake may still have the old one.
    for (const auto& [id, note] : notes) ASSERT_EQ(model.noteOf(*fakes.highlights.highlight(id)), note);
    for (const std::string& quote : quotes) ASSERT_TRUE(isStored(quote) || model.draft->text == quote);
  }
}

TEST_F(HighlightsAtStart, AreCountedThoughNoSyncHasEnded) {
  computer.wait(std::chrono::milliseconds(20));
  loop.run_steps();
  EXPECT_TRUE(library.get<HighlightsModel>().counts.peek());
}

TEST_F(Marked, AListIsReadOnlyWhileItIsShownAndAFilterReadsNothingElse) {
  EXPECT_EQ(fakes.library.asked("highlights"), 0);
  const Action unwatch = model.watch();
  loop.run_steps();
  // The summaries asked for so far serve as a baseline, since the claim is only that a search adds
  // none.
  const int summaries = fakes.library.asked("highlightSummary");
  model.search = "passage 2";
  loop.run_steps();
  EXPECT_EQ(model.items->size(), 1u);
  EXPECT_EQ(fakes.library.asked("highlights"), 2);
  EXPECT_EQ(fakes.library.asked("highlightSummary"), summaries);
  unwatch();
  library.reload();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("highlights"), 2);
}

TEST_F(Marked, AnOpenBookAndTheHighlightsFollowEachOther) {
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  loop.run_steps();
  // Characters 4 up to but not including 8 are "salt".
  reader->highlight({.segment_text = "the salt road", .start = 4, .end = 8}, {}, false);
  loop.run_steps();
  EXPECT_EQ(model.counts->all, 6u);

  const int painted = reader->marksVersion;
  model.note(stored.back()).set("Mine");
  model.saveNote(stored.back().id);
  loop.run_steps();
  EXPECT_GT(*reader->marksVersion, painted);
}

// The four calls are made before any answer, so each must build on the one before it and not on
// the stored tags. Blanks and # are stripped, the second "sea" is a duplicate, and "##" leaves
// nothing to add.
TEST_F(Marked, TwoQuickTagsAreBothKept) {
  const Action unwatch = model.watch();
  loop.run_steps();
  for (const char* tag : {"sea", " #salt# ", "sea", "##"}) model.addTag(mark(1), tag);
  loop.run_steps();
  EXPECT_EQ(stored[0].tags, (std::vector<std::string>{"sea", "salt"}));
}

TEST_F(Marked, TheReviewsCardFollowsQuickStarsAndChangesMadeElsewhere) {
  ReviewModel& review = library.get<ReviewModel>();
  review.start();
  loop.run_steps();
  review.toggleFavourite(), review.toggleFavourite();
  loop.run_steps();
  EXPECT_FALSE(stored[0].favourite);

  // The refused star must be taken back from the card, not merely be absent from the store.
  fakes.library.errors["setHighlightFavourite"] = full;
  review.toggleFavourite();
  loop.run_steps();
  EXPECT_FALSE(review.current()->favourite);

  stored[0].note = "From the other computer";
  library.reload();
  loop.run_steps();
  EXPECT_EQ(review.current()->note, stored[0].note);
}

TEST_F(Marked, TheReviewGoesOnWithWhatIsStillDue) {
  ReviewModel& review = library.get<ReviewModel>();
  review.start();
  loop.run_steps();
  stored.erase(stored.begin());  // on the other computer
  // Answers a card whose highlight is gone from the store; the review moves on without an error.
  review.choose(model::ReviewChoice::keep);
  loop.run_steps();
  EXPECT_EQ(review.current()->id, mark(2));
  EXPECT_EQ(*model.lastError, std::nullopt);

  fakes.highlights.reviewed[mark(2)] = model::ReviewChoice::keep;
  stored[0].review = model::ReviewState{.due = "2026-01-01T00:00:00Z", .reps = 1};
  library.reload();
  loop.run_steps();
  EXPECT_EQ(review.current()->id, mark(3));
  EXPECT_EQ(review.position(), 1);

  // Finishes the review, then lets a day pass in two ways: the clock jumps and a wake event
  // follows, or the day is waited through. The limit of 1'000 ends the inner loop if a card never
  // goes away.
  for (const bool isAsleep : {true, false}) {
    for (int times = 0; times < 1'000 && review.current(); ++times)
      review.choose(model::ReviewChoice::keep), loop.run_steps();
    fakes.highlights.reviewed.clear();  // as the next day does
    if (isAsleep)
      computer.clock.advance(std::chrono::hours(24)), computer.desktop.send(Desktop::Event::wake);
    else
      computer.wait(std::chrono::hours(24));
    loop.run_steps();
    EXPECT_TRUE(review.current()) << isAsleep;
  }
}

TEST_F(Marked, TitleAndOrderSayWhatIsListed) {
  // Under the automatic order a search gives "best match", a book without one "by location", and
  // the rest "newest first". A search of blanks counts as none, and an order that was chosen wins
  // over the search.
  const struct {
    Scope scope;
    Order order;
    const char *search, *title, *label;
  } cases[] = {{{}, Order::automatic, "  ", "All Highlights", "newest first"},
               {{}, Order::shuffled, "", "Shuffle", "shuffled"},
               {{Scope::favourites}, Order::location, "x", "Favourites", "by location"},
               {{Scope::unmatched}, Order::automatic, "x", "Not Linked to a Book", "best match"},
               {{Scope::tag, "sea"}, Order::newest, "x", "#sea", "newest first"},
               {{Scope::book, book(1)}, Order::automatic, "", "The Salt Road", "by location"},
               {{Scope::book, book(9)}, Order::automatic, "x", "Highlights", "best match"}};
  for (const auto& [scope, order, search, title, label] : cases) {
    model.show(scope), model.setOrder(order), model.search = search;
    EXPECT_EQ(model.title(), title);
    EXPECT_EQ(model.orderLabel(), label);
  }
  EXPECT_EQ(model.copyText(stored[0]), "“passage 1”\n— The Salt Road");
  EXPECT_EQ(model.copyText({.source_authors = {"A", "B"}, .note = "Mine"}), "Mine\n— Unknown book · A, B");
}

TEST_F(Marked, NeighboursOfOneChapterStandTogether) {
  for (const std::size_t i : {0, 1, 4}) stored[i].location = model::Location{.chapter = "A"};
  const Action unwatch = model.watch();
  model.setOrder(Order::location);
  loop.run_steps();
  using Groups = std::vector<HighlightsModel::ChapterGroup>;
  // A group is a chapter, its first index and its length. Only neighbours are joined, so "A"
  // appears twice around the two highlights without a chapter.
  EXPECT_EQ(model.chapterGroups(), (Groups{{"A", 0, 2}, {{}, 2, 2}, {"A", 4, 1}}));
  model.search = "passage";
  // Checked before the loop runs: a search ends the grouping at once, with the five items still
  // listed.
  EXPECT_EQ(model.chapterGroups(), (Groups{{{}, 0, 5}}));
}

TEST(HighlightDates, OfClippingsAreAsTheKindleWroteThem) {
  const std::int64_t now = std::int64_t(*core::parse_time("2026-06-15T12:00:00Z"));
  // Noon UTC on the 15th is already the 16th in Auckland, so the 14th is two days ago there.
  // Converting the clipping's time would make 00:24 the 13th in New York and 23:50 the 15th in
  // Berlin; its day must stay the 14th.
  for (const char* zone : {"America/New_York", "Europe/Berlin", "Pacific/Auckland"}) {  // there it is tomorrow
    const DateFrame here{now, zone};
    for (const char* time : {"2026-06-14T00:24:00Z", "2026-06-14T23:50:00Z"}) {
      const model::Highlight clipping{.source = "kindle_clippings", .highlighted_at = time};
      EXPECT_EQ(highlightRelativeDate(clipping, here), zone[0] == 'P' ? "2 days ago" : "yesterday") << zone;
      EXPECT_TRUE(highlightDateLabel(clipping, here).contains("14")) << zone;
    }
  }
}

TEST(HighlightDates, AreThoseOfTheReadersCalendar) {
  const DateFrame berlin{std::int64_t(*core::parse_time("2026-01-02T12:00:00Z")), "Europe/Berlin"};
  // Berlin is an hour ahead of UTC in January, so 23:30 on 31 December is already 1 January there,
  // yesterday as seen from the 2nd. A time that cannot be parsed gives no words.
  const std::pair<const char*, const char*> cases[] = {
      {"2025-12-31T23:30:00.5Z", "yesterday"}, {"2026-01-02T01:00:00Z", "today"},
      {"2026-01-05T12:00:00Z", "in 3 days"},   {"2025-12-18T12:00:00Z", "2 weeks ago"},
      {"2024-12-18T12:00:00Z", "1 year ago"},  {"soon", ""}};
  for (const auto& [time, words] : cases) EXPECT_EQ(relativeDate(time, berlin), words);
  // The year is left out when it is the current one in the reader's zone: 23:30 UTC falls in 2026
  // in Berlin, 22:30 still in 2025.
  EXPECT_FALSE(highlightDateLabel({.highlighted_at = "2025-12-31T23:30:00Z"}, berlin).contains("202"));
  EXPECT_TRUE(highlightDateLabel({.highlighted_at = "2025-12-31T22:30:00Z"}, berlin).contains("2025"));
  EXPECT_EQ(highlightMetaLine({.note = "n", .location = model::Location{"page", 3.0}, .tags = {"a"}}, berlin, true),
            "Page 3 · note · #a");
  EXPECT_EQ(highlightMetaLine({.location = model::Location{"kobo_span", "/mnt/onboard/a.epub#span"}}, berlin, true),
            "");
}

}  // namespace app
