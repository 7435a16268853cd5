#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "app/ui/clubs/list_model.h"

namespace app {

// A club's page. It asks for nothing until it is watched; what the reader changes arrives though it closes.
class ClubPageModel {
 public:
  enum class JoinAction : std::uint8_t { join, request, accept };
  enum class Switch : std::uint8_t { notify, shareProgress, showMembership };

  ClubPageModel(LibraryModel&, core::Id club);

  ClubListModel& list;
  ClubsModel& clubs;
  const core::Id clubID;
  Prop<std::optional<model::ClubPageData>> page{};   // as it came; stays when a later load fails, unless it is refused
  Prop<std::optional<core::CoreError>> loadError{};  // why there is none

  std::string title() const;
  std::optional<JoinAction> joinAction() const;
  bool isJoining() const { return list.answering->contains(clubID); }
  void load(bool sync);  // `sync`: then tells the club how far the reader has come
  void watch();          // the page is in sight: it is read, and again whenever the club changes
  void rest() { listening_ = {}; }

  // With the reader's wishes laid over them.
  bool isOn(Switch) const;
  std::optional<model::ClubMeetingView> nextMeeting() const;
  bool isMeetingOver() const;  // that was the next one

  void set(Switch, bool on);
  void rsvp(model::Rsvp);
  void markRead(const model::ClubSection&);
  void reveal(const core::Id& thread);
  void restore();
  void exportCalendar(const core::Id& meeting);

 private:
  void take(core::Result<model::ClubPageData>);

  bool syncs_ = false;  // after the next answer
  std::optional<core::CoreError> told_;
  Wishes::Moment asking_ = 0;
  Prop<Wishes::Moment> asked_{0};  // `page`
  core::Feed<core::Id>::Listening listening_;
  Refresh page_;
  Job job_;
};

}  // namespace app
