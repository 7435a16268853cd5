#pragma once
#include "core/interface/library.h"

namespace fakes {

struct FakeCoreClient final : interface::CoreClient {
  core::Result<model::Me> me_result = model::Me{.subject = "reader"};

  core::Call<model::Me> me() override { return me_result; }
};

}  // namespace fakes
