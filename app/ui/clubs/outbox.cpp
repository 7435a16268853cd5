/*
 * Carries what the reader writes in club threads to the service and keeps the text on the way.
 * Typing is saved as a draft after a pause. Sending stores the draft once more, empties the
 * composer and posts; the answer then puts the post into `sent` or `queued`, or brings the text
 * back. flush() has the core's queue read, and take() shows it and sends it if that was asked for.
 * Drafts and flushes go ahead only while the core works for this reader's account.
 */
#include "app/ui/clubs/outbox.h"

#include <algorithm>

#include "app/ui/library/leave_question.h"
#include "core/base/text.h"
#include "core/interface/clubs.h"

namespace app {

using core::Id;
using core::Result;

// --- The composer

ClubComposerModel::ClubComposerModel(ClubOutbox& outbox, Id club, Id thread)
    : clubID(std::move(club)),
      threadID(std::move(thread)),
      outbox_(outbox),
      typing_(outbox.clubs.library.surroundings.after) {
  // show() sets the same three properties, and `is_showing_` keeps its changes out. Otherwise a
  // draft just read would count as new typing and be written again.
  const auto changed = [this] {
    if (is_showing_) return;
    recheck();
    is_stored_ = false;
    typing_.start(pause, [this] { store(); });
  };
  body.react(changed), replyingTo.react(changed), quote.react(changed);
  recheck();
}

// Blanks alone are no input, but a quote alone is. A chosen `replyingTo` doesn't count by itself.
bool ClubComposerModel::hasInput() const { return !core::trim(*body).empty() || *quote; }

// An untouched composer shows no issues, though canSend() still goes by those in `check`. A body
// of blanks does show them.
std::vector<core::FieldIssue> ClubComposerModel::visibleIssues() const {
  return body->empty() && !*quote ? std::vector<core::FieldIssue>() : check->issues;
}

std::string ClubComposerModel::counter() const {
  return std::to_string(check->chars) + "/" + std::to_string(check->max_chars);
}

// `quote_cap_` is 0 until the answer in open() arrives, which is why the check is made again
// there.
void ClubComposerModel::recheck() { check = model::check_club_post(body.peek(), quote.peek(), quote_cap_); }

// Replaces all three inputs and checks them once at the end. It leaves `is_stored_` alone: a
// caller whose text isn't on disk yet must clear it.
void ClubComposerModel::show(model::ClubPostInput input) {
  is_showing_ = true;
  body = std::move(input.body), replyingTo = input.parent_id, quote = std::move(input.quote);
  is_showing_ = false;
  recheck();
}

void ClubComposerModel::open() {
  if (!outbox_.isOurs()) return;
  ClubsModel& clubs = outbox_.clubs;
  job_.run(clubs.client.clubQuoteCap(), [this](const Result<std::uint32_t>& cap) {
    if (cap) quote_cap_ = *cap, recheck();
  });
  // A later visit to the thread keeps what the composer holds; the draft is read only until one
  // read has succeeded.
  if (isReady.peek()) return;
  job_.run(clubs.client.clubDraft(threadID), [this, &clubs](const Result<std::optional<model::ClubDraft>>& read) {
    // Two visits may both have asked before the first answer. The second must not replace what was
    // typed since.
    if (isReady.peek()) return;
    if (!read) return clubs.social.handle(read.error());  // nothing can be typed over a draft that is not known
    if (const auto& draft = *read) show({draft->body, draft->parent_id, draft->quote});
    isReady = true;
    outbox_.tellOfDamage();
  });
}

void ClubComposerModel::store() {
  typing_.cancel();
  // Before the draft has been read the composer is empty, and storing that would overwrite the
  // text on disk.
  if (isReady.peek() && !is_stored_) outbox_.storeDraft(*this, input());
}

void ClubComposerModel::quoteHighlight(const Id& highlight) {
  const auto passage = outbox_.clubs.client.clubQuoteFromHighlight(highlight);
  passage ? quote.set(*passage) : outbox_.clubs.social.handle(passage.error());
}

void ClubComposerModel::send() {
  SocialModel& social = outbox_.clubs.social;
  // When send() is called again through the closure, it starts with canSend() once more.
  if (!canSend() || !social.requireProfile([this] { send(); })) return;
  const model::ProfileSummary me = social.myProfileSummary().value_or(model::ProfileSummary{"", "You"});
  const model::ClubPostInput text = input();
  // Also bars a second send, as canSend() needs `sending` to be empty.
  sending = std::make_shared<const ShownPost>(
      model::pending_post({.key = "new", .club_id = clubID, .thread_id = threadID, .input = text, .author = me}), 0,
      outbox_.clubs.library.surroundings.clock.unix_ms());
  // A timer left running would store the emptied composer over the draft of the text that is being
  // sent.
  typing_.cancel();
  show({});
  // The core removes the draft as the post enters the queue. Written later than that, it would come back.
  outbox_.storeDraft(*this, text, [this, text, me] { post(text, me); });
}

void ClubComposerModel::post(const model::ClubPostInput& text, const model::ProfileSummary& me) {
  // The account may have changed while the draft was being written. The text then returns to its
  // composer and isn't posted under the other account.
  if (!outbox_.isOurs()) return sending = nullptr, putBack(text);
  ClubsModel& clubs = outbox_.clubs;
  clubs.write(clubs.client.postToClubThread(clubID, threadID, text, me),
              [this, &clubs, text, asked = clubs.library.wishes.now(),
               changed = outbox_.queue_.changing()](const Result<model::ClubPostView>& answer) {
                sending = nullptr;
                if (hasInput()) is_stored_ = false;  // the same words once more have gone with the draft
                if (!answer) {
                  if (!answer.error().is_cancelled()) putBack(text);
                  clubs.social.handle(answer.error());
                } else if (const ShownPost made{*answer, asked}; !made.pending()) {
                  outbox_.accepted(made);
                  clubs.changed(clubID);
                  // The service has just taken a post, so those still waiting are tried too.
                  outbox_.flush();
                } else {
                  // Must be read before the new post joins `queued`. Afterwards hasWaiting() would
                  // find that very post, and each one without a refusal would set off a flush.
                  const bool isBehind = outbox_.isFlushing.peek() || outbox_.hasWaiting(threadID);
                  outbox_.queued.edit([&](ShownPosts& all) { all.push_back(std::make_shared<const ShownPost>(made)); });
                  if (made.refusal)
                    outbox_.refused(clubID, made, text);
                  else if (isBehind)
                    outbox_.flush();
                }
                // Writes what was typed during the call or put back above. If `is_stored_` is
                // still true, it does nothing.
                store();
                changed();
              });
}

// Of a text that never reached the queue, this is the only place left.
void ClubComposerModel::putBack(model::ClubPostInput text) {
  // The returned text goes first and newer typing follows after a blank line: “A” returned over
  // “B” gives “A”, an empty line, “B”. The returned text's own quote wins over a newer one.
  if (hasInput()) text.body += "\n\n" + body.peek();
  if (!text.quote) text.quote = quote.peek();
  show(std::move(text));
  is_stored_ = false;
}

// --- Drafts

ClubOutbox::ClubOutbox(LibraryModel& library)
    : clubs(library.get<ClubsModel>()),
      unlisten_(library.surroundings.desktop.onEvent([this](Desktop::Event event) {
        if (event == Desktop::Event::active) flush();
      })),
      events_(library.onEvent([this](const model::LiveEvent& event) {
        if (std::holds_alternative<model::LiveReset>(event)) flush();
      })),
      again_(library.surroundings.after),
      queue_([this] { return clubs.client.queuedClubPosts(); }, [this](const auto& queue) { take(queue); }) {
  // Composers with a running timer are stored first, which raises `storing_`. The answer is then
  // an Unsaved without words while a write is under way, nothing if all is stored, or a message
  // with an action that drops the first text found unsaved.
  library.get<LeaveQuestion>().addText([this]() -> std::optional<Unsaved> {
    for (auto& [thread, composer] : composers_)
      if (composer.typing_.isRunning()) composer.store();  // typed since the others were
    if (storing_ > 0) return Unsaved{};
    const auto unsaved = std::ranges::find_if(
        composers_, [](const auto& one) { return !one.second.is_stored_ && one.second.hasInput(); });
    if (unsaved == composers_.end()) return {};
    return Unsaved{"Your post to the club couldn't be saved as a draft.",
                   [&composer = unsaved->second] { composer.show({}), composer.is_stored_ = true; }};
  });
  if (!library.clients.live) return;
  states_ = library.clients.live->onState([this](model::LiveState now) {
    if (now == model::LiveState::live) flush();
  });
}

ClubOutbox::~ClubOutbox() { unlisten_(); }

bool ClubOutbox::isOurs() const { return clubs.library.clients.core->accountId() == clubs.library.account.id.peek(); }

ClubComposerModel& ClubOutbox::composer(const Id& club, const Id& thread) {
  // Builds a composer only for a thread that has none. A std::map never moves its elements, and
  // the callbacks that hold `this` or `&composer` rely on that.
  return composers_.try_emplace(thread, *this, club, thread).first->second;
}

bool ClubOutbox::holdsText(const Id& place) const {
  return std::ranges::any_of(composers_, [&](const auto& one) {
    return (one.first == place || one.second.clubID == place) && one.second.hasInput();
  });
}

bool ClubOutbox::hasWaiting(const Id& thread) const {
  // A refused post doesn't count: it waits for the reader, not for the service.
  return std::ranges::any_of(queued.peek(),
                             [&](const auto& post) { return post->thread_id == thread && !post->refusal; });
}

void ClubOutbox::start() {
  for (auto& [thread, composer] : composers_) composer.store();
  flush();
}

void ClubOutbox::storeDraft(ClubComposerModel& composer, model::ClubPostInput text, Action then) {
  // Set before the write ends, so that typing meanwhile can clear it again; a failed write clears
  // it too. For another account nothing is written, and the flag stays false.
  composer.is_stored_ = isOurs();
  if (!composer.is_stored_) return then ? then() : void();
  storing_ = storing_.peek() + 1;
  clubs.write(clubs.client.saveClubDraft(composer.clubID, composer.threadID, std::move(text)),
              [this, &composer, then](const Result<void>& done) {
                if (!done) composer.is_stored_ = false;
                // Runs after a failed write as well, since send() posts from here. The count goes
                // down only afterwards, when that post has already been handed on.
                if (then) then();
                storing_ = storing_.peek() - 1;
              });
}

void ClubOutbox::tellOfDamage() {
  clubs.write(clubs.client.damagedClubFiles(), [this](const Result<std::vector<std::string>>& files) {
    for (const std::string& name : files.value_or(std::vector<std::string>()))
      clubs.social.inform("Some of what you wrote for your clubs couldn't be read. The damaged file is kept as “" +
                          name + "”.");
  });
}

// --- The queue

void ClubOutbox::flush() {
  if (!clubs.library.account.isReady() || !isOurs()) return;
  // Only notes the wish; the sending happens in take(), once the queue has been read. A read for
  // another reason finds no wish and sends nothing by itself.
  wants_flush_ = true;
  queue_.run();
}

void ClubOutbox::reload() {
  if (!queued.peek().empty() && !clubs.library.sync.hasFailed.peek()) flush();  // the service may be back
}

void ClubOutbox::take(const Result<std::vector<model::QueuedPost>>& queue) {
  if (!isOurs()) return;
  // True if the read before this one failed too, so that presentError can tell a repeated failure
  // from a new one.
  const bool isTold = std::exchange(is_unreadable_, !queue);
  if (!queue) return clubs.library.account.presentError(queue.error(), isTold);
  tellOfDamage();
  queued.edit([&](ShownPosts& all) {
    all.clear();
    for (const auto& post : *queue)
      all.push_back(std::make_shared<const ShownPost>(model::pending_post(post), 0, post.queued_ms));
  });
  const bool wantsFlush = std::exchange(wants_flush_, false);
  // all_of is also true for an empty queue. With nothing in it, or only refused posts, no new try
  // is planned.
  if (std::ranges::all_of(*queue, [](const auto& post) { return post.refusal.has_value(); })) return again_.cancel();
  // Posts are waiting but nobody asked to send them: the timer calls flush() after 60 seconds, and
  // that brings the wish.
  if (!wantsFlush) return again_.start(retryPause, [this] { flush(); });
  isFlushing = true;
  clubs.write(clubs.client.flushClubQueue(), [this, asked = clubs.library.wishes.now(),
                                              changed = queue_.changing()](const Result<model::ClubFlushReport>& done) {
    isFlushing = false;
    if (done && isOurs()) flushed(*done, asked);
    changed();
  });
}

void ClubOutbox::flushed(const model::ClubFlushReport& report, Wishes::Moment asked) {
  // Taken out of `queued` before it joins `sent`, so the post isn't in both lists.
  for (const auto& [pendingID, post] : report.posted) remove(pendingID), accepted({post, asked});
  for (const model::QueuedPost& post : report.failed) refused(post.club_id, {model::pending_post(post)}, post.input);
}

void ClubOutbox::accepted(const ShownPost& post) {
  sent.edit([&](ShownPosts& all) { all.push_back(std::make_shared<const ShownPost>(post)); });
  // Sent after the edit, so that whoever hears of the thread finds the post in `sent`.
  answers_.send(post.thread_id);
  clubs.social.sayPosted();
}

// The text goes back to its composer if that is empty, and else stays in the queue.
void ClubOutbox::refused(const Id& club, const ShownPost& post, const model::ClubPostInput& text) {
  clubs.library.toasts.failure({post.refusal.value_or("")});
  answers_.send(post.thread_id);
  if (!isOurs()) return;
  // With no composer in memory there is nothing to show the text in. The core is asked to turn the
  // queued post into a draft, which open() can read later.
  if (!composers_.contains(post.thread_id))
    return clubs.write(clubs.client.draftQueuedClubPost(post.pending_id),
                       [changed = queue_.changing()](const Result<bool>&) { changed(); });
  ClubComposerModel& to = composer(club, post.thread_id);
  // post() clears `sending` before it comes here; otherwise its own refused text would be turned
  // away.
  if (!to.isReady.peek() || to.hasInput() || to.sending.peek()) return;
  // Shown before the files follow, so that nothing can be typed into its place meanwhile.
  to.store();
  to.show(text);
  remove(post.pending_id);
  clubs.write(clubs.client.draftQueuedClubPost(post.pending_id),
              [&to, text, changed = queue_.changing()](const Result<bool>& moved) {
                // If the core moved nothing, the text is taken out of the composer again, unless
                // the reader has changed it since.
                if (!moved.value_or(false) && to.input() == text) to.show({});
                changed();
              });
}

void ClubOutbox::remove(const std::string& pendingID) {
  queued.edit(
      [&](ShownPosts& all) { std::erase_if(all, [&](const auto& one) { return one->pending_id == pendingID; }); });
}

void ClubOutbox::retry(const std::string& pendingID) {
  // An answer without an error leads to a flush, whether its value is true or false.
  clubs.write(clubs.client.retryQueuedClubPost(pendingID),
              [this](const Result<bool>& waits) { waits ? flush() : clubs.social.handle(waits.error()); });
}

void ClubOutbox::discard(const std::string& pendingID) {
  clubs.write(clubs.client.discardQueuedClubPost(pendingID),
              [this, pendingID, changed = queue_.changing()](const Result<bool>& gone) {
                // An error leaves the post in `queued`, and so does false, when it can't be taken
                // back any more. Only true removes it at once.
                if (!gone)
                  clubs.social.handle(gone.error());
                else if (*gone)
                  remove(pendingID);
                else
                  clubs.social.inform("That post is already on its way.");
                changed();
              });
}

}  // namespace app
