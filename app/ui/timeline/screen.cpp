/*
 * Lays out the Timeline screen: contentOf picks one page by the model's phase and the people
 * search, and TimelineView::body floats the banners over it. The views keep little state of their
 * own and read the rest from TimelineModel, so clicks, keys and scrolling go to the model and the
 * page follows from there. Older posts are asked for in two places, the last card and the footer,
 * both through loadMore. New ones wait behind the pill until showPending is called.
 */
#include <algorithm>

#include "app/ui/design/empty.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/people_views.h"
#include "app/ui/timeline/cards.h"
#include "app/ui/timeline/discover_model.h"
#include "app/ui/timeline/views.h"
#include "view/touch.h"

namespace app {
namespace {

using model::DiscoverPlacement;
using model::TimelineEntry;

constexpr double nearTop = 60;  // points, within which new posts come in by themselves

Motion listMotion() { return QvlMotion::pick(spring(0.5, 0.82)); }

// The padding is put on before the limit and so counts toward it: a width of 680 leaves 648 for
// the content.
View column(const View& content, double width = QvlTokens::feedWidth) {
  return content.padding(Horizontal, 16).limit({.max_w = width}).fillWidth();
}

struct SkeletonCard {
  // Turns true once the card appears, and that change starts the pulse between full and 0.55
  // opacity. With reduced motion it stays false and the card holds still.
  State<bool> dim{false};

  View body() const {
    const View shape = Filled(rounded(3), QvlColor::well);
    const auto bar = [&](double w, double h) { return shape.limit({.max_w = w, .min_h = h, .max_h = h}); };
    const View book =
        HStack({.gap = 16}, {shape.frame(64, 96), VStack({.align = Leading}, {bar(200, 12), bar(110, 10)})});
    return HStack({.gap = 12, .align = Top}, {Filled(circle(), QvlColor::well).frame(36, 36),
                                              VStack({.gap = 12, .align = Leading}, {bar(180, 11), book}), Spacer()})
        .opacity(dim ? 0.55 : 1)
        .animate({.kind = Motion::easeInOut, .seconds = 0.9, .repeats = true}, *dim)
        .padding(Vertical, 24)
        .padding(Horizontal, 12)
        .with(qvlRule())
        .silent()
        .onAppear([this, still = *reducedMotion] { dim = !still; });
  }
};

// --- What floats above the list

View floating(const View& label, Color fill) {
  return label.background(fill, QvlShape::capsule)
      .border(QvlColor::ink.opacity(0.08), 1, QvlShape::capsule)
      .shadow({Black.opacity(0.15), 8, 0, 3});
}

View ConnectionBadge(const std::string& note) {
  // The icon hangs on the exact text of the note: any wording but "Offline" gets the arrows, so
  // this test has to follow a change to that text.
  const View label = Label(note, note == "Offline" ? "wifi.slash" : "arrow.triangle.2.circlepath")
                         .font(Caption, Weight::medium)
                         .color(QvlColor::inkSecondary)
                         .padding(Horizontal, 10)
                         .padding(Vertical, 5);
  return (qvlGlass ? label.glass(QvlShape::capsule) : floating(label, QvlColor::well)).live().transition({.from = Top});
}

View NewPostsPill(TimelineModel& timeline) {
  const View faces = HStack({.gap = -5}, {ForEach(*timeline.pendingActors, [&](const std::string& handle) {
                              return View(AvatarView{timeline.displayName(handle).value_or(handle), handle, 22})
                                  .background(QvlColor::paper, circle())
                                  .border(White.opacity(0.9), 1.5, circle());
                            })});
  // A count of 0 gives "New posts" without a number. The label below then ends in "Show them", as
  // "Show it" is for exactly one.
  const std::string posts = timeline.pendingCount > 0u ? counted(timeline.pendingCount, "new post") : "New posts";
  const View label =
      HStack({Icon("arrow.up").font(Caption, Weight::bold), If(!timeline.pendingActors->empty(), [&] { return faces; }),
              Text(posts).font(Subheadline, Weight::semibold)})
          .color(QvlColor::onAccent)
          .padding(Horizontal, 14)
          .padding(Vertical, 8);
  return Button(floating(label, QvlColor::accent), [&timeline] { timeline.showPending(); })
      .buttonLook(PlainButton)
      .label(posts + (timeline.pendingCount == 1u ? ". Show it" : ". Show them"))
      .transition(reducedMotion ? Transition{} : Transition{.from = Top, .scale = 0.8});
}

// Above the heading of a page, so that what comes to float there covers no letter of it. Always, since a page that
// moved down would take the next button from under the mouse.
constexpr double roomForBanners = 32;

struct Banners {
  TimelineModel* timeline;
  bool operator==(const Banners&) const = default;

  View body() const {
    const auto note = timeline->connectionNote();
    // The pill is held back during a people search, when results take the place of the list. The
    // connection note stays, and contentOf leaves more room for it then.
    const bool showsPill = timeline->showsPill() && !timeline->people.isSearching();
    return VStack({If(note, ConnectionBadge), If(showsPill, [this] { return NewPostsPill(*timeline); })})
        .padding(Top, 8)
        .animate(listMotion(), std::pair(note, showsPill));
  }
};

// --- The list

struct RefreshFailure {
  TimelineModel* timeline;
  bool operator==(const RefreshFailure&) const = default;

  View body() const {
    if (!*timeline->refreshFailed) return {};
    // Disabled during a refresh, so that the button does not start a second one on top of it.
    return LoadFailure("These posts could not be refreshed.", [this] { timeline->load(); })
        .disabled(timeline->isRefreshing)
        .fillWidth(Leading)
        .tooltip(readable(**timeline->refreshFailed))
        .padding(Horizontal, 14)
        .padding(Vertical, 10)
        .background(QvlColor::well, QvlShape::tile);
  }
};

struct Footer {
  TimelineModel* timeline;

  View body() const {
    // The error has to be tested first: the placeholder's task would load again by itself, whereas
    // a failed page is meant to wait for the button.
    if (*timeline->moreError)
      return LoadFailure(readable(**timeline->moreError), [this] { timeline->loadMore(); }).padding(16).fillWidth();
    if (timeline->hasMore) return View(SkeletonCard{}).task([this] { timeline->loadMore(); });
    return Label("You're all caught up", "checkmark.circle")
        .font(Footnote)
        .color(QvlColor::inkSecondary)
        .padding(Vertical, 20)
        .fillWidth();
  }
};

struct WhoToFollow {
  TimelineModel* timeline;

  View body() const {
    // Needs the unfiltered list and at least two in the starter set. The dismissal is kept in the
    // model, so it still holds when this row is built again.
    if (timeline->whoToFollowDismissed || timeline->filter != model::TimelineFilter::all ||
        timeline->people.starterSet().size() < 2)
      return {};
    return WhoToFollowModule(timeline->people, [this] { timeline->whoToFollowDismissed = true; })
        .with(cardChrome())
        .transition();
  }
};

View entryRow(TimelineModel& timeline, const TimelineEntry& entry, bool hasKeys) {
  const auto isNew = [&](const core::Id& item) { return timeline.justArrived->contains(item); };
  // One entry may stand for several feed items, while the model names single ones. So the module
  // goes above the entry that contains `whoToFollowID`, and an entry counts as new if any of its
  // items has just arrived. Focus is passed on while the list has the keyboard, though the model
  // may remember a focused entry without it.
  return VStack({.gap = 16}, {If(std::ranges::count(entry.item_ids, *timeline.whoToFollowID),
                                 [&] { return WhoToFollow{&timeline}; }),
                              TimelineEntryCard{entry, &timeline, hasKeys && timeline.focusedID == entry.id,
                                                std::ranges::any_of(entry.item_ids, isNew)}});
}

// The footer is a row, so it is there only in sight, and another one after each page: it loads for as long as it stays.
struct Cards {
  TimelineModel* timeline;
  bool hasKeys = false;
  bool operator==(const Cards&) const = default;

  View body() const {
    // The closures below share this pointer and keep the list alive. If the model puts another in
    // its place, their indexes still fit the count given to LazyList.
    const std::shared_ptr<const TimelineModel::Slots> slots = timeline->slots;
    // The index after the last slot is the footer. Its id carries the page count, so "footer 1"
    // gives way to "footer 2", a new row with a load task of its own.
    const auto id = [slots, footer = "footer " + std::to_string(*timeline->pages)](std::size_t i) {
      return i < slots->size() ? model::slot_id((*slots)[i]) : footer;
    };
    const auto make = [slots, timeline = timeline, hasKeys = hasKeys](std::size_t i) -> View {
      if (i == slots->size()) return Footer{timeline};
      const auto* const entry = std::get_if<TimelineEntry>(&(*slots)[i]);
      // A slot that is no entry has to be a suggestion; with any other alternative std::get would
      // throw.
      const View card = entry ? entryRow(*timeline, *entry, hasKeys)
                              : SuggestionCardView{std::get<model::FeedSuggestionCard>((*slots)[i]), timeline};
      // The last card asks ahead for older ones, so that they are mostly there before the footer is reached.
      return card.transition({.from = reducedMotion ? Center : Top})
          .onAppear([timeline, isLast = i + 1 == slots->size()] {
            // After a failure the last card keeps quiet and leaves the retry to the footer's
            // button. Otherwise card and footer can both ask for the same page, so loadMore has to
            // put up with a repeated call.
            if (isLast && !timeline->moreError.peek()) timeline->loadMore();
          });
    };
    // Posts are there, but none has a slot in the list. The footer still follows, so older pages
    // can go on loading.
    const View none = If(slots->empty() && !timeline->isEmpty, [] {
      return Text("Nothing like that in what’s loaded so far.")
          .font(Subheadline)
          .color(QvlColor::inkSecondary)
          .padding(Vertical, 24)
          .fillWidth(Leading);
    });
    return VStack({.gap = 16}, {none, LazyList(16, {slots->size() + 1, id, make}).animate(listMotion(), slots)});
  }
};

// Returns whether the key was used. Anything with a modifier held is passed on. Moving needs no
// focused entry and so is handled before one is asked for; the keys after that act on the entry
// and are passed on if there is none.
bool takeKey(TimelineModel& timeline, const KeyPress& press) {
  if (press.modifiers) return false;
  const std::string& key = press.key;
  if (key == "J" || key == "Down" || key == "K" || key == "Up") {
    timeline.moveFocus(key == "J" || key == "Down" ? 1 : -1);
    return true;
  }
  const TimelineEntry* const entry = timeline.focusedEntry();
  if (!entry) return false;
  // A known key that does not fit the entry is passed on too: C works on reviews alone, and O or
  // Return needs an entry with a work id.
  if (key == "L")
    timeline.toggleLike(*entry);
  else if (key == "C" && entry->kind == model::TimelineCardKind::review)
    timeline.openComments(entry->main_id);
  else if ((key == "O" || key == "Return") && entry->work_id)
    timeline.openWork(entry->work_id, entry->work_title);
  else
    return false;
  return true;
}

struct TimelineList {
  TimelineModel& timeline;
  View header;
  State<bool> focused{false};

  View body() const {
    const View more = If(timeline.discoverPlacement == DiscoverPlacement::after && !timeline.discover.sections->empty(),
                         [this] { return View(DiscoverContent{timeline, DiscoverPlacement::after}).padding(Top, 16); });
    // The zero-size overlay is the target for scrolling to the top. It is laid on after the
    // padding, so it sits above the room for the banners, at the very beginning of the content.
    const View all = VStack({.gap = 16}, {TimelineIntro(timeline, header), RefreshFailure{&timeline},
                                          Cards{&timeline, focused}, more})
                         .padding(Top, roomForBanners)
                         .padding(Bottom, 12)
                         .overlay(Filled({}, Clear).frame(0, 0).id(TimelineModel::top), Top, false);
    // An offset of 59 still counts as the top, 60 no longer. A list that has gone reports no more
    // scrolling, so `isAtTop` is set to true as it disappears and does not keep the last place.
    return Scroll(Axis::vertical, column(all),
                  {.moved = [this](const ScrollPlace& place) { timeline.isAtTop = place.offset < nearTop; },
                   .to = timeline.scrollTo.bind()})
        .focusable()
        .focus(focused.bind())
        .defaultFocus()
        // Return on a card's own button presses that.
        .onKey([this](const KeyPress& press) { return (focused || press.key != "Return") && takeKey(timeline, press); })
        .label("Posts")
        .onDisappear([&timeline = timeline] { timeline.isAtTop = true; });
  }
};

View withoutPosts(TimelineModel& timeline, const View& header) {
  const View start = timeline.discover.sections->empty()
                         ? View(TimelineEmptyView{timeline.people}).fillWidth()
                         : View(DiscoverContent{timeline, DiscoverPlacement::full}).padding(Top, 16);
  return Scroll(column(VStack({.gap = 0}, {header, start}).padding(Top, roomForBanners)));
}

View contentOf(TimelineModel& timeline, const View& header) {
  using enum TimelineModel::Phase;
  const TimelineModel::Phase phase = timeline.phase();
  // Comes before the test for a search, so a Timeline without posts keeps this page during one.
  // While `hasMore` is set, emptiness is not final: the ordinary list is shown, and its footer
  // loads the next page.
  if (phase == loaded && timeline.isEmpty && !timeline.hasMore) return withoutPosts(timeline, header);
  if (timeline.people.isSearching())
    return Scroll(column(View(PeopleSearchResults{timeline.people})
                             .padding(Top, timeline.connectionNote() ? 44 : 16)  // below the badge
                             .padding(Bottom, 16),
                         680))
        .id("readers");
  // `loading` leaves the switch for the placeholders below. There is no default branch, so a
  // compiler can warn about a phase that was added but not handled.
  switch (phase) {
    case loaded: return TimelineList{timeline, header};
    case needsProfile: return EmptyTimeline([&timeline] { timeline.social.editProfile(); });
    case failed:
      return EmptyState("exclamationmark.icloud", "Couldn't load your Timeline",
                        *timeline.refreshFailed ? readable(**timeline.refreshFailed) : "",
                        Button("Try Again", [&timeline] { timeline.load(); }).buttonLook(ProminentButton));
    case loading: break;
  }
  // Four placeholders may be taller than the window. A least height of 0 lets the column give way,
  // and the clip cuts off what sticks out.
  return column(VStack({.gap = 0}, std::vector<View>(4, SkeletonCard{})).padding(Vertical, 16))
      .limit({.min_h = 0, .max_h = Unbounded, .align = Top})
      .clip()
      .role(Role::progress)
      .label("Loading your Timeline");
}

}  // namespace

View TimelineView::body() const {
  const View all = ZStack(Top, {contentOf(model, header).fill(), Banners{&model}}).refresh([this] { model.load(); });
  // The first change watched is a pair of today's date and the deleted quotes. It holds the day
  // and not the minute, so the passing of a minute alone causes no relayout.
  return onSight(
             all, [&model = model] { model.setInSight(true); }, [&model = model] { model.setInSight(false); })
      .onChange(std::pair(model.library.get<Minute>().today(), model.deletedQuotes()), [this] { model.relayout(); })
      .onChange(model.people.isSearching(), [this] {
        // The change is reported when a search starts as well as when it ends, and takeFollowed is
        // for the end.
        if (!model.people.isSearching()) model.takeFollowed();
      });
}

}  // namespace app
