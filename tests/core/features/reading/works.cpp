// What a reader has with a work, at play: copies of it on two computers, matches, statuses, reads, notes, shelves, and
// what is deleted, undone and imported. Syncs break off. In the end all screens of both computers, of a new one and of
// the service must say the same, and the same as when no sync had broken off.
//
// A failure prints the shortest game that still has it, which QVL_GAME="…" plays again. QVL_GAMES=100 plays so many.
#include <algorithm>
#include <cstdlib>
#include <map>
#include <random>
#include <ranges>
#include <sstream>

#include "core/api_client/catalog.h"
#include "core/base/files.h"
#include "core/base/time.h"
#include "core/interface/community.h"
#include "core/interface/reading.h"
#include "core/interface/shelves.h"
#include "core/interface/social.h"
#include "core/interface/undo.h"
#include "core/interface/widgets.h"
#include "core/model/reading/board.h"
#include "core/model/widgets/snapshot.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "tests/core/features/owed/facts.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"

namespace player {
namespace {

using namespace std::chrono_literals;
using core::Id;
using Text = std::string;
using Maybe = std::optional<Text>;

// Two for each copy.
constexpr const char* works[] = {"Emma",        "A Study in Scarlet", "Pride and Prejudice",
                                 "Middlemarch", "The Time Machine",   "The Lost World"};

Id work(int number) { return local::sample::id_of("work", works[number]); }
Text copy_name(int copy) { return "Copy " + std::to_string(copy); }
Text say(const Maybe& text) { return text.value_or("none"); }
// No shelf becomes the word none, so that screens can be compared as text.
Text status_of(const std::optional<model::WorkShelf>& stands) {
  return stands ? model::status_word(stands->shelf) : "none";
}
// Cuts a time to its day: 2011-03-04T12:00:00Z becomes 2011-03-04. The words for a missing day are
// shorter than ten characters and stay whole.
Text day_of(const Maybe& time) { return time.value_or("no day").substr(0, 10); }

struct Kind;
// One action in a game. All choices an action needs are derived from dice, so a step can be
// written as four words and played again exactly.
struct Step {
  bool is_there;  // on the computer that never breaks off
  const Kind* kind;
  int copy, dice;
  std::optional<model::Shelf> any_status() const { return model::reading_columns()[dice % 5].status; }
  // The dot ends the number: a search for n6. does not find n61. in a note.
  Text word() const { return "n" + std::to_string(dice) + "."; }
  // Day 14'610 after 1970-01-01 is 2010-01-01. Random games have dice up to 1199, which gives
  // 2013-04-14, so look() has to ask for the years 2010 to 2013.
  Text day() const { return core::day_text(core::Day(std::chrono::days(14'610 + dice))); }  // from 2010 on
};

// What an action gets to work with. The book is the summary from before the action, so its work_id
// may be out of date once the action has changed something.
struct Turn {
  Computer &at, &other;
  const Step& step;
  const model::BookSummary book;
  std::map<Text, int>& entered;  // notes and days of reads, and their copies

  // As on another device: this one hears of it at its next sync.
  void tell(const api_client::Request& request) const {
    // The request goes straight to the service with the account of this computer, past its cache
    // and its queue of edits.
    const auto credential = at.core.session.fresh_credential(*at.core.accounts.current(), {});
    try {
      at.core.api.send(request, credential, {});
    } catch (const core::Failure&) {}  // it was so already
  }
  void match(int work) const { tell(api_client::link_book(book.id, local::sample::id_of("edition", works[work]))); }
  // It gets another day.
  void correct_read() const { entered.erase(day_of(at.get(at->reading->bookReading(book.id)).finished_at)); }
};

// Deletes for good: the commit gives up the chance to undo that deleteBooksUndoable leaves open.
void remove(const Turn& turn) {
  const auto toast = turn.at.get(turn.at->undo->deleteBooksUndoable({turn.book.id}, false));
  turn.at.get(turn.at->undo->commitUndo(toast.id));
}

// A row in the table of actions. The number in often is how many times the row goes into the bag
// that any_steps draws from.
struct Kind {
  const char* name;
  int often;
  void (*play)(const Turn&);  // nothing: a sync, which may break off
};
constexpr Kind kinds[] = {
    {"sync", 8, nullptr},
    {"status", 3,
     [](const Turn& turn) { turn.at.get(turn.at->reading->setReadingStatus(turn.book.id, turn.step.any_status())); }},
    {"status-undone", 1,
     [](const Turn& turn) {
       const auto toast =
           turn.at.get(turn.at->undo->setReadingStatusUndoable(turn.book.id, turn.step.any_status(), false));
       // There may be no toast, and then there is nothing to take back.
       if (toast) turn.at.get(turn.at->undo->undo(toast->id));
     }},
    {"read", 2,
     [](const Turn& turn) {
       // A book that is not matched has no work, so its read is recorded under its own id.
       turn.at.get(turn.at->reading_sessions->addReadingSession(turn.book.work_id.value_or(turn.book.id), {},
                                                                turn.step.day(), "", {}));
       // Remembered together with the copy, because the day need not be found at the end if that
       // copy has been deleted.
       turn.entered[turn.step.day()] = turn.step.copy;
     }},
    {"rate", 2,
     [](const Turn& turn) {
       if (!turn.book.work_id) return;
       // Has to come before the rating: it reads the day that the book still has and stops
       // expecting it, since the call below may replace it.
       turn.correct_read();
       // The rating runs from 2 to 10.
       turn.at.get(turn.at->rate_read->rateAndMarkRead(*turn.book.work_id, turn.book.id, 2 + turn.step.dice % 9,
                                                       turn.step.day(), "2026-06-02"));
     }},
    {"note", 3,
     [](const Turn& turn) {
       // The new word is added to the note that is there, so every word ever entered should still
       // be in it at the end.
       const auto note = turn.at.get(turn.at->reading_sessions->bookPersonal(turn.book.id)).private_note;
       turn.at.get(
           turn.at->reading_sessions->setBookPrivateNote(turn.book.id, (note ? *note + " " : "") + turn.step.word()));
       turn.entered[turn.step.word()] = turn.step.copy;
     }},
    {"shelf", 1,
     [](const Turn& turn) {
       // Odd numbers choose Summer and even ones Winter; three values in five put the book on and
       // two take it off. With 13 it goes on Summer, as 13 % 5 is 3, no: it is taken off.
       const int dice = turn.step.dice;
       turn.at.get(turn.at->core->setCollection({turn.book.id}, dice % 2 ? "Summer" : "Winter", dice % 5 < 3));
     }},
    {"work-status", 2,
     [](const Turn& turn) {
       // The work goes by its place in the list, whether or not the copy is matched to it, so this
       // may also shelve a work without a copy.
       const Id id = work(turn.step.copy);
       turn.correct_read();
       turn.at.get(turn.at->rate_read->setWorkShelf(id, model::Shelf(turn.step.dice % 4),
                                                    turn.at.get(turn.at->rate_read->myWorkShelf(id)), "2026-06-02"));
     }},
    {"work-shelf", 1,
     [](const Turn& turn) {
       turn.at.get(turn.at->custom_shelves->setWorkCustomShelf(work(turn.step.copy), "Summer", turn.step.dice % 3,
                                                               works[turn.step.copy], {"Somebody"}));
     }},
    {"match", 3, [](const Turn& turn) { turn.match(turn.step.copy); }},
    {"match-corrected", 2, [](const Turn& turn) { turn.match(turn.step.copy + 3); }},
    {"match-another", 3, [](const Turn& turn) { turn.match(turn.step.dice % 3); }},
    {"unmatch", 2, [](const Turn& turn) { turn.tell(api_client::unlink_book(turn.book.id)); }},
    {"delete", 1,
     [](const Turn& turn) {
       // The other computer goes first, so that this one hears of its changes before it deletes.
       // Afterwards the order is reversed, and the deletion reaches the other one. The plain kind
       // delete-unheard leaves out both.
       for (Computer* one : {&turn.other, &turn.at}) one->sync_later();
       // The sync may have brought a deletion from the other computer.
       if (turn.at.cache().book(turn.book.id)) remove(turn);
       for (Computer* one : {&turn.at, &turn.other}) one->sync_later();
     }},
    {"delete-unheard", 1, remove},
    {"delete-undone", 1,
     [](const Turn& turn) {
       const auto toast = turn.at.get(turn.at->undo->deleteBooksUndoable({turn.book.id}, false));
       turn.at.get(turn.at->undo->undo(toast.id));
     }},
    {"history", 1,
     [](const Turn& turn) {
       // Two rows: the copy as read with a day and a note, and a work as wanted without an author.
       // Neither the day nor the word goes into entered, so the end of the game does not ask for
       // them.
       const auto csv = std::make_shared<const Text>(
           "title,author,shelf,date_read,note,tags\n" + copy_name(turn.step.copy) + ",Ada Ek,read," + turn.step.day() +
           "," + turn.step.word() + ",classics\n" + works[turn.step.copy] + ",,want_to_read,,,\n");
       const auto import = turn.at.get(turn.at->community->startImport(csv, {}, model::Audience::private_));
       turn.at.get(turn.at->community->followImport(import.id, {}, [](auto) {}));
     }},
};

using Steps = std::vector<Step>;

// Writes a game as steps_of reads it, for example "here read 1 75  there sync 0 130".
Text text_of(const Steps& steps) {
  Text all;
  for (const Step& step : steps)
    all += Text(all.empty() ? "" : "  ") + (step.is_there ? "there " : "here ") + step.kind->name + " " +
           std::to_string(step.copy) + " " + std::to_string(step.dice);
  return all;
}

// The reverse of text_of. Reading stops at the first step that is not complete, and a name has to
// be one from the table of kinds.
Steps steps_of(const Text& text) {
  Steps steps;
  std::istringstream in(text);
  Text place, name;
  for (Step step{}; in >> place >> name >> step.copy >> step.dice; steps.push_back(step)) {
    step.is_there = place == "there";
    step.kind = std::ranges::find(kinds, name, &Kind::name);
  }
  return steps;
}

Steps any_steps(std::mt19937& random) {
  std::vector<const Kind*> bag;
  // The bag holds 37 entries, 8 of them syncs, so about one step in five is a sync.
  for (const Kind& kind : kinds) bag.insert(bag.end(), kind.often, &kind);
  Steps steps;
  // Each step draws its dice from its own range of 60: step 2 gets 120 to 179. So no two steps of
  // a game share a word or a day, and a lost one can be traced to its step.
  for (int number = 0; number < 20; ++number)
    steps.push_back(
        {random() % 2 == 0, bag[random() % bag.size()], int(random() % 3), number * 60 + int(random() % 60)});
  return steps;
}

// --- The end of a game

// A fault begins with its kind: "The note differs between screens: …"
struct End {
  // Facts are compared between computers and between games; faults are contradictions found on the
  // way.
  Facts facts, faults;
  std::map<Id, Text> statuses;  // of books
};

// The set is sorted and keeps duplicates, so equal contents give equal text and a day read twice
// counts twice.
Text joined(const std::multiset<Text>& texts) {
  Text all;
  for (const Text& text : texts) all += text + " ";
  return all;
}

// A work is one thing, with all its copies; so is a book that is not matched. Names are those of works and copies.
End look(Computer& at, std::map<Id, Text> names) {
  End end{facts_of(at), {}, {}};
  // Each screen writes its answer under the thing and the name it speaks of. The loop at the end
  // turns every entry into a fact, and into a fault if its screens disagree.
  std::map<std::pair<Text, Text>, std::map<Text, Text>> all;  // "status" and "Emma": what each screen says
  const std::vector<model::BookSummary> books = at.cache().list_books();
  // Leads from a book to its work and from a work, or a book without one, to itself. When Copy 1
  // is matched to Emma, both ids lead to Emma.
  std::map<Id, Id> subjects;
  for (const char* title : works) {
    const Id id = local::sample::id_of("work", title);
    names[subjects[id] = id] = title;
  }
  for (const model::BookSummary& book : books) {
    const Id subject = subjects[book.id] = book.work_id.value_or(book.id);
    subjects[subject] = subject;
    names.try_emplace(subject, "what is " + names[book.id]);  // a work that an import has made
  }

  std::map<Text, std::set<Text>> shelves;  // a work stands on those of all its copies
  for (const model::BookSummary& book : books) {
    const Text& name = names[subjects[book.id]];
    const Text page = "the page of " + names[book.id];
    const auto reading = at.get(at->reading->bookReading(book.id));
    all[{"status", name}][page] = end.statuses[book.id] = model::status_word(reading.status);
    if (reading.status == model::Shelf::read) all[{"day", name}][page] = day_of(reading.finished_at);
    // The mark can only say read or not read. If it contradicts the page, it is entered with a
    // word that no status has, which makes the screens differ.
    if (at->reading->isRead(book.id) != (reading.status == model::Shelf::read))
      all[{"status", name}]["the mark"] = "another";
    // Stands until a card is found below, so a book that has a status but is missing from the
    // board shows up as a difference.
    all[{"status", name}]["the board"] = "none";
    all[{"note", name}][page] = say(at.get(at->reading_sessions->bookPersonal(book.id)).private_note);
    shelves[name].insert(book.collections.begin(), book.collections.end());
  }
  for (const auto& [name, of_copies] : shelves)
    all[{"shelves", name}]["the copies"] = joined({of_copies.begin(), of_copies.end()});
  // These ask for a part of the library only.
  const support::Folder folder;
  // The snapshot is written out and read back from its file, so the comparison covers its encoding
  // too.
  at.get(at->widgets->writeWidgetSnapshot(folder / "widgets", true));
  const auto widgets = model::decode_widget_snapshot(core::read_file(folder / "widgets/snapshot.json", 1 << 20));
  std::set<Text> cards;
  for (const auto& column : at.get(at->reading->readingBoard(model::BoardSort::recent_activity))) {
    if (column.status == model::Shelf::reading) {
      // Both texts are the count followed by the ids of the first books in their order, at most
      // three from the board, so a different order is a difference as well.
      auto& reading = all[{"list", "what is read now"}];
      reading["the widgets"] = std::to_string(widgets->reading_count);
      reading["the board"] = std::to_string(column.cards.size());
      for (const auto& book : widgets->reading) reading["the widgets"] += " " + book.id.text();
      for (const auto& card : column.cards | std::views::take(3)) reading["the board"] += " " + card.id.text();
    }
    for (const model::BoardCard& card : column.cards) {
      // A card can belong to a work that is neither in the list of titles nor behind a book, and
      // it then goes by its own title.
      const auto subject = subjects.find(card.id);
      const Text name = subject == subjects.end() ? "the work " + card.title : names[subject->second];
      all[{"status", name}]["the board"] = model::status_word(column.status);
      // Several copies of one work must share a card; cards of works without a copy are not
      // counted here.
      if (card.in_library && !cards.insert(name).second) end.faults.insert("The board has two cards of " + name);
    }
  }

  std::map<Id, std::multiset<Text>> finished;
  // The first four years hold the days of the steps, and 2026 the day that the rating and the work
  // status are given.
  for (int asked : {2010, 2011, 2012, 2013, 2026}) {
    const model::ReadingYear year = at.get(at->reading_year->readingYear(asked));
    if (asked == widgets->goal.year)
      all[{"count", "the year"}] = {{"the widgets", std::to_string(widgets->goal.read)},
                                    {"the year", std::to_string(year.finished.size())}};
    for (const auto& book : year.finished) finished[subjects[book.id]].insert(book.finished_on);
    end.facts.insert("the year: " + std::to_string(year.reading_now) + " " + std::to_string(year.want_to_read) + " " +
                     std::to_string(year.read_all_time));
  }
  for (const auto& [id, subject] : subjects) {
    // Copies are passed over, so each work and each unmatched book is asked about once.
    if (id != subject) continue;
    const Text& name = names[id];
    const model::WorkReads known = at.get(at->reading_sessions->workReads(id));
    // Reads without a day are left out.
    std::multiset<Text> days;
    for (const model::WorkRead& read : known.reads)
      if (read.finished_on) days.insert(*read.finished_on);
    all[{"reads", name}] = {{"the page", joined(days)}, {"the year", joined(finished[id])}};
    all[{"note", name}]["the work"] = say(known.personal.private_note);
    // The id is that of an unmatched book, and the screens below exist for works only.
    if (at.cache().book(id)) continue;  // no work

    const auto tell = [&](const Text& screen, const std::optional<model::WorkShelf>& stands) {
      all[{"status", name}][screen] = status_of(stands);
      // As with the pages above, a day is compared only where the status is read.
      if (status_of(stands) == "read") all[{"day", name}][screen] = day_of(stands->finished_on);
    };
    tell("the work", at->rate_read->whereItStands(id, {}));
    const auto said = at.get(at->rate_read->myWorkShelf(id));
    // A private shelf is left out of this comparison.
    if (said && said->audience != model::Audience::private_) tell("others", said);
    const auto shelves = at.get(at->custom_shelves->workCustomShelves(id));
    all[{"shelves", name}]["the work"] = joined({shelves.begin(), shelves.end()});
  }

  // The number beside a shelf must equal the distinct works found on it. Books are reduced to
  // their subjects first, so two copies of Emma count once, and works without a copy are added.
  for (const model::MyShelf& shelf : at.get(at->custom_shelves->customShelves())) {
    std::set<Id> there;
    for (const auto& book : at.get(at->core->browse({model::BrowseScope::collection, shelf.name}, "", {})))
      there.insert(subjects[book.id]);
    for (const auto& work : at.get(at->custom_shelves->customShelfWorks(shelf.name))) there.insert(work.work_id);
    all[{"count", shelf.name}] = {{"all shelves", std::to_string(shelf.count)},
                                  {"the shelf", std::to_string(there.size())}};
  }

  for (const auto& [thing, screens] : all) {
    Text told = thing.second;
    for (const auto& [screen, says] : screens) told += "; " + screen + ": " + says;
    end.facts.insert("the " + thing.first + " of " + told);
    // Comparing all with the first is enough to find out whether any two differ.
    if (std::ranges::any_of(screens, [&](const auto& one) { return one.second != screens.begin()->second; }))
      end.faults.insert("The " + thing.first + " differs between screens: " + told);
  }
  return end;
}

// --- The game

class Works : public testing::Test {
 protected:
  // Prepares the disk that all games start from: one account with a profile and three imported
  // books that both computers know. Games work on copies of it, so one game can't affect the next.
  Works() {
    fs::create_directory(begin_);
    World world(begin_, 0);
    Computer here(world, "here"), there(world, "there");
    here.sync();
    here.get(
        here->social->saveProfile({"ann", "Ann", "", model::AccountVisibility::public_, model::Audience::public_}));
    for (int copy = 0; copy < 3; ++copy) {
      const fs::path file = folder_ / copy_name(copy);
      core::write_file(file, local::sample::epub(copy_name(copy), "Ada Ek", {{"One", {copy_name(copy)}}}));
      books_[copy] = here.get(here->core->importFile(file, [](auto) {})).book_id;
      names_[books_[copy]] = copy_name(copy);
    }
    // In this order the books are sent before the second computer asks for them.
    here.sync_later();
    there.sync_later();
  }

  // Plays the steps on a fresh copy of the prepared disk and returns what the screens say at the
  // end. With breaks off the same steps run with whole syncs, which gives the result to compare
  // with.
  End play(const Steps& steps, bool breaks) const {
    const support::Folder folder;
    copy_disk(begin_, folder / "world");
    World world(folder / "world", 1);
    // The pointer itself is handed to break_off, so look the computer up again at each step
    // instead of keeping a reference to it.
    auto here = std::make_unique<Computer>(world, "here");
    Computer there(world, "there");
    // Each word or day in here has to appear in some fact at the end, unless the copy it was
    // entered on is gone.
    std::map<Text, int> entered;
    std::optional<std::pair<Id, Text>> last;  // status that was set, if nothing else followed
    const auto morning = world.clock.now();
    for (int number = 1; const Step& step : steps) {
      // Step n is played 30 minutes times n after the start, whatever a break has added to the
      // clock. If step 2 ended at 65 minutes, step 3 advances by 25 to reach 90. Both runs of a
      // game thus give their changes the same times.
      world.clock.advance(morning + 30min * number++ - world.clock.now());  // also after a break
      Computer& at = step.is_there ? there : *here;
      if (step.kind->play) {
        const auto book = at.cache().book(books_[step.copy]);
        // The book has been deleted on this computer, so there is nothing to act on.
        if (!book) continue;
        const auto status = [&] { return model::status_word(at.get(at->reading->bookReading(book->id)).status); };
        const Text before = status();
        step.kind->play({at, step.is_there ? *here : there, step, *book, entered});
        last.reset();
        // Only a plain status that changed something is held to stand at the end. Any other action
        // clears it, as it may rightly change the status, while a sync leaves it in force.
        if (step.kind->name == Text("status") && status() != before) last.emplace(book->id, status());
      } else {
        // Only the first computer breaks off. The kind of break is 1 to 5 and the second number 1
        // to 12: dice 137 gives 3 and 4. The whole sync after it has to make up for what was cut
        // short.
        if (!step.is_there)
          break_off(world, here, breaks ? Break(1 + step.dice % 5) : Break::none, 1 + step.dice / 5 % 12,
                    [&] { here->sync(); });
        (step.is_there ? there : *here).sync_later();
      }
    }
    // Two rounds, because what the second computer sends in the first round reaches the first one
    // only in the next.
    for (int round = 0; round < 2; ++round) here->sync_later(), there.sync_later();
    End end = look(*here, names_);
    for (const char* name : {"there", "new"}) {
      std::optional<Computer> made;
      // A computer that starts empty shows what can be rebuilt from the service alone.
      if (name == Text("new")) made.emplace(world, name).sync_later();
      const End other = look(made ? *made : there, names_);
      end.faults.insert(other.faults.begin(), other.faults.end());
      if (other.facts != end.facts)
        end.faults.insert(Text("Not the same on the computer ") + name + ":\n" + difference(end.facts, other.facts));
    }
    for (const auto& [word, copy] : entered)
      if (here->cache().book(books_[copy]) &&
          std::ranges::none_of(end.facts, [&](const Text& fact) { return fact.contains(word); }))
        end.faults.insert("Lost: " + word + " of " + copy_name(copy));
    if (last && end.statuses.contains(last->first) && end.statuses[last->first] != last->second)
      end.faults.insert("The last status does not stand: " + last->second);
    // Comes after the comparisons above, since the other computers' facts have no entries from the
    // service.
    add_service(*here, end.facts);
    return end;
  }

  // Plays the game twice, with and without breaks, and adds a fault if the ends differ. An
  // exception becomes a fault too, so a game that throws can be shortened like any other.
  Facts faults_of(const Steps& steps) const {
    try {
      End broken = play(steps, true);
      const End whole = play(steps, false);
      if (broken.facts != whole.facts)
        broken.faults.insert("Another end after a sync that broke off:\n" + difference(whole.facts, broken.facts));
      return broken.faults;
    } catch (const std::exception& error) { return {Text("It fails: ") + error.what()}; }
  }

 private:
  const support::Folder folder_;
  // Built from folder_, which therefore has to be declared before it.
  const fs::path begin_ = folder_ / "begin";
  Id books_[3];
  std::map<Id, Text> names_;
};

// The text before the first colon, such as Lost for "Lost: n75. of Copy 1". A fault without a
// colon is its own kind.
Text kind_of(const Text& fault) { return fault.substr(0, fault.find(':')); }

TEST_F(Works, AreTheSameOnAllScreens) {
  std::mt19937 random(support::seed());
  const char* const game = std::getenv("QVL_GAME");
  const char* const games = std::getenv("QVL_GAMES");
  std::set<Text> known;
  // A given game is played once, QVL_GAMES sets the number of random ones, and 16 is the default.
  for (int left = game ? 1 : games ? std::atoi(games) : 16; left > 0; --left) {
    const Steps steps = game ? steps_of(game) : any_steps(random);
    for (const Text& fault : faults_of(steps)) {
      // Each kind of fault is shortened and reported once, because shortening plays many more
      // games.
      if (!known.insert(kind_of(fault)).second) continue;
      Steps fewer = steps;
      Text seen = fault;
      // Tries to leave out runs of steps, for 20 steps in lengths of 10, 5, 2 and 1. If the fault
      // remains, the shorter game is kept and the same position tried again; otherwise the search
      // moves on past the run. A game from QVL_GAME is not shortened.
      for (std::size_t part = game ? 0 : steps.size() / 2; part > 0; part /= 2)
        for (std::size_t at = 0; at + part <= fewer.size();) {
          Steps tried = fewer;
          tried.erase(tried.begin() + at, tried.begin() + at + part);
          const Facts faults = faults_of(tried);
          // Compared by kind, because the details of a fault change when steps are left out.
          const auto same = std::ranges::find(faults, kind_of(fault), kind_of);
          if (same == faults.end())
            at += part;
          else
            fewer = tried, seen = *same;
        }
      ADD_FAILURE() << seen << "\nQVL_GAME=\"" << text_of(fewer) << "\"";
    }
  }
}

}  // namespace
}  // namespace player
