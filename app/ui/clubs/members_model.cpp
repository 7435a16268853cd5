/*
 * Keeps the people of one club in four lists by their state and sends what a moderator decides
 * about them. A load reads the club first and then refreshes the lists; while the page is in
 * sight, a change of the club starts a load. Role changes, bans and transfers mark the handle as
 * working until the answer comes. Removals and decided requests are wishes instead, which rows()
 * applies on top of what was read. A refusal once the members have been loaded means that the club
 * is lost to the reader.
 */
#include "app/ui/clubs/members_model.h"

#include "core/interface/clubs.h"
#include "core/model/clubs/texts.h"

namespace app {

using model::ClubModAction;
using model::MemberState;

static constexpr int mostPages = 20;

// Whether the row stands in the list of its state.
static WishKey<bool> listedKey(const core::Id& club, const model::ClubMember& row) {
  // Two prefixes keep a wish about a member apart from one about the same person's request, so
  // answering a request does not hide the member it creates.
  return {(row.state == MemberState::active ? "club-member/" : "club-request/") + club.text() + '/' +
          row.member.handle};
}

// The callbacks hold the address of this List, so it must stay where it was built. asking is noted
// when a first page is requested and kept apart from asked, which belongs to the rows already
// held.
ClubMembersModel::List::List(ClubMembersModel& page, MemberState state)
    : paged(
          [this, &page, state](Job& job, const model::Cursor& cursor, Paged<Row>::Take take) {
            if (!cursor) asking = page.clubs.library.wishes.now();
            if (state != MemberState::active) return page.askAll(job, state, {}, 1, take);
            job.run(page.clubs.client.clubMembers(page.clubID, {}, cursor, page.clubs.social.myHandle()),
                    [this, &page, take](const core::Result<model::Page<Row>>& answer) {
                      // Read before take, which may change isLoaded. A failed first load is left
                      // to the page to show; a later one is reported here, as the old rows stay in
                      // view.
                      const bool isNews = !answer && paged.isLoaded.peek();
                      const bool isRefused = isNews && answer.error().is_refusal();
                      if (isNews && !isRefused) page.clubs.failed("load the members", answer.error());
                      take(answer);
                      // Comes last and with a copy of the id, since the model and its clubID may
                      // be gone during the call.
                      if (isRefused) page.clubs.lost(core::Id(page.clubID), answer.error());  // may end this
                    });
          },
          [](const Row& row) { return row.member.handle; }, [this] { asked = asking; }) {}

ClubMembersModel::ClubMembersModel(ClubsModel& clubs, core::Id club)
    : clubs(clubs),
      clubID(std::move(club)),
      lists_{{{*this, MemberState::active},
              {*this, MemberState::invited},
              {*this, MemberState::requested},
              {*this, MemberState::banned}}},
      club_([this] { return this->clubs.client.clubPage(clubID, this->clubs.today(), this->clubs.social.myHandle()); },
            [this](const core::Result<model::ClubPageData>& page) {
              if (!page && page.error().is_refusal() && members().isLoaded.peek())
                return this->clubs.lost(core::Id(clubID), page.error());  // may end this
              // Also runs when the club could not be read for another reason than a refusal, so
              // the lists get their own try.
              for (List& list : lists_) list.paged.refresh();
            }) {}

void ClubMembersModel::watch() {
  // Listens before loading, so that a change during the load is not missed.
  listening_ = clubs.onChange(clubID, [this] { load(); });
  load();
}

// The service shows these lists to moderators only, so a refused one is empty.
void ClubMembersModel::askAll(Job& job, MemberState state, model::Page<Row> sofar, int pages,
                              const Paged<Row>::Take& take) {
  // Reads page after page and hands them over as one without a cursor, so the list has no more to
  // load. pages counts from 1, so the answer to the 20th request ends the reading even if a cursor
  // is left. An error on the way drops the pages read so far.
  job.run(clubs.client.clubMembers(clubID, state, sofar.next_cursor, clubs.social.myHandle()),
          [=, this, &job](core::Result<model::Page<Row>> answer) {
            if (!answer) return take(answer.error().is_refusal() ? model::Page<Row>() : std::move(answer));
            answer->items.insert(answer->items.begin(), sofar.items.begin(), sofar.items.end());
            if (answer->next_cursor.value_or("").empty() || pages == mostPages)
              return take(model::Page<Row>{std::move(answer->items)});
            askAll(job, state, *std::move(answer), pages + 1, take);
          });
}

std::vector<ClubMembersModel::Row> ClubMembersModel::rows(MemberState state) const {
  // The constructor must list the states in the order of their enum values, or rows() would look
  // in the wrong list and filter out what it finds.
  const List& list = lists_[std::to_underlying(state)];
  std::vector<Row> all = list.paged.rows;
  std::erase_if(all, [&](const Row& row) {
    return row.state != state || !clubs.library.wishes.shown(listedKey(clubID, row), true, list.asked);
  });
  return all;
}

// The club comes first: the rows' rights go by the role that the reader had when it was last read.
void ClubMembersModel::load() { club_.run(); }

template <class Send>
void ClubMembersModel::change(bool may, const Row& row, Send send) {
  const std::string& handle = row.member.handle;
  // One request at a time for each person: a second action on the same handle is dropped until the
  // first is answered. The handle is freed after a failure too.
  if (!may || working.peek().contains(handle)) return;
  working.edit([&](auto& all) { all.insert(handle); });
  clubs.write(send(handle), [&clubs = clubs, club = clubID, self = weak_from_this(), handle](const auto& answer) {
    if (const auto page = self.lock()) page->working.edit([&](auto& all) { all.erase(handle); });
    answer ? clubs.changed(club) : clubs.social.handle(answer.error());
  });
}

void ClubMembersModel::promote(const Row& row) {
  change(row.can_promote, row,
         [this](auto& handle) { return clubs.client.setClubRole(clubID, handle, model::Role::moderator); });
}

void ClubMembersModel::demote(const Row& row) {
  change(row.can_demote, row,
         [this](auto& handle) { return clubs.client.setClubRole(clubID, handle, model::Role::member); });
}

void ClubMembersModel::ban(const Row& row) {
  change(row.can_ban, row,
         [this](auto& handle) { return clubs.client.moderateClub(clubID, ClubModAction::ban_member, handle, ""); });
}

void ClubMembersModel::unban(const Row& row) {
  change(row.can_unban, row,
         [this](auto& handle) { return clubs.client.moderateClub(clubID, ClubModAction::unban_member, handle, ""); });
}

void ClubMembersModel::transfer(const Row& row) {
  change(row.can_transfer, row, [this](auto& handle) { return clubs.client.transferClub(clubID, handle); });
}

// A removal is sent at once, and undone by a request of its own.
static void setMember(ClubsModel& clubs, const core::Id& club, const model::ClubMember& row, bool isMember) {
  const ClubModAction action = isMember ? ClubModAction::restore_member : ClubModAction::remove_member;
  const auto send = [=, &clubs] { return clubs.client.moderateClub(club, action, row.member.handle, ""); };
  // Captures no page, since Undo may be pressed after it has closed. Undo calls setMember again
  // under the same key with true, so the new wish replaces the removal, and that round ends
  // without another message.
  const auto ended = [=, &clubs](const core::Result<void>& answer) {
    if (!answer) return;
    clubs.changed(club);
    if (isMember) return;
    clubs.library.toasts.info(std::string(model::club_mod_action_label(action)), "club-remove-" + row.member.handle,
                              "Undo", [=, &clubs] { setMember(clubs, club, row, true); });
  };
  clubs.library.wishes.want(listedKey(club, row), isMember,
                            {(isMember ? "restore " : "remove ") + row.member.display_name, send, ended});
}

void ClubMembersModel::remove(const Row& row) {
  if (row.can_remove) setMember(clubs, clubID, row, false);
}

void ClubMembersModel::decide(const Row& row, bool approve) {
  if (!row.can_decide) return;
  // Approving and denying both want the row gone from the requests, hence false for either. An
  // approved person shows up among the members once that list is read again.
  clubs.library.wishes.want(listedKey(clubID, row), false,
                            {"answer the request",
                             [&clubs = clubs, club = clubID, row, approve] {
                               return clubs.client.decideClubRequest(club, row.member.handle, approve);
                             },
                             [&clubs = clubs, club = clubID](const core::Result<void>& answer) {
                               if (answer) clubs.changed(club);
                             }});
}

void ClubMembersModel::open(const Row& row) { clubs.library.navigation.openProfile(row.member.handle); }

}  // namespace app
