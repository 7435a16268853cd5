// What opens above a page. The window keeps one stack, whichever view asked: what is asked for last stands on top.
#include "view/present.h"

#include "view/controls/alert.h"
#include "view/controls/rows.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/semantics.h"
#include "view/touch.h"

namespace view {

View begunAnew(const View& content) {
  // asked() and open() both wrap content in this, so what is shown anew has the same structure as
  // what was opened. The new tree has its host as parent, and each value set here stands in for
  // the one around the host.
  return content.buttonLook(BorderedButton)
      .controlSize(ControlSize::regular)
      .environment(nearestTint, ColorRole::accent)
      .environment(nearestBack, nullptr)
      .environment(nearestList, nullptr)
      .environment(insideForm, false)
      .environment(labelled, false)
      .environment(enabled, true);
}

// Only its address is used. It stands for "wanted" where a sheet would have the address of its own
// object.
static const char here = 0;  // the object of what is only shown or not

// One thing that stands open. It is known by host, kind and index together, as one host may have
// several sheets or popovers. The tree is declared after the surface it draws on and is therefore
// destroyed before it.
struct Presenter::Shown {
  Element* host;
  What what;
  size_t i;  // which of the host's attributes of this kind
  const void* object;
  Tree* over;  // on whose surface it was opened
  std::unique_ptr<Surface> surface;
  std::unique_ptr<Tree> tree;

  bool is(const Element& h, What w, size_t n) const { return host == &h && what == w && i == n; }
  bool asks() const { return what == What::alert || what == What::question; }
  bool holds(const Element* e) const {  // also through other windows
    while (e && &e->tree != tree.get()) e = e->parent;
    return e;
  }
};

struct Presenter::Presented {
  View content;
  Action close;  // when the reader says so
  // Run on the host after the thing was taken from the stack because another object, or none, is
  // wanted. Only sheets have one.
  Action closed;
  Size size{Ideal, Ideal};
};

Presenter::Presenter(Tree& tree) : tree_(tree) {}
// What stands higher may have its host in a tree below it, so the order matters, and a vector does
// not promise one when it is destroyed.
Presenter::~Presenter() {
  while (!shown_.empty()) shown_.pop_back();  // the uppermost first
}

Presenter& Presenter::window() {
  // Climbs from host to host up to the tree that has none. The lists of what is shown, waiting and
  // closed are used on that tree's presenter, while a menu belongs to the presenter of its own
  // tree.
  Tree* tree = &tree_;
  while (const Element* host = tree->root().parent) tree = &host->tree;
  return *tree->presenter_;
}

// --- What is asked for

void Presenter::described(Element& e) {
  if (menu_ && menu_->parent == &e) describeMenu();
  // Counts the attributes of each kind while they are followed, and end() then closes what lies
  // beyond. If a host had two sheets and now has one, the sheet with index 1 goes and the one with
  // index 0 stays. The 1 in the last place protects an open question, which has index 0 and no
  // attribute to be counted.
  std::array<size_t, 4> kept{0, 0, 0, 1};  // a question is the guard's own
  const auto follow = [&](What what) {
    // The index is fixed when the function is made. It asks again only if something is wanted or
    // already open, since otherwise there is nothing to open, renew or close.
    tree_.watch(e, [this, &e, what, i = kept[size_t(what)]++] {
      const auto& stack = window().shown_;
      if (wanted(e, what, i) || std::ranges::any_of(stack, [&](const auto& s) { return s->is(e, what, i); }))
        askAgain(e, what, i);
    });
  };
  e.node->each<SheetAttribute>([&](const auto&) { follow(What::sheet); });
  e.node->each<PopoverAttribute>([&](const auto&) { follow(What::popover); });
  e.node->each<AlertAttribute>([&](const auto&) { follow(What::alert); });
  end(e, kept);
}

// Gives the identity of what should be open, or null for nothing. A sheet gives its own object, so
// that a change of object can be told from a mere change of content. An index beyond the host's
// attributes gives null as well.
const void* Presenter::wanted(const Element& host, What what, size_t i) {
  const auto whether = [](const auto* a) -> const void* { return a && a->shown.get() ? &here : nullptr; };
  switch (what) {
    case What::sheet: {
      const auto* const a = nth<SheetAttribute>(host, i);
      return a ? a->object() : nullptr;
    }
    case What::popover: return whether(nth<PopoverAttribute>(host, i));
    case What::alert: return whether(nth<AlertAttribute>(host, i));
    case What::question: break;
  }
  return &here;
}

// A sheet at the foot of a phone's window shows that a finger can pull it closed.
static const Environment<bool> keptOpen{false};
struct SheetHandle {
  View body() const { return keptOpen ? View() : Filled(capsule(), shade(0.25)).frame(36, 5).padding(Top, 6).silent(); }
};

static View scrolling(const View& content) { return add(Scroll(content), LastResortAttribute{}); }

// Works out anew, from what the host says now, what to show and how it closes. The host must still
// have the attribute with this index, as it is used without a test.
Presenter::Presented Presenter::presented(Element& host, What what, size_t i) {
  const auto off = [](const Binding<bool>& shown) { return [set = shown.set] { set(false); }; };
  if (what == What::sheet) {
    const auto& a = *nth<SheetAttribute>(host, i);
    const View content = scrolling(Later{a.content});
    // With touch the sheet takes the full width and gets a handle; only the height is still the
    // page's choice.
    if (!Tree::run(host, [] { return *touchMode; }))
      return {content, a.close, a.options.onClose, {a.options.width, a.options.height}};
    return {content.overlay(SheetHandle{}, Top, false), a.close, a.options.onClose, {Unbounded, a.options.height}};
  }
  if (what == What::popover) {
    const auto& a = *nth<PopoverAttribute>(host, i);
    // A surface with a margin leaves room around the card, so the card has round corners and a
    // shadow there. Without one it fills the surface with square corners and no shadow.
    const double margin = host.tree.surface.floatingMargin();
    const Shape shape = margin > 0 ? rounded(floating_corner) : Shape{};
    const View card =
        View(Later{a.content}).clip(shape).background(ColorRole::surface, shape).border(ColorRole::rule, 1, shape);
    return {margin > 0 ? card.shadow({}).padding(margin) : card, off(a.shown), {}};
  }
  std::function<Alert()> alert;
  Action close;
  if (what == What::question) {
    // The question stands over the sheet whose tree holds the host, so that sheet must still be on
    // the stack. Its host, kind and index are kept and not the entry itself, which may be gone
    // when the answer comes.
    const auto& stack = window().shown_;
    const auto sheet =
        std::find_if(stack.begin(), stack.end(), [&](const auto& s) { return s->tree.get() == &host.tree; });
    const Action close_sheet = [this, &its = *(*sheet)->host, its_what = (*sheet)->what, its_i = (*sheet)->i] {
      Tree::run(its, presented(its, its_what, its_i).close);  // as its page says by then
    };
    const auto discard = [&host, close_sheet] {
      // Holds on to the node while its attributes are gone through, since discarding may give the
      // host another description. The sheet is closed only after every guard has discarded its
      // input.
      const auto node = host.node;
      node->each<GuardAttribute>([&](const GuardAttribute& a) {
        if (a.discard) Tree::run(host, a.discard);
      });
      close_sheet();
    };
    alert = [discard] {
      return Alert{.title = "Discard your changes?",
                   .buttons = {{"Discard Changes", discard, ButtonRole::destructive}}};
    };
    // A question has no binding to switch off. It is closed by asking for it with no object, and
    // that is put off, since the call comes from within the question's own tree.
    close = [this, &host] { tree_.afterwards(host, [this, &host] { asked(host, What::question, 0, nullptr); }); };
  } else {
    const auto& a = *nth<AlertAttribute>(host, i);
    alert = a.content, close = off(a.shown);
  }
  const auto content = [alert, close] { return AlertPanel(alert(), close); };
  // When the reader closes an alert without choosing, it counts as cancelling: the cancelling
  // action runs first, if the alert has one, and then the alert closes.
  const auto cancel = [alert, close] {
    if (const Action f = cancels(alert())) f();
    close();
  };
  return {scrolling(Later{content}), cancel, {}, {380, Ideal}};
}

// Brings the stack in line with what the host wants. The same object only gets its content
// renewed. With another object the old entry closes, its `closed` runs, and the new one opens.
// With null it only closes.
void Presenter::asked(Element& host, What what, size_t i, const void* object) {
  auto& stack = window().shown_;
  const auto at = std::find_if(stack.begin(), stack.end(), [&](const auto& s) { return s->is(host, what, i); });
  if (at != stack.end() && (*at)->object == object) {  // its host may have another description
    const Presented now = presented(host, what, i);
    (*at)->tree->show(begunAnew(now.content).environment(dismiss, now.close));
    return;
  }
  if (at != stack.end()) {
    // Fetched before the entry goes but run after, so that the page is told when the sheet is
    // already off the stack and before another one opens.
    const Action closed = presented(host, what, i).closed;
    window().close(size_t(at - stack.begin()));
    if (closed) Tree::run(host, closed);
  }
  // Of two arrangements with the same popover only the one that was taken opens it.
  const Element* left_out = what == What::popover ? &host : nullptr;
  while (left_out && !left_out->skipped) left_out = left_out->above();
  // A popover whose host, or anything above it, was skipped in layout is not opened.
  if (object && !left_out) open(host, what, i, object);
}

void Presenter::askAgain(Element& host, What what, size_t i) {
  // What is wanted is found out when the call runs and not now, so after several changes only the
  // last state counts. It goes through the host's own presenter, as close() calls this on the
  // window's while the host may stand in another tree.
  host.tree.afterwards(host, [&host, what, i] { host.tree.presenter().asked(host, what, i, wanted(host, what, i)); });
}

// --- The stack

static Element* firstField(Element& e) {
  // Depth first, and nothing in a skipped part is taken, since the focus must not go to a field
  // that is not in sight.
  if (e.skipped) return nullptr;
  if (e.kind() == Kind::field) return &e;
  for (auto& child : e.children)
    if (Element* field = firstField(*child)) return field;
  return nullptr;
}

// A popover is called as what it opens from, a sheet as its heading.
static std::string nameOf(Element& host) {
  // The host's own spoken label comes first, then the label of the first thing that its semantic
  // tree holds. If there is neither, the name is empty.
  std::string name;
  host.node->each<SpeakAttribute>([&](const SpeakAttribute& a) {
    if (name.empty()) name = a.label.value_or("");
  });
  const auto all = name.empty() ? semantics(host).children : std::vector<Spoken>();
  return all.empty() ? name : all[0].label;
}

void Presenter::open(Element& host, What what, size_t i, const void* object) {
  auto& stack = window().shown_;
  // An alert does not cover another alert or a question. It waits, listed once for each host and
  // index, until turned() asks for it again.
  if (what == What::alert && !stack.empty() && stack.back()->asks()) {
    auto& waiting = window().waiting_;
    if (!std::ranges::count(waiting, std::pair(&host, i))) waiting.emplace_back(&host, i);
    return;
  }
  // A popover does not outlast what is opened from elsewhere.
  while (!stack.empty() && stack.back()->what == What::popover && !stack.back()->holds(&host)) {
    const Shown& popover = *stack.back();
    // The action and the host are taken from the entry before close() moves it away. The binding
    // is set to false last, when the popover is already off the stack.
    const Action close = presented(*popover.host, What::popover, popover.i).close;
    Element& its = *popover.host;
    window().close(stack.size() - 1);
    Tree::run(its, close);
  }
  const Presented now = presented(host, what, i);
  // A popover opens over the tree of its host, and so does the first thing on the stack. Sheets
  // and alerts open over the uppermost tree, even if their host is further down.
  Tree* const over = what == What::popover || stack.empty() ? &host.tree : stack.back()->tree.get();
  const Rect beside = what == What::popover ? host.tree.input().seenPlace(host) : Rect{};
  auto shown = std::make_unique<Shown>(Shown{&host, what, i, object, over, nullptr, nullptr});
  // Large letters need a larger sheet, as far as there is room.
  Size size = now.size;
  // A side of 380 becomes 456 at a text scale of 1.2, and 570 from 1.5 on. Smaller letters leave
  // it at 380, and a side that is Ideal is not touched.
  for (double* side : {&size.w, &size.h})
    if (*side != Ideal) *side *= Tree::run(host, [] { return std::clamp(*textScale, 1.0, 1.5); });
  shown->surface = over->surface.open(what == What::popover ? SurfaceKind::popover : SurfaceKind::sheet, beside, size);
  shown->tree = std::make_unique<Tree>(begunAnew(now.content).environment(dismiss, now.close), *shown->surface, &host);
  Tree& tree = *shown->tree;
  // Runs once the content is there. If the content has already taken the focus, it keeps it. A
  // sheet without a field gets no focus from here.
  tree.afterwards(tree.root(), [&tree, &host, what] {
    if (what == What::popover) tree.surface.setTitle(nameOf(host));
    // Keys work at once: a popover's list or buttons, a sheet's first field.
    if (tree.input().focused()) return;
    if (Element* first = what == What::popover ? &tree.root() : firstField(tree.root())) tree.input().focus(first);
  });
  // Only the pointer moves into the stack and not the tree, so the reference stays valid for the
  // last line.
  stack.push_back(std::move(shown));
  tree.surface.show(tree);
}

void Presenter::close(size_t at) {
  // Takes away the entry at this index with all above it, the uppermost first.
  std::vector<std::unique_ptr<Shown>> above;
  while (shown_.size() > at) {
    above.push_back(std::move(shown_.back()));
    shown_.pop_back();
  }
  // What the window itself asked for meanwhile stands on a surface that goes: it opens anew.
  for (size_t k = above.size() - 1; k-- > 0;) {
    const Shown& s = *above[k];
    if (std::any_of(above.begin(), above.end(), [&](const auto& other) { return other->holds(s.host); })) continue;
    askAgain(*s.host, s.what, s.i);
  }
  // The entries are not destroyed here, as the call may come from within one of their trees.
  // turned() lets them go.
  for (auto& s : above) closed_.push_back(std::move(s));
}

void Presenter::gone(Element& e) {
  // Waiting alerts are kept as bare pointers to their hosts, so they have to be struck off before
  // the element is destroyed.
  std::erase_if(window().waiting_, [&](const auto& alert) { return alert.first == &e; });
  end(e);
}

void Presenter::end(Element& host, const std::array<size_t, 4>& left) {
  Presenter& all = window();
  // Entries with an index below the number left are still described by the host and stay.
  const auto ends = [&](const Shown& s) { return s.host == &host && s.i >= left[size_t(s.what)]; };
  for (size_t i = all.shown_.size(); i-- > 0;)
    if (i < all.shown_.size() && ends(*all.shown_[i])) all.close(i);
}

struct Guards {
  bool forbid = false;
  Element* input = nullptr;  // holds what would be lost

  // Gathers the guards of a whole tree except its skipped parts. One keep_open anywhere forbids
  // closing, and the first element with input is the one that will be asked about.
  explicit Guards(Element& root) { look(root); }
  void look(Element& e) {
    if (e.skipped) return;
    e.node->each<GuardAttribute>([&](const GuardAttribute& a) {
      forbid |= a.keep_open;
      if (a.has_input && !input) input = &e;
    });
    for (auto& child : e.children) look(*child);
  }
};

void Presenter::turned() {
  // In a tree that was opened by touch, the handle is hidden as long as a guard forbids closing.
  if (tree_.root().parent && Tree::run(tree_.root(), [] { return *touchMode; }))
    tree_.environment(keptOpen, Guards(tree_.root()).forbid);
  Presenter& all = window();
  // Alerts waiting on hosts in the closed trees are struck off first, while holds() can still
  // follow those hosts. Only then may the trees go.
  auto closed = std::exchange(all.closed_, {});
  for (const auto& shown : closed)
    std::erase_if(all.waiting_, [&](const auto& alert) { return shown->holds(alert.first); });
  // If the turn is B's and {C, B, A} are closed, C is destroyed now, while B and A go back on the
  // list. Waking the window's tree gives a turn in which nothing on the list is the running tree,
  // so the rest can go then.
  auto next = closed.begin();  // uppermost first, as they were closed
  while (next != closed.end() && (*next)->tree.get() != &tree_) (next++)->reset();
  if (next != closed.end()) {  // this very tree can't go in its own turn, nor what it stands on
    std::move(next, closed.end(), std::back_inserter(all.closed_));
    all.tree_.wake();
  }
  for (const auto& shown : all.shown_) {
    // A popover moves along with its host. If the host has no place in sight, the surface is left
    // where it was.
    if (shown->what != What::popover || &shown->host->tree != &tree_) continue;
    if (const Rect place = tree_.input().seenPlace(*shown->host); !place.empty()) shown->surface->follow(place);
  }
  // The list is emptied before its alerts are asked for, since open() may put them back: the first
  // one opens and the others wait again.
  if (all.shown_.empty() || !all.shown_.back()->asks())
    for (const auto& [host, i] : std::exchange(all.waiting_, {})) askAgain(*host, What::alert, i);
  freshenMenu();
}

void Presenter::readAgain(const void* key) {
  // Only trees whose host stands in this one are told; the others on the stack are passed over.
  for (auto& shown : window().shown_)
    if (&shown->host->tree == &tree_) shown->tree->readAgain(shown->tree->root(), key);
}

Tree* Presenter::top() {
  auto& stack = window().shown_;
  return stack.empty() ? nullptr : stack.back()->tree.get();
}

// --- Closing by the reader

bool Presenter::topStays() {
  // False with nothing open, and also when there is input besides the guard that forbids.
  // wantsToClose() differs here: it refuses for the guard alone.
  if (!top()) return false;
  const Guards guards(top()->root());
  return guards.forbid && !guards.input;
}

bool Presenter::closeThis() {
  // A tree can't close itself. The presenter of the tree that it was opened over is asked, where
  // wantsToClose() finds the entry. The window's own tree is not on the stack and gives false.
  for (const auto& shown : window().shown_)
    if (shown->tree.get() == &tree_) return shown->over->presenter().wantsToClose();
  return false;
}

bool Presenter::wantsToClose() {
  auto& stack = window().shown_;
  // Searched from the top, so of several things opened over this tree the last one closes first.
  const auto at = std::find_if(stack.rbegin(), stack.rend(), [&](const auto& s) { return s->over == &tree_; });
  if (at == stack.rend()) return false;
  const Shown& shown = **at;
  Element& host = *shown.host;
  const Action close = presented(host, shown.what, shown.i).close;
  if (shown.what == What::sheet) {
    const Guards guards(shown.tree->root());
    // A guard that forbids goes before one with input: then there is not even a question. With
    // input the question opens instead, and the answer is false because the sheet stays until the
    // reader has chosen to discard.
    if (guards.forbid) return false;
    if (guards.input) {
      guards.input->tree.presenter().asked(*guards.input, What::question, 0, &here);
      return false;
    }
  }
  // This only tells the host. The entry leaves the stack later, when asked() finds that nothing is
  // wanted any more.
  Tree::run(host, close);
  return true;
}

}  // namespace view
