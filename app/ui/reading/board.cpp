/*
 * Shows the reading board: a row of columns, one for each status, with cards that can be dropped
 * from one to another. Board puts it into the library as a place with its own search, tools and
 * toast. ReadingBoardView lays out the columns and leaves out those without a match during a
 * search, and ReadingColumnView draws the cards of one. All of them share one ReadingBoardModel,
 * which does the moving and loading. Searching changes nothing in that model's columns: the views
 * filter them whenever they are drawn.
 */
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/library/drags.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/reading/views.h"
#include "app/ui/reading/year.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace app {
namespace {

using model::BoardSort;

constexpr Motion settle = spring(0.32, 0.78);

// The places of the cards whose titles and authors have all words that were typed.
using Places = std::vector<std::size_t>;
// Gives indices instead of copies of cards, in the order of the column. Nothing typed, or only
// blanks, matches all cards. Title and authors are tested as one text, so one typed word may be
// found in the title and another in an author.
Places matching(const std::vector<model::BoardCard>& cards, std::string_view typed) {
  const bool isAll = core::trim(typed).empty();
  Places found;
  for (std::size_t i = 0; i < cards.size(); ++i)
    if (isAll || core::has_words(cards[i].title + " " + core::joined(cards[i].authors), typed)) found.push_back(i);
  return found;
}

// The same text is the column's id in the row and the target that scrolls to it, so both must come
// from here.
std::string idOf(const model::BoardColumn& column) { return "column-" + model::status_word(column.status); }

struct ReadingColumnView {
  ReadingBoardModel& board;
  std::size_t index;
  State<bool> targeted{false};
  State<std::string> scrollTo{};

  // A row goes through two indices: if `shown` holds 0 and 3, row 1 is card 3 of the column. The
  // list may ask for a row after the columns have changed, so each lookup reads the present cards
  // and checks both bounds. A row whose card is gone gets its number as key and draws nothing.
  View cards(const std::shared_ptr<const Places>& shown) const {
    const auto at = [&board = board, index = index, shown](std::size_t i) {
      const auto& cards = board.columns.peek()[index].cards;
      return i < shown->size() && (*shown)[i] < cards.size() ? &cards[(*shown)[i]] : nullptr;
    };
    return LazyList(8, {shown->size(), [at](std::size_t i) { return at(i) ? at(i)->id.text() : std::to_string(i); },
                        [at, &board = board](std::size_t i) {
                          return If(at(i), [&](const model::BoardCard& card) { return ReadingCardView{&board, card}; });
                        }});
  }

  View body() const {
    const model::BoardColumn& column = (*board.columns)[index];
    const auto shown = std::make_shared<const Places>(matching(column.cards, *board.search));
    const std::string title(model::reading_title(column.status));
    // Counts the matches, not the whole column, so it falls as a search narrows. The header holds
    // it back until the board is loaded, since a 0 before that would be untrue.
    const View count =
        Text(std::to_string(shown->size())).font(Subheadline).color(QvlColor::inkSecondary).equalDigits();
    const View header = HStack({.align = Baseline}, {Text(title).font(Headline).color(QvlColor::ink), Spacer(),
                                                     If(*board.isLoaded, [&] { return count; })});
    const View placeholder = Filled(QvlShape::chip, QvlColor::accent.opacity(0.08))
                                 .border(QvlColor::accent.opacity(0.6), 1.5, QvlShape::chip, 0, {5, 4})
                                 .frame(Ideal, 64)
                                 .transition({.scale = 0.9})
                                 .silent();
    // The column without a status tells what it holds instead of asking for a drop, though it
    // takes drops too.
    const View empty = Text(column.status ? "Drop books here" : "Books without a status")
                           .font(Callout)
                           .color(QvlColor::inkSecondary)
                           .limit({.max_w = Unbounded, .min_h = 60});
    // The placeholder stands at the top, where move() puts a card, and appears only in the order
    // of recent activity. The text for an empty column looks at all its cards, not at the matches:
    // a search that finds nothing here must not make the column look empty.
    const View list =
        VStack({If(targeted && board.sort == BoardSort::recent_activity, [&] { return placeholder; }),
                If(column.cards.empty() && board.isLoaded && !targeted, [&] { return empty; }), cards(shown)});
    const ReadingBoardModel::Landed& landed = board.landed;
    // Only a move by keys scrolls the column, and only the one that now has the card at its front.
    const bool follows = landed.takesFocus && !column.cards.empty() && column.cards.front().id == landed.card;

    return VStack({.gap = 4, .align = Leading},
                  {header.combine().heading().padding(Horizontal, 12).padding(Top, 12),
                   Scroll(Axis::vertical, list.padding(Horizontal, 10).padding(Vertical, 6), {.to = scrollTo.bind()})
                       .fill(Top)})
        .padding(Bottom, 4)
        .frame(260 * letterGrowth(1.15))
        .background(targeted ? QvlColor::accent.opacity(0.1) : QvlColor::inkSecondary.opacity(0.06), QvlShape::tile)
        .border(QvlColor::accent.opacity(targeted ? 0.5 : 0), 1.5, QvlShape::tile)
        .animate(QvlMotion::pick(settle), *targeted)
        .onDrop(
            {bookDrag, workDrag},
            [this, status = column.status](const Drop& drop) { return board.drop(droppedIds(drop), status); },
            targeted.bind())
        .onChange(follows ? landed.card : core::Id(),
                  [this, follows, card = landed.card] {
                    // The watched value changes twice, to the card and back to an empty id when
                    // `landed` is cleared. The second change must not scroll. The target is the
                    // card's id as text, which is also its row's key in the list.
                    if (follows) scrollTo = card.text();
                  })
        .role(Role::group)
        .label(title)
        .tag(idOf(column));
  }
};

struct ReadingBoardView {
  ReadingBoardModel& board;
  State<std::string> scrollTo{};
  State<bool> hasBegun{false};

  // The button carries the typed words over to the search of the library, then leaves the board by
  // selecting the default sidebar item.
  View nothingFound() const {
    return EmptyState("magnifyingglass", "No Results for “" + *board.search + "”", "Nothing here matches.",
                      Button("Search Your Library", [&board = board] {
                        board.library.browse.query = board.search.peek();
                        board.library.navigation.selection = SidebarItem{};
                      }));
  }
  View body() const {
    constexpr double margin = 12;  // is brought into sight with its column
    Views columns;
    const bool isSearching = !core::trim(*board.search).empty();
    // Without a search this is true from the start, so a board with no cards still shows its
    // columns and not the sign for no results.
    bool hasFound = !isSearching;
    for (std::size_t i = 0; i < board.columns.peek().size(); ++i) {  // what is found may stand out of sight else
      // Matches are looked for here only to decide whether the column is shown; the column filters
      // again for its own list.
      const bool isShown = !isSearching || !matching((*board.columns)[i].cards, *board.search).empty();
      columns.push_back(If(isShown, [&] {
        return View(ReadingColumnView{board, i}).padding(Horizontal, margin).id(idOf((*board.columns)[i]));
      }));
      hasFound |= isShown;
    }
    const View banner = If(*board.errorMessage, [](const std::string& message) {
      return Banner(message, "exclamationmark.triangle").padding(Horizontal, 12).padding(Top, 12);
    });
    // Of who has not sorted any yet, all stand in the last column. What was read before this came up may be older than
    // the first status.
    const auto showFirstBooks = [this] {
      // Happens once for this view: later answers must not pull the row away from where the user
      // has scrolled. A board whose columns are all empty uses up the one time too.
      if (hasBegun) return;
      hasBegun = true;
      const auto& all = board.columns.peek();
      const auto first = std::ranges::find_if(all, [](const auto& column) { return !column.cards.empty(); });
      if (first != all.end()) scrollTo = idOf(*first);
    };
    // Each column brings 12 of padding on both sides. The negative gap lets neighbours overlap by
    // 12, which leaves 12 between them instead of 24.
    const View row = HStack({.gap = -margin, .align = Top}, columns).padding(Vertical, margin);
    const ScrollOptions options{.board = true, .to = scrollTo.bind(), .toward = AllSides};
    return board.keepLoaded(
        VStack({.gap = 0},
               {banner, MarkReadBar(board), hasFound ? Scroll(Axis::horizontal, row, options).fill() : nothingFound()})
            .onChange(*board.answers, showFirstBooks)
            .sheet(board.reviewingPrompts.bind(), [this] { return MarkReadReviewSheet(board); },
                   {.width = 720, .height = 460})
            .sheet(board.goal.bind(), [](const auto& year) { return ReadingGoalSheet{year}; }, {.width = 440}));
  }
};

// Links the board to the sidebar, the toolbar and the phone. The model is fetched from the library
// at each use, so this object holds no state of the board itself.
struct Board final : Place {
  explicit Board(LibraryModel& library) : Place(library, boardKind, "Library") {}
  ReadingBoardModel& board() { return library.get<ReadingBoardModel>(); }

  View rows() override { return Row(rowId(), Label("Reading", "rectangle.split.3x1")); }
  // Clears what was typed on an earlier visit, which would otherwise still hide columns.
  void selected(const std::string&) override { board().search = std::string(); }
  // A phone gets the shelf of books being read in its library tab, not the board.
  void openOnPhone(PhoneNavigator& phone, const SidebarItem&) override {
    phone.show(route::ReadingShelf{model::Shelf::reading}, PhoneTab::library);
  }
  std::string title(const std::string&) override { return "Reading"; }
  View content(const std::string&) override { return ReadingBoardView{board()}; }
  std::optional<Search> search() override { return Search{board().search.bind(), "Search titles and authors"}; }
  View toast() override { return ReadingToast(board()); }
  bool hasInspector() const override { return true; }

  View tools(const std::string&) override {
    const View orders = Picker<BoardSort>(
        "Sort", board().sort.bind(),
        {{BoardSort::recent_activity, "Recent Activity"}, {BoardSort::title, "Title"}, {BoardSort::author, "Author"}},
        PickerLook::lines);
    // Writes go through the model's setter and not straight into its state, because the setter
    // also sends the choice to the client.
    const Binding<bool> marks{[this] { return *board().autoMarkReadOnFinish; },
                              [this](bool on) { board().setAutoMarkReadOnFinish(on); }};
    const View goal = If(library.clients.reading_year, [this] {
      return Button(Label("Reading Goal…", "target"), [this] { showReadingGoal(library); });
    });
    return Group({Menu(Icon("arrow.up.arrow.down"), orders).label("Sort").tooltip("Sort cards within each column"),
                  Menu(Icon("ellipsis.circle"), {Toggle("Mark as Read When a Reader Reaches the End", marks), goal})
                      .label("Reading Options")
                      .tooltip("Reading options, synced to all your devices")});
  }
};

}  // namespace

// ReadingBoardModel dereferences the reading client as it is made, so without that client there
// must be no place that could ask for the model.
std::unique_ptr<Place> boardPlace(LibraryModel& library) {
  return library.clients.reading ? std::make_unique<Board>(library) : nullptr;
}

}  // namespace app
