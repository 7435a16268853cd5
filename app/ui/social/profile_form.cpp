/*
 * Holds what the reader types about themselves, checks it, and draws the sheet for it. The form
 * remembers the profile it last saw, and that one value tells what has changed, what a newer
 * profile may overwrite and what a draft is compared with.
 */
#include "app/ui/social/profile_form.h"

#include "app/ui/design/looks.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/model.h"
#include "core/base/merge.h"

namespace app {

using model::AccountVisibility;

ProfileFormModel::ProfileFormModel(LibraryModel& library, const std::optional<model::MyProfile>& stored) {
  for (Prop<std::string>* text : {&handle, &displayName, &bio}) text->react([this] { check(); });
  if (stored) follow(*stored);
  // The keeper gets a function and not a copy, because follow() replaces `seen_` later.
  keeper_.keep(library, "profile", {handle.bind(), displayName.bind(), bio.bind()},
               [this] { return DraftKeeper::Texts{seen_.handle, seen_.display_name, seen_.bio}; });
}

void ProfileFormModel::follow(const model::MyProfile& profile) {
  using Input = model::ProfileInput;
  // A merge of three: what was last seen, what the form holds, and what is stored now. If the
  // reader changed only the bio, a new display name comes in and their bio stays.
  const Input now = model::profile_input(profile),
              mine = core::merged(seen_, input(), now, &Input::handle, &Input::display_name, &Input::bio,
                                  &Input::account_visibility);
  // Must come after the merge, which needs the old value to tell whose change is whose.
  seen_ = now;
  handle = mine.handle, displayName = mine.display_name, bio = mine.bio;
  accountVisibility = *mine.account_visibility;
}

bool ProfileFormModel::holds(const model::ProfileInput& other) const {
  return *handle == other.handle && *displayName == other.display_name && *bio == other.bio &&
         *accountVisibility == other.account_visibility;
}

// False during a save, so the sheet's guard does not hold it open then.
bool ProfileFormModel::hasChanges() const { return !isSaving && !holds(seen_); }

// Checks first, since an untouched form has no issues yet even if it is not valid. Nothing in this
// class sets `isSaving` back, so whoever sends the form must do so when the answer comes.
bool ProfileFormModel::beginSave() {
  if (isSaving.peek()) return false;
  check();
  isSaving = issues.peek().empty();
  return isSaving.peek();
}

View CreateProfileView::body() const {
  // The key has to match the field name in the issues, or the message would not appear under its
  // field.
  const auto entry = [this](const std::string& name, const char* key, const View& field) {
    return VStack({.gap = 6, .align = Leading}, {FormField(name, field.label(name)), IssueOf(form->issues, key)});
  };
  const View visibility =
      Picker("Account", form->accountVisibility.bind(),
             {{AccountVisibility::private_, "Private: approve followers"}, {AccountVisibility::public_, "Public"}});
  const View intro =
      Text("Pick a handle and a name so other readers can find your reviews. Your library stays private.")
          .color(QvlColor::inkSecondary)
          .fixed(false, true);
  const View texts =
      Section({}, {entry("Handle", "handle", Field(form->handle.bind(), {.hint = "ann_reads"}).defaultFocus()),
                   entry("Display name", "display_name", Field(form->displayName.bind())),
                   entry("Bio", "bio", Field(form->bio.bind(), {.from = 2, .to = 5}))});
  const View save =
      Button("Save", [this] { social.saveProfile(form); }, ButtonRole::standard).disabled(!form->canSave());
  return FormSheet("Your Reader Profile", {intro, texts, Section({}, {visibility})},
                   {Button("Not Now", dismiss, ButtonRole::cancel), save})
      .guardInput(form->hasChanges());
}

}  // namespace app
