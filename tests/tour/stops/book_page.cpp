#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.act("Pride and Prejudice", "Open Book").wait_for("Yes, Match It").picture("match");
  tour.press("Yes, Match It").wait_for("buy-menu").press("Back");
  tour.act("A Study in Scarlet", "Open Book").wait_for("buy-menu").wait_for("Go to Details").picture("wide");
  tour.resize(800, 900).wait_until_gone("Go to Details").picture("narrow");
});
