/*
 * Shows below a work what people the reader follows did with it, in at most five rows.
 * FriendsOnWork() takes the rows from the TimelineModel and drops the repetitions, and
 * FriendActivityRow() draws those left. activityText() gives both the words shown and the key by
 * which repetitions are found, so rewording it can change which rows remain.
 */
#include <ranges>
#include <set>

#include "app/ui/social/work_model.h"
#include "app/ui/timeline/card_parts.h"
#include "app/ui/timeline/views.h"
#include "core/base/enumeration.h"

namespace app {

static std::string activityText(const model::FeedItemKind& kind) {
  if (holds_alternative<model::RatedItem>(kind)) return "rated it";
  if (holds_alternative<model::ReviewedItem>(kind)) return "reviewed it";
  if (holds_alternative<model::QuotedItem>(kind)) return "shared a quote";
  const auto* const shelved = std::get_if<model::ShelvedItem>(&kind);
  if (!shelved) return "posted about it";
  // Reading with a progress of 40 gives "is 40% through"; without one it falls to the table, whose
  // order has to follow that of model::Shelf.
  if (shelved->shelf == model::Shelf::reading && shelved->progress_percent)
    return "is " + std::to_string(*shelved->progress_percent) + "% through";
  static constexpr const char* byShelf[] = {"wants to read it", "is reading it", "finished it", "didn’t finish it"};
  return core::row_of(byShelf, shelved->shelf);
}

// A review may stand far below newer ones of others, so its row brings it up.
static View FriendActivityRow(LibraryModel& library, const model::TimelineRow& row) {
  const model::ProfileSummary& actor = row.item.actor;
  const View line =
      HStack({AvatarView{actor.display_name, actor.handle, 24},
              Text(actor.display_name).weight(Weight::semibold).color(QvlColor::ink).lines(1),
              Text(activityText(row.item.kind)).color(QvlColor::inkSecondary), CardStars(ratingOf(row.item), 11)})
          .font(Subheadline)
          .combine();
  const auto* const review = std::get_if<model::ReviewedItem>(&row.item.kind);
  // Only a review whose item names a work can be opened; the other rows are plain lines.
  if (!review || !row.item.work) return line.id(row.item.id.text());
  const auto open = [&library, id = review->review_id, work = *row.item.work] {
    library.get<Reviews>().open(id, work);
  };
  return Button(line, open).buttonLook(PlainButton).hint("Shows the review").id(row.item.id.text());
}

View FriendsOnWork(LibraryModel& library, const core::Id& work) {
  if (!hasTimeline(library.clients)) return {};
  std::vector<model::TimelineRow> rows = library.get<TimelineModel>().friends(work);
  std::set<std::string> reviewers;  // whose rating stands with their review
  for (const model::TimelineRow& row : rows)
    if (holds_alternative<model::ReviewedItem>(row.item.kind) && ratingOf(row.item))
      reviewers.insert(row.item.actor.handle);
  std::set<std::pair<std::string, std::string>> told;  // of words said twice, and of where they are, only the newest
  // The first row of a key stays, so the rows must come newest first. Someone who began and then
  // finished the work has two shelved rows with the same empty key, and only the finished one
  // remains. Rows dropped by the first two tests never reach told, so they use up no key.
  std::erase_if(rows, [&](const model::TimelineRow& row) {
    const bool tellsWhere = holds_alternative<model::ShelvedItem>(row.item.kind);
    return model::club_of(row.item) ||  // of any member, whom the reader may not follow
           (holds_alternative<model::RatedItem>(row.item.kind) && reviewers.contains(row.item.actor.handle)) ||
           !told.emplace(row.item.actor.handle, tellsWhere ? "" : activityText(row.item.kind)).second;
  });
  if (rows.empty()) return {};
  // The limit of five comes after the dropping, so repetitions take no places.
  return VStack(
      {.gap = 12, .align = Leading},
      {Text("People you follow").font(Caption, Weight::semibold).color(QvlColor::inkSecondary).heading(),
       ForEach(rows | std::views::take(5), [&](const auto& row) { return FriendActivityRow(library, row); })});
}

}  // namespace app
