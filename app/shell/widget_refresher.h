#pragma once
#include <filesystem>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "core/interface/library.h"
#include "core/interface/widgets.h"

namespace shell {

// Has the widgets' file written 2 s after the last change, and 30 s after the first one at the latest.
class WidgetRefresher {
 public:
  WidgetRefresher(interface::WidgetSnapshotClient&, std::filesystem::path folder, const app::Surroundings&);
  void set_needs_write();
  void flush();
  void show(bool);                       // whether there is a reader whose library may be seen
  void follow(interface::CoverClient&);  // a cover may come long after its book
  // At the program's end, and waits for it: the widgets stay, and must not keep the books of who has just signed out.
  void write_last();

  view::Prop<model::LockScreenPrivacy> privacy;
  void set_privacy(model::LockScreenPrivacy);

 private:
  interface::WidgetSnapshotClient& client_;
  const std::filesystem::path folder_;
  const core::Clock& clock_;
  app::Timer timer_;
  bool is_shown_ = true;
  std::optional<core::Clock::Time> first_change_;
  core::Feed<interface::CoverReady>::Listening covers_;
  app::Job job_;
};

struct WidgetSettings {
  WidgetRefresher& widgets;
  app::View body() const;
};

}  // namespace shell
