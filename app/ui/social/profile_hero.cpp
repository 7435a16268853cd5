/*
 * Draws the top of a reader's page: picture, names, counts and the buttons that fit the
 * relationship, and a pulsing outline to show while the page loads. The profile comes in ready to
 * show, and presses go to the page's model or on to SocialModel. Whether the reader is blocked is
 * asked of the page and not read from the profile, and it changes both the counts and the buttons.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/share.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/social/profile_views.h"
#include "core/base/words.h"
#include "core/model/social/optimistic.h"
#include "core/model/social/share_card.h"
#include "core/model/social/texts.h"

namespace app {

static double avatarSize(bool wide) { return wide ? 152 : 112; }

// The shadows grow with the picture: at 152 their radii are 7.6 and 18.24. The picture is silent
// because the name next to it says the same.
static View portrait(const model::Profile& profile, double size) {
  return View(AvatarView{profile.display_name, profile.handle, size})
      .border(Black.opacity(0.18), 0.5, circle())
      .shadow({.color = Black.opacity(0.16), .radius = 0.05 * size, .y = 0.03 * size})
      .shadow({.color = Black.opacity(0.08), .radius = 0.12 * size, .y = 0.08 * size})
      .with(HeroTarget{0.5 * size})
      .silent();
}

static View identity(const model::Profile& profile, bool wide) {
  const View lock = If(profile.account_visibility == model::AccountVisibility::private_, [] {
    return Icon("lock.fill", IconSize::small).color(QvlColor::inkTertiary).label("Private account");
  });
  const View follows = If(profile.relationship.followed_by, [] {
    return Text("Follows you")
        .font(Caption, Weight::medium)
        .padding(Horizontal, 8)
        .padding(Vertical, 2)
        .background(QvlColor::ink.opacity(0.07), QvlShape::capsule);
  });
  // Handle, lock and "Follows you" are combined so that they are read out as one line.
  return VStack(
      {.gap = 8, .align = wide ? Leading : Center},
      {Text("READER").font(Caption, Weight::semibold).tracking(1).color(QvlColor::accent).silent(),
       Text(profile.display_name).serif(Display).color(QvlColor::ink).fixed(false, true).heading(),
       HStack({Text("@" + profile.handle).font(Subheadline), lock, follows}).color(QvlColor::inkSecondary).combine()});
}

static View counts(LibraryModel& library, const model::Profile& profile) {
  // The lists of a locked profile are not open to the reader, so its counts are plain text and not
  // buttons.
  const bool active = !model::profile_is_locked(profile);
  const auto count = [&](const std::string& text, bool followers) {
    if (!active) return Text(text).equalDigits().color(QvlColor::inkSecondary);
    // The handler keeps a copy of the handle, since `profile` is only a reference and may be gone
    // by the time of the press.
    return Button(Text(text).equalDigits().color(QvlColor::ink),
                  [&library, handle = profile.handle, followers] {
                    library.navigation.push(followListPage(library, handle, followers));
                  })
        .buttonLook(PlainButton)
        .hint("Shows the list");
  };
  return HStack({.gap = 16}, {count(core::grouped(profile.follower_count, "follower"), true),
                              count(core::grouped(profile.following_count) + " following", false)})
      .font(Subheadline);
}

// Keeps its own copy of the profile, which the handlers use after the page has drawn this.
struct MoreMenu {
  SocialModel& social;
  model::Profile profile;
  State<bool> sharing{false};

  View body() const {
    const View icon = Icon("ellipsis.circle", IconSize::large).color(QvlColor::inkSecondary);
    // A static drawing gets the bare icon, with neither menu nor popover.
    if (qvlStatic) return icon.label("More");
    const std::string at = "@" + profile.handle;
    const bool muted = profile.relationship.muted;
    // Title and action both come from the same `muted`, so a press does what the title says even
    // if the state has changed since. Blocking is not done here: the handle is only put in
    // `confirmBlock`.
    return Menu(icon, {Button(Label("Share Profile", "square.and.arrow.up"), [this] { sharing = true; }),
                       Button(muted ? Label("Unmute " + at, "speaker.wave.2") : Label("Mute " + at, "speaker.slash"),
                              [this, muted] { social.setMuted(profile.handle, !muted); }),
                       Button(Label("Report Profile…", "flag"),
                              [this, at] { social.report(model::ReportTargetType::profile, profile.handle, at); }),
                       Divider(),
                       Button(
                           Label("Block " + at + "…", "hand.raised"), [this] { social.confirmBlock = profile.handle; },
                           ButtonRole::destructive)})
        .buttonLook(ToolbarButton)
        .label("More")
        .tag("profile-more")
        .popover(sharing.bind(), [this] {
          return SharePanel(
              shareCard(model::share_card(model::SharedProfile{profile.handle, profile.display_name, profile.bio})),
              {.other = AvatarView{profile.display_name, profile.handle, 190}});
        });
  }
};

// The order of the cases matters. One's own profile comes first and can only be edited; a blocked
// reader gets "Unblock" alone, without the menu; everyone else gets the follow button and the
// menu.
static View actions(ProfilePageModel& page, const model::Profile& profile) {
  SocialModel& social = page.social;
  const model::RelationshipView& between = profile.relationship;
  if (between.is_self)
    return Button(Label("Edit Profile", "pencil"), [&social] { social.editProfile(); }).with(qvlPill());
  if (page.isBlocked())
    return Button("Unblock", [&page] { page.social.setBlocked(page.handle, false); })
        .with(qvlPill({.prominent = true}));
  // A pending request counts as following, so the button is then not prominent and a press takes
  // the request back.
  const bool follows = between.following != model::FollowStatus::none;
  return Group({Button(Label(std::string(model::follow_button_title(between.following, between.followed_by)),
                             follows ? "checkmark" : "person.badge.plus"),
                       [&page] { page.toggleFollow(); })
                    .with(qvlPill({.prominent = !follows}))
                    .disabled(page.isWorking())
                    .hint(follows ? "Unfollows @" + profile.handle : "")
                    .tag("profile-follow"),
                MoreMenu{social, profile}});
}

// Counts are left out for a blocked reader, whose profile may be made up of the handle alone and
// then has no real numbers.
View ProfileHero(ProfilePageModel& page, const model::Profile& profile, bool wide) {
  return PageHero(wide, portrait(profile, avatarSize(wide)),
                  {identity(profile, wide), If(!page.isBlocked(), [&] { return counts(page.social.library, profile); }),
                   HStack({.gap = 12}, {actions(page, profile)}).padding(Top, 8)},
                  QvlTokens::readingWidth);
}

View ProfileSkeleton::body() const {
  const auto bar = [](double w, double h, double radius = 3) {
    return Filled(rounded(radius), QvlColor::well).frame(w, h);
  };
  // Uses the same picture size and frame as ProfileHero, so little moves when the real profile
  // takes its place.
  const View hero = If(showsHero, [&] {
    return PageHero(wide, Filled(circle(), QvlColor::well).frame(avatarSize(wide), avatarSize(wide)),
                    {bar(260, 30, 4), bar(120, 12), bar(180, 12)});
  });
  const std::vector<View> tiles(wide ? 5 : 3, wide ? bar(120, 180) : bar(100, 150));
  // Once `dim` turns true on appearing, the opacity swings between 1 and 0.55. With reduced motion
  // `dim` is set to false and the outline stays still at full opacity. It is read out as one
  // thing, "Loading profile".
  return VStack({.gap = 48, .align = Leading},
                {hero, VStack({.gap = 16, .align = Leading}, {bar(200, 18), HStack({.gap = 24}, tiles)})})
      .opacity(dim ? 0.55 : 1)
      .animate({.kind = Motion::easeInOut, .seconds = 0.9, .repeats = true}, *dim)
      .onAppear([this, still = *reducedMotion] { dim = !still; })
      .combine()
      .label("Loading profile");
}

}  // namespace app
