// What the service is sent, to the byte.
#include <gtest/gtest.h>

#include "core/model/catalog/records.h"
#include "core/model/clubs/club.h"
#include "core/model/library/storage.h"
#include "core/model/lore/records.h"
#include "core/model/social/imports.h"
#include "core/model/social/inbox.h"
#include "core/model/social/report.h"
#include "core/model/social/reviews.h"

namespace model {
namespace {

// An optional field is left out until it is set, and set is not the same as truthy: -1, 0, false
// and an empty list of draft ids are all written. Plain fields are written even when the caller
// leaves them alone, such as `announce` and `finished` as false and `nomination_ids` as []. Enum
// values lose the underscore that keeps them apart from C++ keywords, so `public_` is sent as
// "public".
TEST(Requests, HoldOnlyWhatWasSet) {
  const Id id = Id::parse("0a1b2c3d-0000-4000-8000-00000000000f");
  // Already in its JSON quotes, so the expected bodies below can be put together around it.
  const std::string id_text = "\"" + id.text() + "\"";
  const std::pair<std::string, std::string> cases[] = {
      {json::encode(UpdateList{}), "{}"},
      {json::encode(PutListItem{.position = -1}), R"({"position":-1})"},
      {json::encode(UpdateReview{.comments_enabled = false}), R"({"comments_enabled":false})"},
      {json::encode(PutRating{.half_stars = 0}), R"({"half_stars":0})"},
      {json::encode(PutReadingStatus{.shelf = Shelf::read, .note = "n"}),
       R"({"shelf":"read","announce":false,"note":"n"})"},
      {json::encode(CreateReport{ReportTargetType::unknown, "t", ReportReason::spam, {}}),
       R"({"target_type":"unknown","target_id":"t","reason":"spam"})"},
      {json::encode(MarkNotificationsRead{}), "{}"},
      {json::encode(CreateClub{.name = "C", .visibility = ClubVisibility::public_}),
       R"({"name":"C","visibility":"public"})"},
      {json::encode(UpdateClub{.visibility = ClubVisibility::private_}), R"({"visibility":"private"})"},
      {json::encode(CloseClubPoll{}), "{}"},
      {json::encode(UpdateClubPick{.schedule = ClubScheduleInput{"a", "b", SectionMode::percent, {{"L", "d", {}}}}}),
       R"({"schedule":{"starts_on":"a","finish_by":"b","mode":"percent","sections":[{"label":"L","due_on":"d"}]}})"},
      {json::encode(PutClubVotes{}), R"({"nomination_ids":[]})"},
      {json::encode(ClubModeration{.action = ClubModAction::ban_member, .handle = "ada"}),
       R"({"action":"ban_member","handle":"ada"})"},
      {json::encode(PutClubProgress{.percent = 40}), R"({"percent":40,"finished":false})"},
      {json::encode(AuthorResolveRequest{.name = "Ada"}), R"({"name":"Ada"})"},
      {json::encode(FixImportRow{.work_id = id}), R"({"work_id":)" + id_text + "}"},
      {json::encode(PublishImport{.draft_ids = std::vector<Id>{}}), R"({"draft_ids":[]})"},
      {json::encode(RevealLoreRequest{{id}, {}}), R"({"items":[)" + id_text + "]}"},
      {json::encode(CreateUpload{"b3", 5, "f.epub", "m"}),
       R"({"blake3":"b3","size":5,"filename":"f.epub","media_type":"m"})"},
  };
  // Whole strings are compared, so the order of the keys and the absence of blanks count as well
  // as the values. A reordered field in a record would fail here though it means the same as JSON.
  for (const auto& [body, expected] : cases) EXPECT_EQ(body, expected);
}

}  // namespace
}  // namespace model
