/*
 * Builds the requests for a book's record, its download and the making of an artefact from it.
 */
#include "core/api_client/books.h"

#include "core/api_client/addresses.h"

namespace api_client {

RequestFor<model::Book> fetch_book(const core::Id& book) { return {{.address = "/v1/books/" + book.text()}}; }

RequestFor<model::DownloadTicket> download_ticket(const core::Id& book, std::optional<model::ArtefactKind> artefact) {
  std::optional<std::string> name;
  // The enum's JSON name doubles as the query value. Without an artefact the pair is dropped and
  // the address ends in "/download".
  if (artefact) name = *json::to_value(*artefact).text();
  return {{.address = with_query("/v1/books/" + book.text() + "/download", {{"artefact", name}})}};
}

RequestFor<model::Artefact> request_artefact(const core::Id& book, model::ArtefactKind kind) {
  return {{.method = "POST",
           .address = "/v1/books/" + book.text() + "/artefacts",
           .body = json_body(model::RequestArtefact{kind})}};
}

}  // namespace api_client
