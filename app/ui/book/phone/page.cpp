/*
 * Draws the phone's book page as a single part: the hero, a possible match card, and one segment
 * of content chosen from a bar. PhoneBookPage waits for the data, then hands Content the page
 * model and, if there is a work and a social client, the community model. Content works out which
 * segments can be offered, while the reader's choice is kept apart from what is shown. The
 * sections listed in the data decide both the segments and the parts within About.
 */
#include <algorithm>

#include "app/ui/book/community.h"
#include "app/ui/book/phone/views.h"
#include "app/ui/book/views.h"
#include "app/ui/catalog/views.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/texts.h"
#include "app/ui/lore/views.h"
#include "app/ui/social/work_model.h"
#include "core/base/enumeration.h"

namespace app {
namespace {

using Part = model::BookPageSection;

// The values index the titles in SegmentBar and are turned into view ids in Content, so their
// order matters.
enum class Segment : std::uint8_t { about, reviews, highlights };

// Draws by the segment shown but writes to the one chosen. The two differ while the chosen segment
// is not offered.
View SegmentBar(const core::Id& book, const std::vector<Segment>& offered, Segment shown,
                const Binding<Segment>& chosen) {
  const auto button = [&](Segment segment) {
    static constexpr const char* titles[] = {"About", "Reviews", "Highlights"};
    const bool on = segment == shown;
    // Just the shown segment has an underline, and its hero id names the book rather than the
    // segment, so it keeps its identity when it moves to another title.
    const View underline = If(on, [&] {
      return Filled(capsule(), QvlColor::accent).frame(Ideal, 3).offset(0, 1.5).hero("underline " + book.text());
    });
    const View title = Text(core::row_of(titles, segment))
                           .font(Headline, on ? Weight::semibold : Weight::regular)
                           .color(on ? QvlColor::ink : QvlColor::inkSecondary)
                           .lines(1)
                           .shrink(0.5);
    return Button(title.padding(Vertical, 8).overlay(underline, Bottom, false),
                  [chosen, segment] { chosen.set(segment); })
        .buttonLook(PlainButton)
        .selected(on)
        .id(core::row_of(titles, segment));
  };
  return HStack({.gap = 24}, {ForEach(offered, button)})
      .fillWidth(Leading)
      .animate(QvlMotion::standard, shown)
      .with(qvlRule())
      .role(Role::group)
      .label("Sections")
      .tag("book-segments");
}

bool has(const model::BookPage& data, Part part) { return std::ranges::count(data.sections, part) > 0; }

// Gathers into one segment what depends on the book and its series, lore, details and rails. With
// a work id the description goes inside BookAbout; otherwise it stands alone, and may be empty if
// the section is not listed.
View about(BookPageModel& page, const model::BookPage& data) {
  LibraryModel& library = page.library;
  const model::BookSummary& book = data.book;
  const View description = If(has(data, Part::about), [&] { return AboutSection(data.description); });
  return Group(
      {book.work_id ? BookAbout{library, *book.work_id, description} : description, PageReads(library, subjectOf(book)),
       If(data.series_id, [&](const core::Id& id) { return SeriesBlockView(library, id, book.work_id, book.id); }),
       If(book.work_id,
          [&](const core::Id& work) { return LoreInlineSection(library, {false, work, displayTitle(book)}); }),
       If(has(data, Part::details), [&] { return DetailsColumn(page, data); }),
       If(has(data, Part::series), [&] { return SeriesRail(library, data); }),
       If(has(data, Part::author), [&] { return AuthorRail(library, data); })});
}

// Made after the data has arrived, because body() dereferences it unchecked. The page is held by
// reference and must outlive this view.
struct Content {
  BookPageModel& page;
  std::shared_ptr<WorkPageModel> community;  // may be null; the hero tells its mean in every segment
  State<Segment> chosen{Segment::about};     // stays while it is not offered

  // Reviews is the case left over after the two tests, so a new segment needs a test of its own
  // above the last return.
  View content(Segment segment, const model::BookPage& data) const {
    if (segment == Segment::about) return about(page, data);
    if (segment == Segment::highlights) return HighlightsPreview(page, data);
    return Group(
        {CommunitySection(page.library, data.book.work_id), WorkClubsSection(page.library, data.book.work_id)});
  }

  View body() const {
    const model::BookPage& data = **page.data;
    // About is offered in every case, which makes it a valid fallback. Reviews need both a
    // community model and the listed section. If neither of the others qualifies, the count is 1
    // and the bar is left out.
    std::vector offered{Segment::about};
    if (community && has(data, Part::community)) offered.push_back(Segment::reviews);
    if (has(data, Part::highlights)) offered.push_back(Segment::highlights);
    // The choice itself is not overwritten. If Highlights is chosen and a reload no longer lists
    // it, About is shown; when it is listed again, Highlights returns.
    const Segment shown = std::ranges::count(offered, *chosen) ? *chosen : Segment::about;
    // The segment's number serves as the id of its content (About "0", Reviews "1", Highlights
    // "2"), so switching replaces one view by another instead of updating it in place.
    return VStack({.gap = 32, .align = Leading},
                  {PhoneBookHero(page, data),
                   If(data.sources && data.sources->suggestion,
                      [&] { return MatchSuggestionCard(page, *data.sources->suggestion); }),
                   If(offered.size() > 1, [&] { return SegmentBar(page.bookID, offered, shown, chosen.bind()); }),
                   content(shown, data).id(std::to_string(int(shown)))})
        .task(community, [this] {
          // The task is keyed by the pointer, which may be null, so the test is needed here as
          // well.
          if (community) community->load();
        });
  }
};

}  // namespace

View PhoneBookPage(BookPageModel& page) {
  // The return type is written out because a lambda cannot deduce one from a braced list.
  const auto parts = [&page](bool) -> Views {
    if (!*page.data) return {BookAwaited(page)};
    const MaybeWork& work = page.data->book.work_id;
    // A null community model stands for a book without a work or a library without a social
    // client; Content then offers no reviews.
    return {Content{page, work && page.library.clients.social ? page.library.get<Reviews>().page(*work) : nullptr}};
  };
  return PageFrame{.tint = coverTint(page.bookID, {}, *page.data ? displayTitle(page.data->book) : ""), .parts = parts};
}

}  // namespace app
