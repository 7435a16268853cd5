// Readers that leave without being ejected, and one that stays while its owner changes.
#include "core/base/files.h"
#include "local/readers/hub.h"
#include "tests/tour/tour.h"

// One device is plugged and unplugged several times, and the steps depend on what the earlier
// visits left in the library and on the device.
const tour::Stops stops([](tour::Tour& tour) {
  local::Hub& hub = tour.readers;
  tour.create_account().add_books().resize(1400, 900).select("All Devices");
  hub.plug("kobo");
  tour.wait_for("Added 2 books from Kobo").wait_for("device-highlight-summary").press("Inspector");

  tour.select("The Salt Ledger, Marit").press("Mark as Read").wait_for("Read in your library");
  hub.unplug("kobo");
  tour.wait_for("No e-reader connected");
  hub.plug("kobo");
  // On this second visit the highlights have been taken in already, hence none are new. Waiting
  // for that line lets the device be read before it is ejected.
  tour.wait_for("Highlights: 0 new").press("Eject").wait_for("It's safe to unplug");
  hub.unplug("kobo");
  tour.wait_for("No e-reader connected");
  const std::string kobo = hub.plug("kobo");
  tour.wait_for("Highlights: 0 new").wait_for("The Salt Ledger, Marit Oyelaran, Finished");

  // Written straight to the device's folder while it is plugged in, so the book is on the device
  // but not in the library. Refresh then finds it, and the count in "Add All to Library (1)" is
  // this one book.
  core::write_file(hub.folder / "kobo/main/رسالة الغفران.epub",
                   local::sample::epub("رسالة الغفران", "أبو العلاء المعري", {{"١", {"قد علم الجبر."}}}));
  tour.press("device-auto-add-books").press("Refresh").wait_for("Add All to Library (1)").select("رسالة الغفران");
  tour.picture("only").press("Remove…").wait_for("Remove this book").picture("only-copy");
  tour.press("Remove from Kobo").wait_until_gone("رسالة الغفران").wait_until_gone("Add All to Library");

  tour.select("Books").select("Emma").wait_for("Not on Kobo");
  // Held before the send starts, and the cable is pulled only when the conversion shows, so the
  // device leaves in the middle of the work.
  const auto held = hub.readers.hold(kobo);
  tour.key("Ctrl+Shift+D").wait_for("Converting for Kobo");
  hub.unplug("kobo");
  // Stands before the next wait, because each round of waiting checks for errors and would end the
  // tour at this one.
  tour.expect_error("disconnected")
      .wait_for("The device was disconnected.")
      .picture("cut-off")
      .wait_for("No e-reader connected");
  hub.plug("kobo");
  // The book that was cut off still counts as not sent, and the same keys send it now.
  tour.wait_for("Not on Kobo").key("Ctrl+Shift+D").wait_for("Sent 1 book to Kobo").wait_for("On Kobo");

  tour.menu("Account", "Sign Out").press("create-account").type("Your name", "Bo").type("Email", "bo@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip");
  tour.wait_for("Up to date").select("Kobo").wait_for("device-highlight-summary").picture("next-account");
});
