/*
 * Keeps likes and threaded comments, and tells readers about both. A comment's place in its thread
 * is a text path, so a plain sort by path yields the reading order that both paging and the first
 * comment use. Each listing or count for a viewer passes the writers through hears, and a new
 * comment or like updates the counts before it notifies anybody.
 */
#include "local/social/comments.h"

#include <set>

#include "core/base/enumeration.h"
#include "core/model/social/content.h"
#include "local/social/asked.h"
#include "local/social/feed.h"
#include "local/social/notifications.h"

namespace local::social {
namespace {

using core::ErrorCategory;
using model::Comment;
using model::NotificationKind;

// A path is the parent's path and then the comment's own number, so paths sort as the thread reads.
constexpr std::size_t step_of_path = 10;

// A row of the comments table. An empty one stands for the absent parent of a top-level comment:
// no reader, and a path of length 0.
struct Said {
  Id reader;
  std::string path;
  Comment comment;  // without its author
};

// The column name is pasted into the SQL, so it must be a literal of this code and never text from
// a request; the id is bound.
std::vector<Said> said(const Community& community, const std::string& column, const Id& id) {
  std::vector<Said> all;
  core::Statement row = community.database.query(
      "SELECT reader, path, record FROM comments WHERE " + column + " = ? ORDER BY path", id.text());
  while (row.next()) all.push_back({Id::parse(row.text(0)), std::string(row.text(1)), record_of<Comment>(row.text(2))});
  return all;
}

// The author is looked up at each reading and not stored, so a changed display name shows on old
// comments too. The writer must have a profile, or summary throws.
Comment signed_by(const Community& community, const Id& writer, Comment comment) {
  comment.author = community.summary(writer);
  return comment;
}

// The lookup goes through the viewer's sight, so a hidden review is answered just like a missing
// one.
Post seen_review(const Asked& asked) {
  if (auto post = asked.post({.kind = Kind::review, .id = asked.request.id()})) return std::move(*post);
  throw not_found("there is no such review");
}

// "Ann Lee liked your review of Persuasion"
void tell(const Community& community, const Id& reader, const std::string& act, const Post& post,
          model::Notification notification) {
  // A reader who mutes the viewer hears nothing of what the viewer does.
  if (community.is(reader, Tie::mutes, community.viewer)) return;
  notification.work = {post.work, community.work(post.work).title};
  notification.text = community.my_profile().display_name + " " + act + " " + notification.work->title;
  notify(community, reader, std::move(notification));
}

// The cursor is the path of the last comment given out. Paths sort as text and none is empty, so a
// missing cursor starts at the top.
model::Page<Comment> thread(Asked& asked) {
  const std::size_t most = asked.limit();
  std::string last = asked.request.query["cursor"];
  model::Page<Comment> page;
  for (const Said& one : said(asked, "review", seen_review(asked).id)) {
    // Unheard writers are skipped before the page is measured, so they take no place on it, and a
    // next cursor is given only when another comment can really be shown.
    if (one.path <= last || !asked.hears(one.reader)) continue;
    if (page.items.size() == most) {
      page.next_cursor = last;
      break;
    }
    page.items.push_back(signed_by(asked, one.reader, one.comment));
    last = one.path;
  }
  return page;
}

// Its replies stay.
void delete_comment(Asked& asked) {
  // The writer may delete, and so may the owner of the review. Somebody who cannot see the review
  // is told that the comment does not exist; only one who can see it learns that it is forbidden.
  // Replies hold their whole path as text, so they keep their place when the parent's row is gone.
  const std::vector<Said> found = said(asked, "id", asked.request.id());
  if (found.empty()) throw not_found("there is no such comment");
  const Comment& comment = found[0].comment;
  if (found[0].reader != asked.viewer) {
    const auto review = asked.post({.id = comment.review_id});
    if (!review) throw not_found("there is no such comment");
    if (review->reader != asked.viewer)
      throw refused(403, "not-yours", ErrorCategory::forbidden, "only its writer or the review's may do that");
  }
  asked.database.run("DELETE FROM comments WHERE id = ?", comment.id.text());
  if (const auto review = asked.post({.id = comment.review_id})) tell_counts(asked, *review);
}

}  // namespace

void like_post(const Community& community, const Post& post, bool is_liked) {
  // False means that nothing changed, so a repeated like neither sends the counts nor notifies
  // again.
  if (!community.set_liked(post.id, is_liked)) return;
  tell_counts(community, post);
  if (!is_liked) return;
  // Indexed by Kind, so the order must follow that enumeration.
  static constexpr const char* things[] = {"rating of", "review of", "", "update on", "quote from"};
  model::Notification like{.kind = NotificationKind::like};
  (post.kind == Kind::review ? like.review_id : post.kind == Kind::quote ? like.quote_id : like.activity_id) = post.id;
  tell(community, post.reader, std::string("liked your ") + core::row_of(things, post.kind), post, std::move(like));
}

Comment post_comment(const Community& community, const Post& review, const model::CreateComment& wish) {
  if (!record_of<model::Review>(review.record).comments_enabled)
    throw refused(403, "comments-disabled", ErrorCategory::forbidden, "comments are turned off");
  const model::ValidComment valid = passed(model::validate_comment(wish.body));
  // Stays empty without a parent_id, which gives depth 0, a path of one step and nobody to tell of
  // a reply.
  Said parent;
  if (wish.parent_id) {
    const std::vector<Said> found = said(community, "id", *wish.parent_id);
    // The parent must stand beneath the same review, and its writer must be at least visible by
    // name.
    if (found.empty() || found[0].comment.review_id != review.id || community.sight(found[0].reader) < Sight::name)
      throw not_found("the comment that you answer is not there");
    parent = found[0];
  }
  const Comment comment{.id = Id::at(community.now_ms),
                        .review_id = review.id,
                        .parent_id = wish.parent_id,
                        .depth = static_cast<std::uint32_t>(parent.path.size() / step_of_path),
                        .body = valid.body,
                        .created_at = community.now()};
  community.database.run("INSERT INTO comments(id, review, reader, record) VALUES (?, ?, ?, ?)", comment.id.text(),
                         review.id.text(), community.viewer.text(), json::encode(comment));
  // The path needs the row's number, which exists only after the insert. Comment 12 at the top
  // gets 0000000012; a reply numbered 15 gets 00000000120000000015. The zeros make text order
  // agree with number order, and the parent's path of 10 characters gives the reply depth 10 / 10
  // = 1.
  community.database.run("UPDATE comments SET path = ? || printf('%0*d', ?, number) WHERE id = ?", parent.path,
                         static_cast<std::int64_t>(step_of_path), comment.id.text());

  tell_counts(community, review);

  std::set<Id> told;  // each once, and only who may read it
  const auto tell_once = [&](const Id& reader, NotificationKind kind, const char* act) {
    // The same community seen with that reader as viewer, so sees asks whether they may read the
    // review, not whether the writer may.
    const Community theirs{community.database, community.catalog, reader, community.now_ms};
    if (reader && told.insert(reader).second && theirs.sees(review.reader, review.audience))
      tell(community, reader, act, review, {.kind = kind, .review_id = review.id, .comment_id = comment.id});
  };
  // The order of these calls decides which notice wins: somebody who wrote both the parent and the
  // review, or is mentioned too, gets the reply alone. A handle that nobody owns yields an empty
  // Id and is passed over.
  tell_once(parent.reader, NotificationKind::reply, "replied to your comment on");
  tell_once(review.reader, NotificationKind::comment, "commented on your review of");
  for (const std::string& handle : valid.mentions)
    tell_once(community.owner_of(handle), NotificationKind::mention, "mentioned you in a comment on");
  return signed_by(community, community.viewer, comment);
}

std::uint64_t count_comments(const Community& community, const Id& review) {
  std::uint64_t count = 0;
  // Grouping by writer means that hears is asked once for each writer, by the same rule as in
  // thread, so count and list agree.
  core::Statement row =
      community.database.query("SELECT reader, count(*) FROM comments WHERE review = ? GROUP BY reader", review.text());
  while (row.next())
    if (community.hears(Id::parse(row.text(0)))) count += row.integer(1);
  return count;
}

// If the opening comment is by somebody the viewer does not hear, this can be a reply to it.
std::optional<Comment> first_comment(const Community& community, const Id& review) {
  for (const Said& one : said(community, "review", review))
    if (community.hears(one.reader)) return signed_by(community, one.reader, one.comment);
  return {};
}

std::vector<Comment> own_comments(const Community& community) {
  std::vector<Comment> all;
  for (const Said& one : said(community, "reader", community.viewer))
    all.push_back(signed_by(community, one.reader, one.comment));
  return all;
}

void add_comments(Routes& routes) {
  add(routes, "PUT /reviews/{id}/like", [](Asked& asked) { like_post(asked, seen_review(asked), true); });
  add(routes, "DELETE /reviews/{id}/like", [](Asked& asked) { like_post(asked, seen_review(asked), false); });
  add(routes, "GET /reviews/{id}/comments", thread);
  add(routes, "POST /reviews/{id}/comments", [](Asked& asked) {
    // answer_once reads the status after the handler has returned, and stores it with the body.
    asked.status = 201;
    return post_comment(asked, seen_review(asked), asked.body<model::CreateComment>());
  });
  add(routes, "DELETE /comments/{id}", delete_comment);
}

}  // namespace local::social
