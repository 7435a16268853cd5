#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/clubs/model.h"
#include "core/model/clubs/forms.h"
#include "core/model/clubs/views.h"

namespace app {

class ClubOutbox;

struct ShownPost : model::ClubPostView {
  Wishes::Moment asked = 0;
  std::uint64_t queuedMs = 0;  // when it was written; 0: a moment ago
  std::string key() const { return pending() ? pending_id : id.text(); }
  bool operator==(const ShownPost&) const = default;
};
using ShownPosts = std::vector<std::shared_ptr<const ShownPost>>;

// What the reader writes in one thread. It outlives the thread's page, so that no answer finds it gone; the draft on
// disk is read once, and follows it from then on.
class ClubComposerModel {
 public:
  static constexpr std::chrono::milliseconds pause{300};  // from the last change to the draft
  ClubComposerModel(ClubOutbox&, core::Id club, core::Id thread);

  const core::Id clubID, threadID;
  Prop<bool> isReady{false};  // the draft has been read
  Prop<std::string> body{};
  Prop<std::optional<core::Id>> replyingTo{};
  Prop<std::optional<model::ClubQuoteDraft>> quote{};
  Prop<model::ClubPostCheck> check{};
  Prop<std::shared_ptr<const ShownPost>> sending{};  // until it is answered

  model::ClubPostInput input() const { return {*body, *replyingTo, *quote}; }
  bool hasInput() const;
  bool canSend() const { return isReady && check->issues.empty() && !*sending; }
  std::vector<core::FieldIssue> visibleIssues() const;
  std::string counter() const;

  void open();   // with its thread
  void store();  // now, if the draft is behind
  void quoteHighlight(const core::Id&);
  void send();

 private:
  friend class ClubOutbox;
  void recheck();
  void show(model::ClubPostInput);  // without a new draft
  void putBack(model::ClubPostInput);
  void post(const model::ClubPostInput&, const model::ProfileSummary& me);

  ClubOutbox& outbox_;
  std::uint32_t quote_cap_ = 0;
  bool is_stored_ = true, is_showing_ = false;
  Timer typing_;
  Job job_;
};

// The reader's posts on their way to clubs. A text is in one place at a time: a composer with its draft, the queue, or
// the service. Only where there is a client for clubs: library.get<ClubOutbox>().
class ClubOutbox final : public AccountModel {
 public:
  static constexpr std::chrono::seconds retryPause{60};  // for a service that answers, but can't take posts now
  explicit ClubOutbox(LibraryModel&);
  ~ClubOutbox() override;

  ClubsModel& clubs;
  Prop<ShownPosts> queued{};  // of all threads: waiting or refused
  Prop<ShownPosts> sent{};    // until their thread has been read with them
  Prop<bool> isFlushing{false};

  ClubComposerModel& composer(const core::Id& club, const core::Id& thread);
  bool holdsText(const core::Id& place) const;    // a club or a thread: in a composer
  bool hasWaiting(const core::Id& thread) const;  // a post that the service may have, though its answer was lost
  void start();                                   // at each sign-in
  void flush();
  void reload() override;
  void retry(const std::string& pendingID);
  void discard(const std::string& pendingID);
  // Hears the thread in which the service has taken or refused a post.
  core::Feed<core::Id>::Listening onAnswer(std::function<void(core::Id)> hear) { return answers_.listen(hear); }

  void keep() override {
    for (auto& [thread, composer] : composers_) composer.store();
  }

 private:
  friend class ClubComposerModel;
  bool isOurs() const;  // what the core writes now lands in this reader's folder
  void storeDraft(ClubComposerModel&, model::ClubPostInput, Action then = {});
  void tellOfDamage();
  void take(const core::Result<std::vector<model::QueuedPost>>&);
  void flushed(const model::ClubFlushReport&, Wishes::Moment asked);
  void accepted(const ShownPost&);
  void refused(const core::Id& club, const ShownPost&, const model::ClubPostInput&);
  void remove(const std::string& pendingID);

  std::map<core::Id, ClubComposerModel> composers_;  // by thread
  bool wants_flush_ = false, is_unreadable_ = false;
  Prop<int> storing_{0};
  core::Feed<core::Id> answers_;
  Action unlisten_;
  core::Feed<model::LiveState>::Listening states_;
  core::Feed<model::LiveEvent>::Listening events_;
  Timer again_;
  Refresh queue_;
};

}  // namespace app
