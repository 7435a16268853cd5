// One application for all tests of this folder, without a display.
#include <gtest/gtest.h>

#include <QApplication>

#include "tests/support/private_bus.h"
#include "view/style.h"

namespace {

class Application : public testing::Environment {
 public:
  void SetUp() override {
    static int count = 1;
    static char name[] = "test", *arguments[] = {name, nullptr};
    app_ = std::make_unique<QApplication>(count, arguments);
    view::Theme theme;
    const uint32_t colours[] = {0,        0xF7F3EC, 0xFDFBF7, 0xECE7DF, 0x211D18, 0x5F5950, 0x8B847A,
                                0xDDD7CD, 0xCFC8BC, 0x404040, 0xA8472B, 0xFFFFFF, 0x3D6A99, 0xFFFFFF};
    for (size_t i = 0; i < std::size(colours); ++i) theme.roles[i] = {colours[i], 1};
    view::setTheme(theme);
  }
  void TearDown() override { app_.reset(); }

 private:
  const support::PrivateBus bus_{"SESSION"};  // a test is the desktop that tells its settings
  std::unique_ptr<QApplication> app_;
};

const auto* const application = testing::AddGlobalTestEnvironment(new Application);

}  // namespace
