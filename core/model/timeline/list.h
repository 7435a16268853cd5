#pragma once
#include <cstddef>
#include <cstdint>
#include <limits>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/model/live_event.h"
#include "core/model/timeline/rows.h"

namespace model {

enum class TimelineChange { none, pending, rows, reload };

struct TimelineMerge {
  std::vector<Id> inserted;  // in the order shown
  bool replaced = false;
  bool operator==(const TimelineMerge&) const = default;
};

// The rows of a timeline, none twice, and the posts that are announced but not fetched yet.
class TimelineState {
 public:
  // Noted when a first page is asked for, and given back with it: what was announced later goes on waiting, unless the
  // page has it.
  using Mark = std::uint64_t;
  static constexpr Mark latest = std::numeric_limits<Mark>::max();
  Mark mark() const { return announced_; }

  void replace(TimelinePage first, Mark asked = latest);
  // New rows go on top, known ones are told anew. A page that does not reach down to the rows takes their place.
  TimelineMerge merge_head(TimelinePage first, Mark asked = latest);
  void append(TimelinePage older);
  TimelineChange apply(const LiveEvent& event);
  void set_counts(const Id& item, const Engagement& counts, std::uint64_t asked);

  bool hide(const Id& item);  // for good; whether it was shown or announced
  // The posts of a muted or blocked reader are kept out of sight until the reader is restored.
  void remove_actor(const std::string& handle) { hidden_readers_.insert(handle); }
  void restore_actor(const std::string& handle) { hidden_readers_.erase(handle); }
  const std::set<std::string>& removed_actors() const { return hidden_readers_; }

  std::vector<TimelineRow> rows() const;
  std::vector<TimelineRow> rows_for_work(const Id& work) const;
  const TimelineRow* row(const Id& item) const;  // until the next change
  const Cursor& cursor() const { return cursor_; }
  std::size_t pending_count() const;
  std::vector<std::string> pending_actors(std::size_t limit) const;  // handles, the newest first

 private:
  struct Announced {
    Id item;
    std::string actor;
    Mark mark = 0;
  };

  TimelineRow* find(const Id& item);
  bool shows(const std::string& actor) const { return !hidden_readers_.contains(actor); }
  void clean(std::vector<TimelineRow>& page, Mark asked) const;
  void settle_pending(Mark asked);
  TimelineChange announce(const TimelineNew& post);
  TimelineChange update(const TimelineUpdated& post);
  TimelineChange remove(const Id& item);

  std::vector<TimelineRow> rows_;
  std::vector<Announced> pending_;  // the oldest first
  Cursor cursor_;
  std::unordered_set<Id> hidden_;
  std::unordered_map<Id, Mark> taken_back_;  // by their authors; a page asked for earlier still has them
  std::set<std::string> hidden_readers_;
  Mark announced_ = 0;
};

}  // namespace model
