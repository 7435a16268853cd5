/*
 * Builds the page of one library book: a hero, its sections in one or two columns, and rails of
 * related books. BookPage owns a shared model, and the Body it returns from view() loads that
 * model from a task keyed to the library's change count. The loaded data then passes through
 * content(), which PageFrame calls with its width. Section titles double as scroll ids: the index
 * and the toolbar menu write a title into the model's jump property, and the frame follows that
 * property. On a phone, the body and the tools are handed over to the phone views once the same
 * model is in place.
 */
#include <algorithm>

#include "app/ui/book/community.h"
#include "app/ui/book/phone/views.h"
#include "app/ui/book/views.h"
#include "app/ui/catalog/views.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/share.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/lore/views.h"
#include "app/ui/reading/views.h"
#include "core/base/enumeration.h"
#include "core/base/text.h"
#include "view/touch.h"

namespace app {
namespace {

using Part = model::BookPageSection;

// The row is picked by the enumerator, so the titles must stand in the order of the enum's values.
// The result is also the id that a jump looks for, so a label and its target change together.
std::string titleOf(Part part) {
  static constexpr const char* titles[] = {"Overview", "About",  "Highlights",        "Ratings & Reviews",
                                           "Details",  "Series", "More by the Author"};
  return core::row_of(titles, part);
}

// The list has at least one view even before loading, because BookAwaited stands in for the hero.
// Body relies on this when it calls front() on the result.
Views content(BookPageModel& page, bool wide) {
  if (!*page.data) return {BookAwaited(page)};
  const model::BookPage& data = **page.data;
  // Builds a section if the loaded page lists it, and gives it the id that jumps use. The maker is
  // passed as a function, so a section that is not listed is not built.
  const auto listed = [&](Part part, const auto& make) {
    return If(std::ranges::count(data.sections, part), [&] { return make().id(titleOf(part)); });
  };
  const View description = listed(Part::about, [&] { return AboutSection(data.description); });
  // BookAbout wraps the description, which may be empty here, and needs an id of its own to be a
  // jump target. The plain description already got the same id from listed().
  const View about = data.book.work_id && page.library.clients.lore
                         ? View(BookAbout{page.library, *data.book.work_id, description}).id(titleOf(Part::about))
                         : description;
  const View series = If(data.series_id, [&](const core::Id& id) {
    return SeriesBlockView(page.library, id, data.book.work_id, data.book.id);
  });
  const View lore = If(data.book.work_id, [&](const core::Id& work) {
    return LoreInlineSection(page.library, {false, work, displayTitle(data.book)});
  });
  const View highlights = listed(Part::highlights, [&] { return HighlightsPreview(page, data); });
  const View community = listed(Part::community, [&] { return CommunitySection(page.library, data.book.work_id); });
  const View details = listed(Part::details, [&] { return DetailsColumn(page, data); });
  const View reads = PageReads(page.library, subjectOf(data.book));
  // The condition guards both dereferences in the maker: sources may be missing, and so may the
  // suggestion within them.
  const View match = If(data.sources && data.sources->suggestion,
                        [&] { return MatchSuggestionCard(page, *data.sources->suggestion); });
  const View text = Group(
      {match, about, reads, series, lore, highlights, community, WorkClubsSection(page.library, data.book.work_id)});
  // Two columns need something to stand beside the details. Lore and clubs are not counted, so a
  // wide page that has just those keeps one column.
  const bool twoColumns = wide && (match || about || reads || series || highlights || community);
  // In two columns the details keep a width of 300 beside the text; in one column they follow it.
  // The rails come after both forms and are separate parts, so the reading width does not limit
  // them.
  return {BookHero(page, data, wide),
          twoColumns
              ? HStack({.gap = 48, .align = Top}, {VStack({.gap = 48, .align = Leading}, {text})
                                                       .limit({.max_w = QvlTokens::readingWidth, .align = Leading}),
                                                   details.frame(300)})
              : VStack({.gap = 48, .align = Leading}, {text, details})
                    .limit({.max_w = wide ? QvlTokens::readingWidth : Unbounded, .align = Leading}),
          listed(Part::series, [&] { return SeriesRail(page.library, data); }),
          listed(Part::author, [&] { return AuthorRail(page.library, data); })};
}

// A row scrolls nothing itself. It sets jump to the section's title, which must equal the id set
// in content(). With no parts, as before loading, the group is simply empty.
View sectionIndex(BookPageModel& page, const std::vector<Part>& parts) {
  const auto row = [&](Part part) {
    return Button(core::upper(titleOf(part)), [&page, part] { page.jump = titleOf(part); })
        .label("Go to " + titleOf(part));
  };
  return VStack({.gap = 12, .align = Leading}, {ForEach(parts, row)})
      .buttonLook(PlainButton)
      .font(Caption, Weight::medium)
      .tracking(0.8)
      .color(QvlColor::inkSecondary)
      .padding(Leading, 24)
      .role(Role::group)
      .label("Sections");
}

// Must be owned by a shared_ptr, since view() and tools() call shared_from_this() to keep the page
// alive inside views and actions.
class BookPage final : public Page, public std::enable_shared_from_this<BookPage> {
 public:
  BookPage(LibraryModel& library, const core::Id& book) : model_(std::make_shared<BookPageModel>(library, book)) {}

  std::string key() const override { return "book/" + model_->bookID.text(); }
  std::string title() const override { return *model_->data ? displayTitle(model_->data->book) : ""; }
  bool isOf(const core::Id& book) const override { return book == model_->bookID; }
  // The selection is set when the page comes into sight, not when the view is built. The closure
  // takes the library by reference and the id as a copied text.
  View view() override {
    return onSight(Body{shared_from_this()}, [&library = model_->library, book = model_->bookID.text()] {
      if (!library.navigation.phone) library.browse.selectedBooks = Ids{book};  // its details stand beside it
    });
  }
  // Community data is reloaded by work id, which is known once the book is loaded. The book itself
  // is not fetched here; that is left to the task in Body.
  void refresh() override {
    if (*model_->data) reloadCommunity(model_->library, model_->data->book.work_id);
    model_->library.sync.syncNow();
  }

  View tools() override {
    // This test must come first: the phone tools and the lines below dereference the loaded data
    // without asking again.
    if (!*model_->data) return {};
    if (qvlPhone) return PhoneBookTools(model_);
    LibraryModel& library = model_->library;
    const core::Id book = model_->bookID;
    const std::vector<Part>& parts = model_->data->sections;
    const auto jump = [self = shared_from_this()](Part part) {
      return Button(titleOf(part), [self, part] { self->model_->jump = titleOf(part); });
    };
    // The section menu replaces the index where the layout is narrow, and is left out for two
    // sections or fewer.
    return Group({If(!wide_ && parts.size() > 2,
                     [&] { return Menu(Icon("list.bullet.indent"), ForEach(parts, jump)).label("Sections"); }),
                  BookShareTool(library, model_->data->book),
                  Button(Icon("pencil"), [&library, book] { library.editing.editDetails(book); })
                      .label("Edit Details")
                      .tooltip("Edit this book's details in the inspector"),
                  Menu(Icon("ellipsis.circle"), DeleteBookItem(library, book))
                      .label("More")
                      .tooltip("More actions for this book")});
  }

 private:
  struct Body {
    std::shared_ptr<BookPage> page;  // a closed page is still drawn while it leaves
    View body() const {
      BookPageModel& model = *page->model_;
      // The width is reported back from a task on the first part, so that tools() can decide on
      // the section menu. That part also gets the "Overview" id, which makes the hero a jump
      // target.
      const auto parts = [page = page](bool wide) {
        Views all = content(*page->model_, wide);
        all.front() = all.front().task(wide, [page, wide] { page->wide_ = wide; }).id(titleOf(Part::overview));
        return all;
      };
      // Before loading there is no work, and scrollToReview gets an empty value instead of a
      // dereference of missing data.
      const MaybeWork work = *model.data ? model.data->book.work_id : std::nullopt;
      // The change count is the task's key, so a change in the library loads the model anew while
      // the page is shown.
      return (qvlPhone
                  ? PhoneBookPage(model)
                  : PageFrame{.tint = coverTint(model.bookID, {}, page->title()),
                              .parts = parts,
                              .index = sectionIndex(model, *model.data ? model.data->sections : std::vector<Part>()),
                              .scrollTo = scrollToReview(model.library, work, model.jump.bind())})
          .task(model.library.get<LibraryChanges>().count.get(), [&model] { model.load(); });
    }
  };

  const std::shared_ptr<BookPageModel> model_;
  // Starts as wide, so the section menu stays away until a layout reports that it is narrow.
  Prop<bool> wide_{true};
};

}  // namespace

// Meant for a page without data: it shows the error if loading failed and a spinner otherwise.
// Once data is there, callers draw the book instead, even if a later load fails.
View BookAwaited(BookPageModel& page) {
  const auto failure = [](const core::CoreError& error) {
    return EmptyState("book.closed", "Couldn't open this book", readable(error));
  };
  return If(*page.error, failure, Spinner).fillWidth().padding(Top, 48);
}

// Returns an empty view without a social client or a work id. The phone tools test for that and
// fall back to sharing plain text.
View BookShareTool(LibraryModel& library, const model::BookSummary& book) {
  if (!library.clients.social || !book.work_id) return {};
  return ShareTool(model::SharedBook{*book.work_id, displayTitle(book), model::author_names(book.metadata)},
                   {book.id, book.work_id, displayTitle(book), firstAuthor(book)});
}

// The count of 1 in the label matches the single id handed to requestDelete.
View DeleteBookItem(LibraryModel& library, const core::Id& book) {
  return Button(
      Label(library.edits.deleteLabel(1), "trash"), [&library, book] { library.edits.requestDelete({book}); },
      ButtonRole::destructive);
}

std::shared_ptr<Page> bookPage(LibraryModel& library, const core::Id& book) {
  return std::make_shared<BookPage>(library, book);
}

}  // namespace app
