#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/social/model.h"
#include "core/model/social/pages.h"

namespace app {

// Whether who was muted, or seemed to be blocked, still is: another computer may have ended it.
void askAgain(SocialModel&, Job&, const std::string& handle);

// A reader's page. It begins with what was stored of it.
class ProfilePageModel {
 public:
  ProfilePageModel(SocialModel&, std::string handle);

  SocialModel& social;
  Prop<std::string> handle;                          // changes when the reader gives their own profile another
  Prop<std::optional<model::ProfilePageData>> page;  // as it came; stays when a later load fails, unless it is refused
  Prop<std::optional<core::CoreError>> loadError{};  // of the last load
  Prop<std::vector<model::CustomShelf>> shelves{};   // the first page of them
  Prop<bool> moreShelves{false}, shelvesFailed{false};

  std::optional<model::Profile> profile() const;  // with the reader's wishes laid over it
  bool isBlocked() const { return social.isBlocked(handle); }
  bool isWorking() const { return social.followsUnderWay->contains(handle); }
  bool isLoading() const { return page_.isLoading || shelves_.isLoading; }
  bool isEmpty() const;

  void load();
  void followOwnProfile();  // it has been edited
  void toggleFollow();

 private:
  void take(core::Result<model::ProfilePageData>);
  void take(core::Result<model::Page<model::CustomShelf>>);

  Wishes::Moment asking_ = 0;
  Prop<Wishes::Moment> asked_{0};  // `page`
  Refresh page_, shelves_;
  Job job_;
};

// Those who follow a reader, or whom the reader follows. It begins with what was stored of it.
class FollowListModel {
 public:
  FollowListModel(SocialModel&, std::string handle, bool followers);

  SocialModel& social;
  const std::string handle;
  const bool followers;

  std::vector<model::ProfileSummary> people() const;  // without those whom the reader has left or blocked
  bool canUnfollow() const { return !followers && social.isMe(handle); }
  void loadMore();

 private:
  void failed(const core::CoreError&);

  Wishes::Moment asking_ = 0;
  Prop<Wishes::Moment> asked_{0};  // the first page

 public:
  Paged<model::ProfileSummary> list;
};

// A shelf that another reader has made.
class PublicShelfModel {
 public:
  PublicShelfModel(SocialModel&, std::string handle, model::CustomShelf);

  SocialModel& social;
  const std::string handle;
  Prop<model::CustomShelf> shelf;
  Prop<std::vector<model::CustomShelfWork>> works{};
  Prop<model::Cursor> nextCursor{};
  Prop<bool> isLoading{true};
  Prop<std::optional<core::CoreError>> loadError{};

  bool isMine() const { return social.isMe(handle) || social.isMe(shelf->owner.handle); }
  void load();
  void loadMore();

 private:
  void ask(model::Cursor);

  Job job_;
};

}  // namespace app
