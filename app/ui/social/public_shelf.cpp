/*
 * Shows the shelves that readers have made: as rows on a reader's page, and one of them opened in
 * a sheet with its books. ProfileShelvesSection draws from the page's model and hands a copy of
 * the chosen shelf to its caller, who opens the sheet. PublicShelfView then loads the books
 * through its own PublicShelfModel, page by page. Both offer to report a shelf unless it is the
 * reader's own.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/profile_views.h"

namespace app {

// The id and the name are copied into the action, because the shelf may have been replaced by the
// time the report is made. The social model is held by reference.
static Action reporting(SocialModel& social, const model::CustomShelf& shelf) {
  return [&social, id = shelf.id.text(), subject = "“" + shelf.name + "”"] {
    social.report(model::ReportTargetType::shelf, id, subject);
  };
}

// --- On a reader's page

View BooksRow(const std::string& name, const std::string& description, std::uint64_t books, model::Audience audience,
              model::ModerationState state) {
  // The lock is the fallback: an audience that is neither public nor followers is drawn as
  // private.
  const char* const symbol = audience == model::Audience::public_     ? "globe"
                             : audience == model::Audience::followers ? "person.2"
                                                                      : "lock";
  const View facts =
      HStack({Text(counted(books, "book")), Label(std::string(model::audience_label(audience)), symbol),
              If(state == model::ModerationState::hidden, [] { return Label("Hidden by moderators", "eye.slash"); })});
  return VStack(
             {.gap = 2, .align = Leading},
             {Text(name).font(Headline).color(QvlColor::ink),
              If(!description.empty(), [&] { return Text(description).font(Caption).lines(2); }), facts.font(Caption2)})
      .color(QvlColor::inkSecondary)
      .padding(Vertical, 2);
}

View ProfileShelvesSection(ProfilePageModel& page, std::function<void(const model::CustomShelf&)> open) {
  // The page is tested before it is read, since shelves can be there without it. In that case the
  // shelf isn't taken for the reader's own, and the menu for reporting is offered.
  const bool isMine = *page.page && page.page->profile.relationship.is_self;
  const auto row = [&](const model::CustomShelf& shelf) {
    const View about =
        BooksRow(shelf.name, shelf.description, shelf.work_count, shelf.audience, shelf.moderation_state);
    // The closure copies both the callback and the shelf, as neither the parameter nor the model's
    // list can be counted on to last until the press.
    const View button = Button(HStack({about.fillWidth(Leading),
                                       Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent()}),
                               [open, shelf] { open(shelf); })
                            .buttonLook(PlainButton);
    return (isMine ? button : button.contextMenu(Button(Label("Report Shelf…", "flag"), reporting(page.social, shelf))))
        .padding(Top, 4)
        .padding(Bottom, 12)
        .with(qvlRule())
        .id(shelf.id.text());
  };
  // As with the reviews, the note appears when there are more than were loaded: 10 shelves with
  // more to come give "Latest 10".
  const auto latest = page.moreShelves ? std::optional("Latest " + std::to_string(page.shelves->size())) : std::nullopt;
  return VStack({.gap = 12, .align = Leading}, {PageSectionTitle("Shelves", latest), ForEach(*page.shelves, row)})
      .limit({.max_w = 800, .align = Leading});
}

// --- The shelf

static View workRow(Navigation& navigation, const model::CustomShelfWork& one, const Action& close) {
  // The cover gets the first author alone, while the line below the title lists them all. With no
  // authors both go without.
  const auto author = one.authors.empty() ? std::nullopt : std::optional(one.authors.front());
  const View label = HStack(
      {.gap = 12, .align = Top},
      {View(BookCover{.work = one.work.id, .title = one.work.title, .author = author, .width = 44}).frame(44).silent(),
       VStack({.gap = 2, .align = Leading},
              {Text(one.work.title).serif(Heading).color(QvlColor::ink),
               If(author,
                  [&] { return Text(core::listed(one.authors)).font(Subheadline).color(QvlColor::inkSecondary); })})
           .fillWidth(Leading)});
  // The sheet is closed first and the book opened after it, so the book's page doesn't come up
  // behind an open sheet. The work is copied for use after the row has gone.
  return Button(label,
                [&navigation, close, work = one.work] {
                  close();
                  navigation.openWork(work.id, work.title);
                })
      .buttonLook(PlainButton)
      .hint("Opens the book");
}

View PublicShelfView::body() const {
  const model::CustomShelf& shelf = page->shelf;
  // Copied into a local so that the closures of the rows can hold it themselves, without reaching
  // back into this view.
  const Action close = dismiss;
  const View about =
      VStack({.gap = 6, .align = Leading},
             {Text(shelf.name).serif(Title2).lines(3).heading(),
              If(!shelf.description.empty(), [&] { return Text(shelf.description).fixed(false, true); }),
              Text("By @" + shelf.owner.handle + " · " + std::string(model::audience_label(shelf.audience)))
                  .font(Caption)
                  .color(QvlColor::inkSecondary)});
  // Returns null for an index past the end, which both callbacks of the list check. If 30 books
  // are replaced by 12, a row 20 still asked for gets "20" as its id and draws nothing. peek()
  // reads the books without making the row depend on them; the size read for the list does that.
  const auto at = [page = page](std::size_t i) {  // the list may be read anew before the next evaluation
    const std::vector<model::CustomShelfWork>& works = page->works.peek();
    return i < works.size() ? &works[i] : nullptr;
  };
  const View rows = LazyList(
      12, {page->works->size(), [at](std::size_t i) { return at(i) ? at(i)->work.id.text() : std::to_string(i); },
           [at, page = page, close](std::size_t i) {
             return If(at(i), [&](const model::CustomShelfWork& work) {
               return workRow(page->social.library.navigation, work, close);
             });
           }});
  // Says nothing while loading, and isLoading begins as true, so a shelf isn't called empty before
  // its first answer. An error is shown here only when there are no books; otherwise they simply
  // stay. On the reader's own shelf, a work_count above 0 with no books means that the books exist
  // but can't be listed.
  const View nothing = If(page->works->empty() && !page->isLoading, [&] {
    if (!*page->loadError)
      return Text(page->isMine() && shelf.work_count > 0 ? "Its books aren't in the catalog, so only you see them."
                                                         : "This shelf is empty.")
          .color(QvlColor::inkSecondary);
    return LoadFailure(readable(**page->loadError), [page = page] { page->load(); });
  });
  const View more = If(*page->nextCursor, [this] { return Button("Load More", [this] { page->loadMore(); }); });
  const View report =
      If(!page->isMine(), [&] { return Button(Label("Report…", "flag"), reporting(page->social, shelf)); });
  // The bar with "Done" stands outside the scrolling part, so it remains in reach however long the
  // shelf is. Loading starts when the sheet appears, not when its model is made.
  return VStack({.gap = 0},
                {Scroll(VStack({.gap = 16, .align = Leading}, {about, Divider(), rows, nothing, more})
                            .fillWidth(Leading)
                            .padding(24))
                     .fill(),
                 Divider(), HStack({report, Spacer(), Button("Done", close, ButtonRole::cancel)}).padding(16)})
      .task([this] { page->load(); })
      .refresh([this] { page->load(); });
}

}  // namespace app
