// One passage on its way: marked on an e-reader, painted in the book, reviewed, shared, liked and quoted in a club.
// Then reading on moves the board, the club's gate and the lore; and the next reader at this computer finds nothing of
// it.
#include "core/base/sqlite.h"
#include "local/readers/hub.h"
#include "local/routes.h"
#include "tests/tour/other_readers.h"

// Later steps find this highlight by its opening words, "It had rained", so a new text has to keep
// them or those steps must change too.
static constexpr const char* passage =
    "It had rained since Sunday, and by Tuesday my friend had read every newspaper in the house twice, the second time "
    "for the misprints.";

// As the Kobo itself does it, in the first sentence.
static void mark_on_kobo(const tour::Tour& tour) {
  // The reader's folder can be written while the Kobo is unplugged. The connection closes when
  // this function returns, before the tour plugs the Kobo in again and looks for the new
  // highlight.
  core::Database kobo(tour.readers.folder / "kobo/main/.kobo/KoboReader.sqlite", core::Database::Access::foreign);
  auto found = kobo.query("SELECT ContentID FROM content WHERE Title = 'The Sign of the Four' AND ContentType = 6");
  if (!found.next()) throw std::runtime_error("the Kobo does not know the book");
  const std::string book(found.text(0));
  const std::string chapter = book.substr(std::string("file://").size()) + "!OEBPS!chapter1.xhtml";
  const std::string span = "span#kobo\\.2\\.1", time = "2026-12-20T21:00:00.000";
  // No columns are named, so the fifteen values must keep the table's order and number. The
  // numbered parameters let one span serve as both ends of the mark, and one time fill two
  // columns.
  kobo.run("INSERT INTO Bookmark VALUES (?1, ?2, ?3, ?4, -99, 0, ?4, ?5, NULL, ?6, 0.5, 'false', ?6, 'highlight', 0)",
           core::Id::random().text(), book, chapter, span, passage, time);
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1400).expect_error("must be");
  add_reader(tour, "bo_b", "Bo Lindqvist");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.menu("Account", "Public").press("Save").wait_until_gone("Your Reader Profile");

  tour.readers.plug("kobo");
  tour.select("Kobo").wait_for("Added 2 books from Kobo").wait_for("device-highlight-summary").select("Books");
  tour.press("Inspector")
      .select("The Sign of the Four")
      .wait_for("Not on Kobo")
      .key("Ctrl+Shift+D")
      .wait_for("Sent 1 book to")
      .press("Inspector");
  tour.select("Kobo").press("Eject").wait_for("It's safe to unplug Kobo");
  tour.readers.unplug("kobo");
  // The book has to be sent to the Kobo before this, or its title may not be found and the call
  // throws.
  mark_on_kobo(tour);
  tour.readers.plug("kobo");
  tour.wait_for("Highlights: 1 new").select("All Highlights").select("It had rained").picture("marked");
  tour.press("Open Book").press("read-book").window("The Sign of the Four").wait_for("A Watch and a Wet");
  tour.picture("painted").press("Contents").press("The Third Pillar").wait_for("The Third Pillar · ").key("Ctrl+W");
  tour.window("Quarrendel").select("Daily Review").wait_for("1 of").key("2").select("All Highlights");
  tour.select("It had rained").press("share-quote").press("share-quote-post").wait_until_gone("Share Quote");

  // The share sheet has closed by now, so the list holds Ada's one quote. On an empty list at(0)
  // would throw and end the tour.
  const auto quotes = local::body_of<json::Value>(tour::send(tour, "bo_b", "GET", "/v1/social/users/ada_reads/quotes"));
  // The like goes to the service as Bo, past the app's own window, which is why the timeline is
  // refreshed before its count is checked.
  tour::send(tour, "bo_b", "PUT", "/v1/social/quotes/" + *quotes["items"].list()->at(0)["id"].text() + "/like");
  tour.select("Timeline").press("Refresh").wait_for("You shared a quote").wait_for("Like, 1 like").picture("liked");

  tour.select("Book Clubs").press("The Lamplighters").press("Join Club").wait_for("Hidden thread").press("General");
  tour.press("Quote a Highlight").press("It had rained").press("Send").wait_for("Like, 0 likes").picture("quoted");

  tour.select("Reading").wait_for("The Sign of the Four").picture("board");
  tour.act("The Sign of the Four", "Open Book").wait_for("Up to chapter").picture("lore");

  tour.readers.unplug("kobo");
  tour.select("Books")
      .menu("Account", "Sign Out")
      .press("create-account")
      .type("Your name", "Cy")
      .type("Email", "cy@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip").wait_for("Up to date").select("All Highlights").wait_for("No highlights yet");
  tour.select("Book Clubs").wait_for("Not in a club yet").select("Books").wait_for("Your library starts here");
  // The empty library has been seen by now, so the missing title means that nothing was left
  // behind, not that the page was still loading.
  tour.wait_until_gone("The Sign of the Four").picture("next-reader");
});
