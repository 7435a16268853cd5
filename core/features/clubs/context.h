#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/features/asking.h"
#include "core/model/clubs/views.h"
#include "core/model/live_event.h"
#include "core/service/club_store.h"

// What the operations of clubs know of a club without asking again, and how far the reader has come in its book.
namespace features {

std::string club_path(const core::Id& club, const std::string& suffix = {});  // throws "club_id must be a UUID"

// The last one; the club's page is fetched when there is none.
service::ClubContext club_context(const Asking& service, const core::Id& club);
void forget_club(service::Account& account, const core::Id& club);
std::vector<model::ClubPick> club_picks(const Asking& service, const core::Id& club);
// Its members' rights, its book or its schedule may be others now, and with them what is still hidden.
void forget_changed_clubs(service::Account& account, const model::LiveEvent& event);

// The further of the reader's marks and the library's copies of the book. `by` leaves out how far the reader has gone
// on in them since that time.
std::optional<model::LocalClubProgress> club_local_progress(service::Account& account, const model::ClubPick& pick,
                                                            std::optional<std::uint64_t> by = {});
std::vector<model::ClubThreadRow> thread_rows(service::Account& account, const service::ClubContext& context,
                                              const std::vector<model::ClubThread>& threads);

model::ClubPageData club_page(const Asking& service, const core::Id& club, const std::string& today,
                              const model::Handle& me);
bool sync_club_progress(const Asking& service, const core::Id& club);
model::ClubProgressValue mark_section_read(const Asking& service, const core::Id& club, const core::Id& pick,
                                           std::uint32_t position);
model::MyClubMembership update_membership(const Asking& service, const core::Id& club,
                                          const model::UpdateMyClubMembership& wish);

}  // namespace features
