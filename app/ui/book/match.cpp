/*
 * Asks the reader whether a suggested catalog record is the book at hand, showing its cover, title
 * and known facts. The two answers go to the page model, and while `isLinking` is set both are
 * disabled and a small spinner stands beside them.
 */
#include "app/ui/book/views.h"
#include "app/ui/design/looks.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/catalog/work.h"

namespace app {

View MatchSuggestionCard(BookPageModel& page, const model::CatalogSuggestion& match) {
  // Missing values come in as empty text and are erased before joining, so no separator is left
  // dangling: an author and a publisher without a year give "author · publisher".
  std::vector<std::string> facts{core::joined(match.authors, ", "),
                                 model::leading_year(match.first_published).value_or(""), match.publisher.value_or("")};
  std::erase(facts, "");
  const View answers = Flow(
      12, {Button("Yes, Match It", [&page] { page.confirmSuggestion(); }).with(qvlPill({.prominent = true})).fixed(),
           Button("Not This Book", [&page] { page.rejectSuggestion(); }).with(qvlPill()).fixed(),
           If(page.isLinking, [] { return Spinner().controlSize(ControlSize::small); })});
  const View text =
      VStack({.gap = 8, .align = Leading},
             {Text("Is this the right book?").font(Subheadline, Weight::semibold).color(QvlColor::ink),
              Text(match.title).serif(Heading).color(QvlColor::ink),
              If(!facts.empty(), [&] { return Text(core::joined(facts, " · ")).font(Caption); }),
              Text("Matching it fills in the book's details from the catalog. Your own edits always stay.")
                  .font(Caption)
                  .fixed(false, true),
              answers.disabled(page.isLinking).padding(Top, 4)});
  // The first author is taken only from a list that has one, since `front()` of an empty vector is
  // undefined. The group's label names the suggested title, which tells the reader what the
  // answers refer to.
  return HStack({.gap = 16, .align = Top},
                {View(BookCover{.work = match.work_id,
                                .title = match.title,
                                .author = match.authors.empty() ? std::nullopt : std::optional(match.authors.front()),
                                .width = 56})
                     .silent(),
                 text.color(QvlColor::inkSecondary).fillWidth(Leading)})
      .padding(16)
      .background(QvlColor::accent.opacity(0.08), rounded(10))
      .role(Role::group)
      .label("Suggested match: " + match.title);
}

}  // namespace app
