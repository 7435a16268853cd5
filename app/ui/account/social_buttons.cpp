/*
 * Draws the ways to sign in that stand above the email form: Apple, Google, a passkey where
 * `passkey` is set, then the agreement and a dividing line. `provider` builds each button from a
 * title and an icon and picks one of two looks, which share their shape through `look`. A press
 * calls the model, which starts the request, and the whole column is disabled while the model is
 * busy.
 */
#include "app/ui/account/social_buttons.h"

#include "app/ui/account/form_controls.h"

namespace app {

// The provider's published mark, on a field of 48 x 48.
static View GoogleMark(double size) {
  // One colour and one outline. Each outline ends at the point where it began, so no closing step
  // is needed.
  struct Piece {
    Color color;
    Path steps;
  };
  // Built on the first call and shared by later ones, in unscaled coordinates.
  static const std::vector<Piece> pieces{
      {Color::hex(0xEA4335),
       {{PathStep::move, {24, 9.5}},
        {PathStep::curve, {27.54, 9.5}, {30.71, 10.72}, {33.21, 13.1}},
        {PathStep::line, {40.06, 6.25}},
        {PathStep::curve, {35.9, 2.38}, {30.47, 0}, {24, 0}},
        {PathStep::curve, {14.62, 0}, {6.51, 5.38}, {2.56, 13.22}},
        {PathStep::line, {10.54, 19.41}},
        {PathStep::curve, {12.43, 13.72}, {17.74, 9.5}, {24, 9.5}}}},
      {Color::hex(0x4285F4),
       {{PathStep::move, {46.98, 24.55}},
        {PathStep::curve, {46.98, 22.98}, {46.83, 21.46}, {46.6, 20}},
        {PathStep::line, {24, 20}},
        {PathStep::line, {24, 29.02}},
        {PathStep::line, {36.94, 29.02}},
        {PathStep::curve, {36.36, 31.98}, {34.68, 34.5}, {32.16, 36.2}},
        {PathStep::line, {39.89, 42.2}},
        {PathStep::curve, {44.4, 38.02}, {46.98, 31.84}, {46.98, 24.55}}}},
      {Color::hex(0xFBBC05),
       {{PathStep::move, {10.53, 28.59}},
        {PathStep::curve, {10.05, 27.14}, {9.77, 25.6}, {9.77, 24}},
        {PathStep::curve, {9.77, 22.4}, {10.04, 20.86}, {10.53, 19.41}},
        {PathStep::line, {2.55, 13.22}},
        {PathStep::curve, {0.92, 16.46}, {0, 20.12}, {0, 24}},
        {PathStep::curve, {0, 27.88}, {0.92, 31.54}, {2.56, 34.78}},
        {PathStep::line, {10.53, 28.59}}}},
      {Color::hex(0x34A853),
       {{PathStep::move, {24, 48}},
        {PathStep::curve, {30.48, 48}, {35.93, 45.87}, {39.89, 42.19}},
        {PathStep::line, {32.16, 36.19}},
        {PathStep::curve, {30.01, 37.64}, {27.24, 38.49}, {24, 38.49}},
        {PathStep::curve, {17.74, 38.49}, {12.43, 34.27}, {10.53, 28.58}},
        {PathStep::line, {2.55, 34.77}},
        {PathStep::curve, {6.51, 42.62}, {14.62, 48}, {24, 48}}}},
  };
  // A size of 18 gives a scale of 0.375, which takes the middle of the field, (24, 24), to (9, 9).
  const double scale = size / 48;
  const auto at = [scale](Point p) { return Point{p.x * scale, p.y * scale}; };
  Views all;
  for (const Piece& piece : pieces) {
    // A copy is scaled, since the shared table has to serve other sizes too.
    Path steps = piece.steps;
    for (PathStep& step : steps) step = {step.kind, at(step.a), at(step.b), at(step.c)};
    // Every piece gets the same full frame, not one of its own extent, so that the stack lays them
    // over each other in register.
    all.push_back(Filled(path(std::move(steps)), piece.color).frame(size, size));
  }
  return ZStack(std::move(all)).silent();
}

// A press fades the ground alone, to 0.85, and leaves the title at full strength; a disabled
// button fades as a whole, to 0.6. The height of 48 is a minimum, so larger text can make the
// button grow.
static View look(const ButtonState& button, Color ink, Color ground, Color edge) {
  return button.label.font(Body, Weight::semibold)
      .color(ink)
      .padding(Horizontal, 16)
      .limit({.min_h = 48})
      .background(ground.opacity(button.pressed ? 0.85 : 1), QvlShape::capsule)
      .border(edge, 1, QvlShape::capsule)
      .opacity(button.enabled ? 1 : 0.6);
}
// Ink and ground hold the same two values in opposite order, so the title contrasts with the
// ground in both halves of the pair. The clear edge keeps the border of the outlined look without
// showing it.
static View filled(const ButtonState& button) {
  return look(button, Color::pair(0xFFFFFF, 0x000000), Color::pair(0x000000, 0xFFFFFF), Clear);
}
static View outlined(const ButtonState& button) {
  return look(button, QvlColor::ink, QvlColor::paper, QvlColor::inkTertiary.opacity(0.45));
}

// The title stands in the middle of the button, wherever the icon is, or beside it where that leaves no room.
static View provider(const std::string& title, View icon, const char* tag, Action action, bool fills = false) {
  // Both views are used twice below, once in each arrangement.
  const View mark = icon.font(Title3).silent(), name = Text(title);
  // The title is padded equally on both sides: this keeps it clear of the icon at the leading edge
  // and still in the middle. The padding grows with the text, so a `textScale` of 1.5 makes it 39
  // on each side.
  const View centred = ZStack(Leading, {name.fillWidth().padding(Horizontal, 26 * textScale), mark});
  // The centred arrangement comes first and wins where it fits; otherwise icon and title stand in
  // a row, which needs no empty space opposite the icon.
  return Button(FirstThatFits(Axis::horizontal, {centred, HStack({mark, name}).fillWidth()}), std::move(action))
      .buttonLook({fills ? filled : outlined})
      .label(title)
      .tag(tag);
}

static View OrRule(const std::string& text) {
  // The same line stands on both sides of the text. The text is fixed at its own size, so the
  // lines take up what width is left.
  const View rule = Filled(rectangle(), QvlColor::inkTertiary.opacity(0.35)).frame(Ideal, 1);
  return HStack({.gap = 12}, {rule, Text(text).font(Footnote).color(QvlColor::inkSecondary).fixed(), rule}).silent();
}

View SocialSignInButtons::body() const {
  using interface::SocialProvider;
  // The handlers hold the model's address and not `this`, so they do not depend on this small view
  // staying in place. The model itself must outlive the buttons.
  AuthModel* const m = &model;
  // Apple's button alone passes `true` for `fills`; the others take the outlined look. Google's
  // mark is drawn at a given size instead of following a font, hence its own factor of
  // `textScale`.
  return VStack({.gap = 12}, {provider(
                                  "Continue with Apple", Icon("apple.logo"), "continue-with-apple",
                                  [m] { m->signIn(SocialProvider::apple); }, true),
                              provider("Continue with Google", GoogleMark(18 * textScale), "continue-with-google",
                                       [m] { m->signIn(SocialProvider::google); }),
                              If(passkey,
                                 [m] {
                                   return provider("Sign in with a passkey", Icon("person.badge.key"),
                                                   "sign-in-with-passkey", [m] { m->signInWithPasskey(); });
                                 }),
                              Text(agreement("By continuing, you agree to"))
                                  .font(Footnote)
                                  .color(QvlColor::inkSecondary)
                                  .textAlign(Center)
                                  .fixed(false, true),
                              OrRule("or use your email").padding(Top, 8)})
      .disabled(model.busy);
}

}  // namespace app
