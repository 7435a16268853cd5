/*
 * Drives a whole device through a reader that is a folder: it is plugged in, listed, sent books,
 * edited and ejected. Edits go to a queue that outlives the device object, reach the database at
 * the eject and are then acknowledged. Book files are written at once, except updates that may
 * wait for settle(). Dropping the device without an eject stands for a pulled cable, after which
 * after_eject() plays what the reader does with its files. The database is then read directly or
 * through a new device.
 */
#include "core/kobo/device.h"

#include <thread>

#include "core/base/workers.h"
#include "core/convert/kepub.h"
#include "core/formats/book_file.h"
#include "core/kobo/book_file.h"
#include "local/readers/readers.h"
#include "tests/core/kobo/kobo.h"

namespace kobo {
namespace {

namespace fs = std::filesystem;
using devices::FileStep;
using model::BookFormat, model::DeviceBook, model::DeviceBookState, model::DeviceMode, model::ReadStatus;
using Texts = std::vector<std::string>;

// Stands in for the stored queue and ignores the reader's key. take_for() hands out copies and
// removes nothing, so an entry is offered again at the next connection until ack() takes it away.
struct StoredOps final : devices::PendingDeviceOps {
  core::Id enqueue(const std::string&, const std::string& key, const model::PendingOp& op) override {
    return entries.emplace_back(core::Id::random(), key, op).op_id;
  }
  std::vector<devices::PendingEntry> take_for(const std::string&) override { return entries; }
  void ack(const std::string&, std::span<const core::Id> ids) override {
    // The failure comes before anything is erased, so the entries are still there for a later try.
    if (is_broken) throw core::Failure(core::ErrorCategory::internal, "disk full");
    std::erase_if(entries, [&](const auto& entry) { return std::ranges::count(ids, entry.op_id) > 0; });
  }

  std::vector<devices::PendingEntry> entries;
  bool is_broken = false;
};

// device is declared last and so destroyed first, while the queue, the readers and the workers it
// uses are still there.
class Kobo : public testing::Test, public KoboFiles {
 protected:
  Kobo() { core::write_file(folder / "reader/serial", "N1"); }

  // Whatever was plugged in before is pulled out.
  void plug() {
    // The old device must be closed before the folder is plugged in again. This is no eject, so
    // edits that were not yet written stay in the queue.
    device.reset();
    key = readers.plug(kind, folder / "reader");
    auto opening = readers.opening(key, {workers, clock, {}, folder / "scratch", folder / "backups", &stored});
    opening.volumes[0].writable = is_writable;
    // The hook is looked up at each step, so a test can set or clear it while the device is open.
    opening.on_file_step = [this](FileStep step, std::string_view path) { return hook ? hook(step, path) : 0; };
    device = open(opening, {});
  }
  void eject() {
    // The device decides when to unmount: it calls the lambda after its own write-back, and an
    // exception from either comes out here.
    device->eject([&] { readers.eject(readers.volumes_of(key), {}); }, {});
  }
  // Unlike plug() alone, this gives the device its chance to write and the reader its chance to
  // take in new files.
  void reconnect() { eject(), plug(); }

  std::vector<DeviceBook> books() { return device->list_books({}, {}, {}); }
  DeviceBook book(const std::string& content_id) {
    // The list is read anew on each call, so the book shows the state after the test's last step.
    // A missing one throws, which keeps the tests free of checks for it.
    for (const DeviceBook& book : books())
      if (book.device_key == content_id) return book;
    throw std::runtime_error("not listed: " + content_id);
  }
  void mark(const std::string& content_id, ReadStatus status) {
    device->set_reading_state({.device_key = content_id}, {status}, {});
  }

  // The hash has to belong to the source, so tests that exchange the bytes exchange blake3 with
  // them. The apostrophe in the author shows up as an underscore in paths.
  static devices::SendRequest request(const std::string& title, const std::string& text = "Once.") {
    const std::string bytes = local::sample::epub(title, "Ada O'Neil", {{"One", {text}}});
    return {.format = BookFormat::epub,
            .metadata = {title, {{"Ada O'Neil"}}},
            .source = devices::bytes_source(bytes),
            .blake3 = core::blake3(bytes),
            .cover = formats::extract_cover(bytes).value().bytes};
  }
  model::SentBook send(devices::SendRequest request) { return device->send_book(std::move(request), {}, {}); }

  // The library id makes two of these versions of one book even though their titles differ. The
  // title is also in the text, so a new title means new contents.
  static devices::SendRequest tides(const std::string& title) {
    auto book = request(title, "Once, in " + title);
    book.library_book_id = "tides";
    book.cover.reset();
    return book;
  }
  // may_wait lets the device hold the new edition of a book back until settle() instead of
  // exchanging it at once.
  static devices::SendRequest edition(int book, const std::string& text) {
    auto made = request("Volume " + std::to_string(book), text);
    made.library_book_id = std::to_string(book), made.may_wait = true;
    return made;
  }
  DeviceBook sent_and_read() {
    plug();
    const std::string key = send(tides("Tides")).device_key;
    reconnect();
    // The three marks are moved to this book. The device opened its copy of the database before
    // this change, so tests call plug() again before they rely on the place and the marks.
    change(
        "UPDATE Bookmark SET VolumeID = '" + key +
        "'; UPDATE content SET ReadStatus = 1, ___PercentRead = 61, DateLastRead = '2026-03-14' WHERE ContentID = '" +
        key + "'");
    return book(key);
  }

  local::ReaderKind kind = local::kobo_reader();
  bool is_writable = true;
  devices::StepHook hook;
  StoredOps stored;
  local::Readers readers;
  core::Workers workers;
  std::string key;
  std::unique_ptr<devices::Device> device;
};

TEST_F(Kobo, TellsItsBooksShelvesAndHighlights) {
  plug();
  EXPECT_EQ(device->info().display_name, "Kobo Libra 2");
  EXPECT_EQ(book(half_read).metadata,
            (model::BookMetadata{.title = "The Salt Ledger", .authors = {{"Marit Oyelaran"}}, .language = "en"}));
  EXPECT_EQ(book(half_read).format, BookFormat::kepub);
  EXPECT_EQ(device->reading_states({}),
            (std::vector<model::DeviceReadingState>{{{ReadStatus::reading, 52, "2026-03-14T21:05:11Z"}, half_read},
                                                    {{ReadStatus::unread, 0}, unread}}));
  EXPECT_EQ(device->collections({}), (std::vector<model::DeviceCollection>{{"Bedside", {half_read}}}));
  Texts chapters;
  for (const auto& mark : device->annotations({}, {})) chapters.push_back(mark.chapter.value_or("none"));
  EXPECT_EQ(chapters, (Texts{"Low Water", "The Weighing House", "The Weighing House"}));
  EXPECT_EQ(device->annotations({}, {})[0].created, "2026-03-12T22:10:04Z");
  EXPECT_TRUE(device->annotations(book(unread), {}).empty());

  const std::string before = bytes();
  eject();
  // Without edits an eject may not change a byte of the database.
  EXPECT_TRUE(bytes() == before);
  device.reset();
  // The working copy is removed when the device closes, not at the eject.
  EXPECT_TRUE(files_in(folder / "scratch").empty());
}

TEST_F(Kobo, AMarkTellsWhichBookItWasInUntilTheEjectRemovesBoth) {
  plug();
  device->delete_book(book(half_read), {});
  // The file is gone by now but the rows are not, so the title can still be found for the marks.
  for (const auto& mark : device->annotations({}, {})) EXPECT_EQ(mark.title, "The Salt Ledger");
  EXPECT_EQ(device->annotations({}, {}).size(), 3u);
}

TEST_F(Kobo, ListsFilesAndRowsOfMainMemoryAndCardTogether) {
  // The second volume is the card, whose books have addresses under /mnt/sd where those of main
  // memory have /mnt/onboard.
  kind.volumes.push_back({"card", "SD"});
  fs::create_directories(folder / "reader/card/koboExtStorage/kepub");
  core::write_file(folder / "reader/card/koboExtStorage/kepub/on-card", "abc");
  core::write_file(folder / "reader/card/New.cbr", "x");
  fs::create_directories(root / ".kobo/kepub");
  core::write_file(root / ".kobo/kepub/bought", "ab");
  core::write_file(folder / "reader/outside.epub", "x");
  // Rows and files meet in each combination: a row with its file, a file without a row, a row
  // without a file. The guide and outside.epub have both and still are not listed, one for lying
  // in a folder of the system, the other because its path climbs out of the volume with "..".
  change(R"(
    DELETE FROM content;
    INSERT INTO content(ContentID, ContentType, ExternalId, Accessibility, ___ExpirationStatus) VALUES
      ('bought', 6, '', 1, 0), ('audiobook', 6, '', 1, 0), ('on-card', 6, 'x', 1, 0),
      ('file:///mnt/sd/Gone.pdf', 6, NULL, -1, 0),
      ('expired', 6, NULL, 1, 3), ('preview', 6, NULL, 6, 0), ('/mnt/onboard/Bare.epub', 6, NULL, -1, 0),
      ('file:///usr/local/Kobo/help/a.html', 6, NULL, -1, 0),
      ('file:///mnt/onboard/.kobo/guide/userguide.pdf', 6, NULL, -1, 0),
      ('file:///mnt/onboard/../outside.epub', 6, NULL, -1, 0);
    UPDATE content SET Attribution = 'A &  & B', Series = 'S', SeriesNumber = '#2.5', ReadStatus = 2)");
  fs::remove_all(root / "Tobias Wrenfield");
  fs::create_directory(root / ".kobo/guide");
  core::write_file(root / ".kobo/guide/userguide.pdf", "x");
  plug();

  using Seen = std::tuple<std::string, DeviceBookState, bool, std::uint64_t>;
  std::vector<Seen> seen;
  for (const DeviceBook& book : books())
    seen.emplace_back(book.device_key, book.state, book.storage != model::StorageId::main, book.size);
  // A file without a row is unindexed, a row with a missing file is missing with size 0. The
  // audiobook has a row and no file in the kepub folder, and is left out instead of being called
  // missing.
  EXPECT_EQ(seen, (std::vector<Seen>{
                      {half_read, DeviceBookState::unindexed, false, fs::file_size(root / book(half_read).path)},
                      {"bought", DeviceBookState::present, false, 2},
                      {"file:///mnt/sd/New.cbr", DeviceBookState::unindexed, true, 1},
                      {"file:///mnt/sd/Gone.pdf", DeviceBookState::missing, true, 0},
                      {"on-card", DeviceBookState::present, true, 3}}));
  const DeviceBook bought = book("bought");
  // The empty name between the two ampersands is dropped, and "#2.5" is read as 2.5.
  EXPECT_EQ(bought.metadata, (model::BookMetadata{.authors = {{"A"}, {"B"}}, .series = {{"S", 2.5}}}));
  // The rows hold no percentage, so a finished book is given as 100.
  EXPECT_EQ(bought.reading->percent, 100);
  // A bought book cannot be deleted here, though its file is there.
  EXPECT_EQ(error_of([&] { device->delete_book(bought, {}); }), "operation not supported by this device");

  // There is no file to delete, so the book leaves with its row, which waits for the eject.
  device->delete_book(book("file:///mnt/sd/Gone.pdf"), {});
  reconnect();
  EXPECT_EQ(select("SELECT count(*) FROM content WHERE ContentID LIKE '%Gone%'"), "0;");
}

TEST_F(Kobo, ABookGoesAsKepubWithCoversAndLeavesWithAllOfThem) {
  plug();
  const auto sent = send(request("Über 100%!"));
  // The percent sign, the exclamation mark and the apostrophe each become one underscore.
  EXPECT_EQ(sent.path, "Quarrendel/O_Neil, Ada/Über 100__ - Ada O_Neil.kepub.epub");
  EXPECT_EQ(book(sent.device_key).state, DeviceBookState::unindexed);
  // The file is found again although the reader has not indexed it yet.
  EXPECT_TRUE(send(request("Über 100%!")).already_present);

  reconnect();
  EXPECT_EQ(book(sent.device_key).metadata.title, "Über 100%!");
  const Texts covers = files_in(root / ".kobo-images");
  ASSERT_EQ(covers.size(), 3u);
  // The reader looks for a cover under the ImageId of its own row, so the name that was chosen
  // before that row existed must be the same.
  EXPECT_EQ(fs::path(covers[0]).filename().string() + ";",
            select("SELECT ImageId || ' - N3_FULL.parsed' FROM content WHERE Title LIKE '%100%'"));

  send(request("Über 100%!", "Twice upon a time, in a longer edition."));
  reconnect();
  // The new edition takes the path of the old one, and the size in its row must follow the file.
  EXPECT_EQ(select("SELECT ___FileSize FROM content WHERE Title LIKE '%100%'"),
            std::to_string(fs::file_size(root / sent.path)) + ";");

  device->delete_book(book(sent.device_key), {});
  device->delete_book(book(half_read), {});
  EXPECT_EQ(books().size(), 1u);
  // Not even the folders that held the covers stay behind.
  EXPECT_TRUE(fs::is_empty(root / ".kobo-images"));
  eject();
  // UNION ALL would also show a mark whose book is gone. The unread book is the one thing left.
  EXPECT_EQ(select("SELECT ContentID FROM content UNION ALL SELECT VolumeID FROM Bookmark"), unread + ";");
}

TEST_F(Kobo, AnUpdatedBookKeepsItsPlaceAndMarksWhereverTheCableIsPulled) {
  sent_and_read();
  device.reset();
  const fs::path reader = folder / "reader", kept = folder / "kept";
  // Each round starts from this copy, since an interrupted update leaves the reader changed.
  fs::copy(reader, kept, fs::copy_options::recursive);

  std::set<std::string> titles;
  int between = 0;  // the two files take their names one after the other
  bool is_done = false;
  for (int pulled = 1; !is_done; ++pulled) {
    SCOPED_TRACE(pulled);
    fs::remove_all(reader);
    fs::copy(kept, reader, fs::copy_options::recursive);
    plug();
    bool is_between = false;
    int steps = 0;
    hook = [&](FileStep step, std::string_view path) {
      // Steps that come before create in the enumeration are not counted, so the rounds go through
      // the steps from create on. After the pull each further step fails, the uncounted ones too.
      steps += step >= FileStep::create;
      if (steps >= pulled) return ENODEV;
      // The database takes its name first and the book's file after it. The flag is thus set from
      // the first rename until the second.
      if (step == FileStep::rename) is_between = path.ends_with("KoboReader.sqlite");
      return 0;
    };
    const std::string failure = error_of([&] { send(tides("Tides and Currents")); });
    is_done = steps < pulled;
    device.reset();
    hook = {};
    kind.after_eject(reader);
    between += is_between;
    // Pulled right here the database is new and the book is old, so the checks below are left out.
    // The count at the end holds this to one single step.
    if (is_between) continue;
    EXPECT_TRUE(!is_done || failure == "none") << failure;
    EXPECT_EQ(select("SELECT ReadStatus, ___PercentRead FROM content WHERE Title LIKE 'Tides%'", 2), "1|61;");
    EXPECT_EQ(select("SELECT count(*) FROM Bookmark"), "3;");
    titles.insert(select("SELECT Title FROM content WHERE Title LIKE 'Tides%'"));
  }
  // Both titles must turn up, or the rounds did not reach the exchange from both sides.
  EXPECT_EQ(titles, (std::set<std::string>{"Tides;", "Tides and Currents;"}));
  EXPECT_EQ(between, 1);
}

TEST_F(Kobo, AlsoABookThatWasNeverDatedKeepsItsMarks) {
  sent_and_read();
  // A missing date must not be taken for a book that was not read, because its marks would go with
  // the update.
  change("UPDATE content SET DateLastRead = NULL");
  plug();
  send(tides("Tides and Currents"));
  device.reset();  // the cable is pulled
  kind.after_eject(folder / "reader");
  EXPECT_EQ(select("SELECT count(*) FROM Bookmark"), "3;");
}

TEST_F(Kobo, AnEditionWithOtherChaptersIsLookedIntoAnew) {
  const auto edition = [](const std::string& text, std::vector<std::string> chapters) {
    auto book = tides("Tides");
    std::vector<local::sample::Chapter> all;
    for (const std::string& title : chapters) all.push_back({title, {text}});
    const std::string bytes = local::sample::epub("Tides", "Ada O'Neil", all);
    book.source = devices::bytes_source(bytes), book.blake3 = core::blake3(bytes);
    return book;
  };
  // Chapters have rows too and carry the BookID of their book, so a NULL there picks the book
  // itself.
  const std::string place = "SELECT ___PercentRead FROM content WHERE Title = 'Tides' AND BookID IS NULL";
  sent_and_read();
  plug();
  send(edition("In a longer edition.", {"One"}));
  reconnect();
  // Longer text in the same chapter leaves the list of chapters as it was, so the place stays.
  EXPECT_EQ(select(place), "61;");
  send(edition("Once.", {"One", "Two"}));
  // The file it replaces already has both chapters, but the reader's rows still describe the one
  // with a single chapter. Comparing the two files alone would keep the old rows and the 61.
  send(edition("In a longer edition.", {"One", "Two"}));  // into which it has not looked yet, either
  reconnect();
  EXPECT_EQ(select(place), "0;");
}

TEST_F(Kobo, ABookThatWasSentWithoutAFrontPageKeepsItsChaptersAndItsPlace) {
  const auto story = [](const std::string& title, const std::string& id) {
    auto book = request(title, "Once.");
    book.library_book_id = id;
    return book;
  };
  const auto pages_of = [&](const std::string& path) { return chapters(core::read_file(root / path, 1 << 20)).size(); };
  plug();
  auto old = story("Tides", "tides");
  // Converted beforehand and sent as a kepub, the book goes as it is and gets no front page.
  const std::string kepub = convert::to_kepub(devices::read_all(*old.source, {}), {}, {}).bytes;
  old.source = devices::bytes_source(kepub), old.blake3 = core::blake3(kepub), old.format = BookFormat::kepub;
  const model::SentBook sent = send(old);
  const std::size_t pages = pages_of(sent.path);
  reconnect();
  // The same book as an epub counts as present, though a new conversion would give it a front
  // page.
  EXPECT_TRUE(send(story("Tides", "tides")).already_present);
  change("UPDATE content SET ___PercentRead = 61, DateLastRead = '2026-03-14' WHERE Title = 'Tides'");
  plug();
  EXPECT_EQ(send(story("Tides and Currents", "tides")).path, sent.path);
  // A front page added now would shift the chapters and cost the reader the place, so the update
  // goes without one.
  EXPECT_EQ(pages_of(sent.path), pages);
  reconnect();
  EXPECT_EQ(book(sent.device_key).reading->percent, 61);
  // Under another library id it is a new book with no place to lose, and it gets its front page:
  // one page more.
  EXPECT_EQ(pages_of(send(story("Tides", "another")).path), pages + 1);
}

TEST_F(Kobo, ABookKeepsItsPlaceAlsoWhenItGetsTheTitleThatItsFirstPageHas) {
  const auto story = [](const std::string& title) {
    // With the title draft_3 the first page is plain text and a front page is added. Once the
    // title is the same as that text, the page alone would pass for a title page. The update must
    // still keep the front page, or the chapters would change and the place would be lost.
    auto book = request(title, "The Salt Road");
    book.library_book_id = "road";
    return book;
  };
  plug();
  const model::SentBook sent = send(story("draft_3"));
  EXPECT_TRUE(chapters(core::read_file(root / sent.path, 1 << 20))[0].ends_with("front-page.xhtml"));
  reconnect();
  change("UPDATE content SET ___PercentRead = 61, DateLastRead = '2026-03-14' WHERE Title = 'draft_3'");
  plug();
  send(story("The Salt Road"));
  reconnect();
  EXPECT_EQ(book(sent.device_key).metadata.title, "The Salt Road");
  EXPECT_EQ(book(sent.device_key).reading->percent, 61);
}

TEST_F(Kobo, OfSeveralUpdatedBooksTheDatabaseIsWrittenOnceAndNoneLosesItsPlace) {
  plug();
  for (int book = 0; book < 3; ++book) send(edition(book, "Once."));
  reconnect();
  change("UPDATE content SET ReadStatus = 1, ___PercentRead = 61, DateLastRead = '2026-03-14' WHERE Title LIKE 'Vol%'");
  const std::string places = "SELECT ___PercentRead FROM content WHERE Title LIKE 'Volume%'";

  // Unsettled comes first because it leaves the old editions on the reader, which the second round
  // needs to start from.
  for (const bool is_settled : {false, true}) {
    plug();
    int written = 0;
    hook = [&](FileStep step, std::string_view path) {
      // Counts the moments when the database takes its name; the comma makes the hook return 0, so
      // the step goes on.
      return written += step == FileStep::rename && path.ends_with("KoboReader.sqlite"), 0;
    };
    for (int book = 0; book < 3; ++book) EXPECT_TRUE(send(edition(book, "Once, in a longer edition.")).is_coming);
    EXPECT_EQ(written, 0);
    if (is_settled) device->settle({});
    // Three books wait and settle() brings them in with one exchange of the database.
    EXPECT_EQ(written, is_settled ? 1 : 0);
    device.reset();  // the cable is pulled
    hook = {};
    kind.after_eject(folder / "reader");
    EXPECT_EQ(select(places), "61;61;61;");
    plug();
    for (int book = 0; book < 3; ++book) {
      // Before settling the old edition is the one on the reader, afterwards the new one. In both
      // rounds the place is still 61.
      const auto again = send(edition(book, is_settled ? "Once, in a longer edition." : "Once."));
      EXPECT_TRUE(again.already_present);
    }
  }
}

TEST_F(Kobo, SeveralUpdatedBooksStayOursWhereverTheCableIsPulledWhileTheyAppear) {
  plug();
  for (int book = 0; book < 3; ++book) send(edition(book, "Once."));
  reconnect();
  change("UPDATE content SET ReadStatus = 1, ___PercentRead = 61, DateLastRead = '2026-03-14' WHERE Title LIKE 'Vol%'");
  const fs::path reader = folder / "reader", kept = folder / "kept";
  device.reset();
  fs::copy(reader, kept, fs::copy_options::recursive);

  bool is_done = false;
  for (int pulled = 1; !is_done; ++pulled) {
    SCOPED_TRACE(pulled);
    fs::remove_all(reader);
    fs::copy(kept, reader, fs::copy_options::recursive);
    plug();
    // The books are sent before the hook is set, so the steps that are counted are those of
    // settle().
    for (int book = 0; book < 3; ++book) send(edition(book, "Once, in a longer edition."));
    int steps = 0;
    hook = [&](FileStep step, std::string_view) { return (steps += step >= FileStep::create) >= pulled ? ENODEV : 0; };
    devices::attempt([&] { device->settle({}); });
    is_done = steps < pulled;
    device.reset();
    hook = {};
    plug();
    // Wherever the exchange was cut off, each file must still be known by its library id, or the
    // library would take it for a stranger.
    EXPECT_EQ(std::ranges::count_if(books(), [](const DeviceBook& one) { return one.library_book_id.has_value(); }), 3);
  }
}

TEST_F(Kobo, BooksThatWaitForTheirNamesDoNotTakeThoseOfOthers) {
  const DeviceBook read = sent_and_read();
  // The row still holds this path though the file is gone, so the name looks free on the disk.
  fs::remove(root / read.path);  // by hand, and the reader has not seen it yet
  plug();
  std::set<std::string> paths;
  for (const char* edition : {"one", "another"}) {
    auto book = request("Tides", edition);
    book.library_book_id = edition, book.may_wait = true;
    paths.insert(send(book).path);
  }
  device->settle({});
  // The second book must see that the first has claimed its name, even if no file is there under
  // it yet.
  EXPECT_EQ(paths.size(), 2u);
  for (const std::string& path : paths) EXPECT_TRUE(fs::exists(root / path)) << path;
}

TEST_F(Kobo, ABookIsNotThereAlreadyWhereAnotherIsAboutToTakeItsPlace) {
  const DeviceBook read = sent_and_read();
  plug();
  // edited waits to replace the file that is there now, while copy has the contents of that very
  // file under another id.
  auto edited = tides("Tides and Currents"), copy = tides("Tides");  // of one file, which the library has twice
  edited.may_wait = copy.may_wait = true, copy.library_book_id = "copy";
  EXPECT_TRUE(send(edited).is_coming);
  const model::SentBook sent = send(copy);
  // The file it equals is about to disappear. Calling it present would leave the library without
  // this book on the reader, so it gets a path of its own.
  EXPECT_FALSE(sent.already_present);
  device->settle({});
  EXPECT_NE(sent.path, read.path);
  EXPECT_TRUE(fs::exists(root / sent.path));
}

TEST_F(Kobo, ABookThatWaitedInVainIsToldWhenTheReaderSettles) {
  sent_and_read();
  plug();
  auto longer = request("Tides", "Once, in a longer edition.");
  longer.library_book_id = "tides", longer.may_wait = true;
  EXPECT_TRUE(send(longer).is_coming);
  // The reader's database now differs from the one the device copied, and a changed one is not
  // overwritten.
  change("UPDATE content SET ___PercentRead = 62");  // so nothing can be written back
  longer = request("Tides", "Once, in the longest edition.");
  longer.library_book_id = "tides";
  // This edition may not wait, so its failure is told at once.
  EXPECT_THROW(send(longer), devices::DeviceError);
  // The edition that was waiting had been promised with is_coming, so its failure is told here,
  // and told once: the next call has nothing left to report.
  EXPECT_THROW(device->settle({}), devices::DeviceError);
  EXPECT_NO_THROW(device->settle({}));
}

TEST_F(Kobo, ABookThatWasReadStaysAsItIsWhereTheDatabaseCannotFollowIt) {
  const DeviceBook read = sent_and_read();
  // One database has a version that is not written to, the other is cut off after 9000 bytes.
  // Neither can be changed along with the book.
  const std::function<void()> spoils[] = {[&] { change("UPDATE DbVersion SET version = 223"); },
                                          [&] { core::write_file(database, bytes().substr(0, 9000)); }};
  for (const auto& spoil : spoils) {
    spoil();
    plug();
    // A new file without its rows would make the reader start the book afresh, so the send is
    // refused and the old file keeps its size.
    EXPECT_TRUE(error_of([&] { send(tides("Tides and Currents")); }).contains("would lose your place"));
    EXPECT_EQ(fs::file_size(root / read.path), read.size);
  }
  device->delete_book(read, {});
  // Once the book is deleted there is no place to lose, and the same send goes through.
  EXPECT_EQ(error_of([&] { send(tides("Tides")); }), "none");
}

TEST_F(Kobo, AnotherFileUnderAnOldNameIsAnotherBook) {
  const std::string download = "file:///mnt/onboard/download.epub";
  core::write_file(root / "download.epub", local::sample::epub("Emma", "Ada", {{"One", {"Once."}}}));
  plug();
  // The reconnect lets the reader index the file, so that there is a row for Emma.
  reconnect();
  change("UPDATE content SET ReadStatus = 2 WHERE Title = 'Emma'; UPDATE Bookmark SET VolumeID = '" + download + "'");
  core::write_file(root / "download.epub", local::sample::epub("Persuasion", "Ada", {{"One", {"Once more."}}}));
  plug();
  // The row still tells of Emma, so the title is taken from the file's name until the reader has
  // looked into the new file.
  EXPECT_EQ(book(download).metadata.title, "download");
  // The finished state belongs to Emma and is not given to the new file; the two other books are
  // left.
  EXPECT_EQ(device->reading_states({}).size(), 2u);
  for (const auto& mark : device->annotations({}, {}))
    EXPECT_EQ(mark.title.value_or(mark.device_key.value_or("")), "Emma");
  reconnect();
  EXPECT_EQ(book(download).metadata.title, "Persuasion");
}

TEST_F(Kobo, NeitherASubjectNorAGreekQuestionMarkSpoilsAName) {
  plug();
  // This sign looks like a semicolon and is equivalent to one in Unicode, so it is replaced in a
  // file name like other special signs.
  auto greek = request("Τι\u037E");
  // Read as a folder, a subject with a leading slash would lead out of the author's folder.
  greek.metadata.subjects = {"/Elsewhere"};
  EXPECT_EQ(send(greek).path, "Quarrendel/O_Neil, Ada/Τι_ - Ada O_Neil.kepub.epub");
}

TEST_F(Kobo, AValueOfAnotherTypeKeepsNothingOut) {
  change("UPDATE content SET ___PercentRead = 51.7 WHERE ReadStatus = 1");  // as other programs write it
  plug();
  // The fraction is cut off, not rounded: 51.7 gives 51.
  EXPECT_EQ(book(half_read).reading->percent, 51);
  const std::size_t all = books().size(), marks = device->annotations({}, {}).size();
  // SQLite keeps a text in an integer column if it is no number, and keeps a blob as it is. One
  // such value may cost its own field, but not the book or the list.
  change(
      "UPDATE content SET ReadStatus = 'finished'; UPDATE Bookmark SET Text = x'54657874', DateCreated = x'3230' WHERE "
      "BookmarkID = (SELECT min(BookmarkID) FROM Bookmark)");
  plug();
  EXPECT_EQ(books().size(), all);
  const auto odd = device->annotations({}, {});
  EXPECT_EQ(odd.size(), marks);
  // The mark with the blob is still listed, and its bytes are read as text.
  EXPECT_EQ(std::ranges::count(odd, "Text", &model::DeviceAnnotation::text), 1);
}

TEST_F(Kobo, TheRowOfABookThatWasNotDownloadedMakesWayForItsFile) {
  // The address in this row is the path that the send below will choose. If the row stayed, the
  // reader would go on taking the book for one that was not downloaded.
  change(
      "INSERT INTO content(ContentID, ContentType, IsDownloaded) VALUES "
      "('file:///mnt/onboard/Quarrendel/O_Neil, Ada/Tides - Ada O_Neil.kepub.epub', 6, 'false')");
  plug();
  const auto sent = send(request("Tides"));
  reconnect();
  EXPECT_EQ(book(sent.device_key).state, DeviceBookState::present);
}

TEST_F(Kobo, WhatCannotBeConvertedOrDrawnIsSentAllTheSame) {
  plug();
  auto odd = request("Odd");
  odd.source = devices::bytes_source("no archive");
  odd.blake3 = core::blake3("no archive");
  odd.cover = "no picture";
  // A book that cannot be converted goes byte for byte as it came, and the cover that is no
  // picture is left out.
  EXPECT_EQ(core::read_file(root / send(odd).path, 100), "no archive");

  // Covers are an extra: if they can be neither written nor removed, the sending and the deleting
  // of the book still succeed.
  hook = [](FileStep, std::string_view path) { return path.starts_with(".kobo-images") ? ENOSPC : 0; };
  device->delete_book(book(send(request("Bare")).device_key), {});
  odd.format = BookFormat::cbr;
  // A format the reader does not take is refused before its contents matter.
  EXPECT_EQ(error_of([&] { send(odd); }), "format Cbr not accepted by this device");
}

TEST_F(Kobo, ATolinoGetsPlainEpubsAndOneCover) {
  // This version line alone turns the same folder into a tolino.
  core::write_file(root / ".kobo/version", "N1,4,5.2.1,4,4,000691");
  plug();
  EXPECT_EQ(device->info().vendor, model::Vendor::tolino);
  EXPECT_TRUE(send(request("Tides")).path.ends_with("Neil.epub"));
  EXPECT_EQ(files_in(root / ".kobo-images").size(), 1u);
  auto bare = request("Tides", "Again.");
  bare.cover.reset();
  // The new edition has no cover, so that of the old one must go instead of being shown for it.
  send(bare);
  EXPECT_TRUE(files_in(root / ".kobo-images").empty());
}

TEST_F(Kobo, EditsOutlastAPulledCableAndWaitForTheirRows) {
  plug();
  const std::string fresh = send(request("Tides")).device_key;
  mark(half_read, ReadStatus::finished);
  mark(fresh, ReadStatus::reading);
  device->apply_collection({"Sea", {half_read, unread}}, {});
  // A collection is given whole: the second call leaves unread in it and thereby takes half_read
  // out.
  device->apply_collection({"Sea", {unread}}, {});
  // An edit can also be in the queue from elsewhere and is then read at the next plug().
  stored.enqueue("", unread, model::SetSeries{"Hours", 2.1f});

  // No eject comes before this, so the edits reach the new device through the queue alone.
  plug();
  device->apply_collection({"Bedside", {fresh}}, {});
  reconnect();
  EXPECT_EQ(book(half_read).reading->status, ReadStatus::finished);
  // 2.1f widened to a double is 2.0999999, so the number has to be rounded on its way to the
  // database.
  EXPECT_EQ(book(unread).metadata.series, (model::Series{"Hours", 2.1}));
  EXPECT_EQ(device->collections({}), (std::vector<model::DeviceCollection>{{"Bedside", {fresh}}, {"Sea", {unread}}}));
  // The mark on the fresh book is left over, because the book had no row at the eject. Its shelf
  // needed none and is already written.
  EXPECT_EQ(stored.entries.size(), 1u);

  reconnect();
  // The reader made the row after the last eject, so the second one can write the mark.
  EXPECT_EQ(book(fresh).reading->status, ReadStatus::reading);
  EXPECT_TRUE(stored.entries.empty());
}

TEST_F(Kobo, AMarkGivesWayToNewerReadingAndLeavesWithItsBook) {
  plug();
  // The mark is dated a day before the last reading in the database, so it loses to it.
  device->set_reading_state({.device_key = half_read}, {ReadStatus::finished, 100, "2026-03-13T08:00:00Z"}, {});
  const std::string fresh = send(request("Tides")).device_key;
  mark(fresh, ReadStatus::finished);
  EXPECT_EQ(stored.entries.size(), 2u);
  device->delete_book(book(fresh), {});
  // Nobody needs the mark of a deleted book; without this it would wait for a row that does not
  // come.
  EXPECT_EQ(stored.entries.size(), 1u);

  plug();  // the cable was pulled, and the book was read after the mark
  reconnect();
  EXPECT_EQ(book(half_read).reading->status, ReadStatus::reading);
  // An edit that gave way is acknowledged too, or it would be tried again at each connection.
  EXPECT_TRUE(stored.entries.empty());
}

TEST_F(Kobo, AFullOneIsEjectedAtTheSecondTryAndGetsItsChangesOnceThereIsRoom) {
  plug();
  mark(half_read, ReadStatus::finished);
  // The new database is written under a part name first, so this fails the write-back before the
  // old one is touched.
  hook = [](FileStep step, std::string_view path) {
    return step == FileStep::create && path.contains(".kvzpart") ? ENOSPC : 0;
  };
  for (int connection = 0; connection < 2; ++connection) {
    // The first try tells of the missing room. The second goes through and leaves the change
    // queued, though it comes from a new device object. The second round shows that an eject that
    // went through starts this over.
    EXPECT_EQ(error_of([&] { eject(); }), "not enough free space");
    plug();
    eject();
    EXPECT_EQ(stored.entries.size(), 1u);
    plug();
  }
  hook = {};
  reconnect();
  EXPECT_EQ(book(half_read).reading->status, ReadStatus::finished);
  EXPECT_TRUE(stored.entries.empty());
}

TEST_F(Kobo, AFailedAcknowledgementIsRepeatedAtTheCloseAndFailsNoEject) {
  plug();
  mark(half_read, ReadStatus::finished);
  stored.is_broken = true;
  // The edit is already in the database, so a queue that fails must not keep the reader plugged
  // in.
  eject();
  stored.is_broken = false;
  // Closing repeats the acknowledgement; without it an edit that was already written would stay
  // queued.
  device.reset();
  EXPECT_TRUE(stored.entries.empty());
}

TEST_F(Kobo, AfterARefusedUnmountItStillListsAndTakesFurtherChanges) {
  plug();
  mark(half_read, ReadStatus::finished);
  readers.hold_busy(key, true);
  // The unmount is what fails here, after the write-back, and the device has to stay usable.
  EXPECT_ANY_THROW(eject());
  EXPECT_EQ(book(half_read).reading->status, ReadStatus::finished);
  readers.hold_busy(key, false);
  // A change made after the refused eject must reach the database at the next one.
  mark(unread, ReadStatus::finished);
  reconnect();
  EXPECT_EQ(book(unread).reading->status, ReadStatus::finished);
}

TEST_F(Kobo, AnEditThatFailsTakesTheOthersBackAndEndsAllEditing) {
  // The trigger fails any new shelf, so the second edit breaks off after the first was applied to
  // the working copy.
  change("CREATE TRIGGER no BEFORE INSERT ON Shelf BEGIN SELECT RAISE(ABORT, 'no shelves'); END");
  const std::string before = bytes();
  plug();
  mark(half_read, ReadStatus::finished);
  device->apply_collection({"Sea", {unread}}, {});
  EXPECT_EQ(error_of([&] { eject(); }), "io: device database: sqlite: no shelves");
  EXPECT_TRUE(bytes() == before);
  // The edits share one transaction, so the finished mark is taken back with the shelf and the old
  // state shows again.
  EXPECT_EQ(book(half_read).reading->status, ReadStatus::reading);
  // Both edits stay queued, also the one that had worked.
  EXPECT_EQ(stored.entries.size(), 2u);
  EXPECT_EQ(device->capabilities().reading_status_access, model::DeviceAccess::read);
  EXPECT_TRUE(error_of([&] { mark(half_read, ReadStatus::finished); }).contains("Your changes stay queued."));
}

TEST_F(Kobo, AWriteBackThatStallsIsGivenUpAndReplacesNothing) {
  const std::string before = bytes();
  plug();
  mark(half_read, ReadStatus::finished);
  core::Guarded<bool> is_released;
  std::jthread time;
  hook = [&](FileStep step, std::string_view) {
    if (step != FileStep::sync) return 0;
    // The time is moved by another thread, because this one is about to block. It waits until
    // someone waits for the long limit, so the clock does not jump before the wait has begun.
    time = std::jthread([&] {
      clock.await_waiter(devices::Stall::long_limit);
      clock.advance(devices::Stall::long_limit);
    });
    auto lock = is_released.lock();
    // Holds the write at its sync, as a stalled reader would, until the test releases it.
    lock.wait({}, [&] { return *lock; });
    return 0;
  };
  EXPECT_EQ(error_of([&] { eject(); }), "io: timeout");
  // The given-up write may still have the working copy in its hands, so listing is refused instead
  // of reading it at the same time.
  EXPECT_TRUE(error_of([&] { books(); }).contains("stopped responding while its database was being written"));
  *is_released.lock() = true;
  // The released write has to run to its end before the bytes are compared; only then is it
  // certain that it gave up its exchange.
  workers.finish();
  EXPECT_TRUE(bytes() == before);
  EXPECT_EQ(stored.entries.size(), 1u);
}

TEST_F(Kobo, AnEmptyRecoveryFileIsNoUncleanEnd) {
  // An empty log holds no changes to recover, so editing stays allowed. With one byte in it, as in
  // the test below, the reader counts as not shut down cleanly.
  core::write_file(database.string() + "-wal", "");
  plug();
  mark(unread, ReadStatus::finished);
  eject();
  EXPECT_EQ(select("SELECT ReadStatus FROM content WHERE ContentID = '" + unread + "'"), "2;");
}

TEST_F(Kobo, ADatabaseThatWeDoNotTrustIsLeftAlone) {
  // The good files are kept to undo each case before the next, so the cases do not add up.
  const std::string sound = bytes(), version = core::read_file(root / ".kobo/version", 200);
  const fs::path log = database.string() + "-wal";
  // A database that can be read but not written still lists its books with their rows. Where
  // nothing can be read from it the files are listed as unindexed. An empty reason matches any
  // text.
  const struct {
    std::function<void()> spoil;
    DeviceMode::Kind mode;
    std::string reason;
    DeviceBookState state;
  } cases[] = {
      {[&] { change("UPDATE DbVersion SET version = 223"); }, DeviceMode::degraded, "untested database 223"},
      {[&] { fs::remove(root / ".kobo/version"); }, DeviceMode::degraded, "untested database 174 / firmware 0.0.0"},
      {[&] { core::write_file(log, "x"); }, DeviceMode::degraded, "the reader didn't shut down cleanly"},
      {[&] { change("UPDATE DbVersion SET version = 'new'"); }, DeviceMode::files_only},
      {[&] { core::write_file(database, std::string(9000, 'x')); }, DeviceMode::files_only, "",
       DeviceBookState::unindexed},
      {[&] { core::write_file(database, sound.substr(0, 9000)); }, DeviceMode::files_only, "",
       DeviceBookState::unindexed},
      {[&] { core::write_file(database, ""); }, DeviceMode::files_only, "", DeviceBookState::unindexed},
      {[&] {
         // SQLite ignores case in names, so the view answers for content, and its recursion has no
         // end. The look into the copy must be cut short instead of waiting for the last row.
         change(
             "ALTER TABLE content RENAME TO c; CREATE VIEW Content AS"
             " WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i FROM n) SELECT c.* FROM n, c");
       },
       DeviceMode::files_only, "", DeviceBookState::unindexed},
      {[&] { is_writable = false; }, DeviceMode::read_only}};
  // An edit from earlier waits in the queue and must be neither written nor dropped in any of the
  // cases.
  stored.enqueue("", half_read, model::ReadingStateUpdate{ReadStatus::finished});
  // The case that sets is_writable has to stay last, because the loop does not set it back.
  for (const auto& [spoil, mode, reason, state] : cases) {
    core::write_file(database, sound);
    core::write_file(root / ".kobo/version", version);
    fs::remove(log);
    spoil();
    const std::string before = bytes();
    plug();
    EXPECT_EQ(device->capabilities().mode.kind, mode) << reason;
    EXPECT_TRUE(device->capabilities().mode.reason.starts_with(reason)) << reason;
    EXPECT_EQ(book(half_read).state, state);
    EXPECT_TRUE(error_of([&] { mark(unread, ReadStatus::finished); }).starts_with("not allowed in mode"));
    // Books are files, so sending and deleting still work without the database, unless the reader
    // itself is read-only.
    EXPECT_EQ(error_of([&] { device->delete_book(book(send(request("Tides")).device_key), {}); }),
              is_writable ? "none" : "not allowed in mode ReadOnly");
    // flush() is asked to write what is queued; in these modes it must leave both the database and
    // the queue as they are.
    device->flush({});
    EXPECT_TRUE(bytes() == before);
    EXPECT_EQ(stored.entries.size(), 1u);
  }
}

}  // namespace
}  // namespace kobo
