/*
 * Takes in reading histories and puts their rows on the viewer's shelves bit by bit. A request
 * parses the text, stores its rows as waiting and answers; a background job then hands them to
 * Shelving in batches, one transaction each, until none waits. All state lives in the tables
 * imports and import_rows, as JSON records beside the few columns that queries need, so a restart
 * can take up unfinished work. The other routes show, correct, undo or delete an import. Whatever
 * changes an import, short of deleting it, ends in save(), which counts the rows afresh.
 */
#include "local/social/imports.h"

#include <algorithm>

#include "core/base/words.h"
#include "core/model/live_event.h"
#include "core/model/social/import_texts.h"
#include "local/matches.h"
#include "local/social/asked.h"
#include "local/social/imported_rows.h"
#include "local/social/notifications.h"

namespace local::social {
namespace {

using model::ImportOutcome;
using model::ImportState;
using model::ImportSummary;

constexpr std::size_t most_steps = 25, most_rows_on_page = 200;
// Stands only in the outcome column; in the record the outcome is simply empty. It must differ
// from each ImportOutcome, or count() would take finished rows for pending ones.
constexpr int waiting = -1;  // in place of a row's outcome

template <class Row>
struct Numbered {
  std::int64_t number = 0;
  Row row;
};
// The query must give the number first and the record second. All rows are read before the first
// is handed on, so callers may write to the same table while they loop, as step() and retry() do.
template <class Row>
std::vector<Numbered<Row>> numbered(core::Statement rows) {
  std::vector<Numbered<Row>> all;
  while (rows.next()) all.push_back({rows.integer(0), record_of<Row>(rows.text(1))});
  return all;
}

Refused busy(std::string why) { return refused(409, "import-busy", core::ErrorCategory::conflict, std::move(why)); }

// A parameter that is absent or empty gives no value, and the caller picks the default. An unknown
// name is refused rather than replaced by that default.
template <class Enum>
std::optional<Enum> named(const Asked& asked, const std::string& name) {
  const std::string& text = asked.request.query[name];
  if (text.empty()) return {};
  Enum value{};
  if (json::Error error; !json::from_value(text, value, error)) throw invalid("there is no such " + name);
  return value;
}

auto imports_of(const Community& community) {  // the newest first
  return numbered<ImportSummary>(community.database.query(
      "SELECT number, record FROM imports WHERE reader = ? ORDER BY number DESC", community.viewer.text()));
}

// Looks at the viewer's own imports alone, so different readers can import at the same time.
void refuse_second(const Community& community) {
  if (std::ranges::any_of(imports_of(community), [](const auto& one) { return model::is_active(one.row); }))
    throw busy("another import is running");
}

// One of the viewer's imports.
struct Import {
  // For a new import, which is in the database only after its first save(). The community is held
  // by reference and must outlive this object.
  Import(const Community& community, ImportSummary summary) : community(community), summary(std::move(summary)) {}
  Import(const Community& community, const Id& id) : community(community) {
    // The reader is part of the condition, so another reader's import gets the same answer as one
    // that does not exist.
    core::Statement row = community.database.query("SELECT record FROM imports WHERE id = ? AND reader = ?", id.text(),
                                                   community.viewer.text());
    if (!row.next()) throw not_found("there is no such import");
    summary = record_of<ImportSummary>(row.text(0));
  }
  explicit Import(const Asked& asked) : Import(asked, asked.request.id()) {}

  // In the order in which they last changed, which is what a cursor counts.
  auto rows(int least_outcome, int most_outcome, std::size_t after = 0, std::int64_t limit = -1) const {
    // Both ends of the range count, and it goes by the enum's numbers: callers such as
    // landed_rows() depend on the order of ImportOutcome. A limit of -1 is no limit to SQLite.
    return numbered<HistoryRow>(community.database.query(
        "SELECT number, record FROM import_rows WHERE import = ? AND outcome BETWEEN ? AND ? AND number > ?"
        " ORDER BY number LIMIT ?",
        summary.id.text(), least_outcome, most_outcome, after, limit));
  }
  auto landed_rows() const { return rows(int(ImportOutcome::added), int(ImportOutcome::created)); }

  void store(const HistoryRow& row) const {
    // The id is unique, so storing a row again deletes the old one and inserts it under a new,
    // higher number. That moves it behind all others, where a client that pages by number still
    // meets it.
    community.database.run("INSERT OR REPLACE INTO import_rows(id, import, outcome, record) VALUES (?, ?, ?, ?)",
                           row.shown.id.text(), summary.id.text(),
                           row.shown.outcome ? int(*row.shown.outcome) : waiting, json::encode(row));
  }

  void count() {
    std::map<int, std::uint64_t> numbers;
    for (auto row = community.database.query("SELECT outcome, count(*) FROM import_rows WHERE import = ? GROUP BY 1",
                                             summary.id.text());
         row.next();)
      numbers[int(row.integer(0))] = row.integer(1);
    // An outcome that no row has is missing from the query's result; the map's [] then makes it 0.
    const auto of = [&](ImportOutcome outcome) { return numbers[int(outcome)]; };
    using enum ImportOutcome;
    summary.counts = {of(added), of(created), of(kept_existing), of(failed), of(invalid), of(skipped)};
    summary.pending = numbers[waiting];
    summary.published = of(added) + of(created);
    summary.unmatched = of(failed), summary.invalid = of(invalid), summary.skipped = of(skipped);
  }

  const ImportSummary& save() {
    count();
    summary.updated_at = community.now();
    // Unlike a row, an import is updated in place and keeps its number, so the list of imports
    // stays in the order in which they were begun.
    community.database.run(
        "INSERT INTO imports(id, reader, record) VALUES (?1, ?2, ?3) ON CONFLICT(id) DO UPDATE SET record = ?3",
        summary.id.text(), community.viewer.text(), json::encode(summary));
    Live::store(community.database, community.viewer, "import.updated", json::encode(model::ImportUpdated{summary.id}));
    return summary;
  }

  void refuse_unless_done() const {
    if (summary.state != ImportState::done) throw busy("the import is running, or was undone");
  }

  bool step() {  // false: it was the last
    Shelving shelving(community);
    std::vector<Numbered<HistoryRow>> next;
    try {
      // The batch grows with the import, so that no more than 25 steps are needed: 1000 rows go 41
      // at a time and take 25 steps, 10 rows go one at a time and take 10. At half a second each,
      // the waiting adds up to 12.5 seconds at most.
      next = rows(waiting, waiting, 0, summary.rows / most_steps + 1);
    } catch (const core::Failure&) {  // as another version wrote them: without them the import comes to its end
      community.database.run("DELETE FROM import_rows WHERE import = ? AND outcome = ?", summary.id.text(), waiting);
    }
    for (auto& [number, row] : next) {
      shelving.land(row, *summary.audience);
      store(row);
    }
    // Has to come after the rows are stored and before the lines below, which read pending for the
    // state and published for the notification.
    count();
    summary.state = summary.pending ? ImportState::running : ImportState::done;
    // Only the first step of a new import counts as parsing. A retry keeps its own pass until the
    // end.
    if (summary.pass == model::ImportPass::parse) summary.pass = model::ImportPass::title;
    if (!summary.pending) {
      // Rows that met an existing entry count here too. One row with a shelf or a review is enough
      // for the general headline; if all have nothing but stars, the text speaks of ratings.
      const auto brought = rows(int(ImportOutcome::added), int(ImportOutcome::kept_existing));
      const bool has_only_ratings = !brought.empty() && std::ranges::all_of(brought, [](const auto& one) {
        const model::ImportedRow& row = one.row.shown;
        return row.half_stars && !row.shelf && row.shelves.empty() && !one.row.review;
      });
      summary.pass.reset();
      summary.finished_at = community.now();
      notify(community, community.viewer,
             {.kind = model::NotificationKind::import_finished,
              .import_id = summary.id,
              .text = has_only_ratings ? "Imported " + core::counted(summary.published, "rating")
                                       : model::import_headline(summary) + " from your reading history"});
    }
    return model::is_active(save());
  }

  const Community& community;
  ImportSummary summary;
};

// Lists begin with what came last, but most exports with the newest book: so the oldest land first. Editions of one
// book stay in their order, since the first one counts.
void store_oldest_first(const Import& import, const std::vector<model::ImportRow>& rows) {
  // The pointers in dated stay valid while the map grows, since a std::map does not move its
  // elements. They also see a later row raise the day, which is why sorting waits until all rows
  // are read.
  std::map<std::string, std::string> days;  // of each book's last read
  std::vector<std::pair<const std::string*, const model::ImportRow*>> dated;
  for (const model::ImportRow& row : rows) {
    std::string& day = days[match_key(row.title, row.authors.empty() ? "" : row.authors[0])];
    day = std::max(day, row.date_read ? *row.date_read : row.date_added.value_or(""));
    dated.emplace_back(&day, &row);
  }
  // Days compare as text, and a book without one has "" and lands first. Two editions read on
  // 2021-03-01 and 2023-01-05 share the later day, so they sort as equals and the stable sort
  // leaves them in the file's order.
  std::ranges::stable_sort(dated, {}, [](const auto& one) { return std::string_view(*one.first); });
  for (const auto& [day, row] : dated) import.store(history_row(*row, import.community.now_ms));
}

ImportSummary start(Asked& asked) {
  refuse_second(asked);
  const auto history = model::parse_history(
      asked.text, named<model::ImportFormat>(asked, "format").value_or(model::ImportFormat::auto_));
  if (!history) throw invalid(history.error().message);
  Import import(asked, {.id = Id::at(asked.now_ms),
                        .format = history->format,
                        .created_at = asked.now(),
                        .state = ImportState::queued,
                        .rows = history->rows.size() + history->refused.size(),
                        .audience = named<model::Audience>(asked, "audience").value_or(model::Audience::private_),
                        .pass = model::ImportPass::parse});
  for (const auto& [line, message] : history->refused) {
    HistoryRow row = history_row({line, "Line " + std::to_string(line)}, asked.now_ms);
    row.refusal = message;
    import.store(row);
  }
  store_oldest_first(import, history->rows);
  asked.status = 202;
  return import.save();
}

ImportSummary retry(Asked& asked) {
  Import import(asked);
  import.refuse_unless_done();
  refuse_second(asked);
  if (!import.summary.counts->failed) throw busy("no row has failed");
  // Without an outcome a row is stored as waiting again, which is all the job needs to pick it up.
  // Rows with other outcomes are left alone.
  for (auto& [number, row] : import.rows(int(ImportOutcome::failed), int(ImportOutcome::failed))) {
    row.shown.outcome.reset();
    import.store(row);
  }
  import.summary.state = ImportState::running;
  import.summary.pass = model::ImportPass::retry;
  import.summary.finished_at.reset();
  return import.save();
}

model::ImportedRowPage rows(Asked& asked) {
  const auto outcome = named<ImportOutcome>(asked, "outcome");
  const std::size_t limit = std::clamp<std::size_t>(number_of(asked.request, "limit", 50), 1, most_rows_on_page),
                    after = number_of(asked.request, "after", 0);
  model::ImportedRowPage page{.resume = std::to_string(after)};
  // Asks for one row more than the page holds. With a limit of 50, a 51st row is not given out but
  // sets next_cursor to the number of the 50th. resume is set even on the last page, so a client
  // can later ask for what has changed since.
  for (auto& [number, row] : Import(asked).rows(int(outcome.value_or(ImportOutcome::added)),
                                                int(outcome.value_or(ImportOutcome::unknown)), after, limit + 1)) {
    if (page.items.size() == limit) {
      page.next_cursor = page.resume;
    } else {
      page.items.push_back(std::move(row.shown));
      page.resume = std::to_string(number);
    }
  }
  return page;
}

model::ImportedRow fix_row(Asked& asked) {
  Import import(asked);
  const auto wish = asked.body<model::FixImportRow>();
  // Refuses both and neither: a work together with skip, or no work and no skip.
  if (wish.work_id.has_value() == wish.skip.value_or(false)) throw invalid("name a work, or skip the row");
  if (import.summary.state == ImportState::undone) throw busy("the import was undone");
  auto found =
      numbered<HistoryRow>(asked.database.query("SELECT number, record FROM import_rows WHERE import = ? AND id = ?",
                                                import.summary.id.text(), asked.request.id("row").text()));
  if (found.empty()) throw not_found("there is no such row");
  HistoryRow& row = found[0].row;
  if (!model::can_fix(row.shown)) throw busy("this row cannot be changed");

  Shelving shelving(asked);
  // Must happen while the row still describes what it did to the shelves; landing it again or
  // clearing its work overwrites that.
  if (row.shown.outcome == ImportOutcome::added || row.shown.outcome == ImportOutcome::created) shelving.take_back(row);
  if (wish.work_id) {
    shelving.land(row, *import.summary.audience, *wish.work_id);
  } else {
    row.shown.outcome = ImportOutcome::skipped;
    row.shown.work.reset();
  }
  import.store(row);
  import.save();
  return row.shown;
}

ImportSummary change_audience(Asked& asked) {
  Import import(asked);
  import.summary.audience = asked.body<model::UpdateImport>().audience;
  const Shelving shelving(asked);
  for (const auto& [number, row] : import.landed_rows()) shelving.set_audience(row, *import.summary.audience);
  return import.save();
}

model::UndoneImport undo(Asked& asked) {
  Import import(asked);
  import.refuse_unless_done();
  Shelving shelving(asked);
  model::UndoneImport undone;
  // Adds one to removed or to kept, as take_back() tells. The rows keep their outcomes; it is the
  // state undone that rules out a second undo, a retry or a fix.
  for (const auto& [number, row] : import.landed_rows()) ++(shelving.take_back(row) ? undone.removed : undone.kept);
  import.summary.state = ImportState::undone;
  import.save();
  return undone;
}

model::PublishResult publish(Asked& asked) {
  asked.body<model::PublishImport>();
  return {Import(asked).summary.matched};  // none: a row is published as it is matched
}

void remove(Asked& asked) {  // the books stay
  // Looking the import up first refuses one that is not the viewer's. A job still at work on it
  // finds it gone at its next step and ends.
  const Id id = Import(asked).summary.id;
  asked.database.run("DELETE FROM import_rows WHERE import = ?", id.text());
  asked.database.run("DELETE FROM imports WHERE id = ?", id.text());
}

}  // namespace

Imports::Imports(Routes& routes, State& state, Live& live) : state_(state), live_(live) {
  // Wraps a handler so that a job follows it. If the handler throws, no job is started.
  const auto working_off = [this](ImportSummary (*begin)(Asked&)) {
    return [this, begin](Asked& asked) {
      const ImportSummary summary = begin(asked);
      work_off(asked.viewer, summary.id);
      return summary;
    };
  };
  add(routes, "POST /me/imports", working_off(start));
  add(routes, "POST /me/imports/{id}/retry", working_off(retry));
  add(routes, "GET /me/imports",
      [](Asked& asked) { return asked.page(imports_of(asked), [](const auto& one) { return one.row; }); });
  add(routes, "GET /me/imports/{id}", [](Asked& asked) { return Import(asked).summary; });
  add(routes, "PATCH /me/imports/{id}", change_audience);
  add(routes, "DELETE /me/imports/{id}", remove);
  add(routes, "GET /me/imports/{id}/rows", rows);
  add(routes, "PUT /me/imports/{id}/rows/{row}", fix_row);
  add(routes, "POST /me/imports/{id}/undo", undo);
  add(routes, "POST /me/imports/{id}/publish", publish);

  auto database = state.database.lock();
  // AUTOINCREMENT never gives out a number twice, even after the highest row was deleted, so a
  // changed row cannot slip in at or below a cursor.
  database->script(
      "CREATE TABLE IF NOT EXISTS imports(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, reader TEXT,"
      " record TEXT);"
      "CREATE TABLE IF NOT EXISTS import_rows(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, import TEXT,"
      " outcome INTEGER, record TEXT);"
      "CREATE TABLE IF NOT EXISTS imported_posts(number INTEGER PRIMARY KEY, row TEXT);"
      "CREATE TABLE IF NOT EXISTS new_works(id TEXT PRIMARY KEY, title TEXT, author TEXT, year TEXT);"
      "CREATE TABLE IF NOT EXISTS new_isbns(isbn TEXT PRIMARY KEY, title TEXT)");
  // Takes up the imports that were active when the service last stopped. Their waiting rows are
  // still in the table, so nothing that has landed is done again.
  for (core::Statement row = database->query("SELECT reader, record FROM imports"); row.next();)
    if (const auto summary = record_of<ImportSummary>(row.text(1)); model::is_active(summary))
      work_off(Id::parse(row.text(0)), summary.id);
}

void Imports::work_off(const Id& reader, const Id& import) {
  // The ids are copied, since the job outlives the call. It sleeps before it takes the lock, which
  // leaves the database to others between steps, and wakes the live listeners only after the step
  // is committed and the lock released.
  workers_.start([=, this](const core::Stop& stop) {
    for (bool goes_on = true; goes_on; live_.wake()) {
      state_.clock.sleep(step_time, stop);
      auto database = state_.database.lock();
      if (!database->query("SELECT 1 FROM imports WHERE id = ?", import.text()).next()) return;
      // Rows, shelves and summary change together or not at all, so a step that fails halfway
      // leaves its rows waiting.
      core::Transaction transaction(*database);
      goes_on = Import({*database, state_.catalog(), reader, state_.clock.unix_ms()}, import).step();
      transaction.commit();
    }
  });
}

}  // namespace local::social
