/*
 * Builds a card's accessibility label and the empty columns of the reading board.
 */
#include "core/model/reading/board.h"

namespace model {

std::string accessibility_label(const BoardCard& card) {
  std::string label = card.title;
  // The address tells the first author from the rest, so the loop must go by reference: "T by A,
  // B".
  for (const std::string& author : card.authors) label += (&author == &card.authors.front() ? " by " : ", ") + author;
  if (card.progress_label) label += ", " + *card.progress_label;
  if (card.source_name) label += ", on " + *card.source_name;
  if (!card.in_library) label += ", not in your library";
  return label;
}

std::vector<BoardColumn> reading_columns() {
  // The last column has no status, for books on none of the four shelves.
  return {{Shelf::want_to_read, {}}, {Shelf::reading, {}}, {Shelf::read, {}}, {Shelf::abandoned, {}}, {}};
}

}  // namespace model
