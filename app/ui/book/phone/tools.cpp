/*
 * Builds the phone toolbar of a loaded book: a share button and a menu of further actions. The
 * page's data must be present, as it is dereferenced without a test. Menu actions hold the model
 * by shared pointer, so it lives as long as they do.
 */
#include "app/ui/book/community.h"
#include "app/ui/book/phone/views.h"
#include "app/ui/book/views.h"
#include "app/ui/design/texts.h"

namespace app {

// Shares "Title by Authors", or the title alone if no author is known.
static View plainShare(const model::BookSummary& book) {
  const std::string authors = authorLine(book);
  const std::string text = displayTitle(book) + (authors.empty() ? "" : " by " + authors);
  return ShareButton(Icon("square.and.arrow.up").label("Share"), [text] { return std::vector{Drag{.text = text}}; });
}

View PhoneBookTools(const std::shared_ptr<BookPageModel>& page) {
  LibraryModel& library = page->library;
  const model::BookPage& data = **page->data;
  const View share = BookShareTool(library, data.book);
  const View community = CommunityMenuItems(library, data.book.work_id, displayTitle(data.book));
  // The first divider depends on the community items, so the menu does not open with a line when
  // there are none.
  const Views items{
      community,
      If(community, Divider),
      Button(Label("Edit Details", "pencil"), [page] { page->library.editing.editDetails(page->bookID); }),
      If(data.sources && data.sources->linked,
         [&] { return Button(Label("Not This Book", "link.badge.plus"), [page] { page->unlink(); }); }),
      Divider(),
      DeleteBookItem(library, page->bookID)};
  return Group({share ? share : plainShare(data.book), Menu(Icon("ellipsis"), items).label("More actions")});
}

}  // namespace app
