#pragma once
// The retained tree of one window, sheet or popover. Inside the layer and for backends.

#include "view/canvas.h"
#include "view/node.h"

namespace view {

class Input;      // input.h
class Animator;   // animation.h
class Presenter;  // present.h

// Of the attributes of one type; null: there are fewer.
template <class T>
const T* nth(const Element& e, size_t i) {
  const T* found = nullptr;
  e.node->each<T>([&](const T& a) {
    if (i-- == 0) found = &a;
  });
  return found;
}

class Tree {
 public:
  // `host` is the element that shows this tree as a sheet, popover or menu: environment and State reach through it.
  Tree(View root, Surface&, Element* host = nullptr);
  ~Tree();
  Tree(const Tree&) = delete;

  Surface& surface;
  Element& root() { return *root_; }
  Input& input() { return *input_; }  // events go in here
  Animator& animator() { return *animator_; }
  Presenter& presenter() { return *presenter_; }
  Size size() const { return size_; }

  void show(View root);  // another description of the whole
  void resize(Size);
  template <class T>
  void environment(const Environment<T>& key, std::type_identity_t<T> value) {
    setEnvironment(&key, detail::Value::of(std::move(value)));
  }

  // Evaluates what has changed, outermost first, runs hooks, lays out, and tells the surface what to repaint.
  void turn();
  bool resting() const;  // no turn is waiting
  void frame();          // one step of what moves

  // --- For the layer's own files

  // Runs a handler of this element. Every closure that came with a description is called through this, or State would
  // not know its place.
  template <class F, class... A>
  static auto run(const Element& element, const F& f, const A&... arguments) {
    Scope scope(element);
    return f(arguments...);
  }
  static Element* running();                             // whose body or handler runs right now
  void setChildren(Element&, const std::vector<View>&);  // layout: geometry, lazy lists. Wrap calls in Later
  // Items of a menu: part of the tree for State, environment and observation, but not laid out or painted.
  std::unique_ptr<Element> mountLoose(Element& host, const View&);
  void leave(std::unique_ptr<Element>);  // ends an element's life; hand loose ones back here
  // Runs `f` now and again after anything it read has changed, until the element has another description or goes.
  void watch(Element&, Action f);
  void layoutChanged(Element&);  // forgets answers up to the root
  void paintChanged(Element&);
  void semanticsChanged(Element&);
  void afterwards(Element&, Action);  // a handler, when the tree stands in this turn; not when the element has gone

  struct Scope {
    explicit Scope(const Element&);
    ~Scope();
    const Element* outer;
  };

 private:
  friend struct Element;
  friend class Animator;
  friend class Presenter;
  void setEnvironment(const void* key, detail::Value);
  void readAgain(Element& below, const void* key);
  void update(Element&, const std::shared_ptr<const Node>&);
  void evaluate(Element&);
  void restyle(Element&);
  void appeared(Element&);
  void begin(Element&, size_t task);
  static void cancel(Element&, Element::Task&);
  void wake();

  friend const void* detail::environment(const void*);
  std::map<const void*, detail::Value> environment_;
  std::unique_ptr<Element> root_;
  std::vector<std::vector<Element*>> waiting_;  // to be evaluated, by depth
  size_t waits_ = 0;                            // all of them together
  std::vector<Action> afterwards_;
  std::vector<std::unique_ptr<Element>> gone_;  // destroyed at the end of the turn: one of them may be running
  Size size_;
  bool awake_ = false, turning_ = false, lay_out_ = true, laying_out_ = false;
  std::unique_ptr<Input> input_;
  std::unique_ptr<Animator> animator_;
  std::unique_ptr<Presenter> presenter_;
  double whole_ = 0;  // the height without a keyboard on the screen
};

// A view that is made when its element is evaluated, so that what `make` reads is observed there.
struct Later {
  std::function<View()> make;
  View body() const { return make(); }
};

}  // namespace view
