/*
 * Checks how the PDF lexer turns text into objects, where it stops and what it reports. shown()
 * writes a result in one fixed spelling, and the cases compare this with the text left behind
 * lexer.pos. Further tests cover the error messages, the limit on nesting, expect_keyword and the
 * budget that objects draw on while they live.
 */
#include "core/formats/pdf/lexer.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"

using namespace formats::pdf;
using namespace std::string_literals;

namespace {

// An object in one fixed spelling.
std::string shown(const Object& object) {
  if (const auto* truth = object.as<bool>()) return *truth ? "true" : "false";
  if (const auto* integer = object.as<std::int64_t>()) return std::to_string(*integer);
  // Marked as real, so that `5.` can't pass for the integer 5; to_string always writes six
  // decimals.
  if (const auto* real = object.as<double>()) return "real " + std::to_string(*real);
  if (object.string()) return "(" + *object.string() + ")";
  if (const auto* name = object.as<Name>()) return "/" + *name->bytes;
  if (const auto* reference = object.as<Reference>())
    return std::to_string(reference->number) + "." + std::to_string(reference->generation) + "R";
  std::string text;
  if (object.array()) {
    // Each item is followed by a space, so `[1 2]` is shown as `[1 2 ]`.
    for (const auto& item : *object.array()) text += shown(item) + " ";
    return "[" + text + "]";
  }
  if (!object.dict()) return "null";
  for (const auto& [key, value] : *object.dict()) text += key + "=" + shown(value) + " ";
  return "<" + text + ">";
}

struct Case {
  // What must be left unread after the object.
  std::string source, result, rest = "";
};

}  // namespace

TEST(PdfLexer, ReadsObjects) {
  // An integer may begin a reference, so the lexer looks ahead and goes back to just behind the
  // first number if no `R` follows or a part is out of range: 4294967296 is 2^32, and a generation
  // ends at 65535. In strings an octal escape has at most three digits, so \0053 is \005 and `3`,
  // and \777 is 511, of which the low byte 0xFF stays. A missing last hex digit counts as 0: `6`
  // gives 0x60.
  for (const auto& [source, result, rest] : {
           Case{"1 0 R", "1.0R"},
           {"1 +0 R", "1.0R"},
           {"1 0 obj", "1", " 0 obj"},
           {"[1 2]", "[1 2 ]"},
           {"[1 2 R 3 4 R]", "[1.2R 3.4R ]"},
           {"4294967296 0 R", "4294967296", " 0 R"},
           {"-1 0 R", "-1", " 0 R"},
           {"1 65536 R", "1", " 65536 R"},
           {"+5", "5"},
           {"5.", "real 5.000000"},
           {"-.5", "real -0.500000"},
           {"1.5e3", "real 1500.000000"},
           {"99999999999999999999", "real 100000000000000000000.000000"},
           {"true false", "true", " false"},
           {"null", "null"},
           {"(a(b)c)", "(a(b)c)"},
           {"(a\\)b\\8\\\\)", "(a)b8\\)"},
           {"(\\101\\60\\0053\\777)", "(A0\0053\xFF)"},
           {"(a\\\r\nb\\\nc\r\nd\\n\\r\\t\\b\\f)", "(abc\r\nd\n\r\t\b\f)"},
           {"<48656C6c6F>", "(Hello)"},
           {"<48 65 6>", "(He`)"},
           {"<>x", "()", "x"},
           {"/A#42#4 ", "/AB#4", " "},
           {"/#zz/b", "/#zz", "/b"},
           {"/ x", "/", " x"},
           {"<< /A 1 /A[2]/B<</C()>>>>", "<A=1 A=[2 ] B=<C=() > >"},
           {"%x\n[1 % comment ] still\r 2]", "[1 2 ]"},
       }) {
    Lexer lexer(source);
    EXPECT_EQ(shown(lexer.object()), result) << source;
    // The position is directly behind the object; blanks after it are not consumed.
    EXPECT_EQ(source.substr(lexer.pos), rest) << source;
  }
  const Object dict = Lexer("<</A 1/A 2>>").object();
  // A dictionary keeps both entries, as shown above, and get() takes the last. Names differ by
  // case.
  EXPECT_EQ(shown(*get(*dict.dict(), "A")), "2");
  EXPECT_FALSE(get(*dict.dict(), "a"));
}

TEST(PdfLexer, NamesWhatIsWrong) {
  const std::string unknown = "malformed PDF object: unexpected keyword `";
  // A text that ends too early is reported for the innermost thing still open. What looks like a
  // number but has no finite value, such as 1e400, is treated as a keyword, and a long keyword is
  // quoted only up to 32 characters.
  for (const auto& [source, result, rest] : {
           Case{"", "truncated input: PDF object"},
           {" % only this", "truncated input: PDF object"},
           {"(ab", "truncated input: PDF string"},
           {"(ab\\", "truncated input: PDF string"},
           {"<48", "truncated input: PDF hex string"},
           {"[1", "truncated input: PDF array"},
           {"<< /A 1", "truncated input: PDF dictionary"},
           {"<4G>", "malformed PDF object: invalid hex digit"},
           {"<< /A 1 > >>", "malformed PDF object: stray `>` in dictionary"},
           {"<< A 1 >>", "malformed PDF object: dictionary key is not a name"},
           {"<< /A >>", "malformed PDF object: unexpected delimiter"},
           {"a\xFF", "malformed PDF object: invalid token"},
           {"+", unknown + "+`"},
           {".", unknown + ".`"},
           {"1e400", unknown + "1e400`"},
           {"NaN", unknown + "NaN`"},
           {std::string(40, 'x'), unknown + std::string(32, 'x') + "`"},
       })
    EXPECT_EQ(error_of([&] { Lexer(source).object(); }), result) << source;
}

TEST(PdfLexer, EndsAtTooManyLevels) {
  const auto nested = [](int levels, std::string_view inside) {
    const std::string source = std::string(levels, '[').append(inside).append(levels, ']');
    return error_of([&] { Lexer(source).object(); });
  };
  // The outermost array is level 0, so 257 empty arrays reach level 256, which is still allowed. A
  // `1` inside them would be at level 257.
  EXPECT_EQ(nested(257, ""), "no error");
  EXPECT_EQ(nested(256, "1"), "no error");
  EXPECT_EQ(nested(257, "1"), "input exceeds safety limit: PDF object nesting depth");
  // Has to end in an error; one call per level without a limit could exhaust the stack.
  EXPECT_EQ(nested(1'000'000, ""), "input exceeds safety limit: PDF object nesting depth");
}

TEST(PdfLexer, StaysInFrontOfAnUnexpectedKeyword) {
  Lexer lexer(" obj endobj");
  lexer.expect_keyword("obj");
  // One blank and three letters. After the failure the position is still 4, not behind the next
  // blank, so a caller can try something else there.
  EXPECT_EQ(lexer.pos, 4);
  EXPECT_EQ(error_of([&] { lexer.expect_keyword("obj"); }), "malformed PDF object: expected `obj`");
  EXPECT_EQ(lexer.pos, 4);
}

TEST(PdfLexer, GivesBackWhatItsObjectsTook) {
  WorkBudget budget{100};
  {
    const Object object = Lexer("<</A[1 2 (text)]/B/C>>", 0, &budget).object();
    // The copy goes out of scope as well, and the sum must still come out at 0, with nothing given
    // back twice.
    const Object copy = object;
    EXPECT_GT(budget.objects, 7);
    // Fails with several values half built; their share has to return, too.
    EXPECT_EQ(error_of([&] { Lexer("[1 (a) [2] <</A 3", 0, &budget).object(); }), "truncated input: PDF dictionary");
  }
  // Needs the block above to be closed, since the objects give back their share only when they are
  // destroyed.
  EXPECT_EQ(budget.objects, 0);
}
