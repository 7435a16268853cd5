/*
 * Builds three small EPUBs, one read from right to left, one set vertically and one with a fixed
 * layout, and pictures each in the reader. The first loop writes, imports and opens them all, and
 * the second returns to each window, turns a page where the book runs leftwards, and closes it.
 * Titles must differ, since they are what the windows are found by.
 */
#include "core/base/files.h"
#include "tests/core/convert/small_epub.h"
#include "tests/tour/tour.h"

static std::string page(const std::string& head, const std::string& body) {
  return "<html xmlns='http://www.w3.org/1999/xhtml'><head>" + head + "</head><body>" + body + "</body></html>";
}

static std::string chapter(const std::string& look, const std::string& sentence) {
  std::string text;
  // Every fifth sentence ends a paragraph, which makes 80 breaks in 400 sentences. The last falls
  // at the very end and leaves an empty paragraph there.
  for (int i = 1; i <= 400; ++i) text += sentence + (i % 5 ? "" : "</p><p>");
  return page("<style>" + look + "</style>", "<p>" + text + "</p>");
}

const tour::Stops stops([](tour::Tour& tour) {
  // This is both the spine put into the package and the mark by which the loops below know a book
  // that runs leftwards.
  const std::string leftwards = "<spine page-progression-direction='rtl'/>";
  const struct {
    std::string name, title, page, package;
  } books[] = {
      {"right-to-left", "בראשית", chapter("body { direction: rtl }", "בראשית ברא אלהים את השמים ואת הארץ. "),
       leftwards},
      {"vertical", "草枕",
       chapter("html { writing-mode: vertical-rl }", "<ruby>山路<rt>やまみち</rt></ruby>を登りながら、こう考えた。"),
       leftwards},
      {"fixed", "The Lighthouse",
       page("<meta name='viewport' content='width=1200, height=1600'/>",
            "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 120 160'><circle cx='60' cy='65' r='40' "
            "fill='gold'/><text x='60' y='135' font-size='10' text-anchor='middle'>The Lighthouse</text></svg>"),
       "<meta property='rendition:layout'>pre-paginated</meta>"},
  };
  tour.create_account().resize(1100, 1080);  // the grid stays in sight below the rails
  // Inside the loops "page" is the book's text and hides the function of that name.
  for (const auto& [name, title, page, package] : books) {
    const std::filesystem::path file = tour.folder / (name + ".epub");
    core::write_file(file, small_epub({page}, {}, "<metadata><dc:title>" + title + "</dc:title></metadata>" + package));
    tour.window("Quarrendel").drop({file}).act(title, "Open Book").press("read-book").window(title);
    tour.wait_for(package == leftwards ? "0%" : "Position in book");  // a short book is at its end
    tour.window("Quarrendel").press("Back");
  }
  for (const auto& [name, title, page, package] : books) {
    tour.window(title);
    // The drag starts and ends at one point, so it acts as a tap. "0%" disappears only if the tap
    // turned the page forwards.
    if (package == leftwards) tour.drag(0.03, 0.5, 0.03, 0.5).wait_until_gone("0%");  // the left edge leads on
    tour.picture(name).press("Close Book");
  }
});
