// Reading and converting large books and many small ones, beside the plain work that no way spares.
#include <random>

#include "bench/bench.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "core/formats/palmdoc.h"
#include "core/formats/zip_writer.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/core/formats/pdf_maker.h"

using model::BookFormat;

namespace {

std::mt19937 random_number;

// A page of made-up words.
std::string page(std::size_t size) {
  constexpr const char* ends[] = {" ", " ", " ", " ", " ", " ", ", ", ". ", ".</p>\n<p>"};
  std::string text = "<html><head><title>Sea</title></head><body><p>";
  while (text.size() < size) {
    for (unsigned letters = 2 + random_number() % 7; letters > 0; --letters)
      text += "etaoinshrdlu"[random_number() % 4 + random_number() % 9];
    text += ends[random_number() % std::size(ends)];
  }
  return text + "</p></body></html>";
}

// 100 pages with 20 pictures of 50 KB each.
std::string picture_book() {
  const std::string picture = plain_jpeg(600, 800, JCS_RGB, "\x20\x60\xA0", false);
  std::vector<std::string> pages(100, "<html><body>");
  std::vector<CraftedEntry> files;
  std::string items;
  for (int i = 0; i < 2000; ++i) {
    std::string bytes = picture;
    while (bytes.size() < 50'000) bytes += static_cast<char>(random_number());
    const std::string name = std::to_string(i) + ".jpg";
    files.push_back({name, std::move(bytes)});
    items += "<item id='" + name + "' href='" + name + "' media-type='image/jpeg'/>";
    pages[i / 20] += "<p>A picture. <img src='" + name + "'/></p>";
  }
  for (auto& page : pages) page += "</body></html>";
  return small_epub(pages, std::move(files), items);
}

void report_conversions(const char* to_kepub, const char* to_azw3, const std::string& epub, double kepub_baseline,
                        double azw3_baseline, double wanted) {
  const auto time = [&](BookFormat::Kind to) {
    return bench::best([&] { bench::keep(convert::find(BookFormat::epub, to)(epub, {}, {})); });
  };
  bench::report(to_kepub, time(BookFormat::kepub), kepub_baseline, wanted);
  if (azw3_baseline > 0)
    bench::report(to_azw3, time(BookFormat::azw3), azw3_baseline, 1.5);
  else
    bench::report(to_azw3, time(BookFormat::azw3), 5000);
}

}  // namespace

int main() {
  std::vector<std::string> pages(20);
  for (auto& text : pages) text = page(250'000);
  const std::string novel = small_epub(pages);

  const std::string pictures = picture_book();

  const double directory = bench::best([&] { bench::keep(formats::ZipArchive(pictures).entries().size()); });
  bench::report("metadata of a 100 MB EPUB", bench::best([&] { bench::keep(formats::read_metadata(pictures)); }),
                directory, 2);

  MobiHeader mobi;
  mobi.exth = {{100, "Ann Lee"}, {503, "Sea"}};
  const std::string small[] = {small_epub({page(30'000)}), palm_file({mobi.record(), page(30'000)}),
                               pdf_file({"<<>>", pdf_stream("", page(30'000))}, "/Info<</Title(Sea)>>"),
                               crafted_zip({{"1.jpg", page(30'000)}})};
  const double reading = bench::best([&] {
    for (int i = 0; i < 1000; ++i) bench::keep(std::string(small[i % std::size(small)]));
  });
  const double metadata = bench::best([&] {
    for (int i = 0; i < 1000; ++i) bench::keep(formats::read_metadata(small[i % std::size(small)]));
  });
  bench::report("metadata of 1000 small books", metadata, reading, 5);

  const double packing = bench::best([&] {
    const formats::ZipArchive archive(novel);
    for (std::size_t i = 0; i < archive.entries().size(); ++i)
      bench::keep(formats::pack(archive.read(i, {"entry", 1 << 30}), {}));
  });
  std::string text;
  for (const auto& part : pages) text += part;
  const double compressing = bench::best([&] {
    for (std::size_t at = 0; at < text.size(); at += 4096)
      bench::keep(formats::palmdoc::compress(std::string_view(text).substr(at, 4096)));
  });
  report_conversions("a 5 MB novel as KEPUB", "the same as AZW3", novel, packing, compressing, 2);
  const double copying = bench::best([&] { bench::keep(std::string(pictures)); });
  report_conversions("100 MB of pictures as KEPUB", "the same as AZW3", pictures, copying, 0, 1.5);
}
