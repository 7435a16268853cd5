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
  // Gives whether the file has changed. It goes with its covers when nobody is signed in, or nobody `is_shown`: the
  // service may refuse a sign-in that this computer still keeps.
  virtual core::Call<bool> writeWidgetSnapshot(std::filesystem::path folder, bool is_shown) = 0;
  virtual model::LockScreenPrivacy widgetLockScreenPrivacy() = 0;
  virtual core::Call<void> setWidgetLockScreenPrivacy(model::LockScreenPrivacy) = 0;
};

}  // namespace interface
