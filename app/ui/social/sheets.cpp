#include "app/ui/design/texts.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/model.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/report.h"

namespace app {

static Alert blockQuestion(SocialModel& social) {
  const std::string handle = social.confirmBlock.get().value_or("");
  return {
      .title = "Block @" + handle + "?",
      .message = "You won't see each other's ratings, reviews or activity, and any follows between you are removed.",
      .buttons = {{"Block", [&social, handle] { social.setBlocked(handle, true); }, ButtonRole::destructive}}};
}

template <class T>
static Binding<bool> whileThere(Prop<std::optional<T>>& thing) {
  return {[&thing] { return bool(thing); }, [&thing](bool) { thing = std::nullopt; }};
}

View SocialSheets::body() const {
  return CommunitySheets(social.library, content)
      .sheet(social.reportForm.bind(), [](const auto& report) { return ReportView{report}; }, {.width = 460})
      .sheet(social.profileForm.bind(),
             [&social = social](const auto& form) { return CreateProfileView{social, form}; }, {.width = 460})
      .alert(whileThere(social.confirmBlock), [&social = social] { return blockQuestion(social); })
      .alert(whileThere(social.lastError),
             [&error = social.lastError] {
               return Alert{.title = "Something went wrong", .message = error ? readable(**error) : ""};
             })
      .environment(avatars, &social.avatars);
}

View AuthorMenuItems(SocialModel& social, const std::string& handle, const Reportable& thing) {
  return Group({Button(Label(thing.reportTitle, "flag"),
                       [&social, thing] { social.report(thing.target, thing.id, thing.subject); }),
                Button(Label("Mute @" + handle, "speaker.slash"), [&social, handle] { social.setMuted(handle, true); }),
                Button(
                    Label("Block @" + handle, "hand.raised"), [&social, handle] { social.confirmBlock = handle; },
                    ButtonRole::destructive)});
}

}  // namespace app
