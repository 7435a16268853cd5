// One reader with two computers, each with the whole window over the real core, and one service. Whatever is done at
// either of them: at rest nothing waits to be sent, and both windows show the same.
//
// QVL_SEED and QVL_ROUNDS play more. A failure tells all steps; QVL_STEPS="3 17 40" with its seed plays only some.
#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "app/ui/book/page_model.h"
#include "app/ui/highlights/review_model.h"
#include "app/ui/library/settings_model.h"
#include "app/ui/program/views.h"
#include "app/ui/reader/model.h"
#include "app/ui/reading/board_model.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/reads_model.h"
#include "app/ui/reading/year_model.h"
#include "app/ui/social/rate_read.h"
#include "core/features/features.h"
#include "core/interface/shelves.h"
#include "core/interface/social.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "local/service.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"
#include "tests/support/set_clock.h"
#include "tests/support/token_store.h"
#include "view/probe.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using core::Id;
using Texts = std::vector<std::string>;

// Turns a failed answer into an exception, so that a step cannot go on with a value that is not
// there.
template <class T>
T get(core::Result<T> result) {
  if (!result) throw core::Failure(result.error());
  if constexpr (!std::is_void_v<T>) return *std::move(result);
}

// One computer of the reader, with its own core, store, clock and window; the loop, the service
// and the time beneath the clock are shared with the other. The order of the members matters: core
// is built from clock and store, features from core, and clients refers into features.
struct Computer {
  Computer(std::string name, support::TestLoop& loop, support::ManualClock& time, const local::LocalService& service,
           const std::filesystem::path& folder)
      : name(std::move(name)),
        loop(loop),
        clock(time),
        core{{service.url(), service.issuer(), folder, false}, clock, store} {
    // Both computers use the same token, which makes them one reader to the service.
    // Twins::accepting() has to register it before the first of them is built.
    core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  // The window and the forms use models that belong to root, so they go before it, and the core is
  // finished last.
  ~Computer() {
    window.reset(), forms.clear(), root.reset();
    core.finish();
  }

  // Kept apart from the constructor, so that books and profile can be stored before a window looks
  // at them.
  void open() {
    const Surroundings around = desk.surroundings();
    // Takes over the surroundings of the desk except for the clock. With the computer's own clock
    // in its place, a change of clock.ahead reaches the models too.
    root.emplace(clients, Surroundings{around.after, clock, around.desktop, around.decoder, around.preferences});
    window.emplace(LibraryWindow{*root}, view::Size{1300, 3000});
  }
  // Needs open() first and a reader who is signed in, as both pointers are followed without a
  // check.
  LibraryModel& library() { return *root->library.peek(); }
  template <class T>
  T get(core::Call<T> call) {
    // Turns the shared loop until the call has its answer, so work of the other computer may go on
    // meanwhile.
    return app::get(loop.result(std::move(call)));
  }
  template <class M, class... A>
  M& form(A&&... about) {  // stays until its answers have come
    const auto made = std::make_shared<M>(std::forward<A>(about)...);
    forms.push_back(made);
    return *made;
  }

  const std::string name;
  support::TestLoop& loop;
  support::SetClock clock;
  support::MemoryStore store;
  service::Core core;
  features::Features features{core};
  const interface::Clients& clients = features.clients();
  fakes::FakeSurroundings desk{loop};
  std::optional<AppModel> root;
  std::optional<view::Probe> window;
  // Pointers to void still destroy each form as the type it was made with, so forms of different
  // kinds fit into one list. It grows until the computer is destroyed.
  std::vector<std::shared_ptr<void>> forms;
};

// The lines that only one of them shows.
std::string difference(const std::string& desk, const std::string& laptop) {
  // A multiset keeps repeated lines apart: one that stands twice here and once there is reported
  // once. It is also sorted, which set_difference requires.
  const auto lines = [](const std::string& text) {
    std::multiset<std::string> all;
    std::istringstream in(text);
    for (std::string line; std::getline(in, line);) all.insert(line);
    return all;
  };
  std::string all;
  const auto only = [&](const char* name, const auto& one, const auto& other) {
    Texts left;
    std::ranges::set_difference(one, other, std::back_inserter(left));
    for (const std::string& line : left) all += std::string("  ") + name + ": " + line + "\n";
  };
  only("desk", lines(desk), lines(laptop));
  only("laptop", lines(laptop), lines(desk));
  // No line is left over when both texts hold the same lines in a different order, so they are
  // then shown whole.
  return all.empty() ? "  desk:\n" + desk + "\n  laptop, in another order:\n" + laptop + "\n" : all;
}

// Plays random steps at either computer and compares them at rest. step() picks a computer and an
// action, the action writes into said what it does, and differs() brings everything to rest and
// returns what is wrong, or an empty text. The service is declared before the computers because
// they are built from it.
struct Twins : testing::Test {
  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  local::LocalService service{folder / "service", clock};
  Computer desk, laptop;
  const std::array<Computer*, 2> computers{&desk, &laptop};
  // Has to change together with go_away and come_back, as go() and differs() decide by it which of
  // the two to call.
  bool isAway = false;             // the service
  // Filled and emptied by keepReads(), and held against the years of the desk in lost().
  std::set<std::string> finished;  // the days of the reads that were added
  std::string said;                // what was done
  std::mt19937 random;             // of one step

  Twins()
      : desk("desk", loop, clock, accepting(), folder / "desk"),
        laptop("laptop", loop, clock, service, folder / "laptop") {
    for (const auto& file : local::sample::write_books(folder / "sample"))
      desk.get(desk.clients.core->importFile(file, [](const auto&...) {}));
    desk.get(desk.clients.social->saveProfile({"reader", "Reader", "", model::AccountVisibility::public_}));
    for (Computer* const each : computers) each->open();
    // A sheet sets the count back, so this ends only after a run of passes in which neither window
    // had one to skip.
    for (int quiet = 0; quiet < 20; ++quiet) {
      pass(100ms);
      for (Computer* const each : computers)
        if (each->window->hasSheet()) each->window->sheet().press("Skip"), quiet = 0;
    }
  }
  // Hands back the service so that it can stand in the constructor's list, where it runs before
  // the first computer signs in.
  local::LocalService& accepting() {
    service.accept_token("token");
    service.add_sample_world();
    return service;
  }

  // Gives other threads a moment.
  void breathe() {
    // The condition is false when first asked and true the second time, so the loop turns at least
    // once and then stops.
    loop.until([isLater = false]() mutable { return std::exchange(isLater, true); });
  }
  // In steps that leave the service time to speak.
  void pass(std::chrono::milliseconds time) {
    // Twelve seconds become ticks of 5, 5 and 2, with a breath after each of the first two. Five
    // seconds or less are a single tick.
    for (; time > 5s; time -= 5s) tick(5s), breathe();
    tick(time);
  }
  // Both desks have waited before the shared clock moves, and the windows settle last, so that
  // they show the outcome of both.
  void tick(std::chrono::milliseconds time) {
    for (Computer* const each : computers) {
      each->core.edits.start([](const core::Stop&) {}).wait({});
      each->desk.wait(time);
    }
    clock.advance(time);
    for (Computer* const each : computers) each->window->settle();
  }
  // Until what was asked for has ended.
  void settle() {
    // Passes at least three times, since a sync may not have begun at once, and then for as long
    // as either computer syncs. The limit of 5000 passes of 20 ms, or 100 seconds of test time,
    // keeps a sync without end from hanging the test.
    const auto isSyncing = [](Computer* each) { return each->library().sync.isSyncing.peek(); };
    for (int i = 0; i < 3 || (i < 5000 && std::ranges::any_of(computers, isSyncing)); ++i) {
      pass(20ms);
      if (i > 3) breathe();
    }
  }

  // Gives 0 to n - 1, and n must not be 0. Each call moves random on, so one more or one less in
  // an action changes the later choices of that step for a given seed.
  std::size_t below(std::size_t n) { return random() % n; }
  template <class T>
  T any(const std::vector<T>& of) {
    // The list must not be empty, as below(0) would divide by zero.
    return of[below(of.size())];
  }
  // Puts a space before each word, as said begins with the name of the computer.
  template <class... T>
  void say(const T&... words) {
    ((said += ' ', said += words), ...);
  }
  // Two of these names differ just in their case, and so do two of the tags, so the steps also
  // meet one name in two spellings.
  std::string anyShelf() { return any(Texts{"Summer", "summer", "Best", "Sea"}); }
  std::string anyTag() { return any(Texts{"fine", "Fine", "old", "dry"}); }
  std::optional<model::Shelf> anyStatus() { return any(model::reading_columns()).status; }

  // What a reader does.
  void editBook(Computer&, const model::BookSummary&);
  void keepReads(Computer&, const model::BookSummary&);
  void read(Computer&, const model::BookSummary&);
  void mark(Computer&, const std::vector<model::BookSummary>&);
  void editShelf(Computer&);
  void findInCatalog(Computer&);
  void answer(Computer&);
  void setUp(Computer&);
  void go(Computer&, const std::vector<model::BookSummary>&);
  void step(unsigned number);

  std::string waiting();
  std::string place(Computer&, const SidebarItem&);
  std::string page(Computer&, const Id& book);
  model::ReaderPosition position(Computer&, const Id& book);
  std::string year(Computer&, int);
  std::string lost();     // of what both should know
  std::string differs();  // at rest
};

// Changes one book, partly through the library's edits and partly through the form for its
// details. Shelf and tag are drawn before the choice, even where the choice needs neither.
void Twins::editBook(Computer& at, const model::BookSummary& book) {
  LibraryModel& library = at.library();
  const std::string title = "“" + book.metadata.title + "”", shelf = anyShelf(), tag = anyTag();
  // Builds a form from the summary that the step was given, makes one change in it and saves. The
  // library is reloaded when the answer comes, which may be after this step.
  const auto save = [&](const auto& change) {
    MetadataEditor& editor = at.form<MetadataEditor>(library, book, "book");
    change(editor);
    editor.save([&library](bool) { library.reload(); });
  };
  switch (below(9)) {
    case 0: {
      const std::string name = any(Texts{"Emma", "One", "Two"});
      say("renames", title, "to", name);
      return save([&](MetadataEditor& form) { form.draft.edit([&](auto& draft) { draft.title = name; }); });
    }
    case 1: return say("tags", title, tag), library.edits.addTag(tag, book.id);
    case 2:
      say("takes the tag", tag, "from", title);
      return save([&](MetadataEditor& form) { form.tags.edit([&](Texts& all) { std::erase(all, tag); }); });
    case 3: return say("puts", title, "on", shelf), library.edits.setCollection(shelf, {book.id}, true);
    case 4: return say("takes", title, "from", shelf), library.edits.setCollection(shelf, {book.id}, false);
    case 5:
      // Half of these are dropped, which makes a deletion one in eighteen of the edits, so that
      // the books last longer. The story then shows the name of the computer alone.
      if (below(2)) return;
      return say("deletes", title), library.edits.requestDelete({book.id});
    case 6: return say("matches", title), at.form<BookPageModel>(library, book.id).confirmSuggestion();
    case 7: return say("ends the match of", title), at.form<BookPageModel>(library, book.id).unlink();
    case 8: {
      const auto status = anyStatus();
      return say("sets", title, "to", model::status_word(status)), library.edits.setReadingStatus(book.id, status);
    }
  }
}

// One time in three sets a percentage from 1 to 99, otherwise adds or removes a read or writes a
// note. The list of reads is kept among the forms, so that it is still there when its answers
// come.
void Twins::keepReads(Computer& at, const model::BookSummary& book) {
  const std::string title = "“" + book.metadata.title + "”", number = std::to_string(1 + below(99));
  if (below(3) == 0) {
    auto& update = at.form<ProgressUpdateModel>(at.library(), subjectOf(book), std::nullopt);
    update.percent = std::stod(number);
    return say("sets the progress of", title, "to", number), update.saveAndShare([] {});
  }
  const auto reads = at.library().get<AllReads>().of(subjectOf(book));
  at.forms.push_back(reads);
  reads->load();
  // The loop has not turned since load(), so this is what the list holds already. If that is
  // nothing, there is no read to remove.
  const std::vector<model::WorkRead> known = reads->reads.peek();
  switch (below(3)) {
    case 0:
      reads->startAdding();
      // One day has 86,400,000 ms, so the read ended between 1 and 700 days ago by this computer's
      // own clock, which may itself be ahead or behind.
      reads->finishedOn = reads->now() - std::int64_t(1 + below(700)) * 86'400'000;
      // The day is worked out first, and a read is added just when the book is matched to a work.
      if (const auto day = core::day_text(core::local_day(std::uint64_t(reads->finishedOn.peek())));
          reads->subject.peek().work) {
        say("adds a read of", title, "on", day), reads->add(), settle();
        // The form is still open if the read was not taken, and lost() must not ask for such a
        // day.
        if (!reads->adding.peek()) finished.insert(day);
      }
      return;
    case 1:
      if (known.empty()) return;
      say("removes the first read of", title), reads->remove(known[0]);
      // The set holds a day once, however many reads ended on it, so from here on lost() no longer
      // asks for it. A read without a day erases nothing.
      return void(finished.erase(known[0].finished_on.value_or("")));
    case 2: return say("notes", number, "to", title), reads->note = number, reads->saveNote();
  }
}

void Twins::read(Computer& at, const model::BookSummary& book) {
  const auto reader = at.library().reader(book.id);
  say("opens “" + book.metadata.title + "”"), reader->open();
  // Opening goes on beside the loop, so this gives it up to 300 short passes, or 3 seconds of test
  // time.
  for (int i = 0; i < 300 && reader->phase.peek() == ReaderModel::Phase::opening; ++i) pass(10ms), breathe();
  if (!reader->navigation.peek()) return say("in vain");
  const model::Locator to = reader->navigation.peek()->to;
  // Plays the part of the page view, which tells where it has arrived. The place the reader asked
  // for is reported before a page is turned.
  reader->reported({.spine = to.spine.value_or(0), .progression = to.prog});
  for (std::size_t turns = below(4); turns > 0; --turns) {
    // Chapters go from 0 to 2 and tenths from 0 to 10, so "2.10" is the one place that counts as
    // the end; "1.10" is just the end of a chapter.
    const std::uint32_t chapter = std::uint32_t(below(3)), tenth = std::uint32_t(below(11));
    say("turns to", std::to_string(chapter) + "." + std::to_string(tenth)), reader->next();
    reader->reported({.spine = chapter, .progression = tenth / 10.0, .at_end = chapter == 2 && tenth == 10});
    pass(std::chrono::seconds(below(40)));
  }
  // One time in three the book is not closed here; differs() calls closeReaders() before it
  // compares.
  if (below(3)) say("closes it"), reader->close();
}

// Adds a passage if there is none, and otherwise one time in four; the rest changes one that
// exists. Without books, the passage belongs to none.
void Twins::mark(Computer& at, const std::vector<model::BookSummary>& books) {
  HighlightsModel& highlights = at.library().get<HighlightsModel>();
  const auto book = books.empty() ? std::nullopt : std::optional(any(books).id);
  // Asks the core and not the list on the screen, which may lag behind.
  const auto all = at.get(at.clients.highlights->highlights({}));
  if (all.empty() || below(4) == 0) {
    highlights.draft = HighlightsModel::Draft{"Passage " + std::to_string(below(1000)), "", book};
    return say("adds", highlights.draft.peek().text), highlights.adding = true, highlights.add();
  }
  const model::Highlight mark = any(all);
  const std::string tag = anyTag();
  switch (below(7)) {
    case 0: return say("stars", mark.text), highlights.toggleFavourite(mark.id);
    case 1: return say("tags", mark.text, tag), highlights.addTag(mark.id, tag);
    case 2: return say("takes the tag", tag, "from", mark.text), highlights.removeTag(mark.id, tag);
    case 3: return say("notes", tag, "to", mark.text), highlights.note(mark).set(tag), highlights.saveNote(mark.id);
    case 4: return say("deletes", mark.text), highlights.remove(mark.id);
    case 5: return say("links", mark.text, "to another book"), highlights.link(mark.id, book);
    case 6: {
      ReviewModel& review = at.library().get<ReviewModel>();
      say("reviews"), review.start(), settle();
      // Judges up to four passages and stops earlier when the review runs out. It settles after
      // each choice, so that current() is the next passage.
      for (std::size_t i = below(5); i > 0 && review.current(); --i)
        say(review.current()->text), review.choose(model::ReviewChoice(below(4))), settle();
    }
  }
}

// Works through the editor for shelves, as the window does. A shelf may be renamed to a name that
// is already taken, because new names come from the same four as the old.
void Twins::editShelf(Computer& at) {
  CustomShelvesModel& shelves = at.library().get<CustomShelvesModel>();
  const auto known = shelves.customShelves();
  const std::string name = anyShelf();
  if (known.empty() || below(3) == 0) {
    say("makes the shelf", name), shelves.newCustomShelf();
    return shelves.shelfEditor.peek()->name = name, shelves.saveEditor();
  }
  const std::string old = any(known).name;
  if (below(3) == 0) return say("deletes the shelf", old), shelves.confirmDeleteCustomShelf(old);
  shelves.editCustomShelf(old);
  if (below(2))
    say("renames the shelf", old, "to", name), shelves.shelfEditor.peek()->name = name;
  else
    say("shows others the shelf", old), shelves.shelfEditor.peek()->audience = model::Audience::public_;
  shelves.saveEditor();
}

// Of the first three there are copies, which may be matched.
void Twins::findInCatalog(Computer& at) {
  const std::string title = any(Texts{"Pride and Prejudice", "The Time Machine", "A Study in Scarlet", "Emma"});
  // This subject has a work and no book, so a shelf can hold the work beside copies of it, which
  // lost() counts as one.
  const PageSubject work{local::sample::id_of("work", title), {}, title, {"Somebody"}};
  const std::string shelf = anyShelf();
  CustomShelvesModel& shelves = at.library().get<CustomShelvesModel>();
  RateReadModel& known = at.library().get<RateRead>().of(*work.work);
  switch (below(4)) {
    case 0: return say("puts the work", title, "on", shelf), shelves.set(shelf, work, true);
    case 1: return say("takes the work", title, "from", shelf), shelves.set(shelf, work, false);
    case 2: {
      const std::size_t to = below(4);
      return say("sets the work", title, "to", std::to_string(to)), known.setShelf(model::Shelf(to));
    }
    case 3: return say("rates the work", title), known.rate({8, at.clients.covers->coverBook(*work.work)});
  }
}

// Answers just one thing, in this order: the library's toast, the board's toast, then the question
// whether books were read. If none is there, the step does nothing.
void Twins::answer(Computer& at) {
  ReadingBoardModel& board = at.library().get<ReadingBoardModel>();
  if (const auto toast = at.library().toasts.current.peek())
    say("answers", toast->message, "by", toast->actionTitle), at.library().toasts.performAction();
  else if (const auto change = board.toast.peek())
    say("undoes", change->message), board.undoToast();
  else if (const auto prompts = board.prompts.peek(); !prompts.empty())
    say("marks as read", prompts[0].title), board.markRead(prompts);
}

void Twins::setUp(Computer& at) {
  // One number from 1 to 3 serves as goal, as theme or as switch. For the switch 1 means off,
  // while 2 and 3 both mean on.
  const auto number = std::uint32_t(1 + below(3));
  switch (below(3)) {
    case 0:
      say("sets the goal to", std::to_string(number));
      return at.form<ReadingYearModel>(at.library()).setGoal(number, [] {});
    case 1: return say("sets the theme", std::to_string(number)), at.root->settings->setTheme(QvlTheme(number));
    case 2:
      say("lets books be marked as read at their end:", number == 1 ? "no" : "yes");
      return at.library().get<ReadingBoardModel>().setAutoMarkReadOnFinish(number > 1);
  }
}

void Twins::go(Computer& at, const std::vector<model::BookSummary>& books) {
  LibraryModel& library = at.library();
  switch (below(6)) {
    case 0: {
      const int ahead = any(std::vector{0, -26, -3, -1, 1, 30});
      say("has a clock that is ahead by hours:", std::to_string(ahead));
      // The hours become milliseconds, so -26 gives -93,600,000. The clock stays wrong over later
      // steps until this is drawn again or differs() sets it right.
      return void(at.clock.ahead = ahead * 3'600'000ll);
    }
    case 1: {
      const std::chrono::hours night(below(30));
      say("sleeps for hours:", std::to_string(night.count()));
      // What was on its way ends before the night begins. Time then passes for both computers,
      // though just this one is told of sleeping and waking.
      at.desk.desktop.send(view::Desktop::Event::sleep), library.sync.appBackgrounded(), settle();
      clock.advance(night);
      for (Computer* const each : computers) each->desk.wait(night);
      return at.desk.desktop.send(view::Desktop::Event::wake), library.sync.appActive();
    }
    case 2:
      // The text is chosen before isAway is turned round, so it tells what happens now.
      say(isAway ? "sees the service come back" : "sees the service go away");
      isAway ? service.come_back() : service.go_away();
      return void(isAway = !isAway);
    case 3: return say("syncs"), library.sync.syncNow();
    case 4: {
      const std::chrono::seconds time(below(300));
      return say("waits for seconds:", std::to_string(time.count())), pass(time);
    }
    case 5: {
      // The shelf is drawn by name and need not exist, so a place without a shelf behind it is
      // visited as well.
      const SidebarItem to = any(std::vector<SidebarItem>{
          {}, {boardKind}, highlightsItem({}), dailyReviewItem(), {SidebarItem::collection, anyShelf()}});
      say("looks at", to.id()), library.navigation.goTo(to);
      if (to.kind != boardKind || books.empty()) return;
      // The board needs time to load its books before one can be dragged.
      settle(), settle();
      const auto book = any(books);
      const auto status = anyStatus();
      say("and drags “" + book.metadata.title + "” to", model::status_word(status));
      library.get<ReadingBoardModel>().move(book.id, status);
    }
  }
}

void Twins::step(unsigned number) {
  // The dice depend on the seed and the number of the step, not on the steps before. That is why a
  // few steps can be played alone, though what they find there may differ.
  std::seed_seq dice{support::seed(), number};
  random.seed(dice);
  Computer& at = *computers[below(2)];
  said = at.name;
  const auto books = at.get(at.clients.core->listBooks({}));
  // Of sixteen numbers, 0 to 7 go to passages, shelves, catalog, answers, settings and
  // surroundings. Then 8 and 9 read, 10 and 11 keep reads, and 12 to 15 edit a book.
  switch (const std::size_t what = below(16)) {
    case 0:
    case 1: mark(at, books); break;
    case 2: editShelf(at); break;
    case 3: findInCatalog(at); break;
    case 4: answer(at); break;
    case 5: setUp(at); break;
    case 6:
    case 7: go(at, books); break;
    default:
      // This also guarantees that the actions below have a book to choose from.
      if (books.size() < 3) {  // the others were deleted
        const auto files = local::sample::write_books(folder / "sample");
        say("imports all books again"), at.library().imports.importFiles({files.begin(), files.end()});
        break;
      }
      if (what < 10)
        read(at, any(books));
      else if (what < 12)
        keepReads(at, any(books));
      else
        editBook(at, any(books));
  }
  // One time in three the next step begins after just 10 ms, while this one may still be on its
  // way, possibly at the other computer.
  below(3) ? settle() : pass(10ms);
}

// --- At rest

std::string Twins::waiting() {
  std::string all;
  for (Computer* const each : computers) {
    // Counts edits that are still queued and those that were refused; at rest there should be
    // neither.
    const auto left = get(each->clients.core->pendingSummary());
    if (left != model::PendingSummary())
      all += each->name + ": " + std::to_string(left.queued) + " edits wait, " + std::to_string(left.parked) +
             " are refused. " + left.last_error.value_or("") + "\n";
  }
  return all;
}

std::string Twins::place(Computer& at, const SidebarItem& item) {
  Navigation& navigation = at.library().navigation;
  // Goes there just when something else is shown or a page lies on top. compare() looks again and
  // again, and going anew each time would start the list over instead of letting it fill.
  if (navigation.selection.peek() != item || navigation.top()) navigation.goTo(item), at.window->settle();
  return at.window->text();
}

std::string Twins::page(Computer& at, const Id& book) {
  Navigation& navigation = at.library().navigation;
  // Moves just when another page is shown, for the same reason as in place(). Going to the first
  // list beforehand keeps pages of earlier books from piling up.
  if (!navigation.top() || !navigation.top()->isOf(book))
    navigation.goTo({}), navigation.openBook(book), at.window->settle();
  return at.window->text();
}

// Where somebody has read last.
model::ReaderPosition Twins::position(Computer& at, const Id& book) {
  const auto open = loop.result(at.clients.reader->openReader(book, "", [](const auto&) {}));
  // An error becomes the label, so two computers that fail in the same way count as equal.
  if (!open) return {.label = open.error().message};
  const model::ResumePlan plan = get((*open)->resume({}));
  if (const auto* here = std::get_if<model::ResumeHere>(&plan)) return here->at;
  // A jump and an offer both name the place that was reached elsewhere, so that is the one
  // compared, whether or not the reader has agreed to go there.
  if (const auto* jumped = std::get_if<model::ResumeJumped>(&plan)) return jumped->to;
  if (const auto* offer = std::get_if<model::ResumeOffer>(&plan)) return offer->to;
  return {.label = "start"};
}

std::string Twins::year(Computer& at, int asked) {
  const model::ReadingYear year = at.get(at.clients.reading_year->readingYear(asked));
  std::string all = summary(year) + ", now " + std::to_string(year.reading_now) + ", wished " +
                    std::to_string(year.want_to_read) + ", ever " + std::to_string(year.read_all_time);
  // The day stands at the start of each line, which is the text that lost() looks for.
  for (const auto& book : year.finished) all += "\n" + book.finished_on + " " + book.title;
  return all;
}

std::string Twins::lost() {
  std::string all, years;
  // Asks the desk alone; that the laptop has the same years is left to differs().
  for (const int asked : {2021, 2022, 2023}) years += year(desk, asked);
  for (const std::string& day : finished)
    if (!years.contains(day)) all += "The read of " + day + " is lost.\n";
  for (const model::MyShelf& shelf : desk.get(desk.clients.custom_shelves->customShelves())) {
    // Counts works and not copies: two copies matched to one work, with that work itself on the
    // shelf too, make 1. A book without a match counts by its own id.
    std::set<Id> works;
    for (const auto& book : desk.get(desk.clients.core->browse({model::BrowseScope::collection, shelf.name}, "", {})))
      works.insert(book.work_id.value_or(book.id));
    for (const auto& work : desk.get(desk.clients.custom_shelves->customShelfWorks(shelf.name)))
      works.insert(work.work_id);
    if (works.size() != shelf.count)
      all += shelf.name + " counts " + std::to_string(shelf.count) + " and has " + std::to_string(works.size()) + "\n";
  }
  return all;
}

// Ends what may differ for good reason, such as open readers, a wrong clock or an absent service,
// then syncs and compares what both show. The order matters, since a comparison before everything
// is sent would report mere delay.
std::string Twins::differs() {
  if (std::exchange(isAway, false)) service.come_back();
  for (Computer* const each : computers) {
    each->clock.ahead = 0;
    each->library().closeReaders();
    each->library().get<HighlightsModel>().selectedID = "";
  }
  pass(1min);
  // Toasts count too, as an action such as a deletion may wait for its toast to go.
  const auto isAtRest = [](Computer* each) {
    const LibraryModel& library = each->library();
    return library.sync.isAtRest() && !library.imports.importing.peek() && !library.toasts.current.peek();
  };
  for (int i = 0; i < 400 && !std::ranges::all_of(computers, isAtRest); ++i) pass(1s), breathe();
  std::string all = waiting();
  // If edits still wait now, differences would just follow from them, so they are reported alone.
  if (!all.empty()) return all;
  // The desk syncs before the laptop has sent its last changes, and the second round lets it fetch
  // them.
  for (int i = 0; i < 2; ++i)
    for (Computer* const each : computers) each->library().sync.syncNow(), settle();
  all = waiting() + lost();

  const auto compare = [&](const std::string& what, const auto& look) {
    std::string shown[2];
    // Looks once at least, and up to 40 times while the two differ, with 50 ms between looks. That
    // bears with about two seconds of delay, and a difference that lasts is reported.
    for (int i = 0; i < 40 && (i == 0 || shown[0] != shown[1]); ++i) {  // lists come a moment later
      if (i) pass(50ms), breathe();
      shown[0] = look(desk), shown[1] = look(laptop);
    }
    if (shown[0] != shown[1]) all += what + "\n" + difference(shown[0], shown[1]);
  };
  std::vector<SidebarItem> places{{}, {boardKind}, highlightsItem({}), dailyReviewItem()};
  for (const model::MyShelf& shelf : desk.get(desk.clients.custom_shelves->customShelves()))
    places.push_back({SidebarItem::collection, shelf.name});
  for (Computer* const each : computers) {  // these are asked where the end was reached
    ReadingBoardModel& board = each->library().get<ReadingBoardModel>();
    board.dismiss(board.prompts.peek());
  }
  for (const SidebarItem& item : places) compare(item.id(), [&](Computer& at) { return place(at, item); });
  for (const model::BookSummary& book : desk.get(desk.clients.core->listBooks({}))) {
    compare("The page of " + book.metadata.title, [&](Computer& at) { return page(at, book.id); });
    // Both looks share this: the desk is asked first and sets it, and the laptop replaces it just
    // when its place is truly another. With 0.500 at the desk, 0.501 at the laptop gives the
    // desk's label and so counts as equal, while 0.510 gives its own.
    model::ReaderPosition there;  // a percentage that was set beside it is the same place
    compare("The place in " + book.metadata.title, [&](Computer& at) {
      const model::ReaderPosition place = position(at, book.id);
      if (&at == &desk || !place.locator.href || std::abs(place.locator.total - there.locator.total) > 0.002)
        there = place;
      return there.label;
    });
  }
  for (const int asked : {2021, 2022, 2023})
    compare(std::to_string(asked), [&](Computer& at) { return year(at, asked); });
  return all;
}

TEST_F(Twins, ShowTheSameAtRest) {
  const int rounds = std::getenv("QVL_ROUNDS") ? std::atoi(std::getenv("QVL_ROUNDS")) : 2;
  std::vector<unsigned> chosen;
  if (const char* const only = std::getenv("QVL_STEPS")) {
    std::istringstream in(only);
    // Reading stops at the first word that is not a number.
    for (unsigned step = 0; in >> step;) chosen.push_back(step);
  }
  std::string story;
  for (unsigned round = 0; int(round) < rounds; ++round) {
    std::vector<unsigned> steps(40);
    // Round 0 plays steps 0 to 39 and round 1 steps 40 to 79, so a number names the same dice in
    // every run with that seed.
    std::iota(steps.begin(), steps.end(), 40 * round);
    for (const unsigned number : chosen.empty() ? steps : chosen) {
      step(number);
      story += std::to_string(number) + " " + said + "\n";
    }
    const std::string differs = this->differs();
    // The story holds the steps of earlier rounds as well, because what they left behind is part
    // of how this state came about.
    ASSERT_EQ(differs, "") << story;
    // The chosen steps make up a single round, whatever the number of rounds asked for.
    if (!chosen.empty()) break;
  }
}

}  // namespace
}  // namespace app
