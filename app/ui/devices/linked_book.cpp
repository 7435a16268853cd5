// A library book and its copies on readers.
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/texts.h"
#include "app/ui/devices/views.h"

namespace app {
namespace {

using model::BookDevicePresence;
using Presence = model::DevicePresenceState;

// Of readers that are there now.
std::vector<BookDevicePresence> copiesOf(DevicesModel& devices, const core::Id& book) {
  // With no reader there, the answer would be empty after the filter below anyway, so presence
  // isn't asked for.
  if (devices.devices->empty()) return {};
  std::vector<BookDevicePresence> copies = devices.whereabouts.presence(book);
  // Presence may still name readers that have gone; find() knows the present ones, and the rest
  // are dropped.
  std::erase_if(copies, [&](const BookDevicePresence& copy) { return !devices.find(copy.device_id); });
  return copies;
}

View presenceLabel(const BookDevicePresence& copy) {
  return Label(model::presence_label(copy), symbolOf(copy.state)).fixed(false, true);
}

View presenceRow(DevicesModel& devices, const BookDevicePresence& copy) {
  // One reason serves two ends: it disables the offer and replaces its tooltip, so the user reads
  // why it can't be used.
  const auto reason = devices.sendUnavailableReason({copy.book_id}, copy.device_id);
  const auto offer = [&](const char* title, const std::string& help, Action action) {
    // The help texts end in a space because the reader's name is put right after them.
    return Button(title, std::move(action)).disabled(bool(reason)).tooltip(reason.value_or(help + copy.device_name));
  };
  // A book that isn't on the reader, or whose state is unknown, can just be sent. In the other
  // states it can be removed, and an available update adds a second button before that one.
  const View buttons =
      copy.state == Presence::not_on_device || copy.state == Presence::unknown
          ? offer("Send", "Send to ", [&devices, copy] { devices.send({copy.book_id}, copy.device_id); })
          : HStack({If(copy.state == Presence::update_available,
                       [&] {
                         const model::ConnectedDevice* const device = devices.find(copy.device_id);
                         // A reader that can't replace books is offered "Send" instead of
                         // "Update", though the action behind both is the same.
                         const bool canUpdate = device && device->can(&model::Capabilities::replace_books);
                         return offer(canUpdate ? "Update" : "Send", "Send your edited details to ",
                                      [&devices, copy] { devices.updateOnDevice(copy); });
                       }),
                    Button("Remove", [&devices, copy] { devices.requestDelete(copy); })});
  // The first layout keeps everything on one line; the second puts the buttons under the label for
  // when that doesn't fit.
  return FirstThatFits(Axis::horizontal, {HStack({presenceLabel(copy), Spacer(), buttons}),
                                          VStack({.align = Leading}, {presenceLabel(copy), buttons})})
      .tag("book-device-" + copy.device_id)
      .id(copy.device_id);
}

// Only this is drawn again when an answer comes.
struct Copies {
  // A pointer and not a reference, because a reference member would make the defaulted comparison
  // below deleted.
  DevicesModel* devices;
  core::Id book;
  // A plain function pointer can be compared, which a std::function could not. The lambdas passed
  // in must therefore capture nothing and take what they need as arguments.
  View (*draw)(DevicesModel&, const std::vector<BookDevicePresence>&);
  View body() const { return draw(*devices, copiesOf(*devices, book)); }
  bool operator==(const Copies&) const = default;
};

// Gives an empty view when the library has no client for devices, so the three views below needn't
// test for it.
View withCopies(LibraryModel& library, const core::Id& book, decltype(Copies::draw) draw) {
  DevicesModel* const devices = devicesOf(library);
  return devices ? Copies{devices, book, draw} : View();
}

}  // namespace

View BookDevicesSection(LibraryModel& library, const core::Id& book) {
  return withCopies(library, book, [](DevicesModel& devices, const std::vector<BookDevicePresence>& copies) {
    if (!copies.empty())
      return Section("Devices", {ForEach(copies, [&](const auto& copy) { return presenceRow(devices, copy); })});
    // The count turns into a yes or no. If some reader is ready but no copy is known yet, the line
    // stays blank, since saying that no reader is connected would be wrong.
    const bool isAsking =
        std::ranges::count(*devices.devices, model::DeviceState::ready, &model::ConnectedDevice::state);
    return Section("Devices",
                   {Text(isAsking ? "" : "No e-reader connected.").font(Caption).color(QvlColor::inkSecondary)});
  });
}

// Lists each copy with its state and offers no actions; without copies even the caption is left
// out.
View OnYourReaders(LibraryModel& library, const core::Id& book) {
  return withCopies(library, book, [](DevicesModel&, const std::vector<BookDevicePresence>& copies) {
    if (copies.empty()) return View();
    return VStack({.gap = 8, .align = Leading},
                  {DetailCaption("On your readers"), ForEach(copies, [](const BookDevicePresence& copy) {
                     return presenceLabel(copy).font(Callout).color(QvlColor::ink);
                   })});
  });
}

// Here a copy counts as being on a reader only if it has a device key. With a key on reader A and
// none on reader B, the badge names A alone.
View OnDeviceBadge(LibraryModel& library, const core::Id& book) {
  return withCopies(library, book, [](DevicesModel&, const std::vector<BookDevicePresence>& copies) {
    std::vector<std::string> names;
    for (const BookDevicePresence& copy : copies)
      if (copy.device_key) names.push_back(copy.device_name);
    if (names.empty()) return Text("");
    return Label(core::joined(names), "externaldrive.fill.badge.checkmark")
        .font(Caption)
        .color(QvlColor::inkSecondary)
        .combine()
        .label("On " + core::joined(names));
  });
}

}  // namespace app
