// An account and a few books, as most tours need them.
#include <QPainter>
#include <QPdfWriter>

#include "core/base/files.h"
#include "local/sample/books.h"
#include "local/service.h"
#include "tests/core/convert/small_epub.h"
#include "tests/tour/tour.h"

namespace tour {

// Two sentences with a space at the end, so that copies can follow each other directly. The tour
// by_ear_passages listens for how they begin, "The tide" and "It was".
static constexpr const char* sentences =
    "The tide had gone out before breakfast, and the whole party walked along the sands as far as the old harbour, "
    "where nobody could agree upon the way home. It was a delightful visit, and everybody spoke at once. ";

// Title and author go into the markup as they stand, so they must not contain characters such as &
// or <.
static std::string epub(const std::string& title, const std::string& author) {
  std::vector<std::string> chapters;
  for (const std::string name : {"The Sands", "The Harbour", "The Way Home"}) {
    std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><h1>" + name + "</h1>";
    // Each paragraph has the text twice, thus four sentences, and each chapter has thirty
    // paragraphs below its heading.
    for (int i = 0; i < 30; ++i) text += std::string("<p>") + sentences + sentences + "</p>";
    chapters.push_back(text + "</body></html>");
  }
  return small_epub(chapters, {},
                    "<metadata><dc:title>" + title + "</dc:title><dc:creator>" + author + "</dc:creator></metadata>");
}

static void write_pdf(const std::filesystem::path& file) {
  QPdfWriter book(QString::fromStdString(file));
  book.setTitle("A Walk by the Sea");
  book.setPageSize(QPageSize(QPageSize::A5));
  // Made after the page size is set, so that the first page already has it. It is also destroyed
  // before the writer, which completes the file.
  QPainter page(&book);
  page.setFont(QFont("Noto Serif", 11));
  for (int i = 0; i < 3; ++i) {
    // The first page is there from the start, so three pages take two calls.
    if (i) book.newPage();
    // At the writer's usual 1200 dots per inch, 600 leave half an inch free on each side.
    page.drawText(QRect(600, 600, book.width() - 1200, book.height() - 1200), Qt::TextWordWrap,
                  QString(sentences).repeated(7));
  }
}

// Begins at the welcome page and ends in the library. A phone gets there by its tab, a wide window
// by the sidebar.
Tour& Tour::create_account() {
  press("create-account").type("Your name", "Ada").type("Email", "ada@example.org");
  type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  press("onboarding-skip");
  return is_phone() ? press("tab-library").wait_for("All Books") : wait_for("Up to date").select("Books");
}

Tour& Tour::add_books() {
  // One title too long for most places, and scripts beyond Latin, one of them written from right
  // to left.
  static constexpr const char* books[][2] = {
      {"Emma", "Jane Austen"},
      {"Middlemarch", "George Eliot"},
      {"The Life and Strange Surprizing Adventures of Robinson Crusoe, of York, Mariner", "Daniel Defoe"},
      {"吾輩は猫である", "夏目漱石"},
      {"Анна Каренина", "Лев Толстой"},
      {"كليلة ودمنة", "ابن المقفع"}};
  std::vector<std::filesystem::path> files{folder / "sea.pdf"};
  write_pdf(files[0]);
  for (const auto& [title, author] : books) {
    // The PDF is already in the list, so the books are called 1.epub to 6.epub.
    files.push_back(folder / (std::to_string(files.size()) + ".epub"));
    core::write_file(files.back(), epub(title, author));
  }
  // All seven files are dropped at once; the waits that follow make sure that each has arrived
  // before a tour goes on.
  drop(files).wait_for("A Walk by the Sea");
  for (const auto& [title, author] : books) wait_for(title);
  return is_phone() ? *this : wait_for("Up to date");
}

Tour& Tour::add_sample_books() {
  service.add_sample_world();
  const auto files = local::sample::write_books(folder / "sample");
  drop(files);
  // Relies on the sample files being named after their titles: the name without its ending must
  // appear.
  for (const std::filesystem::path& file : files) wait_for(file.stem());
  return is_phone() ? *this : wait_for("Up to date");
}

}  // namespace tour
