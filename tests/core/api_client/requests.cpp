#include <gtest/gtest.h>

#include "core/api_client/account.h"
#include "core/api_client/books.h"
#include "core/api_client/catalog.h"
#include "core/api_client/clubs.h"
#include "core/api_client/imports.h"
#include "core/api_client/notifications.h"
#include "core/api_client/profiles.h"
#include "core/api_client/reviews.h"
#include "core/api_client/shelves.h"
#include "core/api_client/transfers.h"
#include "tests/support/clock.h"
#include "tests/support/scripted_server.h"

namespace {

using namespace api_client;
using core::Id;

const Id id = Id::parse("0190B2A4-0000-7000-8000-00000000000A");
const Id other = Id::parse("0190b2a4-0000-7000-8000-00000000000b");
const std::string A = id.text(), B = other.text();

struct Requests : testing::Test {
  support::ManualClock clock;
  net::Network network{clock};
  std::string answer, heard;
  support::ScriptedServer server{[this](support::Visit& visit) {
    heard = visit.method + " " + visit.path + (visit.query.empty() ? "" : "?" + visit.query);
    for (const char* name : {"Idempotency-Key", "If-Match"})
      if (visit.headers.find(name)) heard += " " + std::string(name) + ": " + visit.header(name);
    if (visit.headers.find("Content-Type")) heard += " " + visit.body();
    visit.answer(200, answer);
  }};
  const ApiClient api{net::Client(network), clock, *net::Url::parse(server.url())};

  template <class T>
  void expect(const RequestFor<T>& request, const std::string& sent, const T& record) {
    SCOPED_TRACE(sent);
    answer = json::encode(record);
    EXPECT_NO_THROW(EXPECT_TRUE(api.ask(request, {}, {}).value == record));
    EXPECT_EQ(heard, sent);
  }
  void expect(const Request& request, const std::string& sent) {
    answer = "whatever";
    api.send(request, {}, {});
    EXPECT_EQ(heard, sent);
  }
};

TEST_F(Requests, AskTheServiceForWhatTheyAreNamedAfter) {
  const std::string social = "/v1/social/", work = social + "works/" + A, uploads = "/v1/uploads";

  const model::AccountDeletion deletion{.state = model::AccountState::pending_deletion};
  expect(account_deletion(), "GET /v1/social/me/deletion", deletion);
  expect(set_account_deletion(true), "POST /v1/social/me/deletion", deletion);
  expect(set_account_deletion(false), "DELETE /v1/social/me/deletion", deletion);

  expect(profile("a/b ?"), "GET /v1/social/users/a%2Fb+%3F", {.handle = "a/b ?"});
  const model::Page<model::BookList> lists{{{.id = id}}, "next"};
  expect(user_lists("ann", {}), "GET /v1/social/users/ann/lists", lists);
  expect(user_lists("ann", "a&b"), "GET /v1/social/users/ann/lists?cursor=a%26b", lists);
  expect(put_list_item(id, other, {}), "PUT /v1/social/lists/" + A + "/items/" + B + " {}", {.work = {other}});
  expect(put_list_item(id, other, {.position = -1}),
         "PUT /v1/social/lists/" + A + "/items/" + B + R"( {"position":-1})", {.work = {other}});

  const model::NotificationPage inbox{.unread_count = 7};
  expect(notifications({}, {}), "GET /v1/social/me/notifications", inbox);
  expect(notifications("c", 20), "GET /v1/social/me/notifications?limit=20&cursor=c", inbox);

  const model::DownloadTicket ticket{.method = "GET", .url = "u", .headers = {{"a", "b"}}, .size = 3};
  expect(download_ticket(id, {}), "GET /v1/books/" + A + "/download", ticket);
  expect(download_ticket(id, model::ArtefactKind::thumbnail), "GET /v1/books/" + A + "/download?artefact=thumbnail",
         ticket);
  expect(request_artefact(id, model::ArtefactKind::epub), "POST /v1/books/" + A + R"(/artefacts {"kind":"epub"})",
         {.kind = model::ArtefactKind::epub, .status = model::ArtefactStatus::ready});

  expect(catalog_work(id), "GET /v1/catalog/works/" + A, {.id = id, .title = "T"});

  const model::Review known{.id = id, .work = {other}, .body = "b"};
  expect(review(id), "GET /v1/social/reviews/" + A, known);
  expect(edit_review(id, "\"x.v2\"", {.comments_enabled = false}),
         "PATCH /v1/social/reviews/" + A + R"( If-Match: "x.v2" {"comments_enabled":false})", known);
  expect(work_reviews(id, "abc", 20), "GET " + work + "/reviews?limit=20&cursor=abc", {{known}});
  const model::RatingView rating{.id = other, .work = {id}, .half_stars = 9};
  expect(my_rating(id), "GET " + work + "/my-rating", rating);
  expect(set_my_rating(id, {.half_stars = 0}), "PUT " + work + R"(/my-rating {"half_stars":0})", rating);
  expect(delete_my_rating(id), "DELETE " + work + "/my-rating");

  const model::ReadingStatus status{.work = {id}, .shelf = model::Shelf::read};
  expect(my_work_shelf(id), "GET " + work + "/my-status", status);
  expect(set_work_shelf(id, {.shelf = model::Shelf::reading, .progress_percent = 5}),
         "PUT " + work + R"(/my-status {"shelf":"reading","progress_percent":5,"announce":false})", status);
  expect(user_shelf("a b/c", model::Shelf::want_to_read, "abc", 12),
         "GET /v1/social/users/a+b%2Fc/shelves/want_to_read?limit=12&cursor=abc", {{status}});

  const std::string import = social + "me/imports/" + A;
  expect(import_status(id), "GET " + import, {.id = id, .rows = 3});
  const model::ImportedRowPage rows{.items = {{.id = other}}, .resume = "r"};
  expect(import_rows(id, {}, {}, {}), "GET " + import + "/rows", rows);
  expect(import_rows(id, 200, model::ImportOutcome::kept_existing, "a b"),
         "GET " + import + "/rows?limit=200&outcome=kept_existing&after=a+b", rows);

  const model::Page<model::DiscoveredClub> clubs{{{.club = {.id = id}}}};
  expect(friends_clubs(8, {}), "GET /v1/social/clubs/friends?limit=8", clubs);
  expect(popular_clubs({}, "c"), "GET /v1/social/clubs/popular?cursor=c", clubs);
  const std::string posts = "POST /v1/social/club-threads/" + A + "/posts";
  const model::ClubPost post{.id = other, .thread_id = id};
  expect(post_to_thread(id, {.body = "b"}, "key"), posts + R"( Idempotency-Key: key {"body":"b"})", post);
  expect(post_to_thread(id, {.body = "b"}, {}), posts + R"( {"body":"b"})", post);
  expect(club_pick_progress(id, other, {.percent = 40}),
         "PUT /v1/social/clubs/" + A + "/picks/" + B + R"(/my-progress {"percent":40,"finished":false})");

  const model::CreateUpload book{"00ff", 5, "a.epub", "application/epub+zip"};
  const std::string about = R"( Idempotency-Key: k {"blake3":"00ff","size":5,"filename":"a.epub",)"
                            R"("media_type":"application/epub+zip"})";
  expect(create_upload(book, "k"), "POST " + uploads + about, {.upload_id = id, .method = "PUT", .url = "u"});
  expect(create_upload_in_parts(book, "k"), "POST " + uploads + "/multipart" + about, {.upload_id = id});
  expect(upload_status(id), "GET " + uploads + "/" + A, {.upload_id = id, .part_size = 8});
  const std::uint16_t parts[] = {1, 2, 3};
  expect(part_urls(id, parts), "POST " + uploads + "/" + A + R"(/part-urls {"part_numbers":[1,2,3]})",
         {{{.part_number = 1}}});
  expect(complete_upload(id), "POST " + uploads + "/" + A + "/complete", {id, other});
  expect(complete_upload_in_parts(id), "POST " + uploads + "/" + A + "/complete {}", {id, other});
}

}  // namespace
