/*
 * Tests searches over the library and the saved shelves that are built on them. The first test
 * makes random queries, runs each through the cache, and compares the books with those that Finds
 * picks by looking at one book after another. Both sides use the same parser, so it is the search
 * that is checked, not the parsing. The tests after it give fixed texts and the number or titles
 * of the books they must find; the last two cover how shelves are placed, changed, restored and
 * sorted.
 */
#include <algorithm>

#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/cache/error.h"
#include "core/model/library/query.h"
#include "tests/core/cache/random_books.h"
#include "tests/support/seed.h"

using namespace model::query;
using core::lower;
using support::Library;
using Texts = std::vector<std::string>;

namespace {

// Looks at one book, without a database.
struct Finds {
  // Only references are kept, so the book must outlive this object. metadata is taken from book
  // and must stay behind it.
  const model::BookSummary& book;
  const model::BookMetadata& metadata = book.metadata;

  // The cast to the base variant lets std::visit pick the overload for the kind of query. And, Or
  // and Not call back into this one for their members, so a query is walked as a tree.
  bool operator()(const Query& query) const { return std::visit(*this, static_cast<const Query::variant&>(query)); }
  // With no members, And holds for each book and Or for none.
  bool operator()(const And& all) const { return std::ranges::all_of(all.members, *this); }
  bool operator()(const Or& any) const { return std::ranges::any_of(any.members, *this); }
  bool operator()(const Not& negation) const { return !(*this)(negation.member.at(0)); }

  template <class T>
  static bool holds(const T& own, Op op, const T& value) {
    switch (op) {
      case Op::contains:
        // Numbers cannot be folded or searched for a part, so this branch is compiled for strings
        // alone. A number never contains another.
        if constexpr (std::is_same_v<T, std::string>) return core::folded(own).contains(core::folded(value));
        return false;
      case Op::equal: return own == value;
      case Op::less: return own < value;
      case Op::less_or_equal: return own <= value;
      case Op::greater: return own > value;
      case Op::greater_or_equal: return own >= value;
    }
    return false;
  }
  // The book's text is lowered here but the value is not, so equal and the order signs expect a
  // value in lower case. One matching text is enough. An empty list matches nothing, so a book
  // without a publisher fails "publisher<x" as well as "publisher>x".
  static bool any(const Texts& texts, Op op, const std::string& value) {
    return std::ranges::any_of(texts, [&](const std::string& text) { return holds(lower(text), op, value); });
  }
  Texts authors() const {
    Texts names;
    for (const model::Author& author : metadata.authors) names.push_back(author.name);
    return names;
  }
  static Texts one(const std::optional<std::string>& text) { return text ? Texts{*text} : Texts(); }
  Texts series() const { return metadata.series ? Texts{metadata.series->name} : Texts(); }

  bool operator()(const Text& term) const {
    // The whole term must stand within a single text, so it cannot begin in one author's name and
    // end in the next. The description is not among these texts.
    for (const Texts& texts :
         {Texts{metadata.title}, series(), authors(), metadata.tags, book.genres, book.other_subjects})
      if (any(texts, Op::contains, term.text)) return true;
    return false;
  }
  bool operator()(const Has& has) const {
    switch (has.field) {
      case HasField::author: return !metadata.authors.empty();
      case HasField::series: return metadata.series.has_value();
      case HasField::tag: return !metadata.tags.empty();
      case HasField::genre: return !book.genres.empty();
      case HasField::collection: return !book.collections.empty();
      // An empty description counts as none.
      case HasField::description: return !metadata.description.value_or("").empty();
      case HasField::file: return book.blake3.has_value();
    }
    return false;
  }
  // Compares the exact name, without lowering or folding either side.
  bool operator()(const OnShelf& shelf) const { return std::ranges::count(book.collections, shelf.name) > 0; }
  bool operator()(const Compare& compare) const {
    // std::get throws if the value has another type, so text fields need a string, the series
    // index a double and the size a 64-bit integer.
    const auto is = [&](const Texts& texts) { return any(texts, compare.op, std::get<std::string>(compare.value)); };
    switch (compare.field) {
      case Field::title: return is({metadata.title});
      case Field::author: return is(authors());
      case Field::series: return is(series());
      // A book with a series but no index fails each comparison, not just some of them.
      case Field::series_index:
        return metadata.series && metadata.series->index &&
               holds(*metadata.series->index, compare.op, std::get<double>(compare.value));
      case Field::tag: return is(metadata.tags);
      case Field::genre: return is(book.genres);
      case Field::collection: return is(book.collections);
      case Field::language: return is(one(metadata.language));
      case Field::publisher: return is(one(metadata.publisher));
      case Field::published: return is(one(metadata.published));
      case Field::description: return is(one(metadata.description));
      case Field::status: return is(one(book.status));
      case Field::format:
        // "format=epub" would otherwise compare "epub" with "application/epub+zip" and never
        // match. Other formats are compared with the media type as it is written.
        if (std::get<std::string>(compare.value) == "epub" && (compare.op == Op::contains || compare.op == Op::equal))
          return book.media_type == "application/epub+zip";
        return is(one(book.media_type));
      case Field::size: return book.size && holds(*book.size, compare.op, std::get<std::int64_t>(compare.value));
    }
    return false;
  }
};

// Makes the text of a query, at most depth levels of parentheses deep. Whatever it returns must
// parse, because the caller takes the parsed value without asking.
std::string random_query(support::RandomBooks& books, int depth) {
  const auto quoted = [&] {
    std::string text = "\"";
    // A quote inside a word gets a backslash, so that it does not end the quoted text early.
    for (const char c : books.word()) (c == '"' ? text += '\\' : text) += c;
    return text + "\"";
  };
  const auto one_of = [&](std::initializer_list<const char*> texts) {
    return std::string(texts.begin()[books.pick(static_cast<int>(texts.size()))]);
  };
  // Even with depth left, some queries end here with a single term, so trees of uneven shape come
  // up too.
  if (depth > 0 && books.pick(3)) {
    const std::string left = random_query(books, depth - 1), right = random_query(books, depth - 1);
    return one_of({"(", "-(", "not ("}) + left + one_of({" or ", " and ", " "}) + right + ")";
  }
  switch (books.pick(6)) {
    case 0: return quoted();
    case 1: return "has:" + one_of({"author", "series", "tag", "genre", "collection", "desc", "file"});
    // Sizes and series indexes share these numbers, so a size, which is whole, also meets "0.5".
    case 2:
      return one_of({"size", "index"}) + one_of({":", "<", "<=", ">", ">="}) +
             one_of({"0", "0.5", "1", "1024", "2048"});
    case 3: return one_of({"author", "tag", "genre", "collection"}) + one_of({":", "="}) + quoted();
    case 4:
      return one_of({"format:epub", "format=text/plain", "format:text", "format>b", "status:ready", "genre=fantasy"});
    default:
      return one_of({"title", "series", "lang", "publisher", "year", "desc"}) +
             one_of({":", "=", "<", "<=", ">", ">="}) + quoted();
  }
}

}  // namespace

TEST(Shelves, WhateverParsesFindsTheBooksThatItDescribes) {
  Library library;
  support::RandomBooks books(library, support::seed());
  // Lists the books once. Results are compared as lists, so a search must also return them in this
  // order.
  const auto all = library.cache.list_books();
  int found_some = 0;
  const auto check = [&](const std::string& text) {
    const Query query = parse(text).value();
    std::vector<model::BookSummary> expected;
    for (const model::BookSummary& book : all)
      if (Finds{book}(query)) expected.push_back(book);
    EXPECT_EQ(library.cache.query_books(text, {}), expected) << text;
    // Counts the queries that divide the library. Those that find nothing or everything would
    // agree too easily.
    found_some += !expected.empty() && expected.size() < all.size();
  };
  // Depths 0 to 5 come in turn, 50 queries of each.
  for (int i = 0; i < 300; ++i) check(random_query(books, i % 6));
  // At least 101 of the 300 must tell books apart, or the comparison above would prove little.
  EXPECT_GT(found_some, 100);
  // Both queries have the same lowered name and differ only in the exact one. They are built by
  // hand and go to find_books, past the parser.
  for (const std::string name : {"sea", "Sea"}) {
    const Query query = OnShelf{name, lower(name)};
    std::vector<model::BookSummary> expected;
    std::ranges::copy_if(all, std::back_inserter(expected), [&](const auto& book) { return Finds{book}(query); });
    EXPECT_EQ(library.cache.find_books(query, {}), expected) << name;
  }

  // As long and as deep as queries get. SQLite takes neither a thousand terms in a row nor so many open parentheses.
  std::string words, either, choice = "sea", chain = "sea";
  // 2'048 terms in a row, and below 800 alternatives with "wind" as one more.
  for (int i = 0; i < 2'048; ++i) words += "e ";
  for (int i = 0; i < 800; ++i) either += "x or ";
  for (int i = 0; i < 64; ++i) {
    // Each turn adds one pair of parentheses, 64 in the end.
    choice = "b (size>0 or " + choice + ")";
    // 64 is even, so the signs cancel out and the chain finds what "sea" finds.
    chain = "-" + chain;
  }
  // The cuts fall between terms: 2'000 characters are 400 times "x or " and 1'000 times "e ". The
  // first part thus ends in "or", which the negated group completes.
  const std::string both = "not (" + either.substr(0, 2'000) + "-(" + words.substr(0, 2'000) + "))";
  for (const std::string& text : {words, either + "wind", choice, chain, both}) check(text);
}

TEST(Shelves, FindBooksAsCataloguesWriteThem) {
  Library library;
  const std::string id = core::Id::random().text();
  library.cache.record({core::sync::set_field("book", id, "title", "War and Peace"),
                        core::sync::set_field("book", id, "authors", json::Value::List{"Leo Tolstoy"})});
  // The author's name may be turned round, stand before or after the title, or follow "by", and
  // "&" counts as "and".
  for (const char* text : {"Tolstoy, Leo", "Leo Tolstoy - War and Peace", "War and Peace – Tolstoy; Leo", "war & peace",
                           "War and Peace by Leo Tolstoy"})
    EXPECT_EQ(library.cache.query_books(text, {}).size(), 1u) << text;
  EXPECT_EQ(library.cache.search("tolstoy and war by leo", {}).size(), 1u);
  // The book has the surname and "war" but no Anna, so a name turned round still needs all its
  // parts.
  EXPECT_EQ(library.cache.query_books("Tolstoy, Anna - war", {}).size(), 0u);
}

TEST(Shelves, FindTitlesThatAreTypedWithOtherSigns) {
  Library library;
  // The titles have curly and straight apostrophes, a hyphen and a plain blank, so that stored and
  // typed signs differ in both directions.
  for (const char* title : {"Ender’s Game", "The Handmaid's Tale", "Mrs Dalloway", "Oh", "Catch 22", "Moby-Dick"})
    library.cache.record({core::sync::set_field("book", core::Id::random().text(), "title", title)});
  // Signs may be missing, added or of another kind: "enders game" finds the curly "Ender’s Game",
  // and "catch-22" finds "Catch 22".
  for (const char* text : {"enders game", "ender's", "Ender’s Game!", "handmaids tale", "“Handmaid’s Tale”",
                           "Mrs. Dalloway", "title:\"enders game\"", "Oh?", "catch-22", "\"moby dick\""})
    EXPECT_EQ(library.cache.query_books(text, {}).size(), 1u) << text;
  // Nothing is left to search for once the signs are gone, and that must find no book rather than
  // all six.
  for (const char* text : {"?", "...", "\"\\\"\"", "-"})
    EXPECT_EQ(library.cache.query_books(text, {}).size(), 0u) << text;
}

TEST(Shelves, FindAuthorsHoweverTheirInitialsAreWritten) {
  const char* const ways[] = {"H. G. Wells", "H.G. Wells", "HG Wells", "Wells, H.G."};
  for (const char* written : ways) {
    // A new library for each spelling, so the one book found is the one written in that way. All
    // 16 pairs of written and typed are tried.
    Library library;
    const std::string id = core::Id::random().text();
    library.cache.record({core::sync::set_field("book", id, "authors", json::Value::List{written}),
                          core::sync::set_field("book", id, "title", "Kipps")});
    for (const char* typed : ways)
      EXPECT_EQ(library.cache.query_books(typed, {}).size(), 1u) << written << ", " << typed;
    // A wrong initial, no letters at all, and the right initials in the wrong order.
    for (const char* other : {"H.B. Wells", "...", "G.H."})
      EXPECT_EQ(library.cache.query_books(other, {}).size(), 0u) << written << ", " << other;
  }
}

TEST(Shelves, FindAVolumeByItsNumberBesideOtherWords) {
  Library library;
  // Title and series are the same in all three, so only the index can tell them apart.
  for (const double index : {5.0, 6.0, 2.5})
    library.cache.record({core::sync::set_field(
        "book", core::Id::random().text(), "metadata",
        json::Value::Object{{"title", "Sourcery"},
                            {"series", json::Value::Object{{"name", "Discworld"}, {"index", index}}}})});
  // A number picks a volume only beside other words, so "5" alone finds nothing. In "discworld -5"
  // it is a negated term and no volume; none of the texts has a 5, so all three stay.
  const std::pair<const char*, std::size_t> cases[] = {
      {"Discworld #5", 1}, {"discworld 6", 1}, {"discworld 2.5", 1}, {"Sourcery (Discworld, #5)", 1},
      {"discworld 7", 0},  {"5", 0},           {"discworld -5", 3}};
  for (const auto& [text, count] : cases) EXPECT_EQ(library.cache.query_books(text, {}).size(), count) << text;
}

TEST(Shelves, KnowALanguageByItsNameAndByEveryCode) {
  Library library;
  // The first four are Spanish in different forms. "est" is there because it begins like "es" but
  // is another language.
  for (const char* language : {"es", "spa", "es-MX", "Spanish", "est", "en", "pt-BR", "eo"})
    library.cache.record({core::sync::set_field("book", core::Id::random().text(), "language", language)});
  // A name or a bare code finds all four forms, while "es-MX" with its region finds one. The
  // negation gives the other four of the eight.
  const std::pair<const char*, std::size_t> cases[] = {
      {"language:Spanish", 4},  {"lang:es", 4},         {"language=spa", 4}, {"language:es-MX", 1},
      {"-language:spanish", 4}, {"lang:portuguese", 1}, {"lang:eo", 1},      {"lang:Klingon", 0}};
  for (const auto& [text, count] : cases) EXPECT_EQ(library.cache.query_books(text, {}).size(), count) << text;
}

TEST(Shelves, KnowWhatIsReadByTheLastThatWasSaidOfAWork) {
  Library library;
  const std::string work = core::Id::random().text();
  // Adds a book with a status and, if asked, links it to the one shared work. The link comes in as
  // a remote op, the rest as local edits.
  const auto add = [&](const char* title, const json::Value& status, bool has_work = false) {
    const std::string id = core::Id::random().text();
    library.cache.record({core::sync::set_field("book", id, "title", title),
                          core::sync::set_field("book", id, "reading_status", status)});
    const json::Value::Object link{{"work_id", work}};
    if (has_work)
      library.cache.apply_remote({{support::remote(core::sync::set_field("book", id, "catalog_link", link), 1)}}, "c");
    // Moves the clock so that the next status has a later stamp, which decides which one was said
    // last.
    library.clock.advance(std::chrono::seconds(1));
  };
  add("Emma", "read"), add("Kipps", "reading"), add("Ulysses", "want_to_read"), add("Walden", nullptr);
  // Both copies belong to the same work. The second status is the later one, so "reading" counts
  // for both and "status:read" finds neither.
  add("Nana", "read", true), add("Nana", "reading", true);
  // The titles are joined in the order of the results, so the order is checked along with the
  // books.
  const auto titles = [&](const char* query) {
    std::string titles;
    for (const model::BookSummary& book : library.cache.query_books(query, {})) titles += book.metadata.title + " ";
    return titles;
  };
  EXPECT_EQ(titles("status:read"), "Emma ");
  EXPECT_EQ(titles("status=Reading"), "Kipps Nana Nana ");
  // Blanks stand for the underscores of "want_to_read", and a status that no book has adds
  // nothing.
  EXPECT_EQ(titles("status:\"want to read\" or status:dnf"), "Ulysses ");
  // Walden has a null status, which is neither of the two, so the negations keep it.
  EXPECT_EQ(titles("-status:read -status:reading"), "Ulysses Walden ");
  // A later status on the work itself overrides what was said of its books, and both copies turn
  // to "read".
  library.cache.record({core::sync::set_field("shelved_work", work, "reading_status", "read")});
  EXPECT_EQ(titles("status:read"), "Emma Nana Nana ");
}

TEST(Shelves, AreKeptInTheirOrder) {
  using model::SortKey;
  Library library;
  cache::Cache& cache = library.cache;
  library.cache.record({core::sync::set_field("book", core::Id::random().text(), "title", "Sea")});
  // The blanks around the name are dropped. The false in the sort is stored as a minus before the
  // key, "-added" below.
  const auto first = cache.create_shelf(" Sea ", "sea", {SortKey::added, false});
  const auto second = cache.create_shelf("Wind", "wind", {});
  EXPECT_EQ(first.name, "Sea");
  EXPECT_EQ(cache.shelves(), (std::vector{first, second}));
  EXPECT_EQ(cache.shelf_books(first.id).size(), 1u);
  EXPECT_EQ(library.rows("SELECT sort || position FROM smart_shelves ORDER BY position"), "-added0\ntitle1\n");

  cache.delete_shelf(first.id);
  // With position 0 free and 1 taken, the new shelf gets 2: it goes behind the highest position,
  // and the gap is not filled.
  EXPECT_EQ(cache.create_shelf("Last", "", {}).position, 2);
  // The shelf returns with its old id and its old position 0, which is why that place had to stay
  // free.
  cache.restore_shelf(first);
  cache.update_shelf(second.id, "Stone ", "stone", {SortKey::series});
  EXPECT_EQ(cache.shelf(first.id), first);
  // An update leaves the position alone.
  EXPECT_EQ(cache.shelf(second.id), (model::SmartShelf{second.id, "Stone", "stone", {SortKey::series}, 1}));

  const std::string before = library.contents();
  // The query does not parse, so neither call may store anything, not even the new name.
  EXPECT_THROW(cache.create_shelf("Bad", "(", {}), cache::CacheError);
  EXPECT_THROW(cache.update_shelf(first.id, "Bad", "(", {}), cache::CacheError);
  const core::Id missing = core::Id::random();
  // Deleting a shelf that does not exist passes quietly, while reading or updating one throws.
  cache.delete_shelf(missing);
  for (const auto& use : {std::function([&] { cache.shelf_books(missing); }),
                          std::function([&] { cache.update_shelf(missing, "", "", {}); })}) {
    try {
      use();
      ADD_FAILURE();
    } catch (const cache::CacheError& error) { EXPECT_EQ(error.what(), "not found: shelf " + missing.text()); }
  }
  EXPECT_EQ(library.contents(), before);
}

TEST(Shelves, AnUnknownOrderIsThatOfTitles) {
  using model::SortKey;
  Library library;
  const auto shelf = library.cache.create_shelf("S", "", {});
  // An unknown word falls back to the title, but a minus before it still counts. "Author" is
  // unknown because of its capital.
  const std::pair<std::string, model::BookSort> cases[] = {
      {"", {}},
      {"Author", {}},
      {"-", {SortKey::title, false}},
      {"-zzz", {SortKey::title, false}},
      {"series", {SortKey::series}},
      {"-modified", {SortKey::modified, false}},
  };
  for (const auto& [text, expected] : cases) {
    // Written straight into the table, since create_shelf takes a typed sort and could not store
    // an unknown word.
    library.file.run("UPDATE smart_shelves SET sort = ?", text);
    EXPECT_EQ(library.cache.shelf(shelf.id)->sort, expected) << text;
  }
}
