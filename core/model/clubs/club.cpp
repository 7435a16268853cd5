/*
 * Gives the types of club.h their JSON form, one macro entry for each type declared there with
 * JSON_DECLARE. An enum lists its texts and a record lists its members; a record that holds
 * others, as ClubPage holds a club and a poll, relies on their own entries for the inner parts. F
 * is given just the member's name and no separate key, so renaming a member touches the JSON as
 * well. A member added to a struct must also be added to its entry here, or the codec isn't told
 * of it. Each kind of page needs its own entry too.
 */
#include "core/model/clubs/club.h"

#include "core/json/codec.h"

namespace model {

// No enumerator is named here, so texts and enumerators go together by position: "private" belongs
// to private_ because both come first. A new enumerator needs its text at the same place, and two
// texts swapped by mistake would still compile. Among the records, `dflt` stands on
// show_membership, the one flag of MyClubMembership that starts as true. `tolerant` stands on the
// items of the pages and on three lists of ClubPage: progress, threads and upcoming. Lists inside
// a single record, such as the sections of a pick or the nominations of a poll, don't carry it.
JSON_ENUM(ClubVisibility, "private", "public")
JSON_ENUM(JoinPolicy, "open", "request")
JSON_ENUM(ClubState, "active", "pending_deletion")
JSON_ENUM(Role, "member", "moderator", "owner")
JSON_ENUM(MemberState, "active", "invited", "requested", "banned")
JSON_ENUM(PickState, "upcoming", "current", "past")
JSON_ENUM(SectionMode, "chapters", "percent")
JSON_ENUM(ThreadKind, "general", "section", "book")
JSON_ENUM(ClubModAction, "hide_post", "restore_post", "lock_thread", "unlock_thread", "remove_member", "restore_member",
          "ban_member", "unban_member")
JSON_ENUM(PollState, "open", "closed")
JSON_ENUM(Rsvp, "yes", "maybe", "no")
JSON_ENUM(JoinResult, "joined", "requested")
JSON_RECORD(MyClubMembership, F(role), F(state), F(share_progress), F(notify), F(show_membership, dflt), F(joined_at),
            F(invited_by))
JSON_RECORD(ClubPickSummary, F(id), F(work), F(authors), F(state), F(starts_on), F(finish_by))
JSON_RECORD(Club, F(id), F(name), F(description), F(emoji), F(visibility), F(join_policy), F(member_cap),
            F(member_count), F(owner), F(state), F(purge_after), F(me), F(current_pick), F(path), F(created_at),
            F(updated_at))
JSON_RECORD(ClubFriends, F(people), F(total))
JSON_RECORD(ClubMember, F(member), F(role), F(state), F(joined_at), F(created_at))
JSON_RECORD(ClubInviteLink, F(id), F(token), F(path), F(token_suffix), F(created_by), F(created_at), F(expires_at),
            F(uses), F(max_uses))
JSON_RECORD(ClubSection, F(id), F(position), F(label), F(due_on), F(end_percent), F(thread_id))
JSON_RECORD(ClubPick, F(id), F(work), F(authors), F(edition_id), F(state), F(starts_on), F(finish_by), F(mode),
            F(sections), F(book_thread_id), F(set_by), F(created_at))
JSON_RECORD(ClubProgress, F(member), F(percent), F(finished), F(through_section), F(updated_at))
JSON_RECORD(ClubThread, F(id), F(kind), F(title), F(pick_id), F(section_position), F(locked), F(post_count),
            F(last_post_at), F(unlocked))
JSON_RECORD(ClubQuote, F(text), F(location_label), F(attribution))
JSON_RECORD(ClubPost, F(id), F(thread_id), F(author), F(parent_id), F(body), F(quote), F(mentions), F(like_count),
            F(liked_by_me), F(hidden), F(created_at), F(edited_at))
JSON_RECORD(ClubNomination, F(id), F(work), F(authors), F(nominated_by), F(note), F(approvals), F(rank), F(created_at))
JSON_RECORD(ClubPoll, F(id), F(state), F(created_by), F(created_at), F(closes_at), F(closed_at), F(nominations),
            F(my_votes), F(voters), F(winner_nomination_id), F(tied), F(pick_id))
JSON_RECORD(RsvpCounts, F(yes), F(maybe), F(no))
JSON_RECORD(ClubMeeting, F(id), F(starts_at), F(duration_minutes), F(time_zone), F(location), F(video_url), F(note),
            F(pick_id), F(created_by), F(rsvps), F(my_rsvp), F(cancelled))
JSON_RECORD(ClubPage, F(club), F(pick), F(my_progress), F(progress, tolerant), F(next_meeting), F(threads, tolerant),
            F(poll), F(upcoming, tolerant), F(pending_requests))
JSON_RECORD(ClubModerationEntry, F(id), F(action), F(target_type), F(target_id), F(moderator), F(member), F(note),
            F(created_at))
JSON_RECORD(ClubJoinResult, F(result), F(club))
JSON_RECORD(ClubPostPage, F(thread), F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<Club>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubMember>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubPick>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubThread>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubMeeting>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubInviteLink>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ClubModerationEntry>, F(items, tolerant), F(next_cursor))
JSON_RECORD(ClubSectionInput, F(label), F(due_on), F(end_percent))
JSON_RECORD(ClubScheduleInput, F(starts_on), F(finish_by), F(mode), F(sections))
JSON_RECORD(CreateClub, F(name), F(description), F(emoji), F(visibility), F(join_policy), F(member_cap))
JSON_RECORD(UpdateClub, F(name), F(description), F(emoji), F(visibility), F(join_policy), F(member_cap))
JSON_RECORD(ClubHandle, F(handle))
JSON_RECORD(SetClubRole, F(role))
JSON_RECORD(DecideClubRequest, F(approve))
JSON_RECORD(ClubModeration, F(action), F(post_id), F(thread_id), F(handle), F(note))
JSON_RECORD(CreateClubInviteLink, F(expires_in_days), F(max_uses))
JSON_RECORD(UpdateMyClubMembership, F(share_progress), F(notify), F(show_membership))
JSON_RECORD(OpenClubPoll, F(closes_at))
JSON_RECORD(NominateWork, F(work_id), F(note))
JSON_RECORD(PutClubVotes, F(nomination_ids))
JSON_RECORD(CloseClubPoll, F(nomination_id), F(pick_state), F(schedule))
JSON_RECORD(CreateClubPick, F(work_id), F(edition_id), F(state), F(schedule))
JSON_RECORD(UpdateClubPick, F(state), F(schedule))
JSON_RECORD(CreateClubMeeting, F(starts_at), F(duration_minutes), F(time_zone), F(location), F(video_url), F(note))
JSON_RECORD(UpdateClubMeeting, F(starts_at), F(duration_minutes), F(time_zone), F(location), F(video_url), F(note))
JSON_RECORD(PutRsvp, F(answer))
JSON_RECORD(ClubQuoteInput, F(text), F(location_label))
JSON_RECORD(CreateClubPost, F(body), F(parent_id), F(quote))
JSON_RECORD(PutClubProgress, F(percent), F(finished), F(through_section))

}  // namespace model
