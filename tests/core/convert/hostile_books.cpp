// Small book files that ask for gigabytes or for hours. Each is read by a process of its own, so that its whole cost
// can be told.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "core/convert/open_check.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "core/formats/kf8/indx.h"
#include "core/formats/thumbnail.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/repeated.h"

using namespace std::string_literals;
using support::repeated;

namespace {

#ifdef __clang__
// False drops just the limits on memory and time; the exit status and the error text of each book
// are still checked.
constexpr bool is_measured = false;  // the compiler of builds with sanitizers, which cost more
#else
constexpr bool is_measured = true;
#endif
constexpr double most_megabytes = 300;

struct Outcome {
  std::string error;   // "": none
  double seconds = 0;  // of the processor
};

// Forks, runs read in the child and brings the text of its exception back through a pipe, while
// wait4 tells the processor time and peak memory of that child alone. A crash, or an exception
// that is no std::exception, ends the child with a status other than 0, which fails the test
// instead of ending the whole run.
Outcome outcome(const std::function<void()>& read) {
  int answer[2];
  if (::pipe(answer) != 0) throw std::runtime_error("no pipe");
  const pid_t child = ::fork();
  if (child == 0) {
    std::string text;
    try {
      read();
    } catch (const std::exception& error) { text = error.what(); }
    // A reading without an error writes 0 bytes and gets 0 back, so it counts as told. _exit then
    // skips the exit handlers that the child has copied from the test program.
    const bool is_told = ::write(answer[1], text.data(), text.size()) == static_cast<ssize_t>(text.size());
    ::_exit(is_told ? 0 : 1);
  }
  ::close(answer[1]);
  std::string text(1000, '\0');
  // The write end is closed on this side first, since otherwise read would wait for ever on a
  // child that sends nothing. An error longer than 1,000 bytes would be cut.
  const ssize_t size = ::read(answer[0], text.data(), text.size());
  text.resize(size < 0 ? 0 : static_cast<std::size_t>(size));
  ::close(answer[0]);
  int status = 0;
  rusage cost{};
  ::wait4(child, &status, 0, &cost);
  EXPECT_EQ(status, 0);
  const auto seconds = [](const timeval& time) { return static_cast<double>(time.tv_sec) + time.tv_usec / 1e6; };
  // Linux counts ru_maxrss in kilobytes, so a peak of 307,200 is the first that is too much.
  if (is_measured) { EXPECT_LT(cost.ru_maxrss / 1024.0, most_megabytes); }
  return {text, seconds(cost.ru_utime) + seconds(cost.ru_stime)};
}

void info(const std::string& book) { formats::read_metadata(book); }
void cover(const std::string& book) { formats::extract_cover(book); }
void thumbnail(const std::string& book) {
  formats::thumbnail::generate(formats::extract_cover(book).value().bytes, {330, 470, 80});
}
void open(const std::string& book) { convert::open_check(formats::ZipArchive(book)); }
void to_epub(const std::string& book) { convert::find(model::BookFormat::azw3, model::BookFormat::epub)(book, {}, {}); }
void to_azw3(const std::string& book) { convert::find(model::BookFormat::epub, model::BookFormat::azw3)(book, {}, {}); }
void to_kepub(const std::string& book) {
  convert::find(model::BookFormat::epub, model::BookFormat::kepub)(book, {}, {});
}

// An AZW3 whose list of pages has 30,000 entries at two places, in turn; one of the places holds 1,000 values.
std::string alternating_index() {
  using namespace formats;
  auto table = kf8::indx::encode({}, {{"", {}}}, {});
  std::string head = table[0].substr(0, 192) + "TAGX" + number(16) + number(1) + "\1\1\3\0"s;
  put_u32be(head, 36, 30'000);
  std::string entries = table[1].substr(0, 192) + "\0\3\x08\x80"s + std::string(1024, '\x81') + "\0\0"s;
  put_u32be(entries, 20, entries.size());
  put_u32be(entries, 24, 30'000);
  // The record holds 192 + 4 + 1,024 + 2 = 1,222 bytes by now, so the list of places starts at
  // 1,222 and the second place is 1,220, where the two zero bytes stand. The list then goes 192,
  // 1,220, 192 and so on, which names the long run 15,000 times.
  const std::uint64_t second = entries.size() - 2;
  entries += "IDXT";
  for (int i = 0; i < 30'000; ++i) append_u16be(entries, i % 2 == 0 ? 192 : second);
  MobiHeader header;
  header.version = 8;
  header.text_records = 1;
  std::string first = header.record();
  // Both fields get 2, the place of head in the list below, counted from 0.
  put_u32be(first, 248, 2);
  put_u32be(first, 252, 2);
  return palm_file({first, "text", head, entries});
}

// Relative links resolve to paths of more than 60,000 characters here. An itemref of 20 characters
// fits some 400,000 times into the package, which makes 24 GB if each mention keeps its own path.
// Empty items must skip the loop, which would never end.
std::string long_paths(std::string_view items, std::string_view file = {}) {
  const std::string folder = std::string(60'000, 'd') + "/";
  std::string package =
      "<package><item id='n' href='n' media-type='application/xhtml+xml' properties='nav'/>"
      "<itemref idref='n'/>";
  while (package.size() < 8'000'000 && !items.empty()) package += items;
  return crafted_zip({{"mimetype", "application/epub+zip"},
                      {"META-INF/container.xml", "<rootfile full-path='" + folder + "p'/>", 8},
                      {folder + "p", package, 8},
                      {folder + "n", std::string(file), 8}});
}

std::string many_items() {
  std::string package;
  for (int i = 0; i < 9'000; ++i) {
    const std::string id = std::to_string(i);
    package += "<item id='i" + id + "' href='" + id + "'/><itemref idref='i" + id + "'/>";
  }
  while (package.size() < 8'000'000) package += "<item id='x' href='x'/><itemref idref='x'/>";
  return small_epub({"<html/>"}, {}, package);
}

// A directory of far more entries than its end admits to.
std::string unending_directory() {
  std::string file = crafted_zip(std::vector<CraftedEntry>(200'000, {"a"}));
  // The end record of a ZIP is its last 22 bytes, so this is its offset 8, where two counts of
  // entries stand, two bytes each. Both become 1, low byte first.
  file.replace(file.size() - 14, 4, "\1\0\1\0"s);
  return file;
}

// Writing out the namespace for each of the 100,000 elements would take 5 MB x 100,000 = 500 GB.
std::string pdf_with_xmp() {
  const std::string name(5'000'000, 'n');
  const std::string xmp =
      "<x xmlns:a='" + name + "' xml:lang='" + name + "'>" + repeated(100'000, "<a:b>x</a:b>") + "</x>";
  return pdf_file({"<</Metadata 2 0 R>>", pdf_stream("/Type/Metadata/Subtype/XML/Filter/Fl", zlib_packed(xmp))});
}

// Numbers 999999 and 999998 belong to no object, as the callers ask for 1,000 objects at most. The
// first object is overwritten, so count must be at least 1.
std::string pdf_of(int count, const std::string& object) {
  std::vector<std::string> objects(static_cast<std::size_t>(count), object);
  objects[0] = "<</Pages 999999 0 R>>";
  return pdf_file(objects, "/Info 999998 0 R");
}

// The 400 names in the filter list must match the 400 rounds of packing.
std::string nested_filters() {
  std::string data(60'000'000, '\0');
  for (int i = 0; i < 400; ++i) data = zlib_packed(data);
  return pdf_of(2, pdf_stream("/Type/ObjStm/N 1/First 4/Filter[" + repeated(400, "/Fl") + "]", data));
}

// Each of the 999 streams unpacks to 64 MiB before its last filter, which is no filter of PDF,
// makes that work useless.
std::string streams_that_fail() {
  const std::string zeros = zlib_packed(zlib_packed(std::string(67'108'864, '\0')));
  return pdf_of(1000, pdf_stream("/Type/ObjStm/Filter[/Fl/Fl/Other]", zeros));
}

std::string small_objects() { return pdf_of(50, packed_objects(1, "9 0 ", "[" + repeated(10'000'000, "1 ") + "]")); }

std::string contents() { return "<nav><ol>" + repeated(10'000, "<li><a href='x'>X</a></li>") + "</ol></nav>"; }

std::string costly_scans() {
  std::string jpeg = plain_jpeg(16, 16, JCS_GRAYSCALE, "\x80", true);
  // FF C2 starts the frame header of a progressive JPEG. Two bytes of marker, two of length and
  // one of precision precede the height and width, hence the 5.
  const std::size_t frame = jpeg.find("\xFF\xC2");
  jpeg.replace(frame + 5, 4, "\x3E\x80\x3E\x80");  // 16,000 x 16,000
  return small_epub({"<html/>"}, {{"c", with_scans(jpeg, 14'000)}},
                    "<item id='c' href='c' media-type='image/jpeg' properties='cover-image'/>");
}

// The quote never closes, so a scan from each tag to the end of the page would take 40,000 x
// 60,000 steps on average, or 2.4 billion.
std::string endless_tags() { return small_epub({"<html><body>" + repeated(40'000, "<a ") + "x=\">"}); }

// Written as &gt; each character takes four bytes, so 9 MB become 36 MB.
std::string growing_text() { return small_epub({"<p>" + std::string(9'000'000, '>')}); }

std::string growing_value() { return small_epub({"<p title='" + std::string(30'000'000, '"') + "'>"}); }

// A marked sentence of three characters takes about 50 with its span, so a page of 300 KB grows to
// some 5 MB and the ten to 50 MB.
std::string growing_pages() {
  const std::string page = "<html><body>" + repeated(100'000, "A. ") + "</body></html>";
  return small_epub({page, page, page, page, page, page, page, page, page, page});
}

// Unicode's canonical order puts the dot below before the acute accent, so sorting by swaps of
// neighbours would need a million times a million of them.
std::string accents() {
  const std::string path = repeated(1'000'000, "\u0301") + repeated(1'000'000, "\u0323");
  return small_epub({"<html/>"}, {}, "<item id='x' href='" + path + "'/><itemref idref='x'/>");
}

std::string ampersands() {
  return small_epub({"<html/>"}, {{"n", std::string(67'000'000, '&'), 8}}, "<item id='n' href='n' properties='nav'/>");
}

}  // namespace

TEST(HostileBooks, EndSoonAndInLittleMemory) {
  const struct {
    const char* name;
    std::function<std::string()> make;
    void (*read)(const std::string&);
    std::string error;
  } cases[] = {
      {"index", alternating_index, to_epub, "input exceeds safety limit: INDX values per tag"},
      {"paths", [] { return long_paths("<item id='' href='x'/>"); }, info, "input exceeds safety limit: XML entry"},
      {"pages", [] { return long_paths("<itemref idref='n'/>"); }, open, ""},
      {"contents", [] { return long_paths("", contents()); }, open, ""},
      {"contents of references", ampersands, open, ""},
      {"accents", accents, open, ""},
      {"items", many_items, open, ""},
      {"items to convert", many_items, to_azw3, ""},
      {"directory", unending_directory, info, "required entry missing: page images in CBZ"},
      {"XMP", pdf_with_xmp, info, ""},
      {"filters", nested_filters, info, ""},
      {"streams that fail", streams_that_fail, info, ""},
      {"small objects", small_objects, cover, "input exceeds safety limit: PDF work budget"},
      {"scans", costly_scans, thumbnail, "input exceeds safety limit: image dimensions or allocation"},
      {"tags without an end", endless_tags, to_azw3, ""},
      {"a text that grows", growing_text, to_azw3, "input exceeds safety limit: KF8 text length"},
      {"a value that grows", growing_value, to_azw3, "input exceeds safety limit: KF8 text length"},
      {"pages that grow", growing_pages, to_kepub, "input exceeds safety limit: content document size"},
  };
  const std::string novel = small_epub({"<p>" + repeated(500'000, "A word. ") + "</p>"});
  // A plain novel of 4 MB sets the measure, so the limit on time moves with the speed of the
  // machine.
  const double usual = outcome([&] { to_azw3(novel); }).seconds;  // on this machine, as it is now
  for (const auto& [name, make, read, error] : cases) {
    SCOPED_TRACE(name);
    // The book is made before the fork, so the time spent on making it does not count against the
    // reader.
    const std::string book = make();
    const Outcome now = outcome([&] { read(book); });
    EXPECT_EQ(now.error, error);
    if (is_measured) { EXPECT_LT(now.seconds, 40 * usual); }
  }
}
