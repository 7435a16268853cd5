/*
 * Runs one book in the reader: opens it, picks the place to show, stores the place as pages are
 * reported, and keeps highlights with their notes. Moves are published in navigation; the page
 * view answers through reported(), which updates position, the way back and the saving. keeper_ is
 * asked whether someone is really reading here, trail_ holds the places to return to, and one
 * notice slot is shared by all messages, so the order of assignments decides which is seen. Many
 * answers arrive later and look at the state again before they act.
 */
#include "app/ui/reader/model.h"

#include <algorithm>
#include <cmath>

#include "app/ui/design/links.h"
#include "app/ui/design/texts.h"
#include "core/base/text.h"
#include "core/json/record.h"
#include "core/model/reading/board.h"
#include "core/model/reading/notes.h"

namespace app {

// Each kind of notice needs a message string. The explicit reference as return type matters:
// without it the lambda would return a copy, and this method a reference to a dead temporary.
const std::string& ReaderNotice::message() const {
  return std::visit([](const auto& notice) -> const std::string& { return notice.message; }, what);
}

static constexpr std::chrono::minutes readElsewhere{1};  // who was away for less has not

ReaderModel::ReaderModel(core::Id book, std::string title, interface::ReaderClient& client,
                         interface::ReadingClient* reading, const Surroundings& surroundings, Hooks hooks)
    : id(std::move(book)),
      title(std::move(title)),
      settings(ReaderSettings::load(surroundings.preferences)),
      client_(client),
      reading_(reading),
      surroundings_(surroundings),
      hooks_(std::move(hooks)),
      trail_(surroundings.clock),
      left_(surroundings.clock.now()),
      saving_(surroundings.after),
      offering_(surroundings.after),
      typing_(surroundings.after),
      calling_(surroundings.after),
      saying_(surroundings.after),
      unlisten_(surroundings.desktop.onEvent([this](Desktop::Event event) {
        using enum Desktop::Event;
        // Losing focus or going to sleep stores the place and the note and takes the time. Back
        // after 40 seconds, nothing happens; after 60, or on waking, a ready reader asks for newer
        // places.
        const auto now = surroundings_.clock.now();
        if (event == inactive || event == sleep)
          saveNow(), storeNote(), left_ = now;
        else if (phase.peek() == Phase::ready && (event == wake || now - left_ >= readElsewhere))
          refresh();
      })) {
  // before holds the settings as they were at the last run. The exchange hands them to save() and
  // keeps the present ones for the next time.
  settings.react([this, before = settings.peek()]() mutable {
    settings.peek().save(surroundings_.preferences, std::exchange(before, settings.peek()));
  });
  note.react([this] {
    if (hasNewNote()) typing_.start(typingPause, [this] { storeNote(); });
  });
  zoom.react([this] {
    // this-> is needed, since the constructor's parameter book hides the member and has been moved
    // from.
    const auto& open = this->book.peek();
    if (open && open->format() == model::ReaderFormat::pdf) zoom.peek().save(surroundings_.preferences, id);
  });
}

// The listener captures this, so it must be gone before the model is.
ReaderModel::~ReaderModel() { unlisten_(); }

// --- Opening

void ReaderModel::open() {
  // is_opening_ is set only if neither earlier test has returned. A second call during opening
  // does nothing, while after a failure, which clears book, opening can be tried again.
  if (book.peek() || isClosed.peek() || std::exchange(is_opening_, true)) return;
  phase = Phase::opening;
  progress = std::nullopt;
  refresh();
  const auto report = opening_.report<model::Progress>([this](const model::Progress& now) {
    // An unknown or zero total gives no progress and no division by zero. 30 of 120 gives 0.25,
    // and more done than announced stays at 1.
    if (now.total.value_or(0)) progress = std::min(double(now.done) / double(*now.total), 1.0);
  });
  opening_.run(client_.openReader(id, deviceName, report),
               [this](core::Result<std::shared_ptr<interface::ReaderBook>> opened) {
                 // Cleared for each outcome. A cancelled opening is not shown as a failure, since
                 // close() cancels it itself.
                 is_opening_ = false;
                 if (opened) return this->opened(std::move(*opened));
                 if (!opened.error().is_cancelled()) fail(readable(opened.error()));
               });
}

void ReaderModel::fail(std::string why) {
  // Has to come first, because it needs the book that is dropped below.
  saveNow();
  failure = std::move(why);
  // A retry still waiting would call save(), which uses the book without a test.
  saving_.cancel();
  navigation = std::nullopt;
  book = nullptr;
  phase = Phase::failed;
}

void ReaderModel::opened(std::shared_ptr<interface::ReaderBook> now) {
  if (!now->title().empty()) title = now->title();
  const bool isPdf = now->format() == model::ReaderFormat::pdf;
  isPicture = isPdf;
  if (isPdf) zoom = PdfZoom::load(surroundings_.preferences, id);
  book = std::move(now);
  phase = Phase::ready;
  // A PDF waits for pdfLoaded(), because its page count is needed to work out the place.
  if (!isPdf) resume();
}

// Where the reading was left, while something else in the book is looked up.
static std::string wayBackOf(const core::Id& book) { return "reader.wayBack." + book.text(); }

bool ReaderModel::isReadThrough() const {
  const auto reading = reading_ ? reading_->bookReading(id) : model::BookReadingInfo();
  if (!reading || !reading->progress) return false;
  return isFinished(*reading) || model::is_read_again(*reading, *reading->progress);
}

void ReaderModel::resume() {
  // Once navigation is set, the place has been chosen; a later pdfLoaded() then only updates the
  // page count.
  if (!book.peek() || navigation.peek()) return;
  if (position.peek()) return show(ReaderNavigation::go, position.peek()->locator);  // the page view was lost
  const model::ResumePlan plan = book.peek()->resume(pageCount.peek()).value_or(model::ResumeAtStart());
  const bool isAtStart = std::holds_alternative<model::ResumeAtStart>(plan);
  if (!isAtStart) trail_.begin();  // on another day
  model::Locator to = start();
  // Three ways to go on: a jump opens the other place and says so, an offer opens the place kept
  // here and proposes the other one, and the last just opens the place kept here.
  if (const auto* jumped = std::get_if<model::ResumeJumped>(&plan)) {
    to = jumped->to.locator;
    notice = ReaderNotice{ReaderNotice::Jumped{jumped->message}};
  } else if (!isAtStart) {
    const auto* const offer = std::get_if<model::ResumeOffer>(&plan);
    to = (offer ? offer->here : std::get<model::ResumeHere>(plan).at).locator;
    json::Error error;
    // A way back kept from an earlier session counts only if it can be decoded, and is resolved
    // against the book as it is now.
    if (model::Locator from; json::decode(surroundings_.preferences.get(wayBackOf(id)), from, error))
      trail_.resume(book.peek()->resolve(from, pageCount.peek()));
    // Comes before the offer, which then takes the notice slot. When that notice ends, endNotice()
    // shows the way back again.
    offerWayBack();
    if (offer) notice = ReaderNotice{ReaderNotice::Offer{offer->message, offer->to.locator}};
  }
  show(ReaderNavigation::go, std::move(to));
  keeper_.news(plan, {});
  // Set last, so this question replaces the notices from above. Its final true is what lets
  // acceptOffer() put the book back on the reading shelf.
  if (isAtStart ? reading_ && reading_->isRead(id) : isReadThrough())  // on whatever device, or on paper
    notice = ReaderNotice{ReaderNotice::Offer{"Read this book again from the beginning?", start(), true}};
}

// Brings the places where other devices were meanwhile.
void ReaderModel::refresh() {
  if (!hooks_.refresh) return;
  // The token is tested before a member is read, so an expired question ends without touching the
  // model. If no other device has a newer place, this one's is saved instead.
  hooks_.refresh([this, asked = keeper_.ask()] {
    if (asked.expired() || isClosed.peek()) return;
    const bool jumps = keeper_.answered();
    if (book.peek() && !lookElsewhere(jumps) && keeper_.isReading()) save(false);
  });
}

void ReaderModel::reload() {
  marksVersion = marksVersion.peek() + 1;
  if (shown<model::MarkReadPrompt>() && reading_ && reading_->isRead(id)) endNotice();  // answered elsewhere
  // While a question is on its way, its answer looks for other places itself.
  if (!keeper_.isAsking()) lookElsewhere(false);
}

// Whether another device was read since this one, and the reader did not know it.
bool ReaderModel::lookElsewhere(bool jumps) {
  // Without navigation, resume() has not yet chosen a place, and there is nothing to compare with.
  if (!book.peek() || !navigation.peek() || isClosed.peek()) return false;
  const model::ResumePlan plan = book.peek()->resume(pageCount.peek()).value_or(model::ResumeAtStart());
  const model::ReaderPosition* const place = keeper_.news(plan, position.peek());
  if (!place) return false;
  const auto* const offer = std::get_if<model::ResumeOffer>(&plan);
  // A place from news() is taken to mean that the plan is an offer or a jump; std::get would throw
  // for another kind.
  const std::string& device = offer ? offer->device : std::get<model::ResumeJumped>(plan).device;
  // A jump moves the page at once and, if the plan was an offer, keeps the place left here in the
  // notice, for undoJump() and reported(). Otherwise the page stays and the other place is only
  // offered.
  if (jumps) {
    trail_.clear();
    show(ReaderNavigation::go, place->locator);
    notice = ReaderNotice{ReaderNotice::Jumped{"Picked up where you left off on " + device + ": " + place->label,
                                               offer ? std::optional(offer->here.locator) : std::nullopt}};
  } else {
    notice = ReaderNotice{
        ReaderNotice::Offer{offer ? offer->message : "Continue from " + device + ", " + place->label, place->locator}};
  }
  // A waiting save would store this device's place while the other one is being shown or offered.
  saving_.cancel();
  return true;
}

void ReaderModel::close() {
  if (isClosed.peek()) return;
  // Set before the editor ends, because leaveEditor() calls close() again when it sees this. If
  // the note can't be stored, the editor stays open, and discarding the note then closes the
  // reader.
  is_closing_ = true;
  if (editing.peek()) return endEditing();  // which comes back here, unless its note can't be stored
  isClosed = true;
  opening_.cancel();
  saving_.cancel();
  // The hook is copied first: the call may destroy this model and hooks_ with it, while the copy
  // keeps running.
  const Action closed = [this] {
    if (hooks_.closed) Action(hooks_.closed)();  // which may let this go
  };
  // The reader is reported closed once the last save has been answered, whether it worked or not.
  if (book.peek() && keeper_.isReading())
    save(true, closed);
  else
    closed();
}

// --- Going places

void ReaderModel::show(ReaderNavigation::Kind kind, model::Locator to, std::optional<std::string> fragment) {
  // The serial makes equal requests distinct, such as two calls of next() in a row.
  navigation = ReaderNavigation{kind, std::move(to), std::move(fragment), ++serial_};
}

void ReaderModel::command(ReaderNavigation::Kind kind, model::Locator to, std::optional<std::string> fragment) {
  if (!navigation.peek()) return;  // nobody knows yet where the book was left
  // A command comes from someone using the book here. resume() and lookElsewhere() call show()
  // directly, so their moves do not count as reading.
  keeper_.read();
  show(kind, std::move(to), std::move(fragment));
}

// Needs an open book, which the callers make sure of. Pages and spine items both count from 0.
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
// Reading left to right, the left side compares true with false and goes back. Reading right to
// left, both are true and it goes on.
void ReaderModel::turnTo(Hand side) { (side == left) == isRightToLeft() ? next() : previous(); }

void ReaderModel::clicked(double at, bool selectsWord) {
  // A share of the width: 0.1 turns to the left, 0.5 toggles the controls, 0.9 turns to the right.
  // A click at the edge that selects a word turns nothing.
  const double edge = 0.3;
  if (at >= edge && at <= 1 - edge)
    toggleChrome();
  else if (!selectsWord)
    turnTo(at < edge ? left : right);
}

void ReaderModel::callControls(bool isCalled) {
  // Each call drops the one still waiting, so calling with false before the double-click time is
  // over keeps the controls hidden.
  calling_.cancel();
  if (isCalled && !chromeVisible.peek())
    calling_.start(surroundings_.desktop.doubleClickTime(), [this] { chromeVisible = true; });
}

// A page fits into the window, so there is nothing to scroll: the wheel turns pages, one a notch. Fingers on a touchpad
// roll much further, in steps of any size, and mean one page.
bool ReaderModel::rolled(double by) {
  const double notch = 60;
  const core::Clock::Time now = surroundings_.clock.now(), pause{120};
  // Three touchpad steps of 20 add up to 60 and turn one page; further steps are swallowed until
  // there is a pause. The time is taken at each step, so the pause counts from the last one, not
  // from the turn. Multiples of 60 are notches, and each turns one page.
  const bool is_notch = std::fmod(by, notch) == 0, goes_on = now - std::exchange(rolled_at_, now) < pause;
  if (has_rolled_on_ && !is_notch && goes_on) return true;
  // A change of direction starts afresh: after 40, a step of -20 leaves -20 and not 20.
  rolled_ = rolled_ * by < 0 ? by : rolled_ + by;
  const bool turns = std::abs(rolled_) >= notch;
  has_rolled_on_ = turns && !is_notch;
  if (!turns) return true;
  rolled_ > 0 ? next() : previous();
  rolled_ = 0;
  return true;
}

void ReaderModel::go(const model::Locator& to, std::optional<std::string> fragment) {
  // This way of going leaves nothing to return to, unlike leaf() and follow(), which note the
  // present place first.
  trail_.clear();
  offerWayBack();
  command(ReaderNavigation::go, to, std::move(fragment));
}

std::optional<model::Locator> ReaderModel::find(const model::Locator& to) const {
  if (!book.peek()) return {};
  if (to.spine || to.page) return to;
  // Resolving may end up somewhere else, so the result counts only if it has the same href.
  const model::Locator found = book.peek()->resolve(to, {}).locator;  // another page if the link leads to none
  return found.href == to.href ? std::optional(found) : std::nullopt;
}

void ReaderModel::open(const model::TocEntry& entry) {
  showContents = false;
  if (const auto to = find({.href = entry.href, .spine = entry.spine})) leaf(*to, entry.fragment);
}

void ReaderModel::leaf(const model::Locator& to, std::optional<std::string> fragment) {
  if (position.peek()) trail_.leaf(*position.peek());
  command(ReaderNavigation::go, to, std::move(fragment));
}

void ReaderModel::follow(const model::Locator& link, std::optional<std::string> fragment) {
  const auto to = find(link);
  if (!to) return;
  // A PDF has its notes at the foot of the page, and what it cites on the last one.
  const bool isGlance = !to->page || *to->page + 1 == pageCount.peek();
  // A target without a page is a glance, and so is a PDF's last page: of 12 pages, page 11 gives
  // 11 + 1 == 12. The present place is noted before the command moves away from it.
  if (position.peek()) trail_.follow(*position.peek(), isGlance);
  command(ReaderNavigation::go, *to, std::move(fragment));
}

// Keeps the notice in step with trail_. A way back replaces whatever is shown; without one, only a
// Followed notice is removed and others stay.
void ReaderModel::offerWayBack() {
  if (const model::ReaderPosition* const from = trail_.offered())
    notice = ReaderNotice{ReaderNotice::Followed{"You came from " + from->label}};
  else if (shown<ReaderNotice::Followed>())
    notice = std::nullopt;
}

void ReaderModel::goBack() {
  const auto from = trail_.back();
  if (!from) return;
  position = from;  // should the book close before the page is there
  offerWayBack();
  command(ReaderNavigation::go, from->locator);
}

void ReaderModel::spineEdge(bool forward) {
  const auto now = position.peek() ? position.peek()->locator.spine : std::nullopt;
  // Going back from item 0 is stopped here, since the unsigned subtraction below would wrap
  // around. From item 3, going back leads to the end of item 2, going forward to the beginning of
  // item 4.
  if (!book.peek() || !now || (!forward && *now == 0)) return;
  const std::uint32_t next = forward ? *now + 1 : *now - 1;
  if (next >= book.peek()->spine().size()) return;
  model::Locator to;
  to.href = book.peek()->spine()[next].href;
  to.spine = next;
  to.prog = forward ? 0 : 1;
  command(ReaderNavigation::go, to);
}

std::optional<model::ReaderPosition> ReaderModel::preview(double total) const {
  if (!*book) return {};
  return book.peek()->locateTotal(total, pageCount.peek());
}

void ReaderModel::scrub(double total) {
  // Goes by leaf(), so the place before the slider was moved can be returned to.
  if (const auto place = preview(total)) leaf(place->locator, {});
}

void ReaderModel::pdfLoaded(std::uint32_t pages) {
  // Set first, because resume() passes it on when it asks for the plan.
  pageCount = pages;
  resume();
}

void ReaderModel::pdfTextsLoaded(std::vector<std::string> pages) {
  if (book.peek()) book.peek()->setPageTexts(std::move(pages));
  marksVersion = marksVersion.peek() + 1;
}

void ReaderModel::requestExternalLink(const std::string& address) { pendingLink = bookLink(address).value_or(""); }

void ReaderModel::openLink() {
  const std::string address = pendingLink.peek();
  // Emptied before the address is opened, so one request opens it once.
  pendingLink = "";
  if (!address.empty()) surroundings_.desktop.openAddress(address);
}

// --- The place

void ReaderModel::reported(const model::PagePosition& now, bool isWhole) {
  if (!book.peek() || isClosed.peek()) return;
  // At the start and the end at once, the whole book fits on one page, and no turn will ever show
  // that it is being read.
  const bool isAtStart = now.spine.value_or(0) == 0 && now.page.value_or(0) == 0 && now.progression == 0;
  if (isAtStart && now.at_end) keeper_.read();  // a single page is read when it is shown
  const auto here = book.peek()->describe(now);
  // Needs the old position beside the new one, so it has to run before position is replaced.
  if (trail_.came(position.peek(), here, isPicture.peek())) offerWayBack();
  position = here;
  // Until the page is whole, only the position and the way back follow; nothing is saved and no
  // notice ends.
  if (!isWhole) return;
  if (keeper_.isReading()) {
    const auto* const jumped = shown<ReaderNotice::Jumped>();
    // Reading on after a jump accepts it, and the place left behind becomes the way back. It is
    // read before endNotice() destroys the notice that jumped points into.
    if (jumped && jumped->back) trail_.resume(book.peek()->resolve(*jumped->back, pageCount.peek()));
    if (jumped || shown<ReaderNotice::Offer>()) endNotice();  // else it would lie over the slider for good
  }
  if (keeper_.stores()) save(false);
}

static model::PagePosition pageAt(const model::Locator& place) {
  return {place.spine, place.prog, place.page, place.pages, place.text, place.at_end, {}};
}

void ReaderModel::save(bool force, Action then) {
  // trail_ tells which place to store and which to keep as the way back. If there is no place to
  // store, the book is only flushed.
  const auto [place, back] = trail_.kept(position.peek());
  std::string wayBack;
  if (back) {
    model::Locator from = back->locator;
    from.text.reset();  // words of books stay with them
    wayBack = json::encode(from);
  }
  // Compared first, so that preferences are not written again at every page.
  if (Preferences& kept = surroundings_.preferences; kept.get(wayBackOf(id)) != wayBack)
    kept.set(wayBackOf(id), wayBack);
  job_.run(place ? book.peek()->savePosition(pageAt(place->locator), force) : book.peek()->flush(),
           [this, then = std::move(then)](const core::Result<model::SaveOutcome>& done) {
             // Runs before then, which may let this model go when the reader closes.
             saved(done);
             if (then) then();
           });
}

void ReaderModel::saved(const core::Result<model::SaveOutcome>& outcome) {
  if (!book.peek() || (!outcome && outcome.error().is_cancelled())) return;
  // After closing there is no notice to show, so the hook tells of the loss, unless an earlier
  // failure was already shown.
  if (!outcome && isClosed.peek()) {
    if (!is_unsaved_ && hooks_.placeLost) hooks_.placeLost(readable(outcome.error()));
    return;
  }
  if (!outcome) {
    // Only the first failure in a row sets the notice; the retries every 15 seconds stay quiet
    // until one succeeds.
    if (!std::exchange(is_unsaved_, true))
      notice =
          ReaderNotice{ReaderNotice::Unsaved{"Your place in this book couldn’t be saved."}, readable(outcome.error())};
    return saving_.start(std::chrono::seconds(15), [this] { save(true); });
  }
  // A deferred save has stored nothing yet, so it does not end the warning.
  if (!std::holds_alternative<model::PositionDeferred>(*outcome)) {
    is_unsaved_ = false;
    if (shown<ReaderNotice::Unsaved>()) endNotice();
  }
  if (const auto* written = std::get_if<model::PositionWritten>(&*outcome)) {
    if (hooks_.placeStored) hooks_.placeStored();
    if (written->auto_change) {
      notice = ReaderNotice{*written->auto_change};
      // The library's window offers it only if this one closes before.
      offering_.start(std::chrono::seconds(surroundings_.desktop.screenReader() ? 15 : 10),
                      [this, id = written->auto_change->id] {
                        // If the change is still on show, dismissNotice() settles it and clears
                        // the slot. Otherwise it is dismissed by the id copied above, and the
                        // newer notice stays.
                        if (shown<model::ReadingAutoChange>()) return dismissNotice();
                        if (reading_) reading_->dismissReadingAutoChange(id);  // another notice has taken its place
                      });
    } else if (written->prompt) {
      notice = ReaderNotice{*written->prompt};
    }
  } else if (const auto* deferred = std::get_if<model::PositionDeferred>(&*outcome)) {
    // Waits slightly longer than asked: 2 seconds become 2.05. The answer to the flush comes
    // through saved() again and may be deferred once more.
    saving_.start(deferred->retry_after + std::chrono::milliseconds(50), [this] {
      job_.run(book.peek()->flush(), [this](const core::Result<model::SaveOutcome>& done) { saved(done); });
    });
  }
}

bool ReaderModel::saveNow() {
  // The result tells whether a place is being stored. Without a book, or while nobody reads here,
  // there is none.
  if (!book.peek() || !keeper_.isReading()) return false;
  if (isClosed.peek()) return true;  // it is being stored
  saving_.cancel();
  save(true);
  return true;
}

// --- The notice

template <class T>
const T* ReaderModel::shown() const {
  // Null if there is no notice or one of another kind. The pointer leads into notice and is
  // invalid once that is replaced.
  return notice.peek() ? std::get_if<T>(&notice.peek()->what) : nullptr;
}

void ReaderModel::endNotice() {
  notice = std::nullopt;
  offerWayBack();  // which it may have covered
}

void ReaderModel::acceptOffer() {
  if (const auto* offer = shown<ReaderNotice::Offer>()) {
    // resume() sets readsAgain only after a check that needs reading_, so reading_ is used here
    // without a test.
    if (offer->readsAgain)
      job_.run(reading_->setReadingStatus(id, model::Shelf::reading), [](const core::Result<void>&) {});
    go(offer->to);
  }
  endNotice();
}

void ReaderModel::undoJump() {
  const auto* jumped = shown<ReaderNotice::Jumped>();
  if (!jumped || !book.peek()) return;
  // Copied, as the next line destroys the notice that holds it. A jump without a place to return
  // to goes back to the start of the book.
  const model::Locator back = jumped->back ? *jumped->back : start();
  notice = std::nullopt;
  leaf(back, {});  // the notice stays for a long time, and some press this only to be rid of it
}

// Needs a notice on show, which the callers check. On failure it stays, with the problem added, so
// the same button can be tried again.
void ReaderModel::acted(const core::Result<void>& done) {
  if (done)
    endNotice();
  else if (!done.error().is_cancelled())
    notice.edit([&](std::optional<ReaderNotice>& now) { now->problem = readable(done.error()); });
}

void ReaderModel::undoAutoChange() {
  const auto* change = shown<model::ReadingAutoChange>();
  if (!change || !reading_) return;
  // The id is compared when the answer comes, because another change may have taken the slot
  // meanwhile and must not be ended by it.
  job_.run(reading_->undoReadingAutoChange(change->id), [this, id = change->id](const core::Result<void>& done) {
    const auto* now = shown<model::ReadingAutoChange>();
    if (now && now->id == id) acted(done);
  });
}

void ReaderModel::markRead() {
  const auto* prompt = shown<model::MarkReadPrompt>();
  if (!prompt || !reading_) return;
  job_.run(reading_->markAsRead(prompt->book_id), [this](const core::Result<void>& done) {
    if (shown<model::MarkReadPrompt>()) acted(done);
  });
}

void ReaderModel::dismissNotice() {
  if (notice.peek() && reading_) {
    // The reading client is told first, while the notice that holds the ids still exists.
    if (const auto* change = std::get_if<model::ReadingAutoChange>(&notice.peek()->what))
      reading_->dismissReadingAutoChange(change->id);
    if (const auto* prompt = std::get_if<model::MarkReadPrompt>(&notice.peek()->what))
      reading_->dismissMarkReadPrompt(prompt->book_id);
  }
  if (shown<ReaderNotice::Followed>()) trail_.clear(), keeper_.read();  // who stays reads here
  endNotice();
}

// --- Highlights

// Or could not be changed: then the page shows again what is stored.
void ReaderModel::highlightsChanged(const core::Result<void>& done) {
  // A cancelled change shows no error, but the marks are still drawn anew.
  if (!done && !done.error().is_cancelled()) highlightError = readable(done.error());
  marksVersion = marksVersion.peek() + 1;
  if (hooks_.highlightsChanged) hooks_.highlightsChanged();
}

void ReaderModel::marks(std::uint32_t segment, std::string text,
                        std::function<void(std::vector<model::ReaderMark>)> answer) {
  if (!book.peek()) return answer({});
  job_.run(book.peek()->highlightMarks(segment, std::move(text)),
           [this, answer = std::move(answer)](core::Result<std::vector<model::ReaderMark>> found) {
             if (!found) return answer({});
             // drawn_ remembers each mark by its id, which is how editHighlight() finds it. This
             // has to happen before the list is moved into the answer.
             for (const model::ReaderMark& mark : *found) drawn_[mark.highlight_id] = mark, takeUp(mark);
             answer(std::move(*found));
           });
}

// What was written to it meanwhile in the library's window, or on another computer, goes on in an editor left open. An
// answer may be older than the note that is stored now; while one is on its way, nobody knows which that is.
void ReaderModel::takeUp(model::ReaderMark now) {
  if (!editing.peek() || editing.peek()->highlight_id != now.highlight_id) return;
  const std::optional<std::string>& seen = editing.peek()->note;
  // The note seen so far stands while a store is running or if there is no hook to ask; otherwise
  // the note stored now replaces what the answer brought.
  now.note = storing.peek() || !hooks_.storedNote ? seen : hooks_.storedNote(now.highlight_id);
  const std::string written = now.note.value_or("");
  // If nothing was typed, the newer note simply replaces the text; if something was, the two are
  // joined, so neither is lost.
  if (now.note != seen) note = hasNewNote() ? model::joined_notes(note, written) : written;
  // Must come last: seen points into the old mark, and hasNewNote() compares the text with the old
  // mark's note.
  editing = std::move(now);
}

void ReaderModel::highlight(model::ReaderSelection selection, std::optional<std::string> colour, bool withNote) {
  if (!book.peek()) return;
  const std::string chosen = colour.value_or(std::string(offeredHighlightColours.front().name));
  job_.run(book.peek()->createHighlight(std::move(selection), chosen, {}),
           [this, withNote](const core::Result<model::ReaderMark>& mark) {
             if (!mark) return highlightsChanged(std::unexpected(mark.error()));
             // Remembered at once, so the highlight can be opened before marks() has run again.
             drawn_[mark->highlight_id] = *mark;
             highlightsChanged({});
             withNote ? edit(*mark, true) : say("Highlighted");
           });
}

void ReaderModel::highlightSelection(std::optional<std::string> colour, bool withNote) {
  selectionBox = std::nullopt;
  if (selectionAction) selectionAction(std::move(colour), withNote);
}

void ReaderModel::chose(std::string words) {
  constexpr std::chrono::milliseconds held{100};  // a key that is held down comes again within that time
  if (words.empty()) words = "No text on this page";
  saying_.start(held, [this, words = std::move(words)] { say(words); });
}

void ReaderModel::editHighlight(const core::Id& highlight) {
  if (const auto mark = drawn_.find(highlight); mark != drawn_.end()) edit(mark->second, false);
}

void ReaderModel::edit(const model::ReaderMark& mark, bool withNote) {
  if (editing.peek()) return;  // with what was typed there
  editingNote = withNote;
  note = mark.note.value_or("");
  editing = mark;
  // The drawn mark may be older than the stored note. The field has just been filled from the
  // mark, so a newer note replaces the text and is not joined to it.
  takeUp(mark);
}

// A mark can exist twice, in drawn_ and in the open editor. Both are changed, or reopening would
// bring back the old values.
void ReaderModel::change(const core::Id& highlight, const std::function<void(model::ReaderMark&)>& f) {
  if (const auto drawn = drawn_.find(highlight); drawn != drawn_.end()) f(drawn->second);
  if (editing.peek() && editing.peek()->highlight_id == highlight)
    editing.edit([&](std::optional<model::ReaderMark>& mark) { f(*mark); });
}

void ReaderModel::setColour(const std::string& colour) {
  if (!editing.peek() || !book.peek()) return;
  const core::Id highlight = editing.peek()->highlight_id;
  // The local marks change only after success. Highlight and colour are copied, since the
  // reference passed in may be gone by then.
  job_.run(book.peek()->setHighlightColour(highlight, colour), [=, this](const core::Result<void>& done) {
    if (done) change(highlight, [&](model::ReaderMark& mark) { mark.colour = colour; });
    highlightsChanged(done);
  });
}

void ReaderModel::deleteEditing() {
  if (!editing.peek() || !book.peek()) return;
  const core::Id highlight = editing.peek()->highlight_id;
  // Forgotten before the answer comes, so it can't be opened again meanwhile. The editor closes at
  // once, and a note not yet stored is dropped.
  drawn_.erase(highlight);
  job_.run(book.peek()->deleteHighlight(highlight),
           [this](const core::Result<void>& done) { highlightsChanged(done); });
  leaveEditor();
}

// Trimming both sides means that a space typed at the end is no new note. A missing note counts as
// an empty one, and without an editor there is nothing new.
bool ReaderModel::hasNewNote() const {
  return editing.peek() && core::trim(note.peek()) != core::trim(editing.peek()->note.value_or(""));
}

void ReaderModel::leaveEditor() {
  highlightError = "";
  is_leaving_ = false;
  editing = std::nullopt;
  // Goes on with a close() that had to wait for the editor.
  if (is_closing_) close();
}

void ReaderModel::endEditing() {
  if (!editing.peek()) return;
  highlightError = "";
  // Tells the answer in storeNote() to come back here. Then nothing is new and the editor closes,
  // or more was typed and is stored first.
  is_leaving_ = true;
  if (storing.peek()) return;  // and then comes back
  if (!hasNewNote() || !book.peek()) return leaveEditor();
  storeNote();
}

void ReaderModel::storeNote() {
  if (!hasNewNote() || !book.peek() || storing.peek()) return;
  takeUp(*editing.peek());  // a sync tells only at its end what it has brought
  const core::Id highlight = editing.peek()->highlight_id;
  // Read after takeUp(), which may have joined a note from elsewhere to the text. Empty text is
  // stored as no note at all.
  std::optional<std::string> typed(core::trim(note.peek()));
  if (typed->empty()) typed.reset();
  storing = true;
  job_.run(book.peek()->setHighlightNote(highlight, typed), [=, this](const core::Result<void>& done) {
    // Reset first, since both endEditing() and storeNote() return early while it is set.
    storing = false;
    // Puts the stored text into the open mark, so that hasNewNote() is true afterwards only if
    // more was typed.
    if (done) change(highlight, [&](model::ReaderMark& mark) { mark.note = typed; });
    highlightsChanged(done);
    // After a failure the editor stays open with its text, even if it was about to close.
    if (!done)
      is_leaving_ = false;
    else if (is_leaving_)
      endEditing();
    else if (!typing_.isRunning())
      storeNote();  // more was typed, and to be stored meanwhile
  });
}

}  // namespace app
