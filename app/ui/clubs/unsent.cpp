// What the reader wrote for clubs that they are in no more, or for threads that are gone: no page is left that would
// show it.
#include <algorithm>
#include <set>

#include "app/ui/clubs/outbox.h"
#include "app/ui/clubs/rows.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/rules.h"

namespace app {
namespace {

// Holds the drafts of all clubs and the threads found to be gone. Each reading replaces the drafts
// and then checks their threads, and the view combines both with the reader's clubs.
struct UnsentTexts final : AccountModel {
  explicit UnsentTexts(LibraryModel& library)
      : outbox(library.get<ClubOutbox>()),
        reading([this] { return outbox.clubs.client.unsentClubTexts(); },
                [this](core::Result<std::vector<model::ClubDraft>> texts) {
                  // A failed reading leaves the earlier texts in place.
                  if (texts) all = std::move(*texts), lookForThreads();
                }) {}

  void lookForThreads() {
    std::set<core::Id> asked;
    for (const model::ClubDraft& text : all.peek()) {
      // Several drafts may belong to one club, whose threads are asked for just once.
      if (!asked.insert(text.club_id).second) continue;
      job.run(outbox.clubs.client.clubThreads(text.club_id),
              [this, club = text.club_id](const core::Result<std::vector<model::ClubThreadRow>>& threads) {
                // A failure says nothing about the threads, so none is marked as gone.
                if (!threads) return;
                std::set<core::Id> without;
                // The drafts are looked at anew, as they may have changed while the answer was on
                // its way. With drafts for threads A and B and an answer that lists only A, B is
                // marked.
                for (const model::ClubDraft& draft : all.peek())
                  if (draft.club_id == club && !std::ranges::count(*threads, draft.thread_id, &model::ClubThread::id))
                    without.insert(draft.thread_id);
                // Answers of several clubs add up here, and an id once added stays.
                if (!without.empty()) gone.edit([&](auto& threads) { threads.merge(without); });
              });
    }
  }

  // A text is either a post waiting in the outbox or a plain draft, and each is removed in its own
  // way. The id of a waiting post is the prefix followed by the draft's key, which is how the two
  // are told apart.
  void discard(const model::ClubDraft& text) {
    const std::string pending = std::string(model::pending_prefix) + text.key;
    if (std::ranges::any_of(outbox.queued.peek(), [&](const auto& post) { return post->pending_id == pending; })) {
      outbox.discard(pending);
    } else {
      ClubComposerModel& composer = outbox.composer(text.club_id, text.thread_id);
      // The thread's composer is emptied along with the stored draft, or it could go on holding
      // the discarded text.
      composer.body = "", composer.replyingTo = std::nullopt, composer.quote = std::nullopt;
      outbox.clubs.write(outbox.clubs.client.discardClubDraft(text.thread_id), [](const auto&) {});
    }
    // Nothing above changes `all`, so it is read again in both cases.
    reading.run();
  }

  ClubOutbox& outbox;
  Prop<std::vector<model::ClubDraft>> all{};
  Prop<std::set<core::Id>> gone{};  // threads
  Refresh reading;
  Job job;
};

View draftRow(UnsentTexts& unsent, const model::ClubDraft& draft) {
  ClubsModel& clubs = unsent.outbox.clubs;
  const auto name = clubs.names.find(draft.club_id);  // unknown after a start
  // A quote comes first, then a blank line and the body. The same text is shown and copied.
  const std::string text = (draft.quote ? inQuotes(draft.quote->text) + "\n\n" : "") + draft.body;
  const View copy = ClubTextButton(Label("Copy", "doc.on.doc"),
                                   [&desktop = clubs.library.surroundings.desktop, text] { desktop.copy(text); });
  // The draft is captured by value, since a new reading replaces the vector it came from.
  const View remove = ClubTextButton(Label("Delete", "trash"), [&unsent, draft] { unsent.discard(draft); });
  return VStack({.gap = 8, .align = Leading},
                {name == clubs.names.end() ? View() : Text(name->second).font(Caption).color(QvlColor::inkSecondary),
                 Text(text).serif(Body).color(QvlColor::ink).selectable().fixed(false, true),
                 HStack({.gap = 24}, {copy, remove}).font(Caption)})
      .fillWidth(Leading)
      .padding(Vertical, 12)
      .with(qvlRule())
      .id(draft.key);
}

}  // namespace

void loadUnsentClubTexts(LibraryModel& library) { library.get<UnsentTexts>().reading.run(); }

View UnsentClubTexts(ClubListModel& list) {
  // Without a complete list of clubs, every draft would seem to come from a club that was left.
  if (!list.isLoaded() || list.loadError()) return {};
  UnsentTexts& unsent = list.clubs.library.get<UnsentTexts>();
  const std::vector<model::Club> mine = list.mine();
  Views rows;
  for (const model::ClubDraft& draft : *unsent.all) {
    const auto club = std::ranges::find(mine, draft.club_id, &model::Club::id);
    // Shown are drafts whose club is not in the list, whose club the reader is no member of, or
    // whose thread is gone. The order matters: the club is only dereferenced once it was found.
    if (club == mine.end() || !model::is_member(*club) || unsent.gone->contains(draft.thread_id))
      rows.push_back(draftRow(unsent, draft));
  }
  if (rows.empty()) return {};
  return VStack({.gap = 0, .align = Leading},
                {PageSectionTitle("Not Sent"),
                 Text("You wrote this for discussions that you can't open any more.").color(QvlColor::inkSecondary),
                 Group(std::move(rows))});
}

}  // namespace app
