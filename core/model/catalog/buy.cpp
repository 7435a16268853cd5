/*
 * Turns the catalog's shop links into menu items with a caption and symbol, and reads a country
 * from a locale name. The two functions share no state.
 */
#include "core/model/catalog/buy.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/words.h"

namespace model {

BuyMenu buy_menu(const BuyLinks& links) {
  // The format's number is the index, so the entries must keep the order of the enum.
  constexpr std::pair<const char*, const char*> looks[] = {// by BuyFormat
                                                           {"Print", "book.closed"},
                                                           {"Ebook", "ipad"},
                                                           {"Audiobook", "headphones"},
                                                           {"", "cart"}};
  BuyMenu menu{.disclosure = core::joined(links.disclosures, " ")};
  for (const BuyLink& link : links.links) {
    const auto& [detail, symbol] = looks[static_cast<int>(link.format)];
    menu.items.push_back({link.label, detail, symbol, link.url});
  }
  return menu;
}

std::optional<std::string> country_of(std::string_view locale) {
  // Encoding and modifier go first: "sr_RS@latin" becomes "sr_RS".
  locale = locale.substr(0, locale.find_first_of(".@"));
  const std::size_t at = locale.find('_');
  const std::string region(at == locale.npos ? "" : locale.substr(at + 1));
  // "C" has no region and "es_419" has three characters, so both give nothing.
  return region.size() == 2 && std::ranges::all_of(region, core::is_letter) ? std::optional(region) : std::nullopt;
}

}  // namespace model
