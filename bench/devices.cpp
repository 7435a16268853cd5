// Listing and placing on a reader that mounts as a disk.
#include <fcntl.h>
#include <unistd.h>

#include <fstream>

#include "bench/bench.h"
#include "core/base/workers.h"
#include "core/devices/volume/generic.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/folder.h"
#include "tests/support/listing_cache.h"

namespace {

// Times two jobs on a folder that plays the part of a mounted reader: placing a book of 200 MiB,
// beside a plain copy with regular syncs, and listing 1,000 PDF files a second time, beside a
// first listing. The listing cache is shared by all listings, so emptying it is what makes one a
// first listing. A hook on the file steps counts how many PDFs are opened, and the growth of peak
// memory is printed too.
constexpr std::size_t mebibyte = 1 << 20;

void plain_copy(const std::filesystem::path& from, const std::filesystem::path& to) {
  // O_EXCL makes the open fail if the target exists, so the caller removes the copy after each
  // run.
  const int in = ::open(from.c_str(), O_RDONLY), out = ::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
  std::string buffer(mebibyte, '\0');
  for (ssize_t count, chunks = 1; (count = ::read(in, buffer.data(), buffer.size())) > 0; ++chunks) {
    bench::keep(::write(out, buffer.data(), count));
    // Chunks count from 1, so with full reads a sync follows every 8 MiB.
    if (chunks % 8 == 0) ::fsync(out);
  }
  ::fsync(out);
  ::close(out);
  ::close(in);
}

}  // namespace

int main() {
  const support::Folder volume, computer;
  const core::SystemClock clock;
  support::MemoryListingCache listings;
  int opened = 0;
  core::Workers workers;
  const auto reader =
      devices::open_generic({.volumes = {{.node = "sdb1", .mount_path = volume.path}},
                             .profile = {.id = "bench", .path_budget = 240},
                             .context = {.workers = workers, .clock = clock, .listing_cache = &listings},
                             .on_file_step =
                                 [&](devices::FileStep step, std::string_view path) {
                                   opened += step == devices::FileStep::open && path.ends_with(".pdf");
                                   return 0;
                                 }},
                            {});

  {
    std::ofstream book(computer / "book");
    for (int chunk = 0; chunk < 200; ++chunk) book << core::random_bytes(mebibyte);
  }
  // The peak can only rise, so it is read around a single placing, before the plain copies and the
  // listings can raise it.
  const long before = bench::peak_kib();
  const auto placing = [&] {
    const model::SentBook sent = reader->send_book(
        {.format = model::BookFormat::epub, .metadata = {"Large"}, .source = devices::file_source(computer / "book")},
        {}, {});
    std::filesystem::remove(volume / sent.path);
  };
  placing();
  const long grown = bench::peak_kib() - before;
  const auto copying = [&] {
    plain_copy(computer / "book", volume / "copy");
    std::filesystem::remove(volume / "copy");
  };
  bench::report("Placing a book of 200 MB", placing, copying, 1.5, bench::passed);
  std::printf("%-40s %10ld KiB\n", "  memory grew by", grown);

  // One random page serves all the files; they differ in name and title only.
  const std::string page = pdf_stream("", core::random_bytes(200'000));
  for (int book = 0; book < 1'000; ++book) {
    const std::string name = std::to_string(book);
    std::ofstream(volume / (name + ".pdf"))
        << pdf_file({"<</Type/Catalog>>", page}, "/Info<</Title(Book " + name + ")>>");
  }
  const auto list = [&] { bench::keep(reader->list_books({}, {}, {})); };
  // Each run empties the cache and fills it again, and the last one leaves it full for the second
  // listing.
  const double first = bench::best([&] { listings.entries.clear(), list(); });
  // Forgets the opens of the first listings, so that the count printed is that of the second ones.
  opened = 0;
  bench::report("Second listing of 1,000 books", bench::best(list), first, 1);
  std::printf("%-40s %10d     (wanted: none)\n", "  book files opened", opened);
}
