#pragma once

namespace interface {

class AccountClient;          // account.h
class BookPageClient;         // book_page.h
class BuyClient;              // catalog.h
class CalibreClient;          // calibre.h
class CatalogSearchClient;    // catalog.h
class ClubClient;             // clubs.h
class CommunityClient;        // community.h
class CoreClient;             // library.h
class CoverClient;            // library.h
class CustomShelvesClient;    // shelves.h
class DeviceClient;           // devices.h
class DraftsClient;           // drafts.h
class HighlightsClient;       // highlights.h
class LiveClient;             // live.h
class LoreClient;             // lore.h
class PlanClient;             // account.h
class PublicShelvesClient;    // social.h
class RateReadClient;         // social.h
class ReaderClient;           // reader.h
class ReadingClient;          // reading.h
class ReadingSessionsClient;  // reading.h
class ReadingYearClient;      // reading.h
class RecommendationsClient;  // timeline.h
class SettingsClient;         // library.h
class SocialClient;           // social.h
class TimelineClient;         // timeline.h
class UndoClient;             // undo.h
class WidgetSnapshotClient;   // widgets.h

// What the application programs against. A null pointer leaves the feature out of the window.
struct Clients {
  CoreClient* core = nullptr;
  SettingsClient* settings = nullptr;
  DraftsClient* drafts = nullptr;
  CoverClient* covers = nullptr;
  BookPageClient* book_page = nullptr;
  ReadingClient* reading = nullptr;
  ReadingSessionsClient* reading_sessions = nullptr;
  ReadingYearClient* reading_year = nullptr;
  ReaderClient* reader = nullptr;
  HighlightsClient* highlights = nullptr;
  CustomShelvesClient* custom_shelves = nullptr;
  UndoClient* undo = nullptr;
  AccountClient* account = nullptr;
  PlanClient* plan = nullptr;
  LiveClient* live = nullptr;
  WidgetSnapshotClient* widgets = nullptr;
  BuyClient* buy = nullptr;
  CatalogSearchClient* catalog_search = nullptr;
  DeviceClient* devices = nullptr;
  SocialClient* social = nullptr;
  RateReadClient* rate_read = nullptr;
  PublicShelvesClient* public_shelves = nullptr;
  CommunityClient* community = nullptr;
  TimelineClient* timeline = nullptr;
  RecommendationsClient* recommendations = nullptr;
  ClubClient* clubs = nullptr;
  LoreClient* lore = nullptr;
  CalibreClient* calibre = nullptr;
};

}  // namespace interface
