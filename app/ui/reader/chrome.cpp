/*
 * Builds the controls that lie over the page of an open book: a bar of tools above, a slider for
 * the place below, and a banner for notices. The views read the shared ReaderModel and act through
 * its fields and methods; of their own they keep just the part dragged to and the banner's last
 * notice. ReaderChrome shows both bars while `chromeVisible` is set. The slider and ReaderBanner
 * share one place, so isBeside() decides for both of them which one tells of a notice. The banner
 * then gets its buttons by visiting the notice's variant.
 */
#include <cmath>

#include "app/ui/reader/window.h"

namespace app {
namespace {

// --- Text and theme

// For the letters of an EPUB, and for the page of a PDF.
template <class T>
View sizeRow(const Binding<T>& size, double T::* factor) {
  // Read once, for the percentage and for which buttons are disabled. A press reads the binding
  // anew, so that it changes the value of that moment and not the one that was drawn.
  const T now = size.get();
  // `change` is T's own shrink or grow and alters a copy in place; nothing is stored until that
  // copy is set on the binding.
  const auto button = [&](const char* name, double letter, bool can, void (T::*change)()) {
    return Button(Text("A").font(qvlFixed({.size = letter, .weight = Weight::medium})).frame(16, 20),
                  [size, change] {
                    T changed = size.get();
                    (changed.*change)();
                    size.set(changed);
                  })
        .with(qvlPill())
        .label(name)
        .disabled(!can);
  };
  // Rounded, since the product can fall just short of a whole number: 1.15 * 100 gives 114.99…,
  // which is shown as 115, where a cast would make it 114.
  const std::string percent = std::to_string(std::lround(now.*factor * 100));
  return HStack(
      {.gap = 12},
      {button("Smaller Text", 13, now.canShrink(), &T::shrink),
       Text(percent + "%").font(Callout).equalDigits().limit({.min_w = 72}).label("Text size " + percent + " percent"),
       button("Larger Text", 20, now.canGrow(), &T::grow)});
}

struct SettingsPanel {
  Binding<ReaderSettings> settings;
  Binding<PdfZoom> zoom;  // unbound for a text
  View body() const;
};

// Whether `zoom` is bound chooses the first row: with it the buttons change the zoom of the
// picture, without it the font scale in the settings.
View SettingsPanel::body() const {
  const ReaderSettings now = settings.get();
  Views themes;
  for (const ReaderTheme theme : {ReaderTheme::light, ReaderTheme::sepia, ReaderTheme::dark}) {
    const ReaderColours colours = coloursOf(theme);
    const Shape shape = rounded(QvlRadius::m);
    const bool chosen = theme == now.theme;
    // Each sample wears the colours of its own theme, not of the current one. The chosen one is
    // told by a thicker accent border and, for those who can't see that, by selected(). A press
    // sets the theme member alone, so the font scale stays as it is.
    themes.push_back(Button(Text("Aa")
                                .font(qvlFixed(sansFont(Headline)))
                                .color(Color::hex(colours.text))
                                .frame(56, 40)
                                .background(Color::hex(colours.background), shape)
                                .border(chosen ? QvlColor::accent : QvlColor::rule, chosen ? 2 : 1, shape),
                            [this, theme] { settings.member(&ReaderSettings::theme).set(theme); })
                         .buttonLook(PlainButton)
                         .label(std::string(titleOf(theme)))
                         .selected(chosen));
  }
  return VStack({.gap = 16, .align = Leading},
                {zoom.bound() ? sizeRow(zoom, &PdfZoom::factor) : sizeRow(settings, &ReaderSettings::fontScale),
                 HStack({.gap = 12}, themes)})
      .padding(16)
      .limit({.min_w = 240});
}

// --- Above the page

View topBar(ReaderModel& model, const Binding<bool>& focused) {
  // The handlers below hold `model` by reference, so it has to outlive the views made here.
  const ReaderTheme theme = model.settings->theme;
  const auto tool = [&](const char* symbol, const char* name, Action press) {
    return Button(Icon(symbol), std::move(press)).with(readerPill(theme)).label(name).tooltip(name);
  };
  // The book is tested before its contents are asked for, as there may be none yet. Without
  // entries, both the button and its invisible twin are left out.
  const bool hasContents = *model.book && !(*model.book)->toc().empty();
  const auto settings = [&model] {
    return SettingsPanel{model.settings.bind(), model.isPicture ? model.zoom.bind() : Binding<PdfZoom>()};
  };
  // Called twice: for the button itself, and for a disabled, unseen twin on the other side. The
  // twin goes once the text scale is above 1.2 on a phone or 1.6 elsewhere, which leaves its room
  // to the title.
  const auto contents = [&] { return tool("list.bullet", "Contents", [&model] { model.showContents = true; }); };
  return HStack(
             {.gap = 12},
             {tool("xmark", "Close Book", [&model] { model.close(); }),
              // As much room on both sides, so that the title stands above the middle of the page.
              If(hasContents && textScale <= (qvlPhone ? 1.2 : 1.6),
                 [&] { return contents().disabled().silent().opacity(0).mouseThrough(); }),
              Text(model.title).font(Headline).lines(1).shrink(0.65).textAlign(Center).fillWidth().heading(),
              If(hasContents, contents),
              tool("textformat.size", "Text and Theme", [&model] { model.showSettings = !model.showSettings.peek(); })
                  .popover(model.showSettings.bind(), settings)})
      .padding(Horizontal, 16)
      .padding(Vertical, 8)
      .focus(focused)
      // Reading goes on after a choice in the contents or settings. Space is for the buttons.
      .onKey([&model, focused](const KeyPress& key) {
        // The order counts: readsOn() is asked only while the bar has the focus and the key isn't
        // Space. If it takes the key, the bar gives up the focus; otherwise the key goes on to
        // others.
        if (!focused.get() || key.key == "Space" || !readsOn(model, key)) return false;
        focused.set(false);
        return true;
      });
}

// --- Below it

// A panel as wide as the lines of the page.
Modifier below(ReaderTheme theme) {
  // The limit comes before fillWidth(), so the panel itself stays as narrow as the lines while the
  // space around it fills the window. The slider and the banner both go through here, which keeps
  // them to the same width.
  return [theme](const View& content) {
    return content.with(readerPanel(theme))
        .limit({.max_w = QvlTokens::readingWidth * textScale})
        .fillWidth()
        .padding(Horizontal, 16)
        .padding(Bottom, 12);
  };
}

// What only tells of something stands beside the slider while that is there, so that one may go on looking. What waits
// for an answer takes its place.
bool isBeside(const std::optional<ReaderNotice>& notice) {
  // A notice with a problem is never beside the slider, even if it is of these two kinds, since
  // only the banner has a line for the problem.
  return notice && notice->problem.empty() &&
         (std::holds_alternative<ReaderNotice::Followed>(notice->what) ||
          std::holds_alternative<model::ReadingAutoChange>(notice->what));
}

// The slider and the label of the place. `dragged` is empty except during a drag, and then runs
// from 0 to 1.
struct Scrubber {
  ReaderModel& model;
  State<std::optional<double>> dragged{};  // to this part of the book
  View body() const;
};

View Scrubber::body() const {
  const ReaderTheme theme = model.settings->theme;
  const ReaderColours colours = coloursOf(theme);
  const std::optional<model::ReaderPosition>& position = model.position;
  const std::string label = position ? position->label : "";
  const auto there = *dragged ? model.preview(**dragged) : std::nullopt;
  // A drag goes before the model's position. The model counts in percent and the slider from 0 to
  // 1, so 37 percent stands at 0.37; without a position it stands at the start.
  const double now = (*dragged).value_or(position ? position->percent / 100 : 0);
  // Moving the slider only sets `dragged`, which changes the preview; the book stays where it is
  // until the release.
  const Binding<double> value{[now] { return now; }, [this](double to) { dragged = to; }};
  // The drag is copied and cleared before scrub(), so that the slider follows the model's position
  // again. A release without a drag does nothing.
  const auto released = [this] {
    const std::optional<double> to = dragged;
    dragged = std::nullopt;
    if (to) model.scrub(*to);
  };
  std::string shown = there ? there->label : label;
  // Else the number would join a chapter's name that runs to the left, and part from its sign.
  constexpr std::string_view dot = " · ", leftToRight = "\u200E";
  // The last dot is looked for, since a chapter's name may have one too: in "A · B · 12%" only
  // "12%" gets a mark before and after it. dot.size() counts bytes, as insert() does.
  if (const std::size_t at = shown.rfind(dot); at != shown.npos && model.isRightToLeft())
    shown.insert(at + dot.size(), leftToRight).append(leftToRight);
  const auto button = [&](const char* title, void (ReaderModel::*act)()) {
    return Button(Text(title).font(Caption, Weight::semibold).color(Color::hex(colours.link)),
                  [&model = model, act] { (model.*act)(); })
        .buttonLook(PlainButton)
        .fixed()
        .live();
  };
  const View here = Text(shown).font(Caption).equalDigits().lines(1).opacity(0.7);
  // Only called when isBeside() holds, so the notice is there and is one of two kinds. What isn't
  // a ReadingAutoChange is therefore a link that was followed.
  const auto withNotice = [&]() -> View {
    const auto* const moved = std::get_if<model::ReadingAutoChange>(&(*model.notice)->what);
    if (!moved) return HStack({.gap = 12}, {here, button("Go Back", &ReaderModel::goBack)});
    const View message = Text(moved->message).font(Caption).lines(1).live();
    const View undo = button("Undo", &ReaderModel::undoAutoChange);
    // Where both texts don't fit, the place gives way and the message stays with its "Undo".
    return FirstThatFits(Axis::horizontal,
                         {HStack({.gap = 12}, {here, message, undo}), HStack({.gap = 12}, {message, undo})});
  };
  // The slider's spoken value is `label`, the place the model has reported, without the preview of
  // a drag or the direction marks.
  return VStack({.gap = 4}, {isBeside(*model.notice) ? withNotice() : here,
                             Slider("", value, 0, 1, 0, released).label("Position in book").value(label)})
      .padding(Horizontal, 16)
      .padding(Vertical, 10);
}

// Gives the buttons for each kind of notice. std::visit needs an overload for every kind in the
// variant, so a new kind doesn't compile until it has one here.
struct Actions {
  ReaderModel& model;
  ReaderTheme theme;
  // The handler binds to the model and not to `this`, because Actions is a temporary that is gone
  // once the banner is built, long before a press. The same holds for pill().
  View quiet(const View& label, const char* name) const {
    return Button(label.font(Callout).padding(Horizontal, 8), [&model = model] { model.dismissNotice(); })
        .buttonLook(PlainButton)
        .label(name)
        .fixed()
        .opacity(0.7);
  }
  View pill(const char* title, void (ReaderModel::*act)(), bool prominent) const {
    return Button(title, [&model = model, act] { (model.*act)(); }).with(readerPill(theme, prominent)).fixed();
  }
  View cross() const { return quiet(Icon("xmark").padding(4), "Dismiss"); }

  View operator()(const ReaderNotice::Offer& offer) const {
    const char* const accept = offer.readsAgain ? "Read Again" : "Continue";
    return Group({quiet(Text("Not Now"), "Not Now"), pill(accept, &ReaderModel::acceptOffer, true)});
  }
  View operator()(const ReaderNotice::Jumped&) const {
    return Group({pill("Undo", &ReaderModel::undoJump, false), cross()});
  }
  // This and the overload for ReadingAutoChange come into play while the bars are hidden or the
  // notice has a problem; otherwise the slider's row offers the same way back.
  View operator()(const ReaderNotice::Followed&) const {
    return Group({pill("Go Back", &ReaderModel::goBack, false), cross()});
  }
  // There is nothing to take back here, so it can only be dismissed.
  View operator()(const ReaderNotice::Unsaved&) const { return cross(); }
  View operator()(const model::ReadingAutoChange&) const {
    return Group({pill("Undo", &ReaderModel::undoAutoChange, false), cross()});
  }
  View operator()(const model::MarkReadPrompt&) const {
    return Group({pill("Mark as Read", &ReaderModel::markRead, true), cross()});
  }
};

View banner(ReaderModel& model, const ReaderNotice& notice) {
  const ReaderTheme theme = model.settings->theme;
  // The last symbol is for what is left, an Offer or a Jumped. A new kind would get it too,
  // without an error from the compiler.
  const char* symbol = std::holds_alternative<model::ReadingAutoChange>(notice.what) ? "books.vertical"
                       : std::holds_alternative<model::MarkReadPrompt>(notice.what)  ? "checkmark.circle"
                       : std::holds_alternative<ReaderNotice::Followed>(notice.what) ? "arrow.uturn.backward.circle"
                       : std::holds_alternative<ReaderNotice::Unsaved>(notice.what)  ? "exclamationmark.triangle"
                                                                                     : "arrow.triangle.2.circlepath";
  const View icon = Icon(symbol).color(Color::hex(coloursOf(theme).link)).silent();
  const View message =
      VStack({.gap = 4, .align = Leading},
             {Text(notice.message()).font(Callout).fixed(false, true),
              If(!notice.problem.empty(),
                 [&] {
                   return Text(notice.problem).font(Caption).fixed(false, true).label("Problem: " + notice.problem);
                 })})
          .fillWidth(Leading);
  const View actions = std::visit(Actions{model, theme}, notice.what);
  // The single row needs 240 for the message beside the icon and the buttons. With less, the
  // buttons go below it, and the Spacer pushes them to the end of their row.
  return FirstThatFits(Axis::horizontal, {HStack({.gap = 12}, {icon, message.limit({.min_w = 240}), actions}),
                                          VStack({.gap = 12}, {HStack({.gap = 12, .align = Baseline}, {icon, message}),
                                                               HStack({.gap = 12}, {Spacer(), actions})})})
      .padding(Horizontal, 12)
      .padding(Vertical, 8)
      .onTap([] {})  // a slip beside its buttons is none on the page
      .live();
}

}  // namespace

// Only a part of each height grows with the text: at scale 1 they are 48 and 80, at scale 2 they
// are 80 and 96.
double ReaderChrome::top() { return 16 + 32 * textScale; }
double ReaderChrome::bottom() { return 64 + 16 * textScale; }

View ReaderChrome::body() const {
  const bool visible = model->chromeVisible;
  // With reduced motion the bars come from no edge, and the animation below is an empty Motion.
  const auto from = [](Side edge) { return Transition{.from = reducedMotion ? Center : edge}; };
  // A slider that is covered by the banner stays in the layout, unseen and out of the mouse's
  // reach, rather than being removed.
  const auto slider = [&] {
    const View slider = View(Scrubber{*model}).with(below(model->settings->theme)).transition(from(Bottom));
    const bool isCovered = *model->notice && !isBeside(*model->notice);  // the keys still find it
    return isCovered ? slider.opacity(0).mouseThrough() : slider;
  };
  return VStack({.gap = 0}, {If(visible, [&] { return topBar(*model, toolsFocused.bind()).transition(from(Top)); }),
                             Spacer(), If(visible, slider)})
      .animate(reducedMotion ? Motion() : QvlMotion::quick, visible);
}

View ReaderBanner::body() const {
  const std::optional<ReaderNotice>& notice = model->notice;
  // While the bars are visible, a notice that fits beside the slider is left to the slider's row,
  // so that it isn't told twice.
  const bool isShown = notice && !(model->chromeVisible && isBeside(notice));
  // One that was higher than the slider keeps its room in a text. With more room, the next lines would stand on the
  // page before, and whoever turned to them would see that one again.
  const std::optional<ReaderNotice> laidOut = isShown ? notice : model->isPicture ? std::nullopt : *last;
  const View view =
      If(laidOut, [&](const ReaderNotice& now) { return banner(*model, now).with(below(model->settings->theme)); });
  // A banner that only keeps its room is unseen, disabled and silent. The task stores what was
  // laid out in `last`, where the next drawing finds it once the notice has gone. For a picture
  // nothing is laid out then, so `last` is emptied as well.
  return (isShown ? view : view.disabled().silent().opacity(0).mouseThrough())
      .task(isShown ? notice->message() : "", [laidOut, last = last.bind()] { last.set(laidOut); });
}

}  // namespace app
