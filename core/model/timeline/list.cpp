/*
 * Keeps the state of one timeline: the fetched rows, the posts announced but not fetched, and what
 * is hidden. A page passes through clean, changes the rows and then settles the pending posts, in
 * that order, since settling looks at the rows. Announcements and removals share one counter, and
 * a first page brings the mark noted when it was asked for, which shows what happened after that.
 * Rows of hidden readers are kept and left out on reading, so restoring a reader needs no fetch.
 */
#include "core/model/timeline/list.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

namespace model {

void TimelineState::replace(TimelinePage first, Mark asked) {
  clean(first.items, asked);
  rows_ = std::move(first.items), cursor_ = std::move(first.next_cursor);
  settle_pending(asked);
}

TimelineMerge TimelineState::merge_head(TimelinePage first, Mark asked) {
  clean(first.items, asked);
  TimelineMerge merge;
  std::vector<TimelineRow> fresh;
  for (TimelineRow& row : first.items) {
    if (TimelineRow* known = find(row.item.id)) {
      *known = std::move(row);  // its author may have edited it
      continue;
    }
    // The id is copied before the row is moved from. A hidden reader's row is kept but not
    // reported.
    if (shows(row.item.actor.handle)) merge.inserted.push_back(row.item.id);
    fresh.push_back(std::move(row));
  }
  // Posts may lie between such a page and the rows. One with nothing to show replaces nothing.
  merge.replaced = !rows_.empty() && !merge.inserted.empty() && fresh.size() == first.items.size() && first.next_cursor;
  // Twenty new rows with a cursor replace the old ones if at least one can be shown; 19 new and 1
  // known go on top instead.
  if (merge.replaced) rows_.clear();
  // With rows still there the cursor stays, as it leads on from the oldest of them. This has to
  // come before the insertion, which fills the list.
  if (rows_.empty()) cursor_ = std::move(first.next_cursor);
  rows_.insert(rows_.begin(), std::move_iterator(fresh.begin()), std::move_iterator(fresh.end()));
  settle_pending(asked);
  return merge;
}

void TimelineState::append(TimelinePage older) {
  // Marks given to events begin at 1, so 0 leaves out whatever is noted as taken back, and in
  // settle_pending it drops only the posts that are now rows.
  clean(older.items, 0);
  for (TimelineRow& row : older.items)
    if (!find(row.item.id)) rows_.push_back(std::move(row));
  cursor_ = std::move(older.next_cursor);
  settle_pending(0);
}

TimelineChange TimelineState::apply(const LiveEvent& event) {
  if (const auto* post = std::get_if<TimelineNew>(&event)) return announce(*post);
  if (const auto* post = std::get_if<TimelineUpdated>(&event)) return update(*post);
  if (const auto* post = std::get_if<TimelineRemoved>(&event)) {
    // The new mark is higher than one noted earlier, so a page given back with that earlier mark
    // cannot return the post.
    taken_back_[post->item_id] = ++announced_;
    return remove(post->item_id);
  }
  return std::holds_alternative<LiveReset>(event) ? TimelineChange::reload : TimelineChange::none;
}

void TimelineState::set_counts(const Id& item, const Engagement& counts, std::uint64_t asked) {
  if (TimelineRow* row = find(item)) row->counts = counts, row->asked = asked;
}

bool TimelineState::hide(const Id& item) {
  return remove(*hidden_.insert(item).first) != TimelineChange::none;  // `item` may belong to the row that goes
}

std::vector<TimelineRow> TimelineState::rows() const {
  std::vector<TimelineRow> shown;
  shown.reserve(rows_.size());
  for (const TimelineRow& row : rows_)
    if (shows(row.item.actor.handle)) shown.push_back(row);
  return shown;
}

std::vector<TimelineRow> TimelineState::rows_for_work(const Id& work) const {
  std::vector<TimelineRow> shown;
  for (const TimelineRow& row : rows_)
    if (row.item.work && row.item.work->id == work && shows(row.item.actor.handle)) shown.push_back(row);
  return shown;
}

const TimelineRow* TimelineState::row(const Id& item) const {
  const auto found = std::ranges::find_if(rows_, [&](const TimelineRow& row) { return row.item.id == item; });
  return found == rows_.end() ? nullptr : &*found;
}

std::size_t TimelineState::pending_count() const {
  return std::ranges::count_if(pending_, [&](const Announced& post) { return shows(post.actor); });
}

std::vector<std::string> TimelineState::pending_actors(std::size_t limit) const {
  std::vector<std::string> actors;
  // With Ann, Bob, Ann announced and a limit of 3, the result is Ann, Bob.
  for (const Announced& post : std::views::reverse(pending_))
    if (actors.size() < limit && shows(post.actor) && std::ranges::find(actors, post.actor) == actors.end())
      actors.push_back(post.actor);
  return actors;
}

TimelineRow* TimelineState::find(const Id& item) { return const_cast<TimelineRow*>(row(item)); }

void TimelineState::clean(std::vector<TimelineRow>& page, Mark asked) const {
  std::unordered_set<Id> seen;
  std::erase_if(page, [&](const TimelineRow& row) {
    // A post taken back at mark 5 is dropped from a page asked for at 4 and kept in one asked for
    // at 5.
    const auto taken = taken_back_.find(row.item.id);
    return hidden_.contains(row.item.id) || (taken != taken_back_.end() && taken->second > asked) ||
           !seen.insert(row.item.id).second;
  });
}

void TimelineState::settle_pending(Mark asked) {
  // A page asked for at mark 5 settles announcements up to 5 even if it lacks them.
  std::erase_if(pending_, [&](const Announced& post) { return post.mark <= asked || row(post.item); });
}

TimelineChange TimelineState::announce(const TimelineNew& post) {
  if (hidden_.contains(post.item_id) || row(post.item_id) ||
      std::ranges::find(pending_, post.item_id, &Announced::item) != pending_.end())
    return TimelineChange::none;
  taken_back_.erase(post.item_id);  // its author shares it again
  pending_.push_back({post.item_id, post.actor_handle, ++announced_});
  // A hidden reader's post waits too, so that it counts once the reader is restored, but for now
  // there is no change to show.
  return shows(post.actor_handle) ? TimelineChange::pending : TimelineChange::none;
}

TimelineChange TimelineState::update(const TimelineUpdated& post) {
  TimelineRow* const row = find(post.item_id);
  if (!row) return TimelineChange::none;
  const Engagement counts{post.likes, post.comments, post.reshares, row->counts.liked_by_me};
  return std::exchange(row->counts, counts) == counts ? TimelineChange::none : TimelineChange::rows;
}

TimelineChange TimelineState::remove(const Id& item) {
  // Done before the rows, because the next line may return. A change of rows outranks one of
  // pending posts.
  const bool was_announced = std::erase_if(pending_, [&](const Announced& post) { return post.item == item; });
  if (std::erase_if(rows_, [&](const TimelineRow& row) { return row.item.id == item; })) return TimelineChange::rows;
  return was_announced ? TimelineChange::pending : TimelineChange::none;
}

}  // namespace model
