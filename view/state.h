#pragma once
// What a view reads and what makes it read again.
//
//   Prop<T>         member of a model. Views that read it are evaluated again after it changed.
//   State<T>        member of a view struct; its value belongs to the view's place in the tree.
//   Binding<T>      a value that a control may read and write.
//   Environment<T>  a value handed down to all views below.
//
// All of this runs on the main thread. However many writes there were, readers are evaluated once, in the next turn
// of the loop.

#include <functional>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>

namespace view {

class View;

namespace detail {

// Something that can be read. Notes who reads it while a body is evaluated.
class Source {
 public:
  Source() = default;
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;
  ~Source();
  void read() const;
  void changed();

 private:
  friend class Reader;
  mutable struct ReadLink* first_ = nullptr;
  mutable unsigned long long noted_in_ = 0;  // the last evaluation that read this
};

// Notes what is read between begin and end, and is told when any of it has changed.
class Reader {
 public:
  Reader() = default;
  Reader(const Reader&) = delete;
  virtual ~Reader() { forget(first_); }
  virtual void changed() = 0;  // at most once until the next evaluation
  void begin();
  void end();

 private:
  friend class Source;
  static void forget(struct ReadLink*& from);  // this one and all that follow
  struct ReadLink* first_ = nullptr;           // in the order read
  struct ReadLink** next_ = nullptr;           // while reading: where the next one stands
  Reader* outer_ = nullptr;
  unsigned long long evaluation_ = 0;
  bool told_ = false;
};

template <class T>
inline constexpr bool is_model = false;
template <class T>
inline constexpr bool is_model<std::shared_ptr<T>> = true;
template <class T>
inline constexpr bool is_model<T*> = true;

// The same pointer may hold a changed object, and what cannot be compared may have changed.
template <class T>
bool same(const T& a, const T& b) {
  if constexpr (is_model<T>)
    return false;
  else if constexpr (requires { bool(a == b); })
    return a == b;
  else
    return false;
}

template <class T>
auto reach(const T& value) {
  if constexpr (is_model<T>)
    return value;
  else if constexpr (requires { value.has_value(); })
    return &*value;
  else
    return &value;
}

// Any value, to be compared with the one of the last evaluation. Pointers are compared as such.
class Value {
 public:
  Value() = default;
  template <class T>
  static Value of(T value) {
    Value v;
    v.held_ = std::make_shared<const T>(std::move(value));
    v.same_ = [](const void* a, const void* b) {
      if constexpr (requires(const T& t) { bool(t == t); })
        return *static_cast<const T*>(a) == *static_cast<const T*>(b);
      else
        return false;
    };
    return v;
  }
  const void* get() const { return held_.get(); }
  bool operator==(const Value& o) const {
    return held_ == o.held_ || (held_ && o.held_ && same_ == o.same_ && same_(held_.get(), o.held_.get()));
  }

 private:
  std::shared_ptr<const void> held_;
  bool (*same_)(const void*, const void*) = nullptr;
};

// The value that belongs to a State member in the view that is evaluated, or whose handler runs, right now.
std::shared_ptr<void> state(const void* member, std::shared_ptr<void> (*make)(const void* member));
const void* environment(const void* key);

}  // namespace detail

template <class T>
struct Binding {
  std::function<T()> get;
  std::function<void(T)> set;

  bool bound() const { return bool(get); }
  static Binding constant(T value) {
    return {[value] { return value; }, [](T) {}};
  }
  // One member of a bound record.
  template <class M, class R>
  Binding<M> member(M R::* m) const {
    return {[*this, m] { return get().*m; },
            [*this, m](M value) {
              T whole = get();
              whole.*m = std::move(value);
              set(std::move(whole));
            }};
  }
};

template <class T>
class Prop {
 public:
  Prop() = default;
  Prop(T initial) : value_(std::move(initial)) {}
  // `reaction` runs after each change has been stored.
  Prop(T initial, std::function<void()> reaction) : value_(std::move(initial)), reaction_(std::move(reaction)) {}

  const T& get() const {
    source_.read();
    return value_;
  }
  operator const T&() const { return get(); }
  const T& operator*() const { return get(); }
  // Of a pointer or an optional: the member of what it holds.
  decltype(auto) operator->() const { return detail::reach(get()); }
  explicit operator bool() const
    requires(!std::is_same_v<T, bool> && requires(const T& t) { bool(t); })
  {
    return bool(get());
  }
  const T& peek() const { return value_; }  // without becoming a reader

  template <class U>
    requires(!std::is_same_v<U, Prop>)
  friend bool operator==(const Prop& a, const U& b) {
    return a.get() == b;
  }

  // An equal value does nothing. A member that holds a model always notifies.
  void set(T value) {
    if (detail::same(value_, value)) return;
    value_ = std::move(value);
    notify();
  }
  Prop& operator=(T value) {
    set(std::move(value));
    return *this;
  }
  // Changes the value in place and always notifies.
  template <class F>
  void edit(const F& change) {
    change(value_);
    notify();
  }
  void react(std::function<void()> reaction) { reaction_ = std::move(reaction); }

  // Dies with the model that holds this.
  Binding<T> bind() {
    return {[this] { return get(); }, [this](T value) { set(std::move(value)); }};
  }

 private:
  void notify() {
    source_.changed();
    if (reaction_) reaction_();
  }
  T value_{};
  detail::Source source_;
  std::function<void()> reaction_;
};

// For what keeps up with models and is no view: `hear` is called once when anything has changed that was read last.
class Follower : detail::Reader {
 public:
  explicit Follower(std::function<void()> hear) : hear_(std::move(hear)) {}
  template <class F>
  auto read(const F& f) {
    begin();
    auto value = f();
    end();
    return value;
  }

 private:
  void changed() override { hear_(); }
  std::function<void()> hear_;
};

// Use it in `body()`, in the closures that body puts into views, and in their handlers. Anything that may run later
// (an answer that a model waits for) captures `bind()`, never `this`. Declare it with braces: State<int> count{};
template <class T>
class State {
 public:
  State() = default;
  State(T initial) : initial_(std::move(initial)) {}

  const T& get() const { return prop()->get(); }
  operator const T&() const { return get(); }
  const T& operator*() const { return get(); }
  // Of a pointer or an optional: the member of what it holds.
  decltype(auto) operator->() const { return detail::reach(get()); }
  explicit operator bool() const
    requires(!std::is_same_v<T, bool> && requires(const T& t) { bool(t); })
  {
    return bool(get());
  }
  void set(T value) const { prop()->set(std::move(value)); }
  const State& operator=(T value) const {
    set(std::move(value));
    return *this;
  }
  template <class F>
  void edit(const F& change) const {
    prop()->edit(change);
  }
  // Stays valid when the view goes.
  Binding<T> bind() const {
    return {[p = prop()] { return p->get(); }, [p = prop()](T value) { p->set(std::move(value)); }};
  }
  bool operator==(const State&) const { return true; }  // for the struct's own comparison
  template <class U>
    requires(!std::is_same_v<U, State>)
  friend bool operator==(const State& a, const U& b) {
    return a.get() == b;
  }

 private:
  std::shared_ptr<Prop<T>> prop() const {
    return std::static_pointer_cast<Prop<T>>(detail::state(this, [](const void* member) -> std::shared_ptr<void> {
      return std::make_shared<Prop<T>>(static_cast<const State*>(member)->initial_);
    }));
  }
  T initial_{};
};

// Declared once, as a constant:   inline const Environment<ToastCenter*> qvlToasts{nullptr};
// read in a body:                 if (ToastCenter* toasts = qvlToasts) ...
// and handed down:                page.environment(qvlToasts, &center)
template <class T>
class Environment {
 public:
  explicit Environment(T otherwise) : otherwise_(std::move(otherwise)) {}
  Environment(const Environment&) = delete;
  const T& get() const {
    const void* found = detail::environment(this);
    return found ? *static_cast<const T*>(found) : otherwise_;
  }
  operator const T&() const { return get(); }
  const T& operator*() const { return get(); }

 private:
  T otherwise_;
};

// What the layer itself hands down.
extern const Environment<bool> wideLayout;                // the page is at least 900 wide
extern const Environment<bool> reducedMotion;             // nothing travels
extern const Environment<double> textScale;               // the reader's text size, 1 as delivered
extern const Environment<bool> enabled;                   // false below `.disabled()`
extern const Environment<std::function<void()>> dismiss;  // closes the sheet or popover the view is in

}  // namespace view
