/*
 * Turns a reader verdict into a message for the user, and a contents entry into a text that
 * identifies it in a list.
 */
#include "core/model/reader/open_book.h"

namespace model {

std::optional<std::string> reader_message(const ReaderSupport& support) {
  switch (support.verdict) {
    // No message means that nothing stands in the way of opening.
    case ReaderSupport::readable: return {};
    case ReaderSupport::preparing: return "Preparing this book for reading…";
    case ReaderSupport::damaged: return "This Kindle book's file looks damaged, so it can't be opened in the reader.";
    case ReaderSupport::unconvertible: return "This Kindle book is stored in a way the reader can't open yet.";
    case ReaderSupport::too_large: return "This Kindle book is too large to prepare for reading.";
    case ReaderSupport::failed: return "Something went wrong preparing this book for reading. Try again.";
    case ReaderSupport::protected_: return "This book is copy-protected, so it can't be opened in Quarrendel's reader.";
    case ReaderSupport::unsupported: return support.format_name + " books aren't supported in the reader yet.";
  }
  return {};
}

std::string list_id(const TocEntry& entry) {
  // Href "a.xhtml", fragment "s1", label "One" and depth 0 give "a.xhtml#s1|One|0". A missing
  // fragment and an empty one give the same id, as do entries alike in all four parts.
  return entry.href + "#" + entry.fragment.value_or("") + "|" + entry.label + "|" + std::to_string(entry.depth);
}

}  // namespace model
