#pragma once
#include <filesystem>
#include <functional>
#include <string>

#include "core/features/context.h"

namespace features {

struct Imported {
  core::Id book_id;           // it comes into the library with the next sync
  bool deduplicated = false;  // the service had the file already
};

// Every way of adding books leads here: sends the file to the service, which makes a book of it, and keeps a copy here.
// When its book has just been deleted, that deletion goes out first. `before` gets the file's digest, and may note what
// is owed from then on.
Imported import_file(const Context& context, service::Account& account, const std::filesystem::path& path,
                     const service::Uploads::Report& report, const core::Stop& stop,
                     const std::function<void(const std::string&)>& before = {});

}  // namespace features
