// What stands around every screen of highlights, and the screen of a single one.
#include "app/ui/design/texts.h"
#include "app/ui/highlights/files.h"
#include "app/ui/highlights/views.h"
#include "app/ui/phone/highlights/parts.h"
#include "view/touch.h"

namespace app {
namespace {

// A view of its own, so the import state is read when the items are built and the entry is
// disabled while an import is running.
struct MenuItems {
  HighlightsModel& model;

  View body() const {
    HighlightFiles& files = model.library.get<HighlightFiles>();
    return Group({Button(Label("Add Highlight", "plus"), [&model = model] { model.adding = true; }),
                  Button(Label("Import File…", "square.and.arrow.down"), [&files] { files.chooseImport(); })
                      .disabled(files.isImporting),
                  HighlightsExportMenu(model, Label("Export", "square.and.arrow.up"))});
  }
};

// A covered screen would open each sheet a second time.
struct ChromeInSight {
  HighlightsModel& model;
  View body() const { return inSight ? HighlightsChrome(model)({}) : View(); }
};

// Finds its highlight by id in two steps: first in the model's list, then through the client, so a
// highlight outside the current list can be opened too.
struct SingleHighlight {
  HighlightsModel& model;
  core::Id id;

  View body() const {
    // The value isn't needed. Reading it ties this body to the version, so the highlight is looked
    // up again after a change.
    static_cast<void>(*model.version);
    const model::Highlight* listed = model.find(id);
    if (listed) return HighlightDetailView{model, *listed};
    const core::Result<model::Highlight> found = model.client.highlight(id);
    // Two cases count as deleted: the client still returns the highlight but the model has it
    // among the removed, or the client reports not_found. Any other error falls through to the
    // message at the end.
    if (found ? model.removed->contains(id) : found.error().category == core::ErrorCategory::not_found)
      return EmptyState("trash", "Highlight deleted");
    if (found) return HighlightDetailView{model, *found};
    return EmptyState("exclamationmark.triangle", "Couldn't Load the Highlight", readable(found.error()));
  }
};

}  // namespace

View PhoneHighlightsMenu(HighlightsModel& model) {
  return Menu(Icon("ellipsis"), View(MenuItems{model})).label("More").tag("highlights-more");
}

// Wraps a screen with the sheets it may open and keeps model.watch() running as a task beside it.
View withHighlightsChrome(HighlightsModel& model, const View& screen) {
  return VStack({.gap = 0}, {screen.fill(), ChromeInSight{model}}).task([&model] { return model.watch(); });
}

// Content is built from the model only while this list owns it, is in sight and the model is
// listed. At other times the last built view is kept in shown but a Spacer is displayed, so
// another list's items never appear here.
View SharedHighlightList::body() const {
  const bool isCurrent = owns && inSight && model.isListed;
  // Writes through the pointer held by the State. The pointer itself stays the same, so storing
  // the view isn't a change of state in the middle of body().
  View& shown = **last;
  if (isCurrent) shown = content(model);
  // takeOver() goes first, so the model already has this list's scope when owns allows the content
  // to be built. The other way round, it could be built from what the previous list left behind.
  const Action came = [takeOver = takeOver, owns = owns.bind()] { takeOver(), owns.set(true); };
  return onSight(OneOf(isCurrent ? 0 : 1, {shown.fill(), Spacer().fill()}), came,
                 [owns = owns.bind()] { owns.set(false); });
}

View PhoneHighlightScreen(LibraryModel& library, const core::Id& id) {
  HighlightsModel& model = library.get<HighlightsModel>();
  return withHighlightsChrome(model, SingleHighlight{model, id});
}

}  // namespace app
