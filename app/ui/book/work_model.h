#pragma once
#include "app/refresh.h"
#include "app/ui/library/enrichment.h"
#include "core/model/catalog/pages.h"

namespace app {

// The page of a work that the library does not hold. It begins with what was stored of it.
class CatalogWorkModel {
 public:
  CatalogWorkModel(LibraryModel&, core::Id work, std::string title);

  LibraryModel& library;
  const core::Id workID;
  Prop<std::optional<model::CatalogWork>> work;
  Prop<std::optional<core::CoreError>> failed{};  // why there is no work to show
  // No catalog has it: a deleted book without a match has left it, say. All there is of it is in the library.
  Prop<bool> isUnknown{false};

  std::string title() const { return *work ? work->title : fallback_title_; }
  void load() { refresh_.run(); }

 private:
  void take(core::Result<model::CatalogWork>);

  const std::string fallback_title_;
  EnrichmentWatch watch_;
  Refresh refresh_;
};

}  // namespace app
