// Two people of one household, each with a library, share two computers and two e-readers of any kind. Whatever they do
// and however late their computers sync: no file that somebody else has put on a reader is gone unless a library has
// it, at rest each book is in each library, and nothing that was read or marked stands with another book.
//
// A failure prints the shortest game that still has it, which its settings play again. QVL_GAMES=100 plays so many, and
// longer ones.
#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "core/base/files.h"
#include "core/base/time.h"
#include "core/convert/azw3.h"
#include "core/convert/epub_writer.h"
#include "core/features/devices/progress.h"
#include "core/features/devices/pull.h"
#include "core/features/devices/send.h"
#include "core/features/features.h"
#include "core/features/reading/reading.h"
#include "core/formats/book_file.h"
#include "core/interface/library.h"
#include "core/mtp/storages.h"
#include "core/sync/op.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/core/features/devices/reader_desk.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"

namespace {

namespace fs = std::filesystem;
using core::Id;
using model::Progress;
using Text = std::string;
using Works = std::set<Text>;  // by their marks

// --- Books that are easily taken for each other

constexpr struct {
  // The place in this list decides a work's mark, its percentage, its file size and its ISBN, so
  // an entry put in the middle changes those of all that follow. The 26 entries use up the marks
  // from Wa to Wz.
  const char *title, *author = "Ada Ek";
  bool has_isbn = false;  // by which also the other library's copy is known, when it was renamed, converted and sent
  const char *series = nullptr, *language = "en";
} works[] = {{"The Lantern Road: The First Night", "Ada Ek", true},
             {"The Lantern Road: The Second Night", "Ada Ek", true},
             {"Moss and Iron", "Ada Ek", true},
             {"Moss and Iron (Vol. 2)", "Ada Ek", true},
             {"Emma: A Novel", "Ada Ek", true},
             {"Emma: A Novel", "Bo Li", true},
             {"Dune", "Ada Ek", true},
             {"Dune: Excerpt", "Ada Ek", true},
             {"Dune", "Bo Li", true},
             {"C++ by Night", "Ada Ek", true},
             {"C by Night", "Ada Ek", true},
             {"Война и мир", "Ada Ek", true},
             {"海辺のカフカ", "Ada Ek", true},
             {"Diary of a Moth"},
             {"Diary of a Moth: Wing Rules"},
             {"Diary of a Moth: The Last Lamp"},
             {"C# in Depth"},
             {"C in Depth"},
             {"The Stranger", "Sam Ode"},
             {"The Stranger", "Maya Roth"},
             {"Persuasion"},
             {"Persuasion (Penguin)"},
             {"Momo"},
             {.title = "Momo", .language = "de"},
             {.title = "Volume 1", .series = "Tide"},
             {.title = "Volume 1", .series = "Ebb"}};

// The publisher, which nothing here looks at or changes.
Text mark_of(std::size_t work) { return {'W', static_cast<char>('a' + work)}; }
// A book whose publisher is not of this form gives an empty mark, which callers take to mean that
// it is none of the works above.
Text mark_of(const model::BookMetadata& book) {
  const Text mark = book.publisher.value_or("");
  return mark.size() == 2 && mark[0] == 'W' ? mark : "";
}
// An empty mark throws here, so callers have to check for that first.
std::size_t work_of(const Text& mark) { return static_cast<std::size_t>(mark.at(1) - 'a'); }
// Wa gives 5 and Wz gives 80. Neighbours are 3 apart, so the tolerance of 1.5 in look_at_library
// can still tell them from each other.
int percent_of(const Text& mark) { return 5 + 3 * static_cast<int>(work_of(mark)); }  // as far as each is read

// A Kindle's clippings name no language, and the marks that are made here are in no book's text.
bool is_translation(const Text& mark, const Text& other) {
  // Only the first mark may be empty. The other goes straight to work_of and has to be a real one.
  // The two books called Momo count as translations of each other; the two called Emma do not, as
  // their authors differ.
  if (mark.empty()) return false;
  const auto &one = works[work_of(mark)], &two = works[work_of(other)];
  return Text(one.title) == two.title && Text(one.author) == two.author && Text(one.language) != two.language;
}

// Builds the EPUB of one work, with its mark as the publisher. Another `maker` gives the same work
// different bytes, and so another hash.
Text file_of(std::size_t work, const Text& maker = "") {
  const auto& [title, author, has_isbn, series, language] = works[work];
  Text words = maker;  // so that no two files have the same size
  // Work 0 adds no hashes, work 1 adds four and work 3 adds twelve.
  for (std::size_t i = 0; i < 4 * work; ++i) words += core::hex(core::blake3(title + std::to_string(i)));
  convert::EpubWriter book(title + mark_of(work));
  book.add("OEBPS/one.xhtml",
           "<?xml version=\"1.0\" encoding=\"UTF-8\"?><html xmlns=\"http://www.w3.org/1999/xhtml\"><head><title>One"
           "</title></head><body><p>" +
               Text(title) + " by " + author + " begins" + words + "</p></body></html>",
           "application/xhtml+xml");
  model::BookMetadata about{.title = title, .authors = {{author}}, .language = language, .publisher = mark_of(work)};
  if (series) about.series = {.name = series, .index = 1};
  if (has_isbn) {
    // Twelve digits, to which the check digit is added below. Starting from 100 keeps the last
    // part at three digits.
    const Text isbn = "978000000" + std::to_string(100 + work);
    int sum = 0;
    for (std::size_t i = 0; i < isbn.size(); ++i) sum += (isbn[i] - '0') * (i % 2 ? 3 : 1);
    // Digits are weighted 1 and 3 in turn. For work 0, 978000000100 sums to 9 + 21 + 8 + 3 = 41,
    // so the check digit is 9. The outer remainder turns a 10 into 0.
    about.identifiers = {{{}, isbn + std::to_string((10 - sum % 10) % 10)}};
  }
  return book.finish(about, {"OEBPS/one.xhtml"}, {{"One", "OEBPS/one.xhtml"}}, {});
}

// --- The readers, and what people do there without this program

struct Passage {
  fs::path main;  // the reader's memory
  Text path;      // there
  model::BookMetadata book;
  std::uint64_t now_ms;
};

// The key of a book's row in the Kobo's database; the path is relative to the reader's memory.
Text content_id(const Text& path) { return "file:///mnt/onboard/" + path; }
core::Database kobo_database(const fs::path& main) {
  return core::Database(main / ".kobo/KoboReader.sqlite", core::Database::Access::foreign);
}

// The row is selected from `content`, so nothing is inserted unless the database knows this path
// with the file's present size. A mark can therefore not land on the entry of an earlier file with
// the same name. The time serves as the bookmark's id, so two marks need different times.
void mark_on_kobo(const Passage& at) {
  kobo_database(at.main).run(
      "INSERT INTO Bookmark(BookmarkID, VolumeID, ContentID, Text, Type) "
      "SELECT ?1, ContentID, ContentID, ?2, 'highlight' FROM content WHERE ContentID = ?3 AND ___FileSize = ?4",
      std::to_string(at.now_ms), mark_of(at.book), content_id(at.path), fs::file_size(at.main / at.path));
}

// Like the marks, this changes nothing when the database has no row for the path or still has the
// size of an earlier file there.
void read_on_kobo(const Passage& at) {
  kobo_database(at.main).run(
      "UPDATE content SET ReadStatus = 1, ___PercentRead = ?1, DateLastRead = ?2, FirstTimeReading = 'false' "
      "WHERE ContentID = ?3 AND ___FileSize = ?4",
      percent_of(mark_of(at.book)), core::utc_text(at.now_ms / 1000), content_id(at.path),
      fs::file_size(at.main / at.path));
}

// Adds one entry to the end of the clippings. The entry names its book by title and first author
// alone, not by file, so books that share both look alike here. The location comes from the clock,
// which read moves on after each passage.
void mark_on_kindle(const Passage& at) {
  const fs::path clippings = at.main / "documents/My Clippings.txt";
  core::write_file(clippings, core::read_file(clippings, 1 << 20) + at.book.title + " (" + at.book.authors.at(0).name +
                                  ")\r\n- Your Highlight on Location " + std::to_string(at.now_ms / 1000 % 1'000'000) +
                                  "\r\n\r\n" + mark_of(at.book) + "\r\n==========\r\n");
}

// The argument is copied first, since replace_extension changes the path it is called on:
// documents/a.azw3 gives documents/a.sdr.
fs::path sidecars_of(const fs::path& book) { return fs::path(book).replace_extension(".sdr"); }

// Writes a reading position into the book's sidecar folder. The percentage that belongs to the
// mark is turned into a place in the book's text, so the program has to work its way back from
// there to the percentage.
void read_on_kindle(const Passage& at) {
  // Writes a number with its highest byte first, filling from the back: 258 in two bytes becomes
  // 01 02. Bits that do not fit the width are dropped.
  const auto big = [](std::uint64_t number, std::size_t width) {
    Text bytes(width, '\0');
    for (; width > 0; number >>= 8) bytes[--width] = static_cast<char>(number);
    return bytes;
  };
  // A zero byte, the length in two bytes, then the characters.
  const auto text = [&](const Text& of) { return big(0, 1) + big(of.size(), 2) + of; };
  // Rounds up, so that the place is not short of the percentage: 5 percent of 1010 gives 51. A
  // book without a KF8 text throws here.
  const std::uint64_t length = formats::mobi::text_lengths(core::read_file(at.main / at.path, 1 << 24)).kf8.value(),
                      place = (length * percent_of(mark_of(at.book)) + 99) / 100;
  const fs::path folder = sidecars_of(at.main / at.path);
  fs::create_directories(folder);
  core::write_file(folder / fs::path(at.path).filename().replace_extension(".azw3r"),
                   big(0x1AB126, 8) + '\2' + big(1, 8) + '\1' + big(1, 4) + '\xFE' + text("lpr") + '\3' +
                       text(std::to_string(place)) + '\2' + big(at.now_ms, 8) + '\xFF');
}

// The order counts: a game draws its first reader from the first three and its second from the
// last two. The name is also the reader's folder under the hub, and the ending tells which files
// there are taken for books.
constexpr struct Kind {
  const char *name, *downloads, *ending;
  void (*mark)(const Passage&) = nullptr;  // where this program looks for that
  void (*read)(const Passage&) = nullptr;
  // Where this is false, the checks do not expect the reader's files to turn up in a library.
  bool gives_books = true;
} kinds[] = {{"kobo", "main/", ".epub", mark_on_kobo, read_on_kobo},
             {"generic", "card/Books/", ".epub"},
             {"mtp", "main/Download/", ".epub", nullptr, nullptr, false},
             {"kindle", "main/documents/", ".azw3", mark_on_kindle, read_on_kindle},
             {"kindle-mtp", "main/documents/", ".azw3", mark_on_kindle, read_on_kindle}};

// --- The computers

struct Computer {
  Computer(support::TestLoop& loop, support::ManualClock& clock, const local::LocalService& service,
           const fs::path& folder, const fs::path& readers)
      : loop(loop), clock(clock), core{{service.url(), service.issuer(), folder, false}, clock, store}, hub(readers) {
    devices.start();
  }
  // Finishes the core while the members declared after it, the devices and the hub among them,
  // still exist.
  ~Computer() { core.finish(); }

  void sign_in(const Text& token) {
    if (token == who) return;
    // The person who leaves syncs first, so that what was done here has gone to the service before
    // the session ends. The very first sign-in has nobody to sync for.
    if (!who.empty()) sync(), core.session.sign_out({});
    core.session.adopt({who = token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  service::Account& account() { return *core.accounts.current(); }
  cache::Cache& cache() { return *account().cache; }
  // Runs a call to its end on the loop. An error is thrown as a Failure, which play records as a
  // fault unless somebody catches it earlier.
  template <class T>
  T get(core::Call<T> call) {
    core::Result<T> result = loop.result(std::move(call));
    if (!result) throw core::Failure(result.error());
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }
  void sync() {
    // The clock is shared, so each sync also moves the time on for the other computer.
    clock.advance(std::chrono::seconds(5));
    get(features.clients().core->sync([](Progress) {}));
  }
  // Both names are kept: the hub unplugs by kind, while the device service knows the reader by its
  // id.
  void plug(const Text& as) {
    id = hub.plug(kind = as);
    get_ready();
  }
  void get_ready() {
    support::await_device(*this, id, model::DeviceState::ready);
    features::list_books(devices, id, {}, {});
  }
  void chores() {
    features::sync_with_library(devices, id, {}, {});
    // Readers that cannot give annotations are passed over, so chores can be called for every
    // kind.
    if (devices.device(id)->can(&model::Capabilities::read_annotations))
      features::import_highlights(devices, id, {}, {});
  }
  // The cable is pulled at the n-th step of `work`, or after it.
  void pull_cable(std::size_t n, const std::function<void()>& work) {
    // The stall is set before the work starts, or the n-th step could already be over. The work
    // runs on its own thread, while this one waits until the reader stops at that step or the work
    // is done, and then unplugs.
    hub.readers.stall_step(id, n);
    // Declared before the thread, which uses it until the end: the thread is destroyed first, and
    // that joins it. So the work is over when this method returns.
    std::stop_source done;
    std::jthread working([&] {
      try {
        work();
      } catch (const std::exception&) {}  // the reader has gone
      // Reached after success and after an exception alike; without it, work with fewer than n
      // steps would leave the wait below with nothing to end it.
      done.request_stop();
    });
    try {
      hub.readers.wait_for_stall(id, done.get_token());
    } catch (const core::Cancelled&) {}  // it had fewer steps
    hub.unplug(kind);
    loop.until([&] { return !devices.device(id); });
  }
  // A busy reader has to make the eject fail. Afterwards it is waited for and listed again, as the
  // steps that follow expect a reader that is ready.
  void refuse_eject() {
    hub.readers.hold_busy(id, true);
    EXPECT_THROW(devices.eject(id, {}), core::Failure);
    hub.readers.hold_busy(id, false);
    get_ready();
  }
  // Needs a reader that is still plugged in, so it must not follow pull_cable.
  void unplug() {
    devices.eject(id, {});
    hub.unplug(kind);
    loop.until([&] { return !devices.device(id); });
  }

  support::TestLoop& loop;
  support::ManualClock& clock;
  Text who, kind, id;
  // Declared before `core`, which is given it on construction; `features` and `devices` come later
  // because they take `core`.
  support::MemoryStore store;
  service::Core core;
  features::Features features{core};
  local::Hub hub;
  features::DeviceService devices{
      {core, [this](const service::Account& account,
                    const core::Stop& stop) { return core.session.fresh_credential(account, stop); }},
      hub.backend()};
  const core::Feed<interface::DevicesChanged>::Listening wakes_loop = devices.changes.listen([](auto) {});
};

// --- The game

struct Outcome {
  // The text up to the first colon is the kind, by which the test recognises a fault again in a
  // shorter game.
  Works faults;  // each begins with its kind
  Text said;
  std::size_t played = 0;  // steps, until the first fault
};

// One game. The seed settles the two readers and the range of works, and the seed together with a
// step's number settles what that step draws. Both computers see the same reader folders, and the
// maps below record what each person's library must or must not hold, for the checks to compare
// with what is really there.
class Household : public Outcome {
 public:
  explicit Household(unsigned seed) : seed(seed) {
    for (const char* who : people) service.accept_token(who, Text(who) + "@example.org");
    desk.sign_in("ann"), laptop.sign_in("ben");
    for (Computer* each : {&desk, &laptop}) each->sync();
  }

  // The try covers the whole body, so an exception from whichever step ends the game as a fault of
  // its own kind and leaves `played` at that step.
  void play(const std::vector<unsigned>& steps) try {
    for (const unsigned number : steps) {
      ++played;
      // Each step draws from its own seed, made from its number and not from its position, so its
      // draws start the same when other steps are left out. That is what lets the test shorten a
      // game. With seed 1, step 3 starts from 1 + 7919 * 4 = 31677.
      random.seed(seed + 7919 * (number + 1));
      // Steps 12, 25, 38 and so on are rests, also by number, so they remain rests in a shortened
      // game.
      number % 13 == 12 ? rest() : step();
      // Stops at once, so that `played` counts up to the step that showed the fault and later
      // steps cannot add others.
      if (!faults.empty()) return;
    }
    rest();
  } catch (const std::exception& error) { faults.insert(Text("It fails: ") + error.what()); }

 private:
  // n must not be zero, so callers look for an empty list first.
  std::size_t below(std::size_t n) { return random() % n; }
  void say(const Text& what) { said += "  " + what + "\n"; }
  void expect(bool is_so, const Text& fault, const Text& where) {
    if (!is_so) faults.insert(fault + ": " + where);
  }

  // What the files on a reader are, whatever any listing says.
  std::vector<std::pair<fs::path, model::BookMetadata>> books_on(const Kind& kind, bool with_backups = false) const {
    std::vector<std::pair<fs::path, model::BookMetadata>> books;
    // A reader has no folder until it is first plugged in.
    if (!fs::exists(folder / "readers" / kind.name)) return books;
    for (const auto& entry : fs::recursive_directory_iterator(folder / "readers" / kind.name)) {
      const Text name = entry.path().filename(), ending = entry.path().extension();
      const bool is_backup = with_backups && ending == mtp::backup_ending;
      if (entry.is_regular_file() && (ending == kind.ending || is_backup) && !devices::is_temp_name(name))
        books.emplace_back(entry.path(), formats::read_metadata(core::read_file(entry.path(), 1 << 24)).metadata);
    }
    return books;
  }
  // Also one that waits for the next plugging to have its name again.
  Works works_on(const Kind& kind) const {
    Works works;
    for (const auto& [_, book] : books_on(kind, true)) works.insert(mark_of(book));
    // Files that are none of the works all have the empty mark, which would say nothing in a
    // comparison.
    works.erase("");
    return works;
  }
  static Text hash_of(const fs::path& file) { return core::hex(core::blake3(core::read_file(file, 1 << 24))); }

  Text text_of(Computer& at) const { return (&at == &desk ? "desk, " : "laptop, ") + at.who + ": "; }
  std::optional<model::BookSummary> any_book(Computer& at) {
    auto books = at.cache().list_books();
    // Sorted by title, so that the draw does not hang on the order in which the cache happens to
    // list its books.
    std::ranges::sort(books, {}, [](const model::BookSummary& book) { return book.metadata.title; });
    return books.empty() ? std::nullopt : std::optional(books[below(books.size())]);
  }
  // A game keeps to seven neighbours in the list, wrapping at its end, so that similar books meet
  // often. From 24 these are 24, 25 and 0 to 4.
  std::size_t any_work() { return (first_work + below(7)) % std::size(works); }

  void import(Computer& at) {
    const std::size_t work = any_work();
    if (owed[at.who].contains(mark_of(work))) return;  // who adds another file of it wants two
    const fs::path file = folder / "book.epub";
    core::write_file(file, file_of(work));
    say(text_of(at) + "adds " + works[work].title + " by " + works[work].author);
    at.get(at.features.clients().core->importFile(file, [](Progress) {}));
    at.sync();
    // Has to come before note_library, which passes over marks that still count as deleted.
    deleted[at.who].erase(mark_of(work));
    note_library(at);
  }

  void edit(Computer& at) {
    const auto book = any_book(at);
    if (!book) return;
    const Text& title = book->metadata.title;
    // Two edits in three rename and the third deletes.
    if (below(3)) {
      const Text number = std::to_string(++renamed);
      // A title that already has a bracket gets a wholly new name instead of a second bracket.
      // With the number 3, Dune becomes "Dune (Edition 3)" or "Renamed 3".
      const bool is_corrected = below(2) && !title.contains('(');
      const Text name = is_corrected ? title + " (Edition " + number + ")" : "Renamed " + number;
      say(text_of(at) + "calls " + title + " " + name);
      at.cache().record({core::sync::set_field("book", book->id.text(), "title", name)});
    } else {
      say(text_of(at) + "deletes " + title);
      at.cache().record({core::sync::delete_entity("book", book->id.text())});
      at.sync();  // or the same file, when it is added elsewhere meanwhile, would go with it
      const Text mark = mark_of(book->metadata);
      // The mark is taken out and note_library puts it back if another copy of the work is still
      // in the library. Only when none is left does the work count as deleted.
      owed[at.who].erase(mark);
      note_library(at);
      if (!owed[at.who].contains(mark)) deleted[at.who].insert(mark);
    }
  }

  // From another computer, also under a name that another file had.
  void put(const Kind& kind) {
    if (!fs::exists(folder / "readers" / kind.name)) return;
    const std::size_t work = any_work();
    // Just three names, so that one file often takes the place of another.
    const Text name = kind.downloads + ("download" + std::to_string(below(3))) + kind.ending;
    say("somebody puts " + Text(works[work].title) + " by " + works[work].author + " on the " + kind.name + " as " +
        name);
    const fs::path file = folder / "readers" / kind.name / name;
    // The reading place of the file that had this name must not pass to the new one.
    fs::remove_all(sidecars_of(file));
    // Another program makes other files for a Kindle than this one would.
    core::write_file(file, kind.ending == Text(".azw3")
                               ? convert::to_azw3(file_of(work, " elsewhere"), [](float) {}, {}).bytes
                               : file_of(work));
    // This also replaces the hash of an earlier file by that name: somebody else wrote over it,
    // which is no fault of the program.
    foreign[file] = hash_of(file);
  }

  // Each book has its own place and passage, so that they are known wherever they get to.
  void read(const Kind& kind) {
    const auto books = books_on(kind);
    if (books.empty() || !kind.read) return;
    const auto& [file, book] = books[below(books.size())];
    if (mark_of(book).empty()) return;
    const fs::path main = folder / "readers" / kind.name / "main";
    const Passage passage{main, file.lexically_relative(main), book, clock.unix_ms()};
    const bool is_marked = below(2);
    say("somebody " + Text(is_marked ? "marks " : "reads ") + passage.path + ", " + book.title + ", on the " +
        kind.name);
    (is_marked ? kind.mark : kind.read)(passage);
    // The next passage needs another time, as bookmark ids and clipping locations are made from
    // it.
    clock.advance(std::chrono::seconds(10));
  }

  void note_library(Computer& at) {
    for (const auto& book : at.cache().list_books()) {  // it may not have heard yet what was deleted elsewhere
      const Text mark = mark_of(book.metadata);
      if (!mark.empty() && !deleted[at.who].contains(mark)) owed[at.who].insert(mark);
      // Hashes stay here after a book is deleted, so look_at_files goes by what the library has
      // ever had.
      ever_in[at.who].insert(book.blake3.value_or(""));
    }
  }

  // What others have put there is changed or gone only where the library has it.
  void look_at_files(Computer& at) {
    // A file that is as it was stays on the list. One that is changed or gone is judged by its old
    // hash against the library of whoever is signed in here, and then forgotten, so it is reported
    // once.
    std::erase_if(foreign, [&](const auto& known) {
      const auto& [file, hash] = known;
      if (fs::exists(file) && hash_of(file) == hash) return false;
      expect(ever_in[at.who].contains(hash), fs::exists(file) ? "A file is written over" : "A file is gone", file);
      return true;
    });
  }

  void plug(Computer& at, const Kind& kind) {
    // Asked before plugging, which makes the folder. What a new reader brings with it counts as
    // put there by others.
    const bool is_new = !fs::exists(folder / "readers" / kind.name);
    at.plug(kind.name);
    if (is_new)
      for (const auto& [file, _] : books_on(kind)) foreign[file] = hash_of(file);
  }

  void remove(Computer& at, const Kind& kind) {
    const auto there = features::books_on_device(at.devices, at.id, {});
    if (there.empty()) return;
    const auto& book = there[below(there.size())];
    const fs::path file =
        folder / "readers" / kind.name / (book.storage == model::StorageId::main ? "main" : "card") / book.path;
    say("  removes " + book.path);
    // The program says that this file is a certain book of the library, so both must be the same
    // work. It is checked before the deletion, while the file can still be read.
    if (book.library_book_id)
      expect(mark_of(at.cache().book(*book.library_book_id)->metadata) ==
                 mark_of(formats::read_metadata(core::read_file(file, 1 << 24)).metadata),
             "It does not stay in the library", book.path);
    features::delete_books(at.devices, at.id, {book.device_key}, {});
    // Removed by its owner's wish, so look_at_files must not miss it.
    foreign.erase(file);
  }

  void add_all(Computer& at, const Kind& kind) {
    say("  adds all");
    at.sync();
    features::add_all_to_library(at.devices, at.id, {}, {});
    // For a reader that gives no books the set is empty, and the checks below ask nothing.
    const Works there = kind.gives_books ? works_on(kind) : Works();
    // Adding a book again undoes its deletion, and must do so before note_library looks.
    for (const Text& work : there) deleted[at.who].erase(work);
    note_library(at);
    for (const Text& work : there) expect(owed[at.who].contains(work), "Add All leaves out", work);
  }

  void send(Computer& at, const Kind& kind) {
    const auto book = any_book(at);
    if (!book) return;
    const Works before = works_on(kind);
    // A problem is only told, since a send may be refused. What matters is that no work which was
    // on the reader before has vanished from it, a backup counting as present.
    const auto sent = features::send_books(at.devices, at.id, {book->id}, {}, {}, {}).at(0);
    say("  sends " + book->metadata.title + (sent.problem ? ": " + sent.problem->message : ""));
    expect(std::ranges::includes(works_on(kind), before), "A send has removed a book", book->metadata.title);
  }

  void use(Computer& at, const Kind& kind) {
    say(text_of(at) + "plugs in the " + kind.name);
    plug(at, kind);
    // Three times in four. The commas keep all three calls under the condition.
    if (below(4)) say("  which does its chores"), at.chores(), note_library(at);
    // The draw comes first, so that it is used up for each kind of reader. Readers without volumes
    // are not asked to refuse.
    if (below(6) == 0 && !local::reader_kind(kind.name).volumes.empty()) {
      say("  which refuses an eject");
      at.refuse_eject();
    }
    if (const auto book = any_book(at); book && below(6) == 0) {
      const Works before = works_on(kind);
      const std::size_t n = 1 + below(60);
      say("  is pulled at step " + std::to_string(n) + " of sending " + book->metadata.title);
      // The reader is unplugged afterwards, so this branch returns without the sends, the removal
      // and the eject below.
      at.pull_cable(n, [&] { features::send_books(at.devices, at.id, {book->id}, {}, {}, {}); });
      expect(std::ranges::includes(works_on(kind), before), "A pulled cable has removed a book", kind.name);
      return look_at_files(at);
    }
    if (below(6) == 0) add_all(at, kind);
    for (std::size_t i = below(3); i > 0; --i) send(at, kind);
    // Done before remove, which takes its file off the list and would hide an earlier loss of it.
    // It is done again after the eject, for what happens up to then.
    look_at_files(at);
    if (below(3) == 0) remove(at, kind);
    at.unplug();
    look_at_files(at);
  }

  void step() {
    Computer& at = below(2) ? desk : laptop;
    const Kind& kind = *readers[below(2)];
    // Of ten draws one imports, two edit, one puts a file on a reader, one syncs, two read, one
    // signs in, and the last two plug a reader in.
    switch (below(10)) {
      case 0: return import(at);
      case 1:
      case 2: return edit(at);
      case 3: return put(kind);
      case 4: return say(text_of(at) + "syncs"), at.sync();
      case 5:
      case 6: return read(kind);
      // Signs in first, so that the line names the new person.
      case 7: return at.sign_in(people[below(2)]), say(text_of(at) + "signs in");
      default: return use(at, kind);
    }
  }

  void rest() {
    say("rest");
    // Two rounds, because what the last computer brings in during the first round reaches the
    // others only in the second. A round plugs in each reader once for each person at each
    // computer, eight times in all.
    for (int again = 0; again < 2; ++again)
      for (const char* who : people)
        for (Computer* at : {&desk, &laptop}) {
          at->sign_in(who), at->sync();
          for (const Kind* kind : readers) plug(*at, *kind), at->chores(), at->unplug(), at->sync(), look_at_files(*at);
        }
    for (const char* who : people) {
      // After the last round the desk alone is enough to look at both libraries, once it has
      // synced as each person.
      desk.sign_in(who), desk.sync();
      look_at_library(who);
      note_library(desk);
    }
  }

  void look_at_library(const Text& who) {
    // A multiset, so that a second copy of a work is counted.
    std::multiset<Text> books;
    for (const auto& book : desk.cache().list_books()) {
      const Text mark = mark_of(book.metadata);
      if (mark.empty()) continue;
      books.insert(mark);
      for (const auto& place : features::book_reading(desk.account(), book.id).sources)
        expect(std::abs(place.percent - percent_of(mark)) < 1.5, "Progress stands with another book",
               who + ", " + book.metadata.title + ", " + std::to_string(place.percent));
    }
    // A reader that gives no books adds the empty mark, so nothing is missed because of it.
    // `marked` joins the reader's name, the mark and the book's title, to ask later whether a
    // highlight's own file is still there.
    Works on_readers, marked;  // with the titles that their marks have
    for (const Kind* kind : readers)
      for (const auto& [_, book] : books_on(*kind))
        on_readers.insert(kind->gives_books ? mark_of(book) : ""),
            marked.insert(kind->name + mark_of(book) + book.title);

    for (std::size_t work = 0; work < std::size(works); ++work) {
      const Text mark = mark_of(work), where = who + ", " + works[work].title + " by " + works[work].author;
      const std::size_t count = books.count(mark);
      // Holds for all works, with or without an ISBN: what the library is known to have had, and
      // nobody deleted, must still be there.
      expect(count || !owed[who].contains(mark), "A book is gone", where);
      if (!works[work].has_isbn) continue;  // others may be taken for another copy, or for none
      // Even a file that no step has imported must have reached the library by now if it lies on a
      // reader that gives books, unless this person deleted the work.
      expect(count || deleted[who].contains(mark) || !on_readers.contains(mark), "A book is missing", where);
      expect(!count || !deleted[who].contains(mark), "A deleted book has come back", where);
      expect(count < 2, "A book is there twice", where);
    }
    for (const model::Highlight& mark : desk.cache().list_highlights({})) {
      // The marks made here have two characters; other highlights would make no sense to work_of.
      if (mark.text.size() != 2) continue;
      const Text where = who + ", " + mark.text + ", " + mark.source_title.value_or("") + ", " + mark.source_key;
      // With a book, the highlight must carry that book's mark or a translation's. Without a book
      // id it is a fault only if it is not hidden at its source, the work has an ISBN and is in
      // the library, and the reader it came from still has that work under the title the highlight
      // names. An id that finds no book is passed over.
      if (const auto book = desk.cache().book(mark.book_id.value_or(Id())))
        expect(mark_of(book->metadata) == mark.text || is_translation(mark_of(book->metadata), mark.text),
               "A highlight stands with another book", where + ", with " + book->metadata.title);
      else if (!mark.book_id && !mark.hidden_at_source && works[work_of(mark.text)].has_isbn &&
               books.contains(mark.text))
        expect(
            !marked.contains(readers[mark.source == "kobo" ? 0 : 1]->name + mark.text + mark.source_title.value_or("")),
            "A highlight stands without its book", where);
    }
  }

  static constexpr const char* people[] = {"ann", "ben"};
  const unsigned seed;
  support::TestLoop loop;
  support::ManualClock clock;
  // Declared before the service and the computers, which keep their files in it, so it outlives
  // them.
  support::Folder folder;
  local::LocalService service{folder / "service", clock};
  Computer desk{loop, clock, service, folder / "desk", folder / "readers"},
      laptop{loop, clock, service, folder / "laptop", folder / "readers"};
  // `owed` holds the marks that must be found at rest, `deleted` those that must stay away, and
  // `ever_in` the hashes of files.
  std::map<Text, Works> deleted, owed, ever_in;  // by person: works, and the hashes of files
  std::map<fs::path, Text> foreign;              // what this program has not put on a reader, with its hashes
  // Declared before `first_work` and `readers`, which are drawn from it in that order. Another
  // order would give each seed a different game.
  std::mt19937 random{seed};
  const std::size_t first_work = below(std::size(works));
  const Kind* const readers[2] = {&kinds[below(3)], &kinds[3 + below(2)]};
  int renamed = 0;
};

// A fault without a colon is its own kind, since substr then takes all of it.
Text kind_of(const Text& fault) { return fault.substr(0, fault.find(':')); }

TEST(Household, KeepsEachBookWithAllThatWasReadInIt) {
  const char* const wanted = std::getenv("QVL_GAMES");
  const char* const only = std::getenv("QVL_STEPS");
  for (unsigned game = 0, games = wanted ? std::atoi(wanted) : 1; game < games; ++game) {
    const unsigned seed = support::seed() + game;
    const auto play = [&](const std::vector<unsigned>& steps) -> Outcome {
      // Every try gets a fresh household with the same seed. Returning it as an Outcome copies
      // just the faults, the story and the count of steps.
      Household household(seed);
      household.play(steps);
      return household;
    };
    // Steps 0 to 37 hold two rests, at 12 and 25, before the closing one. The 12 steps of a plain
    // run hold none, so such a game rests only at its end.
    constexpr std::size_t lengths[] = {38, 38, 77, 155, 311};  // a rest is each thirteenth
    std::vector<unsigned> steps(wanted ? lengths[game % std::size(lengths)] : 12);
    std::iota(steps.begin(), steps.end(), 0);
    if (only) {
      std::istringstream in(only);
      steps.assign(std::istream_iterator<unsigned>(in), {});
    }
    Outcome seen = play(steps);
    if (seen.faults.empty()) continue;
    // The steps after the fault were not played and can go straight away.
    steps.resize(seen.played);
    // Leaves out runs of steps, first half of them and then ever shorter runs down to single
    // steps: for 12 steps the runs are 6, 3 and 1 long. Steps given by QVL_STEPS are played as
    // they are.
    for (std::size_t part = only ? 0 : (steps.size() + 1) / 2; part > 0; part /= 2)
      for (std::size_t at = 0; at + part <= steps.size();) {
        std::vector<unsigned> fewer = steps;
        fewer.erase(fewer.begin() + at, fewer.begin() + at + part);
        Outcome tried = play(fewer);
        // The shorter game counts only if it shows the same kind of fault, or the search could
        // drift to another one. If it does, `at` stays where it is, as the steps behind the gap
        // have moved up; if not, that run is kept and skipped.
        if (std::ranges::find(tried.faults, kind_of(*seen.faults.begin()), kind_of) == tried.faults.end())
          at += part;
        else
          steps = std::move(fewer), seen = std::move(tried);
      }
    std::ostringstream text;
    for (const Text& fault : seen.faults) text << fault << "\n";
    // The printed seed already includes the number of the game, so it plays the same game again as
    // the first of a new run.
    text << seen.said << "QVL_SEED=" << seed << " QVL_STEPS=\"";
    for (const unsigned step : steps) text << step << " ";
    ADD_FAILURE() << text.str() << "\"";
  }
}

}  // namespace
