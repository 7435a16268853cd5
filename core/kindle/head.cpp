/*
 * Reads the start of a book in growing pieces, as each piece tells how far the next must reach.
 * The second function only binds a file on the reader to the first, which does the work through
 * `read`.
 */
#include "core/kindle/head.h"

#include <algorithm>

#include "core/formats/bytes.h"

namespace kindle {

std::optional<std::string> read_mobi_head(std::uint64_t size, const formats::mobi::ReadPiece& read) {
  constexpr std::uint64_t first_piece = 64 << 10, longest = 1 << 20, record_list = 78;
  if (size < record_list) return {};
  std::string head = read(0, std::min(size, first_piece));
  // With 10000 records the list ends at 78 + 80000 = 80078, past the first 65536 bytes, so the
  // first pass reads on to there. The second finds where record 1 begins, say at 90000, which is
  // the end of record 0, and reads up to it. The third finds all of it held and stops.
  for (int more = 0; more < 3; ++more) {  // for the header, the list of records, and record 0
    const formats::ByteView held(head);
    std::uint64_t wanted = record_list;
    if (held.size() >= record_list) {
      if (!held.has(60, "BOOKMOBI") && !held.has(60, "TEXtREAd")) return {};
      const std::uint64_t records = *held.u16be(76);
      wanted += 8 * records;
      if (records >= 2 && held.size() >= wanted) wanted = std::max<std::uint64_t>(wanted, *held.u32be(record_list + 8));
    }
    // An offset beyond the end of the file is cut to its size; the limit below is tested before
    // the read, so a wild offset costs no transfer.
    wanted = std::min(wanted, size);
    if (wanted <= head.size()) break;
    if (wanted > longest) return {};
    head += read(head.size(), wanted - head.size());
  }
  return head;
}

std::optional<std::string> read_mobi_head(devices::ReaderFiles& storage, std::string_view path, std::uint64_t size,
                                          const core::Stop& stop) {
  return read_mobi_head(
      size, [&](std::uint32_t offset, std::uint32_t at_most) { return storage.read(path, offset, at_most, stop); });
}

}  // namespace kindle
