/*
 * Builds the features over one shared context and hands them out as plain pointers. All
 * constructors end in the one that takes credentials: it fills the context, then has each maker
 * build its feature, which keep() stores in features_ while its pointer goes into clients_. The
 * pointers are therefore valid only as long as this object. E-readers are added last, and only for
 * a back end that has USB.
 */
#include "core/features/features.h"

#include "core/features/devices/backend.h"
#include "core/features/makers.h"
#include "core/interface/account.h"
#include "core/interface/book_page.h"
#include "core/interface/calibre.h"
#include "core/interface/catalog.h"
#include "core/interface/clubs.h"
#include "core/interface/community.h"
#include "core/interface/devices.h"
#include "core/interface/drafts.h"
#include "core/interface/highlights.h"
#include "core/interface/library.h"
#include "core/interface/live.h"
#include "core/interface/lore.h"
#include "core/interface/reader.h"
#include "core/interface/reading.h"
#include "core/interface/shelves.h"
#include "core/interface/social.h"
#include "core/interface/timeline.h"
#include "core/interface/undo.h"
#include "core/interface/widgets.h"

namespace features {

Features::Features(service::Core& core)
    : Features(core, [&session = core.session](const service::Account& account, const core::Stop& stop) {
        // Asked of the session at each call and not stored here, so that a credential that has
        // been renewed is used from then on. The session is held by reference and belongs to the
        // core.
        return session.fresh_credential(account, stop);
      }) {}

Features::Features(service::Core& core, const DeviceBackend& readers) : Features(core) {
  // Runs after the delegated constructor, so context_ is complete and the other clients are set.
  // Without USB, clients_.devices is left as it was.
  if (readers.usb) clients_.devices = keep(make_devices(context_, readers));
}

Features::Features(service::Core& core, service::Credentials credentials) : context_(core, std::move(credentials)) {
  // The makers receive context_, which is declared first in the class: it is ready before them and
  // is destroyed after features_.
  clients_.core = keep(make_library(context_));
  clients_.settings = keep(make_settings(context_));
  clients_.drafts = keep(make_drafts(context_));
  clients_.covers = keep(make_covers(context_));
  clients_.calibre = keep(make_calibre(context_));
  clients_.book_page = keep(make_book_page(context_));
  clients_.buy = keep(make_buy(context_));
  clients_.catalog_search = keep(make_catalog_search(context_));
  clients_.reading = keep(make_reading(context_));
  clients_.reading_sessions = keep(make_reading_sessions(context_));
  clients_.reading_year = keep(make_reading_year(context_));
  clients_.reader = keep(make_reader(context_));
  clients_.highlights = keep(make_highlights(context_));
  clients_.custom_shelves = keep(make_custom_shelves(context_));
  clients_.social = keep(make_social(context_));
  clients_.rate_read = keep(make_rate_read(context_));
  clients_.public_shelves = keep(make_public_shelves(context_));
  clients_.timeline = keep(make_timeline(context_));
  clients_.recommendations = keep(make_recommendations(context_));
  clients_.community = keep(make_community(context_));
  clients_.clubs = keep(make_clubs(context_));
  clients_.lore = keep(make_lore(context_));
  clients_.undo = keep(make_undo(context_));
  clients_.account = keep(make_account(context_));
  clients_.plan = keep(make_plan(context_));
  clients_.live = keep(make_live(context_));
  clients_.widgets = keep(make_widgets(context_));
}

}  // namespace features
