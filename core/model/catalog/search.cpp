/*
 * Turns works found in the catalogue into hits and words them for the eye and for screen readers;
 * it also tidies the query and supplies the notice for a catalogue that can't be reached.
 */
#include "core/model/catalog/search.h"

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/catalog/work.h"

namespace model {

// library_book_id stays empty here and has to be set afterwards, or the label won't say that the
// reader has the book.
CatalogHit catalog_hit(const WorkSummary& work) {
  return {work.id, work.title, work.authors, leading_year(work.first_published)};
}

std::optional<std::string> normalize_query(std::string_view text) {
  // The cut comes before the length test, so the test judges the text that is returned.
  std::string query(core::cut(core::collapse(text), 200));
  return core::length(query) < 2 ? std::nullopt : std::optional(std::move(query));
}

std::string byline(const CatalogHit& hit) {
  std::string text = core::joined(hit.authors);
  // The dot only separates: without authors the line is just "1999".
  if (hit.year) text += (text.empty() ? "" : " · ") + *hit.year;
  return text;
}

std::string accessibility_label(const CatalogHit& hit) {
  std::string text = hit.title;
  if (!hit.authors.empty()) text += ", by " + core::joined(hit.authors);
  if (hit.year) text += ", " + *hit.year;
  if (hit.library_book_id) text += ", in your library";
  return text;
}

CatalogNotice unreachable_notice(bool has_hits) {
  return {"Couldn't reach the book catalogue",
          has_hits ? "These are books already in Quarrendel. Try again in a moment for more."
                   : "Only books already in Quarrendel can be found right now. Try again in a moment.",
          "Try Again"};
}

}  // namespace model
