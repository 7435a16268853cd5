#pragma once
#include "app/ui/highlights/model.h"
#include "tests/app/ui/screen.h"

namespace app {

// The library's window with five highlights: "passage 1" to 4 of "The Salt Road", and 5 of no book.
struct Marked : Screen {
  HighlightsModel& model = library.get<HighlightsModel>();
  std::vector<model::Highlight>& stored = fakes.library.highlights;
  const core::CoreError full{core::ErrorCategory::internal, "The library is locked."};

  static core::Id mark(int number) { return fakes::id(500 + number); }
  Marked() {
    for (int number = 1; number <= 5; ++number)
      stored.push_back({.id = mark(number),
                        .book_id = number < 5 ? std::optional(fakes::id(1)) : std::nullopt,
                        .source = "reader",
                        .text = "passage " + std::to_string(number),
                        .colour = number % 2 ? "green" : "blue"});
    library.reload();
    loop.run_steps();
  }
};

}  // namespace app
