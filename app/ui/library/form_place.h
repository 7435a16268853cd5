#pragma once
#include <functional>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "app/ui/design/tokens.h"
#include "app/ui/library/leave_question.h"

namespace app {

// Where forms of one kind are shown, in a sheet. One that was closed while its
// text was on its way comes back if the service refuses that; behind another
// that is open by then. Before a sign-out or quit the reader is asked about
// each that has changes.
template <class Form>
class FormPlace : public Prop<std::shared_ptr<Form>> {
 public:
  using Prop<std::shared_ptr<Form>>::operator=;
  FormPlace(LibraryModel& library, std::function<std::string(const Form&)> question) {
    this->react([this] { next(); });
    library.get<LeaveQuestion>().addText([this, question]() -> std::optional<Unsaved> {
      while (this->peek() && !this->peek()->hasChanges() && !refused_.empty()) this->set(nullptr);
      const std::shared_ptr<Form>& form = this->get();
      if (!form || !form->hasChanges()) return {};
      return Unsaved{question(*form), [this, asked = std::weak_ptr(form)] { close(asked.lock().get()); }};
    });
  }
  FormPlace(LibraryModel& library, const char* question)
      : FormPlace(library, [question](const Form&) { return std::string(question); }) {}

  std::function<void()> onClosed{};
  void giveBack(std::shared_ptr<Form> form) {
    if (!form || form == this->peek()) return;
    refused_.push_back(std::move(form));
    next();
  }
  void close(const Form* form) {  // if it is the one that is open
    if (form == this->peek().get()) this->set(nullptr);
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
