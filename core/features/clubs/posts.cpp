#include "core/features/clubs/posts.h"

#include <algorithm>

#include "core/api_client/clubs.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/invalid.h"
#include "core/features/owed.h"
#include "core/features/social/quotes.h"
#include "core/model/clubs/forms.h"
#include "core/model/social/quote.h"
#include "core/model/undo.h"
#include "core/service/club_store.h"

namespace features {
namespace {

using core::ErrorCategory;
using core::Id;
using model::ClubQueue;
using model::QueuedPost;
using service::Account;

constexpr std::uint32_t any_quote = UINT32_MAX;  // as a cap: the largest that a service may name

std::string new_key(const core::Clock& clock, const Id& thread) {
  return "club-post-" + thread.text() + "-" + Id::at(clock.unix_ms()).text();
}

model::ClubPostInput input_of(const model::ClubDraft& draft) { return {draft.body, draft.parent_id, draft.quote}; }

model::ClubDraft draft_of(const core::Clock& clock, const Id& club, const Id& thread,
                          const model::ClubPostInput& input) {
  if (input.parent_id) valid("parent_id", *input.parent_id);  // the record could not be read again
  return {club, thread, input.body, input.parent_id, input.quote, new_key(clock, thread), clock.unix_ms()};
}

// `change` gets the files, the queue and the post in it, and tells whether the queue is to be written.
template <class F>
bool change_queued(Account& account, std::string_view key, const F& change) {
  if (key.starts_with(model::pending_prefix)) key.remove_prefix(model::pending_prefix.size());
  auto files = account.clubs->files.lock();
  ClubQueue queue = files->queue();
  const auto post = std::ranges::find(queue, key, &QueuedPost::key);
  if (post == queue.end() || !change(*files, queue, post)) return false;
  files->write(queue);
  return true;
}

// While it lives, nobody else sends, changes or removes the post. Its key is among those being sent already.
class Claim {
 public:
  Claim(Account& account, std::string key) : account_(account), key_(std::move(key)) {}
  Claim(const Claim&) = delete;
  ~Claim() { account_.clubs->files.lock()->sending.erase(key_); }

 private:
  Account& account_;
  const std::string key_;
};

void log_file_error(const core::Failure& error) {
  core::log(core::Level::warn, "qvl_core::clubs", "couldn't update the posts on this computer", {{"error", error}});
}

// Nothing that goes wrong with the file changes what has happened: the post stays as it was, under its key.
void note_outcome(Account& account, const QueuedPost& now, bool is_at_service) {
  try {
    change_queued(account, now.key, [&](auto&, ClubQueue& queue, auto post) {
      is_at_service ? void(queue.erase(post)) : void(*post = now);
      return true;
    });
  } catch (const core::Failure& error) { log_file_error(error); }
}

std::optional<std::uint32_t> known_quote_cap(const Asking& service) {
  if (const auto cap = service.account->clubs->memory.lock()->quote_cap) return cap;
  try {
    const std::uint32_t cap = quote_max_chars(service);
    return service.account->clubs->memory.lock()->quote_cap = cap;
  } catch (const core::Failure&) { return {}; }
}

int status_of(const core::Failure& failure) {
  const auto* const answer = dynamic_cast<const api_client::ApiError*>(&failure);
  return answer ? answer->status : 0;
}

// An earlier attempt may have arrived, or the next one may: it goes out under the same key again.
bool can_wait(const core::Failure& failure) {
  const auto* const answer = dynamic_cast<const api_client::ApiError*>(&failure);
  if (answer && answer->status == 409 && answer->retry_after) return true;  // the service is still at work on it
  const bool is_odd = answer && answer->is_client_error() && failure.error().category == ErrorCategory::internal;
  return !is_refusal(failure) && !is_odd;
}

std::string refusal_text(const core::Failure& failure) {
  const core::CoreError locked{ErrorCategory::conflict, "This thread is locked, or you're no longer a member."};
  return model::optimistic_failure("post your message", status_of(failure) == 403 ? locked : failure.error()).message;
}

// One attempt. Gives the service's post; without one, `post` says what became of it.
std::optional<model::ClubPost> attempt(const Asking& service, QueuedPost& post) {
  if (post.attempts < UINT32_MAX) ++post.attempts;
  std::optional<model::ClubPost> made;
  try {
    // While its cap is not known, the service itself judges the quote.
    const auto cap = post.input.quote ? known_quote_cap(service) : std::nullopt;
    const model::CreateClubPost clean = valid(model::clean_post(post.input, cap.value_or(any_quote)));
    made = service.worded(Errors::social).ask(api_client::post_to_thread(post.thread_id, clean, post.key));
  } catch (const core::Failure& failure) {
    post.last_error = failure.error().message;
    if (!can_wait(failure)) post.refusal = refusal_text(failure);
  }
  note_outcome(*service.account, post, made.has_value());
  return made;
}

}  // namespace

std::uint32_t club_quote_cap(const Asking& service) {
  return known_quote_cap(service).value_or(model::clamp_quote_cap({}));
}

std::optional<model::ClubDraft> club_draft(Account& account, const Id& thread) {
  const model::ClubDrafts drafts = account.clubs->files.lock()->drafts();
  return drafts.contains(thread) ? std::optional(drafts.at(thread)) : std::nullopt;
}

void save_club_draft(Account& account, const core::Clock& clock, const Id& club, const Id& thread,
                     const model::ClubPostInput& input) {
  valid("club_id", club), valid("thread_id", thread);
  if (core::trim(input.body).empty() && !input.quote) return discard_club_draft(account, thread);
  auto files = account.clubs->files.lock();
  model::ClubDrafts drafts = files->drafts();
  if (drafts.contains(thread) && input_of(drafts[thread]) == input) return;  // the service may know it by its key
  drafts[thread] = draft_of(clock, club, thread, input);
  files->write(drafts);
}

void discard_club_draft(Account& account, const Id& thread) {
  auto files = account.clubs->files.lock();
  model::ClubDrafts drafts = files->drafts();
  if (drafts.erase(valid("thread_id", thread))) files->write(drafts);
}

std::vector<model::ClubDraft> unsent_texts(Account& account) {
  std::vector<model::ClubDraft> texts;
  for (auto& [thread, draft] : account.clubs->files.lock()->drafts()) texts.push_back(std::move(draft));
  for (QueuedPost& post : queued_posts(account))
    texts.push_back({post.club_id, post.thread_id, std::move(post.input.body), post.input.parent_id,
                     std::move(post.input.quote), std::move(post.key), post.queued_ms});
  return texts;
}

ClubQueue queued_posts(Account& account) {
  auto files = account.clubs->files.lock();
  ClubQueue queue = files->queue();
  std::erase_if(queue,
                [&](const QueuedPost& post) { return files->sending.contains(post.key) && files->sending[post.key]; });
  return queue;
}

bool discard_queued_post(Account& account, const std::string& pending_id) {
  return change_queued(account, pending_id, [](service::ClubFiles& files, ClubQueue& queue, auto post) {
    return !files.sending.contains(post->key) && (queue.erase(post), true);
  });
}

bool retry_queued_post(Account& account, const core::Clock& clock, const std::string& pending_id) {
  return change_queued(account, pending_id, [&](auto&, auto&, auto post) {
    if (!post->refusal) return false;
    post->key = new_key(clock, post->thread_id);
    post->refusal.reset();
    return true;
  });
}

bool draft_queued_post(Account& account, const core::Clock& clock, const std::string& pending_id) {
  return change_queued(account, pending_id, [&](service::ClubFiles& files, ClubQueue& queue, auto post) {
    model::ClubDrafts drafts = files.drafts();
    const Id thread = post->thread_id;
    if (!post->refusal || (drafts.contains(thread) && input_of(drafts[thread]) != post->input)) return false;
    drafts[thread] = draft_of(clock, post->club_id, thread, post->input);
    files.write(drafts);
    queue.erase(post);
    return true;
  });
}

model::ClubPostView post_to_thread(const Asking& service, const Id& club, const Id& thread,
                                   const model::ClubPostInput& input, const model::ProfileSummary& me) {
  valid("club_id", club), valid("thread_id", thread);
  Account& account = *service.account;
  const auto cap = account.clubs->memory.lock()->quote_cap;
  valid(model::clean_post(input, cap.value_or(any_quote)));

  const core::Clock& clock = service.context.clock;
  // Behind the drafts that were saved before, and to its end. As a draft this text has had its key already: should the
  // program end between the two files, sending it again brings no second post.
  bool waits = false;  // behind older posts of the thread: the next flush sends all in their order
  const auto enqueue = [&](core::Stop) {
    auto files = account.clubs->files.lock();
    model::ClubDrafts drafts = files->drafts();
    const bool is_draft = drafts.contains(thread) && input_of(drafts[thread]) == input;
    const QueuedPost post{
        is_draft ? drafts[thread].key : new_key(clock, thread), club, thread, input, me, clock.unix_ms()};
    ClubQueue queue = files->queue();
    std::erase_if(queue, [&](const QueuedPost& other) { return other.key == post.key; });
    waits = std::ranges::any_of(queue, [&](const auto& one) { return one.thread_id == thread && !one.refusal; });
    queue.push_back(post);
    files->write(queue);
    try {
      if (is_draft) drafts.erase(thread), files->write(drafts);
    } catch (const core::Failure& error) { log_file_error(error); }  // it is queued, so it will be sent
    if (!waits) files->sending[post.key] = true;
    return post;
  };
  QueuedPost post = service.context.edits.start(enqueue).wait({});
  if (waits) return model::pending_post(post);
  const Claim claim(account, post.key);
  const auto made = attempt(service, post);
  return made ? model::ClubPostView{*made} : model::pending_post(post);
}

model::ClubFlushReport flush_club_queue(const Asking& service) {
  Account& account = *service.account;
  const auto pass = account.clubs->flush.enter(service.stop);
  service.context.edits.start([](core::Stop) {}).wait(service.stop);  // a retry that was asked for before

  model::ClubFlushReport report;
  for (QueuedPost post : queued_posts(account)) {
    {
      auto files = account.clubs->files.lock();
      const bool is_discarded = !std::ranges::count(files->queue(), post.key, &QueuedPost::key);
      if (post.refusal || is_discarded || !files->sending.try_emplace(post.key, false).second) continue;
    }
    const Claim claim(account, post.key);
    if (const auto made = attempt(service, post))
      report.posted.push_back({model::pending_post(post).pending_id, {*made}});
    else if (post.refusal)
      report.failed.push_back(post);
    else
      break;
  }
  for (const QueuedPost& post : queued_posts(account)) report.remaining += !post.refusal;
  return report;
}

}  // namespace features
