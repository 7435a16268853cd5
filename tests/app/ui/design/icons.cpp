/*
 * Looks up each icon name found in the sources, and each symbol of the shop menu, and fails for
 * those without a drawing. The first test reads the folders `app` and `view` relative to the
 * working directory, so it must be run from the directory that holds them. The second covers
 * symbols that buy_menu() chooses.
 */
#include "app/ui/design/icons.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>

#include "core/model/catalog/buy.h"

// A name that has no drawing is shown as a neutral mark, which nobody would report. All names that stand in the sources
// are looked up here.
TEST(Icons, EveryNameInTheSourcesHasADrawing) {
  EXPECT_TRUE(app::icon("no.such.icon").path.empty());
  // Finds quoted lowercase names with a dot wherever they stand; the next pattern also finds names
  // without one, such as Icon("gear").
  const std::regex dotted(R"re("([a-z]+(\.[a-z0-9]+)+)")re");
  const std::regex named(R"re((Icon\(|symbol = |systemImage = )"([^"]+)")re");
  // Dotted strings that are not icons, by their beginning or their file ending: "cover.png" is
  // skipped.
  const std::regex other(
      R"(^(qvl|com|org|library|reader|account|phone\.library)\.|\.(txt|json|xml|png|epub|example|sqlite3|log|html|css|js|moc)$)");
  size_t found = 0;
  for (const char* folder : {"app", "view"})
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (entry.path().extension() != ".cpp" && entry.path().extension() != ".h") continue;
      std::ostringstream text;
      text << std::ifstream(entry.path()).rdbuf();
      // Kept in a variable because the matches point into it.
      const std::string source = text.str();
      const auto look = [&](const std::regex& pattern, size_t group) {
        for (std::sregex_iterator at(source.begin(), source.end(), pattern), end; at != end; ++at) {
          const std::string name = (*at)[group];
          if (std::regex_search(name, other)) continue;
          ++found;
          EXPECT_FALSE(app::icon(name).path.empty()) << entry.path() << " names \"" << name << '"';
        }
      };
      look(dotted, 1);
      look(named, 2);
    }
  // Guards against a scan that passes because it found next to nothing. A name matched by both
  // patterns counts twice.
  EXPECT_GT(found, 100u);
}

TEST(Icons, EveryFormatInTheShopsHasADrawing) {
  using enum model::BuyFormat;
  model::BuyLinks links;
  for (const model::BuyFormat format : {print, ebook, audiobook, other}) links.links.push_back({"", "", format, ""});
  for (const model::BuyItem& item : model::buy_menu(links).items)
    EXPECT_FALSE(app::icon(item.symbol).path.empty()) << item.symbol;
}
