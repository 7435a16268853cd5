#pragma once
#include <string_view>

#include "core/kindle/records.h"
#include "core/mtp/client.h"

namespace kindle {

struct Inferred {
  ListedMeta meta;
  bool is_lasting = true;  // false: a read has failed, and the next listing may learn more
};

// What a book on a Kindle is, from the cheapest source that tells: its head, the metadata beside a KFX book, a small
// KFX book itself, its name. Fails only when it is stopped, or the reader or its session has gone.
Inferred infer_metadata(mtp::Client& client, mtp::StorageId storage, const mtp::Found& book, const core::Stop& stop);

model::BookMetadata meta_from_file_name(std::string_view name);

}  // namespace kindle
