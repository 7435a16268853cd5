// A restless reader in a random story, over the real core and the local service. Each text and name has a marker of its
// own, "plot17x", and none may show before its time.
#include <future>
#include <random>

#include "app/ui/lore/views.h"
#include "app/ui/program/views.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "local/lore.h"
#include "tests/core/features/desk.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/seed.h"
#include "view/input.h"
#include "view/probe.h"

using namespace app;
using core::Id;

namespace {

// The one source of chance for the story, the reader and the line, so one seed decides all their
// throws. `n` must not be 0, as it is the divisor.
struct Dice {
  std::mt19937 random{support::seed()};
  unsigned below(std::size_t n) { return unsigned(random() % n); }
};

// The real client behind a bad line: the service acts at once, or not at all, and its answer waits for `answerOne`.
class BadLine final : public interface::LoreClient, core::Loop {
 public:
  // Takes the place of this thread's current loop. `main_` is initialised before this body runs
  // and so still gets the loop that was there, which the destructor puts back.
  BadLine(LoreClient& real, Dice& dice) : real_(real), dice_(dice) { current() = this; }
  ~BadLine() override { current() = &main_; }

  bool fails = true;
  // A position was stored or cleared. Gives what to do when the reader hears of it.
  std::function<Action(const Id& work, std::optional<std::uint32_t> chapter)> stored;

  // Delivers one held answer picked at random, so answers can overtake each other. It is taken out
  // of the list before it runs, because running it may lead to new calls that add to the list.
  // False means that nothing was waiting.
  bool answerOne() {
    if (held_.empty()) return false;
    std::swap(held_[dice_.below(held_.size())], held_.back());
    const Action answer = std::move(held_.back());
    held_.pop_back();
    return answer(), true;
  }

  core::Call<std::vector<model::LoreDirectoryEntry>> loreDirectory() override { return late(real_.loreDirectory()); }
  core::Call<model::LorePageView> lore(model::LoreScopeRef scope, std::optional<model::LoreKind> kind) override {
    return late(real_.lore(scope, kind));
  }
  core::Call<model::LoreEntityView> loreEntity(Id id, Position at, interface::LoreReveal reveal) override {
    return late(real_.loreEntity(id, at, reveal));
  }
  core::Call<model::LoreSearchView> loreSearch(model::LoreScopeRef scope, std::string query, Position at) override {
    return late(real_.loreSearch(scope, query, at));
  }
  core::Call<std::optional<model::BookOverview>> bookOverview(Id work) override {
    return late(real_.bookOverview(work));
  }
  core::Call<void> setLorePosition(Id work, std::uint32_t chapter) override {
    return told(late(real_.setLorePosition(work, chapter)), work, chapter);
  }
  core::Call<void> clearLorePosition(Id work) override { return told(late(real_.clearLorePosition(work)), work, {}); }

 private:
  template <class T>
  core::Result<T> late(core::Call<T> call) {
    // Marks the next post of this thread as one to hold back. It is set before the throw for a
    // failure, so that failures come late as well.
    holding = [] {};
    if (fails && dice_.below(6) == 0)
      return std::unexpected(core::CoreError{core::ErrorCategory::unavailable, "Offline."});
    // Runs a step right where it is posted. The thread below blocks until the result is there, so
    // an answer that was posted to its own loop would never arrive.
    static struct : Loop {
      void post(std::function<void()> step) override { step(); }
    } worker;
    const auto result = std::make_shared<std::promise<core::Result<T>>>();
    std::move(call).start(std::make_shared<core::Caller>(worker),
                          [result](core::Result<T> answer) { result->set_value(std::move(answer)); });
    return result->get_future().get();
  }
  core::Result<void> told(core::Result<void> result, const Id& work, std::optional<std::uint32_t> chapter) {
    // The service has stored the position by now, so the books are kept at once. The action they
    // give replaces the empty one from `late` and runs when the answer is delivered. A refused
    // call changes nothing.
    if (result) holding = stored(work, chapter);
    return result;
  }
  // A call that has its result posts it as it is started, so it is this thread's next step.
  void post(std::function<void()> step) override {
    // Without the mark a step goes straight to the real loop. The exchange takes the mark away, so
    // one post is held for each call, and `heard` runs after the reader has got the answer.
    if (!holding) return main_.post(std::move(step));
    held_.push_back([step, heard = std::exchange(holding, {})] { step(), heard(); });
  }

  // One for each thread, so a post from another thread does not find this thread's mark and is
  // passed on.
  static inline thread_local Action holding;
  Loop& main_ = *current();
  LoreClient& real_;
  Dice& dice_;
  std::vector<Action> held_;
};

// Times count through the two books: 0 to 6 are the first one's description and chapters, 7 to 13 the second one's.
constexpr unsigned perBook = 7, storyEnd = 2 * perBook;

// Plays a reader at random and keeps its own account of what that reader may know: the position,
// the setting and the permits. After each action `turn` compares the window with this account. The
// account has to be brought up to date before the window is drawn, or permitted text would count
// as a leak.
struct Leaks : testing::Test, support::Desk, Dice {
  struct Marker {
    unsigned time;
    std::set<Id> of;      // the entities on whose pages it can be revealed
    bool isName = false;  // then with any later relationship
  };
  struct Permit {  // what the reader has asked to see on one page
    const Page* page;
    unsigned from, to;
  };
  struct Reader {
    unsigned position = 0;
    bool showsSpoilers = false;
  };

  static inline const support::Folder logFolder;  // the log is the process's
  const std::filesystem::path logs = core::start_log({logFolder.path, true});
  const Id works[2] = {Id::random(), Id::random()};
  const model::LoreScopeRef series{true, Id::random(), "Saga"};
  std::vector<Marker> markers;
  std::vector<Permit> permits;
  Reader readers[2], *reader = readers;
  unsigned reached = 0, saves = 0;  // while a position is on its way, the later of the old and the new one counts
  // Counts markers that were seen ahead of the position by permission. At 0 the test would have
  // proved nothing about revealing.
  std::size_t seenAhead = 0;

  // Stands before `computer` and `root`, so they are built while it is the current loop and
  // destroyed before it.
  BadLine line{*clients.lore, *this};
  fakes::FakeSurroundings computer{loop};
  AppModel root{{.core = clients.core, .settings = clients.settings, .book_page = clients.book_page, .lore = &line},
                computer.surroundings()};
  Probe window{LibraryWindow{root}, {1100, 2400}};
  std::shared_ptr<LorePageModel> sheet;

  LibraryModel& library() { return *root.library.peek(); }
  // Time 9 is chapter 9 % 7 = 2 of the second book, as 9 / 7 = 1. The time must be below storyEnd,
  // which is 14.
  model::Reveal at(unsigned time) const { return {works[time / perBook], time % perBook}; }
  // The number in the text is the marker's index in `markers`. The closing x keeps 1 and 17 apart.
  std::string mark(unsigned time, std::set<Id> of = {}) {
    markers.push_back({time, std::move(of)});
    return "plot" + std::to_string(markers.size() - 1) + "x";
  }

  void write() {
    using enum local::lore::Sort;
    local::lore::Story told{{model::ScopeKind::series, series.id, series.title},
                            {{works[0], "One", perBook - 1, 1}, {works[1], "Two", perBook - 1, 2}}};
    std::vector<unsigned> first;
    for (unsigned i = 0; i < 12; ++i) {
      // The first three entities are known from the start, so there is something to open at
      // position 0. They make the first markers, so entity i and its name share the index i, on
      // which the relationships below rely.
      first.push_back(i < 3 ? 0 : below(storyEnd));
      told.entities.push_back({Id::random(), model::EntityKind(i % 4 ? 0 : below(10)), mark(first[i]), at(first[i]),
                               model::Prominence(i < 3 ? 0 : below(3))});
      markers.back().isName = true;
    }
    const std::pair<local::lore::Sort, const char*> sorts[] = {
        {summary, ""},          {alias, "nickname"}, {fact, "secret"}, {status, "dead"},
        {relationship, "ally"}, {trait, ""},         {info, "role"},   {passage, "history"}};
    for (int i = 0; i < 150; ++i) {
      const auto [sort, key] = sorts[below(std::size(sorts))];
      // Adds 1 to 11 and wraps around, so nobody is related to himself: for 5 the others are 6 to
      // 11 and 0 to 4.
      const unsigned who = below(12), whom = sort == relationship ? (who + 1 + below(11)) % 12 : who;
      const unsigned time = first[who] + below(storyEnd - first[who]);
      const Id own = told.entities[who].id, other = told.entities[whom].id;
      // A relationship told at time 4 with somebody who first appears at 9 may not show before 9,
      // hence the later of the two.
      told.entities[who].details.push_back({sort, at(time), mark(std::max(time, first[whom]), {own, other}), key,
                                            sort == relationship ? std::optional(other) : std::nullopt});
      // Each of the two names may now be revealed on the other one's page too.
      if (sort == relationship) markers[whom].of.insert(own), markers[who].of.insert(other);
    }
    for (unsigned time = 0; time < storyEnd; ++time)
      for (const auto sort : {premise, frame, story, standing, theme})
        told.overview.push_back({sort, at(time), mark(time)});
    service.publish_lore(told);
  }

  // --- What may be seen

  bool isAllowed(const Marker& marker) const {
    // Allowed is what was reached, anything while spoilers are shown, and what a permit covers on
    // the page of an entity concerned. With 3 reached, a permit from 9 to 9 admits a secret of
    // time 9, but not one of 8 or 10. A name of time 8 passes, as names have no lower bound.
    return marker.time <= reached || reader->showsSpoilers || std::ranges::any_of(permits, [&](const Permit& permit) {
             return (marker.isName || marker.time >= permit.from) && marker.time <= permit.to &&
                    std::ranges::any_of(marker.of,
                                        [&](const Id& id) { return permit.page->key().ends_with(id.text()); });
           });
  }
  static std::vector<std::size_t> markersIn(const std::string& text) {
    std::vector<std::size_t> found;
    for (std::size_t at = 0; (at = text.find("plot", at)) != text.npos;) {
      char* end = nullptr;
      // Steps over "plot" first. Without digits and an x behind them it is no marker, so the bare
      // word typed into the search does not count.
      const std::size_t number = std::strtoul(&text[at += 4], &end, 10);
      if (end != &text[at] && *end == 'x') found.push_back(number);
    }
    return found;
  }
  static void gather(const Element& element, std::string& words) {  // also of lower pages, and what is silent
    if (const auto* text = element.find<TextAttribute>())
      for (const view::Run& run : text->runs) words += run.text + '\n';
    // Spoken labels are gathered as well, since a secret can be given away there without being
    // drawn.
    element.node->each<SpeakAttribute>([&](const SpeakAttribute& said) { words += said.label.value_or("") + '\n'; });
    for (const auto& child : element.children) gather(*child, words);
  }
  void turn() {
    // A permit ends with its page. Pages are told apart by address, which a later page could get
    // again.
    std::erase_if(permits, [&](const Permit& permit) {
      return !std::ranges::count(library().navigation.path.peek(), permit.page, &std::shared_ptr<Page>::get);
    });
    // Checks each turn until the tree rests, not just the last one, so that a secret shown for a
    // moment is caught too.
    do {
      window.tree().turn();
      std::string words = window.dump();
      gather(window.tree().root(), words);
      for (const std::size_t number : markersIn(words)) {
        // A failed assertion leaves this method only. The test's loop has to ask HasFailure
        // itself.
        ASSERT_TRUE(isAllowed(markers.at(number)))
            << "plot" << number << "x of time " << markers[number].time << " at " << reached << '\n'
            << words;
        seenAhead += markers[number].time > reached && !reader->showsSpoilers;
      }
    } while (!window.tree().resting());
  }

  // --- What the reader does

  static void pressables(const Spoken& in, std::vector<Spoken>& found) {
    // Keeps the presses to the lore: its own tags, labels with a marker and hidden spoilers.
    // Changing the position is left out, as `move` does that.
    if (in.pressable && (in.tag.starts_with("lore-") || in.label.contains("plot") || in.label.starts_with("Hidden")) &&
        in.tag != "lore-change-position")
      found.push_back(in);
    for (const Spoken& child : in.children) pressables(child, found);
  }
  void press() {
    std::vector<Spoken> found;
    pressables(semantics(window.tree().root()), found);
    if (found.empty()) return;
    const Spoken& one = found[below(found.size())];
    const Page* const page = library().navigation.top();
    // The permit is noted before the press, which may show the text at once.
    if (one.tag == "lore-reveal-all") permits.push_back({page, 0, storyEnd});
    if (one.label.starts_with("Hidden")) {  // "Hidden spoiler from Two, ch. 3, about…"
      const std::size_t chapter = one.label.find("ch. ");
      // "Hidden spoiler from Two, ch. 3" gives 7 + 3 = 10, and without a chapter it is the book's
      // description, time 0 or 7. One digit is enough, as chapters end at 6.
      const unsigned time = (one.label.contains("Two") ? perBook : 0) +
                            (chapter == one.label.npos ? 0 : unsigned(one.label[chapter + 4] - '0'));
      // In one case of three the label's first action is run, which may reveal all up to that
      // time, so the permit starts at 0. A plain press permits that one time.
      const bool through = below(3) == 0;
      permits.push_back({page, through ? 0 : time, time});
      if (through) return one.actions.at(0).run();
    }
    window.tree().input().press(*one.element, one.run);
  }
  void move() {
    if (!sheet) sheet = library().get<Lore>().open<LorePageModel>(series);
    // Three times in four the place is in the first book, so that much of the story still lies
    // ahead.
    const unsigned time = below(4) ? below(perBook) : below(storyEnd);
    if (below(3)) return sheet->setPosition(at(time).work_id, at(time).chapter);
    sheet->useProgressAndShelves();
  }
  void flip() {
    root.settings->setAlwaysShowSpoilers(!reader->showsSpoilers);
    // The reader's own flag follows once the setting has really changed. When spoilers are hidden
    // again, earlier permits end with them.
    loop.until([&] { return root.settings->alwaysShowSpoilers.peek() != reader->showsSpoilers; });
    reader->showsSpoilers = !reader->showsSpoilers;
    if (!reader->showsSpoilers) permits.clear();
  }
  void changeAccount() {
    // The comparison gives 1 for the first reader and 0 for the second, so this changes to the
    // other one. Each keeps a position and a setting.
    reader = &readers[reader == readers];
    const std::string token = Id::random().text();
    service.accept_token(token, reader == readers ? "reader@example.org" : "other@example.org");
    core.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    // The sheet came from the old account's library, and its permits do not hold for the next
    // reader. `saves` goes on counting, since answers to the old account may still be held.
    sheet.reset(), permits.clear();
    reached = reader->position;
    root.signedIn();
    loop.until([&] { return root.settings->alwaysShowSpoilers.peek() == reader->showsSpoilers; });
  }
  void act() {
    Navigation& navigation = library().navigation;
    const unsigned roll = below(100), book = below(2);
    // Nearly half of the throws deliver an answer, so calls pile up and yet get through.
    if (roll < 48) return void(line.answerOne());
    if (roll < 72) return press();
    if (roll < 76) return openLore(library(), below(2) ? series : model::LoreScopeRef{false, works[book], "Book"});
    if (roll < 79) return navigation.openWork(works[book], "Book");
    // Goes back by cutting the path to at most three pages, and sometimes to none.
    if (roll < 85)
      return navigation.path.edit([&](auto& pages) { pages.resize(std::min<std::size_t>(below(4), pages.size())); });
    if (roll < 89) return window.has("lore-search") ? void(window.type("lore-search", below(4) ? "plot" : "")) : void();
    if (roll < 94) return computer.wait(LorePageModel::typingPause);
    if (roll < 97) return move();
    // Shown spoilers are hidden at the next such throw, but hidden ones are shown in one case of
    // three. While they are shown everything is allowed, and the check finds nothing.
    if (roll < 99) return reader->showsSpoilers || below(3) == 0 ? flip() : library().reload();
    if (below(2)) changeAccount();
  }
};

TEST_F(Leaks, NothingThatLiesAheadIsInTheWindowOrInAFile) {
  write();
  line.stored = [this](const Id& work, std::optional<std::uint32_t> chapter) -> Action {
    // Chapter 2 of the second book is 7 + 2 = 9, and a cleared position is 0.
    reader->position = chapter ? (work == works[1] ? perBook : 0) + *chapter : 0;
    // After a step back from 9 to 3 the window may show what belongs to 9 until the answer is
    // heard. So `reached` falls only when the last save under way has been answered.
    reached = std::max(reached, reader->position);
    ++saves;
    return [this, asker = std::weak_ptr(root.library.peek())] {
      if (--saves == 0) reached = reader->position;
      // An answer to a library that is gone must not end the permits of the one now open.
      if (asker.lock() == root.library.peek()) permits.clear();
    };
  };
  // At least 1200 steps, and more until something was revealed, but no more than 20,000. The first
  // failure ends it.
  for (int step = 0; (step < 1200 || !seenAhead) && step < 20'000 && !HasFailure(); ++step) act(), turn();
  EXPECT_GT(seenAhead, 0u) << "nothing was ever revealed";

  // With a line that no longer fails, the page is asked for anew and all held answers are
  // delivered. The search field must then be there, so a long run of failures has not left the
  // page stuck.
  line.fails = false;
  openLore(library(), series);
  library().navigation.refresh();
  do turn();
  while (line.answerOne());
  EXPECT_TRUE(window.has("lore-search"));

  // Stricter than the window: no marker at all may be in a stored file or in the log, not even one
  // that the reader has reached.
  for (const auto& place : {folder / "data", logs})
    for (const auto& file : std::filesystem::recursive_directory_iterator(place))
      if (file.is_regular_file()) {
        EXPECT_TRUE(markersIn(core::read_file(file.path(), 1 << 30)).empty()) << file.path();
      }
}

}  // namespace
