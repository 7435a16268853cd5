/*
 * Checks how style sheets are rewritten for Kindle books. KindleStyles gets two callbacks, one
 * that finds the text of an imported sheet and one that turns the path of an image into a new
 * link, and convert resolves relative paths against the path of the sheet. It also remembers
 * whether it has met vertical writing, which is asked for after converting.
 */
#include "core/convert/azw3_css.h"

#include <gtest/gtest.h>

#include <map>

namespace {

// Converts as if the text stood in css/a.css, so i.gif is looked up as css/i.gif and ../i.gif as
// i.gif. Only paths in .gif get a link, shown in brackets; an import absent from sheets is not
// found.
std::string converted(std::string_view css, const std::map<std::string, std::string, std::less<>>& sheets = {}) {
  convert::KindleStyles styles(
      [&](std::string_view path) {
        const auto sheet = sheets.find(path);
        return sheet == sheets.end() ? std::nullopt : std::optional(sheet->second);
      },
      [](std::string_view path) {
        return path.ends_with(".gif") ? std::optional("[" + std::string(path) + "]") : std::nullopt;
      });
  return styles.convert(css, "css/a.css");
}

}  // namespace

TEST(KindleStyles, KeepsOnlyLinksToImages) {
  struct Case {
    std::string_view css, expected;
  };
  // Strings and comments stay untouched, and a } within a URL or string doesn't end the @font-face
  // that is removed. A line break ends an unclosed string, so the url after it counts as a link
  // again.
  for (const auto& [css, expected] : {
           Case{"p{background:URL( '../i.gif' ) x}", "p{background:url([i.gif]) x}"},
           Case{"p{background:url(i.svg);curl(1)}", "p{background:none;curl(1)}"},
           Case{"p{a:url(http://host/i.gif)}", "p{a:none}"},
           Case{"a{b:'url(i.gif)'}/*url(i.gif)*/", "a{b:'url(i.gif)'}/*url(i.gif)*/"},
           Case{"@charset 'x';@font-face{src:url(a;}b);x:'}'}p{}", "p{}"},
           Case{"@media x{@font-face{a:b}p{}}", "@media x{p{}}"},
           Case{"p{a:url(", "p{a:none"},
           Case{"p{a:'\nurl(i.gif)}", "p{a:'\nurl([css/i.gif])}"},
       })
    EXPECT_EQ(converted(css), expected);
}

TEST(KindleStyles, KnowVerticalLines) {
  struct Case {
    const char* css;
    bool lines, pages;
  };
  // Lines are vertical wherever a rule says vertical-rl; pages are only when its selector is plain
  // html or body, so html.x doesn't count.
  for (const auto& [css, lines, pages] :
       {Case{"html { -epub-writing-mode : Vertical-RL }", true, true},
        Case{"@media x{html,BODY{a:b;writing-mode:vertical-rl}}", true, true},
        Case{"body{}p{writing-mode:vertical-rl}", true, false},
        Case{"html.x { writing-mode: vertical-rl }", true, false},
        Case{"html { writing-mode: horizontal-tb }", false, false},
        Case{"html { writing-mode: vertical-lr }", false, false},
        Case{"/* writing-mode: vertical-rl */ .writing-mode", false, false}, Case{"writing-mode", false, false}}) {
    convert::KindleStyles styles({}, {});
    styles.convert(css, "a.css");
    EXPECT_EQ(styles.has_vertical_lines(), lines) << css;
    EXPECT_EQ(styles.has_vertical_pages(), pages) << css;
  }
}

TEST(KindleStyles, PutsImportsInline) {
  const std::map<std::string, std::string, std::less<>> sheets = {{"css/b.css", "b{}@import url(../c/c.css) print;"},
                                                                  {"c/c.css", "c{x:url(i.gif)}"}};
  // Each sheet resolves against its own path: css/b.css leads to c/c.css, whose i.gif becomes
  // c/i.gif. The medium of the import turns into an @media block.
  EXPECT_EQ(converted("@import 'b.css';@import \"gone.css\";a{}", sheets),
            "b{}@media print {\nc{x:url([c/i.gif])}\n}a{}");
  // A sheet that imports itself many times ends somewhere.
  std::string css = "/*" + std::string(100'000, 'x') + "*/";
  for (int i = 0; i < 100; ++i) css += "@import 'a.css';";
  // The sheet is about 100 KB with 100 imports of itself: one level gives 10 MB, a second would
  // give 1 GB.
  EXPECT_LT(converted(css, {{"css/a.css", css}}).size(), 17u << 20);
  // Every level adds the three bytes of a{}, so at most nine levels may be put inline.
  EXPECT_LE(converted("@import 'a.css';", {{"css/a.css", "a{}@import 'a.css'"}}).size(), 3u * 9);
}
