/*
 * Reads and changes the reader's settings. core::sync decides which fields exist and of which
 * kind; this code turns its refusals into invalid_input failures. Reads look at the settings state
 * in the account's cache, and changes are checked first and then recorded there as edits.
 */
#include "core/sync/settings.h"

#include "core/features/makers.h"
#include "core/interface/library.h"

namespace features {
namespace {

using core::Call;
using core::Failure;
using core::Result;
using model::EntityState;

Failure unknown(std::string_view field, std::string_view kind) {
  return {core::ErrorCategory::invalid_input,
          std::string(field) + " is not a known " + std::string(kind) + " setting."};
}
bool get_bool(const EntityState& settings, std::string_view field) {
  if (const auto on = core::sync::get_bool(settings, field)) return *on;
  throw unknown(field, "on/off");
}
std::string get_choice(const EntityState& settings, std::string_view field) {
  if (auto value = core::sync::get_choice(settings, field)) return *std::move(value);
  throw unknown(field, "choice");
}

// Throws before recording if core::sync refuses the field or value, so a bad edit never reaches
// the cache.
void set(service::Account& account, std::string_view field, const json::Value& value) {
  auto edit = core::sync::set_setting(field, value);
  if (!edit) throw Failure(core::ErrorCategory::invalid_input, edit.error().message);
  account.cache->record({*std::move(edit)});
}

class Settings final : public interface::SettingsClient {
 public:
  explicit Settings(const Context& context) : context_(context) {}

  Result<bool> settingBool(std::string_view field) override {
    return context_.now([&](service::Account& account) { return get_bool(account.cache->settings_state(), field); });
  }
  Result<std::string> settingChoice(std::string_view field) override {
    return context_.now([&](service::Account& account) { return get_choice(account.cache->settings_state(), field); });
  }
  // The name is an owned string here, not a view as in the reads, since the edit may run after the
  // caller's has gone.
  Call<void> setSettingBool(std::string field, bool on) override {
    return context_.edit([=](service::Account& account) {
      // An empty state is enough, as a known switch has a value even then; only an unknown one
      // throws.
      get_bool({}, field);  // is it one?
      set(account, field, on);
    });
  }
  Call<void> setSettingChoice(std::string field, std::string value) override {
    return context_.edit([=](service::Account& account) {
      // Checks the field alone. Whether the value fits is left to set_setting.
      get_choice({}, field);
      set(account, field, value);
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::SettingsClient> make_settings(const Context& context) {
  return std::make_unique<Settings>(context);
}

}  // namespace features
