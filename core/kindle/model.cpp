/*
 * Turns a serial number into a Kindle model, tells which formats and companion files go with it,
 * and settles the key by which a book is known on the device. That key is chosen by
 * stable_book_key_for, written into the book through send_exth_edits_for and used again by
 * thumbnail_name as part of a cover's file name, so these three have to agree on it. No state is
 * kept between calls.
 */
#include "core/kindle/model.h"

#include <algorithm>
#include <span>

#include "core/base/ascii.h"
#include "core/base/ids.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/devices/volume/files.h"

namespace kindle {
namespace {

using model::IdentifierScheme;

// The codes of a row all have the same width and exactly one blank between them, because look_up
// steps by that width plus one: "02 03" is read at 0 and at 3.
struct Row {
  std::string_view codes;  // with blanks between them
  KindleModel model;
};
// Matched with the two characters from index 2 of the serial: "B024…" gives "24", a Kindle
// Paperwhite.
constexpr Row older[] = {
    {"01", {"Kindle 1", "K1"}},
    {"02 03", {"Kindle 2", "K2"}},
    {"04 05", {"Kindle DX", "DX"}},
    {"09", {"Kindle DX Graphite", "DXG"}},
    {"06 08 0A", {"Kindle 3", "K3"}},
    {"0C", {"Kindle Paperwhite (pre-release)", "PW"}},
    {"0E 23", {"Kindle 4", "K4"}},
    {"0F 10 11", {"Kindle Touch", "KT"}},
    {"12", {"Kindle 5", "KT"}},
    {"24 1B 1C 1D 1F 20", {"Kindle Paperwhite", "PW1"}},
    {"D4 5A D5 D6 D7 D8 F2 17 60 62 5F 61", {"Kindle Paperwhite 2", "PW2"}},
    {"C6 DD", {"Kindle (2014)", "KT2"}},
    {"13 54 53 2A 52 4F", {"Kindle Voyage", "KV"}},
};
// Matched with three characters of a serial that starts with G: in "G090G1…" those from index 3
// are "0G1", a Kindle Paperwhite 3.
constexpr Row newer[] = {
    {"0G1 0G2 0G4 0G5 0G6 0G7 0KB 0KC 0KE 0KF 0LK 0LL", {"Kindle Paperwhite 3", "PW3"}},
    {"0GC 0GD 0GR 0GU 0GT", {"Kindle Oasis", "KOA"}},
    {"0K9 0KA", {"Kindle (2016)", "KT3"}},
    {"0P8 0S1 0SA 0S2 0P1", {"Kindle Oasis 2", "KOA2"}},
    {"0PP 0T6 0T1 0T2 102 0T3 16T 16Q 16U 16V 103 16R 16S", {"Kindle Paperwhite 4", "PW4"}},
    {"10L 0WH 0VB 0WF", {"Kindle (2019)", "KT4"}},
    {"11L 0WQ 0WN 0WM 0WL 0WP", {"Kindle Oasis 3", "KOA3"}},
    {"1LG 1PX 2BH 2DK 21A 219", {"Kindle Paperwhite 5", "PW5"}},
    {"2AQ 2AP", {"Kindle (2022)", "KT5"}},
    {"227 23M 23L", {"Kindle Scribe", "KS"}},
};

std::optional<KindleModel> look_up(std::span<const Row> rows, std::string_view serial, std::size_t at,
                                   std::size_t size) {
  // A serial too short to hold a code counts as not found; substr would throw if it began past the
  // end.
  if (serial.size() < at + size) return {};
  for (const Row& row : rows)
    for (std::size_t code = 0; code < row.codes.size(); code += size + 1)
      if (row.codes.substr(code, size) == serial.substr(at, size)) return row.model;
  return {};
}

bool is_letter_or_digit(char c) { return core::is_letter(c) || core::is_digit(c); }

}  // namespace

std::optional<KindleMode> mode_of(std::uint16_t product_id) {
  switch (product_id) {
    case 0x0001: return KindleMode::first;
    case 0x0003: return KindleMode::second;
    case 0x0002:
    case 0x0004:
    case 0x0324: return KindleMode::third;
    default: return {};
  }
}

KindleModel model_from_serial(std::string_view text) {
  const std::string serial = core::upper_ascii(core::trim(text));
  const bool is_newer = serial.starts_with('G');
  auto found = is_newer ? look_up(newer, serial, 3, 3) : look_up(older, serial, 2, 2);
  // Index 3 is tried first, and only when it yields no known code is the one at index 4 looked up.
  if (!found && is_newer) found = look_up(newer, serial, 4, 3);
  // The empty code matches none of the exceptions in send_formats, so for an unknown model the
  // mode alone decides there.
  return found.value_or(KindleModel{"Kindle (unknown model)", ""});
}

std::vector<model::BookFormat> send_formats(KindleMode mode, std::string_view model_code, bool azw3_on_old_firmware) {
  using enum model::BookFormat::Kind;
  if (mode == KindleMode::first) return {mobi, txt};
  if (mode == KindleMode::second || model_code == "K2") return {mobi, pdf, txt};
  // With azw3_on_old_firmware these two models fall through to the list below, where azw3 leads
  // and kfx is included.
  if ((model_code == "K3" || model_code == "K4") && !azw3_on_old_firmware) return {mobi, azw3, pdf, txt};
  return {azw3, mobi, kfx, pdf, txt};
}

std::vector<std::string> sidecars(bool extended) {
  std::vector<std::string> endings{".mbp", ".tan", ".pdr", ".ea", ".apnx", ".phl"};
  if (extended) endings.insert(endings.end(), {".mbp1", ".mbs", ".sdr", ".han"});
  return endings;
}

devices::NamingOptions naming() {
  return {.pattern = "{title} - {authors}", .title_as_is = true, .use_subdirs = false};
}

// The book's ending is dropped before ".sdr" is added, so "Dune.azw3" and "Dune.mobi" in one
// folder share a sidecar folder.
std::string sidecar_folder(std::string_view book_path) {
  return devices::join_path(devices::folder_of(book_path), devices::stem_of(devices::name_of(book_path))) + ".sdr";
}

std::string extension_of(std::string_view path) {
  // Only the last part of the path is searched, or a dot in a folder's name would pass for the
  // start of an ending.
  const std::string_view name = devices::name_of(path);
  const std::size_t dot = name.rfind('.');
  return dot == name.npos ? "" : core::lower_ascii(name.substr(dot + 1));
}

bool is_real_asin(std::string_view text) {
  return text.size() == 10 && std::ranges::all_of(text, is_letter_or_digit) && core::upper_ascii(text) == text;
}

std::optional<std::string> thumbnail_name(const std::optional<std::string>& asin,
                                          const std::optional<std::string>& content_type) {
  if (!asin || asin->empty() || !content_type || content_type->empty()) return {};
  const std::string keys = *asin + "_" + *content_type;
  const auto is_refused = [](char c) {
    // Where char is signed, the bytes of UTF-8 letters are negative and without the cast would
    // pass for control characters.
    return static_cast<unsigned char>(c) < 0x20 || std::string_view(R"("*/:<>?\|)").contains(c);
  };
  if (std::ranges::none_of(keys, is_refused)) return "thumbnail_" + keys + "_portrait.jpg";
  core::log(core::Level::warn, "qvl_kindle::model", "thumbnail key has characters FAT can't hold; no thumbnail");
  return {};
}

std::optional<AmazonName> parse_amazon_name(std::string_view rest) {
  // Cuts rest at the first place where the tag stands, and leaves it alone when there is none. The
  // && chain below relies on running from left to right, since each call starts where the one
  // before stopped: "Dune-asin_B00ABCDEFG-type_EBOK-v_1" gives "Dune", "B00ABCDEFG" and "EBOK" and
  // leaves "1", which must be all digits.
  const auto take = [&](std::string_view tag, std::string& before) {
    const std::size_t at = rest.find(tag);
    if (at == rest.npos) return false;
    before = rest.substr(0, at);
    rest.remove_prefix(at + tag.size());
    return true;
  };
  AmazonName name;
  const bool is_sound = take("-asin_", name.title) && take("-type_", name.asin) && take("-v_", name.cde_type) &&
                        name.asin.size() >= 10 && std::ranges::all_of(name.asin, is_letter_or_digit) &&
                        name.cde_type.size() == 4 &&
                        std::ranges::all_of(name.cde_type, [](char c) { return is_letter_or_digit(c) || c == '_'; }) &&
                        !rest.empty() && std::ranges::all_of(rest, core::is_digit);
  return is_sound ? std::optional(std::move(name)) : std::nullopt;
}

// The first usable source wins: the library's id, the first uuid among the identifiers, the ASIN
// in the file, and last a key made from the digest. An id that doesn't parse is passed over
// without an error.
std::string stable_book_key_for(const BookIdentity& book) {
  if (const auto id = core::Id::parse_hyphenated(core::trim(book.library_book_id.value_or("")))) return id.text();

  const auto uuid = std::ranges::find(book.identifiers, IdentifierScheme::uuid,
                                      [](const model::Identifier& identifier) { return identifier.scheme.kind; });
  if (uuid != book.identifiers.end()) {
    constexpr std::string_view prefix = "urn:uuid:";
    std::string_view text = core::trim(uuid->value);
    while (text.starts_with(prefix)) text.remove_prefix(prefix.size());
    if (const auto id = core::Id::parse_hyphenated(text)) return id.text();
  }
  // A carried value will do if it can stand in a thumbnail's file name, even where is_real_asin
  // would refuse it. A missing or empty one gives no name and so falls through to the digest.
  if (thumbnail_name(book.carried_asin, "EBOK")) return *book.carried_asin;

  // Thumbnails on readers are named after this key: the label never changes.
  using namespace std::string_view_literals;
  const std::string_view digest(reinterpret_cast<const char*>(book.digest.data()), book.digest.size());
  // The sv literal keeps the zero byte at the end of the label, so it is hashed as well; dropping
  // it would change the keys made here.
  return core::Id::from_digest(core::Blake3().add("quarrendel/kindle-msc/book-key/v1\0"sv).add(digest).digest()).text();
}

std::vector<formats::mobi::ExthEdit> send_exth_edits_for(const BookIdentity& book, bool is_personal_document) {
  namespace exth = formats::mobi::exth;
  if (is_personal_document) return {{exth::asin}, {exth::second_asin}, {exth::content_type, "PDOC"}};

  std::optional<std::string> asin;
  // The first real ASIN in the list counts; the one carried in the file is asked only when the
  // list has none.
  for (const model::Identifier& identifier : book.identifiers)
    if (!asin && identifier.scheme.kind == IdentifierScheme::asin && is_real_asin(core::trim(identifier.value)))
      asin = core::trim(identifier.value);
  if (!asin && is_real_asin(book.carried_asin.value_or(""))) asin = book.carried_asin;
  return {
      {exth::asin, asin ? *asin : stable_book_key_for(book)}, {exth::second_asin, asin}, {exth::content_type, "EBOK"}};
}

}  // namespace kindle
