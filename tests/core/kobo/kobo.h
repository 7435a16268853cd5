/*
 * Gives tests a throwaway reader on disk and small helpers to change and inspect it. Each
 * KoboFiles copies one shared original into its own folder, so SQL run through change() touches no
 * other test, and select(), bytes() and files_in() then show what a step left behind.
 */
#pragma once
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/devices/error.h"
#include "local/readers/kinds.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace kobo {

inline const std::string half_read = "file:///mnt/onboard/Marit Oyelaran/The Salt Ledger.kepub.epub",
                         unread = "file:///mnt/onboard/Tobias Wrenfield/A Field Guide to Small Hours.epub";

// The files of a simulated Kobo that was never plugged in.
struct KoboFiles {
  KoboFiles() {
    static const support::Folder original;
    // Filled once per process, as the folder is static; later fixtures only pay for the copy.
    if (std::filesystem::is_empty(original.path)) local::kobo_reader().fill(original.path);
    std::filesystem::copy(original.path, folder / "reader", std::filesystem::copy_options::recursive);
  }

  void change(const std::string& sql) const { core::Database(database, core::Database::Access::foreign).script(sql); }

  // Rows end in ";", and "|" stands between their values.
  std::string select(const std::string& sql, int columns = 1) const {
    core::Database opened(database, core::Database::Access::foreign);
    std::string text;
    // Each row's last "|" becomes ";", so two rows of two columns read "a|b;c|null;". This needs
    // at least one column.
    for (auto row = opened.query(sql); row.next(); text.back() = ';')
      for (int column = 0; column < columns; ++column) text += row.optional_text(column).value_or("null") + "|";
    return text;
  }

  std::string bytes() const { return core::read_file(database, 1 << 30); }

  support::Folder folder;
  support::ManualClock clock;
  // Both paths build on members declared above them, so the order of declaration matters.
  const std::filesystem::path root = folder / "reader/main", database = root / ".kobo/KoboReader.sqlite";
};

inline std::vector<std::string> files_in(const std::filesystem::path& folder) {
  std::vector<std::string> paths;
  if (!exists(folder)) return paths;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    if (!entry.is_directory()) paths.push_back(entry.path().lexically_relative(folder));
  // Directory iteration has no fixed order, so sorting makes lists comparable.
  std::ranges::sort(paths);
  return paths;
}

template <class Step>
std::string error_of(const Step& step) {
  // Other exception types pass through and fail the test.
  try {
    step();
  } catch (const devices::DeviceError& error) { return error.what(); }
  return "none";
}

}  // namespace kobo
