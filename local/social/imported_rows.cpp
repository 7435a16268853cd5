/*
 * Brings the rows of a reader's history into their library and posts, and can take them back.
 * history_row turns a parsed row into a HistoryRow, which carries what is to land and later also
 * what landing did. Shelving reads the library once, when made; land then finds the work and
 * writes through post, which keeps the maps up to date for the rows that follow. take_back relies
 * on the notes in the row and on the table imported_posts, so it needs the row as land left it.
 */
#include "local/social/imported_rows.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/json/codec.h"
#include "core/model/library/texts.h"
#include "core/model/social/markdown.h"
#include "core/sync/collection.h"
#include "core/sync/layered.h"
#include "core/sync/reading.h"
#include "core/sync/session.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "local/catalog.h"
#include "local/matches.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local::social {

using model::ImportMatchedBy;
using model::ImportOutcome;

JSON_RECORD(Filed, F(shelf), F(add))
JSON_RECORD(EarlierRead, F(started_on), F(finished_on), F(session))
JSON_RECORD(HistoryRow, F(shown), F(isbn), F(review), F(started_on), F(finished_on), F(year), F(note), F(spoiler),
            F(refusal), F(has_left_note), F(has_set_status, dflt), F(filed), F(earlier, dflt))

namespace {

// A post that the reader changes gets a new number, and is the import's no longer.
bool is_from(const Community& community, const HistoryRow& row, const Post& post) {
  return community.database
      .query("SELECT 1 FROM imported_posts WHERE number = ? AND row = ?", post.number, row.shown.id.text())
      .next();
}

// From a row of the same history, which has another edition of the book.
bool is_from_edition(const Community& community, const HistoryRow& row, const Post& post) {
  return community.database
      .query(
          "SELECT 1 FROM imported_posts JOIN import_rows ON id = row WHERE imported_posts.number = ?1 AND id <> ?2 AND "
          "import = (SELECT import FROM import_rows WHERE id = ?2)",
          post.number, row.shown.id.text())
      .next();
}

// The audience stands in the post and again inside its record. This copies the post's into the
// record, so the post's has to be set first.
template <class Record>
std::string with_audience(const Post& post) {
  auto record = record_of<Record>(post.record);
  record.audience = post.audience;
  return json::encode(record);
}

// Other programs keep their reviews as HTML, which a post may not have.
std::optional<std::string> review_text(const std::optional<std::string>& review) {
  // Text that already passes as a post stays as it is. Otherwise its paragraphs are kept with a
  // blank line between them, and if nothing remains the row has no review.
  if (!review || model::parse_post(*review)) return review;
  std::string text = core::joined(model::paragraphs(*review), "\n\n");
  return text.empty() ? std::nullopt : std::optional(std::move(text));
}

// The one under which another history, or calibre, has brought the book. Where both titles have something in brackets,
// these may be two volumes, and so are two rows of one history. A title that another author has there gets the author's
// name, since works are told apart by their titles.
std::string title_of_new_work(core::Database& database, const model::ImportedRow& row, const std::string& author) {
  // Searches the encoded rows for the encoded title, so escapes agree, and the closing quotation
  // mark keeps Emma from being found in a longer title that begins with it.
  const auto is_beside = [&](const std::string& title) {
    return database
        .query(
            "SELECT 1 FROM import_rows WHERE import = (SELECT import FROM import_rows WHERE id = ?1) AND id <> ?1 "
            "AND instr(record, ?2)",
            row.id.text(), "\"title\":" + json::encode(title))  // the row's own, or that of its work
        .next();
  };
  // The very same title is taken at once, even if another row has it. One that differs is taken
  // only if at most one of the two has brackets and no other row of this history names it.
  for (const std::string& known : new_works(database, row.title, author)) {
    if (known == row.title) return known;
    if ((!known.contains(" (") || !row.title.contains(" (")) && !is_beside(known)) return known;
  }
  // If Poems is taken and another row of this history has it too, the new work becomes Poems
  // (Author), and so gets an id of its own. Without an author the title stays as it is.
  const bool is_taken =
      database.query("SELECT 1 FROM new_works WHERE id = ?", sample::Work{row.title}.id().text()).next();
  return is_taken && !author.empty() && is_beside(row.title) ? row.title + " (" + author + ")" : row.title;
}

// Neither is the book linked with a work, nor has the reader refused one.
bool is_undecided(const model::EntityState& book) {
  const auto suggestion = book.fields.find("catalog_suggestion");
  return !book.fields.contains("catalog_link") &&
         (suggestion == book.fields.end() || !suggestion->second.value.is_null());
}

}  // namespace

bool is_imported(const Community& community, const Post& post) {
  return community.database.query("SELECT 1 FROM imported_posts WHERE number = ?", post.number).next();
}

// Touches no database. The days of at most one read go to the status; the other reads go to
// earlier, to become sessions.
HistoryRow history_row(const model::ImportRow& row, std::uint64_t now_ms) {
  HistoryRow made{.shown = {.id = Id::at(now_ms),
                            .line = row.line,
                            .title = row.title,
                            .authors = row.authors,
                            .shelf = row.shelf,
                            .shelves = row.tags,
                            .half_stars = row.half_stars},
                  .isbn = row.isbn,
                  .review = review_text(row.review),
                  .year = row.year,
                  .note = row.private_note,
                  .spoiler = row.spoiler || row.review.value_or("").contains("<spoiler>")};
  if (!row.shelf && !row.half_stars && !row.review && row.tags.empty())  // a bare title would leave no trace
    made.shown.shelf = model::Shelf::want_to_read;
  std::vector<model::ImportRead> reads = row.reads;  // those without a day stand last
  const bool is_read = row.shelf == model::Shelf::read;
  // As undated reads stand last, a finished first one means that there are finished reads at all.
  // The entry for the present try is then dropped: the latest finished one of an abandoned book,
  // else an undated one at the end. With 2020-05-01, 2021-06-01 and an undated read on a shelf for
  // books still being read, the two dated ones remain.
  if (!is_read && !reads.empty() && reads.front().finished) {  // one that was given up has a day, too
    if (row.shelf == model::Shelf::abandoned)
      reads.erase(std::ranges::max_element(reads, {}, &model::ImportRead::finished));
    else if (!reads.back().finished)
      reads.pop_back();
  }
  // An empty day compares as less than any other, so the latest finish wins. Off the read shelf
  // last is the end, and all reads go to earlier.
  const auto last = is_read ? std::ranges::max_element(reads, {}, &model::ImportRead::finished) : reads.end();
  // Finishes on 2019-01-02 and 2021-03-04 give the status the second and earlier the first; two
  // undated reads both go to earlier. There a start after its finish is dropped, and since an
  // empty finish is less than any start, an undated read keeps no start either.
  for (auto read = reads.begin(); read != reads.end(); ++read) {
    // Where no day is known, the status tells of one read, and of none beside others.
    if (read == last && (read->finished || reads.size() == 1))
      made.started_on = read->started, made.finished_on = read->finished;
    else
      made.earlier.push_back({read->started > read->finished ? std::nullopt : read->started, read->finished});
  }
  return made;
}

// Goes through the snapshot once and fills the maps that the other methods ask. emplace keeps the
// first value, and as books come before shelved works, the book's own status and note win.
Shelving::Shelving(const Community& community) : community_(community) {
  community_.is_quiet = true;
  for (const model::EntitySnapshot& entity : SyncLog(community.database, community.viewer).snapshot().entities) {
    const std::string* work = entity.entity == "shelved_work"
                                  ? &entity.entity_id
                                  : core::sync::value_of(entity.state, "catalog_link")["work_id"].text();
    if (entity.state.deleted) continue;
    const json::Value& said = core::sync::value_of(entity.state, "reading_status");
    const auto status = core::sync::read_status(said);
    // A book not yet tied to a work is kept by title and first author, under the key by which land
    // looks for the reader's own copy.
    if (entity.entity == "book" && is_undecided(entity.state)) {
      const auto day = [&](const char* field) {
        return core::sync::text_of(entity.state, field).transform([](const auto& time) { return time.substr(0, 10); });
      };
      if (const auto about = core::sync::layered_metadata(entity.state); about && !about->effective.authors.empty())
        copies_.emplace(match_key(about->effective.title, about->effective.authors[0].name),
                        Copy{Id::parse(entity.entity_id), about->effective, status, day("started_at"),
                             status == model::Shelf::read ? day("finished_at") : std::nullopt});
    }
    // Sessions name their work in work_id and not by a link, so they have to be looked at before
    // the check for a link passes them over.
    if (const auto of = core::sync::text_of(entity.state, "work_id"); of && entity.entity == "reading_session")
      (core::sync::text_of(entity.state, "finished_on") ? dated_ : counted_).insert(Id::parse(*of));
    if (!work) continue;
    const Id id = Id::parse(*work);  // books come first
    if (core::sync::text_of(entity.state, "finished_at")) dated_.insert(id);
    if (!said.is_null()) library_.emplace(id, status);
    if (entity.entity == "book") books_.emplace(id, entity.state);
    if (const auto note = core::sync::text_of(entity.state, "private_note")) notes_.emplace(id, *note);
    if (!core::sync::members(entity.state, "collections").empty()) on_own_shelves_.insert(id);
    if (const auto shelves = entity.state.sets.find("collections"); shelves != entity.state.sets.end())
      for (const auto& [name, _] : shelves->second) shelved_.emplace(id, name);
  }
}

// Tries ISBNs first, in the catalog and then among works brought earlier, next the catalog's
// titles, and at last makes a new work. So shown.work is set on each path, which post counts on.
void Shelving::match(HistoryRow& row) const {
  model::ImportedRow& shown = row.shown;
  const auto found = [&](const sample::Work& work, ImportMatchedBy by, double confidence) {
    shown.work = {work.id(), work.title};
    shown.matched_by = by;
    shown.confidence = confidence;
  };
  const sample::Catalog& catalog = community_.catalog;
  if (const auto known = catalog.isbns.find(row.isbn.value_or("")); known != catalog.isbns.end())
    return found({known->second}, ImportMatchedBy::isbn, 1);
  if (const auto title = new_work_of_isbn(community_.database, row.isbn.value_or("")))
    return found({*title}, ImportMatchedBy::isbn, 1);

  const std::string title = core::lower(shown.title.substr(0, shown.title.find(" (")));  // "Emma (Classics, #4)"
  // The first work with the title settles it, whoever wrote it: 0.98 if one of its authors is
  // among the row's, whatever the case of the letters, and else 0.6.
  for (const sample::Work& work : catalog.works) {
    if (core::lower(work.title) != title) continue;
    const bool is_by_them = std::ranges::any_of(author_names(catalog, work), [&](const std::string& name) {
      return std::ranges::count(shown.authors, core::lower(name), core::lower) > 0;
    });
    return is_by_them ? found(work, ImportMatchedBy::lookup, 0.98) : found(work, ImportMatchedBy::title, 0.6);
  }

  const std::string author = shown.authors.empty() ? "" : shown.authors[0];
  const sample::Work made{title_of_new_work(community_.database, shown, author)};
  // The title may be that of a new work already in the table, whose row IGNORE then keeps. Noting
  // the ISBN lets a later row with the same one stop at new_work_of_isbn above.
  community_.database.run("INSERT OR IGNORE INTO new_works VALUES (?, ?, ?, ?)", made.id().text(), made.title, author,
                          row.year.value_or(""));
  if (row.isbn) community_.database.run("INSERT OR IGNORE INTO new_isbns VALUES (?, ?)", *row.isbn, made.title);
  found(made, ImportMatchedBy::created, 1);
  shown.pending_review = true;
}

// Without quotes, which neither count as the reader's word on the book nor stand in the way of
// take_back.
std::vector<Post> Shelving::own_posts(const Id& work) const {
  std::vector<Post> posts = community_.posts({.reader = community_.viewer, .work = work});
  std::erase_if(posts, [](const Post& post) { return post.kind == Kind::quote; });
  return posts;
}

void Shelving::tell_library(const Id& work, const char* field, json::Value value) const {
  SyncLog(community_.database, community_.viewer)
      .say(work, model::OpKind::set_field, field, std::move(value), community_.now_ms, "shelved_work");
}

// The file's tags become shelves of the reader's own.
void Shelving::put_on_shelves(HistoryRow& row, bool only_new) const {
  SyncLog log(community_.database, community_.viewer);
  // A tag that cannot be cleaned into a name is skipped. The id of each add goes into filed, where
  // take_off_shelves finds it.
  for (const std::string& tag : row.shown.shelves)
    if (const auto name = core::sync::clean_element(tag);
        name && !(only_new && shelved_.contains({row.shown.work->id, *name})))
      row.filed.push_back({*name, log.say(row.shown.work->id, model::OpKind::add_to_set, "collections",
                                          json::Value::Object{{"element", *name}}, community_.now_ms, "shelved_work")});
}

// Names only the row's own adds, so those of the reader stay.
void Shelving::take_off_shelves(const HistoryRow& row) const {
  SyncLog log(community_.database, community_.viewer);
  for (const auto& [name, add] : row.filed)
    log.say(row.shown.work->id, model::OpKind::remove_from_set, "collections",
            json::Value::Object{{"element", name}, {"observed", json::Value::List{json::Value(add.text())}}},
            community_.now_ms, "shelved_work");
}

// Leaves each session's id in the row, by which take_back deletes it. dated_ and counted_ learn of
// the read at once, so that a later row for the same work does not bring an undated one again.
void Shelving::add_earlier_reads(HistoryRow& row) {
  SyncLog log(community_.database, community_.viewer);
  for (auto& [started, finished, session] : row.earlier) {
    (finished ? dated_ : counted_).insert(row.shown.work->id);
    session = Id::at(community_.now_ms);
    const model::ReadingSession read{*session, row.shown.work->id, "import", {}, started, finished};
    log.say(*session, model::OpKind::create, {}, core::sync::create_session(read).value, community_.now_ms,
            "reading_session");
  }
}

// What the reader has set stays; false: nothing else was left to bring.
bool Shelving::post(HistoryRow& row, model::Audience audience) {
  const model::ImportedRow& shown = row.shown;
  const Id& work = shown.work->id;
  // Taken before anything is written, since the loop at the end knows this row's posts by their
  // absence from this list.
  const std::vector<Post> before = own_posts(work);
  const auto has = [&](Kind kind) { return std::ranges::count(before, kind, &Post::kind) > 0; };
  const bool is_shelved = library_.contains(work) || has(Kind::status);
  const bool rates = shown.half_stars && !has(Kind::rating), reviews = row.review && !has(Kind::review);
  row.has_set_status = shown.shelf && !is_shelved;
  // Two editions in one history are two rows of one work. Once the first has set the status, the
  // finish day of the second has no place there and becomes an earlier read.
  const bool is_edition = std::ranges::any_of(
      before, [&](const Post& post) { return post.kind == Kind::status && is_from_edition(community_, row, post); });
  // Who names loved books in the first steps, or marks them in calibre, tells no day.
  const auto known = library_.find(work);
  const bool is_undated = shown.shelf == model::Shelf::read && known != library_.end() &&
                          known->second == shown.shelf && !dated_.contains(work);
  const bool tells_days = is_edition || is_undated;
  if (tells_days && row.finished_on && !std::ranges::count(row.earlier, row.finished_on, &EarlierRead::finished_on))
    row.earlier.push_back({row.started_on > row.finished_on ? std::nullopt : row.started_on, row.finished_on});
  // An undated read of this work is there already, and a second could not be told from it.
  if (counted_.contains(work)) std::erase_if(row.earlier, [](const EarlierRead& read) { return !read.finished_on; });
  const bool adds_reads = tells_days && !row.earlier.empty();
  // The work is known, and the row adds no rating, review, status or read. It then brings only
  // shelves with new names and a missing note, and without either of these post ends with false.
  const bool is_known = (is_shelved || !before.empty() || on_own_shelves_.contains(work)) && !rates && !reviews &&
                        !row.has_set_status && !adds_reads;
  put_on_shelves(row, is_known);
  if (is_known && row.filed.empty() && (!row.note || notes_.contains(work))) return false;

  if (rates) put_rating(community_, work, {*shown.half_stars, audience});
  if (reviews) post_review(community_, work, {*row.review, row.spoiler, audience});
  if (row.has_set_status) {
    put_status(
        community_, work,
        {.shelf = *shown.shelf, .finished_on = row.finished_on, .audience = audience, .started_on = row.started_on});
    tell_library(work, "reading_status", library_[work] = shown.shelf);
    // A day becomes noon in UTC, as in 2024-05-01T12:00:00Z, whose first ten characters give the
    // day back.
    if (row.started_on) tell_library(work, "started_at", *row.started_on + "T12:00:00Z");
    if (row.finished_on) tell_library(work, "finished_at", *row.finished_on + "T12:00:00Z");
  }
  // emplace does nothing where there is a note, so the flag tells that this row's note went in,
  // and take_back never erases one that was there before.
  row.has_left_note = row.note && notes_.emplace(work, *row.note).second;
  if (row.has_left_note) tell_library(work, "private_note", *row.note);
  if (!is_shelved || adds_reads) add_earlier_reads(row);
  if (shown.shelf || row.has_left_note || !row.filed.empty()) {
    const auto authors = author_names(community_.catalog, community_.work(work));
    tell_library(work, "work", json::to_value(core::sync::work_snapshot(shown.work->title, authors)));
  }
  // is_imported and is_from know the posts by these numbers, so this has to come after all the
  // posts are made.
  for (const Post& post : own_posts(work))
    if (!std::ranges::count(before, post.number, &Post::number))
      community_.database.run("INSERT INTO imported_posts VALUES (?, ?)", post.number, shown.id.text());
  return true;
}

// Clears what an earlier landing left in the row, then settles the work. A chosen one goes before
// all else, even a refusal; a refused row without one gets its outcome and error, and nothing is
// written.
void Shelving::land(HistoryRow& row, model::Audience audience, const Id& chosen_work) {
  model::ImportedRow& shown = row.shown;
  shown.pending_review = false;
  shown.error.reset();
  row.filed.clear();
  if (chosen_work) {
    shown.work = {chosen_work, community_.work(chosen_work).title};
    shown.matched_by = ImportMatchedBy::chosen;
    shown.confidence = 1;
  } else if (row.refusal) {
    shown.outcome = row.refusal == model::no_title ? ImportOutcome::invalid : ImportOutcome::failed;
    shown.error = row.refusal;
    return;
  } else {
    match(row);
  }
  auto [copy, end] = copies_.equal_range(match_key(shown.title, shown.authors.empty() ? "" : shown.authors[0]));
  const auto has_subtitle = [subtitle = subtitle_of(shown.title)](const auto& one) {
    return subtitle_of(one.second.file.title) == subtitle;
  };
  const bool is_exact = std::any_of(copy, end, has_subtitle);  // else only one of them may name a subtitle
  const auto is_it = [&](const auto& one) {
    return is_exact ? has_subtitle(one) : is_one_title(one.second.file.title, shown.title);
  };
  // Has to come before post, which reads library_ and the row's days. A copy on another shelf puts
  // its status into library_, so that post sets none; one on the same shelf lends its days to a
  // row without any.
  for (const auto& one : std::ranges::subrange(copy, end)) {
    const Copy& own = one.second;
    if (!own.status || !shown.shelf || !is_it(one)) continue;
    if (own.status != shown.shelf)
      library_.emplace(shown.work->id, own.status);
    else if (!row.started_on && !row.finished_on)  // many histories know no days
      row.started_on = own.started_on, row.finished_on = own.finished_on;
  }
  // If something is refused, the row's database writes are undone together, while those of the
  // rows before it stay.
  community_.database.script("SAVEPOINT landing");
  try {
    const bool is_new = post(row, audience);
    shown.outcome = !is_new                ? ImportOutcome::kept_existing
                    : shown.pending_review ? ImportOutcome::created
                                           : ImportOutcome::added;
    // A copy that is the row's book is matched and then forgotten, so no later row takes it again.
    // erase gives the next iterator, hence no ++ on that path.
    while (copy != end) {
      if (!is_it(*copy)) {
        ++copy;
        continue;
      }
      const Copy& own = copy->second;
      match_book(community_.catalog, community_.database, community_.viewer, own.book, own.file, community_.now_ms);
      copy = copies_.erase(copy);
    }
  } catch (const Refused& refused) {
    // ROLLBACK TO undoes the writes but leaves the savepoint open, so the RELEASE below is needed
    // on this path as well.
    community_.database.script("ROLLBACK TO landing");
    shown.outcome = ImportOutcome::failed;
    shown.error = refused.problem.detail;
  }
  community_.database.script("RELEASE landing");
}

// Checks first and writes after: if the reader has since changed a post, the note or the shelf,
// the result is false and all stays as it is.
bool Shelving::take_back(const HistoryRow& row) {
  const Id& work = row.shown.work->id;
  std::vector<Post> posts = own_posts(work);
  const auto is_unchanged = [&](const Post& post) {
    return is_from(community_, row, post) &&
           (post.kind != Kind::review || record_of<model::Review>(post.record).version == 1);
  };
  while (!posts.empty() && !is_from(community_, row, posts.back())) posts.pop_back();  // they were there before
  const auto has_posted = [&] {
    return community_.database.query("SELECT 1 FROM imported_posts WHERE row = ?", row.shown.id.text()).next();
  };
  const auto status = library_.find(work);
  const auto note = notes_.find(work);
  // No posts left, though the row has brought some, means that they were replaced or removed. A
  // status that is gone from library_ is no hindrance, but one with another shelf is.
  if ((posts.empty() && has_posted()) || !std::ranges::all_of(posts, is_unchanged) ||
      (row.has_left_note && (note == notes_.end() || note->second != row.note)) ||
      (row.has_set_status && status != library_.end() && status->second != row.shown.shelf))
    return false;
  for (const Post& post : posts) community_.remove(post);
  take_off_shelves(row);
  for (const EarlierRead& read : row.earlier)
    if (read.session)
      SyncLog(community_.database, community_.viewer)
          .say(*read.session, model::OpKind::delete_, {}, {}, community_.now_ms, "reading_session");
  if (row.has_left_note && notes_.erase(work)) tell_library(work, "private_note", {});
  if (row.has_set_status && library_.erase(work)) {
    // The fields return to what the linked book says and are not simply emptied. Where there is no
    // such book, books_ makes an empty state to read from.
    for (const char* field : {"reading_status", "started_at", "finished_at"})
      tell_library(work, field, core::sync::value_of(books_[work], field));  // as the book itself had it
  }
  return true;
}

void Shelving::set_audience(const HistoryRow& row, model::Audience audience) const {
  for (Post& post : own_posts(row.shown.work->id)) {
    if (!is_from(community_, row, post)) continue;
    // Must come before the record is made, as with_audience takes the audience from the post.
    post.audience = audience;
    post.record = post.kind == Kind::rating   ? with_audience<model::RatingView>(post)
                  : post.kind == Kind::review ? with_audience<model::Review>(post)
                                              : with_audience<model::ReadingStatus>(post);
    community_.store(post);
  }
}

}  // namespace local::social
