#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/formats/bytes.h"

// What a Kobo makes of a book's file.
namespace kobo {

// What it notes when it first looks into the file, and shows from then on: the pages of the book and its contents.
// Empty for a file that has none, or can't be read.
std::vector<std::string> chapters(formats::ByteView book);

// It takes the first page for a cover, and shows it without margins. So a KEPUB that begins with text gets an empty
// page before it. Nothing for one that needs none: it begins with a picture, or with the few lines that name the book.
std::optional<std::string> with_front_page(formats::ByteView kepub);

}  // namespace kobo
