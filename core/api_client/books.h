#pragma once
#include <optional>

#include "core/api_client/client.h"
#include "core/model/library/book.h"
#include "core/model/library/storage.h"

namespace api_client {

RequestFor<model::Book> fetch_book(const core::Id& book);
// How to fetch the book's own file, or a copy or picture that the service has made of it; see transfers.h.
RequestFor<model::DownloadTicket> download_ticket(const core::Id& book, std::optional<model::ArtefactKind> artefact);
// Has the service make one. Gives how far it is.
RequestFor<model::Artefact> request_artefact(const core::Id& book, model::ArtefactKind kind);

}  // namespace api_client
