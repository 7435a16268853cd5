/*
 * Plugs simulated e-readers in and out and pictures what the app makes of them: import, removal,
 * sending, editing and ejecting, then an unknown reader, a failing one and one without storage.
 * The Kobo and the Kindle share the first part, while the last three come one at a time. The wait
 * for no e-reader after each unplugging keeps one case from running into the next. What differs in
 * those three is set on a copy of a ready-made kind before it is plugged in.
 */
#include "local/readers/hub.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  local::Readers& readers = tour.readers.readers;
  tour.create_account().add_books().resize(1400, 900);
  tour.select("All Devices").wait_for("No e-reader connected").picture("none");

  tour.readers.plug("kobo");
  tour.wait_for("Added 2 books from Kobo").wait_for("device-highlight-summary").picture("kobo");
  tour.press("Inspector").select("The Salt Ledger, Marit").wait_for("device-book-progress").picture("inspector");
  tour.resize(900, 700).picture("narrow").resize(1400, 900);
  // Opens the question and cancels it, so the book stays on the Kobo.
  tour.press("Remove…").wait_for("Remove this book").picture("removal").press("Cancel");

  // A send that stands still, while the Kobo's page is shown.
  const std::string kindle = tour.readers.plug("kindle-mtp");
  tour.select("Kindle").wait_for("Added 2 books from Kindle").wait_for("device-highlight-summary");
  tour.select("Books").select("Emma").wait_for("Not on Kindle").picture("library");
  // Holds the Kindle's work from before the send until the reset below, which gives time to
  // picture it half done. The release comes after the switch to the Kobo, so the message of
  // success has to show on another device's page.
  auto held = readers.hold(kindle);
  tour.key("Ctrl+Shift+D").wait_for("device-toast").select("Kindle").wait_for("device-activity").picture("sending");
  tour.select("Kobo");
  held.reset();
  tour.wait_for("Sent 1 book to Kindle");

  // The new title is saved in the library first and reaches the Kindle only with the update. Later
  // steps look for the book under that title.
  tour.select("Kindle").select("Emma").press("Edit Details…").type("Title", "Emma, a Novel").press("Save");
  tour.wait_for("Saved to your library.").picture("edit").press("Update on Kindle").wait_for("Updated on Kindle");
  tour.select("Emma, a Novel").press("Show in Library").wait_for("On Kindle").press("Inspector");
  tour.context_menu("Emma, a Novel", "Open Book").wait_for("On Kindle").picture("book");
  tour.press("Send").picture("send-menu").key("Escape");

  // Ejected before it is unplugged, so that the page can say so while the Kobo is still there.
  tour.select("Kobo").press("Eject").wait_for("It's safe to unplug Kobo").picture("ejected");
  tour.readers.unplug("kobo");
  tour.readers.unplug("kindle-mtp");
  tour.wait_for("No e-reader connected");

  // A disk of a maker of readers, under a number that the table lacks.
  local::ReaderKind unknown = local::generic_reader();
  unknown.usb = {.vendor_id = 0x0525, .product_id = 0x7777, .product = "Reader", .interfaces = {local::disk_interface}};
  // Returns the name under which this reader must be unplugged.
  const std::string asked = readers.plug(unknown, tour.folder / "unknown");
  tour.wait_for("Which device is this?").picture("choice");
  readers.unplug(asked);
  tour.wait_for("No e-reader connected");

  // One whose cable is loose.
  local::ReaderKind loose = local::kindle_mtp_reader();
  // Without these extensions the reader ends in the expected problem instead of a page of books.
  loose.mtp_extensions.reset();
  const std::string failing = readers.plug(loose, tour.folder / "loose");
  tour.expect_error("The device was disconnected.").wait_for("Try Again").picture("problem");
  readers.unplug(failing);
  tour.wait_for("No e-reader connected");

  // One that shows no storage yet.
  local::ReaderKind locked = local::kobo_reader();
  // With no volumes, and a fill that writes nothing, the reader is seen but stays at "Detecting…".
  locked.volumes.clear();
  locked.fill = [](const std::filesystem::path&) {};
  const std::string silent = readers.plug(locked, tour.folder / "locked");
  tour.wait_for("Detecting…").picture("detecting");
  readers.unplug(silent);
  tour.wait_for("No e-reader connected");
});
