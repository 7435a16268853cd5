/*
 * Draws ratings as stars, takes them by pointer or stepper, and charts how they are spread. The
 * unit is the half star, so 10 is five stars and 7 is three and a half. StarInput lays a clear
 * pointer surface over the drawn stars, and HalfStarPicker joins it to a stepper through one
 * binding. The two summaries put a mean beside bars and differ in whether half stars get rows of
 * their own.
 */
#include "app/ui/social/stars.h"

#include <algorithm>
#include <cmath>

#include "core/base/words.h"
#include "core/model/social/texts.h"

namespace app {

std::string meanText(std::optional<double> halfStars) {
  if (!halfStars) return "–";
  // Five times the half stars are tenths of a star: 8.5 gives 42.5, rounds to 43 and reads 4.3.
  // The clamp keeps the text between 0.0 and 5.0.
  const long tenths = std::lround(std::clamp(*halfStars, 0.0, 10.0) * 5);
  return std::to_string(tenths / 10) + '.' + std::to_string(tenths % 10);
}

View StarsView::body() const {
  const double given = halfStars.value_or(0);
  const Color rest = halfStars && !solid ? hollow : QvlColor::inkTertiary.opacity(solid ? 0.45 : 0.6);
  Views stars;
  // The loop counts in ratings that fill a star, and one less fills half of it. A rating of 7
  // fills the stars at 2, 4 and 6, halves the one at 8 and leaves 10 empty; a mean of 6.9 falls
  // short of 7, so 8 stays empty.
  for (int full = 2; full <= 10; full += 2) {
    const bool isGiven = given >= full - 1;
    const char* const symbol = isGiven && given < full ? "star.leadinghalf.filled"
                               : isGiven || solid      ? "star.fill"
                                                       : "star";
    stars.push_back(Icon(symbol).color(isGiven ? QvlColor::accent : rest).silent());
  }
  return HStack({.gap = 0.12 * size}, stars)
      .font({.size = size})
      .fixed()
      .combine()
      .role(Role::image)
      .label(model::stars_label(halfStars));
}

View StarInput(HalfStars shown, double size, const Binding<HalfStars>& hover, std::function<void(std::uint8_t)> pick) {
  const View ground = Geometry([hover, pick](Size room) {
    return Filled({}, Clear).frame(room.w, room.h).onPointer([=](const PointerEvent& event) {
      // The width counts as at least 1, so that a surface without room doesn't divide by zero.
      const std::uint8_t at = model::half_stars_at(event.at.x / std::max(room.w, 1.0));
      if (event.kind == PointerEvent::hover && hover.bound()) hover.set(at);
      if (event.kind == PointerEvent::leave && hover.bound()) hover.set({});
      if (event.kind == PointerEvent::release && event.button == 1) pick(at);
      return event.kind == PointerEvent::hover || event.button == 1;
    });
  });
  const StarsView stars{.halfStars = shown, .size = size, .hollow = QvlColor::inkTertiary.opacity(0.6)};
  return View(stars).silent().padding(Vertical, 6).overlay(ground);
}

View HalfStarPicker(Binding<HalfStars> halfStars) {
  const std::optional<double> now = halfStars.get();
  const std::string text = model::stars_label(now);
  // The step below one star stands for no rating.
  const Binding<double> step{
      [halfStars] { return double(halfStars.get().value_or(1)); },
      [halfStars](double to) { halfStars.set(to < 2 ? HalfStars() : HalfStars(std::uint8_t(to))); }};
  const View name = Text("Rating").silent(), said = Text(text).font(Caption).color(QvlColor::inkSecondary).silent();
  const View stars = StarInput(halfStars.get(), 15, {}, [halfStars](std::uint8_t to) { halfStars.set(to); }).silent();
  // No rating reads as 1, so one step up from it gives 2, a full star, and one step down from 2
  // gives none again.
  const View stepper = Stepper({}, step, 1, 10).fixed().label("Rating").value(text);
  return FirstThatFits(Axis::horizontal,
                       {HStack({name, Spacer(), said, stars, stepper}),
                        VStack({.align = Leading}, {HStack({name, Spacer(), said}), Flow(12, {stars, stepper})})});
}

static View mean(const model::RatingSummary& summary, Font font) {
  return VStack({.gap = 4, .align = Leading},
                {Text(meanText(summary.mean_half_stars)).font(font).color(QvlColor::ink).silent(),
                 StarsView{summary.mean_half_stars},
                 Text(core::counted(summary.count, "rating")).font(Caption).color(QvlColor::inkSecondary)})
      .fixed()
      .combine();
}

namespace {
struct Bar {
  std::string stars, spoken;
  std::uint64_t count = 0;
};
}  // namespace

static View bars(const std::vector<Bar>& all, double labelWidth, double gap) {
  // Starts at 1, so with no ratings the parts are 0 / 1 and not 0 / 0. Counts of 4 and 8 give bars
  // of half and full width.
  std::uint64_t peak = 1;
  for (const Bar& bar : all) peak = std::max(peak, bar.count);
  const auto row = [&](const Bar& bar) {
    const View filled = Geometry([part = double(bar.count) / double(peak)](Size size) {
      return If(part > 0, [&] { return Filled(capsule(), QvlColor::accent).frame(size.w * part, size.h); });
    });
    return HStack({Text(bar.stars).frame(labelWidth * textScale, Ideal, Trailing),
                   filled.frame(Ideal, 5).background(QvlColor::rule, capsule())})
        .combine()
        .label(bar.spoken + ": " + std::to_string(bar.count));
  };
  return VStack({.gap = gap, .align = Leading}, {ForEach(all, row)})
      .font(Caption2)
      .equalDigits()
      .color(QvlColor::inkSecondary);
}

static std::uint64_t countOf(const model::RatingSummary& summary, std::size_t halfStars) {
  // The histogram begins at one star: 2 is at index 0 and 10 at index 8. The test for 2 comes
  // first because a smaller value would wrap around in the unsigned subtraction. A rating of 1, or
  // one past the end of the histogram, counts as 0.
  return halfStars >= 2 && halfStars - 2 < summary.histogram.size() ? summary.histogram[halfStars - 2] : 0;
}

View RatingSummaryView(const model::RatingSummary& summary) {
  std::vector<Bar> all;
  for (int half = 10; half >= 2; --half)
    all.push_back({core::number_text(half / 2.0), model::stars_label(half), countOf(summary, half)});
  return HStack({.gap = 16, .align = Top},
                {mean(summary, sansFont(Title, Weight::bold)), bars(all, 24, 2).limit({.max_w = 220})});
}

View RatingHistogram(const model::RatingSummary& summary) {
  std::vector<Bar> all;
  // A half star counts with the full star above it: row 5 adds 10 and 9, and row 1 adds 2 and 1,
  // of which countOf gives 0 for the 1.
  for (int stars = 5; stars >= 1; --stars)
    all.push_back({std::to_string(stars), core::counted(stars, "star"),
                   countOf(summary, 2 * stars) + countOf(summary, 2 * stars - 1)});
  return HStack({.gap = 32}, {mean(summary, serifFont(Display)), bars(all, 10, 3).limit({.max_w = 260})});
}

}  // namespace app
