#pragma once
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

// Gives `book` calibre's details and tags, but for values that the library would refuse, and for those that somebody
// has set or taken away. One that never had a reading status takes calibre's: then it says true. Runs on
// Context::edits.
bool apply_calibre(service::Account& account, const core::Clock& clock, const calibre::Book& from, const core::Id& book,
                   const calibre::ReadColumns& columns);

// What has become of a file of the calibre book with this key that an import was about to bring. If it was damaged, its
// copy goes once another of the book's files has brought a sound one. False: none has yet.
bool end_calibre_copy(const SyncPass& pass, const std::string& digest, const std::string& book_key);

}  // namespace features
