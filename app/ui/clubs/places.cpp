/*
 * Gives book clubs their two kinds of place in the app: one row that opens the list of clubs, and
 * a row for each of the reader's own clubs that opens its page. The state is in models fetched
 * from the library by type, so the list, its search field and the rows work on the same data. The
 * list view is a light value around a reference and is made anew wherever it is needed. The page
 * model of a single club is owned by the views instead, and the place just watches it.
 */
#include "app/ui/clubs/editor.h"
#include "app/ui/clubs/page.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/empty.h"
#include "app/ui/design/in_sight.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/model/clubs/texts.h"

namespace app {
namespace {

// Lives as long as the account, so the text is still there when the reader comes back.
struct ListSearch final : AccountModel, ClubSearch {
  using ClubSearch::ClubSearch;
};

// An empty list gives an empty view, heading included, so a reader without invitations sees no
// title for them. The row comes in as a plain function, which lets invitations and own clubs share
// this layout.
View section(ClubListModel& list, const char* title, const std::vector<model::Club>& clubs,
             View (*row)(ClubListModel&, const model::Club&)) {
  if (clubs.empty()) return {};
  return VStack({.align = Leading},
                {PageSectionTitle(title), ForEach(clubs, [&](const model::Club& club) { return row(list, club); })});
}

struct ClubsListView {
  ClubSearch& search;

  // The part that runs while the page is in sight. Discovery is left to load(), which serves a
  // retry or a refresh.
  void follow() const { search.list.load(), loadUnsentClubTexts(search.list.clubs.library); }
  void load() const { follow(), search.list.loadDiscovery(); }

  View failure(const core::CoreError& error) const {
    return LoadFailure("Couldn't load your clubs. " + readable(error), [this] { load(); });
  }
  Views sections() const {
    ClubListModel& list = search.list;
    const std::vector<model::Club> mine = list.mine();
    // Two empty lists mean nothing before discovery has loaded: without the flag, the hint to
    // follow readers would show during the first load.
    const bool hasFoundNone =
        list.discoveryLoaded && list.friends->page.items.empty() && list.popular->page.items.empty();
    // The error stands above the sections and doesn't replace them, so clubs already known stay
    // readable after a failed load. The empty state waits for isLoaded(): until then an empty
    // `mine` goes to section(), which draws nothing, and no reader is told too early that they
    // have no clubs.
    return {If(list.loadError(), [this](const auto& error) { return failure(error); }),
            section(list, "Invitations", list.invites(), ClubInviteRow),
            mine.empty() && list.isLoaded() ? EmptyClubs([&list] { newClub(list.clubs); })
                                            : section(list, "Your Clubs", mine, ClubRow),
            UnsentClubTexts(list),
            PublicClubsSection(list, "Popular Clubs"),
            If(hasFoundNone, [] {
              return Text("Follow readers to see the public clubs they're in here.")
                  .font(Subheadline)
                  .color(QvlColor::inkSecondary);
            })};
  }
  View body() const {
    // Search text replaces the sections as a whole, the load error included.
    const View content = VStack({.gap = 32, .align = Leading},
                                search.hasText() ? Views{ClubSearchResults(search, "Clubs")} : sections());
    const View page = Scroll(content.limit({.max_w = QvlTokens::readingWidth, .align = Leading})
                                 .padding(Horizontal, 20)
                                 .padding(Vertical, 24)
                                 .fillWidth());
    // Who comes back from a club to discover finds the others as far as they had been read.
    return whileInSight(page, 0, [view = *this] { view.follow(); })
        .task(*search.list.clubs.library.sync.returns, [&list = search.list] { list.loadDiscovery(); });
  }
};

struct Clubs final : Place {
  explicit Clubs(LibraryModel& library) : Place(library, clubsKind, "Clubs") {}

  View rows() override {
    // The number on the row counts invitations, not clubs.
    return Row(rowId(), Label("Book Clubs", "person.3"), int(library.get<ClubListModel>().invites().size()));
  }
  std::string title(const std::string&) override { return "Book Clubs"; }
  View content(const std::string&) override { return ClubsListView{library.get<ListSearch>()}; }
  View tools(const std::string&) override {
    return Button(Label("New Club", "plus"), [this] { newClub(library.get<ClubsModel>()); });
  }
  std::optional<Search> search() override {
    // Binds the field to the same model that content() draws from, which is how typing reaches the
    // results.
    return Search{library.get<ListSearch>().text.bind(), "Clubs, books or authors"};
  }
  void refresh(const std::string&) override { ClubsListView{library.get<ListSearch>()}.load(); }
};

class OneClub final : public Place {
 public:
  explicit OneClub(LibraryModel& library) : Place(library, clubKind, "Clubs") {}

  View rows() override {
    return ForEach(library.get<ClubListModel>().mine(), [this](const model::Club& club) {
      const View status = If(model::status_label(club), [](const std::string& text) {
        return Text(text).font(Caption).color(QvlColor::inkSecondary).fixed();
      });
      // The id's text is what pageOf() later compares with `name`. The emblem grows with the text
      // but never falls below 18: a scale of 0.8 gives 18, one of 1.5 gives 27.
      return Row(rowId(club.id.text()),
                 HStack({emblemOf(club, 18 * std::max(1.0, textScale.get())), Text(club.name).lines(1), status}));
    });
  }
  std::string title(const std::string& name) override { return pageOf(name)->title(); }
  View content(const std::string& name) override { return View(ClubPageView{pageOf(name)}).id(name); }
  View tools(const std::string& name) override { return ClubPageMenu{pageOf(name)}; }
  void refresh(const std::string& name) override { pageOf(name)->load(true); }

 private:
  // The views own it, so it ends when the reader goes elsewhere.
  std::shared_ptr<ClubPageModel> pageOf(const std::string& name) {
    // Title, content, tools and refresh share one model as long as a view holds it. If it has
    // gone, or the name is that of another club, a new one takes its place. The local shared
    // pointer keeps a new model alive until the caller has it, since shown_ alone would let it go
    // at once.
    auto page = shown_.lock();
    if (!page || page->clubID.text() != name)
      shown_ = page = std::make_shared<ClubPageModel>(library, core::Id::parse(name));
    return page;
  }

  std::weak_ptr<ClubPageModel> shown_;
};

}  // namespace

std::unique_ptr<Place> clubsPlace(LibraryModel& library) {
  return hasClubs(library.clients) ? std::make_unique<Clubs>(library) : nullptr;
}
std::unique_ptr<Place> clubPlace(LibraryModel& library) {
  return hasClubs(library.clients) ? std::make_unique<OneClub>(library) : nullptr;
}

}  // namespace app
