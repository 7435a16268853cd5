/*
 * Answers what colours, letters and icons look like at the moment of asking. theme() is the one a
 * standing Wearing points to, else the current one, which setTheme replaces before it calls the
 * watchers. Text sizes depend on the textScale of the running element, and fonts come from a table
 * of steps that the serif scale overrides in three places.
 */
#include "view/style.h"

#include <algorithm>

#include "view/icons.h"
#include "view/theme.h"
#include "view/tree.h"

namespace view {

Rgba Theme::resolve(Color c) const {
  if (c.role == ColorRole::fixed) return {dark ? c.dark : c.light, c.alpha};
  const Rgba& role = roles[int(c.role)];
  // The two alphas multiply: a role at 0.5 painted with opacity(0.5) comes out at 0.25.
  return {role.rgb, role.alpha * c.alpha};
}

static Theme current;
static std::vector<std::pair<const void*, std::function<void()>>> watchers;

const Environment<std::optional<Theme>> sheetTheme{std::nullopt};
static const Theme* worn = nullptr;  // null: the current one

const Theme& theme() { return worn ? *worn : current; }
const Theme* wornTheme() { return worn; }

Wearing::Wearing(Tree& tree) : Wearing(tree.root()) {}
Wearing::Wearing(const Element& element) : before_(worn) {
  const Tree::Scope scope(element);
  // Points at the value that the environment holds, which has to outlast this. Without a sheet
  // theme the current one counts, even inside another Wearing.
  worn = *sheetTheme ? &**sheetTheme : nullptr;
}
Wearing::Wearing(const Theme& theme) : before_(worn) { worn = &theme; }
Wearing::~Wearing() { worn = before_; }

void setTheme(const Theme& next) {
  if (next == current) return;
  current = next;
  // A copy, since a watcher may add or remove watchers while the loop runs.
  const auto now = watchers;
  for (const auto& [owner, f] : now) f();
}

void watchTheme(const void* owner, std::function<void()> f) { watchers.emplace_back(owner, std::move(f)); }
void unwatchTheme(const void* owner) {
  std::erase_if(watchers, [owner](const auto& w) { return w.first == owner; });
}

static constexpr double largest_text = 15;
double grownLetters(double size) {
  const double scale = textScale;
  // Growth is capped at that of 15 points: at scale 2, 10 becomes 20, but 30 becomes 45 instead of
  // 60.
  return scale <= 1 ? size * scale : size + std::min(size, largest_text) * (scale - 1);
}
double lettersGrownTo(double size) {
  const double scale = textScale;
  // The inverse, split where 15 points arrive: at scale 2 that is 30, so 20 gives 10 and 45 gives
  // 30.
  return scale <= 1 || size <= largest_text * scale ? size / scale : size - largest_text * (scale - 1);
}

static IconTable icons = [](std::string_view) { return IconDrawing(); };
void setIcons(IconTable table) { icons = table; }
IconDrawing iconDrawing(std::string_view symbol) { return icons(symbol); }

template <class T>
static bool alike(const std::shared_ptr<const T>& a, const std::shared_ptr<const T>& b) {
  // Compares contents, for a body that runs again allocates its gradients and paths anew.
  return a == b || (a && b && *a == *b);
}
bool Fill::operator==(const Fill& o) const {
  return color == o.color && picture == o.picture && alike(gradient, o.gradient);
}
bool Shape::operator==(const Shape& o) const {
  return kind == o.kind && radius == o.radius && from == o.from && to == o.to && corners == o.corners &&
         alike(steps, o.steps);
}

Shape rounded(double radius, Side sides) { return {.kind = Shape::rounded, .radius = radius, .corners = sides}; }
Shape capsule() { return {.kind = Shape::capsule}; }
Shape circle() { return {.kind = Shape::circle}; }
Shape arc(double from, double to) { return {.kind = Shape::arc, .from = from, .to = to}; }
Shape path(Path steps) { return {.kind = Shape::path, .steps = std::make_shared<const Path>(std::move(steps))}; }

// --- The two scales of type, by TextStyle

struct Step {
  double size;
  Weight weight;
  double line_spacing = 0;
};
using enum Weight;
// A new TextStyle needs its entry at the same position.
static constexpr Step sans[] = {
    {26, regular}, {22, regular},  {17, regular},  {15, regular}, {13, bold},
    {11, regular}, {13, regular},  {12, regular},  {10, regular}, {10, regular},
    {10, regular}, {34, semibold}, {15, semibold}, {18, regular},  // those of the serif scale
};

static Step serif(TextStyle style) {
  switch (style) {
    case Title: return {22, semibold};
    case Body: return {15, regular, 6};
    case Quote: return {18, regular, 5.4};
    default: return sans[style];
  }
}

static Font font(const Step& step, Weight weight, Family family) {
  return {.size = step.size,
          .weight = weight == automatic ? step.weight : weight,
          .family = family,
          .lineSpacing = step.line_spacing};
}
Font sansFont(TextStyle style, Weight weight) { return font(sans[style], weight, Family::sans); }
Font serifFont(TextStyle style, Weight weight) { return font(serif(style), weight, Family::serif); }

}  // namespace view
