/*
 * Lays out a work's page as a form: cover and summary, the reader's own copy, the rating controls
 * and the reviews. What it shows comes from the shared WorkPageModel, which is loaded when the
 * sheet appears and again on a refresh, and changes go back through that model.
 */
#include "app/ui/social/work_sheet.h"

#include "app/ui/devices/views.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/lists.h"

namespace app {

View WorkPageView::body() const {
  // The summary wins even during a reload. The spinner is only for a first load, and after a
  // failure the place stays blank.
  const View summary = If(*page->summary, RatingSummaryView, [&] { return If(page->isLoading(), Spinner); });
  // A value of none removes the rating, which can be undone; anything else is sent as a rating.
  // Both closures share ownership of the page.
  const Binding<HalfStars> rating{[page = page] { return page->myRating(); },
                                  [page = page](HalfStars to) { to ? page->rate(to) : page->removeRating(); }};
  // Read once, so that the rows and the line for an empty list can't disagree.
  const std::vector<model::Review> reviews = page->reviews();
  const Views list{
      ForEach(reviews, [this](const model::Review& review) { return ReviewRow(page, review).id(review.id.text()); }),
      If(page->hasMore(),
         [&] { return Button("Load More", [this] { page->loadMore(); }).disabled(page->isLoadingMore()); }),
      If(reviews.empty() && !page->isLoading(),
         [] { return Text("No reviews yet. Be the first.").color(QvlColor::inkSecondary); })};
  LibraryModel& library = page->social.library;
  // Covers and a device client are both needed before a book is looked up. No match leaves the
  // whole section out.
  const View copy =
      If(library.covers && library.clients.devices ? library.covers->bookOf(page->workID) : std::nullopt,
         [&](const core::Id& book) { return Section("Your copy", {SendToDeviceItems(library, {book})}); });
  const View cover = BookCover{.work = page->workID, .title = title, .width = 72, .showsTitle = false};
  return FormSheet(
             title,
             {Section({}, {HStack({.gap = 12, .align = Top}, {cover.frame(72), summary}).padding(Vertical, 8)}), copy,
              Section("Your rating",
                      {HalfStarPicker(rating), ComposeButton(page), AddToListButton(library, {page->workID, title})}),
              Section("Reviews", list)},
             {Button("Done", dismiss, ButtonRole::cancel)})
      .task([this] { page->load(); })
      .refresh([this] { page->load(); });
}

}  // namespace app
