/*
 * Keeps the day's review session: start loads the cards, choose and skip move the index through
 * them, and follow brings in changes made elsewhere. One load or answer runs at a time, marked by
 * is_busy_; a start asked for meanwhile waits in starts_again_ until rest runs it. Stars and notes
 * do not take that mark and change cards in place through replace.
 */
#include "app/ui/highlights/review_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"

namespace app {

using core::Result;
using model::Highlight;

ReviewModel::ReviewModel(LibraryModel& library)
    : highlights(library.get<HighlightsModel>()), dailySize(highlights.client.dailyReviewSize()) {
  highlights.version.react([this] { follow(); });
}

std::string ReviewModel::finishedTitle() const { return *total ? "That’s today’s review" : "Nothing to review today"; }

std::string ReviewModel::finishedDetail() const {
  if (*total == 0) return "New highlights and ones due again show up here.";
  const std::string skipped = skipped_ ? " and skipped " + std::to_string(skipped_) : "";
  // The total includes the skipped cards, so they are taken off: 10 in total with 2 skipped is
  // told as 8 reviewed and 2 skipped.
  return "You reviewed " + counted(*total - skipped_, "highlight") + " today" + skipped + ". More come back tomorrow.";
}

void ReviewModel::start() {
  // The exchange marks the model busy and yields the former state. If it was busy, the request is
  // only noted; if not, the note is cleared, so one reload answers any number of requests.
  starts_again_ = std::exchange(is_busy_, true);
  if (starts_again_) return;
  // Taken before the request, so that a day ending while it runs is noticed by the next follow.
  day_ = highlights.today();
  job_.run(highlights.client.reviewSession(), [this](Result<model::ReviewSession> session) {
    isLoaded = true;
    if (session) {
      items = std::move(session->items);
      // The index restarts at 0 because doneBefore now carries the earlier answers: with 3 done,
      // position is 3 again. After a failure the old cards and index stay.
      doneBefore = session->done, total = session->total, index = 0;
      skipped_ = 0;
    } else {
      highlights.failed(session.error());
    }
    rest();
  });
}

void ReviewModel::rest() {
  // Cleared first, or start would find the model busy and merely queue itself again.
  is_busy_ = false;
  if (starts_again_) start();
}

void ReviewModel::choose(model::ReviewChoice choice) {
  // The order matters: without a card the exchange is not reached, so the model is not left busy
  // with no answer to free it.
  if (!current() || std::exchange(is_busy_, true)) return;
  job_.run(highlights.client.chooseReview(current()->id, choice), [this, choice](const Result<Highlight>& chosen) {
    const bool isGone = !chosen && chosen.error().category == core::ErrorCategory::not_found;
    if (chosen) index = index.peek() + 1;
    if (chosen && choice == model::ReviewChoice::never_again)  // undone, it has been kept
      highlights.library.toasts.offerUndo(
          "This highlight won’t be shown again", "review-" + chosen->id.text(),
          [&highlights = highlights, id = chosen->id] { highlights.setInReview(id, true); }, {});
    // Set before rest, which then reloads. A card that no longer exists is replaced by a fresh
    // session instead of being reported as an error.
    if (isGone) starts_again_ = true;
    rest();
    if (chosen)
      highlights.changed();
    else if (!isGone)
      highlights.failed(chosen.error());
  });
}

void ReviewModel::skip() {
  if (!current() || is_busy_) return;
  ++skipped_;
  index = index.peek() + 1;
}

void ReviewModel::replace(const Highlight& changed) {
  items.edit([&](std::vector<Highlight>& all) {
    if (const auto found = std::ranges::find(all, changed.id, &Highlight::id); found != all.end()) *found = changed;
  });
}

// The cards keep their order, but show what has become of them in an open book or on another computer. When one was
// deleted or answered there, or a new day has begun, others are due.
void ReviewModel::follow() {
  if (!isLoaded.peek() || is_busy_ || stars_ > 0) return;  // the answers of stars reload
  if (day_ != highlights.today()) return start();
  // Cards before the index are already dealt with and are not looked up. From there on, a changed
  // review state reloads the session, while other changes are copied into the card.
  for (std::size_t i = index.peek(); i < items.peek().size(); ++i) {
    const Highlight& card = items.peek()[i];
    const auto stored = highlights.client.highlight(card.id);
    const bool isGone = !stored && stored.error().category == core::ErrorCategory::not_found;
    if (isGone || highlights.removed.peek().contains(card.id)) return start();
    if (!stored || *stored == card) continue;
    if (stored->review != card.review) return start();
    replace(*stored);
  }
}

// The star shows at once, so that a quick second click takes it away again.
void ReviewModel::toggleFavourite() {
  if (!current()) return;
  Highlight wished = *current();
  wished.favourite = !wished.favourite;
  replace(wished);
  ++stars_;
  job_.run(highlights.client.setHighlightFavourite(wished.id, wished.favourite),
           [this](const Result<Highlight>& changed) {
             // Counted down before follow, which does nothing while a star is pending. After a
             // failure follow reads the stored highlight and so puts the old star back.
             --stars_;
             changed ? highlights.changed() : highlights.failed(changed.error());
             follow();
           });
}

void ReviewModel::setDailySize(std::uint32_t size) {
  job_.run(highlights.client.setDailyReviewSize(size), [this](const Result<std::uint32_t>& stored) {
    if (!stored) return highlights.failed(stored.error());
    dailySize = *stored;
    start();
    highlights.reload();
  });
}

// --- The note

void ReviewModel::saveNote() {
  if (!editingNote.peek() || isSavingNote.peek()) return;
  isSavingNote = true;
  noteError = "";
  highlights.saveNote(editingNote.peek()->id, [this](const Result<Highlight>& saved) {
    isSavingNote = false;
    if (!saved) return noteError.set(firstIssue(saved.error()));
    replace(*saved);
    // The sheet may have been closed or opened for another highlight during the save; then only
    // the card is updated.
    if (!editingNote.peek() || editingNote.peek()->id != saved->id) return;
    editingNote = *saved;
    if (highlights.noteOf(*saved) == saved->note.value_or("")) closeNote();  // unless the typing went on
  });
}

void ReviewModel::closeNote() {
  if (editingNote.peek()) highlights.discardNote(editingNote.peek()->id);
  editingNote = std::nullopt;
  noteError = "";
}

}  // namespace app
