// The head of the timeline, and its place in the sidebar.
#include <ctime>

#include "app/ui/design/looks.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/reading/board_model.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/people_views.h"
#include "app/ui/timeline/views.h"
#include "core/interface/timeline.h"
#include "core/model/timeline/texts.h"
#include "view/dates.h"

namespace app {
namespace {

// --- Greeting and filters

struct Greeting {
  SocialModel* social;
  bool operator==(const Greeting&) const = default;

  View body() const {
    // The clock counts in milliseconds and localtime_r in seconds. Greeting and date are both made
    // from this one value, so they cannot fall on different days.
    const std::time_t now = social->library.get<Minute>().now() / 1'000;
    std::tm local{};
    localtime_r(&now, &local);
    // Null while there is no profile summary; the greeting then stands without a name and its
    // comma.
    const auto me = social->myProfileSummary();
    return VStack(
        {.gap = 2, .align = Leading},
        {Text(std::string(model::timeline_greeting(local.tm_hour)) + (me ? ", " + model::first_name(*me) : ""))
             .serif(Display)
             .color(QvlColor::ink)
             .heading(),
         Text(writtenMoment(now * 1'000, "EEEEdMMMM", "")).font(Subheadline).color(QvlColor::inkSecondary)});
  }
};

struct Filters {
  TimelineModel* timeline;
  bool operator==(const Filters&) const = default;

  // An option for clubs gives an empty view where there is no clubs client. Pressing a chip only
  // writes `filter`; the model reacts to that by laying out its rows again, without a new request.
  View chip(const model::TimelineFilterOption& option) const {
    if (option.filter == model::TimelineFilter::clubs && !timeline->library.clients.clubs) return {};
    const bool isChosen = timeline->filter == option.filter;
    return Button(Text(std::string(option.label))
                      .font(Subheadline, isChosen ? Weight::semibold : Weight::regular)
                      .color(isChosen ? QvlColor::paper : QvlColor::inkSecondary)
                      .fixed()
                      .padding(Horizontal, 14)
                      .padding(Vertical, 7)
                      .background(isChosen ? QvlColor::ink : QvlColor::well, QvlShape::capsule),
                  [this, option] { timeline->filter = option.filter; })
        .buttonLook(PlainButton)
        .selected(isChosen);
  }
  View body() const {
    const View row = HStack({ForEach(model::timeline_filters(), [this](const auto& one) { return chip(one); })})
                         .animate(QvlMotion::pick(QvlMotion::quick), *timeline->filter)
                         .role(Role::group)
                         .label("Show");
    // The static form leaves out the scroll view and shows the bare row.
    return qvlStatic ? row : Scroll(Axis::horizontal, row, {.bars = false, .edgeButtons = true});
  }
};

// --- The book in hand

struct PickUpBar {
  // Draws only what it is given. An empty `update` leaves its button out, and so does a `more` of
  // 0.
  model::BoardCard card;
  std::size_t more = 0;  // books that are being read
  Action open, update, showAll;

  View body() const {
    // The book's id is passed only for a card in the library; otherwise the cover has the work,
    // title and first author to go by.
    const View cover = BookCover{.book = card.in_library ? std::optional(card.id) : std::nullopt,
                                 .work = card.work_id,
                                 .title = card.title,
                                 .author = card.authors.empty() ? std::nullopt : std::optional(card.authors.front()),
                                 .width = 48};
    // Without a percentage there is no progress line. Where the card has no label of its own, the
    // spoken value is made from the number, as "42%".
    const View progress = If(card.percent, [this](int percent) {
      return View(ProgressLine{percent, card.progress_label})
          .combine()
          .label("Progress")
          .value(card.progress_label.value_or(std::to_string(percent) + "%"));
    });
    // Cover and title both open the book. The cover's button is silent, so that a screen reader
    // does not meet the same action twice.
    const Views book{
        Button(cover.frame(48, 72).with(HeroContent{}), open).buttonLook(PlainButton).silent(),
        VStack(
            {.gap = 4, .align = Leading},
            {Text("PICK UP WHERE YOU LEFT OFF").font(Caption2, Weight::semibold).tracking(0.6).color(QvlColor::accent),
             Button(Text(card.title).serif(Heading).color(QvlColor::ink).lines(2), open).buttonLook(PlainButton),
             progress})
            .fillWidth(Leading)};
    const View actions =
        HStack({If(update, [this] { return Button("Update progress", update).with(qvlPill({Pill::card, true})); }),
                Spacer(), If(more > 0, [this] {
                  return Button(std::to_string(more) + " more reading", showAll)
                      .buttonLook(PlainButton)
                      .font(Subheadline, Weight::medium)
                      .color(QvlColor::accent);
                })});
    return VStack({.gap = 12, .align = Leading},
                  {qvlLargeText() ? VStack({.gap = 12, .align = Leading}, book) : HStack({.gap = 16}, book), actions})
        .padding(16)
        .with(qvlFill(QvlColor::surface, QvlShape::card))
        .role(Role::group)
        .label("Pick up where you left off: " + model::accessibility_label(card));
  }
};

// Opens the progress dialog for a card by putting a new model into ProgressUpdates.
void updateProgress(LibraryModel& library, const model::BoardCard& card) {
  ProgressUpdateModel::Share share;
  // Without a timeline client `share` stays empty. The function holds a bare pointer to the
  // client, which therefore has to outlive the dialog's model.
  if (interface::TimelineClient* const client = library.clients.timeline)
    share = [client](core::Id work, std::uint8_t percent, std::optional<std::string> note) {
      return client->shareProgress(std::move(work), percent, std::move(note));
    };
  library.get<ProgressUpdates>().open = std::make_shared<ProgressUpdateModel>(
      library, PageSubject{card.work_id, card.id, card.title, card.authors}, card.percent, share);
}

struct PickUp {
  LibraryModel* library;
  bool operator==(const PickUp&) const = default;

  // Picks one book from the board's column of books being read. Without that column, or with no
  // cards in it, nothing is shown.
  View body() const {
    ReadingBoardModel& board = library->get<ReadingBoardModel>();
    const auto reading = std::ranges::find(*board.columns, model::Shelf::reading, &model::BoardColumn::status);
    if (reading == board.columns->end() || reading->cards.empty()) return {};
    // The check for an empty column has to come first, since max_element would return the end
    // iterator there. Of cards with equal activity the first wins.
    const model::BoardCard& card =
        *std::ranges::max_element(reading->cards, {}, &model::BoardCard::last_activity);  // however the board is sorted
    Action update;
    // An update needs both the reading_year client and a book in the library; otherwise the action
    // stays empty and PickUpBar shows no button. The card is captured by copy, so the action does
    // not depend on the board's list staying as it is.
    if (library->clients.reading_year && card.in_library) update = [this, card] { updateProgress(*library, card); };
    // The card shown is not counted among the others: with three books being read, the bar says "2
    // more reading". The column is not empty here, so the unsigned subtraction cannot wrap around.
    return PickUpBar{card, reading->cards.size() - 1, [&board, card] { board.openCard(card); }, update,
                     [this] { library->navigation.goTo({boardKind}); }};
  }
};

// --- The place

struct Home {
  LibraryModel& library;

  // The reading board is touched only where there is a reading client, the same condition under
  // which HomePickUp shows a book. The board is then kept loaded through this screen.
  View body() const {
    const View screen = View(TimelineView{library.get<TimelineModel>(), HomePickUp(library)}).fill();
    return library.clients.reading ? library.get<ReadingBoardModel>().keepLoaded(screen) : screen;
  }
};

struct RefreshButton {
  TimelineModel& timeline;

  View body() const {
    // Disabled while a refresh that the reader asked for is under way; requests made for other
    // reasons leave the button usable.
    return Button(Icon("arrow.clockwise"), [this] { timeline.load(); })
        .disabled(timeline.isRefreshing)
        .label("Refresh")
        .tooltip("Refresh");
  }
};

// Ties the timeline to the sidebar and the phone's home tab. Content, tools and refresh all reach
// the model through the library, so the button and the place's own refresh start the same load.
struct Timeline final : Place {
  explicit Timeline(LibraryModel& library) : Place(library, timelineKind, "") {}

  View rows() override { return Row(rowId(), Label("Timeline", "house")); }
  void openOnPhone(PhoneNavigator& phone, const SidebarItem&) override { phone.showRoot(PhoneTab::home); }
  std::string title(const std::string&) override { return "Timeline"; }
  View content(const std::string&) override { return Home{library}; }
  View tools(const std::string&) override { return RefreshButton{library.get<TimelineModel>()}; }
  std::optional<Search> search() override { return peopleSearch(library.get<PeopleModel>()); }
  void refresh(const std::string&) override { library.get<TimelineModel>().load(); }
};

}  // namespace

// Stacks the greeting, the caller's header and the filters, in this order. The header is where a
// view such as that of HomePickUp can go.
View TimelineIntro(TimelineModel& timeline, const View& header) {
  return VStack({.gap = 16, .align = Leading}, {Greeting{&timeline.social}, header, Filters{&timeline}})
      .padding(Top, 12)
      .padding(Bottom, 8)
      .fillWidth(Leading);
}

// PickUp needs the reading board, so without a reading client the result is an empty view.
View HomePickUp(LibraryModel& library) {
  return If(library.clients.reading, [&] { return PickUp{&library}; });
}

// Null where hasTimeline is false: TimelineModel's constructor dereferences the timeline client,
// so the place must not exist without one.
std::unique_ptr<Place> timelinePlace(LibraryModel& library) {
  return hasTimeline(library.clients) ? std::make_unique<Timeline>(library) : nullptr;
}

}  // namespace app
