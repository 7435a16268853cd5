#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/library/metadata_form.h"
#include "core/service/account.h"
#include "core/sync/edits.h"

// What the reader changes about books. All run on Context::edits.
namespace features {

model::BookSummary update_metadata(service::Account& account, const core::Id& book, const model::MetadataInput& input);
model::BookSummary replace_tags(service::Account& account, const core::Id& book, std::span<const std::string> tags);
model::BookSummary set_genre_hidden(service::Account& account, const core::Id& book, std::string_view genre,
                                    bool hidden);
void set_tag(service::Account& account, std::span<const core::Id> books, std::string_view tag, bool present);
std::uint32_t delete_books(service::Account& account, std::span<const core::Id> books);  // how many were there

// The edits that give a book these tags too. What can't be a tag is left out.
core::sync::Edits tag_additions(const service::Account& account, const core::Id& book,
                                std::span<const std::string> tags);

// `Cache::record` takes all edits or none: one that it would refuse is left out beforehand.
bool would_be_refused(model::SyncOp edit, const cache::Cache& cache, std::uint64_t now_ms);

// The first edit of a book's metadata has to come with these: old books have no record of what their file says, and an
// edit would replace it.
core::sync::Edits keep_file_metadata(const service::Account& account, const core::Id& book);

// What the reader has said of a book before the service had read its file: once that is known it is newer, so they say
// it again. Whether nothing more can come between.
bool repeat_early_details(service::Account& account, const core::Id& book);

}  // namespace features
