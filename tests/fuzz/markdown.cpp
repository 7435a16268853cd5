// Any text as a post: nothing crashes, its stored form reads the same, and no hidden word gets out.
#include "core/model/social/markdown.h"

#include <algorithm>
#include <cstdlib>

#include "core/base/ascii.h"
#include "core/model/social/content.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  const auto document = model::parse_post(text);
  if (!document) {
    // A refused post must say why, and must have no excerpt either.
    if (document.error().empty() || model::review_excerpt(text, false)) std::abort();
    return 0;
  }
  // Normalizing must give a text that parses again, into the same blocks.
  if (model::parse_post(model::normalize_post(text)).value().blocks != document->blocks) std::abort();

  constexpr char letter = 'Q';  // stands for any word
  std::ptrdiff_t open = 0, all = 0;
  for (const model::TextBlock& block : model::text_blocks(*document)) {
    for (const model::TextRun& run : block.runs) {
      if (run.link && !core::lower_ascii(*run.link).starts_with("http")) std::abort();
      if (run.spoiler >= document->spoiler_spans) std::abort();
      // For one Q in the open and one in a spoiler, all becomes 2 and open becomes 1.
      all += std::ranges::count(run.text, letter);
      if (!run.spoiler) open += std::ranges::count(run.text, letter);
    }
  }
  // The full text must hold every Q and the text without spoilers just the open ones. An excerpt
  // may be cut short, so it may have fewer, but not more.
  if (std::ranges::count(document->plain_text(false), letter) != all ||
      std::ranges::count(document->plain_text(true), letter) != open ||
      std::ranges::count(model::review_excerpt(text, false).value(), letter) > open)
    std::abort();
  return 0;
}
