#pragma once
// The pages of lore, and what other pages show of it.

#include "app/ui/lore/model.h"

namespace app {

// scope_page.cpp, entity_page.cpp. Both need a client for lore.
void openLore(LibraryModel&, const model::LoreScopeRef&);
void openLoreEntity(LibraryModel&, const core::Id& entity, const std::string& name, const LorePosition&);

// section.cpp: the first characters of a book or series. Nothing while it has no lore.
View LoreInlineSection(LibraryModel&, const model::LoreScopeRef&);

// position_sheet.cpp: shows the sheet above `content` while the model is `editingPosition`.
View LorePositionSheet(const std::shared_ptr<LorePageModel>&, const View& content);

// infobox.cpp
View LoreInfobox(LoreEntityModel&, const model::LoreEntityView&);

}  // namespace app
