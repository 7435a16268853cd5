/*
 * Lists the reader's clubs as rows for the Library tab. Up to three clubs open directly, and a
 * last row pushes the route to all of them. Pending invitations take the place of the club count
 * on that row. A reader in no club sees only the last row, with a hint.
 */
#include <ranges>

#include "app/ui/clubs/list_model.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/phone/library.h"
#include "app/ui/phone/rows.h"
#include "core/model/clubs/texts.h"

namespace app {

static View clubRow(LibraryModel& library, const model::Club& club) {
  const std::string line =
      club.current_pick
          ? lineOf({club.current_pick->work.title, library.get<ClubListModel>().dueText(club)}).value_or("")
          : model::member_text(club);
  // The title is the name and the line below it as one plain text; the label is what is drawn, on
  // two lines.
  return View(PhoneRow{.icon = emblemOf(club, 32).frame(phoneIconWidth(), Ideal, Leading),
                       .title = club.name + ", " + line,
                       .label = VStack({.gap = 1, .align = Leading},
                                       {Text(club.name), Text(line).font(Caption).color(QvlColor::inkSecondary)})
                                    .lines(1),
                       .open = [&library, id = club.id] { library.navigation.openClub(id); }})
      .id(club.id.text());
}

View LibraryClubs(LibraryModel& library) {
  const ClubListModel& list = library.get<ClubListModel>();
  const std::vector<model::Club> mine = list.mine();
  PhoneRow all{.icon = PhoneRowIcon("person.3"),
               .title = mine.empty() ? "Book Clubs" : "All Clubs",
               .detail = mine.empty() ? "" : std::to_string(mine.size()),
               .open = [&library] { library.navigation.phone->push(route::clubs); }};
  // Invitations win over the count, also for a reader without a club: with 5 clubs and 2
  // invitations the row tells of the 2, in the accent color.
  if (const std::size_t invites = list.invites().size()) {
    all.detail = counted(invites, "invitation");
    all.detailColor = QvlColor::accent;
  }
  if (mine.empty()) return View(all).hint("Find clubs your friends are in, or start one");
  return Group(
      {ForEach(mine | std::views::take(3), [&](const model::Club& club) { return clubRow(library, club); }), all});
}

}  // namespace app
