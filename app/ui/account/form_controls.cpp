/*
 * Builds the fields, buttons and scrolling page of the account forms, from functions and small
 * structs that return views. A FloatingField writes through the bindings it is given and shows its
 * error under its line. AccountForm stacks a title and the caller's fields in a scroll view and
 * pins the actions below it: noteMore turns the scroll position into a flag, and edged shows a
 * rule above the actions while that flag is set. formColumn limits the fields and the actions of
 * PinnedActions to the same width, so that their edges line up.
 */
#include "app/ui/account/form_controls.h"

#include "app/ui/design/looks.h"
#include "core/model/web_site.h"

namespace app {

// --- Fields

View FloatingField::body() const {
  // The label moves up when the field has focus or holds text; otherwise it lies where the text
  // will be, in the manner of a placeholder.
  const bool active = focused.get(), floats = active || !text.get().empty(), wrong = !error.empty();
  // The line takes 2 in height either way: 2 thick without padding, or 1 thick with 1 below it.
  const bool thick = active || wrong;  // what stands below does not move for it
  const double size = letterGrowth();
  const Color line = wrong ? QvlColor::red : active ? QvlColor::accent : QvlColor::inkTertiary.opacity(0.5);
  // Silent because the field below carries the same label, and open to the mouse because it lies
  // over that field and would otherwise catch its clicks.
  const View name = Text(label)
                        .font(floats ? Caption : Body, floats ? Weight::medium : Weight::automatic)
                        .color(wrong || active ? line : QvlColor::inkSecondary)
                        .offset(0, floats ? -15 * size : 0)
                        .silent()
                        .mouseThrough();
  // The "@" is made transparent, not left out, so it keeps its width and the text does not shift
  // when it appears.
  const View row =
      HStack({If(kind == handle,
                 [&] { return Text("@").font(Body).color(QvlColor::inkSecondary).opacity(floats ? 1 : 0).silent(); }),
              Field(text, {.secure = kind == password, .plain = true, .submit = submit})
                  .font(Body)
                  .color(QvlColor::ink)
                  .focus(focused)
                  .focusWhen(retries)
                  .label(label)
                  .hint(error)})
          .padding(Top, 14 * size);
  // The row is at least 50 high, more with larger letters, and a tap anywhere on it gives the
  // field focus, not just one on the text.
  return VStack({.gap = 4, .align = Leading},
                {ZStack(Leading, {row, name}).fillWidth(Leading).limit({.min_h = 50 * size}).onTap([focused = focused] {
                   focused.set(true);
                 }),
                 Filled(rectangle(), line).frame(Ideal, thick ? 2 : 1).padding(Bottom, thick ? 0 : 1),
                 If(wrong, [&] { return IssueLabel(error).tag("error-" + label); })})
      .id(label)
      .animate(QvlMotion::pick(QvlMotion::quick), floats)
      .animate(QvlMotion::pick(QvlMotion::quick), error);
}

// --- Buttons

static View round(const ButtonState& button) {
  return button.label.font(Body, Weight::semibold)
      .frame(36, 36)
      .glass(circle())
      .border(QvlColor::rule, 1, circle())
      .opacity(button.pressed ? 0.6 : 1);
}
View BackButton(Action back) {
  return Button(Icon("chevron.left"), std::move(back))
      .buttonLook({round})
      .label("Back")
      .tooltip("Back (Alt+Left)")
      .shortcut("Alt+Left");
}

// Being disabled is checked before being pressed, so a disabled button stays at 0.4. Hovering is
// left to the callers, which change the ground they pass in.
static View wide(const ButtonState& button, Color ink, Color ground) {
  return button.label.font(Body, Weight::semibold)
      .color(ink)
      .padding(Horizontal, 16)
      .padding(Vertical, 10)
      .fillWidth()
      .limit({.min_h = 44})
      .background(ground, QvlShape::capsule)
      .opacity(!button.enabled  ? 0.4
               : button.pressed ? 0.75
                                : 1);
}
static View primary(const ButtonState& button) {
  return wide(button, QvlColor::onAccent, QvlColor::accent.opacity(button.hovered ? 0.9 : 1));
}
static View secondary(const ButtonState& button) {
  return wide(button, QvlColor::ink, QvlColor::ink.opacity(button.hovered ? 0.11 : 0.07));
}
View PrimaryButton(std::string title, Action action) {
  return Button(std::move(title), std::move(action), ButtonRole::standard).buttonLook({primary});
}
View SecondaryButton(std::string title, Action action) {
  return Button(std::move(title), std::move(action)).buttonLook({secondary});
}
View QuietButton(const std::string& text, const std::string& bold, Action action) {
  return Button(Text({{.text = text + " "}, {.text = bold, .weight = Weight::bold}}), std::move(action))
      .buttonLook(PlainButton)
      .font(Subheadline)
      .color(QvlColor::inkSecondary)
      .textAlign(Center);
}

// The padding lies inside the limit, so the content gets at most 480 - 2 * 24 = 432, the width
// that AccountForm counts with for its back button.
View formColumn(const View& content) { return content.padding(Horizontal, 24).limit({.max_w = 480}).fillWidth(); }
// The background comes after formColumn and so spans the whole width, not just the column; form
// content scrolling beneath stays hidden at the sides too.
View PinnedActions(View primary, View secondary) {
  return VStack({.gap = 12}, {std::move(primary), std::move(secondary)})
      .fillWidth()
      .padding(Top, 12)
      .padding(Bottom, 32)
      .with(formColumn)
      .background(QvlColor::paper);
}

// The hint shares a stack with the first button, as PinnedActions takes just two views.
View BrowserActions(std::string text, Action openAgain, Action cancel) {
  const View hint = Text(std::move(text)).font(Callout).color(QvlColor::ink).live();
  return PinnedActions(VStack({.gap = 12}, {hint, PrimaryButton("Open Again", std::move(openAgain))}),
                       SecondaryButton("Cancel", std::move(cancel)));
}

// The fields end in a bottom padding of 12, so with 12 or less left to scroll nothing but blank
// space is hidden and the flag goes off.
std::function<void(const ScrollPlace&)> noteMore(Binding<bool> more) {
  return [more = std::move(more)](const ScrollPlace& now) { more.set(now.left() > 12); };
}
// An overlay takes no room, and the rule is faded instead of removed, so the actions stay in place
// when it comes and goes.
View edged(const View& actions, bool more) {
  return actions.overlay(Filled(rectangle(), QvlColor::rule).frame(Ideal, 1).opacity(more ? 1 : 0), Top, false);
}

// --- The form

View BannerText(const std::string& message) {
  return HStack({.align = Top}, {Icon("exclamationmark.circle").silent(), Text(message).fixed(false, true)})
      .font(Subheadline)
      .color(QvlColor::ink)
      .padding(12)
      .fillWidth(Leading)
      .with(qvlFill(QvlColor::red.opacity(0.1), rounded(QvlRadius::m)))
      .padding(Top, 8)
      .live()
      .tag("auth-banner");
}

View AccountForm::body() const {
  // The form is copied into the closure, which runs when the size is known and may do so after
  // this value is gone.
  return Geometry([form = *this, continues = continues.bind()](Size size) {
    // Where there is room the way back stands beside the title, so that a usual window shows all fields.
    constexpr double margin = 52;
    // 480 + 2 * 52 = 584 is the least width for this. The fields are then 432 wide with 76 on
    // either side, and the back button starts 52 to their left; being 36 wide, it leaves a gap of
    // 16.
    const bool beside = size.w >= 480 + 2 * margin;
    const View back = BackButton(form.back);
    Views all{If(!beside, [&] { return back.padding(Bottom, 12); }),
              Text(form.title).serif(Display).color(QvlColor::ink).fixed(false, true).heading(),
              Text(form.subtitle).font(Body).color(QvlColor::inkSecondary).fixed(false, true).padding(Bottom, 12)};
    all.insert(all.end(), form.fields.begin(), form.fields.end());
    const View fields = VStack({.gap = 16, .align = Leading}, std::move(all))
                            .fillWidth(Leading)
                            .padding(Top, beside ? 20 : 12)
                            .padding(Bottom, 12)
                            .with(formColumn);
    // Both places for the back button are inside the scrolled content, so it moves away with the
    // title.
    const View content = ZStack(
        Top, {If(beside, [&] { return back.padding(Top, 27).fillWidth(Leading).frame(432 + 2 * margin); }), fields});
    return Scroll(Axis::vertical, content, {.moved = noteMore(continues), .to = form.to, .toward = AllSides})
        .fill(Top)
        .pinned(Bottom, edged(form.actions, continues.get()));
  });
}

// --- Consent

std::vector<Run> agreement(std::string lead) {
  return {{.text = std::move(lead) + " the "},
          {.text = "Terms of Use", .color = QvlColor::accent, .link = model::web_page("/terms")},
          {.text = " and "},
          {.text = "Privacy Policy", .color = QvlColor::accent, .link = model::web_page("/privacy")},
          {.text = "."}};
}

View TermsToggle::body() const {
  const bool on = accepted.get();
  const double size = letterGrowth();
  // Shared by the box and the sentence. It reads the value when tapped, not the one drawn, so two
  // quick taps cancel each other even before a redraw.
  const Action toggle = [accepted = accepted] { accepted.set(!accepted.get()); };
  const View box = Button(Icon(on ? "checkmark.square.fill" : "square")
                              .font(Title3)
                              .color(on ? QvlColor::accent : QvlColor::inkSecondary)
                              .frame(22 * size, 22 * size),
                          toggle)
                       .buttonLook(PlainButton)
                       .label("Agree to the Terms of Use and Privacy Policy")
                       .value(on ? "Checked" : "Unchecked")
                       .role(Role::toggle)
                       .selected(on)
                       .focus(focused)
                       .tag("accept-terms");
  // The error is indented by the gap of 12 and the width of the box, 34 in all at normal letter
  // size, to line up with the sentence.
  return VStack({.gap = 4, .align = Leading},
                {HStack({.gap = 12, .align = Top}, {box, Text(agreement("I agree to"))
                                                             .font(Subheadline)
                                                             .color(QvlColor::ink)
                                                             .fixed(false, true)
                                                             .padding(Top, 3)
                                                             .onTap(toggle)}),
                 If(!error.empty(), [&] { return IssueLabel(error).padding(Leading, 12 + 22 * size); })});
}

View PasswordMeter::body() const {
  // The number of bars lit out of four. One is added so that a strength of 0 still lights a bar,
  // which is red if the password is refused.
  const int level = int(check.strength) + 1;
  const bool refused = check.strength == model::PasswordStrength::unacceptable;
  Views parts;
  for (int i = 0; i < 4; ++i)
    parts.push_back(Filled(capsule(), i >= level ? QvlColor::well
                                      : refused  ? QvlColor::red
                                                 : QvlColor::accent)
                        .frame(Ideal, 4));
  // The bars say nothing by themselves, so the whole is combined into one element whose spoken
  // value is the hint.
  return VStack({.gap = 4, .align = Leading},
                {HStack({.gap = 4}, std::move(parts)), Text(check.hint)
                                                           .font(Footnote)
                                                           .color(refused ? QvlColor::red : QvlColor::inkSecondary)
                                                           .fixed(false, true)})
      .animate(QvlMotion::pick(QvlMotion::quick), level)
      .combine()
      .label("Password strength")
      .value(check.hint)
      .live();
}

}  // namespace app
