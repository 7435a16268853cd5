/*
 * Gives the reader's book clubs to the interface: finding and joining clubs, picks, polls,
 * meetings, threads, posts, members and moderation. Most methods hand ask a body that gets an
 * Asking, checks its arguments with valid, sends a request and shapes the answer. Views that
 * depend on the reader's rights take these from club_context through permissions, and changes to
 * the reader's place in a club call forget_club. Drafts and the queue of posts go through
 * context_.edit instead, since they belong to the account and not to the service.
 */
#include "core/interface/clubs.h"

#include "core/api_client/addresses.h"
#include "core/api_client/clubs.h"
#include "core/api_client/reviews.h"
#include "core/base/graphemes.h"
#include "core/base/log.h"
#include "core/base/merge.h"
#include "core/base/text.h"
#include "core/features/clubs/context.h"
#include "core/features/clubs/posts.h"
#include "core/features/highlights/highlights.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/model/clubs/fields.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/forms.h"
#include "core/model/social/quote.h"

namespace features {
namespace {

using api_client::page_address;
using api_client::with_query;
using core::ErrorCategory;
using core::Id;
using model::Club;
using model::Page;
using model::unless_empty;
using service::Account;
using Service = const Asking&;

// The first three are page sizes asked of the service. The last is the length of a meeting for
// which the reader gave none.
constexpr std::uint32_t clubs_a_section = 8, clubs_a_search = 20, clubs_a_work = 5, usual_meeting_minutes = 60;

std::string reader(const std::string& typed) { return valid(model::check_handle(typed)); }
// The kinds "polls" and suffix "/votes" give /v1/social/club-polls/<id>/votes. The field is the
// argument's name, passed to valid with the id so that a refusal can tell which one was wrong.
std::string path_of(const char* kind, const std::string& field, const Id& id, const std::string& suffix = {}) {
  return "/v1/social/club-" + (kind + ("/" + valid(field, id).text())) + suffix;
}
std::string poll_path(const Id& poll, const std::string& suffix) { return path_of("polls", "poll_id", poll, suffix); }
std::string meeting_path(const Id& id, const std::string& suffix = {}) {
  return path_of("meetings", "meeting_id", id, suffix);
}
std::string post_path(const Id& post, const std::string& suffix = {}) {
  return path_of("posts", "post_id", post, suffix);
}
// A pick's address lies under its club, unlike those of polls, meetings and posts, which are
// reached by their own id.
std::string pick_path(const Id& club, const Id& pick) {
  return club_path(club, "/picks/" + valid("pick_id", pick).text());
}

// Just the code found in the link goes into the address, not the text that was typed or pasted.
std::string link_path(const std::string& link) {
  const auto code = model::parse_club_link(link);
  if (!code) throw invalid("link", "That isn't a club invite link.");
  return "/v1/social/club-links/" + *code;
}

// What `request` gives; a failure of this kind gets these words.
template <class F>
auto saying(ErrorCategory kind, const char* words, const F& request) {
  try {
    return request();
  } catch (const core::Failure& failure) {
    // A failure that asks for a profile passes unchanged even if its category fits. With the new
    // words, the reader would be told of an expired link, say, and not that a profile is needed.
    if (failure.error().category != kind || failure.error().is_profile_required()) throw;
    throw core::Failure(kind, words);
  }
}
template <class F>
auto by_link(const F& request) {
  return saying(ErrorCategory::not_found, "This invite link has expired or was turned off.", request);
}

// The club to forget is taken from the answer, because an address made from an invite link doesn't
// name it. A 409 is told as a full club; other errors go on as they are.
model::ClubJoinResult join(Service service, const std::string& address) try {
  const auto outcome = service.ask<model::ClubJoinResult>({.method = "POST", .address = address});
  forget_club(*service.account, outcome.club.id);
  return outcome;
} catch (const api_client::ApiError& error) {
  if (error.status != 409) throw;
  throw core::Failure(ErrorCategory::conflict, "This club is full.");
}

Club create_club(Service service, const model::ClubForm& form, const Id& attempt) {
  const model::CreateClub club = valid(model::clean_club_form(form));
  // The key is made from the cleaned form, the same value that is sent, so spellings that cleaning
  // evens out lead to the same key input.
  return service.write<Club>("POST", "/v1/social/clubs", club, service.new_key("club", attempt, json::encode(club)));
}

// The pick is taken by value so that its schedule can be cleaned in place; the body and the key
// then come from the same text. start_buddy_read uses one attempt for its club and its pick, and
// the different key names keep the two apart.
model::ClubPick create_pick(Service service, const Id& club, model::CreateClubPick pick, const Id& attempt) {
  valid("work_id", pick.work_id);
  pick.schedule = valid(model::clean_schedule_form(pick.schedule));
  return service.write<model::ClubPick>("POST", club_path(club, "/picks"), pick,
                                        service.new_key("club-pick-" + club.text(), attempt, json::encode(pick)));
}

model::ClubMember invite(Service service, const Id& club, const std::string& handle) {
  return saying(ErrorCategory::not_found, "There's no one with that handle you can invite.", [&] {
    return service.write<model::ClubMember>("POST", club_path(club, "/invites"), model::ClubHandle{reader(handle)});
  });
}

// Makes a club, picks the book in it and invites the other reader, in that order, as the later
// steps need the club's id. Until the club exists a failure fails the call. After that the club is
// returned with a sentence on what went wrong, so that the reader isn't led to start over and make
// a second one.
model::BuddyReadOutcome start_buddy_read(Service service, const Id& work, const std::string& title,
                                         const std::string& handle, const std::string& today, const Id& attempt) {
  constexpr std::size_t longest_title = 67;  // leaves a club's name room for the rest
  valid("work_id", work);
  // Takes the first ten characters, the length of YYYY-MM-DD, so a full timestamp will do as well.
  // The work and the day are checked before the club is made, and a bad one leaves no club behind.
  const core::Day start = valid(model::check_day(today.substr(0, 10), "today"));
  // Counts graphemes and not bytes, so that an accented letter or emoji isn't split. With the 13
  // characters of " · buddy read", a long title makes a name of 80.
  const std::string book(core::cut_graphemes(core::trim(title), longest_title));
  // Four weeks are 28 days: a read that starts on 1 March ends on 29 March.
  const std::string finish = core::day_text(start + std::chrono::weeks(4));
  const Id club = create_club(service, {(book.empty() ? "Buddy read" : book) + " · buddy read"}, attempt).id;

  // Names the step under way, for the message in the catch. It has to be changed before the next
  // step starts, or the wrong one gets the blame.
  std::string step = "the book couldn’t be picked: ";
  try {
    // The schedule is one section in percent that ends at 100 on the last day, so the whole book
    // is due then.
    create_pick(service, club,
                {work,
                 {},
                 model::PickState::current,
                 {core::day_text(start), finish, model::SectionMode::percent, {{"The whole book", finish, 100}}}},
                attempt);
    // Leading at signs are dropped so that "@ann" isn't shown as "@@ann". If nothing else is
    // there, find_first_not_of gives npos, and min brings it down to the size, since substr throws
    // beyond that.
    step = "@" + handle.substr(std::min(handle.find_first_not_of('@'), handle.size())) + " couldn’t be invited: ";
    invite(service, club, handle);
    return {club};
  } catch (const core::Failure& failure) {
    return {club, "The club is set up, but " + step + readable(failure.error())};
  }
}

model::ClubsDiscovery discovery(Service service) {
  // Begun before the friends' clubs are asked for and waited for after them, so that neither
  // request has to wait for the other to be sent.
  const auto popular = service.begin(api_client::popular_clubs(clubs_a_section, {}));
  model::ClubsDiscovery found;
  // One list is enough for a page, so this failure is kept and not thrown yet. If the popular
  // clubs fail as well, it is the one that the reader gets to see.
  std::exception_ptr without_friends;
  try {
    found.friends = service.ask(api_client::friends_clubs(clubs_a_section, {}));
  } catch (const core::Failure&) { without_friends = std::current_exception(); }
  try {
    found.popular = popular.wait(service.stop);
  } catch (const core::Failure&) {
    if (without_friends) std::rethrow_exception(without_friends);
  }
  // A club in both lists stays among the friends' clubs. If those failed, their list is empty and
  // nothing is taken out.
  std::erase_if(found.popular.items, [&](const model::DiscoveredClub& each) {
    return std::ranges::count(found.friends.items, each.club.id, [](const auto& other) { return other.club.id; });
  });
  return found;
}

model::ClubModeration moderation(model::ClubModAction action, const std::string& target, const std::string& note) {
  using enum model::ClubModAction;
  model::ClubModeration act{action};
  // A note of blanks is left out altogether, and so it isn't checked either.
  if (!core::trim(note).empty()) act.note = valid("note", model::validate_note(note));
  // What the target text means depends on the action: a post's id, a thread's id, or otherwise a
  // handle. A new action on posts or threads has to be added to these conditions, or its id would
  // be checked as a handle.
  if (action == hide_post || action == restore_post)
    act.post_id = valid("post_id", Id::parse(target));
  else if (action == lock_thread || action == unlock_thread)
    act.thread_id = valid("thread_id", Id::parse(target));
  else
    act.handle = reader(target);
  return act;
}

// Empty if the club no longer lists the pick, which callers treat as nothing to compare with or
// quote from, and not as a failure.
std::optional<model::ClubPick> pick_now(Service service, const Id& club, const Id& id) {
  const auto picks = club_picks(service, club);
  const auto found = std::ranges::find(picks, id, &model::ClubPick::id);
  return found == picks.end() ? std::nullopt : std::optional(*found);
}

// Without it, its thread has no passages to quote.
std::optional<model::ClubPick> earlier_pick(Service service, const Id& club, const Id& id) try {
  return pick_now(service, club, id);
} catch (const core::Failure&) { return {}; }

// What goes wrong with keeping it must not fail the page.
void keep_end(cache::Cache& cache, const std::string& note, const std::string& cursor) try {
  cache.set_meta(note, cursor);
} catch (const core::Failure& error) {
  core::log(core::Level::warn, "qvl_core", "couldn't note where a thread ends", {{"error", error}});
}

// Holds nothing but the context. What lasts between calls, such as revealed threads, queued posts
// and the noted ends of threads, is kept with the account, so it doesn't pass to the next reader.
class ClubFeature final : public interface::ClubClient {
 public:
  explicit ClubFeature(const Context& context) : context_(context) {}

  Call<Clubs> myClubs(Cursor cursor) override { return get<Clubs>(page_address("/v1/social/me/clubs", cursor, {})); }
  Call<Clubs> discoverClubs(std::string query, Cursor cursor) override {
    return get<Clubs>(
        with_query("/v1/social/clubs/discover", {{"cursor", cursor}, {"q", model::club_search_query(query)}}));
  }
  Call<model::ClubsDiscovery> clubDiscovery() override { return ask(discovery); }
  // Goes on from the lists of clubDiscovery, with the same page size. It doesn't compare the two
  // lists, so a club left out of the popular ones there can still come up here.
  Call<Found> moreDiscoveredClubs(bool popular, std::string cursor) override {
    return get<Found>(
        (popular ? api_client::popular_clubs : api_client::friends_clubs)(clubs_a_section, cursor).address);
  }
  Call<Found> searchClubs(std::string text, Cursor cursor) override {
    const auto query = model::club_search_query(text);
    // Nothing to search for: an empty page is returned at once, without a request.
    if (!query) return core::Result<Found>();
    return get<Found>(with_query("/v1/social/clubs/search",
                                 {{"limit", std::to_string(clubs_a_search)}, {"cursor", cursor}, {"q", query}}));
  }
  Call<Found> workClubs(Id work) override {
    return ask([=](Service service) {
      return service.get<Found>(
          page_address(api_client::work_address(valid("work_id", work), "/clubs"), {}, clubs_a_work));
    });
  }

  Call<Club> createClub(model::ClubForm form, Id attempt) override {
    return ask([=](Service service) { return create_club(service, form, attempt); });
  }
  Call<Club> updateClub(Id club, model::ClubForm form, std::optional<std::string> etag) override {
    return ask([=](Service service) {
      const model::CreateClub clean = valid(model::clean_club_form(form));
      // A description or emoji that was cleared is sent as an empty text and not left out, so that
      // the update carries the clearing.
      const model::UpdateClub update{
          clean.name,      clean.description.value_or(""), clean.emoji.value_or(""), form.visibility, clean.join_policy,
          clean.member_cap};
      // The etag goes along as If-Match, with which HTTP lets a server refuse a change to
      // something that has changed since it was read. The second argument lets edit read the club
      // as it is now.
      return service.edit<Club>(
          {{.method = "PATCH", .address = club_path(club), .body = api_client::json_body(update), .if_match = etag}},
          [&] { return service.get<model::ClubPage>(club_path(club)).club; });
    });
  }
  Call<Club> deleteClub(Id club) override {
    return ask([=](Service service) {
      // Forgotten before the request, so that nothing is remembered of the club even if the delete
      // succeeds and its answer is lost.
      forget_club(*service.account, club);
      return service.ask<Club>({.method = "DELETE", .address = club_path(club)});
    });
  }
  Call<Club> restoreClub(Id club) override {
    return ask(
        [=](Service service) { return service.ask<Club>({.method = "POST", .address = club_path(club, "/restore")}); });
  }
  Call<Club> transferClub(Id club, std::string to) override {
    return ask([=](Service service) {
      const Club now = service.write<Club>("POST", club_path(club, "/transfer"), model::ClubHandle{reader(to)});
      forget_club(*service.account, club);  // it has the rights of an owner
      return now;
    });
  }
  Call<model::BuddyReadOutcome> startBuddyRead(Id work, std::string title, std::string handle, std::string today,
                                               Id attempt) override {
    return ask([=](Service service) { return start_buddy_read(service, work, title, handle, today, attempt); });
  }

  Call<model::ClubJoinResult> joinClub(Id club) override {
    return ask([=](Service service) {
      // join forgets the club again once it has an answer. Doing it here too covers a request that
      // was carried out but whose answer never came.
      forget_club(*service.account, club);
      return join(service, club_path(club, "/join"));
    });
  }
  Call<Club> previewClubLink(std::string link) override {
    return ask([=](Service service) { return by_link([&] { return service.get<Club>(link_path(link)); }); });
  }
  Call<model::ClubJoinResult> joinClubByLink(std::string link) override {
    return ask([=](Service service) { return by_link([&] { return join(service, link_path(link)); }); });
  }
  Call<void> leaveClub(Id club) override {
    return ask([=](Service service) {
      // A guard for the end of the scope: shared_ptr calls its deleter for a null pointer too,
      // which unique_ptr doesn't. So the club is forgotten whether the request succeeds or throws.
      const std::shared_ptr<void> at_end(nullptr, [&](void*) { forget_club(*service.account, club); });
      saying(ErrorCategory::conflict, "You own this club. Make someone else the owner first.",
             [&] { service.send({.method = "DELETE", .address = club_path(club, "/membership")}); });
    });
  }
  Call<model::MyClubMembership> updateMyClubMembership(Id club, model::UpdateMyClubMembership wish) override {
    return ask([=](Service service) { return update_membership(service, club, wish); });
  }

  Call<model::ClubPageData> clubPage(Id club, std::string today, Handle me) override {
    return ask([=](Service service) { return club_page(service, club, today, me); });
  }
  Call<bool> syncClubProgress(Id club) override {
    return ask([=](Service service) { return sync_club_progress(service, club); });
  }
  Call<model::ClubProgressValue> markClubSectionRead(Id club, Id pick, std::uint32_t position) override {
    return ask([=](Service service) { return mark_section_read(service, club, pick, position); });
  }

  Call<std::vector<model::ClubPick>> clubPicks(Id club) override {
    return ask([=](Service service) { return club_picks(service, club); });
  }
  Call<model::ClubPick> createClubPick(Id club, model::CreateClubPick pick, Id attempt) override {
    return ask([=](Service service) { return create_pick(service, club, pick, attempt); });
  }
  Call<model::ClubPick> updateClubPick(Id club, Id pick, model::UpdateClubPick wish,
                                       std::optional<model::ClubScheduleForm> seen) override {
    return ask([=](Service service) {
      // The first cleaning refuses a bad schedule before the picks are fetched. The merge below
      // starts from the schedule as typed, which is why its result is cleaned once more on the way
      // out.
      model::UpdateClubPick update = with_clean_schedule(wish);
      // Merges three versions: the schedule the reader began with, the one wished for and the one
      // the club has now, so that another person's change in between can be kept. Without `seen`,
      // or if the pick is gone, the wish is sent as it stands.
      if (const auto now = seen && wish.schedule ? pick_now(service, club, pick) : std::nullopt)
        update.schedule = model::merged_schedule(*seen, *wish.schedule, model::schedule_form(*now));
      return service.write<model::ClubPick>("PATCH", pick_path(club, pick), with_clean_schedule(update));
    });
  }
  Call<void> deleteClubPick(Id club, Id pick) override {
    return ask([=](Service service) { service.send({.method = "DELETE", .address = pick_path(club, pick)}); });
  }

  Call<std::optional<model::ClubPollData>> clubPoll(Id club, Handle me) override {
    return ask([=](Service service) {
      const auto may = permissions(club_context(service, club).club);
      // A club without a poll is an ordinary case and gives an empty answer instead of a failure.
      const auto poll = service.ask_if_there<model::ClubPoll>({{.address = club_path(club, "/poll")}});
      return poll ? std::optional(poll_data(*poll, may, me)) : std::nullopt;
    });
  }
  Call<model::ClubPollData> openClubPoll(Id club, std::optional<std::string> closes_at, Handle me) override {
    return change_poll(club, me, [=] {
      if (closes_at && !core::parse_time(core::trim(*closes_at))) throw invalid("closes_at", "Choose a date and time.");
      return api_client::with_body("POST", club_path(club, "/poll"), model::OpenClubPoll{closes_at});
    });
  }
  Call<model::ClubPollData> nominateForClubPoll(Id club, Id poll, Id work, std::string note, Handle me) override {
    return change_poll(club, me, [=] {
      const auto clean = valid(model::clean_nomination_note(note));
      return api_client::with_body("POST", poll_path(poll, "/nominations"),
                                   model::NominateWork{valid("work_id", work), clean});
    });
  }
  Call<model::ClubPollData> withdrawClubNomination(Id club, Id poll, Id nomination, Handle me) override {
    return change_poll(club, me, [=] {
      return api_client::Request{"DELETE",
                                 poll_path(poll, "/nominations/" + valid("nomination_id", nomination).text())};
    });
  }
  Call<model::ClubPollData> setClubVotes(Id club, Id poll, std::vector<Id> approve, Handle me) override {
    return change_poll(club, me, [=] {
      // Carries the full list of approvals and not a change to it, so the caller has to pass those
      // that are to stay as well.
      return api_client::with_body("PUT", poll_path(poll, "/votes"), model::PutClubVotes{approve});
    });
  }
  Call<model::ClubPollData> closeClubPoll(Id club, Id poll, model::CloseClubPoll how, Handle me) override {
    return change_poll(
        club, me, [=] { return api_client::with_body("POST", poll_path(poll, "/close"), with_clean_schedule(how)); });
  }

  Call<std::vector<model::ClubMeetingView>> clubMeetings(Id club) override {
    return ask([=, this](Service service) {
      const auto may = permissions(club_context(service, club).club);
      std::vector<model::ClubMeetingView> views;
      for (const auto& meeting : service.get<Page<model::ClubMeeting>>(club_path(club, "/meetings")).items)
        views.push_back(meeting_view(meeting, may, context_.clock.unix_ms()));
      return views;
    });
  }
  Call<model::ClubMeetingView> createClubMeeting(Id club, model::ClubMeetingForm typed, bool may_be_there) override {
    return ask([=, this](Service service) {
      model::ClubMeetingForm wanted = valid(model::clean_meeting_form(typed));
      // Filled in before the comparison below. Otherwise a second try without a length would never
      // equal the meeting of 60 minutes that the first one made.
      if (!wanted.duration_minutes) wanted.duration_minutes = usual_meeting_minutes;
      const auto may = permissions(club_context(service, club).club);
      const std::string address = club_path(club, "/meetings");
      // For a try that follows one whose outcome isn't known: an equal meeting that isn't
      // cancelled is returned as if just made, which keeps it from being set up twice. Without the
      // flag the reader may well want a second one, and no search is made.
      if (may_be_there)
        for (const auto& meeting : service.get<Page<model::ClubMeeting>>(address).items)
          if (!meeting.cancelled && model::meeting_form(meeting) == wanted)
            return meeting_view(meeting, may, context_.clock.unix_ms());
      // Binds the form's members by position. Reordering them would compile wherever the types
      // still fit, and would swap, for example, the location and the video address.
      const auto& [start, minutes, zone, location, video, note] = wanted;
      const auto made =
          service.write<model::ClubMeeting>("POST", address,
                                            model::CreateClubMeeting{start, minutes, zone, unless_empty(location),
                                                                     unless_empty(video), unless_empty(note)});
      return meeting_view(made, may, context_.clock.unix_ms());
    });
  }
  Call<model::ClubMeetingView> updateClubMeeting(Id club, Id meeting, model::ClubMeetingForm typed,
                                                 std::optional<model::ClubMeetingForm> seen) override {
    return change_meeting(club, [=] {
      using Form = model::ClubMeetingForm;
      const Form clean = valid(model::clean_meeting_form(typed));
      // Compares a field in the form the reader began with and the one typed, and sends the
      // cleaned value. The patch can so leave out what the reader didn't touch, and doesn't undo
      // what someone else has changed there.
      const auto changed = [&](auto field) { return core::if_changed(seen, typed, clean, field); };
      return api_client::with_body("PATCH", meeting_path(meeting),
                                   model::UpdateClubMeeting{changed(&Form::starts_at), changed(&Form::duration_minutes),
                                                            changed(&Form::time_zone), changed(&Form::location),
                                                            changed(&Form::video_url), changed(&Form::note)});
    });
  }
  Call<void> cancelClubMeeting(Id meeting) override {
    return ask([=](Service service) { service.send({.method = "DELETE", .address = meeting_path(meeting)}); });
  }
  Call<model::ClubMeetingView> clubRsvp(Id club, Id meeting, model::Rsvp answer) override {
    return change_meeting(
        club, [=] { return api_client::with_body("PUT", meeting_path(meeting, "/rsvp"), model::PutRsvp{answer}); });
  }
  Call<std::string> clubMeetingICS(Id meeting) override {
    return ask([=](Service service) {
      std::string text =
          service.send({.address = meeting_path(meeting, "/ics"), .headers = {{"Accept", "text/calendar"}}}).body;
      // The body is passed on as raw text, with no JSON decoding that would look at it, so its
      // encoding has to be checked here.
      if (!core::is_utf8(text)) throw api_client::ApiError::undecodable("the calendar is not UTF-8");
      return text;
    });
  }

  Call<std::vector<model::ClubThreadRow>> clubThreads(Id club) override {
    return ask([=](Service service) {
      const service::ClubContext context = club_context(service, club);
      return thread_rows(*service.account, context,
                         service.get<Page<model::ClubThread>>(club_path(club, "/threads")).items);
    });
  }
  Call<model::ClubThreadData> clubThread(Id club, Id thread, Cursor cursor) override {
    return ask([=](Service service) {
      // Built before the club is looked up, so that a bad thread id fails first.
      const std::string address = page_address(path_of("threads", "thread_id", thread, "/posts"), cursor, {});
      service::ClubContext context = club_context(service, club);
      const auto page = saying(ErrorCategory::not_found, "This discussion isn't available any more.",
                               [&] { return service.get<model::ClubPostPage>(address); });
      // The context comes with the club's current pick, but the thread may be about another. That
      // one is then put in its place, and the progress is dropped because it was measured on the
      // current pick. A thread about no pick leaves the context as it is.
      if (const auto& about = page.thread.pick_id; about && (!context.pick || context.pick->id != about))
        context.pick = earlier_pick(service, club, *about), context.my_progress.reset();
      const auto may = permissions(context.club);
      const auto local = context.pick ? club_local_progress(*service.account, *context.pick) : std::nullopt;
      // One thread goes in, so the first row is its own. The reader can write here if they may
      // take part and the thread isn't locked; the right to moderate doesn't lift the lock.
      model::ClubThreadData data{thread_rows(*service.account, context, {page.thread})[0],
                                 {},
                                 page.next_cursor,
                                 may.participate && !page.thread.locked,
                                 may.moderate,
                                 local ? local->book : std::nullopt};
      for (const model::ClubPost& post : page.items) data.posts.push_back({post});
      const std::string end = "clubs.thread_end." + thread.text();
      if (const auto known = service.account->cache->get_meta(end)) data.end_cursor = *known;
      // A page that was asked for by cursor and has none after it is the last, so its cursor is
      // noted as the thread's end. The first page has no cursor, and a thread of one page notes
      // nothing. An end that is already known isn't written again, and the answer carries the one
      // known before this page.
      if (cursor && !page.next_cursor && cursor != data.end_cursor) keep_end(*service.account->cache, end, *cursor);
      return data;
    });
  }
  void revealClubThread(const Id& thread) override {
    // Kept in the account's memory under its lock. The method returns nothing, so the result, a
    // failure included, is dropped on purpose; revealing a thread twice changes nothing.
    std::ignore =
        context_.now([&](Account& account) { return account.clubs->memory.lock()->revealed.insert(thread).second; });
  }
  Call<void> deleteClubPost(Id post) override {
    return ask([=](Service service) { service.send({.method = "DELETE", .address = post_path(post)}); });
  }
  Call<void> setClubPostLiked(Id post, bool liked) override {
    return ask([=](Service service) {
      // PUT and DELETE both name the state that is wanted, so sending the same one twice does no
      // harm, which a toggle couldn't promise.
      service.send({.method = liked ? "PUT" : "DELETE", .address = post_path(post, "/like")});
    });
  }
  Call<std::uint32_t> clubQuoteCap() override { return ask(club_quote_cap); }
  core::Result<model::ClubQuoteDraft> clubQuoteFromHighlight(const Id& id) override {
    return context_.now([&](Account& account) {
      const model::Highlight passage = highlight(account, id);
      return model::ClubQuoteDraft{std::string(core::trim(passage.text)),
                                   passage.location ? model::quote_location_label(*passage.location) : std::nullopt};
    });
  }

  Call<std::optional<model::ClubDraft>> clubDraft(Id thread) override {
    return context_.edit([=](Account& account) { return club_draft(account, thread); });
  }
  Call<void> saveClubDraft(Id club, Id thread, model::ClubPostInput input) override {
    return context_.edit(
        [=, this](Account& account) { save_club_draft(account, context_.clock, club, thread, input); });
  }
  Call<void> discardClubDraft(Id thread) override {
    return context_.edit([=](Account& account) { discard_club_draft(account, thread); });
  }
  Call<std::vector<model::ClubDraft>> unsentClubTexts() override { return context_.edit(unsent_texts); }
  Call<model::ClubQueue> queuedClubPosts() override { return context_.edit(queued_posts); }
  Call<std::vector<std::string>> damagedClubFiles() override {
    // Hands the list over and leaves an empty one, under the lock, so that a damaged file is
    // reported once and not at each call.
    return context_.edit([](Account& account) { return std::exchange(account.clubs->files.lock()->damaged, {}); });
  }
  Call<bool> discardQueuedClubPost(std::string pending_id) override {
    return context_.edit([=](Account& account) { return discard_queued_post(account, pending_id); });
  }
  Call<bool> retryQueuedClubPost(std::string pending_id) override {
    return context_.edit(
        [=, this](Account& account) { return retry_queued_post(account, context_.clock, pending_id); });
  }
  Call<bool> draftQueuedClubPost(std::string pending_id) override {
    return context_.edit(
        [=, this](Account& account) { return draft_queued_post(account, context_.clock, pending_id); });
  }
  Call<model::ClubPostView> postToClubThread(Id club, Id thread, model::ClubPostInput input,
                                             model::ProfileSummary me) override {
    try {  // the account is that of the moment: the text must reach its queue, whoever signs in meanwhile
      // current() is evaluated as the lambda is made, ahead of the work itself. A core::Failure
      // from it is caught below and becomes the result of the call, so that the method doesn't
      // throw at its caller.
      return {context_.workers, [=, this, account = context_.accounts.current()](const core::Stop& stop) {
                return post_to_thread(Asking(context_, account, Errors::club, stop), club, thread, input, me);
              }};
    } catch (const core::Failure& failure) { return {std::unexpected(failure.error())}; }
  }
  Call<model::ClubFlushReport> flushClubQueue() override { return ask(flush_club_queue); }

  Call<Page<model::ClubMemberRow>> clubMembers(Id club, std::optional<model::MemberState> state, Cursor cursor,
                                               Handle me) override {
    return ask([=](Service service) {
      const service::ClubContext context = club_context(service, club);
      // The query uses the word that the state has in JSON, so that there is no second table of
      // names to keep in step. Without a state the parameter has no value.
      const auto word = state ? std::optional(*json::to_value(*state).text()) : std::nullopt;
      const auto page = service.get<Page<model::ClubMember>>(
          with_query(club_path(club, "/members"), {{"cursor", cursor}, {"state", word}}));
      Page<model::ClubMemberRow> rows{{}, page.next_cursor};
      for (const model::ClubMember& member : page.items) rows.items.push_back(member_row(member, context.club, me));
      return rows;
    });
  }
  Call<model::ClubMember> inviteToClub(Id club, std::string handle) override {
    return ask([=](Service service) { return invite(service, club, handle); });
  }
  Call<void> decideClubRequest(Id club, std::string handle, bool approve) override {
    return ask([=](Service service) {
      service.send(api_client::with_body("POST", club_path(club, "/requests/" + reader(handle)),
                                         model::DecideClubRequest{approve}));
    });
  }
  Call<void> setClubRole(Id club, std::string handle, model::Role role) override {
    return ask([=](Service service) {
      // Refused here because a club changes hands through transferClub, which also forgets the
      // rights that the reader had as its owner.
      if (role == model::Role::owner) throw invalid("role", "Transfer ownership instead.");
      service.send(
          api_client::with_body("PATCH", club_path(club, "/members/" + reader(handle)), model::SetClubRole{role}));
    });
  }
  Call<std::vector<model::ClubInviteLink>> clubInviteLinks(Id club) override {
    return ask([=](Service service) {
      return service.get<Page<model::ClubInviteLink>>(club_path(club, "/invite-links")).items;
    });
  }
  Call<model::ClubInviteShare> createClubInviteLink(Id club, std::string name,
                                                    model::CreateClubInviteLink wish) override {
    return ask([=](Service service) {
      // Both ends are allowed: 1 day and longest_link_days pass, while 0 and one day more than the
      // longest are refused before a request is made.
      if (wish.expires_in_days == 0u || wish.expires_in_days > model::longest_link_days)
        throw invalid("expires_in_days", "A link lasts 1 to " + std::to_string(model::longest_link_days) + " days.");
      if (wish.max_uses == 0u) throw invalid("max_uses", "Allow at least one use.");
      const auto link = service.write<model::ClubInviteLink>("POST", club_path(club, "/invite-links"), wish);
      // The service's own path goes first; otherwise the token "abc" gives /clubs/join/abc. url is
      // made from path, so path must stay the first of the two.
      const std::string path = link.path.value_or("/clubs/join/" + link.token.value_or("")),
                        url = model::public_page(path);
      return model::ClubInviteShare{link, path, url, "Join " + name + " on Quarrendel: " + url};
    });
  }
  Call<void> revokeClubInviteLink(Id club, Id link) override {
    return ask([=](Service service) {
      service.send({.method = "DELETE", .address = club_path(club, "/invite-links/" + valid("link_id", link).text())});
    });
  }
  Call<void> moderateClub(Id club, model::ClubModAction action, std::string target, std::string note) override {
    return ask([=](Service service) {
      service.send(api_client::with_body("POST", club_path(club, "/moderation"), moderation(action, target, note)));
    });
  }
  Call<Page<model::ClubModerationEntry>> clubModerationLog(Id club, Cursor cursor) override {
    return ask([=](Service service) {
      return service.get<Page<model::ClubModerationEntry>>(
          page_address(club_path(club, "/moderation/log"), cursor, {}));
    });
  }

 private:
  // The body may run after the method has returned, which is why the methods capture their
  // arguments by value. Its failures are told in the manner of Errors::club, and its return type
  // decides that of the call.
  template <class F>
  Call<std::invoke_result_t<const F&, Service>> ask(F body) const {
    return asking(context_, body, Errors::club);
  }
  // Takes a finished address. Where an argument must first pass valid, as in workClubs, the
  // address is built inside a body for ask, so that a refusal comes up within the call.
  template <class T>
  Call<T> get(const std::string& address) const {
    return ask([=](Service service) { return service.get<T>(address); });
  }

  // For any wish with an optional schedule. One that is missing stays missing, so an update that
  // doesn't touch the schedule doesn't send one.
  template <class T>
  static T with_clean_schedule(T wish) {
    if (wish.schedule) wish.schedule = valid(model::clean_schedule_form(*wish.schedule));
    return wish;
  }

  // These two learn the reader's rights before the write: once the service has accepted it, nothing may fail.
  using Write = std::function<api_client::Request()>;  // checks its arguments
  Call<model::ClubPollData> change_poll(const Id& club, const Handle& me, const Write& write) const {
    return ask([=](Service service) {
      // Building the request runs the checks in `write`, so bad arguments fail before the club is
      // looked up and before anything is changed.
      const api_client::Request request = write();
      const auto may = permissions(club_context(service, club).club);
      return poll_data(service.ask<model::ClubPoll>(request), may, me);
    });
  }
  Call<model::ClubMeetingView> change_meeting(const Id& club, const Write& write) const {
    return ask([=, this](Service service) {
      // The same order as in change_poll: check and build, learn the rights, then send. Moving the
      // lookup below the request could report a failure for a change that was made.
      const api_client::Request request = write();
      const auto may = permissions(club_context(service, club).club);
      const auto meeting = service.ask<model::ClubMeeting>(request);
      return meeting_view(meeting, may, context_.clock.unix_ms());
    });
  }

  const Context context_;
};

}  // namespace

std::unique_ptr<interface::ClubClient> make_clubs(const Context& context) {
  return std::make_unique<ClubFeature>(context);
}

}  // namespace features
