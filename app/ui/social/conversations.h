#pragma once
#include <cstdint>
#include <map>
#include <memory>

#include "app/ui/social/model.h"
#include "core/model/social/community_forms.h"

namespace app {

class CommentsModel;

// Keys of `library.wishes`.
inline WishKey<bool> likeKey(const core::Id& reviewOrQuote) { return {"like/" + reviewOrQuote.text()}; }

// The likes and comments of reviews. What the reader does there arrives though sheet and page close. Only where there
// is a community client: library.get<Conversations>().
//
// Whoever shows a review keeps it as the service gave it and reads it through this, in a body or anywhere: so each
// change made in its sheet, or on another page, shows at once. `asked` is `library.wishes.now()` of when the service
// was asked, or of when a live event came; 0 for what was stored.
class Conversations final : public AccountModel {
 public:
  explicit Conversations(LibraryModel&);

  model::Review shown(model::Review said, Wishes::Moment asked) const;
  model::LikeState likes(const core::Id& reviewOrQuote, model::LikeState said, Wishes::Moment asked) const;
  std::uint64_t commentCount(const core::Id& review, std::uint64_t said, Wishes::Moment asked) const;

  void setLiked(const core::Id& review, bool);
  void setQuoteLiked(const core::Id& quote, bool);

  // Its comments, in a sheet of the window; at this one, if it is among the first.
  void open(const model::Review& said, Wishes::Moment asked, const core::Id& comment = {});
  Prop<std::shared_ptr<CommentsModel>> sheet{};

 private:
  void hear(const model::LiveEvent&);

  SocialModel& social_;
  std::map<core::Id, std::shared_ptr<CommentsModel>> threads_;  // by review; all that were opened
  Prop<int> opened_{0};
  core::Feed<model::LiveEvent>::Listening listening_;
};

// comments.cpp: a heart or a bubble with its count. Font and colour come from around them.
View LikeButton(model::LikeState, Action toggle);
View CommentsButton(std::uint64_t count, bool enabled, Action open);
// Both, below a review. Nothing without a community client.
View ReviewActionsBar(LibraryModel&, const model::Review& said, Wishes::Moment asked);

}  // namespace app
