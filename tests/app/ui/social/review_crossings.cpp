// A restless reader on one work, with answers that come late, in any order, or as failures.
#include "app/ui/library/leave_question.h"
#include "app/ui/library/posts.h"
#include "app/ui/program/app_model.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/rate_read.h"
#include "app/ui/social/report.h"
#include "tests/app/late.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"

namespace app {
namespace {

using namespace std::chrono_literals;

// The tests script a reader and let answers arrive one by one or not at all. Models are reached
// through references into root, so root has to stay declared above them.
struct ReviewCrossings : Late {
  support::TestLoop timers;
  // Declared for its side effect: members are initialised in order of declaration, so current()
  // points to this fixture before the clients and the AppModel below are built.
  const bool is_late = (current() = this);
  fakes::FakeClients fakes;
  fakes::FakeSocialClient& service = fakes.social;
  fakes::FakeSurroundings computer{timers};
  AppModel root{fakes.clients(), computer.surroundings()};
  LibraryModel& library = *root.library.peek();
  Reviews& reviews = library.get<Reviews>();
  const core::Id work = fakes::id(900);
  RateReadModel& own = library.get<RateRead>().of(work);
  std::shared_ptr<WorkPageModel> page = reviews.page(work);

  ReviewCrossings() {
    library.get<SocialModel>().loadMe();
    answerAll();
  }
  // Earlier failures are wiped first, then each named method gets one chance in four to fail. A
  // failure therefore lasts until the next call or until rest().
  void mayFail(std::initializer_list<const char*> methods) {
    fakes.library.errors.clear();
    for (const char* method : methods)
      if (below(4) == 0) fakes.library.errors[method] = {core::ErrorCategory::unavailable, "Away."};
  }
  // An answer can start a timer and a timer can start a request, so the two alternate four times,
  // with failures off, before the final answers.
  void rest() {
    fakes.library.errors.clear();
    for (int i = 0; i < 4; ++i) answerAll(), computer.wait(60s);
    answerAll();
  }
  // Looks with contains() first, because operator[] would add a rating to the service just by
  // asking.
  HalfStars atService() {
    return service.ratings.contains(work) ? HalfStars(service.ratings[work].half_stars) : HalfStars();
  }
  // What the reader sees: a rating still waiting to be sent goes before the one that the page
  // knows.
  HalfStars shown() {
    return own.waitingRating().or_else([&] { return page->myRating(); });
  }
};

// Even rounds have no failures and must follow the wish exactly. Odd rounds may lose a wish, so
// there only the agreement of screen and service is demanded at the end.
TEST_F(ReviewCrossings, TheServiceEndsWithTheLastRatingAndTheDayStays) {
  service.shelves[work] = {model::Shelf::read, "2020-02-02"};
  for (int round = 0; round < 300; ++round) {
    const bool fails = round % 2;
    // wish is the rating that should win; before is the one that undoing a removal has to bring
    // back.
    HalfStars wish = atService(), before;  // the removal
    for (int step = 0; step < 12; ++step) {
      if (fails) mayFail({"myWorkShelf", "rateAndMarkRead", "rate", "workPage"});
      const auto& toast = library.toasts.current.peek();
      switch (below(9)) {
        // 2 + below(9) gives 2 to 10 half stars, which is one to five stars.
        case 0: own.rate({*(wish = std::uint8_t(2 + below(9)))}); break;
        case 1:
          if (shown() && !own.waitingRating()) before = std::exchange(wish, {}), page->removeRating();
          break;
        case 2:
          // Undo counts only while the toast is about a removal and no newer rating was given, or
          // the expected value would go back to a stale one.
          if (toast && toast->message == "Rating removed" && !wish) library.toasts.performAction(), wish = before;
          break;
        case 3: computer.wait(20s); break;
        // The old page is let go before the new one is asked for, as when the reader leaves and
        // returns while answers are still on their way.
        case 4: page.reset(), page = reviews.page(work), page->load(), own.load(); break;
        default: answerOne();
      }
      // Holds after every step, also before the service has heard of the change.
      if (!fails) { ASSERT_EQ(shown(), wish) << round; }
    }
    rest();
    if (!fails) { ASSERT_EQ(atService(), wish) << round; }
    ASSERT_EQ(shown(), atService()) << round;
    // Rating marks the work as read as well, which must leave the day that was already there.
    ASSERT_EQ(service.shelves[work].finished_on, "2020-02-02") << round;
    ASSERT_FALSE(own.isSaving()) << round;
  }
}

TEST_F(ReviewCrossings, NoTypedTextIsLost) {
  const auto me = service.me;
  for (int round = 0; round < 200; ++round) {
    // One time in three the own review is removed first, so rounds mix new reviews, edits and
    // removals still under way.
    if (const auto mine = page->myReview(); mine && below(3) == 0) page->remove(*mine);
    page->compose();
    // A pointer of our own keeps the form readable after reviews.composer is cleared by a
    // successful post.
    const std::shared_ptr<ReviewComposerModel> composer = reviews.composer;
    std::string typed = composer->body = "Round " + std::to_string(round);
    for (int step = 0; step < 12 && reviews.composer; ++step) {
      mayFail({"postReview", "editReview", "deleteReview", "rate", "workPage"});
      // One step in eight has no profile at the service.
      service.me = below(8) ? me : std::nullopt;
      switch (below(8)) {
        case 0:
          if (!composer->isPosting) composer->body = typed += " more", composer->halfStars = 2 + below(9);
          break;
        case 1: composer->post(); break;
        case 2:  // on another device
          // Either the review gets a newer version, so an edit runs into a conflict, or it
          // vanishes altogether. void() gives both branches the same type, since clear() returns
          // nothing.
          if (!composer->isPosting && !service.reviews.empty())
            below(2) ? void(++service.reviews[0].version) : service.reviews.clear();
          break;
        default: answerOne();
      }
      ASSERT_EQ(*composer->body, typed) << round;
    }
    service.me = me;
    rest();
    library.get<SocialModel>().loadMe(), rest();
    // The first post may only reveal that the review was changed or removed elsewhere; the second
    // then has to go through.
    for (int tries = 0; tries < 2 && reviews.composer; ++tries) composer->post(), rest();
    ASSERT_FALSE(reviews.composer) << round;
    ASSERT_EQ(service.reviews.size(), 1u) << round;
    ASSERT_EQ(service.reviews[0].body, typed) << round;
    ASSERT_EQ(page->myReview().value_or(model::Review()).body, typed) << round;
  }
}

TEST_F(ReviewCrossings, AReportAndTheProfileFormAboveItLoseNoText) {
  SocialModel& social = library.get<SocialModel>();
  for (int round = 0; round < 200; ++round) {
    // Without a profile a report can't go out, so sending it brings up the profile form above it.
    service.me.reset(), service.reports.clear();
    social.report(model::ReportTargetType::review, "7", "@ann's review");
    const std::shared_ptr<ReportModel> report = social.reportForm;
    report->reason = model::ReportReason{};
    std::string note, bio;
    const auto save = [&](const std::shared_ptr<ProfileFormModel>& form, const char* handle) {
      form->handle = handle, form->displayName = "Me";
      social.saveProfile(form);
    };
    for (int step = 0; step < 30; ++step) {
      mayFail({"report", "saveProfile", "myProfile"});
      const std::shared_ptr<ProfileFormModel> form = social.profileForm;
      switch (below(8)) {
        // Typing goes to whatever lies on top: the bio while the profile form is open, otherwise
        // the note, unless that is being sent or was sent.
        case 0:
          if (form)
            form->bio = bio += "b";
          else if (!report->isSending && !report->sent)
            report->note = note += "n";
          break;
        case 1:
        case 2:
          if (form)
            save(form, below(3) ? "me_me" : "ann");  // which is taken
          else if (!report->sent)
            report->send();
          break;
        case 3: social.loadMe(); break;
        case 4:  // a sign-out that the reader thinks better of
          // Leaving may be allowed only once the report has gone out; the false answer below means
          // staying.
          library.save([&](bool may_leave) { EXPECT_TRUE(!may_leave || report->sent) << round; });
          library.get<LeaveQuestion>().answer(false);
          break;
        default: answerOne();
      }
      ASSERT_EQ(*social.reportForm, report) << round;
      ASSERT_EQ(*report->note, note) << round;
      // The bio lives in the form while one is open, then in the saved profile; with neither,
      // nothing may have been typed.
      ASSERT_EQ(*social.profileForm ? *(*social.profileForm)->bio : service.me ? service.me->bio : "", bio) << round;
    }
    rest();
    // Two tries are needed when no form is open yet: the first send brings up the profile form,
    // the second pass saves it and sends the report if that is still to do.
    for (int tries = 0; tries < 2; ++tries) {
      if (*social.profileForm) save(social.profileForm, "me_me"), rest();
      if (!report->sent) report->send(), rest();
    }
    ASSERT_EQ(service.reports.size(), 1u) << round;
    ASSERT_EQ(service.reports[0].note, note) << round;
    ASSERT_EQ(service.me->bio, bio) << round;
  }
}

TEST_F(ReviewCrossings, ASignOutWaitsForARatingThatWaitsForTheShelf) {
  own.rate({7});
  // The outer optional tells whether the callback ran, the inner one which rating the service had
  // at that moment.
  std::optional<HalfStars> then;
  library.send([&] { then = atService(); });
  answerAll();
  EXPECT_EQ(then, std::optional(HalfStars(7)));
}

TEST_F(ReviewCrossings, WhoLeavesIsAskedAboutARatingThatWaitsForTheShelf) {
  own.setShelf(model::Shelf::reading);
  own.rate({7});
  std::optional<HalfStars> then;
  // A refusal would still set the outer optional, with no rating inside, so an empty then proves
  // that nothing was decided yet.
  library.save([&](bool may_leave) { then = may_leave ? atService() : std::nullopt; });
  EXPECT_FALSE(library.get<LeaveQuestion>().message.peek());
  computer.wait(Posts::patience);
  // Taken out of the queue before it runs, because it may add work of its own. Running it alone
  // shows the question before any answer can withdraw it.
  const auto turn = std::move(running.back());  // in which it asks; the service hasn't answered
  running.pop_back(), turn();
  EXPECT_TRUE(library.get<LeaveQuestion>().message.peek());
  EXPECT_FALSE(then);
  answerAll();
  // The arriving rating answers the question by itself: it disappears and leaving is allowed.
  EXPECT_FALSE(library.get<LeaveQuestion>().message.peek());
  EXPECT_EQ(then, std::optional(HalfStars(7)));
}

TEST_F(ReviewCrossings, WhoIsAskedAboutARatingLeavesWhenItArrives) {
  own.rate({7});
  answerOne();
  std::optional<HalfStars> then;
  library.save([&](bool may_leave) { then = may_leave ? atService() : std::nullopt; });
  // Here the time for sending runs out while the rating is unanswered, and that raises the
  // question.
  computer.wait(LibraryModel::sendTime);
  EXPECT_TRUE(library.get<LeaveQuestion>().message.peek());
  EXPECT_FALSE(then);
  answerAll();
  EXPECT_FALSE(library.get<LeaveQuestion>().message.peek());
  EXPECT_EQ(then, std::optional(HalfStars(7)));
}

}  // namespace
}  // namespace app
