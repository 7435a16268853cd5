#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/social/content.h"
#include "core/model/social/reviews.h"

// The rules of likes, comments and lists.
namespace model {

struct LikeState {
  bool liked = false;
  std::uint64_t count = 0;
  bool operator==(const LikeState&) const = default;
};
LikeState like_toggled(LikeState state);

struct CommentCheck {
  std::vector<core::FieldIssue> issues;  // of "body"
  std::vector<std::string> mentions;
  std::size_t chars = 0, max_chars = longest_comment;
};
CommentCheck check_comment(std::string_view body);

// Its writer may, and the review's.
bool can_delete_comment(std::string_view author, std::string_view review_author, const std::optional<std::string>& me);

// Where a comment will stand that the service does not have yet: last of its parent's replies, or last of all.
struct CommentSlot {
  std::size_t index = 0;
  std::uint32_t depth = 0;
  bool operator==(const CommentSlot&) const = default;
};
CommentSlot pending_comment_slot(std::span<const Comment> thread, const std::optional<Id>& parent);

struct ListInput {
  std::string title, description;
  std::optional<Audience> audience{};
  bool operator==(const ListInput&) const = default;
};
core::Result<ListInput> clean_list(ListInput input);  // issues of "title" and "description"
std::vector<core::FieldIssue> validate_list(const ListInput& input);
core::Result<std::string> clean_list_note(std::string_view note);  // an issue of "note"

inline constexpr std::int64_t list_spacing = 1024;  // between fresh positions, so that a move is mostly one write
struct ListPlace {
  Id work;
  std::int64_t position = 0;
  bool operator==(const ListPlace&) const = default;
};
// What must be written so that the item at `from` comes to stand at `to`.
std::vector<ListPlace> reorder_plan(std::span<const ListItem> items, std::size_t from, std::size_t to);
void sort_by_position(std::vector<ListItem>& items);

}  // namespace model
