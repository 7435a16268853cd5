// When a club meets, who comes, and the text for calendars.
#include "core/model/clubs/forms.h"
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

using model::ClubMeeting;

constexpr std::uint32_t usual_minutes = 60;

// Merges the wish into the meeting. A field left out keeps its value, while an empty location,
// link or note clears the stored one. The merged form is checked as a whole before anything is
// written, so a refusal leaves the meeting as it was.
void take(ClubMeeting& meeting, const model::UpdateClubMeeting& wish) {
  const auto either = [](const auto& wished, const auto& kept) { return wished.value_or(kept.value_or("")); };
  const auto unless_empty = [](const std::string& text) { return text.empty() ? std::nullopt : std::optional(text); };
  const model::ClubMeetingForm clean = passed(model::clean_meeting_form(
      {wish.starts_at.value_or(meeting.starts_at), wish.duration_minutes.value_or(meeting.duration_minutes),
       wish.time_zone.value_or(meeting.time_zone), either(wish.location, meeting.location),
       either(wish.video_url, meeting.video_url), either(wish.note, meeting.note)}));
  // Stored as UTC text in whole seconds, whatever the wish looked like. Sorting meetings by this
  // text and comparing old with new starts both need the one form.
  meeting.starts_at = core::utc_text(core::parse_time(clean.starts_at).value() / 1000);
  meeting.duration_minutes = *clean.duration_minutes;
  meeting.time_zone = clean.time_zone;
  meeting.location = unless_empty(clean.location);
  meeting.video_url = unless_empty(clean.video_url);
  meeting.note = unless_empty(clean.note);
}

void tell_members(const Club& club, const ClubMeeting& meeting, const std::string& deed) {
  for (const Member& member : club.members)
    club.notify(member.reader, deed, {.kind = model::NotificationKind::club_meeting, .club_meeting_id = meeting.id});
}

// For changes that make no sense once a meeting is cancelled: editing and answering go through
// here, while cancelling and reading do not.
Meeting& standing(Club& club, const Id& id) {
  Meeting& meeting = part(club.meetings, id);
  if (meeting.record.cancelled) throw conflict("meeting-cancelled", "This meeting was cancelled.");
  return meeting;
}

model::Page<ClubMeeting> meetings(Asked& asked) {
  const Club club = open(asked, &May::read);
  model::Page<ClubMeeting> page;
  for (const Meeting& meeting : club.meetings) page.items.push_back(meeting_of(club, meeting));
  // Cancelled meetings stay in the list. Those with the same start keep the order in which they
  // were made.
  std::ranges::stable_sort(page.items, {}, &ClubMeeting::starts_at);
  return page;
}

ClubMeeting edit_meeting(Asked& asked) {
  Club club = open(asked, &May::organise);
  Meeting& meeting = standing(club, asked.request.id());
  // Copied, because take() changes the record in place. Members hear of a new start but not of a
  // changed note, place or length.
  const std::string start = meeting.record.starts_at;
  take(meeting.record, asked.body<model::UpdateClubMeeting>());
  club.save(ClubChange::meeting);
  if (meeting.record.starts_at != start) tell_members(club, meeting.record, "moved a meeting of");
  return meeting_of(club, meeting);
}

void cancel(Asked& asked) {
  Club club = open(asked, &May::organise);
  ClubMeeting& meeting = part(club.meetings, asked.request.id()).record;
  // The exchange gives the old value, so cancelling twice is accepted but neither saves nor
  // notifies again.
  if (std::exchange(meeting.cancelled, true)) return;
  club.save(ClubChange::meeting);
  tell_members(club, meeting, "cancelled a meeting of");
}

ClubMeeting rsvp(Asked& asked) {
  Club club = open(asked, &May::participate);
  Meeting& meeting = standing(club, asked.request.id());
  // Answers are kept by reader, so a second answer replaces the first and nobody is counted twice.
  meeting.answers[asked.viewer] = asked.body<model::PutRsvp>().answer;
  club.save(ClubChange::meeting);
  return meeting_of(club, meeting);
}

// RFC 5545 from here on.
std::string escaped(std::string_view text) {
  // A comma, semicolon or backslash gets a backslash in front, and a line break becomes a
  // backslash and the letter n. A carriage return is dropped, so "\r\n" yields one break and no
  // raw line end can cut the property short.
  std::string out;
  for (const char letter : text) {
    if (std::string_view("\\;,\n").contains(letter)) out += '\\';
    if (letter != '\r') out += letter == '\n' ? 'n' : letter;
  }
  return out;
}

// A line of 100 ASCII bytes becomes 74 bytes, a line break, a blank and the other 26. With that
// blank a continued line has at most 75 bytes.
std::string folded(std::string_view line) {
  constexpr std::size_t longest = 74;  // bytes, behind the blank that goes on with a line
  std::string out;
  while (line.size() > longest) {
    // The limit counts bytes, so the cut moves back over UTF-8 continuation bytes and never splits
    // a character. The loop runs only when the line is longer than the cut, so line[cut] exists.
    std::size_t cut = longest;
    while ((line[cut] & 0xC0) == 0x80) --cut;
    out.append(line.substr(0, cut)).append("\r\n ");
    line.remove_prefix(cut);
  }
  return out.append(line).append("\r\n");
}

// Turns 2024-05-10T18:00:00Z into 20240510T180000Z, the form calendars read.
std::string stamp(std::uint64_t unix_ms) {
  std::string text = core::utc_text(unix_ms / 1000);
  std::erase_if(text, [](char letter) { return letter == '-' || letter == ':'; });
  return text;
}

std::string calendar_text(const Club& club, const ClubMeeting& meeting) {
  // The end is start plus length in milliseconds: 60 minutes add 3,600,000. The UID is the
  // meeting's own id, so a calendar that fetches the text again can match it to the same event,
  // also when it has been moved or cancelled.
  const std::uint64_t start = core::parse_time(meeting.starts_at).value();
  const std::pair<const char*, std::string> lines[] = {{"BEGIN", "VCALENDAR"},
                                                       {"VERSION", "2.0"},
                                                       {"PRODID", "-//Quarrendel//Clubs//EN"},
                                                       {"BEGIN", "VEVENT"},
                                                       {"UID", meeting.id.text()},
                                                       {"DTSTAMP", stamp(club.community.now_ms)},
                                                       {"DTSTART", stamp(start)},
                                                       {"DTEND", stamp(start + meeting.duration_minutes * 60'000ull)},
                                                       {"SUMMARY", escaped(club.record.name)},
                                                       {"LOCATION", escaped(meeting.location.value_or(""))},
                                                       {"DESCRIPTION", escaped(meeting.note.value_or(""))},
                                                       {"URL", meeting.video_url.value_or("")},
                                                       {"STATUS", meeting.cancelled ? "CANCELLED" : "CONFIRMED"},
                                                       {"END", "VEVENT"},
                                                       {"END", "VCALENDAR"}};
  std::string text;
  // Properties without a value are left out. The inner parentheses matter: name is a plain char
  // pointer, and adding ':' to it directly would move the pointer instead of joining text.
  for (const auto& [name, value] : lines)
    if (!value.empty()) text += folded(name + (':' + value));
  return text;
}

void calendar(Request& request) {
  // The work sits in a lambda so that the database lock is released before the answer goes out.
  // Only the finished text leaves it.
  const std::string text = [&] {
    auto database = request.state.database.lock();
    const Community community{*database, request.state.catalog(), request.reader, request.state.clock.unix_ms()};
    const Club club = open(community, request.id(), &May::read);
    return calendar_text(club, part(club.meetings, request.id()).record);
  }();
  request.visit.answer(200, text, {{"Content-Type", "text/calendar; charset=utf-8"}});
}

}  // namespace

// The counts and my_rsvp are worked out on a copy from the stored answers, so they differ by
// viewer and must not be written back to the club.
ClubMeeting meeting_of(const Club& club, const Meeting& meeting) {
  ClubMeeting record = meeting.record;
  record.created_by = person(club.community, meeting.by);
  for (const auto& [reader, answer] : meeting.answers) {
    ++(answer == model::Rsvp::yes  ? record.rsvps.yes
       : answer == model::Rsvp::no ? record.rsvps.no
                                   : record.rsvps.maybe);
    if (reader == club.community.viewer) record.my_rsvp = answer;
  }
  return record;
}

Meeting& create_meeting(Club& club, const model::CreateClubMeeting& wish) {
  ClubMeeting meeting{.id = Id::at(club.community.now_ms), .duration_minutes = usual_minutes};
  // Runs before the meeting joins the club, so a refused form adds nothing. The usual 60 minutes
  // were set beforehand and stay if the wish names no length.
  take(meeting, {wish.starts_at, wish.duration_minutes, wish.time_zone, wish.location, wish.video_url, wish.note});
  if (const Pick* pick = club.current_pick()) meeting.pick_id = pick->record.id;
  club.meetings.push_back({meeting, club.community.viewer, club.community.now()});
  club.save(ClubChange::meeting);
  club.announce(meeting.id, "club_meeting");
  tell_members(club, meeting, "scheduled a meeting of");
  // The reference points into club.meetings, so it holds only while the club lives and no meeting
  // is added or removed.
  return club.meetings.back();
}

void add_meetings(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/{id}/meetings", meetings);
  add(routes, "POST /clubs/{id}/meetings", [](Asked& asked) {
    Club club = open(asked, &May::organise);
    asked.status = 201;
    return meeting_of(club, create_meeting(club, asked.body<model::CreateClubMeeting>()));
  });
  add(routes, "PATCH /club-meetings/{id}", edit_meeting);
  add(routes, "DELETE /club-meetings/{id}", cancel);
  add(routes, "PUT /club-meetings/{id}/rsvp", rsvp);
  // Added directly and with its full path, because the answer is calendar text and calendar()
  // writes it itself.
  routes.add("GET /v1/social/club-meetings/{id}/ics", calendar);
}

}  // namespace local::clubs
