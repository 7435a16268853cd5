#pragma once
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "core/model/library/format.h"
#include "core/model/library/lists.h"
#include "core/model/progress.h"
#include "core/model/reader/copy_state.h"
#include "core/service/core.h"

// The files of books on this computer. What the reader can't show itself, a Kindle book, it reads from a copy: an EPUB
// that the service or this program made of the book's file.
namespace features {

using model::CopyState;

// Nothing when the book's file has changed since.
std::optional<CopyState> copy_state(const service::Account& account, const model::BookSummary& book);
void save_copy_state(service::Account& account, const core::Id& book, const CopyState& state);

// The reading copy of the book's present file. Counts as use, as the next ones.
std::optional<std::filesystem::path> cached_reading_copy(service::Account& account, const model::BookSummary& book);
bool is_downloaded(service::Account& account, const model::BookSummary& book);

// The last one stored of that kind, though the book's file may have changed since.
std::optional<std::filesystem::path> earlier_file(service::Account& account, const core::Id& book,
                                                  cache::BlobKind kind);

// By the first bytes of the file, if it is here, where the media type leaves it open. Nothing: it can't be told.
std::optional<model::BookFormat> book_format(service::Account& account, const model::BookSummary& book);

std::filesystem::path store_file(service::Account& account, const core::Id& book, std::string_view bytes,
                                 cache::BlobKind kind, const std::function<void(model::Progress)>& report);

}  // namespace features
