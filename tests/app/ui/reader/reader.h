/*
 * Gives the reader's tests a model that talks to fakes and a loop that is run by hand. `make()`
 * builds the model alone and `open()` also opens the book; the other helpers stand in for the page
 * view or look into what the fakes have stored.
 */
#pragma once
#include <gtest/gtest.h>

#include "app/ui/reader/model.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"

namespace app {

// "The Salt Road", an EPUB of three chapters, in the reader.
struct Reader : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  // Takes the loop, so it has to be declared after it.
  fakes::FakeSurroundings computer{loop};

  std::shared_ptr<ReaderModel> make(ReaderModel::Hooks hooks = {}, int book = 1) {
    return std::make_shared<ReaderModel>(fakes::id(book), "", fakes.reader, &fakes.reading, computer.surroundings(),
                                         std::move(hooks));
  }
  std::shared_ptr<ReaderModel> open(ReaderModel::Hooks hooks = {}, int book = 1) {
    auto reader = make(std::move(hooks), book);
    reader->open();
    // Lets the work that opening has queued run before the test looks at the model.
    loop.run_steps();
    return reader;
  }
  void turn(ReaderModel& reader, const model::PagePosition& to) {
    // The model only asks for the page; the view's answer is played by the report.
    reader.next();
    reader.reported(to);
  }
  // The words "salt" in the first chapter, in the editor.
  void highlight(ReaderModel& reader, const std::optional<std::string>& colour = {}, bool withNote = true) {
    // The range is half-open: "the " fills 0 to 4, "salt" 4 to 8.
    reader.highlight({.segment_text = "the salt road", .start = 4, .end = 8}, colour, withNote);
    loop.run_steps();
  }
  model::ReaderPosition place(std::uint32_t chapter) const {
    // Chapters count from 0 but are titled from 1, so 2 gives "Chapter 3".
    return {{.spine = chapter, .prog = 0.5}, 50, "Chapter " + std::to_string(chapter + 1)};
  }
  std::optional<std::uint32_t> saved() const {  // chapter
    // Only book 1 is looked up; empty means that no place was stored for it.
    const auto place = fakes.reader.places.find(fakes::id(1));
    return place == fakes.reader.places.end() ? std::nullopt : place->second.spine;
  }
};

}  // namespace app
