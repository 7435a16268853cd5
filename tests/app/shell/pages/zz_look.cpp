/*
 * Prints how long a chapter of half a million characters takes to open in the engine alone, to
 * show with pages, to turn twenty times and to restyle; it checks none of the figures.
 */
#include <QElapsedTimer>
#include "tests/app/shell/pages/page.h"
using namespace pages;
struct Look : WebPage {};
TEST_F(Look, Times) {
  std::string text;
  for (int i = 0; text.size() < 500000; ++i) text += "<h2>Part " + std::to_string(i) + "</h2><p>" + std::to_string(i) + " times it was a calm evening by the sea, and <a href='https://example.com/'>nobody</a> had expected the ship to come in before the storm that the keeper of the light had seen in the birds. He lit the lamp, and wrote it down.</p>";
  book->files["c"] = {"<html xmlns='http://www.w3.org/1999/xhtml'><head><title/></head><body>" + text + "</body></html>", "application/xhtml+xml"};
  open("c");
  // The open before this is not timed. Asking for the body's box makes the engine finish its
  // layout within the measured time.
  QElapsedTimer t; t.start(); open("c"); ask("document.body.getBoundingClientRect()"); std::cout << "engine alone " << t.restart();
  auto p = show("c"); std::cout << " with pages " << t.restart() << " count " << json::encode(p["count"]);
  ask("qvl.text().length"); t.restart();
  for (int i = 0; i < 20; ++i) after("qvl.next()");
  std::cout << " 20 turns " << t.restart(); after("qvl.restyle({scale: 1.4})"); std::cout << " restyle " << t.restart() << "\n";
}
