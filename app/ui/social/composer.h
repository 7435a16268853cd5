#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "app/ui/library/drafts.h"
#include "app/ui/social/work_model.h"
#include "core/model/social/forms.h"

namespace app {

// The reader's review of a work while it is written. Whatever fails, the text stays.
class ReviewComposerModel : public std::enable_shared_from_this<ReviewComposerModel> {
 public:
  explicit ReviewComposerModel(std::shared_ptr<WorkPageModel>);

  const std::shared_ptr<WorkPageModel> page;
  Prop<std::string> body{};
  Prop<bool> spoiler{false};                        // all of it
  Prop<std::optional<model::Audience>> audience{};  // none: the reader's default
  Prop<HalfStars> halfStars{};
  Prop<model::ReviewCheck> check{};  // of the body
  Prop<bool> isPosting{false};
  Prop<std::optional<core::CoreError>> error{};           // of the last post
  std::function<void(std::uint8_t halfStars)> onRated{};  // once it is posted with stars

  std::optional<model::Review> editing() const;  // none: it is a new one
  // The review as it stands, where saving replaces another text than the reader began with.
  std::optional<model::Review> replaces() const;
  bool hasChanges() const;  // that closing would lose
  bool canPost() const { return check->issues.empty() && !isPosting; }
  void markSpoiler(TextRange);
  void follow(const model::Review& now);  // after a change somewhere else, in what the reader has left alone
  void post();

 private:
  // The review as the reader saw it, and what they made of it; nothing while they are the same.
  std::vector<model::CreateReview> written() const;
  void restore(const std::vector<model::CreateReview>&);
  void posted(const core::Result<model::Review>&, HalfStars sent, bool ratesToo);

  std::optional<model::Review> opened_;  // what the reader began with
  const core::Id attempt_ = core::Id::random();
  const HalfStars first_rating_;
  Prop<bool> is_overtaken_{false};  // by a change somewhere else: the page tells what is being replaced
  DraftKeeper keeper_;
};

// A sheet.
struct ReviewComposerView {
  std::shared_ptr<ReviewComposerModel> composer;
  State<TextRange> selection{};
  State<bool> asking{false};  // before "Cancel", which stands beside "Post", throws a long text away
  View body() const;
};

// Shows the composer and the quote's sheet above a window's content.
View CommunitySheets(LibraryModel&, const View& content);

}  // namespace app
