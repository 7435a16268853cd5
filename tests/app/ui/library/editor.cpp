#include "app/ui/library/editor.h"

#include <gtest/gtest.h>

#include "tests/fakes/clients.h"
#include "tests/support/loop.h"

namespace app {

struct Editor : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  MetadataEditor editor{fakes.core, fakes.library.books[0]};

  void type(const std::string& title) {
    editor.draft.edit([&](model::MetadataInput& draft) { draft.title = title; });
  }
};

TEST_F(Editor, WhatIsTypedWhileItSavesStays) {
  std::optional<bool> saved;
  type("The Salt Roads");
  fakes.library.hold("updateMetadata");
  editor.save([&](bool ok) { saved = ok; });
  type("The Salt Roads of Ann");
  editor.newTag = "travel";
  fakes.library.release("updateMetadata");
  loop.until([&] { return saved.has_value(); });
  EXPECT_EQ(saved, true);
  EXPECT_EQ(fakes.library.books[0].metadata.title, "The Salt Roads");
  EXPECT_EQ(editor.draft->title, "The Salt Roads of Ann");
  EXPECT_EQ(*editor.newTag, "travel");
  EXPECT_TRUE(editor.isDirty());
}

}  // namespace app
