/*
 * Runs the form for how far the reader is in a book, and saves in up to two steps: first the
 * progress, then, if wished, a post to followers. `percent` is what the reader moves and
 * `original` what is stored, so comparing them tells what is left to write. `saving` is set before
 * the first step and cleared at the end or on failure. A failed form is handed back to its place,
 * and trying again skips a progress that was already stored.
 */
#include "app/ui/reading/progress_update.h"

#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/interface/reading.h"
#include "core/json/codec.h"
#include "core/model/social/forms.h"

namespace app {

// The subject must have a book, which is read here at once. Without a known progress both numbers
// start at 0, so an untouched form has no changes.
ProgressUpdateModel::ProgressUpdateModel(LibraryModel& library, PageSubject book, std::optional<int> now, Share shares)
    : subject(std::move(book)),
      percent(now.value_or(0)),
      original(now.value_or(0)),
      library_(library),
      share_(std::move(shares)),
      is_read_(library.clients.reading && library.clients.reading->isRead(*subject.book)) {
  using Notes = std::vector<std::string>;
  // A note is kept as a draft only while sharing is on and it has text; otherwise the list is
  // empty and nothing is left to keep.
  keeper_.keep(
      library, "progress/" + subject.book->text(), [this] { return share && !note->empty() ? Notes{note} : Notes(); },
      [this](const Notes& left) {
        // Sharing comes back with the note, because the note field is shown only while it is on.
        if (canShare()) note = left.front(), share = true;
      });
}

// Compares whole percents: 42.4 rounds to 42 and is no change from a stored 42. A note of nothing
// but blanks is no change either.
bool ProgressUpdateModel::hasChanges() const { return !saving && (whole() != *original || !core::trim(*note).empty()); }

bool ProgressUpdateModel::canSave() const {
  if (saving) return false;
  // With sharing on, the check of the note decides alone, so an unchanged progress can be shared
  // as well.
  if (share) return !model::check_progress_note(*note).error;
  return whole() != *original || (finishes() && !is_read_);  // reaching the end marks nothing as read
}

void ProgressUpdateModel::follow() {
  // During a save the numbers must stand still, since the answer is about to set `original`
  // itself.
  if (saving.peek() || !library_.clients.reading) return;
  const auto stored = library_.clients.reading->bookReading(*subject.book);
  if (!stored) return;
  is_read_ = stored->status == model::Shelf::read;
  if (!stored->progress) return;
  // Cuts off the fraction, so 45.9 becomes 45, and keeps the value within what the slider can
  // show.
  const int now = int(std::clamp(stored->progress->percent, 0.0, 100.0));
  // Has to come before `original` changes. With 30 stored and shown, a new 45 moves both; if the
  // reader had moved to 60, that stays and only `original` becomes 45.
  if (whole() == *original) percent = now;
  original = now;
}

void ProgressUpdateModel::saveAndShare(Action done) {
  if (!canSave()) return;
  // Fetches the newest stored state for the comparison below. It has to run before `saving` is
  // set, as it returns at once during a save.
  follow();
  saving = true;
  error = std::nullopt;
  // Nothing to write: the progress is as stored, and the book is either read already or not at its
  // end. A book stored at 100 but not marked as read still goes through the write.
  if (whole() == *original && (is_read_ || !finishes())) return shareSaved(done);
  library_.get<Posts>().run(weak_from_this(),
                            library_.clients.reading_year->setManualProgress(*subject.book, std::uint8_t(whole())),
                            [done, sent = whole()](ProgressUpdateModel* form, const core::Result<void>& saved) {
                              if (!saved) return form->failed(firstIssue(saved.error()));
                              // Takes the value that was sent, not what the form holds by now.
                              // Sharing reads `original`, and if sharing fails, the next try finds
                              // nothing to write and goes straight to the post.
                              form->original = sent;
                              form->is_read_ = form->is_read_ || sent >= 100;
                              form->library_.reload();
                              form->shareSaved(done);
                            });
}

void ProgressUpdateModel::shareSaved(const Action& done) {
  // Sharing may be switched on although the book has no work or no way to share was given; saving
  // then ends here.
  if (!share || !canShare()) {
    saving = false;
    return done();
  }
  const std::string text(core::trim(*note));
  library_.get<Posts>().run(
      weak_from_this(),
      share_(*subject.work, std::uint8_t(*original), text.empty() ? std::nullopt : std::optional(text)),
      [done](ProgressUpdateModel* form, const core::Result<void>& shared) {
        // The progress is stored by now, so the message says which half failed, and `done` does
        // not run.
        if (!shared) return form->failed("Saved, but not shared: " + readable(shared.error()));
        form->saving = false;
        done();
      });
}

void ProgressUpdateModel::failed(std::string why) {
  saving = false;
  error = std::move(why);
  // Comes last, so the form is handed back with its error set and ready for another try.
  library_.get<ProgressUpdates>().open.giveBack(shared_from_this());
}

ProgressUpdates::ProgressUpdates(LibraryModel& library)
    : open(library, [](const ProgressUpdateModel& update) {
        return "Your update on “" + update.subject.title + "” isn't finished yet.";
      }) {}

// --- The sheet

static View quickPicks(ProgressUpdateModel& update) {
  return Flow(8, {ForEach(std::vector{25, 50, 75, 100}, [&](int value) {
                // A pick only moves `percent`, even the one called "Done"; nothing is stored
                // before the save button. The pill is lit whenever the slider rounds to its value.
                return Button(value == 100 ? "Done" : std::to_string(value) + "%",
                              [&update, value] { update.percent = value; })
                    .with(qvlPill({.prominent = value == update.whole()}))
                    .label(value == 100 ? "Finished" : std::to_string(value) + " percent");
              })});
}

static View noteField(ProgressUpdateModel& update) {
  // Checked anew at each drawing. When the note fails the check, the counter turns red and its
  // spoken label gives the reason instead of the count.
  const model::ProgressNoteCheck check = model::check_progress_note(*update.note);
  const std::string count = std::to_string(check.count), most = std::to_string(check.max);
  return VStack(
      {.gap = 4, .align = Trailing},
      {FieldFrame(Field(update.note.bind(), {.hint = "Add a note (optional)", .from = 2, .to = 5, .plain = true})
                      .label("Note for your followers")
                      .padding(12),
                  QvlColor::surface, QvlShape::tile, QvlColor::rule),
       Text(count + " / " + most)
           .font(Caption)
           .equalDigits()
           .color(check.error ? QvlColor::red : QvlColor::inkSecondary)
           .label(check.error.value_or(count + " of " + most + " characters"))});
}

View ProgressUpdateSheet::body() const {
  ProgressUpdateModel& update = *model;
  const View finished =
      Label("Finished", "checkmark.circle.fill").font(Subheadline, Weight::medium).color(QvlColor::accent);
  const View form = VStack(
      {.gap = 24, .align = Leading},
      {Text(update.subject.title).serif(Heading).color(QvlColor::ink).lines(2),
       HStack({.align = Baseline}, {Text(update.label()).serif(Display).equalDigits().color(QvlColor::ink), Spacer(),
                                    If(update.finishes(), [&] { return finished; })}),
       qvlStatic ? View(ProgressLine{update.whole()})
                 : Slider({}, update.percent.bind(), 0, 100, 1).label("Progress").value(update.label()),
       quickPicks(update),
       If(update.canShare(), [&] { return Toggle("Share with my followers", update.share.bind()).font(Subheadline); }),
       If(update.canShare() && update.share, [&] { return noteField(update); })});
  const Action close = dismiss;
  // The guard reports no changes while saving, so during that time it is `keepOpen` that holds the
  // sheet.
  return ReadingSheet("Update Progress", {form.disabled(update.saving), If(*update.error, IssueLabel)},
                      {Spacer(), Button("Cancel", close, ButtonRole::cancel),
                       Button(
                           update.saveTitle(), [this, close] { model->saveAndShare(close); }, ButtonRole::standard)
                           .disabled(!update.canSave())})
      .guardInput(update.hasChanges())
      .keepOpen(update.saving);
}

}  // namespace app
