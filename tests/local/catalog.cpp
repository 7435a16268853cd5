// The sample world's catalog, as the program meets it.
#include <gtest/gtest.h>

#include "core/interface/book_page.h"
#include "core/interface/catalog.h"
#include "core/interface/library.h"
#include "core/interface/live.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "tests/core/features/desk.h"

namespace {

using core::Id;
using local::sample::id_of;
using namespace std::chrono_literals;

// Desk is a base, so it is built before the constructor's body runs and service is there to take
// the sample world. gtest makes a new fixture for each test, so links and refusals of one test
// don't reach the next.
struct SampleWorld : testing::Test, support::Desk {
  SampleWorld() { service.add_sample_world(); }

  // Imports the sample files, syncs, and then reads the ids from the local cache. The map is keyed
  // by title, so of two books with one title the later would stay. The tests look titles up with
  // [], which gives a default Id for a title that isn't there.
  std::map<std::string, Id> add_books() {
    for (const auto& file : local::sample::write_books(folder / "books"))
      get(clients.core->importFile(file, [](auto) {}));
    get(clients.core->sync([](auto) {}));
    std::map<std::string, Id> books;
    for (const model::BookSummary& book : cache().list_books()) books[book.metadata.title] = book.id;
    return books;
  }
  // A link is looked for first, so sources must hold a value just for a book without a work_id.
  // Joining the words of several books lets one comparison show them all.
  std::string match_of(const Id& book) {
    const model::BookPage page = get(pages.bookPage(book, false));
    return page.book.work_id ? "linked" : page.sources.value().suggestion ? "suggested" : "none";
  }

  interface::BookPageClient& pages = *clients.book_page;
};

TEST_F(SampleWorld, BooksAreMatchedOrOfferedAndTheReaderDecides) {
  auto books = add_books();
  const Id scarlet = books["A Study in Scarlet"], pride = books["Pride and Prejudice"],
           time = books["The Time Machine"];
  EXPECT_EQ(match_of(scarlet) + match_of(pride) + match_of(books["Notes from the Allotment"]), "linkedsuggestednone");

  get(pages.confirmLinkSuggestion(pride));
  EXPECT_EQ(match_of(pride), "linked");
  EXPECT_EQ(get(pages.bookPage(pride, false)).description.size(), 2);
  get(pages.unlinkBook(pride));
  get(pages.rejectLinkSuggestion(time));
  get(pages.rejectLinkSuggestion(scarlet));  // it has none, and keeps its link
  // Unlinking leaves pride at "none", not back at "suggested": the offer isn't made again after
  // the reader took the link away.
  EXPECT_EQ(match_of(pride) + match_of(time) + match_of(scarlet), "nonenonelinked");

  // The series is reached from the book's own page, so this also needs scarlet to have kept its
  // link's series_id. The count of owned books depends on which files add_books imported.
  const model::SeriesPage series = get(pages.seriesPage(get(pages.bookPage(scarlet, false)).series_id.value()));
  EXPECT_EQ(series.books_line, "4 books · 1 shorter work");
  EXPECT_EQ(series.gaps_line, "Book 3 isn't in the catalog yet.");
  EXPECT_EQ(series.owned_count, 2);
  EXPECT_EQ(get(pages.authorPage("Arthur Conan Doyle")).author_id, id_of("author", "doyle"));
}

TEST_F(SampleWorld, AnOwnedBookIsTheSuggestedWorkThatItsReaderShelvesUnlessTheyRefused) {
  auto books = add_books();
  get(pages.rejectLinkSuggestion(books["The Time Machine"]));
  get(clients.social->saveProfile({"ada", "Ada", "", model::AccountVisibility::public_}));
  // Both works are shelved alike, so the refusal above is the one thing that can make their
  // results differ after the sync.
  for (const char* title : {"Pride and Prejudice", "The Time Machine"})
    get(clients.rate_read->setWorkShelf(id_of("work", title), model::Shelf::want_to_read, {}, "2023-11-14"));
  get(clients.core->sync([](auto) {}));
  EXPECT_EQ(match_of(books["Pride and Prejudice"]) + match_of(books["The Time Machine"]), "linkednone");
  // The shelf was set on the work and is read here through the owned book, so the link has to
  // carry it across.
  EXPECT_EQ(get(clients.reading->bookReading(books["Pride and Prejudice"])).status, model::Shelf::want_to_read);
}

TEST_F(SampleWorld, TitlesTellNamesakesApart) {
  // The same name is asked for twice. With no book of his in the library it means the later
  // Butler; once Hudibras is there, it means the poet.
  EXPECT_EQ(get(pages.authorProfile("Samuel Butler", {})).value().life_line, "1835–1902");
  add_book({{"title", "Hudibras"}, {"authors", json::Value::List{json::to_value(model::Author{"Samuel Butler"})}}});
  const model::AuthorProfile poet = get(pages.authorProfile("Samuel Butler", {})).value();
  EXPECT_EQ(poet.life_line, "1613–1680");
  // The first entry must point to the book just added, which shows that the title was matched and
  // not merely the name.
  EXPECT_TRUE(poet.bibliography.at(0).entries.at(0).library_book_id);
  EXPECT_FALSE(get(pages.authorProfile("Nobody", {})));
}

TEST_F(SampleWorld, PicturesAreThereOrSaidToBeMissing) {
  const auto has_cover = [&](const char* title) {
    // get unwraps the answer to the request, and has_value then tells whether there is a picture:
    // a missing cover is a successful answer without a value.
    return get(clients.covers->fetchWorkCover(id_of("work", title), interface::CoverSize::cover)).has_value();
  };
  EXPECT_TRUE(has_cover("Emma"));
  EXPECT_FALSE(has_cover("Lady Susan"));
  EXPECT_TRUE(get(pages.fetchAuthorPhoto(id_of("author", "twain"))));
  EXPECT_FALSE(get(pages.fetchAuthorPhoto(id_of("author", "warner"))));
  EXPECT_EQ(get(clients.buy->buyLinks(id_of("work", "Emma"))).items.at(1).detail, "Ebook");
}

TEST_F(SampleWorld, APendingWorkFillsInAndSaysSo) {
  const Id work = id_of("work", "The Lost World");
  bool is_told = false;
  // The handler holds references to is_told and work. Both are declared before listening, so they
  // are destroyed after it.
  const auto listening = clients.live->onEvent([&](const model::LiveEvent& event) {
    const auto* update = std::get_if<model::CatalogUpdated>(&event);
    // With |= a later event about something else can't turn the flag back to false.
    is_told |= update && update->kind == "work" && update->id == work;
  });
  clients.live->start();
  // start must have led to a standing stream before the search below sets off the update, or the
  // event could pass unheard.
  clock.await_waiter(45s);  // for news: the stream stands

  EXPECT_TRUE(get(clients.catalog_search->retryCatalogSearch("doyle lost")).more_coming);
  // Read before the clock moves, so the work is still pending.
  const model::CatalogWork early = get(pages.catalogWork(work));
  EXPECT_TRUE(early.pending && early.description.empty());

  // Somebody must be waiting for the 3 seconds before the clock jumps; a wait begun after the jump
  // would count from the new time and not end.
  clock.await_waiter(3s);
  clock.advance(3s);
  // The event arrives through the loop, so it has to run until the handler was called; reading the
  // work sooner could still find it pending.
  loop.until([&] { return is_told; });
  const model::CatalogWork late = get(pages.catalogWork(work));
  EXPECT_FALSE(late.pending || late.description.empty());
  EXPECT_EQ(get(clients.catalog_search->retryCatalogSearch("doyle lost")).items.at(0).year, "1912");
}

}  // namespace
