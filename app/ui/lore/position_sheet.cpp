// "How far have you read?"
#include <algorithm>

#include "app/ui/lore/parts.h"
#include "app/ui/social/form_sheet.h"

namespace app {
namespace {

// A book with more chapters than this still gets its own last choice, because the limit only
// bounds the numbered ones.
constexpr std::uint32_t mostChapters = 10'000;  // the number is the service's, and each is an item of a menu

struct Stand {
  core::Id work;
  std::uint32_t chapter = 0;
  bool operator==(const Stand&) const = default;
};

// For a book of 3 chapters the values are 0, 1, 2 and 3, the last one labelled as finishing the
// book. A null book or a chapter count of 0 gives no choices.
std::vector<Choice<std::uint32_t>> chaptersOf(const model::LoreBookView* book) {
  if (!book || !book->chapters) return {};
  std::vector<Choice<std::uint32_t>> choices{{0, "Not started"}};
  // The bound is exclusive because the last chapter gets its own label after the loop. With 12,000
  // chapters the loop ends at 9,999 and the final choice is 12,000.
  for (std::uint32_t i = 1; i < std::min(book->chapters, mostChapters); ++i)
    choices.push_back({i, "Finished chapter " + std::to_string(i)});
  choices.push_back({book->chapters, "Finished the book"});
  return choices;
}

struct Sheet {
  std::shared_ptr<LorePageModel> lore;
  State<std::optional<Stand>> picked{};  // none: the page's position

  // An id that is not among the page's books falls back to the first book, so null means that
  // there is no page or that it has no books. The pointer leads into the page's own list and must
  // not be kept beyond it.
  const model::LoreBookView* bookOf(const core::Id& work) const {
    if (!*lore->page || lore->page->books.empty()) return nullptr;
    const auto& books = lore->page->books;
    const auto found = std::ranges::find(books, work, &model::LoreBookView::work_id);
    return found == books.end() ? &books.front() : &*found;
  }
  // Fits a chapter to a book: moving from chapter 20 to a book of 12 starts again at 0, while
  // chapter 8 is kept. With a chapter count of 0, the value 1 is still accepted and stands for the
  // whole book.
  Stand within(const core::Id& work, std::uint32_t chapter) const {
    const model::LoreBookView* const book = bookOf(work);
    return book ? Stand{book->work_id, chapter > std::max(book->chapters, 1u) ? 0 : chapter} : Stand{};
  }
  // What the reader picked in the sheet wins over the model's position, and without either it is
  // the first book at chapter 0.
  Stand chosen() const {
    if (*picked) return **picked;
    const LorePosition now = lore->position();
    // A position without a chapter is read as the whole book: 12 for one of 12 chapters, 1 where
    // the count is 0.
    return now ? within(now->work_id, now->chapter.value_or(std::max(now->chapters, 1u))) : within({}, 0);
  }

  View books() const {
    if (!*lore->page || lore->page->books.size() < 2) return {};
    std::vector<Choice<core::Id>> choices;
    for (const model::LoreBookView& book : lore->page->books)
      choices.push_back({book.work_id, book.label.empty() ? book.title : book.label + ": " + book.title});
    const Binding<core::Id> work{[this] { return chosen().work; },
                                 [this](core::Id other) { picked = within(other, chosen().chapter); }};
    return Section("Book", {Picker("Book", work, choices).tag("lore-position-book")});
  }

  View body() const {
    const LorePosition now = lore->position();
    const model::LoreBookView* const book = bookOf(chosen().work);
    // Stores the work along with the chapter, so that the first change also fixes the book that
    // was shown until then.
    const Binding<std::uint32_t> chapter{[this] { return chosen().chapter; },
                                         [this](std::uint32_t other) { picked = Stand{chosen().work, other}; }};
    const View boundary =
        If(now, [&] { return Text(now->boundary).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true); });
    const View automatic = If(now && now->source == model::LorePositionSource::manual, [this] {
      return Section({}, {LoreTextButton("Use my reading progress instead", [this] { lore->useProgressAndShelves(); })},
                     "Quarrendel will follow your reading progress and shelves again.")
          .disabled(lore->isSaving);
    });
    const View save = Button(
                          "Save", [this] { lore->setPosition(chosen().work, chosen().chapter); }, ButtonRole::standard)
                          .disabled(!book || lore->isSaving)
                          .tag("lore-position-save");
    return FormSheet(
        "How far have you read?",
        {Section({}, {boundary},
                 "Lore never shows anything after this point. Earlier books of the series count as read."),
         books(),
         Section("How far", {Picker("Chapters finished", chapter, chaptersOf(book)).tag("lore-position-chapter")}),
         automatic, If(*lore->saveError, IssueLabel)},
        {Button("Cancel", *dismiss, ButtonRole::cancel), save});
  }
};

}  // namespace

View LorePositionSheet(const std::shared_ptr<LorePageModel>& lore, const View& content) {
  return content.sheet(lore->editingPosition.bind(), [lore] { return Sheet{lore}; }, {.width = 460});
}

}  // namespace app
