// All that is kept of a reader: as one file for them, and its end when they ask for that.
#include "core/base/time.h"
#include "core/model/account/account.h"
#include "local/clubs/clubs.h"
#include "local/social/asked.h"
#include "local/social/comments.h"
#include "local/social/lists.h"
#include "local/social/social.h"

namespace local::social {
namespace {

// 30 days, or 2,592,000 seconds, the unit of `asked_at`.
constexpr std::uint64_t grace_seconds = 30 * 24 * 3'600;

// Whether a row exists in `deletions` is the whole state: none means active, and one means
// pending, with the time it was asked for and the time it falls due. One asked for at second
// 1,000,000 is due at 3,592,000.
model::AccountDeletion deletion(Asked& asked) {
  if (!asked.profile(asked.viewer)) throw not_found("you have no profile");
  core::Statement row = asked.database.query("SELECT asked_at FROM deletions WHERE reader = ?", asked.viewer.text());
  if (!row.next()) return {model::AccountState::active};
  return {model::AccountState::pending_deletion, core::utc_text(row.integer(0)),
          core::utc_text(row.integer(0) + grace_seconds)};
}

// Turns each row into JSON by way of `make`. Rows that need no change are passed with
// std::identity.
template <class Rows, class Make>
json::Value list_of(const Rows& rows, Make make) {
  json::Value::List list;
  for (const auto& row : rows) list.push_back(json::to_value(make(row)));
  return list;
}

// Gathers everything under the viewer's own id and builds the file in one piece. The small
// functions at the top each read one kind of data, and the object at the end only names the parts.
json::Value archive(Asked& asked) {
  const auto own = [&](Kind kind, auto make) { return list_of(asked.posts({kind, asked.viewer}), make); };
  const auto people = [&](const std::vector<Tied>& ties) {
    return list_of(ties, [&](const Tied& tied) { return asked.summary(tied.reader); });
  };
  // For tables with one JSON record for a reader. The query must have a single placeholder, for
  // the reader; without a row the result is an empty value, so the key is still in the file.
  const auto stored = [&](const char* query) {
    core::Statement row = asked.database.query(query, asked.viewer.text());
    return row.next() ? record_of<json::Value>(row.text(0)) : json::Value();
  };
  const auto with_items = [&](const KeptList& kept) -> json::Value {
    return json::Value::Object{{"list", json::to_value(kept.list)},
                               {"items", list_of(list_items(asked, kept.list.id), std::identity())}};
  };
  // Follows are read in both directions, but mutes and blocks only as the viewer made them: the
  // file does not list who has muted or blocked the viewer.
  return json::Value::Object{
      {"exported_at", asked.now()},
      {"profile", json::to_value(asked.my_profile())},
      {"ratings", own(Kind::rating, [](const Post& post) { return record_of<json::Value>(post.record); })},
      {"shelves", own(Kind::status, [](const Post& post) { return record_of<json::Value>(post.record); })},
      {"custom_shelves", own_shelves(asked)},
      {"reviews", own(Kind::review, [&](const Post& post) { return review_of(asked, post); })},
      {"quotes", own(Kind::quote, [&](const Post& post) { return quote_of(asked, post); })},
      {"comments", list_of(own_comments(asked), std::identity())},
      {"lists", list_of(seen_lists(asked, asked.viewer), with_items)},
      {"clubs", clubs::own_clubs(asked)},
      {"following", people(asked.tied_by(asked.viewer, Tie::follows))},
      {"followers", people(asked.tied_to(asked.viewer, Tie::follows))},
      {"muted", people(asked.tied_by(asked.viewer, Tie::mutes))},
      {"blocked", people(asked.tied_by(asked.viewer, Tie::blocks))},
      {"notification_settings", stored("SELECT record FROM notification_settings WHERE reader = ?")},
      {"recommendation_settings", stored("SELECT record FROM recommendation_settings WHERE reader = ?")}};
}

}  // namespace

// Deletes all readers whose time is up, counting one that falls due in this very second.
void carry_out_deletions(const Community& community) {
  // Collected first, because the loop below deletes from the table that this query reads.
  std::vector<Id> due;
  for (core::Statement row = community.database.query("SELECT reader FROM deletions WHERE asked_at + ? <= ?",
                                                      grace_seconds, community.now_ms / 1000);
       row.next();)
    due.push_back(Id::parse(row.text(0)));
  for (const Id& reader : due) {
    // The same community seen as the leaving reader, so that what follows acts for them and not
    // for whoever is the viewer now.
    const Community theirs{community.database, community.catalog, reader, community.now_ms};
    for (const Post& post : theirs.posts({.reader = reader})) theirs.remove(post);
    clubs::forget_viewer(theirs);
    // Items and import rows are found through their list or import, so they must go before those
    // do, or the inner SELECT would find nothing. The other two remove the rows in which the
    // reader is the other side, which the loop by `reader` below does not reach.
    for (const char* rest : {"DELETE FROM list_items WHERE list IN (SELECT id FROM lists WHERE reader = ?1)",
                             "DELETE FROM import_rows WHERE import IN (SELECT id FROM imports WHERE reader = ?1)",
                             "DELETE FROM ties WHERE other = ?1", "DELETE FROM notifications WHERE actor = ?1"})
      community.database.run(rest, reader.text());
    // A table name cannot be bound as a parameter, so it is joined into the text; the names come
    // only from this list. `deletions` is last, so that a reader is still due next time if the
    // work breaks off before the end.
    for (const std::string table :
         {"lists", "imports", "ties", "notifications", "comments", "likes", "notification_settings", "push_devices",
          "declined", "recommendation_settings", "first_answers", "avatars", "profiles", "deletions"})
      community.database.run("DELETE FROM " + table + " WHERE reader = ?", reader.text());
  }
}

void add_account_data(Routes& routes) {
  add(routes, "GET /me/export", archive);
  add(routes, "GET /me/deletion", [](Asked& asked) {
    const model::AccountDeletion now = deletion(asked);
    // When rephrasing, the lack of a request is told as not found instead of as an active account.
    if (asked.request.state.rephrases && now.state == model::AccountState::active) throw not_found("none is asked for");
    return now;
  });
  add(routes, "POST /me/deletion", [](Asked& asked) {
    // IGNORE skips a row that would break a unique key, so asking again does not move the first
    // date.
    asked.database.run("INSERT OR IGNORE INTO deletions VALUES (?, ?)", asked.viewer.text(), asked.now_ms / 1000);
    return deletion(asked);
  });
  add(routes, "DELETE /me/deletion", [](Asked& asked) {
    // Without a row this deletes nothing, so withdrawing twice does no harm, and the reply is then
    // that the account is active.
    asked.database.run("DELETE FROM deletions WHERE reader = ?", asked.viewer.text());
    return deletion(asked);
  });
}

}  // namespace local::social
