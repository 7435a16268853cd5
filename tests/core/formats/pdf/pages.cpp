/*
 * Builds small PDF files as text, has read_pages read them, and compares the links of each page by
 * target page, address and rectangle. pdf_file numbers the objects from 1 in the order of the
 * list, so a reference such as 4 0 R means the fourth string. The last test writes a file to a
 * temporary folder and has qpdf encrypt it through the shell, so it needs that program installed.
 */
#include "core/formats/pdf/pages.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "core/base/files.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/folder.h"

using formats::pdf::read_pages;
using model::PageLink;

TEST(PdfLinks, LeadOutOfTheBookAndToItsPages) {
  // Object 2 lists pages 3 and 4, which become indexes 0 and 1. The name chapter is found through
  // nodes 6 and 7, and old through the catalog's own /Dests; both lead to object 4, so to page 1.
  // Of six annotations four remain: gone is defined nowhere, and the last is no link.
  const auto pages = read_pages(pdf_file({
      "<</Pages 2 0 R/Names<</Dests 6 0 R>>/Dests<</old[4 0 R/Fit]>>>>",
      "<</Kids[3 0 R 4 0 R 2 0 R]/MediaBox[0 0 600 800]>>",  // and a node that holds itself
      "<</Type/Page/Annots[<</Subtype/Link/Rect[10 700 60 720]/A<</S/URI/URI(https://example.org/)>>>>"
      "<</Subtype/Link/Rect[10 600 60 620]/Dest(chapter)>><</Subtype/Link/Rect[10 500 60 520]/Dest/old>>"
      "<</Subtype/Link/Rect[10 400 60 420]/A<</S/GoTo/D[3 0 R/Fit]>>>><</Subtype/Link/Rect[0 0 9 9]/Dest(gone)>>"
      "<</Subtype/Text/Rect[10 300 60 320]/Dest(chapter)>>]>>",
      "<</Type/Page/Annots 5 0 R>>",
      "null",
      "<</Kids[7 0 R 6 0 R]>>",
      "<</Names[(chapter)<</D[4 0 R/Fit]>>]>>",
  }));
  ASSERT_EQ(pages.size(), 2u);
  // Rectangles count from the top of the page: a top edge at 720 on a page 800 high gives y = 800
  // - 720 = 80.
  EXPECT_EQ(pages[0].links, (std::vector<PageLink>{{10, 80, 50, 20, "https://example.org/", {}},
                                                   {10, 180, 50, 20, "", 1},
                                                   {10, 280, 50, 20, "", 1},
                                                   {10, 380, 50, 20, "", 0}}));
  EXPECT_TRUE(pages[1].links.empty());
}

TEST(PdfLinks, AreFollowedAsManyProgramsWriteThem) {
  // The links stand on the middle one of three pages, so the previous page is 0 and the next is 2.
  // The byte E9 is read as Latin-1 and the string after FEFF as UTF-16; both come back as UTF-8.
  const std::pair<std::string, PageLink> cases[] = {
      {"/Dest[2/Fit]", {.page = 2}},
      {"/A<</S/GoTo/D[0/Fit]>>", {.page = 0}},
      {"/A<</S/Named/N/FirstPage>>", {.page = 0}},
      {"/A<</S/Named/N/PrevPage>>", {.page = 0}},
      {"/A<</S/Named/N/NextPage>>", {.page = 2}},
      {"/A<</S/Named/N/LastPage>>", {.page = 2}},
      {"/A<</S/URI/URI(www.example.org)>>", {.address = "http://www.example.org"}},
      {"/A<</S/URI/URI(https://example.org/caf\xE9)>>", {.address = "https://example.org/café"}},
      {"/A<</S/URI/URI<FEFF0061003A0062>>>", {.address = "a:b"}},
  };
  // Page numbers count from 0, so 3 is one past the last page and -1 lies before the first. These
  // two come first, yet leave no gap: link i still belongs to case i.
  std::string links = "<</Subtype/Link/Rect[0 0 0 0]/Dest[3/Fit]>><</Subtype/Link/Rect[0 0 0 0]/Dest[-1/Fit]>>";
  for (const auto& [target, expected] : cases) links += "<</Subtype/Link/Rect[0 0 0 0]" + target + ">>";
  const auto pages = read_pages(pdf_file({"<</Pages<</Kids[2 0 R 3 0 R 4 0 R]/MediaBox[0 0 9 0]>>>>", "<</Type/Page>>",
                                          "<</Type/Page/Annots[" + links + "]>>", "<</Type/Page>>"}));
  ASSERT_EQ(pages.size(), 3u);
  ASSERT_EQ(pages[1].links.size(), std::size(cases));  // without those that lead nowhere
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(pages[1].links[i].page, cases[i].second.page) << cases[i].first;
    EXPECT_EQ(pages[1].links[i].address, cases[i].second.address) << cases[i].first;
  }
}

// The crop box is 100 wide and 200 high. The corners of the rectangle come in reverse order and
// span 10 to 40 across and 20 to 30 up within it. Unturned, y is 200 - 30 = 170; turned by -90, x
// is 170 and y is 100 - 40 = 60.
TEST(PdfLinks, StandWhereACroppedAndTurnedPageShowsThem) {
  const std::pair<const char*, PageLink> cases[] = {{"0", {.x = 10, .y = 170, .w = 30, .h = 10}},
                                                    {"90", {.x = 20, .y = 10, .w = 10, .h = 30}},
                                                    {"180", {.x = 60, .y = 20, .w = 30, .h = 10}},
                                                    {"-90", {.x = 170, .y = 60, .w = 10, .h = 30}}};
  // The pair is copied, so that the page can be filled in below.
  for (auto [turn, expected] : cases) {
    const auto pages = read_pages(
        pdf_file({"<</Pages 2 0 R>>",
                  "<</Kids[3 0 R]/MediaBox[0 0 300 300]/CropBox[100 50 200 250]/Rotate " + std::string(turn) + ">>",
                  "<</Annots[<</Subtype/Link/Rect[140 80 110 70]/Dest[3 0 R/Fit]>>]>>"}));
    expected.page = 0;
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].links, std::vector{expected}) << turn;
  }
}

TEST(PdfLinks, LeadOnInFilesThatForbidToCopyOrPrint) {
  const support::Folder folder;
  const std::string first =
      "<</Type/Page/Parent 2 0 R/Rotate 90/Annots[<</Subtype/Link/Rect[0 0 9 9]/Dest(chapter)>>"
      "<</Subtype/Link/Rect[0 0 9 9]/A<</S/URI/URI(https://example.org/)>>>>]>>";
  // The name of the destination and the address are both strings, which encryption changes, so
  // both links depend on correct decryption.
  core::write_file(folder / "plain.pdf",
                   pdf_file({"<</Type/Catalog/Pages 2 0 R/Names<</Dests 5 0 R>>>>",
                             "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 600 800]>>", first,
                             "<</Type/Page/Parent 2 0 R>>", "<</Names[(chapter)<</D[4 0 R/Fit]>>]>>"}));
  // Each call overwrites made.pdf, which is read again further down after the last call.
  const auto pages = [&](const std::string& options) {
    const std::string command = "cd " + folder.path.string() + " && qpdf --warning-exit-0 --allow-weak-crypto " +
                                options + " -- plain.pdf made.pdf 2> log";
    EXPECT_EQ(std::system(command.c_str()), 0) << options;
    return read_pages(core::read_file(folder / "made.pdf", 1 << 24));
  };
  const auto plain = read_pages(core::read_file(folder / "plain.pdf", 1 << 24));
  // Without this check, two empty lists of links would also compare equal.
  ASSERT_EQ(plain.at(0).links.size(), 2u);
  for (const std::string objects : {"--object-streams=disable ", "--object-streams=generate "})
    for (const std::string way : {"40 --print=n", "128 --print=none --use-aes=n", "128 --print=none --force-V4",
                                  "128 --print=none --use-aes=y --cleartext-metadata", "256 --force-R5", "256"}) {
      const auto found = pages(objects + "--encrypt '' owner " + way);
      ASSERT_EQ(found.size(), 2u) << objects << way;
      EXPECT_EQ(found[0].links, plain[0].links) << objects << way;
    }
  // read_pages is given no password, so a file that needs one to open yields no pages instead of
  // an error.
  EXPECT_TRUE(pages("--object-streams=generate --encrypt secret owner 256").empty());

  pages("--object-streams=disable --encrypt '' owner 128 --use-aes=y");
  std::string unsized = core::read_file(folder / "made.pdf", 1 << 24);  // its way says how long the key is
  // Eleven blanks replace eleven characters, so what follows keeps its byte offset. If the text
  // were not found, replace would throw.
  unsized.replace(unsized.find("/Length 128"), 11, 11, ' ');
  EXPECT_EQ(read_pages(unsized).at(0).links, plain[0].links);
}
