#pragma once
#include <algorithm>
#include <map>

#include "core/model/clubs/rules.h"
#include "core/model/live_event.h"
#include "core/model/social/inbox.h"
#include "local/social/asked.h"

// A club is stored as one record; only its posts have a table. Each `record` in it is what is answered, without what
// depends on who asks and when. Readers are kept by their ids, since handles change.
namespace local::clubs {

using core::Id;
using model::ClubChange;
using model::MemberState;
using model::Role;
using social::Asked;
using social::Community;
using social::invalid;
using social::passed;

inline constexpr std::uint64_t hour_ms = 3'600'000, day_ms = 24 * hour_ms;

struct Member {
  Id reader;
  model::MyClubMembership record;
  std::string created_at;
  std::optional<Id> invited_by;
};
struct Link {
  model::ClubInviteLink record;
  Id by;
  std::string token_digest;
};
struct Pick {
  model::ClubPick record;
  Id by;
  std::map<Id, model::ClubProgress> progress;
};
struct Poll {
  model::ClubPoll record;
  Id by;
  std::map<Id, Id> nominators;          // by nomination
  std::map<Id, std::vector<Id>> votes;  // by reader
};
struct Meeting {
  model::ClubMeeting record;
  Id by;
  std::string created_at;
  std::map<Id, model::Rsvp> answers;
};
struct Logged {
  model::ClubModerationEntry record;
  Id by;
  std::optional<Id> member;
};

struct Kept {  // all lists have the oldest first
  model::Club record;
  std::uint64_t edits = 0;
  std::vector<Member> members, removed;
  std::vector<Link> links;
  std::vector<Pick> picks;
  std::vector<model::ClubThread> threads;
  std::vector<Poll> polls;
  std::vector<Meeting> meetings;
  std::vector<Logged> log;
};

using Right = bool model::ClubPermissions::*;
using May = model::ClubPermissions;

// As the viewer of `community` meets it. Nothing is stored before `save`.
struct Club : Kept {
  const Community& community;

  const Id& id() const { return record.id; }
  model::Club card() const;
  model::ClubRef ref() const { return {id(), record.name, record.emoji}; }
  bool may(Right right) const;
  void need(Right right) const;  // refuses; as "not found" whom the club is hidden from

  Member* member(const Id& reader);  // in any state
  const Member* member(const Id& reader) const;
  bool is_active(const Id& reader) const;
  std::uint32_t count(MemberState state) const;
  void drop(const Id& reader);  // with what they have shared, voted and answered

  const Pick* current_pick() const;
  const Meeting* next_meeting() const;

  void save(ClubChange what, std::optional<Id> thread = {}, const Id& also_tell = {}) const;
  // `deed` follows the viewer's name. Members who have switched notifications off get none.
  void notify(const Id& reader, const std::string& deed, model::Notification notification) const;
  void announce(const Id& item, const char* kind) const;  // for the timelines of the members
};

void prepare(core::Database& database);
std::vector<Club> all_clubs(const Community& community);  // the newest first, whoever may see them
void purge(const Community& community, const Id& club);

// The club that has this id, or whose thread, poll or meeting has it.
Club open(const Community& community, const Id& id, Right right);
Club open(const Asked& asked, Right right);  // by the path's {id}; one that is being deleted takes no more changes

model::ProfileSummary person(const Community& community, const Id& reader);
model::ClubPickSummary summary_of(const model::ClubPick& pick);
Refused forbidden(std::string why);
Refused conflict(std::string_view type, std::string why);

inline const Id& id_of(const auto& part) {
  if constexpr (requires { part.record; })
    return part.record.id;
  else
    return part.id;
}
auto find(auto& parts, const Id& id) {
  return std::ranges::find(parts, id, [](const auto& part) { return id_of(part); });
}
auto& part(auto& parts, const Id& id) {
  const auto found = find(parts, id);
  if (found == parts.end()) throw not_found("the club has no such thing");
  return *found;
}

// The page of `all` that is asked for. A cursor counts from the end, so what comes in front shifts nothing.
template <class T>
model::Page<T> page_of(const Asked& asked, const std::vector<T>& all) {
  struct Row {
    std::size_t number;
    const T* item;
  };
  std::vector<Row> rows;
  for (const T& item : all) rows.push_back({all.size() - rows.size(), &item});
  return asked.page(rows, [](const Row& row) { return *row.item; });
}

}  // namespace local::clubs
