/*
 * Holds the saving and loading of a JSON file to three outcomes: a missing file loads as nullopt,
 * damaged bytes are kept under another name, and a path that cannot be read throws.
 */
#include "core/json/document.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/json/value.h"
#include "tests/support/folder.h"

namespace {

using json::Value;

TEST(Documents, AreLoadedAsTheyWereSaved) {
  const support::Folder folder;
  EXPECT_EQ(json::load_document<Value>(folder / "drafts.json"), std::nullopt);
  const Value drafts = Value::Object{{"thread", "half a thought"}};
  json::save_document(folder / "drafts.json", drafts);
  EXPECT_EQ(json::load_document<Value>(folder / "drafts.json"), drafts);
}

TEST(Documents, CutAtAnyByteKeepTheirBytesUnderAnotherName) {
  const support::Folder folder;
  const std::filesystem::path file = folder / "drafts.json";
  const std::string text = R"({"thread":"half a thought","n":[1,2]})";
  // Each cut lacks at least the closing brace, so none parses, and size 0 is the empty file. The
  // rounds share one folder, so the names count up: .damaged at size 0, .damaged-2 at size 1.
  for (std::size_t size = 0; size < text.size(); ++size) {
    core::write_file(file, text.substr(0, size));
    EXPECT_EQ(json::load_document<Value>(file), std::nullopt) << size;
    json::save_document(file, Value("what the user wrote next"));
    const std::string aside = "drafts.json.damaged" + (size == 0 ? "" : "-" + std::to_string(size + 1));
    EXPECT_EQ(core::read_file(folder / aside, 100), text.substr(0, size));
  }
}

TEST(Documents, ThatCannotBeReadAreNotTakenForMissing) {
  const support::Folder folder;
  EXPECT_THROW(json::load_document<Value>(folder.path), core::FileError);  // a folder, not a file
}

}  // namespace
