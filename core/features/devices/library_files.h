#pragma once
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/features/context.h"
#include "core/model/library/book.h"

// The library's side of books that go to a reader or come from one. Its failures are no DeviceError.
namespace features {

model::BookFormat format_to_send(service::Account& account, const model::BookSummary& book);  // EPUB when none is known
// Its own if that is accepted, else the first that it can be converted to.
std::optional<model::BookFormat> route(const std::vector<model::BookFormat>& accepted, const model::BookFormat& format);

struct LibraryFile {
  model::BookSummary book;
  std::filesystem::path path;
  model::BookFormat format;
};
// Throws for a book that is not in the library, not on this computer, or copy-protected.
LibraryFile file_to_send(service::Account& account, const core::Id& book);

// After a reader's book was imported: fetches it from the service, and adds what the service could not tell from the
// file. Never fails, though the service is away; `stop` ends only the waiting for it.
void settle_device_book(const Context& context, std::shared_ptr<service::Account> account, const core::Id& book,
                        const model::BookMetadata& listed, const std::optional<std::string>& protection,
                        const core::Stop& stop);

}  // namespace features
