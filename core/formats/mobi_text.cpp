/*
 * Reads a book's text and images by their place relative to its header record. The constructor
 * finds that record and throws when there is none; the text is then joined from the records right
 * behind it, as many as the header counts at offset 8. Images run from a given record up to the
 * first marker.
 */
#include "core/formats/mobi_text.h"

#include "core/formats/error.h"
#include "core/formats/mobi.h"
#include "core/formats/palmdoc.h"

namespace formats::mobi {
namespace {

constexpr std::uint64_t usual_record = 4096, most_of_a_record = 65'536, most_text = 0xFFFF000;

}  // namespace

TextRecords::TextRecords(const PalmDb& database, std::uint64_t header, std::string_view kind)
    : database_(database), index_(header), kind_(kind) {
  const auto record = database.record(header);
  if (!record) throw FormatError::truncated(std::string(kind).append(" header record"));
  header_ = *record;
}

std::uint32_t TextRecords::field(std::uint64_t at) const {
  // A field at 240 needs a length of at least 228, since 16 + 228 = 240 + 4. Without this test,
  // bytes behind a short header would pass for a field.
  const std::uint64_t length = header_.u32be(20).value_or(0);  // counted from 16
  return 16 + length >= at + 4 ? header_.u32be(at).value_or(none) : none;
}

std::optional<std::uint64_t> TextRecords::named_record(std::uint64_t at) const {
  const std::uint64_t value = field(at);
  if (value == none || index_ + value >= database_.count()) return {};
  return index_ + value;
}

std::string TextRecords::read_text(const core::Stop& stop) const {
  const std::string length = std::string(kind_).append(" text length");
  const std::uint16_t compression = header_.u16be(0).value_or(0), count = header_.u16be(8).value_or(0);
  const std::uint32_t flags = field(240);
  std::string text;
  // The count is the file's own claim, so the records that exist cap what is reserved.
  text.reserve(std::min<std::uint64_t>(count, database_.count()) * usual_record);
  for (std::uint64_t i = 1; i <= count; ++i) {
    if (i % 64 == 1) core::check(stop);
    const auto record = database_.record(index_ + i);
    if (!record) throw FormatError::truncated(std::string(kind_).append(" text record"));
    // `none` has every bit set and would read as all flags at once, so it becomes 0 here.
    const ByteView packed = strip_trailing_entries(*record, flags == none ? 0 : flags);
    if (compression == 1)
      text += packed.first(most_of_a_record).text();
    else if (compression == 2)
      text += palmdoc::decompress(packed, most_of_a_record);
    else
      throw FormatError::unsupported();
    Limit{length, most_text}.check(text.size());
  }
  return text;
}

std::vector<std::string> TextRecords::read_images(std::uint64_t first, const core::Stop& stop) const {
  std::vector<std::string> images;
  for (std::uint64_t i = first; i < database_.count(); ++i) {
    core::check(stop);
    const auto record = database_.record(i);
    if (!record || is_marker_record(*record)) break;
    images.emplace_back(record->text());
  }
  return images;
}

}  // namespace formats::mobi
