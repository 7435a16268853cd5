/*
 * Checks the rules that need no device: which model a serial number means, which formats it is
 * offered and in what order, what a file name tells about a book, and which identity is written
 * into a sent book. The JSON of the stored records is checked to the letter. The cases are mostly
 * tables in which a result is flattened to one string, so that a wrong field shows up in the
 * message.
 */
#include "core/kindle/model.h"

#include <gtest/gtest.h>

#include "core/kindle/mtp_metadata.h"
#include "core/kindle/records.h"

namespace kindle {
namespace {

using model::IdentifierScheme;

TEST(KindleModel, TheSerialNumberNamesTheModel) {
  // Serials of the older kind are known by their first four characters, those beginning with G by
  // more. Spaces around them and lower case do no harm, while an unknown or too short one gives an
  // empty code.
  const std::pair<const char*, const char*> cases[] = {
      {"B0240123456789", "PW1"}, {" b00e1234 ", "K4"}, {"B061", "PW2"}, {"G090G1051234", "PW3"}, {"G0000PP1", "PW4"},
      {"G0922AP", "KT5"},        {"G0000", ""},        {"B0", ""},      {"B02 03", ""},          {"", ""}};
  for (const auto& [serial, code] : cases) EXPECT_EQ(model_from_serial(serial).code, code) << serial;
  EXPECT_EQ(model_from_serial("").name, "Kindle (unknown model)");
}

TEST(KindleModel, OldFirmwareIsOfferedMobiFirst) {
  using enum model::BookFormat::Kind;
  using Formats = std::vector<model::BookFormat>;
  EXPECT_EQ(send_formats(KindleMode::first, "", false), (Formats{mobi, txt}));
  EXPECT_EQ(send_formats(KindleMode::third, "K2", true), (Formats{mobi, pdf, txt}));
  EXPECT_EQ(send_formats(KindleMode::third, "K3", false), (Formats{mobi, azw3, pdf, txt}));
  EXPECT_EQ(send_formats(KindleMode::third, "", false), (Formats{azw3, mobi, kfx, pdf, txt}));
}

TEST(KindleModel, AThumbnailNeedsBothKeysAndANameThatFatTakes) {
  EXPECT_EQ(thumbnail_name("B00ABCDEFG", "EBOK"), "thumbnail_B00ABCDEFG_EBOK_portrait.jpg");
  // An ASIN that is empty or has a character unfit for a file name gives no name at all, rather
  // than a changed one that the reader would not look for.
  for (const char* asin : {"", "urn:x", "../x", "a\nb"}) EXPECT_FALSE(thumbnail_name(asin, "EBOK")) << asin;
  EXPECT_FALSE(thumbnail_name("B00ABCDEFG", std::nullopt));
}

TEST(KindleModel, AFileNameTellsWhatItCan) {
  // The tags count when all parts fit: an empty version, an ASIN of nine characters or the type
  // EBOOK leaves the whole stem as title. Otherwise the last " - " parts title from author, unless
  // no title would be left.
  const std::pair<const char*, const char*> cases[] = {
      {"My Book-asin_B00ABCDEFG-type_EBOK-v_1.azw", "My Book=B00ABCDEFG"},
      {"My Book-asin_B00ABCDEFG-type_EBOK-v_.azw", "My Book-asin_B00ABCDEFG-type_EBOK-v_"},
      {"x-asin_B00ABCDEF-type_EBOK-v_1.azw", "x-asin_B00ABCDEF-type_EBOK-v_1"},
      {"x-asin_B00ABCDEFG-type_EBOOK-v_1.azw", "x-asin_B00ABCDEFG-type_EBOOK-v_1"},
      {"A - B - C.pdf", "A - B/C"},
      {" - C.pdf", " - C"},
      {"README", "README"}};
  for (const auto& [name, told] : cases) {
    const model::BookMetadata book = meta_from_file_name(name);
    std::string text = book.title;
    for (const auto& author : book.authors) text += "/" + author.name;
    for (const auto& identifier : book.identifiers) text += "=" + identifier.value;
    EXPECT_EQ(text, told);
  }
}

TEST(KindleModel, ABookGoesWithItsAsinOrAKeyThatStaysTheSame) {
  const std::string id = "0a1b2c3d-0000-4000-8000-00000000abcd";
  const model::Identifier asin{{IdentifierScheme::asin}, " B00ABCDEFG "},
      no_asin{{IdentifierScheme::asin}, "b00abcdefg"}, uuid{{IdentifierScheme::uuid}, "urn:uuid:urn:uuid:" + id};
  const auto edits = [](const BookIdentity& book, bool is_personal = false) {
    std::string text;
    // An edit without a value removes the record and is shown as "-".
    for (const auto& edit : send_exth_edits_for(book, is_personal))
      text += std::to_string(edit.type) + "=" + edit.value.value_or("-") + " ";
    return text;
  };
  // The order of choice: a well-formed ASIN of the library, one the file carries, the library's
  // id, a UUID among the identifiers, and last the file's own key. Record 504 is written for a
  // real ASIN alone and removed otherwise.
  EXPECT_EQ(edits({id, {no_asin, asin}, "B000000001"}), "113=B00ABCDEFG 504=B00ABCDEFG 501=EBOK ");
  EXPECT_EQ(edits({id, {no_asin}, "B000000001"}), "113=B000000001 504=B000000001 501=EBOK ");
  EXPECT_EQ(edits({" 0A1B2C3D-0000-4000-8000-00000000ABCD", {}, "own"}), "113=" + id + " 504=- 501=EBOK ");
  EXPECT_EQ(edits({"17", {uuid}, "own"}), "113=" + id + " 504=- 501=EBOK ");
  EXPECT_EQ(edits({{}, {}, "own"}), "113=own 504=- 501=EBOK ");
  // A personal document loses even a good ASIN and becomes PDOC.
  EXPECT_EQ(edits({id, {asin}}, true), "113=- 504=- 501=PDOC ");
  // Thumbnails on people's readers are named after it.
  EXPECT_EQ(stable_book_key_for({.carried_asin = "a:b", .digest = core::blake3("abc")}),
            "4775ca5f-f3fb-8fdb-b029-ed86ff2833d6");
}

TEST(KindleRecords, KeepTheFormThatIsOnReaders) {
  // Readers already hold files in this form, so spacing and order of fields count as well as the
  // values.
  EXPECT_EQ(json::encode_pretty(ApnxIndex()), "{\n  \"files\": {}\n}");
  EXPECT_EQ(json::encode_pretty(ThumbIndex{{{"a", {"n", "d"}}}}),
            "{\n  \"files\": {\n    \"a\": {\n      \"name\": \"n\",\n      \"blake3\": \"d\"\n    }\n  }\n}");
  EXPECT_EQ(json::encode(ListedMeta{3, "t", {.title = "T"}}),
            R"({"size":3,"modified":"t","metadata":{"title":"T","authors":[],"identifiers":[],"tags":[]},)"
            R"("source":"file_name","drm":false,"thumb_key":null,"cdetype":null})");
}

}  // namespace
}  // namespace kindle
