/*
 * Builds the views for highlighting text: a menu and a floating bar for the current selection, and
 * the editor for one existing highlight. The views read the reader model while they are built and
 * hand each press back to it. The menu and the bar go through highlightSelection(), with a colour,
 * a wish for a note, or both left open. The editor shows the mark in model->editing, binds its
 * text field to model->note, and leaves storing and closing to the model.
 */
#include <algorithm>

#include "app/ui/reader/window.h"

namespace app {

static View dot(const HighlightColour& colour, double size) {
  return Filled(circle(), Color::hex(colour.rgb)).frame(size, size);
}

View SelectionMenu(const std::shared_ptr<ReaderModel>& model, Action copy) {
  const View colours = ForEach(offeredHighlightColours, [&](const HighlightColour& colour) {
    return Button(Label(colour.title(), "circle.fill"),
                  [model, name = std::string(colour.name)] { model->highlightSelection(name, false); })
        .tint(Color::hex(colour.rgb));
  });
  // "Add Note…" passes no colour; ReaderModel::highlight() takes the first offered colour when it
  // is given none.
  return Group({Menu(Label("Highlight", "highlighter"), colours),
                Button(Label("Add Note…", "note.text.badge.plus"), [model] { model->highlightSelection({}, true); }),
                Divider(), Button(Label("Copy", "doc.on.doc"), std::move(copy))});
}

// --- Beside the selected text

static View selectionBar(const std::shared_ptr<ReaderModel>& model, bool inWords) {
  const ReaderTheme theme = model->settings->theme;
  // The outer lambda works by reference and is used only while the bar is built. The inner one
  // copies the colour, the flag and the shared pointer, as it runs long after this function has
  // returned.
  const auto act = [&](std::optional<std::string> colour, bool withNote) {
    return [=] { model->highlightSelection(colour, withNote); };
  };
  const View colours = ForEach(offeredHighlightColours, [&](const HighlightColour& colour) {
    const std::string name(colour.name);
    return Button(dot(colour, 18).border(Black.opacity(0.15), 1, circle()), act(name, false))
        .buttonLook(PlainButton)
        .label("Highlight in " + name)
        .tooltip("Highlight in " + name);
  });
  const auto button = [&](const char* name, const char* symbol, bool withNote) {
    return Button(inWords ? Label(name, symbol) : Icon(symbol), act({}, withNote))
        .buttonLook(PlainButton)
        .label(name)
        .tooltip(name);
  };
  const View line = Filled(rectangle(), Color::hex(coloursOf(theme).text, 0.14)).frame(1, 18);
  return HStack({.gap = 12}, {HStack({.gap = 6}, {colours}), line,
                              button("Highlight", "highlighter", false).shortcut("Ctrl+Shift+H"),
                              button("Note", "note.text.badge.plus", true).shortcut("Ctrl+Shift+N")})
      .font(Callout, Weight::medium)
      .padding(Horizontal, 16)
      .padding(Vertical, 8)
      .with(readerPanel(theme, QvlShape::capsule))
      .fixed()
      .tag("reader-selection-bar");
}

View SelectionBar::body() const {
  std::optional<Rect> box = model->selectionBox;
  // Scaled first, so that everything below compares like with like. Without a box the bar is an
  // empty view.
  if (box) box = Rect{box->x * scale, box->y * scale, box->w * scale, box->h * scale};
  // The width the bar needs to show words grows with the text: 400 at a text scale of 1.5 asks for
  // 600. In a narrower area it shrinks to icons, 300 wide.
  const double words = room.w * textScale;
  const View bar = Geometry([model = model, box, words](Size area) -> View {
    if (!box) return {};
    const bool inWords = area.w >= words;
    const double above = 26, halfHeight = 22, halfWidth = inWords ? words / 2 : 150;
    const double shadow = 14;   // which takes the mouse from the page, too
    const double covered = 40;  // of the page, by the slider; lines of vertical text reach down there
    // The centre of the bar, normally below the selection: a box at y 100 with height 20 gives
    // 146, so the bar starts at 124. If the box begins lower than room.h, the bar goes above it.
    const double wanted = box->y > room.h ? box->y - above : box->y + box->h + above;
    // The lower limit is applied last and so wins in a very low area, where the two limits cross
    // and std::clamp would be undefined.
    const double y = std::min(std::max(wanted, halfHeight), area.h - covered - halfHeight);
    // The inner max keeps the limits in order: in an area 200 wide, a half width of 150 would
    // otherwise give an upper limit of 50.
    const double x = std::clamp(box->x + box->w / 2, halfWidth, std::max(halfWidth, area.w - halfWidth));
    // The padding adds the shadow's width on each side, so the offset takes off half the size and
    // the shadow to turn the centre into the top left corner.
    return selectionBar(model, inWords)
        .frame(2 * halfWidth, 2 * halfHeight)
        .padding(shadow)
        .onTap([] {})  // a slip beside its buttons is none on the page
        .focus(model->barFocused.bind())
        .offset(x - halfWidth - shadow, y - halfHeight - shadow)
        .transition({.scale = 0.96});
  });
  return bar.animate(easeOut(0.12), box);
}

// --- One highlight

// The editor stays open with what was typed. A highlight that is gone takes no note any more.
static View problem(ReaderModel& model) {
  // leaveEditor() stores nothing, so discarding is offered only while the typed text differs from
  // the stored note.
  return HStack({IssueLabel(model.highlightError), Spacer(),
                 If(model.hasNewNote(), [&] { return Button("Discard Note", [&model] { model.leaveEditor(); }); })});
}

View HighlightEditor::body() const {
  if (!*model->editing) return {};
  const model::ReaderMark& mark = **model->editing;
  const HighlightColour now = highlightColour(mark.colour);
  const View colours = ForEach(offeredHighlightColours, [&](const HighlightColour& colour) {
    const bool chosen = colour.name == now.name;
    return Button(dot(colour, 30).border(chosen ? QvlColor::ink : Clear, 2.5, circle()).padding(2),
                  [model = model, name = std::string(colour.name)] { model->setColour(name); })
        .buttonLook(PlainButton)
        .label(colour.title())
        .selected(chosen);
  });
  const View text = Text(mark.text)
                        .font(Body)
                        .lines(6)
                        .padding(Leading, 12)
                        .fillWidth(Leading)
                        .overlay(Filled(rectangle(), Color::hex(now.rgb)).frame(3), Leading, false)
                        .label("Highlighted: " + mark.text);
  const View note = Field(model->note.bind(), {.hint = "Add a note", .from = 3, .to = 10}).label("Note");
  const auto section = [](const char* title, const View& content) {
    return VStack({.gap = 8, .align = Leading},
                  {Text(title).font(Subheadline, Weight::medium).color(QvlColor::inkSecondary), content});
  };
  // "Done" may leave the editor open until the note is stored. "Delete Highlight" only raises the
  // question; the button in the alert does the deleting.
  return VStack({.gap = 20, .align = Leading},
                {HStack({Text("Highlight").serif(Title2).heading(), Spacer(),
                         Button(
                             "Done", [model = model] { model->endEditing(); }, ButtonRole::standard)}),
                 text, section("Colour", HStack({.gap = 16}, {colours})),
                 section("Note", model->editingNote ? note.defaultFocus() : note),
                 If(!model->highlightError->empty(), [this] { return problem(*model); }),
                 Button(
                     "Delete Highlight", [this] { asksToDelete = true; }, ButtonRole::destructive)})
      .padding(24)
      .alert(asksToDelete.bind(), [model = model] {
        return Alert{.title = "Delete this highlight?",
                     .message = "It’s removed from your library on every device.",
                     .buttons = {{"Delete", [model] { model->deleteEditing(); }, ButtonRole::destructive}}};
      });
}

}  // namespace app
