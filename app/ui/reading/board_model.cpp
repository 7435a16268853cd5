/*
 * Holds the state behind the reading board and carries out what is done on it. A move changes the
 * columns at once and is then sent off. Notices work alike: ids under way wait in `answered_`, and
 * readNotices() leaves them out when it reads prompts and automatic changes from the client again.
 * So an id must go in before that call, and comes out when the answer is there, whether it
 * succeeded or not.
 */
#include "app/ui/reading/board_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "core/interface/reading.h"

namespace app {

using namespace std::chrono_literals;
using model::BoardCard;
using model::BoardColumn;

ReadingBoardModel::ReadingBoardModel(LibraryModel& owner)
    : library(owner),
      client_(*library.clients.reading),
      settling_(library.surroundings.after),
      toast_time_(library.surroundings.after),
      board_([this] { return client_.readingBoard(sort.peek()); },
             [this](core::Result<std::vector<BoardColumn>> board) {
               // A failed load keeps the columns that are already there and only sets the message.
               if (!board) return void(errorMessage = readable(board.error()));
               // After the swap `*board` holds the old columns, whose cards go to `freeing_`.
               columns.edit([&](auto& now) { now.swap(*board); });
               for (BoardColumn& old : *board) freeing_.take(std::move(old.cards));
               errorMessage = std::nullopt;
               isLoaded = true, answers = answers.peek() + 1;
             }) {
  sort.react([this] { board_.changing()(); });
  readNotices();
}

// The task's key holds all that asks for a new load. `covered` is part of it, so that a board
// under another page loads nothing, and does so once it is uncovered.
View ReadingBoardModel::keepLoaded(const View& shown) {
  const bool covered = library.navigation.top();
  return shown.task(std::tuple(*library.get<LibraryChanges>().count, *reloads_, covered), [this, covered] {
    if (!covered) board_.run();
  });
}

void ReadingBoardModel::reload() {
  reloads_ = reloads_.peek() + 1;
  readNotices();
}

// --- Cards

std::optional<std::size_t> ReadingBoardModel::columnIndex(const core::Id& card) const {
  for (std::size_t i = 0; const BoardColumn& column : columns.peek()) {
    if (std::ranges::find(column.cards, card, &BoardCard::id) != column.cards.end()) return i;
    ++i;
  }
  return {};
}

// Unknown cards and moves to the same status end here, before anything is sent.
void ReadingBoardModel::move(const core::Id& id, Status status, bool byKeys) {
  const auto from = columnIndex(id);
  if (!from || columns.peek()[*from].status == status) return;
  columns.edit([&](std::vector<BoardColumn>& all) {
    const auto place = std::ranges::find(all[*from].cards, id, &BoardCard::id);
    BoardCard card = std::move(*place);
    all[*from].cards.erase(place);
    card.status = status;
    if (!status && !card.in_library) return;  // only its status kept it on the board
    std::vector<BoardCard>& to = std::ranges::find(all, status, &BoardColumn::status)->cards;
    to.insert(to.begin(), std::move(card));
  });
  landed = Landed{id, byKeys};
  settling_.start(900ms, [this] { landed = Landed(); });
  // changing() is called before the edit is sent, and what it returned is called when the answer
  // arrives.
  library.edits.setReadingStatus(id, status, [this, answered = board_.changing()] {
    answered();
    readNotices();
  });
}

void ReadingBoardModel::step(const core::Id& card, int by) {
  const auto from = columnIndex(card);
  // One step back from column 0 wraps round to the largest size_t, fails the comparison and moves
  // nothing, so one test covers both ends.
  if (from && *from + by < columns.peek().size()) move(card, columns.peek()[*from + by].status, true);
}

bool ReadingBoardModel::drop(const std::vector<core::Id>& cards, Status status) {
  // Asked before the moves, since a work without a status leaves the board and would no longer be
  // found. Each card goes to the front: dropping A, then B, leaves B on top.
  const bool any = std::ranges::any_of(cards, [this](const core::Id& card) { return columnIndex(card).has_value(); });
  for (const core::Id& card : cards) move(card, status);
  return any;
}

void ReadingBoardModel::openCard(const BoardCard& card) {
  if (card.in_library) return library.navigation.openBook(card.id);
  library.navigation.openWork(card.work_id.value_or(card.id), card.title);
}

// The pointer leads into `columns` and holds only until they change.
const BoardCard* ReadingBoardModel::workCard(const core::Id& id) const {
  for (const BoardColumn& column : columns.peek())
    if (column.status)
      for (const BoardCard& card : column.cards)
        if (!card.in_library && card.id == id) return &card;
  return nullptr;
}

// --- What reading has changed, and what it asks

void ReadingBoardModel::readNotices() {
  Prompts open = client_.markReadPrompts();
  // Without this, a prompt just answered would come back while its request is still under way.
  std::erase_if(open, [this](const auto& prompt) { return answered_.contains(prompt.book_id); });
  if (open.empty()) reviewingPrompts = false;
  prompts = std::move(open);

  auto changes = client_.readingAutoChanges();
  std::erase_if(changes, [this](const auto& change) {
    return answered_.contains(change.id) || library.readers().contains(change.book_id);  // whose own window tells it
  });
  // A reader that is plugged in for the first time brings hundreds, each of which would be told for ten seconds.
  constexpr std::size_t mostTold = 3;
  // Drops from the front: of five changes two are dismissed, and the last of the other three
  // becomes the toast.
  for (; changes.size() > mostTold; changes.erase(changes.begin()))
    client_.dismissReadingAutoChange(changes.front().id);
  const auto newest = changes.empty() ? std::nullopt : std::optional(changes.back());
  // Reading the same change again must not start its time anew.
  if (newest != toast.peek()) toast_time_.start(library.toasts.isAssistive() ? 15s : 10s, [this] { dismissToast(); });
  toast = newest;

  // While a change of the setting is under way, the client's value must not overwrite the user's
  // choice.
  if (!settings_) autoMarkReadOnFinish = client_.autoMarkReadOnFinish();
}

void ReadingBoardModel::ended(std::string_view wish, const core::Result<void>& done) {
  if (!done) library.toasts.failure(model::optimistic_failure(wish, done.error()));
  readNotices();
  library.reload(LibraryModel::bookList | LibraryModel::pending);
}

void ReadingBoardModel::undoToast() {
  if (!toast.peek()) return;
  const core::Id change = toast.peek()->id;
  // Hides the toast before the answer. A failed undo may show it again, if the client still lists
  // the change.
  answered_.insert(change);
  readNotices();
  job_.run(client_.undoReadingAutoChange(change), [this, change](const core::Result<void>& done) {
    answered_.erase(change);
    ended("undo that", done);
  });
}

void ReadingBoardModel::dismissToast() {
  if (!toast.peek()) return;
  client_.dismissReadingAutoChange(toast.peek()->id);
  readNotices();
}

// Sends one book at a time: of A, B and C first A, then the call with B and C, then C. The answer
// to A releases all three ids, but the next call takes B and C back in before it reads the
// notices. A failure is told and the rest go on; only the last book reloads the lists.
void ReadingBoardModel::markRead(Prompts all) {
  if (all.empty()) return;
  for (const model::MarkReadPrompt& prompt : all) answered_.insert(prompt.book_id);
  readNotices();
  job_.run(client_.markAsRead(all.front().book_id), [this, all](const core::Result<void>& done) {
    for (const model::MarkReadPrompt& prompt : all) answered_.erase(prompt.book_id);
    const std::string wish = "mark “" + all.front().title + "” as read";
    if (all.size() == 1) return ended(wish, done);
    if (!done) library.toasts.failure(model::optimistic_failure(wish, done.error()));
    markRead({all.begin() + 1, all.end()});
  });
}

void ReadingBoardModel::dismiss(const Prompts& all) {
  for (const model::MarkReadPrompt& prompt : all) client_.dismissMarkReadPrompt(prompt.book_id);
  readNotices();
}

void ReadingBoardModel::setAutoMarkReadOnFinish(bool on) {
  if (on == autoMarkReadOnFinish.peek()) return;
  autoMarkReadOnFinish = on;
  // A count and not a flag, since a second change may start before the first is answered. It falls
  // before ended(), whose readNotices() can then take the client's value, also after a failure.
  ++settings_;
  job_.run(client_.setAutoMarkReadOnFinish(on), [this](const core::Result<void>& done) {
    --settings_;
    ended("change the setting", done);
  });
}

// Gives nothing for fewer than two prompts. A device is named only if all prompts share it;
// otherwise the text says “your readers”.
std::optional<std::string> promptSummary(const ReadingBoardModel::Prompts& prompts) {
  if (prompts.size() < 2) return {};
  const std::string& first = prompts.front().device_name;
  const bool oneDevice = std::ranges::all_of(prompts, [&](const auto& each) { return each.device_name == first; });
  return std::to_string(prompts.size()) + " books reached the end on " + (oneDevice ? first : "your readers") +
         ". Mark them as read?";
}

}  // namespace app
