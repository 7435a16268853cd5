#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/clock.h"
#include "core/calibre/read_columns.h"
#include "core/service/account.h"

// What an import keeps of a calibre library's books.
namespace features {

struct SyncPass;

// The note under a book's key names the library book that it became. It outlasts a move of a library that has an id.
std::string library_key(const calibre::Library& library);
std::string book_key(std::string_view library_key, const calibre::Book& book);

std::vector<std::string> ratings_csv(std::span<const calibre::Book> books);  // files, each with as many as it may have

// What an import is about to bring, noted by the digest of the file: it may be stopped before the service has read
// that.
struct CalibreCopy {
  std::string book_key;
  bool was_here = false;                        // the file
  std::optional<model::BookMetadata> metadata;  // none: noted by an older program
  std::optional<std::string> read_on;           // empty: on no known day
};
JSON_DECLARE(CalibreCopy);
CalibreCopy noted_copy(const std::string& details);
CalibreCopy calibre_copy(std::string book_key, const calibre::Book& from, const calibre::ReadColumns& columns);

// Gives `book` calibre's details and tags, but for values that the library would refuse, and for those that somebody
// has set or taken away. One that never had a reading status takes calibre's: then it says true. Runs on
// Context::edits.
bool apply_calibre(service::Account& account, const core::Clock& clock, const CalibreCopy& from, const core::Id& book);

// Once the import has ended: gives the book its details where that is still to be done. If the file was damaged, its
// copy goes when another of the book's files has brought a sound one. False: none has yet.
bool end_calibre_copy(const SyncPass& pass, const std::string& digest, const std::string& details);

}  // namespace features
