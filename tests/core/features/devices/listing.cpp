/*
 * Checks that a book on a reader is matched to the right library book or to none, and that a pull
 * adds just what the library lacks. Tests fill the library with `import` and the reader with
 * `put`, then `pull` and read the match through `book_of` and `presence`. `connect` has to come
 * before `put`, as it sets the reader's kind, and it pulls at once, so books already on the reader
 * are in the library before the test goes on. Several tests remove the links in `devices.store`,
 * so that a match must be found by other means.
 */
#include "core/features/devices/listing.h"

#include "tests/core/features/devices/books.h"
#include "tests/core/formats/zip_maker.h"

namespace {

using core::Id;
using model::Progress;
using Presence = model::DevicePresenceState;

// The title is also the only text of the chapter, so two titles give two different files, while
// the author is the same for all and tells none apart.
std::string epub_of(const std::string& title) { return local::sample::epub(title, "Ada Ek", {{"One", {title}}}); }

// Kept free of gtest so that the plain and the parameterised fixture can both build on it.
struct Reader : support::Books {
  void connect(const std::string& as) {
    id = plug(kind = as);
    pull();
  }
  void put(const std::string& name, const std::string& title) {  // as another computer does
    // Only the generic reader keeps its books in a folder of their own: "2.epub" lands in
    // generic/main/Books there, but directly in kobo/main on a kobo.
    core::write_file(hub.folder / kind / "main" / (kind == "generic" ? "Books" : "") / name, epub_of(title));
  }
  // Returns how many books were added. A 0 can also mean that a book was left out as a possible
  // match, not only that all were recognised.
  std::size_t pull() {
    list();
    return sync().added.size();
  }
  Id import(const std::string& title) { return Books::import("book.epub", epub_of(title)); }
  void sign_in(const char* token) {
    Books::sign_in(token);
    get(clients.core->sync([](Progress) {}));
  }
  std::optional<Id> book_of(const std::string& title) { return detail(title).library_book_id; }
};

struct OneAnswer : testing::Test, Reader {};
struct OneAnswerOnEach : testing::TestWithParam<const char*>, Reader {};
INSTANTIATE_TEST_SUITE_P(, OneAnswerOnEach, testing::Values("kobo", "kindle", "generic"));

TEST_P(OneAnswerOnEach, WhatWasSentIsKnownUnderAnyTitleAlsoAtAnotherComputer) {
  const Id book = import("Dune"), other = import("Emma");
  connect(GetParam());
  for (const auto& sent : features::send_books(devices, id, {book, other}, {}, {}, {}))
    devices.store.remove_link(devices.reader(id)->info.stable_id, *sent.device_key);  // which only this one has
  // One book is renamed and the other deleted, so neither can be recognised by a title in the
  // library.
  cache().record({core::sync::set_field("book", book.text(), "title", "Arrakis"),
                  core::sync::delete_entity("book", other.text())});
  // The deleted book must not come back, although its file is still on the reader.
  EXPECT_EQ(pull(), 0u);
  EXPECT_EQ(book_of("Dune"), book);
  EXPECT_EQ(book_of("Emma"), std::nullopt);
  EXPECT_EQ(presence(book), Presence::update_available);
  EXPECT_EQ(features::not_in_library(devices, id, {}), 1u);
}

TEST_F(OneAnswer, ABookIsKnownAlsoWhenTheProgramEndedWhileItWasSent) {
  const Id book = import("Dune");
  connect("generic");
  const auto notes = hub.folder / kind / "main/.morvenhale/books.json";
  std::string then;
  // The callback reads the notes at each step, so `then` ends up with their state at the last step
  // reported before the send returned.
  const auto sent =
      features::send_books(devices, id, {book}, {}, [&](Progress) { then = core::read_file(notes, 1 << 20); }, {});
  devices.store.remove_link(devices.reader(id)->info.stable_id, *sent.at(0).device_key);
  unplug(kind, id);
  // The old notes go back while the reader is unplugged, so the next `connect` finds only what a
  // broken-off send would have left.
  core::write_file(notes, then);
  cache().record({core::sync::set_field("book", book.text(), "title", "Arrakis")});
  connect("generic");
  EXPECT_EQ(book_of("Dune"), book);
}

TEST_F(OneAnswer, AnotherFileUnderAUsedNameIsAnotherBook) {
  connect("generic");
  put("download.epub", "Emma");
  EXPECT_EQ(pull(), 1u);
  const Id emma = book_of("Emma").value();
  // With another title in the library, the next pull can't find the book by name and must still
  // add nothing.
  cache().record({core::sync::set_field("book", emma.text(), "title", "Emma Woodhouse")});
  EXPECT_EQ(pull(), 0u);
  EXPECT_EQ(book_of("Emma"), emma);
  // Same file name, other content: the earlier match must not pass to the new book, and the old
  // one no longer counts as on the device.
  put("download.epub", "Persuasion");
  EXPECT_EQ(pull(), 1u);
  EXPECT_NE(book_of("Persuasion"), emma);
  EXPECT_EQ(presence(emma), Presence::not_on_device);
}

TEST_F(OneAnswer, EachVolumeIsPulled) {
  const Id first = import("The Lantern Road: The First Night");
  connect("generic");
  put("2.epub", "The Lantern Road: The Second Night");
  put("3.epub", "The Lantern Road: The Last Night");
  // Lists without pulling, so the match is checked before either volume is in the library.
  features::list_books(devices, id, {}, {});
  EXPECT_EQ(presence(first), Presence::not_on_device);
  EXPECT_EQ(book_of("The Lantern Road: The Second Night"), std::nullopt);  // a removal would take the only copy
  EXPECT_EQ(pull(), 2u);
}

// Many comics have no other name than this. A removal would take the only copy.
TEST_F(OneAnswer, TheFirstVolumesOfTwoSeriesAreTwoBooks) {
  connect("kobo");
  for (const std::string series : {"Tin Moon", "Harbour"}) {
    std::filesystem::create_directories(hub.folder / "kobo/main" / series);
    // Both comics have the same file name; only the folder and the content, here the name of the
    // series, differ.
    core::write_file(hub.folder / "kobo/main" / series / "Volume 01.cbz", crafted_zip({{"1.jpg", series}}));
  }
  put("Harbour Nights.epub", "Volume 1");
  core::write_file(hub.folder / "kobo/main/Low Water.epub",  // by the same author
                   local::sample::epub("Volume 1", "Ada Ek", {{"Two", {"Two"}}}, {{{}, "9780306406157"}}));
  // Two comics and two EPUBs, though all four are called volume 1 in some form.
  EXPECT_EQ(pull(), 4u);
  for (const auto& book : features::books_on_device(devices, id, {}))
    devices.store.remove_link(devices.reader(id)->info.stable_id, book.device_key);  // as at another computer
  EXPECT_EQ(pull(), 0u);
}

// Nothing but their titles tells them apart.
TEST_F(OneAnswer, VolumesWithNamesOfTheirOwnAllComeIntoTheLibrary) {
  for (const char* reader : {"generic", "kobo"}) {  // which has not looked into them yet
    connect(reader);
    const char* titles[] = {"Diary of a Fox", "Diary of a Fox: Henhouse Rules", "Diary of a Fox: Dog Days"};
    // `substr(12)` leaves "ox" of the first title and "ox: Dog Days" of the last, so each file
    // gets a name of its own.
    for (const char* title : titles) put(std::string(title).substr(12) + "2.epub", title);
    // The kobo adds nothing, because the generic reader has already brought the same three books.
    EXPECT_EQ(pull(), reader == std::string("generic") ? 3u : 0u);
    for (const char* title : titles) {
      const auto books = cache().list_books();
      EXPECT_EQ(std::ranges::count(books, title, [](const auto& book) { return book.metadata.title; }), 1) << title;
    }
  }
}

TEST_F(OneAnswer, AVolumeThatIsAloneWithALikeOneComesWhenAllAreAskedFor) {
  const Id first = import("Diary of a Fox");
  connect("generic");
  put("2.epub", "Diary of a Fox: Henhouse Rules");
  EXPECT_EQ(pull(), 0u);
  // The likeness is only reported, not taken as a match, so asking for all can still add the
  // volume as a book of its own.
  EXPECT_EQ(detail("Diary of a Fox: Henhouse Rules").possible_book, model::PossibleBook{first});
  EXPECT_EQ(features::add_all_to_library(devices, id, {}, {}).added.size(), 1u);
  EXPECT_NE(book_of("Diary of a Fox: Henhouse Rules"), first);
  EXPECT_EQ(features::add_all_to_library(devices, id, {}, {}).added.size(), 0u);
}

TEST_F(OneAnswer, EachReaderOfAComputerHasALibraryOfTheirOwn) {
  connect("generic");
  const std::size_t books = cache().count_books();
  ASSERT_GT(books, 1u);
  const Id gone = cache().list_books()[0].id, renamed = cache().list_books()[1].id;
  // Both changes are synced before signing out, so that they hold when this account signs in
  // again.
  cache().record({core::sync::delete_entity("book", gone.text()),
                  core::sync::set_field("book", renamed.text(), "title", "Renamed")});
  get(clients.core->sync([](Progress) {}));
  EXPECT_EQ(pull(), 0u);
  sign_in("other");
  EXPECT_EQ(pull(), books);
  sign_in("token");
  EXPECT_EQ(pull(), 0u);
  // Back in the first account, the deleted book stays deleted and the renamed one is not added
  // twice: of two books, one would be left.
  EXPECT_EQ(cache().count_books(), books - 1);
}

}  // namespace
