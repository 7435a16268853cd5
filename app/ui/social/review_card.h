#pragma once
#include <cstdint>
#include <set>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/model/social/reviews.h"

namespace app {

using Spans = std::set<std::uint32_t>;    // the spoilers of one text, counted from 0
Spans allSpans(const std::string& text);  // and the first though it has none, so that it is never empty
Run hiddenSpoiler(Action reveal = {});    // what stands for one

// A text in the markup of reviews, comments and posts; one that breaks its rules is shown as it is. Until a spoiler is
// clicked a placeholder stands for it, so nobody can see, hear or copy it, nor guess from its length.
struct ReviewBodyView {
  std::string text;
  Binding<Spans> revealed{};  // without one the view remembers them itself
  Font font = sansFont(Body);
  State<Spans> own{};
  State<std::string> link{};  // that the reader is asked about
  View body() const;
};

struct ReviewCard {
  model::Review review;
  Action openAuthor{};
  View menu{};                // the items behind "More"
  Binding<Spans> revealed{};  // as above
  View actions{};             // likes and comments
  State<Spans> own{};
  View body() const;
};

}  // namespace app
