/*
 * Checks the reading board and the timeline through the reading client of a test desk. Books and
 * statuses go into the sync cache, the client builds columns of cards from them, and the tests
 * compare these as one flat text or card by card. The clock is part of the data: it moves on
 * between books, so that the order by activity can be told from the order by title. With one
 * exception, statuses and progress are recorded straight in the cache and skip the client's own
 * setters.
 */
#include "core/interface/reading.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"
#include "tests/core/features/desk.h"

using core::Id;
using core::sync::set_field;
using model::BoardSort;

namespace {

struct Board : testing::Test, support::Desk {
  interface::ReadingClient& reading = *clients.reading;

  // A null author leaves the list of authors empty, and a null status records nothing, so the book
  // then has no status field at all. The clock moves a day after the book is added and before its
  // status is recorded, which gives books made one after the other distinct times: the first
  // status falls on 2023-11-15T22:13:20Z, the next a day later.
  Id book(const char* title, const char* author, const json::Value& status) {
    json::Value::List authors;
    if (author) authors.push_back(json::Value::Object{{"name", author}});
    const Id id = add_book({{"title", title}, {"authors", authors}});
    clock.advance(std::chrono::hours(24));
    if (!status.is_null()) cache().record({set_field("book", id.text(), "reading_status", status)});
    return id;
  }
  std::string titles(BoardSort sort) {  // column by column
    // A bar follows every column, even an empty one, so the bars before a title tell its column:
    // two bars mean the third.
    std::string text;
    for (const model::BoardColumn& column : get(reading.readingBoard(sort))) {
      for (const model::BoardCard& card : column.cards) text += card.title + ", ";
      text += "| ";
    }
    return text;
  }
};

}  // namespace

TEST_F(Board, EachBookStandsInItsColumnAsTheReaderSortsThem) {
  EXPECT_EQ(titles(BoardSort::title), "| | | | | ");
  book("The Tempest", "shakespeare", model::Shelf::read);
  book("Emma", "Austen", model::Shelf::read);
  book("Beowulf", nullptr, model::Shelf::read);
  book("Persuasion", "Austen", {});
  book("A Sea", "Woolf", {});
  // A status the program doesn't know puts the book in the last column, with those that have none.
  book("Kim", "Kipling", "some_day");
  // The article doesn't count: "A Sea" is sorted under S, behind "Persuasion".
  EXPECT_EQ(titles(BoardSort::title), "| | Beowulf, Emma, The Tempest, | | Kim, Persuasion, A Sea, | ");
  // A book without an author goes behind the others of its column.
  EXPECT_EQ(titles(BoardSort::author), "| | Emma, The Tempest, Beowulf, | | Persuasion, Kim, A Sea, | ");
  // The status recorded last comes first, so "Beowulf" leads. "Persuasion" was added a day before
  // "A Sea" and still precedes it: adding a book is no activity, and the title decides.
  EXPECT_EQ(titles(BoardSort::recent_activity), "| | Beowulf, Emma, The Tempest, | | Kim, Persuasion, A Sea, | ");
}

TEST_F(Board, ACardTellsHowFarTheReaderIs) {
  const Id emma = book("Emma", "Jane Austen", model::Shelf::reading), work = Id::random();
  cache().set_meta("reading.source_name.k1", "Kobo Libra");
  const model::ReadingProgress progress{
      .percent = 42.9, .approximate = true, .source = "k1", .updated_at = "2024-02-01T10:00:00.5Z"};
  cache().record(
      {core::sync::set_progress(emma, progress), set_field("shelved_work", work.text(), "reading_status", "reading")});

  const auto cards = get(reading.readingBoard(BoardSort::recent_activity)).at(1).cards;
  ASSERT_EQ(cards.size(), 2);
  // The percentage is cut, not rounded: 42.9 gives 42. Below, the half second is dropped from the
  // time as well.
  EXPECT_EQ(cards[0].percent, 42);
  EXPECT_EQ(cards[0].last_activity, "2024-02-01T10:00:00Z");
  EXPECT_EQ(accessibility_label(cards[0]), "Emma by Jane Austen, about 42%, on Kobo Libra");
  EXPECT_EQ(cards[1].id, work);
  // Nothing but the shelf status is known of this work, so its activity is the moment that was
  // recorded, 24 hours after the desk's clock began.
  EXPECT_EQ(cards[1].last_activity, "2023-11-15T22:13:20Z");
  EXPECT_EQ(accessibility_label(cards[1]), "Untitled, not in your library");
}

TEST_F(Board, AnImportIsNoActivity) {
  book("Emma", "Jane Austen", model::Shelf::reading);
  clock.advance(std::chrono::hours(24));
  model::SyncOp status = set_field("shelved_work", Id::random().text(), "reading_status", "reading");
  // This status is a day newer than Emma's, so it would lead the column if the time of an "api"
  // operation counted as activity.
  status.op_id = Id::random(), status.hlc = model::Hlc{clock.unix_ms(), 0, "api"}.text();
  cache().apply_remote({&status, 1}, "");
  EXPECT_EQ(titles(BoardSort::recent_activity), "| Emma, Untitled, | | | | ");
}

TEST_F(Board, AWorkHasOneCardThatOfTheCopyWhichWasReadLast) {
  const json::Value link = json::Value::Object{{"work_id", Id::random().text()}};
  const Id epub = add_book({{"title", "Emma"}, {"catalog_link", link}}),
           pdf = add_book({{"title", "Emma, as a PDF"}, {"catalog_link", link}});
  // Gives the empty id unless the column holds exactly one card, so a second card for the same
  // work fails the comparison too.
  const auto card = [&] {
    const auto cards = get(reading.readingBoard(BoardSort::title)).at(1).cards;
    return cards.size() == 1 ? cards[0].id : Id();
  };
  get(reading.setReadingStatus(pdf, model::Shelf::reading));
  EXPECT_EQ(card(), pdf);
  // The newest progress picks the copy: the 2nd takes the card to the EPUB, the 1st is older and
  // changes nothing, the 3rd takes it back to the PDF. The status was set on the 14th, later than
  // all three, and doesn't decide.
  for (const auto& [copy, day] : {std::pair(epub, "2023-11-02"), {pdf, "2023-11-01"}, {pdf, "2023-11-03"}}) {
    const model::ReadingProgress place{
        .percent = 9, .source = "k" + copy.text(), .updated_at = std::string(day) + "T10:00:00Z"};
    cache().record({core::sync::set_progress(copy, place)});
    EXPECT_EQ(card(), std::string_view(day) == "2023-11-03" ? pdf : epub);
  }
}

TEST_F(Board, TheTimelineTellsWhatHappenedByItself) {
  const Id emma = Id::random();
  cache().set_meta("reading.source_name.k1", "Kobo Libra");
  const auto log = [&](const json::Value& event) {
    cache().record({core::sync::create("reading_event", Id::random().text(), event)});
  };
  using core::sync::status_event;
  log(status_event(emma, model::Shelf::reading, "2024-01-01T10:00:00Z", "k1", {}, "auto:k1"));
  // Two computers may log the same progress under different ids. The timeline below must show it
  // once.
  for (int computer = 0; computer < 2; ++computer)
    log(core::sync::progress_event(emma, {.percent = 60, .source = "k1", .updated_at = "2024-01-02T10:00:00Z"}));
  log(status_event(emma, model::Shelf::want_to_read, "2024-01-03T10:00:00Z", "k1"));
  log(status_event(emma, model::Shelf::read, "2024-01-04T10:00:00Z", "k2", 100, "auto:k2"));
  std::string text;
  // The percent sign is added only where the item carries a percentage. The finish was logged with
  // 100 but must come without one.
  for (const auto& item : get(reading.readingTimeline(emma)))
    text += item.at.substr(8, 2) + ' ' + item.label + (item.percent ? " %\n" : "\n");
  EXPECT_EQ(text,
            "04 Finished (automatically, a reader)\n"
            "03 Moved to Want to Read\n"
            "02 60% on Kobo Libra %\n"
            "01 Started reading (automatically, Kobo Libra)\n");
}
