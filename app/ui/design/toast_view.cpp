/*
 * Draws a toast, and lays the current one of a ToastCenter over an edge of the page.
 * ToastHost::body reads the centre's current toast and builds a QvlToastView whose action, dismiss
 * and hold lead back to the centre, so the view does not decide how long a toast lives. Pointer
 * events go through swiped, which shifts the card and calls dismiss after a long enough pull.
 * Through takesUndoKey the other toasts give up Ctrl+Z while the centre shows an undo toast.
 */
#include "app/ui/design/toast_view.h"

#include <cmath>

#include "view/touch.h"

namespace app {

static const Environment<bool> takesUndoKey{true};

static View surface(const View& toast) {
  const Shape& shape = QvlShape::largeCard;
  const View card = toast.background(QvlColor::surface, shape).border(QvlColor::rule, 1, shape);
  return qvlStatic ? card : card.shadow({});
}

// A finger throws it to either side.
bool QvlToastView::swiped(const PointerEvent& event) const {
  constexpr double far = 60, away = 500;
  // `from` is set only by a press that may become a swipe on a toast that can be closed. Its
  // having a value is what marks a drag in progress, so a move without such a press ends at the
  // next line.
  if (event.kind == PointerEvent::press && dismiss && gesture() == Gesture::swipe) from = event.at.x;
  if (!*from) return false;  // the mouse passes by
  pulled = event.at.x - **from;
  if (event.kind == PointerEvent::press || event.kind == PointerEvent::move) return true;
  from = std::nullopt;
  // The sign of the pull is kept: let go at -75 the card flies on to -500 and is dismissed, let go
  // at 40 it returns to 0.
  const bool isThrown = std::abs(pulled) > far;
  pulled = isThrown ? std::copysign(away, pulled) : 0;
  // The card's animation is tied to `lifts`, not to `pulled`. So the card follows the finger
  // directly during a move and glides only once it is let go.
  lifts = lifts + 1;
  if (isThrown) dismiss();
  return true;
}

View QvlToastView::body() const {
  const auto holding = [this](const Binding<bool>& on) {
    // Writes the view's own state and passes the change on. Pointer and keys are wrapped one by
    // one, so a toast that has both is held twice, and its time runs again only after both have
    // left.
    return Binding<bool>{on.get, [set = on.set, hold = hold](bool now) {
                           set(now);
                           if (hold) hold(now);
                         }};
  };
  const View button = Button(Text(actionTitle).font(Callout, Weight::semibold).color(tint), action)
                          .buttonLook(PlainButton)
                          .tag("toast-action");
  const View close =
      Button(Icon("xmark").font(Footnote, Weight::semibold).color(QvlColor::inkSecondary).frame(28, 28), dismiss)
          .buttonLook(PlainButton)
          .label("Dismiss");
  // The title itself decides who gets the key, so a button with another wording has no shortcut.
  const bool hasKey = actionTitle == "Undo" && takesUndoKey && !qvlStatic;
  // The card fades as it is pulled: at 60 points its opacity is 0.75, and from 144 points on it
  // stays at 0.4.
  const View card =
      HStack({.gap = 12},
             {progress ? progress : Icon(symbol).font(Body).color(tint).silent(),
              Text(message)
                  .font(Callout)
                  .color(QvlColor::ink)
                  .lines(qvlLargeText() ? 0
                         : qvlPhone     ? 5
                                        : 3)
                  .fixed(false, true),
              Spacer(8), If(!actionTitle.empty(), [&] { return hasKey ? button.shortcut("Ctrl+Z") : button; }),
              If(dismiss, [&] { return close; })})
          .padding(Leading, 16)
          .padding(Trailing, dismiss ? 8 : 16)
          .padding(Vertical, 8)
          .limit({.min_h = 48})
          .with(surface)
          .offset(pulled, 0)
          .opacity(1 - std::min(0.6, std::abs(pulled) / 240))
          .animate(QvlMotion::pick(QvlMotion::quick), *lifts);
  return ZStack({card})  // stays where the finger is measured
      .onPointer([this](const PointerEvent& event) { return swiped(event); })
      .onHover(holding(pointed.bind()))
      .focus(holding(keyed.bind()))
      .live()
      .with([&](const View& toast) { return dismiss ? toast.action("Dismiss", dismiss) : toast; })
      .tag("toast");
}

View ToastHost::body() const {
  // With showsCentres off, the centre's toast also counts for nothing below: no fade behind it,
  // and Ctrl+Z stays with the others.
  const auto toast = showsCentres ? center.current.get() : std::nullopt;
  const View shown = If(toast, [&](const ToastCenter::Toast& now) {
    return View(QvlToastView{.message = now.message,
                             .symbol = now.symbol(),
                             .tint = now.style == ToastCenter::Style::failure ? QvlColor::orange : QvlColor::accent,
                             .actionTitle = now.actionTitle,
                             .action = [&center = center] { center.performAction(); },
                             .dismiss = [&center = center] { center.dismiss(); },
                             .hold = [&center = center](bool on) { center.hold(on); }})
        .transition({.from = reducedMotion ? Center : edge})
        .id(now.id);
  });
  // The reader's own last change is meant, not what an e-reader or an open book has brought.
  const bool isOwn = toast && toast->actionTitle == "Undo";
  // The page fades away towards its edge, so that no half of a button looks out there.
  const Color page = QvlColor::paper;
  // Runs from the inner side to the edge, clear at first, nearly solid at 0.6 of the way. For Top
  // that is upwards, from y = 1 to y = 0; for another edge it is downwards.
  const Gradient fade{.stops = {{page.opacity(0), 0}, {page.opacity(0.95), 0.6}, {page, 1}},
                      .from = {0, edge == Top ? 1.0 : 0.0},
                      .to = {0, edge == Top ? 0.0 : 1.0}};
  return VStack({.gap = 8}, {others ? others.environment(takesUndoKey, !isOwn) : others, shown})
      .padding(Horizontal, 16)
      .padding(edge, toast || others ? 16 : 0)
      .limit({.max_w = 560})
      .fillWidth()
      .background(If(toast, [&] { return Filled(rectangle(), fade).mouseThrough().silent().transition(); }), Center)
      .animate(QvlMotion::pick(QvlMotion::standard), toast);
}

}  // namespace app
