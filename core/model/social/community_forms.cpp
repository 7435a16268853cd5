/*
 * Works out what likes, comments and lists look like after a change, before anything is sent. The
 * checks lean on the text rules of content.h and turn their refusals into issues that name the
 * field. For lists it also plans which positions to write when an item moves: one if there is a
 * gap between the new neighbours, else as many as a renumbering needs.
 */
#include "core/model/social/community_forms.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/text.h"

namespace model {

LikeState like_toggled(LikeState state) {
  if (!state.liked) return {true, state.count + 1};
  // The count is unsigned, so taking one from 0 would wrap to a huge number.
  return {false, state.count == 0 ? 0 : state.count - 1};
}

CommentCheck check_comment(std::string_view body) {
  CommentCheck check;
  // Counted whether or not the comment passes, and after normalizing, as validate_comment measures
  // it.
  check.chars = core::length(normalize_post(body));
  if (auto valid = validate_comment(body))
    check.mentions = std::move(valid->mentions);
  else
    check.issues = {{"body", valid.error()}};
  return check;
}

bool can_delete_comment(std::string_view author, std::string_view review_author, const std::optional<std::string>& me) {
  // Without a `me` the answer is no.
  return me && (core::is_same_ascii(*me, author) || core::is_same_ascii(*me, review_author));
}

// The thread is flat, with replies right after their parent and one level deeper. A parent that is
// absent or not found puts the comment at the end with depth 0.
CommentSlot pending_comment_slot(std::span<const Comment> thread, const std::optional<Id>& parent) {
  const auto above = std::ranges::find(thread, parent, &Comment::id);
  if (above == thread.end()) return {thread.size(), 0};
  // The replies end at the first comment that is no deeper than the parent. With depths 0, 1, 2,
  // 1, 0 and the parent at index 1, the slot is index 3 with depth 2.
  const auto after = std::find_if(above + 1, thread.end(), [&](const Comment& c) { return c.depth <= above->depth; });
  return {static_cast<std::size_t>(after - thread.begin()), above->depth + 1};
}

core::Result<ListInput> clean_list(ListInput input) {
  std::vector<core::FieldIssue> issues;
  // Both rules run before either result is looked at, so one answer can carry both issues.
  const auto title = validate_list_title(input.title), description = validate_list_description(input.description);
  if (!title) issues.push_back({"title", title.error()});
  if (!description) issues.push_back({"description", description.error()});
  if (!issues.empty()) return std::unexpected(core::CoreError::invalid(std::move(issues)));
  return ListInput{*title, *description, input.audience};
}

std::vector<core::FieldIssue> validate_list(const ListInput& input) {
  // Goes through clean_list, so that the form and the sending can't come to different verdicts.
  const auto cleaned = clean_list(input);
  return cleaned ? std::vector<core::FieldIssue>() : cleaned.error().issues;
}

core::Result<std::string> clean_list_note(std::string_view note) {
  auto checked = validate_list_note(note);
  if (!checked) return std::unexpected(core::CoreError::invalid({{"note", checked.error()}}));
  return std::move(*checked);
}

// Nothing where there is no room, also at the ends of what a position can be.
static std::optional<std::int64_t> position_between(const ListItem* before, const ListItem* after) {
  using Limits = std::numeric_limits<std::int64_t>;
  if (before && after) {
    // std::midpoint can't overflow and rounds towards its first argument. Positions 5 and 7 give
    // 6; 5 and 6 give 5, which is no room.
    const std::int64_t middle = std::midpoint(before->position, after->position);
    if (middle > before->position) return middle;
  } else if (after && after->position >= Limits::min() + list_spacing) {
    return after->position - list_spacing;
  } else if (before && before->position <= Limits::max() - list_spacing) {
    return before->position + list_spacing;
  }
  return {};
}

// Neighbours are taken by index, so the items must already be in the order of sort_by_position.
std::vector<ListPlace> reorder_plan(std::span<const ListItem> items, std::size_t from, std::size_t to) {
  if (from >= items.size() || from == to) return {};
  to = std::min(to, items.size() - 1);
  std::vector<const ListItem*> order;
  for (const ListItem& item : items)
    if (&item != &items[from]) order.push_back(&item);
  // With the moved item left out, its new neighbours are order[to - 1] and order[to]. Moving index
  // 0 to 2 among 1024, 2048, 3072, 4096 puts it between 3072 and 4096, at 3584.
  if (const auto position = position_between(to > 0 ? order[to - 1] : nullptr, to < order.size() ? order[to] : nullptr))
    return {{items[from].work.id, *position}};

  order.insert(order.begin() + static_cast<std::ptrdiff_t>(to), &items[from]);
  // Those that go down begin with the last, then those that go up with the first: wherever it breaks off, none of the
  // others has passed another.
  std::vector<ListPlace> plan;
  // Renumbers in steps of list_spacing and skips items that already have their number. If the last
  // of 5, 6, 7 moves to the middle, the plan writes 3072, then 2048, then 1024.
  for (std::int64_t position = 0; const ListItem* item : order)
    if (position += list_spacing; item->position != position)
      plan.insert(item->position < position ? plan.begin() : plan.end(), {item->work.id, position});
  return plan;
}

void sort_by_position(std::vector<ListItem>& items) {
  // The work's id settles equal positions, so the order doesn't depend on how the items came in.
  std::ranges::stable_sort(items, {}, [](const ListItem& item) { return std::tie(item.position, item.work.id); });
}

}  // namespace model
