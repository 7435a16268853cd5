// The highlights of one book or tag, the favourites, or those of no book.
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/phone/highlights/parts.h"

namespace app {
namespace {

// A number with its noun, where the plural is made by adding an s: "1 note", but "0 notes" and "2
// notes". Words with another plural don't fit.
View count(std::uint32_t number, const std::string& thing) {
  return VStack({.gap = 0, .align = Leading},
                {Text(std::to_string(number)).serif(Title).color(QvlColor::ink).equalDigits(),
                 Text(number == 1 ? thing : thing + "s").font(Caption)})
      .lines(1)
      .fixed()
      .combine();
}

View PhoneHighlightsBookHeader(const HighlightsModel& model, const core::Id& book) {
  constexpr double width = 92;
  const auto& books = model.summary->books;
  // The summary has no lookup by id, so the list is searched by its book_id member. Wrapping the
  // id in an optional makes the types match, and entries without a book never equal it.
  const auto stats = std::ranges::find(books, std::optional(book), &model::HighlightBookStats::book_id);
  // A book may be missing from the summary, for instance when its last highlight is gone. stats
  // then points to the end and mustn't be dereferenced; the && keeps that order, and both lambdas
  // below run only under these flags.
  const bool isCounted = stats != books.end(), hasAuthors = isCounted && !stats->authors.empty();
  const std::string title = model.title();
  // The title comes from the model and not from stats, so the cover and heading have one even when
  // the summary doesn't list the book.
  const View cover = BookCover{.book = book,
                               .title = title,
                               .author = hasAuthors ? std::optional(stats->authors.front()) : std::nullopt,
                               .size = interface::CoverSize::cover,
                               .width = width};
  const View authors = If(hasAuthors, [&] { return Text(core::joined(stats->authors)).font(Callout).lines(2); });
  const View counts = If(isCounted, [&] {
    return Flow(16,
                {count(stats->count, "highlight"), count(stats->notes, "note"), count(stats->favourites, "favourite")})
        .padding(Top, 8);
  });
  // The cover is a button to the book itself. It carries the title as its label, as the picture
  // alone has no words to be read out.
  return HStack(
      {.gap = 16, .align = Top},
      {Button(cover.frame(width), [&navigation = model.library.navigation, book] { navigation.openBook(book); })
           .buttonLook(PlainButton)
           .label(title)
           .hint("Opens the book")
           .tag("highlights-book"),
       VStack({.gap = 4, .align = Leading},
              {Text(title).serif(Title).color(QvlColor::ink).lines(3).shrink(0.6).heading(), authors, counts})
           .color(QvlColor::inkSecondary)
           .fillWidth(Leading)});
}

View PhoneHighlightsScopeContent(HighlightsModel& model) {
  // Only a scope of one book has an id here. The others, such as a tag or the favourites, get the
  // plain title, and the chips are told so by the second argument.
  const std::optional<core::Id> book = model.scope->bookId();
  const View header = book ? PhoneHighlightsBookHeader(model, *book)
                           : Text(model.title()).serif(Display).color(QvlColor::ink).lines(2).shrink(0.5).heading();
  // Header and chips stay above the message when nothing matches, so a filter that hides
  // everything can still be changed.
  return Scroll(VStack({.gap = 24, .align = Leading},
                       {header, HighlightFilterChips{model, !book},
                        model.items->empty() ? HighlightsNoMatch(model).fillWidth() : PhoneHighlightCards(model)})
                    .padding(Horizontal, QvlSpace::pageCompact)
                    .padding(Top, 12)
                    .padding(Bottom, 32));
}

}  // namespace

View PhoneHighlightsScope(LibraryModel& library, const HighlightScope& scope) {
  HighlightsModel& model = library.get<HighlightsModel>();
  // Runs each time this screen comes into sight, before its content is built. The scope is shown
  // anew only if another list has changed it meanwhile, which spares the model a needless reload
  // on return. The search is cleared in either case: a word typed on the home screen would
  // otherwise go on narrowing this list.
  const Action showScope = [&model, scope] {
    if (model.scope.peek() != scope) model.show(scope);
    model.search = "";  // this screen has no field that would show it
  };
  return withHighlightsChrome(model, SharedHighlightList{model, showScope, PhoneHighlightsScopeContent})
      .title(model.title())
      .toolbar(PhoneHighlightsMenu(model));
}

}  // namespace app
