#include "app/ui/design/looks.h"

#include <algorithm>

#include "app/ui/design/texts.h"

namespace app {

double letterGrowth(double upTo) { return std::max(1.0, textScale / upTo); }

// --- Covers

Modifier qvlLift(bool lifted) {
  const bool up = lifted && !reducedMotion;
  return [=](const View& view) {
    return view.scale(up ? 1.025 : 1, Bottom).offset(0, up ? -3 : 0).animate(QvlMotion::quick, lifted);
  };
}

Modifier qvlCoverStyle(double width, bool lifted, bool moves) {
  const bool raised = lifted && !reducedMotion;
  return [=](const View& cover) {
    const Shape shape = QvlShape::cover(width);
    const double depth = std::clamp(width / 120, 0.4, 2.2);
    const Gradient hinge{.stops = {{White.opacity(0.16), 0},
                                   {White.opacity(0), 0.035},
                                   {Black.opacity(0.12), 0.05},
                                   {Black.opacity(0), 0.08}},
                         .to = {1, 0}};
    return cover.overlay(Filled(rectangle(), hinge), Center, false)
        .clip(shape)
        .border(QvlColor::coverEdge, 0.5, shape)
        .shadow({.color = Black.opacity(0.22), .radius = 1.2 * depth, .y = 0.8 * depth})
        .shadow({.color = Black.opacity(raised ? 0.24 : 0.14),
                 .radius = (raised ? 16 : 9) * depth,
                 .y = (raised ? 12 : 6) * depth})
        .with(qvlLift(lifted && moves));
  };
}

// --- Surfaces

Modifier qvlFill(Color color, const Shape& shape) {
  return [=](const View& view) { return view.background(color, shape).border(QvlColor::edge, 0.5, shape); };
}

Modifier qvlRule(bool shown) {
  return [=](const View& view) {
    return shown ? view.overlay(Filled(rectangle(), QvlColor::rule).frame(Ideal, 1), Bottom, false) : view;
  };
}

View Banner(std::string text, std::string symbol) {
  const Color ground = symbol == "exclamationmark.triangle" ? Color::hex(0xFFCC00, 0.15) : QvlColor::well;
  return Label(std::move(text), std::move(symbol))
      .font(Callout)
      .fixed(false, true)
      .padding(8)
      .fillWidth(Leading)
      .background(ground, QvlShape::chip)
      .combine();
}

View SidebarBar(const View& content, std::string label, std::string tag) {
  return VStack({.gap = 0}, {content.font(Caption)
                                 .color(QvlColor::inkSecondary)
                                 .padding(Horizontal, 20)  // as the names of places above it
                                 .padding(Vertical, 8)
                                 .role(Role::group)
                                 .label(std::move(label))
                                 .tag(std::move(tag)),
                             Divider().padding(Horizontal, 20)});
}

// --- Headers

View SectionHeader::body() const {
  const View all = HStack({.gap = 2}, {"View All", Icon("chevron.right", IconSize::small)})
                       .font(Subheadline, Weight::medium)
                       .color(QvlColor::accent);
  const View name =
      VStack({.gap = 2, .align = Leading},
             {Text(title).serif(Title).color(QvlColor::ink),
              If(subtitle,
                 [](const std::string& text) { return Text(text).font(Subheadline).color(QvlColor::inkSecondary); })})
          .combine()
          .heading();
  const View link =
      If(viewAll, [&] { return Button(all, viewAll).buttonLook(PlainButton).label("View all " + title); });
  const View line = HStack({.align = Baseline}, {name, Spacer(12), link});
  if (!qvlLargeText() || !link) return line;
  return FirstThatFits(Axis::horizontal, {line, VStack({.align = Leading}, {name, link})});
}

View DetailCaption(const std::string& text) {
  return Text(text).font(Caption, Weight::medium).color(QvlColor::inkSecondary);
}

View PageSectionTitle(std::string title, std::optional<std::string> trailing) {
  return HStack({.align = Baseline},
                {Text(std::move(title)).serif(Title).color(QvlColor::ink).heading(),
                 If(trailing,
                    [](const std::string& text) { return Text(text).font(Subheadline).color(QvlColor::inkSecondary); }),
                 Spacer()})
      .padding(Bottom, 8)
      .with(qvlRule());
}

View ProgressLine::body() const {
  const double part = std::clamp(percent, 0, 100) / 100.0;
  const std::string figure = label.value_or(std::to_string(percent) + '%');
  const View bar =
      Geometry([part, percent = percent](Size size) {
        return Filled(capsule(), QvlColor::accent).frame(size.w * part, size.h).animate(QvlMotion::standard, percent);
      })
          .background(QvlColor::rule, capsule())
          .frame(Ideal, 4);
  return HStack({bar, Text(figure).font(Caption, Weight::medium).equalDigits().color(QvlColor::inkSecondary).fixed()})
      .combine()
      .label("Progress")
      .value(label.value_or(std::to_string(percent) + " percent"));
}

// --- Buttons

static const Environment<Pill> nearestPill{Pill()};

static View pill(const ButtonState& button) {
  const Pill pill = nearestPill;
  const bool card = pill.size == Pill::card;
  const Color quiet = QvlColor::ink.opacity(button.hovered ? 0.11 : 0.07);
  View label = button.label;
  if (button.menu) label = HStack({.gap = 6}, {label, Icon("chevron.down", IconSize::small).silent()});
  label = label.font(card ? Subheadline : Callout, card ? Weight::semibold : Weight::automatic)
              .lines(1)
              .shrink(0.6)
              .color(pill.prominent ? pill.ink : QvlColor::ink)
              .padding(Horizontal, 16)
              .padding(Vertical, card ? 9 : 8)
              .limit({.max_w = pill.fills ? Unbounded : Ideal, .min_h = card ? 36.0 : 30.0});
  if (pill.prominent)
    label = label.background(pill.tint.opacity(button.hovered ? 0.9 : 1), QvlShape::capsule);
  else
    label = card ? label.background(button.hovered ? QvlColor::ink.opacity(0.05) : Clear, QvlShape::capsule)
                       .border(QvlColor::rule, 1, QvlShape::capsule)
                 : label.background(quiet, QvlShape::capsule);
  return label.opacity(!button.enabled ? 0.4 : button.pressed ? 0.75 : 1);
}

Modifier qvlPill(Pill options) {
  return [=](const View& button) { return button.buttonLook({pill}).environment(nearestPill, options); };
}

const ButtonLook LegibleButton{[](const ButtonState& button) { return button.label; }};

// --- Forms

View IssueLabel(const std::string& said) {
  const std::string message = readable(core::FieldIssue{.message = said});
  return Label(message, "exclamationmark.triangle.fill")
      .font(Caption)
      .color(QvlColor::red)
      .fixed(false, true)
      .combine()
      .label("Problem: " + message)
      .live();
}

View LoadFailure(const std::string& why, Action again) {
  return HStack(
             {.gap = 12},
             {Label(why, "exclamationmark.icloud").color(QvlColor::inkSecondary).fixed(false, true),
              If(again,
                 [&] { return Button("Try Again", again).buttonLook(PlainButton).color(QvlColor::accent).fixed(); })})
      .font(Subheadline);
}

View FlowTags::body() const {
  const std::vector<std::string> now = tags.get();
  if (now.empty()) return Text("No tags").color(QvlColor::inkSecondary);
  const View chips = ForEach(now, [this](const std::string& tag) {
    const auto remove = [tags = tags, tag] {
      auto rest = tags.get();
      std::erase(rest, tag);
      tags.set(std::move(rest));
    };
    return Button(HStack({.gap = 4}, {Text(tag), Icon("xmark", IconSize::small)}), remove)
        .controlSize(ControlSize::small)
        .label("Remove tag " + tag)
        .id(tag);
  });
  return FirstThatFits(Axis::both, {HStack({chips}), VStack({.align = Leading}, {chips})});
}

}  // namespace app
