#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/clubs/model.h"
#include "app/ui/library/drafts.h"
#include "core/model/clubs/forms.h"

namespace app {

// A meeting while it is planned or changed.
class ClubMeetingEditorModel : public std::enable_shared_from_this<ClubMeetingEditorModel> {
 public:
  ClubMeetingEditorModel(ClubsModel&, core::Id club, std::optional<model::ClubMeeting> edited);

  const core::Id clubID;
  const std::optional<model::ClubMeeting> editing;
  Prop<std::optional<double>> durationMinutes{60};
  Prop<std::string> timeZone{}, location{}, videoURL{}, note{};
  Prop<std::vector<core::FieldIssue>> issues{};
  Prop<bool> isSaving{false}, isSaved{false};

  // In milliseconds since 1970. The time on the clock stays as it was chosen when the zone changes.
  std::int64_t startsAt() const;
  void setStartsAt(std::int64_t);
  model::ClubMeetingForm form() const;
  bool hasInput() const;  // that closing would lose
  bool canSave() const { return issues->empty() && !isSaving && !isSaved; }

  void follow(const model::ClubMeeting& now);  // in what the reader has not changed
  void save();
  void cancelMeeting();

 private:
  template <class T>
  void write(core::Call<T>);

  ClubsModel& clubs_;
  Prop<std::pair<std::int64_t, std::string>> chosen_{};  // the moment, and the zone in which it was
  Prop<model::ClubMeetingForm> seen_{};                  // what the reader began with
  bool may_be_there_ = false;                            // a new meeting whose answer was lost
  DraftKeeper keeper_;
  Job job_;
};

struct ClubMeetingSheet {
  std::shared_ptr<ClubMeetingEditorModel> meeting;
  State<bool> confirmCancel{false};
  View body() const;
};

}  // namespace app
