/*
 * Holds settings in two maps whose keys decide which fields exist: reading and writing both refuse
 * a name that is not there. A test that needs another field has to add it to the map first.
 */
#pragma once
#include "core/interface/library.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeSettingsClient final : public interface::SettingsClient {
 public:
  explicit FakeSettingsClient(FakeLibrary& library) : library_(library) {}

  // The transparent comparison lets find take a string_view without building a string first.
  std::map<std::string, bool, std::less<>> switches = {{"auto_mark_read_on_finish", false},
                                                       {"lore_always_show_spoilers", false}};
  std::map<std::string, std::string, std::less<>> choices = {
      {"theme", "system"}, {"dark_palette", "standard"}, {"preferred_language", "auto"}};

  core::Result<bool> settingBool(std::string_view field) override;
  core::Result<std::string> settingChoice(std::string_view field) override;
  core::Call<void> setSettingBool(std::string field, bool on) override;
  core::Call<void> setSettingChoice(std::string field, std::string value) override;

 private:
  template <class T>
  static T& known(std::map<std::string, T, std::less<>>& settings, std::string_view field, const char* kind) {
    // Using find instead of operator[] keeps a mistyped name from becoming a new setting.
    const auto found = settings.find(field);
    if (found != settings.end()) return found->second;
    throw core::Failure(core::ErrorCategory::invalid_input,
                        std::string(field) + " is not a known " + kind + " setting.");
  }

  FakeLibrary& library_;
};

}  // namespace fakes
