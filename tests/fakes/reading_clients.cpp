/*
 * Answers questions about reading status, sessions and yearly goals from maps that tests can fill
 * beforehand. Statuses live in the library's reading map, so the board, the single-book queries
 * and the undo of an automatic change all see the same state. Sessions and private notes are kept
 * per work, with a separate map of notes per book that takes precedence when both exist for an id.
 * Looking something up with operator[] adds an empty entry, so many answers exist without any
 * setup.
 */
#include "tests/fakes/reading_clients.h"

namespace fakes {

core::Call<std::vector<model::BoardColumn>> FakeReadingClient::readingBoard(model::BoardSort) {
  return library_.later("readingBoard", [&] {
    auto columns = model::reading_columns();
    for (const model::BookSummary& book : library_.books) {
      model::BoardCard card{.id = book.id, .work_id = book.work_id, .title = book.metadata.title};
      for (const model::Author& author : book.metadata.authors) card.authors.push_back(author.name);
      // A book that was never given a status gets an empty reading entry here and so has no status
      // on its card.
      card.status = library_.reading[book.id].status;
      // A status that no column carries puts the card in the last column, so no book drops off the
      // board.
      const auto column = std::ranges::find(columns, card.status, &model::BoardColumn::status);
      (column == columns.end() ? columns.back() : *column).cards.push_back(std::move(card));
    }
    return columns;
  });
}

// An id that is not known simply counts as unread, and an empty entry is added for it. An unset
// status is never equal to read.
bool FakeReadingClient::isRead(const core::Id& book) { return library_.reading[book].status == model::Shelf::read; }

core::Result<model::BookReadingInfo> FakeReadingClient::bookReading(const core::Id& book) {
  return library_.now("bookReading", [&] { return library_.reading[library_.book(book).id]; });
}

core::Call<void> FakeReadingClient::setReadingStatus(core::Id book, std::optional<model::Shelf> status) {
  return library_.later("setReadingStatus", [&] {  // a work that is known has no copy
    // An id that already has a reading entry is used as it is. Only other ids are looked up among
    // the books, which is how a work without a copy can change status.
    library_.reading[library_.reading.contains(book) ? book : library_.book(book).id].status = status;
  });
}

core::Call<void> FakeReadingClient::markAsRead(core::Id book) {
  return library_.later("markAsRead", [&] {
    library_.reading[library_.book(book).id].status = model::Shelf::read;
    // Once the book is read the question whether to mark it has been answered, so its prompt goes
    // too.
    dismissMarkReadPrompt(book);
  });
}

core::Result<std::vector<model::ReadingTimelineItem>> FakeReadingClient::readingTimeline(const core::Id&) {
  return library_.now("readingTimeline", [&] { return timeline; });
}

void FakeReadingClient::dismissReadingAutoChange(const core::Id& change) {
  std::erase_if(auto_changes, [&](const auto& each) { return each.id == change; });
}

core::Call<void> FakeReadingClient::undoReadingAutoChange(core::Id id) {
  return library_.later("undoReadingAutoChange", [&] {
    // The old status is put back first and the change is dropped afterwards, so the same change
    // cannot be undone twice.
    const auto change = FakeLibrary::find(auto_changes, id, "That change is gone.");
    library_.reading[change.book_id].status = change.from_status;
    dismissReadingAutoChange(id);
  });
}

void FakeReadingClient::dismissMarkReadPrompt(const core::Id& book) {
  std::erase_if(prompts, [&](const auto& each) { return each.book_id == book; });
}

core::Call<void> FakeReadingClient::setAutoMarkReadOnFinish(bool on) {
  return library_.later("setAutoMarkReadOnFinish", [&] { marks_read_on_finish = on; });
}

core::Result<model::WorkReads> FakeReadingSessionsClient::workReads(const core::Id& work) {
  return library_.now("workReads", [&] {
    // A book's own entry replaces the personal part of the stored record, not just of the answer,
    // each time the reads are asked for.
    if (const auto book = books.find(work); book != books.end()) reads(work).personal = book->second;
    return reads(work);
  });
}

core::Call<model::WorkReads> FakeReadingSessionsClient::addReadingSession(core::Id work,
                                                                          std::optional<std::string> started_on,
                                                                          std::optional<std::string> finished_on,
                                                                          std::string, std::vector<std::string>) {
  return library_.later("addReadingSession", [&] {
    // The session gets a fresh id from the library, which removeReadingSession can then match.
    reads(work).reads.push_back({library_.new_id(), started_on, finished_on});
    return reads(work);
  });
}

core::Call<model::WorkReads> FakeReadingSessionsClient::removeReadingSession(core::Id work, core::Id session) {
  return library_.later("removeReadingSession", [&] {
    // A read without an id is compared as a default id, so it stays when another session is
    // removed.
    std::erase_if(reads(work).reads, [&](const auto& read) { return read.session_id.value_or(core::Id()) == session; });
    return reads(work);
  });
}

core::Call<model::WorkReads> FakeReadingSessionsClient::setWorkPrivateNote(core::Id work,
                                                                           std::optional<std::string> note) {
  return library_.later("setWorkPrivateNote", [&] {
    reads(work).personal.private_note = note;
    // The note has to reach the book's entry as well, because workReads copies that entry over the
    // work's and would bring the old note back.
    if (const auto book = books.find(work); book != books.end()) book->second.private_note = note;
    return reads(work);
  });
}

core::Result<model::BookPersonal> FakeReadingSessionsClient::bookPersonal(const core::Id& book) {
  return library_.now("bookPersonal", [&] { return books[library_.book(book).id]; });
}

core::Call<model::BookPersonal> FakeReadingSessionsClient::setBookPrivateNote(core::Id book,
                                                                              std::optional<std::string> note) {
  return library_.later("setBookPrivateNote", [&] {
    // Only the per-book map changes here. workReads picks the note up when it is next asked for
    // the same id.
    books[library_.book(book).id].private_note = note;
    return books[book];
  });
}

// A copy has those of its work, unless a test gives it others.
model::WorkReads& FakeReadingSessionsClient::reads(const core::Id& id) {
  // A copy's id is swapped for that of its work, unless works has an entry under the copy's own
  // id. If copy "b" belongs to work "w", asking for "b" gives the record stored under "w".
  core::Id work = id;
  for (const model::BookSummary& book : library_.books)
    if (book.id == id && book.work_id && !works.contains(id)) work = *book.work_id;
  model::WorkReads& found = works[work];
  // The shared record is stamped with the id that was asked for, so through a copy it carries the
  // copy's id until the next call. The reference points into the map, so callers can change the
  // stored record through it.
  found.work_id = id;
  return found;
}

core::Call<model::ReadingYear> FakeReadingYearClient::readingYear(int year) {
  return library_.later("readingYear", [&] {
    // The year is stamped on each request, since an entry just created, or one made by setting a
    // goal, does not carry it yet.
    years[year].year = year;
    return years[year];
  });
}

core::Call<void> FakeReadingYearClient::setReadingGoal(int year, std::optional<std::uint32_t> books) {
  return library_.later("setReadingGoal", [&] { years[year].goal = books; });
}

core::Call<void> FakeReadingYearClient::setManualProgress(core::Id book, std::uint8_t percent) {
  return library_.later("setManualProgress", [&] { percents[library_.book(book).id] = percent; });
}

}  // namespace fakes
