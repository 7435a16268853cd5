#pragma once
#include "app/ui/library/model.h"

namespace app {

// All toasts of the window: content.overlay(WindowToasts{library}, Bottom)
struct WindowToasts {
  LibraryModel& library;
  Side edge = Bottom;
  View body() const;
};

// The same in a sheet, beneath which those are out of reach. It takes room, so that it covers neither the title nor the
// buttons: sheet.pinned(Bottom, SheetToasts{library})
struct SheetToasts {
  LibraryModel& library;
  Side edge = Bottom;
  View body() const;
};

// Marks a page with controls at its foot. It shows the toasts itself, clear of them, and the window leaves its own out.
class ShowsToasts {};

struct ToastsOverPages {  // none over such a page
  LibraryModel& library;
  View body() const;
};

}  // namespace app
