#pragma once
#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/ui/social/model.h"
#include "core/model/social/reviews.h"
#include "core/model/timeline/discover_page.h"
#include "core/model/timeline/layout.h"
#include "core/model/timeline/list.h"

namespace app {

class DiscoverModel;
class PeopleModel;

inline constexpr char timelineKind[] = "timeline";  // of its SidebarItem
bool hasTimeline(const interface::Clients&);

// What the people whom the reader follows have posted. It begins with the stored first page, and hears of new posts
// wherever the reader is. Only where hasTimeline: library.get<TimelineModel>().
class TimelineModel final : public AccountModel {
 public:
  explicit TimelineModel(LibraryModel&);
  ~TimelineModel() override;
  static constexpr std::chrono::milliseconds autoMergeDelay{600}, highlightTime{1600};
  using Ids = std::set<core::Id>;

  LibraryModel& library;
  SocialModel& social;
  PeopleModel& people;
  DiscoverModel& discover;

  // --- Loading (model.cpp)
  enum class Phase : std::uint8_t { loading, loaded, needsProfile, failed };
  Phase phase() const;
  Prop<std::optional<core::CoreError>> refreshFailed{};  // why there are no rows, or why those shown may be old
  Prop<std::optional<core::CoreError>> moreError{};
  Prop<bool> isRefreshing{false}, hasMore{false};
  Prop<int> pages{0};  // rises with each one taken, also when it has brought no row

  void start() { loadAll(stale); }                   // at a sign-in
  void load() { takeFollowed(), loadAll(refresh); }  // the first page, and all that is suggested with it
  void loadMore();
  void reload() override;
  // The screen has come into sight, or is left. What a follow brings waits until then, until the reader asks for it, or
  // until a search for readers has ended, so that nothing moves while the reader picks the next.
  void setInSight(bool);
  void takeFollowed();
  void relayout();                    // for another day, too, and when `deletedQuotes` changes
  std::size_t deletedQuotes() const;  // which may come back

  // --- New posts
  Prop<bool> isAtTop{true};  // written by the screen
  Prop<std::size_t> pendingCount{0};
  Prop<std::vector<std::string>> pendingActors{};  // handles
  Prop<Ids> justArrived{};
  Prop<std::string> scrollTo{};  // a slot's id or `top`, until the screen has gone there
  static constexpr char top[] = "top";

  bool showsPill() const;
  void showPending();
  std::optional<std::string> connectionNote() const;

  // --- What is shown
  using Slots = std::vector<model::TimelineSlot>;
  Prop<std::shared_ptr<const Slots>> slots{std::make_shared<const Slots>()};
  Prop<model::TimelineFilter> filter{model::TimelineFilter::all};
  Prop<bool> isEmpty{true};  // whatever the filter is
  Prop<model::DiscoverPlacement> discoverPlacement{model::DiscoverPlacement::full};
  Prop<bool> whoToFollowDismissed{false};
  Prop<core::Id> whoToFollowID{};  // the row at which readers are suggested
  Prop<core::Id> focusedID{};      // of an entry; empty: none

  const model::TimelineRow* row(const core::Id& item) const;  // null: it has gone. Its counts are `counts`
  model::Engagement counts(const core::Id& item) const;       // with what the reader did since, here or elsewhere
  std::vector<model::TimelineRow> friends(const core::Id& work) const;
  std::optional<std::string> displayName(const std::string& handle) const;
  const model::TimelineEntry* focusedEntry() const;
  void moveFocus(int step);

  // --- What the reader does with a card (actions.cpp)
  Prop<Ids> expanded{}, revealed{}, loadingReview{};  // all by item
  Prop<std::map<core::Id, model::Review>> fullReviews{};
  Prop<std::map<core::Id, std::string>> quoteComments{};  // by quote: what its reader says of it, perhaps nothing

  void openProfile(const std::string& handle) { library.navigation.openProfile(handle); }
  void openWork(const core::Id& work, const std::string& title) { library.navigation.openWork(work, title); }
  void toggleLike(const core::Id& item);
  void toggleLike(const model::TimelineEntry&);
  void openComments(const core::Id& item);
  void expand(const core::Id& item, bool revealSpoilers = false);
  void toggleSpoilers(const core::Id& item);
  void loadQuoteComment(const core::Id& quote);  // the feed has only the passage

  bool canWantToRead(const core::Id& work) const;
  bool isWanted(const core::Id& work) const;
  void wantToRead(const core::Id& work);
  bool isSaved(const model::TimelineEntry&) const;  // also while it is being saved
  void saveQuote(const model::TimelineEntry&);
  std::string shareURL(const model::FeedItem&) const;

  void hide(const model::TimelineEntry&);
  void deleteQuote(const core::Id& item);  // can be undone
  void mute(const std::string& handle) { social.setMuted(handle, true); }
  void block(const std::string& handle) { social.setBlocked(handle, true); }
  void report(const model::TimelineRow&);
  void report(const model::TimelineEntry&);  // its note, else the row that it is about
  void dismiss(const model::FeedSuggestionCard&);

 private:
  // For which the first page is asked. Only the first three are the reader's doing, and may move a list that is being
  // read. Stale rows are replaced when it is at its top; `likes` are told anew.
  enum Reason : unsigned { refresh = 1, pill = 2, follow = 4, announced = 8, stale = 16, likes = 32 };
  void askFirst(Reason);
  void loadAll(Reason);
  core::Call<model::FeedPage> firstPage();
  bool goesOn(const model::FeedPage&);
  void takeFirst(model::TimelinePage);
  void failFirst(const core::CoreError&);
  void tookPage();
  void forgetOlderPages();
  void forgetReview(const core::Id& item);  // a whole one: its author may have edited it
  void forgetReviews();
  void arrived(Ids);
  void hear(const model::LiveEvent&);
  void hear(SocialModel::Change, const std::string& handle);
  void recount(const model::TimelineUpdated&);
  void catchUp();
  void syncPending();
  static WishKey<bool> likeKeyOf(const model::FeedItem&);
  bool isDeletedQuote(const model::TimelineRow&) const;
  using TakeReview = std::function<void(const model::Review&)>;
  void withFullReview(const core::Id& item, const TakeReview&);

  interface::TimelineClient& client_;
  model::TimelineState state_;
  Prop<int> rows_changed_{0}, counts_changed_{0};  // read by those who read `state_`
  Prop<Phase> phase_{Phase::loading};
  std::vector<model::FeedSuggestionCard> suggestions_;
  std::set<std::string> dismissed_;
  std::set<std::string> cursors_;                     // that were followed
  std::map<core::Id, Wishes::Moment> comments_told_;  // by a live event, while a like was on its way
  Ids likes_told_;                                    // by live events

  std::map<core::Id, std::vector<TakeReview>> awaiting_;  // by item in `loadingReview`
  core::Id commenting_;                                   // the item whose comments open once its review has come

  unsigned wanted_ = 0, asking_ = 0;  // reasons
  Wishes::Moment asked_ = 0;
  model::TimelinePage head_;  // the first page, while it is read
  int head_pages_ = 0;
  int lists_ = 0;  // an older page that was asked for an earlier one would leave a gap
  model::TimelineState::Mark mark_ = 0;
  bool is_stale_ = false, is_loading_more_ = false, was_live_ = false;
  bool is_in_sight_ = false;
  Prop<std::set<std::string>> followed_{};  // whose posts wait
  std::set<std::string> hidden_;            // who was muted or blocked since the sign-in
  SocialModel::ProfileState profile_;       // as it was last heard
  Prop<bool> merge_failed_{false};
  Prop<model::LiveState> connection_{model::LiveState::live};

  Timer merging_, highlighting_;
  core::Feed<model::LiveEvent>::Listening events_;
  core::Feed<model::LiveState>::Listening states_;
  Refresh first_, suggesting_;
  Job more_, job_;
};

}  // namespace app
