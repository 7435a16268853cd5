// Until the members' page, the invitations and the log are there.
#include "app/ui/clubs/views.h"

namespace app {

[[gnu::weak]] std::shared_ptr<PageOfClub> clubMembersPage(LibraryModel& library, const core::Id& club) {
  return clubPage(library, club);
}
[[gnu::weak]] void openClubInvite(ClubsModel&, const model::Club&) {}
[[gnu::weak]] void openClubModerationLog(ClubsModel&, const core::Id&) {}

}  // namespace app
