/*
 * Steps through a chapter sentence by sentence by way of the page's script and checks which words
 * are heard, what text is then quoted and when the page turns. A test loads its chapter with open
 * and moves with choose, which takes messages off the shared queue heard until one answers. Page
 * turns met on the way are kept in turned, which holds its value until a test resets it. A test
 * that moves the page by other means has to empty heard before its next step.
 */
#include "tests/app/shell/pages/page.h"

using namespace pages;
using json::Value;

namespace {

// What Shift+Down, Shift+Up, Down and Up do on a page.
struct Passages : WebPage {
  // The body is parsed as XML, so its tags have to be closed, as in <br/>. Each call replaces the
  // same chapter, which lets one test show many bodies in turn.
  void open(const std::string& body, const std::string& look = "") {
    book->files["chapter"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><head><style>" + look +
                                  "</style></head><body>" + body + "</body></html>",
                              "application/xhtml+xml"};
    show("chapter");
  }
  // What is heard then; "next" or "prev" where another chapter is asked for.
  std::string choose(bool forward, bool is_part) {
    // With is_part the passage grows or shrinks by a sentence; without it the sentence next to the
    // passage is taken alone.
    page->run(std::string("qvl.choose(") + (forward ? "true, " : "false, ") + (is_part ? "true)" : "false)"));
    for (;;) {
      until([&] { return !heard.empty(); });
      // A copy, since the erase below destroys the element in the queue.
      const Value message = heard.front();
      heard.erase(heard.begin());
      // A position does not end the wait. One that comes behind the answer stays in heard for the
      // next call.
      if (message["type"] == Value("position")) turned = *message["page"].natural();
      if (message["type"] == Value("edge")) return *message["dir"].text();
      if (message["type"] == Value("chosen")) return *message["words"].text();
    }
  }
  // The answer is JSON text, with its quotation marks and with line breaks written as \n, so the
  // expected strings are raw or escaped.
  std::string selected() { return ask("qvl.quoted()"); }
  std::optional<std::uint64_t> turned;  // the page shown last
};

TEST_F(Passages, SentencesEndWhereTheyAreHeardToEnd) {
  static constexpr const char* cases[][2] = {
      {"<p>He left.<sup><a href='#n'>12</a></sup> She <i>went</i> <a href='#m'>on</a>!</p>", "He left.|She went on!"},
      {"<p>“Why, Dr. Watson?” asked J. R. Holmes. “So do I.” “Come!”</p>",
       "“Why, Dr. Watson?” asked J. R. Holmes.|“So do I.”|“Come!”"},
      {"<h2>I. A Wood</h2><ul><li>Oaks</li><li>Owls</li></ul>\n<p>* * *</p><p style='display: "
       "none'>No.</p><p>Night</p>",
       "I. A Wood|Oaks|Owls|Night"},
      {"<table><tr><td>Salt</td><td>3.50</td></tr></table><p><span style='float: left'>T</span>he end</p>",
       "Salt|3.50|The end"},
      {"<p>Rough winds do shake<br/>\nThe buds of May,<br/>\nAnd die.<br/>\nThou art</p>",
       "Rough winds do shake\nThe buds of May,\nAnd die.|Thou art"},
      {"<p>So <math xmlns='http://www.w3.org/1998/Math/MathML'><mi>x</mi><mo>=</mo><mn>1</mn></math> here. Yes.</p>",
       "So x=1 here.|Yes."},
      {"<p><ruby>毎朝<rt>まいあさ。</rt></ruby><i style='display: none'>。</i>読む。山路を登る。</p>",
       "毎朝読む。|山路を登る。"},
      {"<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 90 90'><style>.a { fill: red }</style><text y='20'>Sous "
       "le "
       "<tspan>vent</tspan></text></svg>",
       "Sous le vent"},
      {"<p dir='rtl'>كيف حالك؟ أنا بخير.</p>", "كيف حالك؟|أنا بخير."},
  };
  for (const auto& [body, sentences] : cases) {
    open(body);
    // For the sentences A, B and C, all ends as A|B|C and back as C|B|A.
    std::string all = choose(true, true), back = all;
    for (std::string words = choose(true, false); words != "next"; words = choose(true, false))
      all += "|" + words, back = words + "|" + back;
    EXPECT_EQ(all, sentences);
    // The last sentence is still chosen here, so the way back starts with it. With a single
    // sentence rfind gives npos, and npos + 1 wraps to 0, which takes the whole string.
    std::string way_back = all.substr(all.rfind('|') + 1);
    for (std::string words = choose(false, false); words != "prev"; words = choose(false, false))
      way_back += "|" + words;
    EXPECT_EQ(way_back, back);
  }
}

TEST_F(Passages, APassageGrowsAndShrinksSentenceBySentence) {
  open("<p>One is here. Two is here.</p><p>Three. Four.</p>");
  EXPECT_EQ(choose(true, true), "One is here.");
  EXPECT_EQ(choose(true, true), "Two is here.");
  EXPECT_EQ(choose(true, true), "Three.");
  EXPECT_EQ(selected(), R"("One is here. Two is here.\n\nThree.")");
  EXPECT_EQ(choose(false, true), "Two is here.");
  EXPECT_EQ(selected(), R"("One is here. Two is here.")");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(choose(false, true), "One is here.") << "one is left";
  EXPECT_EQ(choose(true, false), "Two is here.");
  EXPECT_EQ(selected(), R"("Two is here.")");
  for (int i = 0; i < 3; ++i) choose(true, true);
  // A passage that cannot grow answers with its last sentence again and does not ask for the next
  // chapter.
  EXPECT_EQ(choose(true, true), "Four.") << "the chapter has no more";
  EXPECT_EQ(selected(), R"("Two is here.\n\nThree. Four.")");
  // The step starts from the beginning of the passage, "Two is here.", not from its end.
  EXPECT_EQ(choose(false, false), "One is here.");

  // From what the mouse has selected.
  page->run(
      "getSelection().setBaseAndExtent(document.querySelector('p').firstChild, 4,"
      "document.querySelector('p').firstChild, 6), dispatchEvent(new MouseEvent('mouseup'))");
  untilDrawn();
  // Characters 4 to 6 are "is". The whole sentence is heard, while the passage keeps its beginning
  // and grows only to the sentence's end.
  EXPECT_EQ(choose(true, true), "One is here.");
  EXPECT_EQ(selected(), R"("is here.")");
}

TEST_F(Passages, WithoutTheNumbersOfNotesAQuoteIsAsItWasPrinted) {
  // A linked number within a line goes together with the blank before it; one that opens a
  // paragraph or a line stays, like "1" and "[2]" in the second case.
  static constexpr const char* cases[][2] = {
      {"<p>“Why . . . ” Then <a href='#n'>[2]</a> <a href='#n'>[3]</a>, . + ~ <a href='#n'>[4]</a>.</p>",
       "“Why . . . ” Then, . + ~."},
      {"<p>\n<sup><a href='#r'>1</a></sup>. See Smith<sup><a href='#n'>*</a></sup>.<br/>\n<a href='#r'>[2]</a> "
       "Ibid.</p>",
       "1. See Smith.\\n[2] Ibid."},
  };
  for (const auto& [body, quote] : cases) {
    open(body);
    page->run("getSelection().selectAllChildren(document.body)");
    EXPECT_EQ(selected(), '"' + std::string(quote) + '"');
  }
}

TEST_F(Passages, ASentenceGoesOnBehindANoteThatStandsWithinIt) {
  open(
      "<p>It came<span class='ltx_note'><sup>1</sup><span class='ltx_note_content'>At last. In May.</span></span> "
      "late. Then it went.</p>");
  // Neither full stop within the note ends the sentence around it, and neither the note nor its
  // number is quoted.
  choose(true, true);
  EXPECT_EQ(selected(), R"("It came late.")");
}

TEST_F(Passages, ThePageTurnsToASentenceThatBeginsOnAnother) {
  std::string words;
  for (int i = 0; i < 450; ++i) words += "word" + std::to_string(i) + " ";  // a page and a half
  open("<p>First. Then " + words + "ends. Third.</p><p style='break-before: column'><img alt='A map'/></p>",
       "img { width: 300px; height: 300px; border: 1px solid }");
  EXPECT_EQ(choose(true, true), "First.");
  choose(true, false);
  EXPECT_FALSE(turned) << "the sentence begins here";
  EXPECT_EQ(choose(true, false), "Third.");
  EXPECT_EQ(turned, 1u);
  // Back to the long sentence, which begins on page 0 and ends on page 1: the page stays, as part
  // of it is in sight.
  choose(false, false);
  EXPECT_EQ(turned, 1u) << "it ends here";
  EXPECT_EQ(choose(false, false), "First.");
  EXPECT_EQ(turned, 0u);

  page->run("qvl.clearSelection(); qvl.next()");
  untilDrawn();
  // The turn made by qvl.next may have left a position in the queue; choose would take it for its
  // own and set turned.
  heard.clear();
  turned.reset();
  EXPECT_TRUE(choose(true, true).ends_with(" ends.")) << "the first one in sight";
  EXPECT_FALSE(turned);
  page->run("qvl.clearSelection(); qvl.next()");
  untilDrawn();
  heard.clear();
  EXPECT_EQ(choose(true, true), "") << "the page has only a picture";
}

}  // namespace
