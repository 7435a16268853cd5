/*
 * Reads metadata, text lengths and covers from MOBI 7, KF8 and joint files. Each entry point opens
 * the PalmDB, parses record 0 and, if its EXTH names a boundary record, tries to parse a second
 * header there for the KF8 part. Descriptive data comes mainly from the KF8 header when there is
 * one, technical data such as version and encryption from the first header. EXTH records are kept
 * as raw bytes and decoded only when asked for, with the text encoding of the header they belong
 * to.
 */
#include "core/formats/mobi.h"

#include "core/formats/error.h"
#include "core/formats/identifier.h"
#include "core/formats/palm_db.h"
#include "core/formats/text.h"

namespace formats::mobi {
namespace {

constexpr Limit exth_records{"EXTH record count", 4096};
// A longer name is cut to this length, not refused.
constexpr std::uint64_t longest_name = 4096;

// Gives the first record of the type. The pointer is good only as long as the vector is not
// changed.
const ExthRecord* find(const std::vector<ExthRecord>& records, std::uint32_t type) {
  const auto found = std::ranges::find(records, type, &ExthRecord::type);
  return found == records.end() ? nullptr : &*found;
}

struct Book {
  PalmDb database;
  Header first;
  std::optional<Header> kf8;  // of the KF8 part behind a MOBI 7 book

  const Header& preferred() const { return kf8 ? *kf8 : first; }
};

std::optional<Header> find_kf8(const PalmDb& database, const Header& first) {
  // Without a boundary in EXTH, `none` is looked up as a record number and has to find nothing.
  const auto record = database.record(exth_number(first.exth, exth::kf8_boundary).value_or(none));
  if (!record) return {};
  try {
    Header header = parse_header(*record);
    // A header that parses is not enough: below version 8 the record does not count as a KF8 part.
    return header.version >= 8 ? std::optional(std::move(header)) : std::nullopt;
  } catch (const FormatError&) { return {}; }  // the book is read as if it had no such part
}

Book open(ByteView file) {
  input_file.check(file.size());
  PalmDb database(file);
  const auto record = database.record(0);
  if (!record) throw FormatError::truncated("record 0");
  Header first = parse_header(*record);
  // Has to come before the return, which moves `first` away.
  auto kf8 = find_kf8(database, first);
  return {std::move(database), std::move(first), std::move(kf8)};
}

// The cleaned pieces of all records of the type, each once.
std::vector<std::string> unique_texts(const Header& header, std::uint32_t type, std::string_view separators) {
  UniqueStrings texts;
  for (const auto& record : header.exth)
    if (record.type == type)
      for (auto& text : split_clean(decode_text(record.data, header.text_encoding), separators))
        texts.push(std::move(text));
  return texts.take();
}

std::vector<model::Identifier> identifiers(const Header& header) {
  using model::Identifier, model::IdentifierScheme;
  std::vector<Identifier> found;
  for (const auto& record : header.exth)
    if (record.type == exth::isbn)
      if (const auto text = clean_text(decode_text(record.data, header.text_encoding)))
        found.push_back(parse_identifier("isbn", *text));
  // Both types often hold the same ASIN, as in the files that kf8::write makes, so an equal one is
  // not added again.
  for (const std::uint32_t type : {exth::asin, exth::second_asin}) {
    auto text = exth_text(header, type);
    if (!text) continue;
    Identifier asin{{IdentifierScheme::asin, {}}, std::move(*text)};
    const auto is_same = [&](const Identifier& other) {
      return other.scheme == asin.scheme && other.value == asin.value;
    };
    if (std::ranges::none_of(found, is_same)) found.push_back(std::move(asin));
  }
  return found;
}

// A record that EXTH names by its distance from the first image.
std::optional<std::uint32_t> image_record(const Book& book, std::uint32_t type) {
  // The offset comes from the KF8 header if it has one, but the first image is looked up in the
  // first header before the KF8 one. With first image 200 and offset 3 the result is record 203.
  auto offset = exth_number(book.preferred().exth, type);
  if (!offset) offset = exth_number(book.first.exth, type);
  std::uint32_t first = book.first.first_image;
  if (first == none && book.kf8) first = book.kf8->first_image;
  if (!offset || *offset == none || first == none) return {};
  // Added in 64 bits, so that a huge offset cannot wrap round to a valid record number.
  const std::uint64_t index = std::uint64_t{first} + *offset;
  if (index >= book.database.count()) return {};
  return index;
}

}  // namespace

std::optional<std::uint32_t> exth_number(const std::vector<ExthRecord>& records, std::uint32_t type) {
  const auto* record = find(records, type);
  return record ? ByteView(record->data).u32be(0) : std::nullopt;
}

Exth parse_exth(ByteView record, std::uint64_t start) {
  if (record.size() < start + 4) throw FormatError::truncated("EXTH header");
  if (!record.has(start, "EXTH")) throw FormatError::missing_entry("EXTH header (flag set)");
  if (record.size() < start + 12) throw FormatError::truncated("EXTH header");
  const std::uint32_t count = *record.u32be(start + 8);
  exth_records.check(count);
  // The declared length counts from the mark. If it reaches past the record, the record's end
  // holds instead.
  const std::uint64_t end = std::min(start + *record.u32be(start + 4), record.size());
  // `end` starts behind the 12 bytes of the EXTH header and moves on with each record, so at last
  // it points behind the final one.
  Exth exth{{}, start + 12};
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto type = record.u32be(exth.end), length = record.u32be(exth.end + 4);
    if (!type || !length) throw FormatError::truncated("EXTH record");
    // The length includes the 8 bytes of type and length: 20 means 12 bytes of data. A smaller
    // number would put the end of the data before its start.
    if (*length < 8) {
      throw FormatError::malformed(
          "EXTH record", "record " + std::to_string(*type) + " has length " + std::to_string(*length) + " < 8");
    }
    if (exth.end + *length > end) throw FormatError::truncated("EXTH record");
    // The slice can be taken unchecked, since the test above keeps it inside the record.
    exth.records.push_back({*type, std::string(record.slice(exth.end + 8, exth.end + *length)->text())});
    exth.end += *length;
  }
  return exth;
}

Header parse_header(ByteView record) {
  if (record.size() < 14) throw FormatError::truncated("PalmDOC header");
  if (record.size() < 20) throw FormatError::truncated("MOBI header");
  if (!record.has(16, "MOBI")) throw FormatError::missing_entry("MOBI header");
  if (record.size() < 24) throw FormatError::truncated("MOBI header");
  const std::uint64_t length = *record.u32be(20);  // counted from 16
  if (length < 24)
    throw FormatError::malformed("MOBI header", "header length " + std::to_string(length) + " is too small");
  // From here on the numbers up to byte 31 can be read without a test. The version at 36 may still
  // be missing and is then 0.
  if (record.size() < 32) throw FormatError::truncated("MOBI header");

  // A number that the header is long enough to hold.
  const auto field = [&](std::uint64_t at) { return 16 + length >= at + 4 ? record.u32be(at) : std::nullopt; };
  Header header;
  header.compression = *record.u16be(0);
  header.text_length = *record.u32be(4);
  header.encryption = *record.u16be(12);
  header.text_encoding = *record.u32be(28);
  header.version = record.u32be(36).value_or(0);
  if (const std::uint64_t name_length = std::min<std::uint64_t>(field(88).value_or(0), longest_name)) {
    // Present because the length at 88 was: a header that reaches 88 also holds 84.
    const std::uint64_t start = *field(84);
    if (const auto name = record.slice(start, start + name_length))
      header.full_name = decode_text(*name, header.text_encoding);
  }
  header.first_image = field(108).value_or(none);
  header.flows = field(192).value_or(none);
  // EXTH follows directly on the header. With the length 264 that kf8::write gives, it starts at
  // 280.
  if (field(128).value_or(0) & 0x40) header.exth = parse_exth(record, 16 + length).records;
  return header;
}

std::string decode_text(ByteView bytes, std::uint32_t encoding) {
  // Takes off one closing zero at most. Any encoding other than UTF-8 is read as Windows-1252.
  if (!bytes.empty() && bytes[bytes.size() - 1] == 0) bytes = bytes.first(bytes.size() - 1);
  return encoding == utf8 ? decode_utf8(bytes) : decode_cp1252(bytes);
}

std::optional<std::string> exth_text(const Header& header, std::uint32_t type) {
  const auto* record = find(header.exth, type);
  if (!record) return {};
  return clean_text(decode_text(record->data, header.text_encoding));
}

Info read(ByteView file) {
  const Book book = open(file);
  // What describes the book is taken from `header`, what describes the file itself from `first`.
  // In a joint file these are two different records.
  const Header &first = book.first, &header = book.preferred();
  const auto text = [&](std::uint32_t type) { return exth_text(header, type); };

  Info info;
  auto title = text(exth::title);
  // The title falls back from EXTH to the full name in the header, then to the database name, and
  // is empty if none of them gives any text.
  if (!title && header.full_name) title = clean_text(*header.full_name);
  if (!title) title = clean_text(book.database.name());
  info.metadata.title = title.value_or("");
  // A comma does not separate, so "Last, First" stays one author.
  for (auto& name : unique_texts(header, exth::author, "&;")) info.metadata.authors.push_back({std::move(name), {}});
  info.metadata.identifiers = identifiers(header);
  info.metadata.subjects = unique_texts(header, exth::subject, ";");
  info.metadata.language = text(exth::language);
  info.metadata.publisher = text(exth::publisher);
  info.metadata.published = text(exth::published);
  info.metadata.description = text(exth::description);

  info.palm_name = book.database.name();
  info.rights = text(exth::rights);
  info.asin = text(exth::asin);
  if (!info.asin) info.asin = text(exth::second_asin);
  info.cde_type = text(exth::content_type);
  if (!info.cde_type) info.cde_type = exth_text(first, exth::content_type);
  info.cover_record = image_record(book, exth::cover);
  info.thumbnail_record = image_record(book, exth::thumbnail);
  info.fake_cover = exth_number(header.exth, exth::fake_cover).value_or(0) != 0;
  info.right_to_left = text(exth::page_direction) == "rtl";

  info.version = first.version;
  info.text_encoding = first.text_encoding;
  info.encryption = first.encryption;
  info.compression = first.compression;
  info.encrypted = first.encryption != 0;
  // A file of version 8 has KF8 but is not joint. One of version 6 with a KF8 part is both, and
  // its format is still mobi.
  info.has_kf8 = first.version >= 8 || book.kf8;
  info.joint = first.version < 8 && book.kf8;
  info.format = first.version < 8 ? model::BookFormat::mobi : model::BookFormat::azw3;
  return info;
}

TextLengths text_lengths(ByteView head, const ReadPiece& rest) {
  const Book book = open(head);
  // Gives the length of flow 0, without the style sheets and other flows that text_length
  // includes. Its end stands at byte 16 of the FDST record, so 20 bytes are enough to read. If
  // there is no such record, text_length is used. `index` is where the part begins, since its
  // header counts records from there.
  const auto pages = [&](const Header& header, std::uint64_t index) {
    const auto& records = book.database.offsets();
    if (header.flows == none || index + header.flows >= records.size()) return header.text_length;
    const std::string flows = rest(records[index + header.flows], 20);
    const auto end = flows.starts_with("FDST") ? ByteView(flows).u32be(16) : std::nullopt;
    return std::min(header.text_length, end.value_or(none));
  };
  TextLengths lengths{exth_text(book.first, exth::asin), {}, {}};
  if (book.first.version >= 8) {
    lengths.kf8 = pages(book.first, 0);
  } else {
    lengths.mobi7 = book.first.text_length;
    // The number is there for sure, as find_kf8 needed it to find the part.
    if (book.kf8) lengths.kf8 = pages(*book.kf8, *exth_number(book.first.exth, exth::kf8_boundary));
  }
  return lengths;
}

TextLengths text_lengths(ByteView file) {
  return text_lengths(file, [&](std::uint32_t offset, std::uint32_t at_most) {
    return std::string(file.from(offset).first(at_most).text());
  });
}

std::optional<CoverImage> extract_cover(ByteView file) {
  const Info info = read(file);
  const PalmDb database(file);
  // The thumbnail is tried when the cover is missing and also when its record is not a known kind
  // of image.
  for (const auto index : {info.cover_record, info.thumbnail_record})
    if (const auto record = index ? database.record(*index) : std::nullopt)
      if (const auto type = sniff_image(*record)) return CoverImage{std::string(record->text()), *type};
  return {};
}

}  // namespace formats::mobi
