#pragma once
// What the views of lore share.

#include "app/ui/design/looks.h"
#include "app/ui/lore/views.h"

namespace app {

// Loads when the view appears, when the library changes, and after a failure when the reader comes back.
Modifier loreLoading(std::shared_ptr<LoreHolder>);

View LoreColumn(Views blocks);  // a page that scrolls
// In place of what is not there: why it did not come, or that it is on its way.
View LoreWaiting(const std::optional<core::CoreError>&, Action again,
                 const std::string& failure = "Couldn't load lore");

const char* symbolOf(model::LoreKind);
View LoreKindIcon(model::LoreKind, double size);
View LoreStatusPill(const model::LoreStatusView&);
View LoreChevron();
View LoreChips(const std::vector<std::string>&, double inset);  // traits and themes; `inset` above and below each
View LoreTextButton(const View& label, Action);
View LoreEntryRow(LorePageModel&, const model::LoreEntryView&, bool compact);
View LoreBoundaryCard(LorePageModel&, bool compact);  // nothing without a position

// A passage, or the bars that stand for it until they are clicked.
View LoreBlockText(LoreEntityModel&, const model::LoreBlockView&);
View LoreRedacted(LoreEntityModel&, const model::LoreBlockView&, bool compact);

}  // namespace app
