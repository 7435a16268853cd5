#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "core/model/highlights/place.h"
#include "core/model/reading/status.h"

// Places in a book: where the reader stands and where a highlight lies. They are kept as JSON, which every device
// reads.
namespace core::sync {

inline constexpr std::string_view locator_scheme = "kvz_locator";
inline constexpr std::size_t longest_locator = 1024;  // bytes of its text

model::Locator sanitized(model::Locator locator);  // within the bounds of what is stored
std::optional<model::Locator> read_locator(std::string_view text);
std::string locator_text(const model::Locator& locator);  // its quote is cut where the text would grow too long

bool is_same_place(const model::Locator& a, const model::Locator& b);
double percent(const model::Locator& locator);  // of the whole book

// The items of a book's spine have weights, which are their sizes. Progressions go from 0 to 1.
double total_progression(std::span<const std::uint64_t> weights, std::uint32_t spine, double progression);
std::pair<std::uint32_t, double> from_total(std::span<const std::uint64_t> weights, double total);

// The reader's position as progress in the book.
std::string reader_source(std::string_view replica);
model::ReadingProgress reader_progress(const model::Locator& locator, std::string_view source,
                                       std::string_view updated_at);
bool is_reader_progress(const model::ReadingProgress& progress);  // says the exact place

// When a new place was reached: now, or just after the newest that stands in the book, though that came from a clock
// that was ahead. Else it would hide what is read for days.
std::string time_of_place(std::uint64_t unix_ms, const std::optional<model::ReadingProgress>& newest);

// Where to go on reading. Both are there when another device was read later, at another place.
struct Resume {
  struct Elsewhere {
    model::ReadingProgress progress;
    model::Locator locator;
  };
  std::optional<model::Locator> here;
  std::optional<Elsewhere> elsewhere;
};
Resume resume(std::span<const model::ReadingProgress> newest_first, std::string_view own_source);

// Of highlights.
model::Location reader_location(const model::Locator& locator, const std::optional<std::string>& chapter);
std::optional<model::Locator> locator_of(const model::Location& location);  // only of those made in the reader
std::optional<double> sort_key(const model::Location& location);            // rises through the book

}  // namespace core::sync
