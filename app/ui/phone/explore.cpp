// The tab "Explore": books, readers and clubs to be found, and what is suggested until something is typed.
#include "app/ui/timeline/explore.h"

#include "app/ui/catalog/explore_model.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/texts.h"
#include "app/ui/phone/rows.h"
#include "app/ui/phone/screens.h"
#include "app/ui/social/people_views.h"
#include "view/touch.h"

namespace app {
namespace {

using Scope = ExploreModel::Scope;

// The tile's action outlives this call, so it holds its own route and only borrows the phone
// navigator, which must outlive the tile. The count appears twice: as a caption, and in the spoken
// label after the name.
View GenreTile(PhoneNavigator& phone, const model::Facet& genre) {
  constexpr Color cream = Color::hex(0xF5EBD1);
  const std::string books = counted(genre.count, "book");
  const View label = VStack({.gap = 2, .align = Leading}, {Text(genre.name).serif(Heading).color(cream).lines(3),
                                                           Text(books).font(Caption).color(cream.opacity(0.85))})
                         .fillWidth(Leading)
                         .limit({.min_h = 84, .align = BottomLeading})
                         .padding(12)
                         .background(placeholderTint(genre.name), rounded(12));
  const route::Books list{phoneFacet(PhoneFacetKind::genres).item(genre.name)};
  return Button(label, [&phone, list] { phone.push(list); }).buttonLook(PlainButton).label(genre.name + ", " + books);
}

// With no genres it gives back an empty View, and ExploreContent::body tests for just that when it
// decides about the invitation.
View GenreTiles(PhoneNavigator& phone, const std::vector<model::Facet>& all) {
  if (all.empty()) return {};
  // The grid asks for ids and tiles after this function has returned. Both callbacks therefore
  // share one copy of the genres, which later changes to the library's own list can't touch.
  const auto genres = std::make_shared<const std::vector<model::Facet>>(all);
  // The genre's name is the tile's identity, so two genres of the same name would share one.
  const Items tiles{genres->size(), [genres](std::size_t i) { return (*genres)[i].name; },
                    [genres, &phone](std::size_t i) { return GenreTile(phone, (*genres)[i]); }};
  // Large text doubles the least column width. Two columns with their gap then need 612 instead of
  // 312, so a narrow screen falls back to a single column.
  return VStack({.gap = 12, .align = Leading},
                {SectionHeader{"Your Genres", "Browse your library by genre"},
                 LazyGrid({.least = qvlLargeText() ? 300. : 150., .gap = 12, .row_gap = 12}, tiles)});
}

// Reaches to both edges of the screen.
View SuggestionRail(PeopleModel& people) {
  // An empty View stands for no suggestions, so that neither the heading nor an empty rail is
  // shown and the caller can test for it.
  const auto suggestions = people.suggestions();
  if (suggestions.empty()) return {};
  const auto card = [&](const auto& one) { return SuggestionCard(people, one).id(one.person.handle); };
  const View cards = HStack({.gap = 12, .align = Top}, {ForEach(suggestions, card)});
  // The page margin goes on the heading and on the cards inside the Scroll, not around the Scroll
  // itself. Cards thus start in line with the rest of the page but can slide out to the screen's
  // edge.
  return VStack({.gap = 12, .align = Leading},
                {View(SectionHeader{"Readers to Follow"}).padding(Horizontal, QvlSpace::pageCompact),
                 Scroll(Axis::horizontal, cards.padding(Horizontal, QvlSpace::pageCompact), {.bars = false})});
}

View column(const Views& parts) {
  return VStack({.gap = 32, .align = Leading}, parts).fillWidth(Leading).padding(Horizontal, QvlSpace::pageCompact);
}

// Shows either the results of a search or the idle page, depending on explore.isSearching().
// People and clubs may be absent from the model; their parts then stay empty.
struct ExploreContent {
  LibraryModel& library;
  ExploreModel& explore;

  // Books are answered by the catalog; the other two scopes go through If, which gives nothing
  // when the model has no people or no clubs. Whatever is neither books nor readers is treated as
  // clubs, so a new scope needs a branch of its own here.
  View results() const {
    if (explore.scope == Scope::books) return CatalogResults(library.navigation, explore);
    if (explore.scope == Scope::readers)
      return If(explore.people, [](PeopleModel& people) {
        // The negative padding takes PersonRow::inset back out of the margin that column() has
        // added, since these rows bring that inset themselves.
        return View(PeopleSearchResults{people}).padding(Horizontal, -PersonRow::inset);
      });
    return If(explore.clubs, [](ClubSearch& clubs) { return ClubSearchResults(clubs, ""); });
  }

  View body() const {
    if (explore.isSearching()) return column({results()});
    const View readers = If(explore.people, SuggestionRail);
    const View genres = GenreTiles(*library.navigation.phone, library.browse.genres);
    // The invitation depends on readers and genres alone. A section of clubs doesn't hold it back,
    // so both can appear together, the invitation below.
    const View invitation = If(!readers && !genres, [] {
      return EmptyState("magnifyingglass", "Find your next book",
                        "Search every book by title, author or ISBN, or find readers by name.")
          .padding(Top, 48);
    });
    const View clubs =
        If(explore.clubs, [](ClubSearch& search) { return PublicClubsSection(search.list, "Book Clubs"); });
    // The readers' rail stays outside column(), because the margin there would keep it from
    // reaching the edges. The other three share that margin.
    return VStack({.gap = 32}, {readers, column({clubs, genres, invitation})});
  }
};

// The search field with the choice of scopes under it. It writes text and scope straight into the
// ExploreModel, from which ExploreContent reads them.
struct ExploreSearch {
  ExploreModel& explore;
  State<bool> focused{false};
  State<bool> presented{false};  // outlasts the focus, which a tap on a scope takes away

  const char* prompt() const {
    if (explore.scope == Scope::books) return ExploreModel::booksPrompt;
    return explore.scope == Scope::readers ? "Readers by name or @handle" : "Clubs, books or authors";
  }
  // Clubs can be chosen only if the model has them, which leaves two segments otherwise.
  View scopeBar() const {
    std::vector<Choice<Scope>> scopes{{Scope::books, "Books"}, {Scope::readers, "Readers"}};
    if (explore.clubs) scopes.push_back({Scope::clubs, "Clubs"});
    // The text scale is capped for this picker alone: 1.2 stays 1.2, while 2.0 becomes 1.6.
    return Picker({}, explore.scope.bind(), std::move(scopes), PickerLook::segments)
        .label("Search for")
        .environment(textScale, std::min(*textScale, 1.6))  // all three must fit side by side
        .padding(Horizontal, QvlSpace::pageCompact)
        .padding(Bottom, 8);
  }

  View body() const {
    const View field = PhoneSearchField(explore.text.bind(), prompt()).focus(focused.bind());
    // Focus in sight sets presented, and losing the focus leaves it set, since the old value is
    // part of the condition. Only going out of sight clears it. Text in the field keeps the bar up
    // regardless, so after coming back with a typed word the scopes are still there.
    return VStack({.gap = 0}, {field, If(presented || !explore.text->empty(), [this] { return scopeBar(); })})
        .onChange(std::pair(*focused, *inSight),
                  [this, isSeen = *inSight] { presented = isSeen && (presented || focused); });
  }
};

}  // namespace

View PhoneExploreView(LibraryModel& library) {
  ExploreModel& explore = library.get<ExploreModel>();
  // Runs whenever the page comes into sight and again when sync.returns changes, so it must be
  // cheap to repeat. Suggestions are requested only while there are none, clubs only until
  // discovery has loaded; an empty answer for suggestions is therefore asked for again next time.
  const auto load = [&explore] {
    if (explore.people && explore.people->suggestions().empty()) explore.people->loadSuggestions(10);
    if (explore.clubs && !explore.clubs->list.discoveryLoaded.peek()) explore.clubs->list.loadDiscovery();
  };
  // Results begin at the top, wherever the page before them was scrolled to.
  const View content = Scroll(View(ExploreContent{library, explore}).padding(Top, 12).padding(Bottom, 48))
                           .fill()
                           .id(explore.isSearching() ? std::to_string(int(*explore.scope)) : "idle");
  return onSight(VStack({.gap = 0}, {ExploreSearch{explore}, content}), load)
      .onChange(*library.sync.returns, load)
      .background(QvlColor::paper)
      .title("Explore");
}

}  // namespace app
