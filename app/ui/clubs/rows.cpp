/*
 * Builds the rows and sections that list clubs: the reader's own, found ones, invitations, and the
 * clubs that read a given book. The rows take what they show from a ClubListModel and hand presses
 * back to it or to the navigation, keeping no state of their own. row() lays out the reader's
 * clubs and found ones alike, and FoundClubsSection() frames the found clubs of the public lists,
 * the search and a book. WorkClubs differs from the rest in that it loads its own clubs and holds
 * the answer in a State.
 */
#include "app/ui/clubs/rows.h"

#include <algorithm>

#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/avatar_stack.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"

namespace app {

using model::Club;

View ClubTextButton(View label, Action press) {
  return Button(std::move(label), std::move(press)).buttonLook(PlainButton).color(QvlColor::accent).fixed();
}

// --- Rows

static View opening(ClubListModel& list, const Club& club, const View& label) {
  // The press may come long after this view was built, so the id and name are copied. The
  // navigation is held by reference and has to outlive the button.
  return Button(label.fillWidth(Leading).padding(Vertical, 8),
                [&navigation = list.clubs.library.navigation, id = club.id, name = club.name] {
                  navigation.openClub(id, name);
                })
      .buttonLook(PlainButton)
      .hint("Opens the club");
}

// Gives an empty view when the club reads nothing now. The due text is left out where the list has
// none for this club.
static View pickLine(const ClubListModel& list, const Club& club) {
  if (!club.current_pick) return {};
  return HStack({.gap = 4}, {Icon("book", IconSize::small).silent(), Text(club.current_pick->work.title).lines(1),
                             If(list.dueText(club),
                                [](const auto& due) { return Text("· " + due).color(QvlColor::accent).fixed(); })});
}

// Without `join` it ends in a chevron.
static View row(ClubListModel& list, const Club& club, const View& chip, const Views& lines, const View& join = {}) {
  // The status chip and the caller's chip stand beside the name; `lines` go below it in the
  // label's caption style.
  const View name = HStack({Text(club.name).serif(Heading).color(QvlColor::ink).lines(2),
                            If(model::status_label(club), [](const auto& status) { return ClubChip(status); }), chip});
  const View label =
      HStack({.gap = 12},
             {emblemOf(club, 48),
              VStack({.gap = 3, .align = Leading}, {name, Group(lines)})
                  .font(Caption)
                  .color(QvlColor::inkSecondary)
                  .fillWidth(Leading),
              If(!join, [] { return Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent(); })});
  // `join` stands beside the opening button rather than inside its label, so pressing it does not
  // also open the club.
  return HStack({.gap = 12}, {opening(list, club, label), join}).with(qvlRule()).id(club.id.text());
}

View ClubRow(ClubListModel& list, const Club& club) {
  return row(list, club, {}, {Text(model::member_text(club)), pickLine(list, club)});
}

// The club is passed through list.shown() with the moment it was asked for, and what follows reads
// that result. Match and friends still come from `found`.
View FoundClubRow(ClubListModel& list, const model::DiscoveredClub& found, Wishes::Moment asked, bool offersJoin) {
  const Club club = list.shown(found.club, asked);
  const bool isPrivate = club.visibility == model::ClubVisibility::private_;
  const bool isOpen = club.join_policy == model::JoinPolicy::open;
  // A membership in any state but banned counts as belonging and takes the button away.
  const bool belongs = club.me && club.me->state != model::MemberState::banned;
  const View join = If(offersJoin && !belongs && !isPrivate, [&] {
    // Both labels call the same join(); the policy changes just the word. While the list is
    // answering for this club the button is disabled, so a second press sends nothing.
    return Button(isOpen ? "Join" : "Request", [&list, id = club.id] { list.join(id); })
        .with(qvlPill())
        .fixed()
        .disabled(list.answering->contains(club.id));
  });
  const auto friends = found.friends ? model::friends_text(*found.friends) : std::nullopt;
  const View who = If(
      friends,
      [&](const std::string& text) {
        // A copy, because resize() would otherwise cut the caller's list. The min() keeps resize()
        // from growing it with blank people: five friends become three faces, two stay two.
        auto faces = found.friends->people;
        faces.resize(std::min<std::size_t>(faces.size(), 3));
        return HStack({.gap = 6}, {AvatarStack(faces, 20), Text(text).lines(3)});
      },
      [&] { return Text(model::member_text(club)); });
  // The reason for a match takes the place of the current book, so the row keeps the same number
  // of lines.
  const auto match = model::match_text(found);
  return row(list, club, If(isPrivate, [&] { return ClubVisibilityLabel(club.visibility); }),
             {who, match ? Text(*match).color(QvlColor::accent).lines(1) : pickLine(list, club)}, join);
}

View ClubInviteRow(ClubListModel& list, const Club& club) {
  // Without a known inviter the line falls back to the member count text.
  const std::string from =
      club.me && club.me->invited_by ? "Invited by " + club.me->invited_by->display_name : model::member_text(club);
  const View label = HStack(
      {.gap = 12},
      {emblemOf(club, 40), VStack({.gap = 2, .align = Leading},
                                  {Text(club.name).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(2),
                                   Text(from).font(Caption).color(QvlColor::inkSecondary).lines(1)})});
  // Accepting is the same join() as in a found row. Declining captures the whole club, as
  // decline() is given more than the id. Both are disabled together while an answer is under way.
  const View answers = HStack(
      {.gap = 12}, {Button("Decline", [&list, club] { list.decline(club); })
                        .buttonLook(PlainButton)
                        .font(Subheadline)
                        .color(QvlColor::inkSecondary),
                    Button("Accept", [&list, id = club.id] { list.join(id); }).with(qvlPill({.prominent = true}))});
  return HStack({.gap = 12}, {opening(list, club, label), answers.fixed().disabled(list.answering->contains(club.id))})
      .with(qvlRule())
      .id(club.id.text());
}

// --- Sections

View FoundClubsSection(ClubListModel& list, const std::string& title, const FoundClubs& found, Action more) {
  // An empty page still shows its section when another page can be fetched. Otherwise a first page
  // whose clubs were all filtered out would hide the button that leads to the next.
  if (found.page.items.empty() && !(more && found.page.next_cursor)) return {};
  return VStack({.align = Leading},
                {If(!title.empty(), [&] { return PageSectionTitle(title); }),
                 ForEach(found.page.items, [&](const auto& club) { return FoundClubRow(list, club, found.asked); }),
                 If(more && found.page.next_cursor,
                    [&] { return ClubTextButton("More Clubs", more).font(Subheadline, Weight::medium); })});
}

View PublicClubsSection(ClubListModel& list, const std::string& title) {
  // Takes its argument by value, so the clubs are erased from a copy and the model's lists stay
  // whole. The cursor is kept, and mine() is asked once for both lists.
  const auto toJoin = [mine = list.mine()](FoundClubs found) {
    std::erase_if(found.page.items,
                  [&](const model::DiscoveredClub& each) { return std::ranges::count(mine, each.club.id, &Club::id); });
    return found;
  };
  const FoundClubs friends = toJoin(list.friends);
  // Once friends' clubs are listed, the popular ones need a heading that sets them apart; until
  // then they carry the caller's title.
  return Group({FoundClubsSection(list, "Clubs Your Friends Are In", friends, [&list] { list.moreDiscovered(false); }),
                FoundClubsSection(list, friends.page.items.empty() ? title : "Popular Clubs", toJoin(list.popular),
                                  [&list] { list.moreDiscovered(true); })});
}

View ClubSearchResults(ClubSearch& search, const std::string& title) {
  // The order decides what is seen: results that are held stay visible during a search or after a
  // failed one. Spinner, error and "No Results" appear only when the section comes back empty.
  if (const View found = FoundClubsSection(search.list, title, search.results, [&search] { search.moreResults(); }))
    return found;
  if (search.isSearching)
    return HStack({Spinner().controlSize(ControlSize::small).silent(),
                   Text("Searching clubs…").font(Subheadline).color(QvlColor::inkSecondary)})
        .combine()
        .fillWidth(Leading);
  if (*search.error)
    return EmptyState("exclamationmark.icloud", "Couldn't search clubs", readable(**search.error),
                      Button("Try Again", [&search] { search.search(); }));
  return EmptyState("magnifyingglass", "No Results for “" + *search.resultsQuery + "”",
                    "Check the spelling or try a new search.");
}

namespace {
struct WorkClubs {
  LibraryModel* library;
  core::Id work;
  State<FoundClubs> found{};
  bool operator==(const WorkClubs&) const = default;

  Action load() const {
    // The returned action owns the job, so the request lives until the task is cancelled or
    // dropped.
    const auto job = std::make_shared<Job>();
    job->run(library->clients.clubs->workClubs(work),
             [set = found.bind().set, asked = library->wishes.now()](const auto& page) {
               if (page) set({*page, asked});  // the page does without them
             });
    return [job] { job->cancel(); };
  }
  View body() const {
    // The task hangs on the Group, since the section itself is an empty view until clubs are
    // found. Another book, or a change of sync.returns, makes a new key and loads again. No `more`
    // is passed, so just the first page is shown.
    return Group({FoundClubsSection(library->get<ClubListModel>(), "Clubs Reading This", found)})
        .task(std::pair(work, *library->sync.returns), [this] { return load(); });
  }
};
}  // namespace

// An id that is set but empty counts as no book.
View WorkClubsSection(LibraryModel& library, const std::optional<core::Id>& work) {
  return If(hasClubs(library.clients) && work && *work, [&] { return WorkClubs{&library, *work}; });
}

}  // namespace app
