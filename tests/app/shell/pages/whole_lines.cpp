// Every line of text stands whole on exactly one page, whatever the book's style says, and in books that others made.
// To look for what others do, three settings change how the last test reads. It names each page that is blank or ends
// with a heading, and the first line of a chapter that is missing, cut or there twice:
//   GTEST_FILTER=*RealBooks QVL_BOOKS=FOLDER script/test app/shell/pages
//   QVL_BOOKS=FOLDER                     more of these books
//   QVL_LOOK='scale: 2.5, mx: 160'       how they are laid out: the reader's size of letters, margins in pixels
//   QVL_PICTURES=FOLDER                  where a picture of each page with a fault is saved, and anew once it is mended
#include <cstdlib>

#include "core/features/reader/session.h"
#include "tests/app/shell/pages/page.h"

using namespace pages;

namespace {

// Turns all pages and answers what is wrong. Of the script it knows only that `next` turns a page.
constexpr const char* read_all = R"js((() => {
  const lines = [], things = [], faults = [], range = new Range();
  const add = (list, boxes, node) => {
    for (const {x, y, width, height} of boxes)
      if (width > 0.5 && height > 0.5) list.push({node, x: x + scrollX, y: y + scrollY, width, height, whole: 0, cut: 0});
  };
  for (const walker = document.createTreeWalker(document.body ?? document.documentElement, NodeFilter.SHOW_TEXT);
       walker.nextNode();) {
    const node = walker.currentNode;
    for (const {0: words, index} of node.data.matchAll(/\S+(\s\S+)*/g)) {  // many blanks may hang out of a line
      range.setStart(node, index), range.setEnd(node, index + words.length);
      add(lines, range.getClientRects(), node);
    }
  }
  for (const element of document.querySelectorAll("svg:root, body *")) {
    const {borderStyle, backgroundColor, backgroundImage} = getComputedStyle(element);
    if (element.matches("img, svg, video, audio, object, iframe") || borderStyle !== "none" ||
        backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none") add(things, element.getClientRects());
  }
  const isHere = ({x, y, width, height}, by) => x - scrollX + width > by && x - scrollX < innerWidth - by &&
      y - scrollY + height > by && y - scrollY < innerHeight - by;
  const isWhole = ({x, y, width, height}) => x - scrollX > -1 && x - scrollX + width < innerWidth + 1 &&
      y - scrollY > -1 && y - scrollY + height < innerHeight + 1;
  for (let page = 0, before; before !== `${scrollX} ${scrollY}`; ++page) {
    before = `${scrollX} ${scrollY}`;
    const here = lines.filter((line) => isHere(line, 0.5)), last = here.at(-1);
    for (const line of here) line.page ??= page, ++line[isWhole(line) ? "whole" : "cut"];
    if (!last && !things.some((thing) => isHere(thing, 1))) faults.push(`page ${page} is blank`);
    const heading = last && last !== lines.at(-1) && last.node.parentElement.closest("h1, h2, h3, h4, h5, h6, dt");
    if (heading && (heading.localName !== "dt" || heading.nextElementSibling?.localName === "dd"))
      faults.push(`page ${page} ends with a heading: ${last.node.data}`);
    qvl.next();
  }
  const bad = lines.filter(({whole, cut}) => whole !== 1 || cut);
  if (bad.length) {
    const [{page, whole, node}] = bad, what = page === undefined ? "no page has" :
        `page ${page} ${whole ? "is not the only one with" : "cuts"}`;
    faults.push(`${what} the first of ${bad.length} lines (of ${lines.length}): ${node.data.trim()}`);
  }
  return faults.map((fault) => fault.slice(0, 100));
})())js";

struct WholeLines : WebPage {
  std::string faults(const std::string& path, const std::string& about = "undefined", const std::string& look = "") {
    count = show(path, "{mx: 28, my: 40, " + look + "}", "null", about)["count"].natural().value_or(0);
    std::string found = ask(read_all);
    until([&] { return !heard.empty() && heard.back()["type"] == json::Value("edge"); });
    heard.clear();
    return found;
  }
  // Of each page that `faults` names, and of those whose picture is there, to see them mended.
  void savePictures(const std::string& faults, const std::string& name) {
    for (std::uint64_t at = 0; at < count; ++at) {
      const std::string page = std::to_string(at), file = name + "-" + page + ".png";
      if (!faults.contains("\"page " + page + " ") && !std::filesystem::exists(file)) continue;
      after("qvl.go({progression: " + page + " / " + std::to_string(count) + "})");
      untilDrawn();
      window.grab().save(QString::fromStdString(file));
    }
  }
  std::uint64_t count = 0;  // of pages
};

// Some 14 paragraphs are three pages.
std::string three_pages(const std::string& look, const std::string& inline_look, const std::string& sentence) {
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/><style>" + look +
                     "</style></head><body style='" + inline_look + "'><div>";
  for (int i = 1; i <= 14; ++i) {
    text += "<p>" + std::to_string(i) + " ";
    for (int sentences = 0; sentences < 12; ++sentences) text += sentence;
    text += "</p>";
  }
  return text + "</div></body></html>";
}

TEST_F(WholeLines, WhateverTheStyleSays) {
  static constexpr const char* looks[] = {
      "body { border: 40px solid; outline: 30px solid; box-shadow: 0 0 90px red } html { border: 40px solid }",
      "html body { margin: 3em !important; padding: 5em !important }",
      "html, html body { width: 300px !important; height: 200px !important }",
      "html, html body { inline-size: 90px !important; min-inline-size: 1200px !important; max-block-size: 90px }",
      "body { position: absolute; left: 100px; top: 50px } html { position: relative; left: 50px }",
      "body { transform: scale(1.5) rotate(3deg) } html { rotate: 3deg; scale: 2; translate: 9px }",
      "body { zoom: 1.7 } html { zoom: 0.6 }",
      "html body { overflow: auto !important } html { overflow: scroll }",
      "html body { columns: 2 !important; column-gap: 0 !important; column-fill: balance !important }",
      "body { float: left } html { float: right }",
      "body { display: flex; flex-direction: column; justify-content: center } html { display: grid }",
      "body { contain: strict; content-visibility: auto } html { contain: size layout }",
      "body::before { content: 'Before'; display: block; height: 300px; width: 3000px }",
      "@page { margin: 5cm; size: 10cm 10cm } body { widows: 90; orphans: 90; break-inside: avoid }",
      "html { scroll-behavior: smooth; scroll-snap-type: both mandatory } p { scroll-snap-align: center }",
      "body { white-space: nowrap; text-indent: -200px }",
      "div { position: absolute; left: 200px; width: 900px }",
      "div { position: fixed; top: 0 }",
      "p { position: relative; left: 400px }",
      "div { transform: translateX(300px) } p { rotate: 90deg }",
      "div { overflow: hidden }",
      "div { overflow: auto; height: 300px }",
      "p { column-span: all }",
      "div { column-count: 3; column-fill: balance }",
      "p { writing-mode: vertical-lr }",
      "div { margin: 0 -90px !important } p { margin-left: 600px !important }",
      "div { width: 2000px !important; min-width: 2000px !important }",
      "div { width: 100%; padding: 4em }",
      "p { width: 100%; margin-left: 5em }",
      "div { display: grid; grid-template-columns: 800px 800px }",
      "div { display: inline-block }",
      "div { float: left } p { float: right; width: 60% }",
      "p { contain: paint; content-visibility: auto }",
      "p { white-space: pre }",
  };
  static constexpr struct {
    const char *look, *sentence;
  } texts[] = {{"", "The sea was calm and the ship went on. "},
               {"body { direction: rtl }", "בראשית ברא אלהים את השמים ואת הארץ. "},
               {"html { writing-mode: vertical-rl }", "山路を登りながら、こう考えた。"}};
  for (const auto& [direction, sentence] : texts) {
    for (const std::string look : looks) {
      book->files["chapter"] = {three_pages(direction + look, "", sentence), "application/xhtml+xml"};
      EXPECT_EQ(faults("chapter"), "[]") << direction << look;
    }
    const char* const within = "display: flex !important; margin: 90px !important; width: 90px !important; zoom: 2";
    book->files["chapter"] = {three_pages(direction, within, sentence), "application/xhtml+xml"};
    EXPECT_EQ(faults("chapter"), "[]") << direction << within;
  }
}

TEST_F(WholeLines, OfWhatAppearsLate) {
  const std::string text = three_pages("", "", "The sea was calm and the ship went on. ");
  const std::string inner = text.substr(text.find("<div>"), text.find("</body>") - text.find("<div>"));
  const std::pair<std::string, std::string> cases[] = {
      {"<object data='missing.svg' type='image/svg+xml'>" + inner + "</object>", ""},
      {"<details><summary>More</summary>" + inner + "</details>", "document.querySelector('details').open = true"},
  };
  for (const auto& [late, act] : cases) {
    book->files["chapter"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><body><p>First</p>" + late + "</body></html>",
                              "application/xhtml+xml"};
    EXPECT_EQ(show("chapter", "{mx: 28, my: 40}")["count"], json::Value(1));
    page->run(act);
    const json::Value place = next("position");
    EXPECT_EQ(place["page"], json::Value(0));
    EXPECT_GT(place["count"].natural(), 2u);
    EXPECT_EQ(ask(read_all), "[]");
    until([&] { return heard.back()["type"] == json::Value("edge"); });
    heard.clear();
  }
}

TEST_F(WholeLines, OfLettersThatABookLetsGrow) {
  const auto pages = [&](const std::string& look) {
    const std::string text = three_pages(look, "", "The sea was calm and the ship went on. ");
    book->files["chapter"] = {text, "application/xhtml+xml"};
    return show("chapter", "{mx: 28, my: 40}")["count"];
  };
  EXPECT_EQ(pages("p { animation: a 90s } @keyframes a { from { font-size: 1px } }"), pages(""));
  EXPECT_EQ(pages("p { transition: all 90s; margin-left: -500px }"), pages(""));
}

TEST_F(WholeLines, OfSignsThatAStylePutsIntoTheText) {
  book->files["sign.svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='90' height='90'/>", "image/svg+xml"};
  book->files["looks/all.css"] = {"p::before { content: url(../sign.svg) }", "text/css"};
  std::string text = three_pages("", "", "The sea was calm and the ship went on. ");
  text.insert(text.find("<style>"), "<link rel='stylesheet' href='looks/all.css'/>");
  book->files["chapter"] = {text, "application/xhtml+xml"};
  show("chapter", "{mx: 28, my: 40}");
  page->run(
      "Object.assign(new Image(), {src: 'sign.svg'}).addEventListener('load', () => requestAnimationFrame("
      "() => requestAnimationFrame(() => globalThis.isDrawn = true)))");
  until([&] { return ask("globalThis.isDrawn") == "true"; });
  EXPECT_EQ(ask(read_all), "[]");
}

TEST_F(WholeLines, OfTablesWithManyColumns) {
  std::string row;
  for (int i = 1; i <= 20; ++i) row += "<td style='padding: 1em 2em'>column" + std::to_string(i) + "</td>";
  for (const int rows : {1, 60, 120}) {
    std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><p>First</p><table>";
    for (int i = 0; i < rows; ++i) text += "<tr>" + row + "</tr>";
    book->files["chapter"] = {text + "</table><p>Last</p></body></html>", "application/xhtml+xml"};
    EXPECT_EQ(faults("chapter"), "[]") << rows;
  }
}

TEST_F(WholeLines, OfTablesWithCellsBesideSeveralRows) {
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><table>";
  for (int i = 0; i < 60; ++i) {
    text += i % 5 ? "<tr><td>" : "<tr><td rowspan='5'>Part</td><td>";
    for (int sentences = 10 + i % 7; sentences >= 0; --sentences) text += "The sea was calm and the ship went on. ";
    text += "</td></tr>";
  }
  book->files["chapter"] = {text + "</table><p>Last</p></body></html>", "application/xhtml+xml"};
  EXPECT_EQ(faults("chapter"), "[]");
  EXPECT_EQ(ask("new Set([...document.querySelectorAll('td:last-child')].map((cell) => cell.offsetWidth)).size"), "1");
}

TEST_F(WholeLines, OfHeadingsWithAnchorsBehindThem) {
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body>";
  for (int i = 1; i <= 60; ++i) {
    const std::string anchor = "<a id='a" + std::to_string(i) + "'></a><span></span>";
    text += "<div><div><h2>Part</h2></div></div>" + (i % 2 ? anchor : "<p>" + anchor + " </p>") + "<p>";
    for (int sentences = i % 7; sentences >= 0; --sentences) text += "The sea was calm and the ship went on. ";
    text += "</p>";
  }
  book->files["chapter"] = {text + "</body></html>", "application/xhtml+xml"};
  EXPECT_EQ(faults("chapter"), "[]");
}

TEST_F(WholeLines, OfHeadingsThatWouldFillAPage) {
  const char* const titles[] = {
      "<header style='padding: 3em 0 2em'><h1>Chapter 40. Midnight, Forecastle.</h1></header>"
      "<h3>HARPOONEERS AND SAILORS.</h3>",
      "<h2>7.7. Relationships between source and binary packages - <code>Build-Depends</code>, "
      "<code>Build-Depends-Indep</code>, <code>Build-Depends-Arch</code>, <code>Build-Conflicts</code>, "
      "<code>Build-Conflicts-Indep</code>, <code>Build-Conflicts-Arch</code></h2>",
  };
  for (const std::string title : titles) {
    std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body>" + title + "<p>";
    for (int sentences = 0; sentences < 20; ++sentences) text += "The sea was calm and the ship went on. ";
    book->files["chapter"] = {text + "</p></body></html>", "application/xhtml+xml"};
    EXPECT_EQ(faults("chapter", "undefined", "scale: 2.5"), "[]");
  }
}

TEST_F(WholeLines, OfSectionsToBeKeptWhole) {
  std::string text = three_pages("div { break-inside: avoid }", "", "The sea was calm and the ship went on. ");
  text.insert(text.find("<div>"), "<p>Before</p>");
  book->files["chapter"] = {text, "application/xhtml+xml"};
  EXPECT_EQ(faults("chapter"), "[]");
  after("qvl.go({})");
  EXPECT_EQ(ask("document.querySelector('div').getClientRects()[0].left < innerWidth"), "true")
      << "its first page is not left empty";
}

// The engine told the page before of the words around them, so that nobody could mark these.
TEST_F(WholeLines, OfReadingsBesideTheFirstLineOfAParagraph) {
  const std::string paragraph = "<p>はあ、今では<ruby>里<rt>さと</rt></ruby>にいるのかい。</p>";
  for (const auto& [look, side] : {std::pair("", "top"), std::pair("line-height: 1.2", "top"),
                                   std::pair("line-height: 1.75; writing-mode: vertical-rl", "left")}) {
    for (int before = 0; before < 32; before += 4) {
      std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body style='" + std::string(look) +
                         "'><div style='block-size: " + std::to_string(before) + "px'></div>";
      for (int i = 0; i < 60; ++i) text += paragraph;
      book->files["chapter"] = {text + "</body></html>", "application/xhtml+xml"};
      show("chapter", "{mx: 28, my: 40}");
      page->run(
          "globalThis.placeOf = (words) => { const range = document.createRange(); range.selectNode(words); "
          "return range.getBoundingClientRect()." +
          std::string(side) + "; }");
      EXPECT_EQ(ask("[...document.querySelectorAll('p')].filter("
                    "(line) => placeOf(line.firstChild) !== placeOf(line.querySelector('ruby').firstChild)).length"),
                "0")
          << look << before;
    }
  }
}

// An anchor on the last line of a page would take the next one for itself.
TEST_F(WholeLines, OfPagesWithNothingToSeeAtTheirEnd) {
  for (int lines = 20; lines < 40; ++lines) {
    std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><p>";
    for (int i = 0; i < lines; ++i) text += "line<br/>";
    text += "last</p><a id='there'/><p> </p><h2 style='page-break-before: always'>Next</h2><p>Words</p></body></html>";
    book->files["chapter"] = {text, "application/xhtml+xml"};
    EXPECT_EQ(faults("chapter"), "[]") << lines;
  }
}

// As LaTeXML writes them.
TEST_F(WholeLines, OfNotesThatOnlyTheMouseShows) {
  std::string text =
      "<html xmlns='http://www.w3.org/1999/xhtml'><head><style>.ltx_note { display: inline-block } "
      ".ltx_note_content { display: none; border: 1px solid; padding: 0.5em } "
      ".ltx_note:hover .ltx_note_content { display: block; position: absolute }</style></head><body>";
  for (int i = 1; i <= 60; ++i) {
    text += "<p>";
    for (int sentences = i % 7; sentences >= 0; --sentences) text += "The sea was calm and the ship went on. ";
    text += "It came late.<span class='ltx_note'><sup>*</sup><span><span class='ltx_note_content'>";
    for (int sentences = i % 5; sentences >= 0; --sentences) text += "In the evening, as another book has it. ";
    text += "</span></span></span> Nobody saw it.</p>";
  }
  book->files["chapter"] = {text + "</body></html>", "application/xhtml+xml"};
  for (const char* const look : {"", "scale: 1.6", "scale: 2.5"}) {
    EXPECT_EQ(faults("chapter", "undefined", look), "[]") << look;
    EXPECT_EQ(ask("[...document.querySelectorAll('.ltx_note_content')].filter((note) => !note.offsetHeight).length"),
              "0");
  }
}

TEST_F(WholeLines, AlsoWhenTheLettersHaveGrown) {
  const std::string code = "<pre>wget https://ftp.debian.org/debian/pool/main/d/policy_4.6.2.0_all.deb</pre>";
  const std::pair<std::string, std::string> cases[] = {
      {"pre { word-wrap: normal }", code},
      {"pre { display: table }", code},
      {"div { display: flex }", "<div><b>For the first</b>" + code + "</div>"},
      {"div { display: inline-block; width: 100% }",
       "<p/><div><figure><img src='700.svg'/><figcaption>The tower that stands at the sea, seen from the west in the "
       "evening, when the light has gone.</figcaption></figure></div>"},
      {"div { display: inline-block }", "<p><div><img src='760.svg'/><br/>The tower<br/>at the sea</div></p>"},
  };
  for (const std::string height : {"700", "760"})
    book->files[height + ".svg"] = {"<svg xmlns='http://www.w3.org/2000/svg' width='500' height='" + height + "'/>",
                                    "image/svg+xml"};
  for (const auto& [look, part] : cases) {
    book->files["chapter"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><head><style>" + look +
                                  "</style></head><body><p>Before</p><section style='break-before: page'>" + part +
                                  "</section><p>After</p></body></html>",
                              "application/xhtml+xml"};
    EXPECT_EQ(faults("chapter"), "[]") << part;
    after("qvl.restyle({scale: 2})");
    after("qvl.go({})");
    EXPECT_EQ(ask(read_all), "[]") << look << part;
    until([&] { return heard.back()["type"] == json::Value("edge"); });
    heard.clear();
  }
}

TEST_F(WholeLines, OfWordsInADictionary) {
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><dl>";
  for (int i = 0; i < 90; ++i) {
    text += "<dt>Word</dt><dd>";
    for (int sentences = i % 7; sentences >= 0; --sentences) text += "The sea was calm and the ship went on. ";
    text += "</dd>";
  }
  book->files["chapter"] = {text + "</dl></body></html>", "application/xhtml+xml"};
  EXPECT_EQ(faults("chapter"), "[]") << "each stands on the page of its meaning";
}

TEST_F(WholeLines, OfRealBooks) {
  std::vector<std::filesystem::path> books = {"/usr/share/doc/debmake-doc/debmake-doc.en.epub",
                                              "/usr/share/doc/debian-policy/policy.epub",
                                              "/usr/share/developers-reference/developers-reference.epub",
                                              "/usr/share/doc/debian-history/docs/project-history.en.epub"};
  if (const char* const folder = std::getenv("QVL_BOOKS"))
    for (const auto& file : std::filesystem::directory_iterator(folder))
      if (file.path().extension() == ".epub") books.push_back(file.path());
  const char *const look = std::getenv("QVL_LOOK"), *const pictures = std::getenv("QVL_PICTURES");
  std::erase_if(books, [](const auto& file) { return !std::filesystem::exists(file); });  // newer Debians have fewer
  ASSERT_GE(books.size(), 2u);
  for (const std::filesystem::path& file : books) {
    const features::ReaderSession session({.path = file, .epub = std::make_shared<features::EpubFile>(file)}, "");
    book->files.clear();
    for (const model::ResourceEntry& entry : session.publication().manifest())
      if (session.book.epub->archive().find(entry.href)) book->files[entry.href] = session.resource(entry.href, {});
    for (const model::SpineEntry& chapter : session.publication().spine()) {
      const std::string found =
          faults(chapter.href, chapter.is_fixed ? "{fixed: true, anchors: []}" : "undefined", look ? look : "");
      EXPECT_EQ(found, "[]") << file << " " << chapter.href;
      if (pictures)
        savePictures(found, std::filesystem::path(pictures) /
                                (file.stem().string() + "-" + std::filesystem::path(chapter.href).stem().string()));
    }
  }
}

}  // namespace
