#include "local/social/imported_rows.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "local/catalog.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local::social {

using model::ImportMatchedBy;
using model::ImportOutcome;

JSON_RECORD(HistoryRow, F(shown), F(isbn), F(review), F(started_on), F(finished_on), F(year), F(spoiler), F(refusal))

namespace {

std::string status_text(std::optional<model::Shelf> shelf) { return shelf ? *json::to_value(*shelf).text() : ""; }

// A post that the reader changes gets a new number, and is the import's no longer.
bool is_from(const Community& community, const HistoryRow& row, const Post& post) {
  return community.database
      .query("SELECT 1 FROM imported_posts WHERE number = ? AND row = ?", post.number, row.shown.id.text())
      .next();
}

template <class Record>
std::string with_audience(const Post& post) {
  auto record = record_of<Record>(post.record);
  record.audience = post.audience;
  return json::encode(record);
}

}  // namespace

bool is_imported(const Community& community, const Post& post) {
  return community.database.query("SELECT 1 FROM imported_posts WHERE number = ?", post.number).next();
}

HistoryRow history_row(const model::ImportRow& row, std::uint64_t now_ms) {
  HistoryRow made{.shown = {.id = Id::at(now_ms),
                            .line = row.line,
                            .title = row.title,
                            .authors = row.authors,
                            .shelf = row.shelf,
                            .shelves = row.tags,
                            .half_stars = row.half_stars},
                  .isbn = row.isbn,
                  .review = row.review,
                  .year = row.year,
                  .spoiler = row.spoiler};
  if (row.shelf != model::Shelf::read) return made;
  const auto last = std::ranges::max_element(row.reads, {}, &model::ImportRead::finished);  // a read book has one
  made.started_on = last->started;
  made.finished_on = last->finished;
  return made;
}

Shelving::Shelving(const Community& community) : community_(community) {
  community_.is_quiet = true;
  for (const model::EntitySnapshot& entity : SyncLog(community.database, community.viewer).snapshot().entities) {
    const std::string* work = entity.entity == "shelved_work"
                                  ? &entity.entity_id
                                  : core::sync::value_of(entity.state, "catalog_link")["work_id"].text();
    const auto status = core::sync::text_of(entity.state, "reading_status");
    if (work && status && !entity.state.deleted) library_.emplace(Id::parse(*work), *status);  // books come first
  }
}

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

  const std::string title = core::lower(shown.title.substr(0, shown.title.find(" (")));  // "Emma (Classics, #4)"
  for (const sample::Work& work : catalog.works) {
    if (core::lower(work.title) != title) continue;
    const bool is_by_them = std::ranges::any_of(author_names(catalog, work), [&](const std::string& name) {
      return std::ranges::count(shown.authors, core::lower(name), core::lower) > 0;
    });
    return is_by_them ? found(work, ImportMatchedBy::lookup, 0.98) : found(work, ImportMatchedBy::title, 0.6);
  }

  const sample::Work made{shown.title};
  community_.database.run("INSERT OR IGNORE INTO new_works VALUES (?, ?, ?, ?)", made.id().text(), made.title,
                          shown.authors.empty() ? "" : shown.authors[0], row.year.value_or(""));
  found(made, ImportMatchedBy::created, 1);
  shown.pending_review = true;
}

std::vector<Post> Shelving::own_posts(const Id& work) const {
  std::vector<Post> posts = community_.posts({.reader = community_.viewer, .work = work});
  std::erase_if(posts, [](const Post& post) { return post.kind == Kind::quote; });
  return posts;
}

void Shelving::tell_library(const Id& work, const char* field, json::Value value) const {
  SyncLog(community_.database, community_.viewer)
      .say(work, model::OpKind::set_field, field, std::move(value), community_.now_ms, "shelved_work");
}

void Shelving::post(const HistoryRow& row, model::Audience audience) {
  const model::ImportedRow& shown = row.shown;
  const Id& work = shown.work->id;
  if (shown.half_stars) put_rating(community_, work, {*shown.half_stars, audience});
  if (row.review) post_review(community_, work, {*row.review, row.spoiler, audience});
  if (shown.shelf) {
    put_status(
        community_, work,
        {.shelf = *shown.shelf, .finished_on = row.finished_on, .audience = audience, .started_on = row.started_on});
    const auto authors = author_names(community_.catalog, community_.work(work));
    tell_library(work, "work", json::to_value(core::sync::work_snapshot(shown.work->title, authors)));
    tell_library(work, "reading_status", library_[work] = status_text(shown.shelf));
    if (row.finished_on) tell_library(work, "finished_at", *row.finished_on + "T12:00:00Z");
  }
  for (const Post& made : own_posts(work))
    community_.database.run("INSERT INTO imported_posts VALUES (?, ?)", made.number, shown.id.text());
}

void Shelving::land(HistoryRow& row, model::Audience audience, const Id& chosen_work) {
  model::ImportedRow& shown = row.shown;
  shown.pending_review = false;
  shown.error.reset();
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
  if (library_.contains(shown.work->id) || !own_posts(shown.work->id).empty()) {
    shown.outcome = ImportOutcome::kept_existing;
    return;
  }
  community_.database.script("SAVEPOINT landing");
  try {
    post(row, audience);
    shown.outcome = shown.pending_review ? ImportOutcome::created : ImportOutcome::added;
  } catch (const Refused& refused) {
    community_.database.script("ROLLBACK TO landing");
    shown.outcome = ImportOutcome::failed;
    shown.error = refused.problem.detail;
  }
  community_.database.script("RELEASE landing");
}

bool Shelving::take_back(const HistoryRow& row) {
  const Id& work = row.shown.work->id;
  const std::vector<Post> posts = own_posts(work);
  const auto is_unchanged = [&](const Post& post) {
    return is_from(community_, row, post) &&
           (post.kind != Kind::review || record_of<model::Review>(post.record).version == 1);
  };
  const auto status = library_.find(work);
  if (!std::ranges::all_of(posts, is_unchanged) ||
      (status != library_.end() && status->second != status_text(row.shown.shelf)))
    return false;
  for (const Post& post : posts) community_.remove(post);
  if (library_.erase(work)) {
    tell_library(work, "reading_status", {});
    tell_library(work, "finished_at", {});
  }
  return true;
}

void Shelving::set_audience(const HistoryRow& row, model::Audience audience) const {
  for (Post& post : own_posts(row.shown.work->id)) {
    if (!is_from(community_, row, post)) continue;
    post.audience = audience;
    post.record = post.kind == Kind::rating   ? with_audience<model::RatingView>(post)
                  : post.kind == Kind::review ? with_audience<model::Review>(post)
                                              : with_audience<model::ReadingStatus>(post);
    community_.store(post);
  }
}

}  // namespace local::social
