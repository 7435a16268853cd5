#include "app/ui/reader/model.h"

#include <algorithm>

#include "app/ui/design/links.h"
#include "core/base/text.h"

namespace app {

const std::string& ReaderNotice::message() const {
  return std::visit([](const auto& notice) -> const std::string& { return notice.message; }, what);
}

ReaderModel::ReaderModel(core::Id book, std::string title, interface::ReaderClient& client,
                         interface::ReadingClient* reading, const Surroundings& surroundings, Hooks hooks)
    : id(std::move(book)),
      title(std::move(title)),
      settings(ReaderSettings::load(surroundings.preferences)),
      client_(client),
      reading_(reading),
      surroundings_(surroundings),
      hooks_(std::move(hooks)),
      saving_(surroundings.after) {
  settings.react([this] { settings.peek().save(surroundings_.preferences); });
}

ReaderModel::~ReaderModel() = default;

// --- Opening

void ReaderModel::open() {
  if (book.peek() || isClosed.peek() || std::exchange(is_opening_, true)) return;
  phase = Phase::opening;
  progress = std::nullopt;
  const auto report = opening_.report<model::Progress>([this](const model::Progress& now) {
    if (now.total.value_or(0)) progress = std::min(double(now.done) / double(*now.total), 1.0);
  });
  opening_.run(client_.openReader(id, deviceName, report),
               [this](core::Result<std::shared_ptr<interface::ReaderBook>> opened) {
                 is_opening_ = false;
                 if (opened) return this->opened(std::move(*opened));
                 if (!opened.error().is_cancelled) fail(opened.error().message);
               });
}

void ReaderModel::fail(std::string why) {
  failure = std::move(why);
  book = nullptr;
  phase = Phase::failed;
}

void ReaderModel::opened(std::shared_ptr<interface::ReaderBook> now) {
  if (!now->title().empty()) title = now->title();
  const bool is_pdf = now->format() == model::ReaderFormat::pdf;
  book = std::move(now);
  phase = Phase::ready;
  if (!is_pdf) resume();
}

void ReaderModel::resume() {
  if (!book.peek() || std::exchange(has_resumed_, true)) return;
  const auto plan = book.peek()->resume(pageCount.peek());
  if (!plan || std::holds_alternative<model::ResumeAtStart>(*plan)) {
    command(ReaderNavigation::go, start());
  } else if (const auto* here = std::get_if<model::ResumeHere>(&*plan)) {
    command(ReaderNavigation::go, here->at.locator);
  } else if (const auto* jumped = std::get_if<model::ResumeJumped>(&*plan)) {
    command(ReaderNavigation::go, jumped->to.locator);
    notice = ReaderNotice{ReaderNotice::Jumped{jumped->message}};
  } else if (const auto* offer = std::get_if<model::ResumeOffer>(&*plan)) {
    command(ReaderNavigation::go, offer->here.locator);
    notice = ReaderNotice{ReaderNotice::Offer{offer->message, offer->to.locator}};
  }
}

void ReaderModel::close() {
  if (isClosed.peek()) return;
  isClosed = true;
  opening_.cancel();
  saveNow();
  saving_.cancel();
  if (hooks_.closed) Action(hooks_.closed)();  // which may let this go
}

// --- Going places

void ReaderModel::command(ReaderNavigation::Kind kind, model::Locator to, std::optional<std::string> fragment) {
  navigation = ReaderNavigation{kind, std::move(to), std::move(fragment), ++serial_};
}

model::Locator ReaderModel::start() const {
  model::Locator start;
  if (const auto& spine = book.peek()->spine(); !spine.empty()) start.href = spine.front().href;
  if (book.peek()->format() == model::ReaderFormat::pdf)
    start.page = 0, start.pages = pageCount.peek();
  else
    start.spine = 0;
  return start;
}

void ReaderModel::next() { command(ReaderNavigation::next); }
void ReaderModel::previous() { command(ReaderNavigation::previous); }

void ReaderModel::go(const model::Locator& to, std::optional<std::string> fragment) {
  command(ReaderNavigation::go, to, std::move(fragment));
}

void ReaderModel::open(const model::TocEntry& entry) {
  showContents = false;
  if (!book.peek()) return;
  const auto& spine = book.peek()->spine();
  const auto place = std::ranges::find(spine, entry.href, &model::SpineEntry::href);
  if (!entry.spine && place == spine.end()) return;
  model::Locator to;
  to.href = entry.href;
  to.spine = entry.spine.value_or(std::uint32_t(place - spine.begin()));
  go(to, entry.fragment);
}

void ReaderModel::spineEdge(bool forward) {
  std::optional<std::uint32_t> now;
  if (position.peek()) now = position.peek()->locator.spine;
  if (!now && last_reported_) now = last_reported_->spine;
  if (!book.peek() || !now || (!forward && *now == 0)) return;
  const std::uint32_t next = forward ? *now + 1 : *now - 1;
  if (next >= book.peek()->spine().size()) return;
  model::Locator to;
  to.href = book.peek()->spine()[next].href;
  to.spine = next;
  to.prog = forward ? 0 : 1;
  go(to);
}

std::optional<model::ReaderPosition> ReaderModel::preview(double total) const {
  if (!*book) return {};
  return book.peek()->locateTotal(total, pageCount.peek());
}

void ReaderModel::scrub(double total) {
  if (const auto place = preview(total)) go(place->locator);
}

void ReaderModel::pdfLoaded(std::uint32_t pages) {
  pageCount = pages;
  resume();
}

void ReaderModel::pdfTextsLoaded(std::vector<std::string> pages) {
  if (book.peek()) book.peek()->setPageTexts(std::move(pages));
  marksVersion = marksVersion.peek() + 1;
}

void ReaderModel::requestExternalLink(const std::string& address) { pendingLink = bookLink(address).value_or(""); }

// --- The place

void ReaderModel::reported(const model::PagePosition& now) {
  if (!book.peek()) return;
  last_reported_ = now;
  position = book.peek()->describe(now);
  if (++reports_ >= 2 && notice.peek() && std::holds_alternative<ReaderNotice::Offer>(notice.peek()->what))
    notice = std::nullopt;
  job_.run(book.peek()->savePosition(now, false),
           [this](const core::Result<model::SaveOutcome>& done) { saved(done); });
}

void ReaderModel::saved(const core::Result<model::SaveOutcome>& outcome) {
  if (!outcome) return;
  if (const auto* written = std::get_if<model::PositionWritten>(&*outcome)) {
    if (written->auto_change)
      notice = ReaderNotice{*written->auto_change};
    else if (written->prompt)
      notice = ReaderNotice{*written->prompt};
  } else if (const auto* deferred = std::get_if<model::PositionDeferred>(&*outcome)) {
    saving_.start(deferred->retry_after + std::chrono::milliseconds(50), [this] {
      job_.run(book.peek()->flush(), [this](const core::Result<model::SaveOutcome>& done) { saved(done); });
    });
  }
}

void ReaderModel::saveNow() {
  saving_.cancel();
  if (!book.peek()) return;
  job_.run(last_reported_ ? book.peek()->savePosition(*last_reported_, true) : book.peek()->flush(),
           [this](const core::Result<model::SaveOutcome>& done) { saved(done); });
}

// --- The notice

void ReaderModel::acceptOffer() {
  if (notice.peek())
    if (const auto* offer = std::get_if<ReaderNotice::Offer>(&notice.peek()->what)) go(offer->to);
  notice = std::nullopt;
}

void ReaderModel::undoJump() {
  notice = std::nullopt;
  if (book.peek()) go(start());
}

void ReaderModel::undoAutoChange() {
  const auto* change = notice.peek() ? std::get_if<model::ReadingAutoChange>(&notice.peek()->what) : nullptr;
  if (!change || !reading_) return void(notice = std::nullopt);
  job_.run(reading_->undoReadingAutoChange(change->id), [this](const core::Result<void>& done) {
    if (done)
      notice = std::nullopt;
    else if (!done.error().is_cancelled)
      highlightError = done.error().message;
  });
}

void ReaderModel::markRead() {
  const auto* prompt = notice.peek() ? std::get_if<model::MarkReadPrompt>(&notice.peek()->what) : nullptr;
  if (!prompt || !reading_) return void(notice = std::nullopt);
  job_.run(reading_->markAsRead(prompt->book_id), [this](const core::Result<void>& done) {
    if (done)
      notice = std::nullopt;
    else if (!done.error().is_cancelled)
      highlightError = done.error().message;
  });
}

void ReaderModel::dismissNotice() {
  if (notice.peek() && reading_) {
    if (const auto* change = std::get_if<model::ReadingAutoChange>(&notice.peek()->what))
      reading_->dismissReadingAutoChange(change->id);
    if (const auto* prompt = std::get_if<model::MarkReadPrompt>(&notice.peek()->what))
      reading_->dismissMarkReadPrompt(prompt->book_id);
  }
  notice = std::nullopt;
}

// --- Highlights

void ReaderModel::highlightsChanged() {
  marksVersion = marksVersion.peek() + 1;
  if (hooks_.highlightsChanged) hooks_.highlightsChanged();
}

void ReaderModel::marks(std::uint32_t segment, std::string text,
                        std::function<void(std::vector<model::ReaderMark>)> answer) {
  if (!book.peek()) return answer({});
  job_.run(book.peek()->highlightMarks(segment, std::move(text)),
           [this, answer = std::move(answer)](core::Result<std::vector<model::ReaderMark>> found) {
             if (!found) return answer({});
             for (const model::ReaderMark& mark : *found) drawn_[mark.highlight_id] = mark;
             answer(std::move(*found));
           });
}

void ReaderModel::highlight(model::ReaderSelection selection, std::optional<std::string> colour, bool with_note) {
  if (!book.peek()) return;
  const std::string chosen = colour.value_or(std::string(offeredHighlightColours.front().name));
  job_.run(book.peek()->createHighlight(std::move(selection), chosen, {}),
           [this, with_note](const core::Result<model::ReaderMark>& mark) {
             if (!mark) return void(highlightError = mark.error().message);
             drawn_[mark->highlight_id] = *mark;
             highlightsChanged();
             if (!with_note) return;
             editingNote = true;
             editing = *mark;
           });
}

void ReaderModel::highlightSelection(std::optional<std::string> colour, bool with_note) {
  selectionBox = std::nullopt;
  if (selectionAction) selectionAction(std::move(colour), with_note);
}

void ReaderModel::editHighlight(const core::Id& highlight) {
  const auto mark = drawn_.find(highlight);
  if (mark == drawn_.end()) return;
  editingNote = false;
  editing = mark->second;
}

void ReaderModel::setColour(const std::string& colour) {
  if (!editing.peek() || !book.peek()) return;
  const core::Id highlight = editing.peek()->highlight_id;
  job_.run(book.peek()->setHighlightColour(highlight, colour), [=, this](const core::Result<void>& done) {
    if (!done) return void(highlightError = done.error().message);
    drawn_[highlight].colour = colour;
    if (editing.peek() && editing.peek()->highlight_id == highlight) editing = drawn_[highlight];
    highlightsChanged();
  });
}

void ReaderModel::deleteEditing() {
  if (!editing.peek() || !book.peek()) return;
  const core::Id highlight = editing.peek()->highlight_id;
  editing = std::nullopt;
  job_.run(book.peek()->deleteHighlight(highlight), [=, this](const core::Result<void>& done) {
    if (!done) return void(highlightError = done.error().message);
    drawn_.erase(highlight);
    highlightsChanged();
  });
}

void ReaderModel::saveNote(const std::string& typed, const model::ReaderMark& mark, std::function<void(bool)> ended) {
  const std::string note(core::trim(typed));
  const auto drawn = drawn_.find(mark.highlight_id);
  const std::string before = (drawn == drawn_.end() ? mark : drawn->second).note.value_or("");
  if (!book.peek() || note == before) return ended(true);
  const auto stored = note.empty() ? std::nullopt : std::optional(note);
  job_.run(book.peek()->setHighlightNote(mark.highlight_id, stored), [=, this](const core::Result<void>& done) {
    if (!done) {
      highlightError = done.error().message;
      return ended(false);
    }
    if (const auto known = drawn_.find(mark.highlight_id); known != drawn_.end()) known->second.note = stored;
    highlightsChanged();
    ended(true);
  });
}

}  // namespace app
