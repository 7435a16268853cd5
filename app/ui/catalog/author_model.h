#pragma once
#include "app/refresh.h"
#include "app/ui/library/enrichment.h"
#include "core/model/catalog/author.h"

namespace app {

// An author's page: the library's books of that name, and what the catalog knows. It begins with what was stored.
class AuthorPageModel {
 public:
  AuthorPageModel(LibraryModel&, std::string name, std::optional<core::Id> author);

  LibraryModel& library;
  const std::string name;
  Prop<std::vector<model::BookSummary>> books{};
  Prop<std::optional<model::AuthorProfile>> profile{};
  Prop<bool> unknown{false};                      // to the catalog
  Prop<std::optional<core::CoreError>> failed{};  // why the catalog has not answered yet
  Prop<Picture> portrait{};

  std::string displayName() const { return *profile ? profile->name : name; }
  bool isLoading() const { return !*profile && !unknown && (!*failed || profile_.isLoading); }
  std::optional<std::string> statsLine() const;

  void load();

 private:
  void takeLocal(core::Result<model::AuthorPage>);
  void takeProfile(core::Result<std::optional<model::AuthorProfile>>);
  void showStored();
  void showPhoto(const std::optional<std::filesystem::path>&);
  bool isAffectedBy(const model::CatalogUpdated&) const;

  std::optional<core::Id> id_;  // never that of a stored profile, which may be a namesake's
  bool has_local_ = false;
  std::optional<std::filesystem::path> photo_;
  std::shared_ptr<void> decoding_;  // cancels when it goes
  EnrichmentWatch watch_;
  Refresh local_, profile_;
  Job photo_job_;
};

std::string monogram(const std::string& name);  // "NV" of "Nora van Brell"

}  // namespace app
