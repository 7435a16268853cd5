#pragma once
#include <any>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

#include "app/job.h"
#include "app/ui/design/toasts.h"

namespace app {

// One thing that the reader can change at the service, and the type of its value: WishKey<bool>{"follow/" + handle}.
template <class V>
struct WishKey {
  std::string text;
};

// How a wish is made true.
class WishRequest {
 public:
  // `what` goes on from "Couldn't": "follow Ann". `send` gives a Call; it is called when the wish has its turn, and
  // `ended` with its Result. Both may run long after a page has closed, so they capture only models of the account.
  template <class Send, class Ended>
  WishRequest(std::string what, Send send, Ended ended)
      : what_(std::move(what)),
        run_([send, ended](Job& job, const Answered& answered) {
          job.run(send(), [ended, answered](const auto& answer) {
            answered(answer ? nullptr : &answer.error(), [&] { ended(answer); });
          });
        }),
        replaced_([ended] {
          ended(decltype(answerOf(std::declval<Send>()()))(std::unexpected(core::CoreError::cancelled())));
        }) {}
  template <class Send>
  WishRequest(std::string what, Send send) : WishRequest(std::move(what), std::move(send), [](const auto&) {}) {}

  WishRequest withoutRetry() && {  // its failure offers none
    offers_retry_ = false;
    return std::move(*this);
  }
  // `ended` tells of its failure, so no toast does. It also hears, as of a cancelled call, when a newer wish takes its
  // place before it was sent.
  WishRequest toldByCaller() && {
    tells_failure_ = false;
    return std::move(*this);
  }

 private:
  friend class Wishes;
  template <class T>
  static core::Result<T> answerOf(const core::Call<T>&);  // only its type is used
  using Answered = std::function<void(const core::CoreError*, const Action& tell)>;
  std::string what_;
  bool offers_retry_ = true, tells_failure_ = true;
  std::function<void(Job&, const Answered&)> run_;
  Action replaced_;
};

// What the reader wants, laid over what the service says. Models keep the service's answers as they came and read them
// through `shown`; what is removed they filter out. Of one key one request runs at a time, and the newest wish is next.
class Wishes {
 public:
  explicit Wishes(ToastCenter& toasts) : toasts_(toasts) {}

  using Moment = std::uint64_t;
  Moment now() const { return now_; }  // a model notes it when it asks the service

  // `said` was asked for at the moment `asked`. A wish that came true after that is still laid over it.
  template <class V>
  V shown(const WishKey<V>& key, std::type_identity_t<V> said, Moment asked) const {
    const std::any* const wished = find(key.text, asked);
    return wished ? std::any_cast<V>(*wished) : std::move(said);
  }
  // For what never comes back once it is removed, as a comment: however new an answer is, it doesn't stand any more.
  bool stands(const WishKey<bool>& key) const { return shown(key, true, 0); }

  // A failure drops the wish, and a toast says so.
  template <class V>
  void want(const WishKey<V>& key, std::type_identity_t<V> value, WishRequest request) {
    add(key.text, {std::move(value), std::move(request)});
  }
  // A removal: sent when its toast with `message` has gone, unless it is undone or a newer wish takes its place.
  template <class V>
  void hold(const WishKey<V>& key, std::type_identity_t<V> value, std::string message, WishRequest request) {
    addHeld(key.text, {std::move(value), std::move(request)}, std::move(message));
  }

  // The service holds `value` now, as an answer has told: another than was wished for, or by way of another change.
  template <class V>
  void settle(const WishKey<V>& key, std::type_identity_t<V> value) {
    accept(entries_[key.text], std::move(value));
  }

  // Whether a wish is held or not answered yet.
  template <class V>
  bool isOpen(const WishKey<V>& key) const {
    return find(key.text, now_);
  }
  // Ends the time to undo, so that the next wish follows the removal and does not take its place.
  template <class V>
  void sendHeld(const WishKey<V>& key) {
    release(key.text);
  }
  void sendAll(Action answered);  // also what is held
  // What the service has not taken since then: "delete your review".
  std::vector<std::string> unsent() const;

  // In place of the toast, when a wish fails for want of a profile. `again` wishes it once more, unless another has
  // taken its place; it is empty where the caller tells.
  std::function<void(Action again)> profileRequired{};

 private:
  struct Wish {
    std::any value;
    WishRequest request;
  };
  struct Entry {
    std::optional<Wish> held, next, sent;  // from the newest to the oldest
    std::any accepted;
    Moment accepted_at = 0;
    int wishes = 0;  // counts them, so that "Retry" never undoes a newer one
  };

  const std::any* find(const std::string& key, Moment asked) const;
  void add(const std::string& key, Wish);
  void addHeld(const std::string& key, Wish, std::string message);
  void release(const std::string& key);
  void send(const std::string& key);
  void answered(const std::string& key, const core::CoreError*);
  void accept(Entry&, std::any value);
  void changed();

  ToastCenter& toasts_;
  std::map<std::string, Entry> entries_;
  Prop<int> version_{0};  // read by all who read through this
  Moment now_ = 0;
  int running_ = 0;
  std::vector<Action> waiting_;  // until none runs
  std::vector<std::string> failed_;
  Job job_;
};

}  // namespace app
