#pragma once
#include <cstdint>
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

// What a reader tells of a book that comes into the library from it.
struct ListedBook {
  model::BookMetadata metadata;
  std::optional<std::string> protection;
  std::uint64_t noted_ms = 0;
  std::optional<core::Id> id{};  // in the library, from its upload on
};
JSON_DECLARE(ListedBook);

// Before its import: all of it is owed from then on, wherever the program ends.
void owe_device_book(service::Account& account, const core::Digest& file, const ListedBook& listed);

// After its import: notes the protection, which can't wait, and fetches the book from the service. Never fails, though
// that is away; `stop` ends only the waiting for it.
void settle_device_book(const Context& context, std::shared_ptr<service::Account> account, const core::Digest& file,
                        const ListedBook& listed, const core::Stop& stop);

// Names the book where the service could not, once that has read the file. Whether nothing more is owed of it.
struct SyncPass;
bool describe_device_book(SyncPass& pass, const cache::Owed& owed);

// Uploaded from a reader, and not here yet.
bool is_on_its_way(const service::Account& account, const core::Id& book);

}  // namespace features
