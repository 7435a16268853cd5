#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/library/drafts.h"
#include "app/ui/social/conversations.h"

namespace interface {
class CommunityClient;
}

namespace app {

inline WishKey<bool> commentKey(const core::Id& comment) { return {"comment/" + comment.text()}; }  // whether it stands
inline WishKey<bool> commentsEnabledKey(const core::Id& review) { return {"comments-enabled/" + review.text()}; }
inline WishKey<std::uint64_t> commentCountKey(const core::Id& review) { return {"comment-count/" + review.text()}; }

enum class Delivery : std::uint8_t { posted, sending, failed };
struct ThreadRow {
  model::Comment comment;  // until it is posted, its id is its idempotency key
  Delivery delivery = Delivery::posted;
};

// The comments beneath one review. It outlasts its sheet, so a text that fails is there when that opens again.
class CommentsModel : public std::enable_shared_from_this<CommentsModel> {
 public:
  CommentsModel(SocialModel&, model::Review said, Wishes::Moment asked);

  SocialModel& social;
  const core::Id reviewID;
  Prop<std::string> draft{};
  Prop<model::CommentCheck> check{};  // of the draft
  Prop<std::optional<model::Comment>> replyingTo{};
  Prop<std::string> reveal{};  // the id of a row to scroll to
  core::Id sought;             // is revealed when the comments have been read
  Prop<bool> isGone{false};    // the review; what the reader wrote here and is not posted stays

  model::Review review() const;  // with the reader's wishes laid over it
  std::vector<ThreadRow> rows() const;
  std::uint64_t withOpenChanges(std::uint64_t count) const;  // posts and deletions that the service does not have yet
  bool isMyReview() const { return social.isMe(said_->review.author.handle); }
  bool canDelete(const model::Comment&) const;
  bool canPost() const;
  bool hasInput() const;             // in the field
  bool holdsText() const;            // there, or not posted in the thread
  std::string unpostedText() const;  // the beginning of the first

  void load();
  void follow();  // others may have written
  void post();
  void tryAgain(const core::Id& failed);
  void discard(const core::Id& failed);
  void discardDraft();
  void discardAll();
  void remove(const model::Comment&);  // can be undone
  void setCommentsEnabled(bool);

 private:
  struct Own : ThreadRow {  // written here, and not among the pages that were read
    std::optional<model::Comment> parent;
    Wishes::Moment postedAt = 0;
  };
  using Words = std::pair<std::string, std::optional<core::Id>>;  // text and parent, as they are sent
  static Words wordsOf(const model::Comment&);
  model::Comment typed() const;  // in the field
  bool isSending(const core::Id&) const;
  void arrived(const Words&);

  using Unposted = std::vector<std::vector<model::Comment>>;  // each with what it answers
  Unposted unposted() const;
  void restore(const Unposted&);
  void send(Own);
  void answered(Own, const core::Result<model::Comment>&);
  void failed(Own, const core::CoreError&);
  void retry(const Own&);
  void counted(int change);
  void refreshed();
  void take(core::Result<model::Review>);

  struct Said {
    model::Review review;
    Wishes::Moment asked = 0;
  };
  interface::CommunityClient& client_;
  Wishes& wishes_;
  Prop<Said> said_;
  Prop<std::vector<Own>> own_{};
  std::map<Words, core::Id> keys_;  // of all that was sent without success: it may have arrived all the same
  Prop<std::set<core::Id>> removed_{};
  Wishes::Moment asking_review_ = 0, asking_ = 0;  // when review and first page were asked for
  DraftKeeper keeper_;
  Refresh review_;

 public:
  Paged<model::Comment> comments;
};

// comments.cpp
View CommentsView(std::shared_ptr<CommentsModel>);  // a sheet

}  // namespace app
