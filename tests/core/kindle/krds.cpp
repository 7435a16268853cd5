/*
 * Feeds sidecar files built byte by byte to parse_reader() and parse_metrics() and checks the
 * place or fraction they give, or the text of the error they throw. The position texts found in
 * such files are then read by themselves, as text offsets or as PDF pages.
 */
#include "core/kindle/krds.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/formats/error_of.h"
#include "tests/core/kindle/samples.h"

namespace kindle::krds {
namespace {

using namespace kindle_test;

// Each level holds the next one and then its own depth as text, so the outermost place is the
// depth itself: 16 levels give "16", and 17 are one too many.
std::string nested(int depth) {
  return depth == 0 ? "" : object("lpr", nested(depth - 1) + utf(std::to_string(depth)));
}

TEST(Sidecar, GivesItsLastPlaceOrSaysWhyNot) {
  const std::string place = object("lpr", utf("7")), unknown = object("x", "\x0A"), null("\3\1");
  // The last lpr object counts, even if it holds no text. An unknown tag is an error before the
  // place has been found, but after it the place is kept. Texts that are too long are passed over
  // for the next one.
  const std::pair<std::string, std::string> cases[] = {
      {sidecar(1, object("lpr", "\7x" + null + utf(std::string(5000, '1')) + utf("AbC:120") + whole(5) + whole(6))),
       "AbC:120 at 5"},
      {sidecar(1, object("lpr", whole(0) + utf("1") + whole(6))), "1"},
      {sidecar(1, "\xFE" + utf("lpr") + utf("2") + "\xFF"), "2"},
      {sidecar(2, place + object("lpr", whole(1))), "none"},
      {sidecar(2, object("x", "") + "\xFF" + place), "7"},
      {sidecar(5, place + unknown), "7"},
      {sidecar(1, nested(16)), "16"},
      {sidecar(1, nested(17)), "objects nested too deeply"},
      {sidecar(2, unknown + place), "unsupported value tag 0x0a"},
      {sidecar(2, place), "truncated sidecar"},
      {sidecar(1, place.substr(0, place.size() - 1)), "truncated sidecar"},
      {sidecar(0, "").substr(0, 8), "truncated sidecar"},
      {sidecar(0, "").substr(0, 8) + utf("x"), "not a KRDS file"},
      {"", "not a KRDS file"},
      {std::string(largest + 1, '\0'), "sidecar is larger than 1048576 bytes (1048577)"},
  };
  for (const auto& [bytes, expected] : cases) {
    try {
      const auto last = parse_reader(bytes).lpr;
      EXPECT_EQ(!last ? "none" : last->text + (last->time ? " at " + std::to_string(*last->time) : ""), expected);
    } catch (const KrdsError& error) { EXPECT_EQ(error.what(), expected); }
  }
}

TEST(Sidecar, AFractionIsTheFirstFiniteOneOfItsOwnObject) {
  // NaN is skipped in favour of the 0.42 after it. The 1 lies in an object within book.info.store,
  // so it does not count as that one's fraction.
  const MetricsData read = parse_metrics(
      sidecar(2, object("timer.model", real(NAN) + real(0.42)) + object("book.info.store", object("x", real(1)))));
  EXPECT_EQ(read.timer_fraction, 0.42);
  EXPECT_FALSE(read.book_info_fraction);
}

TEST(Sidecar, PositionsAreOffsetsOrPages) {
  EXPECT_EQ(Position{"AbCdEf: 6969"}.offset(), 6969);
  EXPECT_EQ(Position{"179885:179884:126:REFUQQAAAFhFQkFS\nAAAP3q"}.offset(), 179885);
  // The last one has too many digits for the integer; below, 4294967296 is one more than 32 bits
  // hold.
  for (const char* text : {"12 34", "+1", "a:", "99999999999999999999"}) EXPECT_FALSE(Position{text}.offset()) << text;
  EXPECT_EQ(Position{" +03 0 0"}.pdf_page(), 3);
  for (const char* text : {" ", "+", "3a", "4294967296"}) EXPECT_FALSE(Position{text}.pdf_page()) << text;
}

}  // namespace
}  // namespace kindle::krds
