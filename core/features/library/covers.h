#pragma once
#include <cstddef>

#include "core/base/stop.h"
#include "core/features/context.h"
#include "core/interface/library.h"

namespace features {

// The book's cover, if it is on this computer. Counts as use.
std::optional<std::filesystem::path> cover_path(service::Account& account, const core::Id& book,
                                                interface::CoverSize size);

// The cover of the library's copy, else the catalog's.
std::optional<std::filesystem::path> work_cover_path(service::Account& account, const core::Id& work,
                                                     interface::CoverSize size);

std::optional<std::filesystem::path> author_photo_path(service::Account& account, const core::Id& author);
std::optional<std::filesystem::path> fetch_author_photo(const Context& context, const core::Id& author,
                                                        const core::Stop& stop);

// Every picture from the service passes here before anybody decodes it. Throws when it is no JPEG, PNG or WebP image,
// or when it would take too much memory.
void check_picture(const std::string& bytes);

// Fetches missing thumbnails, at most so many, the first by title. Those that fail are tried again after a later sync.
void prefetch_thumbnails(const Context& context, std::size_t limit, const core::Stop& stop);

// After a sync that went well: fetches a few, without waiting for them.
void start_prefetch(const Context& context);

}  // namespace features
