/*
 * Checks what validate_client_op refuses and with which words, and how tags from a book's metadata
 * get their ids. Each case builds an operation, stamps it with at() and, where the usual builders
 * would not produce the fault, swaps its field with with_field(). Just below and just above a
 * limit often stand side by side in the table.
 */
#include "core/sync/validate.h"

#include <gtest/gtest.h>

#include "core/sync/op.h"

using namespace core::sync;
using model::OpKind;
using model::SyncOp;

namespace {

// Any well-formed lower-case UUID serves here, except for the settings, which need settings_id.
const std::string id = "0190a0b1-0000-7000-8000-000000000001";
constexpr std::uint64_t server_time = 1'000'000;

// The stamp is written without a check, so a counter of 65,536 or a time too far ahead can be put
// in.
SyncOp at(SyncOp op, std::uint64_t ms, std::uint32_t counter = 0, const char* replica = "me") {
  op.hlc = model::Hlc{ms, counter, replica}.text();
  return op;
}
SyncOp with_field(SyncOp op, std::optional<std::string> field) {
  op.field = std::move(field);
  return op;
}

}  // namespace

// In the order of the checks: of two faults the first one is told.
TEST(ValidateClientOp, RefusesWithItsReason) {
  // Longer than each of the size limits, so the same text shows that the limit depends on the
  // entity and the kind of operation.
  const std::string long_text(300'000, 'x');
  // Still without a stamp; used as it is, it is the case of the malformed stamp.
  const SyncOp title = set_field("book", id, "title", "T");
  // The JSON quotes count for the size: 262,142 + 2 = 262,144 bytes pass and one more does not.
  // Some cases have two faults to fix the order: an oversized book create is told its size before
  // being called server-only, and the last case is told of its 1,025 tags and not of its empty
  // element.
  const struct {
    SyncOp op;
    std::string expected;  // empty: accepted
  } cases[] = {
      {at(title, server_time), ""},
      {title, "malformed hlc: malformed HLC string"},
      {at(title, server_time, 0, "you"), "hlc replica you does not match pushing replica me"},
      {at(title, server_time + 300'000, 65'535), ""},
      {at(title, server_time + 300'001), "hlc is 300001 ms ahead of the server clock (max 300000)"},
      {at(title, server_time, 65'536), "hlc counter 65536 is above 65535"},
      {at(set_field("private_note", "?", "x", 1), server_time), "unknown entity private_note"},
      {at(delete_entity("book", "0190A0B1-0000-7000-8000-000000000001"), server_time),
       "entity_id must be a UUID in hyphenated lower-case form"},
      {at(set_field("settings", id, "x", 1), server_time), "entity_id must be a UUID in hyphenated lower-case form"},
      {at(set_field("settings", settings_id, "x", 1), server_time), ""},
      {at(delete_entity("settings", settings_id), server_time), "Delete ops are server-only"},
      {at(set_field("book", id, "description", std::string(262'142, 'x')), server_time), ""},
      {at(set_field("book", id, "description", std::string(262'143, 'x')), server_time),
       "op value is larger than 262144 bytes"},
      {at(create("book", id, long_text), server_time), "op value is larger than 16384 bytes"},
      {at(create("book", id, {}), server_time), "Create ops are server-only"},
      {at(create("reading_session", id, long_text), server_time), "op value is larger than 2048 bytes"},
      {at(with_field(create("highlight", id, {}), "text"), server_time), "Create must not carry a field"},
      {at(with_field(delete_entity("book", id), "title"), server_time), "Delete must not carry a field"},
      {at(with_field(set_field("reading_session", id, "x", 1), {}), server_time), "field  is fixed at create"},
      {at(set_field("reading_event", id, "at", 1), server_time), "field at is fixed at create"},
      {at(add_to_set("reading_session", id, "tags", "a"), server_time), "AddToSet ops are server-only"},
      {at(add_to_set("reading_event", id, "tags", "a"), server_time), "tags is not a set field"},
      {at(with_field(title, {}), server_time), "SetField requires a field"},
      {at(with_field(title, "Title"), server_time), "field name must match [a-z][a-z0-9_]{0,63}"},
      {at(with_field(title, "status"), server_time), "field status is server-owned"},
      {at(with_field(title, "tags"), server_time), "tags is a set field; use add_to_set / remove_from_set"},
      {at(add_to_set("book", id, "title", "a"), server_time), "title is not a set field"},
      {at(add_to_set("book", id, "tags", std::string(256, 'a')), server_time), ""},
      {at(add_to_set("book", id, "tags", ""), server_time), "bad set op value: element must be 1..=256 bytes"},
      {at(remove_from_set("book", id, "tags", std::string(257, 'a'), {}), server_time),
       "bad set op value: element must be 1..=256 bytes"},
      {at(remove_from_set("highlight", id, "tags", "a", std::vector(1'024, core::Id::random())), server_time), ""},
      {at(remove_from_set("highlight", id, "tags", "", std::vector(1'025, core::Id::random())), server_time),
       "bad set op value: at most 1024 observed tags"},
  };
  for (const auto& [op, expected] : cases) {
    const Refusal refusal = validate_client_op(op, "me", server_time);
    // The entity and the kind are printed on failure, as the message alone would not tell which
    // case it was.
    EXPECT_EQ(refusal ? refusal->message : "", expected) << op.entity << ' ' << name(op.kind);
  }
}

TEST(MetadataTags, CountAsAddedByTheSameOperationEverywhere) {
  // One tag is left of five: the first two are equal once trimmed, 3 is no text, the empty one is
  // too short and 300 bytes are above the limit of 256.
  const json::Value metadata =
      json::Value::Object{{"tags", json::Value::List{" fantasy ", "fantasy", 3, "", std::string(300, 'x')}}};
  EXPECT_EQ(metadata_tags(metadata), std::vector<std::string>{"fantasy"});
  EXPECT_EQ(metadata_tags("tags"), std::vector<std::string>{});
  // The id depends on nothing but the entity and the tag, so devices that seed the same tag
  // separately agree on it.
  const core::Id tag = seed_tag(id, "fantasy");
  EXPECT_EQ(tag, seed_tag(id, "fantasy"));
  // Joined without a boundary, both pairs would give the same text; the ids must differ all the
  // same.
  EXPECT_NE(tag, seed_tag(id + "f", "antasy"));
  // Position 14 of a UUID's text is its version digit; 8 marks an id with a custom layout.
  EXPECT_EQ(tag.text()[14], '8');
}
