#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/design/tokens.h"
#include "app/ui/library/drafts.h"
#include "core/model/social/forms.h"
#include "core/model/social/people.h"

namespace app {

class SocialModel;

// What the reader types to make or change their profile. SocialModel::saveProfile sends it.
class ProfileFormModel : public std::enable_shared_from_this<ProfileFormModel> {
 public:
  ProfileFormModel(LibraryModel&, const std::optional<model::MyProfile>& stored);

  Prop<std::string> handle{}, displayName{}, bio{};  // each change is checked
  Prop<model::AccountVisibility> accountVisibility{model::AccountVisibility::private_};
  Prop<std::vector<core::FieldIssue>> issues{};  // none before a text is changed; also those of a refused save
  Prop<bool> isSaving{false};

  model::ProfileInput input() const { return {*handle, *displayName, *bio, *accountVisibility}; }
  bool holds(const model::ProfileInput&) const;
  bool hasChanges() const;  // that closing would lose
  const model::ProfileInput& seen() const { return seen_; }
  void follow(const model::MyProfile& now);  // in what the reader has not changed
  bool canSave() const { return !isSaving && model::validate_profile(input()).empty(); }
  bool beginSave();  // false: there is nothing to send

 private:
  void check() { issues = model::validate_profile(input()); }

  model::ProfileInput seen_ = input();  // before the reader typed
  DraftKeeper keeper_;
};

// A sheet.
struct CreateProfileView {
  SocialModel& social;
  std::shared_ptr<ProfileFormModel> form;
  View body() const;
};

}  // namespace app
