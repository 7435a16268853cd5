/*
 * Sends a file of highlights to the service as a job, then follows that job by polling until it
 * ends or the wait runs out. The two functions share no state: the second needs only the import's
 * id. A job that ends without failing is followed by a sync pass, which picks up the new
 * highlights.
 */
#include "core/features/highlights/import.h"

#include <algorithm>
#include <chrono>

#include "core/base/digest.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/invalid.h"
#include "core/features/sync/sync.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using core::ErrorCategory;
using model::HighlightImport;

// With a factor of 3/2 the pauses run 0.5 s, 0.75 s, 1.125 s and so on, up to the 5 s cap.
constexpr core::Clock::Time first_pause = 500ms, longest_pause = 5s, longest_wait = 600s;

std::string import_content_type(std::string_view filename, std::string_view bytes) {
  const std::string name = core::lower(filename);
  // The leading zip bytes win over the name: a zip called notes.md is sent as application/zip.
  if (bytes.starts_with("PK\x03\x04") || name.ends_with(".zip")) return "application/zip";
  if (name.ends_with(".md") || name.ends_with(".markdown")) return "text/markdown";
  return name.ends_with(".csv") ? "text/csv" : "application/octet-stream";
}

}  // namespace

HighlightImport start_highlight_import(const Context& context, std::string bytes, std::string_view filename,
                                       const core::Stop& stop) {
  if (const auto issue = model::highlight_file_issue(bytes.size())) throw invalid("file", *issue);
  // Key and type are taken from the bytes before the request moves them away. The id made from the
  // current time lets the same file be imported again later under another key.
  const std::string key =
      "hl-import-" + core::hex(core::blake3(bytes)).substr(0, 16) + "-" + core::Id::at(context.clock.unix_ms()).text();
  std::string type = import_content_type(filename, bytes);
  const api_client::Request request{.method = "POST",
                                    .address = "/v1/highlights/imports",
                                    .body = api_client::Body{std::move(type), std::move(bytes)},
                                    .idempotency_key = key};
  const auto account = context.core.session.account(stop);
  take_part(*account);
  try {
    return context.core.api.ask<HighlightImport>(request, context.credentials(*account, stop), stop).value;
  } catch (const api_client::ApiError& error) {
    if (error.status != 409) throw;
    throw core::Failure(ErrorCategory::conflict, "Another highlight import is still running. Wait for it to finish.");
  }
}

HighlightImport wait_for_highlight_import(const Context& context, const core::Id& id,
                                          const interface::HighlightsClient::ImportReport& report,
                                          const core::Stop& stop) {
  if (!id) throw invalid("import_id", "Not an import id.");
  const core::Clock::Time end = context.clock.now() + longest_wait;
  const auto account = context.core.session.account(stop);
  HighlightImport job;
  for (core::Clock::Time pause = first_pause;; pause = std::min(pause * 3 / 2, longest_pause)) {
    job =
        context.service_for(*account).get<HighlightImport>(Errors::plain, "/v1/highlights/imports/" + id.text(), stop);
    report(job);
    if (is_finished(job)) break;
    const core::Clock::Time left = end - context.clock.now();
    // Running out of time is no failure: the unfinished job is returned, without a sync.
    if (left <= 0ms) return job;
    // Cut to the time left, so that the last poll falls at the deadline.
    context.clock.sleep(std::min(pause, left), stop);
  }
  if (has_failed(job))
    throw core::Failure(ErrorCategory::internal, "The highlight import failed. Check the file and try again.");
  // The import itself is done by now, so a failed sync is logged and the job still returned.
  try {
    context.sync->pass([](model::Progress) {}, stop);
  } catch (const core::Failure& failure) {
    core::log(core::Level::warn, "qvl_core",
              "sync after highlight import failed; the next sync picks the highlights up", {{"error", failure.what()}});
  }
  return job;
}

}  // namespace features
