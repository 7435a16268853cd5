/*
 * Decides whether a book can be opened for reading, and words the refusal when it can't.
 * reader_support judges by what is stored here: protection first, then the format, and for MOBI
 * and AZW3 the state of the EPUB copy made from them. fetch_reading_copy first asks the service
 * for that copy and stores the answer, then gives the same judgement.
 */
#include "core/features/reader/support.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/api_client/books.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/library/files.h"
#include "core/features/library/library.h"

namespace features {
namespace {

using core::ErrorCategory;
using core::Failure;
using core::Id;
using model::Artefact;
using model::ArtefactKind;
using model::ArtefactStatus;
using model::BookFormat;
using model::ReaderSupport;

// A reason that isn't in the table counts as a plain failure, so a new one from the service still
// gives a verdict.
ReaderSupport::Verdict verdict_on(std::string_view reason) {
  constexpr std::pair<std::string_view, ReaderSupport::Verdict> verdicts[] = {
      {"drm", ReaderSupport::protected_},
      {"malformed", ReaderSupport::damaged},
      {"unsupported_content", ReaderSupport::unconvertible},
      {"not_convertible", ReaderSupport::unconvertible},
      {"too_large", ReaderSupport::too_large}};
  const auto* const found = std::ranges::find(verdicts, reason, [](const auto& each) { return each.first; });
  return found == std::end(verdicts) ? ReaderSupport::failed : found->second;
}

// A copy in the cache outweighs the stored state, and a failure in that state outweighs the book's
// own file. The file decides only when there is no state or a pending one.
ReaderSupport::Verdict verdict_on_copy(service::Account& account, const model::BookSummary& book) {
  if (cached_reading_copy(account, book)) return ReaderSupport::readable;
  if (const auto state = copy_state(account, book)) {
    if (state->status == ArtefactStatus::ready) return ReaderSupport::readable;
    if (state->status != ArtefactStatus::pending) return verdict_on(state->reason.value_or(""));
  }
  // A file that is here can be converted here.
  return cached_file(account, book.id) ? ReaderSupport::readable : ReaderSupport::preparing;
}

// The catch belongs to the whole function, so an ApiError from either call leaves in the reader's
// words; other failures pass as they are.
Artefact ask_for_copy(const ServiceCall& service, const Id& book, bool retry, const core::Stop& stop) try {
  const auto list =
      service.get<model::ArtefactList>(Errors::plain, "/v1/books/" + book.text() + "/artefacts", stop).artefacts;
  const auto copy = std::ranges::find(list, ArtefactKind::epub, &Artefact::kind);
  // A pending or failed copy is returned as it stands. A new one is requested when there is none,
  // or when a failed one is to be retried.
  if (copy != list.end() && !(retry && copy->status == ArtefactStatus::failed)) return *copy;
  return service.ask(Errors::plain, api_client::request_artefact(book, ArtefactKind::epub), stop).value;
} catch (const api_client::ApiError& error) { throw friendly(error); }

}  // namespace

bool is_read_from_copy(const std::optional<BookFormat>& format) {
  return format && (format->kind == BookFormat::mobi || format->kind == BookFormat::azw3);
}

ReaderSupport reader_support(service::Account& account, const Id& id) {
  const model::BookSummary book = library_book(account, id);
  const auto format = book_format(account, book);
  ReaderSupport support{.downloaded = is_downloaded(account, book)};
  if (book.protection) {
    support.verdict = ReaderSupport::protected_;
  } else if (is_read_from_copy(format)) {
    support.verdict = verdict_on_copy(account, book);
  } else if (format == BookFormat::pdf) {
    support.format = model::ReaderFormat::pdf;
  } else if (format ? format != BookFormat::epub && format != BookFormat::kepub : book.media_type.has_value()) {
    // With neither a format nor a media type nothing speaks against the book, and the verdict
    // stays as ReaderSupport sets it.
    support.verdict = ReaderSupport::unsupported;
    support.format_name = format ? core::upper(format->word()) : "These";
  }
  return support;
}

ReaderSupport fetch_reading_copy(const Context& context, service::Account& account, const Id& id, bool retry,
                                 const core::Stop& stop) {
  const model::BookSummary book = library_book(account, id);
  if (!book.protection && is_read_from_copy(book_format(account, book))) {
    const Artefact copy = ask_for_copy(context.service_for(account), id, retry, stop);
    const bool is_ready = copy.status == ArtefactStatus::ready;
    // One that was made here stays in use until the service has another.
    if (is_ready || !cached_reading_copy(account, book))
      save_copy_state(account, id, {book.blake3, copy.status, copy.reason, is_ready ? copy.version : std::nullopt});
  }
  // Judged from what is stored rather than from the answer, so that a copy made here still counts
  // when the service's failed.
  return reader_support(account, id);
}

StillPreparing::StillPreparing()
    : Failure(ErrorCategory::unavailable, "This book is still being prepared for reading. Try again in a moment.") {}

void refuse(const ReaderSupport& support) {
  // Readable can mean that the copy is ready at the service but not here yet, see verdict_on_copy;
  // so it is worded as a wait.
  if (support.verdict == ReaderSupport::readable || support.verdict == ReaderSupport::preparing) throw StillPreparing();
  const bool is_protected = support.verdict == ReaderSupport::protected_;
  // Relies on reader_message having words for each verdict that gets this far.
  throw Failure(is_protected ? ErrorCategory::forbidden : ErrorCategory::invalid_input, *reader_message(support));
}

Failure friendly(const Failure& failure) {
  // Logged before rewording, since most messages below drop the details. The category is kept for
  // callers that choose by it.
  core::log(core::Level::warn, "qvl_core", "reader request failed", {{"error", failure}});
  const ErrorCategory category = failure.error().category;
  switch (category) {
    case ErrorCategory::unauthenticated:
    case ErrorCategory::forbidden: return failure;
    case ErrorCategory::not_found: return {category, "That book isn't in your library."};
    case ErrorCategory::rate_limited:
    case ErrorCategory::unavailable:
      return {category, "Couldn't reach Quarrendel. Check your connection and try again."};
    case ErrorCategory::invalid_input:
    case ErrorCategory::conflict:
    case ErrorCategory::quota_exceeded:
    case ErrorCategory::internal: break;
  }
  return {category, "Something went wrong opening this book. Try again."};
}

}  // namespace features
