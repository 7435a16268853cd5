/*
 * Turns suggestions as received into what a reader sees: sections, reasons and authors become
 * words, and the length of the timeline decides where suggestions go. discover_page works on its
 * own copy of the answer and comes first; the functions that read one section or book change
 * nothing. The result of discover_placement is what discover_intro takes.
 */
#include "core/model/timeline/discover_page.h"

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/social/reasons.h"

namespace model {

Discover discover_page(Discover answer) {
  std::erase_if(answer.sections, [](const DiscoverSection& section) {
    return std::visit(
        [](const auto& of_kind) {
          const auto& [id, title, items] = of_kind;
          return items.empty();
        },
        section);
  });
  // Blank counts as missing: an explanation of two spaces is replaced from the reason, while one
  // with words stays untouched, outer spaces included. Sections of people, clubs and lists are
  // passed over.
  for (DiscoverSection& section : answer.sections)
    if (auto* rail = std::get_if<BooksSection>(&section))
      for (DiscoverBook& book : rail->books)
        if (core::trim(book.explanation).empty()) book.explanation = explain(book.reason);
  return answer;
}

std::string_view section_id(const DiscoverSection& section) {
  constexpr std::string_view words[] = {"for_you", "continue_series", "readers", "popular_this_week",
                                        "clubs",   "lists",           "unknown"};
  return words[std::visit([](const auto& of_kind) { return static_cast<int>(of_kind.id); }, section)];
}

const std::string& section_title(const DiscoverSection& section) {
  // The lambda names its return type because it would otherwise return a copy, and the caller
  // would get a reference to a dead temporary.
  return std::visit([](const auto& of_kind) -> const std::string& { return of_kind.title; }, section);
}

DiscoverReasonKind reason_kind(const DiscoverBook& book) {
  using enum DiscoverReasonKind;
  constexpr DiscoverReasonKind of_reasons[] = {genre, popular, genre,     catalog, series, trending,
                                               liked, author,  following, picked,  other};
  // Catches a reason added without an entry here, but not a changed order. The base is named
  // because variant_size does not accept the derived struct.
  static_assert(std::size(of_reasons) == std::variant_size_v<BookReason::variant>);
  return of_reasons[book.reason.index()];
}

std::optional<Id> series_id(const DiscoverBook& book) {
  const auto* next = std::get_if<NextInSeries>(&book.reason);
  return next ? std::optional(next->series_id) : std::nullopt;
}

std::string byline(const DiscoverBook& book) {
  const auto& names = book.authors;
  // One or two authors are all named; from three on, only the first two are.
  return names.size() > 2 ? core::listed({names[0], names[1], "others"}) : core::listed(names);
}

std::string accessibility_label(const DiscoverBook& book) {
  const std::string by = byline(book);
  return book.title + (by.empty() ? "" : " by " + by) + ". " + book.explanation;
}

std::string accessibility_label(const Recommendation& book) {
  const auto& names = book.work.authors;
  return book.work.title + (names.empty() ? "" : ", by " + core::joined(names)) + ". " + book.reason.text;
}

// No entries give full even when more can be fetched. One to four give after if nothing more
// follows; with five entries, or with more to fetch, the result is hidden.
DiscoverPlacement discover_placement(std::size_t entries, bool has_more) {
  constexpr std::size_t enough_entries = 5;
  if (entries == 0) return DiscoverPlacement::full;
  return entries < enough_entries && !has_more ? DiscoverPlacement::after : DiscoverPlacement::hidden;
}

std::optional<std::string> discover_intro(DiscoverPlacement placement, bool follows_anyone) {
  if (placement == DiscoverPlacement::hidden) return {};
  if (placement == DiscoverPlacement::after) return "More to explore";
  return follows_anyone ? "Quiet here for now. While the people you follow get reading, here's something for you."
                        : "Your Timeline fills up as you follow readers. Until then, here's somewhere to start.";
}

RecommendationSettingLabels recommendation_setting_labels() {
  return {"Personalized Recommendations",
          "Use your shelves, ratings and library to recommend books. When off, you see only what's popular on "
          "Quarrendel, and your reading isn't used to recommend books to anyone else."};
}

}  // namespace model
