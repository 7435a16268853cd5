#pragma once
#include <array>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/clubs/model.h"
#include "core/model/clubs/views.h"

namespace app {

// The people of one club, and what the reader may do about them.
class ClubMembersModel : public std::enable_shared_from_this<ClubMembersModel> {
 public:
  using Row = model::ClubMemberRow;
  ClubMembersModel(ClubsModel&, core::Id club);

  ClubsModel& clubs;
  const core::Id clubID;
  Prop<std::set<std::string>> working{};  // handles

  std::vector<Row> rows(model::MemberState) const;
  Paged<Row>& members() { return lists_[0].paged; }  // the active ones; the others are read whole

  void load();
  void watch();  // the page is in sight
  void rest() { listening_ = {}; }
  void promote(const Row&);
  void demote(const Row&);
  void remove(const Row&);
  void ban(const Row&);
  void unban(const Row&);
  void decide(const Row&, bool approve);
  void transfer(const Row&);
  void open(const Row&);

 private:
  struct List {
    List(ClubMembersModel&, model::MemberState);
    Wishes::Moment asking = 0, asked = 0;
    Paged<Row> paged;
  };
  void askAll(Job&, model::MemberState, model::Page<Row> sofar, int pages, const Paged<Row>::Take&);
  template <class Send>
  void change(bool may, const Row&, Send);

  std::array<List, 4> lists_;  // by state
  core::Feed<core::Id>::Listening listening_;
  Refresh club_;
};

}  // namespace app
