#pragma once
#include <filesystem>

#include "core/service/core.h"

namespace service {

struct Imported {
  core::Id book_id;           // it comes into the library with the next sync
  bool deduplicated = false;  // the service had the file already
};

// Sends a book file to the service, which makes a book of it, and keeps a copy of the file here.
Imported import_file(Core& core, Account& account, const std::filesystem::path& path, const Uploads::Report& report,
                     const core::Stop& stop);

}  // namespace service
