// What likes, comments, lists and the inbox ask of the service.
#include "core/interface/community.h"
#include "core/model/social/push.h"

#include "tests/core/features/scripted_desk.h"

namespace {

using core::Id;

// The digit must be a hexadecimal one. As it fills the whole id, the first character of the text
// is enough to tell which id it is.
Id id(char digit) { return Id::parse(std::string(32, digit)); }

// Each test gets its own signed-in desk, with two fixed ids, so that whole request lines can be
// written out as expected text.
struct CommunityRequests : testing::Test, support::ScriptedDesk {
  interface::CommunityClient& client = *clients.community;
  const Id one = id('1'), two = id('2');
  const std::string review = "/v1/social/reviews/" + one.text(), list = "/v1/social/lists/" + one.text();

  template <class T>
  std::string sent(core::Call<T> call) {
    // The result is dropped on purpose: most of these requests have no script and end in a 404,
    // but the server has noted them before it answers.
    loop.result(std::move(call));
    return seen();
  }
  // Gives the works the ids a, b, c and so on in list order. Six is the most it can hold, since
  // the letter after f is no hexadecimal digit.
  static std::vector<model::ListItem> items(std::initializer_list<std::int64_t> positions) {
    std::vector<model::ListItem> all;
    for (const std::int64_t position : positions) all.push_back({{id(char('a' + all.size()))}, position});
    return all;
  }
};

TEST_F(CommunityRequests, AreWhatTheServiceExpects) {
  const std::string item = list + "/items/" + two.text(), me = "/v1/social/me/";
  // The rows are evaluated from top to bottom, and each sent() empties the record, so a row holds
  // only its own requests. They also pin what the client tidies before sending: outer spaces and
  // the carriage return go, @@Ann_1 becomes ann_1, and the push token is put in lower case. A
  // comment given its own key keeps it instead of a generated one, and a list saved with its
  // former details sends only the field that differs.
  const std::pair<std::string, std::string> table[] = {
      {sent(client.comments(one, "a b")), "GET " + review + "/comments?cursor=a+b"},
      {sent(client.postComment(one, " Yes\r\nno ", {}, {})),
       "POST " + review + "/comments key comment-" + one.text() + R"(- {"body":"Yes\nno","parent_id":null})"},
      {sent(client.postComment(one, "Yes", two, "mine" + two.text())),
       "POST " + review + R"(/comments key mine {"body":"Yes","parent_id":")" + two.text() + "\"}"},
      {sent(client.deleteComment(two)), "DELETE /v1/social/comments/" + two.text()},
      {sent(client.setLiked(one, true)), "PUT " + review + "/like"},
      {sent(client.setLiked(one, false)), "DELETE " + review + "/like"},
      {sent(client.userLists("@@Ann_1", {})), "GET /v1/social/users/ann_1/lists"},
      {sent(client.saveList({}, {" Sea ", ""})), R"(POST /v1/social/lists {"title":"Sea","description":""})"},
      {sent(client.saveList(one, {"Sea", "Wet", model::Audience::followers})),
       "PATCH " + list + R"( {"title":"Sea","description":"Wet","audience":"followers"})"},
      {sent(client.saveList(one, {"Sea", "Wet"}, {{"Sea", ""}})), "PATCH " + list + R"( {"description":"Wet"})"},
      {sent(client.deleteList(one)), "DELETE " + list},
      {sent(client.putListItem(one, two, {})), "PUT " + item + " {}"},
      {sent(client.putListItem(one, two, " ")), "PUT " + item + R"( {"note":""})"},
      {sent(client.removeListItem(one, two)), "DELETE " + item},
      {sent(client.notifications({})), "GET " + me + "notifications"},
      {sent(client.unreadNotifications()), "GET " + me + "notifications?limit=1"},
      {sent(client.markNotificationsRead({})), "POST " + me + "notifications/read {}"},
      {sent(client.saveNotificationSettings({true, false})),
       "PUT " + me + R"(notification-settings {"push_enabled":true,"email_digest":false})"},
      {sent(client.registerPushDevice("AB01", true)),
       "POST " + me + R"(push-devices {"platform":"apns_sandbox","token":"ab01"})"}};
  for (const auto& [was, expected] : table) EXPECT_EQ(was, expected);

  // The switch has to name the version it changes, so the client reads the review first and builds
  // If-Match from its id and version, here ending in .v3. The same change without a script for the
  // GET would not get as far as the PATCH.
  answer("GET " + review, model::Review{.id = one, .work = {two}, .version = 3});
  EXPECT_EQ(sent(client.setCommentsEnabled(one, false)),
            "GET " + review + "\nPATCH " + review + " if \"" + one.text() + R"(.v3" {"comments_enabled":false})");
  // One call makes two requests, for the list itself and for a page of its items. The cursor goes
  // only to the items.
  answer("GET " + list, model::BookList{one});
  EXPECT_EQ(sent(client.listPage(one, "c")), "GET " + list + "\nGET " + list + "/items?cursor=c");
}

TEST_F(CommunityRequests, WhatBreaksARuleIsNotSent) {
  EXPECT_EQ(failure(client.postComment(one, " \n", {}, {})), "body: the text is empty");
  // The text is one character over the limit, as is the note below with 1001.
  EXPECT_EQ(failure(client.postComment(one, std::string(2001, 'a'), {}, {})),
            "body: comment is longer than 2000 characters");
  EXPECT_EQ(failure(client.saveList({}, {"  ", ""})), "title: title must not be empty");
  EXPECT_EQ(failure(client.putListItem(one, two, std::string(1001, 'a'))), "note: note is longer than 1000 characters");
  EXPECT_EQ(failure(client.removeListItem(one, {})), "work_id: work_id must be a UUID");
  for (const std::string& token : {std::string(), std::string("0x1"), std::string(201, 'a')})
    EXPECT_EQ(failure(client.registerPushDevice(token, false)), "token: Not an APNs device token.");
  // Holds for all the refusals above together: each was decided before a request went out.
  EXPECT_EQ(seen(), "");
}

// Checks which positions a move writes, and in which order, next to the list it returns. Each row
// starts from fresh items, and the scripts note every write as the work's letter and its new
// position.
TEST_F(CommunityRequests, AMoveWritesOnePositionWhereThereIsRoom) {
  std::string written;
  for (const char work : {'a', 'b', 'c'})
    on("PUT " + list + "/items/" + id(work).text(), [&written, work](support::Visit& visit, const std::string& body) {
      // Reads the number after the first colon of the body; stoll stops at the first character
      // that is not a digit.
      const std::int64_t position = std::stoll(body.substr(body.find(':') + 1));
      written += work + std::to_string(position) + ' ';
      visit.answer(200, json::encode(model::ListItem{{id(work)}, position}));
    });
  const struct {
    std::vector<model::ListItem> items;
    std::size_t from, to;
    // Where there is room, only the moved book is written: 2560 lies halfway between 2048 and
    // 3072, and the ends are 1024 beyond the outermost book. A target past the end, such as 7,
    // means the last place, and a move to its own place writes nothing. Between 1024 and 1025 no
    // whole number is left, so the list is spaced anew in steps of 1024, leaving out books that
    // already stand right. After INT64_MAX there is no room either, as adding to it would
    // overflow.
    const char *written, *order;
  } table[] = {
      {items({1024, 2048, 3072}), 2, 0, "c0 ", "cab"},          {items({1024, 2048, 3072}), 0, 1, "a2560 ", "bac"},
      {items({1024, 2048, 3072}), 0, 7, "a4096 ", "bca"},       {items({1024, 2048, 3072}), 1, 1, "", "abc"},
      {items({1024, 1025, 1026}), 2, 1, "b3072 c2048 ", "acb"}, {items({1024, 1025, 2048}), 2, 1, "b3072 ", "acb"},
      {items({1, INT64_MAX}), 0, 1, "a2048 b1024 ", "ba"}};
  for (const auto& row : table) {
    std::string order;
    const auto moved = loop.result(client.moveListItem(one, row.items, row.from, row.to));
    for (const model::ListItem& item : moved.value()) order += item.work.id.text()[0];
    // The exchange also clears the record for the next row.
    EXPECT_EQ(std::exchange(written, ""), row.written);
    EXPECT_EQ(order, row.order);
  }
}

TEST_F(CommunityRequests, WhereAMoveBreaksOffNoOtherBookHasPassedAnother) {
  // The targets in the next line fall between neighbours such as 1 and 2 or 4000 and 4001, where
  // no whole number is free and more than the moved book has to change.
  const std::vector<model::ListItem> before = items({1, 2, 3, 4000, 4001, 9000});
  for (const auto& [from, to] : {std::pair(0, 3), {5, 1}, {4, 1}}) {
    const std::string moved(1, "abcdef"[from]);
    for (std::size_t arrive = 0, written = 0; arrive == written; ++arrive) {
      std::map<std::string, std::int64_t> positions;
      for (const model::ListItem& item : before) positions[item.work.id.text().substr(0, 1)] = item.position;
      written = 0;
      for (const model::ListItem& item : before)
        on("PUT " + list + "/items/" + item.work.id.text(), [&](support::Visit& visit, const std::string& body) {
          if (written == arrive) return visit.answer(503);
          const std::int64_t position = std::stoll(body.substr(body.find(':') + 1));
          positions[item.work.id.text().substr(0, 1)] = position, ++written;
          visit.answer(200, json::encode(model::ListItem{item.work, position}));
        });
      const std::string told = failure(client.moveListItem(one, before, from, to));
      EXPECT_EQ(told.contains("a part of the way"), !told.empty() && arrive > 0);
      std::map<std::int64_t, std::string> order;
      // The moved book is left out, since passing others is what it is meant to do; the rest must
      // keep their order.
      positions.erase(moved);
      // A map keyed by position sorts the books as the list would show them, and emplace fails if
      // two of them share a position.
      for (const auto& [work, position] : positions) EXPECT_TRUE(order.emplace(position, work).second);
      std::string others = "abcdef", seen;
      others.erase(from, 1);
      for (const auto& [position, work] : order) seen += work;
      EXPECT_EQ(seen, others) << from << " to " << to << ", " << arrive << " have arrived";
    }
  }
}

TEST_F(CommunityRequests, ANotificationOfAnUnknownKindStaysAmongThoseThatCanBeMarkedAsRead) {
  const auto entry = [&](const std::string& kind) {
    return R"({"id":")" + one.text() + R"(","kind":")" + kind +
           R"(","actor":{"handle":"ann","display_name":"Ann"},"read":false,"text":"Hi","created_at":""})";
  };
  // The body is written by hand and sent through fail with status 200, because answer() encodes a
  // record and could not produce a kind the model does not know.
  fail("GET /v1/social/me/notifications", 200,
       R"({"unread_count":2,"next_cursor":"","items":[)" + entry("poke") + "," + entry("like") + "]}");
  const model::NotificationPage page = loop.result(client.notifications({})).value();
  ASSERT_EQ(page.items.size(), 2u);
  // The unknown kind neither spoils the page nor drops out of it, and the entry after it is still
  // read properly.
  EXPECT_EQ(page.items[0].kind, model::NotificationKind::unknown);
  EXPECT_EQ(page.items[1].kind, model::NotificationKind::like);
  EXPECT_EQ(page.unread_count, 2u);
  EXPECT_FALSE(page.next_cursor);
}

TEST_F(CommunityRequests, TheLastPushDeviceIsKeptForTheSignOut) {
  for (const Id& device : {one, two}) {
    // Replaces the script each time round, so the second registration gets a different device id.
    answer("POST /v1/social/me/push-devices", model::PushDevice{device});
    EXPECT_EQ(failure(client.registerPushDevice("ab", false)), "");
  }
  // The note in the account's cache holds the second device alone: a later registration overwrites
  // the earlier one.
  EXPECT_EQ(core.session.account({})->cache->get_meta(service::push_device_note), two.text());
}

}  // namespace
