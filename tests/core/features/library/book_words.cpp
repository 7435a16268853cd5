/*
 * Checks how a highlight taken from a reader's clippings gets its book, or is stored without one.
 * The fixture imports a generated EPUB and syncs, so that the library knows the book before a
 * clipping is matched with it. A clipping then goes through capture_highlights, and its text is
 * the key by which the stored highlight is read back from the cache. The same title and author are
 * used throughout, so only the words and the list of books on the device decide the outcome.
 */
#include "core/features/library/book_words.h"

#include "core/base/files.h"
#include "core/features/highlights/capture.h"
#include "core/features/highlights/highlights.h"
#include "core/interface/library.h"
#include "local/sample/books.h"
#include "tests/core/features/desk.h"

namespace {

const std::string english =
    "Long ago, when people spoke languages quite different from our own, many fine cities already existed in the sunny "
    "lands of the world. There were towering palaces inhabited by kings, broad streets, narrow alleyways and winding "
    "lanes, sumptuous temples with golden statues, and busy markets selling wares from every corner of the earth. ";
const std::string german =
    "In alten Zeiten, als die Menschen noch in ganz anderen Sprachen redeten, gab es in den warmen Ländern schon große "
    "und prächtige Städte. Da erhoben sich die Paläste der Könige und Kaiser, da gab es breite Straßen und enge "
    "Gassen.";

struct Clippings : testing::Test, support::Desk {
  core::Id import(const std::string& text) {
    // The passage is repeated up to at least 20,000 bytes; an empty text would never end this
    // loop.
    std::string all;
    while (all.size() < 20'000) all += text;
    core::write_file(folder / "momo.epub", local::sample::epub("Momo", "Ada Ek", {{"One", {all}}}));
    const core::Id book = get(clients.core->importFile(folder / "momo.epub", [](model::Progress) {})).book_id;
    get(clients.core->sync([](model::Progress) {}));
    return book;
  }
  // From a reader's clippings, also of books that it has no more.
  std::optional<core::Id> book_of(const std::string& text, std::vector<model::DeviceBook> books = {}) {
    // The counter gives each clipping a place of its own, loc:1, loc:2 and so on, so two of them
    // never share a location.
    const model::DeviceAnnotation clipping{
        .title = "Momo", .authors = {"Ada Ek"}, .location = "loc:" + std::to_string(++marks_), .text = text};
    features::capture_highlights(core.edits, *core.accounts.current(), clock,
                                 {model::Vendor::amazon, {"one"}, {clipping}, std::move(books)},
                                 features::MatchIndex(cache().list_books()), {});
    return book_now(text);
  }
  // Throws where no highlight has this text, so an empty result means only one thing: stored, but
  // without a book.
  std::optional<core::Id> book_now(const std::string& text) {
    for (const model::Highlight& one : cache().list_highlights({}))
      if (one.text == text) return one.book_id;
    throw std::runtime_error("it is not stored");
  }

 private:
  int marks_ = 0;
};

TEST_F(Clippings, OfATranslationStayWithoutABookUntilItsTextIsThere) {
  const core::Id book = import(english);
  EXPECT_EQ(book_of(german), std::nullopt);
  // This passage is plain ASCII, so the cut at byte 150 can't split a character.
  EXPECT_EQ(book_of(english.substr(0, 150)), book);
  EXPECT_EQ(book_of("Momo!"), book);                                             // too few words to tell
  cache().record(features::lost_highlight_links(*core.accounts.current(), {}));  // as when another book has come
  // The later pass over stored highlights has to come to the same answer as the capture did.
  EXPECT_EQ(book_now(german), std::nullopt);
}

TEST_F(Clippings, OfTwoBooksOfOneNameOnTheReaderStayWithoutABook) {
  import(english);
  // Both have the clipping's title and author. The library holds one such book, and with no device
  // books the same "Momo!" finds it in the test above; here the second one on the reader leaves it
  // open which was meant.
  std::vector<model::DeviceBook> books{{.device_key = "1"}, {.device_key = "2"}};
  for (model::DeviceBook& one : books) one.metadata = {.title = "Momo", .authors = {{"Ada Ek"}}};
  books[1].metadata.language = "de";
  EXPECT_EQ(book_of("Momo!", books), std::nullopt);
}

}  // namespace
