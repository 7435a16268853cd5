#pragma once
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/ui/library/work_search.h"
#include "app/ui/onboarding/onboarding.h"
#include "app/ui/social/people_model.h"
#include "core/interface/calibre.h"
#include "core/model/reading/year.h"
#include "core/model/social/forms.h"

namespace app {

// One way through the first steps: what the reader enters on each, and the work behind its button. While a step works,
// nothing leads away from it. It lasts as long as the account, so a follow arrives though the sheet has closed.
class OnboardingModel {
 public:
  using Step = model::OnboardingStep;

  // `finished` is called once, unless there is nothing to show.
  OnboardingModel(LibraryModel&, model::OnboardingPlatform, bool hasPasskey, NotificationPermission&, Action finished);

  const int year;
  Prop<model::OnboardingScreen> screen{};
  Prop<bool> busy{false};

  Step step() const { return screen->step; }
  std::string banner() const;  // what has failed, unless it belongs to a field; empty: nothing
  bool canContinue() const;
  void primary();
  void secondary();
  void back();
  void skipAll();

  // --- Profile and privacy
  Prop<std::string> handle{}, displayName{};  // a change takes the field's message away
  Prop<model::AccountVisibility> visibility{model::AccountVisibility::private_};
  bool hasProfile() const { return profile_.get().has_value(); }
  std::string issue(const std::string& field) const;  // empty: none

  // --- Passkey
  bool inBrowser() const { return busy && step() == Step::passkey; }
  void openAgain();
  void cancelPasskey();

  // --- calibre
  Prop<std::vector<std::string>> calibreLibraries;  // their folders
  Prop<std::string> calibrePath{};                  // a change reads that library
  Prop<std::optional<interface::CalibreLibraryInfo>> calibreInfo{};
  Prop<bool> calibreLoading{false}, calibreRatings{true};
  Prop<model::CalibreReadColumns> calibreReadColumns{};

  // --- Goal
  Prop<int> goal{model::default_goal};
  void changeGoal(int by);

  // --- Books
  WorkSearch books;
  const std::vector<model::CatalogHit>& picked() const { return step() == Step::loved ? *loved_ : *reading_now_; }
  bool isPicked(const model::CatalogHit&) const;
  void toggle(const model::CatalogHit&);

  // --- Friends
  const std::unique_ptr<PeopleModel> people;  // null without a social client
  void toggleFollow(const model::PersonResult&);

 private:
  void show();
  bool mayLeave();  // and takes the messages away
  void advance(model::StepOutcome);
  void fail(const core::CoreError&);
  template <class T, class Then>
  void work(core::Call<T>, Then);
  void saveProfile(model::ProfileInput);
  void followGoal(const core::Result<model::ReadingYear>&);
  void shelve(model::Shelf);
  void readCalibre(Action then = {});
  void importCalibre();
  void chooseCalibreFolder();

  LibraryModel& library_;
  const interface::Clients& clients_;
  NotificationPermission& notifications_;
  const Action finished_;
  Prop<std::optional<model::MyProfile>> profile_;  // as the service has it
  model::ProfileInput offered_;                    // to who has none
  model::OnboardingFlow flow_;
  Prop<std::string> banner_{};
  Prop<std::map<std::string, std::string>> issues_{};
  std::optional<int> seen_goal_;
  Prop<std::vector<model::CatalogHit>> reading_now_{}, loved_{};
  std::map<model::Shelf, std::map<core::Id, std::optional<model::Shelf>>> shelved_;  // here, with where each work stood
  std::set<std::string> follows_under_way_;
  Timer beat_;
  Job working_, reading_, asking_, following_;
};

}  // namespace app
