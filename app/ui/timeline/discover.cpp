/*
 * Builds the page or block of suggestions: a heading, a search for people where it has the full
 * placement, and then the sections that the discover model holds. For each section sectionView
 * lets std::visit choose the contentOf overload for its kind and puts a title above the result. An
 * overload returns an empty view if it has nothing to show, and the title then goes as well. The
 * rows and cards read from the shared models what is wanted, in the library or already asked for,
 * and send taps back to them.
 */
#include <algorithm>

#include "app/ui/clubs/rows.h"
#include "app/ui/design/looks.h"
#include "app/ui/library/cells.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/people_views.h"
#include "app/ui/timeline/discover_model.h"
#include "app/ui/timeline/views.h"

namespace app {
namespace {

using model::DiscoverPlacement;

// The last three kinds leave the switch and share the symbol after it. They are listed rather than
// covered by a default, so that a compiler can warn about a new kind that has no case.
const char* symbolOf(model::DiscoverReasonKind reason) {
  using enum model::DiscoverReasonKind;
  switch (reason) {
    case popular: return "person.3";
    case genre: return "heart";
    case series: return "books.vertical";
    case trending: return "flame";
    case liked: return "heart.text.square";
    case author: return "person.crop.square";
    case following: return "person.2";
    case catalog:
    case picked:
    case other: break;
  }
  return "sparkles";
}

struct DiscoverBookCard {
  DiscoverModel& discover;
  model::DiscoverBook book;
  State<bool> hovering{false};

  View wantToRead() const {
    // Decides the title, the symbol and whether the button is disabled, so a book can be added
    // here but not removed. The label names the book, because otherwise all the buttons in the
    // rail would sound alike.
    const bool isWanted = discover.isWanted(book.work_id);
    return Button(Label(isWanted ? "Added" : "Want to Read", isWanted ? "checkmark" : "plus")
                      .font(Caption, Weight::semibold)
                      .fixed(),
                  [this] { discover.wantToRead(book.work_id); })
        .with(qvlPill({.size = Pill::card}))
        .disabled(isWanted)
        .label(isWanted ? "Added " + book.title + " to Want to Read" : "Want to Read " + book.title);
  }

  View body() const {
    // Both the cover and the card take this width: if letterGrowth gives 1.5 they are 180 wide,
    // and the height of the cover grows in proportion.
    const double width = 120 * letterGrowth();  // as the button below it
    const std::string byline = model::byline(book);
    // The cover shows the first author alone, and none if the list is empty, as front must not be
    // called then.
    const View lines = VStack(
        {.align = Leading},
        {View(BookCover{.work = book.work_id,
                        .title = book.title,
                        .author = book.authors.empty() ? std::nullopt : std::optional(book.authors.front()),
                        .width = width,
                        .lifted = hovering})
             .frame(width, width / QvlTokens::coverAspect),
         Text(book.title).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(2),
         If(!byline.empty(), [&] { return Text(byline).font(Caption).color(QvlColor::inkSecondary).lines(1); }),
         Label(book.explanation, symbolOf(model::reason_kind(book))).font(Caption2).color(QvlColor::accent).lines(2)});
    // Only the cover and the lines are inside the button that opens the book, so a tap on the one
    // below can't open it by mistake. The spacer pushes the foot down. There, being in the library
    // goes before being wanted, and a book that is in neither position to be added gets no foot at
    // all.
    return VStack({.align = Leading},
                  {Button(lines, [this] { discover.social.library.navigation.openWork(book.work_id, book.title); })
                       .buttonLook(PlainButton)
                       .onHover(hovering.bind())
                       .label(model::accessibility_label(book))
                       .hint("Opens the book"),
                   Spacer(),
                   discover.isInLibrary(book.work_id)     ? InYourLibrary().padding(Vertical, 10)
                   : discover.canWantToRead(book.work_id) ? wantToRead()
                                                          : View()})
        .frame(width, Ideal, Leading);
  }
};

View DiscoverListRow(LibraryModel& library, const model::DiscoverList& found) {
  constexpr std::size_t most = 3;
  Views fan;
  // Runs backwards so that the first work is added last and lies on top. With three works the
  // offsets are 28, 14 and 0, and the rearmost cover ends at 28 + 40 = 68, the width of the frame
  // below. The test comes before the decrement, so the unsigned index is safe for an empty list,
  // which draws no covers but keeps the 68.
  for (std::size_t i = std::min(found.works.size(), most); i-- > 0;)
    fan.push_back(
        View(BookCover{.work = found.works[i].id, .title = found.works[i].title, .width = 40, .showsTitle = false})
            .frame(40, 60)
            .offset(14 * double(i), 0));
  const View row = HStack(
      {.gap = 12},
      {ZStack(Leading, fan).frame(68, Ideal, Leading).silent(),
       VStack({.gap = 2, .align = Leading}, {Text(found.list.title).serif(Heading).color(QvlColor::ink),
                                             Text(found.explanation).font(Caption).color(QvlColor::inkSecondary)})
           .lines(2),
       Spacer(8), Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent()});
  // The id is copied for the tap, while the library is held by reference and has to outlive the
  // row.
  return Button(row.padding(Vertical, 8),
                [&library, id = found.list.id] { library.navigation.push(listPage(library, id)); })
      .buttonLook(PlainButton);
}

// What a section holds; nothing hides its title too.
View contentOf(TimelineModel& timeline, const model::BooksSection& section) {
  return Rail(16, 0, {ForEach(section.books, [&](const model::DiscoverBook& book) {
                return DiscoverBookCard{timeline.discover, book};
              })});
}

View contentOf(TimelineModel& timeline, const model::PeopleSection& section) {
  Views rows;
  // The model decides who is still to be shown, so this can be fewer people than the section has.
  // Each row is identified by the handle and not by its position, so it keeps its own state when
  // another one goes.
  for (const model::SuggestedPerson& one : timeline.people.shown(section.people, timeline.discover.asked))
    rows.push_back(SuggestionRow(timeline.people, one).id(one.person.handle));
  // When nobody is left the result is empty, and the section disappears with its title.
  return If(!rows.empty(), [&] { return VStack({.gap = 0}, rows); });
}

View contentOf(TimelineModel& timeline, const model::ListsSection& section) {
  // The lists need the community client, so without it the whole section is left out.
  if (!timeline.library.clients.community) return {};
  return VStack({ForEach(section.lists, [&](const auto& list) { return DiscoverListRow(timeline.library, list); })});
}

View contentOf(TimelineModel& timeline, const model::ClubsSection& section) {
  // Checked before ClubListModel is fetched, which is needed only if there are rows to build.
  if (!hasClubs(timeline.library.clients) || section.clubs.empty()) return {};
  ClubListModel& list = timeline.library.get<ClubListModel>();
  const auto row = [&](const auto& found) { return FoundClubRow(list, found, timeline.discover.asked, false); };
  return VStack({.gap = 0}, {ForEach(section.clubs, row)});
}

View sectionView(TimelineModel& timeline, const model::DiscoverSection& section) {
  // The overload is chosen by the type that the section holds, so a new kind of section doesn't
  // compile until it has a contentOf.
  const View content = std::visit([&](const auto& kind) { return contentOf(timeline, kind); }, section);
  // Tested before the title is added, as the stack below would always have something in it.
  if (!content) return {};
  return VStack({.gap = 12, .align = Leading},
                {Text(model::section_title(section)).serif(Heading).color(QvlColor::ink).heading(), content})
      .role(Role::group);
}

}  // namespace

View DiscoverContent::body() const {
  const bool isFull = placement == DiscoverPlacement::full;
  // A placement without an intro gives an empty string, which is still passed to the heading.
  const std::string intro = model.discover.intro(placement).value_or("");
  const View heading =
      isFull ? VStack({.align = Leading}, {Text("Welcome to Quarrendel").serif(Title).color(QvlColor::ink),
                                           Text(intro).font(Subheadline).color(QvlColor::inkSecondary)})
                   .combine()
                   .heading()
             : SectionHeader{intro};
  // In the full placement a search for people takes the place of the sections. Elsewhere there is
  // no search field, so they stay even while the shared people model is searching.
  const View sections = If(!isFull || !model.people.isSearching(), [this] {
    return ForEach(*model.discover.sections, [this](const auto& section) { return sectionView(model, section); });
  });
  return VStack({.gap = 24, .align = Leading},
                {heading, If(isFull, [this] { return PeopleSearchOnPage(model.people); }), sections})
      .padding(Bottom, qvlPhone ? 72 : 16);
}

}  // namespace app
