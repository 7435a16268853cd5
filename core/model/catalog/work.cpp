/*
 * Shapes a catalog work for its page and holds the small readers of dates, ratings and enrichment
 * that search and series share.
 */
#include "core/model/catalog/work.h"

#include <algorithm>
#include <cmath>

#include "core/base/ascii.h"
#include "core/model/library/texts.h"

namespace model {

CatalogWork catalog_work(const Work& work, std::optional<Id> library_book) {
  constexpr std::size_t most_subjects = 6;
  CatalogWork page{.id = work.id,
                   .title = work.title,
                   .first_published = leading_year(work.first_published),
                   .description = paragraphs(work.description.value_or("")),
                   .editions_count = work.editions_count,
                   .library_book_id = std::move(library_book),
                   .subjects = work.subjects,
                   .pending = is_pending(work.enrichment)};
  // A date without a leading year is shown as it came, so "c. 1999" survives while "1999-04"
  // becomes "1999".
  if (!page.first_published) page.first_published = work.first_published;
  // The minimum matters, since resize alone would pad a shorter list with empty subjects.
  page.subjects.resize(std::min(page.subjects.size(), most_subjects));
  // When someone has the role "aut", the other contributors are left out; otherwise all are kept,
  // so a work with just an editor still shows a name.
  const bool has_writers = std::ranges::count(work.authors, "aut", &CatalogAuthor::role);
  for (const CatalogAuthor& author : work.authors) {
    if (has_writers && author.role != "aut") continue;
    page.authors.push_back(author.name);
    page.author_ids.push_back({author.name, author.id});
  }
  if (work.series) page.series_line = series_line(*work.series);
  if (work.series_ref) page.series_id = work.series_ref->id;
  return page;
}

bool is_pending(const std::optional<Enrichment>& enrichment) {
  return enrichment && enrichment->state == EnrichmentState::pending;
}

// Needs four digits at the start and ignores the rest; a missing or shorter date, such as "199",
// gives nothing.
std::optional<std::string> leading_year(const std::optional<std::string>& date) {
  std::string year = date.value_or("").substr(0, 4);
  return year.size() == 4 && std::ranges::all_of(year, core::is_digit) ? std::optional(std::move(year)) : std::nullopt;
}

// 7.5 half stars are 3.75 stars; times ten and rounded that is 38, so 3.8.
float stars_of(float half_stars) { return std::round(half_stars * 0.5f * 10) / 10; }

}  // namespace model
