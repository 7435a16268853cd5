#pragma once
#include <memory>
#include <optional>
#include <string>

#include "app/ui/library/drafts.h"
#include "app/ui/social/model.h"
#include "core/model/highlights/highlight.h"
#include "core/model/social/pages.h"

namespace app {

// A highlight on its way to other readers. Needs the clients for highlights and for social features.
class ShareQuoteModel : public std::enable_shared_from_this<ShareQuoteModel> {
 public:
  ShareQuoteModel(LibraryModel&, core::Id highlight);

  Prop<std::string> comment{};
  Prop<std::optional<model::Audience>> audience{};  // none: the reader's default
  Prop<bool> spoiler{false};
  Prop<core::Result<model::QuotePreview>> preview{};  // follows the comment
  Prop<bool> isPosting{false}, isShared{false};

  bool canShare() const { return *preview && (*preview)->issues.empty() && !isPosting && !isShared; }
  bool hasChanges() const { return !comment->empty() && !isShared && !isPosting; }  // that closing would lose
  void share();

 private:
  void look();

  SocialModel& social_;
  const core::Id highlight_, attempt_ = core::Id::random();
  std::uint32_t max_chars_ = 0;  // until the service has told
  DraftKeeper keeper_;
  Job job_;
};

// A sheet. It closes when the quote is shared.
struct ShareQuoteSheet {
  std::shared_ptr<ShareQuoteModel> quote;
  View body() const;
};

// The button or menu item that opens it; nothing without social features.
View ShareToFeed(LibraryModel&, const model::Highlight&, View label = Label("Share to Feed…", "quote.bubble"));

}  // namespace app
