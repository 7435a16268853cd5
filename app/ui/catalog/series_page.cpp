/*
 * Draws a series' page: a fan of covers, the next book to read, a description, and the books in
 * reading order as a grid or as rows. SeriesView builds the sections from a SeriesPageModel and
 * decides when it loads, and the hero can show the name before there is a page. Each book passes
 * through Book, which applies the reader's latest choice of shelf before drawing a card or a row.
 * SeriesPage wraps the view for navigation and adds the share tool.
 */
#include <algorithm>

#include "app/ui/catalog/series_model.h"
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/share.h"
#include "app/ui/library/author_links.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/lore/views.h"

namespace app {
namespace {

using Entry = model::SeriesEntry;

View coverFan(std::span<const Entry> entries, const std::string& title, double width) {
  const std::size_t count = std::min<std::size_t>(entries.size(), 3);
  Views fan;  // the first lies on top
  // Each cover behind the first is smaller, more turned and further right. At width 150 the third
  // has step 2: scale 0.84, rotation 12, offset 84 across and -3 down. Counting down pushes the
  // first cover last.
  for (std::size_t i = count; i-- > 0;) {
    BookCover cover = listedWork(entries[i]).cover(width);
    cover.size = interface::CoverSize::cover;
    const double step = double(i);
    fan.push_back(View(cover)
                      .frame(width)
                      .scale(1 - 0.08 * step)
                      .rotation(6 * step)
                      .offset(0.28 * width * step, -1.5 * step)  // higher, its corner would look over the first
                      .id(entries[i].work_id.text()));
  }
  // Without entries one placeholder stands in. It also keeps the size at least 1, so the unsigned
  // subtraction below cannot wrap.
  if (fan.empty()) fan.push_back(BookCover{.title = title, .width = width});
  // The padding makes room for the covers' shift: with three at width 150 it is 0.28 × 150 × 2 =
  // 84, the offset of the last one.
  return ZStack(fan)
      .padding(Trailing, 0.28 * width * double(fan.size() - 1))
      .combine()
      .role(Role::image)
      .label("Covers of " + title)
      .with(HeroTarget{3});
}

View hero(const SeriesPageModel& series, bool wide) {
  const auto& page = *series.page;
  // Authors, count and progress need the page; until it comes the hero has just its title and the
  // placeholder cover.
  const View facts = If(page, [&] {
    std::vector<std::string> names;
    for (const model::AuthorLink& author : page->author_links) names.push_back(author.name);
    return Group(
        {If(!names.empty(),
            [&] {
              return AuthorLinks(series.library.navigation, names, page->author_links).serif(Heading, Weight::regular);
            }),
         Text(page->books_line).font(Subheadline).color(QvlColor::inkSecondary),
         ReadProgress(page->progress, page->progress_line)});
  });
  return PageHero(
      wide, coverFan(page ? std::span(page->entries) : std::span<const Entry>(), series.name(), wide ? 150 : 118),
      {Kicker("SERIES"), Text(series.name()).serif(Display).color(QvlColor::ink).fixed(false, true).heading(), facts},
      600);
}

View nextUpCard(Navigation& navigation, const model::SeriesPage& page) {
  if (!page.next_up) return {};
  // The page's next-up part names a work by id, and its title, position and cover come from the
  // matching entry. If the entries do not contain that work, there is no card.
  const auto entry = std::ranges::find(page.entries, page.next_up->work_id, &Entry::work_id);
  if (entry == page.entries.end()) return {};
  const ListedWork work = listedWork(*entry);
  const View text = VStack({.gap = 4, .align = Leading},
                           {Kicker(page.next_up->label), TitleText(work.title),
                            DetailText(lineOf({entry->position_label, entry->year})), StatusText(work.status())});
  return work
      .button(navigation, ChevronCard({View(work.cover(64)).frame(64), text.fillWidth(Leading)}, 24),
              page.next_up->label + ": " + work.title)
      .limit({.max_w = QvlTokens::readingWidth, .align = Leading});
}

View aboutSeries(const model::SeriesPage& page) {
  if (page.description.empty()) return {};
  return VStack({.gap = 16, .align = Leading}, {PageSectionTitle("About the series"), Paragraphs{page.description}})
      .limit({.max_w = QvlTokens::readingWidth, .align = Leading});
}

std::string spoken(const Entry& entry) {
  auto position = entry.position_label;
  // Turns "#2" into "Book #2" and then "Book 2", so the sign is not read aloud. It works on a
  // copy, and the visible label keeps the sign.
  if (position) std::erase(position->insert(0, "Book "), '#');
  return *lineOf({position, entry.title, entry.year, listedWork(entry).status()}, ", ");
}

// An empty `want` means that the book cannot be put on the shelf, and the button is left out. The
// same holds for row().
View card(Navigation& navigation, const Entry& entry, const Action& want) {
  const View rating = If(entry.rating, [](float stars) {
    return Label(starsText(stars), "star.fill").font(Caption).color(QvlColor::inkSecondary);
  });
  const View tile = WorkTile{.navigation = navigation,
                             .work = listedWork(entry),
                             .width = 132 * letterGrowth(1.15),
                             .above = DetailText(lineOf({entry.position_label, entry.year})),
                             .below = rating,
                             .spoken = spoken(entry),
                             .isMain = entry.is_main,
                             .awaitsDetails = entry.pending && !entry.year};
  // Kept outside the tile, so that it is a button of its own and does not open the work.
  const View add = If(bool(want), [&] {
    return Button(Label("Want to Read", "plus"), want)
        .buttonLook(PlainButton)
        .font(Caption, Weight::medium)
        .color(QvlColor::accent)
        .label("Want to Read " + entry.title);
  });
  return VStack({.gap = 8, .align = Leading}, {tile, add}).fillWidth(Leading);
}

View row(Navigation& navigation, const Entry& entry, const Action& want, bool isLast) {
  const ListedWork work = listedWork(entry);
  const View position = If(entry.position_label, [&](const std::string& label) {
    return Text(label)
        .font(Caption, Weight::semibold)
        .equalDigits()
        .color(entry.is_main ? QvlColor::ink : QvlColor::inkSecondary);
  });
  const View text =
      VStack({.gap = 2, .align = Leading},
             {position, TitleText(work.title), DetailText(lineOf({entry.year, ratingText(entry.rating)}, "  ·  ")),
              StatusText(work.status())});
  const View line = HStack({.gap = 16}, {work.markedCover(52), text.fillWidth(Leading)}).padding(Vertical, 12);
  const View add = If(bool(want), [&] {
    const View plus =
        Icon("plus").color(QvlColor::accent).frame(30, 30).background(QvlColor::accent.opacity(0.12), circle());
    return Button(plus, want).buttonLook(PlainButton).label("Want to Read " + entry.title);
  });
  // The plus stands beside the button that opens the work, not inside it, so each has its own
  // target and label. The last row has no divider.
  return VStack({.gap = 0}, {HStack({.gap = 16}, {work.button(navigation, line, spoken(entry)), add}),
                             If(!isLast, [] { return Divider().padding(Leading, 64); })});
}

struct Book {
  SeriesPageModel& series;
  Entry entry;
  bool wide, isLast;
  View body() const {
    // The order matters: the entry first takes on the chosen shelf, and canWantToRead() is asked
    // about the result. Asked about the stored entry, it would go on offering a book that the
    // reader has just added.
    const Entry now = series.shown(entry);
    Action want;
    if (series.canWantToRead(now)) want = [this] { series.wantToRead(entry.work_id); };
    Navigation& navigation = series.library.navigation;
    return wide ? card(navigation, now, want) : row(navigation, now, want, isLast);
  }
};

View books(SeriesPageModel& series, bool wide) {
  const auto& page = *series.page;
  // An empty list is treated like a missing page. The line shows loading or the failure, and its
  // action loads again.
  if (!page || page->entries.empty())
    return LoadingLine(series.isLoading(), "Finding every book in the series…", series.failed,
                       [&series] { series.load(); });
  // Rows are made on demand, and a reload may replace the page in between. The shared copy keeps
  // the entries and their count in step.
  const auto entries = std::make_shared<const std::vector<Entry>>(page->entries);
  const Items items{
      entries->size(), [entries](std::size_t i) { return (*entries)[i].work_id.text(); },
      [&series, entries, wide](std::size_t i) { return Book{series, (*entries)[i], wide, i + 1 == entries->size()}; }};
  // While the catalog is still gathering, the list can be incomplete, so a note below it says so.
  const View looking = If(page->pending, [] {
    return Label("Looking for more books in the series", "arrow.triangle.2.circlepath")
        .font(Caption)
        .color(QvlColor::inkSecondary);
  });
  return VStack(
      {.gap = 24, .align = Leading},
      {SectionHeader{.title = "In reading order", .subtitle = page->books_line},
       wide ? LazyGrid({.least = 132 * letterGrowth(1.15), .row_gap = 24, .stretch = false}, items)
            : LazyList(0, items),
       VStack({.gap = 4, .align = Leading}, {DetailText(page->gaps_line), looking, DetailText(page->attribution)})});
}

struct SeriesView {
  std::shared_ptr<SeriesPageModel> series;

  Color tint() const {
    const auto& page = *series->page;
    // Without a first entry the colour is made from the series' name.
    if (!page || page->entries.empty()) return placeholderTint(series->name());
    const Entry& first = page->entries.front();
    return coverTint(first.library_book_id, first.work_id, first.title);
  }
  View body() const {
    // Copies the shared pointer, so the sections can be built after this view value is gone.
    const auto parts = [series = series](bool wide) -> Views {
      const auto& page = *series->page;
      return {hero(*series, wide), If(page, [&] { return nextUpCard(series->library.navigation, *page); }),
              If(page, aboutSeries), LoreInlineSection(series->library, {true, series->seriesID, series->name()}),
              books(*series, wide)};
    };
    // A return asks the service as well. A change in the library affects just the marks on the
    // books, for which the stored page is enough.
    return View(PageFrame{.tint = tint(), .parts = parts, .depth = 460, .narrowDepth = 420})
        .task(series->library.sync.returns.get(), [this] { series->load(); })
        .onChange(series->library.get<LibraryChanges>().count.get(), [this] { series->reloadLocal(); });
  }
};

class SeriesPage final : public Page {
 public:
  explicit SeriesPage(std::shared_ptr<SeriesPageModel> model) : model_(std::move(model)) {}
  // The id, unlike the name, does not change when the page arrives.
  std::string key() const override { return "series/" + model_->seriesID.text(); }
  std::string title() const override { return model_->name(); }
  View view() override { return SeriesView{model_}; }
  void refresh() override { model_->load(); }
  View tools() override {
    const auto& page = *model_->page;
    // Sharing needs the social client and a page to describe. The art takes the first entry's work
    // and the first author, and leaves either unset when its list is empty.
    if (!model_->library.clients.social || !page) return {};
    ShareArt art{.title = page->name};
    if (!page->entries.empty()) art.work = page->entries.front().work_id;
    if (!page->author_links.empty()) art.author = page->author_links.front().name;
    return ShareTool(seriesShareObject(*page), art);
  }

 private:
  const std::shared_ptr<SeriesPageModel> model_;
};

}  // namespace

std::shared_ptr<Page> seriesPage(LibraryModel& library, const core::Id& series, const std::string& name) {
  return std::make_shared<SeriesPage>(std::make_shared<SeriesPageModel>(library, series, name));
}

}  // namespace app
