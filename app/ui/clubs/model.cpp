/*
 * Gives the screens of clubs one place to hear of changes and to deal with refusals. A change,
 * written here or told by the service, goes as a club id through `changes_`, where an empty id
 * reaches each listener. A refusal ends in a toast, a new read of the club list and the closing of
 * the pages concerned.
 */
#include "app/ui/clubs/model.h"

#include "app/ui/clubs/list_model.h"
#include "app/ui/clubs/outbox.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/texts.h"
#include "core/base/time.h"

namespace app {

ClubsModel::ClubsModel(LibraryModel& library)
    : library(library),
      social(library.get<SocialModel>()),
      client(*library.clients.clubs),
      posts_(library.get<Posts>()),
      listening_(library.onEvent([this](const model::LiveEvent& event) {
        if (const auto* const update = std::get_if<model::ClubUpdated>(&event)) changes_.send(update->club_id);
        if (holds_alternative<model::LiveReset>(event)) changes_.send({});
      })) {}

std::string ClubsModel::today() const { return core::day_text(core::local_day(library.surroundings.clock.unix_ms())); }

void ClubsModel::changed(const core::Id& club) {
  changes_.send(club);
  library.get<ClubListModel>().load();
}

core::Feed<core::Id>::Listening ClubsModel::onChange(const core::Id& club, Action hear) {
  return changes_.listen([club, hear = std::move(hear)](const core::Id& changed) {
    if (!changed || changed == club) hear();
  });
}

void ClubsModel::close(const core::Id& club) {
  library.navigation.closePages([&](const Page& page) {
    const auto* const own = dynamic_cast<const PageOfClub*>(&page);
    return own && own->club == club;
  });
  // The sidebar goes back to the list of clubs only if it stands on this very club.
  Prop<SidebarItem>& selection = library.navigation.selection;
  if (selection.peek() == SidebarItem{clubKind, club.text()}) selection = SidebarItem{clubsKind};
}

std::string ClubsModel::nameOf(const core::Id& club) const {
  // The list's card comes first, then a name met elsewhere. An unknown id still gives a word that
  // fits into a sentence.
  if (const auto card = library.get<ClubListModel>().card(club)) return card->name;
  const auto known = names.find(club);
  return known == names.end() ? "Club" : known->second;
}

void ClubsModel::lost(const core::Id& club, const core::CoreError& refusal, const core::Id& thread) {
  // The name is taken before the list is loaded again below, as that may drop the club's card.
  const std::string name = thread ? "That discussion" : "“" + nameOf(club) + "”";
  const bool isGone = refusal.category == core::ErrorCategory::not_found;
  std::string text = isGone ? name + " isn't available any more." : "You're no longer a member of " + name + ".";
  if (library.get<ClubOutbox>().holdsText(thread ? thread : club))
    text += " What you wrote for it is kept under Book Clubs.";
  library.toasts.info(text, "club-lost/" + (thread ? thread : club).text());
  library.get<ClubListModel>().load();
  // A club that is gone takes all its pages along. A lost membership or a lost thread closes only
  // those whose isForMembers() is true.
  if (isGone && !thread) return close(club);
  library.navigation.closePages([&](const Page& page) {  // the club's own may still be seen
    const auto* const shown = dynamic_cast<const PageOfClub*>(&page);
    return shown && shown->club == club && shown->isForMembers();
  });
}

void ClubsModel::failed(std::string_view what, const core::CoreError& error) {
  // Neither a cancelled call nor a missing profile gets a toast here.
  if (error.is_cancelled() || error.is_profile_required()) return;
  if (error.category == core::ErrorCategory::unauthenticated) return social.handle(error);
  library.toasts.failure({"Couldn't " + std::string(what) + ". " + readable(error)});
}

}  // namespace app
