/*
 * Checks how highlights are made from a selection in the reader, stored in the account's cache and
 * painted again on a page. A selection goes in with the page's text and offsets and is stored as a
 * quote with a place; painting looks that quote up in whatever text the view hands over.
 * Highlights brought in from elsewhere have only their words, so they also need the texts of the
 * whole book, which a worker puts into the session.
 */
#include "core/features/reader/highlights.h"

#include "core/base/files.h"
#include "core/base/text.h"
#include "core/features/highlights/highlights.h"
#include "core/sync/locator.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"

using core::Id;
using features::ReaderSession;
using features::SegmentTexts;
using model::Highlight;
using model::ReaderMark;
using model::ReaderSelection;

namespace {

// The desk is a base, so its core is ready before the members here use it; the book must exist
// before a session or a highlight can name it.
struct ReaderHighlights : testing::Test, support::Desk {
  service::Account& account = *core.accounts.current();
  const Id book = add_book({{"title", "Emma"}});

  // Page n of the list becomes segment n, from 0. The worker's task shares the session, which
  // therefore lives at least until its texts are read, even if the test has let go of it.
  std::shared_ptr<ReaderSession> open(const std::vector<std::string>& pages) {
    const auto path = folder / "book.epub";
    core::write_file(path, small_epub(pages));
    auto session = std::make_shared<ReaderSession>(
        features::OpenedBook{book, "Emma", path, model::ReaderFormat::epub, std::make_shared<features::EpubFile>(path)},
        "Desk");
    *session->texts.lock() = core.workers.start(
        [session](const core::Stop& stop) { return std::make_shared<SegmentTexts>(*session, stop); });
    return session;
  }
  // No such file is written, and the session's texts stay unset: a test that needs them puts them
  // in itself.
  std::unique_ptr<ReaderSession> open_pdf() {
    return std::make_unique<ReaderSession>(
        features::OpenedBook{book, "Emma", folder / "book.pdf", model::ReaderFormat::pdf, {}}, "Desk");
  }

  // As an e-reader or a file of highlights brings it.
  Highlight import(std::string text, std::string colour = "yellow", std::string kind = "highlight") {
    // The id is also part of the source key, so two imports of the same words remain two
    // highlights. No location is recorded, which leaves the text as the only way to find the
    // place.
    const Id id = Id::random();
    cache().record({core::sync::create("highlight", id.text(),
                                       json::Value::Object{{"source", "kobo"},
                                                           {"source_key", "kobo:" + id.text()},
                                                           {"book_id", book.text()},
                                                           {"kind", std::move(kind)},
                                                           {"colour", std::move(colour)},
                                                           {"text", std::move(text)}})});
    return features::highlight(account, id);
  }
  ReaderMark select(const ReaderSession& session, ReaderSelection selection, const char* colour = "green",
                    std::optional<std::string> note = {}) {
    return features::create_reader_highlight(account, clock, session, selection, colour, note);
  }
  // What is painted: "yellow 3-8, ..."
  std::string painted(const ReaderSession& session, std::uint32_t segment, const std::string& text) {
    std::string all;
    for (const ReaderMark& mark : features::reader_marks(account, session, segment, text, {}))
      all +=
          (all.empty() ? "" : ", ") + mark.colour + " " + std::to_string(mark.start) + "-" + std::to_string(mark.end);
    return all;
  }
  template <class F>
  std::string refusal(const F& operation) {
    try {
      operation();
      return "";
    } catch (const core::Failure& failure) {
      // The caught failure hides the desk's method of the same name, hence "this->". The method
      // takes a result, so the error is wrapped in one.
      return this->failure(core::Result<void>(std::unexpected(failure.error())));
    }
  }
};

}  // namespace

TEST_F(ReaderHighlights, SelectionIsPaintedWhereItWasMade) {
  const auto session = open({"<body/>", "<body>x</body>"});
  const std::string text = "😀 No,  no. Then she said: no. And no.";
  // The colour is trimmed and put in lower case, the view's text loses the space around it, and a
  // blank note counts as none.
  const ReaderMark made = select(*session, {1, text, 27, 29, "\nno ", {}}, " Green", " ");
  EXPECT_EQ(made.text, "no");
  EXPECT_EQ(made.colour, "green");
  EXPECT_EQ(painted(*session, 1, text), "green 27-29");
  // "Before. " moves everything on by 8 units, 27 to 35, so the mark must be looked up by its
  // quote, not by stored offsets.
  EXPECT_EQ(painted(*session, 1, "Before. " + text), "green 35-37");
  EXPECT_EQ(painted(*session, 0, text), "");

  const Highlight stored = features::highlight(account, made.highlight_id);
  EXPECT_EQ(stored.source_key, "rd:" + made.highlight_id.text());
  EXPECT_EQ(stored.source_title, "Emma");
  EXPECT_EQ(stored.note, std::nullopt);
  const model::Locator place = core::sync::locator_of(stored.location.value()).value();
  EXPECT_EQ(place.href, "1.xhtml");
  // The place counts characters, not UTF-16 units: the selection starts at unit 27 of 38, and as
  // "😀" is one character of two units, that is character 26 of 37.
  EXPECT_DOUBLE_EQ(place.prog, 26.0 / 37);
  EXPECT_EQ(place.text.value().after, ". And no.");

  // The view's line breaks count only when its text is the selected one, maybe shown in capitals.
  EXPECT_EQ(select(*session, {1, text, 3, 10, "NO,\nNO", {}}).text, "No,\nno");
  EXPECT_EQ(select(*session, {1, text, 3, 10, "Yes", {}}).text, "No,  no");
}

TEST_F(ReaderHighlights, HowWordsAreReadIsNoPartOfTheQuote) {
  const auto session = open({"<body/>"});
  std::string text = "私は新聞を読む。毎朝まいあさ新聞しんぶんを読よむ。";
  // The page's text has the readings between the words, as "まいあさ" after "毎朝", and the view's text
  // leaves them out. The quote follows the view, yet the mark covers units 8 to 24 with the
  // readings inside.
  EXPECT_EQ(select(*session, {0, text, 8, 24, "毎朝新聞を\n読む", {}}).text, "毎朝新聞を\n読む");
  text += "毎朝新聞を読む。";  // as later on the page
  EXPECT_EQ(painted(*session, 0, text), "green 8-24");

  std::string sentences;
  for (int i = 10; i < 30; ++i) sentences += std::to_string(i) + "日目の朝。";
  const std::string page = text + sentences + "雨あめが降る。";
  const auto start = std::uint32_t(core::length(text)), end = std::uint32_t(core::length(page));
  // A long passage, from 33 to 180, with its only reading close to the end: the mark must still
  // reach the end of the page. Each character here is one unit, so lengths serve as offsets.
  select(*session, {0, page, start, end, sentences + "雨が降る。", {}}, "blue");
  EXPECT_EQ(painted(*session, 0, page), "green 8-24, blue " + std::to_string(start) + "-" + std::to_string(end));
}

TEST_F(ReaderHighlights, SaysWhyASelectionCannotBeKept) {
  const auto session = open({"<body/>"});
  const std::string longest(32'768, 'x'), text = "a \u00AD b";
  const auto refused = [&](ReaderSelection selection, const char* colour = "blue", std::string note = {}) {
    return refusal([&] { select(*session, std::move(selection), colour, note); });
  };
  EXPECT_EQ(refused({0, text, 0, 1}, "purple"), "colour: Choose one of the highlight colours.");
  EXPECT_EQ(refused({0, text, 0, 1}, "blue", longest + "x"), "note: Note is too long.");
  EXPECT_EQ(refused({1, text, 0, 1}), "selection: That page isn't part of this book.");
  // In turn: an empty range, one that runs backwards, one that holds only spaces and a soft
  // hyphen, and one past the end of the text.
  for (const auto& [start, end] : {std::pair(1u, 1u), {4u, 0u}, {1u, 4u}, {9u, 12u}})
    EXPECT_EQ(refused({0, text, start, end}), "selection: Select some text to highlight.") << start;
  EXPECT_EQ(refused({0, longest + "x", 0, 40'000}), "selection: That passage is too long to highlight. Select less.");
  // The limit is 32,768 for the passage and for the note, and both just fit: the space at the end
  // isn't counted. An end of 40,000 is cut to the length of the text.
  EXPECT_EQ(refused({0, longest + " ", 0, 40'000}, "blue", longest), "");

  const Id gone = import("x").id;
  features::delete_reader_highlight(account, gone);
  const char* const missing = "That highlight is gone. It may have been deleted on another device.";
  EXPECT_EQ(refusal([&] { features::set_reader_highlight_colour(account, gone, "blue"); }), missing);
  EXPECT_EQ(refusal([&] { features::set_reader_highlight_note(account, gone, "x"); }), missing);
  EXPECT_EQ(refusal([&] { features::delete_reader_highlight(account, gone); }), missing);
  cache().record({core::sync::delete_entity("book", book.text())});
  EXPECT_EQ(refused({0, text, 0, 1}), "That book isn't in your library.");
}

TEST_F(ReaderHighlights, ImportedOnesArePaintedWhereTheBookHasThemOnce) {
  const std::string page = "Well&mdash;that is <i>it</i>. Twice.";
  // The second page is never closed and the fourth breaks off inside a tag; marks on the pages are
  // found all the same.
  const auto session =
      open({"<body>" + page + "</body>", "<body>Twice. Only here.", "<body>One</body>", "not <closed"});
  import("Well—that\nis it", "Blue");
  import("Only here", "pink");
  import("Twice", "pink");
  import("it. Twice.Tw", "pink");  // across pages
  import("One", "pink", "note");   // a Kobo's passage with a note
  import("that is", "pink", "bookmark");
  import("\u00AD", "pink");
  // "Twice" stands on two pages, so it is painted on neither. A passage across two pages, a
  // bookmark and a text of nothing but a soft hyphen aren't painted either. The first import's
  // colour, "Blue" with a capital, is painted yellow.
  const std::string first = "Well—that is it. Twice.", second = "Twice. Only here.";
  EXPECT_EQ(painted(*session, 0, first), "yellow 0-15");
  EXPECT_EQ(painted(*session, 1, second), "pink 7-16");
  EXPECT_EQ(painted(*session, 2, "One"), "pink 0-3");
  EXPECT_EQ(painted(*session, 9, first), "");
}

TEST_F(ReaderHighlights, OfAPdfAreListedInTheOrderOfTheirPage) {
  const auto session = open_pdf();
  // Made from the last word to the first, so the order in which they were made can't pass for the
  // order on the page.
  for (const std::uint32_t start : {8, 4, 0})
    select(*session, {.segment = 1, .segment_text = "one two six", .start = start, .end = start + 3, .pages = 2});
  std::string all;
  for (const Highlight& highlight : cache().list_highlights({.book_id = book})) all += highlight.text + " ";
  EXPECT_EQ(all, "one two six ");
}

TEST_F(ReaderHighlights, OfAPdfNeedTheTextsOfItsPages) {
  const auto session = open_pdf();
  select(*session, {.segment = 1, .segment_text = "two three", .start = 4, .end = 9, .pages = 2});
  const Highlight imported = import("two", "blue");
  // Without the texts nothing tells whether "two" stands elsewhere in the book too, so only the
  // mark made on this page is painted.
  EXPECT_EQ(painted(*session, 1, "two three"), "green 4-9");
  *session->texts.lock() = core.workers.start(
      [](const core::Stop&) { return std::make_shared<SegmentTexts>(std::vector<std::string>{"one", "t w o three"}); });
  // The file's text has "t w o" where the view has "two". They are compared without spaces, and
  // the offsets are those of the view's text.
  EXPECT_EQ(painted(*session, 1, "two three"), "blue 0-3, green 4-9");
  EXPECT_EQ(painted(*session, 0, "one"), "");

  // "BLUE" is the colour it has already once in lower case, so no change may be queued for the
  // service.
  const auto before = cache().pending_summary().queued;
  features::set_reader_highlight_colour(account, imported.id, "BLUE");
  EXPECT_EQ(cache().pending_summary().queued, before);
  features::set_reader_highlight_colour(account, imported.id, "pink");
  EXPECT_EQ(painted(*session, 1, "two three"), "pink 0-3, green 4-9");
}
