/*
 * Supplies the Suggestions place of the sidebar, one row in the "Library" section whose page is a
 * fixed notice; its type stays private here, and callers own it as a plain Place.
 */
#include "app/ui/library/model.h"

namespace app {
namespace {

struct Suggestions final : Place {
  explicit Suggestions(LibraryModel& library) : Place(library, SidebarItem::suggestions, "Library") {}

  View rows() override { return Row(rowId(), Label("Suggestions", "sparkles")); }
  std::string title(const std::string&) override { return "Suggestions"; }
  View content(const std::string&) override {
    return EmptyState("sparkles", "No suggestions yet",
                      "Metadata clean-up suggestions from Quarrendel's enrichment agents will appear here for you to "
                      "accept or reject.");
  }
};

}  // namespace

std::unique_ptr<Place> suggestionsPlace(LibraryModel& library) { return std::make_unique<Suggestions>(library); }

}  // namespace app
