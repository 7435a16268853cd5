/*
 * Shows the members of a club with those who ask to join, are invited or are banned, and offers
 * the actions that each row's rights allow. The page owns the model and the view shares it,
 * loading when it comes into sight. Rows call the model directly or, where an action is hard to
 * take back, first put a question into the view's state, which opens an alert. The lists are then
 * drawn again from what the model holds.
 */
#include "app/ui/clubs/members_model.h"
#include "app/ui/clubs/person.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/in_sight.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/model/clubs/texts.h"
#include "view/touch.h"

namespace app {
namespace {

using model::MemberState;
using Member = model::ClubMemberRow;

struct ClubMembersView {
  std::shared_ptr<ClubMembersModel> page;
  State<std::optional<Alert>> question{};

  View body() const {
    // The alert is open as long as a question is held, and closing it clears the question whatever
    // value is passed. The fallback to an empty Alert below covers a read after that.
    const Binding<bool> isAsking{[asked = question.bind()] { return asked.get().has_value(); },
                                 [asked = question.bind()](bool) { asked.set({}); }};
    const View shown =
        ZStack({content()}).fill().background(QvlColor::paper).alert(isAsking, [asked = question.bind()] {
          return asked.get().value_or(Alert());
        });
    // watch also loads, so coming into sight brings fresh rows. The returned action stops the
    // listening that watch began.
    return whileInSight(shown, page->clubs.social.myHandle(), [page = page] {
      page->watch();
      return [page] { page->rest(); };
    });
  }

  View content() const {
    Paged<Member>& members = page->members();
    // An error fills the page just while there are no rows yet; after a first load the old rows
    // stay and the model reports the failure.
    if (!members.isLoaded) {
      if (!*members.error) return Spinner().label("Loading the members");
      return EmptyState("person.3", "Couldn't load members", readable(**members.error),
                        Button("Try Again", [this] { page->load(); }));
    }
    const View more = If(members.hasMore.get(), [&] {
      return Button("Load More", [&members] { members.more(); }).disabled(members.isLoadingMore);
    });
    return Scroll(
        VStack({.gap = 24}, {section("Asking to join", MemberState::requested), section("Members", MemberState::active),
                             more, section("Invited", MemberState::invited), section("Banned", MemberState::banned)})
            .padding(20)
            .limit({.max_w = QvlTokens::readingWidth})
            .fillWidth());
  }

  View section(const char* title, MemberState state) const {
    // The rows are built lazily, so both closures share this one copy. An index then fits its row
    // even if the model's lists change in the meantime.
    const auto rows = std::make_shared<std::vector<Member>>(page->rows(state));
    // The heading for members stays even when there are none, while the other sections vanish.
    if (rows->empty() && state != MemberState::active) return {};
    return VStack(
        {.gap = 0, .align = Leading},
        {PageSectionTitle(title), LazyList(0, {rows->size(), [rows](std::size_t i) { return (*rows)[i].member.handle; },
                                               [rows, page = page, question = question.bind()](std::size_t i) {
                                                 return rowOf(page, (*rows)[i], question).with(qvlRule());
                                               }})});
  }

  // Static, so that the actions hold the shared model and the binding by value rather than a view
  // that may be gone when they run.
  static View rowOf(const std::shared_ptr<ClubMembersModel>& page, const Member& row,
                    const Binding<std::optional<Alert>>& question) {
    const auto line = [&](const View& end) {
      return HStack({.gap = 12}, {ClubPerson(row.member.display_name, row.member.handle, 32, row.is_me ? " (you)" : ""),
                                  end.fixed()})
          .padding(Vertical, 10);
    };
    // These buttons need no disabling: decide records a wish that takes the row out of the list,
    // unlike the requests that go through working.
    if (row.state == MemberState::requested)
      return line(HStack({Button("Deny", [=] { page->decide(row, false); }).with(qvlPill()),
                          Button("Approve", [=] { page->decide(row, true); }).with(qvlPill({.prominent = true}))}));
    // Invited and banned people are left here. Their rows offer Unban if the right is there, and
    // nothing else.
    if (row.state != MemberState::active)
      return line(If(row.can_unban, [&] {
        return Button("Unban", [=] { page->unban(row); })
            .with(qvlPill())
            .disabled(page->working->contains(row.member.handle));
      }));

    // Wraps an action in a question: pressing the item just stores the alert, and act runs from
    // its destructive button.
    const auto ask = [&](std::string title, const char* message, const char* yes, Action act) {
      return [=] {
        question.set(Alert{.title = title,
                           .message = message,
                           .buttons = {{yes, act, ButtonRole::destructive}, {"Cancel", {}, ButtonRole::cancel}}});
      };
    };
    const Action promote = [=] { page->promote(row); }, demote = [=] { page->demote(row); };
    // Asks nothing first, because the model offers Undo after a removal. A ban and a transfer have
    // no such way back here and so go through ask.
    const Action remove = [=] { page->remove(row); };
    const Action ban = ask("Ban @" + row.member.handle + "?",
                           "They leave the club and can't rejoin or be invited until a moderator unbans them.", "Ban",
                           [=] { page->ban(row); });
    // Swiping offers the same closures as the menu, so a ban asks its question there too. Making
    // someone the owner is left to the menu.
    SwipeActions swipes;
    if (row.can_promote) swipes.leading.push_back({"Make Moderator", "", promote, {}, QvlColor::accent});
    if (row.can_demote) swipes.leading.push_back({"Make Member", "", demote});
    if (row.can_remove) swipes.trailing.push_back({"Remove", "", remove, ButtonRole::destructive});
    if (row.can_ban) swipes.trailing.push_back({"Ban", "", ban, {}, Color::pair(0xB45309, 0xFFB454)});

    Views items;
    // Leaves out what the reader may not do. The model checks the same rights again when an action
    // runs.
    const auto item = [&](bool shown, const char* title, const char* symbol, Action act, ButtonRole role = {}) {
      if (shown) items.push_back(Button(Label(title, symbol), std::move(act), role));
    };
    item(true, "View Profile", "person.crop.circle", [=] { page->open(row); });
    item(row.can_promote, "Make Moderator", "star", promote);
    item(row.can_demote, "Make Member", "star.slash", demote);
    item(row.can_transfer, "Make Owner…", "crown",
         ask("Make @" + row.member.handle + " the owner?",
             "You become a moderator. Only the new owner can give it back.", "Transfer Ownership",
             [=] { page->transfer(row); }));
    item(row.can_remove, "Remove from Club", "person.badge.minus", remove, ButtonRole::destructive);
    item(row.can_ban, "Ban…", "hand.raised", ban, ButtonRole::destructive);
    // The whole row opens the profile, as does the first item of its menu, which is there for each
    // member whatever the rights.
    const View member =
        Button(line(Text(std::string(model::club_role_label(row.role))).font(Caption).color(QvlColor::inkSecondary)),
               [=] { page->open(row); })
            .buttonLook(PlainButton)
            .tag("member-" + row.member.handle)
            .contextMenu(Group(std::move(items)));
    return swipeable(member, std::move(swipes));
  }
};

class ClubMembersPage final : public PageOfClub {
 public:
  // The model must be in a shared_ptr, since its requests find it again through weak_from_this and
  // skip it once the page is gone.
  ClubMembersPage(ClubsModel& clubs, const core::Id& club)
      : PageOfClub(club), model_(std::make_shared<ClubMembersModel>(clubs, club)) {}
  std::string key() const override { return "club-members/" + club.text(); }
  std::string title() const override { return "Members"; }
  View view() override { return ClubMembersView{model_}; }
  // Reads the club before the lists, so the rights in the rows follow the reader's current role.
  void refresh() override { model_->load(); }

 private:
  const std::shared_ptr<ClubMembersModel> model_;
};

}  // namespace

std::shared_ptr<PageOfClub> clubMembersPage(LibraryModel& library, const core::Id& club) {
  return std::make_shared<ClubMembersPage>(library.get<ClubsModel>(), club);
}

}  // namespace app
