/*
 * Loads one club's page, lays the reader's own changes over it and sends those changes to the
 * service. load() runs page_, whose request notes the moment it was made and whose answer goes to
 * take(). Switches and meeting answers are stored as wishes in the library; isOn() and
 * nextMeeting() combine them with the loaded page by means of asked_, the moment that page was
 * requested. markRead() and reveal() edit the page in place instead. After watch(), a change
 * reported through ClubsModel reads the page again until rest() is called.
 */
#include "app/ui/clubs/page_model.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include "app/ui/design/texts.h"
#include "app/ui/social/ages.h"
#include "core/base/files.h"
#include "core/base/time.h"
#include "core/interface/clubs.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::OptimisticAction;
using Switch = ClubPageModel::Switch;

// set() and isOn() meet through this key, so both must build it here. The number is the enum's
// position, as in "club-switch/<club>/1" for shareProgress.
static WishKey<bool> switchKey(const core::Id& club, Switch which) {
  return {"club-switch/" + club.text() + '/' + std::to_string(int(which))};
}
static WishKey<std::optional<model::Rsvp>> rsvpKey(const core::Id& meeting) { return {"rsvp/" + meeting.text()}; }

// The end of a change after which the page is read again.
static auto reloading(ClubsModel& clubs, const core::Id& club) {
  // Holds the clubs model and a copy of the id but not the page model, so the write can end after
  // the page has closed. Success reaches an open page through the listener that watch() sets.
  return [&clubs, club](const auto& answer) { answer ? clubs.changed(club) : clubs.social.handle(answer.error()); };
}

ClubPageModel::ClubPageModel(LibraryModel& library, core::Id club)
    : list(library.get<ClubListModel>()),
      clubs(list.clubs),
      clubID(std::move(club)),
      page_(
          [this] {
            // Noted before the request leaves, so that a wish made while the answer is on its way
            // counts as newer than the answer.
            asking_ = clubs.library.wishes.now();
            return clubs.client.clubPage(clubID, clubs.today(), clubs.social.myHandle());
          },
          [this](core::Result<model::ClubPageData> data) { take(std::move(data)); }) {}

void ClubPageModel::load(bool sync) {
  // Adds to an earlier demand and never clears it: load(true) followed by load(false) still syncs
  // after the next answer.
  syncs_ |= sync;
  page_.run();
}

void ClubPageModel::watch() {
  // A member's page is reread without a sync. If there is no page yet, or it shows a non-member,
  // the change may be the reader joining, and the club should then hear the progress.
  listening_ = clubs.onChange(clubID, [this] { load(!page.peek() || !page.peek()->is_member); });
  load(true);
}

void ClubPageModel::take(core::Result<model::ClubPageData> data) {
  if (!data) {
    // A refusal takes away a page that was already showing, while other failures leave it in
    // place. lost() gets a copy of the id and an error held by this call's own parameter, because
    // both must survive the end of this model; nothing may touch a member after it.
    if (page.peek() && data.error().is_refusal()) {
      page = std::nullopt, loadError = data.error();
      return clubs.lost(core::Id(clubID), data.error());  // may end this
    }
    // True when the library's sync has already failed and this is an outage too; the page then
    // adds no message of its own.
    const bool isTold =
        clubs.library.sync.hasFailed.peek() && data.error().category == core::ErrorCategory::unavailable;
    if (!page.peek()) {
      loadError = data.error();
      // exchange() remembers the last error told, so the same one in a row is reported once: A, A,
      // B gives two messages. A successful load clears it, and A would be told again.
      if (data.error().is_refusal() && list.card(clubID)) list.load(), list.loadDiscovery();  // they still show it
    } else if (!isTold && std::exchange(told_, data.error()) != data.error()) {
      clubs.failed("refresh the club", data.error());
    }
    return;
  }
  // An answer that another change has overtaken would take the lists back.
  if (asking_ == clubs.library.wishes.now() && list.card(clubID) != data->club) list.update(data->club);
  // Membership is tested first, so for a non-member the demand isn't used up; it waits for the
  // first answer that shows the reader as a member.
  const bool syncs = data->is_member && std::exchange(syncs_, false);
  asked_ = asking_;
  clubs.names[clubID] = data->club.name;
  // Moved last, after the club, its name and the membership have been read from it. asked_ must
  // change along with the page, since wishes are weighed against it.
  page = std::move(*data);
  loadError = told_ = std::nullopt;
  if (!syncs) return;
  // Only new progress causes another read, and that one asks for no sync, so the two can't chase
  // each other. A failed sync is passed over in silence.
  job_.run(clubs.client.syncClubProgress(clubID), [this](const core::Result<bool>& wasNew) {
    if (wasNew.value_or(false)) load(false);
  });
}

std::string ClubPageModel::title() const { return *page ? page->club.name : clubs.nameOf(clubID); }

// Someone unknown to the club joins directly if it is open and otherwise asks. Someone it already
// knows can only accept an invitation; in any other state there is nothing to offer.
std::optional<ClubPageModel::JoinAction> ClubPageModel::joinAction() const {
  if (!*page || page->is_member) return {};
  const model::Club& club = page->club;
  if (!club.me) return club.join_policy == model::JoinPolicy::open ? JoinAction::join : JoinAction::request;
  return club.me->state == model::MemberState::invited ? std::optional(JoinAction::accept) : std::nullopt;
}

bool ClubPageModel::isOn(Switch which) const {
  if (!*page || !page->club.me) return false;
  const bool said = which == Switch::shareProgress ? page->sharing_progress
                    : which == Switch::notify      ? page->club.me->notify
                                                   : page->club.me->show_membership;
  return clubs.library.wishes.shown(switchKey(clubID, which), said, asked_);
}

void ClubPageModel::set(Switch which, bool on) {
  // Only the chosen field is written. The nested choice yields the field itself, which works
  // because all three have the same type.
  model::UpdateMyClubMembership change;
  (which == Switch::shareProgress ? change.share_progress
   : which == Switch::notify      ? change.notify
                                  : change.show_membership) = on;
  // No load starts here. When the change has gone through, `ended` reports it, the watching page
  // reloads, and take() finds this flag and sends the progress.
  if (which == Switch::shareProgress && on) syncs_ = true;
  const auto send = [&clubs = clubs, club = clubID, change] {
    return clubs.client.updateMyClubMembership(club, change);
  };
  const auto ended = [&clubs = clubs, club = clubID, which](const auto& answer) {
    if (answer && which == Switch::shareProgress) clubs.changed(club);
  };
  clubs.library.wishes.want(
      switchKey(clubID, which), on,
      WishRequest(std::string(model::phrase(OptimisticAction::notification_settings)), send, ended).withoutRetry());
}

std::optional<model::ClubMeetingView> ClubPageModel::nextMeeting() const {
  if (!*page || !page->next_meeting) return {};
  const model::ClubMeetingView& said = *page->next_meeting;
  const auto answer = clubs.library.wishes.shown(rsvpKey(said.id), said.my_rsvp, asked_);
  // The preview is made only if the wish differs from what the service said; otherwise the loaded
  // counts already include the answer.
  return answer && answer != said.my_rsvp ? model::rsvp_preview(said, *answer) : said;
}

bool ClubPageModel::isMeetingOver() const {
  if (!*page || !page->next_meeting) return false;
  const auto end = core::parse_time(page->next_meeting->ends_at.value_or(""));
  // Strictly later: a meeting ending at 1000 isn't over at 1000 but is at 1001. Without a readable
  // end it never counts as over.
  return end && std::int64_t(*end) < clubs.library.get<Minute>().now();
}

void ClubPageModel::rsvp(model::Rsvp answer) {
  // The id is fixed now, so the answer goes to the meeting the reader saw even if another becomes
  // the next one meanwhile.
  const auto meeting = nextMeeting();
  if (!meeting || !meeting->can_rsvp) return;
  clubs.library.wishes.want(
      rsvpKey(meeting->id), answer,
      {std::string(model::phrase(OptimisticAction::rsvp)),
       [&clubs = clubs, club = clubID, id = meeting->id, answer] { return clubs.client.clubRsvp(club, id, answer); }});
}

void ClubPageModel::markRead(const model::ClubSection& section) {
  if (!page.peek() || !page.peek()->pick) return;
  const core::Id pick = page.peek()->pick->id;
  page.edit([&](std::optional<model::ClubPageData>& data) {  // also while the service is away
    // Marking position 3 marks 1 to 3 as well, and |= leaves later parts that were already reached
    // as they are. Threads open by the same rule, but only section threads of this pick.
    for (model::ClubSectionRow& row : data->pick->rows) row.reached |= row.position <= section.position;
    for (model::ClubThreadRow& row : data->threads)
      if (row.pick_id == pick && row.kind == model::ThreadKind::section && row.section_position <= section.position)
        row.unlocked = true, row.gated = false;
  });
  clubs.write(clubs.client.markClubSectionRead(clubID, pick, section.position), reloading(clubs, clubID));
}

void ClubPageModel::reveal(const core::Id& thread) {
  // Unlike markRead(), this isn't followed by a reload; the edit below is what makes the thread
  // appear.
  clubs.client.revealClubThread(thread);
  const auto changed = page_.changing();  // an answer on its way still hides it
  page.edit([&](std::optional<model::ClubPageData>& data) {
    if (!data) return;
    for (model::ClubThreadRow& row : data->threads)
      if (row.id == thread) row.revealed = true, row.gated = false;
  });
  changed();
}

void ClubPageModel::restore() { clubs.write(clubs.client.restoreClub(clubID), reloading(clubs, clubID)); }

// --- Calendar files

namespace {
// They lie in a folder that only the reader can enter and nobody can guess, and go with the sign-in.
class CalendarFiles final : public AccountModel {
 public:
  explicit CalendarFiles(LibraryModel& library) : library_(library) {}
  // A destructor must not throw, so the error is dropped. An empty path means that no folder was
  // ever made.
  ~CalendarFiles() override {
    std::error_code ignored;
    if (!folder_.empty()) std::filesystem::remove_all(folder_, ignored);
  }

  void open(const std::string& name, const std::string& text) {
    // The path is passed as a function so that folder() runs inside the try of writes(), and
    // failing to make the folder ends in the same message as failing to write.
    if (!writes([&] { return folder() / name; }, text)) return;
    Desktop& outside = library_.surroundings.desktop;
    outside.openFile(folder_ / name);
    library_.toasts.info("Opening the meeting in your calendar", "club-calendar", "Save…", [=, this, &outside] {
      outside.saveFile({.title = "Save Meeting", .endings = {"ics"}, .name = name},
                       [this, text, alive = library_.weak_from_this()](const std::string& path) {
                         // An empty path writes nothing. The dialog can answer late, so the
                         // library is checked before anything of this object is used.
                         if (!path.empty() && !alive.expired()) writes([&] { return path; }, text);
                       });
    });
  }

 private:
  // Made on first use and again if it has vanished since, as temporary folders may. mkdtemp()
  // replaces the X's within `name` itself and lets only the owner in, so `name` holds the real
  // path afterwards. If the temporary directory can't be found, mkdtemp() isn't tried and errno
  // isn't consulted.
  const std::filesystem::path& folder() {
    std::error_code unknown;
    if (!folder_.empty() && std::filesystem::is_directory(folder_, unknown)) return folder_;
    std::string name = std::filesystem::temp_directory_path(unknown) / "quarrendel-XXXXXX";
    if (unknown || !mkdtemp(name.data())) throw core::FileError(unknown ? unknown.value() : errno, name);
    return folder_ = name;
  }
  bool writes(const std::function<std::filesystem::path()>& path, const std::string& text) {
    try {
      core::write_file(path(), text);
      return true;
    } catch (const core::Failure& failure) {
      library_.toasts.failure({"Couldn't save the meeting: " + readable(failure.error())});
      return false;
    }
  }

  LibraryModel& library_;
  std::filesystem::path folder_;
};
}  // namespace

void ClubPageModel::exportCalendar(const core::Id& meeting) {
  job_.run(clubs.client.clubMeetingICS(meeting), [this, meeting](const core::Result<std::string>& text) {
    if (!text) return clubs.social.handle(text.error());
    // The name comes from the meeting's id, so exporting the same meeting again writes to the same
    // file in the folder.
    clubs.library.get<CalendarFiles>().open("club-meeting-" + meeting.text() + ".ics", *text);
  });
}

}  // namespace app
