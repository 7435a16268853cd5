/*
 * Keeps a tree of elements in step with the views that describe it. A changed value marks its
 * readers stale and queues them by depth; Tree::turn works from the root down, evaluates bodies,
 * lays out if needed and then runs what afterwards() has put off. evaluate() hands a body's view
 * to setChildren(), which matches it with the old children: kept ones go through update(), new
 * ones through appeared(), the rest through leave(). What has left is held in gone_ until the turn
 * ends, because the queues still point to it.
 */
#include "view/tree.h"

#include <algorithm>
#include <unordered_map>

#include "view/animation.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/present.h"
#include "view/theme.h"
#include "view/touch.h"

namespace view {

// A hook that is followed like a body: it runs in the element's scope, and again in a later pass
// or turn once something it read has changed.
struct Element::Watch : detail::Reader {
  Watch(Element& e, Action action) : element(e), f(std::move(action)) {}
  Element& element;
  Action f;
  bool due = true;
  void run() {
    // Cleared before f runs, so that a write by f to something it has read makes it due again.
    if (!std::exchange(due, false)) return;
    Tree::Scope scope(element);
    begin();
    f();
    end();
  }
  void changed() override {
    due = true;
    element.wait();
  }
};

static const std::shared_ptr<const Style> plain_style = std::make_shared<const Style>();

Element::Element(Tree& t, Element* p, size_t i, std::shared_ptr<const Node> n)
    : tree(t), parent(p), index(i), depth(p ? p->depth + 1 : 0), node(std::move(n)), style(plain_style) {}

Element::~Element() = default;

void Element::changed() {
  stale_ = true;
  wait();
}

void Element::wait() {
  // Queued once however often it is asked for; waits_ counts the entries of all depths together.
  if (gone_ || std::exchange(waiting_, true)) return;
  if (tree.waiting_.size() <= size_t(depth)) tree.waiting_.resize(size_t(depth) + 1);
  tree.waiting_[size_t(depth)].push_back(this);
  ++tree.waits_;
  tree.wake();
}

bool Element::holds(const void* member, ptrdiff_t& offset) const {
  if (kind() != Kind::composed) return false;
  // The old struct is searched too, because closures of children that are not replaced yet still
  // point into it. Both give the same offset, and so the same state.
  for (const auto* view : {&view_, &old_view_}) {
    if (!*view) continue;
    offset = static_cast<const char*>(member) - static_cast<const char*>(view->get());
    if (offset >= 0 && size_t(offset) < node->type->size) return true;
  }
  return false;
}

// --- The tree

Tree::Tree(View root, Surface& s, Element* host)
    : surface(s),
      input_(std::make_unique<Input>(*this)),
      animator_(std::make_unique<Animator>(*this)),
      presenter_(std::make_unique<Presenter>(*this)) {
  static const std::shared_ptr<const Node> nothing = std::make_shared<const Node>();
  // With the host as parent, environment lookups go on into its tree, while restyle() starts from
  // the plain style here.
  root_ = std::make_unique<Element>(*this, host, 0, nothing);
  watchTheme(this, [this] { surface.repaint({0, 0, size_.w, size_.h}); });
  show(std::move(root));
}

Tree::~Tree() {
  unwatchTheme(this);
  presenter_.reset();
  leave(std::move(root_));
}

void Tree::show(View root) {
  setChildren(*root_, {std::move(root)});
  wake();
}

void Tree::resize(Size size) {
  if (size == size_) return;
  // A keyboard on the screen takes much room from below. It may get lower before it goes, and be there when the screen
  // is turned, which is then as high as it was wide.
  Element* const e = input_->focused();
  const bool typing = e && e->kind() == Kind::field;
  // whole_ is the height without a keyboard. With a field focused, going from 400 by 800 to 400 by
  // 500 leaves it at 800, and 500 is below 640, so the keyboard counts as shown. Turned to 800 by
  // 200, it becomes the old width, 400, and 200 is below 320.
  if (size.w != size_.w) whole_ = whole_ > size_.h ? size_.w : 0;
  whole_ = typing ? std::max(whole_, size.h) : size.h;
  setEnvironment(&keyboardShown, detail::Value::of(typing && size.h < 0.8 * whole_));
  size_ = size;
  lay_out_ = true;
  // The place is asked for before the new layout, and the action runs after it.
  if (typing && !input_->seenPlace(*e).empty()) afterwards(*e, [this, e] { input_->keepInSight(*e); });
  setEnvironment(&wideLayout, detail::Value::of(size.w >= 900));
  wake();
}

void Tree::wake() {
  // Within a turn the surface is not woken; turn() checks at its end whether anything is left.
  if (turning_ || std::exchange(awake_, true)) return;
  surface.wake();
}

bool Tree::resting() const { return !awake_; }

void Tree::turn() {
  awake_ = false;
  // A destructor, so that turning_ is cleared even when a body throws; otherwise wake() would do
  // nothing from then on.
  const struct Turning {  // what is asked for meanwhile is done in this turn, or at its end
    bool& on;
    ~Turning() { on = false; }
  } turning{turning_};
  turning_ = true;
  // Evaluating may ask for more: a changed environment value, a body that writes. The latter must not hold up the loop.
  for (int pass = 0; waits_ && pass < 8; ++pass)
    for (size_t depth = 0; depth < waiting_.size(); ++depth) {
      // Taken out whole, since evaluating can queue elements at this depth again and can resize
      // waiting_.
      const auto now = std::exchange(waiting_[depth], {});
      waits_ -= now.size();
      for (Element* e : now) {  // those below one that was evaluated may need it no more, or have gone
        // waiting_ is cleared first, so that the element can queue itself anew. If the evaluation
        // of a parent has already covered it, stale_ is false and only its due watches run.
        if (!std::exchange(e->waiting_, false) || e->gone_) continue;
        for (size_t i = 0; i < e->watches_.size(); ++i) e->watches_[i]->run();
        if (e->stale_) evaluate(*e);
      }
    }
  const bool laid_out = std::exchange(lay_out_, false);
  if (laid_out) {
    laying_out_ = true;
    arrangeTree(*this);
    laying_out_ = false;
  }
  // What these actions put off lands in the emptied list and gets a turn of its own.
  for (const Action& f : std::exchange(afterwards_, {})) f();
  presenter_->turned();
  if (laid_out) input_->turned();
  // Elements still queued after the last pass may have left. They are destroyed below, so they
  // have to come out of the queue, and waits_ has to drop by as many.
  if (waits_ && !gone_.empty())
    for (auto& level : waiting_) waits_ -= std::erase_if(level, [](Element* e) { return e->gone_; });
  gone_.clear();
  turning_ = false;
  if (waits_ || !afterwards_.empty() || lay_out_) wake();
}

void Tree::frame() { animator_->frame(); }

void Tree::afterwards(Element& e, Action f) {
  afterwards_.push_back([&e, f = std::move(f)] {
    if (!e.gone_) run(e, f);
  });
  wake();
}

// --- Evaluation

void Tree::evaluate(Element& e) {
  e.stale_ = false;
  // Watches can make an element without a body stale; it has nothing to evaluate.
  if (e.kind() != Kind::composed) return;
  View content;
  {
    Scope scope(e);
    e.begin();
    // The block closes before setChildren(), so that nothing read while children are matched and
    // made is noted for this body.
    content = e.node->type->body(e.view_.get());
    e.end();
  }
  setChildren(e, {std::move(content)});
}

// The attributes of one type, paired with those of the last description.
template <class T, class F>
static void pairs(const Node& before, const Node& now, const F& f) {
  // Pairs by position among those of type T. Two old ones and three new ones give (0, old, new),
  // (1, old, new) and (2, null, new); surplus old ones come last, with null for the new.
  std::vector<const T*> old;
  before.each<T>([&](const T& a) { old.push_back(&a); });
  size_t i = 0;
  now.each<T>([&](const T& a) {
    f(i, i < old.size() ? old[i] : nullptr, &a);
    ++i;
  });
  for (; i < old.size(); ++i) f(i, old[i], static_cast<const T*>(nullptr));
}

// Compares by position, so an attribute inserted in front can make those behind it count as
// changed: more work, but no change is missed. Effects of both sides are joined, because an
// attribute that was removed matters as much as one that was added.
static unsigned effects(const Node& before, const Node& now) {
  unsigned effect = NoEffect;
  const size_t n = std::max(before.attributes.size(), now.attributes.size());
  for (size_t i = 0; i < n; ++i) {
    const Attribute a = i < before.attributes.size() ? before.attributes[i] : Attribute();
    const Attribute b = i < now.attributes.size() ? now.attributes[i] : Attribute();
    if (a.value == b.value) continue;
    if (a.type == b.type && a.type->equal && a.type->equal(a.value.get(), b.value.get())) continue;
    effect |= (a.type ? a.type->effect : 0u) | (b.type ? b.type->effect : 0u);
  }
  return effect;
}

// At the end of a turn an element may have another description than when its hook was called for. Closures of the old
// one point into a view that has gone.
template <class T>
static auto runNewest(const Element& e, size_t i) {
  const auto node = e.node;  // lasts as long as its handler runs
  const T* const hook = nth<T>(e, i);
  // The newest description may have fewer hooks. Then nothing runs and the result is an empty one,
  // for a task an empty cancel.
  return hook ? hook->f() : decltype(hook->f())();
}

void Tree::update(Element& e, const std::shared_ptr<const Node>& next) {
  // The same description again ends the walk here; elements below whose own state changed are
  // queued by themselves.
  if (e.node == next) return;
  const unsigned effect = effects(*e.node, *next);
  // What it showed beside its place may not be there any more.
  if (effect & Paints && (e.find<OffsetAttribute>() || e.find<ShadowAttribute>())) paintChanged(e);
  const auto before = std::exchange(e.node, next);
  if ((effect & Inherits) == Inherits) restyle(e);
  pairs<EnvironmentAttribute>(*before, *next,
                              [&](size_t, const EnvironmentAttribute* a, const EnvironmentAttribute* b) {
                                if (a && b && a->key == b->key && a->value == b->value) return;
                                if (a) readAgain(e, a->key);
                                // With another key, the readers of both are told: those of the old
                                // one now find a value further up, or the default.
                                if (b && (!a || a->key != b->key)) readAgain(e, b->key);
                              });
  if ((effect & LaysOut) == LaysOut) layoutChanged(e);
  if (effect & Paints) paintChanged(e);
  if (effect & Speaks) semanticsChanged(e);
  animator_->changed(e, *before);

  if (e.kind() == Kind::composed) {
    const detail::ViewType& type = *next->type;
    // When the structs compare equal, the element keeps its old one and the body does not run.
    // State members compare equal by definition, so they do not count as a difference.
    if (e.view_ != next->view && (!type.equal || !type.equal(e.view_.get(), next->view.get()))) {
      e.old_view_ = std::exchange(e.view_, next->view);  // closures of the old children point into it
      evaluate(e);
      e.old_view_.reset();
    }
  } else if (e.kind() < Kind::geometry) {
    // The order of Kind matters: those before geometry take their children from the description,
    // while the later ones make theirs from the layout and only renew them here if they have some.
    setChildren(e, next->children);
  } else if (e.kind() == Kind::geometry && !e.children.empty()) {
    makeContent(e, {e.place.w, e.place.h});
  } else if (!e.children.empty()) {
    makeRowsAgain(e);
  }

  pairs<ChangeAttribute>(*before, *next, [&](size_t i, const ChangeAttribute* a, const ChangeAttribute* b) {
    // Runs only if both descriptions have the hook, so not on first appearance. The index is kept
    // instead of the hook, which may be replaced before the turn ends.
    if (a && b && !(a->value == b->value)) afterwards(e, [&e, i] { runNewest<ChangeAttribute>(e, i); });
  });
  pairs<TaskAttribute>(*before, *next, [&](size_t i, const TaskAttribute* a, const TaskAttribute* b) {
    // An equal key lets a running task go on, although its closure is a new one.
    if (a && b && a->key == b->key) return;
    if (i < e.tasks_.size()) cancel(e, e.tasks_[i]);
    if (b) begin(e, i);
  });
  // Done before described() is called, so that watches added there stay.
  e.watches_.clear();
  input_->described(e);
  presenter_->described(e);
}

void Tree::appeared(Element& e) {
  animator_->appeared(e);
  if (e.find<AppearAttribute>())
    afterwards(e, [&e] {
      // Set only now: an element that leaves before this point gets neither appear nor disappear.
      e.appeared_ = true;
      const auto node = e.node;
      node->each<AppearAttribute>([](const AppearAttribute& a) {
        if (a.appear) a.appear();
      });
    });
  size_t i = 0;
  e.node->each<TaskAttribute>([&](const TaskAttribute&) { begin(e, i++); });
  input_->described(e);
  presenter_->described(e);
}

void Tree::begin(Element& e, size_t i) {
  if (i >= e.tasks_.size()) e.tasks_.resize(i + 1);
  // begin() and cancel() both raise the count, and the action remembers its own number. If the key
  // changes twice before the actions run, the first finds a higher number and does not start.
  afterwards(e, [&e, i, begun = ++e.tasks_[i].begun] {
    if (begun != e.tasks_[i].begun) return;  // its key has changed again
    e.tasks_[i].cancel = runNewest<TaskAttribute>(e, i);
  });
}

void Tree::cancel(Element& e, Element::Task& task) {
  // Also stops a start that still waits in afterwards() and has no cancel yet.
  ++task.begun;
  if (task.cancel) run(e, std::exchange(task.cancel, {}));
}

// Children are compared by id, or by kind and place.
void Tree::setChildren(Element& e, const std::vector<View>& views) {
  std::vector<std::unique_ptr<Element>> old = std::exchange(e.children, {});
  std::unordered_map<std::string, size_t> by_id;
  size_t unnamed = 0, named = 0;

  // Moves the matching old element out, or gives null. Moved ones leave a null behind, so one
  // element cannot serve two views.
  const auto take = [&](const Node& node, size_t i) -> std::unique_ptr<Element> {
    const auto alike = [&](size_t k) {
      return k < old.size() && old[k] && old[k]->kind() == node.kind && old[k]->node->type == node.type &&
             old[k]->node->id == node.id;
    };
    if (node.id.empty()) {
      // Unnamed ones match only at their old index. Both cursors only move forward, which keeps
      // the usual case linear.
      while (unnamed < old.size() && (!old[unnamed] || !old[unnamed]->node->id.empty() || old[unnamed]->index < i))
        ++unnamed;
      return alike(unnamed) && old[unnamed]->index == i ? std::move(old[unnamed]) : nullptr;
    }
    // Named ones mostly come in their old order.
    while (named < old.size() && (!old[named] || old[named]->node->id.empty())) ++named;
    if (alike(named)) return std::move(old[named]);
    // Built at the first name out of order, from the elements not yet taken.
    if (by_id.empty())
      for (size_t k = 0; k < old.size(); ++k)
        if (old[k] && !old[k]->node->id.empty()) by_id.emplace(old[k]->node->id, k);
    const auto at = by_id.find(node.id);
    return at != by_id.end() && alike(at->second) ? std::move(old[at->second]) : nullptr;
  };

  bool moved = false;
  for (size_t i = 0; i < views.size(); ++i) {
    const auto& node = views[i].node();
    // An empty view makes no element but uses up its index: after A, B, C, the views A, empty, C
    // still find C at 2.
    if (!node) continue;
    if (auto found = take(*node, i)) {
      moved |= std::exchange(found->index, i) != i;
      e.children.push_back(std::move(found));
      update(*e.children.back(), node);
      continue;
    }
    moved = true;
    e.children.push_back(std::make_unique<Element>(*this, &e, i, node));
    Element& child = *e.children.back();
    // The style comes first, as the children inherit it. appeared() comes last, so appear actions
    // of children are queued before those of their parent.
    restyle(child);
    if (child.kind() == Kind::composed) {
      child.view_ = node->view;
      evaluate(child);
    } else if (child.kind() < Kind::geometry) {
      setChildren(child, node->children);
    }
    appeared(child);
  }
  for (auto& o : old)
    if (o) {
      moved = true;
      leave(std::move(o));
    }
  // Only for children that came, went or changed places; changes within a kept child are reported
  // by its update().
  if (moved) {
    layoutChanged(e);
    semanticsChanged(e);
  }
}

// Hangs a view under the host without adding it to the host's children: it finds the host's
// environment and state through parent, but the caller owns it.
std::unique_ptr<Element> Tree::mountLoose(Element& host, const View& view) {
  static const std::shared_ptr<const Node> group = std::make_shared<const Node>();
  auto loose = std::make_unique<Element>(*this, &host, 0, group);
  // Set before the children are made, or their layoutChanged() would go on to the host.
  loose->loose_ = true;
  setChildren(*loose, {view});
  return loose;
}

// Ends what belongs to an element and all below. It is destroyed at the end of the turn.
void Tree::leave(std::unique_ptr<Element> e) {
  const auto end = [this](const auto& self, Element& x) -> void {
    // Children end before their parent, and an element's own handlers run before gone_ is set,
    // from where on wait() and afterwards() refuse it.
    for (auto& child : x.children) self(self, *child);
    for (Element::Task& task : x.tasks_) cancel(x, task);
    if (x.appeared_)
      x.node->each<AppearAttribute>([&](const AppearAttribute& a) {
        if (a.disappear) run(x, a.disappear);
      });
    x.watches_.clear();
    x.gone_ = true;
    input_->gone(x);
    animator_->gone(x);
    if (presenter_) presenter_->gone(x);
    if (x.handle_) *x.handle_ = nullptr;
  };
  end(end, *e);
  paintChanged(*e);
  // The destructor has already moved root_ out, so the animator is not asked to keep anything when
  // the whole tree goes.
  if (root_ && animator_->keep(e)) return;
  gone_.push_back(std::move(e));
}

// --- What is inherited

void Tree::restyle(Element& e) {
  const auto inherited = e.parent && &e.parent->tree == this ? e.parent->style : plain_style;
  bool own = false;
  Style style = *inherited;
  // Backwards, so the first attribute in the list is applied last and has the final word.
  for (auto a = e.node->attributes.rbegin(); a != e.node->attributes.rend(); ++a)
    if (a->type == &attributeType<StyleAttribute>) {
      static_cast<const StyleAttribute*>(a->value.get())->apply(style);
      own = true;
    }
  // Without style attributes of its own, an element shares its parent's object.
  const auto next = own ? std::make_shared<const Style>(style) : inherited;
  const bool same = *next == *e.style;
  e.style = next;
  if (same && !e.children.empty() && e.children.front()->parent == &e && *e.children.front()->style == *next) return;
  e.answers.clear();
  e.to_arrange = true;
  for (auto& child : e.children) restyle(*child);
}

void Tree::setEnvironment(const void* key, detail::Value value) {
  auto& held = environment_[key];
  // An equal value tells nobody: a width going from 850 to 880 leaves readers of wideLayout alone,
  // one going to 900 evaluates them.
  if (held == value) return;
  held = std::move(value);
  readAgain(*root_, key);
}

void Tree::readAgain(Element& below, const void* key) {
  const auto tell = [key](const auto& self, Element& e) -> void {
    if (std::find(e.environment_read_.begin(), e.environment_read_.end(), key) != e.environment_read_.end()) {
      // Environment values are no Source, so watches do not hear of them by themselves. Which
      // watch did the reading is not noted, so all of the element's become due.
      for (auto& watch : e.watches_) watch->due = true;
      e.changed();
    }
    if (key == &textScale) e.answers.clear(), e.to_arrange = true;
    for (auto& child : e.children) self(self, *child);
  };
  tell(tell, below);
  if (key == &textScale) layoutChanged(below);
  if (key == &enabled) semanticsChanged(below), paintChanged(below), layoutChanged(*root_);  // native fields follow it
  if (key == &sheetTheme) paintChanged(below);
  presenter_->readAgain(key);
}

void Tree::watch(Element& e, Action f) {
  e.watches_.push_back(std::make_unique<Element::Watch>(e, std::move(f)));
  e.watches_.back()->run();
}

// --- What has to be done

void Tree::layoutChanged(Element& e) {
  // Goes up to the root of this tree, because the size of a parent may depend on that of a child.
  for (Element* x = &e; x && &x->tree == this; x = x->parent) {
    if (x->loose_) return;
    x->answers.clear();
    x->to_arrange = true;
    // Going on would set lay_out_ during layout and so ask for another turn after this one.
    if (laying_out_ && x->kind() >= Kind::geometry) return;  // makes these children itself, and is arranging them
  }
  lay_out_ = true;
  wake();
}

void Tree::paintChanged(Element& e) { surface.repaint(paintedPlace(e)); }

void Tree::semanticsChanged(Element& e) {
  for (const Element* x = &e; x; x = x->above())
    if (x->loose_) return;
  surface.semanticsChanged(&e);
}

}  // namespace view
