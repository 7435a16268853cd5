#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/ui/clubs/model.h"
#include "app/ui/library/drafts.h"
#include "core/model/clubs/forms.h"

namespace app {

// The form of a new club, or of one that is changed. Whatever fails, what was typed stays.
class ClubEditorModel : public std::enable_shared_from_this<ClubEditorModel> {
 public:
  struct Fields {
    std::string name{}, description{}, emoji{};
    model::ClubVisibility visibility = model::ClubVisibility::private_;
    model::JoinPolicy joinPolicy = model::JoinPolicy::request;
    std::optional<double> memberCap{};
    bool operator==(const Fields&) const = default;
  };

  ClubEditorModel(ClubsModel&, const std::optional<model::Club>& editing, std::optional<std::string> etag);

  const core::Id club;  // none: a new one
  Prop<Fields> fields;  // each change is checked
  Prop<bool> isSaving{false}, isSaved{false};
  Prop<std::optional<std::string>> problem{};  // of the last save, when no field is to blame

  bool isNew() const { return !club; }
  bool isDirty() const { return !isSaved && !isSaving && *fields != *original_; }
  model::ClubForm form() const;
  std::optional<std::string> issue(std::string_view field) const;
  void save();

 private:
  void check() { issues_ = model::issues_of(model::clean_club_form(form())); }
  void refused(const core::CoreError&);
  void catchUp(const model::Club& now, std::optional<std::string> etag);

  ClubsModel& clubs_;
  const core::Id attempt_ = core::Id::random();
  std::optional<std::string> etag_;
  Prop<Fields> original_;
  Prop<std::vector<core::FieldIssue>> issues_{};
  Prop<bool> tried_to_save_{false};
  DraftKeeper keeper_;
  Job job_;
};

void newClub(ClubsModel&);
void editClub(ClubsModel&, const model::Club&, const std::optional<std::string>& etag);

}  // namespace app
