/*
 * Draws the page of one club, with its header, its menu and what stands in its place while there
 * is nothing to show. Page, view and menu share one ClubPageModel, and most choices follow from
 * the permissions in its ClubPageData, so an action the reader may not take is left out of the
 * menu. The view calls the model's watch() while the page is in sight and rest() when it no longer
 * is. Actions go on to the model, the club list or a sheet.
 */
#include "app/ui/clubs/page.h"

#include "app/ui/clubs/editor.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/in_sight.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/share.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/profile_views.h"
#include "app/ui/social/review_card.h"
#include "core/model/clubs/texts.h"

namespace app {
namespace {

using model::ClubPageData;

// Either permission is enough, as both lead to the same sheet.
bool mayInvite(const ClubPageData& data) { return data.permissions.invite || data.permissions.manage_links; }
bool isBeingDeleted(const model::Club& club) { return club.state == model::ClubState::pending_deletion; }

// --- Header

View actions(ClubPageModel& page, const ClubPageData& data) {
  // The first case that fits wins: an invitation to answer, a way to join, a request already sent,
  // and last the button to invite others. An invited reader thus sees no “Join Club” beside
  // “Accept Invitation”.
  const model::Club& club = data.club;
  const auto join = [&page](const char* title, const char* symbol) {
    return Button(Label(title, symbol), [&page] { page.list.join(page.clubID); })
        .with(qvlPill({.prominent = true}))
        .disabled(page.isJoining());
  };
  const auto action = page.joinAction();
  using Join = ClubPageModel::JoinAction;
  // Declining takes the same way as leaving, through the list, which gets the whole club and not
  // only its id.
  if (action == Join::accept)
    return HStack({.gap = 12}, {join("Accept Invitation", "checkmark"),
                                Button("Decline", [&page, club] { page.list.leave(club); }).with(qvlPill())});
  if (action)
    return action == Join::request ? join("Ask to Join", "hand.wave") : join("Join Club", "person.badge.plus");
  if (club.me && club.me->state == model::MemberState::requested) return ClubChip("Request sent", "clock");
  return If(mayInvite(data), [&] {
    // The club is copied into the closure, since `data` belongs to the model and may be replaced
    // by a newer read before the button is pressed.
    return Button(Label("Invite", "person.badge.plus"), [&page, club] { openClubInvite(page.clubs, club); })
        .with(qvlPill());
  });
}

View ClubHeader(ClubPageModel& page, const ClubPageData& data, bool wide) {
  const model::Club& club = data.club;
  // The shadow grows with the emblem: at 120 its radius is 6 and its offset 3.6, at 96 they are
  // 4.8 and 2.88.
  const double size = wide ? 120 : 96;
  const View members = HStack({Text(model::member_text(club)).font(Subheadline).color(QvlColor::inkSecondary),
                               ClubVisibilityLabel(club.visibility),
                               If(model::status_label(club), [](const auto& status) { return ClubChip(status); })});
  const View hero =
      PageHero(wide,
               emblemOf(club, size)
                   .shadow({.color = Black.opacity(0.16), .radius = 0.05 * size, .y = 0.03 * size})
                   .with(HeroTarget{20}),
               {Text("BOOK CLUB").font(Caption, Weight::semibold).tracking(1).color(QvlColor::accent).silent(),
                Text(club.name).serif(Display).color(QvlColor::ink).fixed(false, true).heading(), members.combine(),
                actions(page, data)});
  const View description = If(!club.description.empty(), [&] {
    Spans all;  // a description hides nothing
    // Puts the numbers 0 to 63 into the set. The binding is constant, so a tap can't take one out
    // again.
    for (std::uint32_t span = 0; span < 64; ++span) all.insert(span);
    return View(ReviewBodyView{club.description, Binding<Spans>::constant(all), serifFont(Body)})
        .color(QvlColor::ink)
        .limit({.max_w = QvlTokens::readingWidth, .align = Leading})
        .fillWidth(wide ? Leading : Center);
  });
  return VStack({.gap = 16, .align = Leading}, {hero, description});
}

// content() passes `permissions.own` as `mayRestore`. Without it the banner keeps its texts and
// has no button.
View deletionBanner(ClubPageModel& page, bool mayRestore) {
  const View texts = VStack(
      {.gap = 2, .align = Leading},
      {Text("This club is being deleted").font(Subheadline, Weight::semibold).color(QvlColor::ink),
       Text("Only you can see it. Restore it to bring everyone back.").font(Footnote).color(QvlColor::inkSecondary)});
  const View restore =
      If(mayRestore, [&] { return Button("Restore", [&page] { page.restore(); }).with(qvlPill({.prominent = true})); });
  return HStack({.gap = 12, .align = Baseline},
                {Icon("trash").color(QvlColor::red).silent(), texts.fillWidth(Leading), restore})
      .padding(16)
      .with(qvlFill(QvlColor::surface, QvlShape::card));
}

// --- In place of the page

View ClubPageSkeleton() {
  return VStack({.gap = 16},
                {Filled(QvlShape::largeCard, QvlColor::well).frame(96, 96),
                 Filled(capsule(), QvlColor::well).frame(220, 22), Filled(capsule(), QvlColor::well).frame(140, 14)})
      .fillWidth()
      .padding(Top, 32)
      .label("Loading");
}

View unavailable(ClubPageModel& page, const core::CoreError& error) {
  // One text covers a private club and a deleted one, as not_found doesn't tell them apart. Other
  // errors are shown in their own words.
  const bool isGone = error.category == core::ErrorCategory::not_found;
  return EmptyState("person.3", isGone ? "This club isn't available" : "Couldn't load the club",
                    isGone ? "It may be private, or it was deleted." : readable(error),
                    Button("Try Again", [&page] { page.load(true); }))
      .fillWidth()
      .padding(Top, 48);
}

Views content(ClubPageModel& page, bool wide) {
  // An error takes the page's place only while there is no data. Once `page` is set, a failed read
  // doesn't hide it here.
  if (!*page.page) return {*page.loadError ? unavailable(page, **page.loadError) : ClubPageSkeleton()};
  const ClubPageData& data = **page.page;
  const auto column = [](const Views& parts) { return VStack({.gap = 32, .align = Leading}, parts); };
  // The permission to read is asked first, so that neither the schedule nor the cards are built
  // for a reader who may not see them. A wide page puts the two side by side with 340 for the
  // cards; a narrow one has the same parts below each other.
  const View body =
      !data.permissions.read
          ? ProfileNotice("lock", "Members only", "Join to see the schedule, the discussion and who's reading along.")
      : wide ? HStack({.gap = 48, .align = Top},
                      {column({ClubReading(page, data)}).limit({.max_w = QvlTokens::readingWidth, .align = Leading}),
                       column({ClubCards(page, data)}).frame(340, Ideal, Leading)})
             : Group({ClubReading(page, data), ClubCards(page, data)});
  return {column({ClubHeader(page, data, wide),
                  If(isBeingDeleted(data.club), [&] { return deletionBanner(page, data.permissions.own); }), body})};
}

// --- Menu

Views menuItems(ClubPageModel& page, const ClubPageData& data, const Action& share) {
  // Closures take `page` and `clubs` by reference, but the club, its etag and the pick by value:
  // `data` may be replaced while the menu or a sheet is open.
  ClubsModel& clubs = page.clubs;
  const model::Club& club = data.club;
  const model::ClubPermissions& may = data.permissions;
  const bool isPublic = club.visibility == model::ClubVisibility::public_;
  const bool isPolling = data.poll && data.poll->state == model::PollState::open;
  Views items;
  // Adds nothing if `shown` is false, so each line below states its condition and its action
  // together.
  const auto item = [&](bool shown, const char* title, const char* symbol, Action act,
                        ButtonRole role = ButtonRole::normal) {
    if (shown) items.push_back(Button(Label(title, symbol), std::move(act), role));
  };
  // Reads and writes go through the model each time, so the switch shows the model's state and not
  // that of `data` when the menu was built.
  const auto toggle = [&](const char* title, const char* symbol, ClubPageModel::Switch which) {
    items.push_back(Toggle(Label(title, symbol), {[&page, which] { return page.isOn(which); },
                                                  [&page, which](bool on) { page.set(which, on); }}));
  };
  item(mayInvite(data), "Invite…", "person.badge.plus", [&clubs, club] { openClubInvite(clubs, club); });
  item(isPublic, "Share Club", "square.and.arrow.up", share);
  item(may.read, "Members", "person.3", [&page] { page.clubs.library.navigation.openClubMembers(page.clubID); });
  // The etag comes from the same read as the club, so the form's values and its etag belong
  // together.
  item(may.edit, "Edit Club…", "pencil", [&clubs, club, etag = data.etag] { editClub(clubs, club, etag); });
  if (may.organise) items.push_back(Divider());
  item(may.organise, "Set Next Book…", "book.badge.plus", [&page] { openClubSchedule(page.clubs, page.clubID); });
  // The closure is built even without a pick, but item() then drops it. `*pick` is therefore
  // reached only when there is one.
  item(may.organise && data.pick, "Edit Schedule…", "calendar",
       [&page, pick = data.pick] { openClubSchedule(page.clubs, page.clubID, *pick); });
  item(may.organise, "New Meeting…", "calendar.badge.plus", [&page] { openClubMeeting(page.clubs, page.clubID, {}); });
  // Organisers have this item at any time, other readers only while a poll is open. An open poll
  // is called “Poll” for both.
  item(may.organise || isPolling, isPolling ? "Poll" : "Open a Poll…", "checklist",
       [&page] { openClubPoll(page.clubs, page.clubID); });
  if (may.organise) items.push_back(Divider());
  item(may.moderate, "Moderation Log", "list.bullet.rectangle",
       [&page] { openClubModerationLog(page.clubs, page.clubID); });
  // `club.me` alone isn't enough, as it is also there for a reader whose request is still waiting;
  // actions() shows that state as a chip.
  if (club.me && data.is_member) {
    using enum ClubPageModel::Switch;
    items.push_back(Divider());
    toggle("Notifications", "bell", notify);
    toggle("Share My Progress", "chart.bar", shareProgress);
    if (isPublic) toggle("Show Me to Followers", "person.2", showMembership);
  }
  // A reader without any of the items above gets no divider at the top of the menu.
  if (!items.empty()) items.push_back(Divider());
  items.push_back(Button(Label("Refresh", "arrow.clockwise"), [&page] { page.load(true); }).shortcut("Ctrl+R"));
  item(true, "Report Club…", "flag",
       [&clubs, club] { clubs.social.report(model::ReportTargetType::club, club.id.text(), club.name); });
  // An owner can't leave and has “Delete Club” in its place. While the club is being deleted the
  // owner sees neither, and the banner offers to restore it.
  item(
      data.is_member && !may.own, "Leave Club", "rectangle.portrait.and.arrow.right",
      [&list = page.list, club] { list.leave(club); }, ButtonRole::destructive);
  item(
      may.own && !isBeingDeleted(club), "Delete Club", "trash", [&list = page.list, club] { list.remove(club); },
      ButtonRole::destructive);
  return items;
}

// The id handed to PageOfClub is what ClubsModel::close() and lost() find the page by. The model
// is shared with the views made here, so they keep it alive even if the page goes first.
class ClubPage final : public PageOfClub {
 public:
  ClubPage(LibraryModel& library, const core::Id& id)
      : PageOfClub(id), model_(std::make_shared<ClubPageModel>(library, id)) {}
  std::string key() const override { return "club/" + club.text(); }
  std::string title() const override { return model_->title(); }
  View tools() override { return ClubPageMenu{model_}; }
  View view() override { return ClubPageView{model_}; }
  void refresh() override { model_->load(true); }
  // Lets lost() leave this page open when only the membership has ended, as content() has a notice
  // for readers who may not see the rest.
  bool isForMembers() const override { return false; }

 private:
  const std::shared_ptr<ClubPageModel> model_;
};

}  // namespace

View ClubPageView::body() const {
  // The reader's way through the book is the library's, "You" in the strip goes by the handle, and what is due by the
  // day.
  LibraryModel& library = club->clubs.library;
  // Holds the day and not the minute, so the tuple stays equal for as long as the day does.
  const std::tuple readAgainAt(library.get<LibraryChanges>().count.get(), club->clubs.social.myHandle(),
                               library.get<Minute>().today());
  // The closure copies the shared pointer, so the model lasts as long as the frame can ask for its
  // parts. Until there is data the tint is clear.
  const View page = PageFrame{.tint = *club->page ? clubCloth(club->clubID) : Clear,
                              .parts = [club = club](bool wide) { return content(*club, wide); },
                              .depth = 380,
                              .narrowDepth = 360};
  // watch() starts when the page comes into sight, and the function returned here ends it with
  // rest(). Both closures hold the model, so rest() still has one to act on.
  return whileInSight(page, readAgainAt, [club = club] {
    club->watch();
    return [club] { club->rest(); };
  });
}

View ClubPageMenu::body() const {
  const View items = If(*club->page, [this](const ClubPageData& data) {
    // The item only sets `sharing`. The popover hangs on the menu's own button, which is still
    // there when the menu has closed.
    return Group(menuItems(*club, data, [open = sharing.bind()] { open.set(true); }));
  });
  return Menu(Icon("ellipsis.circle"), items)
      .label("Club actions")
      .tooltip("More")
      .disabled(!*club->page)
      .popover(sharing.bind(), [this] {
        // Asks for the data again, as the popover is built later than the menu and the page may
        // have changed since.
        return If(*club->page, [](const ClubPageData& data) {
          return SharePanel(shareCard(model::share_card(model::shared_club(data.club))),
                            {.other = sharedEmblem(data.club)});
        });
      });
}

std::shared_ptr<PageOfClub> clubPage(LibraryModel& library, const core::Id& club) {
  // Each call makes a page with a model of its own. Two pages of one club have the same key() but
  // share no state through this file.
  return std::make_shared<ClubPage>(library, club);
}

}  // namespace app
