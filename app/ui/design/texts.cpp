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
  const auto added = model::Hlc::parse(book.created_hlc.value_or(""));
  return added ? core::day_text(core::local_day(added->ms)) : "";
}

// What is said to developers, and what readers are told instead.
struct Words {
  std::string_view said;
  const char* told;
};
static const char* told(std::span<const Words> all, std::string_view text) {
  const auto found = std::ranges::find_if(all, [&](const Words& words) { return text.contains(words.said); });
  return found == all.end() ? nullptr : found->told;
}

std::string readable(const core::CoreError& error) {
  static constexpr const char *unreachable = "Can't reach Quarrendel. Check your connection and try again.",
                              *unread =
                                  "The answer of Quarrendel's service can't be read. Check your connection, or look "
                                  "for an update.",
                              *full = "This computer's disk is full. Make some room on it and try again.";
  static constexpr Words all[] = {
      {"network: ", unreachable},
      {"identity provider unreachable: ", unreachable},
      {"could not decode response: ", unread},
      {"identity provider returned an invalid response: ", unread},
      {"unexpected HTTP 3", unread},  // leads to where one signs in to a network
      {"unexpected HTTP 429", "Too many requests at once. Try again in a moment."},
      {"unexpected HTTP 5", "Quarrendel's service has a problem. Try again in a few minutes."},
      {"unexpected HTTP ", "Quarrendel's service didn't accept this. Try again, or look for an update."},
      {"disk is full", full},
      {"No space left on device", full},
      {"io: conversion failed: ", "Couldn't convert the book for the reader. Its file may be damaged."},
      {"io: not on the device any more", "It isn't on the reader any more."}};
  if (const char* const words = told(all, error.message)) return words;
  std::string text = error.message;
  if (text.ends_with(": ")) text.replace(text.size() - 2, 2, ".");  // the service has sent no details
  return text;
}

std::string readable(const core::FieldIssue& issue) {
  static constexpr Words rules[] = {{"http or https URL", "The link must begin with http:// or https://."},
                                    {"IANA name", "Choose a time zone, such as Europe/London."},
                                    {"must be YYYY-MM-DD", "Choose a date."}};
  std::string text = issue.message;
  if (const char* const words = told(rules, text)) return words;
  if (text.empty() || text.front() < 'a' || text.front() > 'z') return text;
  text.front() -= 'a' - 'A';  // a rule of the service, without its full stop
  return text + '.';
}

std::string firstIssue(const core::CoreError& error) {
  return error.issues.empty() ? readable(error) : readable(error.issues.front());
}

}  // namespace app
