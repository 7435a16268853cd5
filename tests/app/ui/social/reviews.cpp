// The pages of books and works with their ratings and reviews, and the sheets that they open.
#include "app/ui/library/leave_question.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/social/report.h"
#include "app/ui/social/share_quote.h"
#include "core/base/time.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;
using model::Shelf;

// Pages and the sheets above them are shown in one tall window, so a test can press through both.
// The window is declared last because it is built from the social model and the library.
struct WorkReviews : Screen {
  fakes::FakeSocialClient& service = fakes.social;
  SocialModel& social = library.get<SocialModel>();
  const core::Id work = id(900);
  Probe window{View(SocialSheets{social, Detail{library}}).environment(desktop, &computer.desktop), {1200, 2400}};

  // The service has to know the work before a page opens it, and the profile is loaded so that own
  // reviews can be told from others.
  WorkReviews() {
    fakes.book_page.works[work] = {.id = work, .title = "Clouds"};
    social.loadMe();
    rest();
  }
  // Settles twice, as the answers of the first time can lead to further requests.
  void rest() { settle(window), settle(window); }
  void open() { library.navigation.openWork(work, "Clouds"), rest(); }
  // Writes straight to the service, so an open page learns of it only by reading again. The newest
  // entry goes to the end, which puts it on the last page.
  void wrote(const std::string& handle, const std::string& body) {
    service.reviews.push_back(
        {.id = fakes.library.new_id(), .work = {work, ""}, .author = {handle, handle}, .body = body});
  }
  // The method keeps failing until the test clears the errors.
  void fail(const char* method) { fakes.library.errors[method] = {core::ErrorCategory::unavailable, "Away."}; }
  bool says(const std::string& text) { return window.text().contains(text); }
  // In half stars, with 0 for no rating at all; asking adds no entry.
  int rating() { return service.ratings.contains(work) ? service.ratings[work].half_stars : 0; }
  // Null while no review form is open.
  std::shared_ptr<ReviewComposerModel> composer() { return library.get<Reviews>().composer; }
  void post(const char* button) { window.sheet().press(button), rest(); }
};

TEST_F(WorkReviews, MoreReviewsDuringAReloadStandOnce) {
  service.page_size = 2;
  for (const char* body : {"First.", "Second.", "Third."}) wrote("ann", body);
  open();
  wrote("bo_b", "Newest.");
  // Moves the new review to the front, giving Newest, First, Second, Third. Each older one slips a
  // place, so with two to a page Second crosses to the next page.
  std::ranges::rotate(service.reviews, service.reviews.end() - 1);
  library.navigation.refresh();
  // Pressed without a rest after the refresh, so the reload and the next page are under way
  // together.
  window.press("More reviews");
  rest();
  for (const char* body : {"Newest.", "First.", "Second.", "Third."}) EXPECT_EQ(window.all(body).size(), 1u) << body;
  EXPECT_FALSE(window.has("More reviews"));
}

// With two to a page the review is on the second one, out of sight until the notification leads to
// it. It then stands on top, and must not appear again when its own page is loaded.
TEST_F(WorkReviews, TheReviewThatANotificationIsAboutStandsAboveManyNewerOnes) {
  service.page_size = 2;
  for (const char* body : {"First.", "Second.", "Talked about."}) wrote("ann", body);
  const model::Review talk = service.reviews.back();
  open();
  EXPECT_FALSE(says("Talked about."));
  library.get<NotificationsModel>().open(
      {.kind = model::NotificationKind::reply, .review_id = talk.id, .work = model::WorkRef{work, "Clouds"}});
  rest();
  EXPECT_LT(window.place("Talked about.").y, window.place("First.").y);
  window.press("More reviews");
  rest();
  EXPECT_EQ(window.all("Talked about.").size(), 1u);
  // Once it is gone from the service, a refresh has to drop the raised copy too.
  service.reviews.pop_back();
  library.navigation.refresh(), rest();
  EXPECT_FALSE(says("Talked about."));
}

TEST_F(WorkReviews, OfflineAVisitedPageStillShowsAndAnotherSaysWhy) {
  wrote("ann", "Lovely.");
  open();
  // Leaves the page while the service still works, so the later visit has an earlier answer to
  // show.
  library.navigation.path.set({});
  rest();
  window.wait(1s);
  fail("workPage");
  open();
  EXPECT_TRUE(says("Lovely."));
  // Nothing was kept for this book, so the page itself gives the reason, with no sheet on top.
  library.navigation.openBook(id(1)), rest();
  EXPECT_TRUE(says("Away."));
  EXPECT_FALSE(window.hasSheet());
}

TEST_F(WorkReviews, ABlockHidesTheAuthorAtOnceAndARefusedOneBringsThemBack) {
  wrote("ann", "Lovely.");
  open();
  fail("setBlocked");
  window.menu("review-more").press("Block @ann");
  window.sheet().press("Block");
  // Checked before the service answers: the review goes at once and returns only after the
  // refusal.
  EXPECT_FALSE(says("Lovely."));
  rest();
  EXPECT_TRUE(says("Lovely."));
}

TEST_F(WorkReviews, AMutedAuthorStaysAwayWhenTheReviewsAreReadAgain) {
  wrote("ann", "Lovely.");
  open();
  window.menu("review-more").press("Mute @ann");
  rest();
  // The service still lists the review, so the mute must hold for freshly read ones as well.
  library.navigation.refresh(), rest();
  EXPECT_FALSE(says("Lovely."));
  // Lifting the mute brings the review back without a refresh by the reader.
  social.setMuted("ann", false), rest();
  EXPECT_TRUE(says("Lovely."));
}

// Follows the whole path from typed text to service: the picked mention completes "@an", the
// selection becomes markup, and one step of the stars is saved as 2 half stars.
TEST_F(WorkReviews, AReviewIsWrittenWithAMentionASpoilerAndARating) {
  open();
  window.press("Write a Review");
  window.sheet().act("Rating", "raise").type("Review", "Über fog, with @an");
  rest();
  window.sheet().press("Mention Ann Lee, @ann");
  // Selected backwards, from 8 to 5. Counted in characters, with Ü as one, that is "fog"; counted
  // in bytes it would miss the word by one.
  composer()->markSpoiler({8, 5});
  rest();
  EXPECT_FALSE(window.sheet().has("Mention Ann Lee, @ann"));
  post("Post");
  EXPECT_FALSE(window.hasSheet());
  ASSERT_EQ(service.reviews.size(), 1u);
  // The blank at the end comes with the picked mention.
  EXPECT_EQ(service.reviews[0].body, "Über ||fog||, with @ann ");
  EXPECT_EQ(rating(), 2);
  EXPECT_EQ(window.find("Your rating").value, "1 star");
  EXPECT_TRUE(window.has("Edit Your Review"));
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>{"announce Posted"});
}

TEST_F(WorkReviews, EachParagraphBeginsAtTheSideFromWhichItIsRead) {
  wrote("ann", "Lovely.\n\nרומן נפלא.\n\n- חכם");
  open();
  // The Latin paragraph keeps to the left and ends before the Hebrew one begins; the latter
  // reaches the right edge of the review.
  EXPECT_LT(window.place("Lovely.").right(), window.place("רומן נפלא.").x);
  EXPECT_EQ(window.place("רומן נפלא.").right(), window.place("Review by ann").right());
}

TEST_F(WorkReviews, WhoTakesAnotherHandleKeepsTheReview) {
  wrote("me_me", "Mine.");
  open();
  EXPECT_TRUE(window.has("Edit Your Review"));
  // Profile and review change their handle together at the service, but only the profile is loaded
  // again. Ownership therefore can't hang on the handle that the page first saw.
  service.me->handle = service.reviews[0].author.handle = "mo";
  social.loadMe(), rest();
  EXPECT_TRUE(window.has("Edit Your Review"));
}

TEST_F(WorkReviews, AFailedPostIsToldOnceInTheSheet) {
  open();
  window.press("Write a Review").sheet().type("Review", "Mine.");
  fail("postReview");
  post("Post");
  EXPECT_TRUE(window.sheet().text().contains("Away."));
  // The open sheet already tells of the failure, so a toast would say it twice.
  EXPECT_FALSE(*library.toasts.current);
}

TEST_F(WorkReviews, ASlipFromPostToCancelThrowsNoTextAway) {
  open();
  // With text typed, Cancel asks first and keeps the form below the question; only Discard Changes
  // closes both.
  window.press("Write a Review").sheet().type("Review", "Mine.").press("Cancel");
  window.sheet().press("Keep Editing");
  EXPECT_EQ(window.sheet().find("Review").value, "Mine.");
  window.sheet().press("Cancel");
  window.sheet().press("Discard Changes");
  EXPECT_FALSE(window.hasSheet());
}

TEST_F(WorkReviews, ARatingTakenBackWithANewReviewIsGone) {
  service.ratings[work].half_stars = 8;
  open();
  window.press("Write a Review").sheet().type("Review", "Mine.");
  // An empty rating set in the form is a wish of its own: posting removes the 8 half stars that
  // were there instead of leaving them.
  composer()->halfStars = HalfStars();
  post("Post");
  EXPECT_EQ(rating(), 0);
}

TEST_F(WorkReviews, AfterAChangeElsewhereTheTypedTextCanBeSaved) {
  wrote("me_me", "Old.");
  open();
  window.press("Edit Your Review").sheet().type("Review", "Mine.");
  // A newer version at the service stands for an edit on another device, which makes the first
  // save fail.
  ++service.reviews[0].version;
  post("Save");
  EXPECT_TRUE(window.sheet().text().contains("changed somewhere else"));
  window.sheet().key("Escape");
  EXPECT_TRUE(window.sheet().text().contains("Discard your changes?"));
  // Closes only the question; the form with its text stays below, and the next save goes over the
  // newer version.
  window.close();
  post("Save");
  EXPECT_EQ(service.reviews[0].body, "Mine.");
}

TEST_F(WorkReviews, AReviewCanGetTheDefaultAudienceLater) {
  wrote("me_me", "Mine.");
  service.reviews[0].audience = model::Audience::private_;
  open();
  window.press("Edit Your Review");
  // No audience means the default of the profile, which has to replace the private one at the
  // service rather than leave it.
  composer()->audience = std::nullopt;
  post("Save");
  EXPECT_EQ(service.reviews[0].audience, service.me->default_audience);
}

TEST_F(WorkReviews, TheStarsAreForThoseForWhomTheReviewIs) {
  using enum model::Audience;
  wrote("me_me", "Mine.");
  service.reviews[0].audience = public_;
  service.ratings[work] = {.half_stars = 4, .audience = public_};
  open();
  // Goes to private and back to public, so the rating must follow the review in both directions
  // while its 4 half stars stay.
  for (const model::Audience audience : {private_, public_}) {
    window.press("Edit Your Review");
    composer()->audience = audience;
    post("Save"), rest();
    EXPECT_EQ(service.ratings[work].audience, audience);
    EXPECT_EQ(rating(), 4);
  }
}

TEST_F(WorkReviews, AnOwnReviewOnALaterPageIsFoundWhenItIsInTheWay) {
  service.page_size = 1;
  for (const char* handle : {"ann", "bo_b", "me_me", "cy_c"}) wrote(handle, "Old.");
  open();
  // The own review is third with one to a page, so the page hasn't met it and offers to write a
  // new one. This text shows whether the form later brings the stored one into view.
  service.reviews[2].body = "Three pages.";
  window.press("Write a Review").sheet().type("Review", "Mine.");
  post("Post"), rest();
  EXPECT_TRUE(window.sheet().text().contains("Three pages."));  // nobody replaces it unseen
  // The button now reads Save: the form has turned from a new review into an edit of the found
  // one.
  post("Save");
  EXPECT_EQ(service.reviews[2].body, "Mine.");
  // Finding the own review must not use up the pages that the reader hasn't loaded.
  EXPECT_TRUE(window.has("More reviews"));
}

TEST_F(WorkReviews, AReviewThatIsNotPostedIsAskedAboutBeforeLeaving) {
  open();
  window.press("Write a Review").sheet().type("Review", "Mine.");
  // Staying comes first and keeps the form, which the second pass then discards. The callback is
  // silent until the answer and passes it on.
  for (const bool discards : {false, true}) {
    std::optional<bool> mayLeave;
    library.save([&](bool may) { mayLeave = may; });
    EXPECT_FALSE(mayLeave);
    library.get<LeaveQuestion>().answer(discards);
    EXPECT_EQ(mayLeave, discards);
    EXPECT_EQ(!composer(), discards);
  }
}

TEST_F(WorkReviews, AFormThatIsClosedWhileItPostsComesBackWhenItIsRefused) {
  open();
  // The failing pass comes first: its form returns with the text, and the second pass posts that
  // same form.
  for (const bool fails : {true, false}) {
    if (fails) window.press("Write a Review").sheet().type("Review", "Mine."), fail("postReview");
    // Holds the answer back so that Cancel falls between sending and the reply; the sheet then
    // closes without a question.
    fakes.library.hold("postReview");
    window.sheet().press("Post").press("Cancel");
    rest();
    EXPECT_FALSE(window.hasSheet());
    fakes.library.release("postReview");
    // Waits for the event itself, the form coming back or the review arriving, before the screen
    // is checked.
    loop.until([&] { return fails ? bool(composer()) : !service.reviews.empty(); });
    rest();
    EXPECT_EQ(window.hasSheet(), fails);
    if (fails) { EXPECT_EQ(window.sheet().find("Review").value, "Mine."); }
    fakes.library.errors.clear();
  }
}

TEST_F(WorkReviews, WhoLeavesWhileAReviewIsOnItsWayIsAskedOnlyWhenItFails) {
  open();
  const auto& question = library.get<LeaveQuestion>().message;
  for (const bool fails : {true, false}) {
    if (fails) window.press("Write a Review").sheet().type("Review", "Mine."), fail("postReview");
    fakes.library.hold("postReview");
    composer()->post();
    std::optional<bool> mayLeave;
    library.save([&](bool may) { mayLeave = may; });
    // While the post is on its way there is neither a decision nor a question, since it may still
    // succeed.
    EXPECT_FALSE(mayLeave || question.peek());
    fakes.library.release("postReview");
    loop.until([&] { return mayLeave || question.peek(); });
    EXPECT_EQ(question.peek(), fails ? std::optional<std::string>("Your review isn't posted yet.") : std::nullopt);
    // Staying keeps the refused form, which the second pass posts again.
    library.get<LeaveQuestion>().answer(false);
    fakes.library.errors.clear();
  }
}

TEST_F(WorkReviews, EveryRefusedReviewIsAskedAboutBeforeLeaving) {
  Reviews& reviews = library.get<Reviews>();
  fail("postReview");
  for (const char* text : {"One.", "Two."}) {
    reviews.page(fakes.library.new_id())->compose();
    composer()->body = text;
    composer()->post();
    // Closes the form while its post is unanswered, so two refused reviews of different works wait
    // without a form on screen.
    reviews.composer = nullptr;
  }
  rest();
  std::vector<std::string> asked;
  std::optional<bool> mayLeave;
  // Each question brings up the form that it is about. Discarding leads to the next one, in the
  // order of writing, and leaving is allowed only after the last.
  library.save([&](bool may) { mayLeave = may; });
  while (!mayLeave && composer()) asked.push_back(composer()->body), library.get<LeaveQuestion>().answer(true);
  EXPECT_EQ(asked, (std::vector<std::string>{"One.", "Two."}));
  EXPECT_EQ(mayLeave, true);
}

TEST_F(WorkReviews, ARemovalThatCannotBeSentIsAskedAboutBeforeLeaving) {
  wrote("me_me", "Old.");
  open();
  for (const bool fails : {true, false}) {
    // The removal can still be undone at this point, so asking to leave is what makes it go out
    // now.
    window.menu("review-more").press("Delete Review");
    if (fails) fail("deleteReview");
    std::optional<bool> mayLeave;
    library.save([&](bool may) { mayLeave = may; });
    rest();
    // A failure leaves the decision open and asks; without one, leaving is allowed with no
    // question. The answer to stay lets the second pass delete the same review.
    EXPECT_EQ(mayLeave, fails ? std::nullopt : std::optional(true));
    if (fails) { EXPECT_TRUE(library.get<LeaveQuestion>().message->contains("couldn't delete your review")); }
    library.get<LeaveQuestion>().answer(false), rest();
    fakes.library.errors.clear();
  }
  EXPECT_TRUE(service.reviews.empty());
}

TEST_F(WorkReviews, WhatIsRemovedAndMadeAnewWhileTheToastStandsStays) {
  wrote("me_me", "Old.");
  service.ratings[work].half_stars = 8;
  open();
  window.menu("review-more").press("Delete Review");
  // The review must stay hidden even when the page is read again before the removal is final.
  library.navigation.refresh(), rest();
  EXPECT_FALSE(says("Old."));
  library.toasts.performAction(), rest();
  EXPECT_TRUE(says("Old."));

  // This time the toast is left alone while the rating is removed and both are made anew.
  window.menu("review-more").press("Delete Review");
  window.act("Your rating", "Your rating").sheet().press("Remove rating");
  window.press("Write a Review").sheet().act("Rating", "raise").type("Review", "New.");
  post("Post");
  // Long enough for a removal still waiting behind its toast to run, which must not take the new
  // review or its 2 half stars along.
  computer.wait(60s), rest();
  ASSERT_EQ(service.reviews.size(), 1u);
  EXPECT_EQ(service.reviews[0].body, "New.");
  EXPECT_EQ(rating(), 2);
}

TEST_F(WorkReviews, AReportKeepsItsNoteBelowTheProfileForm) {
  wrote("ann", "Buy pills.");
  open();
  window.menu("review-more").press("Report Review…");
  window.sheet().type("Anything else moderators should know (optional)", "Again.");
  EXPECT_FALSE(window.sheet().find("Send").enabled);
  social.reportForm->reason = model::ReportReason::spam;
  // Takes the profile away, so Send brings up the profile form above the report. Not Now closes
  // that form, and the report below must still have its note and its reason.
  const auto me = std::exchange(service.me, std::nullopt);
  rest(), post("Send");
  window.sheet().press("Not Now");
  service.me = me;
  post("Send");
  EXPECT_TRUE(window.sheet().has("Thanks for the report"));
  ASSERT_EQ(service.reports.size(), 1u);
  EXPECT_EQ(service.reports[0].note, "Again.");
}

TEST_F(WorkReviews, AClickOnTheStarsAsksAndSavesRatingAndDay) {
  open();
  EXPECT_FALSE(window.hover("Your rating").wait(2s).tooltip().starts_with("Rate"));  // but names those pointed at
  EXPECT_TRUE(window.tooltip().ends_with(" stars"));
  const Rect stars = window.place("Your rating");
  // 0.66 of five stars is 3.3, which counts up to the next half: 3½. The click only opens the
  // sheet; nothing is saved yet.
  window.click({stars.x + 0.66 * stars.w, stars.y + stars.h / 2});
  EXPECT_EQ(window.sheet().find("Rating").value, "3½ stars");
  EXPECT_EQ(rating(), 0);
  // Right adds half a star, making 8 half stars, and lowering the date goes back one day from
  // today.
  window.sheet().key("Right").act("Date read", "lower");
  post("Save");
  EXPECT_EQ(rating(), 8);
  // The expected day comes from the fake clock and the local calendar, so it doesn't depend on
  // when the test runs.
  EXPECT_EQ(service.shelves[work].finished_on,
            core::day_text(core::local_day(computer.clock.unix_ms()) - std::chrono::days(1)));
  EXPECT_TRUE(window.has("Reading status: Read"));
}

TEST_F(WorkReviews, ArrowKeysOnTheStarsAskBeforeTheyRate) {
  open();
  for (const char* key : {"Space", "Down", "Return"}) window.key(key), rest();  // who came by mouse scrolls with them
  ASSERT_FALSE(window.hasSheet());
  // Tabs until the stars have the focus, where Down opens the sheet; 40 is a bound that ends the
  // search if they never get it.
  for (int i = 0; i < 40 && !window.hasSheet(); ++i) window.key("Tab").key("Down"), rest();
  // The sheet starts from 3 stars when there is no rating, so Down gives 2½. Up below returns to
  // 3, saved as 6 half stars.
  EXPECT_EQ(window.sheet().find("Rating").value, "2½ stars");
  EXPECT_EQ(rating(), 0);
  EXPECT_FALSE(service.shelves.contains(work));
  window.sheet().key("Up").key("Return"), rest();
  EXPECT_EQ(rating(), 6);
}

TEST_F(WorkReviews, PickedStarsGoAlongIntoTheReview) {
  open();
  // From the starting 3 stars Right makes 3½, which moves on into the review form. Neither rating
  // nor shelf is saved before the post.
  window.act("Your rating", "Add your rating").sheet().key("Right").press("Write a review");
  EXPECT_EQ(window.sheet().find("Rating").value, "3½ stars");
  window.sheet().type("Review", "New.");
  EXPECT_FALSE(service.shelves.contains(work));
  post("Post");
  rest();
  EXPECT_EQ(rating(), 7);
  EXPECT_EQ(service.shelves[work].shelf, Shelf::read);  // as the prompt's "Save" does
  EXPECT_TRUE(service.shelves[work].finished_on);
}

TEST_F(WorkReviews, ARatingNeverReplacesADayThatCouldNotBeRead) {
  service.shelves[work] = {Shelf::read, "2020-02-02"};
  fail("myWorkShelf");
  open();
  // Rating also marks the work as read. While the shelf can't be read, a day may be there to lose,
  // so the rating is refused as a whole.
  window.act("Your rating", "raise"), rest();
  EXPECT_EQ(rating(), 0);
  EXPECT_TRUE(says("Couldn't save your rating"));
  fakes.library.errors.clear();
  window.act("Your rating", "Add your rating");  // shows today, since nothing else is known
  post("Save");
  EXPECT_EQ(rating(), 6);
  // The sheet offered today, but the day that the service already had remains.
  EXPECT_EQ(service.shelves[work].finished_on, "2020-02-02");
}

TEST_F(WorkReviews, TheDayOfTheLibraryCountsBeforeThatOfTheService) {
  fakes.library.book(id(3)).work_id = work;
  // Noon UTC is the 15th in time zones from UTC-12 to UTC+11, so a local reading of it gives the
  // same date.
  fakes.library.reading[id(3)] = {.status = model::Shelf::read, .finished_at = "2021-06-15T12:00:00Z"};
  // The service has the work on another shelf and without a day, so the day that gets saved must
  // come from the library.
  service.shelves[work] = {Shelf::want_to_read};
  library.navigation.openBook(id(3)), rest();
  window.act("Your rating", "raise"), rest();
  EXPECT_EQ(rating(), 2);
  EXPECT_EQ(service.shelves[work].finished_on, "2021-06-15");
}

TEST_F(WorkReviews, WhatIsRatedWasReadOnTheDayOnWhichAnEReaderCameToItsEnd) {
  fakes.library.book(id(3)).work_id = work;
  // The status is still reading, yet the finishing time is there, and that alone decides the day.
  fakes.library.reading[id(3)] = {.status = model::Shelf::reading, .finished_at = "2021-06-15T12:00:00Z"};
  library.navigation.openBook(id(3)), rest();
  window.act("Your rating", "raise"), rest();
  EXPECT_EQ(service.shelves[work].finished_on, "2021-06-15");
}

TEST_F(WorkReviews, WantToReadOnASeriesPageIsTakenBackWhenItFails) {
  fakes.book_page.catalog_series[id(300)] = {
      .id = id(300), .name = "Saga", .works = {{.id = id(104), .title = "Thaw", .position = 1}}};
  library.navigation.openSeries("Saga", id(300)), rest();
  fail("setWorkShelf");
  window.press("Want to Read Thaw");
  // The button goes before the service answers and returns with the failure.
  EXPECT_FALSE(window.has("Want to Read Thaw"));
  rest();
  EXPECT_TRUE(window.has("Want to Read Thaw"));
  fakes.library.errors.clear();
  // The action of the toast repeats the failed request, so the work reaches the shelf without
  // another press on the page.
  library.toasts.performAction(), rest();
  EXPECT_EQ(service.shelves.at(id(104)).shelf, Shelf::want_to_read);
  EXPECT_FALSE(window.has("Want to Read Thaw"));
  window.press("Share").sheet().press("Copy Link");
  EXPECT_TRUE(computer.desktop.copied.ends_with(id(300).text()));
}

TEST_F(WorkReviews, AQuoteThatFailsKeepsItsComment) {
  // 80 characters against a limit of 60, so the sheet has to shorten the quote and say so.
  fakes.library.highlights = {{.id = id(50), .book_id = id(1), .text = std::string(80, 'a')}};
  fakes.highlights.quote_max_chars = 60;
  Probe host{CommunitySheets(library, ShareToFeed(library, fakes.library.highlights[0]))};
  host.press("Share to Feed…");
  settle(host);
  EXPECT_TRUE(host.sheet().has("Shortened to fit."));
  fail("shareQuote");
  host.sheet().type("Your comment", " So true. ").press("Share");
  settle(host);
  EXPECT_TRUE(social.lastError);
  fakes.library.errors.clear();
  // Nothing is typed again: the comment has to come from the sheet that stayed open after the
  // failure. The blanks around it are trimmed on the way out.
  host.sheet().press("Share");
  settle(host);
  EXPECT_FALSE(host.hasSheet());
  ASSERT_EQ(fakes.highlights.shared.size(), 1u);
  EXPECT_EQ(fakes.highlights.shared[0].comment, "So true.");
}

}  // namespace
}  // namespace app
