/*
 * Keeps clubs in memory with their picks, polls, meetings, threads, members and posts, and changes
 * them as the calls ask. Club calls find their entry with page(), which throws not_found for an
 * unknown club, and edit it in place; polls, meetings and thread rows are then rebuilt as views
 * through model functions. Posts of all clubs share one list. While is_offline or refusal is set,
 * a new post waits in queue until it is flushed, retried, drafted or discarded. versions counts
 * edits of a club's form and is handed out as the etag.
 */
#include "tests/fakes/club_client.h"

#include "core/base/merge.h"

namespace fakes {

// Adds a public club with one thread. Without a role the reader has no membership in it, so it
// shows in discovery but not in myClubs; with the owner role the default owner is replaced by me.
model::ClubPage& FakeClubClient::add(const std::string& name, std::optional<model::Role> role) {
  model::ClubPage& page = pages.emplace_back();
  page.club = {.id = library_.new_id(),
               .name = name,
               .visibility = model::ClubVisibility::public_,
               .member_cap = 50,
               .member_count = 1,
               .owner = {"ann", "Ann Lee"}};
  // Set after the club is assigned, as it is made from the new id.
  page.club.path = "/clubs/" + page.club.id.text();
  if (role) page.club.me = {*role, model::MemberState::active, true, true};
  if (role == model::Role::owner) page.club.owner = me;
  page.threads = {{.id = library_.new_id(), .title = "General"}};
  return page;
}

model::ClubPage& FakeClubClient::page(const Id& club) {
  return page_with([&](const model::ClubPage& each) { return each.club.id == club; });
}

// Adds a pick to the club and returns a copy. The schedule is cleaned before the club is touched.
model::ClubPick FakeClubClient::add_pick(model::ClubPage& to, const model::CreateClubPick& wanted) {
  const model::ClubScheduleInput plan = passed(model::clean_schedule_form(wanted.schedule));
  model::ClubPick pick{library_.new_id(),
                       work(wanted.work_id),
                       {},
                       {},
                       wanted.state.value_or(model::PickState::current),
                       plan.starts_on,
                       plan.finish_by,
                       plan.mode,
                       {},
                       library_.new_id(),
                       me};
  // Positions count from 0, and every section gets its thread id here, even if the thread itself
  // is not opened below.
  for (std::uint32_t at = 0; const auto& [label, due_on, end] : plan.sections)
    pick.sections.push_back({library_.new_id(), at++, label, due_on, end, library_.new_id()});
  const model::ClubPickSummary summary{pick.id, pick.work, {}, pick.state, pick.starts_on, pick.finish_by};
  // A pick that isn't current is listed by its summary alone: its sections are returned to the
  // caller but not kept, and no threads are opened.
  if (pick.state != model::PickState::current) return to.upcoming.push_back(summary), pick;
  // A current pick with two sections opens three threads: those at positions 0 and 1, and one for
  // the whole book. Their ids are the ones already written in the pick, which is how the two stay
  // tied.
  for (const model::ClubSection& each : pick.sections)
    to.threads.push_back({each.thread_id, model::ThreadKind::section, each.label, pick.id, each.position});
  to.threads.push_back({pick.book_thread_id, model::ThreadKind::book, "The whole book", pick.id});
  to.club.current_pick = summary;
  return *(to.pick = pick);
}

// Goes by whether there is a membership, not by its state, so a club that was merely asked to let
// the reader in is listed as well.
auto FakeClubClient::myClubs(Cursor cursor) -> Call<Clubs> {
  return library_.later("myClubs", [&] {
    std::vector<model::Club> mine;
    for (const model::ClubPage& each : pages)
      if (each.club.me) mine.push_back(each.club);
    return page_of(mine, cursor);
  });
}

auto FakeClubClient::discoverClubs(std::string query, Cursor cursor) -> Call<Clubs> {
  return library_.later("discoverClubs", [&] {
    std::vector<model::Club> clubs;
    for (const model::DiscoveredClub& each : found(query)) clubs.push_back(each.club);
    return page_of(clubs, cursor);
  });
}

// The first list stays empty; the second is the first page of the public clubs.
auto FakeClubClient::clubDiscovery() -> Call<model::ClubsDiscovery> {
  return library_.later("clubDiscovery", [&] { return model::ClubsDiscovery{{}, page_of(found(""), {})}; });
}

// Only the popular list has further pages.
auto FakeClubClient::moreDiscoveredClubs(bool popular, std::string cursor) -> Call<Found> {
  return library_.later("moreDiscoveredClubs", [&] { return popular ? page_of(found(""), cursor) : Found(); });
}

// Blank text is caught here because found("") would match every public club.
auto FakeClubClient::searchClubs(std::string text, Cursor cursor) -> Call<Found> {
  return library_.later("searchClubs",
                        [&] { return core::trim(text).empty() ? Found() : page_of(found(text), cursor); });
}

auto FakeClubClient::workClubs(Id work) -> Call<Found> {
  return library_.later("workClubs", [&] {
    auto all = found("");
    // The first test guards the second: a club without a current pick is dropped before its work
    // is read.
    std::erase_if(all,
                  [&](const auto& each) { return !each.club.current_pick || each.club.current_pick->work.id != work; });
    return Found{all};
  });
}

auto FakeClubClient::createClub(model::ClubForm form, Id) -> Call<model::Club> {
  return library_.later("createClub", [&] {
    // Checked ahead of add, or a form that doesn't pass would leave a nameless club in pages. fill
    // cleans the form again for its own use.
    passed(model::clean_club_form(form));
    return fill(add("", model::Role::owner).club, form);
  });
}

auto FakeClubClient::updateClub(Id club, model::ClubForm form, std::optional<std::string> etag) -> Call<model::Club> {
  return library_.later("updateClub", [&] {
    // The etag is the edit count as text. One taken at "2" is refused once another edit has made
    // it 3; without an etag the edit goes through unchecked.
    if (etag && etag != std::to_string(versions[club]))
      throw core::Failure(core::ErrorCategory::conflict,
                          "This was changed somewhere else. Reload it, then make your edit again.");
    return fill(page(club).club, form);
  });
}

// Marks the club but keeps its page, which is what lets restoreClub bring it back.
auto FakeClubClient::deleteClub(Id club) -> Call<model::Club> {
  return library_.later("deleteClub",
                        [&] { return page(club).club.state = model::ClubState::pending_deletion, page(club).club; });
}

auto FakeClubClient::restoreClub(Id club) -> Call<model::Club> {
  return library_.later("restoreClub",
                        [&] { return page(club).club.state = model::ClubState::active, page(club).club; });
}

auto FakeClubClient::transferClub(Id id, std::string to) -> Call<model::Club> {
  return library_.later("transferClub", [&] {
    model::Club& club = page(id).club;
    // Looked up before the owner changes, so a handle that isn't a member throws and leaves the
    // club as it was.
    member(id, to).role = model::Role::owner;
    // Reads the reader's own membership without a check, so it must be set.
    club.owner = member(id, to).member, club.me->role = model::Role::moderator;
    return club;
  });
}

// Makes a club owned by the reader and invites the other person, whose handle also serves as the
// name. A title "Emma" gives "Emma · buddy read".
auto FakeClubClient::startBuddyRead(Id, std::string title, std::string handle, std::string, Id)
    -> Call<model::BuddyReadOutcome> {
  return library_.later("startBuddyRead", [&] {
    const Id club = add(title + " · buddy read", model::Role::owner).club.id;
    members[club].push_back({{handle, handle}, {}, model::MemberState::invited});
    return model::BuddyReadOutcome{club};
  });
}

auto FakeClubClient::joinClub(Id id) -> Call<model::ClubJoinResult> {
  return library_.later("joinClub", [&] {
    model::Club& club = page(id).club;
    // An open club or a standing invitation lets the reader in at once. Otherwise join only
    // records a request.
    return join(club, club.join_policy == model::JoinPolicy::open ||
                          (club.me && club.me->state == model::MemberState::invited));
  });
}

auto FakeClubClient::previewClubLink(std::string link) -> Call<model::Club> {
  return library_.later("previewClubLink", [&] { return linked(link); });
}

// A known link lets the reader in at once, whatever the club's join policy.
auto FakeClubClient::joinClubByLink(std::string link) -> Call<model::ClubJoinResult> {
  return library_.later("joinClubByLink", [&] { return join(linked(link), true); });
}

auto FakeClubClient::leaveClub(Id club) -> Call<void> {
  return library_.later("leaveClub", [&] { page(club).club.me.reset(); });
}

auto FakeClubClient::updateMyClubMembership(Id club, model::UpdateMyClubMembership wish)
    -> Call<model::MyClubMembership> {
  return library_.later("updateMyClubMembership", [&] {
    // Throws std::bad_optional_access when the reader has no membership. Settings the wish leaves
    // out keep their value.
    model::MyClubMembership& mine = page(club).club.me.value();
    mine.share_progress = wish.share_progress.value_or(mine.share_progress);
    mine.notify = wish.notify.value_or(mine.notify);
    mine.show_membership = wish.show_membership.value_or(mine.show_membership);
    return mine;
  });
}

auto FakeClubClient::clubPage(Id club, std::string today, Handle handle) -> Call<model::ClubPageData> {
  return library_.later("clubPage", [&] {
    auto data =
        model::page_data(page(club), local[club], revealed, passed(model::check_day(today, "today")), handle, 0);
    // The text that updateClub compares, so an edit has to send back the one from the page it
    // started from.
    data.etag = std::to_string(versions[club]);
    return data;
  });
}

auto FakeClubClient::syncClubProgress(Id) -> Call<bool> {
  return library_.later("syncClubProgress", [] { return false; });
}

auto FakeClubClient::markClubSectionRead(Id club, Id, std::uint32_t position) -> Call<model::ClubProgressValue> {
  return library_.later("markClubSectionRead", [&] {
    return local[club].progress = model::further(local[club].progress, {.through_section = position});
  });
}

auto FakeClubClient::clubPicks(Id club) -> Call<std::vector<model::ClubPick>> {
  return library_.later("clubPicks", [&] {
    std::vector<model::ClubPick> all;
    // Upcoming picks were kept as summaries, so their sections come back empty. The current pick
    // follows last, in full.
    for (const auto& [id, work, authors, state, start, finish] : page(club).upcoming)
      all.push_back({id, work, authors, {}, state, start, finish});
    if (page(club).pick) all.push_back(*page(club).pick);
    return all;
  });
}

auto FakeClubClient::createClubPick(Id club, model::CreateClubPick pick, Id) -> Call<model::ClubPick> {
  return library_.later("createClubPick", [&] { return add_pick(page(club), pick); });
}

auto FakeClubClient::updateClubPick(Id club, Id, model::UpdateClubPick wish,
                                    std::optional<model::ClubScheduleForm> seen) -> Call<model::ClubPick> {
  return library_.later("updateClubPick", [&] {
    // There must be a current pick, whatever pick id was passed, or value() throws.
    model::ClubPick& pick = page(club).pick.value();
    pick.state = wish.state.value_or(pick.state);
    if (!wish.schedule) return pick;
    // With seen, the wish is merged with the schedule as it stands now; without it, the wish
    // replaces that schedule as it is.
    if (seen) wish.schedule = model::merged_schedule(*seen, *wish.schedule, model::schedule_form(pick));
    pick.starts_on = wish.schedule->starts_on, pick.finish_by = wish.schedule->finish_by;
    // Sections are matched by position and keep their ids and threads. The schedule needs at least
    // as many sections as the pick, since at() throws past its end.
    for (std::size_t i = 0; i < pick.sections.size(); ++i) {
      const auto& [label, due_on, end] = wish.schedule->sections.at(i);
      pick.sections[i].label = label, pick.sections[i].due_on = due_on, pick.sections[i].end_percent = end;
    }
    return pick;
  });
}

auto FakeClubClient::deleteClubPick(Id club, Id) -> Call<void> {
  return library_.later("deleteClubPick", [&] { page(club).pick.reset(); });
}

auto FakeClubClient::clubPoll(Id club, Handle handle) -> Call<std::optional<model::ClubPollData>> {
  // Tested first because poll() throws when the club has none.
  return library_.later("clubPoll", [&] { return page(club).poll ? std::optional(poll(club, handle)) : std::nullopt; });
}

auto FakeClubClient::openClubPoll(Id club, std::optional<std::string> closes_at, Handle handle)
    -> Call<model::ClubPollData> {
  return library_.later("openClubPoll", [&] {
    // Replaces an earlier poll along with its nominations and votes.
    page(club).poll = {.id = library_.new_id(), .created_by = me, .closes_at = closes_at};
    return poll(club, handle);
  });
}

auto FakeClubClient::nominateForClubPoll(Id club, Id, Id id, std::string note, Handle handle)
    -> Call<model::ClubPollData> {
  return library_.later("nominateForClubPoll", [&] {
    // Needs a poll opened before. The title comes from a library book of that work, if there is
    // one.
    page(club).poll->nominations.push_back(
        {library_.new_id(), work(id), {}, me, passed(model::clean_nomination_note(note))});
    return poll(club, handle);
  });
}

auto FakeClubClient::withdrawClubNomination(Id club, Id, Id nomination, Handle handle) -> Call<model::ClubPollData> {
  return library_.later("withdrawClubNomination", [&] {
    std::erase_if(page(club).poll->nominations, [&](const auto& each) { return each.id == nomination; });
    // The reader's vote goes too, or it would name a nomination that no longer exists.
    std::erase(page(club).poll->my_votes, nomination);
    return poll(club, handle);
  });
}

auto FakeClubClient::setClubVotes(Id club, Id, std::vector<Id> approve, Handle handle) -> Call<model::ClubPollData> {
  return library_.later("setClubVotes", [&] {
    // votes_preview works on the view, so the poll is turned into one first, and what it returns
    // is stored as the new poll.
    page(club).poll = model::votes_preview(poll(club, handle), approve);
    return poll(club, handle);
  });
}

auto FakeClubClient::closeClubPoll(Id club, Id, model::CloseClubPoll how, Handle handle) -> Call<model::ClubPollData> {
  return library_.later("closeClubPoll", [&] {
    model::ClubPoll& open = page(club).poll.value();
    // The winner becomes a pick only when a schedule came with it. A nomination alone is just
    // recorded as the winner, and without one the poll closes with no result.
    if (how.nomination_id && how.schedule) {
      const Id winner = FakeLibrary::find(open.nominations, *how.nomination_id, "no such nomination").work.id;
      open.pick_id = add_pick(page(club), {winner, {}, how.pick_state, *how.schedule}).id;
    }
    // Comes after add_pick, so the poll stays open if that throws.
    open.state = model::PollState::closed, open.winner_nomination_id = how.nomination_id;
    return poll(club, handle);
  });
}

// A club holds at most one meeting, so the list has one entry or none.
auto FakeClubClient::clubMeetings(Id club) -> Call<std::vector<model::ClubMeetingView>> {
  return library_.later("clubMeetings", [&] {
    return page(club).next_meeting ? std::vector{meeting(club)} : std::vector<model::ClubMeetingView>();
  });
}

// The new meeting takes the place of the one the club had.
auto FakeClubClient::createClubMeeting(Id club, model::ClubMeetingForm form, bool) -> Call<model::ClubMeetingView> {
  return library_.later("createClubMeeting",
                        [&] { return plan(club, {.id = library_.new_id(), .created_by = me}, form); });
}

auto FakeClubClient::updateClubMeeting(Id club, Id, model::ClubMeetingForm form,
                                       std::optional<model::ClubMeetingForm> seen) -> Call<model::ClubMeetingView> {
  using Form = model::ClubMeetingForm;
  return library_.later("updateClubMeeting", [&] {
    // A reference into the page. plan takes its meeting by value, so it can overwrite next_meeting
    // while working from this one.
    const model::ClubMeeting& now = page(club).next_meeting.value();
    // With seen, the six fields named are merged with the meeting as it stands now. Without it,
    // the typed form is used whole.
    if (seen)
      form = core::merged(*seen, form, model::meeting_form(now), &Form::starts_at, &Form::duration_minutes,
                          &Form::time_zone, &Form::location, &Form::video_url, &Form::note);
    return plan(club, now, form);
  });
}

auto FakeClubClient::cancelClubMeeting(Id meeting) -> Call<void> {
  return library_.later("cancelClubMeeting", [&] {
    // There is no club id here, so the club is found through its meeting. An unknown meeting ends
    // in the same not_found as an unknown club.
    page_with([&](const auto& each) {
      return each.next_meeting && each.next_meeting->id == meeting;
    }).next_meeting.reset();
  });
}

auto FakeClubClient::clubRsvp(Id club, Id, model::Rsvp answer) -> Call<model::ClubMeetingView> {
  return library_.later("clubRsvp", [&] {
    // Stores the answered meeting, then reads it back through meeting(), so the result matches
    // what later calls show.
    page(club).next_meeting = model::rsvp_preview(meeting(club), answer);
    return meeting(club);
  });
}

auto FakeClubClient::clubMeetingICS(Id) -> Call<std::string> {
  return library_.later("clubMeetingICS", [] { return std::string("BEGIN:VCALENDAR\r\nEND:VCALENDAR\r\n"); });
}

auto FakeClubClient::clubThreads(Id club) -> Call<std::vector<model::ClubThreadRow>> {
  return library_.later("clubThreads", [&] { return rows(club); });
}

auto FakeClubClient::clubThread(Id club, Id thread, Cursor cursor) -> Call<model::ClubThreadData> {
  return library_.later("clubThread", [&] {
    auto threads = rows(club);
    const model::ClubThreadRow row = FakeLibrary::find(threads, thread, "That club isn't available.");
    // Pointers, so that just the posts on the asked page are copied. They stay good because
    // nothing adds to or removes from posts in between.
    std::vector<const model::ClubPost*> all;
    for (const model::ClubPost& post : posts)
      if (post.thread_id == thread) all.push_back(&post);
    const auto shown = page_of(all, cursor);
    const model::ClubPermissions may = model::permissions(page(club).club);
    // Posting needs both a membership that may take part and a thread that isn't locked.
    model::ClubThreadData data{
        row, {}, shown.next_cursor, may.participate && !row.locked, may.moderate, local[club].book};
    for (const model::ClubPost* post : shown.items) data.posts.push_back({*post});
    data.end_cursor = thread_ends[thread];
    return data;
  });
}

auto FakeClubClient::deleteClubPost(Id post) -> Call<void> {
  return library_.later("deleteClubPost", [&] { std::erase_if(posts, [&](auto& each) { return each.id == post; }); });
}

auto FakeClubClient::setClubPostLiked(Id id, bool liked) -> Call<void> {
  return library_.later("setClubPostLiked", [&] {
    model::ClubPost& post = FakeLibrary::find(posts, id, "That club isn't available.");
    // Counts changes, not calls: liking adds 1 - 0, liking again 1 - 1, and taking it back 0 - 1.
    post.like_count += liked - std::exchange(post.liked_by_me, liked);
  });
}

auto FakeClubClient::clubQuoteCap() -> Call<std::uint32_t> {
  return library_.later("clubQuoteCap", [&] { return quote_cap; });
}

// Goes through now and gives a core::Result, where the other calls here return a Call from later.
core::Result<model::ClubQuoteDraft> FakeClubClient::clubQuoteFromHighlight(const Id& id) {
  return library_.now("clubQuoteFromHighlight", [&] {
    return model::ClubQuoteDraft{FakeLibrary::find(library_.highlights, id, "highlight not found").text};
  });
}

auto FakeClubClient::clubDraft(Id thread) -> Call<std::optional<model::ClubDraft>> {
  // Tested before indexing, or asking would leave an empty draft that unsentClubTexts lists.
  return library_.later("clubDraft",
                        [&] { return drafts.contains(thread) ? std::optional(drafts[thread]) : std::nullopt; });
}

auto FakeClubClient::saveClubDraft(Id club, Id thread, model::ClubPostInput input) -> Call<void> {
  return library_.later("saveClubDraft", [&] {
    drafts[thread] = {club, thread, input.body, input.parent_id, input.quote};
    // Text of nothing but spaces removes the draft unless a quote is attached, so clearing the
    // field also drops what was saved before.
    if (core::trim(input.body).empty() && !input.quote) drafts.erase(thread);
  });
}

auto FakeClubClient::discardClubDraft(Id thread) -> Call<void> {
  return library_.later("discardClubDraft", [&] { drafts.erase(thread); });
}

auto FakeClubClient::unsentClubTexts() -> Call<std::vector<model::ClubDraft>> {
  return library_.later("unsentClubTexts", [&] {
    std::vector<model::ClubDraft> texts;
    for (const auto& [thread, draft] : drafts) texts.push_back(draft);
    // Queued posts give just their place and text; the parent and quote are left out.
    for (const model::QueuedPost& post : queue) texts.push_back({post.club_id, post.thread_id, post.input.body});
    return texts;
  });
}

auto FakeClubClient::queuedClubPosts() -> Call<model::ClubQueue> {
  return library_.later("queuedClubPosts", [&] { return queue; });
}

auto FakeClubClient::damagedClubFiles() -> Call<std::vector<std::string>> {
  return library_.later("damagedClubFiles", [] { return std::vector<std::string>(); });
}

auto FakeClubClient::discardQueuedClubPost(std::string pending_id) -> Call<bool> {
  return library_.later("discardQueuedClubPost", [&] { return dequeue(pending_id).has_value(); });
}

auto FakeClubClient::retryQueuedClubPost(std::string pending_id) -> Call<bool> {
  return library_.later("retryQueuedClubPost", [&] {
    auto post = dequeue(pending_id);
    // Queued again at the end with a fresh id and no refusal, so the next flush tries it. The old
    // pending id no longer finds it.
    if (post) queue.push_back({library_.new_id().text(), post->club_id, post->thread_id, post->input, post->author});
    return post.has_value();
  });
}

auto FakeClubClient::draftQueuedClubPost(std::string pending_id) -> Call<bool> {
  return library_.later("draftQueuedClubPost", [&] {
    const auto post =
        std::ranges::find(queue, pending_id.substr(model::pending_prefix.size()), &model::QueuedPost::key);
    // Only a refused post turns back into a draft, and only if the thread has none, so text
    // already being written isn't overwritten. Otherwise the post stays queued.
    if (post == queue.end() || !post->refusal || drafts.contains(post->thread_id)) return false;
    drafts[post->thread_id] = {post->club_id, post->thread_id, post->input.body, post->input.parent_id,
                               post->input.quote};
    // The post is erased last, since the draft above is copied out of it.
    return queue.erase(post), true;
  });
}

// A post ends in one of three ways: accepted at once, queued without a refusal while offline, or
// queued with the refusal when online and refused. The last two return a pending view.
auto FakeClubClient::postToClubThread(Id club, Id thread, model::ClubPostInput input, model::ProfileSummary author)
    -> Call<model::ClubPostView> {
  return library_.later("postToClubThread", [&] {
    passed(model::clean_post(input, quote_cap));
    // The draft goes only if it holds the text being posted, so a different one stays.
    if (drafts.contains(thread) && drafts[thread].body == input.body) drafts.erase(thread);
    model::QueuedPost post{library_.new_id().text(), club, thread, input, author};
    if (!is_offline && !refusal) return accept(post);
    if (!is_offline) post.refusal = refusal;
    return model::pending_post(queue.emplace_back(post));
  });
}

auto FakeClubClient::flushClubQueue() -> Call<model::ClubFlushReport> {
  return library_.later("flushClubQueue", [&] {
    model::ClubFlushReport report;
    // Takes the whole queue out and puts back what remains, since adding to it while walking it
    // could invalidate the loop.
    for (model::QueuedPost& post : std::exchange(queue, {})) {
      // A post refused earlier is left for retryQueuedClubPost, even when nothing stands in the
      // way now. With two waiting posts and one refused, a clear flush posts two, reports none
      // remaining and leaves one in the queue.
      if (!post.refusal && !is_offline && !refusal) {
        report.posted.push_back({model::pending_post(post).pending_id, accept(post)});
        continue;
      }
      // Reported as failed only in the flush that refuses it, not in later ones.
      if (!post.refusal && !is_offline) post.refusal = refusal, report.failed.push_back(post);
      // Adds 1 for a post still waiting to be sent. Refused ones stay in the queue but don't
      // count.
      report.remaining += !post.refusal;
      queue.push_back(post);
    }
    return report;
  });
}

auto FakeClubClient::clubMembers(Id club, std::optional<model::MemberState> state, Cursor cursor, Handle handle)
    -> Call<model::Page<model::ClubMemberRow>> {
  return library_.later("clubMembers", [&] {
    std::vector<model::ClubMemberRow> all;
    // Without a state each member is compared with its own, so everyone is listed.
    for (const model::ClubMember& each : members[club])
      if (each.state == state.value_or(each.state)) all.push_back(model::member_row(each, page(club).club, handle));
    return page_of(all, cursor);
  });
}

auto FakeClubClient::inviteToClub(Id club, std::string handle) -> Call<model::ClubMember> {
  return library_.later("inviteToClub", [&] {
    return members[club].emplace_back(model::ClubMember{{handle, handle}, {}, model::MemberState::invited});
  });
}

auto FakeClubClient::decideClubRequest(Id club, std::string handle, bool approve) -> Call<void> {
  return library_.later("decideClubRequest", [&] {
    // Also run for a refusal: member() throws for an unknown handle, where remove alone would do
    // nothing.
    member(club, handle).state = model::MemberState::active;
    if (!approve) remove(club, handle);
  });
}

auto FakeClubClient::setClubRole(Id club, std::string handle, model::Role role) -> Call<void> {
  return library_.later("setClubRole", [&] { member(club, handle).role = role; });
}

auto FakeClubClient::clubInviteLinks(Id club) -> Call<std::vector<model::ClubInviteLink>> {
  return library_.later("clubInviteLinks", [&] { return links[club]; });
}

auto FakeClubClient::createClubInviteLink(Id club, std::string name, model::CreateClubInviteLink wish)
    -> Call<model::ClubInviteShare> {
  return library_.later("createClubInviteLink", [&] {
    // linked() compares this code with the token of a link, so a test can join with what comes
    // back.
    const Id id = library_.new_id();  // its text is the code
    const std::string path = "/clubs/join/" + id.text(), url = model::public_page(path);
    // The fourth value is the id's text from its 33rd character on. substr throws for a text
    // shorter than 32.
    links[club].push_back({id, id.text(), path, id.text().substr(32), me, "2024-03-05T10:00:00Z",
                           "2024-03-12T10:00:00Z", 0, wish.max_uses});
    return model::ClubInviteShare{links[club].back(), path, url, "Join " + name + " on Quarrendel: " + url};
  });
}

auto FakeClubClient::revokeClubInviteLink(Id club, Id link) -> Call<void> {
  return library_.later("revokeClubInviteLink",
                        [&] { std::erase_if(links[club], [&](auto& each) { return each.id == link; }); });
}

// The action decides how target is read: as a post id, a thread id or a member's handle. Actions
// not named in the chain remove the member.
auto FakeClubClient::moderateClub(Id club, model::ClubModAction action, std::string target, std::string note)
    -> Call<void> {
  return library_.later("moderateClub", [&] {
    using enum model::ClubModAction;
    if (action == hide_post || action == restore_post)
      FakeLibrary::find(posts, Id::parse(target), "no such post").hidden = action == hide_post;
    else if (action == lock_thread || action == unlock_thread)
      FakeLibrary::find(page(club).threads, Id::parse(target), "no such thread").locked = action == lock_thread;
    else if (action == ban_member)
      member(club, target).state = model::MemberState::banned;
    else if (action == restore_member)
      members[club].push_back({{target, target}});
    else
      remove(club, target);
    // Newest first. Written last, so an action that throws leaves no entry.
    logs[club].insert(logs[club].begin(), {.id = library_.new_id(), .action = action, .moderator = me, .note = note});
  });
}

auto FakeClubClient::clubModerationLog(Id club, Cursor cursor) -> Call<model::Page<model::ClubModerationEntry>> {
  return library_.later("clubModerationLog", [&] { return page_of(logs[club], cursor); });
}

// Returns a reference into pages, so changes through it last. A miss throws, which spares callers
// a check.
model::ClubPage& FakeClubClient::page_with(const std::function<bool(const model::ClubPage&)>& is_it) {
  const auto found = std::ranges::find_if(pages, is_it);
  if (found == pages.end()) throw core::Failure(core::ErrorCategory::not_found, "That club isn't available.");
  return *found;
}

// Takes the title of the first library book linked to the work, or a stock title, so a work the
// library lacks is no failure.
model::WorkRef FakeClubClient::work(const Id& id) const {
  const auto book = std::ranges::find(library_.books, id, &model::BookSummary::work_id);
  return {id, book == library_.books.end() ? "A Book" : book->metadata.title};
}

// Public clubs whose name contains the text, ignoring case: "sci" finds "SciFi Friends". Empty
// text matches them all.
std::vector<model::DiscoveredClub> FakeClubClient::found(const std::string& text) const {
  std::vector<model::DiscoveredClub> all;
  for (const model::ClubPage& each : pages)
    if (each.club.visibility == model::ClubVisibility::public_ &&
        core::lower(each.club.name).contains(core::lower(text)))
      all.push_back({each.club});
  return all;
}

model::Club FakeClubClient::fill(model::Club& club, const model::ClubForm& form) {
  // Cleaned into a new value before the club changes, so a form that doesn't pass can't leave it
  // half edited.
  const model::CreateClub clean = passed(model::clean_club_form(form));
  club.name = clean.name, club.description = clean.description.value_or(""), club.emoji = clean.emoji;
  // A form without a join policy sets it to request, while a missing member cap below keeps the
  // one the club has, 50 from add().
  club.visibility = clean.visibility, club.join_policy = clean.join_policy.value_or(model::JoinPolicy::request);
  club.member_cap = clean.member_cap.value_or(club.member_cap);
  // Makes etags handed out before this edit out of date.
  ++versions[club.id];
  return club;
}

// Replaces the reader's membership. A request leaves the member count alone, as at_once then adds
// 0.
model::ClubJoinResult FakeClubClient::join(model::Club& club, bool at_once) {
  club.me = {{}, at_once ? model::MemberState::active : model::MemberState::requested};
  club.member_count += at_once;
  return {at_once ? model::JoinResult::joined : model::JoinResult::requested, club};
}

model::Club& FakeClubClient::linked(const std::string& link) {
  const auto code = model::parse_club_link(link);
  // Text that can't be read as a link is an invalid field; a readable code no club has is
  // not_found below.
  if (!code) throw core::Failure(core::CoreError::invalid({{"link", "That isn't a club invite link."}}));
  for (const auto& [club, all] : links)
    if (std::ranges::count(all, code, &model::ClubInviteLink::token)) return page(club).club;
  throw core::Failure(core::ErrorCategory::not_found, "This invite link has expired or was turned off.");
}

// Needs a poll, as value() throws without one. Permissions are worked out anew, so the view
// follows the reader's present role.
model::ClubPollData FakeClubClient::poll(const Id& club, const Handle& handle) {
  return model::poll_data(page(club).poll.value(), model::permissions(page(club).club), handle);
}

model::ClubMeetingView FakeClubClient::meeting(const Id& club) {
  return model::meeting_view(page(club).next_meeting.value(), model::permissions(page(club).club), 0);
}

// Writes the form over the given meeting and makes it the club's next one. What the form doesn't
// cover, such as the id and who created it, comes from planned.
model::ClubMeetingView FakeClubClient::plan(const Id& club, model::ClubMeeting planned,
                                            const model::ClubMeetingForm& typed) {
  const model::ClubMeetingForm form = passed(model::clean_meeting_form(typed));
  // An empty field is stored as no value, not as an empty string.
  const auto text = [](const std::string& each) { return each.empty() ? std::nullopt : std::optional(each); };
  // A meeting without a duration lasts 60 minutes.
  planned.starts_at = form.starts_at, planned.duration_minutes = form.duration_minutes.value_or(60);
  planned.time_zone = form.time_zone;
  planned.location = text(form.location), planned.video_url = text(form.video_url), planned.note = text(form.note);
  page(club).next_meeting = planned;
  return meeting(club);
}

// Runs the whole page through page_data for its threads alone, so the rows agree with those on the
// club page.
std::vector<model::ClubThreadRow> FakeClubClient::rows(const Id& club) {
  return model::page_data(page(club), local[club], revealed, {}, {}, 0).threads;
}

std::optional<model::QueuedPost> FakeClubClient::dequeue(const std::string& pending_id) {
  // Pending ids are the prefix followed by the key, so the prefix is cut off before comparing.
  const auto found = std::ranges::find(queue, pending_id.substr(model::pending_prefix.size()), &model::QueuedPost::key);
  if (found == queue.end()) return {};
  // Copied before the erase, which ends the life of the queued one.
  const model::QueuedPost post = *found;
  return queue.erase(found), post;
}

// Gives the post its own id and a fixed time and adds it to posts, where clubThread finds it. The
// caller takes care of the queue.
model::ClubPostView FakeClubClient::accept(const model::QueuedPost& queued) {
  model::ClubPost post = model::pending_post(queued);
  post.id = library_.new_id(), post.created_at = "2024-03-05T10:00:00Z";
  return {posts.emplace_back(post)};
}

// Returns the entry itself, so a role or state set through it is kept. An unknown handle throws.
model::ClubMember& FakeClubClient::member(const Id& club, const std::string& handle) {
  for (model::ClubMember& each : members[club])
    if (each.member.handle == handle) return each;
  throw core::Failure(core::ErrorCategory::not_found, "That club isn't available.");
}

// An unknown handle is passed over without a failure.
void FakeClubClient::remove(const Id& club, const std::string& handle) {
  std::erase_if(members[club], [&](const model::ClubMember& each) { return each.member.handle == handle; });
}

}  // namespace fakes
