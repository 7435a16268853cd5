/*
 * Gives a PDF a new title and new authors by an incremental update: new objects and a
 * cross-reference section are put behind the unchanged file. The names go into the information
 * dictionary and, where the catalog has one, into the XMP packet. Update notes the offset of each
 * object as it is added, and its finish writes the section from these, so it has to come last. The
 * result is read again and dropped if it doesn't give the wanted names.
 */
#include <algorithm>
#include <cstdio>
#include <map>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/markup.h"
#include "core/convert/retitle.h"
#include "core/formats/error.h"
#include "core/formats/pdf/document.h"
#include "core/formats/pdf/metadata.h"
#include "core/formats/pdf/stream.h"
#include "core/formats/pdf/xmp.h"
#include "core/formats/text.h"

namespace convert {
namespace {

namespace pdf = formats::pdf;
using formats::xml::Token;

constexpr formats::Limit xmp_packet{"XMP packet", 8'388'608};

// In hexadecimal, brackets and backslashes among the bytes need no escapes: Ab becomes 4162
// between angle brackets.
std::string hex_string(std::string_view bytes) {
  return "<" + core::hex({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()}) + ">";
}

// A PDF text string marks UTF-16 by FE FF in front and has the high byte of a unit first, so A
// gives the bytes FE FF 00 41.
std::string text_string(std::string_view text) {
  std::string bytes = "\xFE\xFF";
  for (const char16_t unit : formats::encode_utf16(text))
    bytes.append({static_cast<char>(unit >> 8), static_cast<char>(unit & 0xFF)});
  return hex_string(bytes);
}

std::string reference(const pdf::Reference& to) {
  return std::to_string(to.number) + " " + std::to_string(to.generation) + " R";
}

// What a document's information and its trailer hold. Nothing for any other object.
std::optional<std::string> written(const pdf::Object& object) {
  if (const std::string* bytes = object.string()) return hex_string(*bytes);
  if (const auto* to = object.as<pdf::Reference>()) return reference(*to);
  if (const auto* number = object.as<std::int64_t>()) return std::to_string(*number);
  // Other characters may need escapes in a name, so a name that has one isn't written.
  if (const auto* name = object.as<pdf::Name>(); name && std::ranges::all_of(*name->bytes, core::is_letter))
    return "/" + *name->bytes;
  const pdf::Array* const array = object.array();
  if (!array) return {};
  std::string text = "[";
  for (const pdf::Object& item : *array) {
    if (!item.string()) return {};  // such as the two parts of an ID
    text += *written(item);
  }
  return text + "]";
}

// The packet with these names in the place of its own.
std::string retitled_xmp(std::string_view packet, const std::string& title, const std::vector<model::Author>& authors) {
  constexpr std::string_view list = " xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">";
  const auto in_list = [&](const std::string& kind, const std::string& items) {
    return "<rdf:" + kind + std::string(list) + items + "</rdf:" + kind + ">";
  };
  std::string creators;
  for (const model::Author& author : authors) creators += "<rdf:li>" + escape(author.name) + "</rdf:li>";

  Rewriter rewriter(packet);
  formats::xml::Reader reader(packet, "XMP");
  // The begin is set behind the start tag and used at the end tag, so the element itself and its
  // attributes stay. An element without an end tag isn't changed, nor one whose new value is
  // empty.
  for (std::size_t begin = 0; reader.next() != Token::finished;) {
    const std::string_view name = reader.name();
    if (name != "dc:title" && name != "dc:creator") continue;
    if (reader.token() == Token::start) begin = reader.offset() + reader.source().size();
    if (reader.token() != Token::end) continue;
    if (name == "dc:title" && !title.empty())
      rewriter.replace(begin, reader.offset(),
                       in_list("Alt", "<rdf:li xml:lang=\"x-default\">" + escape(title) + "</rdf:li>"));
    if (name == "dc:creator" && !creators.empty()) rewriter.replace(begin, reader.offset(), in_list("Seq", creators));
  }
  return rewriter.finish();
}

// Writes objects behind the end of a PDF, where their newest version counts. All else stays as it is, byte for byte.
class Update {
 public:
  // The newline keeps the first new object off the file's last line, which may not have ended.
  Update(formats::ByteView file, const pdf::Document::Tail& tail) : tail_(tail), bytes_(file.text()) { bytes_ += '\n'; }

  void add(const pdf::Reference& object, std::string_view text) {
    places_[object.number] = {bytes_.size(), object.generation};
    bytes_ += std::to_string(object.number) + " " + std::to_string(object.generation) + " obj\n";
    bytes_.append(text).append("\nendobj\n");
  }

  // `trailer` without its size and what comes before.
  std::string finish(std::string trailer, std::uint32_t next_number) {
    // This offset goes behind startxref and so is taken before the section is written. Prev leads
    // to the file's own newest section, through which unchanged objects are still found.
    const std::uint64_t section = bytes_.size();
    trailer += "/Prev " + std::to_string(tail_.newest_section);
    tail_.is_table ? write_table(trailer, next_number) : write_stream(trailer, next_number);
    return std::move(bytes_) + "startxref\n" + std::to_string(section) + "\n%%EOF\n";
  }

 private:
  struct Place {
    std::uint64_t offset = 0;
    std::uint16_t generation = 0;
  };

  void write_table(const std::string& trailer, std::uint32_t next_number) {
    bytes_ += "xref\n";
    for (const auto& [number, place] : places_) {
      char row[32];
      // A row has to be 20 bytes long, with the space and newline at its end. An object at 1234 of
      // generation 0 gives 0000001234 00000 n.
      std::snprintf(row, sizeof row, "%010llu %05u n \n", static_cast<unsigned long long>(place.offset),
                    unsigned{place.generation});
      bytes_.append(std::to_string(number)).append(" 1\n").append(row);
    }
    bytes_ += "trailer\n<<" + trailer + "/Size " + std::to_string(next_number) + ">>\n";
  }

  // It names its own place too.
  void write_stream(const std::string& trailer, std::uint32_t number) {
    // The stream is an object itself and takes the next free number. Its own entry has to be there
    // before the rows are made, and Size becomes one more than that number.
    places_[number] = {bytes_.size()};
    std::string rows, index;
    for (const auto& [object, place] : places_) {
      index += std::to_string(object) + " 1 ";
      rows += '\1';
      // A row follows W[1 4 2]: type 1 for an object in use, four bytes of offset and two of
      // generation, high bytes first. Offset 1234 gives 00 00 04 D2.
      for (int shift = 24; shift >= 0; shift -= 8) rows += static_cast<char>(place.offset >> shift);
      rows.append({static_cast<char>(place.generation >> 8), static_cast<char>(place.generation)});
    }
    bytes_ += std::to_string(number) + " 0 obj\n<</Type/XRef/W[1 4 2]/Index[" + index + "]" + trailer + "/Size " +
              std::to_string(number + 1) + "/Length " + std::to_string(rows.size()) + ">>stream\n" + rows +
              "\nendstream\nendobj\n";
  }

  const pdf::Document::Tail tail_;
  std::string bytes_;
  std::map<std::uint32_t, Place> places_;  // by number
};

// An empty title or list of authors asks for nothing, so it matches whatever the file has.
bool has_names(const model::BookMetadata& now, const std::string& title, const std::vector<model::Author>& authors) {
  return (title.empty() || now.title == title) &&
         (authors.empty() || std::ranges::equal(now.authors, authors, {}, &model::Author::name, &model::Author::name));
}

}  // namespace

std::optional<std::string> retitled_pdf(formats::ByteView file, const model::BookMetadata& names) {
  const std::string title(core::trim(names.title));
  if (has_names(pdf::read(file).first, title, names.authors)) return {};

  pdf::Document document(file);
  const auto tail = document.tail();
  const pdf::Object *root = pdf::get(document.trailer(), "Root"), *info = pdf::get(document.trailer(), "Info"),
                    *id = pdf::get(document.trailer(), "ID");
  // The new strings are written unencrypted, which wouldn't fit an encrypted document, and the new
  // trailer can name the root just by reference.
  if (!tail || !root || !root->as<pdf::Reference>() || pdf::get(document.trailer(), "Encrypt")) return {};

  Update update(file, *tail);
  std::uint32_t next_number = tail->next_number;
  const auto* const old = info ? info->as<pdf::Reference>() : nullptr;
  // Under the old number the new object takes the place of the old one. Without a referenced Info
  // it gets the first free number.
  const pdf::Reference place = old ? *old : pdf::Reference{next_number++};
  std::string entries = "<<", creators;
  const pdf::Object known = document.from_trailer("Info");
  // The new dictionary replaces the old one whole, so its other entries are carried over, except
  // those that can't be written here.
  for (const auto& [key, value] : known.dict() ? *known.dict() : pdf::Dict()) {
    const auto text = written(value);
    if ((key == "Title" && !title.empty()) || (key == "Author" && !names.authors.empty())) continue;
    if (text && std::ranges::all_of(key, core::is_letter)) entries += "/" + key + " " + *text;
  }
  for (const model::Author& author : names.authors) creators += (creators.empty() ? "" : "; ") + author.name;
  if (!title.empty()) entries += "/Title " + text_string(title);
  if (!creators.empty()) entries += "/Author " + text_string(creators);
  update.add(place, entries + ">>");

  // Where it has both, some readers believe the one and some the other.
  const pdf::Object catalog = document.catalog();
  const pdf::Object* const metadata = catalog.dict() ? pdf::get(*catalog.dict(), "Metadata") : nullptr;
  if (const pdf::Object packet = metadata ? document.resolve(*metadata) : pdf::Object(); packet.stream()) {
    // Without an object number of its own the packet can't be replaced by an update.
    if (!metadata->as<pdf::Reference>()) return {};
    std::uint64_t allowance = pdf::decoded_bytes;
    const std::string text = formats::xml::decode(pdf::stream_data(*packet.stream(), allowance), "XMP");
    xmp_packet.check(text.size());
    const std::string now = retitled_xmp(text, title, names.authors);
    // The new stream names no filter, as it holds the plain text, and its length is the size of
    // that.
    if (now != text)
      update.add(*metadata->as<pdf::Reference>(), "<</Type/Metadata/Subtype/XML/Length " + std::to_string(now.size()) +
                                                      ">>stream\n" + now + "\nendstream");
  }

  std::string trailer = "/Root " + reference(*root->as<pdf::Reference>()) + "/Info " + reference(place);
  if (const auto text = id ? written(*id) : std::nullopt) trailer += "/ID " + *text;
  std::string result = update.finish(std::move(trailer), next_number);
  // What we can't read back as it was meant, a reader might not either.
  if (!has_names(pdf::read(result).first, title, names.authors)) return {};
  return result;
}

}  // namespace convert
