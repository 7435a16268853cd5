/*
 * Reads a calibre library into a Library without opening calibre's own database. open() has
 * Snapshot copy the database files into a private scratch folder, then runs one Reader over the
 * copy. Reader checks that the expected tables are there and loads the books first, since names,
 * files and custom columns are then hung on them by id. Book files are looked up in the real
 * folder, not in the copy. Failures of the file system and of the database leave as CalibreError.
 */
#include "core/calibre/library.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <unordered_map>

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/base/system_text.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/calibre/error.h"
#include "core/formats/identifier.h"
#include "core/model/library/texts.h"

namespace calibre {
namespace {

namespace fs = std::filesystem;
using core::Database;
using core::Statement;
using core::Stop;
using model::BookFormat;

constexpr int most_copies = 4;
// Holds for the database, its -wal and its -journal one by one, not for their sum.
constexpr std::uint64_t largest_database = 4ull << 30;
constexpr std::size_t most_books = 1'000'000;
constexpr std::size_t longest_text = 1 << 20;
// A name that is stored once may stand in a million books, and each gets a text of its own.
constexpr std::uint64_t most_shared_text = 256 << 20;

// calibre's database as it was in one moment. Goes with this object.
class Snapshot {
 public:
  Snapshot(const fs::path& library, const fs::path& scratch, const Stop& stop)
      : original_(fs::canonical(library / "metadata.db")),  // SQLite's other files lie beside that one
        folder_(scratch / ("calibre-" + core::Id::random().text())) {
    // The destructor does not run when a constructor throws, so a failed copy has to remove its
    // folder here.
    try {
      core::make_private_folder(folder_);
      copy(stop);
    } catch (...) {
      remove();
      throw;
    }
  }
  Snapshot(const Snapshot&) = delete;
  ~Snapshot() { remove(); }

  fs::path database() const { return folder_ / "metadata.db"; }

 private:
  // Of the database, and of what belongs to it while it is being changed.
  static constexpr std::array endings{"", "-wal", "-journal"};

  // What tells one moment of the files from another. For a missing file, fs::file_size gives the
  // largest number and fs::last_write_time the earliest time, so a -wal that appears or vanishes
  // counts as a change too.
  struct State {
    std::array<std::uintmax_t, endings.size()> sizes{};
    std::array<fs::file_time_type, endings.size()> times{};
    std::string header;  // counts the changes, of which two may bear the same time
    bool operator==(const State&) const = default;
  };

  State state() const {
    State state;
    for (std::size_t i = 0; i < endings.size(); ++i) {
      const fs::path file = original_.string() + endings[i];
      std::error_code missing;
      state.sizes[i] = fs::file_size(file, missing);
      if (!missing && state.sizes[i] > largest_database) throw CalibreError::copy_failed("it is too large");
      state.times[i] = fs::last_write_time(file, missing);
    }
    // An SQLite file begins with a header of 100 bytes, and its change counter is among them.
    state.header = core::read_start(original_, 100);
    return state;
  }

  // The files are copied one after another while calibre may be writing to them, so the set counts
  // only when the state afterwards equals the one before. Otherwise everything is copied anew, in
  // four rounds at most. If changes fall into the first round alone, the second one is kept.
  void copy(const Stop& stop) {
    for (int i = 0; i < most_copies; ++i) {
      const State before = state();
      for (const std::string ending : endings) {
        core::check(stop);
        const fs::path copied = database().string() + ending;
        // fs::copy_file refuses a target that exists, and a -wal left from an earlier round would
        // be applied to a database that it does not belong to.
        fs::remove(copied);
        std::error_code error;
        fs::copy_file(original_.string() + ending, copied, error);
        // The -wal and -journal files come and go, so they may be missing. Without the database
        // itself there is nothing to read, so its absence is an error.
        if (error == std::errc::no_such_file_or_directory && !ending.empty()) continue;
        if (error) throw fs::filesystem_error("copy", copied, error);
        // The copy takes on the mode of the original, which may be read-only, while SQLite may
        // have to write in order to recover what -wal or -journal hold.
        fs::permissions(copied, fs::perms::owner_read | fs::perms::owner_write);
      }
      if (state() == before) return;
    }
    throw CalibreError::copy_failed("it is being changed all the time");
  }

  // Runs in the destructor and while another error is under way, so its own errors are dropped.
  void remove() const {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
  }

  const fs::path original_, folder_;
};

struct TableColumn {
  std::string table, column;
};
// A library that lacks one of these counts as too old. The tables of custom columns are not
// listed, as their names depend on the ids found; read_column looks for them.
const TableColumn needed[] = {
    {"books", "id"},
    {"books", "title"},
    {"books", "pubdate"},
    {"books", "series_index"},
    {"books", "path"},
    {"books", "uuid"},
    {"authors", "id"},
    {"authors", "name"},
    {"authors", "sort"},
    {"books_authors_link", "book"},
    {"books_authors_link", "author"},
    {"series", "id"},
    {"series", "name"},
    {"books_series_link", "book"},
    {"books_series_link", "series"},
    {"tags", "id"},
    {"tags", "name"},
    {"books_tags_link", "book"},
    {"books_tags_link", "tag"},
    {"publishers", "id"},
    {"publishers", "name"},
    {"books_publishers_link", "book"},
    {"books_publishers_link", "publisher"},
    {"ratings", "id"},
    {"ratings", "rating"},
    {"books_ratings_link", "book"},
    {"books_ratings_link", "rating"},
    {"languages", "id"},
    {"languages", "lang_code"},
    {"books_languages_link", "book"},
    {"books_languages_link", "lang_code"},
    {"identifiers", "book"},
    {"identifiers", "type"},
    {"identifiers", "val"},
    {"comments", "book"},
    {"comments", "text"},
    {"data", "book"},
    {"data", "format"},
    {"data", "name"},
    {"library_id", "uuid"},
    {"custom_columns", "id"},
    {"custom_columns", "label"},
    {"custom_columns", "name"},
    {"custom_columns", "datatype"},
    {"custom_columns", "is_multiple"},
    {"custom_columns", "normalized"},
    {"custom_columns", "mark_for_delete"},
};

// Reads the id and writes it anew, so that it is kept in one form. A text that is no id gives
// none.
std::optional<std::string> canonical_id(std::string_view text) {
  const core::Id id = core::Id::parse(text);
  return id ? std::optional(id.text()) : std::nullopt;
}

// The place of a format among those of one book: the first is imported.
std::size_t place(const BookFormat& format) {
  constexpr BookFormat::Kind best[] = {BookFormat::epub, BookFormat::kepub, BookFormat::azw3, BookFormat::mobi,
                                       BookFormat::pdf};
  const auto found = std::ranges::find(best, format.kind);
  // For a kind that isn't listed, found - best is 5 and its own number is added, which puts it
  // behind PDF: azw3 gives 2, a kind with the number 9 gives 14.
  return static_cast<std::size_t>(found - best) + (found == std::end(best) ? format.kind : 0);
}

// Text beyond 1 MiB is shortened, not refused.
std::string text(std::string_view stored) { return std::string(core::cut_bytes(stored, longest_text)); }

// Fills one Library and gives it away: read() moves it out, so a Reader is good for one call. It
// keeps references to the folder and the stop, which must outlive it.
class Reader {
 public:
  Reader(const fs::path& folder, const fs::path& database, const Stop& stop)
      : folder_(folder), root_(fs::canonical(folder)), database_(database, Database::Access::foreign), stop_(stop) {
    database_.stop_with(stop);
    library_.folder = folder;
  }

  Library read() {
    if (!std::ranges::all_of(needed, [&](const TableColumn& column) { return has(column); })) {
      Statement schema = database_.query("PRAGMA user_version");
      schema.next();
      throw CalibreError::too_old(schema.integer(0));
    }
    Statement id = database_.query("SELECT uuid FROM library_id");
    if (id.next()) library_.id = canonical_id(id.text(0));
    // The books come first: find() searches them, and paths_ is filled along with them. Afterwards
    // the vector no longer grows, so pointers to books stay valid.
    read_books();
    read_names();
    read_files();
    read_columns();
    return std::move(library_);
  }

 private:
  // Only real tables count: views, and columns that are computed, would run what a stranger has written.
  bool has(const TableColumn& wanted) {
    return database_
        .query(
            "SELECT 1 FROM sqlite_master AS found JOIN pragma_table_info(found.name) AS columns"
            " WHERE found.type = 'table' AND rootpage > 0 AND found.name = ? AND columns.name = ?",
            wanted.table, wanted.column)
        .next();
  }

  // Of a text that several books share.
  std::string copy(const std::string& text) {
    // Tested before the subtraction, as the unsigned remainder would wrap around. A tag of 1,000
    // bytes on 300,000 books asks for 300 MB and ends the reading here, though the database stores
    // it once.
    if (shared_text_ < text.size()) throw CalibreError::unreadable("it holds too much text");
    shared_text_ -= text.size();
    return text;
  }

  // A binary search, which needs the order by id that read_books asks for. Null when a row names a
  // book that is not there; each() then skips the row.
  Book* find(std::int64_t id) {
    core::check(stop_);
    const auto found = std::ranges::lower_bound(library_.books, id, {}, &Book::id);
    return found != library_.books.end() && found->id == id ? &*found : nullptr;
  }

  void read_books() {
    Statement row = database_.query("SELECT id, title, pubdate, series_index, uuid, path FROM books ORDER BY id");
    while (row.next()) {
      core::check(stop_);
      if (library_.books.size() == most_books) throw CalibreError::unreadable("it holds too many books");
      Book& book = library_.books.emplace_back();
      book.id = row.integer(0);
      book.metadata.title = model::with_entities_read(text(row.text(1)));
      book.metadata.published = model::calibre_day(row.text(2));
      // The index stands with the book but the name in another table, so the series is set with an
      // empty name for now. read_names fills it in or takes the series away.
      book.metadata.series = {.name = "", .index = row.real(3)};
      book.uuid = canonical_id(row.text(4));
      // Has to be added once per book, since read_files finds the path by the book's position.
      paths_.push_back(text(row.text(5)));
    }
  }

  // Calls `take` with each book and what a table with rows of its own says of it, in the order in which it was said.
  void each(const std::string& query, const auto& take) {
    // `query` must give the book's id as its first column and have no ORDER BY of its own.
    Statement row = database_.query(query + " ORDER BY rowid");
    while (row.next())
      if (Book* book = find(row.integer(0))) take(*book, row);
  }

  // The same for a table that several books share: `link` leads from a book to a row's id. A row is read once, by
  // `get`.
  void each_shared(const std::string& query, const std::string& link, const auto& get, const auto& take) {
    // The values are gathered by id first and the link table is walked afterwards, so no query per
    // book is needed. A link to a row that isn't there is passed over.
    std::unordered_map<std::int64_t, decltype(get(std::declval<Statement&>()))> values;
    for (Statement row = database_.query(query); row.next();) {
      core::check(stop_);
      values.try_emplace(row.integer(0), get(row));
    }
    each(link, [&](Book& book, Statement& row) {
      const auto value = values.find(row.integer(1));
      if (value != values.end()) take(book, value->second);
    });
  }

  void read_names() {
    const auto name = [](Statement& row) { return model::with_entities_read(text(row.text(1))); };
    each_shared(
        "SELECT id, name, sort FROM authors", "SELECT book, author FROM books_authors_link",
        [](Statement& row) {
          model::Author author{text(row.text(1)), {}};
          std::ranges::replace(author.name, '|', ',');  // as calibre stores it
          if (!row.text(2).empty()) author.sort = text(row.text(2));
          return author;
        },
        [this](Book& book, const model::Author& author) {
          // Left out, so that a book without a known author has an empty list instead of a
          // placeholder.
          if (core::trim(author.name).empty() || model::is_unknown(author.name)) return;
          book.metadata.authors.push_back(
              {copy(author.name), author.sort ? std::optional(copy(*author.sort)) : std::nullopt});
        });
    each_shared("SELECT id, name FROM series", "SELECT book, series FROM books_series_link", name,
                [this](Book& book, const std::string& series) { book.metadata.series->name = copy(series); });
    // Has to come after the series names, as the function above writes through `series->` and
    // needs a value in place. A book with the index 1 but no link to a series loses it here.
    for (Book& book : library_.books)
      if (book.metadata.series->name.empty()) book.metadata.series.reset();
    each_shared("SELECT id, name FROM tags", "SELECT book, tag FROM books_tags_link", name,
                [this](Book& book, const std::string& tag) {
                  // One stored tag may give several subjects.
                  for (std::string& name : model::subjects_in(copy(tag))) book.metadata.tags.push_back(std::move(name));
                });
    // When a book has several rows, the last publisher stays, while of the languages below it is
    // the first.
    each_shared("SELECT id, name FROM publishers", "SELECT book, publisher FROM books_publishers_link", name,
                [this](Book& book, const std::string& publisher) { book.metadata.publisher = copy(publisher); });
    each_shared("SELECT id, lang_code FROM languages", "SELECT book, lang_code FROM books_languages_link", name,
                [this](Book& book, const std::string& language) {
                  if (!book.metadata.language) book.metadata.language = copy(language);
                });
    each_shared(
        "SELECT id, rating FROM ratings", "SELECT book, rating FROM books_ratings_link",
        [](Statement& row) { return row.integer(1); },
        [](Book& book, std::int64_t rating) {
          // 0 and numbers out of range leave the rating unset.
          if (rating > 0 && rating <= 10) book.rating = static_cast<int>(rating);
        });
    each("SELECT book, type, val FROM identifiers", [this](Book& book, Statement& row) {
      book.metadata.identifiers.push_back(formats::parse_identifier(text(row.text(1)), text(row.text(2))));
    });
    each("SELECT book, text FROM comments", [this](Book& book, Statement& row) {
      if (!row.text(1).empty()) book.metadata.description = text(row.text(1));
    });
  }

  void read_files() {
    each("SELECT book, name, format FROM data", [this](Book& book, Statement& row) {
      // The name is stored without its ending and the format apart: "Emma" and "EPUB" give
      // "Emma.epub".
      const std::string name = text(row.text(1)) + "." + core::lower(row.text(2));
      const auto format = BookFormat::from_filename(name);
      if (!format) return;
      // The distance from the first book is the book's position, which is the same in paths_.
      const std::string& path = paths_[static_cast<std::size_t>(&book - library_.books.data())];
      if (auto file = file_inside(path, name)) book.files.push_back({*format, std::move(file->first), file->second});
    });
    for (Book& book : library_.books)
      std::ranges::stable_sort(book.files, {}, [](const BookFile& file) { return place(file.format); });
  }

  struct Place {
    fs::path path;                      // without links
    std::optional<std::uint64_t> size;  // of a regular file
  };
  // The path must be free of links up to its last step; file_inside sees to that by starting at
  // root_ and going on from each result. lstat shows a link itself instead of its target, and only
  // for a link is the slower fs::canonical called. A folder gives a Place without a size; what is
  // missing, or a link that leads nowhere, gives none.
  static std::optional<Place> follow(fs::path path) {
    struct stat found{};
    if (::lstat(path.c_str(), &found) != 0) return {};
    if (S_ISLNK(found.st_mode)) {
      std::error_code missing;
      path = fs::canonical(path, missing);
      if (missing || ::lstat(path.c_str(), &found) != 0) return {};
    }
    return Place{std::move(path), S_ISREG(found.st_mode) ? std::optional(found.st_size) : std::nullopt};
  }

  // The path and size of a file of the library. What lies elsewhere is not the library's to hand out.
  std::optional<std::pair<fs::path, std::uint64_t>> file_inside(const std::string& folder, const std::string& name) {
    const fs::path inner = fs::path(folder) / name;
    // A zero byte would end the path early in system calls, and an absolute path would replace the
    // root when joined to it.
    if ((folder + name).contains('\0') || name.contains('/') || inner.is_absolute()) return {};
    // Only links and ".." can lead out. To look each step up is quicker than fs::canonical for every book.
    std::optional<Place> place;
    // "Jane/Emma (7)" and "Emma.epub" make three steps. The first is looked up under the root once
    // and kept in authors_, even when it is missing, so an author's other books skip it. The later
    // ones are looked up under the place before them.
    for (const fs::path& step : inner) {
      if (step.native() == "..") return {};
      if (place) {
        place = follow(place->path / step);
      } else {
        const auto [author, is_new] = authors_.try_emplace(step.native());
        if (is_new) author->second = follow(root_ / step);
        place = author->second;
      }
      if (!place) return {};
    }
    // Compared step by step, not letter by letter: with the root /books, /books/a is inside and
    // /books2/a is not. A folder has no size and is refused as well.
    if (!place->size || std::ranges::mismatch(root_, place->path).in1 != root_.end()) return {};
    return std::pair(folder_ / inner, *place->size);
  }

  void read_columns() {
    Statement row = database_.query(
        "SELECT id, label, name, datatype, is_multiple, normalized FROM custom_columns WHERE NOT mark_for_delete"
        " ORDER BY id");
    while (row.next()) {
      const std::string type = text(row.text(3));
      const std::string label = text(row.text(1));
      library_.columns.push_back({label, text(row.text(2)), type == "datetime"});
      read_column(row.integer(0), label, type, row.integer(4) != 0, row.integer(5) != 0);
    }
  }

  void read_column(std::int64_t id, const std::string& label, const std::string& type, bool is_multiple,
                   bool is_shared) {
    // Column 3 lies in custom_column_3 and, when its values are shared, is tied to the books by
    // books_custom_column_3_link. Names made from a number can be put into a query as they are.
    const std::string table = "custom_column_" + std::to_string(id), link = "books_" + table + "_link";
    // The value is the second column in both kinds of query below, so one function serves them.
    // Dates stay text.
    const auto get = [&](Statement& row) -> std::optional<CustomValue> {
      if (row.is_null(1)) return {};
      if (type == "bool") return row.integer(1) != 0;
      if (type == "int" || type == "float" || type == "rating") return row.real(1);
      return text(row.text(1));
    };
    // A text column with several values gathers them in one list under its label. Otherwise the
    // first value stays and later ones are ignored.
    const auto take = [&](Book& book, const std::optional<CustomValue>& value) {
      if (!value) return;
      const auto* word = std::get_if<std::string>(&*value);
      if (word && is_multiple) {
        CustomValue& list = book.values.try_emplace(label, std::vector<std::string>()).first->second;
        if (auto* words = std::get_if<std::vector<std::string>>(&list)) words->push_back(copy(*word));
      } else {
        book.values.try_emplace(label, word ? CustomValue(copy(*word)) : *value);
      }
    };
    // The tables are looked for first, so that a column without them merely has no values instead
    // of failing the whole reading.
    if (is_shared) {
      if (has({table, "id"}) && has({table, "value"}) && has({link, "book"}) && has({link, "value"}))
        each_shared("SELECT id, value FROM " + table, "SELECT book, value FROM " + link, get, take);
    } else if (has({table, "book"}) && has({table, "value"})) {
      each("SELECT book, value FROM " + table, [&](Book& book, Statement& row) { take(book, get(row)); });
    }
  }

  const fs::path& folder_;
  // Without links, to be compared with resolved paths. folder_ stays as it was given and is used
  // for the paths handed out.
  const fs::path root_;
  Database database_;
  const Stop& stop_;
  Library library_;
  std::vector<std::string> paths_;                                 // of the books' folders
  std::unordered_map<std::string, std::optional<Place>> authors_;  // their folders, which hold those of their books
  std::uint64_t shared_text_ = most_shared_text;                   // still allowed
};

}  // namespace

Library open(const fs::path& folder, const fs::path& scratch, const Stop& stop) try {
  std::error_code unreadable;
  // Says that there is no library only when the file is surely absent. If the look itself fails,
  // as for lack of rights, Snapshot runs into the error again and it leaves as copy_failed with
  // its cause.
  if (!fs::exists(folder / "metadata.db", unreadable) && !unreadable)
    throw CalibreError::not_a_library(folder.string());
  const Snapshot snapshot(folder, scratch, stop);
  try {
    // The Reader is gone at the end of this statement, so it lets go of the database before the
    // snapshot's folder is removed.
    return Reader(folder, snapshot.database(), stop).read();
  } catch (const core::DatabaseError& error) { throw CalibreError::unreadable(error.what()); }
} catch (const fs::filesystem_error& error) {
  throw CalibreError::copy_failed(core::system_text(error.code().value()), core::cause_of(error.code().value()));
} catch (const core::FileError& error) { throw CalibreError::copy_failed(error.error().message, error.error().cause); }

}  // namespace calibre
