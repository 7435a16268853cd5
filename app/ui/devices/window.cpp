/*
 * Draws the page of the selected reader and its tools in the toolbar. Both take the reader from
 * the model's selected() at each drawing and show a substitute or nothing when there is none. The
 * page stacks a header, banners, the section for the reader's state, the running activity and
 * library controls over the book table, which is there only while the reader is ready. Actions go
 * back to the model by the reader's id, and its changed state then decides what is drawn. The
 * column choice is a binding shared by the table and the columns menu.
 */
#include "app/ui/design/empty.h"
#include "app/ui/design/looks.h"
#include "app/ui/devices/texts.h"
#include "app/ui/devices/views.h"
#include "core/base/words.h"

namespace app {
namespace {

using model::ConnectedDevice;
using model::DeviceState;

View DeviceHeader(const ConnectedDevice& device) {
  const View storages = ForEach(device.storages, [](const model::StorageInfo& storage) {
    // A storage that doesn't report its free space is left out, while one that reports 0 bytes
    // should still be listed, as it is the optional that is tested.
    return If(storage.free_bytes,
              [&](std::uint64_t free) { return Text(storage.label + ": " + core::human_bytes(free) + " free"); });
  });
  return HStack({.align = Baseline}, {Label(device.name, symbolOf(device)).font(Title2, Weight::semibold), Spacer(),
                                      HStack({.gap = 12}, {storages}).font(Caption).color(QvlColor::inkSecondary)})
      .combine()
      .heading();
}

// The reader-specific part is left to the caller, who passes the retry action. The message and the
// button each appear only if the problem has a message or is retryable.
View ProblemView(const model::DeviceProblem& problem, const Action& retry) {
  return VStack({.gap = 6, .align = Leading},
                {Label(std::string(model::headline(problem.kind)), "exclamationmark.octagon")
                     .font(Headline)
                     .color(QvlColor::red),
                 If(!problem.message.empty(),
                    [&] { return Text(problem.message).color(QvlColor::inkSecondary).fixed(false, true); }),
                 If(problem.retryable, [&] { return Button("Try Again", retry); })})
      .padding(10)
      .background(QvlColor::red.opacity(0.08), QvlShape::chip);
}

View stateSection(DevicesModel& devices, const ConnectedDevice& device) {
  // Holds the id by value, as the button may be pressed when the ConnectedDevice passed in here is
  // no longer there. The actions for choosing and retrying do the same.
  const Action ignore = [&devices, id = device.id] { devices.ignore(id); };
  switch (device.state) {
    case DeviceState::ready: return {};
    case DeviceState::needs_choice:
      // No choices means that there is no profile to offer, so the only action left is to hide the
      // reader.
      if (device.choices.empty())
        return Group({Banner("Quarrendel doesn't support this reader yet.", "questionmark.circle"),
                      Button("Don't Show This Device", ignore)});
      return Group({Text("Which device is this?").font(Headline),
                    Flow(8, {ForEach(device.choices,
                                     [&](const model::DeviceProfileChoice& choice) {
                                       return Button(choice.name, [&devices, id = device.id, profile = choice.id] {
                                         devices.choose(id, profile);
                                       });
                                     }),
                             Button("Ignore", ignore)})});
    case DeviceState::failed:
      // A failed state without a problem draws nothing here.
      return If(device.problem,
                [&] { return ProblemView(*device.problem, [&devices, id = device.id] { devices.retry(id); }); });
    case DeviceState::ejected: return Banner("It's safe to unplug " + device.name + ".", "checkmark.circle");
    case DeviceState::detecting:
    case DeviceState::opening:
    case DeviceState::ejecting:
      return HStack({Spinner().controlSize(ControlSize::small).silent(), Text(statusText(device))});
  }
  // Stands for a value outside the enumerators; the cases above return for each one that is named.
  return {};
}

struct ActivityBar {  // alone follows the progress
  DevicesModel& devices;
  std::string device;
  View body() const {
    const auto& activity = devices.running();
    // The model runs its activity for one reader, so the page of another reader shows no bar for
    // it.
    if (!activity || activity->deviceID != device) return {};
    const std::string text = activityText(*activity);
    // Without a known total there is no bar to fill, and a spinner stands before the same text.
    const auto part = partDone(*activity);
    const View shown = part ? VStack({.gap = 4, .align = Leading}, {Text(text), ProgressBar(*part).label(text)})
                            : HStack({Spinner().controlSize(ControlSize::small).silent(), Text(text)});
    return HStack({.gap = 12}, {shown.font(Callout).fillWidth(Leading), Button("Cancel", [this] { devices.cancel(); })})
        .tag("device-activity");
  }
};

// Many of them scroll, so that the table keeps its room.
View problemLines(const std::vector<std::string>& lines) {
  // Five lines are shown in full; from six on they go into a scrolling box of fixed height.
  constexpr std::size_t inSight = 5;
  if (lines.empty()) return {};
  const auto line = [](const std::string& text) {
    return Text(text).font(Caption).color(QvlColor::red).fixed(false, true);
  };
  if (lines.size() <= inSight) return ForEach(lines, line);
  // The rows are built by index when the list needs them, after this function has returned, so the
  // callback holds its own copy of the lines. The index is also the row's identity, because two
  // problems may have the same text.
  return Scroll(LazyList(4, {lines.size(), [](std::size_t i) { return std::to_string(i); },
                             [lines, line](std::size_t i) { return line(lines[i]).fillWidth(Leading); }}))
      .frame(Ideal, 90);  // the sixth line is cut, so that one sees that there are more
}

struct DeviceLibraryRow {
  DevicesModel& devices;
  ConnectedDevice device;
  View body() const {
    const View automatic = Toggle("Add this device's books to my library automatically",
                                  {[this] { return devices.autoAddBooks(device.id); },
                                   [this](bool on) { devices.setAutoAddBooks(on, device.id); }})
                               .tag("device-auto-add-books");
    // The count is both the condition and part of the label: at 0 there is no button. Any running
    // activity disables it except listing, which only reads the device.
    const View all = If(*devices.notInLibrary, [&] {
      return Button(Label("Add All to Library (" + std::to_string(devices.notInLibrary) + ")",
                          "plus.rectangle.on.rectangle"),
                    [this] { devices.addAllToLibrary(device.id); })
          .disabled(devices.running() && devices.running()->kind != DevicesModel::Activity::listing)
          .tooltip("Adds every book on " + device.name + " to your library. Store books are kept exactly as they are.")
          .tag("device-add-all-to-library");
    });
    // One line if the width allows it, otherwise the button goes below the toggle.
    return FirstThatFits(Axis::horizontal,
                         {HStack({automatic, Spacer(), all}), VStack({.align = Leading}, {automatic, all})})
        .font(Callout);
  }
};

// Puts the page together from the state of one reader. The results come from resultsOf() by its
// id, so what an earlier operation left to report stays with the reader it concerns.
View DeviceDetail(DevicesModel& devices, const ConnectedDevice& device, const Binding<std::string>& columns) {
  const bool isReady = device.state == DeviceState::ready;
  const DevicesModel::Results& results = devices.resultsOf(device.id);
  // Books that couldn't be added become lines of title and message, to share problemLines() with
  // the other problems. They are drawn only for a reader whose books can be read, below the
  // library controls they belong to.
  std::vector<std::string> notAdded;
  for (const model::DevicePullFailure& failure : results.notAdded)
    notAdded.push_back(failure.title + ": " + failure.message);
  // Lets the optional texts stand directly in the list of the stack: an empty one becomes an empty
  // view.
  const auto banner = [](const std::optional<std::string>& text, const char* symbol) {
    return text ? Banner(*text, symbol) : View();
  };
  const View top =
      VStack({.gap = 12, .align = Leading},
             {DeviceHeader(device), banner(modeBanner(device), "exclamationmark.triangle"),
              banner(device.notice, "info.circle"), banner(queueBanner(device), "clock"), stateSection(devices, device),
              ActivityBar{devices, device.id}, Group({problemLines(results.problems)}),
              If(device.can(&model::Capabilities::read_books),
                 [&] { return Group({DeviceLibraryRow{devices, device}, problemLines(notAdded)}); }),
              If(results.highlights, [](const model::HighlightCaptureReport& found) {
                return Banner("Highlights: " + model::summary(found), "highlighter").tag("device-highlight-summary");
              })});
  // While the reader isn't ready, a spacer takes the table's room and keeps the upper part at the
  // top.
  return VStack({.gap = 0, .align = Leading},
                {top.padding(20), isReady ? DeviceBookTable(devices, device.id, columns) : Spacer()})
      .fill(Top)
      .id(device.id);
}

struct Tools {
  DevicesModel& devices;
  Binding<std::string> columns;

  // Builds the same tools for both forms, so that toolbar and menu can't differ in what they offer
  // or when it is enabled. Only the look depends on inMenu: a symbol with its name, or the symbol
  // alone with the name as its label.
  Views all(const ConnectedDevice& device, bool inMenu) const {
    const auto tool = [&](const char* symbol, const char* name, const std::string& help, bool isEnabled, Action press) {
      return Button(inMenu ? Label(name, symbol) : Icon(symbol), std::move(press))
          .label(name)
          .tooltip(help)
          .disabled(!isEnabled);
    };
    // Copied for the actions, which may run after the reader passed in here has gone.
    const std::string id = device.id;
    return {ColumnsMenu(devices, inMenu ? Label("Columns", "tablecells") : Icon("tablecells"), columns),
            tool("highlighter", "Import Highlights",
                 "Read the reader's highlights and notes into your library. Nothing on the reader is changed.",
                 devices.canImportHighlights(device), [this, id] { devices.importHighlights(id); }),
            tool("arrow.clockwise", "Refresh", "Refresh", device.state == DeviceState::ready && !devices.running(),
                 [this, id] { devices.listBooks(id); }),
            tool("trash", "Remove…", "Remove…", !devices.selectedBookKeys->empty() && devices.canDelete(device),
                 [this] { devices.requestDelete(devices.selectedBookKeys.peek()); }),
            tool("eject", "Eject", device.busy ? "A transfer is running. Cancel it to eject." : "Eject " + device.name,
                 devices.canEject(device), [this, id] { devices.eject(id); })};
  }
  View body() const {
    const ConnectedDevice* const device = devices.selected();
    if (!device) return {};
    // Both forms are made at each drawing; the menu is taken when the row of icons doesn't fit the
    // toolbar's width.
    return FirstThatFits(Axis::horizontal,
                         {HStack({.gap = 8}, all(*device, false)),
                          Menu(Icon(symbolOf(*device)), all(*device, true)).label("Reader").tooltip(device->name)});
  }
};

}  // namespace

View DevicesView(DevicesModel& devices, Binding<std::string> columns) {
  // Null when no reader is selected, and then the page is replaced by EmptyDevices().
  const ConnectedDevice* const device = devices.selected();
  return device ? DeviceDetail(devices, *device, columns) : EmptyDevices();
}

View DeviceTools(DevicesModel& devices, Binding<std::string> columns) { return Tools{devices, std::move(columns)}; }

}  // namespace app
