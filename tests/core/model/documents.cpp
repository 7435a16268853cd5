// What our own files and stored values look like, where it is not the plain form of a record.
#include <gtest/gtest.h>

#include "core/json/value.h"
#include "core/model/account/session.h"
#include "core/model/catalog/pages.h"
#include "core/model/clubs/offline.h"
#include "core/model/devices/pending_ops.h"
#include "core/model/highlights/highlight.h"
#include "core/model/library/book.h"
#include "core/model/reader/copy_state.h"
#include "core/model/sync/ops.h"
#include "tests/core/model/rewritten.h"

namespace model {
namespace {

// A macro rather than a constant, so that the compiler joins it to the string literals beside it.
// It brings its own quotes, as a JSON string needs them.
#define ID "\"0a1b2c3d-0000-4000-8000-00000000000f\""

// Each text is read as the given type and written again, so the right side is the form we write
// and the left one that we still accept. Many records may come as an array of their fields in
// order but are written as objects; AuthorLink stays an array.
TEST(Documents, HaveTheirForms) {
  // How a missing value is written depends on the type: the session writes null, CopyState leaves
  // out the reason, and a Locator fills in a total of 0.0 but omits at_end when it is false. The
  // start of a Location stays text if it was text, while the number 3 becomes 3.0. An unknown
  // status in BookReading is dropped and the rest is kept.
  const struct {
    std::string written, expected;
  } cases[] = {
      {rewritten<StoredSession>(R"({"access_token":"t","expires_at":5})"),
       R"({"access_token":"t","refresh_token":null,"id_token":null,"expires_at":5,"token_type":"Bearer"})"},
      {rewritten<CopyState>(R"(["f","ready"])"), R"({"file":"f","status":"ready"})"},
      {rewritten<CopyState>(R"({"status":"failed","reason":"drm"})"),
       R"({"file":null,"status":"failed","reason":"drm"})"},
      {rewritten<PendingOp>(R"({"set_series":{"name":"S","index":2,"x":[]}})"),
       R"({"set_series":{"name":"S","index":2.0}})"},
      {rewritten<PendingOp>(R"({"add_to_collection":"C"})"), R"({"add_to_collection":"C"})"},
      {rewritten<PendingOp>(R"({"set_reading_state":["reading",42,null]})"),
       R"({"set_reading_state":{"status":"reading","percent":42.0,"last_read":null}})"},
      {rewritten<ClubPostInput>(R"({"body":"b"})"), R"({"body":"b","parent_id":null,"quote":null})"},
      {rewritten<QueuedPost>("[\"k\"," ID "," ID R"(,["b",null,null],["ada","Ada"],5])"),
       "{\"key\":\"k\",\"club_id\":" ID ",\"thread_id\":" ID
       R"(,"input":{"body":"b","parent_id":null,"quote":null},"author":{"handle":"ada","display_name":"Ada"},)"
       R"("queued_ms":5,"attempts":0,"last_error":null})"},
      {rewritten<BookDocument>(R"([["T"],["C"],"read"])"),
       R"({"metadata":{"title":"T","authors":[],"identifiers":[],"tags":[]},"collections":["C"],"status":"read",)"
       R"("blake3":null,"size":null,"media_type":null,"work_id":null,"cover_version":null})"},
      {rewritten<AuthorLink>("[\"Ada\"," ID "]"), "[\"Ada\"," ID "]"},
      {rewritten<Location>(R"(["page",3])"), R"({"scheme":"page","start":3.0})"},
      {rewritten<Location>(R"({"start":"12","scheme":"page","end":null})"), R"({"scheme":"page","start":"12"})"},
      {rewritten<Locator>(R"({"prog":0.25,"text":{"highlight":"h"},"at_end":false,"spine":0})"),
       R"({"spine":0,"prog":0.25,"total":0.0,"text":{"highlight":"h"}})"},
      {rewritten<Locator>(R"({"text":{},"at_end":true})"), R"({"prog":0.0,"total":0.0,"text":{},"at_end":true})"},
      {rewritten<Identifier>(R"({"scheme":{"other":"goodreads"},"value":"1"})"),
       R"({"scheme":{"other":"goodreads"},"value":"1"})"},
      {rewritten<Identifier>(R"([{"isbn":null},"1"])"), R"({"scheme":"isbn","value":"1"})"},
      {rewritten<BookReading>(R"({"status":"of_a_newer_program","started_at":"s"})"),
       R"({"started_at":"s","sources":[],"log_count":0})"},
      {rewritten<BookMetadata>(R"(["T"])"), R"({"title":"T","authors":[],"identifiers":[],"tags":[]})"},
      {rewritten<SyncOp>("{\"op_id\":" ID R"(,"hlc":"h","entity":"book","entity_id":"e","kind":"delete"})"),
       "{\"op_id\":" ID R"(,"hlc":"h","entity":"book","entity_id":"e","kind":"delete","value":null})"},
  };
  // The comparison is of plain text, so the order of the keys and the difference between 2 and 2.0
  // matter.
  for (const auto& [written, expected] : cases) EXPECT_EQ(written, expected);
}

TEST(Documents, RefuseWhatTheyDoNotHold) {
  // An operation is an object with one key, so a bare name or two keys are refused. The unknown
  // status that BookReading lets pass is an error in PendingOp, and SetAdd refuses an unknown key
  // where set_series above skips one. An array must have its full length, even if the missing
  // fields could be null. The scheme "other" needs its text with it.
  const struct {
    std::string message, expected;
  } cases[] = {
      {rewritten<PendingOp>(R"("set_series")"), ""},
      {rewritten<PendingOp>(R"({"set_series":{"name":"S"},"add_to_collection":"C"})"), ""},
      {rewritten<PendingOp>(R"({"set_reading_state":{"status":"dropped"}})"),
       "unknown variant `dropped`, expected one of `unread`, `reading`, `finished`"},
      {rewritten<ClubPostInput>(R"(["b",null])"), "invalid length 2, expected struct ClubPostInput with 3 elements"},
      {rewritten<Location>(R"({"scheme":"page","start":null})"),
       "data did not match any variant of untagged enum Position"},
      {rewritten<Identifier>(R"({"scheme":"other","value":"1"})"), "unknown variant `other`"},
      {rewritten<Identifier>(R"({"scheme":{"other":"a","isbn":null},"value":"1"})"), ""},
      {rewritten<SetAdd>(R"({"element":"e","note":1})"), "unknown field `note`, expected `element`"},
      {rewritten<EntitySnapshot>(R"(["book","e"])"), "invalid type"},
      {rewritten<FieldState>("{\"value\":1,\"hlc\":\"1-2\",\"op_id\":" ID "}"), "malformed HLC string"},
  };
  for (const auto& [message, expected] : cases) {
    // Only a part of the message is compared, so the wording around it may change.
    EXPECT_NE(message.find(expected), message.npos) << message << "\ninstead of " << expected;
    // If the text were accepted after all, the record would come back as an object and begin with
    // a brace. This catches it in the rows that don't ask for a particular message.
    EXPECT_FALSE(message.starts_with('{')) << message;
  }
}

TEST(Documents, SyncValuesHaveSortedKeys) {
  // The fourth field is left unset and does not appear in the result.
  const Location location{"page", 1.0, 2.0, {}, "One"};
  // Going through a json::Value sorts the keys, so chapter comes first; written directly, as in
  // the tests above, a Location begins with its scheme. Both forms exist, and one can't replace
  // the other where texts are compared.
  EXPECT_EQ(json::encode(json::to_value(location)), R"({"chapter":"One","end":2.0,"scheme":"page","start":1.0})");
}

}  // namespace
}  // namespace model
