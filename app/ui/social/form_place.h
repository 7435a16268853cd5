#pragma once
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "app/ui/design/tokens.h"
#include "app/ui/library/leave_question.h"

namespace app {

// Where forms of one kind are shown, in a sheet. One that was closed while its text was on its way comes back if the
// service refuses that; behind another that is open by then.
template <class Form>
class FormPlace : public Prop<std::shared_ptr<Form>> {
 public:
  using Prop<std::shared_ptr<Form>>::operator=;
  FormPlace() {
    this->react([this] { next(); });
  }

  std::function<void()> onClosed{};
  void giveBack(std::shared_ptr<Form> form) {
    if (!form || form == this->peek()) return;
    refused_.push_back(std::move(form));
    next();
  }
  void close(const Form* form) {  // if it is the one that is open
    if (form == this->peek().get()) this->set(nullptr);
  }
  // For AccountModel::save: asks about every form that holds text, one after the other.
  void leave(LeaveQuestion& question, const char* unsent, const std::function<void(bool mayLeave)>& then) {
    if (!this->peek()) return then(true);
    const auto nextOne = [=, this, &question] {
      this->set(nullptr);
      leave(question, unsent, then);
    };
    if (!this->peek()->hasChanges()) return refused_.empty() ? then(true) : nextOne();
    question.ask(unsent, [=](bool discards) { discards ? nextOne() : then(false); });
  }

 private:
  void next() {
    if (this->peek()) return;
    if (refused_.empty()) return onClosed ? onClosed() : void();
    const std::shared_ptr<Form> form = std::move(refused_.front());
    refused_.erase(refused_.begin());
    this->set(form);
  }

  std::vector<std::shared_ptr<Form>> refused_;
};

}  // namespace app
