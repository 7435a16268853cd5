// A Kindle, as a disk and over MTP. It shares no code with the driver, so that the two cannot be wrong together.
#include <bit>

#include "core/base/files.h"
#include "core/convert/azw3.h"
#include "core/formats/mobi_write.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

namespace fs = std::filesystem;
namespace mobi = formats::mobi;

// The typed values of which sidecars are made.
std::string big(std::uint64_t number, std::size_t width) {
  // Fills the width from its last byte backwards, so big(300, 2) gives 01 2C. Higher bytes that do
  // not fit are dropped.
  std::string bytes(width, '\0');
  for (; width > 0; number >>= 8) bytes[--width] = static_cast<char>(number);
  return bytes;
}
// A zero byte, the length in two bytes, then the text: "lpr" becomes 00 00 03 6C 70 72. The length
// counts bytes, not letters, and must stay below 65536.
std::string utf(const std::string& text) { return big(0, 1) + big(text.size(), 2) + text; }
std::string long_value(std::uint64_t number) { return '\2' + big(number, 8); }
std::string text_value(const std::string& text) { return '\3' + utf(text); }
std::string double_value(double number) { return '\4' + big(std::bit_cast<std::uint64_t>(number), 8); }
// Nothing counts the values; the byte FF after them marks the end.
std::string object(const std::string& name, const std::string& values) { return '\xFE' + utf(name) + values + '\xFF'; }

std::string sidecar(std::initializer_list<std::string> objects) {
  // The number of objects is itself a typed value: the type byte 1, then four bytes. It comes from
  // the list, so it cannot drift from what follows.
  std::string bytes = big(0x1AB126, 8) + long_value(1) + '\1' + big(objects.size(), 4);
  for (const std::string& one : objects) bytes += one;
  return bytes;
}

std::string clipping(const std::string& what, const std::string& when, const std::string& text) {
  // Each entry starts with a byte order mark of its own, not just the first in the file, and ends
  // with a line of ten equals signs.
  return "\uFEFFThe Lamplighter's Almanac (Perpetua Voss)\r\n- Your " + what + " | Added on " + when + "\r\n\r\n" +
         text + "\r\n==========\r\n";
}

// A Kindle asks the store about each cover that is new to it, once, and drops those of books that were not bought.
constexpr const char* asked_folder = "asked-about";

void drop_new_thumbnails(const fs::path& folder) {
  std::error_code missing;
  // create_directories tells whether it made the folder, which then serves as the mark that this
  // cover was asked about. A new cover is thus removed at the first eject, and one put back under
  // the same name stays from then on. With the error code, a missing thumbnails folder means an
  // empty loop, not an exception.
  for (const fs::directory_entry& thumbnail : fs::directory_iterator(folder / "main/system/thumbnails", missing))
    if (fs::create_directories(folder / asked_folder / thumbnail.path().filename())) fs::remove(thumbnail, missing);
}

void fill_kindle(const fs::path& folder) {
  const auto put = [&](const std::string& path, std::string_view bytes) {
    fs::create_directories((folder / "main" / path).parent_path());
    core::write_file(folder / "main" / path, bytes);
  };
  // Gives the length of its text.
  const auto buy = [&](const std::string& title, const char* author, const std::string& asin) {
    // The ASIN and the type written into the book are the ones that name its thumbnail below, and
    // the collection refers to the book by both.
    const std::string book = mobi::rewrite_exth(convert::to_azw3(sample::book(title, author), [](float) {}, {}).bytes,
                                                {{mobi::exth::asin, asin}, {mobi::exth::content_type, "EBOK"}});
    const std::string thumbnail = "thumbnail_" + asin + "_EBOK_portrait.jpg";
    put("documents/" + title + ".azw3", book);
    put("system/thumbnails/" + thumbnail, mobi::extract_cover(book).value().bytes);
    fs::create_directories(folder / "main/documents" / (title + ".sdr"));
    // Marks the cover as asked about already, so that drop_new_thumbnails keeps it: these books
    // count as bought.
    fs::create_directories(folder / asked_folder / thumbnail);
    // The length belongs to the finished file, so the positions in the sidecars fit the text that
    // is really there.
    return mobi::text_lengths(book).kf8.value();
  };

  const std::uint32_t length = buy("The Lamplighter's Almanac", "Perpetua Voss", "B0QVL00001");
  buy("Nine Ferries North", "Anselm Okoro", "B0QVL00002");
  const std::vector<sample::Chapter> almanac = sample::chapters_of("The Lamplighter's Almanac");
  // Taken from the sample's own chapters, so that the clippings quote words that are in the book.
  const std::string lamps = almanac[0].paragraphs[0], dark = almanac[1].paragraphs[1];

  // Milliseconds since 1970: 1773522311 seconds is 21:05:11 UTC on that day.
  constexpr std::uint64_t last_read = 1'773'522'311'000;  // 14 March 2026, in the evening
  // A position travels as text, not as a number: a length of 1001 gives "500".
  const std::string halfway = text_value(std::to_string(length / 2)) + long_value(last_read);
  const std::string sidecars = "documents/The Lamplighter's Almanac.sdr/The Lamplighter's Almanac";
  // "lpr" and "fpr" hold the same place and time, but the first has two more bytes ahead of them.
  // "erl" is the last position, one below the length.
  put(sidecars + ".azw3r", sidecar({object("lpr", "\7\2" + halfway), object("fpr", halfway),
                                    object("erl", text_value(std::to_string(length - 1)))}));
  put(sidecars + ".azw3f", sidecar({object("timer.model", long_value(0) + long_value(840'000) + double_value(0.5))}));

  put("documents/My Clippings.txt",
      clipping("Highlight on page 1 | Location 3-4", "Thursday, March 12, 2026 10:10:04 PM", lamps) +
          clipping("Highlight on page 2 | Location 8-9", "Saturday, March 14, 2026 8:41:37 PM", dark) +
          clipping("Note on page 2 | Location 9", "Saturday, March 14, 2026 8:42:10 PM", "True of most work."));
  // The item is "#", the ASIN and "^EBOK", and must change along with what buy was given.
  // lastAccess repeats last_read.
  put("system/collections.json", R"({"Bedside@en-US":{"items":["#B0QVL00001^EBOK"],"lastAccess":1773522311000}})");
}

}  // namespace

ReaderKind kindle_reader() {
  return {.usb = {.vendor_id = 0x1949,
                  .product_id = 0x0004,
                  .release = 0x0100,
                  .manufacturer = "Amazon",
                  .product = "Amazon Kindle",
                  .serial = "G090G1",  // a Paperwhite 3
                  .interfaces = {disk_interface}},
          .scsi_vendor = "Kindle",
          .scsi_model = "Internal Storage",
          .volumes = {{"main", "Kindle"}},
          .fill = fill_kindle,
          .after_eject = drop_new_thumbnails};
}

// Shares its contents and its habit with the disk Kindle. It lists no volumes, so the end of an
// MTP session takes the place of the eject.
ReaderKind kindle_mtp_reader() {
  return {.usb = {.vendor_id = 0x1949,
                  .product_id = 0x9981,
                  .release = 0x0223,
                  .manufacturer = "Amazon",
                  .product = "Kindle Scribe",
                  .serial = "G09227",
                  .interfaces = {mtp_interface}},
          .mtp_extensions = "microsoft.com: 1.0;",
          .fill = fill_kindle,
          .after_eject = drop_new_thumbnails};
}

}  // namespace local
