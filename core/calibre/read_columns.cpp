/*
 * Picks the custom columns that tell whether and when a book was read, and applies such a choice
 * to a book. guess_read_columns goes by the columns' names and finds at most one date column and
 * one other; read() looks up both labels among the book's values. A chosen status column decides
 * alone, and without one a date is enough.
 */
#include "core/calibre/read_columns.h"

#include <algorithm>
#include <span>

#include "core/base/text.h"
#include "core/base/time.h"

namespace calibre {
namespace {

constexpr std::string_view date_names[] = {"dateread",     "readdate", "datefinished",
                                           "finisheddate", "finished", "lastread"};
constexpr std::string_view status_names[] = {"read", "isread", "readstatus", "status", "finished", "completed"};
constexpr std::string_view read_words[] = {"read", "finished", "completed", "done", "yes"};

// "Date Read", "date_read" and "date-read" become "dateread", the form in which the lists above
// are written.
std::string plain(std::string_view name) {
  std::string text = core::lower(name);
  std::erase_if(text, [](char c) { return c == ' ' || c == '_' || c == '-'; });
  return text;
}

bool says_read(const std::string& text) {
  return std::ranges::find(read_words, core::lower(core::trim(text))) != std::end(read_words);
}

struct SaysRead {
  bool operator()(bool value) const { return value; }
  bool operator()(double number) const { return number > 0; }
  bool operator()(const std::string& text) const { return says_read(text); }
  bool operator()(const std::vector<std::string>& list) const { return std::ranges::any_of(list, says_read); }
};

const CustomValue* value(const Book& book, const std::optional<std::string>& label) {
  const auto found = label ? book.values.find(*label) : book.values.end();
  return found == book.values.end() ? nullptr : &found->second;
}

}  // namespace

ReadColumns guess_read_columns(const std::vector<Column>& columns) {
  ReadColumns guess;
  for (const Column& column : columns) {
    const std::span<const std::string_view> names = column.is_date ? std::span(date_names) : std::span(status_names);
    const auto is_known = [&](std::string_view name) { return std::ranges::find(names, plain(name)) != names.end(); };
    std::optional<std::string>& label = column.is_date ? guess.date : guess.read;
    // The first fitting column stays. "finished" is in both lists, so the column's type decides
    // which of the two it is.
    if (!label && (is_known(column.label) || is_known(column.name))) label = column.label;
  }
  return guess;
}

std::optional<Read> read(const Book& book, const ReadColumns& columns) {
  Read read;
  if (const CustomValue* date = value(book, columns.date)) {
    const auto* text = std::get_if<std::string>(date);
    const std::string_view time = text ? std::string_view(*text) : "";
    // A full time is turned into the local day. Text that fails here but begins with a day keeps
    // that day as written.
    if (const auto read_at = core::parse_time(time))
      read.day = core::day_text(core::local_day(*read_at));
    else if (core::is_day(time.substr(0, 10)))  // before 1970
      read.day = time.substr(0, 10);
  }
  const CustomValue* status = value(book, columns.read);
  // With a status column, a book that has no value in it is unread even if it has a date. The
  // status "no" with a date gives nothing; the same date with no status column chosen gives that
  // day.
  const bool is_read = columns.read ? status && std::visit(SaysRead(), *status) : read.day.has_value();
  return is_read ? std::optional(std::move(read)) : std::nullopt;
}

}  // namespace calibre
