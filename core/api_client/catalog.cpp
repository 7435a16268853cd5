/*
 * Builds the requests for catalogue records and pictures, and for the link between a book of the
 * library and the catalogue. Three small address helpers give the stems that several requests
 * extend, so a changed path needs changing in one place.
 */
#include "core/api_client/catalog.h"

#include "core/api_client/addresses.h"

namespace api_client {
namespace {

using core::Id;

std::string catalog_address(const Id& work) { return "/v1/catalog/works/" + work.text(); }
std::string author_address(const Id& author) { return "/v1/catalog/authors/" + author.text(); }
std::string link_address(const Id& book) { return "/v1/books/" + book.text() + "/link"; }

}  // namespace

RequestFor<model::Work> catalog_work(const Id& work) { return {{.address = catalog_address(work)}}; }

RequestFor<model::BuyLinks> buy_links(const Id& work, const std::optional<std::string>& country) {
  return {{.address = with_query(catalog_address(work) + "/buy", {{"country", country}})}};
}

RequestFor<model::CatalogSeries> catalog_series(const Id& series) {
  return {{.address = "/v1/catalog/series/" + series.text()}};
}

// The limit is fixed at 20 and no cursor is sent, so a search yields one page.
RequestFor<model::CatalogSearchPage> search_catalog(const std::string& query) {
  return {{.address = with_query("/v1/catalog/search", {{"q", query}, {"limit", "20"}})}};
}

RequestFor<model::AuthorDetail> catalog_author(const Id& author) { return {{.address = author_address(author)}}; }

RequestFor<model::AuthorResolveResponse> resolve_author(const model::AuthorResolveRequest& who) {
  // These braces fill Request by position: method, address, body. Reordering its members would
  // break this and the similar calls below.
  return {{"POST", "/v1/catalog/authors/resolve", json_body(who)}};
}

// Asks for 100 works at a time; the cursor chooses which.
RequestFor<model::Page<model::AuthorWork>> author_works(const Id& author, const model::Cursor& cursor) {
  return {{.address = with_query(author_address(author) + "/works", {{"cursor", cursor}, {"limit", "100"}})}};
}

Request catalog_cover(const Id& cover) { return {.address = "/v1/catalog/covers/" + cover.text()}; }
Request author_photo(const Id& author) { return {.address = author_address(author) + "/photo"}; }

RequestFor<model::LibraryLink> link_book(const Id& book, const Id& edition) {
  return {{"PUT", link_address(book), json_body(model::LinkRequest{edition})}};
}
// Deletes the link itself, with the rejection fixed in the query, whereas reject_suggestion
// deletes the suggestion beneath the same address.
Request unlink_book(const Id& book) { return {"DELETE", link_address(book) + "?reject=true"}; }
Request reject_suggestion(const Id& book) { return {"DELETE", link_address(book) + "/suggestion"}; }

}  // namespace api_client
