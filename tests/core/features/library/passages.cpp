/*
 * Checks to which book a clipping from a reading device is linked, by its title, its author and
 * the words it quotes. A test imports books with known text, captures clippings against an index
 * of the books then in the cache, and reads back from the stored highlights which book each one
 * got. A clipping without a book stays stored, and a later import or sync may still link it. So
 * the order of imports, captures and syncs in a test is part of what it checks.
 */
#include "core/features/library/passages.h"

#include "core/base/files.h"
#include "core/convert/azw3.h"
#include "core/features/highlights/capture.h"
#include "core/features/highlights/highlights.h"
#include "core/interface/library.h"
#include "core/interface/reader.h"
#include "local/sample/books.h"
#include "tests/core/features/desk.h"

namespace {

using core::Id;

// Tests cut passages out of this by position, and these may begin or end inside a word: the first
// 150 characters end with "tower" of "towering".
const std::string english =
    "Long ago, when people spoke languages quite different from our own, many fine cities already existed in the sunny "
    "lands of the world. There were towering palaces inhabited by kings, broad streets, narrow alleyways and winding "
    "lanes, sumptuous temples with golden statues, and busy markets selling wares from every corner of the earth. ";
// Positions count bytes, and an umlaut takes two. The first 150 bytes end right after "erhoben",
// so that cut splits no character.
const std::string german =
    "In alten Zeiten, als die Menschen noch in ganz anderen Sprachen redeten, gab es in den warmen Ländern schon große "
    "und prächtige Städte. Da erhoben sich die Paläste der Könige und Kaiser, da gab es breite Straßen und enge "
    "Gassen.";

// GoogleTest makes a new fixture for each test, so no books or clippings are carried over from one
// to the next.
struct Clippings : testing::Test, support::Desk {
  // Repeats the text until the chapter has at least 20'000 bytes. The text must not be empty, or
  // the loop would not end.
  static std::string epub(const std::string& title, const std::string& text, const std::string& author = "Ada Ek") {
    std::string all;
    while (all.size() < 20'000) all += text;
    return local::sample::epub(title, author, {{"One", {all}}});
  }
  // Writes the file under the given name, over an earlier one of that name, and syncs before it
  // returns, so that the book can be found by its name at once.
  Id import(const std::string& file, const std::string& name = "book.epub") {
    core::write_file(folder / name, file);
    const Id book = get(clients.core->importFile(folder / name, [](model::Progress) {})).book_id;
    sync();
    return book;
  }
  void sync() {  // a book is known by its name only after a while
    for (int pass = 0; pass < 2; ++pass) get(clients.core->sync([](model::Progress) {}));
  }
  // From a reader's clippings, also of books that it has no more.
  std::optional<Id> book_of(const std::string& text, const std::string& title = "Momo",
                            std::vector<model::DeviceBook> books = {}) {
    // The location is new for each call, "loc:0", then "loc:1", so that two clippings with one
    // title are not taken for the same mark. The author is written the other way round than in the
    // imported files.
    const model::DeviceAnnotation clipping{
        .title = title, .authors = {"Ek, Ada"}, .location = "loc:" + std::to_string(++marks_), .text = text};
    // The index is built anew for each capture, so it knows the books imported or deleted just
    // before.
    features::capture_highlights(core.edits, *core.accounts.current(), clock,
                                 {model::Vendor::amazon, {"one"}, {clipping}, std::move(books)},
                                 features::MatchIndex(cache().list_books()), {});
    return book_now(text);
  }
  // Finds the clipping by its text alone, so the texts within a test must differ. An empty result
  // means that it is stored without a book; one that is not stored at all throws.
  std::optional<Id> book_now(const std::string& text) {
    for (const model::Highlight& one : cache().list_highlights({}))
      if (one.text == text) return one.book_id;
    throw std::runtime_error("it is not stored");
  }

 private:
  int marks_ = 0;
};

TEST_F(Clippings, OfATranslationStayWithoutABookUntilItsTextIsThere) {
  const Id book = import(epub("Momo", english));
  // Title and author fit, but the passage is long enough to show that the book does not contain
  // it.
  EXPECT_EQ(book_of(german), std::nullopt);
  EXPECT_EQ(book_of(english.substr(0, 150)), book);
  EXPECT_EQ(book_of("Momo!"), book);                                             // too few words to tell
  cache().record(features::lost_highlight_links(*core.accounts.current(), {}));  // as when another book has come
  EXPECT_EQ(book_now(german), std::nullopt);
  const Id translation = import(epub("Momo", german));
  // The clipping was captured before this book came and is not captured again; the import alone
  // has to link it.
  EXPECT_EQ(book_now(german), translation);
}

TEST_F(Clippings, OfTwoBooksOfOneNameOnTheReaderStayWithoutABook) {
  import(epub("Momo", english));
  // The same short text finds its book in the test above. Here the device itself lists two books
  // of that title and author, so the title no longer says which one is meant.
  std::vector<model::DeviceBook> books{{.device_key = "1"}, {.device_key = "2"}};
  for (model::DeviceBook& one : books) one.metadata = {.title = "Momo", .authors = {{"Ada Ek"}}};
  books[1].metadata.language = "de";
  EXPECT_EQ(book_of("Momo!", "Momo", books), std::nullopt);
}

// A shop, a catalog and an edition each have their own.
TEST_F(Clippings, FindTheirBookUnderAnyOfItsNamesAndNoneThatOnlyLooksLikeIt) {
  // The soft hyphen stands inside "existed", as a device may keep it from a line break. The book's
  // text has the word without it, so the search must ignore it.
  const std::string passage = "many fine cities already exist\u00ADed in the sunny lands of the world";
  import(epub("Streets: The Workbook", german));
  import(epub("Finding Streets", german));
  const char* const titles[] = {"Streets", "Streets (Z-Library)", "Ek, Ada - Streets and Cities_ an Atlas",
                                "Nineteen Lanes"};
  for (const char* title : titles) EXPECT_EQ(book_of(passage + title, title), std::nullopt) << title;
  std::string text;
  // The title is appended to each passage to make four different texts, and the new book contains
  // each of them word for word.
  for (const char* title : titles) text += english + passage + title;
  const Id book = import(epub("Streets: A Novel", text));
  for (const char* title : titles) {
    EXPECT_EQ(book_now(passage + title), book) << title;
    // Leaving out "many " gives a text not stored yet, so this checks a new capture, while the
    // line before checks one that had been waiting.
    EXPECT_EQ(book_of(passage.substr(5) + title, title), book) << title;
  }
}

TEST_F(Clippings, OfABookThatIsAlsoInACollectionGoToItself) {
  const Id all = import(epub("Streets and Lanes", english + german)), one = import(epub("Streets", english)),
           other = import(epub("Lanes", german));
  // The three marks share a location and differ in title and text. They are captured in one call,
  // so none can profit from the linking of another.
  const auto mark = [](const std::string& title, const std::string& text) {
    return model::DeviceAnnotation{.title = title, .authors = {"Ek, Ada"}, .location = "loc:1", .text = text};
  };
  const std::string passage = english.substr(0, 150), passage_of_other = german.substr(0, 150);
  features::capture_highlights(
      core.edits, *core.accounts.current(), clock,
      {model::Vendor::amazon,
       {"one"},
       {mark("Streets", passage), mark("Lanes", passage_of_other), mark("Streets and Lanes", english.substr(60, 150))}},
      features::MatchIndex(cache().list_books()), {});
  // Each passage stands in two books, the collection and a single one, so the text cannot decide
  // and the title has to.
  EXPECT_EQ(book_now(passage), one);
  EXPECT_EQ(book_now(passage_of_other), other);
  EXPECT_EQ(book_now(english.substr(60, 150)), all);
}

TEST_F(Clippings, OfABookGoToItselfThoughACollectionWithItCameLater) {
  const Id one = import(epub("Streets", english));
  import(epub("Streets and Lanes", english + german));
  // The subtitle occurs in neither book, so what stands before the colon must be enough to prefer
  // the single book.
  EXPECT_EQ(book_of(english.substr(0, 150), "Streets: 92 Little Cities"), one);
}

// What they say is what the book's file said.
TEST_F(Clippings, FindTheirBookAlsoWhenTheCatalogHasRenamedIt) {
  const model::BookMetadata file{.title = "Streets: A Study of Provincial Life", .authors = {{"Ada Ek"}}};
  const model::CatalogLinkValue link{Id::random(), Id::random(), "user", 1, {{.title = "Streets"}}};
  // The book carries both the metadata of its file and that of the catalog, and the cache shows
  // the latter. A clipping of one word can be linked by title only, so the file's name must still
  // count.
  const Id book = add_book({{"metadata", json::to_value(file)}, {"catalog_link", json::to_value(link)}});
  EXPECT_EQ(cache().book(book).value().metadata.title, "Streets");
  EXPECT_EQ(book_of("Short", file.title), book);
}

TEST_F(Clippings, OfSingleWordsGoToTheOnlyBookThatIsCalledSoButForASubtitle) {
  const Id book = import(epub("Streets", english));
  EXPECT_EQ(book_of("Short", "Streets: A Novel"), book);
  // An equal title does not help a long passage that the book lacks.
  EXPECT_EQ(book_of(german, "Streets: A Novel"), std::nullopt);
  import(epub("Lanes: An Atlas", english));
  import(epub("Lanes: A Novel", english));
  // Two books are called so but for their subtitles, and one word cannot choose between them.
  EXPECT_EQ(book_of("Brief", "Lanes"), std::nullopt);
}

TEST_F(Clippings, OfANovelAreOfNoPictureBookThatIsOnlyCalledLikeIt) {
  import(local::sample::epub("Streets: The Graphic Novel", "Ada Ek", {{"One", {"Crash!"}}}));
  // The picture book holds only "Crash!", so the passage is not in it, and the clipping waits for
  // the book that has it.
  EXPECT_EQ(book_of(english.substr(0, 150), "Streets"), std::nullopt);
  const Id book = import(epub("Streets", english));
  EXPECT_EQ(book_now(english.substr(0, 150)), book);
}

TEST_F(Clippings, OfADeletedBookGoToACopyOfItAndToNoneThatIsOnlyLikeIt) {
  const Id book = import(epub("Streets", english));
  import(epub("Streets: An Atlas", german));
  EXPECT_EQ(book_of("Short", "Streets"), book);
  get(clients.core->deleteBooks({book}));
  sync();
  // The atlas is still there and shares the main title, but it must not inherit the clippings of
  // the deleted book.
  EXPECT_EQ(book_now("Short"), std::nullopt);
  EXPECT_EQ(book_of("Brief", "Streets"), std::nullopt);
  // The copy has more text than the deleted book, so it is recognised by its name and not by equal
  // bytes.
  const Id copy = import(epub("Streets", english + german));
  EXPECT_EQ(book_now("Short"), copy);
  EXPECT_EQ(book_of("Wide", "Streets: A Novel"), copy);
}

TEST_F(Clippings, WaitForATextThatIsNotOnThisComputerYet) {
  const Id book = import(convert::to_azw3(epub("Streets: A Novel", english), [](float) {}, {}).bytes, "book.azw3");
  const std::string passage = english.substr(0, 150);
  EXPECT_EQ(book_of(english.substr(20, 150), "Streets"), book);  // whose text is here, though no reader opened it
  const auto files = cache().book_blobs(book);
  // Removes the book's files but leaves the book itself, as on a computer that has not fetched
  // them yet.
  for (const cache::Blob& file : files) cache().remove_blob(file.hash);
  EXPECT_EQ(book_of(passage, "Streets (Z-Library)"), std::nullopt);
  sync();
  // A sync without the text must leave the clipping alone. Once the reader has been opened, the
  // next sync links it.
  EXPECT_EQ(book_now(passage), std::nullopt);
  get(clients.reader->openReader(book, "Desk", [](model::Progress) {}));
  sync();
  EXPECT_EQ(book_now(passage), book);
}

}  // namespace
