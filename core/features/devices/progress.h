#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/features/devices/listing.h"
#include "core/formats/mobi.h"
#include "core/model/devices/reports.h"

// What was done on a reader: how far its books were read, and what was marked in them.
namespace features {

// How long a book is, by the library's file, for a reader that tells only where it stands.
struct LibraryCopy {
  formats::mobi::TextLengths text;
  std::optional<std::uint32_t> page_count;
  static LibraryCopy from_bytes(std::string_view file);  // never fails
};
model::ProgressFacts compute_progress(const model::RawProgress& raw, const LibraryCopy& copy);

// Of all listed books: kept for the reader's page, and recorded in the library. Gives the number of reading statuses
// that this has changed.
std::uint32_t capture_progress(DeviceService& service, const std::shared_ptr<OpenDevice>& reader,
                               service::Account& account, const core::Stop& stop);

// Of a book that comes into the library: what its reader tells while it is there (nothing where the listing has it
// already), and that number once the library has the book.
std::optional<model::RawProgress> ask_progress(const DeviceJob& job, const model::DeviceBook& book);
std::uint32_t record_progress(DeviceService& service, const OpenDevice& reader, service::Account& account,
                              const model::DeviceBook& book, const std::optional<model::RawProgress>& told,
                              const core::Id& library_book);

// On a reader that can note it. The library is the caller's to change.
model::DeviceMarkReadOutcome mark_read_on_device(DeviceService& service, const std::string& id, const std::string& key,
                                                 const core::Stop& stop);

model::HighlightCaptureReport import_highlights(DeviceService& service, const std::string& id,
                                                const DeviceReport& report, const core::Stop& stop);
// The same by the last listing, unless this account has them since the reader was opened.
void take_in_marks(DeviceService& service, const std::shared_ptr<OpenDevice>& reader, service::Account& account,
                   const core::Stop& stop);

// What was read and marked in these books comes into the library before they are removed or written over: with a book a
// reader forgets both. Throws what the user is told when that can't be done, and then the books have to stay.
void take_in_first(DeviceService& service, DeviceJob& job, const std::shared_ptr<service::Account>& account,
                   const std::vector<model::DeviceBook>& books);

}  // namespace features
