/*
 * Builds the views of highlights in lists and on a book's page: the row, its menu, the export menu
 * and a short section with a book's first highlights. Menu actions keep the models by reference
 * but copy the highlight or its id, so they do not depend on the row that made them. The book
 * section loads its own few items through FirstHighlights and leads to the full list through
 * showHighlightsOf.
 */
#include "app/ui/highlights/files.h"
#include "app/ui/highlights/style.h"
#include "app/ui/highlights/views.h"
#include "app/ui/social/share_quote.h"

namespace app {

using model::Highlight;

View HighlightRow::body() const {
  // Within the scope of one book the title would be the same on each row, so it is left out.
  const bool namesBook = model->scope->kind != HighlightScope::book;
  const std::string about = dotted(
      {namesBook ? model->sourceOf(highlight).title : "", highlightMetaLine(highlight, DateFrame::of(*model), true)});
  const View star = If(highlight.favourite,
                       [] { return Icon("star.fill", IconSize::small).color(QvlColor::accent).label("Favourite"); });
  // The status line is built only for a highlight without a book or one hidden at its source, and
  // it can show both texts.
  const View status = If(!highlight.book_id || highlight.hidden_at_source, [this] {
    return HStack({.gap = 6},
                  {If(!highlight.book_id, [] { return Text("Not linked to a book").color(QvlColor::orange); }),
                   If(highlight.hidden_at_source, [] { return Text("Removed on the reader"); })});
  });
  return VStack({.gap = 5, .align = Leading}, {HighlightPassage(highlight, Body, Weight::automatic, 3),
                                               HStack({.gap = 4}, {star, Text(about).lines(1)}), status})
      .font(Caption)
      .color(QvlColor::inkSecondary)
      .padding(Vertical, 6)
      .combine();
}

// --- Menus

View HighlightMenuItems(HighlightsModel& model, const Highlight& highlight) {
  Navigation& navigation = model.library.navigation;
  Desktop& outside = model.library.surroundings.desktop;
  const core::Id id = highlight.id;
  Views items;
  if (highlight.book_id)
    items.push_back(
        Button(Label("Open Book", "book"), [&navigation, book = *highlight.book_id] { navigation.openBook(book); }));
  std::vector<std::string> authors = model.sourceOf(highlight).authors;
  // At most three authors get an entry. The minimum keeps resize from growing the list: two
  // authors would otherwise gain a third, empty name.
  authors.resize(std::min<std::size_t>(authors.size(), 3));
  for (const std::string& name : authors)
    items.push_back(Button(Label("Go to " + name, "person"), [&navigation, name] { navigation.openAuthor(name, {}); }));
  // The divider is added only if a book or an author stands above it.
  if (!items.empty()) items.push_back(Divider());
  return Group(
      {Group(items),
       Button(highlight.favourite ? Label("Remove from Favourites", "star.slash") : Label("Add to Favourites", "star"),
              [&model, id] { model.toggleFavourite(id); }),
       Button(Label("Copy", "doc.on.doc"), [&model, &outside, highlight] { outside.copy(model.copyText(highlight)); }),
       Button(Label(highlight.book_id ? "Change Book…" : "Link to Book…", "book.closed"),
              [&model, highlight] { model.linking = highlight; }),
       ShareButton(Label("Share Text", "square.and.arrow.up"),
                   [text = highlight.text.empty() ? highlight.note.value_or("") : highlight.text] {
                     // Without a quote the note is shared, and without either an empty text.
                     return std::vector<Drag>{{.text = text}};
                   }),
       ShareToFeed(model.library, highlight), Divider(),
       Button(Label("Delete", "trash"), [&model, id] { model.remove(id); }, ButtonRole::destructive)});
}

View HighlightsExportMenu(HighlightsModel& model, const View& label) {
  using Format = interface::HighlightExportFormat;
  HighlightFiles& files = model.library.get<HighlightFiles>();
  const auto item = [&](const char* name, Format format) {
    // The book of the scope is read while the menu is built, not at the click.
    return Button(name, [&files, format, book = model.scope->bookId()] { files.exportFile(format, book); });
  };
  return Menu(label,
              {item("Markdown (Obsidian)", Format::markdown), item("CSV", Format::csv), item("JSON", Format::json)})
      .disabled(files.isExporting);
}

// --- Of one book

Action showHighlightsOf(LibraryModel& library, const core::Id& book) {
  // The search is emptied before navigating, so that it does not narrow the book's list. The item
  // carries the book's id in its name, from which the sidebar's place gets the scope back.
  return [&library, book] {
    library.get<HighlightsModel>().search = "";  // of an earlier visit
    library.navigation.goTo(highlightsItem({HighlightScope::book, book.text()}));
  };
}

namespace {

struct FirstHighlights {
  Prop<std::vector<Highlight>> items{};
  Job job;

  void load(interface::HighlightsClient& client, const core::Id& book) {
    // Cancels a load still running, so that its answer does not compete with the new one. If the
    // new one fails, the items shown so far stay.
    job.cancel();
    job.run(client.highlights({.book_id = book, .limit = 3}), [this](core::Result<std::vector<Highlight>> found) {
      if (found) items = std::move(*found);
    });
  }
};

struct BookHighlights {
  HighlightsModel& model;
  core::Id book;
  // Shared with the task below, so the loader stays alive while either the view or the task holds
  // it.
  State<std::shared_ptr<FirstHighlights>> first{std::make_shared<FirstHighlights>()};

  View body() const {
    const std::vector<Highlight>& items = (*first)->items;
    Views rows;
    for (const Highlight& each : items)
      rows.push_back(HighlightPassage(each, Callout, Weight::automatic, 3).padding(Vertical, 6));
    rows.push_back(Button("Show All", showHighlightsOf(model.library, book)).buttonLook(BorderlessButton));
    // The task hangs on the group, which exists even while the section is left out for want of
    // items; on the section it would have nothing to start the first load. A new version of the
    // model runs it again.
    return Group({If(!items.empty(), [&] { return Section("Highlights", rows); })})
        .task(*model.version, [&client = model.client, first = *first, book = book] { first->load(client, book); });
  }
};

}  // namespace

// Without a highlights client there is no section. The id contains the book's, so the sections of
// two books are told apart.
View BookHighlightsSection(LibraryModel& library, const core::Id& book) {
  if (!library.clients.highlights) return {};
  return View(BookHighlights{library.get<HighlightsModel>(), book}).id("highlights of " + book.text());
}

}  // namespace app
