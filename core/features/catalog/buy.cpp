/*
 * Finds where a catalog work can be bought: it asks the service for the work's links, with the
 * reader's country, and shapes the answer into a menu.
 */
#include <cstdlib>

#include "core/api_client/catalog.h"
#include "core/features/asking.h"
#include "core/features/makers.h"
#include "core/interface/catalog.h"

namespace features {
namespace {

// Of the locale that prices are shown in.
std::optional<std::string> country() {
  // As in POSIX, LC_ALL goes before LC_MONETARY, and that before LANG. One that is set but empty
  // is passed over, and the first that has text decides alone.
  for (const char* name : {"LC_ALL", "LC_MONETARY", "LANG"})
    if (const char* locale = std::getenv(name); locale && *locale) return model::country_of(locale);
  return {};
}

class Buy final : public interface::BuyClient {
 public:
  explicit Buy(const Context& context) : context_(context) {}

  core::Call<model::BuyMenu> buyLinks(core::Id work) override {
    return asking(context_, [work, where = country()](const Asking& service) {
      if (!work) throw core::Failure(core::ErrorCategory::invalid_input, "Not a valid work id.");
      return model::buy_menu(service.ask(api_client::buy_links(work, where)));
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::BuyClient> make_buy(const Context& context) { return std::make_unique<Buy>(context); }

}  // namespace features
