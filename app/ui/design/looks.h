#pragma once
// Looks that many screens share. Modifiers go into `.with(...)`: cover.with(qvlCoverStyle(200, hovering)).

#include "app/ui/design/tokens.h"

namespace app {

using Modifier = std::function<View(const View&)>;

// By how much a place for texts must grow with the reader's letters, when it has room for letters of the size `upTo`.
double letterGrowth(double upTo = 1);

// A picture as a book that lies on the page. `lifted` raises it, as below the mouse; `moves` false: by its shadow
// alone.
Modifier qvlCoverStyle(double width, bool lifted = false, bool moves = true);
Modifier qvlLift(bool lifted);
Modifier qvlFill(Color, const Shape&);  // with an edge where surface and page have one colour
Modifier qvlRule(bool shown = true);    // a line along the lower edge

struct SectionHeader {
  std::string title;
  std::optional<std::string> subtitle{};
  Action viewAll{};
  View body() const;
};

// The title of a part of a page, with a line below.
View PageSectionTitle(std::string title, std::optional<std::string> trailing = {});
View DetailCaption(const std::string&);  // above a fact

// A thin bar and its figure: "42%", or the label.
struct ProgressLine {
  int percent = 0;
  std::optional<std::string> label{};
  View body() const;
  bool operator==(const ProgressLine&) const = default;
};

// The program's button: Button("Send", f).with(qvlPill()). Also for menus.
struct Pill {
  enum Size : std::uint8_t { regular, card } size = regular;
  bool prominent = false;
  Color tint = QvlColor::accent, ink = QvlColor::onAccent;  // when prominent
  bool fills = false;                                       // takes the whole width
  bool operator==(const Pill&) const = default;
};
Modifier qvlPill(Pill = {});
// Only the label, never pale: what a disabled button tells as done, such as "Added", stays readable.
extern const ButtonLook LegibleButton;

// A strip across the page: something that the reader should know. With "exclamationmark.triangle" it is a warning, in
// yellow.
View Banner(std::string text, std::string symbol);
View SidebarBar(const View& content, std::string label, std::string tag);  // of work that goes on

// What is wrong with the field above.
View IssueLabel(const std::string& message);
// In place of something that couldn't be loaded: why, and a way to try again. For a whole page there is EmptyState.
View LoadFailure(const std::string& why, Action again = {});

// Each with a cross that takes it out.
struct FlowTags {
  Binding<std::vector<std::string>> tags;
  View body() const;
};

}  // namespace app
