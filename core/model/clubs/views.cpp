/*
 * Joins the service's club records with the reader's permissions, handle and progress into rows
 * that screens can show as they are. page_data is the centre: it settles the reader's progress
 * once, then gives that value and one schedule to the pick, the strip and the threads, so that
 * they agree. The two preview functions work out how a meeting or poll will look after the
 * reader's answer, from the record alone. Arguments are copied or moved in and results returned by
 * value, so no state is shared between calls.
 */
#include "core/model/clubs/views.h"

#include <algorithm>
#include <tuple>

#include "core/base/text.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/handle.h"

namespace model {
namespace {

using core::Day;

// Takes the higher of the reported percentage and the share of sections read. Sections count from
// 0: through section 0 of 3 gives 1 * 100 / 3 = 33, and a reported 40 would win over it. Both are
// held to 100, which also makes the narrowing cast fit.
std::uint8_t percent_of(const ClubProgressValue& progress, const std::optional<Schedule>& schedule) {
  if (progress.finished) return 100;
  std::size_t percent = std::min<std::size_t>(progress.percent.value_or(0), 100);
  if (schedule && progress.through_section) {
    const std::size_t all = schedule->sections.size();
    percent = std::max(percent, std::min(std::size_t{*progress.through_section} + 1, all) * 100 / all);
  }
  return static_cast<std::uint8_t>(percent);
}

ClubPickView pick_view(const ClubPick& pick, const std::optional<Schedule>& schedule, const ClubProgressValue& mine,
                       Day today) {
  ClubPickView view{pick};
  view.my_progress = mine;
  view.my_percent = percent_of(mine, schedule);
  if (schedule) {
    view.current_section = schedule->section_for_day(today);
    view.pace = schedule->pace(today, mine);
    // Before the start the days run to the start, afterwards to the end of the current section. A
    // reader who has finished gets neither days nor text once the book has started.
    if (today < schedule->starts_on) {
      view.days_until_due = (schedule->starts_on - today).count();
      view.due_text = starts_text(*view.days_until_due);
    } else if (!mine.finished) {
      // Relies on section_for_day naming a section from `starts_on` onwards.
      view.days_until_due = (schedule->sections[*view.current_section].due_on - today).count();
      view.due_text = due_text(*view.days_until_due);
    }
  }
  for (std::size_t at = 0; const ClubSection& section : pick.sections) {
    // A section whose date cannot be read counts as due today, giving 0 days.
    const Day due = core::parse_day(section.due_on).value_or(today);
    // An empty `current_section` equals no index, so without a schedule no row is current or
    // reached.
    view.rows.push_back(
        {section, schedule && schedule->reached(at, mine), view.current_section == at, (due - today).count()});
    ++at;
  }
  return view;
}

std::vector<ClubStripRow> strip_of(const ClubPage& page, const std::optional<Schedule>& schedule,
                                   const ClubProgressValue& mine, Day today, const Handle& me) {
  std::vector<ClubStripRow> strip;
  const auto add = [&](const ProfileSummary& member, const ClubProgressValue& shared) {
    const bool is_me = is_same_reader(member.handle, me);
    // The reader's own row uses the merged progress, which can be ahead of what the service has
    // shared.
    const ClubProgressValue& progress = is_me ? mine : shared;
    strip.push_back({member, is_me ? "You" : member.display_name, percent_of(progress, schedule), progress.finished,
                     is_me, schedule ? std::optional(schedule->pace(today, progress)) : std::nullopt});
  };
  for (const ClubProgress& each : page.progress) add(each.member, progress_value(each));
  // Runs after the loop because it looks for the reader among the rows already added. The `min`
  // turns a handle made only of "@" into an empty one, where `substr` would otherwise throw.
  if (shares_progress(page.club) && page.pick && me && std::ranges::none_of(strip, &ClubStripRow::is_me))
    add({me->substr(std::min(me->find_first_not_of('@'), me->size())), "You"}, mine);
  // The reader comes first, as false sorts before true; the others follow by falling percentage,
  // then by name and handle.
  std::ranges::stable_sort(strip, {}, [](const ClubStripRow& row) {
    return std::tuple(!row.is_me, -row.percent, core::lower(row.label), row.member.handle);
  });
  return strip;
}

// Returns a reference, so that recount changes the meeting's own counter.
std::uint32_t& count_of(RsvpCounts& counts, Rsvp answer) {
  return answer == Rsvp::yes ? counts.yes : answer == Rsvp::maybe ? counts.maybe : counts.no;
}

// One more or one fewer, as the reader joins or leaves those who are counted.
void recount(std::uint32_t& count, bool was_among, bool is_among) {
  // The two limits stop the counter from wrapping. For someone counted before and after, the steps
  // cancel out, except that a count of 0 rises to 1.
  if (was_among && count > 0) --count;
  if (is_among && count < UINT32_MAX) ++count;
}

}  // namespace

ClubMeetingView meeting_view(ClubMeeting meeting, const ClubPermissions& may, std::uint64_t now_ms) {
  ClubMeetingView view{std::move(meeting)};
  if (const auto start = core::parse_time(core::trim(view.starts_at))) {
    // Widened before multiplying, so that minutes turned into milliseconds cannot overflow 32
    // bits: 90 minutes are 5,400,000 ms.
    const std::uint64_t end = *start + std::uint64_t{view.duration_minutes} * 60'000;
    view.ends_at = core::utc_text(end / 1000);
    // A meeting still under way is not past. If the start cannot be read, `is_past` stays false
    // and `ends_at` empty.
    view.is_past = end < now_ms;
  }
  view.can_edit = may.organise && !view.cancelled;
  view.can_rsvp = may.participate && !view.cancelled;
  return view;
}

ClubMeetingView rsvp_preview(ClubMeetingView meeting, Rsvp answer) {
  if (meeting.my_rsvp == answer) return meeting;
  // Changing from yes to no takes one from yes, adds one to no and leaves maybe alone. `my_rsvp`
  // may only be replaced after the loop, which compares with the old answer.
  for (const Rsvp each : {Rsvp::yes, Rsvp::maybe, Rsvp::no})
    recount(count_of(meeting.rsvps, each), meeting.my_rsvp == each, answer == each);
  meeting.my_rsvp = answer;
  return meeting;
}

bool ClubPollData::approves(const Id& nomination) const { return std::ranges::count(my_votes, nomination); }
bool ClubPollData::can_withdraw(const Id& nomination) const { return std::ranges::count(withdrawable, nomination); }

ClubPollData poll_data(ClubPoll poll, const ClubPermissions& may, const Handle& me) {
  ClubPollData data{std::move(poll)};
  data.can_organise = may.organise;
  // A closed poll keeps only `can_organise`; voting, nominating and withdrawing stay off.
  if (data.state == PollState::closed) return data;
  std::uint32_t own = 0;
  for (const ClubNomination& nomination : data.nominations) {
    const bool is_mine = is_same_reader(nomination.nominated_by.handle, me);
    own += is_mine;
    // Readers may withdraw their own nominations, organisers any.
    if (is_mine || may.organise) data.withdrawable.push_back(nomination.id);
  }
  data.can_vote = may.participate;
  // Two limits apply: one on the reader's own nominations, one on the whole poll.
  data.can_nominate = may.participate && own < most_own_nominations && data.nominations.size() < most_nominations;
  return data;
}

ClubPollData votes_preview(ClubPollData poll, const std::vector<Id>& approve) {
  // The reader's votes are gathered in this order, whatever order `approve` has; the id settles
  // equal times.
  std::ranges::sort(poll.nominations, {},
                    [](const ClubNomination& each) { return std::tie(each.created_at, each.id); });
  std::vector<Id> votes;
  for (ClubNomination& nomination : poll.nominations) {
    // Walking the nominations instead of `approve` drops unknown ids and counts a repeated one
    // once.
    const bool is_approved = std::ranges::count(approve, nomination.id);
    // `approves` reads the old `my_votes`, which is why the new list is kept apart until the loop
    // is done.
    recount(nomination.approvals, poll.approves(nomination.id), is_approved);
    if (is_approved) votes.push_back(nomination.id);
  }
  // Voters are counted once however many nominations they approve: going from one vote to three
  // changes nothing, from two to none takes one off.
  recount(poll.voters, !poll.my_votes.empty(), !votes.empty());
  poll.my_votes = std::move(votes);
  // Needs the new approvals, so it comes last.
  tally(poll);
  return poll;
}

std::optional<std::string> leader_title(const ClubPoll& poll) {
  const auto& all = poll.nominations;
  const auto winner = std::ranges::find(all, poll.winner_nomination_id.value_or(Id()), &ClubNomination::id);
  if (winner != all.end()) return winner->work.title;
  // Without a winner the first nomination leads, so the list must already be ranked. If it has no
  // approvals, nobody leads.
  return !all.empty() && all[0].approvals > 0 ? std::optional(all[0].work.title) : std::nullopt;
}

std::vector<ClubThreadRow> thread_rows(const std::vector<ClubThread>& threads, const std::optional<ClubPick>& current,
                                       const ClubProgressValue& progress, const std::set<Id>& revealed) {
  const auto schedule = current ? schedule_of(*current) : std::nullopt;
  std::vector<ClubThreadRow> rows;
  for (const ClubThread& thread : threads) {
    // The reference holds only until the next `emplace_back`, so it must not outlive this turn of
    // the loop.
    ClubThreadRow& row = rows.emplace_back(ClubThreadRow{thread, revealed.contains(thread.id)});
    const bool is_of_current = current && thread.pick_id == current->id;
    // Local progress can open a thread of the current pick before the service does. Threads of
    // other picks, unless general, depend on the service alone.
    row.unlocked = thread.unlocked || thread.kind == ThreadKind::general ||
                   (is_of_current && thread_unlocked(thread.kind, thread.section_position, schedule, progress));
    if (row.unlocked) continue;
    // Revealing lifts the gate but does not unlock: `unlocked` stays false and `gate_text` is
    // still filled in.
    row.gated = !row.revealed;
    if (thread.kind == ThreadKind::book)
      row.gate_text = "This thread is about the whole book. You haven't finished it yet.";
    else if (is_of_current && schedule && thread.section_position &&
             *thread.section_position < schedule->sections.size())
      row.gate_text = "This thread covers up to the end of " + schedule->sections[*thread.section_position].label +
                      ". You haven't got there yet.";
    else
      row.gate_text = "This thread covers a part of the book you haven't reached yet.";
  }
  return rows;
}

ClubPageData page_data(const ClubPage& page, const std::optional<LocalClubProgress>& local,
                       const std::set<Id>& revealed, Day today, Handle me, std::uint64_t now_ms) {
  // Must come before the strip is built, which finds the reader's row by this handle.
  if (!me && page.my_progress) me = page.my_progress->member.handle;
  const auto schedule = page.pick ? schedule_of(*page.pick) : std::nullopt;
  ClubProgressValue mine = local ? local->progress : ClubProgressValue();
  // Local and served progress are merged, so a reader who is ahead on either side keeps that lead.
  if (page.my_progress) mine = further(mine, progress_value(*page.my_progress));

  ClubPageData data{.club = page.club,
                    .permissions = permissions(page.club),
                    .is_member = is_member(page.club),
                    .sharing_progress = shares_progress(page.club),
                    .strip = strip_of(page, schedule, mine, today, me),
                    .threads = thread_rows(page.threads, page.pick, mine, revealed),
                    .poll = page.poll,
                    .upcoming = page.upcoming,
                    .pending_requests = page.pending_requests};
  if (page.pick) data.pick = pick_view(*page.pick, schedule, mine, today);
  // `data.pick` exists here because the line above fills it under the same condition.
  if (page.pick && local) data.pick->local_book_id = local->book;
  if (page.next_meeting) data.next_meeting = meeting_view(*page.next_meeting, data.permissions, now_ms);
  return data;
}

bool ClubPostView::can_delete(const Handle& me) const { return !pending() && is_same_reader(author.handle, me); }

// Nobody hides their own post, so for one reader a post never offers both hiding and deleting.
bool ClubPostView::can_hide(const Handle& me, bool can_moderate) const {
  return !pending() && can_moderate && !is_same_reader(author.handle, me);
}

ClubPostView pending_post(const QueuedPost& queued) {
  ClubPost post{.thread_id = queued.thread_id,
                .author = queued.author,
                .parent_id = queued.input.parent_id,
                .body = normalize_post(queued.input.body)};
  // Taken from the normalized body, so that the mentions fit the text that is shown.
  post.mentions = mentions(post.body);
  if (const auto& quote = queued.input.quote)
    post.quote = {std::string(core::trim(quote->text)), quote->location_label};
  return {post, std::string(pending_prefix) + queued.key, queued.refusal};
}

ClubMemberRow member_row(ClubMember member, const Club& club, const Handle& me) {
  ClubMemberRow row{std::move(member)};
  const ClubPermissions may = permissions(club);
  row.is_me = is_same_reader(row.member.handle, me);
  const bool is_active_other = row.state == MemberState::active && !row.is_me;
  // `club.me` is read only after `may.moderate` has held, so permissions must not grant that
  // without a membership.
  const bool may_act = may.moderate && !row.is_me && outranks(club.me->role, row.role);
  row.can_promote = may.change_roles && is_active_other && row.role == Role::member;
  row.can_demote = may.change_roles && is_active_other && row.role == Role::moderator;
  row.can_remove = may_act && row.state == MemberState::active;
  // Wider than removing: someone invited or still asking to join can be banned too.
  row.can_ban = may_act && row.state != MemberState::banned;
  // Unlike a ban, lifting one does not compare ranks.
  row.can_unban = may.moderate && row.state == MemberState::banned;
  row.can_decide = may.moderate && row.state == MemberState::requested;
  row.can_transfer = may.own && is_active_other;
  return row;
}

}  // namespace model
