#include "app/ui/reader/place.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "core/base/time.h"
#include "core/model/reading/board.h"

namespace app {

bool PlaceKeeper::answered() {
  asking_.reset();
  if (state_ != State::arriving) return false;
  state_ = State::visiting;
  return true;
}

const model::ReaderPosition* PlaceKeeper::news(const model::ResumePlan& plan,
                                               const std::optional<model::ReaderPosition>& here) {
  const auto* const jumped = std::get_if<model::ResumeJumped>(&plan);
  const auto* const offer = std::get_if<model::ResumeOffer>(&plan);
  const model::ReaderPosition* const place = jumped ? &jumped->to : offer ? &offer->to : nullptr;
  if (!place || told_ == place->locator) return nullptr;
  // Others tell whole percents only, which in a thick book are many pages.
  if (here && here->label == place->label && here->percent >= place->percent) return nullptr;
  told_ = place->locator;
  if (isReading()) state_ = State::visiting;
  return place;
}

static bool isSamePage(const model::ReaderPosition& a, const model::ReaderPosition& b) {
  const auto page = [](const model::Locator& at) { return std::tie(at.spine, at.page, at.prog); };
  return page(a.locator) == page(b.locator);
}

static constexpr std::chrono::seconds look{5};  // at a page; else it is only passed

void Trail::follow(const model::ReaderPosition& from, bool isGlance) {
  links_.push_back({from, isGlance});
  is_on_its_way_ = true;
  turned_ = 0;
}

void Trail::leaf(const model::ReaderPosition& from) {
  // It is where the reading was left, wherever one looks. A book that was only opened is left where one stayed; but at
  // its end there are maps.
  const bool hasStayed = (turned_ > 0 || seenFor() >= look) && !from.locator.at_end;
  if (hasStayed && !links_.empty() && !isPlace(links_.front().from)) links_.clear();
  const model::ReaderPosition left = links_.empty() ? from : links_.front().from;
  links_.clear();
  follow(left, false);
}

void Trail::cameToChapter() {
  if (is_on_its_way_ && !links_.empty()) links_.back().isGlance = false;
}

std::optional<model::ReaderPosition> Trail::back() {
  if (links_.empty()) return {};
  const model::ReaderPosition from = std::move(links_.back().from);
  links_.pop_back();
  is_on_its_way_ = true;
  turned_ = 0;
  return from;
}

bool Trail::came(const std::optional<model::ReaderPosition>& before, const model::ReaderPosition& now, bool isPicture) {
  const bool hasArrived = std::exchange(is_on_its_way_, false);
  if (!hasArrived && (!before || isSamePage(*before, now))) return false;  // or at another part of an enlarged map
  const core::Clock::Time seen = seenFor();
  came_at_ = clock_.now();
  if (hasArrived) {  // maybe back at the text, or at what stands on the same page
    links_.erase(std::ranges::find_if(links_, [&](const Link& link) { return isSamePage(link.from, now); }),
                 links_.end());
    return true;
  }
  constexpr int longNote = 3;  // pages
  const bool isGlance = !links_.empty() && links_.back().isGlance;
  // A glossary has many of them. Those of a comic, which have no text, are soon read.
  const bool isComic = isPicture && !(links_.empty() ? *before : links_.back().from).locator.text;
  const bool isSearching = !isGlance && !isComic && seen < look;
  if (isSearching || ++turned_ != longNote) return false;
  has_begun_ = true;
  links_.clear();
  return true;
}

// Who begins a chapter from the cover or the title needs no way back. But a thick book has much to read on its first
// percent.
bool Trail::isPlace(const model::ReaderPosition& from) const { return from.percent >= 1 || has_begun_; }

const model::ReaderPosition* Trail::offered() const {
  const bool isNeeded = !links_.empty() && (links_.back().isGlance || isPlace(links_.back().from));
  return isNeeded ? &links_.back().from : nullptr;
}

Trail::Kept Trail::kept(const std::optional<model::ReaderPosition>& now) const {
  auto glance = std::ranges::find_if(links_, &Link::isGlance);
  // Nor has the book been read to its end by who looks at the map or family tree there.
  const bool isAtEnd = now && now->locator.at_end;
  if (glance == links_.end() && !links_.empty() && isAtEnd && seenFor() < std::chrono::minutes(1)) --glance;
  return {glance != links_.end() ? &glance->from
          : now                  ? &*now
                                 : nullptr,
          glance != links_.begin() && isPlace(links_.front().from) ? &links_.front().from : nullptr};
}

// Many novels end before their file does, which goes on with other books of the publisher.
bool isFinished(const model::BookReadingInfo& reading) {
  const auto& place = reading.progress;
  if (reading.status != model::Shelf::read || !place || place->reached_end) return reading.status == model::Shelf::read;
  const auto left = core::parse_time(place->updated_at);
  return left && reading.finished_at >= core::day_text(core::local_day(*left));
}

}  // namespace app
