/*
 * Draws a search field and, below it, what the search has to say: a status line, a failure or rows
 * of books. Typing writes to the text of the WorkSearch, which changes its phase and hits, and the
 * body picks its lower part from these. A chosen row hands its hit to `choose`.
 */
#include "app/ui/library/work_picker.h"

#include <span>

#include "app/ui/design/covers.h"
#include "app/ui/design/looks.h"

namespace app {

// The cover shows no title, as the text beside it has it. Only the first author goes to the cover,
// and none when the list is empty.
static View HitRow(const model::CatalogHit& hit, Action choose) {
  const BookCover cover{.book = hit.library_book_id,
                        .work = hit.work_id,
                        .title = hit.title,
                        .author = hit.authors.empty() ? std::nullopt : std::optional(hit.authors.front()),
                        .width = 32,
                        .showsTitle = false};
  const View names =
      VStack({.gap = 2, .align = Leading}, {Text(hit.title).font(Subheadline, Weight::semibold).color(QvlColor::ink),
                                            Text(model::byline(hit)).font(Caption).color(QvlColor::inkSecondary)});
  return Button(HStack({.gap = 12}, {View(cover).frame(32, 48), names}).fillWidth(Leading), std::move(choose))
      .buttonLook(PlainButton)
      .label(model::accessibility_label(hit))
      .id(hit.work_id.text());
}

View WorkPicker::body() const {
  const auto status = [](const std::string& text) { return Text(text).color(QvlColor::inkSecondary); };
  const auto found = [&]() -> View {
    using enum WorkSearch::Phase;
    switch (*search.phase) {
      case searching: return status("Searching…");
      case noResults: return status("No books found.");
      case unreachable: return If(*search.notice, [&] { return status(search.notice->message); });
      case failed: return IssueLabel(search.failure);
      // Idle has no hits left after WorkSearch::rest(), so the list below comes out empty.
      case idle:
      case results: break;
    }
    constexpr std::size_t most = 8;
    // `first` must not ask for more than there is, hence the minimum: 3 hits give 3 rows, 20 give
    // 8. Each action holds its own copy of the hit, because a later answer replaces the list.
    return ForEach(std::span(*search.hits).first(std::min(search.hits->size(), most)),
                   [this](const model::CatalogHit& hit) { return HitRow(hit, [this, hit] { choose(hit); }); });
  };
  const View field = Field(search.text.bind(), {.hint = WorkSearch::booksPrompt, .search = true})
                         .label(WorkSearch::booksPrompt)
                         .defaultFocus();  // what it was opened with is selected, so that typing replaces it
  return VStack({.gap = 12, .align = Leading}, {FormField({}, field), found()});
}

}  // namespace app
