/*
 * Sets the JSON fields of a highlight and derives from its source word a label and whether its day
 * is fixed to the reader's clock.
 */
#include "core/model/highlights/highlight.h"

#include <utility>

#include "core/json/codec.h"

namespace model {

JSON_DOCUMENT(Highlight, F(id), F(book_id), F(source), F(source_key), F(source_title), F(source_authors), F(kind),
              F(text), F(note), F(location), F(colour), F(highlighted_at), F(favourite), F(tags), F(review),
              F(hidden_at_source), F(deleted))

std::string_view source_label(std::string_view source) {
  constexpr std::pair<std::string_view, std::string_view> labels[] = {
      {"kobo", "Kobo"},
      {"manual", "Added by you"},
      {"reader", "Reader"},
      {"import_csv", "CSV import"},
      {"import_readwise", "Readwise"},
      {"kindle_clippings", "Kindle"},
  };
  // Matched exactly, so case counts: "kobo" gives "Kobo", while "Kobo" or an unknown source gives
  // "Other".
  for (const auto& [known, label] : labels)
    if (source == known) return label;
  return "Other";
}

bool keeps_its_day(const Highlight& highlight) { return highlight.source == "kindle_clippings"; }

}  // namespace model
