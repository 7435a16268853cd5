#pragma once
#include "core/interface/clients.h"
#include "tests/fakes/account_clients.h"
#include "tests/fakes/book_page_client.h"
#include "tests/fakes/buy_client.h"
#include "tests/fakes/core_client.h"
#include "tests/fakes/cover_client.h"
#include "tests/fakes/custom_shelves_client.h"
#include "tests/fakes/highlights_client.h"
#include "tests/fakes/live_client.h"
#include "tests/fakes/reader_client.h"
#include "tests/fakes/reading_clients.h"
#include "tests/fakes/settings_client.h"
#include "tests/fakes/undo_client.h"

namespace fakes {

// All fakes over one library. A test that needs only one or two includes those.
//   support::TestLoop loop;
//   fakes::FakeClients fakes;
//   app::LibraryModel model(fakes.clients());
struct FakeClients {
  FakeLibrary library;
  FakeCoreClient core{library};
  FakeSettingsClient settings{library};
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
  FakeLiveClient live;
  FakeBuyClient buy{library};

  interface::Clients clients() {
    return {&core,         &settings,
            &covers,       &book_page,
            &reading,      &reading_sessions,
            &reading_year, &reader,
            &highlights,   &custom_shelves,
            &undo,         &account,
            &plan,         &live,
            nullptr,       &buy};
  }
};

}  // namespace fakes
