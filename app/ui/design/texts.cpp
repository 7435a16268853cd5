#include "app/ui/design/texts.h"

#include <algorithm>
#include <span>

#include "core/base/time.h"
#include "core/model/library/texts.h"
#include "core/model/sync/stamp.h"

namespace app {

std::string displayTitle(const model::BookSummary& book) {
  if (!book.metadata.title.empty()) return book.metadata.title;
  return book.status == "failed" ? "Unreadable File" : "Processing…";
}

std::string authorLine(const model::BookSummary& book) { return core::listed(model::author_names(book.metadata)); }

std::optional<std::string> firstAuthor(const model::BookSummary& book) {
  const auto& authors = book.metadata.authors;
  return authors.empty() ? std::nullopt : std::optional(authors.front().name);
}

std::string seriesText(const model::BookSummary& book) {
  return book.metadata.series ? model::series_label(*book.metadata.series) : "";
}

std::string addedText(const model::BookSummary& book) {
  // The day is worked out in local time from the milliseconds within the stamp; a stamp that does
  // not parse gives an empty text.
  const auto added = model::Hlc::parse(book.created_hlc.value_or(""));
  return added ? core::day_text(core::local_day(added->ms)) : "";
}

std::string inQuotes(const std::string& passage) {
  static constexpr std::pair<std::string_view, std::string_view> marks[] = {
      {"“", "”"}, {"\"", "\""}, {"‘", "’"},   {"„", "“"},   {"„", "”"},  {"»", "«"},
      {"«", "»"}, {"‹", "›"},   {"「", "」"}, {"『", "』"}, {"《", "》"}};
  // Both marks of one pair have to fit: “Yes” stays as it is, while “Yes”, he said gets a pair
  // around the whole.
  const bool has_marks = std::ranges::any_of(
      marks, [&](const auto& pair) { return passage.starts_with(pair.first) && passage.ends_with(pair.second); });
  return has_marks ? passage : "“" + passage + "”";
}

std::string readable(const core::FieldIssue& issue) {
  struct Rule {
    std::string_view words;
    const char* told;
  };
  static constexpr Rule rules[] = {{"http or https URL", "The link must begin with http:// or https://."},
                                   {"IANA name", "Choose a time zone, such as Europe/London."},
                                   {"must be YYYY-MM-DD", "Choose a date."}};
  std::string text = issue.message;
  // The first rule whose words occur anywhere in the message wins and replaces the whole message.
  for (const Rule& rule : rules)
    if (text.contains(rule.words)) return rule.told;
  // Only a message that begins with a small ASCII letter is changed: "must be set" becomes "Must
  // be set." One that begins otherwise is taken as a finished sentence.
  if (text.empty() || text.front() < 'a' || text.front() > 'z') return text;
  text.front() -= 'a' - 'A';  // a rule of the service, without its full stop
  return text + '.';
}

std::string firstIssue(const core::CoreError& error) {
  return error.issues.empty() ? readable(error) : readable(error.issues.front());
}

}  // namespace app
