#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/devices/book.h"

// The files in which a Kindle notes how a book is read: named objects of typed values. We only read them.
namespace kindle::krds {

constexpr std::uint64_t largest = 1 << 20;

class KrdsError : public core::Failure {
 public:
  explicit KrdsError(std::string text) : Failure(core::ErrorCategory::invalid_input, std::move(text)) {}
};
void check_size(std::uint64_t size);  // throws KrdsError

struct Position {
  std::string text;
  std::optional<std::int64_t> time;  // milliseconds since 1970

  std::optional<std::uint64_t> offset() const;    // of "12345", "AbCdEf:6969" and "12345:12345:78:REFU…"
  std::optional<std::uint32_t> pdf_page() const;  // of "17" and "3 0 0"
};

// The last place read, the furthest, two more that stand in for the last, and the book's end.
struct ReaderData {
  std::optional<Position> lpr, fpr, updated_lpr, sync_lpr, erl;
};
struct MetricsData {
  std::optional<double> timer_fraction, book_info_fraction;
  std::optional<Position> lpr, fpr;
};
ReaderData parse_reader(std::string_view bytes);  // both throw KrdsError
MetricsData parse_metrics(std::string_view bytes);

// The two files that a kind of book has in its sidecar folder, and what their positions count.
struct SidecarNames {
  std::string reader, metrics;
  model::PositionUnit unit{};
};
std::vector<SidecarNames> sidecar_names(std::string_view file_name);  // the likeliest first

// A Kindle may put 32 hexadecimal digits before the ending.
bool is_hashed_variant(std::string_view expected, std::string_view candidate);

}  // namespace kindle::krds
