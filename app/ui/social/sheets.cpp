/*
 * Hangs the social sheets and alerts on a view and builds the menu for what another person has
 * written. They follow properties of shared models: a value set elsewhere opens one, and closing
 * it writes back through the binding. So Block in the menu only sets confirmBlock, and the alert
 * bound to it asks before setBlocked runs, while Mute acts at once.
 */
#include "app/ui/design/texts.h"
#include "app/ui/social/comments_model.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/import.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/model.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/report.h"

namespace app {

static Alert blockQuestion(SocialModel& social) {
  const std::string handle = social.confirmBlock.get().value_or("");
  // The client is tested first, so Conversations is asked for only when there is a community.
  // Comments are named while their sheet is open.
  const bool inComments = social.library.clients.community && social.library.get<Conversations>().sheet;
  return {.title = "Block @" + handle + "?",
          .message = std::string("You won't see each other's ratings, reviews") + (inComments ? ", comments" : "") +
                     " or activity, and any follows between you are removed.",
          .buttons = {{"Block", [&social, handle] { social.setBlocked(handle, true); }, ButtonRole::destructive}}};
}

// What is written doesn't matter: even true empties the property. The binding keeps a reference,
// so the property has to outlive the view.
template <class T>
static Binding<bool> whileThere(Prop<std::optional<T>>& thing) {
  return {[&thing] { return bool(thing); }, [&thing](bool) { thing = std::nullopt; }};
}

View WithSocialErrors(SocialModel& social, const View& content, bool inSettings) {
  // The same model serves the settings and the views outside them; this lets one of the two show
  // the form or the error, not both at once.
  const auto isHere = [&social, inSettings] { return social.isInSettings == inSettings; };
  const Binding<std::shared_ptr<ProfileFormModel>> form{
      [&social, isHere] { return isHere() ? social.profileForm.get() : nullptr; },
      [&social](const auto& shown) { social.profileForm = shown; }};
  const Binding<bool> error{[&social, isHere] { return isHere() && *social.lastError; },
                            [&social](bool) { social.lastError = std::nullopt; }};
  return content.sheet(form, [&social](const auto& shown) { return CreateProfileView{social, shown}; }, {.width = 460})
      .alert(error, [&error = social.lastError] {
        return Alert{.title = "Something went wrong", .message = error ? readable(**error) : ""};
      });
}

View SocialSheets::body() const {
  View all = CommunitySheets(social.library, content);
  if (social.library.clients.community) {
    all = ListSheets(social.library, all)
              .sheet(social.library.get<Conversations>().sheet.bind(), CommentsView, {.width = 540, .height = 600});
    all = WithImportSheet(social.library.get<ImportModel>(), ImportModel::Window::library, all);
  }
  return WithSocialErrors(social, all, false)
      .sheet(social.reportForm.bind(), [](const auto& report) { return ReportView{report}; }, {.width = 460})
      .alert(whileThere(social.confirmBlock), [&social = social] { return blockQuestion(social); })
      .environment(avatars, &social.avatars);
}

View AuthorMenuItems(SocialModel& social, const std::string& handle, const Reportable& thing) {
  // The actions hold copies of the handle and the thing, since the references may not last until a
  // click.
  return Group({Button(Label(thing.reportTitle, "flag"),
                       [&social, thing] { social.report(thing.target, thing.id, thing.subject); }),
                Button(Label("Mute @" + handle, "speaker.slash"), [&social, handle] { social.setMuted(handle, true); }),
                Button(
                    Label("Block @" + handle, "hand.raised"), [&social, handle] { social.confirmBlock = handle; },
                    ButtonRole::destructive)});
}

}  // namespace app
