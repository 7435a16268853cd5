/*
 * Checks how a PDF is opened, how its objects are found and how much work a damaged or greedy file
 * may cause. Objects are reached through cross-reference tables and streams where these are sound,
 * and otherwise by a search for their headers; object streams come on top. The helper value()
 * resolves one number and shows the outcome as text, so a missing, broken or circular object reads
 * `null`. The later tests measure the document's budget with cost().
 */
#include "core/formats/pdf/document.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/repeated.h"

using namespace formats;
using namespace formats::pdf;
using namespace std::string_literals;
using support::repeated;

namespace {

// What a reference leads to: a number, the data of a stream, or "null".
std::string value(Document& document, std::uint32_t number) {
  const Object object = document.resolve({Reference{number}});
  // Has to come before the number; the data is shown as stored, without any filter applied.
  if (object.stream()) return std::string(object.stream()->data.text());
  return object.number() ? std::to_string(*object.number()) : object.is_null() ? "null" : "other";
}
std::string value(const std::string& file, std::uint32_t number) {
  Document document(file);
  return value(document, number);
}

std::string open(ByteView file) {
  return error_of([&] { Document document(file); });
}

}  // namespace

TEST(PdfDocument, StartsNearTheBeginningOfTheFile) {
  const std::string missing = "not a valid container: missing %PDF- header";
  EXPECT_EQ(open("%PDF-"), "no error");
  EXPECT_EQ(open("%PDF"), missing);
  // The header may start at offset 1024 at the latest.
  EXPECT_EQ(open(std::string(1024, ' ') + "%PDF-1.4"), "no error");
  EXPECT_EQ(open(std::string(1025, ' ') + "%PDF-1.4"), missing);
}

TEST(PdfDocument, FindsObjectsByTheirHeaders) {
  struct Case {
    std::string text, value;
  };
  // None of these files has cross-references, so the search for `number generation obj` has to
  // find everything. The generation does not matter, the last object of a number wins, and a
  // number must not follow a letter. Over-long digits are refused even where the value is 7, and
  // 4294967303 is 2^32 + 7, which would turn into 7 if it were cut to 32 bits.
  for (const auto& [text, expected] : {
           Case{"\n7 0 obj 1", "1"},
           {"\n7 0 obj 1\n7 0 obj 2", "2"},  // the last one
           {"\n7 5 obj 1 endobj 6 0 obj 2", "1"},
           {"\n7  0\nobj\n1", "1"},
           {">7 0 obj(", "null"},
           {"\nx7 0 obj 1", "null"},
           {"\n7 0 objx 1", "null"},
           {"\n7 0obj 1", "null"},
           {"\n7 12345678901 obj 1", "null"},
           {"\n00000000007 0 obj 1", "null"},
           {"\n4294967303 0 obj 1", "null"},
           {"\n7 0 obj 8 0 R 8 0 obj 3", "3"},
           {"\n7 0 obj 8 0 R 8 0 obj 7 0 R", "null"},  // a circle
       })
    EXPECT_EQ(value("%PDF-1.4" + text, 7), expected) << text;
  // The search covers what stands before the %PDF- header, too.
  EXPECT_EQ(value("7 0 obj 1 %PDF-", 7), "1");
}

TEST(PdfDocument, FindsTheEndOfAStream) {
  struct Case {
    std::string object, data;
  };
  // Length counts only if `endstream` follows there: `an endstream ` has 13 bytes and is kept
  // whole. Otherwise the data ends at the first `endstream`, less one line end. A direct 12.0 is
  // not used, while 12.7 behind a reference counts as 12. After `stream` one line end is skipped,
  // so the \r behind \n belongs to the data.
  for (const auto& [object, data] : {
           Case{"<</Length 13>>stream\r\nan endstream \nendstream", "an endstream "},
           {"<</Length 3>>stream\nan end \r\nendstream", "an end "},  // a wrong length
           {"<</Length 999>>stream\nsome\rendstream", "some"},
           {"<</Length -1>>stream\nsome\nendstream", "some"},
           {"<</Length 12.0>>stream\n12 endstream\nendstream", "12 "},
           {"<</Length 8 0 R>>stream\n12 endstream\nendstream 8 0 obj 12.7", "12 endstream"},
           {"<<>>stream\n\rsome\nendstream", "\rsome"},
           {"<</Length 4>>stream\nsome", "null"},
           {"<<>> streams", "other"},
       })
    EXPECT_EQ(value("%PDF-1.4\n7 0 obj" + object, 7), data) << object;
}

TEST(PdfDocument, PutsItsTrailerTogether) {
  const auto trailer = [](const std::string& text) {
    const std::string file = "%PDF-1.4\n" + text;
    Document document(file);
    std::string keys;
    // -1 would show a value that is no number.
    for (const auto& [key, value] : document.trailer()) keys += key + std::to_string(value.number().value_or(-1)) + " ";
    return keys;
  };
  // The last trailer wins and, inside it, the last of two equal keys; earlier ones only fill in
  // what is missing, such as Info. Size is not kept, and the broken trailer at the end is passed
  // over.
  EXPECT_EQ(trailer("trailer<</Root 1/Info 2/Size 3>> trailer <</Root 4/Root 5>> trailer ("), "Root5 Info2 ");

  // Streams, from the newest to the oldest; the older one leads back.
  const std::string older = "1 0 obj<</Type/XRef/Root 1/Info 2/Prev 9>>stream\nendstream\n";
  const std::string newer = "2 0 obj<</Type/XRef/Root 3/Prev 9>>stream\nendstream\n";
  EXPECT_EQ(trailer(older + newer + "startxref " + std::to_string(9 + older.size())), "Root3 Info2 ");
  // With a startxref that leads nowhere, or none at all, the streams are found by search and give
  // the same trailer.
  EXPECT_EQ(trailer(older + newer + "startxref 5"), "Root3 Info2 ");
  EXPECT_EQ(trailer(older + newer), "Root3 Info2 ");
  EXPECT_EQ(trailer("1 0 obj<</Type/XRef/Root 1>>"), "");
}

TEST(PdfDocument, FindsObjectsInObjectStreams) {
  // Pairs of object number and offset into `objects`. 10 lies at 5, where `8 0 R` leads on to 2;
  // 11 meets `)` at 4, 12 lies past the end and 13 starts at the lone `R`. 9 has a negative
  // offset.
  const std::string places = "7 0 8 2 -1 0 9 -1 7 2 10 5 11 4 12 99 13 9 ", objects = "1 2 )8 0 R <<";
  const std::string file = pdf_file({"5", packed_objects(9, places, objects), packed_objects(2, "7 0 14 0 ", "6"),
                                     packed_objects(-3, "15 0 ", "6"), packed_objects(5, "1 0 16 0 <<>>", "")});
  Document document(file);
  EXPECT_EQ(value(document, 7), "6");  // the last one
  EXPECT_EQ(value(document, 8), "2");
  EXPECT_EQ(value(document, 10), "2");
  EXPECT_EQ(value(document, 14), "6");
  // The last stream promises 5 pairs but breaks off after two, and its entry for object 1 does not
  // replace the real one.
  EXPECT_EQ(value(document, 1), "5");
  for (const int number : {9, 11, 12, 13, 15, 99}) EXPECT_EQ(value(document, number), "null") << number;
}

namespace {

enum class Form { table, stream, hybrid };

// Saves objects behind the file, with their cross-references. All but `table` pack them into an object stream.
std::string saved(std::string file, Form form, const std::vector<std::pair<int, std::string>>& objects) {
  const std::size_t before = file.rfind("startxref ");
  const std::string previous =
      before == file.npos ? "" : "/Prev " + std::to_string(std::stoi(file.substr(before + 10)));
  // Two numbers are needed for each save. The file grows by at least a byte between saves, so
  // twice its size moves on by at least 2 and no number is used again.
  const int first_free = 1000 + 2 * static_cast<int>(file.size());
  std::string table = "xref\n", index, rows, places, packed;
  const auto row = [&](int number, char kind, std::size_t at) {
    index += std::to_string(number) + " 1 ";
    // A row is the kind and four bytes of offset or stream number, which matches /W[1 4 0]. The
    // width 0 leaves out the third field.
    formats::append_u32be(rows += kind, at);
  };
  for (const auto& [number, text] : objects) {
    // Must be taken before the object is added below, as it is the place where the object will
    // start. Packed objects appear in the table as free entries.
    const std::string at = std::to_string(form == Form::table ? file.size() : 0);
    table += std::to_string(number) + " 1\n" + std::string(10 - at.size(), '0') + at;
    table += form == Form::table ? " 00000 n \n" : " 65535 f \n";
    if (form == Form::table) file += std::to_string(number) + " 0 obj " + text + " endobj\n";
    row(number, 2, first_free);
    // Likewise the offset in the object stream is the length of `packed` before this text joins
    // it.
    places += std::to_string(number) + " " + std::to_string(packed.size()) + " ";
    packed += text + " ";
  }
  std::size_t start = file.size();
  if (form != Form::table) {
    // Kind 1 is a plain offset. The object stream needs this row, because the rows of kind 2 only
    // name its number.
    row(first_free, 1, start);
    file += std::to_string(first_free) + " 0 obj" + packed_objects(int(objects.size()), places, packed) + "endobj\n";
    start = file.size();
    file += std::to_string(first_free + 1) + " 0 obj" +
            pdf_stream("/Type/XRef/Root 1 0 R/W[1 4 0]/Index[" + index + "]" + previous, rows) + "endobj\n";
  }
  if (form != Form::stream) {
    // `start` still points to the cross-reference stream here; it moves to the table only on the
    // next line.
    const std::string hidden = form == Form::hybrid ? "/XRefStm " + std::to_string(start) : "";
    start = file.size();
    file += table + "trailer <</Root 1 0 R" + hidden + previous + ">>\n";
  }
  return file + "startxref " + std::to_string(start) + "\n%%EOF\n";
}

}  // namespace

TEST(PdfDocument, HoldsWhatWasSavedLast) {
  for (const Form first : {Form::table, Form::stream, Form::hybrid})
    for (const Form second : {Form::table, Form::stream, Form::hybrid}) {
      std::string file =
          saved("%PDF-1.7\n", first, {{1, "<</Pages 2 0 R>>"}, {2, "<<>>"}, {3, "1"}, {4, "1"}, {5, "1"}});
      file = saved(saved(file, second, {{3, "2"}, {4, "2"}}), first, {{4, "3"}});
      for (const std::string state : {"sound", "damaged"}) {
        Document document(file);
        // Object 3 was last saved as 2 in the second round, 4 as 3 in the third, and 5 is still
        // the 1 of the first.
        EXPECT_EQ(value(document, 3) + value(document, 4) + value(document, 5), "231")
            << int(first) << int(second) << state;
        // Breaks each startxref after the first pass, so that the second has to find the same
        // objects without it.
        for (std::size_t at = 0; (at = file.find("startxref", at)) != file.npos;) file[at] = '-';
      }
    }
}

// The attached file has its own object 3 further down. A search would let that later one win, so
// the sound table has to be used.
TEST(PdfDocument, IsNotMistakenForAnAttachedOne) {
  const std::string attached = pdf_stream("", "%PDF-1.7\n3 0 obj 2 endobj\n");
  EXPECT_EQ(value(saved("%PDF-1.7\n", Form::table, {{1, "<</Pages 2 0 R>>"}, {2, "<<>>"}, {3, "1"}, {4, attached}}), 3),
            "1");
}

TEST(PdfDocument, CountsItsObjects) {
  std::string file = "%PDF-1.4";
  for (int i = 0; i < 2'000'000; ++i) file.append("\n").append(std::to_string(i)).append(" 0 obj");
  // The loop wrote objects 0 to 1'999'999; this one is number 2'000'001 in the count.
  EXPECT_EQ(open(file + "\n2000000 0 obj"), "input exceeds safety limit: PDF object count");
}

// Small files that ask for hours or for terabytes.
namespace {

// `objects` are in memory already.
std::string cost(const std::string& file, std::uint64_t objects = 0) {
  try {
    Document document(file);
    document.budget().objects += objects;
    // This number does not exist, so every object stream may have to be opened before the answer
    // is `null`.
    value(document, 999'999'999);  // perhaps in an object stream
    // Reading the same object over and over must not use up the budget of a file that is otherwise
    // fair.
    for (int i = 0; i < 4096; ++i) value(document, 9);
    return document.budget().exhausted() ? "too much" : "fair";
  } catch (const FormatError&) { return "too much"; }
}

}  // namespace

TEST(PdfDocument, KeepsOnlySoManyObjects) {
  EXPECT_EQ(cost(pdf_file({"null", packed_objects(1, "9 0 ", "[" + repeated(3'000'000, "()") + "]")})), "too much");
  for (const auto& [begin, object, end] : {
           std::tuple{"[", "1 ", "]"},
           {"[", "()", "]"},
           {"[", "[]", "]"},
           {"[", "/ ", "]"},
           {"<<", "/A 1", ">>"},
           {"(", "sixteen letters ", ")"},
       }) {
    const auto file = pdf_file({"null", packed_objects(1, "9 0 ", begin + repeated(100'000, object) + end)});
    EXPECT_EQ(cost(file), "fair") << object;
    // With most of the budget gone beforehand, the same 100'000 items are too many, whatever their
    // kind.
    EXPECT_EQ(cost(file, 7'960'000), "too much") << object;
  }
}

TEST(PdfDocument, ReadsNoDamagedObjectsWithoutEnd) {
  // Each of the 60 streams lists object 9 300'000 times, and every entry leads to a `)` that can't
  // be read.
  const std::vector<std::string> objects(60, packed_objects(300'000, repeated(300'000, "9 0 "), ")"));
  EXPECT_EQ(cost(pdf_file(objects)), "too much");
  std::string places;
  for (int i = 100; i < 1000; ++i) places += std::to_string(i) + " 0 ";
  // All 900 entries start at the same array, which fails only at its end: 900 * 100'000 is 90
  // million values read and none kept, so counting what is in memory would not be enough.
  EXPECT_EQ(cost(pdf_file({packed_objects(900, places, "[" + repeated(100'000, "1 ") + ")")})), "too much");
}

TEST(PdfDocument, CountsWhatItDecodedInVain) {
  // 64 MiB of zeros, packed twice. Both layers unpack before the unknown third filter makes the
  // result useless; doing so for all 1000 streams would mean 62.5 GiB.
  const std::string zeros = zlib_packed(zlib_packed(std::string(67'108'864, '\0')));
  const std::vector<std::string> objects(1000, pdf_stream("/Type/ObjStm/Filter[/Fl/Fl/Other]", zeros));
  EXPECT_EQ(cost(pdf_file(objects)), "fair");
}

// There is no line end in the file, so each comment reaches to its end. Passing over it anew for
// each of the 200'000 objects would take time that grows with the square of their number.
TEST(PdfDocument, PassesOverNoCommentWithoutEnd) {
  for (const std::string object : {" 0 obj 5%", " 0 obj<</Type/ObjStm>>%"}) {
    std::string file = "%PDF-1.4 ";
    for (int i = 0; i < 200'000; ++i) file += std::to_string(i) + object;
    EXPECT_EQ(cost(file), "too much") << object;
  }
}
