// The digest that names a book file, beside that of the same bytes in memory.
#include "bench/bench.h"
#include "core/base/files.h"
#include "tests/support/folder.h"

int main() {
  const support::Folder folder;
  const std::filesystem::path path = folder / "book";
  const std::string bytes = core::random_bytes(200 << 20);
  core::write_file(path, bytes);

  const auto ours = [&] { bench::keep(core::hash_file(path, {})); };
  const auto baseline = [&] { bench::keep(core::blake3(bytes)); };
  bench::report("BLAKE3 of a file of 200 MB", ours, baseline, 1.5);
}
