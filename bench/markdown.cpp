// The check of a review while it is typed: the longest, beside one of a tenth of its length.
#include <cstdlib>

#include "bench/bench.h"
#include "core/model/social/forms.h"
#include "tests/support/repeated.h"

int main() {
  const auto time = [](std::string_view piece, std::size_t characters) {
    const std::string text = support::repeated(static_cast<int>(characters / piece.size()), piece);
    if (!model::check_review(text).issues.empty()) std::abort();
    return bench::best([&] {
      for (int key = 0; key < 20; ++key) bench::keep(model::check_review(text));
    });
  };
  const std::pair<const char*, const char*> texts[] = {
      {"Check a review of 20,000, 20 times", "It was **late**, and the *rain* fell.\n\n"},
      {"The same of unfinished links", "[a]("}};
  for (const auto& [what, piece] : texts) bench::report(what, time(piece, 20'000), time(piece, 2'000), 15);
}
