#pragma once
#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace model {
struct BookReadingInfo;
}

namespace app {

class LibraryModel;

// Opens the reader, or says why the book can't be read. Nothing without a reader client.
struct ReadButton {
  LibraryModel* library;
  core::Id book;
  bool hasProgress = false;  // "Continue Reading"
  bool isFinished = false;   // "Read Again"
  View body() const;
  bool operator==(const ReadButton&) const = default;
};

bool isFinished(const model::BookReadingInfo&);  // and not read on since

}  // namespace app
