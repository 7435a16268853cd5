#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/clubs/rules.h"
#include "core/model/social/share_card.h"
#include "core/model/timeline/discover.h"

// What screens say about clubs. A club's colour is cloth_index(club.id.text()), its description's blocks are
// render_review(club.description).
namespace model {

std::string_view club_role_label(Role role);
std::string_view club_mod_action_label(ClubModAction action);  // "Hid a post"
std::optional<std::string> status_label(const Club& club);     // "Invited", "Deleting"
std::string member_text(const Club& club);                     // "15 of 20 members"
std::string join_message(const ClubJoinResult& outcome);       // "You joined Night Owls."
std::string uses_text(const ClubInviteLink& link);             // "2 of 5 uses"
std::string rsvp_text(const RsvpCounts& counts);               // "3 going · 1 can't go"
std::string pace_text(const Pace& pace);                       // "1 section behind"
std::string due_text(std::int64_t days);                       // "Due tomorrow"
std::string starts_text(std::int64_t days);
std::optional<std::string> pick_due_text(const ClubPickSummary& pick, core::Day today);

std::optional<std::string> friends_text(const ClubFriends& friends);   // "Ana, Bo and 2 others are members"
std::optional<std::string> match_text(const DiscoveredClub& found);    // "Reading Emma by Jane Austen"
std::optional<std::string> club_search_query(std::string_view typed);  // nothing: there is nothing to look for

SharedClub shared_club(const Club& club);  // for share_card
std::optional<Id> parse_club_page_link(std::string_view input);

}  // namespace model
