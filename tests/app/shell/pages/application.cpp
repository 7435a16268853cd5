// One application for all tests of this folder. The web engine needs a display: ctest runs them under Xvfb.
#include <gtest/gtest.h>

#include <QApplication>

#include "app/shell/main_loop.h"
#include "app/shell/web_page.h"

namespace {

class Application : public testing::Environment {
 public:
  void SetUp() override {
    static int count = 1;
    static char name[] = "test", *arguments[] = {name, nullptr};
    qputenv("FC_LANG", "zh-cn");  // the fonts are those of a Chinese desktop, and no book may show it
    shell::prepareWebEngine();
    app_ = std::make_unique<QApplication>(count, arguments);
    loop_ = std::make_unique<shell::MainLoop>();
  }
  void TearDown() override {
    loop_.reset();
    app_.reset();
  }

 private:
  std::unique_ptr<QApplication> app_;
  std::unique_ptr<shell::MainLoop> loop_;
};

const auto* const application = testing::AddGlobalTestEnvironment(new Application);

}  // namespace
