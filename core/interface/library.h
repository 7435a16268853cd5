#pragma once
#include "core/base/call.h"
#include "core/model/account.h"

namespace interface {

class CoreClient {
 public:
  virtual ~CoreClient() = default;
  virtual core::Call<model::Me> me() = 0;
};

}  // namespace interface
