/*
 * Declares the changes to a book's metadata, tags, genres and collections, and the deletion of
 * books. Changes to one book give back its summary; those that take a span of ids cover a whole
 * selection in one call.
 */
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/book.h"
#include "core/model/metadata_form.h"
#include "core/service/account.h"

// What the reader changes about books. All run on Context::edits.
namespace features {

// Arguments are borrowed throughout, so work queued for later must own its strings and ids.
model::BookSummary update_metadata(service::Account& account, const core::Id& book, const model::MetadataInput& input);
model::BookSummary replace_tags(service::Account& account, const core::Id& book, std::span<const std::string> tags);
model::BookSummary set_genre_hidden(service::Account& account, const core::Id& book, std::string_view genre,
                                    bool hidden);
void set_tag(service::Account& account, std::span<const core::Id> books, std::string_view tag, bool present);
void set_collection(service::Account& account, std::span<const core::Id> books, std::string_view collection,
                    bool present);
std::uint32_t delete_books(service::Account& account, std::span<const core::Id> books);  // how many were there

}  // namespace features
