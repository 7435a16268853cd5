/*
 * Runs the widgets' gallery beside the main program and watches both through the titles of their
 * windows. First the gallery follows the real library: samples, books being read, a review done, a
 * sign-out. Then a second gallery is given a snapshot written by hand, with long texts and a
 * locked screen. Each window step turns the following steps to that window, so it must come before
 * them.
 */
#include "app/widgets/host.h"
#include "local/sample/highlights.h"
#include "tests/app/ui/widgets/snapshots.h"
#include "tests/tour/tour.h"
#include "view/qt/services.h"

// The second program, beside the first: its gallery has all seven widgets.
const tour::Stops stops([](tour::Tour& tour) {
  // Clock and decoder stand outside the block because both galleries use them.
  const core::SystemClock clock;
  const auto decoder = view::makeDecoder();
  {
    // The block ends this gallery before the second is made. Both windows bear the same title, and
    // a search by title takes the first it finds. Within the block the model goes before the host
    // it was made with.
    const auto host = widgets::makeHost(tour.folder / "data", clock, {});
    const widgets::WidgetsModel shown(*host, *decoder, tour.folder / "data");
    tour.window("Quarrendel Widgets").wait_for("Middlemarch, 42").picture("samples");
    tour.window("Quarrendel")
        .create_account()
        .add_sample_books()
        .select("Reading")
        .act("The Sign of the Four", "Move to Currently Reading");
    tour.act("Pride and Prejudice", "Move to Currently Reading").select("All Highlights");
    tour.press("Import File…").choose_file(local::sample::write_highlights(tour.folder)).wait_for("31 new");
    tour.window("Quarrendel Widgets").resize(1010, 1340).wait_for("The Sign of the Four");
    tour.wait_for("Daily Highlight, 5 left today").picture("library");

    tour.window("Quarrendel").select("Daily Review");
    // Waiting for "1 of 5" up to "5 of 5" gives each card its own stroke; without it a key could
    // reach a card that is already answered.
    for (int card = 1; card <= 5; ++card) tour.wait_for(std::to_string(card) + " of 5").key("3");
    tour.wait_for("That’s today");
    // The gallery has a sample in its place.
    tour.window("Quarrendel Widgets").press("Add Daily Highlight, Small");
    tour.window("Daily Highlight").wait_for("Daily Highlight, Done for today").picture("reviewed");

    tour.window("Quarrendel").menu("Account", "Sign Out");
    tour.window("Daily Highlight").wait_for("Open Quarrendel").window("Quarrendel");
    // Nothing of the reader may be left for the widgets after the sign-out. The call throws as
    // well if the folder does not exist.
    if (!is_empty(tour.folder / "data/Widgets")) throw std::runtime_error("the widgets' folder is not empty");
  }

  model::WidgetSnapshot snapshot = support::widget_snapshot();
  snapshot.reading[0].title = "The Life and Strange Surprizing Adventures of Robinson Crusoe, of York, Mariner";
  snapshot.reading[1].title = "ألف ليلة وليلة: حكايات شهرزاد للملك شهريار في الليالي الطويلة";
  snapshot.reading[1].authors = "Antoine Galland, Richard Francis Burton, Edward William Lane & Muhsin Mahdi";
  // A reference, so that the changes below go into the snapshot that is written out.
  model::WidgetHighlight& highlight = *snapshot.review[1].highlight;
  highlight.title = snapshot.reading[0].title;
  highlight.text =
      "I went to the woods because I wished to live deliberately, to front only the essential facts of life, and see "
      "if I could not learn what it had to teach, and not, when I came to die, discover that I had not lived. I did "
      "not wish to live what was not life, living is so dear; nor did I wish to practise resignation, unless it was…";
  snapshot.lock_screen = model::LockScreenPrivacy::hide_all;
  // The snapshot must be on disk before the host that is given this folder is made.
  support::write_widgets(tour.folder / "long", json::encode(snapshot));
  const auto host = widgets::makeHost(tour.folder / "long", clock, {});
  const widgets::WidgetsModel shown(*host, *decoder, tour.folder / "long");
  tour.window("Quarrendel Widgets").resize(1010, 1340).picture("long");
  // The lock matters because the snapshot asks for all to be hidden on a lock screen; the wait
  // below shows that the gallery has noticed.
  host->isLocked = true;
  tour.wait_for("Hidden while").picture("locked").window("Quarrendel");
});
