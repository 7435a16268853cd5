/*
 * Checks how a book format is recognised from a file name and from a format word. File names are
 * matched loosely, without regard to case, while words must match exactly or are kept as they
 * came. An unrecognised name gives no format at all, whereas an unrecognised word still gives a
 * format, of kind other.
 */
#include "core/model/library/format.h"

#include <gtest/gtest.h>

namespace model {
namespace {

TEST(BookFormat, IsFoundByTheLongestEndingOfAName) {
  // "Book.KEPUB.EPUB" ends in both .epub and .kepub.epub, and the longer ending must win. The dot
  // belongs to the ending, so "xkepub.epub" is a plain epub and "epub" alone is nothing. The
  // ending must also close the name: a trailing space, a trailing dot or a further path part
  // defeats it.
  const std::pair<std::string_view, std::optional<BookFormat>> cases[] = {{"Notes.EPUB", BookFormat::epub},
                                                                          {"Book.KEPUB.EPUB", BookFormat::kepub},
                                                                          {"book.kepub", BookFormat::kepub},
                                                                          {"xkepub.epub", BookFormat::epub},
                                                                          {"a.prc", BookFormat::mobi},
                                                                          {"a.azw1", BookFormat::topaz},
                                                                          {"a.azw", BookFormat::azw},
                                                                          {"a.azw3", BookFormat::azw3},
                                                                          {".epub", BookFormat::epub},
                                                                          {"epub", {}},
                                                                          {"a.epub ", {}},
                                                                          {"a.epub.", {}},
                                                                          {"books.epub/cover.jpg", {}}};
  for (const auto& [name, format] : cases) EXPECT_EQ(BookFormat::from_filename(name), format) << name;
}

TEST(BookFormat, KeepsTheServicesWordForAnother) {
  for (const std::string_view word : {"EPUB", "tpz", "kepub.epub", ""}) {
    EXPECT_EQ(BookFormat::from_word(word).kind, BookFormat::other);
    // The original spelling must come back unchanged, even when it is empty, so reading a word and
    // writing it again loses nothing.
    EXPECT_EQ(BookFormat::from_word(word).word(), word);
  }
  EXPECT_EQ(BookFormat::from_word("topaz"), BookFormat::topaz);
  EXPECT_EQ(BookFormat(BookFormat::djvu).word(), "djvu");
}

}  // namespace
}  // namespace model
