// A reader's highlights as files: what the sync log has is exported, and the CSV of such an export or of one from
// Readwise is imported.
#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <ranges>
#include <set>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/base/workers.h"
#include "core/features/library/match.h"
#include "core/formats/zip_writer.h"
#include "core/model/csv.h"
#include "core/model/highlights/import.h"
#include "core/model/library/texts.h"
#include "core/sync/highlight.h"
#include "core/sync/layered.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"
#include "core/sync/state.h"
#include "local/routes.h"
#include "local/sync_log.h"

namespace local {
namespace {

using core::ErrorCategory;
using core::Id;
using model::csv_line;
using model::CsvRow;
using model::Highlight;
using model::HighlightImport;

// An imported highlight has the source key of the exported one behind this. So it is known when it comes again, also
// by way of another account.
constexpr std::string_view key_prefix = "csv:";

// Strips the prefix before the cut, so that an imported highlight goes out with the key it came in
// with: abc is stored as csv:abc and exported as abc again.
std::string key_of(const Highlight& highlight) {
  const std::string_view key = highlight.source_key;
  return std::string(core::cut_bytes(key.substr(key.starts_with(key_prefix) ? key_prefix.size() : 0), 500));
}

// What the log has of a reader, joined in memory: deleted entities and bookmarks are left out, and
// a highlight gets the title and authors of its book. Both the export and the import start from
// this, so its rules hold for the two alike.
struct Library {
  std::vector<model::BookSummary> books;  // what they are called
  std::vector<Highlight> highlights;      // with the title and authors of their books

  Library(State& state, const Id& reader) {
    // The lock lasts for this statement only; the joining below works on the snapshot and keeps
    // nobody from the database.
    const model::Snapshot snapshot = SyncLog(*state.database.lock(), reader).snapshot();
    std::map<Id, model::BookMetadata> named;
    for (const auto& [entity, id_text, is] : snapshot.entities) {
      if (!is.created || is.deleted) continue;
      const Id id = Id::parse(id_text);
      if (entity == "highlight") highlights.push_back(core::sync::read_highlight(id, is));
      if (const auto about = entity == "book" ? core::sync::layered_metadata(is) : std::nullopt)
        books.emplace_back().id = id, books.back().metadata = named[id] = about->effective;
    }
    std::erase_if(highlights, [](const Highlight& each) { return each.kind == "bookmark"; });
    // A second pass, since a highlight can come before its book in the snapshot. One whose book is
    // not among them keeps the title and authors it brought itself, as after an import that
    // matched no book.
    for (Highlight& each : highlights) {
      const auto book = named.find(each.book_id.value_or(Id()));
      if (book == named.end()) continue;
      each.source_title = book->second.title;
      each.source_authors = model::author_names(book->second);
    }
  }
};

// --- Export

std::string place_of(const Highlight& each) { return each.location ? model::place_label(*each.location) : ""; }
std::string chapter_of(const Highlight& each) { return each.location ? each.location->chapter.value_or("") : ""; }

// `Import::take` looks these columns up by name, so a name changed here must change there too, or
// the column is lost when an export comes back. Lists are joined with semicolons, at which
// `names_in` splits them, and an empty cell stands for a missing value.
std::string csv(const std::vector<Highlight>& highlights) {
  std::string text =
      csv_line({"text", "note", "title", "authors", "chapter", "place", "colour", "tags", "favourite", "time", "key"});
  for (const Highlight& each : highlights)
    text += csv_line({each.text, each.note.value_or(""), each.source_title.value_or(""),
                      core::joined(each.source_authors, "; "), chapter_of(each), place_of(each),
                      each.colour.value_or(""), core::joined(each.tags, "; "), each.favourite ? "yes" : "",
                      each.highlighted_at.value_or(""), key_of(each)});
  return text;
}

// A text for each title.
std::map<std::string, std::string> markdown(const std::vector<Highlight>& highlights) {
  std::map<std::string, std::string> books;
  for (const Highlight& each : highlights) {
    const std::string title = core::collapse(each.source_title.value_or("Unknown book"));
    std::string& text = books[title];
    // Empty only at the first highlight of a title, so the heading comes once, with the authors of
    // that highlight.
    if (text.empty()) text = "# " + title + "\n\n" + core::joined(each.source_authors) + "\n";
    text += "\n---\n\n";
    // An empty text gives no lines, so a highlight that is only a note gets no quotation.
    for (const auto line : std::views::split(each.text, '\n'))
      text += "> " + std::string(line.begin(), line.end()) + "  \n";  // the blanks keep the lines of a poem
    if (each.note) text += "\n" + *each.note + "\n";
    std::vector<std::string> about{chapter_of(each), place_of(each)};
    for (const std::string& tag : each.tags) about.push_back("#" + tag);
    std::erase(about, "");
    if (!about.empty()) text += "\n" + core::joined(about, " · ") + "\n";
  }
  return books;
}

// Names are compared in lower case, since some file systems take EMMA.md and Emma.md for the same
// file: the map gives EMMA first, so the other becomes Emma 2.md. The check comes after cutting
// and replacing, because these can make two titles alike.
std::string zipped(const std::map<std::string, std::string>& books) {
  formats::ZipWriter archive;
  std::set<std::string> taken;
  for (const auto& [title, text] : books) {
    std::string stem(core::cut_bytes(title, 200));
    std::ranges::replace_if(stem, [](char c) { return std::string_view("/\\:*?\"<>|.").contains(c); }, '_');
    std::string name = stem;
    for (int number = 2; !taken.insert(core::lower(name)).second; ++number) name = stem + " " + std::to_string(number);
    archive.deflate(name + ".md", text);
  }
  return archive.finish();
}

// Reads the whole library and narrows it down; with a `book_id`, highlights without a book go too,
// as a missing id differs from the one asked for. Markdown is a plain text for one title, an
// archive for several and an empty text for none.
void export_highlights(Request& request) {
  std::vector<Highlight> highlights = Library(request.state, request.reader).highlights;
  if (const std::string& book = request.query["book_id"]; !book.empty())
    std::erase_if(highlights, [id = Id::parse(book)](const Highlight& each) { return each.book_id != id; });
  // By title, then by place. A highlight without a place that can be compared goes to the end of
  // its book, and those that compare equal stay in the order in which the library gave them.
  std::ranges::stable_sort(highlights, {}, [](const Highlight& each) {  // as they stand in their books
    const auto place = each.location ? core::sync::sort_key(*each.location) : std::nullopt;
    return std::pair(each.source_title, place.value_or(HUGE_VAL));
  });
  const auto answer = [&](const char* type, const std::string& bytes) {
    request.visit.answer(200, bytes, {{"Content-Type", type}});
  };
  const std::string& format = request.query["format"];
  if (format == "csv") return answer("text/csv; charset=utf-8", csv(highlights));
  if (format == "json") {
    json::Value::List all;
    for (const Highlight& each : highlights) all.push_back(json::to_value(each));
    return answer("application/json", json::encode(json::Value(std::move(all))));
  }
  if (format != "markdown") throw refused(400, "invalid-query", ErrorCategory::invalid_input, "no such format");
  const auto books = markdown(highlights);
  if (books.size() > 1) return answer("application/zip", zipped(books));
  answer("text/markdown; charset=utf-8", books.empty() ? "" : books.begin()->second);
}

// --- Import

// Readwise has other names for the same columns.
constexpr std::pair<std::string_view, std::string_view> names_at_readwise[] = {
    {"text", "highlight"}, {"title", "book title"}, {"authors", "book author"},
    {"colour", "color"},   {"place", "location"},   {"time", "highlighted at"}};

// Empty pieces are dropped, so a; b;; gives a and b, and an empty cell gives no names.
std::vector<std::string> names_in(std::string_view cell, char separator = ';') {
  std::vector<std::string> names;
  for (const auto piece : std::views::split(cell, separator))
    if (const auto name = core::trim({piece.begin(), piece.end()}); !name.empty()) names.emplace_back(name);
  return names;
}

// One job on a worker thread: `run` goes through the rows, `take` decides whether a row is known,
// belongs to a highlight that is there or makes a new one, and `write` pushes the ops to the log.
// The library is read once at the start into `keys_`, `passages_` and `notes_`; what a row creates
// is known to later rows through `keys_` alone.
class Import {
 public:
  Import(State& state, Id reader, HighlightImport job, std::vector<CsvRow> rows)
      : state_(state), reader_(std::move(reader)), job_(std::move(job)), rows_(std::move(rows)) {}

  // A few rows at a time, so that there is progress to be seen; of a long file more.
  void run(const core::Stop& stop) {
    using namespace std::chrono_literals;
    // Without a text and a title column it is some other table: the job fails as a whole and no
    // row is taken. The test for emptiness comes first, as `column` reads the header.
    const bool is_ours = !rows_.empty() && column("text") && column("title");
    if (is_ours) {
      const Library library(state_, reader_);
      books_.emplace(library.books);
      for (const Highlight& each : library.highlights) {
        keys_.insert(key_of(each));
        const std::string title = each.source_title.value_or("");
        if (!each.text.empty()) passages_.emplace(saying(title, each.text), each);
        if (each.text.empty() && each.note) notes_.insert(saying(title, *each.note));
      }
      // At least 8 rows lie between two stores: 100 rows give a step of 8, and 401 give 20, so
      // such a file has 20 pauses of 300 ms, 6 seconds in all. What remains after the last full
      // step is stored at the end.
      const std::size_t step = std::max<std::size_t>(8, rows_.size() / 20);
      for (std::size_t i = 1; i < rows_.size(); ++i) {
        core::check(stop);
        if (const auto fault = take(rows_[i])) {
          ++job_.invalid;
          if (job_.errors.size() < 100) job_.errors.push_back({rows_[i].line, *fault});
        }
        // Faulty rows leave `pending` as well, so it is 0 once the loop is through.
        --job_.pending;
        if (i % step) continue;
        store();
        state_.clock.sleep(300ms, stop);
      }
    }
    job_.state = is_ours ? "done" : "failed";
    job_.finished_at = core::utc_text(state_.clock.unix_ms() / 1000);
    store();
  }

 private:
  // Gives the position of a column in the header, where capitals do not matter, or nothing.
  // Callers use our names; for a file from Readwise the name is translated first. There must be a
  // header row.
  std::optional<std::size_t> column(std::string_view name) const {
    const std::vector<std::string>& header = rows_[0].cells;
    for (const auto& [ours, theirs] : names_at_readwise)
      if (is_readwise_ && name == ours) name = theirs;
    const auto found = std::ranges::find(header, name, core::lower);
    return found == header.end() ? std::nullopt : std::optional<std::size_t>(found - header.begin());
  }

  // Gives what is wrong with the row.
  std::optional<std::string> take(const CsvRow& row) try {
    if (row.is_cut) return "a quotation mark is not closed";
    // This must come before `cell` is used, which takes a position in the header as an index into
    // the row.
    if (row.cells.size() != rows_[0].cells.size())
      return core::counted(row.cells.size(), "column") + " in place of " + std::to_string(rows_[0].cells.size());
    if (!std::ranges::all_of(row.cells, core::is_utf8)) return "it is not UTF-8";
    const auto cell = [&](std::string_view name) { return column(name) ? row.cells[*column(name)] : ""; };
    if (core::trim(cell("text") + cell("note")).empty()) return "there is neither a passage nor a note";

    // A row without a key gets one from the four cells that tell highlights apart. They are hashed
    // as a CSV line, so that the cells ab and c do not give the same key as a and bc. A highlight
    // created from such a row is known by this key when the file comes again.
    std::string key = cell("key");
    if (key.empty())
      key = core::hex(core::blake3(csv_line({cell("title"), cell("place"), cell("text"), cell("note")})));
    if (keys_.contains(key)) return ++job_.unchanged, std::nullopt;

    const std::vector<std::string> tags = names_in(cell("tags"), is_readwise_ ? ',' : ';');
    // A known passage takes in one row and is then out of the running, so a second row with the
    // same words makes a highlight of its own, unless the library has the passage twice. Where
    // `add` gives false, the row goes on below as a new highlight too.
    if (const auto known = passages_.find(saying(cell("title"), cell("text")));
        known != passages_.end() && add(known->second, cell("note"), tags, cell("favourite") == "yes")) {
      passages_.erase(known);
      return {};
    }

    const std::vector<std::string> authors = names_in(cell("authors"));
    json::Value::Object fields{{"source", "import_csv"},
                               {"source_key", std::string(key_prefix) + key},
                               {"kind", cell("text").empty() ? "note" : "highlight"},
                               {"text", cell("text")},
                               {"source_authors", json::Value::List(authors.begin(), authors.end())},
                               {"favourite", cell("favourite") == "yes"}};
    for (const auto& [name, field] : {std::pair{"note", "note"}, {"title", "source_title"}, {"colour", "colour"}})
      if (!cell(name).empty()) fields[field] = cell(name);
    // A time that cannot be read is left out and does not cost the row.
    if (core::parse_time(cell("time"))) fields["highlighted_at"] = cell("time");
    const std::string kind = cell("location type");  // only Readwise has it
    // Needed even for a bare chapter, as the chapter is stored within the location. A place
    // without a known type becomes a label, and so does one from our own export, which has no such
    // column.
    if (const std::string chapter = cell("chapter"); !chapter.empty() || !cell("place").empty())
      fields["location"] =
          json::to_value(model::Location{.scheme = kind == "page"       ? "page"
                                                   : kind == "location" ? "kindle_location"
                                                                        : "label",
                                         .start = cell("place"),
                                         .chapter = chapter.empty() ? std::nullopt : std::optional(chapter)});
    // Only a match that the index is sure of links the highlight to a book; otherwise it stays
    // with its title and authors and counts as unmatched.
    const auto book = books_->match(cell("title"), authors).sure();
    if (book) fields["book_id"] = book->text();

    const std::string id = Id::at(state_.clock.unix_ms()).text();
    std::vector<model::SyncOp> ops{core::sync::create("highlight", id, std::move(fields))};
    for (const std::string& tag : tags) ops.push_back(core::sync::add_to_set("highlight", id, "tags", tag));
    // The key is kept and the counts go up only after the log has taken the ops. A `Refused` from
    // here becomes the fault of this row in the catch below, and the import goes on with the next
    // one.
    write(std::move(ops));
    keys_.insert(std::move(key));
    ++job_.created;
    ++(book ? job_.matched : job_.unmatched);
    return {};
  } catch (const Refused& refusal) { return refusal.problem.detail; }

  // Title and words as one key, with a line break between them. `run` fills `passages_` and
  // `notes_` by it, and `take` and `add` search by it, so both sides must build it here.
  static std::string saying(const std::string& title, const std::string& words) {
    return core::sync::normalise_title(title) + '\n' + core::collapse(words);
  }

  // To a passage that is there: from the e-reader that Readwise has it from too, or from an earlier file. Not where a
  // note would be lost.
  bool add(const Highlight& known, const std::string& note, const std::vector<std::string>& tags, bool favourite) {
    const std::string id = known.id.text();
    std::vector<model::SyncOp> ops;
    // Where the highlight already has another note, this returns false before anything is written;
    // the row then becomes a highlight of its own and both notes stay. A note that stands alone in
    // the library under the same title counts as there and is not added again.
    if (!note.empty() && known.note != note && !notes_.contains(saying(known.source_title.value_or(""), note))) {
      if (known.note) return false;
      ops.push_back(core::sync::set_field("highlight", id, "note", note));
    }
    // Tags and the favourite mark are added but not taken away: with x there and x; y in the row,
    // just y is pushed, and an empty favourite cell leaves the mark as it is.
    for (const std::string& tag : tags)
      if (!std::ranges::count(known.tags, tag)) ops.push_back(core::sync::add_to_set("highlight", id, "tags", tag));
    if (favourite && !known.favourite) ops.push_back(core::sync::set_field("highlight", id, "favourite", true));
    // The count is above zero after the increment, so this return and the last one both mean true:
    // the row is dealt with.
    if (ops.empty()) return ++job_.unchanged;
    write(std::move(ops));
    return ++job_.updated;
  }

  // As one more computer of the reader, so that the log checks it.
  void write(std::vector<model::SyncOp> ops) {
    const std::uint64_t now = state_.clock.unix_ms();
    model::PushOps push{"worker", std::move(ops)};
    // Ops need their own ids and stamps even within one millisecond. The counter runs on over the
    // rows, from 0 to 9999 and then from 0 again, so ops that follow each other differ.
    for (model::SyncOp& op : push.ops) {
      op.op_id = Id::at(now);
      op.hlc = model::Hlc{now, stamps_++ % 10'000, push.replica_id}.text();
    }
    // The lock is taken anew for each push, so that other requests get to the database between two
    // rows.
    SyncLog(*state_.database.lock(), reader_).push(push, now);
  }

  // Writes the whole job over the old one. `show_import` reads this row, so progress is visible
  // only as far as it was stored.
  void store() {
    state_.database.lock()->run("UPDATE highlight_imports SET job = ? WHERE id = ?", json::encode(job_),
                                job_.id.text());
  }

  State& state_;
  const Id reader_;
  HighlightImport job_;
  const std::vector<CsvRow> rows_;  // the header first
  // Built from `rows_`, so it must stay declared below it: members are initialised in the order of
  // their declaration. A header cell `highlight`, in capitals or not, marks a file from Readwise.
  const bool is_readwise_ = !rows_.empty() && std::ranges::count(rows_[0].cells, "highlight", core::lower);
  std::optional<features::MatchIndex> books_;
  std::set<std::string> keys_;
  std::multimap<std::string, Highlight> passages_;  // by what they say
  std::set<std::string> notes_;                     // that stand alone beside them, as on a Kindle
  std::uint32_t stamps_ = 0;
};

// Stores the job as processing, hands the rows to a worker and answers 202 without waiting for it;
// the client follows the job through `show_import`. Faults of single rows are not found here but
// during the job.
void start_import(Request& request, core::Workers& workers) {
  const std::string bytes = request.visit.body(), key = request.visit.header("Idempotency-Key");
  if (const auto issue = model::highlight_file_issue(bytes.size()))
    throw refused(400, "invalid-body", ErrorCategory::invalid_input, *issue);
  std::vector<CsvRow> rows = model::read_csv(bytes);
  State& state = request.state;
  HighlightImport job{.id = Id::at(state.clock.unix_ms()),
                      .format = "csv",
                      .state = "processing",
                      .created_at = core::utc_text(state.clock.unix_ms() / 1000)};
  // The header does not count: 11 rows read give 10, and an empty file gives 0 where the
  // subtraction would wrap around.
  job.rows = job.pending = rows.empty() ? 0 : std::uint32_t(rows.size() - 1);

  const std::string reader = request.reader.text();
  // One lock covers both questions and the insert, so that two requests at once cannot both start
  // an import for the same reader. It is released before the answer is sent, as a slow client
  // would hold up the database.
  const std::string stored = [&] {
    auto database = state.database.lock();
    // A repeated request with the same key gets the job that the first one started, as it stands
    // now. This comes before the check for a running import, or a repetition during the job would
    // be refused.
    if (core::Statement same = database->query(
            "SELECT job FROM highlight_imports WHERE reader = ? AND key = ? AND key <> ''", reader, key);
        same.next())
      return std::string(same.text(0));
    if (database
            ->query("SELECT 1 FROM highlight_imports WHERE reader = ? AND json_extract(job, '$.state') = 'processing'",
                    reader)
            .next())
      throw refused(409, "import-running", ErrorCategory::conflict, "an import is still running");
    // The row must be there before the worker starts, since `store` only updates it. The worker's
    // first use of the database waits until this lock is gone.
    database->run("INSERT INTO highlight_imports VALUES (?, ?, ?, ?)", job.id.text(), reader, key, json::encode(job));
    workers.start([import = std::make_shared<Import>(state, request.reader, job, std::move(rows))](
                      const core::Stop& stop) { import->run(stop); });
    return json::encode(job);
  }();
  answer_json(request.visit, stored, 202, {});
}

void show_import(Request& request) {
  // The reader is part of the search, so somebody else's job is answered like one that does not
  // exist.
  const std::string job = [&] {
    auto database = request.state.database.lock();
    core::Statement row = database->query("SELECT job FROM highlight_imports WHERE id = ? AND reader = ?",
                                          request.id().text(), request.reader.text());
    if (!row.next()) throw not_found("there is no such import");
    return std::string(row.text(0));
  }();
  answer_json(request.visit, job, 200, {});
}

}  // namespace

// Sets up the table and the three routes. It has to run before imports start, as it marks whatever
// is still processing as failed; without that, `start_import` would go on refusing a reader whose
// job was cut short. The workers live as long as the route that holds them.
void add_highlights(Routes& routes, State& state) {
  // A job that the end of the service has cut short is over.
  state.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS highlight_imports(id TEXT PRIMARY KEY, reader TEXT, key TEXT, job TEXT);"
      "UPDATE highlight_imports SET job = json_set(job, '$.state', 'failed')"
      " WHERE json_extract(job, '$.state') = 'processing'");
  routes.add("GET /v1/highlights/export", export_highlights);
  routes.add("POST /v1/highlights/imports",
             [workers = std::make_shared<core::Workers>()](Request& request) { start_import(request, *workers); });
  routes.add("GET /v1/highlights/imports/{id}", show_import);
}

}  // namespace local
