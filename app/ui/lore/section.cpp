// The characters on the page of a book, a work or a series.
#include <algorithm>
#include <span>

#include "app/ui/lore/parts.h"

namespace app {
namespace {

constexpr std::size_t mostRows = 6;

struct Shown {  // stands also while there is nothing to show, to carry the tasks
  std::shared_ptr<LorePageModel> lore;
  View body() const {
    const auto& page = *lore->page;
    if (!page || !page->available) return {};
    std::span<const model::LoreEntryView> entries;
    if (!page->sections.empty()) entries = page->sections.front().entries;
    const auto row = [this](const model::LoreEntryView& entry) {
      return LoreEntryRow(*lore, entry, true).id(entry.id.text());
    };
    const View rows = entries.empty()
                          ? Text(page->empty_message).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true)
                          : VStack({.gap = 0}, {ForEach(entries.first(std::min(entries.size(), mostRows)), row)});
    const View content = VStack(
        {.gap = 12, .align = Leading},
        {PageSectionTitle("Characters", entries.empty() ? std::nullopt : std::optional(std::to_string(entries.size()))),
         LoreBoundaryCard(*lore, true), rows, LoreTextButton(Label("All lore", "books.vertical"), [this] {
                                                openLore(lore->library, lore->scope);
                                              }).tag("lore-all")});
    // As the texts around it: those of a book have the width of their column.
    const double width = lore->scope.is_series ? QvlTokens::readingWidth : Unbounded;
    return LorePositionSheet(lore, content.limit({.max_w = width, .align = Leading}));
  }
};

struct Characters {
  State<std::shared_ptr<LorePageModel>> lore;  // the first stays
  View body() const { return View(Shown{lore}).with(loreLoading(*lore)); }
};

}  // namespace

View LoreInlineSection(LibraryModel& library, const model::LoreScopeRef& scope) {
  if (!library.clients.lore) return {};
  return View(Characters{library.get<Lore>().open<LorePageModel>(scope, model::LoreKind::character)})
      .id("lore/" + scope.id.text());
}

}  // namespace app
