#pragma once
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/model/clubs/offline.h"
#include "core/model/clubs/rules.h"
#include "core/model/timeline/discover.h"

// The service's records with what this reader may see and do. `me` is the reader's handle.
namespace model {

using Handle = std::optional<std::string>;

struct ClubThreadRow : ClubThread {      // `unlocked` also when this computer knows that the reader has come as far
  bool revealed = false, gated = false;  // gated: neither unlocked nor revealed
  std::optional<std::string> gate_text;
  bool operator==(const ClubThreadRow&) const = default;
};

struct ClubSectionRow : ClubSection {
  bool reached = false, is_current = false;
  std::int64_t days_until_due = 0;  // see due_text
  bool operator==(const ClubSectionRow&) const = default;
};

struct ClubPickView : ClubPick {
  std::vector<ClubSectionRow> rows;  // of its sections
  std::optional<std::uint32_t> current_section;
  std::optional<std::string> due_text;
  std::optional<std::int64_t> days_until_due;
  std::optional<Pace> pace;
  ClubProgressValue my_progress;
  std::uint8_t my_percent = 0;
  std::optional<Id> local_book_id;
  std::optional<Id> possible_copy{};  // without one: a book of the library whose match waits for the reader's word
  bool operator==(const ClubPickView&) const = default;
};

struct ClubStripRow {
  ProfileSummary member;
  std::string label;
  std::uint8_t percent = 0;
  bool finished = false, is_me = false;
  std::optional<Pace> pace;
  bool operator==(const ClubStripRow&) const = default;
};

struct ClubMeetingView : ClubMeeting {
  std::optional<std::string> ends_at;
  bool is_past = false, can_edit = false, can_rsvp = false;
  bool operator==(const ClubMeetingView&) const = default;
};
ClubMeetingView meeting_view(ClubMeeting meeting, const ClubPermissions& may, std::uint64_t now_ms);
ClubMeetingView rsvp_preview(ClubMeetingView meeting, Rsvp answer);

struct ClubPollData : ClubPoll {
  bool can_vote = false, can_nominate = false, can_organise = false;
  std::vector<Id> withdrawable;
  bool operator==(const ClubPollData&) const = default;

  bool approves(const Id& nomination) const;
  bool can_withdraw(const Id& nomination) const;
};
ClubPollData poll_data(ClubPoll poll, const ClubPermissions& may, const Handle& me);
ClubPollData votes_preview(ClubPollData poll, const std::vector<Id>& approve);  // in place of the reader's votes
std::optional<std::string> leader_title(const ClubPoll& poll);

// What this computer knows of the reader's way through a club's book.
struct LocalClubProgress {
  ClubProgressValue progress;
  std::optional<Id> book;  // the library's copy
};

struct ClubPageData {
  Club club;
  ClubPermissions permissions;
  bool is_member = false, sharing_progress = false;
  std::optional<ClubPickView> pick;
  std::vector<ClubStripRow> strip;
  std::vector<ClubThreadRow> threads;
  std::optional<ClubMeetingView> next_meeting;
  std::optional<ClubPoll> poll;
  std::vector<ClubPickSummary> upcoming;
  std::uint32_t pending_requests = 0;
  std::optional<std::string> etag;  // for updateClub
  bool operator==(const ClubPageData&) const = default;
};
ClubPageData page_data(const ClubPage& page, const std::optional<LocalClubProgress>& local,
                       const std::set<Id>& revealed, core::Day today, Handle me, std::uint64_t now_ms);
std::vector<ClubThreadRow> thread_rows(const std::vector<ClubThread>& threads, const std::optional<ClubPick>& current,
                                       const ClubProgressValue& progress, const std::set<Id>& revealed);

// Its blocks are render_review(body).
struct ClubPostView : ClubPost {
  std::string pending_id;              // "pending:" and its key while the service does not have it; then `id` is none
  std::optional<std::string> refusal;  // of a pending one that the service has refused: "Couldn't post your message. …"
  bool operator==(const ClubPostView&) const = default;

  bool pending() const { return !pending_id.empty(); }
  bool can_delete(const Handle& me) const;
  bool can_hide(const Handle& me, bool can_moderate) const;
};
ClubPostView pending_post(const QueuedPost& post);
inline constexpr std::string_view pending_prefix = "pending:";

struct ClubThreadData {
  ClubThreadRow thread;
  std::vector<ClubPostView> posts;  // the service's, the oldest first
  Cursor next_cursor;
  bool can_post = false, can_moderate = false;
  std::optional<Id> local_book_id;  // the library's copy of the club's current book
  Cursor end_cursor = {};           // of the last page, as far as it was read on this computer
  bool operator==(const ClubThreadData&) const = default;
};

struct ClubFlushReport {
  struct Posted {
    std::string pending_id;
    ClubPostView post;
  };
  std::vector<Posted> posted;
  std::vector<QueuedPost> failed;  // refused now; each stays in the queue with its `refusal`
  std::uint32_t remaining = 0;     // that wait to be sent
};

struct ClubMemberRow : ClubMember {
  bool is_me = false, can_promote = false, can_demote = false, can_remove = false, can_ban = false, can_unban = false,
       can_decide = false, can_transfer = false;
  bool operator==(const ClubMemberRow&) const = default;
};
ClubMemberRow member_row(ClubMember member, const Club& club, const Handle& me);

struct ClubInviteShare {
  ClubInviteLink link;
  std::string path, url, text;
  bool operator==(const ClubInviteShare&) const = default;
};

struct ClubsDiscovery {
  Page<DiscoveredClub> friends, popular;  // the first page of `popular` repeats none of `friends`
};

struct BuddyReadOutcome {
  Id club_id;
  std::optional<std::string> problem;  // the club is there, but this step failed
};

}  // namespace model
