#pragma once
#include <string>
#include <vector>

#include "core/model/lore/views.h"

// What the pages of lore have in common. `books` are those of the scope, in reading order.
namespace model {

using LoreBooks = std::vector<LoreBook>;

const LoreBook* lore_book(const LoreBooks& books, const Id& work);  // may be null
bool further(const LoreBooks& books, const LorePosition& position, const LorePosition& than);
// Whether who has read this part of a book is in it. A look into a later one does not mean that those before are read.
bool is_begun(const LoreBooks& books, const LoreBook& book, double part);
std::string seen_label(const LoreBooks& books, const Reveal& point);  // "Chapter 3", "Emma, ch. 3"

LoreKind lore_kind(EntityKind kind);
LoreProminence lore_prominence(Prominence prominence);
LoreScopeRef lore_scope(const LoreScope& scope);
LorePositionView lore_position(const LoreBooks& books, const LorePosition& position, LorePositionSource source);
LoreStatusView lore_status(const LoreBooks& books, const LoreStatus& status);

}  // namespace model
