/*
 * Gives a place that overrides nothing its defaults: a refresh syncs the library, and a phone
 * shows its books, or nothing new if it has no scope.
 */
#include "app/ui/library/places.h"

#include "app/ui/library/model.h"
#include "app/ui/library/phone_navigator.h"

namespace app {

void Place::refresh(const std::string&) { library.sync.syncNow(); }

void Place::openOnPhone(PhoneNavigator& phone, const SidebarItem& item) {
  if (scope(item.name)) phone.push(route::Books{item});
}

std::string Place::rowId(const std::string& name) const { return SidebarItem{kind, name}.id(); }

}  // namespace app
