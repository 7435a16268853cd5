/*
 * Draws the followers of a profile, or the people it follows, as a page of the window.
 * followListPage() makes the model, the page keeps it, and FollowListView reads it and has it
 * refreshed. people() decides between rows and withoutPeople(), which explains why there are none.
 * Rows act on SocialModel, not on the list itself.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/profile_views.h"
#include "view/touch.h"

namespace app {
namespace {

View personRow(FollowListModel& page, const model::ProfileSummary& person) {
  // The actions copy `person`, because the reference points into the snapshot made by people(),
  // which may be gone by the time of a click.
  SocialModel& social = page.social;
  const Action open = [&social, person] { social.library.navigation.openProfile(person.handle); };
  const Action unfollow = [&social, person] { social.unfollow(person.handle); };
  const View label = HStack(
      {.gap = 12},
      {View(AvatarView{person.display_name, person.handle, 36}).silent(),
       VStack({.gap = 0, .align = Leading}, {Text(person.display_name).font(Headline).color(QvlColor::ink),
                                             Text("@" + person.handle).font(Caption).color(QvlColor::inkSecondary)})
           .fillWidth(Leading),
       Icon("chevron.right", IconSize::small).color(QvlColor::inkTertiary).silent()});
  const View row =
      Button(label.padding(Vertical, 10), open)
          .buttonLook(PlainButton)
          .hint("Opens their profile")
          .contextMenu(Group({Button(Label("View Profile", "person.crop.circle"), open), If(page.canUnfollow(), [&] {
                                return Button(Label("Unfollow", "person.badge.minus"), unfollow,
                                              ButtonRole::destructive);
                              })}));
  const SwipeAction swiped{"Unfollow", "person.badge.minus", unfollow, ButtonRole::destructive};
  // The swipe and the context menu ask the same canUnfollow(), so the two ways to unfollow are
  // there together or not at all.
  return (page.canUnfollow() ? swipeable(row, {.trailing = {swiped}}) : row).with(qvlRule());
}

// Expects a list with no rows and no further page. The order of the tests matters: once loaded,
// the list counts as empty even if there is an error as well; with neither, it is still on its
// way.
View withoutPeople(FollowListModel& page) {
  const std::string at = "@" + page.handle;
  if (page.list.isLoaded)
    return page.followers
               ? EmptyState("person.2", "No followers yet", at + " has no followers you can see.")
               : EmptyState("person.2", "Not following anyone yet", at + " doesn't follow anyone you can see.");
  const auto& error = page.list.error.get();
  if (!error) return Spinner().label("Loading the list").fill();
  // This answer gets no "Try Again", unlike the other errors.
  if (error->category == core::ErrorCategory::not_found)
    return EmptyState("lock", "This list is private", "Only " + at + "'s approved followers can see it.");
  return EmptyState("exclamationmark.icloud", "Couldn't load the list", readable(*error),
                    Button("Try Again", [&page] { page.list.refresh(); }));
}

View people(const std::shared_ptr<FollowListModel>& page) {
  // One snapshot serves the size, the keys and the rows, so an index stays valid for as long as
  // the LazyList holds these functions, whatever the model loads meanwhile.
  const auto shown = std::make_shared<std::vector<model::ProfileSummary>>(page->people());
  // No rows yet but another page to come still leads to the list, or "Load More" could not be
  // reached.
  if (shown->empty() && !page->list.hasMore) return withoutPeople(*page);
  const View rows = LazyList(0, {shown->size(), [shown](std::size_t i) { return (*shown)[i].handle; },
                                 [shown, page](std::size_t i) { return personRow(*page, (*shown)[i]); }});
  const View more = If(page->list.hasMore.get(), [&] {
    return Button("Load More", [page] { page->loadMore(); }).disabled(page->list.isLoadingMore);
  });
  return Scroll(VStack({.gap = 16}, {rows, more}).padding(20).limit({.max_w = QvlTokens::readingWidth}).fillWidth());
}

struct FollowListView {
  std::shared_ptr<FollowListModel> page;
  View body() const {
    // Both values form the key of the task, so a change of either refreshes the list.
    const std::pair readAgainAt(page->social.relations.get(), page->social.library.sync.returns.get());
    return ZStack({people(page)}).fill().background(QvlColor::paper).task(readAgainAt, [this] {
      page->list.refresh();
    });
  }
};

class FollowListPage final : public Page {
 public:
  explicit FollowListPage(std::shared_ptr<FollowListModel> model) : model_(std::move(model)) {}
  // Both lists of one person can be open as separate pages: "followers/ann" and "following/ann"
  // are different keys.
  std::string key() const override { return (model_->followers ? "followers/" : "following/") + model_->handle; }
  std::string title() const override {
    return "@" + model_->handle + " · " + (model_->followers ? "Followers" : "Following");
  }
  View view() override { return FollowListView{model_}; }
  void refresh() override { model_->list.refresh(); }

 private:
  const std::shared_ptr<FollowListModel> model_;
};

}  // namespace

std::shared_ptr<Page> followListPage(LibraryModel& library, const std::string& handle, bool followers) {
  return std::make_shared<FollowListPage>(
      std::make_shared<FollowListModel>(library.get<SocialModel>(), handle, followers));
}

}  // namespace app
