#pragma once
#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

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

}  // namespace app
