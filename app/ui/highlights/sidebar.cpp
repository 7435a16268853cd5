// The places of highlights and of the daily review.
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/highlights/views.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/phone_navigator.h"

namespace app {

using Lens = HighlightsModel::Lens;

// A row's name is that of its scope's kind with what it is of, or that of a lens.
static constexpr std::string_view scopeNames[] = {"all", "favourites", "unmatched", "book/", "tag/"};
// Neither name may begin with one of the scope names, or scopeOf would take the lens for a scope.
static constexpr char withNotes[] = "notes", shuffled[] = "shuffle";

// The kind is the index into scopeNames, so the table has to keep the order of
// HighlightScope::Kind. The book scope with the name "42" gives "book/42"; a scope without a name
// gives the bare word.
SidebarItem highlightsItem(const HighlightScope& scope) {
  return {"highlights", std::string(scopeNames[scope.kind]) + scope.name};
}

namespace {

// The reverse of highlightsItem. Only the prefix is cut off, so a tag may itself contain a slash:
// "tag/a/b" is the tag "a/b". No scope name is the beginning of another, so the first match is the
// only one.
std::optional<HighlightScope> scopeOf(const std::string& row) {  // none: it is that of a lens
  // The loop must go by reference: the kind comes from the element's address within the array, and
  // a copy would have an unrelated address.
  for (const std::string_view& kind : scopeNames)
    if (row.starts_with(kind)) return HighlightScope{HighlightScope::Kind(&kind - scopeNames), row.substr(kind.size())};
  return {};
}

struct HighlightSidebarBookLabel {
  const HighlightsModel& model;
  model::HighlightBookStats book;

  View body() const {
    // The library's title for the book comes first, and the one in the statistics stands in if
    // there is none. The id is dereferenced unchecked, which relies on books() having dropped
    // entries without one.
    const std::string title = model.bookTitle(*book.book_id).value_or(book.title);
    return SidebarLabel(BookCover{.book = book.book_id, .title = title, .width = 13, .showsTitle = false}, title,
                        book.count);
  }
};

struct HighlightsSidebar {
  HighlightsModel& model;

  View scopes() const {
    // Until the counts are there, zeros stand in, so the rows show from the start and only "Not
    // Linked" waits for a count above zero.
    const model::HighlightCounts counts = model.counts.get().value_or(model::HighlightCounts{});
    const auto row = [](const SidebarItem& item, const char* title, const char* symbol, std::uint32_t count) {
      return Row(item.id(), Label(title, symbol), int(count));
    };
    // Also lends its kind to the two lens rows, which belong to the same place but have names that
    // are no scope.
    const SidebarItem all = highlightsItem({});
    return Section("Highlights",
                   {row(all, "All Highlights", "highlighter", counts.all),
                    row(dailyReviewItem(), "Daily Review", "rectangle.stack", counts.due),
                    row(highlightsItem({HighlightScope::favourites}), "Favourites", "star", counts.favourites),
                    row({all.kind, withNotes}, "With Notes", "pencil", model.summary->with_notes),
                    row({all.kind, shuffled}, "Shuffle", "shuffle", 0), If(counts.unmatched, [&] {
                      return row(highlightsItem({HighlightScope::unmatched}), "Not Linked", "questionmark.folder",
                                 counts.unmatched);
                    })});
  }

  View books() const {
    // The row callbacks run later and by index, so they share a copy that keeps its size even if
    // the model's summary is replaced meanwhile.
    const auto books = std::make_shared<std::vector<model::HighlightBookStats>>(model.summary->books);
    // A row's name and cover are made from the book's id, so entries without one cannot have a row
    // here.
    std::erase_if(*books, [](const model::HighlightBookStats& book) { return !book.book_id; });
    if (books->empty()) return {};
    return SidebarSection{
        model.library.surroundings.preferences, "sidebar.highlightBooks", "Highlighted Books",
        Rows({books->size(),
              [books](std::size_t i) { return highlightsItem({HighlightScope::book, list_id((*books)[i])}).id(); },
              [&model = model, books](std::size_t i) { return HighlightSidebarBookLabel{model, (*books)[i]}; }})};
  }

  View tags() const {
    // Shared by the callbacks for the same reason as the books, but const, since nothing is
    // filtered out.
    const auto tags = std::make_shared<const std::vector<model::Facet>>(*model.tags);
    if (tags->empty()) return {};
    return SidebarSection{
        model.library.surroundings.preferences, "sidebar.highlightTags", "Highlight Tags",
        Rows({tags->size(),
              [tags](std::size_t i) { return highlightsItem({HighlightScope::tag, (*tags)[i].name}).id(); },
              [tags](std::size_t i) { return SidebarLabel(Icon("tag"), (*tags)[i].name, (*tags)[i].count); }})};
  }

  View body() const { return Group({scopes(), books(), tags()}); }
};

// Joins the sidebar to the HighlightsModel: choosing a row sets the model's scope or lens, and
// title, content and tools are then taken from that one model whatever the row's name.
struct Highlights final : Place {
  explicit Highlights(LibraryModel& library) : Place(library, highlightsItem({}).kind, "") {}
  HighlightsModel& model = library.get<HighlightsModel>();

  View rows() override { return HighlightsSidebar{model}; }
  void selected(const std::string& name) override {
    // The lens names are handled first. What is left is read as a scope, and a name that is
    // neither changes nothing.
    if (name == withNotes || name == shuffled) return model.show(name == shuffled ? Lens::shuffle : Lens::withNotes);
    if (const auto scope = scopeOf(name)) model.show(*scope);
  }
  void openOnPhone(PhoneNavigator& phone, const SidebarItem& item) override {
    // The route carries a scope, so only rows that stand for one push a page.
    if (const auto scope = scopeOf(item.name)) phone.push(route::Highlights{*scope});
  }
  std::string title(const std::string&) override { return model.title(); }
  View content(const std::string&) override { return HighlightsView{model}; }
  View tools(const std::string&) override { return HighlightsTools(model); }
  std::optional<Search> search() override { return Search{model.search.bind(), "Search highlights and notes"}; }
};

// Has a single page, so the row names are ignored. Content and tools fetch the same ReviewModel
// from the library, which lets the menu act on the card being shown.
struct DailyReview final : Place {
  explicit DailyReview(LibraryModel& library) : Place(library, dailyReviewItem().kind, "") {}

  View rows() override { return {}; }  // its row stands among those of the highlights
  void openOnPhone(PhoneNavigator& phone, const SidebarItem&) override {
    phone.show(route::dailyReview, PhoneTab::library);
  }
  std::string title(const std::string&) override { return "Daily Review"; }
  View content(const std::string&) override { return DailyReviewView{library.get<ReviewModel>()}; }
  View tools(const std::string&) override { return DailyReviewTools(library.get<ReviewModel>()); }
};

}  // namespace

// Without a highlights client the result is null, so the caller has to expect that there is no
// such place.
std::unique_ptr<Place> highlightsPlace(LibraryModel& library) {
  return library.clients.highlights ? std::make_unique<Highlights>(library) : nullptr;
}
// Depends on the same client as the highlights, so the two places are present or absent together.
std::unique_ptr<Place> dailyReviewPlace(LibraryModel& library) {
  return library.clients.highlights ? std::make_unique<DailyReview>(library) : nullptr;
}

}  // namespace app
