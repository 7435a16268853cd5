/*
 * Puts the readers into the sidebar and fills the window for the one that is selected. The views
 * draw on the DevicesModel of the library, which is asked for anew at each call. Choosing a row
 * sets the model's selectedID, from which the title and the refresh take their reader. While no
 * reader can be used, a placeholder stands in for the content, and tools, inspector and toast stay
 * empty.
 */
#include "app/ui/devices/model.h"
#include "app/ui/devices/views.h"

namespace app {
namespace {

constexpr char keptColumns[] = "qvl.devices.columns";

struct DevicesPlace final : Place {
  explicit DevicesPlace(LibraryModel& library) : Place(library, devicesKind, "Devices") {}

  Prop<std::string> columns{library.surroundings.preferences.get(keptColumns),
                            [this] { library.surroundings.preferences.set(keptColumns, columns.peek()); }};

  // Null has two causes: there is no model at all, or it gives a reason in `unavailable`. Who must
  // tell them apart asks devicesOf, as `content` does.
  DevicesModel* usable() const {
    DevicesModel* const devices = devicesOf(library);
    return devices && !devices->unavailable ? devices : nullptr;
  }

  View rows() override {
    Views rows{Row(rowId(), Label("All Devices", "externaldrive.connected.to.line.below"))};
    if (DevicesModel* const devices = usable())
      for (const model::ConnectedDevice& device : *devices->devices)
        rows.push_back(Row(rowId(device.id), DeviceDropRow(*devices, device)));
    return Group(rows);
  }
  void selected(const std::string& id) override {
    // An id that the model does not find leaves the selection as it was.
    if (usable() && usable()->find(id)) usable()->selectedID = id;
  }

  std::string title(const std::string&) override {
    return usable() && usable()->selected() ? usable()->selected()->name : "Devices";
  }
  View content(const std::string&) override {
    if (usable()) return DevicesView(*usable(), columns.bind());
    // Without a usable model, one that exists has its `unavailable` set, so the double dereference
    // finds a text.
    return DevicesPlaceholder(devicesOf(library) ? **devicesOf(library)->unavailable : "");
  }
  View tools(const std::string&) override { return usable() ? DeviceTools(*usable(), columns.bind()) : View(); }
  void refresh(const std::string& name) override {
    const model::ConnectedDevice* const device = usable() ? usable()->selected() : nullptr;
    // Only a ready reader is listed again, as a chore that waits while an operation runs.
    if (!device || device->state != model::DeviceState::ready) return Place::refresh(name);
    usable()->listBooks(device->id);
  }
  bool hasInspector() const override { return true; }
  View inspector() override { return usable() ? DeviceBookInspector(*usable()) : View(); }
  View toast() override { return usable() && usable()->toast ? DeviceToastView(*usable()) : View(); }
};

}  // namespace

std::unique_ptr<Place> devicesPlace(LibraryModel& library) { return std::make_unique<DevicesPlace>(library); }

}  // namespace app
