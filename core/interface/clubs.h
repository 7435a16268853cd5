#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/clubs/forms.h"
#include "core/model/clubs/views.h"

namespace interface {

// Book clubs. `me` is the reader's handle, where it is known; checks, previews and texts stand in core/model/clubs.
class ClubClient {
 public:
  template <class T>
  using Call = core::Call<T>;
  using Id = core::Id;
  using Cursor = std::optional<std::string>;
  using Handle = model::Handle;
  using Clubs = model::Page<model::Club>;
  using Found = model::Page<model::DiscoveredClub>;
  virtual ~ClubClient() = default;

  virtual Call<Clubs> myClubs(Cursor) = 0;
  virtual Call<Clubs> discoverClubs(std::string query, Cursor) = 0;
  virtual Call<model::ClubsDiscovery> clubDiscovery() = 0;  // fails only when both of its lists do
  virtual Call<Found> moreDiscoveredClubs(bool popular, std::string cursor) = 0;
  virtual Call<Found> searchClubs(std::string text, Cursor) = 0;
  virtual Call<Found> workClubs(Id work) = 0;

  virtual Call<model::Club> createClub(model::ClubForm, Id attempt = {}) = 0;  // see SocialClient::postReview
  virtual Call<model::Club> updateClub(Id club, model::ClubForm, std::optional<std::string> etag) = 0;
  virtual Call<model::Club> deleteClub(Id club) = 0;
  virtual Call<model::Club> restoreClub(Id club) = 0;
  virtual Call<model::Club> transferClub(Id club, std::string to) = 0;
  // A private club that reads this work for four weeks, with that reader invited.
  virtual Call<model::BuddyReadOutcome> startBuddyRead(Id work, std::string title, std::string handle,
                                                       std::string today, Id attempt = {}) = 0;

  virtual Call<model::ClubJoinResult> joinClub(Id club) = 0;
  virtual Call<model::Club> previewClubLink(std::string link) = 0;  // or its bare code
  virtual Call<model::ClubJoinResult> joinClubByLink(std::string link) = 0;
  virtual Call<void> leaveClub(Id club) = 0;
  virtual Call<model::MyClubMembership> updateMyClubMembership(Id club, model::UpdateMyClubMembership) = 0;

  // These three also tell the club how far the reader has come, if the reader shares that.
  virtual Call<model::ClubPageData> clubPage(Id club, std::string today, Handle me) = 0;
  virtual Call<bool> syncClubProgress(Id club) = 0;  // true: there was something new
  virtual Call<model::ClubProgressValue> markClubSectionRead(Id club, Id pick, std::uint32_t position) = 0;

  virtual Call<std::vector<model::ClubPick>> clubPicks(Id club) = 0;
  virtual Call<model::ClubPick> createClubPick(Id club, model::CreateClubPick, Id attempt = {}) = 0;
  // Of the schedule, what the reader changed in what they had `seen`; without that, all of it.
  virtual Call<model::ClubPick> updateClubPick(Id club, Id pick, model::UpdateClubPick,
                                               std::optional<model::ClubScheduleForm> seen = {}) = 0;
  virtual Call<void> deleteClubPick(Id club, Id pick) = 0;

  virtual Call<std::optional<model::ClubPollData>> clubPoll(Id club, Handle me) = 0;
  virtual Call<model::ClubPollData> openClubPoll(Id club, std::optional<std::string> closes_at, Handle me) = 0;
  virtual Call<model::ClubPollData> nominateForClubPoll(Id club, Id poll, Id work, std::string note, Handle me) = 0;
  virtual Call<model::ClubPollData> withdrawClubNomination(Id club, Id poll, Id nomination, Handle me) = 0;
  virtual Call<model::ClubPollData> setClubVotes(Id club, Id poll, std::vector<Id> approve, Handle me) = 0;
  virtual Call<model::ClubPollData> closeClubPoll(Id club, Id poll, model::CloseClubPoll, Handle me) = 0;

  virtual Call<std::vector<model::ClubMeetingView>> clubMeetings(Id club) = 0;
  // With `mayBeThere`, after an answer that was lost: the club's meeting that is like this, if it has one.
  virtual Call<model::ClubMeetingView> createClubMeeting(Id club, model::ClubMeetingForm, bool mayBeThere = false) = 0;
  // Changes only what differs from what the reader had `seen`.
  virtual Call<model::ClubMeetingView> updateClubMeeting(Id club, Id meeting, model::ClubMeetingForm,
                                                         std::optional<model::ClubMeetingForm> seen = {}) = 0;
  virtual Call<void> cancelClubMeeting(Id meeting) = 0;
  virtual Call<model::ClubMeetingView> clubRsvp(Id club, Id meeting, model::Rsvp) = 0;
  virtual Call<std::string> clubMeetingICS(Id meeting) = 0;

  virtual Call<std::vector<model::ClubThreadRow>> clubThreads(Id club) = 0;
  virtual Call<model::ClubThreadData> clubThread(Id club, Id thread, Cursor) = 0;  // the service's posts only
  virtual void revealClubThread(const Id& thread) = 0;                             // until the program ends
  virtual Call<void> deleteClubPost(Id post) = 0;
  virtual Call<void> setClubPostLiked(Id post, bool liked) = 0;
  virtual Call<std::uint32_t> clubQuoteCap() = 0;  // 600 while the service cannot be asked
  virtual core::Result<model::ClubQuoteDraft> clubQuoteFromHighlight(const Id& highlight) = 0;

  // What this computer keeps, read and written in the order in which it is asked for. A blank text without a quote
  // removes the draft.
  virtual Call<std::optional<model::ClubDraft>> clubDraft(Id thread) = 0;
  virtual Call<void> saveClubDraft(Id club, Id thread, model::ClubPostInput) = 0;
  virtual Call<void> discardClubDraft(Id thread) = 0;
  virtual Call<std::vector<model::ClubDraft>> unsentClubTexts() = 0;  // all drafts, then what is queued
  // Of all threads, in their order, also those refused, but none that postToClubThread is just sending. See
  // pending_post.
  virtual Call<std::vector<model::QueuedPost>> queuedClubPosts() = 0;
  // The names under which a damaged queue or drafts were set aside since the last call.
  virtual Call<std::vector<std::string>> damagedClubFiles() = 0;
  // These three give false when the post is gone or on its way.
  virtual Call<bool> discardQueuedClubPost(std::string pending_id) = 0;
  virtual Call<bool> retryQueuedClubPost(std::string pending_id) = 0;  // a refused one waits again, under a new key
  virtual Call<bool> draftQueuedClubPost(std::string pending_id) = 0;  // a refused one becomes its thread's draft,
                                                                       // false also when there is another

  // The post enters the queue first, and the thread's draft goes if it is this text. So from then on nothing is lost,
  // whatever happens. It gives the service's post, or the pending one that stays in the queue: waiting for the next
  // flush, as behind older posts of its thread, or with its refusal. It fails only for a text that breaks the rules or
  // cannot be stored.
  virtual Call<model::ClubPostView> postToClubThread(Id club, Id thread, model::ClubPostInput,
                                                     model::ProfileSummary me) = 0;
  // Sends what waits, in its order, until the service is out of reach.
  virtual Call<model::ClubFlushReport> flushClubQueue() = 0;

  virtual Call<model::Page<model::ClubMemberRow>> clubMembers(Id club, std::optional<model::MemberState>, Cursor,
                                                              Handle me) = 0;
  virtual Call<model::ClubMember> inviteToClub(Id club, std::string handle) = 0;
  virtual Call<void> decideClubRequest(Id club, std::string handle, bool approve) = 0;
  virtual Call<void> setClubRole(Id club, std::string handle, model::Role) = 0;
  virtual Call<std::vector<model::ClubInviteLink>> clubInviteLinks(Id club) = 0;
  virtual Call<model::ClubInviteShare> createClubInviteLink(Id club, std::string club_name,
                                                            model::CreateClubInviteLink) = 0;
  virtual Call<void> revokeClubInviteLink(Id club, Id link) = 0;
  // The target is the id of a post or a thread, or a handle.
  virtual Call<void> moderateClub(Id club, model::ClubModAction, std::string target, std::string note) = 0;
  virtual Call<model::Page<model::ClubModerationEntry>> clubModerationLog(Id club, Cursor) = 0;
};

}  // namespace interface
