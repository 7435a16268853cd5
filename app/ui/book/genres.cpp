/*
 * Shows genres and tags as chips that lead to the books sharing them. On a book's page a genre can
 * also be hidden for that book or added as a tag, and the hidden ones come back into view through
 * a toggle. These changes go through `library.edits` with the book's id, while plain presses go
 * through `library.navigation`.
 */
#include <algorithm>

#include "app/ui/book/views.h"
#include "app/ui/design/looks.h"

namespace app {

static View chip(const View& label, Action press) {
  return Button(label.font(Caption, Weight::medium)
                    .color(QvlColor::ink)
                    .lines(1)
                    .padding(Horizontal, 8)
                    .padding(Vertical, 4)
                    .border(QvlColor::rule, 1, capsule()),
                std::move(press))
      .buttonLook(PlainButton);
}

// Holds the navigation by reference and the item by value: the library must outlive the chip, the
// caller's item need not.
static Action showing(LibraryModel& library, SidebarItem item) {
  return [&navigation = library.navigation, item = std::move(item)] { navigation.goTo(item); };
}

View GenresSection::body() const {
  const auto shown = [this](const std::string& genre) {
    // One action serves both the context menu and the named action below, so the two cannot drift
    // apart.
    const Action hide = [this, genre] { library.edits.setGenreHidden(genre, true, book.id); };
    return chip(genre, showing(library, {SidebarItem::genre, genre}))
        .hint("Shows your books in " + genre)
        .contextMenu(Group({Button(Label("Hide on This Book", "eye.slash"), hide),
                            If(!std::ranges::count(book.metadata.tags, genre),
                               [&] {
                                 // Offered while the book's tags do not hold this exact text; a
                                 // tag that differs in case counts as another one.
                                 return Button(Label("Add as Tag", "tag"),
                                               [this, genre] { library.edits.addTag(genre, book.id); });
                               })}))
        .action("Hide on This Book", hide);
  };
  // A press here brings the genre back instead of opening it. The label says "hidden" in words, as
  // the fading alone would not tell a reader who cannot see it.
  const auto hidden = [this](const std::string& genre) {
    return chip(Label(genre, "eye.slash"), [this, genre] { library.edits.setGenreHidden(genre, false, book.id); })
        .opacity(0.6)
        .label(genre + ", hidden")
        .hint("Shows it on this book again");
  };
  // With 3 hidden genres it reads "3 hidden", and "Done" once they are shown. With none there is
  // no toggle.
  const View reveal = If(!book.hidden_genres.empty(), [this] {
    return Button(showHidden ? "Done" : std::to_string(book.hidden_genres.size()) + " hidden",
                  [this] { showHidden = !showHidden; })
        .buttonLook(PlainButton)
        .font(Caption)
        .color(QvlColor::accent)
        .hint(showHidden ? "" : "Shows the genres you hid on this book");
  });
  return VStack(
      {.gap = 8, .align = Leading},
      {HStack({DetailCaption("Genres"), Spacer(), reveal}),
       Flow(8, {ForEach(book.genres, shown), If(showHidden, [&] { return ForEach(book.hidden_genres, hidden); })})});
}

View TagCloud(LibraryModel& library, const std::vector<std::string>& tags) {
  // Tags get a filled ground, which sets them apart from the genre chips of the same shape.
  return Flow(8, {ForEach(tags, [&](const std::string& tag) {
                return chip(tag, showing(library, {SidebarItem::tag, tag}))
                    .hint("Shows your books tagged " + tag)
                    .background(QvlColor::well, capsule());
              })});
}

}  // namespace app
