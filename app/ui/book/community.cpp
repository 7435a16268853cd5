/*
 * Builds what a page shows of a work's readers: the rating line, the menu entries and the section
 * with histogram, friends and reviews. They read one `WorkPageModel`, which `pageOf` gets from
 * `Reviews`. The task of the section loads that model, so the rating line depends on the section
 * standing on the same page. `reloadCommunity` asks for fresh data from outside.
 */
#include "app/ui/book/community.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/rate_read.h"
#include "app/ui/timeline/views.h"

namespace app {
namespace {

using SocialPage = std::shared_ptr<WorkPageModel>;

// Null without a work or a social client, so a caller has to test the result before using it.
SocialPage pageOf(LibraryModel& library, const MaybeWork& work) {
  return work && library.clients.social ? library.get<Reviews>().page(*work) : nullptr;
}

struct ReviewList {
  SocialPage page;
  // Compares the pointer: two lists are equal when they show the same page model, whatever has
  // changed inside it.
  bool operator==(const ReviewList&) const = default;

  View body() const {
    // Count, ids and rows come from this one snapshot, which the closures below keep alive, so an
    // index stays valid even if the model's reviews change.
    const auto reviews = std::make_shared<const std::vector<model::Review>>(page->reviews());
    // An empty list with more to fetch is not called empty; it gets the button instead.
    if (reviews->empty() && !page->hasMore())
      return Text("No reviews yet. Be the first.").serif(Body).italic().color(QvlColor::inkSecondary);
    // A row is known by its review's id and not by its index, so it keeps its identity when others
    // come in before it.
    const Items rows{reviews->size(), [reviews](std::size_t i) { return (*reviews)[i].id.text(); },
                     [page = page, reviews](std::size_t i) {
                       return ReviewRow(page, (*reviews)[i]).padding(Bottom, 16).with(qvlRule());
                     }};
    return VStack({.gap = 24, .align = Leading}, {LazyList(24, rows), If(page->hasMore(), [&] {
                                                    return Button("More reviews", [this] { page->loadMore(); })
                                                        .buttonLook(PlainButton)
                                                        .color(QvlColor::accent)
                                                        .disabled(page->isLoadingMore());
                                                  })});
  }
};

struct Community {
  SocialPage page;
  std::string told;
  bool operator==(const Community&) const = default;

  View content() const {
    const View friends = FriendsOnWork(page->social.library, page->workID);
    // A summary at hand goes first: a later failure to load does not replace it.
    if (*page->summary)
      return Group({RatingHistogram(**page->summary), friends, View(ReviewList{page}).id(WorkPageModel::top)});
    const std::string why = *page->failed ? readable(**page->failed) : "";
    // A failure that the page itself reports, passed as `told`, is not shown a second time.
    const View failure =
        If(!why.empty() && why != told, [&] { return LoadFailure(why, [page = page] { page->load(); }); });
    return Group({page->isLoading() ? Spinner() : failure, friends});
  }
  View body() const {
    // The task is keyed by the relations, the sync returns and the reader's own handle, since what
    // the section shows can differ with each of them.
    return VStack({.gap = 24, .align = Leading},
                  {PageSectionTitle("Ratings & reviews"), content(), ComposeButton(page).with(qvlPill()).fixed()})
        .task(std::tuple(*page->social.relations, *page->social.library.sync.returns, page->social.myHandle()),
              [this] { page->load(); });
  }
};

}  // namespace

View CommunitySection(LibraryModel& library, const MaybeWork& work, const std::string& told) {
  const SocialPage page = pageOf(library, work);
  return If(page, [&] { return VStack({View(Community{page, told}).id(work->text())}); });
}

View CommunityMenuItems(LibraryModel& library, const MaybeWork& work, const std::string& title) {
  const SocialPage page = pageOf(library, work);
  if (!page) return {};
  return Group({ComposeButton(page), AddToListButton(library, {*work, title})});
}

View CommunityRating(LibraryModel& library, const MaybeWork& work, const std::string& facts) {
  const SocialPage page = pageOf(library, work);
  // Without a mean there is no star at all, just the facts. With a count of 12 and the facts
  // "1887" the last text is "(12)  ·  1887"; with no facts it is "(12)", without the separator.
  if (!page || !*page->summary || !page->summary->mean_half_stars) return Text(facts);
  return HStack({.gap = 4},
                {Icon("star.fill", IconSize::small).color(QvlColor::accent).silent(),
                 Text(meanText(page->summary->mean_half_stars)).weight(Weight::semibold).color(QvlColor::ink).fixed(),
                 Text("(" + std::to_string(page->summary->count) + ")" + (facts.empty() ? "" : "  ·  ") + facts)});
}

Binding<std::string> scrollToReview(LibraryModel& library, const MaybeWork& work, const Binding<std::string>& page) {
  const SocialPage social = pageOf(library, work);
  if (!social) return page;
  // The jump counts once the summary is there, since before that the reviews are not drawn and
  // there is nothing to scroll to. Writing sets both values, so an old jump cannot override a
  // newer position.
  return {[=] { return *social->summary && !social->jump->empty() ? *social->jump : page.get(); },
          [=](const std::string& to) { social->jump = to, page.set(to); }};
}

void reloadCommunity(LibraryModel& library, const MaybeWork& work) {
  if (!work || !library.clients.social) return;
  library.get<Reviews>().reloadPage(*work);
  // The reader's own rating is held apart from the page model and needs its own reload.
  if (library.clients.rate_read) library.get<RateRead>().of(*work).load();
}

}  // namespace app
