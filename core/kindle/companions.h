#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/devices/device.h"
#include "core/devices/volume/files.h"
#include "core/formats/bytes.h"

// What a book needs before it goes to a Kindle, and the page file that follows it.
namespace kindle {

// Gives a MOBI or AZW3 of up to 512 MiB the keys that its thumbnail is named by, and the names that the request has for
// it. The request then holds these bytes and their digest. Nothing for any other book, which is sent as it is and has
// no companions.
std::optional<std::string> prepare(devices::SendRequest& request, std::string_view log_target, const core::Stop& stop);

// A newer Kindle looks for the page file in the book's sidecar folder, an older one beside the book.
std::string apnx_path(std::string_view book_path, bool in_sidecar_folder);
// A page file that we did not write stays. Never fails: it logs.
void write_apnx(devices::ReaderFiles& storage, const std::string& path, formats::ByteView book,
                std::string_view log_target);

}  // namespace kindle
