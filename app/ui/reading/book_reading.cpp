/*
 * Draws the "Reading" section of one book: a status picker, a row for each source of progress and
 * a folded timeline. Each run of the body asks the reading client anew, and a picked status goes
 * to the library's edits. The only state kept here is whether the timeline is open.
 */
#include "app/ui/library/enrichment.h"
#include "app/ui/reading/views.h"
#include "core/base/time.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"

namespace app {
namespace {

View timelineRow(const model::ReadingTimelineItem& item) {
  // A time that cannot be parsed is shown as the text it came in, so the row never loses its date.
  const auto time = core::parse_time(item.at);
  const std::string day = time ? model::friendly_date(core::day_text(core::local_day(*time))) : item.at;
  return HStack({.align = Baseline}, {Text(item.label), Spacer(), Text(day).color(QvlColor::inkSecondary).fixed()})
      .font(Caption)
      .combine();
}

struct BookReading {  // stands still while somebody types below
  LibraryModel* library;
  core::Id book;
  State<bool> showsTimeline{false};
  bool operator==(const BookReading&) const = default;

  View body() const {
    // The value is dropped, but reading it ties this body to library changes. The comparison above
    // sees only the same library and book, so without this read the section would keep old data.
    static_cast<void>(*library->get<LibraryChanges>().count);
    interface::ReadingClient& client = *library->clients.reading;
    // A failed call counts as a book without reading information, and the section still appears.
    const model::BookReadingInfo info = client.bookReading(book).value_or(model::BookReadingInfo());
    std::vector<model::ReadingTimelineItem> timeline;
    // On failure the fallback is the still empty list, so the disclosure below is left out.
    if (client.readingLogAvailable()) timeline = client.readingTimeline(book).value_or(timeline);

    using Status = ReadingBoardModel::Status;
    std::vector<Choice<Status>> statuses;
    for (const model::BoardColumn& column : model::reading_columns())
      statuses.push_back({column.status, std::string(model::reading_title(column.status))});
    // The getter returns the status of this run; picking another does not alter it here but sends
    // the change off.
    const Binding<Status> status{[now = info.status] { return now; },
                                 [this](const Status& to) { library->edits.setReadingStatus(book, to); }};
    const auto source = [](const model::ReadingSource& each) {
      return FormRow(each.name, Text(model::progress_label(each.progress)).color(QvlColor::inkSecondary));
    };
    return Section("Reading",
                   {Picker("Status", status, statuses), ForEach(info.sources, source), If(!timeline.empty(), [&] {
                      return Disclosure("Timeline", showsTimeline.bind(),
                                        VStack({.align = Leading}, {ForEach(timeline, timelineRow)}));
                    })});
  }
};

}  // namespace

View BookReadingSection(LibraryModel& library, const core::Id& book) {
  return If(library.clients.reading, [&] { return BookReading{&library, book}; });
}

}  // namespace app
