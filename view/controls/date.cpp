// A date, and the time of day, in a named zone. A calendar opens below the field; the arrow keys work on both.
#include <unicode/dtptngen.h>
#include <unicode/gregocal.h>
#include <unicode/smpdtfmt.h>

#include <cstdlib>
#include <map>

#include "view/controls/parts.h"
#include "view/dates.h"
#include "view/desktop.h"
#include "view/touch.h"
#include "view/zones.h"

namespace view {

// Whose dates the reader wants: "th_TH.UTF-8". Desktops let them be chosen apart from the language.
static icu::Locale formats() {
  // The usual order of precedence: LC_ALL overrides LC_TIME, and LANG is the fallback. A variable
  // that is set but empty is passed over. If none helps, the default locale of ICU is used.
  for (const char* name : {"LC_ALL", "LC_TIME", "LANG"})
    if (const char* chosen = std::getenv(name); chosen && *chosen) return icu::Locale::createCanonical(chosen);
  return {};
}

// English words in the order that the reader's country is used to, and the calendar of all stored days: some countries
// have another.
static icu::Locale locale() { return {"en", formats().getCountry(), nullptr, "calendar=gregorian"}; }

// Wraps an ICU calendar that is changed in place. `add` and `set` return the same object, so calls
// can be chained, but whoever needs the old moment must make a second one. Each method starts with
// a fresh error code, since ICU calls do nothing when handed one that has already failed.
class Moment {  // in a zone; every change is what a calendar on the wall would show
 public:
  Moment(int64_t ms, const std::string& zone) {
    UErrorCode error = U_ZERO_ERROR;
    // The calendar takes over the zone and deletes it, hence the release.
    calendar_ = std::make_unique<icu::GregorianCalendar>(zoneOf(zone).release(), locale(), error);
    calendar_->setTime(double(ms), error);
  }
  int get(UCalendarDateFields field) const {
    UErrorCode error = U_ZERO_ERROR;
    return calendar_->get(field, error);
  }
  // ICU keeps the result a real date: 31 January and one month more is the last day of February.
  // Adding days keeps the time on the clock, also across a change to summer time.
  Moment& add(UCalendarDateFields field, int by) {
    UErrorCode error = U_ZERO_ERROR;
    calendar_->add(field, by, error);
    return *this;
  }
  Moment& set(UCalendarDateFields field, int to) {
    // Only notes the new value; the calendar works out the moment when it is next asked for one.
    calendar_->set(field, to);
    return *this;
  }
  int64_t ms() const {
    UErrorCode error = U_ZERO_ERROR;
    return int64_t(calendar_->getTime(error));
  }
  int firstWeekday() const {
    UErrorCode error = U_ZERO_ERROR;
    return calendar_->getFirstDayOfWeek(error);
  }
  // A number to compare days by, not to count with. Months start at 0 in ICU, so 5 March 2024 is
  // 20240205, and the day after 31 January is not one more.
  int64_t day() const { return int64_t(get(UCAL_EXTENDED_YEAR)) * 10000 + get(UCAL_MONTH) * 100 + get(UCAL_DATE); }
  std::string written(const char* parts) const {  // "yMMMd": these parts, as they are usually written
    static std::map<std::string, std::unique_ptr<icu::SimpleDateFormat>> known;  // slow to make
    const icu::Locale english = locale();
    // The key holds the country as well as the parts, because the same parts are ordered
    // differently from country to country. A new entry starts out empty and is filled below.
    auto& format = known[std::string(english.getCountry()) + parts];
    UErrorCode error = U_ZERO_ERROR;
    if (!format) {
      const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
          icu::DateTimePatternGenerator::createInstance(english, error));
      if (U_FAILURE(error)) return {};
      const icu::UnicodeString pattern = patterns->getBestPattern(icu::UnicodeString::fromUTF8(parts), error);
      format = std::make_unique<icu::SimpleDateFormat>(pattern, english, error);
    }
    // Empties the entry again after a failure, so that the next call makes a new attempt instead
    // of using a broken format.
    if (U_FAILURE(error)) return format.reset(), "";
    // A kept format serves moments of different zones, so the zone has to be set for each use.
    format->setTimeZone(calendar_->getTimeZone());
    icu::UnicodeString text;
    format->format(calendar_->getTime(error), text);
    std::string out;
    // ICU may put a narrow no-break space here; an ordinary one takes its place.
    text.findAndReplace(icu::UnicodeString(char16_t(0x202F)), icu::UnicodeString(' '));  // before "PM"
    return text.toUTF8String(out);
  }

 private:
  std::unique_ptr<icu::GregorianCalendar> calendar_;
};

std::string writtenMoment(int64_t ms, const char* parts, const std::string& zone) {
  return Moment(ms, zone).written(parts);
}

std::chrono::sys_days dayAt(int64_t ms, const std::string& zone) {
  const Moment moment(ms, zone);
  // Shifts the moment by the zone's offsets, so that cutting it into days of UTC gives the local
  // day: 23:30 UTC on 1 January, one hour further east, is 00:30 on the 2nd. Rounding down instead
  // of towards zero keeps this right before 1970, where the numbers are negative.
  const std::chrono::milliseconds there(ms + moment.get(UCAL_ZONE_OFFSET) + moment.get(UCAL_DST_OFFSET));
  return std::chrono::sys_days(std::chrono::floor<std::chrono::days>(there));
}

static int64_t within(int64_t ms, const DateOptions& o) {
  // The earliest moment is applied last, so it wins if the two limits contradict each other.
  if (o.latest) ms = std::min(ms, *o.latest);
  if (o.earliest) ms = std::max(ms, *o.earliest);
  return ms;
}

struct CalendarView {
  Binding<int64_t> moment;
  DateOptions options;
  State<int> months{0};  // turned away from the chosen one

  Moment at(int64_t ms) const { return {ms, options.zone}; }
  void choose(int64_t ms) const {
    // Both pressed days and key steps come through here, so neither leaves the limits. Resetting
    // `months` brings the page back to the month of the chosen day.
    moment.set(within(ms, options));
    months = 0;
  }
  Action by(UCalendarDateFields field, int n) const {
    // Starts from the moment as it is when the action runs, so repeated keys add up even before
    // the next drawing.
    return [this, field, n] { choose(at(moment.get()).add(field, n).ms()); };
  }

  View day(const Moment& that, int64_t chosen, int64_t today, int month) const {
    const int64_t mine = that.day();
    // Limits are compared by day, so the day that contains one stays open. If the earliest moment
    // is the 5th at 14:00 and the time is 09:00, pressing the 5th is possible, and `within` makes
    // it 14:00.
    const bool on = mine == chosen, open = (!options.earliest || mine >= at(*options.earliest).day()) &&
                                           (!options.latest || mine <= at(*options.latest).day());
    // The first match decides: a chosen today has the colour of a chosen day.
    const Color tint = nearestTint, ink = on                              ? ColorRole::onAccent
                                          : mine == today                 ? tint
                                          : that.get(UCAL_MONTH) == month ? ColorRole::ink
                                                                          : ColorRole::inkSecondary;
    const View number = Text(std::to_string(that.get(UCAL_DATE)))
                            .font(Body, on || mine == today ? Weight::semibold : Weight::regular)
                            .color(ink)
                            .frame(scaled(32), scaled(30))
                            .background(on ? tint : Clear, rounded(8));
    // `that` has the time of day of the present moment, so choosing another day keeps the time.
    // The days themselves take no focus, as the grid around them does and moves the choice with
    // its keys.
    return add(
        Pressable(number, [this, ms = that.ms()] { choose(ms); }, {.label = that.written("yMMMMd"), .selected = on})
            .buttonLook(PlainButton)
            .disabled(!open),
        FocusAttribute{.focusable = false});
  }

  View time(const Moment& now) const {
    const auto part = [&](UCalendarDateFields field, int most, size_t digits, const char* name) {
      const Binding<std::optional<double>> number{
          [this, field]() -> std::optional<double> { return at(moment.get()).get(field); },
          [this, field](std::optional<double> value) {
            // An emptied field leaves the time as it was. The moment is set directly and not
            // through `choose`, so the page that has been turned to stays.
            if (value) moment.set(within(at(moment.get()).set(field, int(*value)).ms(), options));
          }};
      return add(NumberField(number, {.least = 0, .most = double(most), .digits = digits})
                     .textAlign(Center)
                     .frame(scaled(44))
                     .label(name),
                 FocusAttribute{});
    };
    // The minute has at least two digits and the hour one, which makes 9:05. The zone is written
    // only where one was named.
    return HStack({.gap = 6},
                  {Text("Time").color(ColorRole::inkSecondary), Spacer(), part(UCAL_HOUR_OF_DAY, 23, 1, "Hour"),
                   Text(":").silent(), part(UCAL_MINUTE, 59, 2, "Minute"), If(!options.zone.empty(), [&] {
                     return Text(now.written("z")).font(Subheadline).color(ColorRole::inkSecondary);
                   })});
  }

  View body() const {
    const Moment now = at(moment.get());
    // A second calendar that is moved through the page, while `now` stays on the chosen moment.
    Moment shown = at(moment.get());
    // The first of the month is where the grid is worked out from. The page is counted from the
    // chosen month, so with 0 it shows that one.
    shown.set(UCAL_DATE, 1).add(UCAL_MONTH, months);
    const int month = shown.get(UCAL_MONTH);
    const std::string name = shown.written("yMMMM");
    // Without a desktop `today` is 0, which no real day yields, so none is marked.
    Desktop* outside = desktop;
    // A day alone has no zone: today is where the reader is.
    const int64_t today = outside ? Moment(outside->wallClock(), options.time ? options.zone : "").day() : 0;
    // The same pair of buttons for both: the year turns by 12 months, so there is only one count
    // to keep.
    const auto turned = [&](const char* part, double width, const std::string& by_what, int by) {
      const auto turn = [this](int by) { return [this, by] { months = months + by; }; };
      return Group({Button(Icon("chevron.left"), turn(-by)).label("Previous " + by_what),
                    Text(shown.written(part)).font(Headline).lines(1).shrink(0.8).heading().frame(scaled(width)),
                    Button(Icon("chevron.right"), turn(by)).label("Next " + by_what)});
    };
    // Must be made before `shown` is moved to the start of the grid, which may lie in the month
    // before.
    const View head = HStack({.gap = 0}, {turned("MMMM", 72, "month", 1), Spacer(), turned("y", 36, "year", 12)})
                          .buttonLook(ToolbarButton);

    // Goes back to the start of the week. If the 1st is a Wednesday, 4 in ICU, and weeks start on
    // Monday, 2, then (4 - 2 + 7) % 7 is 2 days. For a Sunday, 1, it is 6; the added 7 keeps the
    // difference from going negative.
    shown.add(UCAL_DATE, -((shown.get(UCAL_DAY_OF_WEEK) - shown.firstWeekday() + 7) % 7));
    std::vector<View> weeks, names;
    // Six weeks whatever the month, so the calendar keeps its height when turned. A month of 31
    // days that starts in the last column needs 37 places of the 42.
    for (int week = 0; week < 6; ++week) {
      std::vector<View> days;
      for (int i = 0; i < 7; ++i) {
        // The names are taken from the days of the first week, so they begin with the same weekday
        // as the columns.
        if (week == 0)
          names.push_back(Text(shown.written("ccccc"))
                              .font(Caption)
                              .color(ColorRole::inkSecondary)
                              .frame(scaled(32), scaled(18))
                              .silent());
        days.push_back(day(shown, now.day(), today, month));
        shown.add(UCAL_DATE, 1);
      }
      if (week == 0) weeks.push_back(HStack({.gap = 2}, names));
      weeks.push_back(HStack({.gap = 2}, days));
    }
    const auto keys = [this](const KeyPress& key) {
      // Up and down go by a whole week, which is one row of the grid.
      static const struct {
        const char* key;
        UCalendarDateFields field;
        int by;
      } moves[] = {{"Left", UCAL_DATE, -1}, {"Right", UCAL_DATE, 1},    {"Up", UCAL_DATE, -7},
                   {"Down", UCAL_DATE, 7},  {"PageUp", UCAL_MONTH, -1}, {"PageDown", UCAL_MONTH, 1}};
      for (const auto& m : moves) {
        // Keys with a modifier are left alone here and reported as unused.
        if (key.key == m.key && !key.modifiers) {
          by(m.field, m.by)();
          return true;
        }
      }
      // The day is already set with each step, so Return only has to close.
      if (key.key != "Return") return false;
      dismiss.get()();
      return true;
    };
    // The grid is one stop for the focus and the first to get it. It speaks the month on the page
    // as its label and the chosen day as its value, since these can differ after turning.
    const View grid = add(VStack({.gap = 2}, weeks), FocusAttribute{.focusable = true, .first = true})
                          .onKey(keys)
                          .adjust(by(UCAL_DATE, 1), by(UCAL_DATE, -1))
                          .role(Role::group)
                          .label(name)
                          .value(now.written("yMMMMEEEEd"));
    return VStack({.gap = 8}, {head, grid, If(options.time, [&] { return time(now); })}).padding(12).fixed();
  }
};

struct DateView {
  View label;
  Binding<int64_t> moment;
  DateOptions options;
  State<bool> open{false};

  View body() const {
    const Moment now(moment.get(), options.zone);
    // In the pattern "j" stands for the hour as the country writes it, with 12 or 24 hours.
    const std::string text = now.written(options.time ? "yMMMdjm" : "yMMMd"), name = words(label);
    // Takes copies of the binding and the options, and steps by days within the limits as the open
    // calendar does.
    const auto by = [this](int days) {
      return [moment = moment, options = options, days] {
        moment.set(within(Moment(moment.get(), options.zone).add(UCAL_DATE, days).ms(), options));
      };
    };
    const View shown = HStack({.gap = 6}, {Text(text), Icon("calendar").color(ColorRole::inkSecondary)});
    // Without a label the date itself becomes the name, so the button is not left nameless.
    SpeakAttribute speak{.label = name.empty() ? text : name, .value = text};
    const View button =
        Pressable(
            shown, [open = open.bind()] { open.set(!open.get()); }, std::move(speak), ButtonRole::normal,
            attribute(AdjustAttribute{by(1), by(-1)}))
            .popover(open.bind(), [moment = moment, options = options] {
              // The calendar gets the same binding, so a choice in it shows in the field at once.
              const View days = CalendarView{moment, options};
              return touchMode ? days.environment(textScale, std::min(*textScale, 1.25)) : days;  // a whole week fits
            });
    return besideOrBelow(label, button);
  }
};
View DateField(View label, Binding<int64_t> moment, DateOptions options) {
  return DateView{std::move(label), std::move(moment), std::move(options)};
}

}  // namespace view
