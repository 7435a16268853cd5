// Reading and converting large books and many small ones, beside the plain work that no way spares.
#include <chrono>
#include <random>
#include <thread>

#include "bench/bench.h"
#include "core/base/files.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "core/formats/palmdoc.h"
#include "core/formats/zip_writer.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/folder.h"

using model::BookFormat;

namespace {

// Default-seeded, so the books are the same on each start. `page` and `picture_book` draw from it
// in turn: another order of calls gives other books.
std::mt19937 random_number;

// A page of made-up words.
std::string page(std::size_t size) {
  std::string text = "<html><head><title>Sea</title></head><body><p>";
  // `size` is a lower bound: the word under way is finished, and the closing tags come on top.
  while (text.size() < size) {
    // A word has 2 to 8 letters. The index adds 0 to 3 and 0 to 8, so it is at most 11, the last
    // of the 12 letters. Middle sums come up more often than 0 or 11, which makes the letters
    // uneven, as in real text, and gives the compressors something to find.
    for (unsigned letters = 2 + random_number() % 7; letters > 0; --letters)
      text += "etaoinshrdlu"[random_number() % 4 + random_number() % 9];
    // Of 100 values 6 end a sentence, 8 set a comma, 1 starts a paragraph and 85 leave a plain
    // space.
    const unsigned end = random_number() % 100;
    text += end < 6 ? ". " : end < 14 ? ", " : end == 99 ? ".</p>\n<p>" : " ";
  }
  return text + "</p></body></html>";
}

// 100 pages with 20 pictures of 50 KB each.
std::string picture_book() {
  // Encoded once and copied for each file, since the encoding isn't what is measured.
  const std::string picture = plain_jpeg(600, 800, JCS_RGB, "\x20\x60\xA0", false);
  std::vector<std::string> pages(100, "<html><body>");
  std::vector<CraftedEntry> files;
  std::string items;
  for (int i = 0; i < 2000; ++i) {
    // Random bytes behind the JPEG bring each file to 50,000 bytes. They make the files differ and
    // hardly compress.
    std::string bytes = picture;
    while (bytes.size() < 50'000) bytes += static_cast<char>(random_number());
    const std::string name = std::to_string(i) + ".jpg";
    files.push_back({name, std::move(bytes)});
    items += "<item id='" + name + "' href='" + name + "' media-type='image/jpeg'/>";
    // Twenty pictures to a page: 0 to 19 go to page 0, and 1999 goes to page 99.
    pages[i / 20] += "<p>A picture. <img src='" + name + "'/></p>";
  }
  for (auto& page : pages) page += "</body></html>";
  return small_epub(pages, std::move(files), items);
}

// `wanted` is the ratio for KEPUB; AZW3 has a fixed 3. An `azw3_baseline` of 0 means that there is
// no plain work to set beside it, and then the limit is 5000 ms.
void report_conversions(const char* to_kepub, const char* to_azw3, const std::string& epub, double kepub_baseline,
                        double azw3_baseline, double wanted) {
  const auto time = [&](BookFormat::Kind to) {
    return bench::best([&] { bench::keep(convert::find(BookFormat::epub, to)(epub, {}, {})); });
  };
  bench::report(to_kepub, time(BookFormat::kepub), kepub_baseline, wanted);
  if (azw3_baseline > 0)
    bench::report(to_azw3, time(BookFormat::azw3), azw3_baseline, 3);
  else
    bench::report(to_azw3, time(BookFormat::azw3), 5000);
}

// How long a conversion goes on after it was told to stop, at worst of 20 moments.
void report_stops(const char* what, const std::string& book, BookFormat::Kind from, BookFormat::Kind to) {
  using Clock = std::chrono::steady_clock;
  const auto convert = convert::find(from, to);
  // A whole run comes first, in wall time. It spreads the stops over the conversion: from its very
  // start, for i = 0, to 95% of it, for i = 19.
  const auto start = Clock::now();
  convert(book, {}, {});
  const auto whole = Clock::now() - start;
  double worst = 0;
  for (int i = 0; i < 20; ++i) {
    std::stop_source stop;
    Clock::time_point stopped;
    // Declared after `stop` and `stopped`, so it is joined before they go. It notes the moment
    // before it asks for the stop: whoever sees the request then finds the moment already written.
    const std::jthread other([&] {
      std::this_thread::sleep_for(whole * i / 20);
      stopped = Clock::now();
      stop.request_stop();
    });
    // A conversion that is done before the stop reaches it throws nothing and leaves `worst` as it
    // is.
    try {
      convert(book, {}, stop.get_token());
    } catch (const core::Cancelled&) {
      worst = std::max(worst, std::chrono::duration<double, std::milli>(Clock::now() - stopped).count());
    }
  }
  bench::report(what, worst, 100);
}

}  // namespace

int main() {
  std::vector<std::string> pages(20);
  // 20 chapters of 250 KB make the 5 MB of the novel.
  for (auto& text : pages) text = page(250'000);
  const std::string novel = small_epub(pages);

  const std::string pictures = picture_book();

  // The 4 are milliseconds, not a ratio. Going through all 100 MB of pictures would hardly fit
  // into them.
  bench::report("metadata of a 100 MB EPUB", bench::best([&] { bench::keep(formats::read_metadata(pictures)); }), 4);

  MobiHeader mobi;
  mobi.exth = {{100, "Ann Lee"}, {503, "Sea"}};
  const std::string small[] = {small_epub({page(30'000)}), palm_file({mobi.record(), page(30'000)}),
                               pdf_file({"<<>>", pdf_stream("", page(30'000))}, "/Info<</Title(Sea)>>"),
                               crafted_zip({{"1.jpg", page(30'000)}})};
  const support::Folder folder;
  const auto each = [&](auto use) {
    for (int i = 0; i < 1000; ++i) use(folder / std::to_string(i));
  };
  int next = 0;
  // The four small books take turns, so there are 250 files of each. Their names are bare numbers,
  // so the format has to be told from the bytes.
  each([&](const auto& file) { core::write_file(file, small[next++ % std::size(small)]); });
  // The same files with the same limit of 1 MiB, but without parsing: a ratio of 5 leaves four
  // times the reading for the metadata.
  const double reading = bench::best([&] { each([](const auto& file) { core::read_file(file, 1 << 20); }); });
  const double metadata = bench::best(
      [&] { each([](const auto& file) { bench::keep(formats::read_metadata(core::read_file(file, 1 << 20))); }); });
  bench::report("metadata of 1000 small books", metadata, reading, 5);

  const std::string kepub = convert::find(BookFormat::epub, BookFormat::kepub)(novel, {}, {}).bytes;
  // Unpacks and packs again each entry of a finished KEPUB. This is the baseline of the conversion
  // to it.
  const double packing = bench::best([&] {
    const formats::ZipArchive archive(kepub);
    for (std::size_t i = 0; i < archive.entries().size(); ++i)
      bench::keep(formats::pack(archive.read(i, {"entry", 1 << 30}), {}));
  });
  std::string text;
  for (const auto& part : pages) text += part;
  const double compressing = bench::best([&] {
    // Pieces of 4096 bytes are compressed each by itself; `substr` cuts the last one short where
    // the text ends.
    for (std::size_t at = 0; at < text.size(); at += 4096)
      bench::keep(formats::palmdoc::compress(std::string_view(text).substr(at, 4096)));
  });
  report_conversions("a 5 MB novel as KEPUB", "the same as AZW3", novel, packing, compressing, 2);
  // For pictures one copy of the book is the whole baseline, so KEPUB has no room to compress them
  // again. The 0 gives AZW3 its limit in milliseconds.
  const double copying = bench::best([&] { bench::keep(std::string(pictures)); });
  report_conversions("100 MB of pictures as KEPUB", "the same as AZW3", pictures, copying, 0, 1.5);

  // Made only to be converted back below; its own time isn't taken.
  const std::string azw3 = convert::find(BookFormat::epub, BookFormat::azw3)(pictures, {}, {}).bytes;
  report_stops("stopping: the novel as KEPUB", novel, BookFormat::epub, BookFormat::kepub);
  report_stops("stopping: the novel as AZW3", novel, BookFormat::epub, BookFormat::azw3);
  report_stops("stopping: the pictures as AZW3", pictures, BookFormat::epub, BookFormat::azw3);
  report_stops("stopping: the pictures from AZW3", azw3, BookFormat::azw3, BookFormat::epub);
}
