// Two readers take turns at one computer, each with the whole window over the real core and one service. The computer
// sleeps and loses the network, the program is started anew, and sign-ins end elsewhere. Whoever is signed in at the
// service sees their library, whoever is not soon sees the sign-in page, and nothing that the program took is lost.
//
// QVL_SEED and QVL_ROUNDS play more; a failure tells all steps.
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <random>
#include <set>

#include "app/ui/highlights/model.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/program/views.h"
#include "app/ui/reading/shelves_model.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/interface/live.h"
#include "core/interface/shelves.h"
#include "local/service.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"
#include "view/probe.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using Names = std::set<std::string>;

// Beside the real program the fixture keeps its own account of what should be true: who is signed
// in, whether the service is away, and what each reader is owed. Each step changes both, and
// look() compares them, so a new step must keep the two in line.
struct SignIns : testing::Test {
  // One run of the program. Members are built from the core upwards, since each is made from those
  // before it.
  struct Program {
    // The folder's name decides whose data the run finds: the same name goes on where the last run
    // stopped, a new one is like a computer never used. The token store outlives the run.
    Program(SignIns& test, const std::string& folder, support::MemoryStore& store)
        : core{{test.service.url(), test.service.issuer(), test.folder / folder, false}, test.clock, store},
          desk{test.loop} {
      // Everything comes from the desk except the clock, which is the test's own, so the model and
      // the core go by the same time.
      const Surroundings around = desk.surroundings();
      root.emplace(features.clients(),
                   Surroundings{around.after, test.clock, around.desktop, around.decoder, around.preferences});
      window.emplace(LibraryWindow{*root}, view::Size{1300, 3000});
    }
    // The window goes before the model it draws, and the core is finished while the features and
    // the desk are still there.
    ~Program() { window.reset(), root.reset(), core.finish(); }

    service::Core core;
    features::Features features{core};
    fakes::FakeSurroundings desk;
    std::optional<AppModel> root;
    std::optional<view::Probe> window;
  };

  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  local::LocalService service{folder / "service", clock};
  support::MemoryStore store;
  // Last among the things it uses, so it is destroyed before the store, the service, the clock and
  // the loop.
  std::optional<Program> program;

  std::mt19937 random{support::seed()};
  const std::array<std::string, 2> readers{"Ann", "Bob"};
  std::string reader;                   // who is signed in, as far as the window knows
  bool isOver = false, isAway = false;  // the sign-in at the service, and the service
  // A thing is entered once the program has taken it, even if the service hasn't heard of it yet.
  // The end of each round asks for all of it.
  std::map<std::string, Names> kept;    // what the program took, by reader
  Names coming, dropped;                // files: not in the library yet, and left behind with the reader's consent
  // Cleared inside the service's answer while the test waits for it, hence atomic.
  std::atomic<bool> hasHiccup = false;  // the identity provider
  int number = 0;
  std::string story;

  // From 0 to n - 1; n may not be 0. The steps draw from this one generator, so an added draw
  // changes all that follows for a given seed.
  std::size_t below(std::size_t n) { return random() % n; }
  template <class... T>
  void say(const T&... words) {
    ((story += words, story += ' '), ...);
  }
  // The number is never set back, so no name comes twice, for either reader or in a later round.
  // The first is like "Ann-100".
  std::string name() { return reader + "-" + std::to_string(100 + number++); }
  LibraryModel& library() { return *program->root->library.peek(); }
  bool isReady() { return program->root->phase.peek() == AppModel::Phase::ready; }

  // Lets time go by in portions of 200 ms, so that timers and redraws meet in small steps. Time is
  // rounded up: 300 ms pass as 400, and 0 does nothing.
  void pass(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 200ms) {
      // An empty job that is waited for gives the core's edit workers real time to run before the
      // clock moves.
      program->core.edits.start([](const core::Stop&) {}).wait({});
      program->desk.wait(200ms), clock.advance(200ms);
      program->window->settle();
      // False at the first look and true at the second, so the loop turns once more before the
      // next portion.
      loop.until([isLater = false]() mutable { return std::exchange(isLater, true); });  // others have a moment
    }
  }
  // What takes longer on a busy machine still has a minute of its time.
  void within(std::chrono::seconds time, const std::function<bool()>& is) {
    // First the test's clock runs, for as long as the condition fails and time is left. After that
    // it stands still and loop.until waits in real time, which helps a slow machine without
    // letting the program have more of its own time.
    for (const auto end = clock.now() + time; !is() && clock.now() < end;) pass(200ms);
    try {
      loop.until([&] { return program->window->settle(), is(); });
    } catch (const std::exception&) {
      throw std::runtime_error("It did not come in time after:\n" + story + "\n" + program->window->text());
    }
  }

  // The provider takes a refresh token once, so a renewal whose answer is lost on its way would end the sign-in.
  void endRenewal() {
    // An answer to me() needs a token that is good, so a renewal under way has ended by then. It
    // asks at most five times, and not at all while the service is away.
    for (int i = 0; i < 5 && !isAway && !loop.result(program->features.clients().core->me()); ++i) {}
  }

  void signIn(const std::string& who, bool isNew = false);
  void leave(bool quits);
  void endSignIn();
  // Brings the test's account back to nobody signed in. Renewal is allowed again, or the next
  // sign-in would end with its first token. What is owed to the reader stays in kept.
  void goneBy() { service.refuse_refresh(false), isOver = false, reader.clear(); }
  void closeLid();
  void add();
  void type();
  void step();
  void look();
  Names shown();
};

// Also enters the new reader in the test's account. The form may still be busy with the sign-out
// before, so that is awaited first.
void SignIns::signIn(const std::string& who, bool isNew) {
  AuthModel& form = *program->root->auth;
  within(10s, [&] { return !form.busy.peek(); });
  form.show(isNew ? AuthModel::Screen::createAccount : AuthModel::Screen::signIn);
  form.displayName = who, form.email = who + "@example.org", form.password = "a long walk by the sea";
  form.acceptedTerms = true;
  form.submit();
  within(10s, [&] { return !form.busy.peek(); });
  ASSERT_TRUE(isReady()) << form.banner.peek() << "\n" << story;
  // Files still on their way count as left behind if someone else comes. If the same reader
  // returns they are still expected, which is why look() puts the name back before it calls this.
  if (who != reader) dropped.merge(coming), coming.clear();
  reader = who;
}

// Quits or signs out, and agrees to whatever would be lost.
void SignIns::leave(bool quits) {
  bool hasLeft = false;
  if (quits)
    program->root->quit([&](bool may) { hasLeft = may; });
  else
    program->root->signOut();
  // The question can come at any moment, so every try answers it. A sign-out is over when the
  // library is gone and the form is free, a quit when the program has said it may.
  within(20s, [&] {
    if (const auto now = program->root->library.peek()) now->get<LeaveQuestion>().answer(true);
    return quits ? hasLeft : !program->root->library.peek() && !program->root->auth->busy.peek();
  });
  dropped.merge(coming), coming.clear();
}

// Both calls are needed: with renewal refused alone the present token would still do, and with the
// tokens expired alone the program would just renew them.
void SignIns::endSignIn() {
  say("the sign-in ends.");
  service.refuse_refresh(true), service.expire_tokens();
  isOver = true;
}

void SignIns::closeLid() {
  SyncRuns& sync = library().sync;
  const bool isTold = below(2);  // else the program is just stopped, and its live line finds out
  say("The computer sleeps", isTold ? "and" : "at once, and");
  if (isTold) {
    sync.appBackgrounded(), pass(1s);
  } else if (!isAway) {
    // Without a word of the sleep only the live line can notice it, so the line must be up, and
    // something must be waiting on the clock for 25 to 45 seconds, before the night jumps past it.
    within(2min, [&] { return program->features.clients().live->state() == model::LiveState::live; });
    clock.await_waiter(25s, 45s);
  }
  // Before the sign-in ends or the service goes, so that no renewal loses its answer to the test's
  // own doing.
  endRenewal();
  if (below(2)) endSignIn();
  const bool isLate = !isAway && below(2);
  if (isLate) service.go_away();
  const std::chrono::hours night(1 + below(60));
  // One jump of 1 to 60 hours on both clocks, unlike pass(): nothing is drawn or run in between,
  // as in a real sleep.
  clock.advance(night), program->desk.wait(night);
  if (isTold) sync.appActive();
  if (!isLate) {
    // Only a program that was told of the waking and can reach the service has to find out within
    // seconds. Otherwise look() gives it longer.
    if (isTold && isOver && !isAway) within(5s, [&] { return !isReady(); });
    return;
  }
  say("the network comes later.");
  pass(std::chrono::seconds(below(8))), service.come_back();
}

// Each has a name of its own, which also tells whose it is.
void SignIns::add() {
  const std::string name = this->name();
  switch (below(3)) {
    case 0: {
      say("adds the book", name);
      // The name is in the contents too, so no two files are alike.
      core::write_file(folder / (name + ".pdf"), "%PDF-1.4\n% " + name);
      // Importing goes on after this returns, so the file is only expected for now; look() moves
      // it to kept when the import is done.
      coming.insert(name);
      return library().imports.importFiles({folder / (name + ".pdf")});
    }
    case 1: {
      say("makes the shelf", name);
      CustomShelvesModel& shelves = library().get<CustomShelvesModel>();
      shelves.newCustomShelf();
      shelves.shelfEditor.peek()->name = name, shelves.saveEditor();
      within(5s, [&] { return !shelves.shelfEditor.peek(); });
      break;
    }
    case 2: {
      say("notes", name);
      HighlightsModel& marks = library().get<HighlightsModel>();
      marks.adding = true, marks.draft = HighlightsModel::Draft{name}, marks.add();
      within(5s, [&] { return !marks.adding.peek(); });
    }
  }
  kept[reader].insert(name);
}

// A note that nobody stores before something else happens.
void SignIns::type() {
  const auto marks = loop.result(program->features.clients().highlights->highlights({})).value();
  HighlightsModel& model = library().get<HighlightsModel>();
  for (const model::Highlight& mark : marks) {
    // Takes the first highlight with no note, neither stored nor just typed. If there is none,
    // nothing is typed.
    if (mark.note || !model.noteOf(mark).empty()) continue;
    const std::string name = this->name();
    say("types", name);
    model.note(mark).set(name);
    // Owed from this moment, though nothing has stored it: sleep or the end of the sign-in comes
    // next.
    return void(kept[reader].insert(name));
  }
}

void SignIns::step() {
  if (reader.empty()) {
    // Nobody can sign in while the service is away.
    if (std::exchange(isAway, false)) service.come_back();
    const std::string who = readers[below(2)];
    say(who, "comes.");
    if (below(3) == 0) {
      say("The service doesn't say who it is.");
      for (int i = 0; i < 4; ++i) service.answer_next("GET", "/v1/me", [](local::Visit& visit) { visit.answer(503); });
    }
    return signIn(who);
  }
  // Twelve equal chances, of which 8 to 11 fall to the default, so adding is the most frequent
  // step.
  switch (below(12)) {
    case 0: return type(), closeLid();
    case 1: return closeLid();
    // The sign-in has ended but the program may not know yet; what it still takes must not be
    // lost.
    case 2: return type(), endSignIn(), add();
    // Renewal isn't refused here, so the reader should notice nothing.
    case 3: say("The tokens end early."); return service.expire_tokens(), library().sync.syncNow();
    case 4:
      // The prepared answer would not be fetched by a renewal while the service is away, and after
      // the end of the sign-in a renewal is refused anyway.
      if (isAway || isOver) return;
      say("The provider is in trouble.");
      endRenewal();
      hasHiccup = true;
      service.answer_next("POST", "/identity/token", [this](local::Visit& visit) {
        visit.answer(500, R"({"error":"unknown_error"})"), hasHiccup = false;
      });
      service.expire_tokens(), library().sync.syncNow();
      // Waits until the bad answer is used up, so that it can't hit a later sign-in.
      return within(5min, [&] { return !hasHiccup; });
    case 5:
      say("The service", isAway ? "comes back." : "goes away.");
      isAway ? service.come_back() : (endRenewal(), service.go_away());
      return void(isAway = !isAway);
    case 6: say("leaves."); return leave(false), goneBy();
    case 7:
      say("starts the program anew.");
      // The folder and the tokens are the same, so the reader should still be signed in after the
      // start.
      leave(true), program.reset(), program.emplace(*this, "shared", store);
      if (!isReady()) goneBy();  // the end was met while it quit
      return;
    default: add();
  }
}

// Compares the window with the test's account after each step. An ended sign-in can only be
// noticed with the service in reach, so while it is away the reader still counts as signed in.
void SignIns::look() {
  if (isOver && !isAway) {
    within(5min, [&] { return !isReady(); });  // the longest pause between two tries is two
    const std::string text = program->window->text();
    EXPECT_TRUE(text.contains("Your sign-in has ended")) << text << story;
    EXPECT_FALSE(program->root->lastError) << program->root->lastError->message;
    say("The sign-in page comes.");
    const std::string who = reader;
    goneBy();
    if (below(2)) reader = who, signIn(who);
    return;
  }
  if (reader.empty()) return;
  ASSERT_TRUE(isReady()) << program->window->text() << story;
  // Names begin with their owner, so anything of the other reader stands out.
  for (const std::string& name : shown()) EXPECT_TRUE(name.starts_with(reader)) << name << " is seen by " << reader;
  // While an import runs, a file that is missing proves nothing yet.
  if (library().imports.importing.peek()) return;
  EXPECT_EQ(library().imports.failed.peek(), std::vector<Imports::Failed>()) << story;
  kept[reader].merge(coming), coming.clear();
}

// Asks the clients and not the window, so the answer doesn't depend on the page that is open. A
// highlight without a note gives its text twice, which the set takes as one.
Names SignIns::shown() {
  Names all;
  const interface::Clients& clients = program->features.clients();
  const auto get = [&](auto call) { return loop.result(std::move(call)).value(); };
  for (const auto& book : get(clients.core->listBooks({}))) all.insert(book.metadata.title);
  for (const auto& shelf : get(clients.custom_shelves->customShelves())) all.insert(shelf.name);
  for (const auto& mark : get(clients.highlights->highlights({})))
    all.merge(Names{mark.text, mark.note.value_or(mark.text)});
  return all;
}

TEST_F(SignIns, NobodyIsThrownOutAndNothingIsLost) {
  const auto start = [this](const std::string& where) { program.reset(), program.emplace(*this, where, store); };
  start("shared");
  for (const std::string& who : readers) signIn(who, true), leave(false);
  reader.clear();
  const char* const rounds = std::getenv("QVL_ROUNDS");
  // One round unless QVL_ROUNDS says more; a value that isn't a number counts as 0 and plays none.
  for (int round = rounds ? std::atoi(rounds) : 1; round > 0 && !HasFailure(); --round) {
    for (int i = 0; i < 30; ++i) {
      step(), pass(std::chrono::seconds(below(4)));
      look();
      if (HasFailure()) return;
      story += '\n';
    }
    if (std::exchange(isAway, false)) service.come_back();
    look();
    if (!reader.empty()) {
      // The imports must end first, so that look() counts the files as kept; leave() would put
      // those still coming among the dropped.
      within(5min, [&] { return !library().imports.importing.peek(); });
      look(), leave(false);
    }
    for (const std::string& who : readers) {
      // Each reader is checked at the shared computer and at one with a new folder, such as "new
      // 1Ann", which can only have what the service got.
      for (const std::string& where : {std::string("shared"), "new " + std::to_string(round) + who}) {
        start(where), signIn(who);
        within(5min, [&] { return library().sync.isAtRest(); });
        Names found = shown();
        // A dropped file may have arrived all the same, so it is neither asked for nor held
        // against the program.
        for (const std::string& file : dropped) found.erase(file);
        // Equal both ways: nothing is missing and nothing is there that wasn't put in.
        EXPECT_EQ(found, kept[who]) << where << "\n" << story;
        leave(false);
      }
    }
    start("shared"), reader.clear();
  }
}

}  // namespace
}  // namespace app
