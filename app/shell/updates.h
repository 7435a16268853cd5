#pragma once
#include "app/ui/design/tokens.h"

namespace shell {

// Finds and installs new versions of the program. It answers on the main thread.
class Updater {
 public:
  virtual ~Updater() = default;
  virtual void check(bool quietly) = 0;  // else the reader has asked, and sees how it goes
  virtual bool checksAutomatically() const = 0;
  virtual void setChecksAutomatically(bool) = 0;

  std::function<void(bool)> onCanCheck{};
  std::function<void(std::string version)> onFound{};  // empty: there is none
};

// What the windows show of it. Without an updater nothing can be checked: a distribution's package is updated by it.
class Updates {
 public:
  explicit Updates(Updater* updater = nullptr) : updater_(updater) {
    if (!updater) return;
    updater->onCanCheck = [this](bool can) { canCheck = can; };
    updater->onFound = [this](std::string found) { version = std::move(found); };
    checksAutomatically = updater->checksAutomatically();
    if (checksAutomatically.peek()) updater->check(true);
  }

  app::Prop<bool> canCheck{false}, checksAutomatically{false};
  app::Prop<std::string> version{};  // that could be installed; empty: none known

  void check() {
    if (updater_) updater_->check(false);
  }
  void setChecksAutomatically(bool on) {
    if (updater_) updater_->setChecksAutomatically(on);
    checksAutomatically = on;
  }
  bool isThere() const { return updater_; }

 private:
  Updater* updater_;
};

struct UpdateNotice {  // nothing while no version is known
  Updates& updates;
  app::View body() const;
};

struct UpdateSettings {
  Updates& updates;
  std::string version;  // this one
  app::View body() const;
};

}  // namespace shell
