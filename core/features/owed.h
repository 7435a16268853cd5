#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/cache/cache.h"
#include "core/json/codec.h"

// Many a deed has a second half: what was said of a work at the service still goes into the library, a book that came
// from an e-reader still gets its title. It is noted in the account's cache together with the first half
// (`Cache::record`, `ack_pushed`, `apply_remote`), or before that where the first half goes to the service or into a
// file (`Cache::owe`). The end of each sync pass does what is noted and strikes it out, so nothing is lost when the
// program, the line or the sign-in ends between the two.
namespace features {

struct SyncPass;

// In the order in which they are done. A new kind is a line here, its name in owed.cpp, and a function there or in its
// subject's folder. That may run twice, or long after what it was noted for has gone: it looks at what is stored, and
// changes only what is missing.
enum class OwedKind {
  device_book,      // by the digest of its file: what an e-reader told of it, where the service can't tell
  early_details,    // of a book, typed before the service had read its file
  lost_highlights,  // a book has come, or its text: highlights without one may be of it
  matched_book,     // after it was deleted: what it has left is of that work
  former_work,      // a book, and the work that it is no longer a copy of
  sent_word,        // an edit of a note or a read; empty once it has come back. Others may have said the same before
  lost_text,        // of a note, written on two computers at once, and what only the older text said
  deleted_book,     // perhaps on a computer that had not heard that it was finished; nor does the service know yet
  lost_read,        // of a work, finished on two computers at once: the older edit of the day
  returned_book,    // a book or a work has come: a deleted book may have left its reads
  calibre_copy,     // by the digest of its file, which may be damaged: a calibre book that is being imported
  sent_shelf,       // a work, and what the reader last said of it to the service, which the library has not heard
  status            // a book or a work, whose status at the service may be another than the library's
};
const json::Type& json_type(const OwedKind*);

cache::Owed owed(OwedKind kind, std::string about = {}, std::string details = {});
std::vector<cache::Owed> all_owed(const cache::Cache& cache, OwedKind kind);  // the newest first
void strike_out(cache::Cache& cache, OwedKind kind, std::string_view about);  // who noted it has done it

// Of the change itself. After any other failure it may have arrived all the same, or may be taken later.
bool is_refusal(const core::Failure& failure);
// Of the service as a whole, which is out of reach or has a limit: nothing else can be done there for a while.
bool is_away(const core::Failure& failure);

// Fails no pass: what can't be done now stays for the next one.
void settle_owed(SyncPass& pass);

}  // namespace features
