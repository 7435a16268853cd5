#pragma once
#include <filesystem>
#include <string>

#include "core/base/call.h"
#include "core/model/widget.h"

namespace interface {

// The file from which desktop widgets take what they show.
class WidgetSnapshotClient {
 public:
  virtual ~WidgetSnapshotClient() = default;
  virtual core::Call<bool> writeWidgetSnapshot(std::filesystem::path folder) = 0;  // whether it has changed
  virtual model::LockScreenPrivacy widgetLockScreenPrivacy() = 0;
  virtual core::Call<void> setWidgetLockScreenPrivacy(model::LockScreenPrivacy) = 0;
};

}  // namespace interface
