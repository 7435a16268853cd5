/*
 * Turns the books and sections of `Browse` into lazy `Items`: a count, a key and a view for an
 * index. Keys and views look into the lists anew at each call, since an index may outlive its
 * entry. `SectionTitle` makes the header, and for a series one that looks up the id its link
 * needs.
 */
#include "app/ui/library/listed.h"

#include "app/ui/library/cells.h"
#include "app/ui/library/model.h"
#include "core/interface/book_page.h"

namespace app {

// Items are asked for until the next evaluation, when the list may be a shorter one already.
template <class T>
static const T* at(const std::vector<T>& all, std::size_t i) {
  return i < all.size() ? &all[i] : nullptr;
}

Items listedBooks(const Browse& browse, std::optional<std::size_t> section,
                  std::function<View(const model::BookSummary&)> make) {
  const auto book = [&browse, section](std::size_t i) -> const model::BookSummary* {
    // A section holds places in `books`, not the books themselves: with {4, 7}, its item 1 is
    // `books` 7. Both steps are checked.
    if (!section) return at(browse.books.peek(), i);
    const LibrarySection* const group = at(browse.sections.peek(), *section);
    return group && i < group->books.size() ? at(browse.books.peek(), group->books[i]) : nullptr;
  };
  // The section must exist at this moment; an entry that goes later gets its index as key.
  return {section ? browse.sections.peek()[*section].books.size() : browse.books->size(),
          [book](std::size_t i) { return book(i) ? book(i)->id.text() : std::to_string(i); },
          [book, make = std::move(make)](std::size_t i) { return If(book(i), make); }};
}

Items listedSections(const Browse& browse, std::function<View(std::size_t, const LibrarySection&)> make) {
  const auto section = [&browse](std::size_t i) { return at(browse.sections.peek(), i); };
  return {browse.sections->size(),
          [section](std::size_t i) { return section(i) ? section(i)->key : std::to_string(i); },
          [section, make = std::move(make)](std::size_t i) { return section(i) ? make(i, *section(i)) : View(); }};
}

// With a link once the catalog's id of the series is found.
struct SeriesHeader {
  LibraryModel& library;
  GroupHeader header;
  State<std::optional<core::Id>> series{};

  View body() const {
    GroupHeader shown = header;
    if (*series) shown.openSeries = [this] { library.navigation.openSeries(header.title, series); };
    return View(shown).task(std::pair(header.title, *library.browse.version), [this] {
      // The returned clean-up holds the job, which would otherwise go when this lambda ends.
      const auto job = std::make_shared<Job>();
      job->run(library.clients.book_page->seriesID(header.title), [found = series.bind()](const auto& id) {
        if (id) found.set(*id);
      });
      return [job] { job->cancel(); };
    });
  }
};

View SectionTitle(LibraryModel& library, const LibrarySection& section, bool collapsed, Action toggle) {
  const GroupHeader header{section.title, section.countLabel(), collapsed, std::move(toggle)};
  // The group with the key “none” gets the plain header, without a lookup.
  const bool isSeries = library.browse.groupBy.peek() == model::GroupKey::series && section.key != "none";
  return isSeries && library.clients.book_page ? View(SeriesHeader{library, header}) : View(header);
}

}  // namespace app
