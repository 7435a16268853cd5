/*
 * Reads books, shelves and annotations out of a reader's database and turns them into the
 * program's own types. Statements are put together from the Schema, so that an absent optional
 * column becomes a constant, and results are read by column number, which ties each list of names
 * to the code below it. Rows then pass through small helpers that settle paths, authors, times and
 * kinds of mark. Annotations get their book and chapter names in a second step, which may fail
 * without losing the marks. Nothing is kept between calls.
 */
#include "core/kobo/rows.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <ranges>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/devices/volume/files.h"
#include "core/devices/volume/naming.h"
#include "core/model/library/texts.h"

namespace kobo {
namespace {

using core::Database, core::read_number;
using model::AnnotationKind, model::DeviceAnnotation, model::ReadStatus;

// A content id of a user's file is one of these followed by the path on that volume. locate takes
// them off, content_id_of puts them on.
constexpr std::string_view main_prefix = "file:///mnt/onboard/", card_prefix = "file:///mnt/sd/";

// Null and empty text both come out as no value, so callers need to test for one case only.
std::optional<std::string> filled_text(const core::Statement& row, int column) {
  return row.text(column).empty() ? std::nullopt : row.optional_text(column);
}

// "SELECT" and these columns of a table; null stands for one that it lacks. SQLite keeps any value in any column, and
// gives one of another type as well as it can: one odd row must not keep the others out.
std::string select_sql(const Schema& schema, std::string_view table, std::initializer_list<const char*> names) {
  // The order of the names gives the column numbers that callers read by, so a name put in the
  // middle shifts all later ones. The comma is left out by comparing pointers with the first name.
  std::string sql = "SELECT ";
  for (const char* name : names) sql.append(name == *names.begin() ? "" : ", ").append(schema.column_or(table, name));
  return sql;
}

void locate(ContentRow& row, bool has_external_id) {
  std::string_view id = row.content_id;
  row.is_file = id.starts_with("file://") || id.starts_with("/mnt/");
  row.on_card = id.starts_with(card_prefix) || id.starts_with("/mnt/sd/") || has_external_id;
  if (!row.is_file) {
    row.path = (has_external_id ? "koboExtStorage/kepub/" : ".kobo/kepub/") + row.content_id;
    return;
  }
  for (const std::string_view prefix : {main_prefix, card_prefix})
    if (id.starts_with(prefix)) id.remove_prefix(prefix.size());
  row.path = id;
}

// The separator includes its spaces: "A & B" gives two authors, "A&B" one. Empty pieces are
// dropped, so an empty attribution gives no authors.
std::vector<model::Author> authors_of(std::string_view attribution) {
  std::vector<model::Author> authors;
  for (const auto name : std::views::split(attribution, std::string_view(" & ")))
    if (!name.empty()) authors.push_back({std::string(name.begin(), name.end())});
  return authors;
}

// "#3" and "3" both give 3. Infinity and NaN count as no index, because they can't be put in order
// or shown.
std::optional<double> series_index(std::string_view text) {
  while (text.starts_with('#')) text.remove_prefix(1);
  const auto index = read_number<double>(core::without_plus(text));
  return index && std::isfinite(*index) ? index : std::nullopt;
}

// The text and the note must be set before this, as an empty type is worked out from them: both
// present make a note, no text at the very start of a chapter makes a dogear, and the rest are
// highlights. A type that is not known here is kept word for word in other_kind.
void set_kind(DeviceAnnotation& mark, std::string_view type, bool is_at_start) {
  if (type.empty()) type = mark.text && mark.note ? "note" : !mark.text && is_at_start ? "dogear" : "highlight";
  mark.kind = type == "highlight" ? AnnotationKind::highlight
              : type == "note"    ? AnnotationKind::note
              : type == "dogear"  ? AnnotationKind::bookmark
                                  : AnnotationKind::other;
  if (mark.kind == AnnotationKind::other) mark.other_kind = type;
}

const char* colour_name(std::int64_t number) {
  constexpr const char* names[] = {"yellow", "pink", "blue", "green"};
  // A number outside 0 to 3 falls back to yellow instead of reading past the array.
  return names[number >= 0 && number < std::ssize(names) ? number : 0];
}

// `chapters` has the chapter's id for each mark. One pass over the chapter rows serves all: no index leads to them.
void name_chapters(Database& database, const std::optional<std::string>& content_id,
                   std::vector<DeviceAnnotation>& marks, const std::vector<std::string>& chapters) {
  // Several marks can wait for one chapter, hence the multimap. Its keys are views into `chapters`
  // and its values point into `marks`, so neither vector may grow while it is in use.
  std::unordered_multimap<std::string_view, DeviceAnnotation*> waiting;
  for (std::size_t index = 0; index < marks.size(); ++index) waiting.emplace(chapters[index], &marks[index]);
  auto rows = database.query(
      "SELECT ContentID, BookID, Title FROM content WHERE ContentType = 899 AND (?1 IS NULL OR BookID = ?1)",
      content_id);
  // Stops as soon as each mark has met its row; without marks, no row is fetched.
  while (!waiting.empty() && rows.next()) {
    const std::string_view id = rows.text(0);
    // A chapter row's id is the chapter's id with a last part after "-": "ch1.xhtml-3" serves
    // marks in "ch1.xhtml". An id without "-" is compared whole, since substr then takes
    // everything.
    for (auto [found, end] = waiting.equal_range(id.substr(0, id.rfind('-'))); found != end;) {
      // The chapter's id must belong to the same book as the mark; otherwise the mark stays in the
      // map for a later row.
      if (found->second->device_key == rows.text(1)) {
        found->second->chapter = filled_text(rows, 2);
        // erase returns the next entry and leaves `end` valid, so the walk can go on. The first
        // fitting row wins, even if its title is empty; the loop below then gets another try.
        found = waiting.erase(found);
      } else {
        ++found;
      }
    }
  }
  // In an EPUB, a mark hangs on the chapter's own row. Elsewhere such a row has only the name of a file.
  for (std::size_t index = 0; index < marks.size(); ++index) {
    if (marks[index].chapter) continue;
    auto row = database.query("SELECT Title FROM content WHERE ContentID = ?1 AND ContentType = 9", chapters[index]);
    const std::string_view title = row.next() ? core::trim(row.text(0)) : "";
    // A title with which the id itself ends is a file name: "ch03.xhtml" for "book!ch03.xhtml" is
    // passed over.
    if (!title.empty() && !chapters[index].ends_with(title)) marks[index].chapter = title;
  }
}

// Also of one that is listed no more: a loan that was returned, a purchase that was removed once it was read. Of a
// deleted file the reader has kept only the path.
void name_books(Database& database, std::vector<DeviceAnnotation>& marks) {
  for (DeviceAnnotation& mark : marks) {
    model::BookMetadata book;
    // BookID is null only in the book's own row, which keeps chapter rows out. A mark without a
    // key is compared with null and finds nothing.
    auto row = database.query("SELECT Title, Attribution FROM content WHERE ContentID = ?1 AND BookID IS NULL",
                              mark.device_key);
    if (row.next())
      book = {.title = std::string(row.text(0)), .authors = authors_of(row.text(1))};
    else if (mark.device_key.value_or("").starts_with("file://"))
      book = devices::infer_from_filename(devices::book_stem(devices::name_of(*mark.device_key)),
                                          devices::NamingOptions().pattern);
    if (!book.title.empty()) mark.title = book.title;
    mark.authors = model::author_names(book);
  }
}

// "+02:00", "-0130", "+02"; every other zone is UTC.
std::optional<int> zone_minutes(std::string_view zone) {
  // No value means an unreadable offset, which makes parse_ts give up the whole time; 0 means UTC.
  if (!zone.starts_with('+') && !zone.starts_with('-')) return 0;
  const auto hours = zone.size() >= 3 ? read_number<int>(zone.substr(1, 2)) : std::nullopt;
  if (!hours) return {};
  // Five characters have no colon, so the minutes start at 3 instead of 4. "-0130" gives -(1 * 60
  // + 30) = -90, and "+02" has no minutes and gives 120.
  const int minutes = zone.size() >= 5 ? read_number<int>(zone.substr(zone.size() == 5 ? 3 : 4, 2)).value_or(0) : 0;
  return (zone[0] == '+' ? 1 : -1) * (*hours * 60 + minutes);
}

}  // namespace

// The path is relative to its volume and has no leading slash, as the prefixes end with one. For
// such a path, locate gives back the same text.
std::string content_id_of(std::string_view path, bool on_card) {
  return std::string(on_card ? card_prefix : main_prefix).append(path);
}

// The column may also be a constant from column_or, such as NULL or 1. IFNULL turns an unknown
// result into 0, so NOT in front of this condition keeps rows whose flag is null; without it, SQL
// would drop them.
std::string true_sql(const std::string& column) {
  return "IFNULL((typeof(" + column + ") = 'integer' AND " + column + " <> 0) OR lower(CAST(" + column +
         " AS TEXT)) IN ('true', '1'), 0)";
}

// Where IsDownloaded is lacking, the 1 in its place means that no row is a placeholder. Where
// Accessibility is lacking, -1 passes and IsDownloaded alone decides.
std::string placeholder_sql(const Schema& schema) {
  return schema.column_or("content", "Accessibility", "-1") + " <= 1 AND lower(CAST(" +
         schema.column_or("content", "IsDownloaded", "1") + " AS TEXT)) IN ('false', '0')";
}

std::vector<ContentRow> list_books(Database& database, const Schema& schema) {
  if (!schema.has_table("content")) return {};
  // The names are read below as columns 0 to 10. The constants for absent columns in the
  // conditions are chosen to let rows through: -1 is among the accepted values, 1 is true, and a
  // null expiry becomes 0, which is not 3.
  std::string sql = select_sql(schema, "content",
                               {"ContentID", "Title", "Attribution", "DateLastRead", "ExternalId", "Series",
                                "SeriesNumber", "ReadStatus", "___PercentRead", "___FileSize", "Language"});
  // Sorted here: SQLite would walk the index of all chapters for it.
  sql +=
      " FROM content WHERE ContentType = 6 AND BookID IS NULL"
      " AND lower(ContentID) NOT LIKE 'file:///usr/local/kobo/help/%'"
      " AND lower(ContentID) NOT LIKE '/usr/local/kobo/help/%'"
      " AND lower(ContentID) NOT LIKE 'file:///mnt/onboard/.kobo/guide/%' AND " +
      schema.column_or("content", "Accessibility", "-1") + " IN (-1, 1, 2, 8, 9) AND " +
      true_sql(schema.column_or("content", "IsDownloaded", "1")) + " AND IFNULL(" +
      schema.column_or("content", "___ExpirationStatus") + ", 0) <> 3";

  std::vector<ContentRow> books;
  for (auto row = database.query(sql); row.next();) {
    ContentRow& book = books.emplace_back(ContentRow{std::string(row.text(0))});
    // Column 4 is the external id; only whether there is one matters here.
    locate(book, !row.text(4).empty());
    book.metadata = {
        .title = std::string(row.text(1)), .authors = authors_of(row.text(2)), .language = filled_text(row, 10)};
    // A series number without a series name is ignored.
    if (const auto series = filled_text(row, 5)) book.metadata.series = {*series, series_index(row.text(6))};
    // Zero, or a negative number that would turn huge as unsigned, leaves the size unset.
    if (row.integer(9) > 0) book.file_size = row.integer(9);
    const std::int64_t status = row.integer(7);
    // A finished book counts as 100 percent whatever is stored: status 2 with 97 gives 100. Status
    // 3 is reading like 1, and any other number is unread.
    book.reading = {status == 2                  ? ReadStatus::finished
                    : status == 1 || status == 3 ? ReadStatus::reading
                                                 : ReadStatus::unread,
                    static_cast<float>(status == 2 ? 100 : row.integer(8)), parse_ts(row.text(3))};
  }
  std::ranges::sort(books, {}, &ContentRow::content_id);
  return books;
}

std::optional<RowState> row_state(Database& database, const Schema& schema, std::string_view content_id) {
  const std::string marks =
      schema.has("Bookmark", "VolumeID") ? "EXISTS (SELECT 1 FROM Bookmark WHERE VolumeID = ?1)" : "0";
  // Without the filters of list_books, so that rows which it leaves out, placeholders among them,
  // are found too. No value means that there is no row at all.
  auto row = database.query("SELECT " + placeholder_sql(schema) + ", " + schema.column_or("content", "ImageId") + ", " +
                                schema.column_or("content", "DateLastRead") + ", " +
                                schema.column_or("content", "___FileSize") + ", " + marks +
                                " FROM content WHERE ContentID = ?1 AND BookID IS NULL",
                            content_id);
  if (!row.next()) return {};
  RowState state{row.integer(0) != 0, filled_text(row, 1), parse_ts(row.text(2))};
  if (row.integer(3) > 0) state.file_size = row.integer(3);
  state.has_marks = row.integer(4) != 0;
  return state;
}

bool has_shelves(const Schema& schema) { return schema.has_table("Shelf") && schema.has_table("ShelfContent"); }

std::vector<model::DeviceCollection> shelves(Database& database, const Schema& schema) {
  if (!has_shelves(schema)) return {};
  // A table without _IsDeleted yields NULL here, which true_sql makes 0, so all of its rows are
  // live.
  const auto is_live = [&](std::string_view table) { return "NOT " + true_sql(schema.column_or(table, "_IsDeleted")); };
  const std::string members = "SELECT ContentId FROM ShelfContent WHERE ShelfName = ?1 AND ContentId IS NOT NULL AND " +
                              is_live("ShelfContent") + " ORDER BY ContentId";
  std::vector<model::DeviceCollection> all;
  auto names =
      database.query("SELECT Name FROM Shelf WHERE Name IS NOT NULL AND " + is_live("Shelf") + " ORDER BY Name");
  while (names.next()) {
    all.push_back({std::string(names.text(0))});
    // A shelf whose books are all gone still appears, with no keys.
    for (auto row = database.query(members, all.back().name); row.next();)
      all.back().device_keys.emplace_back(row.text(0));
  }
  return all;
}

std::vector<DeviceAnnotation> annotations(Database& database, const Schema& schema,
                                          const std::optional<std::string>& content_id) {
  if (!schema.has_table("Bookmark")) return {};
  // A null ?1 selects the marks of all books, any other value those of one. Columns 11 and 12, the
  // child index and the offset, only serve set_kind.
  std::string sql =
      select_sql(schema, "Bookmark",
                 {"BookmarkID", "VolumeID", "ContentID", "Text", "Annotation", "StartContainerPath", "EndContainerPath",
                  "Type", "DateCreated", "DateModified", "Color", "StartContainerChildIndex", "StartOffset"});
  sql += " FROM Bookmark WHERE NOT " + true_sql(schema.column_or("Bookmark", "Hidden")) +
         " AND (?1 IS NULL OR VolumeID = ?1) ORDER BY VolumeID, ContentID, " +
         schema.column_or("Bookmark", "ChapterProgress", "BookmarkID");

  std::vector<DeviceAnnotation> marks;
  std::vector<std::string> chapters;
  for (auto row = database.query(sql, content_id); row.next();) {
    // One entry for each mark, in step with `marks`: name_chapters pairs the two by index, so a
    // row must add to both or to neither.
    chapters.emplace_back(row.text(2));
    // The location joins the chapter's id and both container paths: "ch1", "p1" and "p2" give
    // "ch1#p1..p2".
    marks.push_back({.id = row.optional_text(0),
                     .device_key = row.optional_text(1),
                     .location = (chapters.back() + "#").append(row.text(5)).append("..").append(row.text(6)),
                     .text = filled_text(row, 3),
                     .note = filled_text(row, 4),
                     .colour = colour_name(row.integer(10)),
                     .created = parse_ts(row.text(8)),
                     .modified = parse_ts(row.text(9))});
    set_kind(marks.back(), row.text(7), row.integer(11) == 0 && row.integer(12) == 0);
  }
  // The naming statements use fixed column names, so a database that lacks one throws here. Books
  // come first, and what was filled in before the error stays in the marks.
  try {
    name_books(database, marks);
    name_chapters(database, content_id, marks, chapters);
  } catch (const core::DatabaseError&) {
    // A highlight is worth having without these.
  }
  return marks;
}

std::optional<std::string> parse_ts(std::string_view text) {
  text = core::trim(text);
  const auto day = core::parse_day(text.substr(0, 10));
  // Character 13 is the colon after the hour. A text without a full time counts as midnight:
  // "2024-03-05" gives "2024-03-05T00:00:00Z".
  const std::string_view time = text.size() >= 19 && text[13] == ':' ? text.substr(11, 8) : "00:00:00";
  const auto hour = read_number<unsigned>(time.substr(0, 2)), minute = read_number<unsigned>(time.substr(3, 2)),
             second = read_number<unsigned>(time.substr(6, 2));
  // Skips fractions of a second, so that "10:20:30.123+02:00" leaves "+02:00". For a text that
  // ends at the seconds or before, min keeps substr within its bounds and the zone is empty, which
  // is UTC.
  const auto zone = zone_minutes(text.substr(std::min(text.find_first_not_of("0123456789.", 19), text.size())));
  if (!day || !hour || !minute || !second || !zone) return {};

  // Local time minus its offset is UTC, and the day may change: 2024-03-05 00:30 at +02:00 is
  // 22:30 on 2024-03-04.
  const auto moment = *day + std::chrono::minutes(static_cast<int>(*hour * 60 + *minute) - *zone);
  // floor, not a cast, which would round towards zero and give negative minutes for times before
  // 1970. The seconds need no change, as offsets are whole minutes.
  const core::Day utc_day = std::chrono::floor<std::chrono::days>(moment);
  const auto minutes = static_cast<int>((moment - utc_day).count());
  char clock[40];
  std::snprintf(clock, sizeof clock, "T%02d:%02d:%02uZ", minutes / 60, minutes % 60, *second);
  return core::day_text(utc_day) + clock;
}

}  // namespace kobo
