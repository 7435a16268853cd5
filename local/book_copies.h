#pragma once
#include <optional>
#include <string>

#include "core/base/stop.h"
#include "core/formats/bytes.h"
#include "core/model/library/book.h"
#include "core/model/library/storage.h"

namespace local {

// What a book's file says of itself. One that cannot be read is known by its name alone.
struct BookFacts {
  model::BookMetadata metadata;
  std::optional<std::string> protection, cover;  // the cover by the hash of its bytes
  bool damaged = false;                          // begins like a book and cannot be opened
};
BookFacts read_book(formats::ByteView file, const std::string& filename);

// A file made of a book's file, or why there is none.
struct BookCopy {
  model::Artefact about;
  std::string bytes, extension;
};
BookCopy make_copy(formats::ByteView file, model::ArtefactKind kind, const core::Stop& stop);

}  // namespace local
