// The long strips of web comics, which go on over several pages.
#include "tests/app/shell/pages/page.h"

using namespace pages;

namespace {

struct Strips : WebPage {
  int pictures = 0;

  // The image takes the place of the first '*' in the whole page. The style stands before the
  // body, so it must hold none, and `around` must hold one, or `replace` throws.
  void show_picture(const std::string& size, const std::string& style, const std::string& around) {
    const std::string name = std::to_string(++pictures) + ".svg";  // the engine keeps each for a while
    book->files[name] = {"<svg xmlns='http://www.w3.org/2000/svg' " + size + "/>", "image/svg+xml"};
    std::string page = "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/><style>" + style +
                       "</style></head><body>" + around + "</body></html>";
    page.replace(page.find('*'), 1, "<img src='" + name + "'/>");
    book->files["chapter"] = {page, "application/xhtml+xml"};
    show("chapter");
  }
};

}  // namespace

TEST_F(Strips, ShowAllOfThemselvesWhateverSizeTheBookGivesThem) {
  // Adds up the slices from the top. A slice's percentage is of the height it leaves hidden: of a
  // picture 5000 high, a slice of 1000 at 25% starts at 0.25 * (5000 - 1000) = 1000, where the
  // first ended. Overlaps pass, gaps do not.
  constexpr const char* is_whole = R"js((() => {
    let end = 0, whole = 0;
    for (const part of document.images) {
      const {width, height, naturalWidth, naturalHeight} = part;
      whole = width * naturalHeight / naturalWidth;
      const start = parseFloat(getComputedStyle(part).objectPosition.split(" ")[1]) / 100 * (whole - height);
      if (start > end) return "a gap after " + end;
      end = start + height;
    }
    return Math.abs(end - whole) < 1 ? document.images.length : "ends at " + end + " of " + whole;
  })())js";
  // Both sizes have one shape, 5000 / 800 = 1250 / 200 = 6.25, so the count must be the same under
  // each style.
  for (const std::string style :
       {"", "img { width: 100% }", "img { width: 100%; height: auto }", "img { width: 300px }"})
    for (const std::string size : {"width='800' height='5000'", "width='200' height='1250'"}) {
      show_picture(size, style, "<h1>One</h1>*");
      EXPECT_EQ(ask(is_whole), "6") << style << size;
    }
}

TEST_F(Strips, ANarrowPictureAmongWordsIsNone) {
  for (const std::string around : {"<p>Words</p><div>*</div><p>Words</p>", "<p>Words</p><p>*Words</p>"}) {
    show_picture("width='300' height='1200'", "", around);
    EXPECT_EQ(ask("document.images.length"), "1") << around;
  }
  // Again four times as high as wide, like 1200 / 300 above: the shape alone does not decide.
  show_picture("width='800' height='3200'", "", "<p>Words</p>*<p>Words</p>");
  EXPECT_EQ(ask("document.images.length"), "4") << "its letters would be too small";
}
