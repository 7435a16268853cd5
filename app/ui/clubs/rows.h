#pragma once
// Clubs in lists.

#include "app/ui/clubs/list_model.h"

namespace app {

View ClubRow(ClubListModel&, const model::Club&);  // one of the reader's; a click opens it
View ClubInviteRow(ClubListModel&, const model::Club&);
// `offersJoin`: with "Join" or "Request", where the reader may.
View FoundClubRow(ClubListModel&, const model::DiscoveredClub&, Wishes::Moment asked, bool offersJoin = true);

// Nothing without clubs. "More Clubs" stands below while there are more.
View FoundClubsSection(ClubListModel&, const std::string& title, const FoundClubs&, Action more = {});
// Those of friends, then the popular ones; `title` is theirs while they stand alone.
View PublicClubsSection(ClubListModel&, const std::string& title);
View ClubSearchResults(ClubSearch&, const std::string& title);  // an empty title is left out

// unsent.cpp: "Not Sent", with what the reader wrote where they can't open it any more. Nothing without it.
View UnsentClubTexts(ClubListModel&);
void loadUnsentClubTexts(LibraryModel&);

View ClubTextButton(View label, Action);  // in the accent's colour; the font is inherited

}  // namespace app
