// The tab "Profile": the reader's own page with their year and clubs, and the menu of settings.
#include <ranges>

#include "app/ui/account/settings.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/design/looks.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/phone/screens.h"
#include "app/ui/reading/year.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/profile_views.h"
#include "view/touch.h"

namespace app {
namespace {

// The route is copied into the action, so a caller may pass a temporary, as the year card does.
Action pushing(LibraryModel& library, PhoneRoute route) {
  return [&library, route] { library.navigation.phone->push(route); };
}

View ProfileClubsSection(LibraryModel& library) {
  ClubListModel& list = library.get<ClubListModel>();
  const std::vector<model::Club> mine = list.mine();
  // A reader without clubs gets no section at all, not a bare heading.
  if (mine.empty()) return {};
  const View all = ClubTextButton("All Clubs", pushing(library, route::clubs)).font(Subheadline, Weight::medium);
  const View title = PageSectionTitle("Clubs");
  // At large text sizes the link goes below the title, as the two would run into each other on one
  // line. Otherwise it is laid over the title's trailing end, where its padding widens the area to
  // press without making the header taller.
  const View header = qvlLargeText() ? Group({title, all}) : title.overlay(all.padding(Vertical, 8), BottomTrailing);
  return VStack({.align = Leading}, {header, ForEach(mine | std::views::take(5),
                                                     [&](const model::Club& club) { return ClubRow(list, club); })})
      .limit({.max_w = QvlTokens::readingWidth, .align = Leading});
}

View ProfilePrompt(SocialModel& social) {
  return Group({ProfileNotice("person.crop.circle.badge.plus", "Set up your reader profile",
                              "Pick a handle to share ratings, reviews and lists with the readers you choose. Your "
                              "library stays private."),
                Button("Create Profile", [&social] {
                  social.editProfile();
                }).with(qvlPill({.prominent = true, .fills = true}))});
}

// The page of a reader who has a handle. It loads each time it comes into sight, so what was
// changed on another tab shows on return; going out of sight loads nothing.
struct OwnPage {
  State<std::shared_ptr<ProfilePageModel>> page;
  View extra;
  View body() const {
    return OwnProfileView(page, extra).onChange(*inSight, [this, isSeen = *inSight] {
      if (isSeen) page->load();
    });
  }
};

std::shared_ptr<ReadingYearModel> thisYear(LibraryModel& library) {
  return library.clients.reading_year ? std::make_shared<ReadingYearModel>(library) : nullptr;
}

struct ProfileScreen {
  LibraryModel& library;
  State<std::shared_ptr<ReadingYearModel>> year;  // null without its client
  State<bool> editingGoal{false};

  // Reads shownYear through the model, so it may be called only when `year` holds one; content()
  // sees to that with its If.
  View yearCard() const {
    return ReadingYearCard{year, [editing = editingGoal.bind()] { editing.set(true); },
                           pushing(library, route::Year{year->shownYear})};
  }

  View content() const {
    const View extra = Group({If(*year, [this] { return yearCard(); }),
                              If(hasClubs(library.clients), [this] { return ProfileClubsSection(library); })});
    // Without the social client this is null, and two later steps rest on it: no handle is looked
    // up and no prompt is shown.
    SocialModel* const social = library.clients.social ? &library.get<SocialModel>() : nullptr;
    // There are three outcomes. With a handle the reader sees their own page, with the year and
    // clubs as its extra part. With the client but no handle the same parts stand above the
    // prompt. Without the client they stand alone.
    if (const auto handle = social ? social->myHandle() : std::nullopt)  // another handle is another page
      return View(OwnPage{std::make_shared<ProfilePageModel>(*social, *handle), extra}).id("@" + *handle);
    return Scroll(VStack({.gap = 32, .align = Leading}, {extra, If(social, ProfilePrompt)})
                      .fillWidth(Leading)
                      .padding(Horizontal, QvlSpace::pageCompact)
                      .padding(Top, 24)
                      .padding(Bottom, 48));
  }

  View settingsMenu() const {
    const View goal = If(*year, [this] {
      // The model can exist before its year is loaded, so the year is tested before its goal is
      // read. Until then the button offers to set a goal.
      const bool hasGoal = *year->year && year->year->goal;
      return Button(Label(hasGoal ? "Change Reading Goal…" : "Set Reading Goal…", "target"),
                    [editing = editingGoal.bind()] { editing.set(true); });
    });
    // The entries that need a client, a year model or settings drop out when these are missing.
    // The line above "Sign Out" names the account by the first that is there of display name,
    // email and subject.
    const Views items{
        If(library.clients.social && library.clients.community,
           [this] {
             return Button(Label("Reading Profile Settings", "person.text.rectangle"),
                           pushing(library, route::account));
           }),
        Button(Label("Devices & Delivery", "paperplane"), pushing(library, route::delivery)),
        goal,
        If(library.settings,
           [](SettingsModel& settings) {
             return Group({ThemePicker(settings), LoreSpoilerToggle(settings), *widgetSettings});
           }),
        Divider(),
        If(*library.account.user,
           [](const model::Me& me) { return Text(me.display_name.value_or(me.email.value_or(me.subject))); }),
        Button(
            Label("Sign Out", "rectangle.portrait.and.arrow.right"),
            [&account = library.account] { account.signOut(); }, ButtonRole::destructive)};
    return Menu(Icon("gearshape"), items).label("Settings").tag("profile-settings");
  }

  View body() const {
    // Held weakly because a sync can end after the model was replaced, for example at the turn of
    // the year. The old model is then not kept alive, and lock() gives null, so nothing is loaded.
    const Action loadYear = [year = std::weak_ptr(*year)] {
      if (const auto model = year.lock()) model->load();
    };
    const auto loadClubs = [this] {
      if (hasClubs(library.clients)) library.get<ClubListModel>().load();
    };
    const bool isSeen = inSight;
    // On 1 January the change of calendar year puts a new model into `year`. The model is part of
    // the task's key, so the new one gets loaded without a step of its own.
    return onSight(ZStack({content()}).fill(), loadClubs)
        .background(QvlColor::paper)
        .onChange(std::chrono::year_month_day(library.get<Minute>().today()).year(),
                  [this] { year = thisYear(library); })
        .task(std::tuple(*library.get<LibraryChanges>().count, isSeen, *year),
              [=] {
                // A change in the library while the page is out of sight loads nothing. Being seen
                // is part of the key too, so the load is made up for on return.
                if (isSeen) loadYear();
              })
        .refresh([this, loadYear] { library.sync.syncNow(loadYear); })
        .sheet(editingGoal.bind(), [this] { return ReadingGoalSheet{year}; })
        .title("Profile")
        .toolbar(settingsMenu());
  }
};

}  // namespace

View PhoneProfileView(LibraryModel& library) { return ProfileScreen{library, thisYear(library)}; }

}  // namespace app
