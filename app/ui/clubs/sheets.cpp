/*
 * Puts the club sheets on top of the app's content. One is whatever sheet the clubs model holds at
 * the moment, with content and width supplied by its opener; the other previews the club behind an
 * invitation link. The preview draws the state of a ClubJoinPreviewModel, first as a spinner, then
 * as a card or an error, and its Join button gives way to a message once there is an outcome.
 */
#include "app/ui/clubs/list_model.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/review_card.h"
#include "core/model/clubs/texts.h"

namespace app {
namespace {

struct ClubJoinPreviewSheet {
  std::shared_ptr<ClubJoinPreviewModel> invitation;

  static View quiet(std::string text) { return Text(std::move(text)).font(Subheadline).color(QvlColor::inkSecondary); }

  // The outcome is tested before membership: after a successful join the club may count the reader
  // as a member, and "You're already a member." would then replace the message about what just
  // happened.
  View action(const model::Club& club) const {
    const Modifier prominent = qvlPill({.prominent = true});
    if (const auto& outcome = *invitation->outcome)
      return Group({quiet(model::join_message(*outcome)).textAlign(Center).live(),
                    Button("Done", dismiss, ButtonRole::standard).with(prominent)});
    if (model::is_member(club)) return quiet("You're already a member.");
    return Button(
               "Join " + club.name, [this] { invitation->join(); }, ButtonRole::standard)
        .with(prominent)
        .disabled(invitation->isJoining);
  }
  View preview(const model::Club& club) const {
    const View names =
        VStack({Text(club.name).serif(Display).color(QvlColor::ink).fixed(false, true),
                HStack({quiet(model::member_text(club)), ClubVisibilityLabel(club.visibility)}),
                If(club.current_pick, [](const auto& pick) { return quiet("Reading " + pick.work.title); })});
    return VStack({.gap = 24}, {emblemOf(club, 96), names.textAlign(Center),
                                If(!club.description.empty(),
                                   [&] { return ReviewBodyView{.text = club.description, .font = serifFont(Body)}; }),
                                action(club)});
  }
  // Trying again is offered only when the service was unavailable. Other errors are put down to
  // the link itself, where the same request would not help.
  View failure(const core::CoreError& error) const {
    if (error.category != core::ErrorCategory::unavailable)
      return EmptyState("link", "This link doesn't work", readable(error));
    return EmptyState("exclamationmark.icloud", "Couldn't load the invitation", readable(error),
                      Button("Try Again", [this] { invitation->load(); }));
  }
  View body() const {
    // A loaded card wins over an error, and the spinner stands while there is neither.
    const View content = *invitation->card        ? preview(**invitation->card)
                         : *invitation->loadError ? failure(**invitation->loadError)
                                                  : Spinner();
    return VStack({.gap = 0},
                  {Text("Invitation").serif(Title2).heading().padding(20).fillWidth(Leading),
                   content.padding(Horizontal, 24).padding(Bottom, 24).limit({.min_h = 280}).fillWidth(), Divider(),
                   HStack({Spacer(), Button("Close", dismiss, ButtonRole::cancel)}).padding(16)});
  }
};

}  // namespace

// Directly on the content, as the alerts of SocialSheets are: a form that comes back opens below the one that says why.
View ClubSheets(LibraryModel& library, const View& content) {
  if (!hasClubs(library.clients)) return content;
  ClubListModel& list = library.get<ClubListModel>();
  // The width is read from the sheet that is set now, and is 0 while none is.
  auto& sheet = list.clubs.sheet;
  // A link may come from outside at any time, so its sheet stands above the others and replaces none.
  return content
      .sheet(sheet.bind(), [](const auto& shown) { return shown->content(); }, {.width = sheet ? sheet->width : 0})
      .sheet(list.joinPreview.bind(), [](const auto& shown) { return ClubJoinPreviewSheet{shown}; }, {.width = 440});
}

}  // namespace app
