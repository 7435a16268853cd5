/*
 * Builds the fakes over one FakeLibrary and hands them out as a single interface::Clients. Since
 * they share that library, a book changed through one fake is seen by the others that read it. The
 * struct owns the fakes, and clients() gives plain pointers to them.
 */
#pragma once
#include "core/interface/clients.h"
#include "tests/fakes/account_clients.h"
#include "tests/fakes/book_page_client.h"
#include "tests/fakes/buy_client.h"
#include "tests/fakes/calibre_client.h"
#include "tests/fakes/club_client.h"
#include "tests/fakes/community_client.h"
#include "tests/fakes/core_client.h"
#include "tests/fakes/cover_client.h"
#include "tests/fakes/custom_shelves_client.h"
#include "tests/fakes/device_client.h"
#include "tests/fakes/drafts_client.h"
#include "tests/fakes/highlights_client.h"
#include "tests/fakes/live_client.h"
#include "tests/fakes/lore_client.h"
#include "tests/fakes/reader_client.h"
#include "tests/fakes/reading_clients.h"
#include "tests/fakes/settings_client.h"
#include "tests/fakes/social_client.h"
#include "tests/fakes/timeline_client.h"
#include "tests/fakes/undo_client.h"

namespace fakes {

// All fakes over one library. A test that needs only one or two includes those.
//   support::TestLoop loop;
//   fakes::FakeClients fakes;
//   app::LibraryModel model(fakes.clients());
struct FakeClients {
  FakeClients();
  ~FakeClients();

  // Members are built in the order they are declared, so the library stands before the fakes that
  // take a reference to it. For the same reason core comes before account, and social before
  // community, clubs and timeline.
  FakeLibrary library;
  FakeCoreClient core{library};
  FakeSettingsClient settings{library};
  FakeDraftsClient drafts{library};
  FakeCoverClient covers{library};
  FakeBookPageClient book_page{library};
  FakeReadingClient reading{library};
  FakeReadingSessionsClient reading_sessions{library};
  FakeReadingYearClient reading_year{library};
  FakeReaderClient reader{library};
  FakeHighlightsClient highlights{library};
  FakeCustomShelvesClient custom_shelves{library};
  FakeUndoClient undo{library};
  FakeAccountClient account{library, core};
  FakePlanClient plan{library};
  // Takes no library, so it is not tied to the shared one.
  FakeLiveClient live;
  FakeBuyClient buy{library};
  FakeDeviceClient devices{library};
  FakeSocialClient social{library};
  FakeCommunityClient community{library, social};
  FakeClubClient clubs{library, social};
  FakeTimelineClient timeline{library, social};
  FakeLoreClient lore{library};
  FakeCalibreClient calibre{library};

  // The pointers go to members of this object, so it must outlive whatever uses the result and
  // stay where it is. Some fakes fill several slots: social also serves rate_read and
  // public_shelves, and timeline serves recommendations, so their state is shared between those
  // interfaces. The initializers have to follow the order of the fields in interface::Clients.
  interface::Clients clients() {
    return {.core = &core,
            .settings = &settings,
            .drafts = &drafts,
            .covers = &covers,
            .book_page = &book_page,
            .reading = &reading,
            .reading_sessions = &reading_sessions,
            .reading_year = &reading_year,
            .reader = &reader,
            .highlights = &highlights,
            .custom_shelves = &custom_shelves,
            .undo = &undo,
            .account = &account,
            .plan = &plan,
            .live = &live,
            .buy = &buy,
            .devices = &devices,
            .social = &social,
            .rate_read = &social,
            .public_shelves = &social,
            .community = &community,
            .timeline = &timeline,
            .recommendations = &timeline,
            .clubs = &clubs,
            .lore = &lore,
            .calibre = &calibre};
  }
};

}  // namespace fakes
