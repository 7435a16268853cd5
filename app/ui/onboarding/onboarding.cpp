#include "app/ui/onboarding/onboarding.h"

#include "app/ui/library/posts.h"
#include "app/ui/onboarding/model.h"
#include "core/interface/account.h"

namespace app {

namespace {

// This desktop shows notifications without asking.
struct SystemNotificationPermission final : NotificationPermission {
  bool canAsk() const override { return false; }
  core::Call<bool> request() override { return core::Result<bool>(true); }
} systemPermission;

}  // namespace

Onboarding::Onboarding(LibraryModel& library) : notifications(&systemPermission), library_(library) {
  if (library.clients.social) library.get<SocialModel>();  // made first, so that it outlasts the steps
  isShown.react([this] { library_.imports.isOffered = isShown.peek(); });
}

Onboarding::~Onboarding() = default;

bool Onboarding::isDue() const {
  const auto& user = library_.account.user.get();
  if (!library_.clients.account || !user || !model::should_onboard(user->onboarding_version)) return false;
  return !library_.clients.social || library_.get<SocialModel>().profileState != SocialModel::ProfileState::unknown;
}

void Onboarding::check(model::OnboardingPlatform platform) {
  if (!library_.account.isReady() || !isDue() || std::exchange(has_begun_, true)) return;
  job_.run(library_.clients.account->hasPasskey(), [this, platform](const core::Result<bool>& hasPasskey) {
    if (!library_.account.isReady()) return void(has_begun_ = false);
    // Without a browser none can be added.
    steps = std::make_unique<OnboardingModel>(library_, platform, hasPasskey.value_or(false) || !library_.hooks.web,
                                              *notifications, [this] { end(); });
    steps->screen.peek().finished ? end() : isShown.set(true);
  });
}

// The reader does not wait for the service. If it never hears of the end, the steps come again at the next start.
void Onboarding::end() {
  if (isShown.peek()) {
    isShown = false;
    library_.reload(LibraryModel::models);
  }
  library_.get<Posts>().run(library_.clients.account->finishOnboarding(model::onboarding_version),
                            [](const core::Result<void>&) {});
}

}  // namespace app
