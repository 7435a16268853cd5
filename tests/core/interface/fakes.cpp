// Models and views are tested on the fakes, so what a reader does has to work on them as on the core.
#include <gtest/gtest.h>

#include "tests/fakes/clients.h"
#include "tests/support/loop.h"

namespace {

using core::ErrorCategory;
using fakes::id;

// Each test gets a new fixture and so a fresh set of fakes; edits and deletions don't carry over
// to the next test.
class Fakes : public testing::Test {
 protected:
  std::vector<std::string> titles() {
    std::vector<std::string> titles;
    const auto books = loop.result(clients.core->listBooks({})).value();
    for (const auto& book : books) titles.push_back(book.metadata.title);
    return titles;
  }

  support::TestLoop loop;
  fakes::FakeClients fakes;
  // Has to stand after fakes, since members are initialized in the order of their declaration.
  interface::Clients clients = fakes.clients();
};

TEST_F(Fakes, EditsShowInListsAndGroups) {
  // Starts from the book as it is, so that the update changes the title and the authors and passes
  // the other values back.
  auto input = model::metadata_input(clients.core->book(id(3)).value());
  input.title = "Clouds";
  input.authors = {"Ann Lee"};
  EXPECT_EQ(loop.result(clients.core->updateMetadata(id(3), input))->metadata.title, "Clouds");
  EXPECT_EQ(titles(), (std::vector<std::string>{"Clouds", "The Salt Road", "Winter Light"}));

  const model::BrowseScope ann{model::BrowseScope::author, "Ann Lee"};
  // Book 3 is by Ann Lee since the edit above, yet neither group is expected to hold it.
  const auto grouped =
      loop.result(clients.core->browseGrouped(ann, "River", {}, model::GroupKey::reading_status)).value();
  EXPECT_EQ(grouped.groups, (std::vector<model::BookGroup>{{"status:reading", "Currently Reading", {id(1)}},
                                                           {"status:read", "Read", {id(2)}}}));

  // A title of blanks counts as empty. The refusal comes as an issue tied to the field, not only
  // as a general message.
  input.title = " ";
  EXPECT_EQ(loop.result(clients.core->updateMetadata(id(3), input)).error().issues,
            (std::vector<core::FieldIssue>{{"title", "Title can't be empty."}}));
}

TEST_F(Fakes, ABookOpensAtTheSamePlaceWithItsMarks) {
  // Opens the book anew at each call, so what the second reader knows can't come from the first
  // object.
  const auto open = [&] {
    return loop.result(clients.reader->openReader(id(1), "Here", [](model::Progress) {})).value();
  };
  const std::string text = "The words of Chapter 2.";
  {
    const auto book = open();
    // Has to come before savePosition: the start is the right answer only while no place is saved.
    EXPECT_EQ(book->resume({}).value(), model::ResumePlan(model::ResumeAtStart()));
    loop.result(book->savePosition({.spine = 1, .progression = 0.5}, false));
    // The end is exclusive: characters 4 to 8 of the text are "words".
    const model::ReaderSelection selection{.segment = 1, .segment_text = text, .start = 4, .end = 9};
    EXPECT_EQ(loop.result(book->createHighlight(selection, "green", "mind these"))->text, "words");
  }
  const auto book = open();
  const auto plan = book->resume({}).value();
  ASSERT_TRUE(std::holds_alternative<model::ResumeHere>(plan));
  // The label counts chapters from one while spine counts from zero, so spine 1 at 0.5 reads as
  // Chapter 2 and 50%.
  EXPECT_EQ(std::get<model::ResumeHere>(plan).at.label, "Chapter 2 · 50%");
  EXPECT_EQ(loop.result(book->highlightMarks(1, text))->at(0).note, "mind these");
  EXPECT_EQ(loop.result(clients.highlights->highlightCounts())->all, 1u);
}

TEST_F(Fakes, WhatIsDeletedComesBackWithUndoAndWhenItsCommitFails) {
  const auto everything = titles();
  // The books vanish from the lists at once, before anything is committed; the id in the toast is
  // what undo and commitUndo need later.
  auto toast = loop.result(clients.undo->deleteBooksUndoable({id(1), id(2)}, false)).value();
  EXPECT_EQ(toast.message, "Deleted 2 books");
  EXPECT_EQ(titles().size(), 1u);
  EXPECT_TRUE(loop.result(clients.undo->undo(toast.id)).value());
  EXPECT_EQ(titles(), everything);

  fakes.undo.commit_failure = {"Couldn't delete the book. It's no longer there."};
  toast = loop.result(clients.undo->deleteBooksUndoable({id(1)}, false)).value();
  // The call itself succeeds and carries the failure in its value. The book is back by then, and
  // the toast is used up, so the undo below answers false.
  EXPECT_TRUE(loop.result(clients.undo->commitUndo(toast.id))->failure);
  EXPECT_EQ(titles(), everything);
  EXPECT_FALSE(loop.result(clients.undo->undo(toast.id)).value());
}

TEST_F(Fakes, AMethodFailsOrWaitsAsTold) {
  fakes.library.errors["sync"] = {ErrorCategory::unavailable, "No connection."};
  EXPECT_EQ(loop.result(clients.core->sync([](model::Progress) {})).error().message, "No connection.");
  // Without this the calls to sync further down would fail at once instead of waiting.
  fakes.library.errors.clear();

  fakes.library.hold("sync");
  std::optional<core::Result<interface::SyncReport>> first, second;
  // Kept in a variable because its stop source is needed after the call has started; the second
  // call gets its own caller, which isn't stopped.
  const auto cancelled = std::make_shared<core::Caller>(loop);
  clients.core->sync([](model::Progress) {}).start(cancelled, [&](auto report) { first = report; });
  clients.core->sync([](model::Progress) {}).start(std::make_shared<core::Caller>(loop), [&](auto report) {
    second = report;
  });
  EXPECT_EQ(titles().size(), 3u);  // others are answered meanwhile
  cancelled->stop.request_stop();
  loop.until([&] { return first.has_value(); });
  EXPECT_TRUE(first->error().is_cancelled());
  // Stopping one caller leaves the other one waiting on the same held method.
  EXPECT_FALSE(second);
  fakes.library.release("sync");
  loop.until([&] { return second.has_value(); });
  EXPECT_TRUE(*second);
  // One call failed, one was cancelled and one was released; all three count as asked.
  EXPECT_EQ(fakes.library.asked("sync"), 3);
}

}  // namespace
