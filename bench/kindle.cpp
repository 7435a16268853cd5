// What a Kindle over MTP is asked, counted in transactions: on a real one each takes milliseconds.
#include <cstdio>
#include <fstream>

#include "core/base/workers.h"
#include "core/features/devices/open_mtp.h"
#include "local/readers/readers.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/kindle/samples.h"
#include "tests/support/folder.h"
#include "tests/support/listing_cache.h"

// Counts the transactions of a simulated Kindle instead of taking time, with 1,000 and then 3,000
// books on it, so that any growth with the library shows. The device is plugged in once to set up
// its folder, filled with books while unplugged, and plugged in again. It is then opened twice
// with one listing cache, and two books are sent to it. The wanted numbers are only printed beside
// the counted ones: the exit status does not depend on them.
int main() {
  constexpr std::uint16_t get_object = 0x1009, get_partial_object = 0x101B;
  for (const int books : {1'000, 3'000}) {
    const support::Folder folder;
    local::Readers readers;
    const local::ReaderKind kind = local::reader_kind("kindle-mtp");
    // Has to come before the loop below, since an ofstream creates no folders and would write
    // nothing without main/documents.
    readers.unplug(readers.plug(kind, folder.path));  // fills it
    for (int i = 0; i < books; ++i)
      std::ofstream(folder / "main/documents" / (std::to_string(i) + ".azw3")) << kindle_test::azw3(std::to_string(i));
    const std::string key = readers.plug(kind, folder.path);
    const auto responder = readers.responder(key);

    core::SystemClock clock;
    core::Workers workers;
    // Shared by both openings below; with a cache for each, the second listing would have nothing
    // to build on.
    support::MemoryListingCache listings;
    const auto open = [&] {
      return features::open_mtp(
          readers, readers.mtp_opening(key, {.workers = workers, .clock = clock, .listing_cache = &listings}), {});
    };
    // Fills `listings`. The reads it needs are left out of the count, which starts after it.
    open()->list_books({}, {}, {});
    // Content can be fetched whole or in parts, so both operations count as reads.
    const auto reads = [&] { return responder->operations(get_object) + responder->operations(get_partial_object); };
    const std::size_t reads_before = reads();
    const auto kindle = open();
    const std::size_t listed = kindle->list_books({}, {}, {}).size();
    std::printf("second listing of %zu books: %zu read (wanted: none)\n", listed, reads() - reads_before);

    for (const char* title : {"the first book", "one more book"}) {
      const std::size_t before = responder->operations();
      kindle->send_book({.format = model::BookFormat::azw3,
                         .metadata = {title},
                         .source = devices::bytes_source(kindle_test::azw3(title)),
                         .blake3 = core::blake3(title),
                         .cover = plain_png(60, 90, 0, "x")},
                        {}, {});
      std::printf("  %s with its cover: %zu transactions (wanted: under 100, for any number of books)\n", title,
                  responder->operations() - before);
    }
  }
}
