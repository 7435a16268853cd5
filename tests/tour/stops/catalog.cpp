/*
 * Pictures the author and series pages at widths of 1400 and 700, then an author whose portrait is
 * still to come and one the catalog doesn't know.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.select("Arthur Conan Doyle, 2").wait_for("About Arthur Conan Doyle").picture("author-wide");
  tour.resize(700, 1000).picture("author-narrow").resize(1400, 1000);
  tour.press("Open the series").wait_for("In reading order").picture("series-wide");
  tour.resize(700, 1000).picture("series-narrow").resize(1400, 1000);
  tour.key("Alt+Left").wait_for("Bibliography").picture("bibliography");
  // Pictured before the wait for the About text, which comes later.
  tour.select("H. G. Wells, 1").wait_for("Portrait of H. G. Wells").picture("author-pending");
  tour.wait_for("About H. G. Wells");
  tour.select("Ida Marsh, 1").wait_for("The catalog doesn't know this author").picture("author-unknown");
});
