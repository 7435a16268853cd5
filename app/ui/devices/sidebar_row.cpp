/*
 * Draws a reader's row in the sidebar, which passes itself to sendsDrops so that books dropped on
 * it go to that reader through the model.
 */
#include "app/ui/devices/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/drags.h"
#include "view/theme.h"

namespace app {
namespace {

struct DropRow {
  DevicesModel& devices;
  model::ConnectedDevice device;
  // Written by the drop target through targeted.bind() and read by body(), which tints the row
  // while books hover over it.
  State<bool> targeted{false};
  View body() const {
    const Color mark = sidebarMark;
    const View icon = Icon(symbolOf(device)).color(mark).silent();
    const View row = HStack({.gap = 6}, {icon, Text(device.name)})
                         .padding(Leading, 12)
                         .padding(Vertical, 2)
                         .fillWidth(Leading)
                         .background(targeted ? QvlColor::accent.opacity(0.25) : Clear, rounded(4));
    return sendsDrops(row, devices, device.id, targeted.bind())
        .tooltip(devices.canSend(device) ? "Drop books here to send them to " + device.name : statusText(device))
        .tag("sidebar-device-" + device.id);
  }
};

}  // namespace

View DeviceDropRow(DevicesModel& devices, const model::ConnectedDevice& device) { return DropRow{devices, device}; }

View sendsDrops(const View& target, DevicesModel& devices, const std::string& id, Binding<bool> hovering) {
  // Keeps the id and not a pointer, because the reader may have left before the drop: find() then
  // gives null, nothing is sent, and false refuses the drop. canSend() is asked again here, as the
  // row's tooltip only tells how things stood when it was drawn.
  const auto drop = [&devices, id](const Drop& books) {
    const model::ConnectedDevice* const device = devices.find(id);
    const bool isTaken = device && devices.canSend(*device);
    if (isTaken) devices.send(droppedIds(books), id);
    return isTaken;
  };
  return target.onDrop({bookDrag}, drop, std::move(hovering));
}

}  // namespace app
