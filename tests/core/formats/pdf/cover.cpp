/*
 * Checks which picture of a PDF is taken as its cover. The helpers build small PDFs whose pictures
 * carry a name behind a JPEG start, and cover() gives back that name, or `none`. The tests go
 * through the choice among several pictures, the colours of the result and the way to the first
 * page with its inherited resources.
 */
#include <gtest/gtest.h>

#include "core/formats/image.h"
#include "core/formats/pdf/metadata.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/pdf_maker.h"

using namespace formats;

namespace {

std::string picture(std::string_view entries, std::string_view name) {
  // Three bytes of JPEG start and a space; cover() cuts off exactly these four, so both have to
  // change together.
  return pdf_stream("/Subtype/Image" + std::string(entries), "\xFF\xD8\xFF " + std::string(name));
}

std::string cover(const std::string& file) {
  const auto cover = pdf::extract_cover(file);
  return cover ? cover->bytes.substr(4) : "none";
}

// The pictures are the objects from 3 on.
std::string cover_of(const std::vector<std::string>& pictures) {
  // Objects are numbered from 1 in the order of the list: 1 is the catalog, 2 the page.
  std::vector<std::string> objects{"<</Pages<</Kids[2 0 R]>>>>"};
  std::string names;
  // All pictures share the name X, so each is found only if the resources are walked entry by
  // entry instead of looked up by name.
  for (std::size_t i = 0; i < pictures.size(); ++i) names += "/X " + std::to_string(i + 3) + " 0 R";
  objects.push_back("<</Type/Page/Resources<</Font<<>>/XObject<<" + names + ">>>>>>");
  objects.insert(objects.end(), pictures.begin(), pictures.end());
  return cover(pdf_file(objects));
}

}  // namespace

TEST(PdfCover, IsTheLargestJpeg) {
  const std::string small = picture("/Filter/DCTDecode/Width 600/Height 800", "small");
  const std::string large = picture("/Filter[/DCTDecode]/Width 1200/Height 1600.5", "large");
  const std::string same = picture("/Filter/DCTDecode/Width 1600/Height 1200", "same");
  // 1200 * 1600.5 is 1,920,600 and 1600 * 1200 is 1,920,000, so the fraction alone sets the two
  // apart.
  EXPECT_EQ(cover_of({small, large, same}), "large");
  // Object 9 does not exist, so the width is unknown. Such a picture loses to one of known size
  // but is taken when it is the only one.
  EXPECT_EQ(cover_of({picture("/Filter/DCTDecode/Width 9 0 R/Height 9", "unknown"), small}), "small");
  EXPECT_EQ(cover_of({picture("/Filter/DCTDecode", "unknown")}), "unknown");
  // 9e18 * 9e18 is 8.1e37, far beyond 64 bits; an area kept in an integer would overflow here.
  EXPECT_EQ(cover_of({small, picture("/Filter/DCTDecode/Width 9e18/Height 9e18", "huge")}), "huge");
  // A picture more than twice as wide as high and one of only 300 by 300 are no covers, even if
  // there is nothing else.
  EXPECT_EQ(cover_of({picture("/Filter/DCTDecode/Width 1900/Height 900", "banner"),
                      picture("/Filter/DCTDecode/Width 300/Height 300", "crest")}),
            "none");
  // DCTDecode has to be the only filter, the subtype Image and the data that of a JPEG; the last
  // object is not even a stream.
  EXPECT_EQ(cover_of({picture("/Filter[/FlateDecode/DCTDecode]", "x"), picture("/Filter/JPXDecode", "x"),
                      picture("", "x"), pdf_stream("/Filter/DCTDecode/Subtype/Image", "no picture"),
                      pdf_stream("/Filter/DCTDecode/Subtype/Form", "\xFF\xD8\xFF x"), "5"}),
            "none");
}

// Those of a PDF made for print would be negatives of themselves.
TEST(PdfCover, HasTheColoursOfItsPage) {
  // Zero in all four inks is bare paper, so the picture is white. The Decode array turns each
  // channel round to full ink, which is black.
  const std::string no_ink = plain_jpeg(400, 500, JCS_CMYK, std::string(4, '\0'), false);
  for (const auto& [decode, light] : {std::pair{"", 255}, {"/Decode[1 0 1 0 1 0 1 0]", 0}}) {
    const std::string page = pdf_stream("/Subtype/Image/Filter/DCTDecode" + std::string(decode), no_ink);
    const auto found = pdf::extract_cover(
        pdf_file({"<</Pages<</Kids[2 0 R]>>>>", "<</Type/Page/Resources<</XObject<</X 3 0 R>>>>>>", page}));
    ASSERT_TRUE(found);
    const auto image = image::open_jpeg(found->bytes);
    EXPECT_FALSE(image->is_for_print);
    // JPEG is lossy, so the value may be off by 2.
    EXPECT_NEAR(image->next_row()[0], light, 2) << decode;
  }
}

TEST(PdfCover, StandsOnTheFirstPage) {
  const auto first_page = [](const std::string& page) {
    // Object 2 holds resources with picture 4 for its children 3 and 6. The page under test is
    // object 3; page 6 shows picture 5, which must not be reached.
    return cover(pdf_file({"<</Pages 2 0 R>>", "<</Kids[3 0 R 6 0 R]/Resources<</XObject<</X 4 0 R>>>>>>", page,
                           picture("/Filter/DCTDecode", "inherited"), picture("/Filter/DCTDecode", "own"),
                           "<</Type/Page/Resources<</XObject<</X 5 0 R>>>>>>"}));
  };
  EXPECT_EQ(first_page("<</Type/Page>>"), "inherited");
  // Resources that are no dictionary count as absent, so those of the parent apply.
  EXPECT_EQ(first_page("<</Type/Page/Resources 5>>"), "inherited");
  EXPECT_EQ(first_page("<</Type/Page/Resources<</XObject<</X 5 0 R>>>>>>"), "own");
  // An empty dictionary is still the page's own and hides the inherited one.
  EXPECT_EQ(first_page("<</Type/Page/Resources<<>>>>"), "none");
  // An empty node ends the search; going on to page 6 would give `own`.
  EXPECT_EQ(first_page("<</Kids[]>>"), "none");
  EXPECT_EQ(first_page("<</Kids[3 0 R]>>"), "inherited");  // a circle
  EXPECT_EQ(cover("%PDF-"), "none");
  EXPECT_EQ(error_of([] { cover("text"); }), "not a valid container: missing %PDF- header");
}
