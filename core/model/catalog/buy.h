/*
 * Describes a menu of places to buy a book, built from the catalog's links, and the lookup of a
 * country.
 */
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/catalog/records.h"

namespace model {

struct BuyItem {
  std::string title, detail, symbol, url;
  bool operator==(const BuyItem&) const = default;
};
struct BuyMenu {
  std::vector<BuyItem> items;
  std::string disclosure;  // must stand with them
  bool operator==(const BuyMenu&) const = default;
};
BuyMenu buy_menu(const BuyLinks& links);

// Empty unless exactly two letters follow the underscore; their case is kept.
std::optional<std::string> country_of(std::string_view locale);  // "AT" of "de_AT.UTF-8"

}  // namespace model
