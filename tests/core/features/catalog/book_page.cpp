/*
 * Puts books with chosen file metadata and catalog links into a desk's library, then asks the book
 * page client for pages and checks what was gathered. The fixture is the desk as well as the test,
 * so its helpers build the JSON values that add_book takes and the tests read the results through
 * pages. What the catalog says is the canonical object stored in the book's own catalog_link
 * field, so no test prepares an answer of the service. Later tests change single fields and check
 * which source each value is then credited to.
 */
#include "core/features/catalog/book_page.h"

#include "core/interface/book_page.h"
#include "core/interface/library.h"
#include "tests/core/features/desk.h"

using core::Id;
using json::Value;
using Section = model::BookPageSection;

namespace {

struct BookPage : testing::Test, support::Desk {
  // What the catalog says of the edition that the book is linked to.
  Value link(Value::Object canonical) {
    return Value::Object{{"edition_id", Id::random().text()},
                         {"work_id", Id::random().text()},
                         {"method", "identifier"},
                         {"confidence", 1},
                         {"canonical", std::move(canonical)}};
  }
  static Value by(const char* author) { return Value::List{Value::Object{{"name", author}}}; }
  static Value series(const char* name, double index) { return Value::Object{{"name", name}, {"index", index}}; }
  static Value series_ref(const Id& id, const char* name) { return Value::Object{{"id", id.text()}, {"name", name}}; }

  // A blank follows each title, the last one too, so the expected strings end in one.
  static std::string titles(const std::vector<model::BookSummary>& books) {
    std::string titles;
    for (const model::BookSummary& book : books) titles += book.metadata.title + " ";
    return titles;
  }

  interface::BookPageClient& pages = *clients.book_page;
};

}  // namespace

TEST_F(BookPage, GathersWhatTheLibraryKnows) {
  const Id ann = Id::random(), saga = Id::random();
  const Id book = add_book(
      {{"metadata", Value::Object{{"title", "Two"},
                                  {"authors", by("Ann Lee")},
                                  {"series", series("River", 2)},
                                  {"language", "en"},
                                  {"description", "<p>One</p><p>Two</p>"}}},
       {"media_type", "application/epub+zip"},
       {"catalog_link", link({{"authors", Value::List{Value::Object{{"id", ann.text()}, {"name", "Ann LEE"}},
                                                      Value::Object{{"id", Id::random().text()}, {"name", "(Ghost)"}}}},
                              {"page_count", 320},
                              {"series_ref", series_ref(saga, "The River")}})}});
  add_book({{"title", "One"}, {"authors", by("Ann Lee")}, {"series", series("River", 1)}});
  // Fourteen books by the author, of which the page shows the first twelve. "One" is by her too
  // but belongs to the series, so it is listed there and not here.
  for (int year = 2001; year <= 2014; ++year)
    add_book({{"title", std::to_string(year)}, {"authors", by("Ann Lee")}, {"published", std::to_string(year)}});

  const model::BookPage page = get(pages.bookPage(book, true));
  EXPECT_EQ(page.description.size(), 2);
  EXPECT_EQ(titles(page.series), "One Two ");
  EXPECT_EQ(titles(page.by_author), "2001 2002 2003 2004 2005 2006 2007 2008 2009 2010 2011 2012 ");
  EXPECT_EQ(page.facts.at(0), (model::BookFact{"Pages", "320"}));
  EXPECT_EQ(page.facts.at(1), (model::BookFact{"Language", "English"}));
  // The catalog names two authors but only one link comes out: "Ann LEE" meets the file's "Ann
  // Lee" in spite of its capitals, and the other is no author of the file.
  ASSERT_EQ(page.author_links.size(), 1);
  EXPECT_EQ(page.author_links[0].author_id, ann);
  EXPECT_EQ(page.series_id, saga);
  EXPECT_EQ(page.sources->link_method, "identifier");
  EXPECT_EQ(page.sections, (std::vector{Section::overview, Section::about, Section::community, Section::details,
                                        Section::series, Section::author}));

  // A lone volume without author, description or catalog link. The sections for those fall away,
  // as does the series with no second book, and the highlight recorded next brings in its own
  // section.
  const Id plain = add_book({{"title", "Alone"}, {"series", series("Lake", 1)}});
  cache().record({core::sync::create("highlight", Id::random().text(),
                                     Value::Object{{"source", "manual"},
                                                   {"source_key", "manual:1"},
                                                   {"kind", "highlight"},
                                                   {"text", "a line"},
                                                   {"book_id", plain.text()}})});
  EXPECT_EQ(get(pages.bookPage(plain, true)).sections,
            (std::vector{Section::overview, Section::highlights, Section::details}));
  // The id of an author is no book of the library, which is a failure and not an empty page.
  EXPECT_EQ(failure(pages.bookPage(ann, true)), "That book isn't in your library.");
}

TEST_F(BookPage, TheNextVolumeOfALongSeriesLiesBesideTheBook) {
  std::vector<Id> volumes;
  for (int number = 1; number <= 40; ++number)
    volumes.push_back(add_book(
        {{"title", std::to_string(number)}, {"authors", by("Aki Mori")}, {"series", series("Kitsune", number)}}));
  // Twelve volumes are shown, starting one before the book: volume 20 gives 19 to 30. At the ends
  // the window is pushed back inside, so volume 1 gives 1 to 12 and volume 40 gives 29 to 40.
  EXPECT_EQ(titles(get(pages.bookPage(volumes[0], true)).series), "1 2 3 4 5 6 7 8 9 10 11 12 ");
  const model::BookPage page = get(pages.bookPage(volumes[19], true));
  EXPECT_EQ(titles(page.series), "19 20 21 22 23 24 25 26 27 28 29 30 ");
  // The 28 volumes that the window leaves out do not turn up as other books by the author.
  EXPECT_TRUE(page.by_author.empty());
  EXPECT_EQ(titles(get(pages.bookPage(volumes[39], true)).series), "29 30 31 32 33 34 35 36 37 38 39 40 ");
}

TEST_F(BookPage, IsShownWhateverTheNamesInTheFile) {
  // Neighbours are looked up by these names, so one that is very long, one of quotes and brackets
  // and one that is blank must not cost the reader the page.
  for (const std::string& name : {std::string(5'000, 'x'), std::string("\" or ("), std::string(" ")}) {
    const Id book = add_book({{"title", "One"}, {"authors", by(name.c_str())}, {"series", series(name.c_str(), 1)}});
    EXPECT_EQ(get(pages.bookPage(book, false)).book.id, book) << name;
  }
}

TEST_F(BookPage, FindsTheCatalogsSeriesByName) {
  const Id river = Id::random();
  const auto add = [&](double index, const char* catalog_name, const Id& id) {
    add_book({{"metadata", Value::Object{{"title", "Book"}, {"series", series("River", index)}}},
              {"catalog_link", link({{"series_ref", series_ref(id, catalog_name)}})}});
  };
  // All three books are in "River" by their files. The link of volume 1 names another series and
  // is passed over; of the two that fit, volume 2 wins over volume 3, though it was added later
  // and its name fits only without the article and the subtitle.
  add(1, "Omnibus", Id::random());
  add(3, "River", Id::random());
  add(2, "The River: A Saga", river);
  EXPECT_EQ(get(pages.seriesID("River")), river);
  EXPECT_EQ(get(pages.seriesID("Lake")), std::nullopt);
}

TEST_F(BookPage, ShowsWhoseWordCounts) {
  const Id book = add_book(
      {{"metadata", Value::Object{{"title", "From the file"}, {"publisher", "Harbour"}}},
       {"catalog_link", link({{"title", "From the catalog"},
                              {"publisher", "Quay"},
                              {"sources", Value::Object{{"title", "openlibrary"}, {"publisher", "hardcover"}}}})}});
  // Read anew each time, since every step below changes which sources still count.
  const auto summary = [&] { return get(pages.bookPage(book, false)).sources->summary; };
  EXPECT_EQ(summary(), "From Open Library and Hardcover");
  EXPECT_EQ(get(pages.useFileValue(book, "title")).metadata.title, "From the file");
  // The title was the only value from the first source, so that name leaves the summary.
  EXPECT_EQ(summary(), "From Hardcover");
  // The form starts from the book as it is, so that saving it changes the title alone.
  model::MetadataInput form = model::metadata_input(get(clients.core->book(book)));
  form.title = "Mine";
  get(clients.core->updateMetadata(book, form));
  EXPECT_EQ(summary(), "From Hardcover · edited by you");

  const auto fields = get(pages.bookPage(book, false)).sources->fields;
  // An edited title names no provider but keeps both other values beside it, which is what lets
  // the reader go back to either.
  EXPECT_EQ(fields.at(0),
            (model::FieldSource{
                "title", "Title", model::FieldOrigin::edited, {}, "From the catalog", "From the file", true, true}));
  EXPECT_EQ(fields.at(3), (model::FieldSource{"publisher", "Publisher", model::FieldOrigin::catalog, "Hardcover",
                                              "Quay", "Harbour", false, true}));
  EXPECT_EQ(get(pages.resetFieldToCatalog(book, "title")).metadata.title, "From the catalog");
  // Field names are matched with their case, so the label shown to readers is not accepted as a
  // name.
  EXPECT_EQ(failure(pages.useFileValue(book, "Title")), "Title can't come from the catalog.");
  EXPECT_NE(failure(pages.useFileValue(Id::random(), "title")), "");
}

TEST_F(BookPage, ChangesOnlyTheOneFieldOfAnOldBook) {
  // The fields lie directly on the book instead of under metadata, and there is no catalog link. A
  // reset then has nothing to put in place of the title, and must not lose the publisher when it
  // writes.
  const Id book = add_book({{"title", "Emma"}, {"publisher", "Harbour"}, {"language", "en"}});
  EXPECT_EQ(get(pages.bookPage(book, false)).sources->summary, "From the book's file · not matched yet");
  const auto shown = get(pages.resetFieldToCatalog(book, "title")).metadata;
  EXPECT_EQ(shown.title, "Emma");
  EXPECT_EQ(shown.publisher, "Harbour");
}
