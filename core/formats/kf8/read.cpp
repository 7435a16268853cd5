/*
 * Rebuilds the content of a KF8 book from the records of its file. read_content() finds the KF8
 * header, unpacks the text and cuts it into flows. read_files() then puts the files together from
 * skeletons and fragments in the first flow, and read_toc() and the image records add the rest.
 * Two allowances run through these steps and bound the bytes copied and moved, whatever the tables
 * ask for.
 */
#include "core/formats/kf8/read.h"

#include <limits>

#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/formats/kf8/indx.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_text.h"
#include "core/formats/mobi_write.h"
#include "core/formats/text.h"

namespace formats::kf8 {
namespace {

constexpr Limit flow_count{"FDST flow count", 4096};
constexpr Limit toc_text{"TOC text length", 64 << 20};
constexpr std::uint64_t most_files_and_fragments = 100'000, most_toc_entries = 10'000;

// Stops at the largest number instead of wrapping, so that a huge length from the file fails the
// comparison with the text size.
std::uint64_t sum(std::uint64_t a, std::uint64_t b) {
  return a + std::min(b, std::numeric_limits<std::uint64_t>::max() - a);
}

// Bytes that a book may still cost. Crafted tables could ask for the same text over and over.
class Allowance {
 public:
  Allowance(std::string_view label, std::uint64_t left) : label_(label), left_(left) {}

  void take(std::uint64_t bytes) {
    // Checked before the subtraction, which would otherwise wrap to a huge allowance.
    if (bytes > left_) throw FormatError::limit_exceeded(label_);
    left_ -= bytes;
  }

 private:
  std::string_view label_;
  std::uint64_t left_;
};

indx::Table read_table(const mobi::PalmDb& database, std::uint64_t record, std::uint64_t most_entries, bool utf8) {
  return indx::decode([&](std::uint64_t index) { return database.record(index); }, record, most_entries, utf8);
}

std::vector<std::string> read_flows(const mobi::PalmDb& database, const mobi::TextRecords& records,
                                    std::string_view text, Allowance& copies) {
  const auto index = records.named_record(192);
  const auto table = index ? database.record(*index) : std::nullopt;
  std::vector<std::string> flows;
  const auto add = [&](std::string_view flow) {
    // Charged before the copy is made.
    copies.take(flow.size());
    flows.emplace_back(flow);
  };
  if (table && table->starts_with("FDST")) {
    const auto start = table->u32be(4), count = table->u32be(8);
    if (!start || !count) throw FormatError::truncated("FDST");
    flow_count.check(*count);
    for (std::uint64_t i = 0; i < *count; ++i) {
      const auto begin = table->u32be(*start + 8 * i), end = table->u32be(*start + 8 * i + 4);
      if (!begin || !end) throw FormatError::truncated("FDST entry");
      // An empty or reversed range still adds an empty flow, so the later flows keep their
      // numbers.
      add(*begin < *end ? ByteView(text).from(*begin).first(*end - *begin).text() : "");
    }
  }
  // Without an FDST table the whole text is one flow. Callers rely on there being a first flow.
  if (flows.empty()) add(text);
  return flows;
}

// The label of a fragment is the place where it goes in, counted in the text like the start of the
// skeleton.
std::uint64_t position_of(const indx::Entry& fragment) {
  if (const auto position = parse_count(fragment.label)) return *position;
  throw FormatError::malformed("KF8 fragment index", "label is not a position");
}

// Puts the fragments back into the skeletons that they were cut out of. In the text, each skeleton stands before its
// fragments.
void read_files(Content& content, const indx::Table& skeletons, const indx::Table& fragments, Allowance& copies,
                Allowance& moves, const core::Stop& stop) {
  const std::string_view text = content.flows[0];
  // `at` is how far the text is used up, `next_fragment` runs on over all skeletons, and `start`
  // adds up the sizes of the finished files.
  std::uint64_t at = 0, next_fragment = 0, start = 0;
  for (const auto& skeleton : skeletons.entries) {
    core::check(stop);
    const auto begin = skeleton.value(6, 0), length = skeleton.value(6, 1);
    if (!begin || !length) throw FormatError::malformed("KF8 skeleton index", "entry without position");
    // Skeletons must come in the order of the text. With `at` moving just forward, no byte of it
    // is used twice.
    if (*begin < at) throw FormatError::malformed("KF8 skeleton index", "skeleton overlaps the previous file");
    at = sum(*begin, *length);
    if (at > text.size()) throw FormatError::truncated("KF8 skeleton");
    copies.take(*length);
    std::string file(text.substr(*begin, *length));

    Part part;
    const std::uint64_t count = skeleton.value(1).value_or(0);
    for (std::uint64_t i = 0; i < count; ++i, ++next_fragment) {
      if (next_fragment >= fragments.entries.size())
        throw FormatError::malformed("KF8 fragment index", "fewer fragments than skeletons need");
      const auto& fragment = fragments.entries[next_fragment];
      const std::uint64_t position = position_of(fragment);
      const auto size = fragment.value(6, 1);
      if (!size) throw FormatError::malformed("KF8 fragment index", "entry without length");
      if (sum(at, *size) > text.size()) throw FormatError::truncated("KF8 fragment");
      // The place is measured in the file as grown so far. A skeleton at 1000 with 200 bytes takes
      // a fragment for 1150 at 150, cut from the text at 1200. With 50 bytes in it, the file then
      // has 250, and the next fragment may go anywhere up to 1250.
      if (position < *begin || position - *begin > file.size())
        throw FormatError::malformed("KF8 fragment index", "insert position outside its skeleton");
      copies.take(*size);
      // Inserting shifts everything behind the place. Many small fragments at the front of a large
      // file would copy little but move a lot.
      moves.take(file.size() - (position - *begin));
      file.insert(position - *begin, text.substr(at, *size));
      // The part is appended after this loop, so the present number of parts is its index.
      content.fragments.push_back({position, content.parts.size(), *size});
      part.fragments.push_back(next_fragment);
      at += *size;
    }
    core::check(stop);
    part.start = start;
    // Counts the raw bytes, as the repair of damaged UTF-8 below may change the length. It must
    // also come before the file is moved away.
    start += file.size();
    part.text = first_utf8_fault(file) ? decode_utf8(file) : std::move(file);
    content.parts.push_back(std::move(part));
  }
}

}  // namespace

std::vector<TocItem> read_toc(const mobi::PalmDb& database, std::uint64_t record, bool utf8) {
  const auto table = read_table(database, record, most_toc_entries, utf8);
  std::vector<TocItem> items;
  std::uint64_t together = 0;
  for (const auto& entry : table.entries) {
    TocItem item;
    item.title = table.string_at(entry.value(3));
    // Entries may share one string, so the titles are limited by their sum.
    toc_text.check(together += item.title.size());
    item.depth = std::min<std::uint64_t>(entry.value(4).value_or(0), 0xFFFFFFFF);
    item.offset = entry.value(1);
    item.parent = entry.value(21);
    // A position needs both numbers; with one missing the item has none.
    if (const auto fragment = entry.value(6, 0), offset = entry.value(6, 1); fragment && offset)
      item.position = {*fragment, *offset};
    items.push_back(std::move(item));
  }
  return items;
}

Content read_content(ByteView file, std::uint64_t most_files, const core::Stop& stop) {
  const auto info = mobi::read(file);
  if (info.encrypted) throw FormatError::drm("MOBI record 0 is encrypted");
  if (!info.has_kf8) throw FormatError::unsupported();
  const mobi::PalmDb database(file);
  std::uint64_t header = 0;
  // The KF8 header is record 0 unless the file also holds an older MOBI book. Then EXTH 121 names
  // its record.
  if (info.joint) {
    const auto boundary = mobi::exth_number(mobi::read_exth(file)[0].records, mobi::exth::kf8_boundary);
    if (!boundary) throw FormatError::missing_entry("EXTH 121 (KF8 boundary)");
    header = *boundary;
  }
  const mobi::TextRecords records(database, header, "KF8");
  const std::string text = records.read_text(stop);
  // Enough for the text once as flows and once as files, and 1 MiB more: 10 MiB of text may cost
  // 21.
  Allowance copies("KF8 flows and files (copy budget)", 2 * text.size() + (1 << 20));
  Allowance moves("KF8 fragment insertion (work budget)", 16 * text.size() + (16 << 20));

  Content content;
  content.flows = read_flows(database, records, text, copies);
  core::check(stop);
  const auto skeletons = records.named_record(252), fragments = records.named_record(248);
  if (skeletons && fragments) {
    const auto table = read_table(database, *skeletons, most_files_and_fragments, true);
    const auto pieces = read_table(database, *fragments, most_files_and_fragments, true);
    // Tells the caller's limit before a file is put together.
    Limit{"KF8 file count", most_files}.check(table.entries.size());
    read_files(content, table, pieces, copies, moves, stop);
  }
  // Without skeletons or fragments the first flow becomes the single part.
  if (content.parts.empty()) content.parts.push_back({decode_utf8(content.flows[0]), {}, 0});
  if (const auto toc = records.named_record(244)) content.toc = read_toc(database, *toc, true);
  // Both parts of a joint file share the images of the first, whatever the header of the second names.
  auto images = mobi::TextRecords(database, 0, "MOBI").named_record(108);
  // Zero counts as unset; then the number in the KF8 header is used.
  if (images.value_or(0) == 0) images = records.named_record(108);
  if (images) content.resources = records.read_images(*images, stop);
  return content;
}

}  // namespace formats::kf8
