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
// Where it has an older copy with the chapters `known`, the book stays with or without that page as it is there, though
// it may have another title now: the reader keeps the place only with its chapters.
std::optional<std::string> with_front_page(formats::ByteView kepub, const std::vector<std::string>& known = {});

}  // namespace kobo
