#include "app/ui/reader/window.h"

#include <cmath>

#include "app/ui/design/links.h"
#include "view/theme.h"

namespace app {

Modifier readerPill(ReaderTheme theme, bool prominent) {
  const ReaderColours colours = coloursOf(theme);
  return qvlPill({.prominent = true,
                  .tint = prominent ? Color::hex(colours.link) : Color::hex(colours.text, 0.08),
                  .ink = Color::hex(prominent ? colours.background : colours.text)});
}

Modifier readerPanel(ReaderTheme theme, const Shape& shape) {
  return [colours = coloursOf(theme), shape](const View& view) {
    return view.background(Color::hex(colours.panel), shape)
        .border(Color::hex(colours.text, 0.14), 1, shape)
        .shadow({.color = Black.opacity(0.14), .radius = 10, .y = 4});
  };
}

View loadingSign(ReaderTheme theme) {
  return Text("Loading…")
      .padding(Horizontal, 16)
      .padding(Vertical, 8)
      .with(readerPanel(theme, QvlShape::capsule))
      .transition();
}

Motion patience(bool isLoading) {
  Motion late = easeOut(0);
  late.delay = isLoading ? 0.3 : 0;
  return late;
}

// A white sheet over a dark page would blind whoever reads at night.
static Theme sheetColours(ReaderTheme theme) {
  Theme all = colours(theme == ReaderTheme::dark ? QvlTheme::dark : QvlTheme::light, {}, false);
  const ReaderColours page = coloursOf(theme);
  if (theme == ReaderTheme::dark) all.roles[int(ColorRole::paper)].rgb = page.panel;
  if (theme == ReaderTheme::sepia) {
    all.roles[int(ColorRole::paper)].rgb = all.roles[int(ColorRole::surface)].rgb = page.panel;
    all.roles[int(ColorRole::well)].rgb = page.background;
    all.roles[int(ColorRole::ink)].rgb = all.roles[int(ColorRole::rule)].rgb = page.text;
    all.roles[int(ColorRole::accent)].rgb = page.link;
  }
  return all;
}

// --- Before and instead of the pages

static View opening(ReaderModel& model) {
  const std::optional<double>& progress = model.progress;
  return VStack({.gap = 16}, {progress ? ProgressBar(*progress).limit({.max_w = 240}) : Spinner(),
                              Text(progress ? "Downloading “" + *model.title + "”…" : "Opening…")
                                  .font(Callout)
                                  .opacity(0.7)
                                  .textAlign(Center),
                              Button("Cancel", [&model] { model.close(); }).with(readerPill(model.settings->theme))})
      .padding(16)
      .fill();
}

static View sorry(ReaderModel& model) {
  return VStack({.gap = 8},
                {Icon("book.closed").font({.size = 40}).opacity(0.5).padding(Bottom, 8).silent(),
                 Text("Can’t Open This Book").serif(Title).textAlign(Center).heading(),
                 Text(model.failure).opacity(0.7).textAlign(Center).limit({.max_w = 360}),
                 Button("Close", [&model] { model.close(); }).with(readerPill(model.settings->theme)).padding(Top, 8)})
      .padding(32)
      .fill();
}

// --- The pages

// Sentence by sentence. With nothing selected, only Shift+Down does. Down and Up alone move an enlarged page until keys
// have chosen something there, which brings it into sight.
static bool choosesPassage(ReaderModel& model, const KeyPress& key) {
  const bool forward = key.key == "Down", isPart = key.modifiers & Shift;
  if (!model.choose || !(forward || key.key == "Up") || !(model.isSelected() || (forward && isPart))) return false;
  if (!isPart && model.zoom.peek() != PdfZoom() && !model.selectionBox.peek()) return false;
  model.choose(forward, isPart);
  return true;
}

static bool turnsPage(ReaderModel& model, const KeyPress& key) {
  if (scrollsPdf(model, key) || (key.key == "Space" && model.barFocused.peek())) return false;
  if (key.modifiers & Shift && model.selectionBox.peek()) return false;  // the engine selects more, or less
  if (key.key == "Left" || key.key == "Right")
    model.turnTo(key.key == "Left" ? ReaderModel::left : ReaderModel::right);
  else if (key.key == "PageUp" || (key.key == "Space" && key.modifiers & Shift))
    model.previous();
  else if (key.key == "PageDown" || key.key == "Space")
    model.next();
  else
    return false;
  return true;
}

bool readsOn(ReaderModel& model, const KeyPress& key) {
  return !(key.modifiers & (Ctrl | Alt)) && (choosesPassage(model, key) || turnsPage(model, key));
}

// To what can be done with the selected text.
static bool entersBar(ReaderModel& model, const KeyPress& key) {
  if (key.key != "Tab" || key.modifiers || !model.selectionBox.peek() || model.barFocused.peek()) return false;
  model.barFocused = true;
  return true;
}

// The letters of a text, or a page that is a picture.
template <class T>
static View sizedByKeys(const View& page, const Binding<T>& size, double T::* factor) {
  const auto with = [size](auto change) {
    return [size, change] {
      T changed = size.get();
      change(changed);
      size.set(changed);
    };
  };
  const Action grow = with([](T& now) { now.grow(); });
  return page.shortcut("Ctrl++", grow)
      .shortcut("Ctrl+=", grow)
      .shortcut("Ctrl+-", with([](T& now) { now.shrink(); }))
      .shortcut("Ctrl+0", with([factor](T& now) { now.*factor = 1; }));
}

static View pagesOf(const std::shared_ptr<ReaderModel>& model, const PageMakers& makers) {
  const bool controls = model->chromeVisible, isPdf = model->book->format() == model::ReaderFormat::pdf;
  // Above and below the lines of an EPUB. They take a part of the controls, and stay where they are when those go.
  const double margin = isPdf ? 0 : 40;
  const View shown = isPdf ? PdfView(model, makers.pdf) : EpubView(model, makers.epub);
  const View page = model->isPicture ? sizedByKeys(shown, model->zoom.bind(), &PdfZoom::factor)
                                     : sizedByKeys(shown, model->settings.bind(), &ReaderSettings::fontScale);
  // A notice takes the slider's room, so that no line moves to another page as it comes and goes. Only one that is
  // higher makes the page smaller.
  const double below = isPdf && !controls ? 0 : ReaderChrome::bottom() - margin;
  const View banner = View(ReaderBanner{model}).padding(Top, -margin).limit({.min_h = below, .align = Bottom});
  // Only the page's own keys: the slider and the buttons beside it have others.
  const auto keys = [model](const KeyPress& key) { return entersBar(*model, key) || readsOn(*model, key); };
  const View pages = VStack({.gap = 0}, {page.onKey(keys), banner});
  return pages.padding(Top, isPdf ? (controls ? ReaderChrome::top() : 0) : ReaderChrome::top() + 16 - margin)
      .action("Next Page", [model] { model->next(); })
      .action("Previous Page", [model] { model->previous(); })
      .action(controls ? "Hide Controls" : "Show Controls", [model] { model->toggleChrome(); })
      .onTap([model] {  // beside the page; an EPUB tells of clicks on it
        // Nothing is beside an enlarged page where a click could bring the controls back.
        if (!model->chromeVisible.peek() || model->zoom.peek() == PdfZoom()) model->toggleChrome();
      })
      .onWheel([model](double dx, double dy) {
        return model->rolled(std::abs(dx) > std::abs(dy) ? (model->isRightToLeft() ? -dx : dx) : dy);
      });
}

// --- The window

static Alert linkQuestion(ReaderModel& model) {
  const LinkQuestion question = askBeforeOpening(*model.pendingLink);
  return {.title = "Open This Link?",
          .message = question.message,
          .buttons = {{question.button, [&model] { model.openLink(); }}, {"Cancel", {}, ButtonRole::cancel}}};
}

View ReaderWindow::body() const {
  if (!model) return EmptyState("book.closed", "No Book");
  const std::shared_ptr<ReaderModel> model = this->model;
  const ReaderColours colours = coloursOf(model->settings->theme);
  View content;
  switch (model->phase) {
    case ReaderModel::Phase::opening: content = opening(*model); break;
    case ReaderModel::Phase::failed: content = sorry(*model); break;
    case ReaderModel::Phase::ready: content = ZStack({pagesOf(model, pages), ReaderChrome{model}}); break;
  }
  const Binding<bool> asks{[model] { return !model->pendingLink->empty(); },
                           [model](bool) { model->pendingLink = ""; }};
  const Binding<bool> failed{[model] { return !model->highlightError->empty() && !*model->editing; },
                             [model](bool) { model->highlightError = ""; }};
  const Binding<bool> editing{[model] { return bool(*model->editing); }, [model](bool) { model->endEditing(); }};
  return content.fill()
      .color(Color::hex(colours.text))
      .tint(Color::hex(colours.link))
      .background(Color::hex(colours.background))
      .onKey([model](const KeyPress& key) {
        if (key.key != "Escape" || model->showContents.peek() || model->showSettings.peek() || model->editing.peek())
          return false;
        model->close();
        return true;
      })
      .shortcut("Ctrl+W", [model] { model->close(); })
      .shortcut("Alt+Left", [model] { model->goBack(); })
      .sheet(model->showContents.bind(), [model] { return ReaderContents{model}; }, {.width = 420, .height = 520})
      .sheet(editing, [model] { return HighlightEditor{model}; }, {.width = 420})
      .alert(failed,
             [model] { return Alert{.title = "Couldn’t Save the Highlight", .message = model->highlightError}; })
      .alert(asks, [model] { return linkQuestion(*model); })
      .environment(trackInk, Color::hex(colours.text))
      .environment(sheetTheme, sheetColours(model->settings->theme))
      .onAppear([model] { model->open(); })
      .onDisappear([model] { model->close(); });
}

}  // namespace app
