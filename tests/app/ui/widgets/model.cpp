/*
 * Runs the widgets model against a fake host and a fake decoder, with a temporary folder as the
 * only link to the data. A test writes a snapshot file there, has the host look again, and reads
 * or presses the windows through probes. The fixture puts each kind of widget on the desktop in
 * each of its families, so a window's number tells which widget it is. One test lets the core
 * write the file from a random library; the others start from the fixed snapshot and change a
 * field or a piece of its JSON.
 */
#include <random>

#include "core/interface/library.h"
#include "core/interface/widgets.h"
#include "tests/app/ui/widgets/snapshots.h"
#include "tests/core/features/desk.h"
#include "tests/fakes/widget_host.h"
#include "tests/support/seed.h"
#include "view/probe.h"

using namespace widgets;
using json::Value;
using model::LockScreenPrivacy;

namespace {

// In milliseconds, the unit of the host's clock: 24 * 60 * 60 * 1000.
constexpr std::uint64_t day = 86'400'000;
// Window numbers, counted from 1 in the order in which the fixture adds the widgets. They hold
// only while widgetKinds() lists kinds and families in this same order.
enum { readingSmall = 1, readingMedium, readingLarge, highlightSmall, highlightMedium, highlightLarge, goal };

// All seven stand on the desktop.
struct Widgets : testing::Test {
  // No file has been written yet, so the widgets start out signed out.
  Widgets() {
    for (const WidgetKind& kind : widgetKinds())
      for (const WidgetFamily family : kind.families) shown.add(kind, family);
  }
  // Takes raw text so that a test can also write a broken file. The host must look again
  // afterwards, or the windows would go on showing the former file.
  void write(const std::string& text) { support::write_widgets(folder.path, text), host.lookAgain(); }
  void write() { write(json::encode(snapshot)); }
  // Made anew at each call, so it reads the window's present content at its present size.
  Probe widget(int number) { return Probe(host.windows.at(number).content, host.windows.at(number).size); }
  std::string said(int number) { return widget(number).dump(); }

  // The order matters: the model is built from the three members above it, and is destroyed before
  // them.
  support::Folder folder;
  fakes::WidgetHost host;
  FakeDecoder decoder;
  WidgetsModel shown{host, decoder, folder.path};
  model::WidgetSnapshot snapshot = support::widget_snapshot();
};

// Changes the first occurrence only. If the part is missing, find() gives npos and replace()
// throws, so a test cannot go on with unchanged text by mistake.
std::string replaced(std::string text, const std::string& part, const std::string& with) {
  return text.replace(text.find(part), part.size(), with);
}

}  // namespace

TEST_F(Widgets, ShowWhatTheCoreWritesOfAnyLibrary) {
  support::Desk desk;
  // The host takes over the core's clock, so that both mean the same day when the widgets pick the
  // day to show.
  const auto follow = [&] {
    desk.get(desk.clients.widgets->writeWidgetSnapshot(folder / "Widgets", true));
    host.time = desk.clock.unix_ms();
    host.lookAgain();
  };
  std::mt19937 random(support::seed());
  // Texts that strain encoding and layout: empty, quotes with a backslash and markup, right to
  // left, wide characters, and 900 letters without a break.
  const std::string titles[] = {"Emma", "", "\"Q\" \\ <b>", "ألف ليلة وليلة", "源氏物語", std::string(900, 'x')};
  // Counts the books begun over all rounds. It is compared with the snapshot's count, not with the
  // number of books listed, which may be smaller.
  std::size_t reading = 0;
  for (int round = 0; round < 20; ++round) {
    const bool is_begun = random() % 2;
    reading += is_begun;
    // One hex digit repeated 64 times. Only 16 such hashes exist, so in 20 rounds some books must
    // share a file and with it a cover.
    const std::string file(64, "0123456789abcdef"[random() % 16]);
    const core::Id book = desk.add_book(
        {{"title", titles[random() % 6]}, {"blake3", file}, {"reading_status", is_begun ? "reading" : "read"}});
    // The blob is just the digits of the hash, not a picture, which will do because the decoder is
    // a fake.
    if (random() % 2)
      desk.cache().set_meta("cover.cover." + file, desk.cache().put_blob(file, cache::BlobKind::cover, {}).hash.text());
    // The prefix "So " keeps the text from being empty when the empty title is drawn, and the
    // round number gives each highlight its own source key.
    if (random() % 2)
      desk.cache().record({core::sync::create("highlight", core::Id::random().text(),
                                              Value::Object{{"source", "manual"},
                                                            {"source_key", std::to_string(round)},
                                                            {"kind", "highlight"},
                                                            {"text", "So " + titles[random() % 6]},
                                                            {"book_id", book.text()}})});
    follow();

    const Entries& entries = shown.entries.peek();
    ASSERT_TRUE(entries.reading.books);
    EXPECT_EQ(entries.reading.count, reading);
    for (const model::WidgetBook& begun : *entries.reading.books) {
      EXPECT_TRUE(widget(readingLarge).has(begun.accessibility_label));
      if (!begun.cover) continue;
      // A cover named in the snapshot must be both decoded in memory and present as a file beside
      // it.
      EXPECT_TRUE(entries.reading.covers.at(*begun.cover));
      EXPECT_TRUE(exists(folder / "Widgets" / *begun.cover));
    }
    if (const auto& highlight = entries.highlight.day->highlight) {
      EXPECT_TRUE(widget(highlightMedium).text().contains(highlight->text)) << said(highlightMedium);
    }
    for (int number = readingSmall; number <= goal; ++number) EXPECT_FALSE(said(number).contains("Open Quarrendel"));
  }

  // Signing out has to reach the widgets through the file as well: after the next write all seven
  // ask to open the app, and the covers are let go.
  desk.get(desk.clients.core->signOut());
  follow();
  for (int number = readingSmall; number <= goal; ++number) EXPECT_TRUE(said(number).contains("Open Quarrendel"));
  EXPECT_TRUE(shown.entries.peek().reading.covers.empty());
}

// The snapshot's days begin at 1 * day and 2 * day. One millisecond before the first, its text is
// already shown; from 2 * day on the second holds, and at 9 * day it still does, as no later day
// follows.
TEST_F(Widgets, TurnToTheNextDayWithoutANewFile) {
  write();
  for (const auto& [moment, text] :
       {std::pair{day - 1, "Simplify"}, {2 * day - 1, "Simplify"}, {2 * day, "Awake"}, {9 * day, "Awake"}}) {
    host.goTo(moment);
    EXPECT_TRUE(said(highlightSmall).contains(text)) << moment;
  }
  // Past the last day there is no further turn to wait for.
  EXPECT_FALSE(host.timer);
}

TEST_F(Widgets, SayNothingOnALockedScreenThatIsHidden) {
  // What may still be seen on a locked screen. "new" stands for a value the widgets don't know,
  // which must hide as much as "hide_all".
  const struct {
    const char* privacy;
    bool books, highlights;
  } cases[] = {
      {"show_all", true, true}, {"hide_highlights", true, false}, {"hide_all", false, false}, {"new", false, false}};
  for (const auto& [privacy, books, highlights] : cases)
    for (const bool locked : {false, true}) {
      SCOPED_TRACE(privacy + std::string(locked ? ", locked" : ""));
      // Changed in the JSON, because the enum has no value for "new".
      write(replaced(json::encode(snapshot), "show_all", privacy));
      // Set after the file was read, so the widgets must heed the lock without a new file.
      host.isLocked = locked;
      for (const int number : {readingSmall, readingMedium, readingLarge})
        for (const char* secret : {"Emma", "42"}) EXPECT_EQ(said(number).contains(secret), books || !locked);
      for (const int number : {highlightSmall, highlightMedium, highlightLarge})
        EXPECT_EQ(said(number).contains("Simplify"), highlights || !locked);
      EXPECT_EQ(said(highlightLarge).contains("My note"), highlights || !locked);
      EXPECT_EQ(said(goal).contains("of 12"), books || !locked);
      // Bare counts stay visible under each setting. Five books less the three listed leaves 2.
      EXPECT_TRUE(said(readingLarge).contains("2 more in progress"));
      EXPECT_TRUE(said(highlightMedium).contains("3 left today"));
    }
}

TEST_F(Widgets, AreSignedOutWhileTheFileIsUnsound) {
  const std::string sound = json::encode(snapshot);
  // Empty, cut off, too long, of another version, and with a percentage out of range. The third is
  // still valid JSON, since only 2 MiB of spaces follow it, so its size alone must rule it out.
  for (const std::string& unsound :
       {std::string(), sound.substr(0, 200), sound + std::string(2 << 20, ' '),
        replaced(sound, "\"version\":1", "\"version\":2"), replaced(sound, "\"percent\":42", "\"percent\":300")}) {
    write(unsound);
    for (const int number : {readingSmall, highlightLarge, goal}) EXPECT_TRUE(widget(number).has("Open Quarrendel"));
    // A sound file between the broken ones shows that the widgets recover, and that each broken
    // file really displaces good content.
    write(sound);
    EXPECT_TRUE(widget(readingSmall).has("Emma, 42%"));
  }
}

TEST_F(Widgets, TakeCoversOnlyFromTheirFolderAndOnce) {
  // None of these is a plain file name directly inside covers/: they are absolute, climb out, go
  // deeper, name no file or lack the folder.
  for (const char* name : {"/etc/passwd", "covers//etc/passwd", "covers/../x", "covers/a/b.img", "covers/", "a.img"}) {
    snapshot.reading[0].cover = name;
    write();
  }
  // Such names are dropped before the decoder is given a path.
  EXPECT_TRUE(decoder.asked.empty());

  snapshot.reading[0].cover = "covers/broken.img", snapshot.reading[1].cover = "covers/sound.img";
  decoder.broken = {folder / "Widgets/covers/broken.img"};
  write();
  // A cover that can't be decoded keeps its entry, but without a picture.
  EXPECT_FALSE(shown.entries.peek().reading.covers.at("covers/broken.img"));
  EXPECT_TRUE(shown.entries.peek().reading.covers.at("covers/sound.img"));

  // The broken one is tried at each reading of the file.
  decoder.asked.clear();
  host.lookAgain();
  EXPECT_EQ(decoder.asked.size(), 0);
  // Writing the same text counts as a new reading. The sound cover is reused, so the one request
  // is for the broken cover, and the second look adds none.
  write();
  host.lookAgain();
  EXPECT_EQ(decoder.asked.size(), 1);
}

TEST_F(Widgets, LeadIntoQuarrendelAndNowhereElse) {
  // Pressed before any file is written: the signed-out widget opens the app at its start.
  widget(goal).press("Open Quarrendel");
  snapshot.reading[2].link = "file:///bin/sh";
  write();
  widget(readingSmall).click({10, 10});
  widget(readingMedium).press("Faust, 18%");
  widget(readingLarge).press("Hamlet, 76%").press("2 more in progress");
  widget(highlightLarge).click({180, 300});
  widget(goal).click({80, 80});
  EXPECT_EQ(host.opened,
            (std::vector<std::string>{"quarrendel://", "quarrendel://books/Emma", "quarrendel://books/Faust",
                                      "quarrendel://", "quarrendel://", "quarrendel://review", "quarrendel://goal"}));
}

TEST_F(Widgets, AreOfferedWithSamplesUntilThereIsSomethingToShow) {
  Probe gallery(host.gallery, {1010, 1400});
  EXPECT_TRUE(gallery.has("Middlemarch, 42%"));
  // Leaves the first day without a highlight while the books are there, so the gallery has to
  // choose between sample and real content for each kind by itself.
  snapshot.review[0].highlight.reset();
  write();
  gallery.settle();
  EXPECT_TRUE(gallery.has("Emma, 42%"));
  EXPECT_TRUE(gallery.text().contains("What do we live for"));
  gallery.press("Add Daily Highlight, Medium");
  // The new window takes the next number, 8.
  EXPECT_EQ(host.windows.at(goal + 1).size, (Size{364, 170}));
  // The sample belongs to the gallery; a widget on the desktop must not pass it off as the
  // reader's own.
  EXPECT_FALSE(said(goal + 1).contains("What do we live for"));
}

TEST_F(Widgets, StandWhereTheyStood) {
  host.windows.at(goal).moved({-30, 400});
  for (int number = readingSmall; number < goal; ++number)
    widget(number).contextMenu(host.windows.at(number).title).press("Remove");
  {
    // A new host and model over the same folder play the next start. Numbers begin at 1 again, so
    // the one widget left is window 1.
    fakes::WidgetHost next;
    const WidgetsModel again(next, decoder, folder.path);
    ASSERT_EQ(next.windows.size(), 1);
    EXPECT_EQ(next.windows.at(1).title, "Reading Goal");
    EXPECT_EQ(next.windows.at(1).at, (Point{-30, 400}));
    EXPECT_FALSE(next.gallery);
  }
  // Broken JSON is set aside under another name, and the start goes on as if no widget had been
  // placed, with the gallery open.
  core::write_file(folder / "widget-places.json", "[{");
  fakes::WidgetHost next;
  const WidgetsModel again(next, decoder, folder.path);
  EXPECT_TRUE(next.gallery);
  EXPECT_TRUE(exists(folder / "widget-places.json.damaged"));
  fakes::WidgetHost login;
  // With false as the last argument the gallery stays closed even though there are no widgets.
  EXPECT_TRUE(WidgetsModel(login, decoder, folder.path, false).isEmpty());
  EXPECT_FALSE(login.gallery);
}
