/*
 * Builds the expected rights for nine standings towards a club, from a stranger to its owner.
 * Larger sets are made from smaller ones, so a moderator may do what a member may, and an owner
 * what a moderator may. A right that isn't in a set counts as refused, so its spelling must match
 * the test that looks it up.
 */
#pragma once
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <vector>

#include "core/model/clubs/club.h"

namespace support {

// Who may do what. The service and the menus are both held against this table.
struct ClubStanding {
  // Becomes part of a test's name through PrintTo, so it must be unique and made of letters,
  // digits and underscores.
  const char* name;
  bool is_public;
  std::optional<model::MemberState> state;  // none: a stranger
  // Rows whose state isn't active carry member here, which asks for no change of role.
  model::Role role;
  std::set<std::string> may;
};
inline void PrintTo(const ClubStanding& standing, std::ostream* out) { *out << standing.name; }

inline std::vector<ClubStanding> club_standings() {
  using enum model::MemberState;
  using enum model::Role;
  // Both sets come in by value, so merging leaves takes_part and leads as they were.
  const auto with = [](std::set<std::string> all, std::set<std::string> more) { return all.merge(more), all; };
  const std::set<std::string> takes_part{"see", "read", "post"},
      leads = with(takes_part, {"invite", "link", "edit", "organise", "log", "lock", "remove member"}),
      owns = with(leads, {"remove moderator", "promote", "transfer", "delete"});
  return {{"StrangerOfPrivate", false, {}, member, {}},
          {"StrangerOfPublic", true, {}, member, {"see"}},
          {"InvitedToPrivate", false, invited, member, {"see"}},
          {"AskingAtPublic", true, requested, member, {"see"}},
          {"BannedFromPublic", true, banned, member, {}},
          {"MemberOfPrivate", false, active, member, takes_part},
          {"MemberOfPublic", true, active, member, with(takes_part, {"invite"})},
          {"ModeratorOfPrivate", false, active, moderator, leads},
          {"OwnerOfPrivate", false, active, owner, owns}};
}

}  // namespace support
