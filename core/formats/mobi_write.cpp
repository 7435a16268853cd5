/*
 * Replaces the EXTH metadata of a MOBI or AZW3 file by building the file anew. Reading and
 * rewriting both check the order of the records, then collect record 0 and, where EXTH 121 leads
 * to one, the KF8 header. A rewrite applies the same edits to each of these headers and joins all
 * records again, with new offsets in the PalmDB list, because a block of another size moves
 * whatever follows it.
 */
#include "core/formats/mobi_write.h"

#include "core/formats/error.h"
#include "core/formats/palm_db.h"

namespace formats::mobi {
namespace {

constexpr Limit most_exth_records{"EXTH record count", 4096};
constexpr Limit exth_size{"EXTH block size", 0xFFFFF0};
constexpr std::uint64_t most_32_bits = 0xFFFFFFFF;
constexpr std::uint8_t has_exth = 0x40;  // in the header's byte 131

struct Layout {
  std::vector<ExthRecord> records;
  std::uint64_t header_end = 0, exth_end = 0;  // the latter behind the block's padding
  std::uint32_t version = 0;
  bool has_flags = false;  // the header is long enough to say that EXTH follows
};

// Finds where the header ends and where its EXTH block ends. Without a block both are the same
// place, so that rewrite_header can put a new one in right there.
Layout parse_layout(ByteView record) {
  if (record.size() < 20) throw FormatError::truncated("MOBI header");
  if (!record.has(16, "MOBI")) throw FormatError::missing_entry("MOBI header");
  if (record.size() < 24) throw FormatError::truncated("MOBI header");
  const std::uint64_t length = *record.u32be(20);
  Layout layout;
  layout.header_end = layout.exth_end = 16 + length;
  if (record.size() < layout.header_end) throw FormatError::truncated("MOBI header");
  if (length < 24) return layout;
  layout.version = *record.u32be(36);
  // 16 + 116 = 132, so byte 131, which holds the flag, is then the last one that the header must
  // have.
  layout.has_flags = length >= 116;
  if (!layout.has_flags || !(record[131] & has_exth)) return layout;

  auto [records, end] = parse_exth(record, layout.header_end);
  layout.records = std::move(records);
  // Behind a block of 30 bytes up to 2 zeros count as padding, behind one of 32 up to 4, which
  // matches what encode_exth writes. The loop stops sooner at another byte or where the full name
  // begins, so that neither is cut away.
  const std::uint64_t most = end + 4 - (end - layout.header_end) % 4;
  const bool has_name = *record.u32be(88) != 0;
  const auto is_name = [&](std::uint64_t at) { return has_name && at == *record.u32be(84); };
  while (end < most && record.u8(end) == 0 && !is_name(end)) ++end;
  layout.exth_end = end;
  return layout;
}

// The records must stand in order, or moving them would change what they hold.
void check_order(const PalmDb& database, ByteView file) {
  // The list starts at 78 and takes 8 bytes a record: with 10 records, none may begin before 158.
  // Equal offsets pass; the record between them is empty.
  std::uint64_t before = 78 + 8 * database.count();
  for (const std::uint64_t offset : database.offsets()) {
    if (offset < before || offset > file.size())
      throw FormatError::malformed("PalmDB record list", "record offsets overlap the header or are not monotonic");
    before = offset;
  }
}

struct HeaderRecord {
  std::uint64_t index = 0;
  ByteView bytes;
  Layout layout;
};

std::vector<HeaderRecord> header_records(const PalmDb& database) {
  std::vector<HeaderRecord> headers;
  headers.push_back({0, *database.record(0), parse_layout(*database.record(0))});
  const std::uint32_t index = exth_number(headers[0].layout.records, exth::kf8_boundary).value_or(none);
  // An index of 0 would list record 0 twice.
  const auto record = index == 0 ? std::nullopt : database.record(index);
  if (!record) return headers;
  try {
    HeaderRecord kf8{index, *record, parse_layout(*record)};
    if (kf8.layout.version < 8) return headers;
    headers.push_back(std::move(kf8));
  } catch (const FormatError&) { return headers; }
  // Stands outside the try, whose catch would swallow this error and leave the KF8 header out
  // without a word.
  if (*record->u16be(12) != 0) throw FormatError::drm("KF8 header is encrypted");
  return headers;
}

// Edits run in turn, so a later one without `keeps_others` also removes what an earlier one added
// for its type. To set two authors, the second edit must keep the others.
void apply(std::vector<ExthRecord>& records, const std::vector<ExthEdit>& edits) {
  for (const auto& edit : edits) {
    if (!edit.keeps_others) std::erase_if(records, [&](const ExthRecord& record) { return record.type == edit.type; });
    if (edit.value) records.push_back({edit.type, *edit.value});
  }
  std::vector<ExthRecord> sorted;  // those of one type in their order
  for (auto& record : records)
    sorted.insert(std::ranges::upper_bound(sorted, record.type, {}, &ExthRecord::type), std::move(record));
  records = std::move(sorted);
}

std::string rewrite_header(const HeaderRecord& header, const std::vector<ExthEdit>& edits) {
  const auto& [index, record, layout] = header;
  if (!layout.has_flags) throw FormatError::malformed("MOBI header", "too short to carry the EXTH flag (offset 128)");
  auto records = layout.records;
  apply(records, edits);
  const std::string block = encode_exth(records);

  std::string written(record.first(layout.header_end).text());
  written[131] |= has_exth;
  written.append(block).append(record.from(layout.exth_end).text());

  const std::uint64_t name = *record.u32be(84);
  if (*record.u32be(88) == 0 || name < layout.header_end) return written;
  if (name < layout.exth_end) throw FormatError::malformed("MOBI header", "full name is stored inside the EXTH block");
  // The name keeps its distance from the end of the block. With the header's end at 248, the old
  // block's at 348, the name at 350 and a new block of 140 bytes, it moves to 350 - 348 + 248 +
  // 140 = 390.
  const std::uint64_t moved = name - layout.exth_end + layout.header_end + block.size();
  Limit{"MOBI full-name offset", most_32_bits}.check(moved);
  put_u32be(written, 84, moved);
  return written;
}

}  // namespace

std::string encode_exth(const std::vector<ExthRecord>& records) {
  most_exth_records.check(records.size());
  std::uint64_t size = 0;
  for (const auto& record : records) size += 8 + record.data.size();
  exth_size.check(size);
  std::string block = "EXTH";
  block.reserve(size + 16);
  append_u32be(block, 12 + size);
  append_u32be(block, records.size());
  for (const auto& [type, data] : records) {
    append_u32be(block, type);
    append_u32be(block, 8 + data.size());
    block += data;
  }
  // The length written in front leaves this padding out, so parse_layout has to find its end by
  // itself.
  block.append(4 - block.size() % 4, '\0');
  return block;
}

std::vector<HeaderExth> read_exth(ByteView file) {
  read(file);
  const PalmDb database(file);
  check_order(database, file);
  std::vector<HeaderExth> headers;
  for (auto& header : header_records(database)) headers.push_back({std::move(header.layout.records), header.index});
  return headers;
}

std::string rewrite_exth(ByteView file, const std::vector<ExthEdit>& edits) {
  input_file.check(file.size());
  for (const auto& edit : edits)
    if (edit.type == exth::kf8_boundary)
      throw FormatError::malformed("EXTH edit", "EXTH 121 (KF8 boundary) is structural and can't be edited");
  if (read(file).encrypted) throw FormatError::drm("MOBI record 0 is encrypted");
  const PalmDb database(file);
  check_order(database, file);

  std::vector<std::pair<std::uint64_t, std::string>> headers;
  for (const auto& header : header_records(database)) headers.emplace_back(header.index, rewrite_header(header, edits));

  std::string written;
  written.reserve(file.size() + 4096);
  // Copies all that stands before the first record, the list included. The loop then overwrites
  // just the offset in each entry, at 78 for record 0 and 86 for record 1; the entry's other four
  // bytes stay.
  written += file.first(database.offsets()[0]).text();
  for (std::uint64_t i = 0; i < database.count(); ++i) {
    Limit{"PalmDB record offset", most_32_bits}.check(written.size());
    put_u32be(written, 78 + 8 * i, written.size());
    const auto header = std::ranges::find(headers, i, &std::pair<std::uint64_t, std::string>::first);
    written += header == headers.end() ? database.record(i)->text() : std::string_view(header->second);
  }
  Limit{"PalmDB file size", most_32_bits}.check(written.size());
  input_file.check(written.size());
  return written;
}

}  // namespace formats::mobi
