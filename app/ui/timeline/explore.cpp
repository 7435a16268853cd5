/*
 * Shows one search over all books and, where their models exist, over readers and book clubs, with
 * a landing in its place before anything is searched. ExploreContent switches between the two by
 * isSearching(). AllResults brings each search down to one Outcome, then lays out the sections, a
 * shared retry and a line for what was not found. Results draws the books alone, both there and
 * for CatalogResults(). searchAllBooks() leads here from elsewhere, setting scope and text before
 * it navigates.
 */
#include "app/ui/timeline/explore.h"

#include <algorithm>

#include "app/ui/catalog/explore_model.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/samples.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/social/people_views.h"
#include "app/ui/timeline/views.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace app {
namespace {

// --- Books

View progressLine(const char* text) {
  return HStack({Spinner().controlSize(ControlSize::small).silent(),
                 Text(text).font(Subheadline).color(QvlColor::inkSecondary)})
      .padding(Vertical, 12)
      .combine();
}

View CatalogHitRow(Navigation& navigation, const model::CatalogHit& hit) {
  const std::string byline = model::byline(hit);
  const View lines =
      VStack({.gap = 2, .align = Leading},
             {Text(hit.title).serif(Heading).color(QvlColor::ink),
              If(!byline.empty(), [&] { return Text(byline).font(Subheadline).color(QvlColor::inkSecondary); }),
              If(hit.library_book_id, [] { return InYourLibrary().padding(Top, 4); })});
  // A hit may come without authors, and front() must not be called on an empty list, so the cover
  // then gets none.
  const View cover = BookCover{.book = hit.library_book_id,
                               .work = hit.work_id,
                               .title = hit.title,
                               .author = hit.authors.empty() ? std::nullopt : std::optional(hit.authors.front()),
                               .width = 52};
  // The hit is copied into the callback, as the reference may be gone when the row is pressed.
  const auto open = [&navigation, hit] { navigation.openWork(hit.work_id, hit.title); };
  const View book = HStack({.gap = 12, .align = Top}, {cover.frame(52).with(HeroContent{}), lines.fillWidth(Leading)});
  const View chevron = Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent();
  return Button(HStack({.gap = 12}, {book, chevron}).padding(Vertical, 12), open)
      .buttonLook(PlainButton)
      .label(model::accessibility_label(hit))
      .with(qvlRule());
}

// The view of the book search for each of its phases. saysWhatIsMissing matters only for list():
// AllResults turns it off when a search has failed, because it then tells the failures itself,
// once for all.
struct Results {
  Navigation& navigation;
  ExploreModel& explore;
  bool saysWhatIsMissing = true;

  View retry(const std::string& title) const {
    return Button(title, [this] { explore.retry(); });
  }
  View message(const model::CatalogNotice& notice) const {
    return EmptyState("exclamationmark.icloud", notice.title, notice.message,
                      retry(notice.action).buttonLook(ProminentButton));
  }
  View noticeLine(const model::CatalogNotice& notice) const {
    return HStack({.align = Baseline},
                  {Icon("exclamationmark.icloud").color(QvlColor::inkSecondary).silent(),
                   VStack({.gap = 2, .align = Leading},
                          {Text(notice.title).font(Subheadline, Weight::semibold).color(QvlColor::ink),
                           Text(notice.message).font(Footnote).color(QvlColor::inkSecondary)}),
                   Spacer(12), retry(notice.action).controlSize(ControlSize::small)})
        .padding(Vertical, 12);
  }
  View list() const {
    // The list asks for its rows later, so both callbacks share one unchanging copy of the hits.
    // Count, ids and rows then agree even if explore.hits changes in between. The callbacks hold
    // the copy and the navigation but not this view, which may not last as long.
    const auto hits = std::make_shared<const std::vector<model::CatalogHit>>(*explore.hits);
    const Items rows{hits->size(), [hits](std::size_t i) { return (*hits)[i].work_id.text(); },
                     [hits, &navigation = navigation](std::size_t i) { return CatalogHitRow(navigation, (*hits)[i]); }};
    return VStack({.gap = 0, .align = Leading},
                  {LazyList(0, rows), If(*explore.moreComing, [] { return progressLine("Finding more books…"); }),
                   If(saysWhatIsMissing ? *explore.notice : std::nullopt,
                      [this](const auto& notice) { return noticeLine(notice); })});
  }

  View body() const {
    using enum ExploreModel::Phase;
    // Results, no results and failures each have their own view, and an unreachable search without
    // a notice shows nothing. Searching leaves the switch for the progress line below.
    switch (explore.phase) {
      case results: return list();
      case noResults:
        return EmptyState("magnifyingglass", "No Results for “" + *explore.resultsQuery + "”",
                          "Check the spelling or try a new search.");
      case unreachable: return If(*explore.notice, [this](const auto& notice) { return message(notice); });
      case failed: return message({"Couldn't search", explore.failure, "Try Again"});
      case idle:  // the text is too short to be asked
        return Text("Type at least two characters.")
            .font(Subheadline)
            .color(QvlColor::inkSecondary)
            .padding(Vertical, 12);
      case searching: break;
    }
    return progressLine("Searching all books…");
  }
};

// --- The page

const char* promptOf(const ExploreModel& explore) {
  return explore.people ? "Any book or reader: title, author, ISBN or @handle" : ExploreModel::booksPrompt;
}

// The same field serves the landing, where it is large, and the results. Only sizes differ between
// the two; the tag and the binding to explore.text stay.
struct ExploreField {
  ExploreModel& explore;
  int focusRequest;  // Navigation::searchFocusRequest
  bool large = false;

  View body() const {
    const View field = Field(explore.text.bind(), {.hint = promptOf(explore), .search = true, .plain = true})
                           .defaultFocus()
                           .focusWhen(focusRequest)
                           .tag("explore-search")
                           .font(large ? Title3 : Body);
    return FieldFrame(field.padding(Horizontal, 16).padding(Vertical, large ? 12 : 8), QvlColor::surface,
                      QvlShape::capsule, QvlColor::rule)
        .limit({.max_w = large ? 560 : Unbounded});
  }
};

View landing(const ExploreModel& explore) {
  const std::string how = std::string("Search every book by title, author or ISBN") +
                          (explore.people ? ", or find readers by name or @handle" : "") +
                          ". Books you already have are marked.";
  const BookFanArt fan{
      {{"Middlemarch", "George Eliot"}, {"Moby-Dick", "Herman Melville"}, {"Persuasion", "Jane Austen"}}, 92};
  return VStack({.gap = 24},
                {View(fan).silent(),
                 VStack({Text("Find any book").serif(Display, Weight::semibold).color(QvlColor::ink).heading(),
                         Text(how).font(Body).color(QvlColor::inkSecondary).textAlign(Center).limit({.max_w = 460})})});
}

View section(const char* title, const View& results) {
  return VStack({.align = Leading}, {SectionHeader{title}, results}).fillWidth(Leading);
}

// Books, readers and clubs, each with a heading while there is something below it. What was not found, or could not be
// searched, is told once for all.
struct AllResults {
  LibraryModel& library;
  ExploreModel& explore;

  // What body() needs to know of a search, whichever phases its model has. A search that has some
  // results may still carry a failure.
  enum class Outcome : std::uint8_t { waits, some, none, failed };
  struct Kind {
    const char *title, *name;
    Outcome outcome;
    std::string failure;  // also when only some was found because of it
    Action again;
    std::function<View(bool saysWhatIsMissing)> results;
  };

  // A notice can stand beside results, so failure is filled even when the outcome is some. The
  // notice goes before the plain failure text, which is read only in the failed phase.
  Kind books() const {
    using enum ExploreModel::Phase;
    const ExploreModel::Phase phase = explore.phase;
    const std::string failure = *explore.notice ? explore.notice->title + "." : phase == failed ? *explore.failure : "";
    // Idle and searching both end as waits, so a text too short to be asked is not reported as
    // having no match.
    const Outcome outcome = phase == results                          ? Outcome::some
                            : phase == noResults                      ? Outcome::none
                            : phase == unreachable || phase == failed ? Outcome::failed
                                                                      : Outcome::waits;
    return {"Books",
            "books",
            outcome,
            failure,
            [this] { explore.retry(); },
            [this](bool says) { return Results{library.navigation, explore, says}; }};
  }
  // Unlike books, readers have a failure text only when the whole search failed, so results on
  // show never add a retry of their own.
  Kind readers(PeopleModel& people) const {
    using enum PeopleModel::SearchPhase;
    const auto phase = people.phase();
    const Outcome outcome = phase == results     ? Outcome::some
                            : phase == noResults ? Outcome::none
                            : phase == failed    ? Outcome::failed
                                                 : Outcome::waits;
    return {"Readers",
            "readers",
            outcome,
            outcome == Outcome::failed ? *people.failure : "",
            [&people] { people.search(); },
            [&people](bool) {
              // Their pictures stand below the heading.
              return View(PeopleSearchResults{people, false}).padding(Horizontal, -PersonRow::inset);
            }};
  }
  Kind clubs(ClubSearch& search) const {
    const model::Page<model::DiscoveredClub>& page = search.results->page;
    // The order counts. Clubs already there stay in view while a new search runs, and a running
    // search goes before an old error. An empty page with a next_cursor counts as some, since
    // further pages may still hold clubs.
    const Outcome outcome = !page.items.empty() || page.next_cursor ? Outcome::some
                            : search.isSearching                    ? Outcome::waits
                            : *search.error                         ? Outcome::failed
                                                                    : Outcome::none;
    return {"Book Clubs",
            "book clubs",
            outcome,
            *search.error ? readable(**search.error) : "",
            [&search] { search.search(); },
            [&search](bool) { return ClubSearchResults(search, ""); }};
  }

  // Sorts the searches by outcome in three steps: all without a match gives one message, any still
  // waiting gives the sections alone, and only when all have ended are failures and missing kinds
  // told.
  View body() const {
    std::vector<Kind> kinds;
    if (explore.canSearchBooks()) kinds.push_back(books());
    if (explore.people) kinds.push_back(readers(*explore.people));
    if (explore.clubs) kinds.push_back(clubs(*explore.clubs));
    const auto count = [&](Outcome one) { return std::size_t(std::ranges::count(kinds, one, &Kind::outcome)); };
    const std::string query = "“" + std::string(core::trim(*explore.text)) + "”";
    // This also holds when there is no kind to search, as 0 equals 0.
    if (count(Outcome::none) == kinds.size())
      return EmptyState("magnifyingglass", "No Results for " + query, "Check the spelling or try a new search.");

    const bool hasFailed = count(Outcome::failed) > 0;
    std::vector<std::string> missing;
    std::vector<Action> repeats;
    std::string failure;
    Views parts;
    for (const Kind& kind : kinds) {
      if (kind.outcome == Outcome::none) missing.emplace_back(kind.name);
      // Partial failures join in only when some search failed altogether. If the readers failed
      // and the books have results with a notice, "Try Again" repeats both, and the text is the
      // readers', because the last one replaces those before. If no search failed altogether, the
      // list of books tells its own notice.
      if (hasFailed && !kind.failure.empty()) repeats.push_back(kind.again), failure = kind.failure;
      // The title as id lets a section keep its identity when others come or go before it.
      if (kind.outcome == Outcome::some || kind.outcome == Outcome::waits)
        parts.push_back(section(kind.title, kind.results(!hasFailed)).id(kind.title));
    }
    // Nothing is said about failures or missing kinds while a search still runs, since its outcome
    // could change the message.
    if (count(Outcome::waits)) return Group(parts);
    const Action again = [repeats] {
      for (const Action& repeat : repeats) repeat();
    };
    // With no section to show, the failure takes the whole place; otherwise it stands below the
    // results.
    if (!repeats.empty() && parts.empty())
      return EmptyState("exclamationmark.icloud", "Couldn't search", failure,
                        Button("Try Again", again).buttonLook(ProminentButton));
    if (!repeats.empty()) parts.push_back(LoadFailure(failure, again));
    // For the text dune with readers found, but neither books nor clubs, this reads: No books or
    // book clubs match “dune”.
    if (!missing.empty())
      parts.push_back(Text("No " + core::joined(missing, " or ") + " match " + query + ".")
                          .font(Subheadline)
                          .color(QvlColor::inkSecondary));
    return Group(parts);
  }
};

struct ExploreContent {
  LibraryModel& library;
  double landingHeight;

  // The field keeps its place in the tree, so the first letter does not take the focus from it.
  View body() const {
    ExploreModel& explore = library.get<ExploreModel>();
    const bool isSearching = explore.isSearching();
    // The minimum height applies only to the landing. While searching it is 0, so the results
    // follow directly below the field.
    const View head = VStack({.gap = 24}, {If(!isSearching, [&] { return landing(explore); }),
                                           ExploreField{explore, library.navigation.searchFocusRequest, !isSearching}})
                          .limit({.min_h = isSearching ? 0 : landingHeight})
                          .fillWidth();
    return VStack(
        {.gap = 32, .align = Leading},
        {head, If(isSearching, [&] { return AllResults{library, explore}; }),
         If(isSearching ? nullptr : explore.clubs.get(), [&](ClubSearch& clubs) {
           return PublicClubsSection(clubs.list, "Book Clubs").task(*library.sync.returns, [&list = clubs.list] {
             if (!list.discoveryLoaded.peek()) list.loadDiscovery();
           });
         })});
  }
};

struct Explore final : Place {
  explicit Explore(LibraryModel& library)
      : Place(library, exploreKind, hasTimeline(library.clients) ? "" : "Library") {}

  View rows() override { return Row(rowId(), Label("Explore", "magnifyingglass")); }
  void openOnPhone(PhoneNavigator& phone, const SidebarItem&) override { phone.showRoot(PhoneTab::explore); }
  std::string title(const std::string&) override { return "Explore"; }
  View content(const std::string&) override {
    return Geometry([this](Size size) {
      // The landing takes at least 55 percent of the height: 440 of 800.
      return Scroll(View(ExploreContent{library, 0.55 * size.h})
                        .limit({.max_w = 760})
                        .padding(Horizontal, 32)
                        .padding(Vertical, 24)
                        .fillWidth());
    });
  }
};

}  // namespace

View InYourLibrary() {
  return Label("In Your Library", "books.vertical.fill").font(Caption, Weight::medium).color(QvlColor::accent);
}

// Leaves saysWhatIsMissing on, because here no AllResults stands around the list to tell the
// notice.
View CatalogResults(Navigation& navigation, ExploreModel& explore) { return Results{navigation, explore}; }

// Null without a catalog_search client, so the caller must be ready to have no such place.
std::unique_ptr<Place> explorePlace(LibraryModel& library) {
  return library.clients.catalog_search ? std::make_unique<Explore>(library) : nullptr;
}

// A query with a colon is refused, as is one of only spaces: "eliot" passes, "author:eliot" does
// not. The view into the query is used only within this call.
bool canSearchAllBooks(const LibraryModel& library) {
  const std::string_view words = core::trim(*library.browse.query);
  return library.clients.catalog_search && !words.empty() && !words.contains(':');
}

void searchAllBooks(LibraryModel& library, const std::string& text) {
  ExploreModel& explore = library.get<ExploreModel>();
  explore.scope = ExploreModel::Scope::books;
  // A text of only spaces counts as none and leaves the earlier one; "  dune " is stored as
  // "dune".
  if (!core::trim(text).empty()) explore.text = std::string(core::trim(text));
  library.navigation.searchIn({exploreKind});
}

}  // namespace app
