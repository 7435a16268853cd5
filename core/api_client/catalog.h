#pragma once
#include "core/api_client/client.h"
#include "core/model/catalog/records.h"

namespace api_client {

RequestFor<model::Work> catalog_work(const core::Id& work);

}  // namespace api_client
