#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/digest.h"
#include "core/devices/volume/naming.h"
#include "core/formats/mobi_write.h"
#include "core/model/library/book.h"

// What is known of Kindles and of their book files, as a disk and over MTP alike.
namespace kindle {

// The generations of those that mount as a disk. Only the last has thumbnails and tells how far a book was read.
enum class KindleMode { first, second, third };
std::optional<KindleMode> mode_of(std::uint16_t product_id);

struct KindleModel {
  std::string_view name, code;
};
KindleModel model_from_serial(std::string_view serial);

// The preferred first.
std::vector<model::BookFormat> send_formats(KindleMode mode, std::string_view model_code, bool azw3_on_old_firmware);
std::vector<std::string> sidecars(bool extended);  // endings of what goes with a book
devices::NamingOptions naming();

constexpr std::string_view documents = "documents";
std::string sidecar_folder(std::string_view book_path);  // "documents/Dune.sdr"
std::string extension_of(std::string_view path);         // in lower case, without its dot; empty when there is none

bool is_real_asin(std::string_view text);
std::optional<std::string> thumbnail_name(const std::optional<std::string>& asin,
                                          const std::optional<std::string>& content_type);

// The store calls its files "Dune-asin_B00ABCDEFG-type_EBOK-v_1".
struct AmazonName {
  std::string title, asin, cde_type;
};
std::optional<AmazonName> parse_amazon_name(std::string_view stem);

// A Kindle shows a cover only for a book with an ASIN, so one that has none gets a key in its place.
struct BookIdentity {
  std::optional<std::string> library_book_id;
  std::vector<model::Identifier> identifiers;
  std::optional<std::string> carried_asin;  // in its file
  core::Digest digest{};
};
std::string stable_book_key_for(const BookIdentity& book);
std::vector<formats::mobi::ExthEdit> send_exth_edits_for(const BookIdentity& book, bool is_personal_document);

}  // namespace kindle
