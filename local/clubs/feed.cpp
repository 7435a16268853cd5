// What the timeline tells a member of their clubs. It is worked out when asked for, so it is never out of date.
#include <set>

#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

using model::FeedItem;

constexpr std::size_t named_authors = 2;
constexpr std::chrono::days deadline_notice(2);
// The window for posts is seven days back, and a meeting is told of again one day ahead.
constexpr std::uint64_t meeting_notice_ms = day_ms, posts_period_ms = 7 * day_ms;

struct Teller {
  const Club& club;
  std::vector<FeedItem>& items;
  const Community& community = club.community;

  // The one gate for all items: nothing is told from someone the viewer does not hear, nor before
  // its time has come. Callers can therefore hand over a time that still lies ahead and leave the
  // waiting to this check. Without a matching pick the item goes out with no book.
  void tell(const Id& id, const Id& by, const std::string& at, model::FeedItemKind kind,
            const std::optional<Id>& pick = {}) {
    if (!community.hears(by) || at > community.now()) return;
    const auto book = find(club.picks, pick.value_or(Id()));
    items.push_back({id, community.summary(by),
                     book == club.picks.end() ? std::nullopt : std::optional(book->record.work), at, std::move(kind)});
  }

  void posts() {
    struct OfDay {
      std::uint32_t count = 0;
      std::set<Id> threads;
      std::vector<Id> authors;
      std::string last_at;
    };
    std::map<Id, OfDay> days;
    // The lower bound is cut to its date so that the oldest day is counted whole. At
    // 2024-05-15T10:00:00Z it is "2024-05-08", which sorts before any time on the 8th. Rows come
    // in the order of their numbers, so last_at ends up as that of the day's last row.
    core::Statement row = community.database.query(
        "SELECT reader, thread, at FROM club_posts WHERE club = ? AND reader != ? AND at >= ? ORDER BY number",
        club.id().text(), community.viewer.text(),
        core::utc_text((community.now_ms - posts_period_ms) / 1000).substr(0, 10));
    while (row.next()) {
      const Id author = Id::parse(row.text(0));
      if (!community.hears(author)) continue;
      OfDay& day = days[posts_item(club.id(), row.text(2))];
      ++day.count, day.threads.insert(Id::parse(row.text(1))), day.last_at = row.text(2);
      if (!std::ranges::count(day.authors, author)) day.authors.push_back(author);
    }
    // An entry in days is made only together with its first author, so authors[0] exists. Of five
    // authors two are named and other_authors becomes 3.
    for (const auto& [id, day] : days) {
      model::ClubPostsItem item{club.ref(), day.count, static_cast<std::uint32_t>(day.threads.size())};
      if (day.threads.size() == 1) item.thread_id = *day.threads.begin();
      for (const Id& author : day.authors)
        item.authors.size() < named_authors ? item.authors.push_back(community.summary(author))
                                            : void(++item.other_authors);
      tell(id, day.authors[0], day.last_at, item);
    }
  }

  // Tells of the section that today falls in, unless its day is over or the viewer has already
  // reached it. For a section due on 2024-05-10 the item is dated 2024-05-08T00:00:00Z, or when
  // the pick was made if that is later, and tell() holds it back until then.
  void deadline(const Pick& pick) {
    const model::Schedule schedule = model::schedule_of(pick.record).value();
    const core::Day today = core::local_day(community.now_ms);
    const std::uint32_t at = schedule.section_for_day(today);
    const auto mine = pick.progress.find(community.viewer);
    const core::Day due = schedule.sections[at].due_on;
    if (due < today || (mine != pick.progress.end() && schedule.reached(at, model::progress_value(mine->second))))
      return;
    const model::ClubSection& section = pick.record.sections[at];
    tell(section.id, pick.by, std::max(core::day_text(due - deadline_notice) + "T00:00:00Z", pick.record.created_at),
         model::ClubDeadlineItem{club.ref(), pick.record.id, at + 1,
                                 static_cast<std::uint32_t>(schedule.sections.size()), section.due_on},
         pick.record.id);
  }

  // A meeting can give two items, so the reminder has an id of its own, worked out from the
  // meeting's and thus the same at each call. For a start at 18:00 on the 10th it is dated 18:00
  // on the 9th. It goes away once the meeting has begun.
  void meeting(const Meeting& meeting) {
    const model::ClubMeeting& record = meeting.record;
    const model::ClubMeetingItem item{club.ref(), record.id, record.starts_at};
    tell(record.id, meeting.by, meeting.created_at, item, record.pick_id);
    if (const std::uint64_t start = core::parse_time(record.starts_at).value(); start > community.now_ms)
      tell(sample::id_of("meeting soon", record.id.text()), meeting.by,
           std::max(core::utc_text((start - meeting_notice_ms) / 1000), meeting.created_at),
           model::ClubMeetingSoonItem{item}, record.pick_id);
  }

  void all() {
    for (const auto& [pick, by, progress] : club.picks)
      if (pick.state != model::PickState::past)
        tell(pick.id, by, pick.created_at, model::ClubPickItem{club.ref()}, pick.id);
    // Closing a poll keeps the item's id but moves it to the closing time, so it comes up anew as
    // closed.
    for (const auto& [poll, by, nominators, votes] : club.polls)
      tell(poll.id, by, poll.closed_at.value_or(poll.created_at),
           model::ClubPollItem{club.ref(), poll.id, !poll.closed_at}, poll.pick_id);
    for (const Meeting& each : club.meetings)
      if (!each.record.cancelled) meeting(each);
    if (const Pick* pick = club.current_pick()) deadline(*pick);
    posts();
  }
};

}  // namespace

Id posts_item(const Id& club, std::string_view at) {
  return sample::id_of("posts of " + club.text(), at.substr(0, 10));
}

std::vector<FeedItem> feed_items(const Community& community) {
  std::vector<FeedItem> items;
  for (const Club& club : all_clubs(community))
    if (club.is_active(community.viewer) && !club.record.purge_after) Teller{club, items}.all();
  return items;
}

}  // namespace local::clubs
