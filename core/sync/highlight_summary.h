#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "core/model/highlights/summary.h"
#include "core/model/library/book.h"

namespace core::sync {

struct SummaryRequest {
  std::uint64_t now = 0;         // seconds since 1970
  std::uint32_t most_books = 0;  // in the list of books
  std::uint32_t most_tags = 0;
  std::uint32_t daily_size = 0;  // of the review
};

// All figures about the highlights that are there, in whatever order they come. `reviews` are the times of all reviews;
// `book_of` finds a book of the library.
model::HighlightSummary summarize(const std::vector<model::DatedHighlight>& highlights,
                                  const std::vector<std::uint64_t>& reviews, const SummaryRequest& request,
                                  const std::function<std::optional<model::BookSummary>(const model::Id&)>& book_of);

}  // namespace core::sync
