#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"

// What people read about a book. None of these fails: what cannot be understood is shown as it is, or left out.
namespace model {

std::string unwrapped(std::string title);               // on one line, though its file wraps it
std::string with_entities_read(std::string_view text);  // "Wiley & Sons" of "Wiley &amp; Sons"
std::vector<std::string> author_names(const BookMetadata& book);
std::string series_label(const Series& series);  // in lists: "River Saga #3"
std::string series_line(const Series& series);   // on a page: "River Saga · Book 3"

// Whether two titles, or two names, are one but for the subtitle, what stands in brackets, signs, case and a first
// article.
bool is_same_title(std::string_view one, std::string_view other);
std::string title_key(std::string_view title);  // what it compares. An empty one, as of "(Untitled)", matches nothing

std::optional<std::string_view> protection_note(const BookDocument& book);  // of a book that only its own reader opens
std::string_view protection_note(std::string_view protection);

std::string format_label(std::string_view media_type);  // "EPUB"
std::string identifier_label(const IdentifierScheme& scheme);
std::string language_name(std::string_view code);  // "en-GB" is "English"
// All that files write for the same language, in lower case: for "spa" also "es" and "spanish". Nothing for others.
std::vector<std::string> language_words(std::string_view word);
std::string friendly_date(std::string_view date);  // "5 March 2024", "March 2024", "2024"
std::string without_time(std::string_view date);   // "2024-03-05" of "2024-03-05T10:00:00Z"
// calibre stores the midnight of where it ran, "1990-05-09 22:00:00+00:00" for 10 May in Paris, or that of Greenwich.
// From 13 hours east to 10 west, where nearly all people live, each stands for one day. Another time of day is one of
// the day that it names. It writes the year 101 when it knows none.
std::optional<std::string> calibre_day(std::string_view time);
bool is_unknown(std::string_view name);  // what calibre calls a book or an author without a name, in its own language

std::vector<std::string> paragraphs(std::string_view description);  // of HTML or plain text
std::vector<std::string> subjects_in(std::string_view text);        // "dragons;fantasy;war" holds three

struct BookFact {
  std::string label, value;
  bool operator==(const BookFact&) const = default;
};
std::vector<BookFact> facts(const BookSummary& book);

}  // namespace model
