/*
 * Gathers what a PDF says about itself as a book from two sources: the XMP packet of the catalog
 * and the information dictionary of the trailer. `read` opens the document, reads both and then
 * chooses between them field by field, with damaged text in the packet giving way to the
 * dictionary. Texts of the dictionary pass through `decode_text`, its dates also through
 * `parse_date`; they are left out when the file is encrypted.
 */
#include "core/formats/pdf/metadata.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/formats/pdf/document.h"
#include "core/formats/pdf/stream.h"
#include "core/formats/pdf/xmp.h"
#include "core/formats/text.h"

namespace formats::pdf {
namespace {

constexpr Limit xmp_packet{"XMP packet", 8'388'608};

constexpr char16_t accents[] = {0x02D8, 0x02C7, 0x02C6, 0x02D9, 0x02DD, 0x02DB, 0x02DA, 0x02DC};  // 0x18 to 0x1F
constexpr char16_t signs[] = {                                                                    // 0x80 to 0xA0
    0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039, 0x203A, 0x2212,
    0x2030, 0x201E, 0x201C, 0x201D, 0x2018, 0x2019, 0x201A, 0x2122, 0xFB01, 0xFB02, 0x0141,
    0x0152, 0x0160, 0x0178, 0x017D, 0x0131, 0x0142, 0x0153, 0x0161, 0x017E, 0xFFFD, 0x20AC};

std::string version_of(ByteView file) {
  std::string_view text = file.text();
  text.remove_prefix(text.find("%PDF-") + 5);  // an opened document has one
  return std::string(text.substr(0, text.find_first_not_of("0123456789.")));
}

// Gives nothing when there is no packet or it cannot be read. The error stays here, so that the
// dictionary can still supply the rest.
std::optional<XmpSummary> find_xmp(Document& document, const Object& catalog) {
  const Object packet = document.get_resolved(catalog, "Metadata");
  if (!packet.stream() || packet.stream()->decrypted) return {};  // texts of encrypted files are left alone
  try {
    std::uint64_t allowance = decoded_bytes;
    const std::string text = stream_data(*packet.stream(), allowance);
    xmp_packet.check(text.size());
    return read_xmp(text);
  } catch (const FormatError&) { return {}; }
}

// As some programs write it, without its mark. Hardly anything else happens to be so.
bool is_bare_utf8(std::string_view text) {
  // Plain ASCII does not count: without a byte from 0x80, ordinary English texts would make the
  // packet count as misread in `read`.
  return core::is_utf8(text) && !std::ranges::all_of(text, [](char c) { return (c & 0x80) == 0; });
}

// Not what common programs write where there is none, which would give many books one name.
std::optional<std::string> real_title(const std::optional<std::string>& title) {
  constexpr std::string_view none[] = {"Untitled",
                                       "untitled",
                                       "Untitled-1",
                                       "Layout 1",
                                       "Untitled document",
                                       "PowerPoint Presentation",
                                       "PowerPoint-Präsentation",
                                       "PowerPoint-presentatie",
                                       "Présentation PowerPoint",
                                       "Presentación de PowerPoint",
                                       "Presentazione standard di PowerPoint",
                                       "Apresentação do PowerPoint",
                                       "Prezentacja programu PowerPoint",
                                       "Презентация PowerPoint",
                                       "PowerPoint プレゼンテーション",
                                       "PowerPoint 演示文稿"};
  constexpr std::string_view files[] = {".dvi", ".tex", ".ps",  ".eps", ".indd", ".qxd",  ".qxp",  ".pmd", ".p65",
                                        ".fm",  ".doc", ".ppt", ".pdf", ".rtf",  ".docx", ".pptx", ".book"};
  if (!title || std::ranges::count(none, *title) > 0) return {};
  if (title->starts_with("Microsoft Word - ") || title->starts_with("Microsoft PowerPoint - ")) return {};
  // Endings are compared in lower case, so `Thesis.DOC` is dropped too, while the whole titles
  // above must match exactly. A `:\` marks a Windows path.
  const auto ends = [name = core::lower_ascii(*title)](std::string_view ending) { return name.ends_with(ending); };
  return std::ranges::any_of(files, ends) || title->contains(":\\") ? std::nullopt : title;
}

std::optional<std::string> text_of(const Object& string) {
  if (!string.string()) return {};
  return clean_text(decode_text(*string.string()));
}

}  // namespace

// Marks at the start decide first. Text without one is tried as UTF-8, and what is not valid or
// has only ASCII goes byte by byte through the tables.
std::string decode_text(ByteView string) {
  if (string.starts_with("\xFE\xFF")) return decode_utf16(string.from(2), true);
  if (string.starts_with("\xEF\xBB\xBF")) return decode_utf8(string.from(3));
  if (string.starts_with("\xFF\xFE")) return decode_utf16(string.from(2), false);
  if (is_bare_utf8(string.text())) return std::string(string.text());
  std::string text;
  for (const unsigned char c : string.text()) {
    if (c >= 0x18 && c < 0x20) {
      core::append(text, accents[c - 0x18]);
    } else {
      // 0x84 takes signs[4], U+2014. Bytes above 0xA0 are their own code points: a lone 0xE9,
      // which is not valid UTF-8, becomes U+00E9.
      core::append(text, c >= 0x80 && c <= 0xA0 ? signs[c - 0x80] : c);
    }
  }
  return text;
}

// Builds an ISO 8601 text from the leading digits, as far as whole fields reach: 4 give the year,
// 6 add the month, 8 the day. The time needs at least 12, so an hour without minutes is dropped.
// Fewer than 4 give nothing, which also covers the empty text that `read` passes for a missing
// date.
std::optional<std::string> parse_date(std::string_view date) {
  date = core::trim(date);
  if (date.starts_with("D:")) date.remove_prefix(2);
  const std::string_view digits = date.substr(0, date.find_first_not_of("0123456789"));
  const std::string_view zone = date.substr(digits.size());
  if (digits.size() < 4) return {};
  std::string iso(digits.substr(0, 4));
  const auto add = [&](char separator, std::string_view number) { (iso += separator) += number; };
  if (digits.size() >= 6) add('-', digits.substr(4, 2));
  if (digits.size() >= 8) add('-', digits.substr(6, 2));
  if (digits.size() < 12) return iso;
  add('T', digits.substr(8, 2));
  add(':', digits.substr(10, 2));
  // With 12 or 13 digits there are no full seconds, and 00 stands in.
  add(':', digits.size() >= 14 ? digits.substr(12, 2) : "00");
  if (zone.starts_with('Z')) iso += 'Z';
  if (!zone.starts_with('+') && !zone.starts_with('-')) return iso;
  std::string offset;
  // Skips the apostrophes: `+05'30'` leaves 0530 and gives `+05:30`. `+05` alone has too few
  // digits, and the time stays without a zone.
  for (const char c : zone)
    if (core::is_digit(c) && offset.size() < 4) offset += c;
  if (offset.size() < 4) return iso;
  add(zone[0], offset.substr(0, 2));
  add(':', offset.substr(2));
  return iso;
}

std::pair<model::BookMetadata, Details> read(ByteView file) {
  Document document(file);
  const Object catalog = document.catalog(), info = document.from_trailer("Info");
  Details details;
  details.version = version_of(file);
  details.encrypted = get(document.trailer(), "Encrypt");

  const auto found = find_xmp(document, catalog);
  details.has_xmp = found.has_value();
  const XmpSummary xmp = found.value_or(XmpSummary{});
  const auto text = [&](const Object& dict, std::string_view key) {  // the texts of an encrypted file are too
    return details.encrypted ? std::nullopt : text_of(document.get_resolved(dict, key));
  };
  // Some programs write the packet with other letters than Latin ones replaced, or with misread UTF-8.
  const bool is_misread = info.dict() && std::ranges::any_of(*info.dict(), [&](const auto& entry) {
                            // Entries can be references, so they are resolved first. One such text
                            // is enough to distrust the whole packet.
                            const Object own = document.resolve(entry.second);
                            return own.string() && is_bare_utf8(*own.string());
                          });
  const auto is_spoiled = [&](const std::string& text) { return is_misread || text.contains("\uFFFD"); };
  // The packet wins unless it is spoiled and the dictionary has a text of its own; a spoiled one
  // still beats nothing.
  const auto packet_or = [&](const std::optional<std::string>& packet, const std::optional<std::string>& own) {
    return packet && !(own && is_spoiled(*packet)) ? packet : own;
  };

  model::BookMetadata book;
  // Each title is filtered before the choice, so that a placeholder in the packet gives way to a
  // real one in the dictionary.
  book.title = packet_or(real_title(xmp.title), real_title(text(info, "Title"))).value_or("");
  auto authors = split_clean(text(info, "Author").value_or(""), ";&");
  // The packet replaces the authors of the dictionary only when none of its creators is spoiled.
  // With no authors in the dictionary it is taken in any case, even empty.
  if (authors.empty() || (!xmp.creators.empty() && std::ranges::none_of(xmp.creators, is_spoiled)))
    authors = xmp.creators;
  for (const auto& author : authors) book.authors.push_back({author});
  book.description = packet_or(xmp.description, text(info, "Subject"));
  UniqueStrings subjects;
  for (const auto& subject : xmp.subjects) subjects.push(subject);
  const auto keywords = packet_or(xmp.keywords, text(info, "Keywords"));
  for (auto& keyword : split_clean(keywords.value_or(""), ";,")) subjects.push(std::move(keyword));
  book.subjects = subjects.take();
  book.language = packet_or(xmp.language, text(catalog, "Lang"));
  // Publisher, date and identifiers come from the packet alone.
  book.publisher = xmp.publisher;
  book.published = xmp.date;
  book.identifiers = xmp.identifiers;

  // Here the order is reversed: the dictionary comes first and the packet only fills in.
  details.creator = text(info, "Creator").or_else([&] { return xmp.creator_tool; });
  details.producer = text(info, "Producer").or_else([&] { return xmp.producer; });
  details.created = parse_date(text(info, "CreationDate").value_or(""));
  details.modified = parse_date(text(info, "ModDate").value_or(""));
  const auto pages = document.get_resolved(document.get_resolved(catalog, "Pages"), "Count").number();
  // A count below 0 or beyond 32 bits is ignored.
  if (pages && *pages >= 0 && *pages <= UINT32_MAX) details.page_count = *pages;
  // Comes after the last lookup: it throws instead of returning a book whose fields are missing
  // only because the budget ran out.
  document.budget().check();
  return {std::move(book), std::move(details)};
}

}  // namespace formats::pdf
