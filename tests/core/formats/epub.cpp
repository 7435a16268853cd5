/*
 * Checks how an EPUB is read, from the container's rootfile through the package document to
 * metadata, manifest, spine and cover. The early tests hand XML fragments straight to the parser,
 * and later ones wrap packages in a zip so that the whole path from archive to result runs. Much
 * of the input is deliberately imperfect, because a slip in the XML should cost as little of the
 * book as possible. Other tests bound nesting, memory and lookup time, and the last one reads
 * books that pandoc has just written.
 */
#include "core/formats/epub.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "core/base/files.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/zip_maker.h"
#include "tests/support/folder.h"

namespace formats::epub {
namespace {

using model::IdentifierScheme;

// The default path lies in a folder, so hrefs come out with "OEBPS/" in front unless a test passes
// another path.
Opf parse(std::string_view inside, std::string path = "OEBPS/content.opf") {
  return parse_opf("<package version='3.0'>" + std::string(inside) + "</package>", std::move(path));
}

TEST(Epub, TakesTheFirstRootfileWithAPath) {
  // A rootfile without a path is skipped, and prefixes on element and attribute do not matter. In
  // the last case the unknown entity makes the first path unusable, so the second is taken, and
  // the wrong closing tag after it does no harm.
  const std::pair<std::string, std::string> cases[] = {
      {"<container><rootfile media-type='x'/><rootfile full-path='a.opf'/><rootfile full-path='b.opf'/>", "a.opf"},
      {"<ocf:rootfile ocf:full-path='OPS/my&#x20;book.opf'>", "OPS/my book.opf"},
      {"<rootfile full-path='a&nbsp;b'/><rootfile full-path='c'/></broken>", "c"}};
  for (const auto& [container, path] : cases) EXPECT_EQ(rootfile_path(container), path);
  EXPECT_EQ(error_of([] { rootfile_path(""); }), "required entry missing: rootfile in container.xml");
  // Broken XML is reported only when no path was found. The case above that ends in </broken>
  // still gives its path.
  EXPECT_TRUE(error_of([] { rootfile_path("<a></b>"); }).starts_with("malformed XML in META-INF/container.xml: "));
}

TEST(Epub, ReadsWhatTheBookSaysOfItself) {
  // The creators test how attributes and refining meta elements compete. For the role, the
  // refinement beats the attribute: "b" becomes an author although its attribute says "ill", and
  // "c" stops being one. For file-as the attribute wins, so "not this" is ignored. The reference
  // "##b" matches nothing.
  const auto opf = parse(R"(
    <metadata xmlns:dc="http://purl.org/dc/elements/1.1/" xmlns:opf="http://www.idpf.org/2007/opf">
      <dc:title> </dc:title><dc:title/><dc:title id="t">A <i>B</i> &amp;&#160;<![CDATA[<C>]]> </dc:title>
      <dc:title>Second</dc:title>
      <dc:creator>Jane Austen</dc:creator>
      <dc:creator opf:file-as="Austen, Jane" id="a">Jane Austen</dc:creator>
      <meta refines="#a" property="file-as">not this</meta>
      <dc:creator id="b" opf:role="ill">Made author later</dc:creator>
      <meta refines="##b" property="role">ann</meta>
      <meta refines="#b" property="role">aut</meta>
      <meta refines="#b" property="role">ill</meta>
      <meta refines="#b" property="file-as">Later</meta>
      <dc:creator id="c" opf:role="aut">No author after all</dc:creator>
      <meta refines="#c" property="role">edt</meta>
      <dc:creator opf:role="ill">Painter</dc:creator>
      <dc:creator opf:file-as="" opf:role="aut">Without another name</dc:creator>
      <dc:identifier opf:scheme="ISBN">0-306-40615-x</dc:identifier>
      <dc:identifier>urn:uuid:0A1B2C3D-0000-4000-8000-00000000000F</dc:identifier>
      <dc:language>en-GB</dc:language><dc:date>1813</dc:date><dc:publisher>Egerton</dc:publisher>
      <dc:description>&lt;p>Pride.&lt;/p></dc:description><dc:subject>Love</dc:subject><dc:subject>Love</dc:subject>
    </metadata>)");
  const auto& book = opf.metadata;
  // The two blank titles are passed over. Markup inside the third is flattened, CDATA is taken
  // literally, and the no-break space survives the trimming.
  EXPECT_EQ(book.title, "A B &\u00A0<C>");
  // Seven creators leave three authors. The two entries for Jane Austen become one, which takes
  // its sort name from the second, and those whose final role is not author drop out.
  ASSERT_EQ(book.authors.size(), 3u);
  EXPECT_EQ(book.authors[0].name + "/" + *book.authors[0].sort, "Jane Austen/Austen, Jane");
  EXPECT_EQ(book.authors[1].name + "/" + *book.authors[1].sort, "Made author later/Later");
  // An empty file-as counts as none.
  EXPECT_EQ(book.authors[2].sort, std::nullopt);
  ASSERT_EQ(book.identifiers.size(), 2u);
  EXPECT_EQ(book.identifiers[0].scheme, IdentifierScheme{IdentifierScheme::isbn});
  // Hyphens go and the check character becomes upper case. The UUID below loses its urn prefix and
  // becomes lower case.
  EXPECT_EQ(book.identifiers[0].value, "030640615X");
  EXPECT_EQ(book.identifiers[1].value, "0a1b2c3d-0000-4000-8000-00000000000f");
  EXPECT_EQ(*book.language + *book.published + *book.publisher, "en-GB1813Egerton");
  EXPECT_EQ(book.description, "<p>Pride.</p>");
  // Repeated subjects stay, unlike in the CBZ reader.
  EXPECT_EQ(book.subjects, (std::vector<std::string>{"Love", "Love"}));
  EXPECT_EQ(opf.details.version, "3.0");
  EXPECT_EQ(parse("").metadata.title, "");
  // Placeholder texts count as absent, so a caller sees an empty title instead of "Unknown Title".
  // The same holds for the description and for the date in the year 101, after which the next date
  // is tried.
  const auto nameless = parse("<title>Unknown Title</title><creator>Unknown Author</creator>").metadata;
  EXPECT_TRUE(nameless.title.empty() && nameless.authors.empty());
  EXPECT_EQ(parse("<description>unknown</description>").metadata.description, std::nullopt);
  EXPECT_EQ(parse("<date>0101-01-01T00:00:00+00:00</date><date>1815</date>").metadata.published, "1815");
}

TEST(Epub, FindsTheSeries) {
  // These pieces are joined in different ways below to show which source of a series wins. The
  // quotes inside are single so that the XML needs no escapes.
  const std::string set =
                        "<meta property='belongs-to-collection' id='s'>Set</meta>"
                        "<meta refines='#s' property='collection-type'>set</meta>",
                    plain = "<meta property='belongs-to-collection'>Plain</meta>",
                    typed =
                        "<meta property='belongs-to-collection' id='t'>Typed</meta>"
                        "<meta refines='#t' property='collection-type'>series</meta>"
                        "<meta refines='#t' property='group-position'> 3 </meta>",
                    calibre = "<meta name='calibre:series' content='Own'/>";
  const auto index = [](std::string_view text) {
    return "<meta name='calibre:series_index' content='" + std::string(text) + "'/>";
  };
  // A collection of type "set" is no series. One typed as a series beats an untyped one even when
  // it comes later, and calibre's own name beats both. The position must come from the same source
  // as the name: typed + calibre gives "Own" without the 3. An index that is infinite or no number
  // is dropped, but the name stays.
  const std::tuple<std::string, std::string, std::optional<double>> cases[] = {{set, "", {}},
                                                                               {set + plain, "Plain", {}},
                                                                               {set + plain + typed, "Typed", 3},
                                                                               {typed + calibre, "Own", {}},
                                                                               {calibre + index("2.5"), "Own", 2.5},
                                                                               {calibre + index("+1"), "Own", 1},
                                                                               {calibre + index("inf"), "Own", {}},
                                                                               {calibre + index("two"), "Own", {}}};
  for (const auto& [metadata, name, position] : cases) {
    const auto series = parse(metadata).metadata.series;
    EXPECT_EQ(series ? series->name : "", name);
    // The metadata is printed on failure, since several cases share the same name.
    EXPECT_EQ(series ? series->index : std::nullopt, position) << metadata;
  }
}

TEST(Epub, ChoosesTheCover) {
  // The page has the most obvious id but is not an image, so it must never be chosen. In the
  // marked item, line breaks and repeated spaces separate the properties.
  const std::string page = "<item id='cover' href='cover.xhtml' media-type='application/xhtml+xml'/>",
                    by_href = "<item id='i1' href='img/My-COVER.png' media-type='image/png'/>",
                    by_id = "<item id='Cover-Image' href='i2.jpg' media-type='image/jpeg'/>",
                    named = "<item id='i3' href='i3.jpg' media-type='image/jpeg'/>",
                    marked = "<item id='i4' href='i4.jpg' properties='\n svg  cover-image ' media-type='image/jpeg'/>";
  // From weakest to strongest: "cover" in the href, "cover" in the id, the cover meta element, and
  // the cover-image property. The meta content may be an id or an href. If it leads nowhere, or to
  // something that is no image, the guess by id takes over, as with "gone" and "cover".
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {page, {}},
      {page + by_href, "img/My-COVER.png"},
      {page + by_href + by_id, "i2.jpg"},
      {page + by_id + named + "<meta name='cover' content='i3'/>", "i3.jpg"},
      {page + by_id + named + "<meta name='cover' content='i3.jpg'/>", "i3.jpg"},
      {page + by_id + named + "<meta name='cover' content='gone'/>", "i2.jpg"},
      {page + by_id + "<meta name='cover' content='cover'/>", "i2.jpg"},
      {"<meta name='cover' content='i3'/>" + named + marked, "i4.jpg"}};
  // A package at the archive's root adds no folder, so the expected paths equal the hrefs.
  for (const auto& [manifest, path] : cases) EXPECT_EQ(parse(manifest, "content.opf").details.cover_path, path);
}

TEST(Epub, KeepsManifestAndSpineAsTheyAre) {
  const auto package =
      parse(
          "<item id='a' href='1.xhtml#x' media-type='t'/><item id='a' href='2.xhtml'/>"
          "<item href='no id'/><itemref idref='a'/><itemref/><itemref idref='gone'/><itemref idref='a'/>")
          .package;
  ASSERT_EQ(package.manifest.size(), 2u);
  // The itemref without idref is dropped, but repeated ids and ids without an item stay. Whoever
  // walks the spine must therefore expect item() to find nothing.
  EXPECT_EQ(package.spine, (std::vector<std::string>{"a", "gone", "a"}));
  // Of two items with the same id the first is found, and its path has lost the fragment.
  EXPECT_EQ(package.item("a")->path, "OEBPS/1.xhtml");
  EXPECT_FALSE(package.item("gone"));
}

TEST(Epub, ResolvesLinksInsideTheBook) {
  // The order here is document, href, expected path, while resolve takes the href first. Surplus
  // ".." steps stop at the root, a lone fragment means the document itself, and backslashes
  // separate folders too. Incomplete or invalid escapes stay as written: in the last case %41
  // becomes "A", %zz stays, and the byte FF, which is no UTF-8, becomes U+FFFD.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"OEBPS/content.opf", "Text/ch%201.xhtml#p3", "OEBPS/Text/ch 1.xhtml"},
      {"OEBPS/content.opf", "../images/c.jpg", "images/c.jpg"},
      {"OEBPS/content.opf", "/Fonts/a.ttf", "Fonts/a.ttf"},
      {"OEBPS/text/ch1.xhtml", "#note", "OEBPS/text/ch1.xhtml"},
      {"a//b/c.xhtml", "../../../../x", "x"},
      {"content.opf", "a/./b/../c.xhtml", "a/c.xhtml"},
      {"OEBPS/content.opf", "..\\images\\c.jpg", "images/c.jpg"},
      {"content.opf", "p%2", "p%2"},
      {"content.opf", "p%41%zz%C3%A9%FF", "pA%zzé\uFFFD"}};
  for (const auto& [document, href, path] : cases) EXPECT_EQ(resolve(href, document), path);
  // Only the first "#" divides, so a second one belongs to the fragment. An empty fragment counts
  // as none.
  EXPECT_EQ(fragment("a#b%20c#d"), "b c#d");
  EXPECT_FALSE(fragment("a#"));
  EXPECT_FALSE(fragment("a"));
}

std::string book_of(const std::string& package) {
  return crafted_zip({{"META-INF/container.xml", "<rootfile full-path='p.opf'/>"}, {"p.opf", package, 8}});
}

TEST(Epub, ReadsAPackageWithASlip) {
  // The slip comes before the creator, manifest and spine, so these show whether the reader
  // recovers after it and not only that it finds the title.
  const std::pair<std::string, std::string> cases[] = {
      // in place of the title, and what it says then
      {"<dc:title>Emma</dc:title><dc:description>One<br>two<p>", "Emma"},
      {"<dc:title>I <3 Emma</dc:title>", "I <3 Emma"},
      {"<dc:title>a < b</dc:title>", "a < b"},
      {"<dc:title>The <Dark Green> Road</dc:title>", "The <Dark Green> Road"},
      {"<dc:title>Emma", "Emma"},
      {"<dc:title>Emma</title>", "Emma"},
      {"<dc:title>Emma</b></dc:title>", "Emma"},
      {"<dc:title opf:file-as=\"Emma>Emma</dc:title>", "Emma"},
      {"</metadata><metadata><dc:title>Emma</dc:title>", "Emma"}};
  // More slips are built in here: the first item and the itemref are never closed, yet two items
  // must be found. The double quotes around "2.xhtml" matter to the case with an open quote. A
  // reader that took them as its end would swallow the creator and the first item.
  const std::string rest =
      "<dc:creator id='a'>Jane</dc:creator></metadata><manifest><item id='1' href='1.xhtml' media-type='text/html'>"
      "<item id='2' href=\"2.xhtml\" media-type='text/html'/></manifest><spine><itemref idref='1'></spine></package>";
  for (const auto& [slip, title] : cases) {
    const std::string file =
        book_of("<?xml version='1.0'?><!DOCTYPE package><package version='2.0'><metadata>" + slip + rest);
    const ZipArchive archive(file);
    const Opf opf = read_package(archive);
    EXPECT_EQ(opf.metadata.title, title);
    ASSERT_EQ(opf.metadata.authors.size(), 1u) << slip;
    EXPECT_EQ(opf.package.version, "2.0");
    EXPECT_EQ(opf.package.manifest.size(), 2u) << slip;
    EXPECT_EQ(opf.package.spine, std::vector<std::string>{"1"}) << slip;
  }
}

TEST(Epub, BoundsNesting) {
  const auto nested = [](int depth) {
    std::string text;
    for (int i = 0; i < depth; ++i) text += "<a>";
    // At 256 open elements the two empty ones inside still pass, so they do not count as a further
    // level.
    return error_of([&] { parse_opf(text + "<b/><b/>", "p"); });
  };
  EXPECT_EQ(nested(256), "no error");
  EXPECT_EQ(nested(257), "input exceeds safety limit: XML nesting depth");
}

// 140 KB that would take 22 GB: each of 350,000 items repeats the package's folder.
TEST(Epub, BoundsThePathsOfAllItemsTogether) {
  // Every href is one letter, but resolved it is about 60,000 bytes long. A limit on a single path
  // would let them all through, so the sum has to be bounded.
  const std::string path = std::string(60'000, 'd') + "/p";
  std::string package = "<package>";
  while (package.size() < 8'000'000) package += "<item id='' href='x'/>";
  const std::string file =
      crafted_zip({{"META-INF/container.xml", "<rootfile full-path='" + path + "'/>", 8}, {path, package, 8}});
  EXPECT_EQ(error_of([&] { read(file); }), "input exceeds safety limit: XML entry");
}

// A search through the manifest for each would take minutes.
TEST(Epub, FindsItemsOfAHugeManifestAtOnce) {
  std::string package = "<package>";
  for (int i = 0; i < 150'000; ++i)
    package += "<item id='" + std::to_string(i) + "' href='x'/><itemref idref='" + std::to_string(i) + "'/>";
  const auto opf = parse_opf(package, "p");
  // Searching from the start would pass about 75,000 items per id on average, some 11 billion
  // comparisons for 150,000 ids. No clock is checked, so a slow lookup shows only in the running
  // time.
  for (const auto& id : opf.package.spine) ASSERT_TRUE(opf.package.item(id));
}

TEST(Epub, GivesTheCoverFile) {
  // The extra entries are taken by value because the container and package are added to them.
  const auto book = [](std::string_view items, std::vector<CraftedEntry> more) {
    more.push_back({"META-INF/container.xml", "<rootfile full-path='p.opf'/>"});
    more.push_back({"p.opf", "<package>" + std::string(items) + "</package>"});
    return crafted_zip(more);
  };
  // The href is percent-encoded while the zip entry is called "c d", so the name must be decoded
  // before the lookup.
  const std::string item = "<item id='cover' href='c%20d' media-type='image/png'/>";
  EXPECT_EQ(cover_bytes(book(item, {{"c d", "picture"}})), "picture");
  // A cover whose entry is absent gives no cover, but an absent package document, tested last, is
  // an error.
  EXPECT_FALSE(cover_bytes(book(item, {})));
  EXPECT_FALSE(cover_bytes(book("", {{"c d", "picture"}})));
  EXPECT_EQ(
      error_of([] { read(crafted_zip({{"META-INF/container.xml", "<rootfile full-path='a.opf'/>"}, {"p.opf", ""}})); }),
      "required entry missing: OPF package document");
}

TEST(Epub, ReadsBooksOfPandoc) {
  const support::Folder folder;
  // The PNG signature alone will do, because the cover is only compared byte for byte.
  core::write_file(folder / "cover.png", "\x89PNG\r\n\x1A\n");
  core::write_file(folder / "own.css", "p { margin: 0 }");
  core::write_file(folder / "book.md", R"(---
title:
- {type: main, text: My Book}
- {type: subtitle, text: An investigation}
creator:
- {role: author, text: John Smith, file-as: "Smith, John"}
- {role: editor, text: Sarah Jones}
identifier:
- {scheme: ISBN-13, text: "9780306406157"}
publisher: My Press
lang: en-GB
date: 2020-01-02
subject: [Magic, Rain]
belongs-to-collection: Sample Series
group-position: 4
cover-image: cover.png
---
# One

Text.
)");
  for (const std::string version : {"epub2", "epub3"}) {
    SCOPED_TRACE(version);
    const std::string path = (folder / version).string();
    // The command changes into the folder first, because the style sheet, the text and its cover
    // image are named relative to it. It needs pandoc on the path, and a failed run ends the test
    // before the missing book is read.
    const std::string command =
        "cd " + folder.path.string() + " && pandoc --quiet -t " + version + " --css own.css book.md -o " + path;
    ASSERT_EQ(std::system(command.c_str()), 0);
    const std::string file = core::read_file(path, 1 << 20);
    const auto [book, details] = read(file);
    EXPECT_EQ(book.title, "My Book");
    // The editor Sarah Jones must not appear here. EPUB 2 gives roles as attributes and EPUB 3 as
    // refining meta elements, so the two rounds take different ways to the same author.
    ASSERT_EQ(book.authors.size(), 1u);
    EXPECT_EQ(book.authors[0].name + "/" + book.authors[0].sort.value_or(""), "John Smith/Smith, John");
    EXPECT_EQ(book.identifiers.at(0).value, "9780306406157");
    EXPECT_EQ(book.publisher.value_or("") + book.language.value_or("") + book.published.value_or(""),
              "My Pressen-GB2020-01-02");
    EXPECT_EQ(book.subjects, (std::vector<std::string>{"Magic", "Rain"}));
    EXPECT_EQ(details.version, version == "epub2" ? "2.0" : "3.0");
    EXPECT_EQ(cover_bytes(file), core::read_file(folder / "cover.png", 100));
    if (version == "epub2") continue;  // it has no collections
    ASSERT_TRUE(book.series);
    EXPECT_EQ(book.series->name, "Sample Series");
    EXPECT_EQ(book.series->index, 4);
  }
}

}  // namespace
}  // namespace formats::epub
