/*
 * Serves the lore of stories, cut to how far the reader has come. Stories are stored whole as
 * JSON, and a request picks one by work, scope or entity. Its position comes from the query, else
 * from what the reader set by hand, else from their shelves, else it is the start of the first
 * book. Cut compares the point where something is revealed with that position, and the pages
 * withhold or leave out what lies beyond. Setting a position also records whether it was ahead of
 * the shelves, which decides if later reading may overtake it.
 */
#include "local/lore.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/model/lore/elements.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "local/social/asked.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local {
namespace lore {

JSON_ENUM(Sort, "summary", "alias", "fact", "status", "relationship", "trait", "info", "passage", "premise", "frame",
          "story", "standing", "theme")
JSON_RECORD(Detail, F(sort), F(revealed), F(text), F(key), F(other))
JSON_RECORD(Entity, F(id), F(kind), F(name), F(first_seen), F(prominence), F(details))
JSON_RECORD(Story, F(scope), F(books), F(entities), F(overview))

namespace {

using core::Id;
using model::LoreBook;
using model::LorePosition;
using model::PositionSource;
using model::Reveal;
using social::Asked;

// Goes by way of JSON: the word becomes a JSON string, which is then read as the enum, so the
// names are those of the enum's JSON form.
template <class Enum>
Enum named(const std::string& word) {
  return social::record_of<Enum>(json::encode(word));
}

// Reads and decodes the whole table at each call. The order by title also decides which story the
// searches below find first.
std::vector<Story> stories(const Asked& asked) {
  std::vector<Story> all;
  for (core::Statement row = asked.database.query("SELECT record FROM lore ORDER BY title"); row.next();)
    all.push_back(social::record_of<Story>(row.text(0)));
  return all;
}

template <class Test>
std::optional<Story> story_where(const Asked& asked, Test test) {
  for (Story& story : stories(asked))
    if (test(story)) return std::move(story);
  return {};
}

// When a work is in several stories, the first by title is taken.
std::optional<Story> story_of(const Asked& asked, const Id& work) {
  return story_where(asked, [&](const Story& one) { return std::ranges::count(one.books, work, &LoreBook::work_id); });
}

// The result points into `story.books`, so the story must outlive it. Callers also compare these
// addresses to tell which book comes first, which works only within one and the same story.
const LoreBook& book_of(const Story& story, const Id& work) {
  const auto found = std::ranges::find(story.books, work, &LoreBook::work_id);
  if (found == story.books.end()) throw social::invalid("that work is not part of this lore");
  return *found;
}

const Entity* entity_of(const Story& story, const Id& id) {
  const auto found = std::ranges::find(story.entities, id, &Entity::id);
  return found == story.entities.end() ? nullptr : &*found;
}

// Where the reader is.

LorePosition at_chapter(const LoreBook& book, std::uint64_t chapter, PositionSource source) {
  // A position without a chapter means that the book is finished. With 12 chapters, 12 or 40 gives
  // "Finished", 11 gives "chapter 11" and 0 gives the start. The cast below cannot cut anything
  // off, as the number is under the count by then.
  if (chapter >= book.chapters) return {book.work_id, {}, source, "Finished " + book.title};
  return {book.work_id, static_cast<std::uint32_t>(chapter), source,
          chapter ? book.title + ", chapter " + std::to_string(chapter) : "The start of " + book.title};
}

// Only whole chapters count. They differ in length, so the next one may begin a little before its share of the book.
LorePosition at_part(const LoreBook& book, double part, PositionSource source) {
  if (part >= 1) return at_chapter(book, book.chapters, source);
  // With 20 chapters, 0.245 gives 4.9 + 0.15 = 5.05, so chapter 5 counts as read. With 10
  // chapters, 0.99 gives 10.05, which the next line holds at 9: only a part of 1 finishes a book.
  // The inner max keeps the subtraction from wrapping when a book has no chapters.
  const auto read = static_cast<std::uint64_t>(std::max(part, 0.0) * book.chapters + 0.15);
  return at_chapter(book, std::min<std::uint64_t>(read, std::max(book.chapters, 1u) - 1), source);
}

// What the reader's computers have synced about works, and else what stands on the public shelves.
class Shelves {
 public:
  explicit Shelves(const Asked& asked) : asked_(asked) {
    // Two kinds of entries matter: a "shelved_work" is found by its own id, while a copy names its
    // work in `catalog_link`. A work may have several copies, hence the multimap.
    model::Snapshot library = SyncLog(asked.database, asked.viewer).snapshot();
    for (auto& [entity, id, state] : library.entities) {
      if (state.deleted) continue;
      if (entity == "shelved_work") works_[Id::parse(id)] = state;
      if (const std::string* work = core::sync::value_of(state, "catalog_link")["work_id"].text())
        copies_.emplace(Id::parse(*work), state);
    }
  }

  // This asks whether there is a part, not how large it is: a work that is being read at 0 percent
  // is on the shelves too.
  bool has(const Id& work) const { return copies_.contains(work) || part_read(work); }

  std::optional<double> part_read(const Id& work) const {
    const model::EntityState shelved = works_.contains(work) ? works_.at(work) : model::EntityState();
    std::optional<double> part;
    // Takes the furthest of the copies: 30 and 55 percent give 0.55, and one that is read gives 1,
    // which later copies cannot lower. A copy that is neither read nor being read and has no
    // progress leaves `part` as it was, so that the public shelf may still answer.
    const auto count = [&](model::EntityState copy) {
      core::sync::add_said(copy, shelved);
      const model::BookReading reading = core::sync::read_reading(copy);
      if (reading.status == model::Shelf::read)
        part = 1;
      else if (reading.progress || reading.status == model::Shelf::reading)
        part = std::max(part.value_or(0), reading.progress ? reading.progress->percent / 100 : 0);
    };
    for (auto [copy, end] = copies_.equal_range(work); copy != end; ++copy) count(copy->second);
    // Without a copy, what was synced about the work itself is still counted, on top of an empty
    // state.
    if (!copies_.contains(work)) count({});
    if (part) return part;
    const auto status = social::status_of(asked_, asked_.viewer, work);
    // Wanting to read is no start, so it gives nothing, whereas a work on another shelf without
    // progress gives 0.
    if (!status || status->shelf == model::Shelf::want_to_read) return {};
    return status->shelf == model::Shelf::read ? 1 : status->progress_percent.value_or(0) / 100.0;
  }

 private:
  const Asked& asked_;
  std::map<Id, model::EntityState> works_;
  std::multimap<Id, model::EntityState> copies_;
};

std::optional<LorePosition> on_shelves(const Story& story, const Asked& asked) {
  const Shelves shelves(asked);
  // Goes from the last book to the first, so the latest one begun wins: who has begun book 3 is
  // placed there, whatever the shelves say of books 1 and 2.
  for (auto book = story.books.rbegin(); book != story.books.rend(); ++book)
    if (const auto part = shelves.part_read(book->work_id); part && model::is_begun(story.books, *book, *part))
      return at_part(*book, *part, PositionSource::shelf);
  return {};
}

// Compares the book first and then the chapter, with a finished book as the highest chapter.
// Chapter 1 of book 2 is thus beyond a finished book 1. Equal places are not beyond each other.
bool is_beyond(const Story& story, const LorePosition& one, const LorePosition& other) {
  const auto place = [&](const LorePosition& at) {
    return std::pair(&book_of(story, at.work_id), at.chapter.value_or(UINT32_MAX));
  };
  return place(one) > place(other);
}

LorePosition position_in(const Story& story, const Asked& asked) {
  const Form& query = asked.request.query;
  if (query.contains("work_id")) {
    const LoreBook& book = book_of(story, Id::parse(query["work_id"]));
    if (query.contains("chapter"))
      return at_chapter(book, number_of(asked.request, "chapter", 0), PositionSource::asked);
    const std::string& text = query["progress"];
    // from_chars leaves the value alone when it finds no number, so NAN still stands afterwards
    // and is refused. Starting from 0 would take such text for the start of the book.
    double part = NAN;
    std::from_chars(text.data(), text.data() + text.size(), part);
    if (std::isnan(part)) throw social::invalid("a position needs a chapter or a progress");
    return at_part(book, part, PositionSource::asked);
  }
  const auto read = on_shelves(story, asked);
  if (core::Statement row =
          asked.database.query("SELECT work, chapter, EXISTS (SELECT 1 FROM lore_ahead a WHERE a.reader = p.reader AND "
                               "a.scope = p.scope AND a.work = p.work AND a.chapter = p.chapter) "
                               "FROM lore_positions p WHERE reader = ? AND scope = ?",
                               asked.viewer.text(), story.scope.id.text());
      row.next()) {
    const LorePosition told =
        at_chapter(book_of(story, Id::parse(row.text(0))), row.integer(1), PositionSource::manual);
    // Say the reader set chapter 10 while the shelves said 7, so it was marked as ahead: it holds
    // until the shelves say 11, and from then on they win. Had they set 5 instead, there would be
    // no mark, and 5 would stay however far they read.
    const bool has_read_on = row.integer(2) && read && is_beyond(story, *read, told);
    if (!has_read_on) return told;
  }
  return read.value_or(at_chapter(story.books.front(), 0, PositionSource::default_));
}

// The cutting.

struct Cut {
  // Only a reference, so the story must live as long as the cut.
  const Story& story;
  LorePosition position;

  auto place(const Reveal& point) const { return std::pair(&book_of(story, point.work_id), point.chapter); }
  // A finished book becomes its highest possible chapter, so that each point in it is known. The
  // place reached is itself included: at chapter 4, what chapter 4 reveals is known.
  Reveal end() const { return {position.work_id, position.chapter.value_or(UINT32_MAX)}; }
  bool knows(const Reveal& point) const { return place(point) <= place(end()); }

  // A detail that names another entity waits until that one has been seen: revealed in chapter 2
  // about someone first seen in chapter 6, it moves to 6. The sort is stable, so details at the
  // same place keep the order of the record. It works on a copy, and the story stays as it is.
  std::vector<Detail> in_order(std::vector<Detail> details) const {
    for (Detail& detail : details)
      if (const Entity* other = detail.other ? entity_of(story, *detail.other) : nullptr;
          other && place(other->first_seen) > place(detail.revealed))
        detail.revealed = other->first_seen;
    std::ranges::stable_sort(details, {}, [&](const Detail& detail) { return place(detail.revealed); });
    return details;
  }

  model::LoreEntitySummary summary(const Entity& entity) const {
    model::LoreEntitySummary line{entity.id, entity.kind, entity.name, {}, {}, entity.first_seen, entity.prominence};
    for (const Detail& detail : in_order(entity.details)) {
      // Stopping here is right only because the details are in order. Until then each summary or
      // status replaces the one before, which leaves the latest that the reader may know.
      if (!knows(detail.revealed)) break;
      if (detail.sort == Sort::summary) line.summary = detail.text;
      if (detail.sort == Sort::status)
        line.status = {named<model::StatusValue>(detail.key), detail.text, detail.revealed};
    }
    return line;
  }

  bool appears_in(const Entity& entity, const Id& work) const {
    const auto is_there = [&](const Reveal& point) { return point.work_id == work && knows(point); };
    return knows(entity.first_seen) &&
           (is_there(entity.first_seen) || std::ranges::any_of(entity.details, is_there, &Detail::revealed));
  }
};

model::LoreOverview page(const Asked& asked, const Story& story) {
  const Cut cut{story, position_in(story, asked)};
  const std::string &kind = asked.request.query["kind"], sought = core::lower(asked.request.query["q"]);
  // An empty search is contained in each name, so it leaves nothing out.
  const auto fits = [&](const std::string& name) { return core::lower(name).contains(sought); };
  model::LoreOverview page{true, story.scope, cut.position, story.books};
  for (const Entity& entity : story.entities) {
    if (!cut.knows(entity.first_seen) || (!kind.empty() && named<model::EntityKind>(kind) != entity.kind)) continue;
    model::LoreEntitySummary line = cut.summary(entity);
    if (!fits(entity.name)) {
      const auto alias = std::ranges::find_if(entity.details, [&](const Detail& detail) {
        // Only aliases known by now are searched, else a hit would give away a name that is still
        // to come.
        return detail.sort == Sort::alias && cut.knows(detail.revealed) && fits(detail.text);
      });
      if (alias == entity.details.end()) continue;
      line.matched = alias->text;
    }
    page.entities.push_back(std::move(line));
  }
  return page;
}

model::LoreOverview page_of_work(Asked& asked) {
  const Id work = asked.request.id();
  if (const auto story = story_of(asked, work)) return page(asked, *story);
  // A work without lore gets an empty page marked false, not a refusal.
  return {false, {model::ScopeKind::work, work, asked.work(work).title}};
}

model::LoreOverview page_of_series(Asked& asked) {
  const Id id = asked.request.id();
  if (const auto story = story_where(asked, [&](const Story& one) { return one.scope.id == id; }))
    return page(asked, *story);
  const auto series = std::ranges::find(asked.catalog.series, id, &sample::Series::id);
  if (series == asked.catalog.series.end()) throw not_found("there is no such series");
  return {false, {model::ScopeKind::series, id, series->name}};
}

// Finds the row for the key or adds one, so rows stand in the order of their first items. The
// reference holds only until `rows` grows again, so use it at once.
template <class Row, class Key>
std::vector<model::LoreItem>& items_of(std::vector<Row>& rows, const Key& key, Key Row::* member) {
  const auto found = std::ranges::find(rows, key, member);
  return (found == rows.end() ? rows.emplace_back(key) : *found).items;
}

// `item` is the detail as far as it may be told. What is not known yet and has no place for a bar is left out.
void add_detail(model::LoreEntity& page, const Story& story, const Detail& detail, const model::LoreItem& item) {
  const auto& [sort, revealed, text, key, other] = detail;
  // Text that is there only on request is not known: it goes to `later`, or stays in its infobox
  // field or section, where `on_request` marks it.
  const bool is_known = item.text && !item.on_request;
  switch (sort) {
    case Sort::info: return items_of(page.infobox, key, &model::LoreInfoField::field).push_back(item);
    case Sort::passage:
      return items_of(page.sections, named<model::DigestSection>(key), &model::LoreDigestSection::section)
          .push_back(item);
    case Sort::fact:
      if (is_known) page.facts.push_back({item.id, named<model::FactCategory>(key), {}, text, revealed});
      return;
    case Sort::trait:
      if (is_known) page.traits.push_back({text, revealed});
      return;
    case Sort::alias:
      if (is_known) return page.aliases.push_back({text, named<model::AliasKind>(key), revealed});
      return page.later.push_back({model::LaterKind::alias, item});
    case Sort::status: {
      const auto value = item.text ? std::optional(named<model::StatusValue>(key)) : std::nullopt;
      if (is_known) return page.facts.push_back({item.id, model::FactCategory::status, value, text, revealed});
      return page.later.push_back({model::LaterKind::status, item, value});
    }
    case Sort::relationship: {
      const Entity* with = entity_of(story, other.value_or(Id()));
      // An entity that this story does not have cannot be linked to, so the relationship is
      // dropped.
      if (!with) return;
      const model::LoreRelationship relationship{
          item.id, {with->id, with->kind, with->name}, named<model::RelationshipKind>(key), text, revealed};
      if (is_known) return page.relationships.push_back(relationship);
      // Without its text the item goes out alone, as the relationship would name the other entity
      // and the kind of tie.
      return page.later.push_back(
          {model::LaterKind::relationship, item, {}, item.text ? std::optional(relationship) : std::nullopt});
    }
    case Sort::summary:
    case Sort::premise:
    case Sort::frame:
    case Sort::story:
    case Sort::standing:
    case Sort::theme: return;
  }
}

model::LoreEntity entity_page(const Asked& asked, const model::RevealLoreRequest& wish) {
  const Id id = asked.request.id();
  const Refused unknown = not_found("there is no such entity");  // the same for one that is still to come
  const auto story = story_where(asked, [&](const Story& one) { return entity_of(one, id); });
  if (!story) throw unknown;
  const Entity& entity = *entity_of(*story, id);
  const Cut cut{*story, position_in(*story, asked)};
  if (!cut.knows(entity.first_seen)) throw unknown;

  model::LoreEntity page{id, entity.kind, entity.name, story->scope, cut.position, entity.first_seen};
  page.status = cut.summary(entity).status;
  page.prominence = entity.prominence;
  for (const LoreBook& book : story->books)
    if (cut.appears_in(entity, book.work_id)) page.appears_in.push_back(book.work_id);
  // The number counts withheld details too, and their order does not depend on the position. An
  // item thus keeps its id as the reader moves on, and the ids in `wish.items` can be matched with
  // it. Skipping details before counting would shift them.
  for (int number = 0; const Detail& detail : cut.in_order(entity.details)) {
    model::LoreItem item{sample::id_of(id.text(), std::to_string(++number)), detail.revealed};
    // Counts spaces and adds one: "He was the king" has 3, so 4 words. It is set for withheld text
    // as well.
    item.words = std::ranges::count(core::collapse(detail.text), ' ') + 1;
    const bool is_known = cut.knows(detail.revealed);
    // Asked for by its id, or by lying no further than `through`. Known details are never marked,
    // even when they are listed.
    item.on_request = !is_known && (std::ranges::count(wish.items, item.id) ||
                                    (wish.through && cut.place(detail.revealed) <= cut.place(*wish.through)));
    if (is_known || item.on_request) item.text = detail.text;
    add_detail(page, *story, detail, item);
  }
  std::ranges::sort(page.sections, {}, &model::LoreDigestSection::section);
  return page;
}

// Nothing before the story has begun: the book's description says as much.
model::LoreBookOverview overview(Asked& asked) {
  const Id work = asked.request.id();
  const auto story = story_of(asked, work);
  if (!story) throw not_found("this work has no overview");
  const LoreBook& book = book_of(*story, work);
  const Cut reader{*story, position_in(*story, asked)};
  // The last chapter's own point is known only once the book is finished or the position is in a
  // later book. `reader` keeps the true position, while `cut` may go to the end of this book.
  const bool is_whole = asked.request.query["spoilers"] == "all" || reader.knows({work, book.chapters});
  const Cut cut{*story, is_whole ? at_chapter(book, book.chapters, reader.position.source) : reader.position};

  model::LoreBookOverview told{work, cut.position.chapter.value_or(book.chapters), book.chapters, cut.position,
                               !is_whole};
  std::uint32_t standing_of = 0;
  for (const Detail& detail : cut.in_order(story->overview)) {
    if (detail.revealed.work_id != work || !cut.knows(detail.revealed)) continue;
    if (detail.sort == Sort::premise) told.premise = detail.text;
    if (detail.sort == Sort::frame) told.frame = detail.text;
    if (detail.sort == Sort::story) told.story.push_back(detail.text);
    if (detail.sort == Sort::theme) told.themes.push_back(detail.text);
    if (detail.sort != Sort::standing) continue;
    // Standings of one chapter belong together, and those of a later chapter replace them. With
    // chapters 3, 3 and 7, the second 3 is added to the first, then 7 clears both and stands
    // alone.
    if (std::exchange(standing_of, detail.revealed.chapter) != detail.revealed.chapter) told.standing.clear();
    told.standing.push_back(detail.text);
  }
  if (told.story.empty()) throw not_found("this work has no overview yet");
  for (const Entity& entity : story->entities) {
    if (entity.prominence == model::Prominence::minor || !cut.appears_in(entity, work)) continue;
    model::LoreBookOverviewItem item{entity.name, cut.summary(entity).summary.value_or("")};
    if (reader.knows(entity.first_seen)) item.entity_id = entity.id;  // else its page would not open
    if (entity.kind == model::EntityKind::character) told.characters.push_back(item);
    if (entity.kind == model::EntityKind::place) told.places.push_back(item);
  }
  return told;
}

model::Page<model::LoreDirectoryItem> directory(Asked& asked) {
  // Built once for the whole list, as it goes through the reader's full snapshot.
  const Shelves shelves(asked);
  model::Page<model::LoreDirectoryItem> all;
  for (const Story& story : stories(asked))
    all.items.push_back(
        {story.scope, static_cast<std::uint32_t>(story.books.size()), static_cast<std::uint32_t>(story.entities.size()),
         std::ranges::any_of(story.books, [&](const LoreBook& book) { return shelves.has(book.work_id); })});
  return all;
}

// A series has one position, so that it can be set back to an earlier book. Who sets it back wants to be told less than
// they have read. Who is ahead of what their shelves say is told more as soon as these have passed that.
LorePosition put_position(Asked& asked) {
  const auto [work, chapter] = asked.body<model::PutLorePosition>();
  const auto story = story_of(asked, work);
  if (!story) throw not_found("this work has no lore");
  const LorePosition told = at_chapter(book_of(*story, work), chapter, PositionSource::manual);
  const auto read = on_shelves(*story, asked);
  const std::string reader = asked.viewer.text(), scope = story->scope.id.text();
  asked.database.run("INSERT OR REPLACE INTO lore_positions(reader, scope, work, chapter) VALUES (?, ?, ?, ?)", reader,
                     scope, work.text(), chapter);
  // An old mark must go first. If chapter 10 was once set ahead and the shelves have since reached
  // 12, setting 10 again means going back, yet the old mark would match it and let the shelves
  // win.
  asked.database.run("DELETE FROM lore_ahead WHERE reader = ? AND scope = ?", reader, scope);
  if (!read || !is_beyond(*story, *read, told))
    asked.database.run("INSERT INTO lore_ahead VALUES (?, ?, ?, ?)", reader, scope, work.text(), chapter);
  return told;
}

void delete_position(Asked& asked) {
  // A work without lore is passed over in silence. A mark left in lore_ahead has no effect alone,
  // as position_in looks at it only beside a position.
  if (const auto story = story_of(asked, asked.request.id()))
    asked.database.run("DELETE FROM lore_positions WHERE reader = ? AND scope = ?", asked.viewer.text(),
                       story->scope.id.text());
}

}  // namespace

// Replaces the story of the same scope, while the readers' positions stay. A book that they name
// must therefore remain in the story, or book_of will throw when their position is read.
void publish(State& state, const Story& story) {
  state.database.lock()->run("INSERT OR REPLACE INTO lore VALUES (?, ?, ?)", story.scope.id.text(), story.scope.title,
                             json::encode(story));
}

}  // namespace lore

void add_lore(Routes& routes, State& state) {
  using namespace lore;
  // Older programs know a position's first four columns only, so what is ahead stands apart.
  state.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS lore(scope TEXT PRIMARY KEY, title TEXT, record TEXT);"
      "CREATE TABLE IF NOT EXISTS lore_positions(reader TEXT, scope TEXT, work TEXT, chapter INTEGER,"
      " PRIMARY KEY(reader, scope));"
      "CREATE TABLE IF NOT EXISTS lore_ahead(reader TEXT, scope TEXT, work TEXT, chapter INTEGER,"
      " PRIMARY KEY(reader, scope))");
  const auto add = [&](const char* route, auto handler) {
    social::add(routes, route, handler, social::Profile::not_needed);
  };
  add("GET /v1/lore", directory);
  add("GET /v1/lore/works/{id}", page_of_work);
  add("GET /v1/lore/series/{id}", page_of_series);
  add("GET /v1/lore/works/{id}/overview", overview);
  // The empty wish asks for nothing, so this is the same page as the one below with later text
  // withheld.
  add("GET /v1/lore/entities/{id}", [](Asked& asked) { return entity_page(asked, {}); });
  add("POST /v1/lore/entities/{id}/reveal",
      [](Asked& asked) { return entity_page(asked, asked.body<model::RevealLoreRequest>()); });
  add("PUT /v1/lore/position", put_position);
  add("DELETE /v1/lore/position/{id}", delete_position);
}

}  // namespace local
