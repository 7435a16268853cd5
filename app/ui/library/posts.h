#pragma once
#include <chrono>
#include <memory>
#include <utility>
#include <vector>

#include "app/ui/library/model.h"

namespace app {

// What a form sends arrives though its sheet closes, and a sign-out waits for it.
class Posts final : public AccountModel {
 public:
  static constexpr std::chrono::seconds patience{2};  // before who leaves is asked whether to wait for an answer
  explicit Posts(LibraryModel&);

  // `end` gets the form, which lives until then, and the call's Result. It is null if there was none.
  template <class Form, class T, class F>
  void run(std::weak_ptr<Form> form, core::Call<T> call, F end) {
    const void* const key = hold(form.lock());
    job_.run(std::move(call), [this, form, end, key](const core::Result<T>& answer) {
      end(form.lock().get(), answer);
      drop(key);
    });
  }
  // A change without a form.
  template <class T, class F>
  void run(core::Call<T> call, F end) {
    run(std::weak_ptr<void>(), std::move(call), [end](void*, const core::Result<T>& answer) { end(answer); });
  }
  // For what is sent in another way: keeps the form until it is dropped.
  const void* hold(std::shared_ptr<void> form);
  void drop(const void* form);

  bool isWaiting() const;  // with a form for its answer
  void send(const Action& sent) override { forms_.peek().empty() ? sent() : void(sent_ = sent); }

 private:
  Prop<std::vector<std::shared_ptr<void>>> forms_{};  // whose text is on its way; null for a change without one
  Prop<bool> is_late_{false};                         // an answer, and somebody wants to leave
  Timer patience_;
  Action sent_;
  Job job_;
};

}  // namespace app
