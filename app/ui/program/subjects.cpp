/*
 * Connects the features to a reader's library. addSubjects fills Navigation with the functions
 * that make pages and with the places of the sidebar, and has to run before startSubjects, which
 * sets the models to work. openLink then turns an address from outside into a move within that
 * same Navigation. Throughout, a client that is null means that its feature is absent, so it is
 * tested before a model of that feature is asked for.
 */
#include "app/ui/program/subjects.h"

#include "app/ui/book/views.h"
#include "app/ui/catalog/views.h"
#include "app/ui/clubs/list_model.h"
#include "app/ui/clubs/outbox.h"
#include "app/ui/clubs/views.h"
#include "app/ui/devices/model.h"
#include "app/ui/highlights/model.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/reading/board_model.h"
#include "app/ui/reading/shelves_model.h"
#include "app/ui/reading/views.h"
#include "app/ui/reading/year_model.h"
#include "app/ui/social/import_model.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/profile_views.h"
#include "app/ui/timeline/model.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/share.h"
#include "core/model/web_site.h"

namespace app {

// The list of all places, in the order of the sidebar. Each is a function in its feature's file, which gives null when
// the feature is left out.
#define PLACES(PLACE)      \
  PLACE(timelinePlace)     \
  PLACE(explorePlace)      \
  PLACE(inboxPlace)        \
  PLACE(booksPlace)        \
  PLACE(boardPlace)        \
  PLACE(listsPlace)        \
  PLACE(lorePlace)         \
  PLACE(suggestionsPlace)  \
  PLACE(collectionsPlace)  \
  PLACE(clubsPlace)        \
  PLACE(clubPlace)         \
  PLACE(devicesPlace)      \
  PLACE(highlightsPlace)   \
  PLACE(dailyReviewPlace)  \
  PLACE(smartShelvesPlace) \
  PLACE(seriesPlace)       \
  PLACE(authorsPlace)      \
  PLACE(genresPlace)       \
  PLACE(tagsPlace)

// Declares the makers straight from the list, without a header for each. A name added to the list
// without a definition elsewhere fails at link time.
#define DECLARE(make) std::unique_ptr<Place> make(LibraryModel&);
PLACES(DECLARE)

// --- Pages

static std::shared_ptr<Page> pageOfClub(LibraryModel& library, const core::Id& club, const std::string& name) {
  const Navigation& navigation = library.navigation;
  // Only the wide layout can show a club without a page: nothing is stacked above, and the
  // sidebar's selection is this very club. Another page of it would then repeat what is there, so
  // null is returned.
  const bool isShown =
      !navigation.phone && !navigation.top() && navigation.selection.peek() == SidebarItem{clubKind, club.text()};
  if (!club || !hasClubs(library.clients) || isShown) return nullptr;
  // Stored before the page is made, so that the name from the caller is already known to the
  // model. An empty name must not overwrite one that is known.
  if (!name.empty()) library.get<ClubsModel>().names[club] = name;
  return clubPage(library, club);
}

static std::shared_ptr<Page> pageOfThread(LibraryModel& library, const core::Id& club, const core::Id& thread,
                                          const std::string& title) {
  return hasClubs(library.clients) ? clubThreadPage(library, club, thread, title) : nullptr;
}

static std::shared_ptr<Page> pageOfMembers(LibraryModel& library, const core::Id& club) {
  return hasClubs(library.clients) ? clubMembersPage(library, club) : nullptr;
}

// True only if a card was opened. Without the reading client, or when the board has no card for
// this work, it gives false and changes nothing.
static bool openCard(LibraryModel& library, const core::Id& id) {
  if (!library.clients.reading) return false;
  ReadingBoardModel& board = library.get<ReadingBoardModel>();
  const model::BoardCard* const card = board.workCard(id);
  if (card) board.openCard(*card);
  return card;
}

// Meant for a fresh library, once: the places are appended, so a second call would list each of
// them twice.
void addSubjects(LibraryModel& library) {
  Navigation& navigation = library.navigation;
  navigation.pages = {.book = bookPage,
                      .work = workPage,
                      .author = authorPage,
                      .series = seriesPage,
                      .profile = profilePage,
                      .club = pageOfClub,
                      .clubThread = pageOfThread,
                      .clubMembers = pageOfMembers,
                      .openCard = openCard};
#define ADD(make) navigation.places.push_back(make(library));
  // The nulls of absent features are pushed too and erased afterwards, which leaves the rest in
  // the order of the list.
  PLACES(ADD)
  std::erase(navigation.places, nullptr);
  // Only the wide layout starts at the timeline. On the phone, or without a timeline, the
  // selection stays as it was.
  if (!navigation.phone && hasTimeline(library.clients)) navigation.selection = SidebarItem{timelineKind};
}

// A model that has work to do before anybody asks for it gets a line here. What the first window can do without waits
// for a moment, or it would hold up the drawing.
void startSubjects(LibraryModel& library) {
  const interface::Clients& clients = library.clients;
  library.get<CustomShelvesModel>();  // follows the library from its first list
  if (clients.social) library.get<SocialModel>().loadMe();
  if (hasClubs(clients)) library.get<ClubOutbox>().start();
  if (clients.devices) library.get<DevicesModel>().watch();
  // The weak pointer is tested before `library` is touched: if the library is freed within these
  // 20 ms, the captured reference dangles. The models below are asked for only in this later step,
  // so that creating them does not delay the first drawing either.
  library.surroundings.after(std::chrono::milliseconds(20), [&library, &clients, alive = library.weak_from_this()] {
    if (alive.expired() || !library.account.isReady()) return;
    if (clients.highlights) library.get<HighlightsModel>().reload();
    if (clients.social && clients.community) library.get<NotificationsModel>().refreshBadge();
    if (hasTimeline(clients)) library.get<TimelineModel>().start();
    if (clients.social && clients.community) library.get<ImportModel>().start();
    if (hasClubs(clients)) library.get<ClubListModel>().load();
  });
}

// Tries widget links first, then invitations and pages of clubs, then shared links. True means
// that the address was recognised, not that something opened: a link to the daily review without
// the highlights client gives true and does nothing.
bool openLink(LibraryModel& library, const std::string& address) {
  Navigation& navigation = library.navigation;
  PhoneNavigator* const phone = navigation.phone;
  const auto atHome = [phone] {
    if (phone) phone->tab = PhoneTab::home;
  };
  if (const auto link = model::parse_widget_link(address)) {
    if (library.clients.reading) library.get<ReadingBoardModel>().goal = nullptr;  // it would lie over what comes now
    // The comma runs atHome first, so the phone has changed its tab before the page opens. In the
    // wide layout atHome does nothing.
    if (link->kind == model::WidgetLink::book) atHome(), navigation.openBook(core::Id::parse(link->id));
    if (link->kind == model::WidgetLink::work) atHome(), navigation.openWork(core::Id::parse(link->id), "");
    // The phone has a screen for the year, under the profile tab. The wide layout goes to the
    // board and shows the goal there.
    if (link->kind == model::WidgetLink::reading_goal && library.clients.reading)
      phone ? phone->show(route::Year{ReadingYearModel(library).shownYear}, PhoneTab::profile)
            : (navigation.goTo({boardKind}), showReadingGoal(library));
    if (link->kind == model::WidgetLink::daily_review && library.clients.highlights) navigation.goTo(dailyReviewItem());
    return true;
  }
  if (hasClubs(library.clients)) {
    // Asked before the other kinds of club link, as the model itself decides whether the address
    // is an invitation. What follows only brings the right place to the front.
    if (library.get<ClubListModel>().openInviteLink(address)) {
      phone ? atHome() : navigation.goTo({clubsKind});
      return true;
    }
    if (const auto club = model::parse_club_page_link(address)) {
      navigation.openClub(*club);
      return true;
    }
  }
  const auto target = model::parse_share_link(address);
  if (!target) return false;
  // The link carries an id but no name, hence the empty strings. A series without the book page
  // client, or a list without the community client, falls through to the last branch and opens on
  // the web.
  if (target->kind == model::ShareTarget::work)
    navigation.openWork(core::Id::parse(target->id), "");
  else if (target->kind == model::ShareTarget::series && library.clients.book_page)
    navigation.openSeries("", core::Id::parse(target->id));
  else if (target->kind == model::ShareTarget::profile)
    navigation.openProfile(target->id);
  else if (target->kind == model::ShareTarget::list && library.clients.community)
    navigation.push(listPage(library, core::Id::parse(target->id)));
  else
    navigation.openOnWeb(*target);
  return true;
}

}  // namespace app
