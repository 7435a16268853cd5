/*
 * Declares the data of a list of posts, the model that keeps it, and the screen that shares this
 * model; what is liked, expanded or wanted stands beside the posts, not in them.
 */
#pragma once
#include "app/ui/design/toasts.h"

namespace gallery {

using namespace app;

struct Post {
  enum Kind : std::uint8_t { finished, review, progress, quote, rated, group } kind = finished;
  std::string id, reader, verb, ago, title, author{}, text{};
  int halfStars = 0, percent = 0, likes = 0, comments = 0;
  // Compares all fields, not just `id`: the same post with 3 likes and with 4 is unequal.
  bool operator==(const Post&) const = default;
};

struct TimelineModel {
  Prop<std::vector<Post>> posts;
  Prop<std::set<std::string>> liked{}, expanded{}, wanted{};
  Prop<std::string> focused{}, scrollTo{};
  TimelineModel();
  void toggle(Prop<std::set<std::string>>&, const std::string& id);
  void move(int step);
};

// What others read: tilted covers, clipped cards, menus and long texts.
struct TimelineScreen {
  // Copies of the screen share one model, which lives as long as the last of its owners.
  std::shared_ptr<TimelineModel> model;
  View body() const;
};

}  // namespace gallery
