/*
 * Checks the short texts shown for books on a connected reading device, and whether such a book
 * may be edited. Each test is a table of facts and expected wording, passed one row at a time to
 * functions that take the device's name or kind as an argument. Where several facts are known at
 * once, the rows fix which of them is told.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/model/devices/listing.h"
#include "core/model/devices/reports.h"

namespace model {

TEST(DeviceTexts, ProgressSaysTheFurthestThingKnown) {
  // Finished comes before reached_end, that before the percentage, and opened is told last. The
  // percentage is cut, not rounded, so 99.9 does not look complete; it is kept within 0 and 100,
  // and NAN counts as 0.
  const std::pair<ProgressFacts, std::string> cases[] = {
      {{.percent = 99.9f}, "On Kobo: 99%"},
      {{.percent = 120}, "On Kobo: 100%"},
      {{.percent = -3}, "On Kobo: 0%"},
      {{.percent = NAN}, "On Kobo: 0%"},
      {{.percent = 42, .approximate = true, .opened = true}, "On Kobo: about 42%"},
      {{.percent = 98, .reached_end = true}, "Reached the end on Kobo"},
      {{.reached_end = true, .finished = true}, "Finished on Kobo"},
      {{.opened = true}, "Opened on Kobo"},
      {{}, "Not opened"}};
  for (const auto& [facts, label] : cases) EXPECT_EQ(progress_view(facts, "Kobo").label, label);
}

TEST(DeviceTexts, StoreBooksAreToldByPathAndFormat) {
  const struct {
    DeviceKind kind;
    const char* path;
    const char *title, *protection;
    // The same path is a store book on a Kobo but has no such label on a generic device, where it
    // still can't be edited.
    bool is_editable;
  } cases[] = {{DeviceKind::kobo, ".kobo/kepub/0a1b", "0a1b", "kobo_store", false},
               {DeviceKind::kobo, ".kobo/kepub/own.kepub.epub", "own", "", true},
               {DeviceKind::generic_msc, ".kobo/kepub/0a1b", "0a1b", "", false},
               {DeviceKind::kindle_mtp, "documents/My Book.kfx", "My Book", "kindle_store", false},
               {DeviceKind::kindle_msc, "documents/old.azw1", "old", "kindle_store", false},
               {DeviceKind::kindle_msc, "documents/archive.tar.gz", "archive.tar", "", true}};
  for (const auto& [kind, path, title, protection, is_editable] : cases) {
    // The part after the last slash is the file name, from which the format is told.
    const std::string name = std::string(path).substr(std::string(path).rfind('/') + 1);
    // The blank title makes display_title fall back on the file name; ".kepub.epub" is removed as
    // a whole, but "archive.tar.gz" loses just its last ending.
    const DeviceBook book{
        .path = path, .format = format_of_file_name(name).value_or(BookFormat()), .metadata = {.title = " "}};
    EXPECT_EQ(display_title(book), title);
    EXPECT_EQ(listed_protection(book, kind).value_or(""), protection) << path;
    // The result of edit_access holds something when editing is refused, hence the negation.
    EXPECT_EQ(!edit_access(book, kind), is_editable) << path;
  }
}

TEST(DeviceTexts, APullIsSummedUpInOneLine) {
  using End = DevicePullReport::End;
  // A lost connection is told instead of the number of books left over, and the dots at the end of
  // a stop reason are removed.
  const std::pair<DevicePullReport, std::string> cases[] = {
      {{}, ""},
      {{.added = {{}}, .not_in_library = 2, .failed = {{}, {}}},
       "Added 1 book from Kindle to your library. 2 books couldn't be added"},
      {{.not_in_library = 1}, "1 book on Kindle isn't in your library"},
      {{.not_in_library = 3, .end = End::disconnected}, "Kindle was disconnected. Connect it again to add the rest"},
      {{.end = End::stopped, .stop_reason = "It is full..."}, "Stopped: It is full"}};
  for (const auto& [report, text] : cases) EXPECT_EQ(summary(report, "Kindle"), text);
}

}  // namespace model
