#include "core/api_client/catalog.h"

namespace api_client {

RequestFor<model::Work> catalog_work(const core::Id& work) { return {{.address = "/v1/catalog/works/" + work.text()}}; }

}  // namespace api_client
