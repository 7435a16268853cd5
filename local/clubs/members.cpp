// Who belongs to a club: joining, invitations and links, roles, and what moderators do.
#include <ranges>

#include "core/base/digest.h"
#include "core/model/social/content.h"
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

using model::ClubModAction;
using model::NotificationKind;

constexpr std::uint32_t usual_link_days = 7;
constexpr std::size_t suffix_length = 4;

// Puts a reader into a state, whether or not the club knows them. A newcomer starts with sharing
// and notices on, while someone already listed keeps role and settings. The reference points into
// club.members and ends with the next change to that list. Saving is left to the caller.
Member& enter(Club& club, const Id& reader, MemberState state) {
  if (!club.member(reader))
    club.members.push_back({reader, {.share_progress = true, .notify = true}, club.community.now()});
  Member& member = *club.member(reader);
  member.record.state = state;
  return member;
}

// A member in another state than the one asked for is refused just like a stranger, so callers can
// rely on the state they named.
Member& named(Club& club, std::string_view handle, std::optional<MemberState> state = {}) {
  Member* const member = club.member(club.community.owner_of(handle));
  if (!member || (state && member->record.state != state)) throw not_found("the club has no such member");
  return *member;
}

model::ClubMember row_of(const Club& club, const Member& member) {
  return {person(club.community, member.reader), member.record.role, member.record.state, member.record.joined_at,
          member.created_at};
}

model::Page<model::ClubMember> members(Asked& asked) {
  const std::string& word = asked.request.query["state"];
  // The word is wrapped as JSON so that it is read by the same rules as an enum in a body. No word
  // means active members. Lists of any other state, such as requests or bans, need the right to
  // moderate.
  const auto state = word.empty() ? MemberState::active : body_of<MemberState>(json::encode(json::Value(word)));
  const Club club = open(asked, state == MemberState::active ? &May::read : &May::moderate);
  const bool sees_all = club.may(&May::moderate);
  std::vector<model::ClubMember> rows;
  // Moderators see every row, others only those members whose name they may see. The later sort by
  // role is stable, so within a role the newest entries stay in front.
  for (const Member& member : club.members | std::views::reverse)  // who joins meanwhile comes in front
    if (member.record.state == state && (sees_all || asked.sight(member.reader) >= social::Sight::name))
      rows.push_back(row_of(club, member));
  std::ranges::stable_sort(rows, std::greater(), &model::ClubMember::role);
  return page_of(asked, rows);
}

model::ClubJoinResult join(Asked& asked) {
  Club club = open(asked, &May::see_card);
  const Member* const me = club.member(asked.viewer);
  // An open club takes anyone, and elsewhere an invited reader goes straight in because the asking
  // is already done. Someone whose request is pending stays in the other branch and cannot admit
  // themselves by joining twice.
  if (club.record.join_policy == model::JoinPolicy::open || (me && me->record.state != MemberState::requested)) {
    admit(club, asked.viewer);
  } else {
    // A full club takes no requests either. admit() checks again on approval, since places can
    // fill up while a request waits.
    if (club.count(MemberState::active) >= club.record.member_cap) throw conflict("club-full", "this club is full");
    enter(club, asked.viewer, MemberState::requested);
    for (const Member& each : club.members)
      if (each.record.role != Role::member)
        club.notify(each.reader, "asked to join", {.kind = NotificationKind::club_join_request});
  }
  club.save(ClubChange::members, {}, asked.viewer);
  // Read from the state after the change, so an invited reader learns that they have joined even
  // where others must ask.
  return {club.is_active(asked.viewer) ? model::JoinResult::joined : model::JoinResult::requested, club.card()};
}

// Also declines an invitation, and takes a request back.
void leave(Asked& asked) {
  Club club = open(asked, &May::see_card);
  // Keeps the club from being left without an owner; transfer() has to come first.
  if (club.may(&May::own)) throw conflict("club-owner", "the owner cannot leave");
  if (!club.member(asked.viewer)) return;
  club.drop(asked.viewer);
  club.save(ClubChange::members, {}, asked.viewer);
}

model::MyClubMembership edit_membership(Asked& asked) {
  Club club = open(asked, &May::see_card);
  club.need(&May::participate);
  const auto wish = asked.body<model::UpdateMyClubMembership>();
  model::MyClubMembership& mine = club.member(asked.viewer)->record;
  // A setting that the wish leaves out keeps its value.
  mine.share_progress = wish.share_progress.value_or(mine.share_progress);
  mine.notify = wish.notify.value_or(mine.notify);
  mine.show_membership = wish.show_membership.value_or(mine.show_membership);
  // Ending the sharing deletes the viewer's progress on every pick, past ones too. Turning it on
  // again does not bring it back.
  if (!mine.share_progress)
    for (Pick& pick : club.picks) pick.progress.erase(asked.viewer);
  // This tests whether the wish names share_progress at all, not whether it is true. Turning it
  // off erases progress, so that too counts as a change of progress.
  club.save(wish.share_progress ? ClubChange::progress : ClubChange::members);
  return *club.card().me;
}

model::ClubMember invite(Asked& asked) {
  Club club = open(asked, &May::invite);
  const Id reader = asked.reader(asked.body<model::ClubHandle>().handle, social::Sight::name);
  // A reader unknown to the club counts as invited here, which passes the refusals below and ends
  // in the plain invitation. Inviting an invited reader again takes the same way.
  const MemberState was = club.member(reader) ? club.member(reader)->record.state : MemberState::invited;
  // Says the same as for a reader who does not exist, so whoever invites does not learn of the
  // ban.
  if (was == MemberState::banned) throw not_found("there is no such reader");
  if (was == MemberState::active) throw conflict("already-member", "They're already a member.");
  // An invitation from a moderator to someone who has asked is an approval, so the reader joins at
  // once.
  if (was == MemberState::requested && club.may(&May::moderate)) {
    admit(club, reader);
  } else {
    enter(club, reader, MemberState::invited).invited_by = asked.viewer;
    club.notify(reader, "invited you to", {.kind = NotificationKind::club_invite});
  }
  club.save(ClubChange::members, {}, reader);
  asked.status = 201;
  return row_of(club, *club.member(reader));
}

void decide(Asked& asked) {
  Club club = open(asked, &May::moderate);
  // The id is copied, because drop() removes the member it comes from and the id is still needed
  // for the save.
  const Id reader = named(club, asked.handle(), MemberState::requested).reader;
  if (asked.body<model::DecideClubRequest>().approve)
    admit(club, reader);
  else
    club.drop(reader);
  club.save(ClubChange::members, {}, reader);
}

model::ClubMember set_role(Asked& asked) {
  Club club = open(asked, &May::change_roles);
  Member& member = named(club, asked.handle(), MemberState::active);
  const Role role = asked.body<model::SetClubRole>().role;
  // Ownership is neither given nor taken here, so the club keeps exactly the owner it has. Only
  // transfer() moves it, changing both roles in one save.
  if (role == Role::owner || member.record.role == Role::owner) throw invalid("transfer the ownership instead");
  member.record.role = role;
  club.save(ClubChange::members);
  return row_of(club, member);
}

model::Club transfer(Asked& asked) {
  Club club = open(asked, &May::own);
  Member& heir = named(club, asked.body<model::ClubHandle>().handle, MemberState::active);
  // The old owner steps down before the heir is raised. In this order an owner who names
  // themselves ends as owner again; the other way round they would end as moderator.
  club.member(asked.viewer)->record.role = Role::moderator;
  heir.record.role = Role::owner;
  club.save(ClubChange::members);
  return club.card();
}

std::string digest_of(std::string_view token) { return core::hex(core::sha256(token)); }

// Times compare as text. A link is dead from the very second it expires, and one with max_uses 1
// is dead after one use. Without max_uses the number of uses has no limit.
bool works(const Community& community, const model::ClubInviteLink& link) {
  return link.expires_at > community.now() && (!link.max_uses || link.uses < *link.max_uses);
}

model::Page<model::ClubInviteLink> links(Asked& asked) {
  const Club club = open(asked, &May::manage_links);
  model::Page<model::ClubInviteLink> page;
  // Newest first. Expired and used-up links are passed over but stay stored.
  for (const Link& link : club.links | std::views::reverse)
    if (works(asked, link.record)) page.items.emplace_back(link.record).created_by = person(asked, link.by);
  return page;
}

// Only this answer has the token.
model::ClubInviteLink create_link(Asked& asked) {
  Club club = open(asked, &May::manage_links);
  const auto wish = asked.body<model::CreateClubInviteLink>();
  const std::uint32_t days = wish.expires_in_days.value_or(usual_link_days);
  // max_uses is optional: leaving it out means no limit and passes, while an explicit 0 is
  // refused.
  if (days < 1 || days > model::longest_link_days || wish.max_uses == 0u) throw invalid("such a link would not work");
  const std::string token = new_secret();
  model::ClubInviteLink link{.id = Id::at(asked.now_ms),
                             .token_suffix = token.substr(token.size() - suffix_length),
                             .created_by = asked.summary(asked.viewer),
                             .created_at = asked.now(),
                             .expires_at = core::utc_text((asked.now_ms + days * day_ms) / 1000),
                             .max_uses = wish.max_uses};
  // The record is stored before token and path are filled in, so the club keeps the digest and the
  // last four characters but not the token itself. Setting them any earlier would save the secret.
  club.links.push_back({link, asked.viewer, digest_of(token)});
  club.save(ClubChange::members);
  link.token = token, link.path = "/clubs/join/" + token;
  asked.status = 201;
  return link;
}

void revoke_link(Asked& asked) {
  Club club = open(asked, &May::manage_links);
  // part() refuses an unknown link, so the find() below surely has something to erase. The id is
  // copied before its link goes.
  const Id link = part(club.links, asked.request.id("link")).record.id;
  club.links.erase(find(club.links, link));
  club.save(ClubChange::members);
}

// Looks for the token's digest in all clubs, as the address names no club. An unknown token, a
// worn-out link, a club marked for purging and a banned viewer all end in the same answer, which
// gives away none of these reasons.
std::pair<Club, Id> behind_link(const Asked& asked) {
  const std::string digest = digest_of(asked.request.variable("token"));
  for (const Club& club : all_clubs(asked)) {
    const auto link = std::ranges::find(club.links, digest, &Link::token_digest);
    const Member* const me = club.member(asked.viewer);
    if (link == club.links.end() || club.record.purge_after || (me && me->record.state == MemberState::banned))
      continue;
    if (works(asked, link->record)) return {club, link->record.id};
  }
  throw not_found("this link does not work");
}

// A moderator has made the link, so nobody is asked again.
model::ClubJoinResult join_by_link(Asked& asked) {
  auto [club, link] = behind_link(asked);
  // Asked before admit() makes the viewer active: someone who is already a member uses nothing up.
  // If the club is full, admit() throws before the save and the use is not stored.
  if (!club.is_active(asked.viewer)) ++part(club.links, link).record.uses;
  admit(club, asked.viewer);
  club.save(ClubChange::members);
  return {model::JoinResult::joined, club.card()};
}

// Checks everything first and changes the lists only afterwards, so a refused action leaves the
// club as it was. The caller writes the log and saves.
void moderate_member(Club& club, ClubModAction action, const Id& reader) {
  const Member* const member = club.member(reader);
  const auto removed = std::ranges::find(club.removed, reader, &Member::reader);
  const bool is_restoring = action == ClubModAction::restore_member;
  if (is_restoring ? removed == club.removed.end() : !member) throw not_found("the club has no such member");
  // A copy, since drop() and admit() change the lists that both pointers lead into.
  const Member was = is_restoring ? *removed : *member;
  if (!model::outranks(club.member(club.community.viewer)->record.role, was.record.role))
    throw forbidden("your role in this club does not allow that");
  const bool is_banned = was.record.state == MemberState::banned;
  // Unbanning needs a banned member and every other action one who is not. Banning twice or
  // removing someone banned is thus a conflict.
  if (is_banned != (action == ClubModAction::unban_member))
    throw conflict("member-state", is_banned ? "They're banned." : "They aren't banned.");

  // Each action starts by dropping the member. For unban_member that is all: the reader is a
  // stranger again and not a member.
  club.drop(reader);
  if (action == ClubModAction::ban_member) enter(club, reader, MemberState::banned);
  // Only active members can be restored later; a dropped request or invitation is not kept.
  if (action == ClubModAction::remove_member && was.record.state == MemberState::active) club.removed.push_back(was);
  if (is_restoring) {
    // admit() checks that there is room and takes the reader off the removed list. Its fresh
    // record is then overwritten with the old one, which brings back role, settings and the first
    // joining date.
    admit(club, reader);
    *club.member(reader) = was;
  }
}

model::ClubModerationEntry entry_of(const Community& community, const Logged& logged) {
  model::ClubModerationEntry entry = logged.record;
  // Names are looked up at each reading. If the moderator's profile is gone, the entry stays as it
  // was stored.
  if (community.profile(logged.by)) entry.moderator = community.summary(logged.by);
  if (logged.member) entry.member = person(community, *logged.member);
  return entry;
}

model::ClubModerationEntry moderate(Asked& asked) {
  Club club = open(asked, &May::moderate);
  const auto wish = asked.body<model::ClubModeration>();
  // The note is checked while the entry is built, before any post, thread or member is touched.
  Logged logged{{.id = Id::at(asked.now_ms),
                 .action = wish.action,
                 .note = passed(model::validate_note(wish.note.value_or(""))),
                 .created_at = asked.now()},
                asked.viewer};
  model::ClubModerationEntry& entry = logged.record;
  std::optional<Id> thread;
  if (wish.action == ClubModAction::hide_post || wish.action == ClubModAction::restore_post) {
    Post post = stored_post(asked, wish.post_id.value_or(Id()));
    // stored_post() finds posts of any club, so the thread is looked up among this club's own
    // before the post is written.
    thread = part(club.threads, post.record.thread_id).id;
    post.record.hidden = wish.action == ClubModAction::hide_post;
    // Posts have a table of their own, so this change is written here. Locks and members are part
    // of the club and go with save().
    asked.database.run("UPDATE club_posts SET record = ? WHERE number = ?", json::encode(post.record), post.number);
    entry.target_type = "club_post", entry.target_id = post.record.id, logged.member = post.by;
  } else if (wish.action == ClubModAction::lock_thread || wish.action == ClubModAction::unlock_thread) {
    thread = wish.thread_id.value_or(Id());
    part(club.threads, *thread).locked = wish.action == ClubModAction::lock_thread;
    entry.target_type = "club_thread", entry.target_id = *thread;
  } else {
    logged.member = asked.owner_of(wish.handle.value_or(""));
    moderate_member(club, wish.action, *logged.member);
    entry.target_type = "member", entry.target_id = *logged.member;
  }
  // Reached only when the action went through, and saved together with it, so refused actions
  // leave no entry.
  club.log.push_back(logged);
  club.save(thread ? ClubChange::post : ClubChange::members, thread, thread ? Id() : entry.target_id);
  return entry_of(asked, logged);
}

model::Page<model::ClubModerationEntry> log(Asked& asked) {
  const Club club = open(asked, &May::moderate);
  std::vector<model::ClubModerationEntry> entries;
  for (const Logged& logged : club.log | std::views::reverse) entries.push_back(entry_of(asked, logged));
  return page_of(asked, entries);
}

}  // namespace

// The one way to active membership, by joining, approval, link or restoring. An active member
// returns at once and keeps the joining date, even in a full club. Requests and invitations take
// no place: with a cap of 50, the 50th member gets in and the 51st is refused.
void admit(Club& club, const Id& reader) {
  if (club.is_active(reader)) return;
  if (club.count(MemberState::active) >= club.record.member_cap) throw conflict("club-full", "This club is full.");
  // Someone who is back in the club must not be restorable as well, or their old record could
  // later replace the new one.
  std::erase_if(club.removed, [&](const Member& each) { return each.reader == reader; });
  enter(club, reader, MemberState::active).record.joined_at = club.community.now();
}

void add_members(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/{id}/members", members);
  add(routes, "POST /clubs/{id}/join", join);
  add(routes, "DELETE /clubs/{id}/membership", leave);
  add(routes, "PATCH /clubs/{id}/membership", edit_membership);
  add(routes, "POST /clubs/{id}/invites", invite);
  add(routes, "POST /clubs/{id}/requests/{handle}", decide);
  add(routes, "PATCH /clubs/{id}/members/{handle}", set_role);
  add(routes, "POST /clubs/{id}/transfer", transfer);
  add(routes, "GET /clubs/{id}/invite-links", links);
  add(routes, "POST /clubs/{id}/invite-links", create_link);
  add(routes, "DELETE /clubs/{id}/invite-links/{link}", revoke_link);
  // Shows the card behind a link without counting a use; only the POST below does that.
  add(routes, "GET /club-links/{token}", [](Asked& asked) { return behind_link(asked).first.card(); });
  add(routes, "POST /club-links/{token}", join_by_link);
  add(routes, "POST /clubs/{id}/moderation", moderate);
  add(routes, "GET /clubs/{id}/moderation/log", log);
}

}  // namespace local::clubs
