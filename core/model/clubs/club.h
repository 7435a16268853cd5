/*
 * Describes the data of reading clubs as it passes through JSON: first the states, then the
 * records that are read, and from ClubSectionInput on the bodies of requests. ClubPage gathers the
 * parts for one club, and parts refer to each other by id, as a post does to its thread and its
 * parent. Requests carry what the caller decides, while a record's own id, its counters and its
 * creation time stand in the types that are read. Enum members written with {} start as the first
 * enumerator, so the order of an enum also sets its default.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

// The underscores are there because private and public are C++ keywords; the JSON texts go without
// them.
enum class ClubVisibility { private_, public_ };
JSON_DECLARE(ClubVisibility);

enum class JoinPolicy { open, request };
JSON_DECLARE(JoinPolicy);

enum class ClubState { active, pending_deletion };
JSON_DECLARE(ClubState);

// `member` comes first, so a role that nobody sets is the lowest of the three and not `owner`.
enum class Role { member, moderator, owner };
JSON_DECLARE(Role);

enum class MemberState { active, invited, requested, banned };
JSON_DECLARE(MemberState);

enum class PickState { upcoming, current, past };
JSON_DECLARE(PickState);

enum class SectionMode { chapters, percent };
JSON_DECLARE(SectionMode);

enum class ThreadKind { general, section, book };
JSON_DECLARE(ThreadKind);

enum class ClubModAction {
  hide_post,
  restore_post,
  lock_thread,
  unlock_thread,
  remove_member,
  restore_member,
  ban_member,
  unban_member
};
JSON_DECLARE(ClubModAction);

enum class PollState { open, closed };
JSON_DECLARE(PollState);

enum class Rsvp { yes, maybe, no };
JSON_DECLARE(Rsvp);

enum class JoinResult { joined, requested };
JSON_DECLARE(JoinResult);

struct MyClubMembership {
  Role role{};
  MemberState state{};
  // show_membership starts as true, unlike the two flags before it; this goes with its `dflt` mark
  // in club.cpp.
  bool share_progress = false, notify = false, show_membership = true;
  std::optional<std::string> joined_at;
  std::optional<ProfileSummary> invited_by;
};
JSON_DECLARE(MyClubMembership);

struct ClubPickSummary {
  Id id;
  WorkRef work;
  std::vector<std::string> authors;
  PickState state{};
  std::string starts_on, finish_by;
};
JSON_DECLARE(ClubPickSummary);

struct Club {
  Id id;
  std::string name, description;
  std::optional<std::string> emoji;
  ClubVisibility visibility{};
  JoinPolicy join_policy{};
  std::uint32_t member_cap = 0, member_count = 0;
  ProfileSummary owner;
  ClubState state{};
  std::optional<std::string> purge_after;
  std::optional<MyClubMembership> me;
  std::optional<ClubPickSummary> current_pick;
  std::string path, created_at, updated_at;
};
JSON_DECLARE(Club);

struct ClubFriends {
  std::vector<ProfileSummary> people;
  // Held apart from `people`, so it can be larger than the list.
  std::uint32_t total = 0;
};
JSON_DECLARE(ClubFriends);

struct ClubMember {
  ProfileSummary member;
  Role role{};
  MemberState state{};
  std::optional<std::string> joined_at;
  std::string created_at;
};
JSON_DECLARE(ClubMember);

struct ClubInviteLink {
  Id id;
  // Either can be missing, but token_suffix can't, so there is something to show for a link that
  // comes without its token.
  std::optional<std::string> token, path;
  std::string token_suffix;
  ProfileSummary created_by;
  std::string created_at, expires_at;
  std::uint32_t uses = 0;
  std::optional<std::uint32_t> max_uses;
};
JSON_DECLARE(ClubInviteLink);

struct ClubSection {
  Id id;
  std::uint32_t position = 0;
  std::string label, due_on;
  std::optional<std::uint8_t> end_percent;
  Id thread_id;
};
JSON_DECLARE(ClubSection);

struct ClubPick {
  Id id;
  WorkRef work;
  std::vector<std::string> authors;
  std::optional<Id> edition_id;
  PickState state{};
  std::string starts_on, finish_by;
  SectionMode mode{};
  std::vector<ClubSection> sections;
  // Not optional, like thread_id in ClubSection: a pick points to one thread itself and to another
  // through each section.
  Id book_thread_id;
  ProfileSummary set_by;
  std::string created_at;
};
JSON_DECLARE(ClubPick);

struct ClubProgress {
  ProfileSummary member;
  // An absent percentage is not 0. `finished` is a member of its own and isn't worked out from it
  // here.
  std::optional<std::uint8_t> percent;
  bool finished = false;
  std::optional<std::uint32_t> through_section;
  std::string updated_at;
};
JSON_DECLARE(ClubProgress);

struct ClubThread {
  Id id;
  ThreadKind kind{};
  std::string title;
  std::optional<Id> pick_id;
  std::optional<std::uint32_t> section_position;
  bool locked = false;
  std::uint32_t post_count = 0;
  std::optional<std::string> last_post_at;
  // Not the opposite of `locked`: the two are separate members, and the type lets both be true.
  bool unlocked = false;
};
JSON_DECLARE(ClubThread);

struct ClubQuote {
  std::string text;
  std::optional<std::string> location_label;
  std::string attribution;
};
JSON_DECLARE(ClubQuote);

struct ClubPost {
  Id id, thread_id;
  ProfileSummary author;
  std::optional<Id> parent_id;
  std::string body;
  std::optional<ClubQuote> quote;
  std::vector<std::string> mentions;
  std::uint32_t like_count = 0;
  bool liked_by_me = false, hidden = false;
  std::string created_at;
  std::optional<std::string> edited_at;
};
JSON_DECLARE(ClubPost);

struct ClubNomination {
  Id id;
  WorkRef work;
  std::vector<std::string> authors;
  ProfileSummary nominated_by;
  std::optional<std::string> note;
  std::uint32_t approvals = 0, rank = 0;
  std::string created_at;
};
JSON_DECLARE(ClubNomination);

struct ClubPoll {
  Id id;
  PollState state{};
  ProfileSummary created_by;
  std::string created_at;
  std::optional<std::string> closes_at, closed_at;
  std::vector<ClubNomination> nominations;
  // Ids of nominations. PutClubVotes sends a list, so one person can back several, and the votes
  // can't be added up to get `voters`.
  std::vector<Id> my_votes;
  std::uint32_t voters = 0;
  std::optional<Id> winner_nomination_id;
  bool tied = false;
  std::optional<Id> pick_id;
};
JSON_DECLARE(ClubPoll);

struct RsvpCounts {
  std::uint32_t yes = 0, maybe = 0, no = 0;
};
JSON_DECLARE(RsvpCounts);

struct ClubMeeting {
  Id id;
  std::string starts_at;
  std::uint32_t duration_minutes = 0;
  std::string time_zone;
  std::optional<std::string> location, video_url, note;
  std::optional<Id> pick_id;
  ProfileSummary created_by;
  RsvpCounts rsvps;
  // Empty when there is no answer, which Rsvp has no value for.
  std::optional<Rsvp> my_rsvp;
  bool cancelled = false;
};
JSON_DECLARE(ClubMeeting);

struct ClubPage {
  Club club;
  std::optional<ClubPick> pick;
  // Apart from the list below, so the reader's own progress needn't be searched for there. Like
  // the pick, the meeting and the poll it may be absent.
  std::optional<ClubProgress> my_progress;
  std::vector<ClubProgress> progress;
  std::optional<ClubMeeting> next_meeting;
  std::vector<ClubThread> threads;
  std::optional<ClubPoll> poll;
  std::vector<ClubPickSummary> upcoming;
  std::uint32_t pending_requests = 0;
};
JSON_DECLARE(ClubPage);

struct ClubModerationEntry {
  Id id;
  ClubModAction action{};
  std::string target_type;
  Id target_id;
  std::optional<ProfileSummary> moderator, member;
  std::string note, created_at;
};
JSON_DECLARE(ClubModerationEntry);

struct ClubJoinResult {
  JoinResult result{};
  Club club;
};
JSON_DECLARE(ClubJoinResult);

// A struct of its own and not a Page<ClubPost>, because the thread comes along with its posts.
struct ClubPostPage {
  ClubThread thread;
  std::vector<ClubPost> items;
  Cursor next_cursor;
};
JSON_DECLARE(ClubPostPage);

JSON_DECLARE(Page<Club>);
JSON_DECLARE(Page<ClubMember>);
JSON_DECLARE(Page<ClubPick>);
JSON_DECLARE(Page<ClubThread>);
JSON_DECLARE(Page<ClubMeeting>);
JSON_DECLARE(Page<ClubInviteLink>);
JSON_DECLARE(Page<ClubModerationEntry>);

// Has no id, position or thread, unlike ClubSection, so the order in ClubScheduleInput::sections
// is all that tells the sections' sequence.
struct ClubSectionInput {
  std::string label, due_on;
  std::optional<std::uint8_t> end_percent;
};
JSON_DECLARE(ClubSectionInput);

struct ClubScheduleInput {
  std::string starts_on, finish_by;
  SectionMode mode{};
  std::vector<ClubSectionInput> sections;
};
JSON_DECLARE(ClubScheduleInput);

// Name and visibility are always present, and a visibility nobody sets is private_. The optional
// members let the caller leave the choice open.
struct CreateClub {
  std::string name;
  std::optional<std::string> description, emoji;
  ClubVisibility visibility{};
  std::optional<JoinPolicy> join_policy;
  std::optional<std::uint32_t> member_cap;
};
JSON_DECLARE(CreateClub);

// Each member is optional, so a request can name just what changes; an empty description is a
// value and differs from an absent one. The other Update types work the same way.
struct UpdateClub {
  std::optional<std::string> name, description, emoji;
  std::optional<ClubVisibility> visibility;
  std::optional<JoinPolicy> join_policy;
  std::optional<std::uint32_t> member_cap;
};
JSON_DECLARE(UpdateClub);

struct ClubHandle {
  std::string handle;
};
JSON_DECLARE(ClubHandle);

struct SetClubRole {
  Role role{};
};
JSON_DECLARE(SetClubRole);

struct DecideClubRequest {
  // Starts as false, so a request that nobody filled in doesn't approve anyone.
  bool approve = false;
};
JSON_DECLARE(DecideClubRequest);

// One type serves every action, so all targets are optional and nothing here ties an action to its
// target. The caller has to fill in the one that fits, such as thread_id for lock_thread. `action`
// itself starts as hide_post and must be set.
struct ClubModeration {
  ClubModAction action{};
  std::optional<Id> post_id, thread_id;
  std::optional<std::string> handle, note;
};
JSON_DECLARE(ClubModeration);

struct CreateClubInviteLink {
  std::optional<std::uint32_t> expires_in_days, max_uses;
};
JSON_DECLARE(CreateClubInviteLink);

struct UpdateMyClubMembership {
  std::optional<bool> share_progress, notify, show_membership;
};
JSON_DECLARE(UpdateMyClubMembership);

struct OpenClubPoll {
  std::optional<std::string> closes_at;
};
JSON_DECLARE(OpenClubPoll);

struct NominateWork {
  Id work_id;
  std::optional<std::string> note;
};
JSON_DECLARE(NominateWork);

struct PutClubVotes {
  std::vector<Id> nomination_ids;
};
JSON_DECLARE(PutClubVotes);

// Can be sent with nothing in it. The schedule is optional here, whereas CreateClubPick always has
// one.
struct CloseClubPoll {
  std::optional<Id> nomination_id;
  std::optional<PickState> pick_state;
  std::optional<ClubScheduleInput> schedule;
};
JSON_DECLARE(CloseClubPoll);

struct CreateClubPick {
  Id work_id;
  std::optional<Id> edition_id;
  std::optional<PickState> state;
  ClubScheduleInput schedule;
};
JSON_DECLARE(CreateClubPick);

// Has no work_id or edition_id, so it can move or reschedule a pick but not name another book for
// it.
struct UpdateClubPick {
  std::optional<PickState> state;
  std::optional<ClubScheduleInput> schedule;
};
JSON_DECLARE(UpdateClubPick);

struct CreateClubMeeting {
  std::string starts_at;
  std::optional<std::uint32_t> duration_minutes;
  std::string time_zone;
  std::optional<std::string> location, video_url, note;
};
JSON_DECLARE(CreateClubMeeting);

struct UpdateClubMeeting {
  std::optional<std::string> starts_at;
  std::optional<std::uint32_t> duration_minutes;
  std::optional<std::string> time_zone, location, video_url, note;
};
JSON_DECLARE(UpdateClubMeeting);

struct PutRsvp {
  // Starts as `yes`, the first enumerator, so it must be set before sending or the request
  // accepts.
  Rsvp answer{};
};
JSON_DECLARE(PutRsvp);

struct ClubQuoteInput {
  std::string text;
  std::optional<std::string> location_label;
};
JSON_DECLARE(ClubQuoteInput);

struct CreateClubPost {
  std::string body;
  std::optional<Id> parent_id;
  std::optional<ClubQuoteInput> quote;
};
JSON_DECLARE(CreateClubPost);

// The part of ClubProgress that the reader reports; `member` and `updated_at` are left out.
// `finished` is always present, so a request that just means to send a percentage states it as
// well.
struct PutClubProgress {
  std::optional<std::uint8_t> percent;
  bool finished = false;
  std::optional<std::uint32_t> through_section;
};
JSON_DECLARE(PutClubProgress);

}  // namespace model
