#pragma once
#include <memory>

#include "core/features/context.h"
#include "core/interface/clients.h"

// One maker for each client interface. It stands at the end of the file with the class behind that interface, which
// includes the interface's header.
namespace features {

struct DeviceBackend;  // devices/backend.h

std::unique_ptr<interface::CoreClient> make_library(const Context& context);
std::unique_ptr<interface::SettingsClient> make_settings(const Context& context);
std::unique_ptr<interface::DraftsClient> make_drafts(const Context& context);
std::unique_ptr<interface::CoverClient> make_covers(const Context& context);
std::unique_ptr<interface::CalibreClient> make_calibre(const Context& context);
std::unique_ptr<interface::BookPageClient> make_book_page(const Context& context);
std::unique_ptr<interface::BuyClient> make_buy(const Context& context);
std::unique_ptr<interface::CatalogSearchClient> make_catalog_search(const Context& context);
std::unique_ptr<interface::ReadingClient> make_reading(const Context& context);
std::unique_ptr<interface::ReadingSessionsClient> make_reading_sessions(const Context& context);
std::unique_ptr<interface::ReadingYearClient> make_reading_year(const Context& context);
std::unique_ptr<interface::ReaderClient> make_reader(const Context& context);
std::unique_ptr<interface::HighlightsClient> make_highlights(const Context& context);
std::unique_ptr<interface::CustomShelvesClient> make_custom_shelves(const Context& context);
std::unique_ptr<interface::SocialClient> make_social(const Context& context);
std::unique_ptr<interface::RateReadClient> make_rate_read(const Context& context);
std::unique_ptr<interface::PublicShelvesClient> make_public_shelves(const Context& context);
std::unique_ptr<interface::TimelineClient> make_timeline(const Context& context);
std::unique_ptr<interface::RecommendationsClient> make_recommendations(const Context& context);
std::unique_ptr<interface::CommunityClient> make_community(const Context& context);
std::unique_ptr<interface::ClubClient> make_clubs(const Context& context);
std::unique_ptr<interface::LoreClient> make_lore(const Context& context);
std::unique_ptr<interface::UndoClient> make_undo(const Context& context);
std::unique_ptr<interface::AccountClient> make_account(const Context& context);
std::unique_ptr<interface::PlanClient> make_plan(const Context& context);
std::unique_ptr<interface::LiveClient> make_live(const Context& context);
std::unique_ptr<interface::WidgetSnapshotClient> make_widgets(const Context& context);
std::unique_ptr<interface::DeviceClient> make_devices(const Context& context, DeviceBackend backend);

}  // namespace features
