/*
 * Declares the requests for catalogue works, series, authors and pictures, and for linking a book
 * to an edition.
 */
#pragma once
#include "core/api_client/client.h"
#include "core/model/catalog/records.h"

namespace api_client {

RequestFor<model::Work> catalog_work(const core::Id& work);
// Without a country the query is left out.
RequestFor<model::BuyLinks> buy_links(const core::Id& work, const std::optional<std::string>& country);
RequestFor<model::CatalogSeries> catalog_series(const core::Id& series);
// Gives at most one page of 20 and has no way to ask for the next.
RequestFor<model::CatalogSearchPage> search_catalog(const std::string& query);

RequestFor<model::AuthorDetail> catalog_author(const core::Id& author);
RequestFor<model::AuthorResolveResponse> resolve_author(const model::AuthorResolveRequest& who);
RequestFor<model::Page<model::AuthorWork>> author_works(const core::Id& author, const model::Cursor& cursor);

// Their answers are pictures.
Request catalog_cover(const core::Id& cover);
Request author_photo(const core::Id& author);

// The edition goes in the body and the book in the path, so swapping the two ids compiles but
// links the wrong things.
RequestFor<model::LibraryLink> link_book(const core::Id& book, const core::Id& edition);
Request unlink_book(const core::Id& book);  // its work is not offered for it again
Request reject_suggestion(const core::Id& book);

}  // namespace api_client
