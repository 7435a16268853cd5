/*
 * Builds a tree of Spoken entries, which say what the elements of a view are, what they hold and
 * what can be done with them, and writes it out as indented lines. speak() collects what an
 * element's attributes and children give, then decides: the element is left out, lends its
 * children to the one above, folds them into itself, hands its traits to an only child, or stands
 * as its own entry. Focus and enabled state are those of the moment. Entries and their actions
 * point at elements without owning them, so they must not be used after these are gone.
 */
#include "view/semantics.h"

#include "view/controls/rows.h"
#include "view/input.h"

namespace view {

// Labels of texts and links both come from here, so neither gives away a masked run before it is
// uncovered.
static std::string words(const Element& text, size_t i) {
  const Run& run = text.find<TextAttribute>()->runs[i];
  return run.masked && !text.tree.input().runs().uncovered(text, i) ? "spoiler hidden" : run.text;
}

static Spoken link(Element& text, size_t run) {
  Input& input = text.tree.input();
  return {.element = &text,
          .role = Role::link,
          .label = words(text, run),
          .enabled = input.isEnabled(text),
          .focused = input.focused() == &text && input.focusedRun() == int(run),
          .pressable = true,
          .run = int(run),
          .place = input.runs().runPlace(text, run)};
}

// Without a label of its own, an entry takes those of its children, but skips pressable ones with
// what is below them: "Inbox", a button "Delete" and "3" give "Inbox, 3".
std::string wordsOf(const Spoken& s) {
  if (!s.label.empty()) return s.label;
  std::string all;
  for (const Spoken& child : s.children)
    if (const std::string words = child.pressable ? "" : wordsOf(child); !words.empty())
      all += (all.empty() ? "" : ", ") + words;
  return all;
}

// The arrow keys start from this row.
static bool leads(const Spoken& s) {
  const auto* row = s.role == Role::row ? s.element->find<RowsAttribute>() : nullptr;
  return row && Tree::run(*s.element, [row] {
           const ListOf list = nearestList;
           return list && list->lead.bound() && list->lead.get() == row->rows.id(0);
         });
}

// Goes depth first and never returns the entry it starts from. The pointer leads into the
// children, so it holds only until these vectors change.
static Spoken* first(Spoken& in, bool (*fits)(const Spoken&)) {
  for (Spoken& child : in.children) {
    if (fits(child)) return &child;
    if (Spoken* found = first(child, fits)) return found;
  }
  return nullptr;
}

static bool chosen(const Spoken& s) {
  return ((s.role == Role::row || s.role == Role::tab) && s.selected) || (s.role == Role::radio && s.checked == true);
}

// While a list, tabs or a group of choices have the focus, it is said of the one on which the keys stand.
static void handFocusOn(Spoken& s) {
  // Several rows may be chosen, so the one that also leads comes first, then any chosen one, then
  // the leading one. If none fits, the focus stays where it is.
  Spoken* stands = first(s, [](const Spoken& x) { return chosen(x) && leads(x); });
  if (!stands) stands = first(s, chosen);
  if (!stands) stands = first(s, leads);
  if (stands) stands->focused = true, s.focused = false;
}

// Leaves speak for themselves; what has no role, name or action only lends its children.
static void speak(Element& e, std::vector<Spoken>& out) {
  if (e.skipped) return;
  Spoken s;
  s.element = &e;
  s.role = Role::automatic;
  bool silent = false, combine = false, own = false;
  if (const auto* text = e.find<TextAttribute>(); text && !e.style->redacted) {  // else it stands for what is to come
    s.role = Role::text;
    for (size_t i = 0; i < text->runs.size(); ++i) {
      s.label += words(e, i);
      if (e.tree.input().runs().isLive(e, i)) s.children.push_back(link(e, i));
    }
    own = !s.label.empty();
    // A text that is one live run becomes the link itself. The temporary takes the child out
    // first, as the assignment replaces the vector that holds it.
    if (text->runs.size() == 1 && !s.children.empty()) s = Spoken(std::move(s.children[0]));
  }
  if (const auto* field = e.find<FieldAttribute>()) {
    // A secure field gives its hint, but not what was typed.
    s.role = Role::field, s.label = field->options.hint, s.value = field->options.secure ? "" : field->text;
    own = true;
  }
  if (e.kind() == Kind::native) s.role = Role::native, own = true;  // has its own words
  if (e.find<PressAttribute>()) {
    s.role = Role::button;
    own = s.pressable = combine = true;
  }
  e.node->each<ActionAttribute>([&](const ActionAttribute& a) {
    s.actions.push_back({a.name, [&e, f = a.f] { Tree::run(e, f); }});
    own = true;
  });
  if (const auto* adjust = e.find<AdjustAttribute>()) {
    if (adjust->up) s.raise = [&e, f = adjust->up] { Tree::run(e, f); };
    if (adjust->down) s.lower = [&e, f = adjust->down] { Tree::run(e, f); };
    own = true;
  }
  // Only a view that asks to be focusable gets an entry by this; one that refuses the focus
  // doesn't.
  e.node->each<FocusAttribute>([&](const FocusAttribute& a) { own |= a.focusable == true; });
  for (auto& child : e.children) speak(*child, s.children);

  std::optional<std::string> label, value;
  Role role = Role::automatic;
  e.node->each<SpeakAttribute>([&](const SpeakAttribute& a) {  // the innermost holds
    own = true;
    // These add up over the attributes, while label, value, hint, role and tag keep the first that
    // is given.
    silent |= a.silent, combine |= a.combine, s.live |= a.live;
    if (!label) label = a.label;
    if (!value) value = a.value;
    if (s.hint.empty() && a.hint) s.hint = *a.hint;
    if (role == Role::automatic) role = a.role;
    if (a.heading) s.heading = *a.heading;
    if (a.selected) s.selected = *a.selected;
    if (a.checked) s.checked = a.checked;
    if (a.expanded) s.expanded = a.expanded;
    if (s.tag.empty()) s.tag = a.tag;
  });
  // What the children said goes too.
  if (silent) return;
  const bool focused = e.tree.input().focused() == &e && e.tree.input().focusedRun() == s.run;
  if (!own) {
    for (Spoken& child : s.children) out.push_back(std::move(child));
    return;
  }
  if (combine) {
    std::vector<Spoken> reached;  // the one in it that Tab has come to still speaks for itself
    const auto gather = [&](const auto& self, Spoken& child) -> void {
      // Copied before the actions are moved out below, so the focused child keeps its own.
      if (child.focused) reached.push_back(child);
      // Links add no words here: a text of several runs already has theirs in its label.
      if (!child.label.empty() && child.run < 0) s.label += (s.label.empty() ? "" : ", ") + child.label;
      // A button "Delete" inside becomes an action "Delete" that presses that same element and
      // run.
      if (child.pressable)
        s.actions.push_back({child.label, [x = child.element, run = child.run] { x->tree.input().press(*x, run); }});
      for (SpokenAction& action : child.actions) s.actions.push_back(std::move(action));
      for (Spoken& below : child.children) self(self, below);
    };
    for (Spoken& child : s.children) gather(gather, child);
    s.children = std::move(reached);
  }
  // What is said of a view that holds a single thing is said of that thing: `Menu(...).label("More actions")`.
  const bool toggles = role == Role::toggle;  // a button may be a check box, which is selected when it is on
  const bool single =
      s.role == Role::automatic && (role == Role::automatic || toggles) && !combine && s.children.size() == 1;
  if (single) {
    Spoken inner = std::move(s.children[0]);
    if (!s.hint.empty()) inner.hint = s.hint;
    if (!s.tag.empty()) inner.tag = s.tag;
    // A toggle's state arrives as selected. It moves to checked, even when false, so that off is
    // said too, and is cleared so that the inner entry isn't marked as selected below.
    if (toggles) inner.role = role, s.checked = std::exchange(s.selected, false);
    if (s.checked) inner.checked = s.checked;
    if (s.expanded) inner.expanded = s.expanded;
    if (s.raise) inner.raise = s.raise, inner.lower = s.lower;
    inner.selected |= s.selected, inner.heading |= s.heading, inner.live |= s.live, inner.focused |= focused;
    for (SpokenAction& action : s.actions) inner.actions.push_back(std::move(action));
    s = std::move(inner);
  }
  // Comes after the folding, so that a given label replaces the gathered one or that of the inner
  // thing.
  if (label) s.label = *label;
  if (value) s.value = *value;
  // Element, place and enabled state remain those of the inner thing.
  if (single) {
    out.push_back(std::move(s));
    return;
  }
  if (role != Role::automatic) s.role = role;
  if (s.role == Role::automatic) s.role = s.raise ? Role::slider : Role::group;
  // Needs the given label to be in place, since wordsOf() prefers it to the children's words.
  if (s.role == Role::row) s.label = wordsOf(s);
  s.enabled = e.tree.input().isEnabled(e);
  s.focused = focused;
  // Has to follow the line above, for it may take the focus from this entry again.
  if (focused) handFocusOn(s);
  // A link keeps the place of its run, which link() has set.
  if (s.run < 0) s.place = e.tree.input().canvasPlace(e);
  out.push_back(std::move(s));
}

// When the element is silent, only lends its children or has passed its traits to an only child,
// no entry bears its name, and the caller gets a bare one.
Spoken speakOf(Element& e) {
  std::vector<Spoken> all;
  speak(e, all);
  return all.size() == 1 && all[0].element == &e ? std::move(all[0]) : Spoken{.element = &e, .role = Role::automatic};
}

// The starting element gives only its place; its own attributes aren't spoken.
Spoken semantics(Element& from) {
  Spoken root{.element = &from, .place = from.tree.input().canvasPlace(from)};
  for (auto& child : from.children) speak(*child, root.children);
  return root;
}

// Indexed by the number of the Role, so the order must stay that of the enum.
static const char* const role_names[] = {"",       "group", "text",      "image",   "button",   "link", "toggle",
                                         "radio",  "field", "slider",    "stepper", "progress", "menu", "menu item",
                                         "list",   "row",   "table",     "cell",    "column",   "tab",  "window",
                                         "dialog", "alert", "separator", "native"};

// A disabled button at depth 1 with the tag save is written as two spaces and then: button "Save"
// #save disabled. Its children follow, two spaces further in.
static void describe(const Spoken& s, int depth, std::string& out) {
  out += std::string(size_t(depth) * 2, ' ') + role_names[int(s.role)] + " \"" + s.label + '"';
  if (!s.value.empty()) out += " = \"" + s.value + '"';
  if (!s.tag.empty()) out += " #" + s.tag;
  if (!s.enabled) out += " disabled";
  if (s.selected) out += " selected";
  if (s.focused) out += " focused";
  for (const SpokenAction& action : s.actions) out += " [" + action.name + ']';
  out += '\n';
  for (const Spoken& child : s.children) describe(child, depth + 1, out);
}

std::string describe(const Spoken& s) {
  std::string out;
  describe(s, 0, out);
  return out;
}

}  // namespace view
