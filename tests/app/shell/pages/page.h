/*
 * Gives tests a page of the real web engine with a book whose files they write. WrittenBook serves
 * those files and answers the other requests with empty results. WebPage puts the page into a
 * window of 700 x 900, loads a path, sets up the script beside it and collects the script's
 * messages in `heard`. A test sends a command and takes the messages it causes in order of
 * arrival; one left in the queue would meet the following next() as the wrong type. ask() goes
 * round that queue and returns the value of an expression as JSON.
 */
#pragma once
#include <gtest/gtest.h>

#include <QApplication>
#include <QImage>
#include <QScreen>
#include <QWidget>

#include "app/shell/web_page.h"
#include "core/json/value.h"
#include "tests/fakes/reader_client.h"
#include "tests/view/qt/settle.h"

namespace json {
// gtest finds this through the namespace of its argument, so it has to stay in json; failed
// comparisons then print readable JSON.
inline void PrintTo(const Value& value, std::ostream* to) { *to << encode(value); }
}  // namespace json

namespace pages {

// A book whose files a test writes down.
class WrittenBook final : public interface::ReaderBook {
 public:
  // Looked up at each request, so a test may replace a file between two loads.
  std::map<std::string, model::ReaderResource> files;
  std::vector<std::string> asked;

  core::Call<model::ReaderResource> resource(std::string path) override {
    // Noted before the lookup, so paths without a file are listed, too.
    asked.push_back(path);
    const auto file = files.find(path);
    if (file == files.end()) return core::Result<model::ReaderResource>(std::unexpected(core::CoreError{}));
    return core::Result<model::ReaderResource>(file->second);
  }

  const core::Id& id() const override { return id_; }
  const std::string& title() const override { return title_; }
  model::ReaderFormat format() const override { return {}; }
  const std::filesystem::path& path() const override { return path_; }
  const std::vector<model::SpineEntry>& spine() const override { return spine_; }
  const std::vector<model::TocEntry>& toc() const override { return toc_; }
  bool isRightToLeft() const override { return false; }
  core::Result<model::ResumePlan> resume(std::optional<std::uint32_t>) override { return {}; }
  model::ReaderPosition describe(const model::PagePosition&) override { return {}; }
  model::ReaderPosition resolve(const model::Locator&, std::optional<std::uint32_t>) override { return {}; }
  model::ReaderPosition locateTotal(double, std::optional<std::uint32_t>) override { return {}; }
  core::Call<model::SaveOutcome> savePosition(model::PagePosition, bool) override {
    return nothing<model::SaveOutcome>();
  }
  core::Call<model::SaveOutcome> flush() override { return nothing<model::SaveOutcome>(); }
  core::Call<model::PdfPage> pdfPage(std::uint32_t) override { return nothing<model::PdfPage>(); }
  void setPageTexts(std::vector<std::string>) override {}
  core::Call<std::vector<model::ReaderMark>> highlightMarks(std::uint32_t, std::string) override {
    return nothing<std::vector<model::ReaderMark>>();
  }
  core::Call<model::ReaderMark> createHighlight(model::ReaderSelection, std::string,
                                                std::optional<std::string>) override {
    return nothing<model::ReaderMark>();
  }
  core::Call<void> setHighlightColour(core::Id, std::string) override { return core::Result<void>(); }
  core::Call<void> setHighlightNote(core::Id, std::optional<std::string>) override { return core::Result<void>(); }
  core::Call<void> deleteHighlight(core::Id) override { return core::Result<void>(); }

 private:
  // A default-made result for whatever type the interface asks for.
  template <class T>
  static core::Call<T> nothing() {
    return core::Result<T>();
  }
  core::Id id_;
  std::string title_;
  std::filesystem::path path_;
  std::vector<model::SpineEntry> spine_;
  std::vector<model::TocEntry> toc_;
};

// A page of the real engine in a window of its own.
struct WebPage : testing::Test {
  // The order matters: the page is made from the book, and the window, declared last of the three,
  // is destroyed first and takes its child widget with it while the page still exists.
  std::shared_ptr<WrittenBook> book = std::make_shared<WrittenBook>();
  std::shared_ptr<app::BookPage> page = shell::makeBookPage(book);
  QWidget window;

  WebPage() {
    auto* const widget = static_cast<QWidget*>(page->makeWidget(&window));
    window.resize(700, 900);
    widget->resize(window.size());
    window.show();
  }

  static void until(const std::function<bool()>& done) { settle_until(done); }
  bool open(const std::string& path) {
    // Empty until the engine has answered, which tells a load that failed from one that has not
    // ended.
    std::optional<bool> ended;
    page->onLoaded = [&](bool ok) { ended = ok; };
    page->open(path);
    until([&] { return ended.has_value(); });
    return *ended;
  }
  // Opens a chapter and answers what the script beside it says first.
  json::Value show(const std::string& path, const std::string& options = "{}", const std::string& target = "null",
                   const std::string& about = "undefined") {
    page->onMessage = [this](const std::string& json) {
      json::Error error;
      ASSERT_TRUE(json::decode(json, heard.emplace_back(), error)) << error.message << json.substr(0, 300);
    };
    EXPECT_TRUE(open(path));
    page->onLoaded = [](bool) {
      ADD_FAILURE() << "the engine has crashed";
      std::abort();  // no answer will come
    };
    // The arguments are pasted in as script, so they must be valid expressions. The script answers
    // with "position" and then "loaded"; both are taken here, and the caller starts with an empty
    // queue.
    page->run("qvl.setup(1, " + options + ", " + target + ", " + about + ")");
    json::Value place = next("position");
    next("loaded");
    return place;
  }
  // The next message, which must be of this type.
  json::Value next(const std::string& type) {
    until([&] { return !heard.empty(); });
    json::Value message = heard.front();
    // Removed before the type is checked, so the queue moves on even if the message was another.
    heard.erase(heard.begin());
    EXPECT_EQ(message["type"], json::Value(type)) << json::encode(message);
    return message;
  }
  // Fits commands that are answered by a position. For one that ends in another message, such as
  // "edge", use run() and next().
  json::Value after(const std::string& command) {  // the place that it leads to
    page->run(command);
    return next("position");
  }
  std::vector<json::Value> heard;

  // Shows what is on the screen at this moment, which may lag behind the script; callers therefore
  // look again and again within until().
  QImage seen() { return window.screen()->grabWindow(window.winId()).toImage(); }

  // A string comes back with its JSON quotes, so expected values need them as well.
  std::string ask(const std::string& command) {
    std::optional<std::string> answer;
    page->ask(command, [&](std::optional<std::string> json) { answer = json.value_or("nothing"); });
    until([&] { return answer.has_value(); });
    return *answer;
  }
  void untilDrawn() {  // two frames; the page also tells of a selection only then
    page->run("isDrawn = false, requestAnimationFrame(() => requestAnimationFrame(() => isDrawn = true))");
    until([&] { return ask("isDrawn") == "true"; });
  }
};

}  // namespace pages
