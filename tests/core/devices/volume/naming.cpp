/*
 * Pins down how book metadata becomes a path on a device and how names are read back. build_path
 * is checked by a table of exact results and by random titles that may break no rule;
 * infer_from_filename goes the other way, from a name to title and authors. The two keys at the
 * end decide which paths and books count as the same.
 */
#include "core/devices/volume/naming.h"

#include <gtest/gtest.h>

#include <random>

#include "core/base/text.h"
#include "core/devices/volume/files.h"
#include "tests/support/seed.h"

namespace devices {
namespace {

using model::BookMetadata;

std::string times(int count, std::string_view piece) {
  std::string text;
  while (count-- > 0) text += piece;
  return text;
}

TEST(Naming, BuildsPathsThatReadersTake) {
  const std::vector<model::Author> ziza = {{"Ziza Solberg"}};
  const NamingOptions title{.pattern = "{title}"}, ascii{.pattern = "{title}", .ascii = true};
  // An author is a name and a sort name; without the latter it is derived, as in "Solberg, Ziza".
  // An & within a name is doubled, to tell it from the & between authors. A slash from a title
  // turns into _, whereas one in the pattern, or in a tag that starts with a slash, makes a
  // folder.
  const std::tuple<BookMetadata, NamingOptions, std::string> cases[] = {
      {{"The Quiet Orchard", ziza}, {}, "Solberg, Ziza/Quiet Orchard, The - Ziza Solberg"},
      {{"The Quiet Orchard", ziza}, {.title_as_is = true, .use_subdirs = false}, "The Quiet Orchard - Ziza Solberg"},
      {{"Either/Or", {{"R. Vale", "Vale, R. T."}}}, {}, "Vale, R. T/Either_Or - R. Vale"},
      {{"T", {{"Hart & Vale", "H"}, {"Ito"}}}, {}, "H & Ito/T - Hart && Vale & Ito"},
      {{"T"}, {.pattern = "{series}/{nothing}{title} {"}, "T {"},
      {{"T"}, {}, "T"},
      {{.title = "T", .series = {{"S", 2.0}}}, {.pattern = "{series}/{series_index}"}, "S/2"},
      {{.series = {{"..", 1.5}}, .tags = {"b", "C", "a"}},
       {.pattern = "{series}/{series_index} {tags}"},
       "_/1.5 C, a, b"},
      {{""}, title, "book"},
      {{"CON"}, title, "CON_"},
      {{"com¹.notes"}, title, "com¹_.notes"},
      {{".hidden"}, title, "xhidden"},
      {{"..."}, title, "x"},
      {{" Why?\t \"Because\": no\\ "}, title, "Why_ _Because__ no_"},
      {{"Crème+Straße"}, ascii, "Creme_Stra_e"},
      {{.title = "Ledger", .published = "2024-03-09T00:00:00Z", .tags = {"News"}}, {}, "News/Ledger_2024-3-9"},
      {{.title = "Ledger", .tags = {"News"}}, {.news_folder = false}, "Ledger_2026-1-1"},
      {{.title = "T", .tags = {"/Shelf/ Night /../"}}, title, "Shelf/Night/_/T"},
      {{times(30, "t"), {{"", times(20, "f")}}},
       {.pattern = "{author}/{title}", .path_budget = 40},
       times(17, "f") + "/" + times(17, "t")},
      {{"ab🇸🇪🇳🇴"}, {.pattern = "{title}", .path_budget = 14}, "ab🇸🇪"},
      {{times(100'000, "書")}, title, times(83, "書")}};
  // The budget covers the extension and counts UTF-16 units: 17 + 1 + 17 + 5 = 40. With 14, half
  // of the second flag would fit (2 + 4 + 2 + 5 = 13), but flags are not split. A single name also
  // stays within 255 bytes: 83 * 3 + 5 = 254.
  for (const auto& [book, options, path] : cases) EXPECT_EQ(build_path(book, "epub", "", options), path + ".epub");
  // The folder counts too: 9 for "My/Books/", 3 for "Orc" and 4 for ".pdf" make 16.
  EXPECT_EQ(build_path({"Orchard"}, "pdf", "My/Books", {.pattern = "{title}", .path_budget = 16}), "My/Books/Orc.pdf");
}

TEST(Naming, NoTitleLeavesItsFolderOrItsBudget) {
  const std::string_view pieces[] = {"/",  "..",   ".",  " ", "\\",  ":", "é",      "e\u0301", "書",
                                     "😀", "\xFF", "\n", "a", "NUL", "{", "\uFFFE", {"\0", 1}, "a long run of words"};
  std::mt19937 random(support::seed());
  const auto text = [&] {
    std::string made;
    // Between 1 and 128 pieces, so both short names and ones far over the budget come up.
    for (int left = 1 << random() % 8; left > 0; --left) made += pieces[random() % std::size(pieces)];
    return made;
  };
  for (int round = 0; round < 500; ++round) {
    const std::string path = build_path({text(), {{text()}}}, "kepub.epub", "Books", {.path_budget = 120});
    ASSERT_TRUE(is_safe_path(path) && core::is_utf8(path) && core::length(path) <= 120) << path;
    // Books, author and title: slashes in the random text must not add a level.
    ASSERT_LE(split_path(path).size(), 3u) << path;
    for (const std::string_view name : split_path(path))
      ASSERT_TRUE(name.size() <= 255 && name[0] != '.' && name.back() != '.' && name.back() != ' ') << path;
  }
}

TEST(Naming, GuessesTitleAndAuthorsFromAName) {
  // A trailing _2 is dropped as a copy's number, but "Loose_Notes" and "Loose_" have no digits
  // there and stay whole.
  const std::pair<std::string_view, BookMetadata> cases[] = {
      {"The Orchard - Hart && Vale & Ito_2", {"The Orchard", {{"Hart & Vale"}, {"Ito"}}}},
      {"Loose_Notes", {"Loose_Notes", {{"Unknown"}}}},
      {"Loose_", {"Loose_", {{"Unknown"}}}},
      {"1984", {"1984", {{"Unknown"}}}},
      {"lib.pdf -", {"lib.pdf", {{"Unknown"}}}},
      {" - Ito", {" - Ito", {{"Ito"}}}},
      {"", {"", {{"Unknown"}}}}};
  for (const auto& [name, book] : cases) EXPECT_EQ(infer_from_filename(name, NamingOptions().pattern), book) << name;
}

TEST(Naming, KeysIgnoreCaseAndComposition) {
  EXPECT_EQ(path_key("Books/ÉTÉ.epub"), path_key("books/e\u0301te\u0301.epub"));
  // Lowercasing alone would keep the final ς apart from σ, so the key has to fold both into one.
  for (const char* name : {"οδος/ς.epub", "ΟΔΟΣ/Σ.epub"}) EXPECT_EQ(path_key(name), path_key("οδοσ/σ.epub")) << name;
  // Full-width letters become plain ones, and only the first author enters the key.
  EXPECT_EQ(match_key({"Ｑｕｉｅｔ ΟΔΟΣ", {{"Ito"}, {"Vale"}}}), "quiet οδοσ|ito");
}

}  // namespace
}  // namespace devices
