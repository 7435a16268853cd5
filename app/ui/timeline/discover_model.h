#pragma once
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/ui/social/model.h"
#include "core/model/timeline/discover_page.h"

namespace app {

class PeopleModel;

// Books, readers and lists to start with. The timeline has it loaded.
class DiscoverModel final : public AccountModel {
 public:
  explicit DiscoverModel(LibraryModel&);

  SocialModel& social;
  Prop<std::vector<model::DiscoverSection>> sections{};  // stay when a later load fails
  Wishes::Moment asked = 0;                              // for them

  void load();
  bool isFirstLoad() const { return !loaded_ && sections_.isLoading; }

  std::optional<std::string> intro(model::DiscoverPlacement) const;
  void countFollows();
  void followed(const std::string& handle);
  void dropFollowed(const PeopleModel&);  // as PeopleModel::dropFollowed

  bool isInLibrary(const core::Id& work) const;
  bool canWantToRead(const core::Id& work) const;  // or does: the library neither has it nor knows more of it
  bool isWanted(const core::Id& work) const;
  void wantToRead(const core::Id& work);
  bool isPicking = false;  // The posts of this wait, so that the other books stay where they are.

 private:
  Wishes::Moment asking_ = 0;
  Prop<bool> loaded_{false}, follows_{false};  // as the reader's profile tells
  Prop<std::set<std::string>> followed_{};     // since the sign-in; the profile counts no request
  Refresh sections_, profile_;
};

}  // namespace app
