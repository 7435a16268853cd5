/*
 * Checks the folder that is written for the widgets: snapshot.json and, beside it, copies of the
 * covers it names. The tests put books, highlights and pictures straight into the account's cache,
 * call write() and read the result back from disk. What is written depends on the current account,
 * the stored privacy setting and is_shown; without a signed-in reader or with is_shown false the
 * folder is emptied. Writing again without a change leaves the files alone.
 */
#include "core/interface/widgets.h"

#include "core/base/files.h"
#include "core/features/reading/shelved_works.h"
#include "core/interface/library.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"
#include "tests/core/features/desk.h"

using core::Id;
using core::sync::set_field;
using json::Value;
using model::LockScreenPrivacy;

namespace {

struct Widgets : testing::Test, support::Desk {
  interface::WidgetSnapshotClient& widgets = *clients.widgets;
  const std::filesystem::path place = folder / "Widgets";

  // True when something on disk changed, false when it was already up to date. With is_shown false
  // it clears the folder.
  bool write(bool is_shown = true) { return get(widgets.writeWidgetSnapshot(place, is_shown)); }
  std::string text() const { return core::read_file(place / "snapshot.json", 1 << 20); }
  model::WidgetSnapshot snapshot() const {
    model::WidgetSnapshot snapshot;
    json::Error unread;
    // A failed expectation doesn't stop the test, so after bad JSON the caller goes on with a
    // snapshot that may be half filled.
    EXPECT_TRUE(json::decode(text(), snapshot, unread)) << unread.message;
    return snapshot;
  }
  std::string covers() const {
    std::string names;
    // Throws when the folder is missing, so an empty result means that it exists and holds
    // nothing. The order of files isn't defined, which doesn't matter while there is at most one.
    for (const auto& file : std::filesystem::directory_iterator(place / "covers"))
      names += file.path().filename().string() + " ";
    return names;
  }

  Id reading(const char* title, const Value::List& authors, const std::string& file = {}) {
    Value::Object fields{{"title", title}, {"authors", authors}, {"reading_status", "reading"}};
    // A book without a file has no such field at all, rather than an empty one.
    if (!file.empty()) fields["blake3"] = file;
    return add_book(std::move(fields));
  }
  // Gives the name that its copy gets.
  std::string store_cover(const std::string& version, cache::BlobKind kind, const std::string& bytes) {
    const cache::Blob blob = cache().put_blob(bytes, kind, {});
    // The picture is found in two steps: this entry leads from the version of the book's file to
    // the blob's hash. The copy is named after that hash, so its name depends on the picture and
    // not on the book.
    cache().set_meta((kind == cache::BlobKind::cover ? "cover.cover." : "cover.thumbnail.") + version,
                     blob.hash.text());
    return blob.hash.text() + ".img";
  }
  Id highlight(const Id& book, const char* text, const char* note) {
    const Id id = Id::random();
    cache().record({core::sync::create("highlight", id.text(),
                                       Value::Object{{"source", "manual"},
                                                     {"source_key", "manual:" + id.text()},
                                                     {"kind", "highlight"},
                                                     {"text", text},
                                                     {"note", note},
                                                     {"book_id", book.text()}})});
    return id;
  }
};

Value by(const char* name) { return Value::Object{{"name", name}}; }

}  // namespace

TEST_F(Widgets, ShowWhatIsReadAndReviewed) {
  const std::string small(64, 'a'), large(64, 'b'), huge(64, 'c');
  const Id emma = reading("Emma", {by("Ann"), by("Bo"), by("Cy")}, small);
  reading("Faust", {}, large);
  reading("Hamlet", {}, huge);
  reading("Ivanhoe", {});
  // Larger than the limit for covers below, yet it is used: that limit doesn't hold for thumbnails
  // of this size.
  const std::string thumbnail = store_cover(small, cache::BlobKind::thumbnail, std::string(1'600'000, 't'));
  const std::string cover = store_cover(large, cache::BlobKind::cover, std::string(1'500'000, 'c'));
  // One byte more than the cover of Faust, which is just small enough at 1,500,000.
  store_cover(huge, cache::BlobKind::cover, std::string(1'500'001, 'h'));
  const Id marked = highlight(emma, " ", "so\n true");

  EXPECT_TRUE(write());
  const model::WidgetSnapshot shown = snapshot();
  // The count takes in all four books, while the list stops at three and leaves out Ivanhoe.
  EXPECT_EQ(shown.reading_count, 4);
  ASSERT_EQ(shown.reading.size(), 3);
  EXPECT_EQ(shown.reading[0].authors, "Ann, Bo & Cy");
  EXPECT_EQ(shown.reading[0].link, "quarrendel://books/" + emma.text());
  EXPECT_EQ(shown.reading[0].cover, "covers/" + thumbnail);
  EXPECT_EQ(shown.reading[1].cover, "covers/" + cover);
  // Hamlet is still shown, only without its oversized cover.
  EXPECT_EQ(shown.reading[2].cover, std::nullopt);
  EXPECT_EQ(core::read_file(place / "covers" / cover, 2'000'000), std::string(1'500'000, 'c'));

  ASSERT_EQ(shown.review.size(), 2);
  // Skips the ten characters of the date, so the test holds on whatever day the clock stands.
  EXPECT_EQ(shown.review[0].starts_at.substr(10), "T00:00:00Z");
  EXPECT_EQ(shown.review[0].status, "1 left today");
  // The highlight's text is blank, so the note takes its place and isn't given a second time. Its
  // line break and space shrink to one space.
  EXPECT_EQ(
      shown.review[0].highlight,
      (model::WidgetHighlight{marked, "so true", {}, "Emma", "Ann, Bo & Cy", "Highlight from Emma by Ann, Bo & Cy"}));
  EXPECT_EQ(shown.goal.accessibility_label,
            "Reading goal " + std::to_string(shown.goal.year) + ": " + shown.goal.summary);
  EXPECT_TRUE(text().starts_with("{\n  \"version\": 1,\n  \"generated_at\": \""));
}

TEST_F(Widgets, ShowAWorkOutsideTheLibraryWithTheCatalogsCover) {
  const Id work = Id::random();
  features::shelve_work(*core.accounts.current(), clock, work, model::Shelf::reading, {}, {"Emma", {"Austen"}});
  const std::string hash = cache().put_blob("picture", cache::BlobKind::cover, {}).hash.text();
  // A work without a copy has no file version, so its cover is looked up by the work's id.
  cache().set_meta("cover.work." + work.text(), hash);
  write();
  const model::WidgetBook shown = snapshot().reading.at(0);
  EXPECT_EQ(shown.link, "quarrendel://works/" + work.text());
  EXPECT_EQ(shown.cover, "covers/" + hash + ".img");
}

TEST_F(Widgets, CutLongPassages) {
  const Id book = reading("Emma", {});
  std::string words, word = "word ";
  for (int i = 0; i < 100; ++i) words += word;
  highlight(book, words.c_str(), std::string(200, 'x').c_str());
  write();
  const model::WidgetHighlight shown = snapshot().review[0].highlight.value();
  // The 500 characters are cut at a gap: 70 × 5 + 4 = 354 ends with the 71st whole word, without
  // the space after it.
  EXPECT_EQ(shown.text, words.substr(0, 354) + "…");
  // A note without gaps is cut inside the word, at 139 characters and the ellipsis, 140 in all.
  EXPECT_EQ(shown.note, std::string(139, 'x') + "…");
}

TEST_F(Widgets, AreWrittenAnewOnlyWhenTheyChange) {
  const std::string version(64, 'a');
  const Id emma = reading("Emma", {}, version);
  const std::string cover = store_cover(version, cache::BlobKind::cover, "picture");
  EXPECT_TRUE(write());
  const std::string before = text();
  // Time alone is no change, though the snapshot holds the time at which it was made.
  clock.advance(std::chrono::seconds(1));
  EXPECT_FALSE(write());
  EXPECT_EQ(text(), before);

  // The library is the same, but a damaged file must be noticed and replaced.
  core::write_file(place / "snapshot.json", "{");
  EXPECT_TRUE(write());
  EXPECT_EQ(covers(), cover + " ");
  cache().record({set_field("book", emma.text(), "reading_status", "read")});
  EXPECT_TRUE(write());
  // With Emma finished no book uses the picture, so its copy is removed.
  EXPECT_EQ(covers(), "");
}

TEST_F(Widgets, KeepWhatTheLockScreenMayShow) {
  EXPECT_EQ(widgets.widgetLockScreenPrivacy(), LockScreenPrivacy::hide_highlights);
  write();
  get(widgets.setWidgetLockScreenPrivacy(LockScreenPrivacy::hide_all));
  EXPECT_EQ(cache().get_meta("widgets.lock_screen"), "hide_all");
  EXPECT_EQ(widgets.widgetLockScreenPrivacy(), LockScreenPrivacy::hide_all);
  // The setting is part of the snapshot, so changing it is enough for a new one.
  EXPECT_TRUE(write());
  EXPECT_EQ(snapshot().lock_screen, LockScreenPrivacy::hide_all);
  // Words are matched exactly. One that isn't known falls back to the default, which still hides
  // highlights.
  cache().set_meta("widgets.lock_screen", "Hide_all");
  EXPECT_EQ(widgets.widgetLockScreenPrivacy(), LockScreenPrivacy::hide_highlights);
}

TEST_F(Widgets, ShowNothingOfWhoHasSignedOut) {
  reading("Emma", {});
  write();
  EXPECT_TRUE(write(false));
  // The folder itself stays; only its contents go.
  EXPECT_TRUE(std::filesystem::is_empty(place));
  write();
  get(clients.core->signOut());
  EXPECT_TRUE(write());
  EXPECT_TRUE(std::filesystem::is_empty(place));
  // Nothing is left to remove, so this counts as no change.
  EXPECT_FALSE(write());
}

TEST_F(Widgets, SayWhyTheyCannotBeWritten) {
  // With a plain file in its place the folder can't be made, and the system's reason has to reach
  // the reader.
  core::write_file(place, "a file where the folder should be");
  EXPECT_EQ(failure(widgets.writeWidgetSnapshot(place, true)),
            "Couldn't write the widget data (directory): Not a directory");
}
