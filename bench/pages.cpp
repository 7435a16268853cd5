// A long chapter in the reader's window, beside the web engine alone with the same text in the same columns.
#include <QApplication>
#include <QTimer>
#include <QWebEnginePage>
#include <QWebEngineView>
#include <random>

#include "app/shell/main_loop.h"
#include "app/shell/web_page.h"
#include "app/ui/reader/window.h"
#include "bench/bench.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/model/account/session.h"
#include "core/sync/op.h"
#include "tests/core/convert/small_epub.h"
#include "tests/support/folder.h"
#include "tests/support/token_store.h"
#include "view/qt/window.h"

namespace {

// Times opening a chapter of 500,000 bytes and turning its pages in the reader's window, beside a
// bare web view that lays out the same words in columns of the same size. An EPUB with six
// documents is put into the cache with a record that names its hash, and the reader opens it from
// there. Document 0 is a tiny one to return to between runs, 1 to 3 differ in writing direction,
// and 4 and 5 hold plain and MathML formulas. Waiting runs the Qt event loop, and a step is over
// when two frames have been drawn.
constexpr int width = 900, height = 900;
constexpr std::size_t chapter_bytes = 500'000;

const std::string formula =
    "<math xmlns='http://www.w3.org/1998/Math/MathML'><msup><mi>x</mi><mn>2</mn></msup><mo>+</mo>"
    "<mfrac><mn>1</mn><msqrt><mi>y</mi></msqrt></mfrac></math>";

// `inset` stands in each of its first 500 paragraphs.
std::string chapter(const std::string& style = "", const std::string& inset = "") {
  // Never seeded, so every call makes the same words and chapters differ only in style and insets.
  std::mt19937 random;
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/>";
  text.append(style).append("</head><body><h1>The Sea</h1>");
  // Leaves the insets out of the length, so that a chapter with formulas has as many paragraphs as
  // one without. A paragraph takes about 720 bytes, which makes roughly 700 of them, enough for
  // 500 insets.
  for (std::size_t insets = 0; text.size() - insets * inset.size() < chapter_bytes;) {
    text += "<p>";
    for (int words = 80; words > 0; --words) text += "word" + std::to_string(random() % 10'000) + " ";
    if (insets < 500) text += inset, ++insets;
    text += "</p>\n";
  }
  return text + "</body></html>";
}

// Sleeps until the next event, so `done` has to depend on something an event changes; otherwise
// this never returns.
void until(const std::function<bool()>& done) {
  while (!done()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// Two frames after what was asked before, it is on the screen.
constexpr const char* draw =
    "globalThis.drawn = false; requestAnimationFrame(() => requestAnimationFrame(() => { drawn = true }))";

// The script first sets `drawn` to false, so a true left from an earlier call does not count. It
// then asks again until the answer is true; an answer without a value counts as false.
void wait_drawn(app::BookPage& page) {
  page.run(draw);
  for (bool drawn = false; !drawn;) {
    std::optional<bool> answer;
    page.ask("drawn", [&](const std::optional<std::string>& json) { answer = json == "true"; });
    // The callback writes to the local `answer`, so the loop must not go on before it has been
    // called.
    until([&] { return answer.has_value(); });
    drawn = *answer;
  }
}

double load_alone(const std::string& file) {
  QWebEngineView view;
  view.resize(width, height);
  view.show();
  const auto load = [&](const QUrl& url) {
    bool loaded = false, drawn = false;
    const auto here = QObject::connect(&view, &QWebEngineView::loadFinished, [&] { loaded = true; });
    view.load(url);
    until([&] { return loaded; });
    // The connection refers to this call's `loaded`; left in place, it would write to a dead
    // variable at the next load.
    QObject::disconnect(here);
    view.page()->runJavaScript(draw);
    while (!drawn) {
      std::optional<bool> answer;
      view.page()->runJavaScript("drawn", [&](const QVariant& value) { answer = value.toBool(); });
      until([&] { return answer.has_value(); });
      drawn = *answer;
    }
  };
  // Takes the time that passes, since the web engine renders in processes of its own whose work
  // would be missing from this one's.
  return bench::best([&] { load(QUrl::fromLocalFile(QString::fromStdString(file))); }, 100, bench::passed);
}

}  // namespace

int main(int count, char** arguments) {
  // Comes before QApplication, because Qt wants what the web engine needs of it set before the
  // application object is made.
  shell::prepareWebEngine();
  const QApplication application(count, arguments);
  shell::MainLoop loop;
  const support::Folder folder;
  const core::SystemClock clock;
  support::MemoryStore store;
  store.session =
      json::encode(model::StoredSession{{"token", {}, {}, 2'000'000'000, "Bearer"}, {}, core::Id::random()});
  service::Core core({"http://127.0.0.1:9", "http://127.0.0.1:9", folder / "data", false}, clock, store);
  {
    const features::Features features(core, [](auto&, auto&) { return api_client::Bearer{"token"}; });
    cache::Cache& cache = *core.accounts.current()->cache;
    // The order sets the spine numbers that are used below.
    const std::string epub = small_epub({"<html xmlns='http://www.w3.org/1999/xhtml'><body>One</body></html>",
                                         chapter(), chapter("<style>body { direction: rtl }</style>"),
                                         chapter("<style>html { writing-mode: vertical-rl }</style>"),
                                         chapter("", "x2 + 1/y"), chapter("", formula)});
    cache.put_blob(epub, cache::BlobKind::original, {});
    const core::Id book = core::Id::random();
    // Carries the hash of the bytes just stored, which ties the record to its file.
    model::SyncOp op = core::sync::create(
        "book", book.text(), json::Value::Object{{"title", "Emma"}, {"blake3", core::hex(core::blake3(epub))}});
    op.op_id = core::Id::random();
    op.hlc = model::Hlc{1'600'000'000'000, 0, "service"}.text();
    cache.apply_remote({&op, 1}, "c");

    view::FakeDesktop desktop;
    view::FakeDecoder decoder;
    app::Preferences preferences;
    const app::Surroundings computer{
        [](std::chrono::milliseconds time, app::Action step) { QTimer::singleShot(time, std::move(step)); }, clock,
        desktop, decoder, preferences};
    const auto reader = std::make_shared<app::ReaderModel>(book, "Emma", *features.clients().reader, nullptr, computer,
                                                           app::ReaderModel::Hooks{});
    std::shared_ptr<app::BookPage> page;
    view::Window window(app::ReaderWindow{reader,
                                          {.epub =
                                               [&](std::shared_ptr<interface::ReaderBook> opened) {
                                                 // Keeps the page in `page` too, since wait_drawn
                                                 // needs it from outside the window.
                                                 return page = shell::makeBookPage(std::move(opened));
                                               }}},
                        {width, height});
    window.show();
    const auto go = [&](std::uint32_t spine) {
      reader->go({.spine = spine});
      until([&] { return reader->position.peek() && reader->position->locator.spine == spine; });
      wait_drawn(*page);
    };
    // The book must be open before the first go(), which dereferences `page`.
    until([&] { return reader->position.peek().has_value(); });

    const auto open = [&](std::uint32_t spine) {
      double least = 1e9;
      for (int run = 0; run < 5; ++run) {
        // Goes back to the tiny document before the clock starts, so that each run really opens
        // the chapter.
        go(0);
        const double start = bench::passed();
        go(spine);
        least = std::min(least, bench::passed() - start);
      }
      return least;
    };
    const int turns = 20;  // where in a frame they begin differs
    const auto each = [&](const auto& step) {
      const auto all = [&] {
        for (int i = 0; i < turns; ++i) step();
      };
      // Divides the best time for 20 steps by 20, which gives the time of one.
      return bench::best(all, 100, bench::passed) / turns;
    };
    // The columns follow from the window and the padding set below: 900 - 2 * 28 = 844 across, and
    // 900 - 2 * 40 = 820 for vertical text. With its gap of 56 or 80 a column takes 900 again, so
    // one page fills the window.
    static constexpr struct {
      std::uint32_t spine;
      const char *direction, *look;
    } texts[] = {{1, "left to right", "columns: 844px auto; column-gap: 56px"},
                 {2, "right to left", "columns: 844px auto; column-gap: 56px; direction: rtl"},
                 {3, "vertical", "columns: 820px auto; column-gap: 80px; writing-mode: vertical-rl"}};
    for (const auto& [spine, direction, look] : texts) {
      core::write_file(folder / "chapter.xhtml",
                       chapter("<style>html { overflow: hidden } body { margin: 0; padding: 40px 28px; height: 900px; "
                               "width: 900px; box-sizing: border-box; column-fill: auto; line-height: 1.5; " +
                               std::string(look) + " }</style>"));
      const double alone = load_alone(folder / "chapter.xhtml"), opened = open(spine);
      bench::report(("open 500 KB, " + std::string(direction)).c_str(), opened, alone, 2.5);
      bench::report("the same", opened, 1000);
      // The wait alone lasts about two frames, some 33 ms at 60 a second, so a turn is set beside
      // it and not beside zero.
      const double frames = each([&] { wait_drawn(*page); });
      const double turn = each([&] {
        reader->next();
        wait_drawn(*page);
      });
      bench::report("page turn until drawn, beside two frames", turn, frames, 1.5);
      bench::report("the same", turn, 50);
    }
    // Has the same words as document 5 and a short plain formula in the same 500 places, so the
    // difference is the cost of the MathML.
    const double plain = open(4);
    bench::report("open 500 formulas, beside plain text", open(5), plain, 3);
    reader->close();
  }
  // Stands after the block, when the window, the reader and the features that use the core are
  // gone.
  core.finish();
}
