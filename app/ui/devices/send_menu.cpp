/*
 * Offers to send books to a reader: as items for a menu, as a menu of its own, or as a toolbar
 * button with a chooser beside it. The readers come from sendTargets, and sendUnavailableReason
 * decides for each whether its button is enabled and which reason it shows. A click hands the
 * books and the reader's id to DevicesModel::send, which checks them again.
 */
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/devices/model.h"
#include "app/ui/devices/views.h"

namespace app {
namespace {

constexpr char symbol[] = "arrow.up.forward.app";

struct Offers {
  DevicesModel& devices;
  DevicesModel::Books books;
  View body() const {
    const std::vector<model::ConnectedDevice> targets = devices.sendTargets();
    // Without a reader there is still one disabled item, which gives the reason, and not an empty
    // menu.
    if (targets.empty())
      return Button(Label("Send to Device", symbol, std::string(model::no_device_text)), [] {}).disabled();
    return ForEach(targets, [this](const model::ConnectedDevice& device) {
      const auto reason = devices.sendUnavailableReason(books, device.id);
      return Button(Label("Send to " + device.name, symbol, reason.value_or("")),
                    [&devices = devices, books = books, id = device.id] { devices.send(books, id); })
          .disabled(bool(reason))
          .id(device.id);
    });
  }
};

struct SendSelected {
  DevicesModel* devices;
  bool inMenu;
  bool operator==(const SendSelected&) const = default;

  View body() const {
    const std::vector<model::ConnectedDevice> targets = devices->sendTargets();
    const auto shown = std::ranges::find(targets, *devices->selectedID, &model::ConnectedDevice::id);
    // The reader on show is preferred, if it can take books; with A and B as targets and C
    // selected, it is A. The pointer leads into `targets`, which must stay unchanged below.
    const model::ConnectedDevice* const target = targets.empty()          ? nullptr
                                                 : shown != targets.end() ? &*shown
                                                                          : &targets[0];
    DevicesModel::Books books;
    if (target)
      for (const std::string& id : *devices->library.browse.selectedBooks) books.push_back(core::Id::parse(id));

    const std::string id = target ? target->id : "", title = "Send to " + (target ? target->name : "Device");
    const auto reason = devices->sendUnavailableReason(books, id);
    const View send = Button(inMenu ? Label(title, symbol) : Icon(symbol),
                             [devices = devices, books, id] { devices->send(books, id); })
                          .label(title)
                          .shortcut("Ctrl+Shift+D")
                          .disabled(bool(reason))
                          .tooltip(reason ? *reason : "Send the selected books to " + target->name + " (Ctrl+Shift+D)")
                          .tag("toolbar-send");
    // The chooser needs at least two readers to choose from.
    if (targets.size() < 2) return send;
    const std::string other = "Send to Another Device";
    const View chooser = Menu(inMenu ? Text(other) : Icon("chevron.down", IconSize::small), Offers{*devices, books})
                             .label(other)
                             .tooltip("Choose which reader to send to")
                             .tag("toolbar-send-menu");
    return inMenu ? Group({send, chooser}) : HStack({.gap = 0}, {send, chooser});
  }
};

}  // namespace

View SendToDeviceItems(LibraryModel& library, std::vector<core::Id> books) {
  DevicesModel* const devices = devicesOf(library);
  return devices ? Offers{*devices, std::move(books)} : View();
}

View SendMenu(LibraryModel& library, const core::Id& book) {
  const DevicesModel* const devices = devicesOf(library);
  // Hidden only while no reader is plugged in. One that can't take books still brings the menu,
  // with the disabled item in it.
  if (!devices || devices->devices->empty()) return {};
  return Menu(Label("Send", symbol), SendToDeviceItems(library, {book})).with(qvlPill()).fixed();
}

View SendToDeviceToolbarButton(LibraryModel& library, bool inMenu) {
  DevicesModel* const devices = devicesOf(library);
  return devices ? SendSelected{devices, inMenu} : View();
}

}  // namespace app
