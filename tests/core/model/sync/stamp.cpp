/*
 * Checks that a stamp survives the trip from text to value and back, and that values and their
 * texts sort alike. The text is 13 digits of milliseconds, six of a counter and a replica name,
 * parted by dashes. Parsing tells a broken shape from a bad replica by its message.
 */
#include "core/model/sync/stamp.h"

#include <gtest/gtest.h>

namespace model {
namespace {

TEST(Hlc, IsReadFromItsExactFormOnly) {
  const std::string zero = "0000000000000-000000-";
  // The replica may have 1 to 64 characters; 65 are refused below.
  for (const std::string& text : {zero + "a", std::string("0000000000001-999999-c1f"), zero + std::string(64, 'z')}) {
    const auto stamp = Hlc::parse(text);
    ASSERT_TRUE(stamp) << text;
    EXPECT_EQ(stamp->text(), text);
  }
  const std::pair<std::string, std::string_view> refused[] = {{"000000000000-000000-a", Hlc::malformed},
                                                              {"0000000000000-0000000-a", Hlc::malformed},
                                                              {"+000000000000-000000-a", Hlc::malformed},
                                                              {"0000000000000-00000 -a", Hlc::malformed},
                                                              {"0000000000000-000000", Hlc::malformed},
                                                              {zero, Hlc::bad_replica},
                                                              {zero + std::string(65, 'z'), Hlc::bad_replica},
                                                              {zero + "a-b", Hlc::bad_replica},
                                                              {zero + "é", Hlc::bad_replica}};
  for (const auto& [text, message] : refused) {
    const auto stamp = Hlc::parse(text);
    ASSERT_FALSE(stamp) << text;
    EXPECT_EQ(stamp.error(), message) << text;
  }
}

TEST(Hlc, SortsLikeItsText) {
  // Padding with zeros is what makes the texts agree: counter 2 is written 000002 and so sorts
  // before 000010, though "2" alone would follow "10".
  const Hlc stamps[] = {{1, 2, "a"}, {1, 2, "aa"}, {1, 2, "b"}, {1, 10, "B"}, {2, 0, "a"}, {Hlc::max_ms, 0, "a"}};
  for (const Hlc& a : stamps) {
    for (const Hlc& b : stamps) EXPECT_EQ(a < b, a.text() < b.text()) << a.text() << " " << b.text();
  }
}

}  // namespace
}  // namespace model
