#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/clubs/model.h"
#include "app/ui/library/work_search.h"
#include "core/base/time.h"
#include "core/model/clubs/forms.h"

namespace app {

// A club's next book and its sections, while an organiser lays them out, or those of a book that it has.
class ClubScheduleModel : public std::enable_shared_from_this<ClubScheduleModel> {
 public:
  struct FromPoll {  // saving closes this poll
    core::Id poll, nomination;
  };
  struct Work {
    core::Id id;
    std::string title;
    std::optional<std::string> author;
    bool operator==(const Work&) const = default;
  };
  ClubScheduleModel(ClubsModel&, core::Id club, std::optional<FromPoll> = {});
  ClubScheduleModel(ClubsModel&, core::Id club, const model::ClubPick&);

  const core::Id clubID;
  const std::optional<FromPoll> fromPoll;
  const std::optional<core::Id> pickID;  // whose schedule changes
  WorkSearch search;
  Prop<std::optional<Work>> work{};
  // A change of these four divides the book anew; a section keeps the label that the reader has typed.
  Prop<core::Day> startsOn, finishBy;
  Prop<model::SectionMode> mode{model::SectionMode::chapters};
  Prop<std::uint32_t> sectionCount{4};
  std::uint32_t fewestSections = 1;
  Prop<std::vector<model::ClubSectionInput>> sections{};  // each change is checked
  Prop<bool> startNow{false}, isSaving{false}, isSaved{false};
  Prop<std::vector<core::FieldIssue>> issues{};

  model::ClubScheduleForm form() const;
  bool hasInput() const { return *work && !isSaved && !isSaving && !(pickID && form() == *seen_); }
  bool canSave() const { return hasInput() && issues->empty(); }
  void follow(const model::ClubPick& now);  // in what the reader has not changed
  void choose(const core::Id& work, std::string title, const std::vector<std::string>& authors);
  void regenerate();  // also the labels
  void save();

 private:
  void watch();
  void readAnew();
  void proposeDays();
  void divide();

  ClubsModel& clubs_;
  const core::Id attempt_ = core::Id::random();
  core::Day proposed_start_, proposed_finish_, taken_until_;  // the last by the club's other books
  Prop<model::ClubScheduleForm> seen_{};                      // of `pickID`
  std::vector<model::ClubSectionInput> even_;                 // as they were divided
  std::map<std::size_t, std::string> typed_;                  // labels, also of sections that are left out now
  Job job_;
};

struct ClubScheduleSheet {
  std::shared_ptr<ClubScheduleModel> schedule;
  View body() const;
};

}  // namespace app
