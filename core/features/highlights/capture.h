#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/base/workers.h"
#include "core/features/library/match.h"
#include "core/model/devices/book.h"
#include "core/model/devices/reports.h"
#include "core/service/account.h"

// Highlights, notes and bookmarks of an e-reader become highlights of the library.
namespace features {

// What a reader is called in its highlights and progress. The same on all computers of an account, and no clue to its
// serial number.
struct SourceIds {
  std::string id;
  std::optional<std::string> former;  // what it was called before the account's salt had come
  bool operator==(const SourceIds&) const = default;
};
SourceIds source_device_ids(model::Vendor vendor, const std::optional<std::string>& serial, std::string_view stable_id,
                            const std::optional<core::Digest>& salt);

struct HighlightCapture {
  model::Vendor vendor{};
  SourceIds source;
  std::vector<model::DeviceAnnotation> annotations;  // all that the reader has, in its order
  std::vector<model::DeviceBook> books;
  std::map<std::string, core::Id> library_books;  // those of `books` that are known to be copies, by their keys
};

// Records what is new or changed. A note that is stored stays, and so does a deletion. What a Kobo no longer has is
// marked and kept. What came from another reader that holds the same is known again. It compares on the caller's
// thread, and records on that of `edits` in short portions, between which the reader's own edits come in and `stop`
// ends it: the next capture goes on from there. One at a time for an account.
model::HighlightCaptureReport capture_highlights(core::Workers& edits, service::Account& account,
                                                 const core::Clock& clock, const HighlightCapture& capture,
                                                 const MatchIndex& library, const core::Stop& stop);

}  // namespace features
