/*
 * Runs the highlights client against a local cache, a clock that moves when told and a scripted
 * service, and checks what a reader gets back from writing, linking, tagging, reviewing and
 * exporting. `get` unwraps an answer that must succeed, while `failure` gives the message of one
 * that must not. Some tests write books, links or settings straight into the cache, past the
 * client's own checks, to set up states that the client then has to read. The number of queued
 * edits is shared state: it is taken before and after a call to prove that a request which changes
 * nothing, or is refused, leaves nothing to send.
 */
#include "core/features/highlights/highlights.h"

#include <random>

#include "core/base/text.h"
#include "core/interface/library.h"
#include "tests/core/features/desk.h"
#include "tests/support/scripted_server.h"
#include "tests/support/seed.h"

using core::Id;
using interface::HighlightExportFormat;
using model::Highlight;
using Tags = std::vector<std::string>;

namespace {

struct Highlights : testing::Test, support::Desk {
  // Changes still waiting to be sent. Tests compare two readings, so what the setup has queued
  // before the first one doesn't matter.
  std::uint32_t edits() { return cache().pending_summary().queued; }
  Highlight add(std::string text) { return get(client.createHighlight({.text = std::move(text)})); }
  // Bound after the Desk base is built, so `clients.highlights` already exists at this point.
  interface::HighlightsClient& client = *clients.highlights;
};

}  // namespace

TEST_F(Highlights, KeepWhatTheReaderWritesAndWhichBookItIsOf) {
  const Id book =
      add_book({{"title", "Emma"}, {"authors", json::Value::List{json::Value::Object{{"name", "Jane Austen"}}}}});
  // The quote ends in a no-break space, which has to go along with the ordinary spaces around both
  // texts.
  const Highlight quote = get(client.createHighlight({book, " Handsome, clever \u00A0", " Her "}));
  EXPECT_EQ(quote.kind, "highlight");
  EXPECT_EQ(quote.text, "Handsome, clever");
  EXPECT_EQ(quote.note, "Her");
  // A highlight made by hand is keyed by its own id, so two with the same words still have
  // different keys.
  EXPECT_EQ(quote.source_key, "manual:" + quote.id.text());
  // This is Unix time 1,700,000,000. A fixed value can be expected because the time comes from the
  // desk's clock, not from the machine's.
  EXPECT_EQ(quote.highlighted_at, "2023-11-14T22:13:20Z");
  EXPECT_EQ(quote.book_id, book);
  EXPECT_EQ(quote.source_title, "Emma");
  EXPECT_EQ(quote.source_authors, Tags{"Jane Austen"});

  // A blank quote is allowed as long as there is a note, and the kind then becomes "note".
  const Highlight note = get(client.createHighlight({{}, " ", "To read"}));
  EXPECT_EQ(note.kind, "note");
  EXPECT_EQ(get(client.linkHighlight(note.id, book)).book_id, book);
  // Linking sets the book but doesn't copy its title into the highlight: the source names are
  // filled in when a highlight is created with a book.
  EXPECT_EQ(get(client.highlight(note.id)).source_title, std::nullopt);
  EXPECT_EQ(get(client.linkHighlight(note.id, {})).book_id, std::nullopt);
  // A blank note removes the note; it isn't stored as an empty string.
  EXPECT_EQ(get(client.setHighlightNote(quote.id, " ")).note, std::nullopt);
  EXPECT_TRUE(get(client.setHighlightFavourite(quote.id, true)).favourite);

  // The four calls below ask for what is already so: the quote has its book, no note and the
  // favourite mark, and the note has no book. None of them may queue an edit.
  const std::uint32_t before = edits();
  get(client.linkHighlight(quote.id, book));
  get(client.linkHighlight(note.id, {}));
  get(client.setHighlightNote(quote.id, {}));
  get(client.setHighlightFavourite(quote.id, true));
  EXPECT_EQ(edits(), before);
  // Both highlights are due right after they are made, and the one without a book is the unmatched
  // one.
  EXPECT_EQ(get(client.highlightCounts()),
            (model::HighlightCounts{.all = 2, .favourites = 1, .unmatched = 1, .due = 2}));
  const auto summary = get(client.highlightSummary(5, 5));
  EXPECT_EQ(summary.total, 2);
  EXPECT_EQ(summary.review.total, 2);
  EXPECT_EQ(summary.books.at(0).title, "Emma");
}

TEST_F(Highlights, SayWhatIsWrong) {
  // The longest text that is accepted, 32,768 characters. One more is refused, for the quote and
  // for the note alike.
  const std::string longest(32'768, 'x');
  EXPECT_EQ(failure(client.createHighlight({{}, " ", "\n"})), "text: Enter a quote or a note.");
  EXPECT_EQ(failure(client.createHighlight({{}, longest + "x", {}})), "text: Quote is too long.");
  EXPECT_EQ(failure(client.createHighlight({{}, "x", longest + "x"})), "note: Note is too long.");
  EXPECT_EQ(failure(client.createHighlight({Id::random(), "x", {}})), "That book isn't in your library.");
  EXPECT_EQ(edits(), 0);
  // The extra space would make 32,769 characters, but the length is measured after trimming, so
  // this passes.
  const Id id = get(client.createHighlight({{}, longest + " ", longest})).id;
  // One blank tag fails the whole call, though the other is good.
  EXPECT_EQ(failure(client.setHighlightTags(id, {"a", " "})), "tags: Name can't be empty.");

  get(client.deleteHighlight(id));
  // Once deleted, the id gives this same answer for reading, for changing and for a second delete.
  const std::string missing = "That highlight isn't in your library.";
  EXPECT_EQ(failure(client.highlight(id)), missing);
  EXPECT_EQ(failure(client.setHighlightNote(id, "x")), missing);
  EXPECT_EQ(failure(client.setHighlightTags(id, {})), missing);
  EXPECT_EQ(failure(client.chooseReview(id, model::ReviewChoice::keep)), missing);
  EXPECT_EQ(failure(client.deleteHighlight(id)), missing);
}

TEST_F(Highlights, AreOfNoBookWhileTheLibraryLacksIt) {
  const Id book = add_book({{"title", "Emma"}});
  const Id id = get(client.createHighlight({book, "Handsome", {}})).id;
  get(client.setHighlightFavourite(id, true));
  add("of no book");
  // Hiding the book makes its highlight read as one without a book. The link itself is kept: when
  // the book is shown again below, the highlight is back with it and nobody has linked it anew.
  cache().set_books_hidden({&book, 1}, true);
  EXPECT_EQ(get(client.highlight(id)).book_id, std::nullopt);
  EXPECT_EQ(get(client.highlights({.unmatched_only = true})).size(), 2);
  // Both highlights now count as unmatched, the hidden book's and the one that had none, while the
  // favourite mark is unaffected.
  EXPECT_EQ(get(client.highlightCounts()),
            (model::HighlightCounts{.all = 2, .favourites = 1, .unmatched = 2, .due = 2}));
  EXPECT_EQ(get(client.highlightSummary(5, 5)).unmatched, 2);
  cache().set_books_hidden({&book, 1}, false);
  EXPECT_EQ(get(client.highlights({.book_id = book})).at(0).book_id, book);
  EXPECT_EQ(get(client.highlightCounts()).unmatched, 1);

  // The second copy has to be there before the first is deleted, since the deletion is what moves
  // the highlight over.
  const Id copy = add_book({{"title", "Emma"}});
  get(clients.core->deleteBooks({book}));
  EXPECT_EQ(get(client.highlight(id)).book_id, copy);
}

TEST_F(Highlights, GoToTheCopyOfTheirBookThoughTheyDoNotNameIt) {
  const Id book = add_book({{"title", "Emma"}}), copy = add_book({{"title", "Emma"}});
  // This note was made without a book and so holds no source title. The copy can be found only
  // through the title of the book being deleted.
  const Id note = get(client.createHighlight({{}, "", "To read"})).id;
  get(client.linkHighlight(note, book));
  get(clients.core->deleteBooks({book}));
  EXPECT_EQ(get(client.highlight(note)).book_id, copy);
}

TEST_F(Highlights, GoToAnotherEditionOfTheirBookWhoseTitleWasCorrected) {
  const Id book = add_book({{"metadata", json::to_value(model::BookMetadata{"emma_final_2"})}});
  const Id id = get(client.createHighlight({book, "Handsome", {}})).id;
  // The highlight was made while the book was still called "emma_final_2" and took that name. The
  // edition added next matches the corrected title alone, so the move must go by the title the
  // book has now.
  cache().record({core::sync::set_field("book", book.text(), "title", "Emma")});
  const Id better = add_book({{"title", "Emma"}});
  get(clients.core->deleteBooks({book}));
  EXPECT_EQ(get(client.highlight(id)).book_id, better);
}

TEST_F(Highlights, WaitForTheirBookThoughThereIsOneOfALikeName) {
  // Names that a loose comparison would take for the same: one differs by a subtitle, the other by
  // signs that vanish if punctuation is dropped. A wrong link would be worse than none, so the
  // highlight must stay without a book.
  const std::pair<const char*, const char*> alike[] = {{"Diary of a Fox", "Diary of a Fox: Henhouse Rules"},
                                                       {"C++ by Night", "C by Night"}};
  for (const auto& [title, other] : alike) {
    const Id book = add_book({{"title", title}});
    add_book({{"title", other}});
    const Id mark = get(client.createHighlight({book, "Mine", {}})).id;
    get(clients.core->deleteBooks({book}));
    EXPECT_EQ(get(client.highlight(mark)).book_id, std::nullopt) << title;
    const Id again = add_book({{"title", title}});
    // Finds the highlights whose book has come back and records the links as edits. With the exact
    // title in the library again, the highlight gets the new book and not the similar one.
    cache().record(features::lost_highlight_links(*core.accounts.current(), {}));
    EXPECT_EQ(get(client.highlight(mark)).book_id, again) << title;
  }
}

TEST_F(Highlights, FindTheirBookWhenItComesUnlessTheReaderWantsNone) {
  // Writes a highlight as a reading device would have left it: it knows its title but has an
  // explicit null for the book.
  const auto add_mark = [&](const std::string& text) {
    const Id id = Id::random();
    json::Value::Object fields{{"source", "kobo"},    {"source_key", "kobo:one:" + text},
                               {"kind", "highlight"}, {"source_title", "Emma"},
                               {"book_id", nullptr},  {"text", text}};
    cache().record({core::sync::create("highlight", id.text(), std::move(fields))});
    return id;
  };
  // Linked and then unlinked by hand, so it ends with the same title and the same null book as
  // `mark` below. What sets it apart is that the reader chose to have no book. This is done before
  // `mark` exists, because linking by hand takes along others of the same title.
  const Id freed = add_mark("Clever");
  get(client.linkHighlight(freed, add_book({{"title", "Persuasion"}})));
  get(client.linkHighlight(freed, {}));
  // The declarators run from left to right, so the highlight is there before its book arrives.
  const Id mark = add_mark("Handsome"), emma = add_book({{"title", "Emma"}});
  cache().record(features::lost_highlight_links(*core.accounts.current(), {}));
  EXPECT_EQ(get(client.highlight(mark)).book_id, emma);
  EXPECT_EQ(get(client.highlight(freed)).book_id, std::nullopt);
}

TEST_F(Highlights, OneThatIsLinkedByHandTakesAlongAllOfItsTitleThatHaveNoBook) {
  std::vector<Id> ids;
  // Three highlights share a title and the fourth has another. The fourth must come through every
  // step below without a book.
  for (const char* title : {"Emma", "Emma", "Emma", "Persuasion"}) {
    ids.push_back(Id::random());
    json::Value::Object fields{{"source", "kobo"},      {"source_key", "kobo:one:" + ids.back().text()},
                               {"kind", "highlight"},   {"text", "Handsome"},
                               {"source_title", title}, {"book_id", nullptr}};
    cache().record({core::sync::create("highlight", ids.back().text(), std::move(fields))});
  }
  const Id school = add_book({{"title", "A School Text"}}), other = add_book({{"title", "Another"}});
  // Reads the links afresh at each call, in the order of `ids`.
  const auto books = [&] {
    std::vector<std::optional<Id>> books;
    for (const Id& id : ids) books.push_back(get(client.highlight(id)).book_id);
    return books;
  };
  using Books = std::vector<std::optional<Id>>;
  get(client.linkHighlight(ids[0], school));
  EXPECT_EQ(books(), (Books{school, school, school, {}}));
  get(client.linkHighlight(ids[1], other));  // it was the wrong one
  // The other two have a book by now, but they got it by following the first link, so a correction
  // made on a different one of the three moves them as well.
  EXPECT_EQ(books(), (Books{other, other, other, {}}));
  get(client.linkHighlight(ids[2], {}));
  // Removing the link from one frees the whole group, and the next step shows that the group can
  // still be linked together afterwards.
  EXPECT_EQ(books(), (Books{{}, {}, {}, {}}));
  get(client.linkHighlight(ids[2], school));
  EXPECT_EQ(books(), (Books{school, school, school, {}}));
}

TEST_F(Highlights, TagsAreReplacedByThoseGivenOnceInAnyCase) {
  const Id id = add("x").id;
  get(client.setHighlightTags(id, {"sea", "sky"}));
  const std::uint32_t before = edits();
  get(client.setHighlightTags(id, {"sky", " sea "}));
  // The same tags in another order and with spaces around them are no change.
  EXPECT_EQ(edits(), before);
  // "Sea" and "sea" count as one tag and the first spelling given wins, which here also replaces
  // the stored "sea". "sky" wasn't given again and disappears from the list of tags too.
  EXPECT_EQ(get(client.setHighlightTags(id, {"Sea", "sea", "sun"})).tags, (Tags{"Sea", "sun"}));
  EXPECT_EQ(get(client.highlightTags()), (std::vector<model::Facet>{{"Sea", 1}, {"sun", 1}}));
}

// A book may have longer names, and more authors, than a highlight takes.
TEST_F(Highlights, CanBeMadeOfAnyBook) {
  json::Value::List authors;
  for (int i = 0; i < 100; ++i) authors.push_back(json::Value::Object{{"name", "Writer " + std::to_string(i)}});
  std::string title;
  // The euro sign takes three bytes in UTF-8, so this title is 3,000 bytes long.
  for (int i = 0; i < 1'000; ++i) title += "\u20AC";
  const Highlight made = get(client.createHighlight({add_book({{"title", title}, {"authors", authors}}), "x", {}}));
  // 341 whole characters make 1,023 bytes; one more would end at 1,026. The cut falls between two
  // characters, so the text stays valid UTF-8. Authors past the 32nd are dropped and don't make
  // the call fail.
  EXPECT_EQ(made.source_title, title.substr(0, 341 * 3));
  EXPECT_EQ(made.source_authors.size(), 32);
}

TEST_F(Highlights, WhateverTheFormTakesIsStored) {
  // The engine's sequence depends on the seed alone, so the same seed gives the same texts again.
  std::mt19937 random(support::seed());
  const auto text = [&] {
    std::string text;
    for (auto left = random() % 20; left > 0; --left) {
      // Half of the characters are ASCII, control characters and NUL included. A quarter lie below
      // 0xD800, where the surrogates begin, and a quarter run from 0x10000 to 0x10FFFF, the last
      // code point, so each one can be encoded.
      const auto plane = random() % 4;
      const char32_t character = plane < 2   ? random() % 0x80
                                 : plane < 3 ? random() % 0xD800
                                             : 0x10000 + random() % 0x100000;
      core::append(text, character);
    }
    return text;
  };
  for (int i = 0; i < 100; ++i) {
    const std::string quote = text(), note = text(), tag = text();
    // Two blank texts are refused by the client, as tested above, so such a pair is left out.
    if (core::trim(quote + note).empty()) continue;
    const Highlight made = get(client.createHighlight({{}, quote, note}));
    EXPECT_EQ(made.text, core::trim(quote));
    EXPECT_EQ(made.note.value_or(""), core::trim(note));
    // Uses `loop.result` and not `get`, because a random tag may rightly be refused, for instance
    // when it is blank. Either outcome will do, but a refusal has to name the tags field.
    const auto tagged = loop.result(client.setHighlightTags(made.id, {tag}));
    if (tagged) {
      EXPECT_EQ(tagged->tags, Tags{std::string(core::trim(tag))});
    } else {
      EXPECT_EQ(tagged.error().issues.at(0).field, "tags") << tagged.error().message;
    }
  }
}

TEST_F(Highlights, EditsEndAsTheLastOneSays) {
  const Id id = add("x").id;
  int answers = 0;
  const auto caller = std::make_shared<core::Caller>(loop);
  // Starts fifty edits of one note without waiting for an answer in between. They must take effect
  // in the order they were started, so "50" is what remains.
  for (int i = 1; i <= 50; ++i) {
    client.setHighlightNote(id, std::to_string(i)).start(caller, [&](core::Result<Highlight> result) {
      EXPECT_TRUE(result);
      ++answers;
    });
  }
  // The callbacks hold `answers` by reference, so the test must not go on to its end before the
  // last of them has run.
  loop.until([&] { return answers == 50; });
  EXPECT_EQ(get(client.highlight(id)).note, "50");
}

TEST_F(Highlights, ReviewBringsAFewEachDay) {
  using enum model::ReviewChoice;
  EXPECT_EQ(get(client.setDailyReviewSize(3)), 3);
  for (const char* text : {"a", "b", "c", "d", "e"}) add(text);
  // Sums up the day as "left done/total"; "1 2/3" is one left after two of three.
  const auto session = [&] {
    const auto today = get(client.reviewSession());
    return std::to_string(today.items.size()) + " " + std::to_string(today.done) + "/" + std::to_string(today.total);
  };
  EXPECT_EQ(session(), "3 0/3");
  const auto items = get(client.reviewSession()).items;
  EXPECT_EQ(get(client.chooseReview(items[0].id, keep)).review->reps, 1);
  EXPECT_TRUE(get(client.chooseReview(items[1].id, never_again)).review->retired);
  // The two answered highlights count as done and no others move up to take their places, though
  // five were added.
  EXPECT_EQ(session(), "1 2/3");
  // Due means what is left of today's session: one, not the three that haven't been answered.
  EXPECT_EQ(get(client.highlightCounts()).due, 1);

  // The first is already in review and the second already retired, so both calls are without
  // effect.
  const std::uint32_t before = edits();
  get(client.setHighlightInReview(items[0].id, true));
  get(client.setHighlightInReview(items[1].id, false));
  EXPECT_EQ(edits(), before);
  EXPECT_FALSE(get(client.setHighlightInReview(items[1].id, true)).review->retired);
  EXPECT_TRUE(get(client.setHighlightInReview(items[2].id, false)).review->retired);
  clock.advance(std::chrono::hours(24));
  // A day later the count of done starts again. One of the five is retired, which leaves enough
  // for a full session of three.
  EXPECT_EQ(session(), "3 0/3");
}

TEST_F(Highlights, DamagedReviewSizeCountsAsNotSet) {
  EXPECT_EQ(client.dailyReviewSize(), 5);
  // The whole stored text must be a number that fits 32 bits. A trailing space or a lone sign
  // gives the default of 5, and so does 4294967296, one more than fits. A number that can be read
  // but is out of range goes to the nearest limit: 0 becomes 1 and 500 becomes 50.
  constexpr std::pair<const char*, std::uint32_t> sizes[] = {{"", 5},           {"x", 5},   {"-3", 5},  {"7 ", 5},
                                                             {"4294967296", 5}, {"+", 5},   {"+-7", 5}, {"+7", 7},
                                                             {"0", 1},          {"500", 50}};
  for (const auto& [stored, size] : sizes) {
    // Stored directly, because the setter would bring the value into range first.
    cache().set_meta("review.daily_size", stored);
    EXPECT_EQ(client.dailyReviewSize(), size) << stored;
  }
  // The setter answers with the size it really stored, not the one it was given.
  EXPECT_EQ(get(client.setDailyReviewSize(0)), 1);
  EXPECT_EQ(get(client.setDailyReviewSize(51)), 50);
  EXPECT_EQ(client.dailyReviewSize(), 50);
}

TEST_F(Highlights, ExportIsNamedAfterItsBookAndItsContent) {
  struct Case {
    const char* title;  // null: not in the library
    HighlightExportFormat format;
    // A null type means that the header isn't sent at all, while "" sends it without a value.
    const char *type, *name, *content_type;
  };
  using enum HighlightExportFormat;
  constexpr const char* unknown = "application/octet-stream";
  // In the first name the leading dots go and the slash, colon and question mark become
  // underscores. A title of dots leaves nothing, so the general name is used, as for a book that
  // isn't in the library. A zip answer gets ".zip" whatever format was asked for. A missing type,
  // or one with bytes outside ASCII, is reported as plain bytes.
  const Case cases[] = {
      {"../My: Notes?", markdown, "text/markdown; charset=utf-8", "_My_ Notes_.md", "text/markdown; charset=utf-8"},
      {"...", csv, "", "Highlights.csv", ""},
      {nullptr, json, nullptr, "Highlights.json", unknown},
      {"É 1", json, "application/zip ; x=1", "É 1.zip", "application/zip ; x=1"},
      {"Emma", json, "Application/ZIP", "Emma.json", "Application/ZIP"},
      {"Emma", csv, "text/\xC3\xA9", "Emma.csv", unknown},
  };
  for (const Case& each : cases) {
    const Id book = each.title ? add_book({{"title", each.title}}) : Id::random();
    service.answer_next("GET", "/v1/highlights/export", [&](support::Visit& visit) {
      const std::string type = each.type ? std::string("Content-Type: ") + each.type + "\r\n" : "";
      // Written out by hand so that the type header can be absent or malformed. The body is three
      // bytes with a NUL in the middle, hence the explicit length: without it the string would end
      // at the NUL.
      visit.write("HTTP/1.1 200 OK\r\nConnection: close\r\n" + type + "Content-Length: 3\r\n\r\nx" +
                  std::string("\0\xFF", 2));
    });
    const auto file = get(client.exportHighlights(each.format, book));
    EXPECT_EQ(file, (interface::HighlightExportFile{each.name, each.content_type, std::string("x\0\xFF", 3)}));
    EXPECT_TRUE(service.requests().back().query.ends_with("&book_id=" + book.text()));
  }

  const auto before = service.requests().size();
  // An empty id is refused before a request is made. Passing no id at all, as below, is valid: it
  // exports everything and leaves `book_id` out of the query.
  EXPECT_EQ(failure(client.exportHighlights(csv, Id())), "book_id: Not a book id.");
  EXPECT_EQ(service.requests().size(), before);
  service.answer_next("GET", "/v1/highlights/export", [](support::Visit& visit) { visit.answer(200, "all"); });
  EXPECT_EQ(get(client.exportHighlights(csv, {})).filename, "Highlights.csv");
  EXPECT_EQ(service.requests().back().query, "format=csv");
}
