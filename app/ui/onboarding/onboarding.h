#pragma once
#include <memory>

#include "app/ui/library/model.h"
#include "core/model/account/onboarding.h"

namespace app {

class OnboardingModel;

class NotificationPermission {
 public:
  virtual ~NotificationPermission() = default;
  virtual bool canAsk() const = 0;  // the system would still put its question
  virtual core::Call<bool> request() = 0;
};

// Leads a reader through the first steps, at most once for each sign-in, and tells the service that they are through.
class Onboarding final : public AccountModel {
 public:
  explicit Onboarding(LibraryModel&);
  ~Onboarding() override;

  Prop<bool> isShown{false};
  std::unique_ptr<OnboardingModel> steps;  // once they have begun
  NotificationPermission* notifications;   // this computer's

  // Never before the profile is known to be there or missing: the first step would overwrite it.
  bool isDue() const;
  void check(model::OnboardingPlatform);  // begins if it is due

 private:
  void end();

  LibraryModel& library_;
  bool has_begun_ = false;
  Job job_;
};

// view.cpp: the sheet with the steps, over a window's content.
struct OnboardingPresenter {
  LibraryModel& library;
  View content;
  View body() const;
};

}  // namespace app
