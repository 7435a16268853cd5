// The digest that names a book file, beside only reading the file.
#include <fstream>

#include "bench/bench.h"
#include "core/base/files.h"
#include "tests/support/folder.h"

int main() {
  const support::Folder folder;
  const std::filesystem::path path = folder / "book";
  core::write_file(path, core::random_bytes(200 << 20));

  const auto ours = [&] { bench::keep(core::hash_file(path, {})); };
  const auto baseline = [&] {
    std::ifstream file(path, std::ios::binary);
    std::string buffer(64 << 10, '\0');
    while (file.read(buffer.data(), static_cast<std::streamsize>(buffer.size()))) bench::keep(buffer);
  };
  bench::report("BLAKE3 of a file of 200 MB", ours, baseline, 3);
}
