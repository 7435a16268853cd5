#pragma once
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/clubs/outbox.h"
#include "core/model/highlights/highlight.h"
#include "core/model/social/community_forms.h"

namespace app {

// A key of `library.wishes`: whether the post stands.
inline WishKey<bool> clubPostKey(const core::Id& post) { return {"club-post/" + post.text()}; }

// One thread of a club. The service gives it out from the oldest post on, and readers begin at its end. Who has been
// there sees that at once, while all before it is read.
class ClubThreadModel : public std::enable_shared_from_this<ClubThreadModel> {
 public:
  ClubThreadModel(LibraryModel&, core::Id club, core::Id thread, std::string title);

  ClubOutbox& outbox;
  SocialModel& social;
  ClubComposerModel& composer;
  Prop<std::optional<model::ClubThreadRow>> thread{};
  Prop<bool> isOpen{false};   // its end was read, or as much as was possible
  Prop<ShownPosts> ending{};  // stands for the list until that has come as far
  Prop<bool> canPost{false}, canModerate{false};
  Prop<std::optional<core::Id>> bookID{};  // the library's copy of the club's book
  Prop<bool> choosingQuote{false};
  Prop<std::optional<std::vector<model::Highlight>>> bookHighlights{};
  Prop<std::optional<std::string>> confirmBlock{};  // a handle
  Prop<bool> staysAtEnd{true};                      // the scroll, when posts are added
  Prop<std::string> jump{};                         // the id to scroll to
  Prop<int> focusRequest{0};                        // the composer takes the focus when it rises
  static constexpr char end[] = "end";

  std::string title() const;
  bool isGated() const { return *thread && thread->gated; }
  bool canQuote() const { return *bookID && social.library.clients.highlights; }
  // The service's, then the reader's own that it lacks; none that was deleted, or whose author is muted or blocked.
  ShownPosts posts() const;
  std::optional<std::string> authorOf(const core::Id& post) const;
  model::LikeState likes(const ShownPost&) const;

  void watch();  // the page is in sight: it is read, and follows what happens in the thread
  void rest();
  void load();
  void loadMore();  // after a failure
  void reveal();
  void send();
  void reply(const core::Id& post);
  void chooseQuote();
  void quote(const core::Id& highlight);
  void toggleLike(const ShownPost&);
  void deletePost(const ShownPost&);
  void setHidden(const ShownPost&, bool);
  void setLocked(bool);
  void reportThread();
  void mute(const std::string& handle);
  void block(const std::string& handle);

 private:
  using List = Paged<std::shared_ptr<const ShownPost>>;
  void expect();
  void ask(Job&, const model::Cursor&, List::Take);
  void lost(const core::CoreError& refusal);
  ShownPosts read(model::ClubThreadData&, Wishes::Moment asked);
  void goOn();
  void seekEnd(const model::Cursor&, const ShownPosts& before = {});
  void follow(int events);
  void takeEnd(core::Result<model::ClubThreadData>);
  void hear(const model::LiveEvent&);
  void moderate(model::ClubModAction, const core::Id& target);
  void dropReplyTo(const std::string& handle);
  const ShownPosts& said() const { return ending->empty() ? *list.rows : *ending; }  // by the service
  bool hasArrived(const ShownPost& pending) const;

  const std::string first_title_;
  ShownPosts expected_;        // sent before the list was asked for, so it has them or they are gone
  std::set<core::Id> known_;   // own posts that cannot be one that is on its way
  model::Cursor last_cursor_;  // of the page that was read last
  bool reads_again_ = false;   // when all has been read
  int news_ = 0, told_ = 0;    // events of changes that were not seen yet: now, and when the last page was asked for
  Wishes::Moment asking_ = 0;
  core::Feed<model::LiveEvent>::Listening events_;
  core::Feed<core::Id>::Listening answers_;
  Refresh end_;
  Job job_;

 public:
  List list;
};

}  // namespace app
