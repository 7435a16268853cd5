/*
 * Stores profiles, ties between readers, posts and likes, and decides what one reader may see of
 * another. Every visibility question comes down to sight, which weighs blocks, follows, the
 * account's setting and the post's audience. Posts are read from the table without that rule and
 * filtered afterwards, so stored_posts must not be handed to a viewer directly. Changes to posts
 * go through store and remove, which report the difference to the feed before the rows change.
 */
#include "local/social/community.h"

#include <algorithm>
#include <utility>

#include "core/base/time.h"
#include "core/model/social/handle.h"
#include "local/matches.h"
#include "local/social/feed.h"

namespace local::social {
namespace {

using core::ErrorCategory;
using model::Audience;

// Expects the number in the first column and the reader's id in the second, whichever side of the
// tie that is.
std::vector<Tied> tied(core::Statement row) {
  std::vector<Tied> all;
  while (row.next()) all.push_back({row.integer(0), Id::parse(row.text(1))});
  return all;
}

// Returns posts regardless of who asks. WHERE 1 lets each condition begin with AND, and lets an
// empty wish return every post.
std::vector<Post> stored_posts(core::Database& database, const Wanted& wanted) {
  std::string sql = "SELECT number, id, kind, reader, work, audience, at, record FROM posts WHERE 1";
  std::vector<core::SqlValue> values;
  // Adds a condition and its value together, so that placeholders and values stay in the same
  // order.
  const auto narrow = [&](const char* condition, core::SqlValue value) {
    sql += condition;
    values.push_back(value);
  };
  // The kind is optional because Kind::rating is 0 and a real value. An empty Id adds no condition
  // at all, so a caller that means one post must hold a real id.
  if (wanted.kind) narrow(" AND kind = ?", std::to_underlying(*wanted.kind));
  if (wanted.reader) narrow(" AND reader = ?", wanted.reader.text());
  if (wanted.work) narrow(" AND work = ?", wanted.work.text());
  if (wanted.id) narrow(" AND id = ?", wanted.id.text());
  std::vector<Post> posts;
  for (core::Statement row = database.start(sql + " ORDER BY number DESC", values); row.next();) {
    posts.push_back({row.integer(0), Id::parse(row.text(1)), Kind(row.integer(2)), Id::parse(row.text(3)),
                     Id::parse(row.text(4)), record_of<Audience>(row.text(5)), std::string(row.text(6)),
                     std::string(row.text(7))});
  }
  return posts;
}

}  // namespace

Refused invalid(std::string why) { return refused(422, "invalid-input", ErrorCategory::invalid_input, std::move(why)); }

// Can run at each start, as what exists is left alone; for the same reason a column added here
// does not reach a table that already exists. AUTOINCREMENT never gives a number out twice, which
// the order by number and the cursors build on. The unique keys are what INSERT OR IGNORE and
// INSERT OR REPLACE elsewhere depend on.
void Community::prepare(core::Database& database) {
  database.script(
      "CREATE TABLE IF NOT EXISTS profiles(reader TEXT PRIMARY KEY, handle TEXT UNIQUE, record TEXT);"
      "CREATE TABLE IF NOT EXISTS avatars(reader TEXT PRIMARY KEY, motif TEXT);"
      "CREATE TABLE IF NOT EXISTS ties(number INTEGER PRIMARY KEY AUTOINCREMENT, reader TEXT, tie INTEGER, other TEXT,"
      " UNIQUE(reader, tie, other));"
      "CREATE TABLE IF NOT EXISTS posts(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, kind INTEGER,"
      " reader TEXT, work TEXT, audience TEXT, at TEXT, record TEXT);"
      "CREATE INDEX IF NOT EXISTS posts_of_work ON posts(work, kind, reader);"
      "CREATE TABLE IF NOT EXISTS likes(post TEXT, reader TEXT, PRIMARY KEY(post, reader));"
      "CREATE TABLE IF NOT EXISTS declined(reader TEXT, what TEXT, PRIMARY KEY(reader, what));"
      "CREATE TABLE IF NOT EXISTS recommendation_settings(reader TEXT PRIMARY KEY, record TEXT);"
      "CREATE TABLE IF NOT EXISTS comments(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, review TEXT,"
      " reader TEXT, path TEXT, record TEXT);"
      "CREATE INDEX IF NOT EXISTS comments_of_review ON comments(review, path);"
      "CREATE TABLE IF NOT EXISTS lists(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, reader TEXT,"
      " record TEXT);"
      "CREATE TABLE IF NOT EXISTS list_items(list TEXT, work TEXT, record TEXT, PRIMARY KEY(list, work));"
      "CREATE TABLE IF NOT EXISTS notifications(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, reader TEXT,"
      " actor TEXT, at TEXT, is_read INTEGER, record TEXT);"
      "CREATE INDEX IF NOT EXISTS notifications_of_reader ON notifications(reader);"
      "CREATE TABLE IF NOT EXISTS notification_settings(reader TEXT PRIMARY KEY, record TEXT);"
      "CREATE TABLE IF NOT EXISTS push_devices(token TEXT PRIMARY KEY, id TEXT, reader TEXT);"
      "CREATE TABLE IF NOT EXISTS deletions(reader TEXT PRIMARY KEY, asked_at INTEGER);"
      "CREATE TABLE IF NOT EXISTS reports(id TEXT PRIMARY KEY, reader TEXT, at TEXT, record TEXT);"
      "CREATE TABLE IF NOT EXISTS first_answers(reader TEXT, key TEXT, request TEXT, status INTEGER, body TEXT,"
      " PRIMARY KEY(reader, key))");
}

std::string Community::now() const { return core::utc_text(now_ms / 1000); }

// The order of the tests is the rule. A block by the owner comes first and hides everything; the
// viewer's own things come before the audience test, so private ones stay visible to their owner.
Sight Community::sight(const Id& owner, Audience audience) const {
  const auto theirs = profile(owner);
  // A viewer without a profile gets nothing even of themselves.
  if (!theirs || is(owner, Tie::blocks, viewer)) return Sight::nothing;
  if (owner == viewer) return Sight::all;
  if (is(viewer, Tie::blocks, owner)) return Sight::profile;
  // Private things show no more than the name, to followers as well.
  if (audience == Audience::private_) return Sight::name;
  // Both the post and the account must be public to be open. A public post of a private account is
  // seen in full by followers, while others get only the name.
  const bool is_open = audience == Audience::public_ && theirs->account_visibility == model::AccountVisibility::public_;
  return is_open || is(viewer, Tie::follows, owner) ? Sight::all : Sight::name;
}

bool Community::hears(const Id& writer) const {
  return sight(writer) >= Sight::name && !is(viewer, Tie::mutes, writer);
}

std::optional<model::MyProfile> Community::profile(const Id& reader) const {
  core::Statement row = database.query("SELECT record FROM profiles WHERE reader = ?", reader.text());
  return row.next() ? std::optional(record_of<model::MyProfile>(row.text(0))) : std::nullopt;
}

model::MyProfile Community::my_profile() const {
  if (auto mine = profile(viewer)) return std::move(*mine);
  throw refused(409, "profile-required", ErrorCategory::conflict, "create a social profile first");
}

// Throws when the reader has no profile, so ask only for readers known to have one.
model::ProfileSummary Community::summary(const Id& reader) const {
  const model::MyProfile theirs = profile(reader).value();
  return {theirs.handle, theirs.display_name};
}

Id Community::owner_of(std::string_view handle) const {
  core::Statement row = database.query("SELECT reader FROM profiles WHERE handle = ?", model::lookup_handle(handle));
  return row.next() ? Id::parse(row.text(0)) : Id();
}

// A missing handle gives an empty Id, whose sight is nothing, so it ends in the same refusal as an
// owner who has blocked the viewer. The 403 comes only when the name may be known but more was
// asked for.
Id Community::reader(std::string_view handle, Sight at_least) const {
  Id owner = owner_of(handle);
  const Sight seen = sight(owner);
  if (owner && seen >= at_least) return owner;
  if (seen == Sight::name) throw refused(403, "private-account", ErrorCategory::forbidden, "this account is private");
  if (seen == Sight::profile) throw not_found("you have blocked this reader");
  throw not_found("there is no such reader");
}

// The catalog is asked first and the table of new works second. An empty author adds no entry, so
// authors may be empty.
sample::Work Community::work(const Id& id) const {
  const auto found = std::ranges::find(catalog.works, id, &sample::Work::id);
  if (found != catalog.works.end()) return *found;
  core::Statement row = database.query("SELECT title, author, year FROM new_works WHERE id = ?", id.text());
  if (!row.next()) throw not_found("the catalog has no such work");
  sample::Work made{.title = std::string(row.text(0)), .year = std::string(row.text(2)), .traits = sample::no_picture};
  if (!row.text(1).empty()) made.authors.emplace_back(row.text(1));
  return made;
}

// Ties have a direction: reader is the one who follows, mutes or blocks, and other is the one it
// is done to.
bool Community::is(const Id& reader, Tie tie, const Id& other) const {
  return database
      .query("SELECT 1 FROM ties WHERE reader = ? AND tie = ? AND other = ?", reader.text(), std::to_underlying(tie),
             other.text())
      .next();
}

bool Community::set(const Id& reader, Tie tie, const Id& other, bool is_tied) const {
  // The number of changed rows tells whether the tie is new or gone: an ignored insert and a
  // delete without a match both give 0.
  return database.run(is_tied ? "INSERT OR IGNORE INTO ties(reader, tie, other) VALUES (?, ?, ?)"
                              : "DELETE FROM ties WHERE reader = ? AND tie = ? AND other = ?",
                      reader.text(), std::to_underlying(tie), other.text()) > 0;
}

std::vector<Tied> Community::tied_by(const Id& reader, Tie tie) const {
  return tied(database.query("SELECT number, other FROM ties WHERE reader = ? AND tie = ? ORDER BY number DESC",
                             reader.text(), std::to_underlying(tie)));
}

std::vector<Tied> Community::tied_to(const Id& other, Tie tie) const {
  return tied(database.query("SELECT number, reader FROM ties WHERE other = ? AND tie = ? ORDER BY number DESC",
                             other.text(), std::to_underlying(tie)));
}

std::vector<Post> Community::posts(const Wanted& wanted) const {
  std::vector<Post> all = stored_posts(database, wanted);
  std::erase_if(all, [&](const Post& post) { return !sees(post.reader, post.audience); });
  return all;
}

std::optional<Post> Community::post(const Wanted& wanted) const {
  std::vector<Post> all = posts(wanted);
  return all.empty() ? std::nullopt : std::optional(std::move(all.front()));
}

// Leaves out only the private posts of others and asks neither follows nor blocks. The result may
// hold posts that the viewer must not read, so use it for totals and not for lists.
std::vector<Post> Community::counted_posts(Kind kind, const Id& work) const {
  std::vector<Post> all = stored_posts(database, {.kind = kind, .work = work});
  std::erase_if(all, [&](const Post& post) { return post.audience == Audience::private_ && post.reader != viewer; });
  return all;
}

void Community::store(const Post& post) const {
  if (!is_quiet) {
    // The earlier version has to be read before the REPLACE below overwrites it.
    const std::vector<Post> before = stored_posts(database, {.id = post.id});
    tell_change(*this, before.empty() ? std::nullopt : std::optional(before[0]), post);
    link_suggested(catalog, database, post.reader, post.work, now_ms);
  }
  // Number 0 becomes NULL, and SQLite then assigns the next number. A post passed with its old
  // number keeps its place in the order; one with a known id but number 0 replaces the old row and
  // moves to the top.
  database.run("INSERT OR REPLACE INTO posts VALUES (nullif(?, 0), ?, ?, ?, ?, ?, ?, ?)", post.number, post.id.text(),
               std::to_underlying(post.kind), post.reader.text(), post.work.text(), json::encode(post.audience),
               post.at, post.record);
}

void Community::remove(const Post& post) const {
  // The id is unique, so this runs once, or not at all when the post is already gone. It needs the
  // row, so it stands before the deletes.
  for (const Post& before : stored_posts(database, {.id = post.id})) tell_change(*this, before, {});
  database.run("DELETE FROM posts WHERE id = ?", post.id.text());
  database.run("DELETE FROM likes WHERE post = ?", post.id.text());
  database.run("DELETE FROM comments WHERE review = ?", post.id.text());
}

std::pair<std::uint64_t, bool> Community::likes(const Id& post) const {
  // The comparison is 1 on the viewer's own row and 0 on others. Without likes the sum is NULL,
  // which ifnull turns into 0; the count still gives one row, so next needs no check.
  core::Statement row = database.query("SELECT count(*), ifnull(sum(reader = ?), 0) FROM likes WHERE post = ?",
                                       viewer.text(), post.text());
  row.next();
  return {static_cast<std::uint64_t>(row.integer(0)), row.integer(1) > 0};
}

bool Community::set_liked(const Id& post, bool is_liked) const {
  // Both statements take the post first and the reader second, so one list of values serves both.
  return database.run(
             is_liked ? "INSERT OR IGNORE INTO likes VALUES (?, ?)" : "DELETE FROM likes WHERE post = ? AND reader = ?",
             post.text(), viewer.text()) > 0;
}

}  // namespace local::social
