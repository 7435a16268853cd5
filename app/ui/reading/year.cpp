/*
 * Draws a year of reading, as a card with goal ring, month bars and counts, and as a phone's list
 * of finished books. Both views read a shared ReadingYearModel, whose year is unset until a load
 * succeeds, so each checks that before it uses the year. The card only displays and leaves loading
 * to its owner, while the list loads when it comes into sight. The static helpers take a year or a
 * book that is already there.
 */
#include "app/ui/reading/year.h"

#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/model/library/texts.h"
#include "view/touch.h"

namespace app {

using model::ReadingYear;

static View goalRing(const ReadingYear& year) {
  const auto percent = goal_percent(year);
  const double size = 76 * letterGrowth();
  // The arc is left out both without a goal and at 0 percent, so `*percent` is read only where
  // there is a value. 45 percent draws from 0 to 0.45 of the circle.
  const View done = If(percent.value_or(0), [&] {
    return Stroked(arc(0, *percent / 100.0), QvlColor::accent, {.width = 7, .round = true});
  });
  // Here the optional itself is tested and not its number, so a goal with nothing read yet shows
  // "0%", while no goal shows the count alone.
  const View figures =
      VStack({.gap = 0}, {Text(std::to_string(year.finished.size())).serif(Title).equalDigits().color(QvlColor::ink),
                          If(percent, [](std::uint32_t part) {
                            return Text(std::to_string(part) + "%").font(Caption2).color(QvlColor::inkSecondary);
                          })});
  return ZStack({Stroked(circle(), QvlColor::rule, {.width = 7}), done, figures})
      .frame(size, size)
      .combine()
      .label("Reading goal")
      .value(percent ? std::to_string(*percent) + " percent" : "No goal");
}

static View monthChart(const ReadingYear& year) {
  // The peak is at least 1, so a year without books doesn't divide by zero. As a double it also
  // keeps the division below from dropping fractions.
  const double height = 64 * letterGrowth(), peak = std::max(1u, std::ranges::max(year.by_month));
  Views bars;
  // `month` is raised before it is used, so the first count gets month 1.
  for (unsigned month = 0; const std::uint32_t count : year.by_month) {
    const std::string name(core::month_name(++month));
    // The inner frame is the bar and the outer one the full column, with the bar at its bottom, so
    // the bars share a base line. With height 64 and peak 4, one book gives 16; a month without
    // books still gets a stub of 3.
    const View bar = Filled(rounded(2), count ? QvlColor::accent : QvlColor::rule)
                         .frame(Ideal, std::max(count * height / peak, 3.0))
                         .frame(Ideal, height, Bottom);
    // One letter can't tell January from June or July, so the full name and the count are given as
    // label and value.
    bars.push_back(VStack({.gap = 4}, {bar, Text(name.substr(0, 1)).font(Caption2).color(QvlColor::inkSecondary)})
                       .fillWidth()
                       .combine()
                       .label(name)
                       .value(counted(count, "book")));
  }
  return HStack({.gap = 4, .align = Bottom}, bars).role(Role::group).label("Books finished per month");
}

static View statTile(std::uint32_t value, const char* label) {
  return VStack({.gap = 2, .align = Leading},
                {Text(std::to_string(value)).serif(Heading).equalDigits().color(QvlColor::ink), DetailText(label)})
      .fillWidth(Leading)
      .padding(12)
      .with(qvlFill(QvlColor::well, QvlShape::tile))
      .combine();
}

View ReadingYearCard::body() const {
  // The error shows only while there is no year. Once one has loaded, the card keeps showing it
  // even if a later load fails. With neither, the card is empty.
  if (!*model->year)
    return If(*model->error, [](const std::string& error) {
      return Label(error, "exclamationmark.triangle").font(Caption).color(QvlColor::inkSecondary);
    });
  const ReadingYear& year = **model->year;
  // A reader who is behind or has missed the goal sees the pace in the quiet colour instead of the
  // accent.
  const bool lags = year.pace.kind == model::GoalPace::behind || year.pace.kind == model::GoalPace::missed;
  const View lines = VStack(
      {.gap = 4, .align = Leading},
      {Text(core::upper(std::to_string(year.year) + " Reading"))
           .font(Caption, Weight::semibold)
           .tracking(0.8)
           .color(QvlColor::inkSecondary),
       Text(summary(year)).serif(Title).color(QvlColor::ink),
       If(pace_text(year.pace),
          [&](const std::string& pace) {
            return Text(pace).font(Subheadline, Weight::medium).color(lags ? QvlColor::inkSecondary : QvlColor::accent);
          }),
       AccentButton(year.goal ? "Change Goal" : "Set a Goal", editGoal).padding(Top, 4)});
  // Kept in a variable because FirstThatFits below takes them twice: as a row, and as a column for
  // where the row is too wide.
  const Views counts{statTile(year.reading_now, "Reading now"), statTile(year.want_to_read, "Want to read"),
                     statTile(year.read_all_time, "Read, all time")};
  const View finished = If(open && !year.finished.empty(), [&] {
    return AccentButton(HStack({Text(counted(year.finished.size(), "book") + " finished this year"), Spacer(),
                                Icon("chevron.forward").silent()}),
                        open);
  });
  return VStack({.gap = 16, .align = Leading},
                {HStack({.gap = 16}, {goalRing(year), lines, Spacer()}), monthChart(year),
                 FirstThatFits(Axis::horizontal, {HStack({.gap = 12}, counts), VStack({.gap = 12}, counts)}), finished})
      .padding(16)
      .with(qvlFill(QvlColor::surface, QvlShape::largeCard));
}

static View finishedRow(Navigation& navigation, const model::FinishedBook& book) {
  // `book.id` is the id of a library copy or of a catalog work, depending on `in_library`. Just
  // one of the two fields gets it, and a copy leaves `work` as an empty id.
  const ListedWork listed{.work = book.in_library ? core::Id() : book.id,
                          .copy = book.in_library ? std::optional(book.id) : std::nullopt,
                          .title = book.title};
  const std::string when = "Finished " + model::friendly_date(book.finished_on);
  const View row =
      HStack({.gap = 12}, {View(listed.cover(44)).frame(44),
                           VStack({.gap = 2, .align = Leading}, {TitleText(book.title), DetailText(when)}), Spacer()});
  return listed.button(navigation, row.padding(Vertical, 10).with(qvlRule()), book.title + ", " + when);
}

View PhoneYearView::body() const {
  // The rows are made lazily, after this body has returned, and a load may replace the year
  // meanwhile. The shared copy keeps the indices valid for as long as the list needs them.
  const auto books = std::make_shared<const std::vector<model::FinishedBook>>(
      *model->year ? model->year->finished : std::vector<model::FinishedBook>());
  const Items rows{books->size(), [](std::size_t i) { return std::to_string(i); },  // a book may be there twice
                   [books, &to = model->library.navigation](std::size_t i) { return finishedRow(to, (*books)[i]); }};
  const View list = Scroll(LazyList(0, rows).padding(Horizontal, QvlSpace::pageCompact))
                        .fill()
                        .background(QvlColor::paper)
                        .title(std::to_string(model->shownYear));
  // The closure has its own pointer to the model, so it doesn't depend on this view being there
  // still.
  return onSight(list, [shown = model] { shown->load(); });
}

}  // namespace app
