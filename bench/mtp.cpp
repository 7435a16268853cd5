// Sending a large book over MTP, to a device that writes what it gets to a file.
#include <fstream>

#include "bench/bench.h"
#include "core/base/workers.h"
#include "core/devices/mtp_reader.h"
#include "tests/core/mtp/device.h"
#include "tests/support/folder.h"

namespace {

constexpr std::size_t mebibyte = 1 << 20;

}  // namespace

int main() {
  const support::Folder folder;
  const auto book = folder / "book";
  std::ofstream kept;
  mtp_test::Device device;
  device.on_bytes = [&](std::string_view bytes) { kept << bytes; };
  device.most_kept = 4096;
  const auto keep_anew = [&] {
    std::filesystem::remove(folder / "kept");  // a file that is truncated instead is flushed when it is closed
    kept = std::ofstream(folder / "kept");
  };
  const auto write_book = [&](std::size_t mebibytes) {
    std::ofstream file(book);
    while (mebibytes-- > 0) file << core::random_bytes(mebibyte);
  };

  core::Workers workers;
  const auto reader =
      devices::open_generic_mtp(std::make_unique<mtp::Client>(device.plug(), 1, 1, device.clock, core::Stop{}),
                                {.context = {.workers = workers, .clock = device.clock}}, {});
  int sent = 0;  // each under a name of its own, or the reader would look whether it has the book already
  const auto send = [&] {
    keep_anew();
    reader->send_book({.format = model::BookFormat::pdf,
                       .metadata = {.title = std::to_string(++sent)},
                       .source = devices::file_source(book)},
                      {}, {});
  };
  write_book(20);
  bench::best(send);
  write_book(200);
  const long before = bench::peak_kib();
  const double ours = bench::best(send);
  const long grown = bench::peak_kib() - before;
  const double plain = bench::best([&] {
    keep_anew();
    const auto link = device.plug();
    const auto source = devices::file_source(book);
    for (std::string_view chunk; !(chunk = source->read({})).empty();) link->write(chunk, {});
  });
  bench::report("send 200 MB over MTP", ours, plain, 1.5);
  std::printf("memory beyond that for 20 MB: %ld KiB\n", grown);
}
