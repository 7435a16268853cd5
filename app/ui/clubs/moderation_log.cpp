// What the moderators of a club have done.
#include "app/ui/clubs/views.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/paging.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"

namespace app {
namespace {

using Entry = model::ClubModerationEntry;

// Moderator and member may each be missing: without a member the title is the deed alone, and
// without a moderator the byline holds just the age.
View entryRow(LibraryModel* library, const Entry& entry) {
  const View byline = HStack({If(entry.moderator, [&] { return Text(entry.moderator->display_name).lines(1); }),
                              Age{library, entry.created_at}});
  const std::string deed(model::club_mod_action_label(entry.action));
  return VStack(
             {.gap = 2, .align = Leading},
             {Text(entry.member ? deed + " · " + entry.member->display_name : deed).font(Subheadline, Weight::semibold),
              byline.font(Caption).color(QvlColor::inkSecondary),
              If(!entry.note.empty(), [&] { return Remark(entry.note); })})
      .fillWidth(Leading)
      .combine()
      .id(entry.id.text());
}

// Shares `log` with the closure that opened it, so a body built anew finds the rows already read.
struct ClubModerationLogSheet {
  LibraryModel* library;
  std::shared_ptr<Paged<Entry>> log;

  View body() const {
    Views rows;
    for (const Entry& entry : *log->rows) rows.push_back(entryRow(library, entry));
    View content;
    // Rows go first, so they stay in view during a later refresh. The empty state waits for
    // `isLoaded`, so it doesn't claim “Nothing yet” before an answer. If none of the three holds,
    // only the footer is left.
    if (!rows.empty())
      content = Section({}, std::move(rows));
    else if (log->isLoaded)
      content = EmptyState("list.bullet.rectangle", "Nothing yet",
                           "Hidden posts, locked threads and removed members show up here.");
    else if (log->isRefreshing)
      content = Spinner().label("Loading the log").fillWidth();
    return FormSheet("Moderation Log", {content, PagingFooter(*log)}, {Button("Done", dismiss, ButtonRole::cancel)});
  }
};

}  // namespace

// `clubs` is captured by reference and must outlive the sheet; `log` lives as long as the sheet's
// content.
void openClubModerationLog(ClubsModel& clubs, const core::Id& club) {
  const auto log = std::make_shared<Paged<Entry>>(
      [&clubs, club](const model::Cursor& cursor) { return clubs.client.clubModerationLog(club, cursor); },
      [](const Entry& entry) { return entry.id.text(); });
  // Asked for before the sheet is shown, as body() only draws what the log holds.
  log->refresh();
  clubs.present({.content = [&clubs, log] { return ClubModerationLogSheet{&clubs.library, log}; }, .width = 440});
}

}  // namespace app
