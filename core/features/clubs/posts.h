#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/features/asking.h"
#include "core/model/clubs/views.h"

// What the reader writes in a thread is at any moment its draft, in the queue, or at the service. A post keeps its key
// for as long as the service may have it, so it never arrives twice.
namespace features {

std::uint32_t club_quote_cap(const Asking& service);  // never fails

std::optional<model::ClubDraft> club_draft(service::Account& account, const core::Id& thread);
void save_club_draft(service::Account& account, const core::Clock& clock, const core::Id& club, const core::Id& thread,
                     const model::ClubPostInput& input);
void discard_club_draft(service::Account& account, const core::Id& thread);

std::vector<model::ClubDraft> unsent_texts(service::Account& account);
model::ClubQueue queued_posts(service::Account& account);
bool discard_queued_post(service::Account& account, const std::string& pending_id);
bool retry_queued_post(service::Account& account, const core::Clock& clock, const std::string& pending_id);
bool draft_queued_post(service::Account& account, const core::Clock& clock, const std::string& pending_id);

model::ClubPostView post_to_thread(const Asking& service, const core::Id& club, const core::Id& thread,
                                   const model::ClubPostInput& input, const model::ProfileSummary& me);
model::ClubFlushReport flush_club_queue(const Asking& service);

}  // namespace features
