// Books between the library and simulated readers.
#include <gtest/gtest.h>

#include <cmath>

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/base/time.h"
#include "core/convert/azw3.h"
#include "core/features/devices/presence.h"
#include "core/features/devices/progress.h"
#include "core/features/devices/pull.h"
#include "core/features/devices/send.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/sync.h"
#include "core/formats/book_file.h"
#include "core/interface/library.h"
#include "core/interface/reader.h"
#include "core/interface/reading.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/devices/books.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/core/kindle/samples.h"
#include "tests/support/repeated.h"
#include "tests/support/scripted_server.h"

namespace {

namespace fs = std::filesystem;
using core::Id;
using devices::DeviceError;
using model::Progress;
using End = model::DevicePullReport::End;
using Presence = model::DevicePresenceState;

using support::Books, support::epub;

// Makes two and a half chunks of filler behind a nine-byte header, so a transfer takes three
// chunks and can be interrupted between them. Different filling letters give files with different
// contents, which keeps two such books from being taken for one.
std::string large_pdf(char filling) {
  return "%PDF-1.4\n" + std::string(5 * devices::BookSource::chunk_size / 2, filling);
}

// Googletest builds a new object for each test, so the simulated readers, the library and the
// clock start afresh each time. Inheriting from Books lets the tests use its helpers and its id
// and kind directly.
struct OnReader : testing::Test, Books {};
// The parameter is the kind of reader. Tests hand it to connect() or plug() and afterwards branch
// on the member kind, not on GetParam().
struct OnEveryReader : testing::TestWithParam<const char*>, Books {};
// The spelling of these names matters: tests use starts_with("kindle") for both Kindles and
// starts_with("k") for the Kindles and the Kobo. A new kind whose name begins with k would fall
// into those branches.
INSTANTIATE_TEST_SUITE_P(, OnEveryReader, testing::Values("generic", "kobo", "kindle", "kindle-mtp", "mtp"));

TEST_P(OnEveryReader, ABookIsSentFoundAndRemovedWithItsLink) {
  const Id book = import("dune.epub", epub("Dune"));
  // Plugged in by hand and not through connect(), because the test has to see the state before the
  // first list(): until then the presence is unknown, not not_on_device.
  id = plug(kind = GetParam());
  EXPECT_EQ(presence(book), Presence::unknown);
  list();
  EXPECT_EQ(presence(book), Presence::not_on_device);
  // The k covers kobo, kindle and kindle-mtp, for which a plan to send an EPUB names a conversion.
  // The generic and the plain MTP reader get the file as it is.
  const bool is_converted = kind.starts_with("k");
  EXPECT_EQ(features::send_plan(devices, id, {book}, {}).items.at(0).conversion.has_value(), is_converted);

  std::vector<Progress> steps;
  const auto sent = send({book}, [&](Progress step) { steps.push_back(step); }).at(0);
  ASSERT_EQ(sent.problem, std::nullopt);
  // The count is compared with a bool, so the finished conversion must be reported exactly once on
  // both Kindles and not at all elsewhere. The Kobo belongs to the second group although its plan
  // names a conversion.
  EXPECT_EQ(std::ranges::count(steps, Progress{Progress::Phase::converting, 100, 100}), kind.starts_with("kindle"));
  EXPECT_EQ(steps.back().done, steps.back().total);
  EXPECT_EQ(presence(book), Presence::on_device);
  using json::Value;
  // Only the authors change here and the title is still the one that was sent, so this shows that
  // the authors alone make the copy on the reader outdated. The new title follows as a second,
  // separate cause.
  cache().record(
      {core::sync::set_field("book", book.text(), "authors",
                             Value::List{Value::Object{{"name", "Ada Ek"}}, Value::Object{{"name", "Bo Berg"}}})});
  EXPECT_EQ(presence(book), Presence::update_available);
  retitle(book, "Arrakis");
  EXPECT_EQ(presence(book), Presence::update_available);

  // The unknown key stands first on purpose: its failure must be reported without keeping the real
  // book behind it from being removed. Removal has to take the link as well, or the book would go
  // on counting as present.
  const auto failures = features::delete_books(devices, id, {"no such key", *sent.device_key}, {});
  ASSERT_EQ(failures.size(), 1u);
  EXPECT_EQ(failures[0].problem.message, "io: not on the device any more; refresh the list");
  EXPECT_EQ(presence(book), Presence::not_on_device);
  EXPECT_FALSE(links().contains(*sent.device_key));
}

TEST_P(OnEveryReader, ABookThatWasJustSentHasItsWholeTitle) {
  connect(GetParam());
  const std::string title = "The Keeper's Road: Part 1";  // no file can be called so
  send({import("road.epub", epub(title))});
  EXPECT_EQ(detail(title).authors, std::vector<std::string>{"Ada Ek"});
}

TEST_P(OnEveryReader, ABookThatIsSentAgainIsThereOnceUnderItsNewTitle) {
  const Id book = import("dune.epub", epub("Dune"));
  // Retitled before the first send, so the title inside the file (Dune) and the one in the library
  // (Salt) differ. The reader must show the library's.
  retitle(book, "Salt");
  connect(GetParam());
  const std::size_t before = details().size();
  send({book});
  EXPECT_EQ(detail("Salt").library_book_id, book);

  hub.unplug(kind);
  reconnect();
  // The title has not changed since the last send, so the book must be recognised after replugging
  // and not be written a second time.
  EXPECT_TRUE(send({book}).at(0).already_present);
  retitle(book, "Water");
  send({book});
  if (kind == "kobo") {  // its own list has the new title once it is ejected
    devices.eject(id, {});
    hub.unplug(kind);
    reconnect();
  }
  EXPECT_EQ(detail("Water").library_book_id, book);
  EXPECT_EQ(presence(book), Presence::on_device);
  // Three sends under two titles leave one book more than before: the copy called Salt has to go
  // when Water comes.
  EXPECT_EQ(details().size(), before + 1);
}

TEST_P(OnEveryReader, ItsBooksComeIntoTheLibraryOnce) {
  connect(GetParam());
  // The simulated readers come with two books of their own, which is where the fixed counts in the
  // later tests start from. The plain MTP reader offers none for pulling.
  const std::size_t readable = kind == "mtp" ? 0 : 2;
  EXPECT_EQ(features::not_in_library(devices, id, {}), readable);
  const auto first = sync();
  EXPECT_EQ(first.added.size(), readable);
  EXPECT_TRUE(first.failed.empty());
  hub.unplug(kind);
  reconnect();
  // The whole report is compared, so besides the matches every other count must still have its
  // default. A book that was added again, failed or left over would show up here.
  EXPECT_EQ(sync(), (model::DevicePullReport{.matched = static_cast<std::uint32_t>(readable)}));
  EXPECT_EQ(cache().count_books(), readable);
  EXPECT_FALSE(has_scratch());
}

// Pulls the plug at the first progress report, then at the second and so on, until a send gets
// through with fewer reports than the cut. That way no report is left out, however many a kind of
// reader makes.
TEST(AtEachChunk, UnpluggingEndsASendAndKeepsWhatWasSent) {
  for (const char* kind : {"generic", "kindle-mtp"}) {
    Books desk;
    const std::vector<Id> books{desk.import("a.pdf", large_pdf('a')), desk.import("b.pdf", large_pdf('b'))};
    desk.connect(kind);
    const std::size_t before = desk.details().size();
    // with_a_book counts the rounds in which at least one link was left after the plug was pulled.
    // It guards against a test that passes only because nothing was ever sent.
    int cut = 1, with_a_book = 0;
    for (;; ++cut) {
      SCOPED_TRACE(kind + (" at " + std::to_string(cut)));
      int reports = 0;
      try {
        const auto outcomes = desk.send(books, [&](Progress) {
          // Equality and not >= makes the plug come out once in each send, at the report whose
          // number is cut.
          if (++reports == cut) desk.hub.unplug(kind);
        });
        for (const auto& outcome : outcomes) EXPECT_EQ(outcome.problem, std::nullopt);
      } catch (const DeviceError& error) { ASSERT_EQ(error.kind, DeviceError::Kind::disconnected); }
      // Fewer reports than cut means that the plug was never pulled and the send ran to its end.
      // Leaving before the clean-up keeps both books on the reader, which the count after the loop
      // relies on.
      if (reports < cut) break;
      desk.reconnect();
      // The keys are collected before anything is deleted, since deleting a book takes its link
      // away too. Deleting them without a failure then proves that each link stood for a book that
      // was really there.
      std::vector<std::string> linked;
      for (const auto& [key, link] : desk.links()) linked.push_back(key);
      with_a_book += !linked.empty();
      EXPECT_TRUE(features::delete_books(desk.devices, desk.id, linked, {}).empty());
      // Over MTP the last bytes may have arrived although the answer has not.
      for (const auto& book : desk.details()) {
        if (book.format != model::BookFormat::pdf) continue;
        // A PDF without a link is allowed only if it is whole; a shorter one would be a torn
        // transfer that looks like a book. It is deleted so that the next round starts with the
        // same books on the reader.
        EXPECT_EQ(book.size, large_pdf('a').size());
        features::delete_books(desk.devices, desk.id, {book.device_key}, {});
      }
    }
    // With too few interruptions the loop would say little, so more than four rounds are demanded.
    EXPECT_GT(cut, 4);
    EXPECT_GT(with_a_book, 0);
    EXPECT_EQ(desk.details().size(), before + 2);
  }
}

TEST(AtEachChunk, UnpluggingEndsAPullAndTheNextGoesOn) {
  for (int cut = 1; cut <= 6; ++cut) {  // in the two large books, which come first
    SCOPED_TRACE(cut);
    Books desk;
    desk.connect("generic");
    desk.put("Books/A.pdf", large_pdf('a'));
    desk.put("Books/B.pdf", large_pdf('b'));
    int chunks = 0;
    const auto first = desk.sync([&](Progress step) {
      // The phase is tested first, so only scanning reports are counted. Each large book gives
      // three chunks: cuts 1 to 3 fall into the first book and 4 to 6 into the second.
      if (step.phase == Progress::Phase::scanning && ++chunks == cut) desk.hub.unplug("generic");
    });
    EXPECT_EQ(first.end, End::disconnected);
    EXPECT_TRUE(first.failed.empty());
    // The comparison gives 0 or 1. From the fourth chunk on the first book has been read
    // completely, so it must have been added although the reader vanished during the second.
    EXPECT_GE(first.added.size(), cut > 3);
    EXPECT_FALSE(desk.has_scratch());
    desk.reconnect();
    EXPECT_EQ(desk.links().size(), first.added.size());
    // Four is the reader's own two books and the two large ones. The next pull brings exactly
    // those that are still missing, whatever the first one managed to add.
    EXPECT_EQ(desk.sync().added.size(), 4 - first.added.size());
    EXPECT_EQ(desk.cache().count_books(), 4u);
  }
}

TEST_F(OnReader, ACancelledSendListsWhatItHasSent) {
  const Id first = import("a.epub", epub("First")), second = import("b.pdf", large_pdf('b'));
  connect("generic");
  std::stop_source stop;
  const auto cancel = [&](Progress step) {
    // The small EPUB does not get beyond one chunk, so this can only become true within the large
    // PDF. The stop therefore falls after the first book is complete and before the second is.
    if (step.done > devices::BookSource::chunk_size) stop.request_stop();
  };
  EXPECT_THROW(send({first, second}, cancel, stop.get_token()), core::Cancelled);
  // The exception leaves no outcomes to look at, so the presence has to tell what was sent. The
  // test lets the loop run until it does instead of checking once.
  loop.until([&] { return presence(first) == Presence::on_device; });
  EXPECT_EQ(presence(second), Presence::not_on_device);
}

TEST_F(OnReader, ABookThatCannotBeSentIsNamedAndTheOthersGo) {
  // These bytes are neither a comic nor an EPUB. Two books below share them: one is refused for
  // its media type, the other only when its conversion fails.
  const cache::Blob broken = cache().put_blob("no archive", cache::BlobKind::original, {});
  // The order is part of the test: the plan's items, the outcomes and the expected beginnings are
  // all matched by index. Only the last book can be sent, and it comes after every failing one to
  // show that none of them ends the send.
  const std::vector<Id> books{
      Id::random(),
      add_book({{"title", "Elsewhere"}}),
      add_book({{"title", "Bought"}, {"protection", "adobe"}}),
      add_book({{"media_type", "application/vnd.comicbook-rar"}, {"blake3", broken.hash.text()}}),
      add_book({{"title", "Broken"}, {"blake3", broken.hash.text()}}),
      import("own.azw3", convert::to_azw3(epub("Own"), [](float) {}, {}).bytes)};
  connect("kindle-mtp");
  const auto plan = features::send_plan(devices, id, books, {});
  EXPECT_EQ(plan.items[0].problem, "This book isn't in your library any more.");
  EXPECT_EQ(plan.items[2].problem, model::protected_problem("adobe"));
  EXPECT_EQ(plan.items[3].problem, "Kindle can't read CBR, and Quarrendel can't convert CBR to AZW3 yet.");
  // An item made from nothing but the id has no problem and no conversion, since an AZW3 can go to
  // a Kindle unchanged.
  EXPECT_EQ(plan.items[5], model::DeviceSendPlanItem{books[5]});
  EXPECT_EQ(features::send_plan(devices, "gone", books, {}).blocked, model::no_device_text);

  const auto outcomes = send(books);
  const char* beginnings[] = {"That book isn't in your library.", "This book's file isn't on this computer",
                              "Copy-protected", "format Cbr not", "io: conversion failed: "};
  // Runs over the five failing books only, as there is no expected text for the sixth. That one is
  // looked up on the reader below.
  for (std::size_t i = 0; i < std::size(beginnings); ++i)
    EXPECT_TRUE(outcomes[i].problem.value().message.starts_with(beginnings[i])) << outcomes[i].problem->message;
  EXPECT_TRUE(detail("Own").path.ends_with(".azw3"));
}

TEST_F(OnReader, AKindleBookCanBeSentOnceItWasOpenedHere) {
  const Id book = import("dune.azw3", convert::to_azw3(epub("Dune"), [](float) {}, {}).bytes);
  // Removes the file from this computer but not the book from the library, so the first send has
  // nothing to transfer. Opening the book in the reader fetches the file, and the same send then
  // succeeds.
  cache().evict(0, -1);  // as on a computer that it did not come from
  connect("kindle-mtp");
  EXPECT_TRUE(send({book}).at(0).problem);
  get(clients.reader->openReader(book, "", [](Progress) {}));
  EXPECT_FALSE(send({book}).at(0).problem);
}

TEST_F(OnReader, AKindleGetsANewTitleInPlace) {
  const Id book = import("dune.epub", epub("Dune"));
  connect("kindle-mtp");
  const std::string key = *send({book}).at(0).device_key;
  retitle(book, "Arrakis");
  ASSERT_TRUE(detail("Dune").can_update_in_place);
  // The key from the first send is used again, so the title is changed in the file that is already
  // there. The count of three below is the reader's two books and this one.
  features::update_on_device(devices, id, key, book, {}, {});
  EXPECT_EQ(detail("Arrakis").library_book_id, book);
  EXPECT_EQ(presence(book), Presence::on_device);
  EXPECT_EQ(details().size(), 3u);
}

TEST_F(OnReader, AKindleGetsTheUpdateOfABookInAnotherFormatBesideIt) {
  const Id book = import("dune.epub", epub("Dune"));
  connect("kindle-mtp");
  put("documents/old.mobi", convert::to_azw3(epub("Dune"), [](float) {}, {}).bytes);
  const std::string key = detail("Dune").device_key;
  for (const char* title : {"Dune", "Arrakis"}) {
    retitle(book, title);
    // The update is an AZW3 and the old file a MOBI, so it cannot keep the old key. The second
    // round is given the old key again and must replace the AZW3 of the first, hence four books at
    // the end and not five.
    EXPECT_NE(features::update_on_device(devices, id, key, book, {}, {}).device_key, key);
  }
  EXPECT_EQ(details().size(), 4u);
}

TEST_P(OnEveryReader, ABookThatCameFromItIsUpToDateThoughTheCatalogKnowsItsSeries) {
  connect(GetParam());
  if (kind == "mtp") return;  // gives none
  for (const Id& book : sync().added) {
    // The series is set in the library only and the file on the reader knows nothing of it.
    // Something the reader's copy never had must not make it look outdated.
    cache().record(
        {core::sync::set_field("book", book.text(), "series", json::to_value(model::Series{"Lanterns", 1}))});
    EXPECT_EQ(presence(book), Presence::on_device);
  }
}

// A Kobo gives it the title in the file.
TEST_P(OnEveryReader, ABookThatWasSentIsUpToDateAtTheNextConnection) {
  const Id book = import("road.epub", epub("The Lantern Road"));
  const auto set_series = [&](const char* name) {
    cache().record({core::sync::set_field("book", book.text(), "series", json::to_value(model::Series{name, 1}))});
  };
  set_series("Lanterns");
  connect(GetParam());
  // The first title is the one within the file, the second is not. A reader that goes back to the
  // file's title after being ejected must still count as up to date in both cases.
  for (const char* title : {"The Lantern Road", "The Road of Lanterns"}) {
    retitle(book, title);
    send({book});
    devices.eject(id, {});
    hub.unplug(kind);
    reconnect();
    if (kind != "mtp") sync();
    EXPECT_EQ(presence(book), Presence::on_device) << title;
  }
}

TEST_P(OnEveryReader, ABookGoesToAReaderThatHasOnlyItsText) {
  const Id book = import("road.epub", epub("Lantern Road"));
  connect(GetParam());
  // Each kind keeps its books elsewhere: both Kindles under documents, the Kobo at the root and
  // the others under Books. The name that follows is built like that of a sent book, so it is the
  // name that tempts to a wrong match.
  const std::string folder = kind.starts_with("kindle") ? "documents/" : kind == "kobo" ? "" : "Books/";
  put(folder + "Lantern Road - Ada Ek." + (kind == "mtp" ? "pdf" : "txt"), "Text.");
  if (kind != "mtp") sync();
  EXPECT_EQ(presence(book), Presence::not_on_device);
  const std::size_t before = details().size();
  // The text file has the same title and author but does not count as the book, so the first send
  // must write one. The second send finds that copy.
  EXPECT_FALSE(send({book}).at(0).already_present);
  EXPECT_TRUE(send({book}).at(0).already_present);
  EXPECT_EQ(details().size(), before + 1);
}

TEST_F(OnReader, ABookThatCameFromAKindleIsNotSentBackBesideItself) {
  connect("kindle-mtp");
  // The books were just pulled from this very reader, so sending them back must find their links
  // and write nothing.
  for (const Id& book : sync().added) EXPECT_TRUE(send({book}).at(0).already_present);
  EXPECT_EQ(details().size(), 2u);
}

TEST_P(OnEveryReader, ABookThatCameFromItGetsItsNewTitlesInPlace) {
  connect(GetParam());
  if (kind == "mtp") return;  // gives none
  const std::size_t before = details().size();
  for (const Id& book : sync().added) {
    for (const char* title : {"Another Title of ", "A Third of "}) {
      // The id in the title keeps the two pulled books from getting the same name. The second
      // title is sent over a copy that has already been rewritten once, so the link must have
      // followed the first change.
      retitle(book, title + book.text());
      EXPECT_EQ(presence(book), Presence::update_available);
      send({book});
      EXPECT_EQ(presence(book), Presence::on_device);
    }
  }
  EXPECT_EQ(details().size(), before);
}

TEST_P(OnEveryReader, ABookGetsItsNewTitleWhereSomebodyHasMovedIt) {
  const Id book = import("dune.epub", epub("Dune"));
  connect(GetParam());
  if (kind == "mtp") return;  // tells books by their names only
  // The size serves as the predicate, so entries with a size of zero are not counted.
  const auto files = [this] { return std::ranges::count_if(details(), &model::DeviceBookDetail::size); };
  const auto before = files();
  send({book});
  const fs::path main = hub.folder / kind / "main", file = main / detail("Dune").path,
                 moved = main / (kind.starts_with("kindle") ? "documents/Sorted" : "Sorted") / file.filename();
  // The file is moved only after ejecting and unplugging, so nothing tells the program about it.
  // It has to find the book again at the next connection, by more than its old path.
  devices.eject(id, {});
  hub.unplug(kind);
  fs::create_directories(moved.parent_path());
  fs::rename(file, moved);
  reconnect();
  sync();
  retitle(book, "Arrakis");
  send({book});
  // One more than at the start means that the new title replaced the moved file. A fresh copy at
  // the usual place would make it two.
  EXPECT_EQ(files(), before + 1);
  EXPECT_EQ(presence(book), Presence::on_device);
}

// Two of one household have the same file, each in a library of their own.
TEST_F(OnReader, ABookThatAnotherAccountHasSentGetsItsNewTitleInPlace) {
  connect("generic");
  send({import("dune.epub", epub("Dune"))});
  const std::size_t before = details().size();
  // Another account has a library and links of its own, so importing the same file gives a book
  // that was never sent from here. The file on the reader must still be recognised as this book's
  // and replaced, which keeps the count as it was.
  sign_in("other");
  const Id book = import("dune.epub", epub("Dune"));
  retitle(book, "Arrakis");
  list();
  send({book});
  EXPECT_EQ(details().size(), before);
}

// The first volume of a series often has no other name.
TEST_P(OnEveryReader, ABookWithASubtitleMayBeAnotherThanTheLibrarysWithoutOne) {
  const Id first = import("first.epub", epub("Lantern Road"));
  connect(GetParam());
  const bool is_kindle = kind.starts_with("kindle");
  const std::string second = epub("Lantern Road: The Second Night"), path = is_kindle        ? "documents/2.azw3"
                                                                            : kind == "kobo" ? "2.epub"
                                                                                             : "Books/2.epub";
  put(path, is_kindle ? convert::to_azw3(second, [](float) {}, {}).bytes : second);
  // Read back before the send and compared after it: the volume with the subtitle must keep every
  // byte, even though its title begins like that of the book being sent.
  const std::string there = core::read_file(hub.folder / kind / "main" / path, 1 << 20);
  if (kind != "mtp") sync();
  EXPECT_EQ(presence(first), Presence::not_on_device);
  for (const auto& book : details()) EXPECT_NE(book.library_book_id, first) << book.path;
  send({first});
  EXPECT_EQ(presence(first), Presence::on_device);
  EXPECT_EQ(core::read_file(hub.folder / kind / "main" / path, 1 << 20), there);
}

TEST_F(OnReader, TheLibrarysOwnFileIsKnownThoughItsBookHasGotASubtitle) {
  const std::string file = convert::to_azw3(epub("Dune"), [](float) {}, {}).bytes;
  const Id book = import("dune.azw3", file);
  retitle(book, "Dune: A Novel");
  connect("kindle");
  put("documents/1.azw3", file);
  // The listing sees the title Dune where the library says Dune: A Novel, so it finds no match.
  // Only the pull finds out that the file is the library's own, byte for byte.
  EXPECT_EQ(presence(book), Presence::not_on_device);
  sync();
  EXPECT_EQ(presence(book), Presence::on_device);
}

// The same title and authors, so it is the library's book for whoever reads it, yet no send may take it.
TEST_P(OnEveryReader, AFileThatSomebodyElseHasPutThereStaysAsItIs) {
  const Id book = import("persuasion.epub", epub("Persuasion"));
  connect(GetParam());
  const bool is_kindle = kind.starts_with("kindle");
  const std::string path = is_kindle        ? "documents/Persuasion - Ada Ek.azw3"
                           : kind == "kobo" ? "Persuasion - Ada Ek.epub"
                                            : "Books/Persuasion - Ada Ek.epub";
  // Title and author are the same as the library's but the text is not. It therefore counts as the
  // book for reading, but must not be overwritten or reported as kept in the library.
  const std::string hers = local::sample::epub("Persuasion", "Ada Ek", {{"One", {"With grandmother's remarks."}}}),
                    there = is_kindle ? convert::to_azw3(hers, [](float) {}, {}).bytes : hers;
  put(path, there);
  EXPECT_EQ(presence(book), Presence::on_device);
  if (kind != "mtp") sync();
  EXPECT_FALSE(features::presence(devices, {book}, {}).at(0).is_kept);  // who removes it may lose the remarks
  EXPECT_FALSE(detail("Persuasion").is_kept);
  const std::size_t before = details().size();
  // Three titles in a row, because the first send must put a copy beside the other file and the
  // later ones must rename that copy. In the end there is one book more and the other file has not
  // changed.
  for (const char* title : {"Persuasion: A Novel", "A Novel of Persuasion", "Persuaded"}) {
    retitle(book, title);
    send({book});
    EXPECT_EQ(presence(book), Presence::on_device) << title;
    EXPECT_TRUE(features::presence(devices, {book}, {}).at(0).is_kept);
  }
  EXPECT_EQ(details().size(), before + 1);
  EXPECT_EQ(core::read_file(hub.folder / kind / "main" / path, 1 << 20), there);
}

// Who removes the library's book from the reader would lose the other one.
TEST_P(OnEveryReader, ABookIsNotThereThoughOneOfALikeNameIs) {
  const Id signs = import("cpp.epub", epub("C++ by Night")), nameless = import("stranger.epub", epub("The Stranger"));
  connect(GetParam());
  const bool is_kindle = kind.starts_with("kindle");
  const std::string folder = is_kindle ? "documents/" : kind == "kobo" ? "" : "Books/";
  // The first pair differs from the library's book only in the plus signs, the second only in
  // having no author. A comparison that drops punctuation or ignores a missing author would take
  // both for the library's.
  const std::pair<std::string, const char*> others[] = {{"C by Night", "Ada Ek"}, {"The Stranger", ""}};
  for (const auto& [title, author] : others) {
    // Each file gets an identifier made from its own title, so it does not point to the library's
    // book by that route.
    const std::string other =
        local::sample::epub(title, author, {{"One", {"Other."}}}, {{{model::IdentifierScheme::uuid}, title}});
    put(folder + title + (is_kindle ? ".azw3" : ".epub"),
        is_kindle ? convert::to_azw3(other, [](float) {}, {}).bytes : other);
  }
  EXPECT_EQ(presence(signs), Presence::not_on_device);
  EXPECT_EQ(presence(nameless), Presence::not_on_device);
}

TEST_P(OnEveryReader, WhatAnOlderVersionTookForTheLibrarysIsLookedAtAnew) {
  const Id signs = import("cpp.epub", epub("C++ by Night")), sent = import("dune.epub", epub("Dune"));
  connect(GetParam());
  const std::string other = epub("C by Night");
  const bool is_kindle = kind.starts_with("kindle");
  put((is_kindle        ? "documents/C by Night - Ada Ek.azw3"
       : kind == "kobo" ? "C by Night - Ada Ek.epub"
                        : "Books/C by Night - Ada Ek.epub"),
      is_kindle ? convert::to_azw3(other, [](float) {}, {}).bytes : other);
  const auto key = send({sent}).at(0).device_key;
  const auto reader = devices.reader(id);
  // Writes wrong links by hand: every book on the reader but the one just sent is said to be the
  // C++ book.
  for (const model::DeviceBook& book : *reader->books())
    if (book.device_key != key)
      devices.store.save_link(reader->info.stable_id, book.device_key, {signs, book.metadata, book.size});
  // Takes the sign from every link, the right one included. The next listing must then judge each
  // link by the book itself: the wrong ones go, and the one for the sent book has to survive.
  core::Database(core.data_folder.path / "devices/devices.sqlite3").run("UPDATE device_links SET sign = NULL");
  list();
  EXPECT_EQ(presence(signs), Presence::not_on_device);
  retitle(sent, "Arrakis");
  EXPECT_EQ(send({sent}).at(0).problem, std::nullopt);
  // Exactly one entry belongs to the sent book after its new title. Had its link been lost with
  // the wrong ones, the old copy would have stayed beside the new.
  EXPECT_EQ(std::ranges::count(details(), sent, &model::DeviceBookDetail::library_book_id), 1);
}

TEST_P(OnEveryReader, AnotherEditionComesInPlaceOfTheOneThatTheLibraryHasDeleted) {
  const Id old = import("dune.epub", epub("Dune"));
  connect(GetParam());
  const std::size_t before = details().size();
  send({old});
  get(clients.core->deleteBooks({old}));
  const Id book = import("better.epub", local::sample::epub("Dune", "Ada Ek", {{"One", {"Text without faults."}}}));
  // The new edition has the same title and author as the deleted book but another text, so finding
  // the old copy is not enough to call it present. The file is replaced, which leaves one book
  // more than at the start.
  EXPECT_FALSE(send({book}).at(0).already_present);
  EXPECT_TRUE(send({book}).at(0).already_present);
  EXPECT_EQ(details().size(), before + 1);
}

TEST_F(OnReader, AFileInWhichItHasWrittenNotesStaysWhenItsBookIsSentUnderANewTitle) {
  const Id book = import("dune.epub", epub("Dune"));
  connect("mtp");
  // The path is what follows the last colon of the key. The test needs it to reach the file
  // directly in the simulated reader's folder.
  const std::string key = *send({book}).at(0).device_key, path = key.substr(key.rfind(':') + 1);
  hub.unplug(kind);
  // Changed while unplugged, as if the reader had written into it. The file no longer has the
  // contents that were sent, so the send under a new title must not delete it as its own old copy.
  core::write_file(hub.folder / kind / "main" / path,
                   local::sample::epub("Dune", "Ada Ek", {{"One", {"Text.", "A note."}}}));
  reconnect();
  retitle(book, "Dune: A Novel");
  send({book});
  EXPECT_TRUE(fs::exists(hub.folder / kind / "main" / path));
}

TEST_F(OnReader, ABookThatIsTooLargeIsNotReadOverMtp) {
  connect("kindle-mtp");
  put("documents/Huge.pdf", "%PDF-");
  // Grown to one byte over 512 MiB after being put there, so the test does not have to build such
  // a file in memory.
  fs::resize_file(hub.folder / kind / "main/documents/Huge.pdf", (512 << 20) + 1);
  list();
  const auto responder = hub.readers.responder(id);
  const std::size_t before = responder->operations(local::ptp::get_partial_object);
  EXPECT_EQ(sync().failed.size(), 1u);
  // The size alone has to rule the book out. The allowance of fifty partial reads is for the
  // reader's other two books; fetching the huge one would take far more.
  EXPECT_LT(responder->operations(local::ptp::get_partial_object), before + 50);
}

TEST_F(OnReader, ABookOnItsCardIsAnotherThanThatOfTheSamePathInItsMemory) {
  connect("generic");
  // The same relative path on two storages. Whatever tells books apart must include the storage,
  // or deleting the copy on the card could hit the one in the memory.
  const fs::path path = "Books/book.epub", in_memory = hub.folder / kind / "main" / path,
                 on_card = hub.folder / kind / "card" / path;
  core::write_file(on_card, epub("On the card"));
  put(path, epub("In the memory"));
  EXPECT_EQ(sync().added.size(), 4u);
  EXPECT_NE(detail("On the card").library_book_id, detail("In the memory").library_book_id);

  EXPECT_TRUE(features::delete_books(devices, id, {detail("On the card").device_key}, {}).empty());
  EXPECT_FALSE(fs::exists(on_card));
  EXPECT_TRUE(fs::exists(in_memory));
  EXPECT_EQ(details().size(), 3u);
}

TEST_F(OnReader, ABookGoesToTheCardWhereTheMemoryIsFull) {
  connect("generic");
  bool is_full = false;
  const auto fill = [&](const Progress& step) {
    // The phase is checked before the exchange, so the flag is used up only by the first
    // transferring report. One step then fails as if the memory were full, and the retry on the
    // card goes through.
    if (step.phase == Progress::Phase::transferring && !std::exchange(is_full, true))
      hub.readers.fail_step(id, 1, ENOSPC);
  };
  EXPECT_EQ(send({import("dune.epub", epub("Dune"))}, fill).at(0).problem, std::nullopt);
  EXPECT_EQ(detail("Dune").storage, model::StorageId::card_a);
}

TEST_F(OnReader, ADeletedBookComesBackOnlyWhenAskedFor) {
  connect("generic");
  devices.set_auto_add_books(id, false);
  // With automatic adding off, a pull only counts what the library lacks.
  EXPECT_EQ(sync(), (model::DevicePullReport{.not_in_library = 2}));
  const Id book = features::import_from_device(devices, id, details().at(0).device_key, {}, {});
  EXPECT_EQ(cache().book(book)->metadata.identifiers.empty(), false);  // as the service has read the file
  // The deletion is recorded here and then synced, so it is known as a deletion and not merely as
  // a book that is absent.
  cache().record({core::sync::delete_entity("book", book.text())});
  get(clients.core->sync([](Progress) {}));

  devices.set_auto_add_books(id, true);
  // Only the book that was never in the library comes by itself. The deleted one is left out until
  // add_all_to_library asks for it, which brings the count to two.
  EXPECT_EQ(sync().added.size(), 1u);
  EXPECT_EQ(features::add_all_to_library(devices, id, {}, {}).added.size(), 1u);
  EXPECT_EQ(cache().count_books(), 2u);
}

TEST_F(OnReader, ADeletedBookIsKnownAgainWhenItHasComeBackUnderAnotherTitle) {
  const Id old = import("emma.epub", epub("Emma"));
  connect("kobo");  // which tells no identifiers
  put("emma.epub", epub("Emma"));
  // The file was copied there from outside, and the Kobo takes it into its own list when it is
  // ejected. Only after that does the pull see it as the reader does.
  devices.eject(id, {});
  hub.unplug(kind);
  reconnect();
  sync();
  get(clients.core->deleteBooks({old}));
  get(clients.core->sync([](Progress) {}));
  // The same file under a new id, retitled at once so that neither the old link nor the title
  // leads to it. The contents have to.
  const Id book = import("emma.epub", epub("Emma"));
  retitle(book, "Miss Woodhouse");
  sync();
  EXPECT_EQ(detail("Emma").library_book_id, book);
}

TEST_F(OnReader, ABookThatTheLibraryHasTwiceDoesNotComeOnceMore) {
  connect("generic");
  sync();
  const auto file = [](const char* text) { return local::sample::epub("Emma", "Ada Ek", {{"One", {text}}}); };
  const Id one = import("emma.epub", file("As an EPUB")), other = import("emma.epub", file("As a PDF"));
  // The third text belongs to neither book, while title and author fit both. The pull can't decide
  // between them, so it adds nothing and gives only a possible book.
  put("emma.epub", file("Converted"));
  EXPECT_TRUE(sync().added.empty());
  EXPECT_TRUE(detail("Emma").possible_book);
  // Within this loop id is the library's book and hides the reader's id of the fixture. With the
  // exact text of one of the books there, the link must go to that one.
  for (const auto& [id, text] : {std::pair(one, "As an EPUB"), std::pair(other, "As a PDF")}) {
    put("emma.epub", file(text));
    sync();
    EXPECT_EQ(detail("Emma").library_book_id, id);
  }
}

TEST_F(OnReader, TheDictionariesOfAKindleComeOnlyWhenAskedFor) {
  connect("kindle");
  fs::create_directories(hub.folder / kind / "main/documents/dictionaries");
  put("documents/dictionaries/words.azw3", convert::to_azw3(epub("All Words"), [](float) {}, {}).bytes);
  // The two ordinary books come and the one in the dictionaries folder does not. It comes below,
  // through add_all_to_library.
  EXPECT_EQ(sync().added.size(), 2u);
  EXPECT_EQ(detail("All Words").library_book_id, std::nullopt);
  EXPECT_EQ(features::add_all_to_library(devices, id, {}, {}).added.size(), 1u);
}

TEST_F(OnReader, AStoreBookOfAKindleKeepsTheNamesThatLieBesideIt) {
  connect("kindle");
  put_store_book();
  sync();
  const auto emma = cache().book(detail("Emma").library_book_id.value());
  EXPECT_EQ(emma->metadata.title, "Emma");
  EXPECT_EQ(emma->metadata.authors.at(0).name, detail("Emma").authors.at(0));
  EXPECT_EQ(emma->protection, "kindle_store");
}

TEST_F(OnReader, ABookOfWhichSeveralCopiesWereDeletedStaysDeletedUnderAnyName) {
  connect("kobo");
  // Brings in the reader's own books first, so an empty list at the end speaks of the downloaded
  // file alone.
  sync();
  const std::string file = epub("Emma");
  for (const char* title : {"One", "Another"}) {
    // Both copies carry the identifiers of the file but titles that it does not have. The
    // deletions can be matched to the file only through the identifiers.
    const model::BookMetadata about{.title = title, .identifiers = formats::read_metadata(file).metadata.identifiers};
    const Id copy = add_book({{"metadata", json::to_value(about)}});
    cache().record({core::sync::delete_entity("book", copy.text())});
  }
  put("download.epub", file);  // the reader itself has not looked into it
  EXPECT_TRUE(sync().added.empty());
}

TEST_F(OnReader, ABookWhosePullIsCancelledAfterItsUploadKeepsWhatTheServiceHasRead) {
  connect("generic");
  std::stop_source stop;
  const auto cancel = [&](Progress step) {
    // Waits for the last phase, when the upload is over. Cancelling earlier would test a pull that
    // has not sent anything.
    if (step.phase != Progress::Phase::done) return;
    clock.advance(std::chrono::seconds(1));  // what is written now is newer than what the service wrote
    stop.request_stop();
  };
  EXPECT_THROW(features::import_from_device(devices, id, details().at(0).device_key, cancel, stop.get_token()),
               core::Cancelled);
  devices.context.sync->pass([](Progress) {}, {});
  EXPECT_FALSE(cache().list_books().at(0).metadata.identifiers.empty());
  // The link is saved in spite of the cancellation; otherwise the next pull would not know that
  // this book has already come.
  EXPECT_EQ(links().size(), 1u);
}

TEST(AnotherAccount, GetsNothingOfAPullThatRanWhenItSignedIn) {
  // Four cases: the account changes at the first or second report, once while books are being read
  // and once while the pull is finishing.
  for (const auto phase : {Progress::Phase::scanning, Progress::Phase::finishing}) {
    for (int cut = 1; cut <= 2; ++cut) {
      SCOPED_TRACE(std::to_string(std::to_underlying(phase)) + " at " + std::to_string(cut));
      Books desk;
      desk.connect("kobo");
      desk.put("More.epub", epub("More"));
      int reports = 0;
      const auto report = desk.sync([&](Progress step) {
        // Reports of other phases return before the counter is touched, so cut counts within the
        // chosen phase only.
        if (step.phase != phase || ++reports != cut) return;
        desk.clock.advance(std::chrono::seconds(1));
        desk.sign_in("other");
      });
      EXPECT_EQ(report.end, End::stopped);
      EXPECT_TRUE(report.failed.empty());
      desk.get(desk.clients.core->sync([](Progress) {}));
      EXPECT_EQ(desk.cache().count_books(), 0u);
      for (const auto& book : desk.details()) EXPECT_EQ(book.library_book_id, std::nullopt);
      // The reader's two books and the added one are all still missing from the new account's
      // library, so none of them may have been linked to it.
      EXPECT_EQ(features::not_in_library(desk.devices, desk.id, {}), 3u);

      desk.sign_in("token");
      desk.sync();
      desk.get(desk.clients.core->sync([](Progress) {}));
      // Back in the first account, the books that came before the switch and those that come now
      // must add up to three, with none lost and none doubled.
      EXPECT_EQ(desk.cache().count_books(), 3u);
      for (const auto& book : desk.cache().list_books()) EXPECT_FALSE(book.metadata.identifiers.empty());
    }
  }
}

TEST_F(OnReader, HighlightsStayWithTheAccountForWhichTheyWereRead) {
  connect("kobo");
  bool has_switched = false;
  const auto switching = [&](Progress) {
    // Switches at the first report only, when the import has already begun for the first account.
    if (!std::exchange(has_switched, true)) sign_in("other");
  };
  features::import_highlights(devices, id, switching, {});
  ASSERT_TRUE(has_switched);
  EXPECT_TRUE(cache().highlights_with_key_prefix("kobo:").empty());
  // The new account gets the highlights by an import of its own, and all three are new to it. Had
  // the first import leaked, some would count as unchanged.
  EXPECT_EQ(features::import_highlights(devices, id, {}, {}).added, 3u);
}

TEST_F(OnReader, AKoboGetsTheCoverThatIsStoredHere) {
  const auto pictures = [&] {
    // Counts the cover files by their extension anywhere on the simulated Kobo, because only the
    // increase matters and not their names or number.
    return std::ranges::count_if(fs::recursive_directory_iterator(hub.folder / kind),
                                 [](const auto& entry) { return entry.path().extension() == ".parsed"; });
  };
  const Id book = import("dune.epub", epub("Dune"));
  // The cover has to be fetched before the send, which uses the picture that is stored here.
  ASSERT_TRUE(get(clients.covers->fetchCover(book, interface::CoverSize::thumbnail)));
  connect("kobo");
  const auto before = pictures();
  send({book});
  EXPECT_GT(pictures(), before);
}

TEST_F(OnReader, ProtectedHugeAndLongNamedBooksDoNotHoldUpTheOthers) {
  connect("kobo");
  const std::string bytes =
      small_epub({"<p>Bought.</p>"},
                 {{"META-INF/encryption.xml", "<encryption><EncryptionMethod Algorithm='aes'/></encryption>"}});
  put("Bought.epub", bytes);
  // The letter takes two bytes in UTF-8, so the name has 240 bytes and 245 with its extension.
  // That is just below the 255 that common file systems allow.
  put(support::repeated(120, "ж") + ".epub", epub("Long"));
  put("Huge.pdf", "%PDF-");
  fs::resize_file(hub.folder / "kobo/main/Huge.pdf", (512 << 20) + 1);

  const auto report = sync();
  // The reader's two books, the protected one and the one with the long name. Only the huge file
  // fails.
  EXPECT_EQ(report.added.size(), 4u);
  EXPECT_EQ(report.added_protected, 1u);
  ASSERT_EQ(report.failed.size(), 1u);
  EXPECT_EQ(report.failed[0].title, "Huge");
  EXPECT_EQ(report.failed[0].message, "this book's file is too big to add (536870913 bytes; at most 536870912)");

  const auto kept = cache().book(detail("Bought").library_book_id.value());
  EXPECT_EQ(kept->protection, "kobo_store");
  // The protected file is stored byte for byte as it lay on the reader. It can be kept in the
  // library, but sending it back is forbidden.
  EXPECT_EQ(kept->blake3, core::hex(core::blake3(bytes)));
  EXPECT_EQ(send({kept->id}).at(0).problem.value().library_category, core::ErrorCategory::forbidden);
}

TEST_F(OnReader, ARefusalOfTheServiceEndsThePullOnlyWhenItWouldHitEveryBook) {
  connect("generic");
  const auto refused = [&](int status, const std::string& category) {
    // Only the next upload gets this answer; later ones reach the service as usual. That is how
    // the second refusal below can hit one book and spare the other.
    service.answer_next("POST", "/v1/uploads", [=](support::Visit& visit) {
      visit.answer(status, R"({"type":"x","title":"Refused","status":400,"category":")" + category + "\"}");
    });
    return sync();
  };
  const auto full = refused(403, "quota_exceeded");
  EXPECT_EQ(full.end, End::stopped);
  EXPECT_FALSE(full.stop_reason.empty());
  // A full account would refuse every book, so the pull stops and blames none of them. Both are
  // still to come, which the next report shows with one failure and one addition.
  EXPECT_TRUE(full.added.empty() && full.failed.empty());
  const auto report = refused(409, "conflict");
  EXPECT_EQ(report.failed.size(), 1u);
  EXPECT_EQ(report.added.size(), 1u);
}

TEST_F(OnReader, AFileThatTheLibraryRefusesIsTriedAgainWhenAskedForOrChanged) {
  connect("generic");
  // Begins like a ZIP archive but is none, so it passes for an EPUB by its first bytes and fails
  // only when it is opened.
  put("Broken.epub", "PK\3\4 broken");
  EXPECT_EQ(sync().failed.size(), 1u);
  hub.unplug(kind);
  reconnect();
  // The failure is remembered across a new connection, so the same file is not tried at each
  // plugging. Asking for it, or changing the file, makes the pull try again.
  EXPECT_EQ(sync().failed.size(), 0u);
  EXPECT_EQ(features::add_all_to_library(devices, id, {}, {}).failed.size(), 1u);
  put("Broken.epub", epub("Mended"));
  EXPECT_EQ(sync().added.size(), 1u);
}

TEST_F(OnReader, ABookThatTheReaderDropsTwiceIsSkipped) {
  connect("generic");
  put("Books/A.pdf", large_pdf('a'));
  // The pull waits on the manual clock after a drop, and the test has to move that clock. So the
  // pull runs on a worker while this thread advances the time.
  const auto pulling = core.workers.start([&](const core::Stop&) {
    return sync([&](Progress step) {
      if (step.phase == Progress::Phase::scanning && step.done < 1000) hub.readers.fail_step(id, 1, ENODEV);
    });
  });
  for (int drop = 0; drop < 2; ++drop) {
    // Time may move only once the pull is waiting; advancing earlier would be over before the wait
    // began, and the pull would never wake. There is one such wait for each of the two drops.
    clock.await_waiter(std::chrono::seconds(1));
    clock.advance(std::chrono::seconds(1));
  }
  const auto report = pulling.wait({});
  // A book that is given up does not end the pull: it runs to completion, and the other two books
  // arrive.
  EXPECT_EQ(report.end, End::complete);
  EXPECT_EQ(report.added.size(), 2u);
  EXPECT_TRUE(report.failed.at(0).message.starts_with("The reader stopped responding"));
}

TEST_F(OnReader, ProgressAndHighlightsComeWithTheBooks) {
  const std::tuple<const char*, const char*, int> readers[] = {{"kobo", "The Salt Ledger", 52},
                                                               {"kindle", "The Lamplighter's Almanac", 50}};
  for (const auto& [reader, title, percent] : readers) {
    SCOPED_TRACE(reader);
    connect(reader);
    EXPECT_EQ(sync().auto_changes, 1u);
    EXPECT_NEAR(detail(title).progress.value().percent.value(), percent, 1);
    const Id book = detail(title).library_book_id.value();
    const auto reading = features::book_reading(*core.accounts.current(), book);
    EXPECT_EQ(reading.status, model::Shelf::reading);
    EXPECT_EQ(features::source_name(*core.accounts.current(), reading.progress.value()), devices.device(id)->name);
    EXPECT_EQ(features::import_highlights(devices, id, {}, {}), model::HighlightCaptureReport{.added = 3});

    const auto queued = cache().pending_summary().queued;
    hub.unplug(kind);
    reconnect();
    sync();
    EXPECT_EQ(features::import_highlights(devices, id, {}, {}), model::HighlightCaptureReport{.unchanged = 3});
    // Plugging the same reader in again must not queue anything for the service, as neither the
    // place nor the highlights are new.
    EXPECT_EQ(cache().pending_summary().queued, queued);
    EXPECT_EQ(get(clients.core->sync([](Progress) {})).rejected, 0u);
    EXPECT_EQ(features::mark_read_on_device(devices, id, detail(title).device_key, {}).written_to_device,
              kind == "kobo");
  }
}

// It tells its place at each plugging, which is no new reading.
TEST_F(OnReader, ItsPlaceIsTheNewestOnceAlsoWhenItsClockWasAhead) {
  connect("kobo");
  sync();
  const Id book = detail("The Salt Ledger").library_book_id.value();
  service::Account& account = *core.accounts.current();
  const auto reads = [&](int percent, const std::string& time) {
    // Writes the place straight into the Kobo's own database, as if it had been read there, with a
    // date of the test's choosing.
    core::Database(hub.folder / "kobo/main/.kobo/KoboReader.sqlite")
        .run("UPDATE content SET ___PercentRead = ?, DateLastRead = ? WHERE ReadStatus = 1", percent, time);
  };
  // Plugs the reader in anew, pulls, and gives the percent that the library shows. The words "as
  // before" are added when the pull queued nothing, that is, when it took the place for no new
  // reading.
  const auto shown = [&] {
    const auto queued = cache().pending_summary().queued;
    unplug(kind, id);
    connect(kind);
    sync();
    const double percent = features::book_reading(account, book).progress->percent;
    return std::to_string(std::lround(percent)) + (cache().pending_summary().queued == queued ? " as before" : "");
  };
  EXPECT_EQ(shown(), "52 as before");  // as of 2026, and the year is 2023
  // The Kobo's date lies ahead of this clock, yet its old place must not win over the one entered
  // by hand now.
  features::set_manual_progress(account, clock, book, 60);
  EXPECT_EQ(shown(), "60 as before");
  reads(70, core::utc_text(clock.unix_ms() / 1000 - 60));  // by now somebody has set its clock
  EXPECT_EQ(shown(), "70");
  EXPECT_EQ(shown(), "70 as before");
  reads(75, "1970-01-02T00:00:00Z");  // its battery was empty
  EXPECT_EQ(shown(), "75");
  EXPECT_EQ(shown(), "75 as before");
  features::set_manual_progress(account, clock, book, 80);
  EXPECT_EQ(shown(), "80 as before");
  // The entry made by hand is still the newest event after all the replugging.
  EXPECT_EQ(cache().reading_events(book).front().percent, 80);
}

TEST_F(OnReader, ABookThatIsMarkedAsFinishedThereIsAskedAboutThoughNobodyOpenedItAgain) {
  connect("kobo");
  sync();
  EXPECT_TRUE(clients.reading->markReadPrompts().empty());
  unplug(kind, id);
  // Only the status changes and the date of the last reading stays, so the finished mark has to be
  // noticed without a newer date.
  core::Database(hub.folder / "kobo/main/.kobo/KoboReader.sqlite")
      .run("UPDATE content SET ReadStatus = 2 WHERE ReadStatus = 1");
  connect(kind);
  sync();
  EXPECT_EQ(clients.reading->markReadPrompts().size(), 1u);
}

TEST_F(OnReader, ABookThatIsReadAgainOnAKindleIsAskedAboutAtItsEndOnly) {
  using namespace kindle_test;
  connect("kindle");
  const std::string title = "The Lamplighter's Almanac";
  const fs::path documents = hub.folder / "kindle/main/documents";
  const std::uint32_t length =
      formats::mobi::text_lengths(core::read_file(documents / (title + ".azw3"), 1 << 20)).kf8.value();
  // Writes the place into lpr and the end of the book into both fpr and erl. The furthest place
  // thus remains the end while the present place moves, which is how a second reading looks.
  const auto asks_at = [&](std::uint32_t place) {
    clock.advance(std::chrono::hours(24));
    // Places count from zero, so the last one is the length less one.
    const std::string now = whole(clock.unix_ms()), end = utf(std::to_string(length - 1));
    core::write_file(documents / (title + ".sdr") / (title + ".azw3r"),
                     sidecar(3, object("lpr", "\7\2" + utf(std::to_string(place)) + now) + object("fpr", end + now) +
                                    object("erl", end)));
    sync();
    return !clients.reading->markReadPrompts().empty();
  };
  EXPECT_TRUE(asks_at(length - 1));
  const Id book = detail(title).library_book_id.value();
  get(clients.reading->markAsRead(book));
  clock.advance(std::chrono::hours(24));
  get(clients.reading->setReadingStatus(book, model::Shelf::reading));
  // First at a tenth and then at a fifth of the book. The furthest place still says the end, but
  // it must neither raise the question nor mark the new reading as finished.
  for (const std::uint32_t part : {10, 5}) {
    EXPECT_FALSE(asks_at(length / part));
    EXPECT_FALSE(get(clients.reading->bookReading(book)).progress->reached_end);
  }
  EXPECT_TRUE(asks_at(length - 1));
}

TEST_F(OnReader, HowFarABookWasReadIsKnownThoughItIsRemovedAtOnce) {
  connect("kobo");
  sync();
  const Id book = detail("The Salt Ledger").library_book_id.value();
  unplug(kind, id);
  core::Database(hub.folder / "kobo/main/.kobo/KoboReader.sqlite")
      .run("UPDATE content SET ___PercentRead = 97, DateLastRead = ? WHERE ReadStatus = 1",
           core::utc_text(clock.unix_ms() / 1000 - 60));
  connect(kind);
  // Nothing is pulled between connecting and deleting, so deleting itself has to save the place
  // before the book is gone.
  EXPECT_TRUE(features::delete_books(devices, id, {detail("The Salt Ledger").device_key}, {}).empty());
  EXPECT_EQ(features::book_reading(*core.accounts.current(), book).progress->percent, 97);
}

TEST_F(OnReader, AKindlesPageBecomesAPercentByTheLibrarysFile) {
  connect("kindle");
  const fs::path sidecars = hub.folder / "kindle/main/documents/Maps.sdr";
  fs::create_directory(sidecars);
  core::write_file(sidecars / "Maps.pds", kindle_test::read_up_to("4 0 0"));
  put("documents/Maps.pdf", pdf_file({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Kids[]/Count 20>>"}));
  // Keeps the PDF out of the library at first. The reader gives only a page number, and without
  // the page count from the library's file no percent can be made of it.
  devices.set_auto_add_books(id, false);
  sync();
  EXPECT_EQ(detail("Maps").progress.value().short_label, "Opened");
  features::add_all_to_library(devices, id, {}, {});
  // Page 4 counts from zero, so it is the fifth of twenty pages, which is 25%.
  EXPECT_EQ(detail("Maps").progress.value().short_label, "25%");
}

TEST_F(OnReader, AKoboLearnsOfAReadBookThoughItWasNotEjected) {
  connect("kobo");
  EXPECT_EQ(features::mark_read_on_device(devices, id, detail("The Salt Ledger").device_key, {}).message,
            "Marked as read in your library and on your Kobo");
  // Pulled while the reader is still connected and has not been ejected. The mark must then also
  // outlast an unplugging without ejecting and one after it.
  sync();
  EXPECT_EQ(detail("The Salt Ledger").progress.value().label, "Finished on Kobo");
  hub.unplug(kind);
  reconnect();
  devices.eject(id, {});
  hub.unplug(kind);
  reconnect();
  sync();
  EXPECT_EQ(detail("The Salt Ledger").progress.value().label, "Finished on Kobo");
}

TEST(DeviceProgress, FollowsFromPositionsAndWhatIsKnownOfTheBook) {
  using enum model::PositionUnit;
  const auto at = [](std::uint64_t value) { return model::DevicePosition{value}; };
  // The cases below show how these are used: place 100 is 25% of the 400 locations and 50% of the
  // text length of 200, and 20 is the page count for when the reader gives none.
  const features::LibraryCopy copy{{"B01", 400, 200}, 20};
  // Pages count from zero, so page 0 of 10 is 10%. Percents are cut and not rounded: 979 of 1000
  // gives 97%. From 98% on the end counts as reached, unless the reader names the end itself, as
  // with 999 of 1000. Locations and text offsets use the library's figures only if the identity
  // fits, so B02 stays at Opened. A fraction below zero becomes 0, and one that is no number is
  // ignored.
  const std::pair<model::RawProgress, std::string> cases[] = {
      {{.last = at(0), .unit = page, .page_count = 10}, "10%"},
      {{.last = at(UINT64_MAX), .unit = page, .page_count = 10}, "Reached the end"},
      {{.last = at(4), .unit = page, .fraction = 0.9}, "25%"},
      {{.last = at(979), .unit = text_offset, .length = 1000}, "97%"},
      {{.last = at(10), .furthest = at(980), .unit = text_offset, .length = 1000}, "Reached the end"},
      {{.last = at(999), .unit = text_offset, .length = 1000, .end = 1000}, "99%"},
      {{.last = at(100), .unit = text_offset, .identity = "B01"}, "50%"},
      {{.last = at(100), .unit = location, .identity = "B01"}, "about 25%"},
      {{.last = at(100), .unit = location, .identity = "B02"}, "Opened"},
      {{.last = at(100), .unit = opaque, .fraction = 0.257}, "about 25%"},
      {{.unit = opaque, .fraction = -0.2}, "about 0%"},
      {{.unit = opaque, .fraction = NAN}, "Opened"}};
  for (auto [raw, label] : cases) {
    // raw is a copy of the table's entry, so it can be marked as opened here without repeating
    // that in each case.
    raw.opened = true;
    EXPECT_EQ(model::progress_view(features::compute_progress(raw, copy), "Kindle").short_label, label);
  }
  // Only the furthest place has a time, and that does not tell when the book was last read. The
  // time of the file is expected instead.
  const model::RawProgress undated{.furthest = {{.time = "2024-05-01T10:00:00Z"}}, .file_time = "2024-06-01T09:00:00Z"};
  EXPECT_EQ(features::compute_progress(undated, {}).last_read, undated.file_time);
}

}  // namespace
