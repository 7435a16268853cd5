/*
 * Keeps the reader's clubs, the clubs to discover, the preview of an invite link and the club
 * search. Rows stay as the service sent them; joining, leaving and edits are laid over them as
 * wishes when they are read. Each list therefore carries the moment at which it was asked for,
 * which is passed along whenever a wish is weighed against it. Joining by button or by link ends
 * in the same step, which settles the wishes, adds the row and tells the reader.
 */
#include "app/ui/clubs/list_model.h"

#include <algorithm>

#include "app/ui/social/ages.h"
#include "core/base/text.h"
#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/share.h"

namespace app {

using model::Club;
using Found = model::Page<model::DiscoveredClub>;

// The wish under this key holds a whole card, the newest one known, which stands in for the card
// in any list.
static WishKey<Club> cardKey(const core::Id& club) { return {"club-card/" + club.text()}; }

bool FoundClubs::has(const core::Id& club) const {
  return std::ranges::any_of(page.items, [&](const model::DiscoveredClub& found) { return found.club.id == club; });
}

// Takes in a further page of a list. Clubs already in this list or in the other one are skipped,
// so none shows up twice.
void FoundClubs::append(const std::string& cursor, Found more, const FoundClubs& others) {
  // The page must continue the list as it is now. If the list was replaced, or the same page came
  // before, the cursor differs and the answer is dropped.
  if (page.next_cursor.value_or("") != cursor) return;
  for (model::DiscoveredClub& found : more.items)
    if (!has(found.club.id) && !others.has(found.club.id)) page.items.push_back(std::move(found));
  // Moves on even if all the clubs were skipped, or the same page would be asked for again.
  page.next_cursor = std::move(more.next_cursor);
}

// --- The reader's clubs

ClubListModel::ClubListModel(LibraryModel& library)
    : clubs(library.get<ClubsModel>()),
      wishes_(library.wishes),
      listening_(library.onEvent([this](const model::LiveEvent& event) {
        const auto* const update = std::get_if<model::ClubUpdated>(&event);
        // A club update counts only if it concerns the reader's list. Of the other events, only a
        // reset loads it anew.
        if (update ? concerns(*update) : holds_alternative<model::LiveReset>(event)) load();
      })),
      mine_(
          [this](Job& job, const model::Cursor& cursor, Paged<Club>::Take take) { ask(job, cursor, std::move(take)); },
          [](const Club& club) { return club.id.text(); }, [this] { asked_ = asking_; }),
      discovery_(
          [this] {
            // Noted before the request goes out, so that a wish made while it is on its way counts
            // as newer than the answer.
            discovering_ = wishes_.now();
            return clubs.client.clubDiscovery();
          },
          [this](core::Result<model::ClubsDiscovery> found) { take(std::move(found)); }) {}

// One that is not known yet has invited or admitted the reader, or they have joined it on another computer.
bool ClubListModel::concerns(const model::ClubUpdated& update) const {
  using enum model::ClubChange;
  // For a club in the list, a new post or progress changes nothing shown here. For an unknown one,
  // only a change of members or of the club itself can mean that it belongs in the list.
  return std::ranges::count(mine_.rows.peek(), update.club_id, &Club::id)
             ? update.what != post && update.what != progress
             : update.what == members || update.what == club;
}

void ClubListModel::ask(Job& job, const model::Cursor& cursor, Paged<Club>::Take take) {
  // No cursor means a fresh load, so the page count starts over. The new moment waits in asking_
  // while the rows still shown keep the older asked_.
  if (!cursor) pages_ = 0, asking_ = wishes_.now();
  job.run(clubs.client.myClubs(cursor), [this, take](core::Result<model::Page<Club>> page) {
    if (!page && page.error().is_profile_required()) page = model::Page<Club>();  // without a profile one is in none
    // Dropping the cursor ends the list after mostPages pages, however many more there are.
    if (page && ++pages_ >= mostPages) page->next_cursor.reset();
    if (page)
      for (const Club& club : page->items) clubs.names[club.id] = club.name;
    const bool hasCome = page.has_value();
    take(std::move(page));
    // Each page that came asks for the next, so the whole list fills without scrolling. A failed
    // page ends the chain.
    if (hasCome) mine_.more();
  });
}

void ClubListModel::reload() {
  if (mine_.error.peek()) load();  // a sync has ended, so the service may be back
}

// Gives either the invitations or the other clubs. A club that the reader is leaving or declining
// is left out at once, before the service has answered.
std::vector<Club> ClubListModel::listed(bool invited) const {
  std::vector<Club> all;
  for (const Club& said : *mine_.rows) {
    if (!wishes_.shown(myClubKey(said.id), true, asked_)) continue;
    Club club = shown(said, asked_);
    if ((club.me && club.me->state == model::MemberState::invited) == invited) all.push_back(std::move(club));
  }
  return all;
}

// The reader's own row comes first, then friends' clubs, then popular ones. Each is shown against
// the moment of the list it came from.
std::optional<Club> ClubListModel::card(const core::Id& id) const {
  if (const auto own = std::ranges::find(*mine_.rows, id, &Club::id); own != mine_.rows->end())
    return shown(*own, asked_);
  for (const FoundClubs* list : {&*friends, &*popular})
    for (const model::DiscoveredClub& found : list->page.items)
      if (found.club.id == id) return shown(found.club, list->asked);
  return {};
}

Club ClubListModel::shown(const Club& said, Wishes::Moment asked) const {
  return wishes_.shown(cardKey(said.id), said, asked);
}

void ClubListModel::update(const Club& club) { wishes_.settle(cardKey(club.id), club); }

// Settles the card and the membership before the row is looked for. A row that is already there is
// not replaced, since shown() lays the new card over it.
void ClubListModel::add(const Club& club) {
  update(club);
  wishes_.settle(myClubKey(club.id), true);
  if (!std::ranges::count(mine_.rows.peek(), club.id, &Club::id))
    mine_.rows.edit([&](std::vector<Club>& all) { all.insert(all.begin(), club); });
  clubs.changed(club.id);
}

std::optional<std::string> ClubListModel::dueText(const Club& club) const {
  if (!club.current_pick) return {};
  return model::pick_due_text(*club.current_pick, clubs.library.get<Minute>().today());
}

// --- Discovery

void ClubListModel::take(core::Result<model::ClubsDiscovery> found) {
  if (!found) {
    // With the service away both loads fail, and one message is enough.
    if (!mine_.error.peek()) clubs.failed("load clubs to discover", found.error());  // else the page says so
    return;
  }
  friends = FoundClubs{std::move(found->friends), discovering_};
  popular = FoundClubs{std::move(found->popular), discovering_};
  discoveryLoaded = true;
}

void ClubListModel::moreDiscovered(bool ofPopular) {
  const model::Cursor cursor = (ofPopular ? popular : friends).peek().page.next_cursor;
  if (!cursor) return;
  // The cursor travels with the request, so append() can tell whether the list still ends where it
  // did.
  job_.run(clubs.client.moreDiscoveredClubs(ofPopular, *cursor), [this, ofPopular, cursor](core::Result<Found> more) {
    if (!more) return clubs.failed("load more clubs", more.error());
    (ofPopular ? popular : friends).edit([&](FoundClubs& list) {
      // The other list is passed along, so a club already among the friends' clubs is not repeated
      // under popular, and the other way round.
      list.append(*cursor, std::move(*more), (ofPopular ? friends : popular).peek());
    });
  });
}

// --- In and out

void ClubListModel::join(const core::Id& club) {
  // A second tap is ignored while the first is being answered. Without a profile nothing is sent,
  // and requireProfile() gets a call that tries again.
  if (answering.peek().contains(club) || !clubs.social.requireProfile([=, this] { join(club); })) return;
  answering.edit([&](auto& ids) { ids.insert(club); });
  // A wish, so that it takes the place of a "Decline" that can still be undone, or follows one on its way.
  const auto ended = [this, club](const core::Result<model::ClubJoinResult>& outcome) {
    // Taken out after a failure too, or the club could be neither joined, declined nor left
    // afterwards.
    answering.edit([&](auto& ids) { ids.erase(club); });
    if (outcome) joined(*outcome);
  };
  wishes_.want(
      myClubKey(club), true,
      WishRequest("join the club", [this, club] { return clubs.client.joinClub(club); }, ended).withoutRetry());
}

// The common end of joining from a list and by link.
void ClubListModel::joined(const model::ClubJoinResult& outcome) {
  add(outcome.club);
  clubs.social.inform(model::join_message(outcome));
}

// Builds the request for leaving and declining alike. The card for afterwards is prepared now: a
// member's leaving turns 12 members into 11, while declining leaves the count, as someone invited
// wasn't counted out of it. The check for 0 keeps the count from going below it.
WishRequest ClubListModel::leaving(const Club& club) {
  Club left = club;
  const bool wasIn = model::is_member(club);
  if (wasIn && left.member_count > 0) --left.member_count;
  left.me.reset();
  return {wasIn ? "leave " + club.name : "decline the invitation",
          [this, id = club.id] { return clubs.client.leaveClub(id); },
          [this, left, wasIn](const core::Result<void>& done) {
            if (!done) return;
            // Only now does the card change. Until then the wish alone hides the club, so a
            // failure has no card to put back.
            update(left), clubs.changed(left.id);
            if (!wasIn) return;
            if (discoveryLoaded.peek()) loadDiscovery();  // which leaves out the reader's clubs
            // The timeline may show its posts.
            if (clubs.social.onChange) clubs.social.onChange(SocialModel::Change::related, {});
          }};
}

void ClubListModel::decline(const Club& club) {
  // While a join is still being answered, the opposite wish must not cut across it. leave() keeps
  // the same rule.
  if (answering.peek().contains(club.id)) return;
  wishes_.want(myClubKey(club.id), false, leaving(club));
}

void ClubListModel::leave(const Club& club) {
  if (answering.peek().contains(club.id)) return;
  // Unlike decline(), this holds the wish with a text for the reader, and closes the club's page
  // without waiting for the service.
  wishes_.hold(myClubKey(club.id), false, model::is_member(club) ? "Left " + club.name : "Invitation declined",
               leaving(club));
  clubs.close(club.id);
}

void ClubListModel::remove(const Club& club) {
  wishes_.hold(myClubKey(club.id), false, "Club deleted",
               {"delete the club", [this, id = club.id] { return clubs.client.deleteClub(id); },
                [this](const core::Result<Club>& deleted) {
                  // The card in the service's answer replaces the old one wherever the club is
                  // still listed.
                  if (deleted) update(*deleted), clubs.changed(deleted->id);
                }});
  clubs.close(club.id);
}

bool ClubListModel::openInviteLink(const std::string& link) {
  // False tells the caller that the link is none of a club's, and leaves an open preview alone.
  if (!model::parse_club_link(link)) return false;
  joinPreview = std::make_shared<ClubJoinPreviewModel>(*this, link);
  return true;
}

ClubJoinPreviewModel::ClubJoinPreviewModel(ClubListModel& list, std::string link)
    : list_(list), link_(std::move(link)) {
  // weak_from_this() is still empty while the constructor runs, so load() must not come to rely on
  // it.
  load();
}

void ClubJoinPreviewModel::load() {
  // Cleared first, so that a retry doesn't show the old error while it loads.
  loadError = std::nullopt;
  job_.run(list_.clubs.client.previewClubLink(link_),
           [this](core::Result<Club> club) { club ? card.set(std::move(*club)) : loadError.set(club.error()); });
}

void ClubJoinPreviewModel::join() {
  // Held weakly, so that waiting for a profile doesn't keep a closed preview alive.
  const Action again = [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->join();
  };
  if (isJoining.peek() || !list_.clubs.social.requireProfile(again)) return;
  isJoining = true;
  list_.clubs.write(list_.clubs.client.joinClubByLink(link_),
                    [&list = list_, weak = weak_from_this()](const core::Result<model::ClubJoinResult>& answer) {
                      const auto self = weak.lock();
                      if (self) self->isJoining = false;
                      if (!answer) return list.clubs.social.handle(answer.error());
                      if (self) self->outcome = *answer, self->card = answer->club;
                      list.joined(*answer);
                      // Any other result only gets its message from joined(), and the club is not
                      // opened.
                      if (answer->result == model::JoinResult::joined)
                        list.clubs.library.navigation.openClub(answer->club.id);
                    });
}

// --- Search

ClubSearch::ClubSearch(LibraryModel& library)
    : list(library.get<ClubListModel>()), typing_(library.surroundings.after) {
  text.react([this] { search(); });
}

bool ClubSearch::hasText() const { return !core::trim(*text).empty(); }

// Runs on each change of the text. It cancels the request and the pause under way before starting
// anew, so only the last text typed is asked for.
void ClubSearch::search() {
  const auto link = model::parse_share_link(text.peek());  // pasted, as a browser opens it elsewhere
  // The link becomes a preview and the field is emptied, which brings another run that clears the
  // results.
  if (link && link->kind == model::ShareTarget::club_invite && list.openInviteLink(text.peek())) return text.set("");
  job_.cancel();
  typing_.cancel();
  error = std::nullopt;
  const std::string query(core::trim(text.peek()));
  // True from the first letter on, through the pause as well, so the wait counts as searching.
  isSearching = !query.empty();
  if (query.empty()) return results.set({});
  typing_.start(pause, [this, query] { ask(query); });
}

void ClubSearch::ask(const std::string& query) {
  job_.run(list.clubs.client.searchClubs(query, {}),
           [this, query, asked = list.clubs.library.wishes.now()](core::Result<Found> found) {
             // A cancelled request has been replaced by a newer text, to which isSearching and the
             // results now belong.
             if (!found && found.error().is_cancelled()) return;
             if (!found) error = found.error();
             // A failure leaves an empty list next to the error, not the results of an earlier
             // text.
             results = FoundClubs{std::move(found).value_or(Found()), asked};
             resultsQuery = query;
             isSearching = false;
           });
}

void ClubSearch::moreResults() {
  const model::Cursor cursor = results.peek().page.next_cursor;
  // During a search the rows still belong to the text before, and a further page would take the
  // place of the search in job_.
  if (!cursor || isSearching.peek()) return;
  // Asks with the text that the results came from, since the cursor continues that search and not
  // what is in the field.
  job_.run(list.clubs.client.searchClubs(resultsQuery.peek(), cursor), [this, cursor](core::Result<Found> more) {
    if (!more) return list.clubs.failed("load more clubs", more.error());
    results.edit([&](FoundClubs& all) { all.append(*cursor, std::move(*more), {}); });
  });
}

}  // namespace app
