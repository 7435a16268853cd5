// The sheet that invites readers by name and hands out links.
#include "app/ui/clubs/person.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/share.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/people_model.h"
#include "core/base/text.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/handle.h"
#include "view/touch.h"

namespace app {
namespace {

using model::ClubInviteLink;

// Counts people only. The loop in readers() compares it with rows that already hold the search
// field.
constexpr std::size_t mostResults = 6;

// links() and revoke() must use the same key, or a revoked link would stay in the list.
WishKey<bool> linkKey(const core::Id& link) { return {"club-link/" + link.text()}; }

// State of the invite sheet: the search for people, who was invited from here, and the club's
// links. Requests hold the model weakly, as the sheet can be closed before they are answered,
// while the clubs model is told of the outcome either way.
class ClubInviteModel : public std::enable_shared_from_this<ClubInviteModel> {
 public:
  ClubInviteModel(ClubsModel& clubs, model::Club card) : club(std::move(card)), people(clubs.library), clubs_(clubs) {
    // Links are fetched only for those who may manage them, as only they get to see that section.
    if (may.manage_links) loading_.run();
  }

  const model::Club club;
  // Computed from club, so it must stay declared after it.
  const model::ClubPermissions may = model::permissions(club);
  PeopleModel people;
  Prop<std::set<std::string>> invited{};
  Prop<std::optional<model::ClubInviteShare>> share{};  // of the link that was made last
  // isWorking is shared by inviting and making a link, so only one of the two runs at a time.
  // isSharing opens the popover with the new link.
  Prop<bool> isWorking{false}, isSharing{false};

  LibraryModel& library() const { return clubs_.library; }

  // Leaves out links whose revocation is wished for, so a link vanishes at once while links_ still
  // has it.
  std::vector<ClubInviteLink> links() const {
    std::vector<ClubInviteLink> all = links_;
    std::erase_if(all, [&](const ClubInviteLink& link) { return !clubs_.library.wishes.stands(linkKey(link.id)); });
    return all;
  }

  void invite(std::string_view typed) {
    // Spaces and "@" signs are stripped from both ends: " @@ana@ " becomes "ana". If nothing is
    // left, the search is cleared and no request is made.
    std::string_view handle = core::trim(typed);
    while (handle.starts_with('@')) handle = core::trim(handle.substr(1));
    while (handle.ends_with('@')) handle = core::trim(handle.substr(0, handle.size() - 1));
    if (handle.empty()) return people.clear();
    if (isWorking) return;
    isWorking = true;
    clubs_.write(clubs_.client.inviteToClub(club.id, std::string(handle)),
                 [&clubs = clubs_, id = club.id, self = weak_from_this(),
                  searched = people.text.peek()](const core::Result<model::ClubMember>& answer) {
                   // The sheet is released before the error is looked at, so a failed invitation
                   // can be tried again.
                   const auto sheet = self.lock();
                   if (sheet) sheet->isWorking = false;
                   if (!answer) return clubs.social.handle(answer.error());
                   clubs.social.inform("Invitation sent");
                   clubs.changed(id);
                   if (!sheet) return;
                   // Takes the handle from the answer, not as typed, since readers() looks up the
                   // handles of found people here.
                   sheet->invited.edit([&](auto& all) { all.insert(answer->member.handle); });
                   // Clears the search only if it is still the one the invitation came from.
                   // Whoever has typed on to the next name meanwhile keeps that text.
                   if (sheet->people.text.peek() == searched) sheet->people.clear();
                 });
  }

  // A name isn't taken for a handle, which may be a stranger's: only "@handle" and who alone was found are invited.
  void submit() {
    const std::string_view typed = core::trim(people.text.peek());
    if (typed.empty() || typed.starts_with('@')) return invite(typed);
    const std::vector<model::PersonResult> found = people.results();
    // The results must belong to the text as it is now. If "an" found one person and "ana" has
    // been typed since, nobody is invited until the results for "ana" are there.
    if (found.size() == 1 && people.resultsQuery.peek() == model::normalize_people_query(typed))
      invite(found.front().handle);
  }

  void createLink() {
    if (isWorking) return;
    isWorking = true;
    // loading_.changing() is called before the request is written, and what it returns is called
    // on each outcome, failures included.
    clubs_.write(clubs_.client.createClubInviteLink(club.id, club.name, {}),
                 [&clubs = clubs_, self = weak_from_this(),
                  done = loading_.changing()](const core::Result<model::ClubInviteShare>& answer) {
                   done();
                   if (!answer) clubs.social.handle(answer.error());
                   const auto sheet = self.lock();
                   if (sheet) sheet->isWorking = false;
                   if (!sheet || !answer) return;
                   // The new link goes on top, without loading the list again.
                   sheet->links_.edit([&](auto& all) { all.insert(all.begin(), answer->link); });
                   // share is set first, because the panel that isSharing opens reads it without
                   // asking whether it is there.
                   sheet->share = *answer, sheet->isSharing = true;
                 });
  }

  void revoke(const core::Id& link) {
    // The request captures the clubs model and the two ids but not the sheet, so it doesn't depend
    // on the sheet staying open.
    clubs_.library.wishes.want(linkKey(link), false, {"revoke the link", [&clubs = clubs_, id = club.id, link] {
                                                        return clubs.client.revokeClubInviteLink(id, link);
                                                      }});
  }

 private:
  ClubsModel& clubs_;
  Prop<std::vector<ClubInviteLink>> links_{};
  Refresh loading_{[this] { return clubs_.client.clubInviteLinks(club.id); },
                   [this](const core::Result<std::vector<ClubInviteLink>>& answer) {
                     // After a failure the links shown so far stay.
                     answer ? links_.set(*answer) : clubs_.failed("load the invite links", answer.error());
                   }};
};

struct ClubInviteSheet {
  std::shared_ptr<ClubInviteModel> sheet;

  // Each section depends on a permission of its own, so a reader may see one, both or neither.
  View body() const {
    return FormSheet("Invite to " + sheet->club.name,
                     {If(sheet->may.invite, [this] { return readers(); }),
                      If(sheet->may.manage_links, [this] { return links(); })},
                     {Button("Done", dismiss, ButtonRole::cancel)})
        .pinned(Bottom, SheetToasts{sheet->library()});
  }

  View readers() const {
    static constexpr char hint[] = "@handle or name";
    const Action submit = [this] { sheet->submit(); };
    Views rows{FormField(
        {},
        Field(sheet->people.text.bind(), {.hint = hint, .plain = true, .submit = submit}).label(hint).defaultFocus())};
    for (const model::PersonResult& person : sheet->people.results()) {
      // The field is the first row, so the loop stops at seven rows: the field and six people.
      if (rows.size() > mostResults) break;
      const bool isInvited = sheet->invited->contains(person.handle);
      const View label =
          HStack({ClubPerson(person.display_name, person.handle, 28),
                  If(isInvited, [] { return Icon("checkmark").color(QvlColor::accent).label("Invited"); })});
      // Someone already invited stays in the list with a check mark, but can't be invited twice.
      rows.push_back(Button(label, [this, handle = person.handle] { sheet->invite(handle); })
                         .buttonLook(isInvited ? LegibleButton : PlainButton)
                         .disabled(isInvited || sheet->isWorking)
                         .id(person.handle));
    }
    using enum PeopleModel::SearchPhase;
    const PeopleModel::SearchPhase phase = sheet->people.phase();
    if (phase == noResults) rows.push_back(Remark("No readers match “" + *sheet->people.resultsQuery + "”").live());
    if (phase == failed) rows.push_back(LoadFailure(sheet->people.failure, [this] { sheet->people.search(); }));
    return Section("Invite readers", std::move(rows), "They get a notification and see the club until they answer.");
  }

  View links() const {
    // Runs only while the popover is open, which createLink() brings about after setting share.
    const auto panel = [this] {
      const model::Club& club = sheet->club;
      return SharePanel({"Book club", club.name, model::member_text(club), (*sheet->share)->url,
                         "Join " + club.name + " on Quarrendel:"},
                        {.other = sharedEmblem(club)});
    };
    Views rows{Button(Label("Share Invite Link", "link.badge.plus"), [this] { sheet->createLink(); })
                   .disabled(sheet->isWorking)
                   .popover(sheet->isSharing.bind(), panel)};
    for (const ClubInviteLink& link : sheet->links()) {
      // One action for both the context menu and the swipe. It holds the model and a copy of the
      // id, as the link is an element of a temporary list.
      const Action revoke = [sheet = sheet, id = link.id] { sheet->revoke(id); };
      const View row = VStack({.gap = 2, .align = Leading},
                              {Text("…" + link.token_suffix).font({.weight = Weight::semibold, .family = Family::mono}),
                               Remark(model::uses_text(link) + " · by " + link.created_by.display_name)})
                           .fillWidth(Leading)
                           .combine()
                           .focusable()
                           .contextMenu(Button(Label("Revoke Link", "xmark.circle"), revoke, ButtonRole::destructive));
      rows.push_back(
          swipeable(row, {.trailing = {{"Revoke", "", revoke, ButtonRole::destructive}}}).id(link.id.text()));
    }
    return Section("Invite links", std::move(rows),
                   "Anyone with a link can join, even a private club, until it expires or you revoke it.");
  }
};

}  // namespace

void openClubInvite(ClubsModel& clubs, const model::Club& club) {
  // The model is made once, in the capture, so the search, the check marks and the links outlast
  // each rebuild of the content.
  clubs.present({.content = [sheet = std::make_shared<ClubInviteModel>(clubs, club)] { return ClubInviteSheet{sheet}; },
                 .width = 480});
}

}  // namespace app
