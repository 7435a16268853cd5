#pragma once
#include "app/refresh.h"
#include "app/ui/library/enrichment.h"
#include "core/model/catalog/series.h"

namespace app {

// A series' page. What was stored of it shows until the service answers.
class SeriesPageModel {
 public:
  SeriesPageModel(LibraryModel&, core::Id series, std::string name);

  LibraryModel& library;
  const core::Id seriesID;
  Prop<std::optional<model::SeriesPage>> page{};
  Prop<std::optional<core::CoreError>> failed{};  // why there is no page

  std::string name() const { return *page ? page->name : fallback_name_; }
  bool isLoading() const { return !*page && (!*failed || fresh_.isLoading); }
  model::SeriesEntry shown(model::SeriesEntry) const;  // on the shelf that the reader has just chosen
  bool canWantToRead(const model::SeriesEntry& shown) const;

  void wantToRead(const core::Id& work);
  void load();
  void reloadLocal() { stored_.run(); }  // marks the library's books anew, without the service

 private:
  void take(core::Result<model::SeriesPage>);
  bool isAffectedBy(const model::CatalogUpdated&) const;

  const std::string fallback_name_;
  EnrichmentWatch watch_;
  Refresh stored_, fresh_;
};

// The block on the page of a book or work. It follows the stored series, and has no failure to show.
class SeriesBlockModel {
 public:
  SeriesBlockModel(LibraryModel&, core::Id series, std::optional<core::Id> work, std::optional<core::Id> book);

  Prop<std::optional<model::SeriesBlock>> block{};

  void load();
  void reloadLocal() { stored_.run(); }

 private:
  Refresh stored_, fresh_;
};

}  // namespace app
