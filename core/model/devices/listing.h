#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/base/ids.h"
#include "core/model/devices/book.h"

// The books of an e-reader, as they are shown beside those of the library.
namespace model {

struct DeviceReadingProgress {
  std::optional<std::uint8_t> percent;
  bool approximate = false;
  std::optional<std::string> last_read;
  bool opened = false, reached_end = false;
  std::string label, short_label;  // "On Kobo: 42%", "42 %"
  bool operator==(const DeviceReadingProgress&) const = default;
};

struct ProgressFacts {
  std::optional<float> percent;
  bool approximate = false;
  std::optional<std::string> last_read;
  bool opened = false, reached_end = false, finished = false;
};
DeviceReadingProgress progress_view(const ProgressFacts& facts, std::string_view family);
bool offers_mark_read(const std::optional<DeviceReadingProgress>& progress, bool library_says_read);

struct DeviceBookDetail {
  std::string device_key, path, title;
  std::vector<std::string> authors;
  BookFormat format;
  std::uint64_t size = 0;
  StorageId storage{};
  std::optional<std::string> series, language, publisher;
  std::vector<Identifier> identifiers;
  std::optional<core::Id> library_book_id;    // of which it is a copy
  std::optional<PossibleBook> possible_book;  // else
  bool is_kept = false;                       // the library has this very file, or the one that it was made from
  std::optional<std::string> read_only_reason;
  bool can_update_in_place = false;
  std::optional<DeviceReadingProgress> progress;
  std::optional<std::string> protection_note;
  bool operator==(const DeviceBookDetail&) const = default;
};

enum class DevicePresenceState { on_device, update_available, not_on_device, unknown };

struct BookDevicePresence {
  core::Id book_id;
  std::string device_id, device_name;
  DevicePresenceState state{};
  std::optional<std::string> device_key;  // where it is on the reader
  bool is_kept = false;                   // as in DeviceBookDetail
  bool operator==(const BookDevicePresence&) const = default;
};
std::string presence_label(const BookDevicePresence& presence);  // "Update available on Kobo Clara"

std::string display_title(const DeviceBook& book);   // without a title, the file's name without its ending
std::string format_label(const BookFormat& format);  // "AZW3"

bool is_kobo_store_book(const DeviceBook& book, DeviceKind kind);
std::optional<std::string> edit_access(const DeviceBook& book, DeviceKind kind);  // why it may not be rewritten

// Copy protection goes by the words of BookDocument::protection.
inline constexpr std::string_view kindle_store = "kindle_store", kobo_store = "kobo_store", adobe = "adobe";
// As far as the listing tells; what only the file's bytes tell is for those who have them.
std::optional<std::string> listed_protection(const DeviceBook& book, DeviceKind kind);
std::string protected_problem(std::string_view protection);  // why it is not sent; see also protection_note
core::CoreError protected_refusal(std::string_view protection);
std::string too_big_text(std::uint64_t size, std::uint64_t limit);  // of a `file_too_large`

// The format in which a book reaches a reader that takes `accepted`: its own, one that it is converted to, or none.
std::optional<BookFormat> route(const std::vector<BookFormat>& accepted, const BookFormat& format,
                                bool (*converts)(const BookFormat& from, const BookFormat& to));

}  // namespace model
