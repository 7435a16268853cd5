#include "app/ui/design/texts.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/library/texts.h"
#include "core/model/sync/stamp.h"

namespace app {

std::string displayTitle(const model::BookSummary& book) {
  return book.metadata.title.empty() ? "Processing…" : book.metadata.title;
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

std::string readable(const core::CoreError& error) {
  for (const char* const start : {"network: ", "identity provider unreachable: "})
    if (error.message.starts_with(start)) return "Can't reach Quarrendel. Check your connection and try again.";
  if (error.message.starts_with("unexpected HTTP 5"))
    return "Quarrendel's service has a problem. Try again in a few minutes.";
  for (const char* const part : {"disk is full", "No space left on device"})
    if (error.message.contains(part)) return "This computer's disk is full. Make some room on it and try again.";
  return error.message;
}

std::string firstIssue(const core::CoreError& error) {
  return error.issues.empty() ? readable(error) : error.issues.front().message;
}

// Capitals, since a small sigma depends on where the typing has stopped.
std::string folded(std::string text) {
  if (std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; })) {
    for (char& letter : text)
      if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
    return text;
  }
  const std::string apart = core::upper(core::decomposed(text));
  text.clear();
  for (std::size_t at = 0; at < apart.size();)
    if (const char32_t character = core::next_character(apart, at); character < 0x300 || character > 0x36F)
      core::append(text, character);
  return text;
}

}  // namespace app
