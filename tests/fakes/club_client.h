/*
 * Keeps clubs and all that hangs on them in public maps and vectors, so a test can set up and
 * inspect the same data that the interface calls work on. Two kinds of state lie side by side:
 * what the service knows, such as pages, members and posts, and what the computer remembers, such
 * as drafts, the queue and local progress. Checked input reaches the calls through passed(), which
 * turns an error into an exception, and long lists are cut into pages by the social client. Most
 * entries are keyed by club id, while posts, drafts and the queue are shared by all clubs.
 */
#pragma once
#include "core/base/text.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/share.h"
#include "tests/fakes/social_client.h"

namespace fakes {

// A small service with state, and what the computer keeps. It has no club until a test adds one. It checks forms, but
// no rights.
class FakeClubClient final : public interface::ClubClient {
 public:
  // Only references are kept, so the library and the social client must both outlive this object.
  FakeClubClient(FakeLibrary& library, FakeSocialClient& social) : library_(library), social_(social) {}

  // The handle comes first, then the display name. It is a value of its own here, not read from
  // the social client's profile.
  model::ProfileSummary me{"me_me", "Me"};
  // A vector may move its elements when it grows, so a reference to one of its pages must not be
  // used after another page is added.
  std::vector<model::ClubPage> pages;  // one a club
  // A public club with a general thread. Without a role the reader is no member.
  model::ClubPage& add(const std::string& name, std::optional<model::Role> role);
  model::ClubPage& page(const Id& club);
  // With a thread for each section and one for the book.
  model::ClubPick add_pick(model::ClubPage& to, const model::CreateClubPick& wanted);

  // Reading with [] adds a club that has no entry yet and starts it at 0; use find or contains to
  // look without adding.
  std::map<Id, int> versions;  // by club; its tag is this number
  std::map<Id, std::vector<model::ClubMember>> members;
  std::map<Id, std::vector<model::ClubInviteLink>> links;
  std::map<Id, std::vector<model::ClubModerationEntry>> logs;
  // Since posts of different threads and clubs are mixed here, a count or an index into this
  // vector says nothing about a single thread.
  std::vector<model::ClubPost> posts;  // of all threads
  std::uint32_t quote_cap = 600;

  std::map<Id, model::LocalClubProgress> local;  // by club
  std::map<Id, model::Cursor> thread_ends;       // as they were remembered from an earlier visit
  std::set<Id> revealed;
  // Unlike local, which has an entry for each club, the drafts and the queue are one object each
  // for the whole computer.
  model::ClubDrafts drafts;
  model::ClubQueue queue;
  bool is_offline = false;             // posts wait
  // None means that posts are not refused. It is separate from is_offline, where a post is kept
  // for later instead.
  std::optional<std::string> refusal;  // posts are refused so

  Call<Clubs> myClubs(Cursor cursor) override;
  Call<Clubs> discoverClubs(std::string query, Cursor cursor) override;
  Call<model::ClubsDiscovery> clubDiscovery() override;
  Call<Found> moreDiscoveredClubs(bool popular, std::string cursor) override;
  Call<Found> searchClubs(std::string text, Cursor cursor) override;
  Call<Found> workClubs(Id work) override;

  Call<model::Club> createClub(model::ClubForm form, Id attempt) override;
  Call<model::Club> updateClub(Id club, model::ClubForm form, std::optional<std::string> etag) override;
  Call<model::Club> deleteClub(Id club) override;
  Call<model::Club> restoreClub(Id club) override;
  Call<model::Club> transferClub(Id id, std::string to) override;
  Call<model::BuddyReadOutcome> startBuddyRead(Id, std::string title, std::string handle, std::string, Id) override;

  Call<model::ClubJoinResult> joinClub(Id id) override;
  Call<model::Club> previewClubLink(std::string link) override;
  Call<model::ClubJoinResult> joinClubByLink(std::string link) override;
  Call<void> leaveClub(Id club) override;
  Call<model::MyClubMembership> updateMyClubMembership(Id club, model::UpdateMyClubMembership wish) override;

  Call<model::ClubPageData> clubPage(Id club, std::string today, Handle handle) override;
  Call<bool> syncClubProgress(Id) override;
  Call<model::ClubProgressValue> markClubSectionRead(Id club, Id, std::uint32_t position) override;

  Call<std::vector<model::ClubPick>> clubPicks(Id club) override;
  Call<model::ClubPick> createClubPick(Id club, model::CreateClubPick pick, Id) override;
  Call<model::ClubPick> updateClubPick(Id club, Id, model::UpdateClubPick wish,
                                       std::optional<model::ClubScheduleForm> seen) override;
  Call<void> deleteClubPick(Id club, Id) override;

  // The optional makes "this club has no poll" a normal answer rather than a failure. The calls
  // below that change a poll return the data itself.
  Call<std::optional<model::ClubPollData>> clubPoll(Id club, Handle handle) override;
  Call<model::ClubPollData> openClubPoll(Id club, std::optional<std::string> closes_at, Handle handle) override;
  Call<model::ClubPollData> nominateForClubPoll(Id club, Id, Id id, std::string note, Handle handle) override;
  Call<model::ClubPollData> withdrawClubNomination(Id club, Id, Id nomination, Handle handle) override;
  Call<model::ClubPollData> setClubVotes(Id club, Id, std::vector<Id> approve, Handle handle) override;
  Call<model::ClubPollData> closeClubPoll(Id club, Id, model::CloseClubPoll how, Handle handle) override;

  Call<std::vector<model::ClubMeetingView>> clubMeetings(Id club) override;
  Call<model::ClubMeetingView> createClubMeeting(Id club, model::ClubMeetingForm form, bool) override;
  Call<model::ClubMeetingView> updateClubMeeting(Id club, Id, model::ClubMeetingForm form,
                                                 std::optional<model::ClubMeetingForm> seen) override;
  Call<void> cancelClubMeeting(Id meeting) override;
  Call<model::ClubMeetingView> clubRsvp(Id club, Id, model::Rsvp answer) override;
  Call<std::string> clubMeetingICS(Id) override;

  Call<std::vector<model::ClubThreadRow>> clubThreads(Id club) override;
  Call<model::ClubThreadData> clubThread(Id club, Id thread, Cursor cursor) override;
  // Runs at once and has no Call to wait for. The id is not checked against the threads, and since
  // revealed is a set, a second reveal of the same thread changes nothing.
  void revealClubThread(const Id& thread) override { revealed.insert(thread); }
  Call<void> deleteClubPost(Id post) override;
  Call<void> setClubPostLiked(Id id, bool liked) override;
  Call<std::uint32_t> clubQuoteCap() override;
  // Answers directly with a Result, not a Call, so an error comes back in the value and the caller
  // has to test it before reading the draft.
  core::Result<model::ClubQuoteDraft> clubQuoteFromHighlight(const Id& id) override;

  Call<std::optional<model::ClubDraft>> clubDraft(Id thread) override;
  Call<void> saveClubDraft(Id club, Id thread, model::ClubPostInput input) override;
  Call<void> discardClubDraft(Id thread) override;
  Call<std::vector<model::ClubDraft>> unsentClubTexts() override;
  Call<model::ClubQueue> queuedClubPosts() override;
  Call<std::vector<std::string>> damagedClubFiles() override;
  Call<bool> discardQueuedClubPost(std::string pending_id) override;
  Call<bool> retryQueuedClubPost(std::string pending_id) override;
  Call<bool> draftQueuedClubPost(std::string pending_id) override;
  Call<model::ClubPostView> postToClubThread(Id club, Id thread, model::ClubPostInput input,
                                             model::ProfileSummary author) override;
  Call<model::ClubFlushReport> flushClubQueue() override;

  Call<model::Page<model::ClubMemberRow>> clubMembers(Id club, std::optional<model::MemberState> state, Cursor cursor,
                                                      Handle handle) override;
  Call<model::ClubMember> inviteToClub(Id club, std::string handle) override;
  Call<void> decideClubRequest(Id club, std::string handle, bool approve) override;
  Call<void> setClubRole(Id club, std::string handle, model::Role role) override;
  Call<std::vector<model::ClubInviteLink>> clubInviteLinks(Id club) override;
  Call<model::ClubInviteShare> createClubInviteLink(Id club, std::string name,
                                                    model::CreateClubInviteLink wish) override;
  Call<void> revokeClubInviteLink(Id club, Id link) override;
  Call<void> moderateClub(Id club, model::ClubModAction action, std::string target, std::string note) override;
  Call<model::Page<model::ClubModerationEntry>> clubModerationLog(Id club, Cursor cursor) override;

 private:
  // Lets a checked value be used inside a larger expression: the value is copied out, and an error
  // leaves as core::Failure, the exception type that the fakes throw for refused calls. T cannot
  // be void, since the result is dereferenced.
  template <class T>
  static T passed(core::Result<T> checked) {
    // Has to come before the dereference below, which is only meant for a result that holds a
    // value.
    if (!checked) throw core::Failure(checked.error());
    return *checked;
  }
  // Forwarding keeps one paging rule for all fakes: a cursor has the same form here as in the
  // social client, and a changed page size takes effect in both.
  template <class T>
  model::Page<T> page_of(const std::vector<T>& all, const Cursor& cursor) const {
    return social_.page_of(all, cursor);
  }
  // The condition is passed in, so one search can serve lookups by different fields. A reference
  // cannot be empty, so a miss cannot be reported through the return value.
  model::ClubPage& page_with(const std::function<bool(const model::ClubPage&)>& is_it);
  model::WorkRef work(const Id& id) const;
  std::vector<model::DiscoveredClub> found(const std::string& text) const;
  // The club is taken by non-const reference and returned by value: changes are made to the
  // caller's club, and the result is a separate copy.
  model::Club fill(model::Club& club, const model::ClubForm& form);
  model::ClubJoinResult join(model::Club& club, bool at_once);
  model::Club& linked(const std::string& link);
  model::ClubPollData poll(const Id& club, const Handle& handle);
  model::ClubMeetingView meeting(const Id& club);
  model::ClubMeetingView plan(const Id& club, model::ClubMeeting planned, const model::ClubMeetingForm& typed);
  std::vector<model::ClubThreadRow> rows(const Id& club);
  // The post is returned by value, so the caller still owns it after it has left the queue; the
  // optional leaves room for an id that is not queued.
  std::optional<model::QueuedPost> dequeue(const std::string& pending_id);
  model::ClubPostView accept(const model::QueuedPost& queued);
  model::ClubMember& member(const Id& club, const std::string& handle);
  void remove(const Id& club, const std::string& handle);

  // A reference member cannot be rebound, so an object of this class cannot be assigned to.
  FakeLibrary& library_;
  FakeSocialClient& social_;  // its page_size holds here too
};

}  // namespace fakes
