/*
 * Runs the gallery window: a sidebar of sample pages and, beside it, the chosen page with settings
 * that hold for whichever page is shown. The Gallery constructor fills fake services with books,
 * shelves, ratings and posts before it builds the program's own model on them, so the program's
 * real screens have something to show. The table in pages() feeds both halves: GalleryView makes
 * the rows from it, and Stage looks up the id that a chosen row has written to Gallery::page. The
 * appearance menu writes to further properties of Gallery, which the views read back.
 */
#include "app/gallery/gallery.h"

#include <algorithm>

#include "app/ui/book/views.h"
#include "app/ui/design/empty.h"
#include "app/ui/design/toast_view.h"
#include "app/ui/program/views.h"
#include "app/ui/social/work_sheet.h"

namespace gallery {

static interface::Clients clientsOf(fakes::FakeClients& fakes) {
  for (const Book& one : books()) {
    // The reference is good only until the next emplace_back(), which may move the books, so it
    // isn't kept beyond this pass.
    model::BookSummary& book = fakes.library.books.emplace_back();
    book.id = fakes.library.new_id();
    book.metadata.title = one.title;
    book.metadata.authors = {{one.author, {}}};
    book.metadata.published = std::to_string(one.year);
    if (one.locked) book.protection = "adobe";
  }
  fakes.custom_shelves.shelves = {{.name = "Study"}, {.name = "By the Sea", .audience = model::Audience::public_}};
  // The ratings and the review belong to the work of the first book, the one workSheet() opens.
  // The books must be in place before this line.
  const core::Id work = *fakes.library.books.front().work_id;
  // The count is the sum of the histogram, 1 + 0 + 2 + 1 + 5 + 4 + 9 + 3 + 6 = 31. Nothing
  // calculates it, so change both together.
  fakes.social.summaries[work] = {.count = 31, .mean_half_stars = 7.4, .histogram = {1, 0, 2, 1, 5, 4, 9, 3, 6}};
  // The text has a quotation, bold words and one passage between double bars, which is the one
  // that spoiler_spans counts. Nine half stars make 4.5 stars.
  fakes.social.reviews.push_back({.id = fakes.library.new_id(),
                                  .work = {work, ""},
                                  .author = {"bo_b", "Bo Berg"},
                                  .body = "> She walks home.\n\nA **slow** book, until ||the ship comes back||.",
                                  .spoiler_spans = 1,
                                  .half_stars = 9});
  // Built from the summary and the review made just above, so it has to follow them. It also
  // stands before addReaders() and addPosts(), because back() is this review only while no other
  // has been appended.
  fakes.social.stored_works[work] = {fakes.social.summaries[work], {}, {fakes.social.reviews.back()}};
  addReaders(fakes.social);
  addPosts(fakes);
  return fakes.clients();
}

static View workSheet(Gallery& gallery) {
  const model::BookSummary& book = gallery.fakes.library.books.front();
  const auto page = gallery.library->get<Reviews>().page(*book.work_id);
  return SocialSheets{page->social, WorkPageView{page, book.metadata.title}};
}

// Members are initialised in the order in which Gallery declares them, not in the order written
// here. The fakes, clock, desktop, decoder and preferences must be declared before root, which is
// given them; library is taken from root, and book needs library.
Gallery::Gallery(After after)
    : root(clientsOf(fakes), {std::move(after), clock, outside, decoder, preferences}),
      book(bookPage(*library, fakes.library.books.front().id)) {
  // Starts the library window at the default item, whatever was selected until now.
  library->navigation.selection = SidebarItem{};
}

const std::vector<Page>& pages() {
  // Wraps a function without parameters to fit Page::make, which passes the gallery. Pages that
  // need the gallery, such as Timeline and Toasts, stand in the table as they are.
  static const auto plain = [](View (*make)()) { return [make](Gallery&) { return make(); }; };
  static const auto nothing = [] {};
  // Built once and never changed, which matters because PageView keeps a reference to an entry.
  // The id is what the sidebar selects and Stage searches for, so it must be unique; the same
  // title may occur twice, as “Library” does. The order here is the order in the sidebar.
  static const std::vector<Page> all{
      {"Screens", "library", "Library", "books.vertical", [](Gallery& g) { return LibraryWindow{g.root}; }},
      {"Screens", "book", "Book", "book", [](Gallery& g) { return g.book->view(); }},
      {"Screens", "work-sheet", "Ratings as a Sheet", "star.bubble", workSheet},
      {"Screens", "timeline", "Timeline", "house", Timeline},
      {"Reading", "reading-year", "Year", "chart.bar", Years},
      {"Reading", "reading-goal", "Goal", "target", GoalSheet},
      {"Reading", "reading-progress", "Progress", "chart.line.uptrend.xyaxis", ProgressSheet},
      {"Reading", "reading-shelf", "Shelve", "bookmark", ShelfSheet},
      {"Screens", "readers", "Readers", "person.2", Readers},
      {"Controls", "buttons", "Buttons and Menus", "square", plain(Buttons)},
      {"Controls", "choices", "Choices", "checkmark.square.fill", plain(Choices)},
      {"Controls", "fields", "Fields", "pencil", plain(Fields)},
      {"Controls", "values", "Values", "slider.horizontal.3", plain(Values)},
      {"Controls", "texts", "Texts", "text.quote", plain(Texts)},
      {"Controls", "lists", "Lists", "list.bullet", plain(Lists)},
      {"Controls", "tables", "Table", "tablecells", plain(Tables)},
      {"Controls", "forms", "Form", "list.bullet.rectangle", plain(Forms)},
      {"Controls", "stacks", "Pages and Tabs", "rectangle.stack", plain(Stacks)},
      {"Controls", "windows", "Sheets and Alerts", "plus.rectangle.on.rectangle", plain(Windows)},
      {"Modifiers", "arrangements", "Arrangement", "rectangle.3.group", plain(Arrangements)},
      {"Modifiers", "modifiers", "Look and Motion", "sparkles", plain(Modifiers)},
      {"Modifiers", "dropping", "Drag and Drop", "hand.raised", plain(Dropping)},
      {"Design", "colours", "Colours", "circle.lefthalf.filled", plain(Colours)},
      {"Design", "letters", "Type", "textformat.size", plain(Letters)},
      {"Design", "icons", "Icons", "square.grid.3x2", plain(Icons)},
      {"Design", "looks", "Looks", "heart.text.square", plain(Looks)},
      {"Design", "toasts", "Toasts", "quote.bubble", Toasts},
      {"Empty States", "empty-library", "Library", "books.vertical",
       [](Gallery&) { return EmptyLibrary(nothing, nothing); }},
      {"Empty States", "empty-devices", "Devices", "externaldrive", [](Gallery&) { return EmptyDevices(); }},
      {"Empty States", "empty-highlights", "Highlights", "highlighter",
       [](Gallery&) { return EmptyHighlights(nothing); }},
      {"Empty States", "empty-marks", "Highlights, No Import", "highlighter",
       [](Gallery&) { return EmptyHighlights({}); }},
      {"Empty States", "empty-lists", "Lists", "list.number", [](Gallery&) { return EmptyLists(nothing); }},
      {"Empty States", "empty-news", "Notifications", "bell", [](Gallery&) { return EmptyNotifications(); }},
      {"Empty States", "empty-timeline", "Timeline", "house", [](Gallery&) { return EmptyTimeline(nothing); }},
      {"Empty States", "empty-clubs", "Clubs", "person.3",
       [](Gallery&) { return Scroll(EmptyClubs(nothing).padding(24)).background(QvlColor::paper); }},
  };
  return all;
}

View examples(std::vector<Example> all) {
  const View list = ForEach(all, [](const Example& one) {
    return VStack({.gap = 12, .align = Leading},
                  {Text(one.name).font(Subheadline, Weight::medium).color(QvlColor::inkSecondary).heading(), one.view});
  });
  // The order counts: the limit keeps the column at 900 or less, and fillWidth() then widens the
  // area around it, so that the column stays at the leading edge and the background reaches across
  // the pane.
  return Scroll(VStack({.gap = 32, .align = Leading}, {list})
                    .padding(32)
                    .limit({.max_w = 900, .align = Leading})
                    .fillWidth(Leading))
      .background(QvlColor::paper);
}

static View appearance(Gallery& gallery) {
  // Factors, not sizes: text of size 17 would come out as 14, 17, 21, 28 and 40. The value 1, with
  // which Gallery::text starts, has to stay among them for the picker to have a matching choice.
  std::vector<Choice<double>> sizes{{14.0 / 17, "Smallest"},
                                    {1, "As delivered"},
                                    {21.0 / 17, "Large"},
                                    {28.0 / 17, "Very large"},
                                    {40.0 / 17, "Largest"}};
  // Stage reads 0 as “no limit”. The 600 lies below its threshold of 900 and so shows the narrow
  // layout in a window of any width.
  std::vector<Choice<double>> widths{{0, "As the window"}, {600, "600"}, {900, "900"}, {1280, "1280"}};
  return Menu(
      Label("Appearance", "textformat.size"),
      {QvlThemePicker(gallery.theme.bind()), Picker<double>("Text Size", gallery.text.bind(), sizes),
       Picker<double>("Width", gallery.width.bind(), widths), Divider(), Toggle("Little Motion", gallery.still.bind()),
       Toggle("Sidebar", gallery.sidebar.bind()).shortcut("F9")});
}

struct Stage {  // the page in its width, and with what holds for all pages
  Gallery& gallery;
  View body() const {
    const std::string& now = gallery.page;
    // Gallery::page has to hold an id from the table, as the result is used directly. The start
    // value “library” and the ids of the sidebar's rows both do.
    const auto page = std::ranges::find(pages(), now, &Page::id);
    const double width = gallery.width;
    // Whatever page is chosen, the view here has the type PageView; the id tells one page from the
    // next.
    const View shown = View(PageView{*page, gallery}).id(now);
    const View bar =
        HStack({Text(page->title).font(Headline).lines(1), Spacer(), appearance(gallery).buttonLook(ToolbarButton)})
            .padding(Horizontal, 16)
            .frame(Ideal, 40);
    // The chosen width can narrow the page but not widen it past the pane. In a pane of 1000, a
    // choice of 600 gives w = 600 and the narrow layout, while 1280 gives w = 1000 and the wide
    // one. wideLayout follows w, not the window. The outer frame then takes up the full pane
    // around the narrower page. The toasts lie over the whole stage, so they don't shrink with the
    // page.
    return VStack({.gap = 0}, {bar, Divider(), Geometry([=](Size size) {
                                 const double w = width > 0 ? std::min(width, size.w) : size.w;
                                 return shown.frame(w, size.h).environment(wideLayout, w >= 900).frame(size.w, size.h);
                               })})
        .overlay(ToastHost{gallery.library->toasts, Bottom}, Bottom);
  }
};

View GalleryView::body() const {
  Views rows;
  std::string section;
  Views inside;
  // Turns the rows gathered so far into a section and leaves inside empty for the next one. The
  // test matters at the first page, whose section differs from the empty start value although no
  // rows have been gathered.
  const auto close = [&] {
    if (!inside.empty()) rows.push_back(Section(section, std::exchange(inside, {})));
  };
  for (const Page& page : pages()) {
    // close() must run before section is overwritten, since it uses the old name as the heading.
    // Each run of neighbouring pages with the same section becomes one group; a name that returns
    // later opens another.
    if (page.section != section) close();
    section = page.section;
    inside.push_back(Row(page.id, Label(page.title, page.symbol)));
  }
  // The last group has no following page to close it.
  close();
  // Set around the whole split, so the text size and the motion setting hold for the sidebar as
  // well as the page. The pointer to the toasts stays good as long as the gallery lives, because
  // its library pointer is const.
  return Split(List(gallery.page.bind(), rows, {.sidebar = true}).background(QvlColor::well), Stage{gallery}, {},
               {.sidebar_shown = gallery.sidebar.bind()})
      .environment(textScale, gallery.text)
      .environment(reducedMotion, gallery.still)
      .environment(qvlToasts, &gallery.library->toasts);
}

}  // namespace gallery
