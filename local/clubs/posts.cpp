// The threads of a club, and what is said in them.
#include "core/model/clubs/forms.h"
#include "core/model/social/handle.h"
#include "core/model/social/quote.h"
#include "local/clubs/clubs.h"
#include "local/social/social.h"

namespace local::clubs {
namespace {

using model::NotificationKind;

// Reads by position, so a query whose rows come here must select number, reader, record in this
// order.
Post read_post(core::Statement& row) {
  return {row.integer(0), Id::parse(row.text(1)), social::record_of<model::ClubPost>(row.text(2))};
}

std::optional<Post> find_post(const Community& community, const Id& id) {
  core::Statement row =
      community.database.query("SELECT number, reader, record FROM club_posts WHERE id = ?", id.text());
  return row.next() ? std::optional(read_post(row)) : std::nullopt;
}

// What a hidden one says is left to its author and the moderators.
model::ClubPost post_of(const Club& club, const Post& post) {
  const Community& community = club.community;
  model::ClubPost record = post.record;
  record.author = person(community, post.by);
  std::tie(record.like_count, record.liked_by_me) = community.likes(record.id);
  // Cleared in the copy, not in the stored row. Author, likes and the hidden mark still go out, so
  // the post keeps its place in the thread.
  if (record.hidden && post.by != community.viewer && !club.may(&May::moderate))
    record.body.clear(), record.quote.reset(), record.mentions.clear();
  return record;
}

model::Page<model::ClubThread> threads(Asked& asked) {
  const Club club = open(asked, &May::read);
  model::Page<model::ClubThread> page;
  for (const model::ClubThread& thread : club.threads) page.items.push_back(thread_of(club, thread));
  return page;
}

// A cursor is the number of the last post given out.
model::ClubPostPage posts(Asked& asked) {
  const Club club = open(asked, &May::read);
  model::ClubPostPage page{thread_of(club, part(club.threads, asked.request.id()))};
  // Starts at the cursor, or at 0 for the first page. The query asks for numbers above it, so the
  // last post given out does not come twice.
  std::int64_t last = number_of(asked.request, "cursor", 0);
  core::Statement row = asked.database.query(
      "SELECT number, reader, record FROM club_posts WHERE thread = ? AND number > ? ORDER BY number",
      page.thread.id.text(), last);
  // Reads one post past a full page to learn whether there is more. With a limit of 2 and posts 4,
  // 7 and 9, the page holds 4 and 7, and 9 sets the cursor to "7". If 7 were the last, there would
  // be no cursor.
  while (!page.next_cursor && row.next()) {
    const Post post = read_post(row);
    // Skipped before counting, so posts by readers whom the viewer doesn't hear don't make a page
    // shorter.
    if (!asked.hears(post.by)) continue;
    if (page.items.size() == asked.limit())
      page.next_cursor = std::to_string(last);
    else
      page.items.push_back(post_of(club, post)), last = post.number;
  }
  return page;
}

void delete_post(Asked& asked) {
  // The path names just the post, so it is read first and its thread leads to the club.
  const Post post = stored_post(asked, asked.request.id());
  const Club club = open(asked, post.record.thread_id, &May::participate);
  // Holds for moderators too: the right to moderate is not asked about here.
  if (post.by != asked.viewer) throw forbidden("only its author may delete a post");
  asked.database.run("DELETE FROM club_posts WHERE number = ?", post.number);
  // The likes are rows of their own and are deleted with the post. Replies stay and keep the id of
  // the parent that is gone.
  asked.database.run("DELETE FROM likes WHERE post = ?", post.record.id.text());
  club.save(ClubChange::post, post.record.thread_id);
}

void like(Asked& asked, bool is_liked) {
  const model::ClubPost post = stored_post(asked, asked.request.id()).record;
  const Club club = open(asked, post.thread_id, &May::participate);
  // Saves just when set_liked returns true.
  if (asked.set_liked(post.id, is_liked)) club.save(ClubChange::post, post.thread_id);
}

}  // namespace

Post stored_post(const Community& community, const Id& id) {
  if (auto post = find_post(community, id)) return *std::move(post);
  throw not_found("there is no such post");
}

model::ClubThread thread_of(const Club& club, model::ClubThread thread) {
  // Counts per reader, so that those whom the viewer doesn't hear can be left out. With 3 posts by
  // one reader and 2 by another who is not heard, the thread shows 3.
  core::Statement row = club.community.database.query(
      "SELECT reader, count(*), max(at) FROM club_posts WHERE thread = ? GROUP BY reader", thread.id.text());
  while (row.next()) {
    if (!club.community.hears(Id::parse(row.text(0)))) continue;
    thread.post_count += row.integer(1);
    // Times are compared as text. The empty text sorts before any time, so the first row that is
    // heard wins over a missing value.
    thread.last_post_at = std::max(thread.last_post_at.value_or(""), std::string(row.text(2)));
  }
  // Threads without a pick are open to all who may read. For those of a pick this sets false, and
  // it stays so for a viewer who has reported no progress.
  thread.unlocked = !thread.pick_id;
  if (!thread.pick_id) return thread;
  const Pick& pick = part(club.picks, *thread.pick_id);
  // Changes the copy that was passed in, so the stored title stays the plain label and the suffix
  // does not pile up.
  if (thread.kind == model::ThreadKind::section && pick.record.state != model::PickState::current)
    thread.title += " · " + pick.record.work.title;  // else several have the same
  if (const auto mine = pick.progress.find(club.community.viewer); mine != pick.progress.end())
    thread.unlocked = model::thread_unlocked(thread.kind, thread.section_position, model::schedule_of(pick.record),
                                             model::progress_value(mine->second));
  return thread;
}

model::ClubPost create_post(const Club& club, const Id& id, const model::CreateClubPost& wish) {
  const Community& community = club.community;
  const model::ClubThread& thread = part(club.threads, id);
  if (thread.locked) throw forbidden("this thread is locked");
  model::ClubPostInput input{wish.body, wish.parent_id};
  if (wish.quote) input.quote = {wish.quote->text, wish.quote->location_label};
  // Cleaned before anything is stored. Body and quote are taken from the result below, not from
  // the wish.
  const model::CreateClubPost clean = passed(model::clean_post(input, social::longest_quote));
  // A reply that was written offline is taken though its parent has gone meanwhile.
  const std::optional<Post> parent = find_post(community, wish.parent_id.value_or(Id()));
  // Can be checked just for a parent that still exists. One that is gone stays in parent_id, but
  // nobody is told of a reply.
  if (parent && parent->record.thread_id != id) throw invalid("a reply belongs into the thread of its parent");

  model::ClubPost post{.id = Id::at(community.now_ms),
                       .thread_id = id,
                       .parent_id = wish.parent_id,
                       .body = clean.body,
                       .mentions = model::mentions(clean.body),
                       .created_at = community.now()};
  if (clean.quote) {
    post.quote = {clean.quote->text, passed(model::validate_quote_location(clean.quote->location_label.value_or("")))};
    // In a thread of a pick the quote is credited to that pick's book, in the general thread to
    // the current one. With neither, the quote keeps its place but has no attribution.
    if (const Pick* pick = thread.pick_id ? &part(club.picks, *thread.pick_id) : club.current_pick())
      post.quote->attribution =
          model::quote_attribution(pick->record.work.title, pick->record.authors, post.quote->location_label);
  }
  // Thread, reader and time are also inside the record. They have columns of their own so that
  // thread_of and posts can filter and group in SQL.
  community.database.run("INSERT INTO club_posts(id, club, thread, reader, at, record) VALUES (?, ?, ?, ?, ?, ?)",
                         post.id.text(), club.id().text(), id.text(), community.viewer.text(), post.created_at,
                         json::encode(post));
  // The row is stored before the save and the notices, so the post that they point to exists by
  // then.
  club.save(ClubChange::post, id);
  club.announce(posts_item(club.id(), post.created_at), "club_posts");
  const auto tell = [&](const Id& reader, const char* deed, NotificationKind kind) {
    if (!community.is(reader, social::Tie::mutes, community.viewer))  // to whom the post is not shown
      club.notify(reader, deed, {.kind = kind, .club_post_id = post.id, .club_thread_id = id});
  };
  if (parent) tell(parent->by, "replied to you in", NotificationKind::club_reply);
  // The parent's author has been told of the reply already. A reply that also mentions that author
  // by handle sends one notice, not two.
  for (const std::string& handle : post.mentions)
    if (const Id reader = community.owner_of(handle); !parent || reader != parent->by)
      tell(reader, "mentioned you in", NotificationKind::club_mention);
  // post_of does not look at the number, so 0 will do and the row need not be read back.
  return post_of(club, {0, community.viewer, post});
}

void add_posts(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/{id}/threads", threads);
  add(routes, "GET /club-threads/{id}/posts", posts);
  add(routes, "POST /club-threads/{id}/posts", [](Asked& asked) {
    const Club club = open(asked, &May::participate);
    asked.status = 201;
    return create_post(club, asked.request.id(), asked.body<model::CreateClubPost>());
  });
  add(routes, "DELETE /club-posts/{id}", delete_post);
  // PUT and DELETE state the wanted result, and both end in the same function.
  add(routes, "PUT /club-posts/{id}/like", [](Asked& asked) { like(asked, true); });
  add(routes, "DELETE /club-posts/{id}/like", [](Asked& asked) { like(asked, false); });
}

}  // namespace local::clubs
