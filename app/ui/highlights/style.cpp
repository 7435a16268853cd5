/*
 * Turns a highlight into the short texts and small views that several screens show. The text
 * functions answer with an empty string when something is missing, and dotted() drops empty parts,
 * so the functions that build a line can list its parts without testing each. Dates are read
 * against a DateFrame, one moment and one zone, so that texts made from the same frame agree about
 * today and this year. The filter chips and the view for an empty list write straight to the
 * shared HighlightsModel.
 */
#include "app/ui/highlights/style.h"

#include <cstdlib>

#include "app/ui/design/looks.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "view/dates.h"

namespace app {

using model::Highlight;

// --- Texts

std::string dotted(std::vector<std::string> parts) {
  // Empty parts go before joining, or they would leave stray separators: "Page 12", "" and "note"
  // give "Page 12 · note". If all are empty, so is the result.
  std::erase(parts, "");
  return core::joined(parts, " · ");
}

std::string colourDisplayName(const std::optional<std::string>& colour) {
  // No colour and an empty colour both count as yellow.
  if (!colour || colour->empty()) return "Yellow";
  // The rest is taken from where the first piece ends, so nothing is lost or doubled: "green"
  // becomes "Green".
  const std::string_view first = core::cut(*colour, 1);
  return core::upper(first) + colour->substr(first.size());
}

std::string highlightPlace(const Highlight& highlight) {
  const auto& place = highlight.location;
  // A Kobo location that does carry a page is still labelled.
  if (!place || (place->scheme.starts_with("kobo") && !place->page)) return {};  // a path into the book's file
  return model::place_label(*place);
}

// A missing location and a location without a chapter look the same to callers, who only test for
// an empty text.
std::string highlightChapter(const Highlight& highlight) {
  return highlight.location ? highlight.location->chapter.value_or("") : "";
}

std::string highlightMetaLine(const Highlight& highlight, const DateFrame& frame, bool includeDate) {
  // The order here is the order on screen. An empty note counts as none, so a highlight on page 12
  // with only the tag "sea" gives "Page 12 · #sea".
  std::vector<std::string> parts{highlightPlace(highlight), includeDate ? highlightDateLabel(highlight, frame) : "",
                                 highlight.note.value_or("").empty() ? "" : "note"};
  for (const std::string& tag : highlight.tags) parts.push_back("#" + tag);
  return dotted(std::move(parts));
}

// The place only stands in for a missing chapter. With neither, the title stands alone, without a
// separator.
std::string sourceLine(const Highlight& highlight, const HighlightsModel::Source& source) {
  const std::string chapter = highlightChapter(highlight);
  return dotted({source.title, chapter.empty() ? highlightPlace(highlight) : chapter});
}

// --- Dates

DateFrame DateFrame::of(const HighlightsModel& model) {
  // qvlNow, when set, takes the place of the library's clock.
  return {qvlNow.get().value_or(std::int64_t(model.library.surroundings.clock.unix_ms())), qvlDeviceZone};
}

// For a highlight that keeps its day, the zone is UTC, since the reader's own could move it to a
// neighbouring day: midnight UTC on March 2 is still March 1 five hours to the west.
static std::string zoneOfTime(const Highlight& highlight, const DateFrame& frame) {
  return model::keeps_its_day(highlight) ? "UTC" : frame.zone;
}

std::string highlightDateLabel(const Highlight& highlight, const DateFrame& frame) {
  const auto ms = core::parse_time(highlight.highlighted_at.value_or(""));
  if (!ms) return {};
  const std::string zone = zoneOfTime(highlight, frame);
  // The highlight's year is read in its own zone and the present year in the reader's. If they are
  // equal the year is left out, as in "Mar 2", else it is written, as in "Mar 2, 2025".
  const bool isRecent =
      view::writtenMoment(std::int64_t(*ms), "y", zone) == view::writtenMoment(frame.now, "y", frame.zone);
  return view::writtenMoment(std::int64_t(*ms), isRecent ? "MMMd" : "yMMMd", zone);
}

static std::string relativeDate(const std::optional<std::string>& time, const std::string& zone,
                                const DateFrame& frame) {
  const auto ms = core::parse_time(time.value_or(""));
  if (!ms) return {};
  // This counts calendar days and not spans of 24 hours: ten minutes before midnight is
  // "yesterday" once midnight has passed. Negative numbers lie in the past.
  const long days = (view::dayAt(std::int64_t(*ms), zone) - view::dayAt(frame.now, frame.zone)).count();
  if (std::abs(days) <= 1) return days == 0 ? "today" : days > 0 ? "tomorrow" : "yesterday";
  // Longest first, so that the first unit that fits is the largest. At least 2 days are left here,
  // so the last row fits at the latest and find_if never returns the end.
  constexpr std::pair<long, const char*> units[] = {{365, "year"}, {30, "month"}, {7, "week"}, {1, "day"}};
  const auto& [length, unit] =
      *std::ranges::find_if(units, [&](const auto& each) { return each.first <= std::abs(days); });
  // The division drops the remainder: 45 days count as 1 month, 13 days as 1 week and 364 days as
  // 12 months.
  const std::string span = core::counted(std::uint64_t(std::abs(days) / length), unit);
  return days > 0 ? "in " + span : span + " ago";
}

std::string highlightRelativeDate(const Highlight& highlight, const DateFrame& frame) {
  return relativeDate(highlight.highlighted_at, zoneOfTime(highlight, frame), frame);
}

std::string relativeDate(const std::optional<std::string>& time, const DateFrame& frame) {
  return relativeDate(time, frame.zone, frame);
}

// --- Views

View HighlightPassage(const Highlight& highlight, TextStyle style, Weight weight, int lines) {
  const std::vector passage{Run{.text = highlight.text, .background = highlightFill(highlight.colour.value_or(""))}};
  // A note shown in place of the passage gets neither the fill nor the spoken colour, as it isn't
  // the marked text.
  const View text = highlight.text.empty() ? Text(highlight.note.value_or(""))
                                           : Text(passage).value(colourDisplayName(highlight.colour) + " highlight");
  return text.serif(style, weight).color(QvlColor::ink).lines(lines).fixed(false, true).fillWidth(Leading);
}

View HighlightEyebrow(const std::string& text, Color color) {
  return Text(core::upper(text)).font(Caption, Weight::semibold).tracking(0.8).color(color).lines(1).heading();
}

View HighlightNoteBox(const std::string& note) {
  return HStack({.gap = 8, .align = Baseline}, {Icon("pencil").color(QvlColor::accent).silent(),
                                                Text(note).color(QvlColor::ink).fixed(false, true).fillWidth(Leading)})
      .font(Callout)
      .padding(12)
      .with(qvlFill(QvlColor::well, rounded(10)))
      .combine()
      .label("Note: " + note);
}

View HighlightRail(double gap, Views views) {
  const View row = HStack({.gap = gap}, std::move(views));
  // Here the row keeps its full width and is cut at the edge. The least width of 0 keeps a long
  // row from forcing its parent wider.
  if (qvlStatic) return row.fixed().limit({.min_w = 0, .max_w = Unbounded, .align = Leading}).clip();
  return Scroll(Axis::horizontal, row, {.bars = false, .edgeButtons = true});
}

View HighlightCover(const Highlight& highlight, const HighlightsModel::Source& source, double width) {
  // Only the first author reaches the cover. The list is tested first because front() of an empty
  // vector is undefined.
  return View(BookCover{.book = highlight.book_id,
                        .title = source.title,
                        .author = source.authors.empty() ? std::nullopt : std::optional(source.authors.front()),
                        .width = width,
                        .showsTitle = false})
      .frame(width)
      .silent();
}

View HighlightsNoMatch(HighlightsModel& model) {
  // The cases go from the most specific: a search names its own text, a list still being sifted
  // stays blank, and only then is the place called empty.
  if (!model.search->empty())
    return EmptyState("magnifyingglass", "No Results for “" + *model.search + "”",
                      "Check the spelling or try a new search.");
  if (model.isSifting) return Spacer();  // that the last search found nothing doesn't mean that nothing is here
  // The scope isn't counted as a filter, so an empty list of favourites offers the button only if
  // notes or a colour are chosen too.
  const bool isFiltered = model.notesOnly || *model.colour;
  const auto showAll = [&model] {
    return Button("Show All", [&model] {
      model.notesOnly = false;
      model.colour = std::nullopt;
    });
  };
  return EmptyState("line.3.horizontal.decrease.circle", "No highlights here",
                    isFiltered ? "Nothing matches these filters." : "", If(isFiltered, showAll));
}

// The spoken text is separate because the content may be a bare icon or too short to be understood
// alone.
static View chip(const View& content, const std::string& spoken, bool selected, Action press) {
  return Button(content.font(Subheadline, Weight::medium)
                    .lines(1)
                    .color(selected ? QvlColor::paper : QvlColor::ink)
                    .fixed()
                    .padding(Horizontal, 12)
                    .padding(Vertical, 6)
                    .background(selected ? QvlColor::ink : QvlColor::ink.opacity(0.07), QvlShape::capsule),
                std::move(press))
      .buttonLook(PlainButton)
      .label(spoken)
      .selected(selected);
}

View HighlightFilterChips::body() const {
  const bool favourites = model.scope->kind == HighlightScope::favourites;
  // The scope is reset only from favourites, so the chip for all leaves the scope of a single book
  // as it is.
  const auto clear = [this, favourites] {
    model.notesOnly = false;
    model.colour = std::nullopt;
    if (favourites) model.scope = HighlightScope{};
  };
  const auto star = [this, favourites] {
    model.scope = HighlightScope{favourites ? HighlightScope::all : HighlightScope::favourites};
  };
  const auto colour = [this](const model::Facet& facet) {
    const bool chosen = model.colour == facet.name;
    const std::string name = colourDisplayName(facet.name);
    const View dot = Filled(circle(), Color::hex(highlightColour(facet.name).rgb)).frame(8, 8).silent();
    // The next value is settled when the chip is built: pressing the chosen colour clears it,
    // pressing another replaces it.
    return chip(HStack({.gap = 5}, {dot, Text(name)}), name + " highlights", chosen,
                [this, next = chosen ? std::nullopt : std::optional(facet.name)] { model.colour = next; })
        .id(facet.name);
  };
  // The first chip looks selected only when notes, colour and favourites are all off, which is the
  // state that its press brings about.
  return HighlightRail(8, {chip("All", "All highlights", !model.notesOnly && !*model.colour && !favourites, clear),
                           If(showsFavourites,
                              [&] { return chip(Icon("star.fill", IconSize::small), "Favourites", favourites, star); }),
                           chip("Notes", "With notes", model.notesOnly, [this] { model.notesOnly = !model.notesOnly; }),
                           ForEach(model.summary->colours, colour)})
      .tag("highlight-filters");
}

}  // namespace app
