#pragma once
#include <optional>
#include <string>

#include "core/formats/bytes.h"
#include "core/model/library/book.h"

namespace convert {

// The same book with this title and these authors in its file, since readers show what that says. Nothing when it says
// so already in a way that they can read, or can't be changed without harm. Both throw FormatError.
std::optional<std::string> retitled_epub(formats::ByteView epub, const model::BookMetadata& names);
std::optional<std::string> retitled_pdf(formats::ByteView file, const model::BookMetadata& names);

}  // namespace convert
