/*
 * Types into the app's forms, lets the program go, and checks what a later program still knows of
 * the text. A restart is played by building a second AppModel over the same fakes and the same
 * computer, so what it shows of the first one's text must have come from storage. After typing,
 * the tests wait out DraftKeeper::pause before they look or restart, and an empty
 * fakes.drafts.kept means that nothing is left to bring back. The later tests leave through
 * root.quit instead, whose callback reports whether the reader may go.
 */
#include "app/ui/library/drafts.h"

#include "app/ui/clubs/editor.h"
#include "app/ui/clubs/outbox.h"
#include "app/ui/clubs/poll.h"
#include "app/ui/clubs/views.h"
#include "app/ui/devices/model.h"
#include "app/ui/highlights/model.h"
#include "app/ui/library/posts.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/reads_model.h"
#include "app/ui/social/comments_model.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/share_quote.h"
#include "app/ui/window/new_shelf.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

struct HalfWritten : Screen {
  // Shared ownership, so a test can go on using a form after the model has emptied its own place
  // for it.
  struct Forms {
    std::shared_ptr<ReviewComposerModel> review;
    std::shared_ptr<CommentsModel> comments;
    std::shared_ptr<MetadataEditor> details;
  };
  // Works on the first program and on a restarted one alike. The review and the comments are
  // opened by calls, but the details form isn't: selecting book 1 is what brings up its editor.
  Forms open(LibraryModel& at) {
    at.navigation.goTo({}), loop.run_steps();
    at.get<Reviews>().page(fakes::id(900))->compose();
    at.get<Conversations>().open({.id = fakes::id(500), .author = {"ann", "Ann"}, .comments_enabled = true}, 0);
    at.browse.selectedBooks = Ids{book(1)};
    loop.run_steps();
    return {at.get<Reviews>().composer, at.get<Conversations>().sheet, at.editing.editor};
  }
  // Waits as long as the keeper does before it stores, then runs what that wait has set off.
  void pause() { computer.wait(DraftKeeper::pause), loop.run_steps(); }
};

// Each row names a form, the label of a text field in it and a way to open it. All rows go through
// the same three starts: the field is empty and gets a text, the text is back and is discarded,
// the field is empty again.
TEST_F(HalfWritten, EveryFormHasItsTextAgainAfterACrashAndForgetsItWhenItIsGivenUp) {
  const model::Club club = fakes.clubs.add("Night Owls", model::Role::owner).club;
  fakes.clubs.page(club.id).poll = model::ClubPoll{.id = fakes::id(800)};
  const model::BookList list{.id = fakes::id(700), .owner = {"me", "Me"}, .title = "Sea"};
  fakes.community.lists = {list};
  // The quote form is handed only the highlight's id, so the highlight itself has to be in the
  // fake library.
  const model::Highlight mark = fakes.library.highlights.emplace_back(
      model::Highlight{.id = fakes::id(600), .book_id = fakes::id(1), .text = "It was a bright cold day"});
  // Takes whatever it is given and succeeds at once, as the progress form needs something to send
  // with.
  const auto share = [](const auto&...) { return core::Call<void>(core::Result<void>()); };
  const struct {
    const char *form, *field;
    std::function<void(LibraryModel&)> open;
  } forms[] = {
      {"a new club", "About", [](auto& at) { newClub(at.template get<ClubsModel>()); }},
      {"a club", "About", [&](auto& at) { editClub(at.template get<ClubsModel>(), club, {}); }},
      {"a meeting", "What to bring, what to read first",
       [&](auto& at) { openClubMeeting(at.template get<ClubsModel>(), club.id, {}); }},
      {"a new list", "Description", [](auto& at) { at.template get<Lists>().edit({}); }},
      {"a list", "Description", [&](auto& at) { at.template get<Lists>().edit(list); }},
      {"a list's note", "Why it's here",
       [&](auto& at) {
         Lists& lists = at.template get<Lists>();
         lists.note = std::make_shared<ListNoteModel>(lists, list.id, model::ListItem{{fakes::id(900), "Emma"}});
       }},
      {"the profile", "Bio", [](auto& at) { at.template get<SocialModel>().editProfile(); }},
      {"a report", "Anything else moderators should know (optional)",
       [](auto& at) { at.template get<SocialModel>().report(model::ReportTargetType::list, "7", "it"); }},
      {"a quote", "Your comment",
       [&](auto& at) { at.template get<Reviews>().quote = std::make_shared<ShareQuoteModel>(at, mark.id); }},
      {"a shelf", "Description", [](auto& at) { at.template get<CustomShelvesModel>().newCustomShelf(); }},
      {"a smart shelf", "Query", [](auto& at) { at.template get<NewShelf>().open(); }},
      {"a progress update", "Note for your followers",
       [&](auto& at) {
         const PageSubject subject{fakes::id(900), fakes::id(1), "Emma"};
         auto& update = at.template get<ProgressUpdates>().open;
         update = std::make_shared<ProgressUpdateModel>(at, subject, 30, share);
         // On the second start the note is already back, so share stays as the restored form has
         // it. The field must still be found in the sheet, so the form has to bring that back as
         // well.
         if (update->note->empty()) update->share = true;
       }},
      {"an e-reader's book", "Publisher",
       [](auto& at) { at.template get<DevicesModel>().edit({.library_book_id = fakes::id(1)}, "kobo"); }},
  };
  for (const auto& [form, field, open] : forms) {
    SCOPED_TRACE(form);
    // The program and its window live only as long as this call, so nothing but the fakes and the
    // computer reaches the next start. The pause comes last, to let the keeper store or forget the
    // text before both are destroyed.
    const auto start = [&](const char* left, const std::function<void(Probe&)>& then) {
      AppModel program(fakes.clients(), computer.surroundings());
      Probe window(LibraryWindow{program}, {1200, 900});
      settle(window);
      open(*program.library.peek()), settle(window);
      // A failed ASSERT returns from this lambda only: then() is skipped, but the next start still
      // runs.
      ASSERT_EQ(window.sheet().all(field).back().value, left) << window.sheet().dump();
      then(window), pause();
    };
    start("", [&](Probe& window) { window.sheet().type(field, "It begins"); });
    start("It begins", [](Probe& window) { window.close().sheet().press("Discard Changes"); });
    EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
    // The storage is empty by now; this start proves that the form itself shows nothing either.
    start("", [](Probe&) {});
  }
}

// Three forms hold text at the same time here, each with more than plain text to bring back:
// stars, the comment being answered, and a tag that was typed but not yet added.
TEST_F(HalfWritten, TextsAreThereAgainAfterACrashUntilTheyAreGivenUp) {
  const Forms before = open(library);
  before.review->body = "It begins", before.review->halfStars = 9;
  before.comments->replyingTo = model::Comment{.id = fakes::id(501), .review_id = fakes::id(500), .body = "Why?"};
  before.comments->draft = "Because";
  before.details->draft.edit([](auto& draft) { draft.title = "The Salt Roads"; });
  before.details->newTag = "travel";
  pause();

  fakes.library.books[0].metadata.publisher = "Sea Press";  // on another computer
  AppModel next(fakes.clients(), computer.surroundings());
  loop.run_steps();
  Forms after = open(*next.library.peek());
  // Text and stars are joined for one comparison. Had the stars been lost, the result would be “It
  // begins0”.
  EXPECT_EQ(*after.review->body + std::to_string(after.review->halfStars.peek().value_or(0)), "It begins9");
  EXPECT_EQ(*after.comments->draft + " / " + after.comments->replyingTo->body, "Because / Why?");
  // The title comes from the draft and the publisher from the library as it is now. What is
  // restored is the reader's edit laid over the current book, not a copy of the whole old form,
  // which would have no “Sea Press”.
  EXPECT_EQ(after.details->draft->title + ", " + after.details->draft->publisher.value_or(""),
            "The Salt Roads, Sea Press");
  // The half-entered “travel” comes back as a tag of its own, after the “sea” that the book
  // already had.
  EXPECT_EQ(*after.details->tags, (std::vector<std::string>{"sea", "travel"}));

  // The review is given up by emptying its place, and the test lets go of its own pointer too. The
  // other two forms stay open and are told to drop their text.
  next.library.peek()->get<Reviews>().composer = after.review = nullptr;
  after.comments->discardDraft(), after.details->revert();
  pause();
  EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
}

// A restored title isn't an edit of the reader's until it is touched: going on to another book
// must not write “Notes fr” over the title that was changed elsewhere in the meantime.
TEST_F(HalfWritten, WhatWasLeftInABooksFormIsOnlyShownUntilTheReaderTouchesIt) {
  const auto title = [this] { return fakes.library.books[0].metadata.title; };
  open(library).details->draft.edit([](auto& draft) { draft.title = "Notes fr"; });
  pause();
  fakes.library.books[0].metadata.title = "Notes, second edition";  // on another computer
  AppModel next(fakes.clients(), computer.surroundings());
  Probe window(LibraryWindow{next}, {1200, 900});
  LibraryModel& there = *next.library.peek();
  there.navigation.goTo({}), there.navigation.showInspector = true, settle(window);
  // Settles once for the selection to take effect and once more for what the wait sets off.
  // Leaving a book this way is also what saves its form.
  const auto select = [&](int number) {
    there.browse.selectedBooks = Ids{book(number)}, settle(window), pause(), settle(window);
    return there.editing.editor.peek();
  };
  // The first round leaves the form untouched, the second adds only a tag. The restored title has
  // to be there again in both, which shows that the first visit didn't use it up.
  for (const char* tag : {"", "lent"}) {
    const auto form = select(1);
    EXPECT_EQ(form->draft->title, "Notes fr");
    EXPECT_TRUE(window.text().contains("Your library has “Notes, second edition”."));
    form->newTag = tag;
    select(2);
    EXPECT_EQ(title(), "Notes, second edition");
  }
  // Only the tag of the second round was saved; it did not take the restored title along with it.
  EXPECT_EQ(fakes.library.books[0].metadata.tags, (std::vector<std::string>{"sea", "lent"}));
  // Now the title itself is typed, so leaving saves it over “Notes, second edition”, and the
  // stored text has done its work and goes.
  select(1)->draft.edit([](auto& draft) { draft.title = "Notes from the Allotment"; });
  select(2);
  EXPECT_EQ(title(), "Notes from the Allotment");
  EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
}

// Two forms deal differently with text that changed elsewhere: the private note joins both
// versions, while the list's description keeps what was typed and mentions the other in a toast.
TEST_F(HalfWritten, WhoFindsATextAgainAlsoSeesWhatWasWrittenElsewhereSince) {
  model::BookList list{.id = fakes::id(700), .owner = {"me", "Me"}, .title = "Sea", .description = "Wet"};
  const core::Id work = fakes.library.books[0].work_id.value();
  // Takes the list by reference, so the second call edits it as it is by then, with “Salty” as its
  // description.
  const auto open = [&](LibraryModel& at) {
    const auto note = at.get<AllReads>().of({.work = work, .book = fakes::id(1)});
    note->load(), at.get<Lists>().edit(list), loop.run_steps();
    return std::pair(note, at.get<Lists>().editor.peek());
  };
  {
    const auto [note, form] = open(library);
    note->note = "Lent to Joan", form->description = "It begins";
    pause();
  }
  list.description = "Salty", fakes.reading_sessions.works[work].personal.private_note = "Signed";
  AppModel next(fakes.clients(), computer.surroundings());
  const auto [note, form] = open(*next.library.peek());
  // Neither note is dropped: the one typed here comes first, then an empty line, then the one from
  // elsewhere.
  EXPECT_EQ(*note->note, "Lent to Joan\n\nSigned");
  EXPECT_EQ(*form->description, "It begins");
  EXPECT_TRUE(next.library.peek()->toasts.current->message.contains("changed to “Salty”"));
}

// The draft holds 8 half stars, but the book has been rated 4 since. The text is restored and the
// newer rating wins.
TEST_F(HalfWritten, AReviewComesBackWithoutStarsThatAreOlderThanTheRating) {
  open(library).review->body = "It begins";
  library.get<Reviews>().composer.peek()->halfStars = 8;
  pause();
  fakes.social.ratings[fakes::id(900)] = {.half_stars = 4};
  AppModel next(fakes.clients(), computer.surroundings());
  // The page is loaded first, so that the newer rating is known when open() composes the review
  // from it.
  const auto page = next.library.peek()->get<Reviews>().page(fakes::id(900));
  page->load(), loop.run_steps();
  const auto review = open(*next.library.peek()).review;
  EXPECT_EQ(*review->body + std::to_string(review->halfStars.peek().value_or(0)), "It begins4");
}

// The answer to keepDraft is held back throughout, so the form is given up while its text is still
// on the way to storage.
TEST_F(HalfWritten, WhatIsGivenUpWhileItIsBeingStoredDoesNotComeBack) {
  fakes.library.hold("keepDraft");
  const Forms forms = open(library);
  forms.details->draft.edit([](auto& draft) { draft.title = "The Salt Roads"; });
  pause();
  // The storage is emptied before the revert and filled again after it, as if the write had landed
  // only once the form was given up. The next pause has to clear it all the same.
  const auto stored = std::exchange(fakes.drafts.kept, {});  // once other edits have been written
  forms.details->revert();
  fakes.drafts.kept = stored;
  pause();
  EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
  forms.comments->draft = "Because";
  pause();
  // The comment's text is among the three requests. Giving up the title a second time would show
  // up as a fourth.
  EXPECT_EQ(fakes.library.asked("keepDraft"), 3) << "given up twice, it would take an earlier one along";
  fakes.library.release("keepDraft");
}

// Goes through three ways out with a text already stored: the save is answered soon, it is
// answered after the reader chose to leave anyway, or the text is discarded. The storage must be
// empty after each.
TEST_F(HalfWritten, WhatIsSentOrGivenUpAsTheReaderLeavesDoesNotComeBack) {
  const enum { sent, sentLate, givenUp } ends[] = {sent, sentLate, givenUp};
  for (const auto end : ends) {
    Probe window(LibraryWindow{root}, {1200, 900});
    library.get<Lists>().edit({}), settle(window);
    window.sheet().type("Title", "Sea").type("Description", "It begins"), pause();
    EXPECT_EQ(fakes.drafts.kept.size(), 1u);
    // Holding the answer keeps the save under way while the reader asks to leave.
    if (end != givenUp) fakes.library.hold("saveList"), window.sheet().press("Save");
    bool hasLeft = false;
    root.quit([&](bool may) { hasLeft = may; });
    settle(window);
    // Once Posts::patience has run out, the window offers to leave without waiting any longer. The
    // save is let through only after that button was pressed.
    if (end == sentLate) computer.wait(Posts::patience), settle(window), window.sheet().press("Leave Anyway");
    // Both arms must have the same type, and release is called for its effect alone, hence the
    // cast to void.
    end == givenUp ? void(window.sheet().press("Discard Changes")) : fakes.library.release("saveList");
    loop.until([&] { return hasLeft; });
    loop.run_steps();
    EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>())) << end;
  }
}

// While a question stands, its form can close with a late answer, and one that the service refused come in its place.
TEST_F(HalfWritten, OnlyTheFormThatTheReaderWasAskedAboutIsGivenUp) {
  FormPlace<ListEditorModel>& place = library.get<Lists>().editor;
  const auto form = [&](const char* title) {
    const auto made = std::make_shared<ListEditorModel>(library.get<Lists>(), std::nullopt);
    made->title = title;
    return made;
  };
  place = form("Sea");
  std::optional<bool> hasLeft;
  root.quit([&](bool may) { hasLeft = may; });
  loop.run_steps();
  const auto refused = form("Mountains");
  // The refused form arrives while “Sea” still holds the place. Emptying the place afterwards must
  // let “Mountains” in, not lose it.
  place.giveBack(refused), place = nullptr;
  // This answer belongs to the question about “Sea”, so it may not throw “Mountains” away.
  library.get<LeaveQuestion>().answer(true);
  loop.run_steps();
  EXPECT_EQ(place.peek(), refused);
  // Unset, not false: the reader hasn't been turned away, since a new question about “Mountains”
  // now stands.
  EXPECT_EQ(hasLeft, std::nullopt);
  EXPECT_NE(library.get<LeaveQuestion>().message.peek(), std::nullopt);
}

// The reader goes on typing in the window, which is there until all has been sent.
TEST_F(HalfWritten, WhatIsTypedAfterTheReaderWantedToLeaveIsStoredUnasked) {
  const core::Id club = fakes.clubs.add("Night Owls", model::Role::owner).club.id;
  const core::Id thread = fakes.clubs.page(club).threads[0].id;
  fakes.library.highlights = {{.id = fakes::id(600), .book_id = fakes::id(1), .text = "It was a bright cold day"}};
  ClubComposerModel& post = library.get<ClubOutbox>().composer(club, thread);
  post.open();
  // Stands for a post under way. Its value doesn't matter; its address is what drop() finds it by.
  const auto sending = std::make_shared<int>();
  library.get<Posts>().hold(sending);
  std::optional<bool> hasLeft;
  root.quit([&](bool may) { hasLeft = may; });
  loop.run_steps();
  HighlightsModel& highlights = library.get<HighlightsModel>();
  // Both texts are typed after quit() and before the last post is gone, so they have to be stored
  // on the way out.
  highlights.note(fakes.library.highlights[0]).set("Ask Ann"), post.body = "It begins";
  library.get<Posts>().drop(sending.get());
  loop.run_steps();
  EXPECT_EQ(library.get<LeaveQuestion>().message.peek(), std::nullopt);
  EXPECT_EQ(hasLeft, true);
  EXPECT_EQ(fakes.library.highlights[0].note, "Ask Ann");
  EXPECT_EQ(fakes.clubs.drafts[thread].body, "It begins");
}

// Unlike a note or a club post, a new list can't be stored without the reader's decision, so one
// begun while leaving must raise the question again.
TEST_F(HalfWritten, WhatIsTypedWhileTheRestIsSentIsAskedAbout) {
  fakes.core.pending.queued = 1;
  const auto like = [this] { return fakes.library.later("like", [] { return true; }); };
  for (const char* const held : {"like", "backgroundSync"}) {
    fakes.library.hold(held);
    library.wishes.want(WishKey<bool>{"like"}, true, WishRequest("like it", like));
    std::optional<bool> hasLeft;
    root.quit([&](bool may) { hasLeft = may; });
    loop.run_steps();
    library.get<Lists>().edit({}), library.get<Lists>().editor.peek()->title = "Sea";
    fakes.library.release(held);
    // Stops at either outcome, so that leaving without a question fails the next check instead of
    // waiting for ever.
    loop.until([&] { return hasLeft || library.get<LeaveQuestion>().message.peek(); });
    EXPECT_EQ(library.get<LeaveQuestion>().message.peek(), "Your list isn't saved yet.") << held;
    library.get<LeaveQuestion>().answer(false);
    EXPECT_EQ(hasLeft, false);
    // Empties the place, so the next round's quit() doesn't meet this round's list.
    library.get<Lists>().editor = nullptr;
  }
}

TEST_F(HalfWritten, ACommentWhoseAnswerWasLostIsSentUnderItsOldKey) {
  fakes.social.reviews = {{.id = fakes::id(500), .author = {"ann", "Ann"}, .comments_enabled = true}};
  fakes.library.errors["postComment"] = {core::ErrorCategory::unavailable, "The service is away."};
  fakes.library.hold("postComment");
  const Forms before = open(library);
  before.comments->draft = "Because", before.comments->post();
  // Read while the answer is still held: this is the id that the comment must keep through the
  // restart and the second attempt.
  const core::Id key = before.comments->rows().at(0).comment.id;
  pause();

  AppModel next(fakes.clients(), computer.surroundings());
  loop.run_steps();
  const auto thread = open(*next.library.peek()).comments;
  // The restarted program shows the comment as failed, not as sent, because it never got an
  // answer. The reader can then try again with the same key.
  const auto rows = thread->rows();
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].comment.id, key);
  EXPECT_EQ(rows[0].delivery, Delivery::failed);

  fakes.library.release("postComment");
  fakes.library.errors.clear();
  fakes.community.loses_answers = true;
  thread->tryAgain(key), loop.run_steps();
  EXPECT_EQ(thread->draft, "Because");
  thread->social.loadMe(), loop.run_steps();
  pause();
  AppModel last(fakes.clients(), computer.surroundings());
  EXPECT_EQ(open(*last.library.peek()).comments->rows().at(0).comment.author, thread->social.myProfileSummary());
  // The loaded thread now contains the comment. Since it carries the old key it replaces the
  // waiting row; under a new key there would be two rows.
  thread->load(), loop.run_steps();
  EXPECT_FALSE(thread->holdsText()) << "it stands in the thread";
  EXPECT_EQ(thread->rows().size(), 1u);
}

}  // namespace
}  // namespace app
