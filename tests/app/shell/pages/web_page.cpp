#include "app/shell/web_page.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QWidget>

#include "tests/fakes/reader_client.h"

namespace {

// A book whose files a test writes down.
class WrittenBook final : public interface::ReaderBook {
 public:
  std::map<std::string, model::ReaderResource> files;
  std::vector<std::string> asked;

  core::Call<model::ReaderResource> resource(std::string path) override {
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
  core::Result<model::ResumePlan> resume(std::optional<std::uint32_t>) override { return {}; }
  model::ReaderPosition describe(const model::PagePosition&) override { return {}; }
  model::ReaderPosition resolve(const model::Locator&, std::optional<std::uint32_t>) override { return {}; }
  model::ReaderPosition locateTotal(double, std::optional<std::uint32_t>) override { return {}; }
  core::Call<model::SaveOutcome> savePosition(model::PagePosition, bool) override {
    return nothing<model::SaveOutcome>();
  }
  core::Call<model::SaveOutcome> flush() override { return nothing<model::SaveOutcome>(); }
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

struct WebPage : testing::Test {
  std::shared_ptr<WrittenBook> book = std::make_shared<WrittenBook>();
  std::shared_ptr<app::BookPage> page = shell::makeBookPage(book);
  QWidget window;

  WebPage() {
    auto* const widget = static_cast<QWidget*>(page->makeWidget(&window));
    window.resize(700, 900);
    widget->resize(window.size());
    window.show();
  }

  static void until(const std::function<bool()>& done) {
    while (!done()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  }
  bool open(const std::string& path) {
    std::optional<bool> ended;
    page->onLoaded = [&](bool ok) { ended = ok; };
    page->open(path);
    until([&] { return ended.has_value(); });
    return *ended;
  }
  std::string ask(const std::string& command) {
    std::optional<std::string> answer;
    page->ask(command, [&](std::optional<std::string> json) { answer = json.value_or("nothing"); });
    until([&] { return answer.has_value(); });
    return *answer;
  }
};

TEST_F(WebPage, TheReadersScriptRunsBesideADocumentWhoseOwnScriptsDoNot) {
  book->files["Text/Chapter 1.xhtml"] = {
      R"(<html xmlns="http://www.w3.org/1999/xhtml"><head><title>before</title></head>
         <body><p>Words</p><script>document.title = "after"</script></body></html>)",
      "application/xhtml+xml"};
  ASSERT_TRUE(open("Text/Chapter 1.xhtml"));
  EXPECT_EQ(ask("document.title"), "\"before\"");
  EXPECT_EQ(ask("document.body.textContent.trim().slice(0, 5)"), "\"Words\"");
  EXPECT_EQ(ask("typeof CSS.highlights"), "\"object\"") << "no marks can be painted";

  std::string heard;
  page->onMessage = [&](std::string json) { heard = std::move(json); };
  page->run(R"(qvl.post({type: "tap"}))");
  until([&] { return !heard.empty(); });
  EXPECT_EQ(heard, R"({"type":"tap"})");

  EXPECT_FALSE(open("missing.xhtml"));
}

}  // namespace
