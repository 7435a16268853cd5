/*
 * Reads ZIP archives that lie in memory as a whole. The constructor finds the central directory
 * from the end of the file, reads its records into `entries_`, drops a folder that wraps the whole
 * book, and only then indexes the names, because dropping the folder changes them. `read` works by
 * index: it locates the packed bytes through the entry's own header, checks the declared size
 * against a budget before reserving memory, unpacks, and compares the checksum. Names are views
 * into the file or into `decoded_names_`, so the file's bytes must outlive the archive.
 */
#include "core/formats/zip.h"

#include <libdeflate.h>

#include <algorithm>
#include <cstdio>
#include <memory>

#include "core/base/text.h"
#include "core/formats/sniff.h"
#include "core/formats/text.h"
#include "core/formats/xml.h"

namespace formats {
namespace {

// A UTF-8 entry within this limit is also short enough for `xml::mend_references` to work on.
constexpr Limit xml_entry{"XML entry", 8'388'608};

constexpr std::string_view end_mark = "PK\5\6", end64_mark = "PK\6\6", locator64_mark = "PK\6\7";
constexpr std::string_view entry_mark = "PK\1\2", header_mark = "PK\3\4";
constexpr std::uint64_t end_size = 22, locator64_size = 20, entry_size = 46, header_size = 30;
constexpr std::uint32_t in_extra_field = 0xFFFFFFFF;  // the number stands in the ZIP64 field
constexpr std::uint64_t most_deflate_can_shrink = 1032;

FormatError damaged(std::string_view what) { return FormatError::not_container(what); }

std::string escaped(char32_t c) {
  switch (c) {
    case '"': return "\\\"";
    case '\\': return "\\\\";
    case '\t': return "\\t";
    case '\n': return "\\n";
    case '\r': return "\\r";
    case 0: return "\\0";
  }
  std::string text;
  if (c >= 0x20 && (c < 0x7F || c >= 0xA0)) {
    core::append(text, c);
  } else {
    char digits[12];
    text.assign(digits, std::snprintf(digits, sizeof digits, "\\u{%x}", static_cast<unsigned>(c)));
  }
  return text;
}

// A name as an error shows it: its first 80 characters.
std::string quoted(std::string_view name) {
  std::string text = "\"";
  const std::string_view shown = core::cut(name, 80);
  for (std::size_t at = 0; at < shown.size();) text += escaped(core::next_character(shown, at));
  return text + '"';
}

}  // namespace

// The end record is searched from the end, since a comment may follow it.
ZipArchive::Directory ZipArchive::find_directory() const {
  // The record is followed by a comment of at most 0xFFFF bytes, so it cannot start earlier than
  // this.
  const std::uint64_t first = file_.size() < end_size + 0xFFFF ? 0 : file_.size() - end_size - 0xFFFF;
  const std::string_view tail = file_.from(first).text();
  // The mark can also occur by chance, for example in the comment, so the search goes on backwards
  // until a place leads to a directory. At 0 it must stop: `at` - 1 would wrap around and find the
  // same place again.
  for (std::size_t at = tail.rfind(end_mark); at != tail.npos; at = at == 0 ? tail.npos : tail.rfind(end_mark, at - 1))
    if (const auto directory = directory_at(first + at)) return *directory;
  throw damaged("no end of the central directory");
}

std::optional<ZipArchive::Directory> ZipArchive::directory_at(std::uint64_t at) const {
  // With the whole record present, the numbers below can be read without further tests.
  if (file_.size() - at < end_size) return {};
  std::uint64_t count = *file_.u16le(at + 10), size = *file_.u32le(at + 12), start = *file_.u32le(at + 16);
  if (count == 0xFFFF || size == in_extra_field || start == in_extra_field) {
    // ZIP64: a locator stands right before this record and tells where the record with the larger numbers is.
    if (at >= locator64_size && file_.has(at - locator64_size, locator64_mark)) {
      const auto record = file_.u64le(at - locator64_size + 8);
      // The last number needed stands at 48, so if it can be read, those at 32 and 40 can too.
      if (!record || !file_.has(*record, end64_mark) || !file_.u64le(*record + 48)) return {};
      // The directory is now expected to end at the ZIP64 record, so the comparison below must
      // start from there.
      at = *record;
      count = *file_.u64le(at + 32);
      size = *file_.u64le(at + 40);
      start = *file_.u64le(at + 48);
    }
  }
  // An empty archive has no entry whose mark could confirm the place.
  if (count == 0) return Directory{};
  // Trusts the distance to the end record before the declared start, as bytes may have been put in
  // front of the archive. With the record at 1100, a size of 100 and a declared start of 900, the
  // directory is at 1000 and the shift is 100.
  if (size <= at && file_.has(at - size, entry_mark)) return Directory{at - size, count, at - size - start};
  if (file_.has(start, entry_mark)) return Directory{start, count, 0};
  return {};
}

ZipArchive::ZipArchive(ByteView file) : file_(file) {
  input_file.check(file.size());
  const Directory directory = find_directory();
  // The count is only what the file declares, so it is checked before memory is reserved for it.
  entry_count.check(directory.count);
  entries_.reserve(directory.count);
  names_.reserve(directory.count);
  std::uint64_t at = directory.start;
  // `read_entry` moves `at` on to the next record.
  for (std::uint64_t i = 0; i < directory.count; ++i) read_entry(at, directory.shift);
  leave_folder();
  for (std::size_t i = 0; i < entries_.size(); ++i) names_.add(entries_[i].name, i);
}

// Somebody may have unpacked a book, and packed it again with the folder in which it then lay.
void ZipArchive::leave_folder() {
  static constexpr std::string_view container = "META-INF/container.xml";
  const auto found = std::ranges::find_if(entries_, [](const auto& entry) { return entry.name.ends_with(container); });
  if (found == entries_.end()) return;
  // "Book/META-INF/container.xml" gives "Book/"; with the container already at the top it is
  // empty, and the names stay as they are.
  const std::string_view folder = found->name.substr(0, found->name.size() - container.size());
  const auto is_inside = [&](const auto& entry) {
    if (!entry.name.starts_with(folder)) return entry.name.starts_with("__MACOSX/");
    // Names were checked with the folder in front, so what is left has to pass again. One entry
    // that fails keeps the folder for the whole archive.
    return entry.name == folder || is_safe_entry_name(entry.name.substr(folder.size()));
  };
  if (!folder.ends_with('/') || !std::ranges::all_of(entries_, is_inside)) return;
  // The entry of the folder itself keeps its name, which would otherwise become empty. `folder`
  // views the characters, not the entry, so shortening the names does not disturb it.
  for (auto& entry : entries_)
    if (entry.name.starts_with(folder) && entry.name != folder) entry.name.remove_prefix(folder.size());
}

void ZipArchive::read_entry(std::uint64_t& at, std::uint64_t shift) {
  // The slice proves that the fixed part is there, which the unchecked reads below rely on.
  if (!file_.has(at, entry_mark) || !file_.slice(at, at + entry_size)) throw damaged("broken central directory");
  const std::uint64_t name_end = at + entry_size + *file_.u16le(at + 28);
  const std::uint64_t extra_end = name_end + *file_.u16le(at + 30);
  const auto name = file_.slice(at + entry_size, name_end), extra = file_.slice(name_end, extra_end);
  if (!name || !extra) throw damaged("broken central directory");

  ZipEntry entry{decoded(name->text()), *file_.u32le(at + 24), *file_.u32le(at + 20), *file_.u32le(at + 42),
                 *file_.u32le(at + 16), *file_.u16le(at + 10), *file_.u16le(at + 8)};
  // An extra field is a number for its kind, a length and its data; the loop ends where no further
  // length can be read.
  for (std::uint64_t field = 0; extra->u16le(field + 2); field += 4 + *extra->u16le(field + 2)) {
    if (extra->u16le(field) != 1) continue;
    std::uint64_t number = field + 4;
    // The ZIP64 field holds just the numbers that did not fit, in this order. If only the header's
    // offset is marked, it stands first, so a number that is not marked must not advance the
    // position.
    for (auto* value : {&entry.size, &entry.packed_size, &entry.header}) {
      if (*value != in_extra_field) continue;
      *value = extra->u64le(number).value_or(*value);
      number += 8;
    }
  }
  // Added after the ZIP64 step, as a shifted value would no longer equal the mark.
  entry.header += shift;

  if (!is_safe_entry_name(entry.name)) throw damaged("unsafe zip entry name " + quoted(entry.name));
  entries_.push_back(entry);
  at = extra_end + *file_.u16le(at + 32);
}

std::string_view ZipArchive::decoded(std::string_view name) {
  // The entry keeps a view of the decoded name, so `decoded_names_` must not move its strings when
  // it grows.
  return core::is_utf8(name) ? name : decoded_names_.emplace_back(decode_cp437(name));
}

ByteView ZipArchive::packed(std::size_t index) const {
  if (index >= entries_.size()) throw damaged("no such entry");
  const ZipEntry& entry = entries_[index];
  // If the last length field can be read, the fixed part of the header is complete.
  if (!file_.has(entry.header, header_mark) || !file_.u16le(entry.header + 28)) throw damaged("broken entry header");
  // The lengths come from this header, as its extra field may differ from the one in the
  // directory.
  const std::uint64_t start =
      entry.header + header_size + *file_.u16le(entry.header + 26) + *file_.u16le(entry.header + 28);
  // Comparing the size with the file first keeps the sum from wrapping around.
  const auto bytes = entry.packed_size <= file_.size() ? file_.slice(start, start + entry.packed_size) : std::nullopt;
  if (!bytes) throw damaged("entry runs past the end of the archive");
  return *bytes;
}

std::string ZipArchive::read(std::size_t index, const Limit& budget) const {
  const ByteView bytes = packed(index);
  const ZipEntry& entry = entries_[index];
  if (entry.flags & 1) throw damaged("encrypted entry");
  if (entry.method != stored && entry.method != deflated) throw damaged("unsupported compression method");
  budget.check(entry.size);

  std::string unpacked;
  if (entry.method == stored) {
    if (bytes.size() != entry.size) throw damaged("entry differs from its declared size");
    unpacked = bytes.text();
  } else {
    // Deflate yields at most about 1032 bytes for one, so a larger claim is refused before memory
    // is reserved: for one packed byte, 2064 / 1032 = 2 is too much.
    if (entry.size / most_deflate_can_shrink > bytes.size()) throw damaged("entry is shorter than declared");
    const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)> decompressor(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (!decompressor) throw std::bad_alloc();
    libdeflate_result result{};
    // The size that the library hands in may be larger than the one asked for.
    unpacked.resize_and_overwrite(entry.size, [&, size = entry.size](char* to, std::size_t) {
      // With null in place of the output count the library demands exactly `size` bytes and
      // reports fewer as short output. On failure the string is left empty.
      result = libdeflate_deflate_decompress(decompressor.get(), bytes.text().data(), bytes.size(), to, size, nullptr);
      return result == LIBDEFLATE_SUCCESS ? size : 0;
    });
    if (result == LIBDEFLATE_INSUFFICIENT_SPACE) throw damaged("entry is longer than declared");
    if (result == LIBDEFLATE_SHORT_OUTPUT) throw damaged("entry is shorter than declared");
    if (result != LIBDEFLATE_SUCCESS) throw damaged("damaged compressed data");
  }
  // Taken over the unpacked bytes, so it covers stored and deflated entries alike.
  if (libdeflate_crc32(0, unpacked.data(), unpacked.size()) != entry.crc) throw damaged("wrong checksum");
  return unpacked;
}

std::string read_xml_entry(const ZipArchive& archive, std::string_view name, std::string_view label) {
  const auto index = archive.find(name);
  // `label` names the entry when it is absent, `name` when its text cannot be decoded.
  if (!index) throw FormatError::missing_entry(label);
  return xml::decode(archive.read(*index, xml_entry), name);
}

}  // namespace formats
