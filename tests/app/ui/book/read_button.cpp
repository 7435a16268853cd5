/*
 * Checks the button that opens a book in the reader, or tells why it can't be read yet. The
 * fixture runs the app model on fake services and records each book the reader is asked to open.
 * Tests set the verdict for book 1, build the button, move the test clock on and look at what it
 * shows.
 */
#include "app/ui/book/read_button.h"

#include <gtest/gtest.h>

#include "app/ui/program/app_model.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

using namespace std::chrono_literals;

namespace app {

// The model is built from the loop, the fakes and the surroundings, and its callback writes to the
// list of opened books, so those members must be declared before it.
struct ReadButtons : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::vector<core::Id> opened;
  AppModel root{fakes.clients(), computer.surroundings(), {.openReader = [this](const core::Id& book) {
                  opened.push_back(book);
                }}};
  LibraryModel& library = *root.library.peek();
  model::ReaderSupport& support = fakes.reader.support[fakes::id(1)];

  // Time passes first, so that the page is drawn with whatever the wait has brought.
  void settle(Probe& page, std::chrono::milliseconds time = 0ms) {
    computer.wait(time);
    page.settle();
  }
};

TEST_F(ReadButtons, OpensTheBook) {
  Probe page(ReadButton{&library, fakes::id(1), true});
  page.press("Continue Reading").hover("Continue Reading").wait(1s);
  EXPECT_EQ(opened, std::vector{fakes::id(1)});
  EXPECT_EQ(page.tooltip(), "Download and read this book");
  // A book that can be read needs no asking again, even after a second has passed.
  EXPECT_EQ(fakes.library.asked("refreshReaderSupport"), 0);
  EXPECT_TRUE(Probe(ReadButton{&library, fakes::id(1), true, true}).has("Read Again")) << "it has been finished";
}

TEST_F(ReadButtons, WaitsForACopyThatIsBeingPrepared) {
  support.verdict = model::ReaderSupport::preparing;
  Probe page(ReadButton{&library, fakes::id(1)});
  settle(page, 9s);
  EXPECT_TRUE(page.text().contains("Preparing this book for reading…"));
  EXPECT_EQ(fakes.library.asked("refreshReaderSupport"), 3);
  fakes.library.errors["refreshReaderSupport"] = {};  // the service is away for a moment
  // One failed ask must not end the waiting, or the readable verdict set below would never be
  // noticed.
  settle(page, 4s);
  fakes.library.errors.clear();
  support.verdict = model::ReaderSupport::readable;
  settle(page, 4s);
  EXPECT_TRUE(page.has("Read"));
}

TEST_F(ReadButtons, SaysWhyABookCannotBeRead) {
  using Support = model::ReaderSupport;
  support.verdict = Support::protected_;
  Probe locked(ReadButton{&library, fakes::id(1)});
  EXPECT_TRUE(locked.text().contains("Copy-protected"));

  support.verdict = Support::unsupported;
  Probe unknown(ReadButton{&library, fakes::id(1)});
  EXPECT_TRUE(unknown.text().contains("Not in the reader yet"));
  EXPECT_FALSE(unknown.has("Try Again"));

  support.verdict = Support::failed;
  Probe failed(ReadButton{&library, fakes::id(1)});
  // The button was drawn while the verdict was still failed, so it goes on offering the retry, and
  // the press fetches the new verdict.
  support.verdict = Support::readable;
  failed.press("Try Again");
  settle(failed);
  EXPECT_TRUE(failed.has("Read"));
}

TEST_F(ReadButtons, FollowsTheBook) {
  support.verdict = model::ReaderSupport::protected_;
  // Reads the number inside its body, so a change hands the same button another book. The verdict
  // of book 1 must not stay behind for book 2.
  struct Host {
    LibraryModel& library;
    const Prop<int>& book;
    View body() const { return ReadButton{&library, fakes::id(book)}; }
  };
  Prop<int> number{1};
  Probe page(Host{library, number});
  EXPECT_TRUE(page.text().contains("Copy-protected"));
  number = 2;
  page.settle();
  EXPECT_TRUE(page.has("Read"));
}

}  // namespace app
