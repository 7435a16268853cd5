#pragma once
// The parts of a thread's page. Each is in the file of its name.

#include "app/ui/clubs/thread_model.h"
#include "app/ui/social/review_card.h"

namespace app {

// thread_page.cpp
struct ClubThreadView {
  std::shared_ptr<ClubThreadModel> page;
  View toasts{};  // at the top, clear of the composer and the newest post
  View body() const;
};

// post_card.cpp
struct ClubPostCard {
  std::shared_ptr<ClubThreadModel> page;
  ShownPost post;
  bool isReply = false;    // to the post right above
  std::string answered{};  // else whom it answers, if anyone
  State<Spans> revealed{};
  View body() const;
  bool operator==(const ClubPostCard&) const = default;
};

// composer.cpp
struct ClubComposer {
  std::shared_ptr<ClubThreadModel> page;
  State<TextRange> selection{};
  View body() const;
  bool operator==(const ClubComposer&) const = default;
};
struct ClubQuotePicker {  // a sheet
  std::shared_ptr<ClubThreadModel> page;
  View body() const;
};

}  // namespace app
