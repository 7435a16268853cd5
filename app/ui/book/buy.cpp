/*
 * Offers a menu of links to buy a work. `BuyButton` yields nothing without a work or a buy client;
 * otherwise the task in `BuyMenuButton` fills a shared `BuyModel`, and `Offers` draws the menu
 * once there are items. Choosing one opens its address through the desktop.
 */
#include "app/ui/book/views.h"
#include "app/ui/design/links.h"
#include "app/ui/design/looks.h"
#include "core/interface/catalog.h"

namespace app {
namespace {

struct BuyModel {
  void load(interface::BuyClient& client, const core::Id& work) {
    job.run(client.buyLinks(work), [this](const core::Result<model::BuyMenu>& found) {
      // A failure leaves the menu as it was, so links found earlier stay on offer.
      if (found) menu = *found;
    });
  }
  Prop<model::BuyMenu> menu{};
  Job job;
};

struct Offers {  // stands also while there are none, to carry the task
  Desktop& desktop;
  std::shared_ptr<BuyModel> known;

  View body() const {
    const model::BuyMenu& menu = known->menu;
    if (menu.items.empty()) return {};
    const View items = ForEach(menu.items, [&](const model::BuyItem& item) {
      return Button(Label(item.title + (item.detail.empty() ? "" : " · " + item.detail), item.symbol),
                    [&outside = desktop, link = webLink(item.url)] {
                      // An address that `webLink` turns down leaves `link` empty, and the press
                      // then does nothing.
                      if (link) outside.openAddress(*link);
                    });
    });
    const View button = Menu(Label("Buy", "cart"), {Section(menu.disclosure, {items})})
                            .with(qvlPill({.fills = qvlPhone}))
                            .hint("Paid links: Quarrendel may earn a commission.")
                            .tag("buy-menu");
    return qvlPhone ? button.limit({.max_w = phoneActionWidth}) : button.fixed();
  }
};

struct BuyMenuButton {
  LibraryModel& library;
  core::Id work;
  State<std::shared_ptr<BuyModel>> offers{std::make_shared<BuyModel>()};  // the first stays

  View body() const {
    const std::shared_ptr<BuyModel> known = offers;
    // The task shares ownership of the model, which therefore lives as long as the task may still
    // use it.
    return View(Offers{library.surroundings.desktop, known}).task(*library.sync.returns, [this, known] {
      known->load(*library.clients.buy, work);
    });
  }
};

}  // namespace

View BuyButton(LibraryModel& library, const std::optional<core::Id>& work) {
  if (!work || !library.clients.buy) return {};
  // The id carries the work because the state keeps its first model: another work needs a state of
  // its own, or it would start with the links of the one before.
  return View(BuyMenuButton{library, *work}).id("buy " + work->text());
}

}  // namespace app
