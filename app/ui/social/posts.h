#pragma once
#include <memory>
#include <utility>

#include "app/ui/library/model.h"

namespace app {

// What a form sends arrives though its sheet closes, and a sign-out waits for it.
class Posts final : public AccountModel {
 public:
  explicit Posts(LibraryModel&) {}

  // `end` gets the form, or null when that has gone, and the call's Result.
  template <class Form, class T, class F>
  void run(std::weak_ptr<Form> form, core::Call<T> call, F end) {
    ++running_;
    job_.run(std::move(call), [this, form, end](const core::Result<T>& answer) {
      end(form.lock().get(), answer);
      if (--running_ == 0 && sent_) std::exchange(sent_, {})();
    });
  }
  void send(const Action& sent) override { running_ ? void(sent_ = sent) : sent(); }

 private:
  int running_ = 0;
  Action sent_;
  Job job_;
};

}  // namespace app
