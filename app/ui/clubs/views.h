#pragma once
// The ways into the pages and sheets of clubs. All need a client for clubs.

#include <memory>
#include <optional>
#include <string>

#include "app/ui/clubs/model.h"

namespace app {

// A page that closes when the reader leaves or deletes its club.
class PageOfClub : public Page {
 public:
  explicit PageOfClub(core::Id club) : club(std::move(club)) {}
  const core::Id club;
  virtual bool isForMembers() const { return true; }
};

std::shared_ptr<PageOfClub> clubPage(LibraryModel&, const core::Id& club);
// `title` stands until the thread has come; it may be empty.
std::shared_ptr<PageOfClub> clubThreadPage(LibraryModel&, const core::Id& club, const core::Id& thread,
                                           const std::string& title);
std::shared_ptr<PageOfClub> clubMembersPage(LibraryModel&, const core::Id& club);

// Each makes a sheet's model and gives it to ClubsModel::present.
void openClubPoll(ClubsModel&, const core::Id& club);
void openClubSchedule(ClubsModel&, const core::Id& club);  // of the next book
void openClubSchedule(ClubsModel&, const core::Id& club, const model::ClubPick&);
void openClubMeeting(ClubsModel&, const core::Id& club, const std::optional<model::ClubMeeting>& edited);
void openClubInvite(ClubsModel&, const model::Club&);
void openClubModerationLog(ClubsModel&, const core::Id& club);

// Shows what is presented above a window's content.
View ClubSheets(LibraryModel&, const View& content);

// "Clubs Reading This". Nothing without the work, the client, or such a club.
View WorkClubsSection(LibraryModel&, const std::optional<core::Id>& work);

}  // namespace app
