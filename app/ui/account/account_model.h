/*
 * Holds the signed-in account for display: load starts a job that fills in name or error, with
 * isLoading true until it answers.
 */
#pragma once
#include <optional>
#include <string>

#include "app/job.h"
#include "core/interface/library.h"

namespace app {

// Who is signed in.
class AccountModel {
 public:
  explicit AccountModel(interface::CoreClient& core) : core_(core) {}

  void load();

  std::string name;
  bool isLoading = false;
  std::optional<core::CoreError> error;

 private:
  interface::CoreClient& core_;
  Job job_;
};

}  // namespace app
