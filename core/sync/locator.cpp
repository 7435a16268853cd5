/*
 * Keeps places in a book as JSON of bounded size, and turns them into reading progress, highlight
 * locations and sort keys. Both read_locator and locator_text pass through sanitized, so that what
 * is read and what is written keep the same bounds. total_progression and from_total convert
 * between a place within a spine item and a place in the whole book. resume compares this reader's
 * own progress with newer progress from elsewhere, and falls back on the percent where no exact
 * place is stored.
 */
#include "core/sync/locator.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/base/text.h"
#include "core/base/time.h"

namespace core::sync {
namespace {

using model::Locator;

constexpr std::size_t longest_href = 512;                                              // bytes
constexpr std::size_t longest_quote = 80, longest_device = 64, longest_chapter = 256;  // characters
constexpr double finished = 0.995;                                                     // of the whole book

// NaN must be caught before the clamp, which would let it through. Infinity becomes 0 too, not 1.
double fraction(double number) { return std::isfinite(number) ? std::clamp(number, 0.0, 1.0) : 0; }

// No blank is left at an end, which reading would take away.
std::string first(std::string_view text, std::size_t characters) { return std::string(trim(cut(text, characters))); }

std::string last(std::string_view text, std::size_t characters) {
  const std::size_t all = length(text);
  // Measures the part to drop and takes the rest: of 10 characters with 4 wanted, the first 6 are
  // cut off. The minimum keeps the subtraction from wrapping when the text is shorter than that.
  return std::string(trim(text.substr(cut(text, all - std::min(all, characters)).size())));
}

// The text before the highlight keeps its end and the text after it its beginning, so what touches
// the highlight survives.
void shorten(model::TextQuote& quote, std::size_t characters) {
  quote.before = last(quote.before, characters);
  quote.highlight = first(quote.highlight, characters);
  quote.after = first(quote.after, characters);
}

// Of progress without an exact place, the place that its percent says.
Locator locator_of(const model::ReadingProgress& progress) {
  // A position that cannot be read falls through to the percent: 42 becomes a total of 0.42.
  if (progress.scheme == locator_scheme && progress.position) {
    if (auto locator = read_locator(*progress.position)) return *locator;
  }
  Locator locator;
  locator.total = fraction(progress.percent / 100);
  return locator;
}

bool is_resumable(const model::ReadingProgress& progress) {
  // An exact place can be resumed even at the end of the book. A mere percent must lie strictly
  // between 0 and 99.5.
  return is_reader_progress(progress) || (progress.percent > 0 && progress.percent < 99.5 && !progress.reached_end);
}

}  // namespace

Locator sanitized(Locator locator) {
  if (locator.href && (locator.href->empty() || locator.href->size() > longest_href)) locator.href.reset();
  locator.prog = fraction(locator.prog);
  locator.total = fraction(locator.total);
  // Pages count from 0, so page 12 of 10 becomes 9. The maximum keeps 0 pages from wrapping around
  // to a huge number, and this must run before the next line forgets that count.
  if (locator.page && locator.pages) locator.page = std::min(*locator.page, std::max(*locator.pages, 1u) - 1);
  if (locator.pages == 0u) locator.pages.reset();
  if (locator.text) {
    model::TextQuote& quote = *locator.text;
    for (std::string* text : {&quote.before, &quote.highlight, &quote.after}) *text = collapse(*text);
    shorten(quote, longest_quote);
    // Collapsing and trimming may leave nothing, and an empty quote is not worth storing.
    if (quote == model::TextQuote()) locator.text.reset();
  }
  if (locator.device) locator.device = first(trim(*locator.device), longest_device);
  if (locator.device == "") locator.device.reset();
  return locator;
}

std::optional<Locator> read_locator(std::string_view text) {
  Locator locator;
  json::Error unread;
  if (text.size() > longest_locator || !json::decode(text, locator, unread)) return {};
  return sanitized(std::move(locator));
}

std::string locator_text(const Locator& locator) {
  Locator fitting = sanitized(locator);
  std::string text = json::encode(fitting);
  // The quote is bounded in characters but the whole text in bytes, so long characters or escapes
  // can still exceed the limit. The quote is shortened step by step, and only as far as needed.
  for (const std::size_t characters : {40, 20, 10, 5}) {
    if (text.size() <= longest_locator || !fitting.text) break;
    shorten(*fitting.text, characters);
    text = json::encode(fitting);
  }
  if (text.size() > longest_locator) {
    fitting.text.reset();
    text = json::encode(fitting);
  }
  // The last resort: the href and the device go as well, while the numbers that give the place
  // remain.
  if (text.size() > longest_locator) {
    fitting.href.reset();
    fitting.device.reset();
    text = json::encode(fitting);
  }
  return text;
}

bool is_same_place(const Locator& a, const Locator& b) {
  // The finest measure that both places have decides alone. Places in different spine items differ
  // even if their totals agree; within one item, less than a hundredth of it counts as the same
  // place.
  if (a.spine && b.spine) return a.spine == b.spine && std::abs(fraction(a.prog) - fraction(b.prog)) < 0.01;
  if (a.page && b.page) return a.page == b.page;
  return std::abs(fraction(a.total) - fraction(b.total)) < 0.002;
}

double percent(const Locator& locator) { return fraction(locator.total) * 100; }

double total_progression(std::span<const std::uint64_t> weights, std::uint32_t spine, double progression) {
  progression = fraction(progression);
  if (weights.empty()) return progression;
  // An item past the end counts as the last. With weights 100 and 300, item 1 at 0.5 gives (100 +
  // 150) / 400 = 0.625.
  const std::size_t index = std::min<std::size_t>(spine, weights.size() - 1);
  double before = 0, all = 0;
  for (std::size_t at = 0; at < weights.size(); ++at) {
    if (at == index) before = all;
    all += static_cast<double>(weights[at]);
  }
  // Without any sizes the items count alike: of two, item 1 at 0.5 gives 0.75.
  if (all == 0) return (static_cast<double>(index) + progression) / static_cast<double>(weights.size());
  return fraction((before + progression * static_cast<double>(weights[index])) / all);
}

// The way back from total_progression: with weights 100 and 300, a total of 0.625 aims at 250,
// which is item 1 at (250 - 100) / 300 = 0.5.
std::pair<std::uint32_t, double> from_total(std::span<const std::uint64_t> weights, double total) {
  total = fraction(total);
  if (weights.empty()) return {0, total};
  double all = 0;
  for (const std::uint64_t weight : weights) all += static_cast<double>(weight);
  const bool are_equal = all == 0;
  if (are_equal) all = static_cast<double>(weights.size());
  const double target = all * total;
  double before = 0;
  const std::size_t last = weights.size() - 1;
  for (std::size_t at = 0; at <= last; ++at) {
    const double weight = are_equal ? 1 : static_cast<double>(weights[at]);
    // A total right on a border belongs to the start of the next item that has a weight. Items of
    // weight 0 are skipped, which also avoids dividing by zero.
    if (weight > 0 && (at == last || before + weight > target))
      return {static_cast<std::uint32_t>(at), fraction((target - before) / weight)};
    before += weight;
  }
  // Reached when the last item has weight 0 and the total lies at the end.
  return {static_cast<std::uint32_t>(last), 1};
}

std::string reader_source(std::string_view replica) { return "reader-" + std::string(replica); }

model::ReadingProgress reader_progress(const Locator& locator, std::string_view source, std::string_view updated_at) {
  model::ReadingProgress progress;
  // From 0.995 on the book counts as finished and the percent becomes 100, though the position
  // still holds the real place.
  progress.reached_end = locator.at_end || fraction(locator.total) >= finished;
  progress.percent = progress.reached_end ? 100 : percent(locator);
  progress.position = locator_text(locator);
  progress.scheme = locator_scheme;
  progress.source = source;
  progress.source_kind = "reader";
  progress.updated_at = updated_at;
  return progress;
}

bool is_reader_progress(const model::ReadingProgress& progress) {
  return progress.scheme == locator_scheme && progress.position && read_locator(*progress.position);
}

std::string time_of_place(std::uint64_t unix_ms, const std::optional<model::ReadingProgress>& newest) {
  constexpr std::uint64_t last = 253'402'300'799'999;  // of the year 9999. Of equal ones, what was written later counts
  const std::uint64_t before = newest ? parse_time(newest->updated_at).value_or(0) : 0;
  // If the newest stands at 5000 and this clock says 3000, the result is 5001. A newest time that
  // cannot be parsed counts as 0.
  const std::uint64_t time = std::min(std::max(unix_ms, before + 1), last);
  std::string text = utc_text(time / 1000);
  // Adding 1000 and dropping the first digit keeps the leading zeros: 7 becomes 1007 and then
  // ".007", put before the last character.
  text.insert(text.size() - 1, "." + std::to_string(1000 + time % 1000).substr(1));
  return text;
}

Resume resume(std::span<const model::ReadingProgress> newest_first, std::string_view own_source) {
  const auto own = std::ranges::find(newest_first, own_source, &model::ReadingProgress::source);
  // The search stops at our own entry, so only what is newer than it can be offered; without an
  // own entry the whole list is searched. This relies on the list being sorted newest first.
  const auto other = std::find_if(newest_first.begin(), own, is_resumable);
  Resume result;
  if (own != newest_first.end()) result.here = locator_of(*own);
  if (other != own) result.elsewhere = {*other, locator_of(*other)};
  if (result.here && result.elsewhere && is_same_place(*result.here, result.elsewhere->locator))
    result.elsewhere.reset();
  return result;
}

model::Location reader_location(const Locator& locator, const std::optional<std::string>& chapter) {
  const Locator place = sanitized(locator);
  model::Location location;
  location.scheme = locator_scheme;
  location.start = locator_text(place);
  // Locators count pages from 0, locations from 1.
  if (place.page) location.page = static_cast<double>(*place.page) + 1;
  if (chapter && !trim(*chapter).empty()) location.chapter = cut(*chapter, longest_chapter);
  return location;
}

std::optional<Locator> locator_of(const model::Location& location) {
  const auto* text = std::get_if<std::string>(&location.start);
  return text && location.scheme == locator_scheme ? read_locator(*text) : std::nullopt;
}

std::optional<double> sort_key(const model::Location& location) {
  if (location.scheme == locator_scheme) {
    const auto locator = locator_of(location);
    if (!locator) return {};
    // Page 4 at 0.5 gives 5.5. The cap at 0.999 keeps a place at the end of a page below the start
    // of the next.
    return locator->page ? *locator->page + 1 + std::min(locator->prog, 0.999) : percent(*locator);
  }
  if (const auto* number = std::get_if<double>(&location.start)) return *number;
  const std::string& text = std::get<std::string>(location.start);
  // Of other texts the first run of digits counts, so "12-14" sorts as 12. A text without digits
  // has no key.
  const std::size_t digits = text.find_first_of("0123456789");
  if (digits == text.npos) return {};
  const std::size_t end = std::min(text.find_first_not_of("0123456789", digits), text.size());
  double number = 0;
  std::from_chars(text.data() + digits, text.data() + end, number);
  return number;
}

}  // namespace core::sync
