// The lists of lore, and the overview of a book.
#include <array>
#include <map>
#include <utility>

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/lore/elements.h"

namespace model {
namespace {

// Used by both the lore page and the search, so an entity looks and sounds the same in each.
LoreEntryView entry_of(const LoreEntitySummary& entity, const LoreBooks& books) {
  LoreEntryView entry{.id = entity.id,
                      .kind = lore_kind(entity.kind),
                      .name = entity.name,
                      .summary = entity.summary,
                      .first_seen = "First seen: " + seen_label(books, entity.first_seen),
                      .prominence = lore_prominence(entity.prominence),
                      .matched = entity.matched};
  // A reference to the entry's own label, so what is added below lands in the entry. A living
  // character Emma gives "Emma, character, alive", then the matched name and the summary, if there
  // are any, as sentences of their own.
  std::string& spoken = entry.accessibility_label = entity.name + ", " + core::lower(lore_kind_label(entry.kind));
  if (entity.status) {
    entry.status = lore_status(books, *entity.status);
    spoken += ", " + core::lower(entry.status->label);
  }
  if (entity.matched) spoken += ". Also known as " + *entity.matched;
  if (entity.summary) spoken += ". " + *entity.summary;
  return entry;
}

using ByProminence = std::array<std::vector<LoreEntryView>, 3>;

// The most prominent that there are stand in sight.
LoreSectionView section_from(LoreKind kind, ByProminence entries) {
  // The names refer to the array, which was passed by value, so swapping and moving them leaves
  // the caller's vectors out of it, save for what was moved in.
  auto& [main, supporting, minor] = entries;
  // Keeps a section from opening empty. With 0 main, 4 supporting and 10 minor entries, the 4 move
  // into sight, nothing is left for "more" and 10 are counted. With 6 minor ones alone, those 6
  // are shown and the count is 0, so the note about passing mentions is left out too. The sizes
  // below must therefore be read after this line.
  if (main.empty()) main.swap(supporting.empty() ? minor : supporting);
  LoreSectionView section{.kind = kind,
                          .title = lore_kind_title(kind),
                          .entries = std::move(main),
                          .more = std::move(supporting),
                          .minor_count = static_cast<std::uint32_t>(minor.size())};
  if (!section.more.empty()) section.more_label = "Show " + std::to_string(section.more.size()) + " more";
  const std::string what = core::lower(section.title);
  if (minor.size() == 1)
    section.minor_note = "1 more of the " + what + " is only mentioned in passing. Search to find it.";
  else if (!minor.empty())
    section.minor_note =
        std::to_string(minor.size()) + " more " + what + " are only mentioned in passing. Search to find them.";
  return section;
}

// Anything but a position that was asked for, set by hand or taken from the shelf counts as the
// default, which makes boundary() invite the reader to say how far they've read.
LorePositionSource source_of(const LorePosition& position) {
  switch (position.source) {
    case PositionSource::asked: return LorePositionSource::asked;
    case PositionSource::manual: return LorePositionSource::manual;
    case PositionSource::shelf: return LorePositionSource::shelf;
    case PositionSource::default_:
    case PositionSource::unknown: break;
  }
  return LorePositionSource::default_;
}

}  // namespace

// A source given by the caller goes before the one in the record. The scope, position and books
// are filled before availability is checked, so a page without lore still has them.
LorePageView lore_page_view(const LoreOverview& page, std::optional<LorePositionSource> source) {
  LorePageView view{.available = page.available, .scope = lore_scope(page.scope)};
  view.search_prompt = view.scope.is_series ? "Search this series' lore" : "Search this book's lore";
  if (page.position)
    view.position = lore_position(page.books, *page.position, source.value_or(source_of(*page.position)));
  for (const LoreBook& book : page.books)
    view.books.push_back({book.work_id, book.title, book.chapters,
                          view.scope.is_series ? "Book " + std::to_string(view.books.size() + 1) : ""});
  if (!page.available) {
    view.empty_title = "No lore yet";
    view.empty_message = "Nobody has written up " + page.scope.title + " yet. Lore appears here once it's published.";
    return view;
  }

  // The map gives the sections the order of LoreKind, and a kind without entities gets none.
  std::map<LoreKind, ByProminence> kinds;
  for (const LoreEntitySummary& entity : page.entities) {
    LoreEntryView entry = entry_of(entity, page.books);
    // Prominence is the index into the array, so its values must run main, supporting, minor from
    // 0, as section_from unpacks them. lore_prominence returns nothing else, which keeps the index
    // within the three places.
    kinds[entry.kind][std::to_underlying(entry.prominence)].push_back(std::move(entry));
  }
  for (auto& [kind, entries] : kinds) view.sections.push_back(section_from(kind, std::move(entries)));
  // Differs from the case above: lore exists, but none of it is open at this position, so the
  // message advises reading on.
  if (view.sections.empty()) {
    view.empty_title = "Nothing to show yet";
    view.empty_message =
        "Nothing here has been revealed by this point in the story. Read on, or tell Quarrendel how far you've read.";
  }
  return view;
}

LoreSearchView lore_search_view(const LoreOverview& found, std::string_view query) {
  // The trimmed query is kept in the view and quoted in the message, so blanks around the words
  // don't show up there.
  LoreSearchView view{.query = std::string(core::trim(query))};
  for (const LoreEntitySummary& entity : found.entities) view.entries.push_back(entry_of(entity, found.books));
  if (view.entries.empty()) view.empty_message = "Nothing called “" + view.query + "” so far.";
  return view;
}

// The plural "entries" is handed over because it isn't made by adding an s; "book" needs no such
// help.
LoreDirectoryEntry lore_directory_entry(const LoreDirectoryItem& item) {
  return {lore_scope(item.scope),
          core::counted(item.books, "book") + " · " + core::counted(item.entries, "entry", "entries"), item.yours};
}

BookOverview book_overview_view(const LoreBookOverview& overview, bool always_show_spoilers) {
  const auto items = [](const std::vector<LoreBookOverviewItem>& sent) {
    std::vector<BookOverviewItem> shown;
    for (const auto& [name, line, entity_id] : sent) shown.push_back({name, line, entity_id});
    return shown;
  };
  // The values go in by position, so their order must match the members of BookOverview. The
  // caption starts as "The whole book" and is replaced only when the overview stops short of that.
  BookOverview view{overview.premise,           overview.story,         overview.frame,  overview.standing,
                    items(overview.characters), items(overview.places), overview.themes, "The whole book"};
  // A total of 0 means that the number of chapters isn't known, so the whole book can't be claimed
  // and " of …" is dropped. Chapter 5 of 20 reads "Up to chapter 5 of 20, as far as you've read";
  // chapter 20 of 20 keeps "The whole book". With spoilers always shown the last words go, since
  // the limit then isn't the reader's own.
  if (overview.chapters == 0 || overview.chapter < overview.chapters)
    view.caption = "Up to chapter " + std::to_string(overview.chapter) +
                   (overview.chapters ? " of " + std::to_string(overview.chapters) : "") +
                   (always_show_spoilers ? "" : ", as far as you've read");
  if (overview.later)
    view.later_note = "Later chapters are hidden. Turn on Always Show Spoilers in Settings to see the whole book.";
  return view;
}

}  // namespace model
