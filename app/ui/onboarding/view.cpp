/*
 * Puts the onboarding sheet over a window's content and frames each step in it: a bar with back,
 * progress and skip, a scrolling page, and the buttons below. The presenter opens the sheet from
 * the state of Onboarding, and OnboardingView then rebuilds itself from OnboardingModel, whose
 * current step picks the controls and the picture. Buttons do no more than call the model, which
 * changes the step or reports what was refused. A refusal comes back as a banner or a field's
 * issue, and the page scrolls to it.
 */
#include "app/ui/account/form_controls.h"
#include "app/ui/design/samples.h"
#include "app/ui/onboarding/steps.h"

namespace app {

using Step = OnboardingModel::Step;

// --- Pictures

static View badge(const char* symbol, double size) {
  return Icon(symbol).color(QvlColor::accent).frame(size, size).background(QvlColor::accent.opacity(0.12), circle());
}

static View sampleCard(const View& symbol, const char* text) {
  return HStack({.gap = 12}, {symbol, Text(text).font(Subheadline).color(QvlColor::ink), Spacer()})
      .padding(12)
      .glass(QvlShape::card)
      .border(QvlColor::rule, 1, QvlShape::card)
      .limit({.max_w = 360});
}

static View PasskeyArt() {
  return VStack(
      {.gap = 12},
      {badge("person.badge.key", 88).font({.size = 44}),
       sampleCard(Icon("person.badge.key").color(QvlColor::accent), "Sign in to Quarrendel").weight(Weight::medium)});
}

static View NotificationArt() {
  return VStack({sampleCard(badge("person.badge.plus", 28), "Mira followed you"),
                 sampleCard(badge("heart", 28), "Theo liked your review of Middlemarch"),
                 sampleCard(badge("bubble.left", 28), "New reply in Thursday Book Club")});
}

static View DoneArt() {
  return BookFanArt{{{"Jane Eyre", "Charlotte Brontë"}, {"Moby-Dick", "Herman Melville"}, {"Emma", "Jane Austen"}}, 96};
}

// Three steps have a picture, and the rest leave here with an empty view. A step added to this
// test also needs its own case in the choice below, or it would get the notification cards.
static View artOf(Step step) {
  if (step != Step::passkey && step != Step::notifications && step != Step::done) return {};
  const View art = step == Step::passkey ? PasskeyArt() : step == Step::done ? DoneArt() : NotificationArt();
  return art.fillWidth().padding(Vertical, 24).silent();
}

// --- The frame

static View ProgressSegments(std::uint32_t position, std::uint32_t count) {
  // Positions count from 1, so position 3 of 5 fills three segments and leaves two pale. A count
  // of 0 draws none.
  Views segments;
  for (std::uint32_t i = 1; i <= count; ++i)
    segments.push_back(Filled(capsule(), i <= position ? QvlColor::accent : QvlColor::well).frame(Ideal, 4));
  return HStack({.gap = 4}, std::move(segments))
      .animate(QvlMotion::pick(QvlMotion::standard), position)
      .combine()
      .label("Step " + std::to_string(position) + " of " + std::to_string(count));
}

static View OnboardingTopBar(OnboardingModel& m) {
  const model::OnboardingScreen& screen = m.screen;
  // An empty square stands in for a missing back or skip button, so the row keeps three parts and
  // the progress stays between them.
  const View nothing = Filled({}, Clear).frame(36, 36);
  const View skip = Button("Skip", [&m] { m.skipAll(); })
                        .buttonLook(PlainButton)
                        .font(Subheadline, Weight::medium)
                        .color(QvlColor::inkSecondary)
                        .fixed()
                        .hint("Skips the rest of setup")
                        .tag("onboarding-skip");
  // A step without a position gets a spacer in place of the progress. The whole bar is disabled
  // while the model is busy, so nobody can go back or skip in the middle of a save.
  return HStack({.gap = 16}, {screen.can_go_back ? BackButton([&m] { m.back(); }) : nothing,
                              screen.position ? ProgressSegments(*screen.position, screen.count) : Spacer(),
                              screen.step == Step::done ? nothing : skip})
      .disabled(m.busy)
      .padding(Top, qvlPhone ? 8 : 20)
      .padding(Bottom, 8)
      .with(formColumn);
}

// Steps without controls are listed by name and not left to a default, which lets the compiler
// warn when a new step isn't handled. They give an empty view, which the page tests for before
// adding padding.
static View controlsOf(OnboardingModel& m) {
  switch (m.step()) {
    case Step::profile: return ProfileStep{m};
    case Step::privacy: return PrivacyStep(m);
    case Step::calibre: return CalibreStep(m);
    case Step::goal: return GoalStep(m);
    case Step::reading_now:
    case Step::loved: return BookPickStep(m);
    case Step::friends: return FriendsStep(m);
    case Step::passkey:
    case Step::goal_set:
    case Step::notifications:
    case Step::done: break;
  }
  return {};
}

// While a passkey is being added in the browser, the usual buttons give way to opening the page
// again or cancelling.
static View actions(OnboardingModel& m) {
  if (m.inBrowser())
    return BrowserActions(
        "Finish adding the passkey in your browser.", [&m] { m.openAgain(); }, [&m] { m.cancelPasskey(); });
  const Action nothing = [] {};  // for a second click: the next step may have the same buttons
  const auto secondary = [&](const std::string& title) {
    return Button(Text(title).fillWidth(), [&m] { m.secondary(); })
        .buttonLook(PlainButton)
        .font(Body, Weight::medium)
        .color(QvlColor::inkSecondary)
        .onDoubleTap(nothing)
        .disabled(m.busy)
        .tag("onboarding-secondary");
  };
  // Being busy changes the title, while canContinue() alone decides whether the button can be
  // pressed. The second button appears just when the screen names one.
  return PinnedActions(PrimaryButton(m.busy ? "Saving…" : m.screen->primary, [&m] { m.primary(); })
                           .onDoubleTap(nothing)
                           .disabled(!m.canContinue())
                           .tag("onboarding-primary"),
                       If(m.screen->secondary, secondary));
}

namespace {

// Holds what belongs to the page and not to the model: the id to scroll to, and whether the page
// goes on beneath the buttons, which sets the edge drawn above them.
struct OnboardingView {
  OnboardingModel& model;
  State<std::string> seen{};
  State<bool> continues{false};  // below the buttons

  View step(OnboardingModel& m) const {
    const model::OnboardingScreen& screen = m.screen;
    const std::string banner = m.banner();
    const View controls = controlsOf(m), art = artOf(screen.step);
    // Called twice, with an empty view and with the picture, so that both layouts are ready when
    // the height becomes known.
    const auto content = [&](const View& above) {
      return VStack({.gap = 16, .align = Leading},
                    {above, Text(screen.title).serif(Display).color(QvlColor::ink).fixed(false, true).heading().live(),
                     Text(screen.subtitle).font(Body).color(QvlColor::inkSecondary).fixed(false, true),
                     controls ? controls.padding(Top, 12) : View(),
                     If(!banner.empty(), [&] { return BannerText(banner).id("banner"); })})
          .fillWidth(Leading)
          .padding(Top, 12)
          .padding(Bottom, 24)
          .with(formColumn);
    };
    // What was refused comes into sight; a field's id is its label.
    const std::string refused = !banner.empty()                    ? "banner"
                                : !m.issue("handle").empty()       ? "Handle"
                                : !m.issue("display_name").empty() ? "Name"
                                                                   : "";
    // Everything is captured by value or as a binding, since this runs after step() has returned,
    // once there is a size. The limit grows with the text: at a textScale of 1.5 it is 600, so a
    // room 560 high shows the words without the picture.
    const auto page = [words = content({}), all = content(art), enough = 400 * textScale,
                       moved = noteMore(continues.bind()), to = seen.bind()](Size room) {
      // In a low window the words come before the picture.
      return Scroll(Axis::vertical, room.h < enough ? words : all, {.moved = moved, .to = to, .toward = AllSides});
    };
    // The banner's text is watched along with the target, because a second, different banner has
    // the same target "banner" and would otherwise cause no new scroll. The id changes with the
    // step, so each step comes in as a new page with its transition.
    const View shown = Geometry(page)
                           .fill(Top)
                           .onChange(std::pair(banner, refused), [refused, seen = seen.bind()] { seen.set(refused); })
                           .transition({.from = reducedMotion ? Center : Trailing})
                           .id(std::to_string(int(screen.step)));
    return VStack({.gap = 0}, {OnboardingTopBar(m), ZStack({shown}).clip(), edged(actions(m), continues)});
  }

  View body() const {
    OnboardingModel& m = model;
    // The view for a goal just set replaces the bar and the buttons too, so it has to bring its
    // own way forward.
    return ZStack({m.step() == Step::goal_set ? View(GoalSetBeat{m}) : step(m)})
        .fill()
        .background(QvlColor::paper)
        .animate(QvlMotion::pick(QvlMotion::standard), m.step())
        .keepOpen();
  }
};

}  // namespace

View OnboardingPresenter::body() const {
  Onboarding& onboarding = library.get<Onboarding>();
  const auto platform = qvlPhone ? model::OnboardingPlatform::phone : model::OnboardingPlatform::desktop;
  // The sheet's builder dereferences steps, so they must exist before isShown turns true. The
  // actions hold onboarding by reference to the library's own object, not to this short-lived
  // presenter.
  return content
      .sheet(onboarding.isShown.bind(), [&onboarding] { return OnboardingView{*onboarding.steps}; },
             {.width = 540, .height = 680})
      .task(onboarding.isDue(), [&onboarding, platform] { onboarding.check(platform); });
}

}  // namespace app
