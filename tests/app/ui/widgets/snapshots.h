/*
 * Supplies widget tests with a fixed snapshot, whose texts and numbers they look for literally,
 * and with a way to put snapshot text where the widgets read it.
 */
#pragma once
#include "app/ui/widgets/model.h"
#include "core/base/files.h"

namespace support {

// Three books of five, and two days that begin one and two days after 1970.
inline model::WidgetSnapshot widget_snapshot() {
  // Progress and label follow from the percentage: "Emma" with 42 gives "42%" and "Emma, 42%". The
  // cover is left empty for tests to fill in.
  const auto book = [](const std::string& title, const std::string& authors, std::uint8_t percent) {
    const std::string progress = std::to_string(percent) + "%";
    return model::WidgetBook{
        core::Id::random(),     title, authors, percent, progress, {}, "quarrendel://books/" + title,
        title + ", " + progress};
  };
  const auto day = [](const char* start, const char* text) {
    const model::WidgetHighlight highlight{core::Id::random(), text, "My note", "Walden", "Thoreau", "Highlight"};
    return model::WidgetReviewDay{start, highlight, 3, 5, "3 left today", "quarrendel://review"};
  };
  return {1,
          "",
          model::LockScreenPrivacy::show_all,
          {book("Emma", "Jane Austen", 42), book("Faust", "Goethe", 18), book("Hamlet", "", 76)},
          5,
          {day("1970-01-02T00:00:00Z", "Simplify"), day("1970-01-03T00:00:00Z", "Awake")},
          {2026, 7, 12, 58, "7 of 12 books", "On track", "quarrendel://goal", "Reading goal 2026: 7 of 12 books"}};
}

// Takes text rather than a snapshot, so that damaged files can be written too. The folder has to
// exist before the file.
inline void write_widgets(const std::filesystem::path& data_folder, const std::string& snapshot) {
  core::make_private_folder(data_folder / "Widgets");
  core::write_file(data_folder / "Widgets/snapshot.json", snapshot);
}

}  // namespace support
