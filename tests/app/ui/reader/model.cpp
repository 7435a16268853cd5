#include "app/ui/reader/model.h"

#include <gtest/gtest.h>

#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"

using namespace app;

namespace {

struct Reader : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};

  std::unique_ptr<ReaderModel> open() {
    auto reader = std::make_unique<ReaderModel>(fakes::id(1), "", fakes.reader, &fakes.reading, computer.surroundings(),
                                                ReaderModel::Hooks{});
    reader->open();
    loop.run_steps();
    return reader;
  }
};

TEST_F(Reader, ABookOpensWhereItWasClosed) {
  auto reader = open();
  ASSERT_EQ(reader->phase, ReaderModel::Phase::ready);
  EXPECT_EQ(reader->navigation->to.spine, 0u);
  reader->reported({.spine = 1, .progression = 0.5});
  reader->close();
  loop.run_steps();
  EXPECT_EQ(open()->navigation->to.spine, 1u);
}

}  // namespace
