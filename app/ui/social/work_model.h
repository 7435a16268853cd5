#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/social/model.h"
#include "app/ui/social/review_card.h"
#include "app/ui/social/stars.h"
#include "core/model/social/pages.h"

namespace app {

class ReviewComposerModel;
class ShareQuoteModel;

// What readers say of a work. It begins with what was stored, and shows the reader's wishes before the service has
// them. All views of one work share it: Reviews::page.
class WorkPageModel : public std::enable_shared_from_this<WorkPageModel> {
 public:
  WorkPageModel(SocialModel&, core::Id work);

  SocialModel& social;
  const core::Id workID;
  Prop<std::optional<model::RatingSummary>> summary{};  // none: there is no page yet
  Prop<std::optional<core::CoreError>> failed{};        // why there is none
  Prop<std::string> jump{};                             // the id to scroll to
  static constexpr char top[] = "reviews";

  bool isLoading() const { return !*summary && reviews_.isRefreshing; }
  bool hasMore() const { return reviews_.hasMore; }
  bool isLoadingMore() const { return reviews_.isLoadingMore; }
  std::vector<model::Review> reviews()
      const;  // without those that were deleted, or whose authors were muted or blocked
  std::optional<model::Review> myReview() const;
  HalfStars myRating() const;
  std::optional<model::Audience> myRatingsAudience() const { return own_->audience; }
  Wishes::Moment asked() const { return own_->asked; }  // for the reviews
  Binding<Spans> revealed(const model::Review&);

  void load();
  void loadMore() { reviews_.more(); }
  void loadUpToMine();  // and goes on through the pages until the reader's own review is among them
  void rate(HalfStars, std::optional<model::Audience> = {});
  void removeRating();  // can be undone, as the next
  void remove(const model::Review& mine);
  void compose(HalfStars chosen = {});    // with the stars that the reader has just picked
  void saved(const model::Review& mine);  // stands in the list before that is read again

 private:
  void ask(Job&, const model::Cursor&, Paged<model::Review>::Take);
  void refreshed();
  std::vector<model::Review> all() const;
  void seekMine();
  WishRequest rating(std::string what, HalfStars, std::optional<model::Audience>) const;
  bool isShown(const model::Review&) const;

  struct Own {
    HalfStars rating;
    std::optional<model::Audience> audience;  // of the rating
    Wishes::Moment asked = 0;
    bool operator==(const Own&) const = default;
  };
  Prop<Own> own_{};
  Own fresh_own_;  // these two wait for the last page of a refresh
  model::RatingSummary fresh_summary_;
  Prop<std::optional<model::Review>> opened_{};                         // as Reviews::open
  std::map<std::pair<core::Id, std::uint32_t>, Prop<Spans>> revealed_;  // by review and version
  bool seeks_mine_ = false;
  std::weak_ptr<ReviewComposerModel> composer_;  // the last that was opened
  Paged<model::Review> reviews_;
  Job job_;
};

// The pages of works that are shown, and the review or quote that is being written, which outlasts them.
class Reviews final : public AccountModel {
 public:
  explicit Reviews(LibraryModel&);

  FormPlace<ReviewComposerModel> composer;
  FormPlace<ShareQuoteModel> quote;

  std::shared_ptr<WorkPageModel> page(const core::Id& work);
  // Leads to it on the page of its work, where it stands above the others until another is opened: there may be many.
  void open(const core::Id& review, const model::WorkRef&);
  bool leadsThere() { return std::exchange(leads_there_, false); }  // whoever loads that page
  core::Id openedOf(const core::Id& work) const { return work == opened_.first ? opened_.second : core::Id(); }
  void reloadPage(const core::Id& work);  // if it is shown

 private:
  SocialModel& social_;
  std::map<core::Id, std::weak_ptr<WorkPageModel>> pages_;
  std::pair<core::Id, core::Id> opened_;  // work and review
  bool leads_there_ = false;
};

// A review of the page with all that can be done with it.
View ReviewRow(const std::shared_ptr<WorkPageModel>&, model::Review);
View ComposeButton(const std::shared_ptr<WorkPageModel>&);  // "Write a Review", also as an item of a menu

}  // namespace app
