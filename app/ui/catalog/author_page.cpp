/*
 * Draws an author's page out of an AuthorPageModel and asks that model to load. AuthorView gives
 * PageFrame a tint and a function that builds the sections for the wide or the narrow layout; the
 * sections read the model, and those whose data is missing come out empty, while the hero can
 * stand on the name alone. Loading is tied to the library's change count, and the page's refresh()
 * calls the same load(). authorPage() wraps the view for navigation and may carry the author's id;
 * AuthorPageView() makes its own model from a name alone.
 */
#include <algorithm>

#include "app/ui/catalog/author_model.h"
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/model/catalog/work.h"

namespace app {
namespace {

View monogramDisc(const std::string& name, double size) {
  constexpr Color cream = Color::hex(0xF5EBD1);
  const std::string letters = monogram(name);
  // A single letter is set larger than two or more, and first_letter() equals the whole string
  // when there is just one. At size 184, "N" is set at about 77 and "NV" at about 63.
  const double part = core::first_letter(letters) == letters ? 0.42 : 0.34;
  return Text(letters)
      .font(qvlFixed({.size = part * size, .family = Family::serif, .tracking = 0.01 * size}))
      .color(cream)
      .frame(size, size)
      .border(cream.opacity(0.5), std::max(0.5, 0.008 * size), circle(), -0.07 * size)
      .background(
          Fill(Gradient{.stops = {{White.opacity(0.1), 0}, {Clear, 0.5}, {Black.opacity(0.14), 1}}, .to = {1, 1}}))
      .background(placeholderTint(name));
}

View portrait(const std::string& name, const Picture& photo, double size) {
  // Photo and monogram take the same size, so the hero keeps its layout when the photo arrives.
  return (photo ? Image(photo, size, size) : monogramDisc(name, size))
      .clip(circle())
      .border(Black.opacity(0.18), 0.5, circle())
      .shadow({Black.opacity(0.18), 0.05 * size, 0, 0.03 * size})
      .shadow({Black.opacity(0.1), 0.12 * size, 0, 0.08 * size})
      .combine()
      .role(Role::image)
      .label("Portrait of " + name);
}

View hero(const AuthorPageModel& page, bool wide) {
  const auto& profile = *page.profile;
  // A copy, since the list is cut below. Until there is a profile it is empty, and the line about
  // other names is left out.
  std::vector<std::string> others = profile ? profile->alternate_names : std::vector<std::string>();
  // Five names become the first three. The test matters for shorter lists, which a bare resize
  // would pad with empty names.
  if (others.size() > 3) others.resize(3);
  return PageHero(
      wide, portrait(page.displayName(), page.portrait, wide ? 184 : 136),
      {Kicker("AUTHOR"), Text(page.displayName()).serif(Display).color(QvlColor::ink).fixed(false, true).heading(),
       If(profile && profile->life_line,
          [&] { return Text(*profile->life_line).serif(Heading, Weight::regular).color(QvlColor::inkSecondary); }),
       If(page.statsLine(),
          [](const std::string& line) { return Text(line).font(Subheadline).color(QvlColor::inkSecondary); }),
       If(!others.empty(), [&] { return DetailText("Also published as " + core::joined(others)); })},
      600);
}

View aboutAuthor(const model::AuthorProfile& author) {
  if (author.bio.empty()) return {};
  return VStack({.gap = 16, .align = Leading}, {PageSectionTitle("About " + author.name),
                                                Paragraphs{.paragraphs = author.bio, .source = author.attribution}})
      .limit({.max_w = QvlTokens::readingWidth, .align = Leading});
}

// The line under one of the library's books: the year for a book outside a series, else the
// series' name and the book's number, such as "Book 2". The no-break space keeps the number beside
// its word. Without an index the series' name stands alone.
std::optional<std::string> caption(const model::BookMetadata& book) {
  if (!book.series) return model::leading_year(book.published);
  return lineOf({book.series->name,
                 book.series->index.transform([](double index) { return "Book\u00A0" + core::number_text(index); })});
}

View ownBooks(LibraryModel& library, const std::vector<model::BookSummary>& books) {
  if (books.empty()) return {};
  const auto entry = [&](const model::BookSummary& book) {
    const auto line = caption(book.metadata);
    // The spoken line can be dereferenced because the title is always among its parts. The id is
    // copied into the action, which runs on a tap, when the list that `book` belongs to may have
    // been replaced.
    const View shown = RailBook{.book = book,
                                .lines = DetailText(line),
                                .spoken = *lineOf({displayTitle(book), line}, ", "),
                                .open = [&library, id = book.id] { library.navigation.openBook(id); }};
    // The id is set after the choice, so an entry has the same identity with a menu or without
    // one.
    return (qvlPhone ? shown : shown.contextMenu(BookMenu(library, {book.id.text()}))).id(book.id.text());
  };
  return VStack({.gap = 16, .align = Leading},
                {SectionHeader{.title = "In your library"}, Rail(24, 0, {ForEach(books, entry)})});
}

View seriesCard(Navigation& navigation, const model::AuthorSeriesSummary& series, const std::string& author) {
  Views stack;  // the first lies on top
  // Counts down so that the first work is pushed last. With six works, i runs 3, 2, 1, 0 and the
  // covers are indented by 72, 48, 24 and 0. The test comes before the decrement, so the unsigned
  // i ends at zero instead of wrapping, and no works means no turns.
  for (std::size_t i = std::min<std::size_t>(series.work_ids.size(), 4); i-- > 0;)
    stack.push_back(View(BookCover{.work = series.work_ids[i], .title = series.name, .author = author, .width = 46})
                        .frame(46)
                        .padding(Leading, 24.0 * double(i)));
  const View text = VStack({.gap = 2, .align = Leading}, {TitleText(series.name), DetailText(series.books_line),
                                                          ReadProgress(series.progress, series.progress_line)});
  // Silent, because the button below speaks one label for the whole card.
  const View covers = If(!stack.empty(), [&] { return ZStack(Leading, stack).fixed().silent(); });
  // Large letters on a phone would be squeezed beside the covers, so the text goes below them.
  const View content = qvlPhone && textScale > 1.3
                           ? VStack({.gap = 12, .align = Leading}, {covers, text}).fillWidth(Leading)
                           : HStack({.gap = 16}, {covers, text.fillWidth(Leading)});
  return Button(ChevronCard({content}, 16),
                [&navigation, name = series.name, id = series.id] { navigation.openSeries(name, id); })
      .buttonLook(PlainButton)
      .label(*lineOf({series.name, series.books_line, series.progress_line}, ", "))
      .hint("Opens the series");
}

View seriesSection(Navigation& navigation, const model::AuthorProfile& author, bool wide) {
  if (author.series.empty()) return {};
  SectionHeader header{.title = "Series"};
  if (author.series.size() > 1) header.subtitle = std::to_string(author.series.size()) + " series";
  Views cards;
  for (const model::AuthorSeriesSummary& series : author.series)
    cards.push_back(seriesCard(navigation, series, author.name).frame(wide ? 344 : Ideal).id(series.id.text()));
  return VStack({.gap = 24, .align = Leading}, {header, wide ? Flow(24, cards) : VStack({.gap = 16}, cards)});
}

View works(AuthorPageModel& page, bool wide) {
  if (const auto& profile = *page.profile; profile && !profile->bibliography.empty())
    return Bibliography(page.library.navigation, profile->bibliography, profile->name, wide);
  // Reached while loading, after a failure, which can be retried, and also with a profile whose
  // bibliography is empty. The retry refers to the page without owning it; AuthorView's state
  // keeps the model alive.
  if (!page.unknown)
    return LoadingLine(page.isLoading(), "Finding their books…", page.failed, [&page] { page.load(); });
  return Text("The catalog doesn't know this author yet, so only your own books are shown.")
      .serif(Body)
      .italic()
      .color(QvlColor::inkSecondary)
      .limit({.max_w = QvlTokens::readingWidth, .align = Leading});
}

// Of the first book's small cover: the large one is never loaded here.
Color tint(const AuthorPageModel& page) {
  if (page.books->empty()) return placeholderTint(page.displayName());
  const model::BookSummary& first = page.books->front();
  CoverStore* const store = covers;
  // The store may be absent and the cover's colour not known yet. In both cases the tint falls
  // back to the placeholder's, made from the title.
  const auto mean = store ? store->slot(first.id, interface::CoverSize::thumbnail).tint.get() : std::nullopt;
  return mean.value_or(placeholderTint(displayTitle(first)));
}

// AuthorPageView() makes a new model at each call, but the state keeps the first, so a redraw does
// not lose what was loaded. Another author therefore needs another view id, which AuthorPageView()
// takes from the name.
struct AuthorView {
  State<std::shared_ptr<AuthorPageModel>> model;  // the first stays

  View body() const {
    const std::shared_ptr<AuthorPageModel> page = model;
    // Shares ownership of the model, as the frame may call this after body() has returned.
    const auto parts = [page](bool wide) -> Views {
      Navigation& navigation = page->library.navigation;
      return {hero(*page, wide), If(*page->profile, aboutAuthor), ownBooks(page->library, page->books),
              If(*page->profile,
                 [&](const model::AuthorProfile& author) { return seriesSection(navigation, author, wide); }),
              works(*page, wide)};
    };
    // The bibliography's marks come with the profile, so a change of the library asks for both.
    return View(PageFrame{.tint = tint(*page), .parts = parts, .depth = 460, .narrowDepth = 420})
        .task(page->library.get<LibraryChanges>().count.get(), [page] { page->load(); });
  }
};

class AuthorPage final : public Page {
 public:
  explicit AuthorPage(std::shared_ptr<AuthorPageModel> model) : model_(std::move(model)) {}
  // Built from the name the page was opened with, not displayName(), so the key stays the same
  // when a profile arrives and changes the title.
  std::string key() const override { return "author/" + model_->name; }
  std::string title() const override { return model_->displayName(); }
  View view() override { return AuthorView{model_}; }
  void refresh() override { model_->load(); }

 private:
  const std::shared_ptr<AuthorPageModel> model_;
};

}  // namespace

std::shared_ptr<Page> authorPage(LibraryModel& library, const std::string& name,
                                 const std::optional<core::Id>& author) {
  return std::make_shared<AuthorPage>(std::make_shared<AuthorPageModel>(library, name, author));
}

View AuthorPageView(LibraryModel& library, const std::string& name) {
  return View(AuthorView{std::make_shared<AuthorPageModel>(library, name, std::nullopt)}).id(name);
}

}  // namespace app
