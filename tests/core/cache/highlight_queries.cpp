/*
 * Checks what the cache lists, counts, searches and picks for review. Three tests fill a library
 * with random highlights and compare the answers with plain SQL, or with the same choice made over
 * a full list; the others use small libraries with known answers. Results are mostly compared as
 * text with one id per line, so a wrong order fails as surely as a wrong member.
 */
#include <algorithm>
#include <random>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/sync/highlight.h"
#include "core/sync/review.h"
#include "tests/core/cache/library.h"
#include "tests/support/seed.h"

using core::Id;
using core::sync::add_to_set;
using core::sync::create;
using core::sync::delete_entity;
using core::sync::set_field;
using json::Value;
using model::Highlight;
using model::HighlightOrder;
using model::HighlightQuery;
using support::Library;
using support::now;
using support::remote;

namespace {

// Pads the number to twelve digits, so 900 ends in 000000000900 and ids sort as their numbers do.
// The number must not be negative.
Id numbered(int number) {
  const std::string digits = std::to_string(number);
  return Id::parse("0190a0b1-0000-7000-8000-" + std::string(12 - digits.size(), '0') + digits);
}

// The same form in which Library::rows returns a single column, so the two can be compared
// directly.
std::string ids(const std::vector<Highlight>& highlights) {
  std::string text;
  for (const Highlight& highlight : highlights) text += highlight.id.text() + "\n";
  return text;
}

// Highlights that are alike in much and lack much; some deleted, hidden or never created.
struct RandomHighlights {
  // The same seed gives the same library. Operations are gathered first and applied in one call;
  // the hiding comes after that.
  RandomHighlights(Library& library, unsigned seed) : random(seed) {
    std::vector<model::SyncOp> ops;
    // Only 20 different milliseconds for several hundred operations, so many stamps lie together
    // and the later sort keys get work to do.
    const auto add = [&](model::SyncOp op) { ops.push_back(remote(std::move(op), now + pick(20))); };
    for (int book = 0; book < 3; ++book) {
      // Takes one of Ärger, ärger and wind, so books can share a title and their order then falls
      // to the id.
      add(set_field("book", numbered(900 + book).text(), "title", words[2 + pick(3)]));
      // Book 902 is deleted, and highlights may also name 903, which is never written. Both count
      // as having no book, like a missing book_id.
      if (book == 2) add(delete_entity("book", numbered(900 + book).text()));
    }
    for (int i = 0; i < 150; ++i) {
      const std::string highlight = numbered(i).text();
      Value::Object fields{{"source", "kobo"}, {"source_key", "kobo:" + word() + ":" + std::to_string(i)}};
      // Leaves out about half of the optional fields, so that missing values turn up in each
      // filter and sort key.
      const auto set = [&](const char* field, Value value) {
        if (pick(2)) fields[field] = std::move(value);
      };
      set("text", word());
      set("note", word());
      set("kind", pick(3) ? "note" : "bookmark");
      set("book_id", numbered(900 + pick(4)).text());
      set("source_title", word());
      set("colour", pick(2) ? " Blue " : "pink");
      set("favourite", true);
      set("highlighted_at", core::utc_text(now / 1000 + pick(5)));
      set("location", Value::Object{{"scheme", "page"}, {"start", pick(9)}});
      if (pick(2)) {
        // The review lies zero to three days before now, so some highlights are due and others are
        // not.
        auto review = core::sync::schedule({}, model::ReviewChoice(pick(4)), (now - 86'400'000 * pick(4)) / 1000);
        fields["review"] = json::to_value(review);
      }
      if (pick(9)) add(create("highlight", highlight, fields));
      // Up to three tags from the first five words; one highlight can hold both sea and Sea.
      for (int tags = pick(4); tags-- > 0;) add(add_to_set("highlight", highlight, "tags", words[pick(5)]));
      if (pick(9) == 0) add(delete_entity("highlight", highlight));
    }
    library.cache.apply_remote(ops, "c");
    for (int i = 0; i < 150; i += 10) library.cache.set_highlight_hidden(numbered(i), true);
  }

  // Gives 0 to below - 1; below must be greater than zero. A plain remainder gives the same
  // numbers with each standard library, which the standard distributions do not promise.
  int pick(int below) { return static_cast<int>(random() % below); }
  std::string word() { return words[pick(std::size(words))]; }

  // The order matters: titles are taken from places 2 to 4 and tags from 0 to 4. The words differ
  // in case, also outside ASCII, and include an empty text and one with quotes.
  static constexpr const char* words[] = {"sea", "Sea", "Ärger", "ärger", "wind", "sea wind", "", "say \"so\""};
  std::mt19937 random;
};

}  // namespace

// The plain statements say what is meant; those of the program are made to be fast.
TEST(HighlightQueries, ListsAndFacetsEqualThePlainStatements) {
  Library library;
  RandomHighlights highlights(library, support::seed());

  // The test for NULL is needed because NULL NOT IN (...) is NULL as soon as the list has an
  // entry, and WHERE drops such a row.
  const std::string of_no_book = "(h.book_id IS NULL OR h.book_id NOT IN (SELECT id FROM books WHERE deleted = 0))";
  // IS NULL is 0 or 1, so rows without a value come last. The id at the end makes the order
  // complete; without it, ties could differ between the two statements and under a limit.
  const auto newest = "h.highlighted_at IS NULL, h.highlighted_at DESC, h.created_hlc DESC, h.id";
  const auto place = "h.loc_sort IS NULL, h.loc_sort, h.created_hlc, h.id";
  for (int round = 0; round < 200; ++round) {
    HighlightQuery query;
    std::string joins, order = newest, where = "h.live = 1";
    // Each filter is used in about one round of four, so the rounds cover many mixtures of them.
    const auto maybe = [&] { return highlights.pick(4) == 0; };
    const auto need = [&](const std::string& condition) { where += " AND " + condition; };
    // The blocks from here on overwrite order, so their sequence is the precedence: a due date
    // beats a book, a search beats a due date, and an order asked for beats them all.
    if (maybe()) query.book_id = numbered(900), need("h.book_id = '" + numbered(900).text() + "'"), order = place;
    if (maybe()) {
      query.due_by = core::utc_text(now / 1000 + 86'400);
      // A highlight without a due date also passes, but stands behind the dated ones.
      need("(h.due IS NULL OR h.due <= '" + *query.due_by + "')");
      order = "h.due IS NULL, h.due, h.created_hlc, h.id";
    }
    if (maybe()) {
      // The search is trimmed, and its word is matched as a beginning without regard to case.
      query.search = " SEA ";
      joins = " JOIN highlights_fts x ON x.id = h.id";
      need("highlights_fts MATCH '\"sea\"*'");
      order = "x.rank, h.id";
    }
    if (maybe()) {
      // Must find Ärger as well as ärger, so the folding has to reach beyond ASCII, which lower()
      // of plain SQLite does not.
      query.tag = "ÄRGER";
      need("EXISTS (SELECT 1 FROM highlight_tags t WHERE t.highlight_id = h.id AND t.tag_fold = 'ärger')");
    }
    if (maybe()) query.favourites_only = true, need("h.favourite = 1");
    if (maybe()) query.unmatched_only = true, need(of_no_book);
    if (maybe()) query.colour = "BLUE ", need("lower(trim(json_extract(h.doc, '$.colour'))) = 'blue'");
    if (maybe()) query.has_note = true, need("json_extract(h.doc, '$.note') IS NOT NULL");
    // has_note has three states: true, false and not asked. The first check keeps this line from
    // overturning a true set just above.
    if (!query.has_note && maybe()) query.has_note = false, need("json_extract(h.doc, '$.note') IS NULL");
    if (maybe())
      query.include_bookmarks = true;
    else
      need("h.kind <> 'bookmark'");
    if (maybe()) query.order = HighlightOrder::newest, order = newest;
    if (maybe()) {
      query.order = HighlightOrder::location;
      order = std::string("h.book_id IS NULL, h.book_id, h.source_title, ") + place;
    }
    std::string plain = "SELECT h.id FROM highlights h" + joins + " WHERE " + where + " ORDER BY " + order;
    EXPECT_EQ(ids(library.cache.list_highlights(query)), library.rows(plain)) << plain;
    // The limit can be 0, which must give an empty list and not an unlimited one.
    query.limit = highlights.pick(5);
    EXPECT_EQ(ids(library.cache.list_highlights(query)),
              library.rows(plain + " LIMIT " + std::to_string(*query.limit)));
  }

  std::string tags, books;
  // Tags are grouped by their fold and shown in the spelling that sorts first, so Sea stands for
  // sea if both are in use. Rows are counted: a highlight with both spellings adds 2. Bookmarks
  // count here, but not in the books and totals below.
  for (const auto& [name, count] : library.cache.highlight_tags()) tags += name + "|" + std::to_string(count) + "\n";
  EXPECT_EQ(tags, library.rows("SELECT min(t.tag) || '|' || count(*) FROM highlight_tags t JOIN highlights h ON h.id = "
                               "t.highlight_id AND h.live = 1 GROUP BY t.tag_fold ORDER BY t.tag_fold"));
  for (const auto& [book, count] : library.cache.highlight_books())
    books += book.text() + "|" + std::to_string(count) + "\n";
  // The join leaves out highlights whose book is deleted or unknown.
  EXPECT_EQ(books,
            library.rows("SELECT h.book_id || '|' || count(*) FROM highlights h JOIN books b ON b.id = h.book_id "
                         "AND b.deleted = 0 WHERE h.live = 1 AND h.kind <> 'bookmark' GROUP BY h.book_id "
                         "ORDER BY min(b.sort_title), h.book_id"));
  // sum over no rows is NULL, hence the coalesce to 0.
  const auto counts = library.cache.highlight_counts();
  EXPECT_EQ(std::to_string(counts.all) + " " + std::to_string(counts.favourites) + " " +
                std::to_string(counts.unmatched) + "\n",
            library.rows("SELECT count(*) || ' ' || coalesce(sum(favourite), 0) || ' ' || coalesce(sum(" + of_no_book +
                         "), 0) FROM highlights h WHERE live = 1 AND kind <> 'bookmark'"));
}

TEST(HighlightQueries, AReviewSessionIsTheChoiceFromAllHighlights) {
  Library library;
  const RandomHighlights highlights(library, support::seed());
  // A due date this far ahead takes in each live highlight that is no bookmark, whether due or
  // not.
  const auto all = library.cache.list_highlights({.due_by = "9999-12-31T23:59:59Z"});
  std::vector<core::sync::ReviewCandidate> candidates;
  // Candidates keep the order of all, because the choice comes back as positions that are looked
  // up there below.
  for (const Highlight& highlight : all) candidates.push_back({highlight.review, highlight.favourite});
  // From no items at all to 500, more than the 150 highlights made, so both ends of the range are
  // met.
  for (const std::uint32_t size : {0, 1, 5, 20, 50, 500}) {
    for (const std::uint64_t days : {0, 1, 3}) {
      const std::uint64_t seconds = now / 1000 + days * 86'400;
      const auto expected = core::sync::choose_for_review(candidates, seconds, size);
      const auto session = library.cache.review_session(seconds, size);
      std::vector<Highlight> items;
      for (const std::size_t chosen : expected.chosen) items.push_back(all[chosen]);
      EXPECT_EQ(ids(session.items), ids(items)) << size << " after " << days;
      EXPECT_EQ(session.done, expected.done);
      EXPECT_EQ(session.total, expected.total);
    }
  }
}

TEST(HighlightQueries, ASeedShufflesAllHighlightsBeforeTheLimit) {
  Library library;
  const RandomHighlights highlights(library, 1);
  HighlightQuery query{.order = HighlightOrder::shuffled, .shuffle_seed = 7};
  auto expected = library.cache.list_highlights({});
  // Sorts by the key made from seed and id, so the order does not depend on how the list was read.
  std::ranges::sort(expected, {},
                    [](const Highlight& highlight) { return core::sync::shuffle_key(7, highlight.id.text()); });
  EXPECT_EQ(ids(library.cache.list_highlights(query)), ids(expected));
  // The limit takes the first three of the whole shuffled list. Shuffling only the three newest
  // would give other ids.
  expected.resize(3);
  query.limit = 3;
  EXPECT_EQ(ids(library.cache.list_highlights(query)), ids(expected));
  query.limit = 0;
  EXPECT_TRUE(library.cache.list_highlights(query).empty());
}

TEST(HighlightQueries, SearchTakesEveryTextAsPlainWords) {
  Library library;
  library.cache.apply_remote({{remote(create("highlight", numbered(1).text(),
                                             Value::Object{{"text", "So it \"goes\" on, don’t it"},
                                                           {"source_title", "Łódzka Straße 海辺のカフカ"}}),
                                      now)}},
                             "c");
  // Read as FTS5 syntax, OR, text: and NEAR would find this highlight; as plain words they find
  // nothing, since xyz, text and near are not in it. A lone quote or blank holds no word and so
  // sets no condition. The text with a NUL needs its length given, or it would end after so.
  const std::pair<std::string, bool> cases[] = {
      {"goes so", true},
      {"go\"", true},
      {"\"", true},
      {" \t", true},
      {std::string("so\0on", 5), true},
      {"so OR xyz", false},
      {"text:so", false},
      {"NEAR(so it)", false},
      {"-on", true},
      {"dont it", true},
      {"strasse", true},
      {"LODZKA go", true},
      {"lodz xyz", false},
      {"カフカ", true},
      {"カフカ　海辺", true},  // the blank of a Japanese keyboard
  };
  // There is one highlight, so the size is 1 or 0 and compares directly with is_found.
  for (const auto& [words, is_found] : cases)
    EXPECT_EQ(library.cache.list_highlights({.search = words}).size(), is_found) << words;
}

TEST(HighlightQueries, SearchReadsEveryScriptAsItIsTyped) {
  Library library;
  const char* const texts[] = {"كتاب قديم",  "كِتَابٌ جَدِيدٌ",   "تاریخ ایران",  "تاريخ ايران",
                               "ὁ λόγος ἦν", "Ο ΛΟΓΟΣ ΤΟΥ", "दिल की बात",   "दाल चावल",
                               "בְּרֵאשִׁית",     "בראשית ברא",  "Фёдор, Фёдор", "а Федор — и Пётр"};
  std::vector<model::SyncOp> ops;
  // The place in the list becomes the id, so the two Russian texts are 10 and 11 below.
  for (int i = 0; const char* text : texts) {
    ops.push_back(remote(create("highlight", numbered(i).text(), Value::Object{{"text", text}}), now + i));
    ++i;
  }
  library.cache.apply_remote(ops, "c");
  // Vowel points, accents and letter variants are ignored, so most words find two texts. The Hindi
  // vowel signs must stay: without them दिल and दाल would be the same word and the count would be
  // 2.
  const std::pair<const char*, std::size_t> cases[] = {{"كتاب", 2},   {"تاریخ", 2}, {"λογος", 2}, {"दिल", 1},
                                                       {"בראשית", 2}, {"федор", 2}, {"Фёдор", 2}, {"Федор – и", 1}};
  for (const auto& [words, count] : cases)
    EXPECT_EQ(library.cache.list_highlights({.search = words}).size(), count) << words;
  EXPECT_EQ(ids(library.cache.list_highlights({.search = "Фёдор"})),
            numbered(10).text() + "\n" + numbered(11).text() + "\n")
      << "what is spelled alike stands first";
}

TEST(HighlightQueries, SearchFindsTheBookByWhatItIsCalledNow) {
  Library library;
  const std::string book = numbered(900).text();
  const Value authors = Value::List{Value::Object{{"name", "Wei Zhang"}}};
  // All stamps are equal, so neither newness nor order of arrival can explain the ranking below.
  library.cache.apply_remote(
      {{remote(set_field("book", book, "title", "Liquidity"), now),
        remote(set_field("book", book, "authors", authors), now),
        remote(create("highlight", numbered(1).text(),
                      Value::Object{{"text", "Prices rose"}, {"book_id", book}, {"source_title", "1706.93478v1"}}),
               now),
        remote(create("highlight", numbered(2).text(), Value::Object{{"text", "as Zhang says of liquidity"}}), now)}},
      "c");
  // 1706 is found through the highlight's own source_title although the book has another title by
  // now. In the second search one word comes from the book's author and the other from the text.
  for (const char* words : {"1706", "zhang prices"})
    EXPECT_EQ(ids(library.cache.list_highlights({.search = words})), numbered(1).text() + "\n") << words;
  // On equal rank the lower id would come first, so 2 before 1 shows that the text weighs more
  // than the book.
  for (const char* words : {"liquid", "ZHANG"})  // behind what says it in its text
    EXPECT_EQ(ids(library.cache.list_highlights({.search = words})),
              numbered(2).text() + "\n" + numbered(1).text() + "\n")
        << words;
}

TEST(HighlightQueries, AKeyPrefixIsAPlainBeginning) {
  Library library;
  std::vector<model::SyncOp> ops;
  // The keys are near misses of kc:ä1: with a longer number, a capital Ä, and an underscore that
  // LIKE would read as a wildcard.
  const char* const keys[] = {"kc:ä1:x", "kc:ä1:y", "kc:ä10:x", "kc:_1:x", "kc:Ä1:x"};
  for (int i = 0; i < 5; ++i)
    ops.push_back(remote(create("highlight", numbered(i).text(), Value::Object{{"source_key", keys[i]}}), now + i));
  ops.push_back(remote(delete_entity("highlight", numbered(1).text()), now));
  library.cache.apply_remote(ops, "c");
  // The result holds the second highlight too: a deletion does not take it out of this list.
  EXPECT_EQ(ids(library.cache.highlights_with_key_prefix("kc:ä1:")),
            numbered(0).text() + "\n" + numbered(1).text() + "\n");
  EXPECT_EQ(library.cache.highlights_with_key_prefix("").size(), 5u);
  // A percent sign stands for itself, and no key has one.
  EXPECT_EQ(library.cache.highlights_with_key_prefix("kc:%").size(), 0u);
}

TEST(HighlightQueries, ADamagedDocumentIsLeftOutOfLists) {
  Library library;
  std::vector<model::SyncOp> ops;
  for (int i = 0; i < 3; ++i)
    ops.push_back(remote(create("highlight", numbered(i).text(),
                                Value::Object{{"source_key", "k"}, {"text", "sea"}, {"note", "n"}, {"colour", "blue"}}),
                         now + 2'999));
  library.cache.apply_remote(ops, "c");
  const std::string one = numbered(2).text() + "\n";
  // The first text is cut-off JSON, the second valid JSON that is not an object. Highlight 1 gets
  // an object with nothing in it, so only highlight 2 stays whole.
  for (const std::string damaged : {"{\"id\"", "[]"}) {
    library.file.run("UPDATE highlights SET doc = ?, created_hlc = 'x' WHERE id = ?", damaged, numbered(0).text());
    library.file.run("UPDATE highlights SET doc = '{}' WHERE id = ?", numbered(1).text());
    const cache::Cache& cache = library.cache;
    EXPECT_EQ(ids(cache.list_highlights({})), one);
    // With three rows and a limit of 2, damaged rows that used up places could push out the good
    // one.
    EXPECT_EQ(ids(cache.list_highlights({.order = HighlightOrder::shuffled, .limit = 2})), one);
    EXPECT_EQ(ids(cache.list_highlights({.search = "sea", .colour = "blue", .has_note = true})), one);
    EXPECT_EQ(ids(cache.highlights_with_key_prefix("k")), one);
    EXPECT_EQ(cache.highlight(numbered(0)), std::nullopt);
    EXPECT_EQ(cache.highlight_summary_entries().size(), 1u);
    // The creation time comes from the stamp in whole seconds, so 2'999 ms count as 2.
    EXPECT_EQ(cache.highlight_summary_entries()[0].created, (now + 2'999) / 1000);
    EXPECT_EQ(ids(cache.review_session(now / 1000, 3).items), one);
  }
}
