// What is half written as its reader quits, signs out or is signed out.
#include "app/ui/clubs/outbox.h"
#include "app/ui/clubs/views.h"
#include "app/ui/devices/model.h"
#include "app/ui/highlights/model.h"
#include "app/ui/reader/model.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/reads_model.h"
#include "app/ui/social/comments_model.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/report.h"
#include "app/ui/social/share_quote.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

// Each text that a reader may have begun, all at the same time.
struct Leaving : Screen {
  // The question is a part of what the sheet says, write begins the text, and isThere tells
  // whether it is still kept. isThere may be empty, as for the club post; the text then counts as
  // kept until its question has come.
  struct Text {
    std::string question;
    std::function<void()> write;
    std::function<bool()> isThere;
  };
  Probe window{LibraryWindow{root}, {1200, 900}};
  const std::shared_ptr<Prop<std::string>> shelf = std::make_shared<Prop<std::string>>();
  // Held here too, so that the checks can still read the notes and drafts when no sheet holds them
  // any more.
  std::shared_ptr<ReadsModel> reads;
  std::shared_ptr<CommentsModel> threads[2];

  Leaving() {
    const core::CoreError full{core::ErrorCategory::internal, "The disk is full."};
    // With these calls failing, the notes and drafts can't be stored, and so quitting has to ask
    // about them. Tests that need a call to work take its error away.
    for (const char* call : {"setWorkPrivateNote", "setHighlightNote", "createHighlight", "saveClubDraft"})
      fakes.library.errors[call] = full;
    fakes.library.highlights = {{.id = fakes::id(600), .book_id = fakes::id(1), .text = "It was a bright cold day"}};
    rest();
  }
  // The second pass handles what the first one has set off.
  void rest() { settle(window), settle(window); }

  template <class M>
  M& get() {
    return library.get<M>();
  }
  // Opens the conversation, keeps hold of its model and closes the sheet again. There is only one
  // sheet but two drafts must wait at the same time, so each lives on in threads. Both have the
  // same question and differ only in their draft.
  Text comment(int number) {
    const char* const texts[] = {"Because", "Why?"};
    return {"Your comment isn't posted yet.",
            [=, this] {
              get<Conversations>().open({.id = fakes::id(500 + number), .comments_enabled = true}, 0);
              threads[number] = get<Conversations>().sheet;
              threads[number]->draft = texts[number];
              get<Conversations>().sheet = nullptr;
            },
            [=, this] { return threads[number]->draft == texts[number]; }};
  }
  // Nothing is written until write is called, but each call of this method adds a club to the
  // fakes. The list being edited has to stay first: several tests take front() as a text that
  // needs no failing call to be asked about.
  std::vector<Text> texts() {
    const core::Id club = fakes.clubs.add("Night Owls", model::Role::owner).club.id;
    const PageSubject emma{fakes::id(101), fakes::id(1), "Emma"};
    const auto share = [](const auto&...) { return core::Call<void>(core::Result<void>()); };
    // Ends with the opening quote, because the question goes on with the reader's own words, as in
    // “Orwell”.
    const std::string mark = "What you wrote to a highlight can't be saved yet:\n\n“";
    return {
        {"Your list isn't saved yet.", [this] { get<Lists>().edit({}), get<Lists>().editor->description = "Wet"; },
         [this] { return *get<Lists>().editor && get<Lists>().editor->description == "Wet"; }},
        {"Your note isn't saved yet.",
         [this] {
           const model::ListItem item{{fakes::id(900), "Emma"}};
           get<Lists>().note = std::make_shared<ListNoteModel>(get<Lists>(), fakes::id(700), item);
           get<Lists>().note->text = "For June";
         },
         [this] { return *get<Lists>().note && get<Lists>().note->text == "For June"; }},
        {"Your review isn't posted yet.",
         [this] { get<Reviews>().page(fakes::id(900))->compose(), get<Reviews>().composer->body = "Mine"; },
         [this] { return *get<Reviews>().composer && get<Reviews>().composer->body == "Mine"; }},
        {"Your quote isn't shared yet.",
         [this] {
           get<Reviews>().quote = std::make_shared<ShareQuoteModel>(library, fakes::id(600));
           get<Reviews>().quote->comment = "So true";
         },
         [this] { return *get<Reviews>().quote && get<Reviews>().quote->comment == "So true"; }},
        {"Your reader profile isn't saved yet.",
         [this] { get<SocialModel>().editProfile(), rest(), get<SocialModel>().profileForm->bio = "I read"; },
         [this] { return *get<SocialModel>().profileForm && get<SocialModel>().profileForm->bio == "I read"; }},
        {"Your report isn't sent yet.",
         [this] {
           get<SocialModel>().report(model::ReportTargetType::list, "7", "it");
           get<SocialModel>().reportForm->note = "Spam";
         },
         [this] { return *get<SocialModel>().reportForm && get<SocialModel>().reportForm->note == "Spam"; }},
        {"What you typed for the club isn't saved yet.",
         [=, this] {
           // This text is typed into the window itself, so the sheet has to be drawn first; that
           // is what the rest in between is for.
           openClubMeeting(get<ClubsModel>(), club, {}), rest(), window.sheet().type("Place (optional)", "Pub");
         },
         [this] { return *get<ClubsModel>().sheet && get<ClubsModel>().sheet->hasChanges(); }},
        {"Your post to the club couldn't be saved as a draft.",
         [=, this] {
           get<ClubOutbox>().composer(club, fakes::id(801)).open(), rest();
           // The composer is asked for again by the same club and id, and has to be the one that
           // was opened above.
           get<ClubOutbox>().composer(club, fakes::id(801)).body = "The butler";
         },
         {}},
        {"The shelf that you are editing isn't saved yet.",
         [this] {
           get<CustomShelvesModel>().newCustomShelf();
           get<CustomShelvesModel>().shelfEditor->description = "Rain";
         },
         [this] { return bool(*get<CustomShelvesModel>().shelfEditor); }},
        {"The shelf that you are editing isn't saved yet.",
         [this] { get<CustomShelvesModel>().typedName = shelf, *shelf = "Sea"; }, [this] { return *shelf == "Sea"; }},
        {"Your update on “Emma” isn't finished yet.",
         [=, this] {
           get<ProgressUpdates>().open = std::make_shared<ProgressUpdateModel>(library, emma, 30, share);
           get<ProgressUpdates>().open->share = true, get<ProgressUpdates>().open->note = "Slow";
         },
         [this] { return *get<ProgressUpdates>().open && get<ProgressUpdates>().open->note == "Slow"; }},
        comment(0),
        comment(1),
        {"Your private note on “The Salt Road” can't be saved. The disk is full.",
         [=, this] { reads = get<AllReads>().of(emma), reads->load(), reads->note = "Lent"; },
         [this] { return reads->note == "Lent"; }},
        {mark + "Orwell", [this] { get<HighlightsModel>().note(fakes.library.highlights[0]).set("Orwell"); },
         [this] { return get<HighlightsModel>().noteOf(fakes.library.highlights[0]) == "Orwell"; }},
        {mark + "The clocks",
         [this] { get<HighlightsModel>().adding = true, get<HighlightsModel>().draft = {"The clocks"}; },
         [this] { return get<HighlightsModel>().draft->text == "The clocks"; }},
        {"Your edits to “Winter Light” can't be saved yet.",
         [this] {
           get<DevicesModel>().edit({.library_book_id = fakes::id(2)}, "kobo");
           // An empty title is an edit that can't be saved, which keeps the editor's changes
           // pending. The last entry does the same to the editor of the library.
           get<DevicesModel>().editing->editor->draft.edit([](auto& draft) { draft.title = ""; });
         },
         [this] { return bool(*get<DevicesModel>().editing); }},
        {"Your edits to “The Salt Road” can't be saved yet.",
         [this] {
           library.browse.selectedBooks = Ids{book(1)};
           library.editing.editor->draft.edit([](auto& draft) { draft.title = ""; });
         },
         [this] { return *library.editing.editor && library.editing.editor->draft->title.empty(); }},
    };
  }
};

// First keeps everything, then gives up one text after another. After each answer exactly the text
// that was asked about may be gone, and the quit may be answered only when none is left.
TEST_F(Leaving, EachTextIsAskedAboutOnceAndOnlyThatOneIsGivenUp) {
  std::vector<Text> all = texts();
  for (const Text& text : all) text.write(), rest();
  const auto isThere = [](const Text& text) { return !text.isThere || text.isThere(); };
  for (const Text& text : all) EXPECT_TRUE(isThere(text)) << text.question;

  std::optional<bool> mayLeave;
  root.quit([&](bool may) { mayLeave = may; }), rest();
  ASSERT_FALSE(mayLeave);
  window.sheet().press("Keep Editing"), rest();
  EXPECT_EQ(mayLeave, false);
  for (const Text& text : all) EXPECT_TRUE(isThere(text)) << text.question;

  mayLeave.reset();
  root.quit([&](bool may) { mayLeave = may; }), rest();
  while (!mayLeave && !all.empty()) {
    ASSERT_TRUE(window.hasSheet());
    // Read before the button is pressed, since the next question takes the place of this one.
    const std::string question = window.sheet().text();
    SCOPED_TRACE(question);
    window.sheet().press("Discard Changes"), rest();
    // The words alone don't settle which text was meant: both comments share a question, and so do
    // both shelf entries. If “Why?” was given up while “Because” is still there, the first comment
    // matches the words but is passed over, and the second is found.
    const auto asked = std::ranges::find_if(
        all, [&](const Text& text) { return question.contains(text.question) && !(text.isThere && text.isThere()); });
    ASSERT_NE(asked, all.end());
    all.erase(asked);
    for (const Text& text : all) EXPECT_TRUE(isThere(text)) << text.question << " is lost";
  }
  // The loop also ends when the quit is answered early. What is left in the list then was never
  // asked about.
  for (const Text& text : all) ADD_FAILURE() << "unasked: " << text.question;
  EXPECT_EQ(mayLeave, true);
}

TEST_F(Leaving, AQuestionGoesWithTheSignInAndLosesNothing) {
  for (const Text& text : texts()) text.write(), rest();
  // Drafts are stored after a pause. Their names are noted here and struck out at the end if they
  // are still stored, so a name that remains is a lost draft.
  computer.wait(DraftKeeper::pause);
  std::set<std::string> kept;
  for (const auto& [name, text] : fakes.drafts.kept) kept.insert(name);
  std::optional<bool> mayLeave;
  root.quit([&](bool may) { mayLeave = may; }), rest();
  EXPECT_TRUE(window.hasSheet());
  // Without a sign-in the question has no more sense: the sheet closes unanswered and the quit
  // goes through.
  fakes.account.end_sign_in(), rest();
  EXPECT_FALSE(window.hasSheet()) << window.sheet().text();
  EXPECT_EQ(mayLeave, true);
  for (const auto& [name, text] : fakes.drafts.kept) kept.erase(name);
  EXPECT_EQ(kept, std::set<std::string>());
}

// Its window may lie behind others, and stays when the sign-in has ended.
TEST_F(Leaving, ANoteThatAnOpenBookCannotStoreIsAskedAbout) {
  const auto reader = library.reader(fakes::id(1));
  // The highlight itself can be created now, but setHighlightNote still fails, so only the note is
  // in danger.
  fakes.library.errors.erase("createHighlight");
  reader->open(), rest();
  // Characters 9 up to but not including 19 are “dark night”, without the full stop.
  reader->highlight({.segment_text = "It was a dark night.", .start = 9, .end = 19}, {}, true), rest();
  reader->note = "Or was it?";
  for (const char* answer : {"Keep Editing", "Discard Changes"}) {
    std::optional<bool> mayLeave;
    root.quit([&](bool may) { mayLeave = may; }), rest();
    ASSERT_TRUE(window.hasSheet());
    EXPECT_TRUE(window.sheet().text().contains("Your note in “The Salt Road” can't be saved. The disk is full."))
        << window.sheet().text();
    EXPECT_EQ(reader->note, "Or was it?");
    window.sheet().press(answer), rest();
    // The string_view makes this compare the words; two plain pointers would be compared by
    // address.
    EXPECT_EQ(mayLeave, answer == std::string_view("Discard Changes"));
    EXPECT_EQ(opened, std::vector{fakes::id(1)}) << "to go on there";
    // The sign-in ends in the first round already, so the second round shows that the note is
    // still there and asked about without it.
    fakes.account.end_sign_in(), rest();
  }
}

TEST_F(Leaving, BooksStayOpenUntilNothingKeepsTheReaderHere) {
  // Something queued makes the quit send it first, and holding backgroundSync then keeps the quit
  // waiting.
  fakes.core.pending.queued = 1;
  const auto reader = library.reader(fakes::id(1));
  reader->open(), rest();
  // Runs one quit that is stopped at the held call, does something meanwhile and then lets the
  // call finish. It returns the answer to the quit; a question that comes up is answered with
  // “Keep Editing”, so that it shows as false.
  const auto quit = [&](const char* held, const Action& meanwhile) {
    std::optional<bool> mayLeave;
    fakes.library.hold(held);
    root.quit([&](bool may) { mayLeave = may; }), rest();
    EXPECT_FALSE(mayLeave);
    meanwhile(), rest();
    fakes.library.release(held);
    loop.until([&] { return mayLeave || root.isAsking(); });
    computer.wait(LibraryModel::sendTime), rest();
    if (window.hasSheet()) window.sheet().press("Keep Editing"), rest();
    return mayLeave;
  };
  EXPECT_EQ(quit("backgroundSync", [&] { texts().front().write(); }), false);
  EXPECT_FALSE(reader->isClosed);
  // Without this the list begun in the round before would be asked about again.
  get<Lists>().editor = nullptr;
  EXPECT_EQ(quit("backgroundSync", [&] { root.stay(); }), false) << "a file was opened";
  EXPECT_FALSE(reader->isClosed);

  // The new page has to be flushed before the sync, or the sync would go without it. While flush
  // is held, the count of syncs must therefore stand still, and afterwards it rises by one.
  reader->next(), reader->reported({.spine = 1});
  const int sent = fakes.library.asked("backgroundSync");
  const auto isWaiting = [&] {
    EXPECT_EQ(fakes.library.asked("backgroundSync"), sent) << "the last page would be late";
  };
  EXPECT_EQ(quit("flush", isWaiting), true);
  EXPECT_EQ(fakes.library.asked("backgroundSync"), sent + 1);
  EXPECT_TRUE(reader->isClosed);
}

TEST_F(Leaving, WhoSignsOutAndThenQuitsIsSignedOut) {
  const auto reader = library.reader(fakes::id(1));
  reader->open(), rest();
  reader->next(), reader->reported({.spine = 1}), rest();
  // Signing out gets stuck in storing the page just turned. The quit that follows must wait for
  // it, or the program would end with the reader still signed in.
  fakes.library.hold("savePosition");  // by a slow disk
  root.signOut(), rest();
  std::optional<bool> mayQuit;
  root.quit([&](bool may) { mayQuit = may; }), rest();
  EXPECT_FALSE(mayQuit);
  fakes.library.release("savePosition");
  loop.until([&] { return mayQuit.has_value(); });
  EXPECT_FALSE(fakes.core.is_signed_in);
}

TEST_F(Leaving, WhoSignsOutAndQuitsIsAskedOnceForBoth) {
  // Staying comes first and must leave the reader signed in, or the second round would have nobody
  // to sign out.
  for (const char* const answer : {"Keep Editing", "Discard Changes"}) {
    texts().front().write(), rest();
    root.signOut(), rest();
    std::optional<bool> mayQuit;
    root.quit([&](bool may) { mayQuit = may; }), rest();
    ASSERT_TRUE(window.hasSheet());
    EXPECT_EQ(mayQuit, std::nullopt);
    window.sheet().press(answer), rest();
    const bool leaves = answer == std::string_view("Discard Changes");
    EXPECT_EQ(mayQuit, leaves);
    EXPECT_EQ(fakes.core.is_signed_in, !leaves);
  }
}

TEST_F(Leaving, ASignOutIsMeantThoughItComesAfterAQuitOrTheProgramIsStartedAgain) {
  fakes.core.pending.queued = 1;
  fakes.library.hold("backgroundSync");
  std::optional<bool> mayQuit;
  root.quit([&](bool may) { mayQuit = may; }), rest();
  root.signOut(), rest();
  // Staying takes back the quit and answers it with false, but not the sign-out, which is carried
  // out with the next quit.
  root.stay();
  EXPECT_EQ(mayQuit, false);
  root.quit([&](bool may) { mayQuit = may; }), rest();
  fakes.library.release("backgroundSync");
  loop.until([&] { return mayQuit == true; });
  EXPECT_FALSE(fakes.core.is_signed_in);
}

TEST_F(Leaving, WhoStaysAndThenQuitsIsNotMeantByTheFirstQuit) {
  fakes.core.pending.queued = 1;
  fakes.library.hold("backgroundSync");
  // This quit is left hanging in the held sync and then taken back. When its time runs out it must
  // not let the program end past the text that was begun since; the second quit has to ask about
  // it.
  root.quit([](bool) {}), rest();
  root.stay(), rest();  // a file was opened
  texts().front().write(), rest();
  std::optional<bool> mayLeave;
  root.quit([&](bool may) { mayLeave = may; }), rest();
  computer.wait(LibraryModel::sendTime), rest();
  EXPECT_FALSE(mayLeave);
  ASSERT_TRUE(window.hasSheet());
  window.sheet().press("Discard Changes"), rest();
  // The sync is held to the end, so it is the time limit that lets the reader go.
  computer.wait(LibraryModel::sendTime), rest();
  EXPECT_EQ(mayLeave, true);
  fakes.library.release("backgroundSync");
}

TEST_F(Leaving, ANoteInAnOpenBookCanBeWrittenWhileItAsks) {
  // Here the note can be stored, so it needs no question of its own: when the list is given up at
  // the end, the note is no longer new.
  fakes.library.errors.clear();
  const auto reader = library.reader(fakes::id(1));
  reader->open(), rest();
  texts().front().write(), rest();
  root.quit([](bool) {}), rest();
  ASSERT_TRUE(window.sheet().text().contains("Your list isn't saved yet.")) << window.sheet().text();
  reader->highlight({.segment_text = "It was a dark night.", .start = 9, .end = 19}, {}, true), rest();
  reader->note = "Or was it?", rest();
  EXPECT_TRUE(reader->editing.peek());
  EXPECT_TRUE(window.sheet().text().contains("Your list isn't saved yet.")) << window.sheet().text();
  window.sheet().press("Discard Changes"), rest();
  EXPECT_FALSE(reader->hasNewNote());
}

}  // namespace
}  // namespace app
