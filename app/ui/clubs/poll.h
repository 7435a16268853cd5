#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/clubs/schedule.h"
#include "app/ui/library/drafts.h"
#include "core/model/clubs/views.h"

namespace app {

// A key of `library.wishes`: the nominations that the reader approves.
inline WishKey<std::vector<core::Id>> clubVotesKey(const core::Id& poll) { return {"club-votes/" + poll.text()}; }

// The vote on a club's next book. It follows the other members' votes while it is open.
class ClubPollModel : public std::enable_shared_from_this<ClubPollModel> {
 public:
  ClubPollModel(ClubsModel&, core::Id club);

  const core::Id clubID;
  Prop<bool> loaded{false}, isWorking{false};
  Prop<std::optional<core::CoreError>> failed{};  // the last load
  Prop<std::shared_ptr<WorkSearch>> nominating{};
  Prop<std::string> nominationNote{}, nominationIssue{};
  Prop<std::shared_ptr<ClubScheduleModel>> schedule{};

  std::optional<model::ClubPollData> poll() const;  // with the reader's newest votes
  bool hasInput() const;
  LibraryModel& library() const { return clubs_.library; }

  void load() { refresh_.run(); }
  void toggle(const core::Id& nomination);
  void open();
  void startNominating();
  void nominate(const core::Id& work);
  void withdraw(const core::Id& nomination);
  void makePick(const model::ClubNomination&);
  void close();

 private:
  void take(core::Result<std::optional<model::ClubPollData>>);
  void change(core::Call<model::ClubPollData>);

  ClubsModel& clubs_;
  Prop<std::optional<model::ClubPollData>> said_{};
  Prop<Wishes::Moment> asked_{0};
  Wishes::Moment asking_ = 0;
  std::optional<DraftKeeper> note_keeper_;  // while a book is being nominated
  core::Feed<core::Id>::Listening changes_;
  Refresh refresh_;
};

struct ClubPollSheet {
  std::shared_ptr<ClubPollModel> model;
  View body() const;
};

}  // namespace app
