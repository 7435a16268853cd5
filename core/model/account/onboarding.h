#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The first steps after a sign-in: which there are, what they say, and where back and forward lead.
namespace model {

// The service keeps the one that a reader has been through. It rises with each new step.
inline constexpr std::uint32_t onboarding_version = 3;
inline bool should_onboard(std::uint32_t seen_version) { return seen_version < onboarding_version; }

inline constexpr int default_goal = 12, max_goal = 365;  // books a year

enum class OnboardingPlatform : std::uint8_t { desktop, phone };
enum class OnboardingStep : std::uint8_t {
  profile,
  passkey,
  privacy,
  calibre,
  goal,
  goal_set,
  reading_now,
  loved,
  friends,
  notifications,
  done
};
enum class StepOutcome : std::uint8_t { done, skipped };

struct OnboardingContext {
  OnboardingPlatform platform{};
  bool has_profile = false, can_ask_notifications = false;
  int year = 0;  // of the goal
  bool has_passkey = false;
  std::uint32_t seen_version = 0;  // 0: none
  bool calibre_found = false;
};

struct OnboardingScreen {
  OnboardingStep step{};
  std::string title, subtitle, primary;
  std::optional<std::string> secondary;
  std::optional<std::uint32_t> position;  // from 1; `goal_set` and `done` are not counted
  std::uint32_t count = 0;
  bool can_go_back = false, finished = false;
  bool operator==(const OnboardingScreen&) const = default;
};

class OnboardingFlow {
 public:
  explicit OnboardingFlow(const OnboardingContext&);  // finished at once when nothing is new to this reader

  OnboardingScreen screen() const;
  void advance(StepOutcome);  // a skipped step takes those with it that need it
  void back();
  void skip_all() { finished_ = true; }

 private:
  std::optional<std::size_t> previous() const;

  std::vector<OnboardingStep> steps_;  // the last is `done`
  std::size_t index_ = 0;
  int year_;
  bool has_profile_, finished_ = false;
};

std::string handle_candidate(std::string_view name);  // "Café Reader-2" -> "caf_reader_2"; may be too short for one
std::string suggest_handle(std::string_view display_name, std::string_view email);  // one that may be claimed

}  // namespace model
