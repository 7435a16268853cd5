/*
 * Takes an import from calibre through being run, stopped, run with one failure, finished and
 * repeated with nothing new. The sample library and the settings folder are in place before the
 * first press, and the service is told beforehand how to treat the uploads or one book. The order
 * matters, since each run builds on what the earlier ones added.
 */
#include <cstdlib>

#include "local/sample/calibre.h"
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().wait_for("Import from calibre…").picture("empty");
  const std::filesystem::path library = local::sample::write_calibre(tour.folder);
  ::setenv("CALIBRE_CONFIG_DIRECTORY", (tour.folder / "calibre-settings").c_str(), 1);
  // This visit stays open until the client closes it, so the import is still uploading when it is
  // pictured and stopped.
  tour.service.answer_next("POST", "/v1/uploads", [](local::Visit& visit) { visit.wait_until_closed(); });
  tour.press("Import from calibre…").wait_for("Uploading").picture("running");
  tour.press("Stop Import").wait_for("Import stopped.").picture("stopped");
  // With Book 4 failed the run adds 39 books; once it is set to ready, the next run adds just that
  // 1.
  tour.service.leave_book("Book 4.epub", model::BookStatus::failed);
  tour.menu("File", "Import from calibre…").wait_for("Added 39 books").press("What couldn’t be added");
  tour.wait_for("Emma: the server couldn't read the file").picture("failures");
  tour.service.leave_book("Book 4.epub", model::BookStatus::ready);
  tour.menu("File", "Import from calibre…").wait_for("Added 1 book").picture("finished");
  // Nothing is new there, so it asks for another.
  tour.menu("File", "Import from calibre…").choose_file(library).wait_for("Everything was already here.");
  tour.press("Dismiss").wait_until_gone("calibre-import-bar");
  tour.menu("File", "Settings…").window("Settings").wait_for("Storage used").picture("storage");
});
