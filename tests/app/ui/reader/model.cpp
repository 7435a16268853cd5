/*
 * Checks ReaderModel without a view. The tests play the page themselves: they call a method that
 * moves the reader, look at navigation, and answer with reported() to say what is now on screen.
 * From these reports the model decides what counts as read, stores it, and puts offers, ways back
 * and errors into notice. Storing is left to the loop, so run_steps() or a wait comes before a
 * look at saved(). The fakes hold the resume plan, the outcome of a save and errors named by call,
 * which lets a test decide how the core behaves.
 */
#include "app/ui/reader/model.h"

#include <random>

#include "tests/app/ui/reader/reader.h"
#include "tests/support/seed.h"

using namespace std::chrono_literals;

namespace app {

// The first opening begins at chapter 0. The second makes a new model, so its chapter 1 can only
// come from what the closing one stored.
TEST_F(Reader, ABookOpensWhereItWasClosed) {
  auto reader = open();
  ASSERT_EQ(reader->phase, ReaderModel::Phase::ready);
  EXPECT_EQ(reader->navigation->to.spine, 0u);
  turn(*reader, {.spine = 1, .progression = 0.5});
  reader->close();
  loop.run_steps();
  EXPECT_EQ(open()->navigation->to.spine, 1u);
}

// It would count as newer than where the reader is on another device.
TEST_F(Reader, ThePlaceOfABookThatIsOnlyOpenedIsNotStored) {
  auto reader = open();
  // Reports without a turn are not reading. Going inactive and closing are both moments at which a
  // place would be written, and still none is.
  reader->reported({.spine = 0});
  reader->reported({.spine = 0, .progression = 0.01});  // as the window has another size
  computer.desktop.send(view::Desktop::Event::inactive);
  reader->close();
  loop.run_steps();
  EXPECT_EQ(saved(), std::nullopt);

  // The exception: a book whose end is on screen at once counts as read, as no turn could follow.
  open()->reported({.spine = 0, .at_end = true});  // all of it has been read
  loop.run_steps();
  EXPECT_EQ(saved(), 0u);
}

TEST_F(Reader, ABookThatCouldNotBeOpenedOpensTheNextTime) {
  fakes.library.errors["openReader"] = {.message = "The book's file is missing."};
  auto reader = open();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::failed);
  EXPECT_EQ(reader->failure, "The book's file is missing.");
  fakes.library.errors.clear();
  reader->open();
  loop.run_steps();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::ready);

  turn(*reader, {.spine = 1});
  loop.run_steps();
  // The place in chapter 2 is held back when the view fails. saveNow() must still write it in the
  // failed phase, and the next open() on the same model starts from it.
  fakes.reader.save_outcome = model::PositionDeferred{14s};
  turn(*reader, {.spine = 2});
  loop.run_steps();
  reader->fail("This book can't be shown.");  // says the page view
  reader->saveNow();
  loop.run_steps();
  EXPECT_EQ(saved(), 2u);
  reader->open();
  loop.run_steps();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::ready);
  EXPECT_EQ(reader->navigation->to.spine, 2u);
}

TEST_F(Reader, TheNextBookLooksAsTheOpenOnesWereMade) {
  const auto one = make(), other = make({}, 2);
  // Theme and size are remembered apart, and only a real change counts. The other book already has
  // the light theme, so it changes just the size, which leaves dark and 1.25. Then it turns to
  // sepia and the first one to 1.1, which gives sepia and 1.1.
  one->settings = ReaderSettings{ReaderTheme::dark, 1};
  other->settings = ReaderSettings{ReaderTheme::light, 1.25};
  EXPECT_EQ(make({}, 3)->settings, (ReaderSettings{ReaderTheme::dark, 1.25}));
  other->settings = ReaderSettings{ReaderTheme::sepia, 1.25};
  one->settings = ReaderSettings{ReaderTheme::dark, 1.1};
  EXPECT_EQ(make({}, 3)->settings, (ReaderSettings{ReaderTheme::sepia, 1.1}));
}

TEST_F(Reader, ABookClosedWhileItOpensStaysClosed) {
  int closed = 0;
  auto reader = make({.closed = [&] { ++closed; }});
  // The answer is held so that it comes after the close. It must not bring the book or the ready
  // phase, and the second close must not call the hook again.
  fakes.library.hold("openReader");
  reader->open();
  reader->close();
  reader->close();
  fakes.library.release("openReader");
  loop.run_steps();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::opening);
  EXPECT_FALSE(*reader->book);
  EXPECT_EQ(closed, 1);
}

TEST_F(Reader, ATurnBeyondAChapterGoesToTheOneBeside) {
  auto reader = open();
  struct Case {
    std::uint32_t from;
    bool forward;
    std::optional<std::uint32_t> to;
    double progression;
  };
  // Going back enters a chapter at its end, progression 1, and going on at its start, 0. Before
  // the first and after the last of the three chapters nothing may happen, which the unchanged
  // serial shows.
  for (const Case& c : {Case{0, true, 1, 0}, {1, false, 0, 1}, {0, false, {}, 0}, {2, true, {}, 0}}) {
    reader->reported({.spine = c.from});
    const int before = reader->navigation->serial;
    reader->spineEdge(c.forward);
    EXPECT_EQ(reader->navigation->serial != before, c.to.has_value());
    if (!c.to) continue;
    EXPECT_EQ(reader->navigation->to.spine, c.to);
    EXPECT_EQ(reader->navigation->to.prog, c.progression);
  }
}

TEST_F(Reader, AMoveOverATouchpadTurnsOnePageAndEachNotchOfAWheelOne) {
  const auto reader = open();
  const auto turned = [&](int steps, double by) {
    const int before = reader->navigation->serial;
    computer.clock.advance(std::chrono::milliseconds(300));
    for (int i = 0; i < steps; ++i) {
      reader->rolled(by);
      computer.clock.advance(std::chrono::milliseconds(10));
    }
    return reader->navigation->serial - before;
  };
  // Forty steps of 12 are one move and turn one page, whatever their sum, and so do twenty of -87
  // the other way. Three of 12, 36 in all, are too little. Steps of 60 are notches and turn a page
  // apiece.
  EXPECT_EQ(turned(40, 12), 1);
  EXPECT_EQ(turned(20, -87), 1);
  EXPECT_EQ(turned(3, 12), 0) << "a finger that only rests there";
  EXPECT_EQ(turned(3, 60), 3);
}

TEST_F(Reader, APdfResumesWhenItsPagesAreKnown) {
  auto reader = open({}, 3);
  // The page count comes with the loaded document, so there is no target before pdfLoaded(). A
  // second call, even with another count, must not move the reader.
  EXPECT_FALSE(*reader->navigation);
  reader->pdfLoaded(40);
  EXPECT_EQ(reader->navigation->to.page, 0u);
  EXPECT_EQ(reader->navigation->to.pages, 40u);
  const int serial = reader->navigation->serial;
  reader->pdfLoaded(41);
  EXPECT_EQ(reader->navigation->serial, serial);
}

TEST_F(Reader, APdfIsAsLargeAsItWasLeft) {
  // Each open() gives a new model, so a zoom that returns was kept outside it. The one set in a
  // text is not kept and starts at 1 again.
  open({}, 3)->zoom = PdfZoom{1.5};
  EXPECT_EQ(open({}, 3)->zoom->factor, 1.5);
  open()->zoom = PdfZoom{2};  // a picture in a text
  EXPECT_EQ(open()->zoom->factor, 1);
}

// --- The place

TEST_F(Reader, AnOfferLastsUntilAPageIsTurned) {
  fakes.reader.resume_plan = model::ResumeOffer{place(0), place(2), "Phone", "Continue from Phone, Chapter 3"};
  auto reader = open();
  EXPECT_EQ(reader->navigation->to.spine, 0u);
  reader->reported({.spine = 0});
  ASSERT_TRUE(*reader->notice);
  reader->acceptOffer();
  EXPECT_EQ(reader->navigation->to.spine, 2u);

  reader = open();
  reader->reported({.spine = 0});
  reader->reported({.spine = 0, .progression = 0.2});  // as the window or the letters have another size
  EXPECT_TRUE(*reader->notice);
  reader->next();
  reader->reported({.spine = 0, .progression = 0.4});
  EXPECT_FALSE(*reader->notice);
}

TEST_F(Reader, ABookThatWasReadOffersItsBeginning) {
  // Tells whether the book opens with an offer to begin again, and takes that offer if there is
  // one. Accepting must lead to chapter 0 and put the book back to being read.
  const auto offers = [&](model::Shelf status, bool toTheEnd, const char* started = "2024-02-20T10:00:00Z",
                          std::optional<std::string> finished = {}) {
    const model::ReadingProgress progress{.percent = 90, .reached_end = toTheEnd, .updated_at = "2024-03-01T10:00:00Z"};
    fakes.library.reading[fakes::id(1)] = {
        .status = status, .started_at = started, .finished_at = finished, .progress = progress};
    fakes.reader.resume_plan = model::ResumeHere{place(2)};
    auto reader = open();
    EXPECT_EQ(reader->navigation->to.spine, 2u);
    reader->reported({.spine = 2, .at_end = true});
    if (!*reader->notice) return false;
    reader->acceptOffer();
    loop.run_steps();
    EXPECT_EQ(fakes.library.reading[fakes::id(1)].status, model::Shelf::reading);
    return reader->navigation->to.spine == 0u;
  };
  EXPECT_TRUE(offers(model::Shelf::read, true));
  EXPECT_FALSE(offers(model::Shelf::read, false)) << "in the midst of it, the second time";
  const char* const started = "2024-02-20T10:00:00Z";
  // Dates decide. The last progress is of 1 March, 10:00. Finished two hours later, the book was
  // done with that reading; finished on 28 February, it was read on afterwards and gets no offer.
  // Started on 1 May, it waits for a new reading, although its old progress reached the end.
  EXPECT_TRUE(offers(model::Shelf::read, false, started, "2024-03-01T12:00:00Z"))
      << "it was left at the publisher's last pages";
  EXPECT_FALSE(offers(model::Shelf::read, false, started, "2024-02-28T12:00:00Z")) << "it was read on since";
  EXPECT_FALSE(offers(model::Shelf::reading, true)) << "the last page may still be unread";
  EXPECT_TRUE(offers(model::Shelf::reading, true, "2024-05-01T10:00:00Z")) << "it was moved back to be read once more";

  fakes.library.reading[fakes::id(1)].status = model::Shelf::read;
  fakes.reader.resume_plan = model::ResumeOffer{place(1), place(2), "Phone", "Continue from Phone, 100%"};
  EXPECT_EQ(open()->notice->message(), "Read this book again from the beginning?") << "it was finished on the phone";

  fakes.reader.resume_plan = model::ResumeAtStart();
  auto reader = open();
  ASSERT_TRUE(*reader->notice) << "it was read on paper";
  reader->acceptOffer();
  loop.run_steps();
  EXPECT_EQ(fakes.library.reading[fakes::id(1)].status, model::Shelf::reading);
  EXPECT_FALSE(*open()->notice) << "it is being read";
}

// Mostly one reads on there, from a printed table of contents. Notes stand on the page itself.
TEST_F(Reader, ThePageThatALinkOfAPdfLeadsToIsThePlace) {
  auto reader = open({}, 3);
  reader->pdfLoaded(40);
  reader->reported({.page = 3, .pages = 40});
  // The target of a link in a PDF is stored at once, while a text needs some turns first, and the
  // way back is kept all the same.
  reader->follow({.page = 20, .pages = 40});
  reader->reported({.page = 20, .pages = 40});
  loop.run_steps();
  EXPECT_TRUE(*reader->notice);
  EXPECT_EQ(fakes.reader.places.at(fakes::id(3)).page, 20u);

  reader->follow({.page = 39, .pages = 40});  // what is cited there
  reader->reported({.page = 39, .pages = 40, .at_end = true});
  loop.run_steps();
  EXPECT_EQ(fakes.reader.places.at(fakes::id(3)).page, 20u) << "nor is the book read";
}

// Nothing else finds a passage there.
TEST_F(Reader, WhoLeafsThroughAPdfKeepsTheWayBack) {
  auto reader = open({}, 3);
  reader->pdfLoaded(40);
  const auto lookUp = [&](const std::optional<model::TextQuote>& text) {
    // The quote tells a page with text from one without. Five turns past the link's target leave
    // the way back in a book with text; without text they count as reading on and end it.
    reader->reported({.page = 3, .pages = 40, .quote = text});
    reader->follow({.page = 20, .pages = 40});
    reader->reported({.page = 20, .pages = 40, .quote = text});
    for (std::uint32_t page = 21; page < 26; ++page) turn(*reader, {.page = page, .pages = 40, .quote = text});
  };
  lookUp(model::TextQuote{.highlight = "It was"});
  ASSERT_TRUE(*reader->notice);
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.page, 3u);
  lookUp({});
  EXPECT_FALSE(*reader->notice) << "a comic is read on";
}

// A note is looked up and left again, by the button or by its own link back. Who reads on where a link led stays there.
TEST_F(Reader, AFollowedLinkHasAWayBackAndAGlanceIsNotThePlace) {
  auto reader = open();
  const auto follow = [&](const model::PagePosition& to, const char* fragment) {
    reader->follow({.href = "chapter" + std::to_string(*to.spine + 1) + ".xhtml"}, fragment);
    reader->reported(to);
    loop.run_steps();
  };
  const auto offersWayBack = [&] {
    return *reader->notice && std::holds_alternative<ReaderNotice::Followed>(reader->notice->what);
  };
  const model::PagePosition text{.spine = 1, .progression = 0.5}, notes{.spine = 2, .progression = 0.5};
  turn(*reader, text);
  follow(text, "on-this-page");
  EXPECT_FALSE(offersWayBack());

  follow(notes, "note");
  EXPECT_TRUE(offersWayBack());
  // Two links in a row leave two steps. Going back from the second note leads to the first, so the
  // test reports notes next, and the link from there to the text uses up the other step.
  follow({.spine = 2, .progression = 0.75, .at_end = true}, "another-note");
  EXPECT_EQ(saved(), 1u);
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.prog, 0.5);
  reader->reported(notes);
  follow(text, "mark");
  EXPECT_FALSE(offersWayBack());

  follow(notes, "note");
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.spine, 1u);
  EXPECT_FALSE(offersWayBack());
  reader->close();  // before the page is there
  loop.run_steps();
  EXPECT_EQ(saved(), 1u);

  reader = open();
  reader->reported(text);
  follow(notes, "note");
  // The checks come before the turn, so the way back outlasts the turns to 0.6 and 0.7. The third,
  // to 0.8, makes the notes the place and ends it.
  for (const double page : {0.6, 0.7, 0.8}) {
    EXPECT_TRUE(offersWayBack()) << "a long note";
    EXPECT_EQ(saved(), 1u);
    turn(*reader, {.spine = 2, .progression = page});
    loop.run_steps();
  }
  EXPECT_FALSE(offersWayBack());
  EXPECT_EQ(saved(), 2u);

  reader->follow({.href = "chapter1.xhtml"});  // a chapter, from a printed page of contents
  // Called between the jump and its report, this says that the link led to a chapter. The place
  // then counts at once, and the way back is offered all the same.
  reader->cameToChapter();
  reader->reported({.spine = 0});
  loop.run_steps();
  EXPECT_TRUE(offersWayBack());
  EXPECT_EQ(saved(), 0u);
}

// A name is looked up in the glossary, over many pages. Whoever reads on at a chapter stays there.
TEST_F(Reader, TheContentsHaveAWayBackUntilOneReadsOn) {
  auto reader = open();
  const auto choose = [&](std::uint32_t chapter) {
    reader->open(reader->book.peek()->toc()[chapter]);
    reader->reported({.spine = chapter});
    loop.run_steps();
  };
  const auto turnTo = [&](double page) {
    turn(*reader, {.spine = 2, .progression = page, .at_end = page == 0.9});
    loop.run_steps();
  };
  reader->reported({.spine = 0});
  reader->open(reader->book.peek()->toc()[2]);
  // The end is on screen, yet it was reached through the contents before anything was read, so the
  // beginning stays the place.
  reader->reported({.spine = 2, .at_end = true});
  loop.run_steps();
  EXPECT_EQ(saved(), 0u) << "a new book's map was looked at";
  choose(1);
  EXPECT_FALSE(*reader->notice) << "there is nothing to go back to";

  for (const double page : {0.3, 0.5}) {
    // Twenty seconds before each turn make these pages count as read. The later way back leads
    // here.
    computer.clock.advance(20s);
    turn(*reader, {.spine = 1, .progression = page});
  }
  choose(0);
  // Chapter 0 is passed without a stay and leaves no step of its own: going back leads straight to
  // 0.5 of chapter 1. The five turns come with no time between them, so they are leafing and not
  // reading, and even the wait on the last page doesn't make it the place.
  choose(2);
  for (const double page : {0.2, 0.4, 0.6, 0.8, 0.9}) turnTo(page);
  computer.clock.advance(20s);
  reader->saveNow();
  loop.run_steps();
  EXPECT_EQ(saved(), 1u) << "the end was not read";
  ASSERT_TRUE(*reader->notice);
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.prog, 0.5);
  EXPECT_FALSE(*reader->notice);
  reader->reported({.spine = 1, .progression = 0.5});

  choose(2);
  EXPECT_EQ(saved(), 2u);
  // Five slow turns that stay at progression 0 are not reading on. The three after them are: they
  // take 20 seconds each and move forward, and with the third the way back ends.
  for (int part = 0; part < 5; ++part) {  // of a map that is larger than the window
    computer.clock.advance(20s);
    turnTo(0);
  }
  for (const double page : {0.2, 0.4, 0.9}) {
    EXPECT_TRUE(*reader->notice);
    computer.clock.advance(20s);
    turnTo(page);
  }
  EXPECT_FALSE(*reader->notice);
  EXPECT_TRUE(fakes.reader.places.at(fakes::id(1)).at_end);
}

// A new book is begun by the slider or the contents as often as by turning its pages.
TEST_F(Reader, ThePageOfANewBookWhereOneStayedHasAWayBack) {
  struct Case {
    const char* what;
    std::chrono::seconds turned, looked;  // after each of the first pages, and where the contents led
    const char* wayBack;
  };
  // Quick turns and a short look leave nothing worth a way back. Six seconds in chapter 2 do, at
  // 1/3 of the book or 33%. Slow turns at the start do too: 0.025 of the first of three chapters
  // is under 1% and shown as 0%.
  const Case cases[] = {{"nobody has read yet", 1s, 1s, ""},
                        {"a passage was read", 1s, 6s, "You came from Chapter 2 · 33%"},
                        {"a thick book was begun", 20s, 1s, "You came from Chapter 1 · 0%"}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    auto reader = open();
    const auto says = [&] { return *reader->notice ? (*reader->notice)->message() : ""; };
    reader->reported({.spine = 0});
    for (const double page : {0.01, 0.02, 0.025}) {
      computer.clock.advance(c.turned);
      turn(*reader, {.spine = 0, .progression = page});
    }
    for (const std::uint32_t chapter : {1, 2}) {
      reader->open(reader->book.peek()->toc()[chapter]);
      reader->reported({.spine = chapter});
      computer.clock.advance(c.looked);
    }
    EXPECT_EQ(says(), c.wayBack);
    reader->close();
    loop.run_steps();
    reader = open();
    EXPECT_EQ(says(), c.wayBack);
    reader->close();
    loop.run_steps();
    // Both the place and the stored way back are cleared, or the next case would not begin with a
    // new book.
    fakes.reader.places.clear();
    computer.surroundings().preferences.set("reader.wayBack." + fakes::id(1).text(), "");
  }
}

TEST_F(Reader, ThePageWhereAThickBookWasLeftHasAWayBackOnTheNextDay) {
  auto reader = open();
  reader->reported({.spine = 0});
  turn(*reader, {.spine = 0, .progression = 0.02});
  reader->close();
  loop.run_steps();
  reader = open();
  // The place is restored here and not turned to, yet it is worth a way back. Scrubbing to 0.7 of
  // three chapters lands in the third, spine 2.
  reader->reported({.spine = 0, .progression = 0.02});
  reader->scrub(0.7);  // a slip
  reader->reported({.spine = 2});
  ASSERT_TRUE(*reader->notice);
  EXPECT_EQ((*reader->notice)->message(), "You came from Chapter 1 · 0%");
}

// Somebody looks up an earlier chapter, and falls asleep over it.
TEST_F(Reader, TheWayBackOutlastsAClosedBook) {
  auto reader = open();
  const auto reopen = [&] {
    reader->close();
    loop.run_steps();
    reader = open();
    reader->reported({.spine = saved()});
  };
  // Reads in chapter 2, then goes to chapter 0 by the contents, which leaves a way back to 0.5 of
  // chapter 2. That is (2 + 0.5) / 3 of the book, the 83% in the messages.
  const auto lookUp = [&] {
    turn(*reader, {.spine = 2, .progression = 0.5});
    reader->open(reader->book.peek()->toc()[0]);
    reader->reported({.spine = 0});
  };
  lookUp();
  reopen();
  // The next opening follows the close directly, and the turn after it gets no report. Neither may
  // lose the place or the way back.
  reader->close();
  reader = open();
  reader->next();  // and closed before the page is there
  reopen();
  EXPECT_EQ(saved(), 0u);
  ASSERT_TRUE(*reader->notice);
  EXPECT_EQ((*reader->notice)->message(), "You came from Chapter 3 · 83%");
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.spine, 2u);
  EXPECT_EQ(reader->navigation->to.prog, 0.5);
  reopen();
  EXPECT_EQ(saved(), 2u);
  EXPECT_FALSE(*reader->notice);

  lookUp();
  reader->close();
  loop.run_steps();
  // The offer is shown first and the way back waits under it. The turn ends the offer and uncovers
  // the way back; dismissing that one forgets it, so reopening doesn't bring it back.
  fakes.reader.resume_plan = model::ResumeOffer{place(0), place(1), "Phone", "Continue from Phone"};
  reader = open();
  const auto says = [&] { return *reader->notice ? (*reader->notice)->message() : ""; };
  EXPECT_EQ(says(), "Continue from Phone");
  reader->reported({.spine = 0});
  turn(*reader, {.spine = 0, .progression = 0.5});
  EXPECT_EQ(says(), "You came from Chapter 3 · 83%") << "another notice only covers it";
  reader->dismissNotice();
  fakes.reader.resume_plan.reset();
  reopen();
  EXPECT_FALSE(*reader->notice) << "the reading goes on there";
}

TEST_F(Reader, WhoBeganInTheMiddleKeepsThePlaceWhileLookingAtTheEnd) {
  auto reader = open();
  reader->reported({.spine = 0});
  reader->open(reader->book.peek()->toc()[1]);
  reader->reported({.spine = 1});
  // This turn makes chapter 1 the place. The end of the book, seen through the contents after
  // reopening, must not replace it on closing.
  turn(*reader, {.spine = 1, .progression = 0.5});
  reader->close();
  loop.run_steps();
  reader = open();
  reader->reported({.spine = 1, .progression = 0.5});
  reader->open(reader->book.peek()->toc()[2]);
  reader->reported({.spine = 2, .at_end = true});
  reader->close();
  loop.run_steps();
  EXPECT_EQ(saved(), 1u);
}

TEST_F(Reader, APlaceHeldBackIsSavedInItsTime) {
  auto reader = open();
  fakes.reader.save_outcome = model::PositionDeferred{14s};
  turn(*reader, {.spine = 1});
  // At 14 seconds exactly the place is not yet written; a little later it is, without a further
  // turn.
  computer.wait(14s);
  EXPECT_EQ(saved(), std::nullopt);
  computer.wait(100ms);
  EXPECT_EQ(saved(), 1u);
}

TEST_F(Reader, ThePlaceIsSavedWhenTheProgramRests) {
  auto reader = open();
  fakes.reader.save_outcome = model::PositionDeferred{14s};
  turn(*reader, {.spine = 2});
  loop.run_steps();
  computer.desktop.send(view::Desktop::Event::inactive);
  loop.run_steps();
  EXPECT_EQ(saved(), 2u);
}

// The book is shown at once. What the sync brings is followed as long as nobody has turned a page, and the page that
// was only opened never counts as newer than it.
TEST_F(Reader, APlaceFromAnotherDeviceThatArrivesLateIsFollowed) {
  Action synced;
  // Keeps the callback that ends the sync, so the test can let it end at a later point.
  const ReaderModel::Hooks hooks{.refresh = [&](Action ended) { synced = std::move(ended); }};
  const model::ResumeOffer newer{place(0), place(2), "Phone", "Continue from Phone, Chapter 3"};

  auto reader = open(hooks);
  reader->reported({.spine = 0});
  fakes.reader.resume_plan = newer;
  synced();
  EXPECT_EQ(reader->navigation->to.spine, 2u);
  EXPECT_EQ(reader->notice->message(), "Picked up where you left off on Phone: Chapter 3");
  // The program made this jump, so the report of its target is no reading and stores nothing.
  reader->reported({.spine = 2});
  loop.run_steps();
  EXPECT_EQ(saved(), std::nullopt);
  reader->undoJump();
  // Undoing leads to 0.5 of the chapter although the report before the jump gave its beginning,
  // and it leaves a way to the other place.
  EXPECT_EQ(reader->navigation->to.spine, 0u);
  EXPECT_EQ(reader->navigation->to.prog, 0.5);
  reader->reported({.spine = 0, .progression = 0.5});
  ASSERT_TRUE(*reader->notice) << "it may have been a slip";
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.spine, 2u);

  reader = open(hooks);  // the offer is known already
  reader->reported({.spine = 0});
  // The offer was already made at the opening, so the end of the sync must not turn it into a
  // jump.
  synced();
  EXPECT_EQ(reader->navigation->to.spine, 0u);
  EXPECT_TRUE(std::holds_alternative<ReaderNotice::Offer>(reader->notice->what));

  reader = open(hooks);
  // The callback outlives the model and must do nothing once it is gone.
  reader.reset();
  synced();  // too late for anybody
}

// The notice takes the place of the slider.
TEST_F(Reader, WhoReadsOnAtThePlaceOfAnotherDeviceNeedsNotDismissIt) {
  Action synced;
  auto reader = open({.refresh = [&](Action ended) { synced = std::move(ended); }});
  reader->reported({.spine = 0});
  // The place that the jump leaves. After a turn at the other one, the notice of the jump becomes
  // a way back to here.
  model::ReaderPosition here = place(1);
  here.locator.total = 0.4;
  fakes.reader.resume_plan = model::ResumeOffer{here, place(2), "Phone", "Continue from Phone, Chapter 3"};
  synced();
  reader->reported({.spine = 2});
  turn(*reader, {.spine = 2, .progression = 0.9});
  ASSERT_TRUE(*reader->notice);
  EXPECT_TRUE(std::holds_alternative<ReaderNotice::Followed>(reader->notice->what));
  reader->goBack();
  EXPECT_EQ(reader->navigation->to.spine, 1u);
}

// Who comes back to an open book may have read on elsewhere. A page turned here must not hide that.
TEST_F(Reader, ANewerPlaceIsOfferedBeforeThisOneCounts) {
  using enum view::Desktop::Event;
  Action synced;
  auto reader = open({.refresh = [&](Action ended) { synced = std::move(ended); }});
  // Runs the loop first, then gives the message of an offer; a notice of another kind counts as
  // none.
  const auto offers = [&] {
    loop.run_steps();
    const auto* offer = *reader->notice ? std::get_if<ReaderNotice::Offer>(&reader->notice->what) : nullptr;
    return offer ? offer->message : "";
  };
  const auto reads_elsewhere = [&](std::uint32_t chapter, const char* device) {
    fakes.reader.resume_plan =
        model::ResumeOffer{place(0), place(chapter), device, "Continue from " + std::string(device)};
  };
  turn(*reader, {.spine = 0, .progression = 0.1});
  reads_elsewhere(2, "Phone");
  // A turn was made before the sync ended, so the model offers and does not jump. While the offer
  // stands the place is not written; the next turn answers it and writes chapter 0.
  synced();  // still the one at the opening
  EXPECT_EQ(offers(), "Continue from Phone");
  EXPECT_EQ(saved(), std::nullopt);
  turn(*reader, {.spine = 0, .progression = 0.2});
  EXPECT_EQ(offers(), "");
  EXPECT_EQ(saved(), 0u);

  computer.desktop.send(inactive);
  computer.wait(1h);
  // Emptied so that the check below proves that coming back after an hour has begun a new sync.
  synced = {};
  computer.desktop.send(active);
  ASSERT_TRUE(synced);
  // Turned during that sync. The place is held, since it would count as newer than one that may be
  // about to arrive.
  turn(*reader, {.spine = 1});
  EXPECT_EQ(offers(), "");
  EXPECT_EQ(saved(), 0u);
  reads_elsewhere(1, "Sofa");
  synced();
  EXPECT_EQ(offers(), "Continue from Sofa");
  // Going inactive would write a held place, but not while an offer is open. A reload shows the
  // same offer again until it is dismissed, and then no more.
  computer.desktop.send(inactive);
  reader->reload();
  EXPECT_EQ(offers(), "Continue from Sofa");
  EXPECT_EQ(saved(), 0u);
  reader->dismissNotice();
  reader->reload();
  EXPECT_EQ(offers(), "");

  reads_elsewhere(2, "Train");
  reader->reload();  // another sync has brought it
  EXPECT_EQ(offers(), "Continue from Train");
  reader->acceptOffer();
  reader->reported({.spine = 2, .progression = 0.5});
  EXPECT_EQ(offers(), "");
  EXPECT_EQ(saved(), 2u);
}

// In a thick book a chapter's percent may be a quarter of an hour.
TEST_F(Reader, AFewPagesThatWereReadElsewhereCount) {
  auto reader = open();
  const auto offers = [&](double progression) {
    const model::ReaderPosition there = reader->book.peek()->describe({.spine = 1, .progression = progression});
    // Both places carry the same label, so the label can't decide. Seen from 0.51, the 0.5
    // elsewhere is behind and no offer; 0.52 is ahead by a hundredth and is one.
    EXPECT_EQ(there.label, (*reader->position)->label);
    fakes.reader.resume_plan = model::ResumeOffer{place(1), there, "Phone", "Continue from Phone"};
    reader->reload();
    return bool(*reader->notice);
  };
  turn(*reader, {.spine = 1, .progression = 0.51});
  EXPECT_FALSE(offers(0.5)) << "an e-reader tells whole percents";
  EXPECT_TRUE(offers(0.52));
}

// Whatever the core holds back, and whenever the sync ends: what was last on the screen is where the book opens next.
TEST_F(Reader, TheLastPlaceIsAlwaysKept) {
  for (unsigned round = 0; round < 200; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // A round has up to 11 random acts. The places are not cleared in between, so a round opens
    // where the one before ended.
    std::mt19937 random(support::seed() + round);
    Action synced;
    auto reader = open({.refresh = [&](Action ended) { synced = std::move(ended); }});
    std::optional<std::uint32_t> shown = reader->navigation->to.spine;
    reader->reported({.spine = shown});
    for (unsigned step = random() % 12; step > 0; --step) switch (random() % 6) {
        case 0: fakes.reader.save_outcome = model::PositionDeferred{std::chrono::seconds(random() % 15)}; break;
        case 1: computer.wait(std::chrono::seconds(random() % 100)); break;
        case 2: computer.desktop.send(view::Desktop::Event(random() % 4)); break;
        // Taken out before it runs, so one sync ends once; a later call finds an empty action
        // until a new sync puts one in.
        case 3: std::exchange(synced, [] {})(); break;
        default:
          shown = random() % 3;
          reader->next();
          reader->reported({.spine = shown});
      }
    fakes.reader.save_outcome.reset();
    reader->close();
    loop.run_steps();
    EXPECT_EQ(open()->navigation->to.spine, shown);
  }
}

TEST_F(Reader, APlaceThatCannotBeStoredIsToldOnceAndTriedAgain) {
  auto reader = open();
  fakes.library.errors["savePosition"] = {.cause = core::Cause::disk_full};
  turn(*reader, {.spine = 1});
  loop.run_steps();
  ASSERT_TRUE(*reader->notice);
  EXPECT_EQ(reader->notice->problem, "This computer's disk is full. Make some room on it and try again.");
  reader->dismissNotice();
  // The second failure in a row stays silent, but the place is kept and written without another
  // turn once the error is gone.
  turn(*reader, {.spine = 2});
  loop.run_steps();
  EXPECT_FALSE(*reader->notice);

  fakes.library.errors.clear();
  computer.wait(15s);
  EXPECT_EQ(saved(), 2u);
}

TEST_F(Reader, APlaceThatIsLostAsTheBookClosesIsTold) {
  std::vector<std::string> lost;
  auto reader = open({.placeLost = [&](std::string why) { lost.push_back(std::move(why)); }});
  turn(*reader, {.spine = 1});
  loop.run_steps();
  fakes.library.errors["savePosition"] = {.cause = core::Cause::disk_full};
  reader->close();
  loop.run_steps();
  EXPECT_EQ(lost, std::vector<std::string>{"This computer's disk is full. Make some room on it and try again."});
}

// The widgets follow a book while it is open.
TEST_F(Reader, SaysWhenAPlaceIsStoredAndNotWhileItIsHeldBack) {
  int stored = 0;
  auto reader = open({.placeStored = [&] { ++stored; }});
  // A deferred place is neither stored nor lost: the hook stays quiet while it is held and is
  // called once when it is written.
  fakes.reader.save_outcome = model::PositionDeferred{10s};
  turn(*reader, {.spine = 1});
  loop.run_steps();
  EXPECT_EQ(stored, 0);
  computer.wait(20s);
  EXPECT_EQ(stored, 1);
}

TEST_F(Reader, AMoveToAnotherStatusIsToldForAsLongAsItCanBeUndone) {
  auto reader = open();
  fakes.reader.save_outcome =
      model::PositionWritten{model::ReadingAutoChange{.id = fakes::id(7), .message = "Moved to Currently Reading"}, {}};
  turn(*reader, {.spine = 1});
  loop.run_steps();
  computer.wait(9s);
  EXPECT_TRUE(*reader->notice);
  computer.wait(2s);
  EXPECT_FALSE(*reader->notice);
}

TEST_F(Reader, MarkAsReadThatFailsSaysSoAndStays) {
  auto reader = open();
  fakes.reader.save_outcome = model::PositionWritten{{}, model::MarkReadPrompt{.book_id = fakes::id(1)}};
  turn(*reader, {.spine = 2, .at_end = true});
  loop.run_steps();
  fakes.library.errors["markAsRead"] = {.cause = core::Cause::disk_full};
  // The failure is written on the prompt itself, which stays, so the same call can be made again.
  reader->markRead();
  loop.run_steps();
  ASSERT_TRUE(*reader->notice);
  EXPECT_EQ(reader->notice->problem, "This computer's disk is full. Make some room on it and try again.");
  fakes.library.errors.clear();
  reader->markRead();
  loop.run_steps();
  EXPECT_FALSE(*reader->notice);
  EXPECT_TRUE(fakes.reading.isRead(fakes::id(1)));
}

TEST_F(Reader, AsksNoMoreWhetherABookIsReadThatWasMarkedElsewhere) {
  auto reader = open();
  // Put there by hand, without a save that asks. A reload keeps the question while the status is
  // unchanged and drops it when the book is marked as read.
  reader->notice = ReaderNotice{model::MarkReadPrompt{.book_id = fakes::id(1)}};
  reader->reload();
  EXPECT_TRUE(*reader->notice);
  fakes.library.reading[fakes::id(1)].status = model::Shelf::read;
  reader->reload();
  EXPECT_FALSE(*reader->notice);
}

// --- Highlights

TEST_F(Reader, ANoteThatCannotBeStoredStaysInTheEditor) {
  auto reader = open();
  highlight(*reader);
  ASSERT_TRUE(*reader->editing);
  EXPECT_TRUE(reader->editingNote);
  reader->note = "  Where they met ";
  fakes.library.errors["setHighlightNote"] = {.cause = core::Cause::disk_full};
  // The editor closes when the note is stored and not before. On failure the text stays as typed,
  // with its blanks.
  reader->endEditing();
  loop.run_steps();
  EXPECT_TRUE(*reader->editing);
  EXPECT_EQ(reader->note, "  Where they met ");
  EXPECT_EQ(reader->highlightError, "This computer's disk is full. Make some room on it and try again.");

  fakes.library.errors.clear();
  // The text changes between this call and its answer. The later words must be stored too before
  // the editor closes.
  reader->endEditing();
  reader->note = "Where they met again";  // typed while it is stored
  loop.run_steps();
  EXPECT_FALSE(*reader->editing);
  EXPECT_EQ(fakes.library.highlights.at(0).note, "Where they met again");
}

TEST_F(Reader, AClosingBookKeepsTheNoteThatIsBeingTyped) {
  int closed = 0;
  auto reader = open({.closed = [&] { ++closed; }});
  highlight(*reader);
  reader->note = "Half a thou";
  fakes.library.errors["setHighlightNote"] = {.cause = core::Cause::disk_full};
  // A note that can't be stored stops the close: the hook is not called and the typed text stays.
  // The second close goes through, so the hook counts 1.
  reader->close();
  loop.run_steps();
  EXPECT_FALSE(reader->isClosed);
  EXPECT_EQ(reader->highlightError, "This computer's disk is full. Make some room on it and try again.");
  EXPECT_EQ(reader->note, "Half a thou");

  fakes.library.errors.clear();
  reader->close();
  loop.run_steps();
  EXPECT_EQ(fakes.library.highlights.at(0).note, "Half a thou");
  EXPECT_TRUE(reader->isClosed);
  EXPECT_EQ(closed, 1);
}

// The program may end, or the battery while the computer sleeps.
TEST_F(Reader, ANoteIsStoredWhileItIsBeingTyped) {
  auto reader = open();
  highlight(*reader);
  const auto stored = [&] {
    loop.run_steps();
    // The page reads its marks after a store, which must not bring the trimmed note into the
    // editor.
    reader->marks(0, "the salt road", [](const auto&) {});  // as the page does
    loop.run_steps();
    return fakes.library.highlights.at(0).note;
  };
  reader->note = "Where they ";
  // A pause stores the note without its trailing blank; sleep stores it without waiting for the
  // pause.
  computer.wait(ReaderModel::typingPause);
  EXPECT_EQ(stored(), "Where they");
  EXPECT_EQ(reader->note, "Where they ") << "the next word begins behind the blank";
  reader->note = "Where they met";
  computer.desktop.send(view::Desktop::Event::sleep);
  EXPECT_EQ(stored(), "Where they met");
  EXPECT_TRUE(*reader->editing);
}

TEST_F(Reader, AnEditorLeftOpenFollowsWhatIsWrittenElsewhere) {
  auto reader = open({.storedNote = [this](const auto&) { return fakes.library.highlights.at(0).note; }});
  highlight(*reader);
  std::optional<std::string>& stored = fakes.library.highlights.at(0).note;
  for (const auto& text : {std::optional<std::string>("Where they met"), {}}) {
    stored = text;
    reader->marks(0, "the salt road", [](const auto&) {});
    loop.run_steps();
    EXPECT_EQ(reader->note, text.value_or(""));
  }
  // Both sides have changed since they last agreed. Neither text wins: the reader's own comes
  // first, then a blank line and the other.
  reader->note = "Where they met again";
  stored = "By the sea";  // by a sync, which tells only at its end what it has brought
  reader->endEditing();
  loop.run_steps();
  EXPECT_EQ(stored, "Where they met again\n\nBy the sea");
}

// The reader and somebody elsewhere write and delete, and answers come late.
TEST_F(Reader, NoWordOfANoteIsLostOrComesBack) {
  std::mt19937 random{support::seed()};
  const auto words = [](const std::string& text) {
    std::istringstream all(text);
    return std::set<std::string>(std::istream_iterator<std::string>(all), {});
  };
  for (int round = 0; round < 1000; ++round) {
    fakes.library.highlights.clear();
    auto reader = open({.storedNote = [this](const auto&) { return fakes.library.highlights.at(0).note; }});
    highlight(*reader);
    std::optional<std::string>& stored = fakes.library.highlights.at(0).note;
    // Words that must be in the note at the end, and words that must not. A word may be in neither
    // set when both outcomes are fair.
    std::set<std::string> kept, gone;
    std::string told;
    for (int step = 0; step < 12; ++step) {
      const std::string word = "word" + std::to_string(step);
      const std::set<std::string> shown = words(reader->note), before = words(stored.value_or(""));
      const auto deed = random() % 9;
      told += " " + std::to_string(deed);
      switch (deed) {
        case 0:
        case 1:
          reader->note = *reader->note + " " + word;
          kept.insert(word);
          for (const std::string& each : shown) gone.erase(each);  // the reader goes on with them
          break;
        case 2:
          reader->note = "";
          for (const std::string& each : shown) kept.erase(each), gone.insert(each);
          break;
        case 3:
        case 4:  // elsewhere
          for (const std::string& each : before) {
            kept.erase(each);
            // Words replaced elsewhere are gone for certain only if the editor showed the same
            // ones. Otherwise it holds changes of its own, and joining the two texts may rightly
            // keep them.
            if (shown == before) gone.insert(each);
          }
          stored = deed == 3 ? std::optional(word) : std::nullopt;
          if (stored) kept.insert(word);
          break;
        case 5: reader->marks(0, "the salt road", [](const auto&) {}); break;
        case 6: reader->storeNote(); break;
        case 7: {
          std::map<std::string, core::CoreError>& errors = fakes.library.errors;
          // Turns the error on if it was off and off if it was on: erase() gives 0 when there was
          // none.
          if (!errors.erase("setHighlightNote")) errors["setHighlightNote"] = {.cause = core::Cause::disk_full};
          break;
        }
        default: loop.run_steps();
      }
    }
    loop.run_steps();
    fakes.library.errors.clear();
    reader->endEditing();
    loop.run_steps();
    ASSERT_FALSE(*reader->editing);
    const std::set<std::string> left = words(stored.value_or(""));
    for (const std::string& each : kept) ASSERT_TRUE(left.contains(each)) << each << " after" << told;
    for (const std::string& each : gone) ASSERT_FALSE(left.contains(each)) << each << " after" << told;
  }
}

// As when the account changes: nobody is told of an error, and everything can be asked for again.
TEST_F(Reader, WhatIsCancelledCanBeginAgain) {
  const core::CoreError cancelled{.message = "Cancelled", .cause = core::Cause::cancelled};
  fakes.library.errors["openReader"] = cancelled;
  auto reader = open();
  // Neither ready nor failed: a cancelled opening is no error to show, and open() can be called
  // again.
  EXPECT_EQ(reader->phase, ReaderModel::Phase::opening);
  fakes.library.errors.clear();
  reader->open();
  loop.run_steps();
  ASSERT_EQ(reader->phase, ReaderModel::Phase::ready);
  highlight(*reader);
  reader->note = "Where they met";
  reader->notice = ReaderNotice{model::MarkReadPrompt{.book_id = fakes::id(1)}};

  // With these calls cancelled no error may be shown and the typed note must stay. Afterwards the
  // same requests go through with that note.
  for (const char* method :
       {"savePosition", "markAsRead", "createHighlight", "setHighlightColour", "setHighlightNote", "highlightMarks"})
    fakes.library.errors[method] = cancelled;
  turn(*reader, {.spine = 1});
  reader->markRead();
  highlight(*reader);
  reader->setColour("blue");
  reader->endEditing();
  loop.run_steps();
  EXPECT_EQ(reader->highlightError, "");
  EXPECT_EQ(reader->notice->problem, "");
  EXPECT_EQ(reader->note, "Where they met");

  fakes.library.errors.clear();
  reader->markRead();
  reader->endEditing();
  reader->saveNow();
  loop.run_steps();
  EXPECT_FALSE(*reader->notice);
  EXPECT_EQ(fakes.library.highlights.at(0).note, "Where they met");
  EXPECT_EQ(saved(), 1u);
}

TEST_F(Reader, AHighlightIsRecolouredAndDeleted) {
  auto reader = open();
  highlight(*reader, "green", false);
  const core::Id id = fakes.library.highlights.at(0).id;
  const int version = reader->marksVersion;
  reader->editHighlight(id);
  reader->setColour("pink");
  loop.run_steps();
  EXPECT_EQ(reader->editing->colour, "pink");
  EXPECT_GT(reader->marksVersion.get(), version);

  // A refused colour changes nothing: the editor still has pink, with the reason beside it.
  fakes.library.errors["setHighlightColour"] = {.message = "That highlight is gone."};
  reader->setColour("blue");
  loop.run_steps();
  EXPECT_EQ(reader->editing->colour, "pink");
  EXPECT_EQ(reader->highlightError, "That highlight is gone.");

  // The editor closes at once and the deletion follows on the loop. An id that no longer exists
  // opens no editor.
  reader->deleteEditing();
  EXPECT_FALSE(*reader->editing);
  loop.run_steps();
  EXPECT_TRUE(fakes.library.highlights.empty());
  reader->editHighlight(id);
  EXPECT_FALSE(*reader->editing);
}

}  // namespace app
