/*
 * Drives an open book through the client interface, as an app would: open it, ask for resources,
 * save and flush places, resume, and look for highlights. The calls answer later, and get() waits
 * for their results. The tests also cover what happens to running work when the book is closed,
 * and which account a book belongs to when another one comes into use.
 */
#include "core/features/reader/reader.h"

#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"

using core::Id;

namespace {

struct Readers : testing::Test, support::Desk {
  // The blob and the book are tied together only by the blake3 hash of the bytes, so the field
  // must be computed from exactly what was stored.
  Id add_epub() {
    const std::string epub = small_epub({"<p>One</p>", "<p>Two</p>", "<p>Six</p>"});
    cache().put_blob(epub, cache::BlobKind::original, {});
    return add_book({{"title", "Emma"}, {"blake3", core::hex(core::blake3(epub))}});
  }
  std::shared_ptr<interface::ReaderBook> open(const Id& book) {
    return get(clients.reader->openReader(book, " Desk ", {}));
  }
  // Gives -1 for any plan other than staying at a stored place, as with a book that was never
  // read.
  double place(interface::ReaderBook& book) {
    const model::ResumePlan plan = get(book.resume({}));
    const auto* here = std::get_if<model::ResumeHere>(&plan);
    return here ? here->at.percent : -1;
  }
};

}  // namespace

TEST_F(Readers, ABookOpensWhereItWasClosed) {
  const Id id = add_epub();
  auto book = open(id);
  EXPECT_EQ(book->id(), id);
  EXPECT_EQ(book->title(), "Emma");
  EXPECT_EQ(book->spine().size(), 3);
  EXPECT_EQ(get(book->resource("1.xhtml")).bytes, "<p>Two</p>");
  EXPECT_EQ(failure(book->resource("../1.xhtml")), "../1.xhtml isn't in this book");
  EXPECT_EQ(place(*book), -1);

  const auto first = get(book->savePosition({.spine = 1}, false));
  // The first place also moves the book to a new reading status, and the answer carries that
  // change.
  EXPECT_TRUE(std::get<model::PositionWritten>(first).auto_change);
  const model::PagePosition page{.spine = 1, .progression = 0.5};
  // Too soon after the first save, so this place waits in the open book until flush writes it.
  EXPECT_TRUE(std::holds_alternative<model::PositionDeferred>(get(book->savePosition(page, false))));
  get(book->flush());
  // The three chapters have 10 bytes each, so the middle of the second is (10 + 5) / 30, or 50%.
  // The next line goes the other way.
  EXPECT_EQ(book->describe(page).percent, 50);
  EXPECT_EQ(book->locateTotal(0.5, {}).locator.href, "1.xhtml");
  // Closed before it is opened again, so the place can only come from what was stored.
  book.reset();
  EXPECT_EQ(place(*open(id)), 50);
}

TEST_F(Readers, AClosedBookIsNoLongerRead) {
  // 60 chapters of over a mebibyte each keep the search for the highlight busy long enough to be
  // interrupted.
  const std::string epub = small_epub(std::vector(60, "<body>" + std::string(1 << 20, ' ') + "</body>"));
  cache().put_blob(epub, cache::BlobKind::original, {});
  const Id id = add_book({{"title", "Emma"}, {"blake3", core::hex(core::blake3(epub))}});
  cache().record({core::sync::create("highlight", Id::random().text(),  // looked for in the whole text
                                     json::Value::Object{{"source", "kobo"},
                                                         {"source_key", "kobo:1"},
                                                         {"book_id", id.text()},
                                                         {"kind", "highlight"},
                                                         {"text", "One"}})});
  auto book = open(id);
  auto marks = book->highlightMarks(0, "One");
  // Drops the book while the search is under way. The answer must still arrive, as a cancellation,
  // or whoever waits for it would hang.
  book.reset();
  const auto found = loop.result(std::move(marks));
  ASSERT_FALSE(found);
  EXPECT_TRUE(found.error().is_cancelled());
}

// The account that is in use then has the same book, and must not get its place.
TEST_F(Readers, SavesForTheReaderWhoOpenedTheBook) {
  const Id id = add_epub();
  const auto book = open(id);
  // Held here because the next line puts another account in use, after which cache() means that
  // one.
  const auto account = core.accounts.current();
  core.accounts.open(folder / "other", {});
  cache().record({core::sync::set_field("book", id.text(), "title", "Emma")});
  get(book->savePosition({.spine = 1}, true));
  EXPECT_EQ(cache().book(id)->metadata.title, "Emma");
  EXPECT_EQ(cache().reading_events(id).size(), 0);
  // The forced save logs a start and a place, both in the account that opened the book.
  EXPECT_EQ(account->cache->reading_events(id).size(), 2);
}
