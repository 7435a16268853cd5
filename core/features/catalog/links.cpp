/*
 * Changes the match between a library book and a catalog work at the service, then has the library
 * sync. Confirming, rejecting and unlinking alike take the session's account, call take_part, send
 * one request and end in sync_after_change. A failed request reaches the caller, while a
 * core::Failure in the sync is logged and goes no further.
 */
#include "core/features/catalog/links.h"

#include "core/api_client/catalog.h"
#include "core/base/log.h"
#include "core/features/library/covers.h"
#include "core/features/sync/sync.h"
#include "core/sync/layered.h"

namespace features {
namespace {

using core::ErrorCategory, core::Failure, core::Id, core::Stop;

Failure not_in_library() { return {ErrorCategory::not_found, "That book isn't in your library."}; }

// Goes on though its caller stops waiting.
void sync_after_change(const Context& context, const Stop& stop) {
  // The context is captured by value because the pass can outlive this call. It heeds its own
  // `end`; the caller's `stop` is given just to the wait below.
  const auto pass = [context](const Stop& end) {
    try {
      context.sync->pass([](model::Progress) {}, end);
      start_prefetch(context);
    } catch (const Failure& error) {
      core::log(core::Level::warn, "qvl_core::catalog", "sync after a change of a match failed", {{"error", error}});
    }
  };
  context.workers.start(pass).wait(stop);
}

void remove(const Context& context, const Id& book, const api_client::Request& request, const Stop& stop) {
  if (!book) throw not_in_library();
  const auto account = context.core.session.account(stop);
  take_part(*account);
  try {
    context.service_for(*account).send(Errors::plain, request, stop);
  } catch (const api_client::ApiError& error) {
    if (error.status != 404) throw;  // else it is gone already
  }
  sync_after_change(context, stop);
}

}  // namespace

void confirm_link_suggestion(const Context& context, const Id& book, const Stop& stop) {
  const auto account = context.core.session.account(stop);
  // The suggestion is read from the local cache, so a book without one fails before the service is
  // asked, and the edition sent is the one the cache holds.
  const auto entity = account->cache->book_entity(book);
  if (!entity) throw not_in_library();
  const auto suggestion = core::sync::catalog_suggestion(*entity);
  if (!suggestion) throw Failure(ErrorCategory::not_found, "There's no suggested match for this book.");
  take_part(*account);
  context.service_for(*account).ask(Errors::plain, api_client::link_book(book, suggestion->edition_id), stop);
  sync_after_change(context, stop);
}

void reject_link_suggestion(const Context& context, const Id& book, const Stop& stop) {
  remove(context, book, api_client::reject_suggestion(book), stop);
}

void unlink_book(const Context& context, const Id& book, const Stop& stop) {
  remove(context, book, api_client::unlink_book(book), stop);
}

}  // namespace features
