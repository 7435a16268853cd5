/*
 * Turns the bytes of an exported reading history into ImportRow records, and into a preview of
 * what would be left out. parse_history reads the header, lets recognise settle the layout, then
 * gives each further row to row_of, which finds cells by Heading through Columns and passes them
 * to the helper for that field. Bad encoding, a missing title or an overlong review refuses that
 * row alone, while trouble with the size, the header or the number of rows ends the parse.
 * preview_import runs the same parse, keeps the counts and refusals, and rewords errors for the
 * reader.
 */
#include "core/model/social/history_csv.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/csv.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

using core::trim;
using std::string_view;
using Text = std::optional<std::string>;

// Titles, notes, tags, publishers and source ids are cut to fit, and lists stop growing at their
// most, but a review that is too long refuses its row.
constexpr std::size_t longest_title = 500, longest_review = 20'000, longest_note = 10'000, longest_name = 200,
                      longest_source_id = 64, most_authors = 20, most_reads = 50, most_tags = 30;

// The names of a column in each layout, in the order in which they are tried.
struct Heading {
  // Two names at most for each layout. An empty name ends the list, so {} says that the layout has
  // no such column.
  std::array<string_view, 2> goodreads, storygraph, generic;
};
constexpr Heading title{{"Title"}, {"Title"}, {"title"}};
constexpr Heading authors{{"Author", "Additional Authors"}, {"Authors"}, {"author", "authors"}};
constexpr Heading isbn{{"ISBN13", "ISBN"}, {"ISBN/UID"}, {"isbn"}};
constexpr Heading rating{{"My Rating"}, {"Star Rating"}, {"rating"}};
constexpr Heading shelf{{"Exclusive Shelf"}, {"Read Status"}, {"shelf"}};
constexpr Heading review{{"My Review"}, {"Review"}, {"review"}};
constexpr Heading spoiler{{"Spoiler"}, {}, {"spoiler"}};
constexpr Heading date_read{{"Date Read"}, {"Last Date Read"}, {"date_read"}};
constexpr Heading dates_read{{}, {"Dates Read"}, {}};
constexpr Heading date_added{{"Date Added"}, {"Date Added"}, {"date_added"}};
constexpr Heading shelves{{"Bookshelves", "Bookshelves with positions"}, {"Tags"}, {"shelves", "tags"}};
constexpr Heading read_count{{"Read Count"}, {"Read Count"}, {"read_count"}};
constexpr Heading private_note{{"Private Notes"}, {}, {"private_note", "note"}};
constexpr Heading year{{"Original Publication Year", "Year Published"}, {}, {"year"}};
constexpr Heading publisher{{"Publisher"}, {}, {"publisher"}};
constexpr Heading pages{{"Number of Pages"}, {}, {"pages"}};
constexpr Heading source_id{{"Book Id"}, {}, {"id"}};

// `format` must be a real layout before names() is asked, as auto_ would fall through to the
// generic names.
struct Columns {
  std::vector<std::string> header;
  ImportFormat format;

  const std::array<string_view, 2>& names(const Heading& heading) const {
    return format == ImportFormat::goodreads    ? heading.goodreads
           : format == ImportFormat::storygraph ? heading.storygraph
                                                : heading.generic;
  }
  // Looks for the first name alone and exactly as spelt, so a header with "title" does not have
  // the "Title" of Goodreads.
  bool has(const Heading& heading) const { return std::ranges::count(header, names(heading)[0]); }

  // The views point into `row`. parse_history refills one CsvRow for each row, so whatever is to
  // be kept must be copied out first.
  std::vector<string_view> cells(const CsvRow& row, const Heading& heading) const {  // trimmed, and none empty
    std::vector<string_view> found;
    for (const string_view name : names(heading)) {
      if (name.empty()) break;
      const std::size_t column = std::ranges::find(header, name) - header.begin();
      // A name the header lacks gives header.size(), and a short row may end before the column.
      // The smaller of the two sizes catches both, so nothing is read past the cells.
      if (column >= std::min(header.size(), row.cells.size())) continue;
      if (const string_view text = trim(row.cells[column]); !text.empty()) found.push_back(text);
    }
    return found;
  }
  string_view cell(const CsvRow& row, const Heading& heading) const {
    const auto all = cells(row, heading);
    return all.empty() ? string_view() : all.front();
  }
};

// A chosen layout needs just its title column. Under auto_, "Title" can't tell Goodreads from
// StoryGraph, so shelf and rating must fit too: "Title", "Read Status" and "Star Rating" fail the
// first and pass the second. generic asks for the least and so comes last; `format` is left at the
// layout settled on.
bool recognise(Columns& columns) {
  if (columns.format != ImportFormat::auto_) return columns.has(title);
  for (const ImportFormat format : {ImportFormat::goodreads, ImportFormat::storygraph}) {
    columns.format = format;
    if (columns.has(title) && columns.has(shelf) && columns.has(rating)) return true;
  }
  columns.format = ImportFormat::generic;
  return columns.has(title);
}

// Gives `take` the trimmed pieces that are not empty, for as long as it answers true.
template <class Take>
void each_piece(string_view text, string_view separators, const Take& take) {
  // When no separator is left, `end` becomes text.size() and `at` moves one past it, which ends
  // the loop.
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.find_first_of(separators, at), text.size());
    if (const string_view piece = trim(text.substr(at, end - at)); !piece.empty() && !take(piece)) return;
    at = end + 1;
  }
}

Text present(string_view text) { return text.empty() ? Text() : std::string(text); }
bool is_digits(string_view text) { return !text.empty() && std::ranges::all_of(text, core::is_digit); }

template <class T>
std::optional<T> number(string_view text) {
  return core::read_number<T>(core::without_plus(text));
}

// --- Days

Text day_of(string_view year_text, std::optional<std::uint8_t> month, string_view day_text) {
  // An unreadable year becomes 0 and fails the range check, which holds years to four digits to
  // suit "YYYY-MM-DD". date.ok() then refuses days the calendar lacks, such as 29 February 2023.
  const int year = number<std::uint16_t>(year_text).value_or(0);
  const auto day = number<std::uint8_t>(day_text);
  if (year < 1000 || year > 9999 || !month || !day) return {};
  const auto date = std::chrono::year(year) / std::chrono::month(*month) / std::chrono::day(*day);
  return date.ok() ? Text(core::day_text(date)) : Text();
}

// Drops dots after a shortened month and letters after a day, so "Sept." is compared as "Sept" and
// "3rd" is read as 3.
Text named_day(string_view year, string_view month, string_view day) {
  while (month.ends_with('.')) month.remove_suffix(1);
  while (!day.empty() && core::is_letter(day.back())) day.remove_suffix(1);
  // A month matches by its beginning. With fewer than three letters "Ju" would stop at June though
  // July fits as well, and an empty word would match the first month.
  for (std::uint8_t each = 1; each <= 12 && month.size() >= 3; ++each)
    if (core::is_same_ascii(core::month_name(each).substr(0, month.size()), month)) return day_of(year, each, day);
  return {};
}

// Callers want exactly three pieces, so a fourth is enough to show that there are too many.
std::vector<string_view> first_four(string_view text, string_view separators) {
  std::vector<string_view> pieces;
  each_piece(text, separators, [&](string_view piece) { return pieces.push_back(piece), pieces.size() < 4; });
  return pieces;
}

// Takes "2024/01/02-2024/01/15, 2024/03/01" as a range and a lone day, which is a finish. " - " is
// tried first; a bare hyphen splits only after a slash, so "2024-01-15" stays one date.
std::vector<ImportRead> listed_reads(string_view cell) {
  std::vector<ImportRead> reads;
  each_piece(cell, ";,", [&](string_view piece) {
    string_view from, to = piece;
    if (const std::size_t dash = piece.find(" - "); dash != piece.npos)
      from = piece.substr(0, dash), to = piece.substr(dash + 3);
    else if (const std::size_t hyphen = piece.find('-'); hyphen != piece.npos && piece.find('/') < hyphen)
      from = piece.substr(0, hyphen), to = piece.substr(hyphen + 1);
    // A piece without a readable end is dropped, while an unreadable or absent start just leaves
    // `started` empty.
    if (Text finished = import_date(to)) reads.push_back({import_date(from), std::move(finished)});
    return reads.size() < most_reads;
  });
  return reads;
}

// Makes one entry for each read. It uses row.shelf and row.date_read, so row_of must fill those in
// first. Listed dates take precedence; without them, a finished book gets one entry with
// date_read, if there is one. Shelf `read`, a count of 3 and one date give a dated entry and two
// blank ones.
std::vector<ImportRead> all_reads(const ImportRow& row, std::size_t count, std::vector<ImportRead> reads) {
  // Without this cap the resize below would follow any huge count found in the file.
  count = std::min(count, most_reads);
  // A book being read that has a finish date was finished before, so that date belongs to an
  // earlier read and not to the open one.
  const bool is_read_again = row.shelf == Shelf::reading && row.date_read;
  if (reads.empty() && (row.shelf == Shelf::read || is_read_again))
    reads.push_back({{}, row.date_read});
  else if (reads.empty() && count > 0)
    --count;  // the last one has not ended
  // Fills up with blank entries and never drops a listed one: two listed reads with a count of 1
  // stay two. On the `reading` shelf, a count of 2 without dates has become 1 by now, for one
  // blank entry.
  reads.resize(std::max(reads.size(), count));
  return reads;
}

// --- Other cells

std::optional<std::uint8_t> half_stars_of(string_view cell) {
  // Text that is no number becomes 0, which means unrated. The test below is a negation so that
  // NaN is turned away too.
  const double stars = number<double>(cell).value_or(0);
  if (!(stars > 0 && stars <= 5)) return {};
  // Rounds to the nearest half star, with one star as the least: 3.75 gives 7.5 and then 8, while
  // 0.25 gives 0.5, rounds to 1 and is raised to 2.
  return static_cast<std::uint8_t>(std::max(std::round(stars * 2), 2.0));
}

std::optional<Shelf> shelf_of(string_view cell) {
  using enum Shelf;
  constexpr std::pair<string_view, Shelf> words[] = {{"want_to_read", want_to_read},
                                                     {"to_read", want_to_read},
                                                     {"reading", reading},
                                                     {"currently_reading", reading},
                                                     {"read", read},
                                                     {"abandoned", abandoned},
                                                     {"dnf", abandoned},
                                                     {"did_not_finish", abandoned},
                                                     {"wont_finish", abandoned},
                                                     {"stopped_reading", abandoned}};
  // Spaces, hyphens and capitals are levelled in the cell alone, so the words above must be in
  // small letters with underscores. "Currently-Reading" then matches "currently_reading".
  const auto plain = [](char c) { return c == ' ' || c == '-' ? '_' : core::lower_letter(c); };
  for (const auto& [word, meant] : words)
    if (std::ranges::equal(cell, word, {}, plain)) return meant;
  return {};
}

std::string with_line_breaks(string_view cell) {
  std::string text(cell);
  for (const string_view tag : {"<br/>", "<br />", "<br>"}) {
    std::string plain;
    std::size_t at = 0;
    for (std::size_t next; (next = text.find(tag, at)) != text.npos; at = next + tag.size())
      plain.append(text, at, next - at) += '\n';
    // `at` is still 0 if the tag was not found, and the text then stays as it is.
    if (at > 0) text = std::move(plain.append(text, at));
  }
  return text;
}

std::string tag_of(string_view piece) {  // "sci-fi (#12)" names its place on that shelf
  // If the bracket closes something else, rfind gives npos and substr keeps the whole piece. The
  // trim after the cut is for a space that the cut may leave at the end.
  if (piece.ends_with(')')) piece = trim(piece.substr(0, piece.rfind(" (#")));
  return std::string(trim(core::cut(piece, longest_name)));
}

// Gathers the reader's own tags and leaves out those that just repeat a reading status. A shelf
// cell that is no known status, say "paused", is passed over in the loop and added last, if there
// is still room, so that a custom shelf survives as a tag.
std::vector<std::string> tags_of(const std::vector<string_view>& cells, string_view shelf_cell) {
  std::vector<std::string> tags, lowered;
  const std::optional<Shelf> shelf = shelf_of(shelf_cell);
  // "dnf" on a book that stands on another shelf is the reader's own.
  const auto is_status = [&](string_view tag) {
    const auto said = shelf_of(tag);
    return said && (said != Shelf::abandoned || !shelf || shelf == said);
  };
  // `lowered` holds the same entries as `tags` in lower case, so "Fantasy" and "fantasy" count
  // once, in the spelling met first.
  const auto add = [&](std::string tag) {
    if (tag.empty() || has_control(tag, "") || tags.size() == most_tags) return;
    std::string lower = core::lower(tag);
    if (!std::ranges::count(lowered, lower)) tags.push_back(std::move(tag)), lowered.push_back(std::move(lower));
  };
  for (const string_view cell : cells) {
    each_piece(cell, ",", [&](string_view piece) {
      if (std::string tag = tag_of(piece); !is_status(tag) && !core::is_same_ascii(tag, shelf_cell))
        add(std::move(tag));
      return tags.size() < most_tags;
    });
  }
  if (!shelf) add(tag_of(shelf_cell));
  return tags;
}

Text year_of(string_view cell) {  // perhaps as a spreadsheet's formula: ="2004"
  while (cell.starts_with('=')) cell.remove_prefix(1);
  while (cell.starts_with('"')) cell.remove_prefix(1);
  while (cell.ends_with('"')) cell.remove_suffix(1);
  return cell.size() == 4 && is_digits(cell) && cell != "0000" ? present(cell) : Text();
}

// Names the first bad cell, counting from 1. The line is the one noted in the CsvRow, not the row
// count that row_of is given.
Text encoding_fault(const CsvRow& row) {
  const auto bad = std::ranges::find_if_not(row.cells, core::is_utf8);
  if (bad == row.cells.end()) return {};
  return "cell " + std::to_string(bad - row.cells.begin() + 1) + " of line " + std::to_string(row.line) +
         " is not UTF-8";
}

// The encoding is checked before all else, because the cutting and the counting of characters
// below need valid UTF-8.
std::expected<ImportRow, std::string> row_of(const Columns& columns, const CsvRow& cells, std::uint32_t line) {
  if (Text fault = encoding_fault(cells)) return std::unexpected(*fault);
  const auto cell = [&](const Heading& heading) { return columns.cell(cells, heading); };
  ImportRow row{line, std::string(core::cut(cell(title), longest_title))};
  if (row.title.empty()) return std::unexpected(std::string(no_title));
  row.review = present(with_line_breaks(cell(review)));
  // Text has no more characters than bytes, so the byte size settles most cases without counting.
  // A review of 15'000 two-byte letters has 30'000 bytes, is counted, and passes.
  if (row.review && row.review->size() > longest_review && core::length(*row.review) > longest_review)
    return std::unexpected("review longer than " + std::to_string(longest_review) + " characters");

  // Cells come in the order of the heading's names, so "Author" goes before "Additional Authors".
  // A name found in both is kept once, and names after the twentieth are ignored without refusing
  // the row.
  for (const string_view names : columns.cells(cells, authors)) {
    each_piece(names, ",", [&](string_view name) {
      if (row.authors.size() == most_authors) return false;
      if (std::string plain = core::collapse(name); !std::ranges::count(row.authors, plain))
        row.authors.push_back(std::move(plain));
      return true;
    });
  }
  // The first usable number wins, so "ISBN" steps in where "ISBN13" is blank or malformed.
  for (const string_view text : columns.cells(cells, isbn))
    if (!row.isbn) row.isbn = import_isbn(text);
  row.half_stars = half_stars_of(cell(rating));
  row.shelf = shelf_of(cell(shelf));
  constexpr string_view yes[] = {"y", "x", "1", "yes", "true"};
  row.spoiler = row.review && std::ranges::count(yes, core::lower_ascii(cell(spoiler)));
  row.date_read = import_date(cell(date_read));
  row.date_added = import_date(cell(date_added));
  row.reads = all_reads(row, number<std::uint32_t>(cell(read_count)).value_or(0), listed_reads(cell(dates_read)));
  row.tags = tags_of(columns.cells(cells, shelves), cell(shelf));
  // `present` copies the text while the string made by with_line_breaks still exists.
  row.private_note = present(core::cut(with_line_breaks(cell(private_note)), longest_note));
  row.year = year_of(cell(year));
  row.publisher = present(core::cut(cell(publisher), longest_name));
  // An empty optional compares as less than any number, so unreadable text and 0 both leave
  // `pages` empty.
  if (const auto count = number<std::uint32_t>(cell(pages)); count > 0u) row.pages = count;
  row.source_id = present(core::cut(cell(source_id), longest_source_id));
  return row;
}

std::string size_limit() { return std::to_string(largest_history >> 20) + " MiB"; }

}  // namespace

// Drops hyphens, spaces and a formula's ="" and then goes by length: "0-8044-2957-X" becomes
// "080442957X". Ten characters may end in X; thirteen must all be digits.
Text import_isbn(string_view cell) {
  std::string kept;
  for (const char c : cell)
    if (core::is_digit(c) || core::upper_letter(c) == 'X') kept += core::upper_letter(c);
  const bool fits = kept.size() == 10 ? is_digits(kept.substr(0, 9)) : kept.size() == 13 && is_digits(kept);
  return fits ? Text(kept) : Text();
}

Text import_date(string_view cell) {
  cell = trim(cell);
  // Cuts off a time of day, whether it follows a "T" or a space.
  const string_view numeric = cell.substr(0, cell.find_first_of("T "));
  // first_four skips empty pieces, so the lengths must add up with exactly two separators.
  // "2024--05-01" gives 4 + 2 + 2 + 2 = 10 against a size of 11 and is not taken as a date.
  if (const auto parts = first_four(numeric, ".-/");
      parts.size() == 3 && std::ranges::all_of(parts, is_digits) &&
      parts[0].size() + parts[1].size() + parts[2].size() + 2 == numeric.size()) {
    const auto first = number<std::uint8_t>(parts[0]), second = number<std::uint8_t>(parts[1]);
    if (parts[0].size() == 4) return day_of(parts[0], second, parts[2]);
    if (parts[2].size() != 4) return {};
    // With the year last, the month is taken to come first unless that number is too large for
    // one: "03/04/2023" is 4 March, "25/12/2023" is 25 December.
    return first > 12 ? day_of(parts[2], second, parts[0]) : day_of(parts[2], first, parts[1]);
  }
  // "Jan 5, 2024" fits the first attempt below. "5 January 2024" fails it, as "5" is too short for
  // a month, and fits the second.
  const auto words = first_four(cell, ", ");
  if (words.size() != 3) return {};
  const Text month_first = named_day(words[2], words[0], words[1]);
  return month_first ? month_first : named_day(words[2], words[1], words[0]);
}

std::expected<History, ImportError> parse_history(string_view bytes, ImportFormat format) {
  const auto fail = [](ImportError::Kind kind, std::string message) {
    return std::unexpected(ImportError{kind, std::move(message)});
  };
  if (bytes.size() > largest_history) return fail(ImportError::too_large, "the file is larger than " + size_limit());
  CsvReader reader(bytes);
  CsvRow cells;
  reader.next(cells);
  // A bad header ends the parse, unlike a bad row, since columns are found by the names in it.
  if (const Text fault = encoding_fault(cells)) return fail(ImportError::not_csv, "not a readable CSV file: " + *fault);
  Columns columns{{}, format};
  for (const std::string& name : cells.cells) columns.header.emplace_back(trim(name));
  if (!recognise(columns))
    return fail(ImportError::not_recognised,
                "this doesn't look like a Goodreads or StoryGraph export, or a CSV with a `title` column");

  History history{columns.format};
  for (std::uint32_t line = 2; reader.next(cells); ++line) {
    // Tested before the row is added, so a file with exactly most_history_rows passes and one more
    // fails it as a whole. Refused rows count too.
    if (history.rows.size() + history.refused.size() == most_history_rows)
      return fail(ImportError::too_many_rows, "the file has more than " + std::to_string(most_history_rows) + " rows");
    if (auto row = row_of(columns, cells, line))
      history.rows.push_back(*std::move(row));
    else
      history.refused.push_back({line, row.error()});
  }
  return history;
}

core::CoreError history_too_large() {
  return core::CoreError::invalid({{"file", "The file is larger than " + size_limit() + "."}});
}

// What a spreadsheet makes of an export, by the names of its columns: other separators, UTF-16, or a file of its own.
static bool is_from_spreadsheet(string_view bytes) {
  // Looks at the first line alone, because reviews further down may hold any number of semicolons
  // and tabs.
  const string_view names = bytes.substr(0, bytes.find_first_of("\r\n"));
  const auto count = [&](char c) { return std::ranges::count(names, c); };
  return bytes.starts_with("PK\x03\x04") || names.contains('\0') || count(';') + count('\t') > count(',');
}

core::Result<ImportPreview> preview_import(string_view bytes, ImportFormat format) {
  auto history = parse_history(bytes, format);
  if (history) {
    // Counted before `refused` is moved into the preview.
    const auto rows = static_cast<std::uint32_t>(history->rows.size() + history->refused.size());
    return ImportPreview{history->format, rows, std::move(history->refused)};
  }
  ImportError& error = history.error();
  if (error.kind == ImportError::too_large) return std::unexpected(history_too_large());
  // Signs of a spreadsheet explain an unreadable or unrecognised header better than the parser's
  // message. With too many rows the header was recognised, so that message stays.
  if (is_from_spreadsheet(bytes) && error.kind != ImportError::too_many_rows)
    error.message = "This file isn't comma-separated CSV in UTF-8. Open it in a spreadsheet and save it as that.";
  else if (error.kind == ImportError::not_recognised && format == ImportFormat::auto_)
    error.message = "This doesn't look like a Goodreads, StoryGraph or generic export. Choose the layout.";
  else if (error.kind == ImportError::not_recognised)  // the layout is chosen already
    error.message = "The first line of this file doesn't name a column \"" +
                    std::string(Columns{{}, format}.names(title)[0]) + "\".";
  return std::unexpected(core::CoreError::invalid({{"file", error.message}}));
}

}  // namespace model
