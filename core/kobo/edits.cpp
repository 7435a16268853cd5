/*
 * Turns the edits of books into SQL on the copy of the reader's database. `Editor::apply()` picks
 * the overload of `BookEditor` for the kind of change, and that describes its columns as `Field`s
 * for the shared insert and update helpers. These leave out columns that the schema lacks, so the
 * same code serves databases of different versions. Nothing here opens a transaction: that all
 * edits apply or none is up to the caller.
 */
#include "core/kobo/edits.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <vector>

#include "core/base/ascii.h"
#include "core/kobo/rows.h"

namespace kobo {
namespace {

using core::SqlValue;

constexpr std::uint32_t first_tolino_with_integers = 188;

// How a column stores true and false.
struct BoolForm {
  bool is_integer = false;
  SqlValue operator()(bool truth) const { return is_integer ? SqlValue(truth) : SqlValue(truth ? "true" : "false"); }
};

// `expression` must hold exactly one "?", which takes `value`. It is for updates, as an insert
// binds a plain "?" for each field.
struct Field {
  std::string_view column;
  SqlValue value;
  std::string_view expression = "?";
};

std::string series_number(float index) {
  char text[64];  // no float has more than 46 digits
  // Without a precision `to_chars` gives the shortest text that reads back as the same float: 2.1
  // gives "2.1" and 3 gives "3".
  return {text, std::to_chars(text, std::end(text), index, std::chars_format::fixed).ptr};
}

// The edits of one book.
struct BookEditor : Editor {
  const std::string& id;

  void operator()(const SetFileSize& edit) const {
    // SQLite's integers are signed, so a size beyond their range is capped and doesn't turn
    // negative.
    update({{"___FileSize", std::min<std::uint64_t>(edit.size, std::numeric_limits<std::int64_t>::max())}});
  }

  void operator()(const SetNames& edit) const { update({{"Title", edit.title}, {"Attribution", edit.author}}); }

  void operator()(DeleteRow) const {
    // The condition is checked again in the statement, so a row that is no placeholder stays.
    database.run("DELETE FROM content WHERE ContentID = ?1 AND BookID IS NULL AND " + placeholder_sql(schema), id);
  }

  // Rows with the id in `BookID` are the parts of the book, and the one with it in `ContentID` and
  // no `BookID` is the book itself. Tables that this database lacks are passed over by `remove()`.
  void operator()(PurgeBook) const {
    remove("Bookmark", "VolumeID");
    remove("ShelfContent", "ContentId");
    remove("content_keys", "volumeId");
    remove("volume_shortcovers", "volumeId");
    database.run("DELETE FROM content WHERE BookID = ?1", id);
    database.run("DELETE FROM content WHERE ContentID = ?1 AND BookID IS NULL", id);
    remove("content_settings", "ContentID");
    remove("ratings", "ContentID");
    remove("Activity", "Id");
  }

  void operator()(const SetSeries& edit) const {
    // What stays empty is written as NULL, so an empty series name clears all four columns,
    // whatever the index.
    std::optional<std::string> name, number, series_id;
    std::optional<double> index;
    if (!edit.series.empty()) {
      name = edit.series;
      series_id = store_series_id(edit.series).value_or(edit.series);
      if (edit.index) {
        number = series_number(*edit.index);
        index = core::read_number<double>(*number);  // widened as it is, 2.1 would be 2.0999999046325684
      }
    }
    update({{"Series", name}, {"SeriesNumber", number}, {"SeriesNumberFloat", index}, {"SeriesID", series_id}});
  }

  // A first date of reading is set only where there is none, so the reader's own date is kept.
  // Unread clears it, and makes the book one that is read for the first time again.
  void operator()(const SetReadStatus& edit) const {
    const bool is_unread = edit.status == model::ReadStatus::unread;
    update({{"ReadStatus", static_cast<int>(edit.status)},
            is_unread ? Field{"DateLastRead", nullptr} : Field{"DateLastRead", now, "IFNULL(DateLastRead, ?)"},
            {"FirstTimeReading", bool_form("content", "FirstTimeReading")(is_unread)},
            // Else the store's servers never hear of it, and bring the older state back.
            {"ReadStateSynced", bool_form("content", "ReadStateSynced")(false)}});
  }

  void operator()(const AddToShelf& edit) const {
    if (!has_shelves(schema)) return;
    ensure_shelf(edit.shelf);
    const BoolForm form = bool_form("ShelfContent", "_IsDeleted");
    const auto is_deleted = membership(edit.shelf, "_IsDeleted");
    // Without a row the book is inserted, a deleted row is revived, and a living one is left as it
    // is, so adding twice does no harm.
    if (!is_deleted) {
      insert("ShelfContent", {{"ShelfName", edit.shelf},
                              {"ContentId", id},
                              {"DateModified", now},
                              {"_IsDeleted", form(false)},
                              {"_IsSynced", form(false)}});
    } else if (*is_deleted) {
      update_membership(edit.shelf, {{"_IsDeleted", form(false)}, {"_IsSynced", form(false)}});
    }
  }

  void operator()(const RemoveFromShelf& edit) const {
    if (!has_shelves(schema)) return;
    // What the store's servers know of stays as a deleted row, or the next sync would bring it back.
    if (membership(edit.shelf, "_IsSynced").value_or(false)) {
      const BoolForm form = bool_form("ShelfContent", "_IsDeleted");
      update_membership(edit.shelf, {{"_IsDeleted", form(true)}, {"_IsSynced", form(false)}, {"DateModified", now}});
    } else {
      // A row that is already marked as deleted is spared, since it still has to reach the
      // servers.
      database.run("DELETE FROM ShelfContent WHERE ShelfName = ?1 AND ContentId = ?2 AND NOT " +
                       true_sql(schema.column_or("ShelfContent", "_IsDeleted")),
                   edit.shelf, id);
    }
  }

  void ensure_shelf(const std::string& name) const {
    const BoolForm form = bool_form("Shelf", "_IsDeleted");
    // The reader keeps a deleted one, and makes another of that name beside it.
    const auto is_deleted = truth("Shelf", "_IsDeleted", "Name = ?1 ORDER BY 1", name);
    if (!is_deleted) {
      insert("Shelf", {{"Name", name},
                       {"InternalName", name},
                       {"CreationDate", now},
                       {"LastModified", now},
                       {"_IsDeleted", form(false)},
                       {"_IsVisible", form(true)},
                       {"_IsSynced", form(false)},
                       {"Id", core::Id::random().text()},
                       {"Type", "UserTag"}});
    } else if (*is_deleted) {
      // Several deleted shelves may share the name. Just the one added last comes back.
      update("Shelf", {{"_IsDeleted", form(false)}, {"LastModified", now}},
             "rowid = (SELECT max(rowid) FROM Shelf WHERE Name = ?)", {name});
    }
  }

  // With the store's id for a series, the reader shows bought books and ours as one.
  std::optional<std::string> store_series_id(const std::string& series) const {
    if (!schema.has("content", "Series") || !schema.has("content", "SeriesID")) return {};
    auto row = database.query(
        "SELECT SeriesID FROM content WHERE Series = ?1 AND SeriesID IS NOT NULL AND ContentID NOT LIKE 'file://%' "
        "AND BookID IS NULL LIMIT 1",
        series);
    return row.next() ? row.optional_text(0) : std::nullopt;
  }

  // Follows what the table already holds: 3 integers and 1 text give integers, and a tie gives
  // text. Without values to go by, a tolino from database version 188 on gets integers and others
  // get text.
  BoolForm bool_form(const std::string& table, const std::string& column) const {
    if (!schema.has(table, column)) return {};
    auto counts = database.query("SELECT SUM(typeof(" + column + ") = 'integer'), SUM(typeof(" + column +
                                 ") = 'text') FROM " + table);
    counts.next();
    const std::int64_t integers = counts.integer(0), texts = counts.integer(1);
    return {integers + texts > 0 ? integers > texts : is_tolino && db_version >= first_tolino_with_integers};
  }

  // Of the first row; nothing without one.
  std::optional<bool> truth(const std::string& table, std::string_view column, const std::string& where,
                            const auto&... keys) const {
    auto row = database.query(
        "SELECT " + true_sql(schema.column_or(table, column)) + " FROM " + table + " WHERE " + where, keys...);
    return row.next() ? std::optional(row.integer(0) != 0) : std::nullopt;
  }
  std::optional<bool> membership(const std::string& shelf, std::string_view column) const {
    return truth("ShelfContent", column, "ShelfName = ?1 AND ContentId = ?2", shelf, id);
  }

  void insert(const std::string& table, std::initializer_list<Field> fields) const {
    std::string columns, places;
    std::vector<SqlValue> values;
    for (const Field& field : fields) {
      if (!schema.has(table, field.column)) continue;
      // An empty `values` marks the first column, so the value must be pushed after both texts are
      // extended.
      columns.append(values.empty() ? "" : ", ").append(field.column);
      places += values.empty() ? "?" : ", ?";
      values.push_back(field.value);
    }
    database.start("INSERT INTO " + table + " (" + columns + ") VALUES (" + places + ")", values).next();
  }

  // The keys are bound behind the values, in the order of the question marks. So `where` has to
  // use plain "?": a "?1" would take the value of the first assignment.
  void update(const std::string& table, std::initializer_list<Field> fields, const std::string& where,
              std::initializer_list<SqlValue> keys) const {
    std::string assignments;
    std::vector<SqlValue> values;
    for (const Field& field : fields) {
      if (!schema.has(table, field.column)) continue;
      assignments.append(values.empty() ? "" : ", ").append(field.column).append(" = ").append(field.expression);
      values.push_back(field.value);
    }
    // With none of the columns there, the statement would have nothing to set and be invalid.
    if (values.empty()) return;
    values.insert(values.end(), keys);
    database.start("UPDATE " + table + " SET " + assignments + " WHERE " + where, values).next();
  }
  void update(std::initializer_list<Field> fields) const {
    // Leaves the rows of the book's parts alone, which have a `BookID`.
    update("content", fields, "ContentID = ? AND BookID IS NULL", {id});
  }
  void update_membership(const std::string& shelf, std::initializer_list<Field> fields) const {
    update("ShelfContent", fields, "ShelfName = ? AND ContentId = ?", {shelf, id});
  }

  void remove(const std::string& table, const std::string& column) const {
    if (schema.has(table, column)) database.run("DELETE FROM " + table + " WHERE " + column + " = ?1", id);
  }
};

}  // namespace

// The editor holds a reference to the id in `edit`, so it must not outlive this call.
void Editor::apply(const Edit& edit) const { std::visit(BookEditor{*this, edit.content_id}, edit.change); }

}  // namespace kobo
