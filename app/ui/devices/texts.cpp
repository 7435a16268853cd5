/*
 * Turns the state of readers and of running operations into the words, symbols and fractions that
 * the device views show. The functions keep no state and change nothing, so views may call them at
 * each drawing. An empty optional means that there is nothing to show, and the caller then leaves
 * out the banner or the bar. The switches have no default and end in std::unreachable(), so a new
 * enumerator needs its own case before a value of it gets here.
 */
#include "app/ui/devices/texts.h"

#include <utility>

#include "app/ui/design/texts.h"

namespace app {

using model::ConnectedDevice;

std::string kindName(model::DeviceKind kind) {
  switch (kind) {
    using enum model::DeviceKind;
    case generic_msc: return "USB e-reader";
    case kindle_msc: return "Kindle (USB drive)";
    case kindle_mtp: return "Kindle (2024+, MTP)";
    case kobo: return "Kobo";
    case android_mtp: return "Android e-reader";
  }
  std::unreachable();
}

const char* symbolOf(const ConnectedDevice& device) {
  // An unset kind is handled first and looks like plain USB storage; the kinds left for the next
  // line are the Android one and those drawn as a book.
  if (!device.kind || device.kind == model::DeviceKind::generic_msc) return "externaldrive";
  return device.kind == model::DeviceKind::android_mtp ? "ipad.landscape" : "book.closed";
}

const char* symbolOf(model::DevicePresenceState state) {
  switch (state) {
    using enum model::DevicePresenceState;
    case on_device: return "checkmark.circle.fill";
    case update_available: return "arrow.triangle.2.circlepath.circle";
    case not_on_device: return "circle";
    case unknown: return "questionmark.circle";
  }
  std::unreachable();
}

std::string statusText(const ConnectedDevice& device) {
  switch (device.state) {
    using enum model::DeviceState;
    case needs_choice: return "Needs your choice";
    // A failed reader without a problem gets the headline of a default DeviceProblem, so there is
    // text either way.
    case failed: return std::string(model::headline(device.problem.value_or(model::DeviceProblem()).kind));
    case detecting: return "Detecting…";
    case opening: return "Opening…";
    // Busy wins over the kind: a ready Kobo reads "Busy" during an operation and "Kobo" after it.
    // "Ready" is left for a reader whose kind is unset.
    case ready: return device.busy ? "Busy" : device.kind ? kindName(*device.kind) : "Ready";
    case ejecting: return "Ejecting…";
    case ejected: return "Safe to unplug";
  }
  std::unreachable();
}

std::string busyText(const ConnectedDevice& device) {
  return device.name + " is busy. Wait for the current operation to finish.";
}

std::optional<std::string> modeBanner(const ConnectedDevice& device) {
  if (!device.capabilities) return {};
  switch (const model::DeviceMode& mode = device.capabilities->mode; mode.kind) {
    case model::DeviceMode::full: return {};
    case model::DeviceMode::files_only:
      return "Files only: Quarrendel can send and remove books but not update the reader's library.";
    case model::DeviceMode::read_only: return "Read-only: this device's storage can't be written.";
    case model::DeviceMode::degraded: return "Limited mode: " + mode.reason;
  }
  std::unreachable();
}

std::optional<std::string> queueBanner(const ConnectedDevice& device) {
  if (device.queued == 0) return {};
  return "Waiting for the device: " + counted(device.queued, "operation") + " queued.";
}

std::string activityText(const DevicesModel::Activity& activity) {
  // Comes before the kind, because converting is a phase within an operation: sending three books
  // reads as the note, or "Converting…" without one, and as "Sending 3 books…" in the other
  // phases.
  if (activity.progress && activity.progress->phase == model::Progress::Phase::converting)
    return activity.note.value_or("Converting…");
  switch (activity.kind) {
    using enum DevicesModel::Activity::Kind;
    case sending: return "Sending " + counted(activity.count, "book") + "…";
    case listing: return "Reading the device…";
    case deleting: return "Removing…";
    case importingHighlights: return "Importing highlights…";
    case updating: return "Updating on the device…";
    case addingToLibrary: return "Adding to your library…";
    case pulling: return "Adding this reader's books to your library…";
  }
  std::unreachable();
}

std::optional<double> partDone(const DevicesModel::Activity& activity) {
  // A missing total and a total of 0 both give no value, which keeps the division below from a
  // zero divisor. With 3 done of 12 the result is 0.25; both sides become double first, since
  // whole numbers would give 0.
  if (!activity.progress || activity.progress->total.value_or(0) == 0) return {};
  return double(activity.progress->done) / double(*activity.progress->total);
}

}  // namespace app
