#pragma once
#include <cstdlib>
#include <future>
#include <string>

#include "core/features/features.h"
#include "core/interface/account.h"
#include "core/interface/library.h"
#include "local/file_store.h"

namespace console {

inline std::string setting(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

inline void ignore(model::Progress) {}

// There is no main thread to keep free, so answers are taken where they arrive.
struct Loop final : core::Loop {
  void post(std::function<void()> step) override { step(); }
};

// One of a reader's computers: its data folder, and the service that QVL_API_BASE and QVL_OIDC_ISSUER name.
struct Computer {
  explicit Computer(const std::string& folder)
      : store(folder), core({setting("QVL_API_BASE"), setting("QVL_OIDC_ISSUER"), folder, false}, clock, store) {}
  ~Computer() { core.finish(); }

  template <class T>
  T result(core::Call<T> call) {
    const auto answer = std::make_shared<std::promise<core::Result<T>>>();
    std::move(call).start(std::make_shared<core::Caller>(loop),
                          [=](core::Result<T> result) { answer->set_value(std::move(result)); });
    core::Result<T> result = answer->get_future().get();
    if (!result) throw core::Failure(result.error());
    return *std::move(result);
  }
  std::shared_ptr<service::Account> reader() { return core.session.account({}); }

  Loop loop;
  core::SystemClock clock;
  local::FileStore store;
  service::Core core;
  features::Features features{core};
  interface::AccountClient& account = *features.clients().account;
  interface::CoreClient& library = *features.clients().core;
};

}  // namespace console
