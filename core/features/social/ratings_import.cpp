/*
 * Brings ratings from CSV files into the reader's profile, as private ones. Each file becomes an
 * import of its own, which is started, followed to its end and then published. Failures of the
 * service become notes for the reader, so one file doesn't stop the next. A set of files that went
 * through without a note or a rate limit is remembered in the cache and not sent again.
 */
#include "core/api_client/imports.h"
#include "core/base/digest.h"
#include "core/base/words.h"
#include "core/features/social/history_import.h"
#include "core/model/social/import_texts.h"

namespace features {

static std::string note_of(const core::CoreError& error, bool has_begun) {
  if (error.is_profile_required()) return "Ratings need a reader profile. Create one, then import again to bring them.";
  // Only a conflict at the start means that another import is running. Once this one has begun, a
  // conflict gets the general text.
  if (!has_begun && error.category == core::ErrorCategory::conflict)
    return "Another import is still running. Import again later to bring your ratings.";
  return "Ratings weren't brought: " + readable(error);
}

// While the service can't be asked, it goes on by itself.
static model::ImportSummary end_of_import(const Asking& service, const core::Id& import) try {
  return follow_import(service, import, {}, {});
} catch (const core::Failure& failure) {
  if (failure.error().category != core::ErrorCategory::unavailable) throw;
  return {.state = model::ImportState::running};
}

static ImportedRatings import_one(const Asking& service, const std::string& csv) {
  constexpr auto audience = model::Audience::private_;
  ImportedRatings ratings;
  try {
    // Kept before the import is followed, so the handler below can tell a failed start from a
    // later failure.
    ratings.import = start_import(service, csv, model::ImportFormat::generic, audience).id;
    const model::ImportSummary summary = end_of_import(service, *ratings.import);
    if (model::is_active(summary)) {
      ratings.note = "Your ratings are still being imported. They land on your books by themselves as they're matched.";
      return ratings;
    }
    ratings.added = summary.published;
    // What is matched still has to be published. With 5 published already and 3 matched, of which
    // 2 go through, `added` is 7.
    if (summary.matched > 0) {
      const model::PublishResult result = service.ask(api_client::publish_import(*ratings.import, audience));
      ratings.added += result.published;
      ratings.rate_limit = result.rate_limited;
    }
    if (summary.unmatched == 1)
      ratings.note =
          "1 rating needs a look: its book wasn't found for sure. Check it in Settings under Reading Profile.";
    else if (summary.unmatched > 1)
      ratings.note =
          std::to_string(summary.unmatched) +
          " ratings need a look: their books weren't found for sure. Check them in Settings under Reading Profile.";
  } catch (const core::Failure& failure) { ratings.note = note_of(failure.error(), ratings.import.has_value()); }
  return ratings;
}

ImportedRatings import_ratings(const Asking& service, const std::vector<std::string>& files) {
  cache::Cache& cache = *service.account->cache;
  const std::string before = cache.get_meta(brought_ratings).value_or("");  // also of other libraries
  const std::string brought = core::hex(core::blake3(core::joined(files, "")));
  // The note holds the digests of the files, a bar, then the ids of the imports. After "A|1", a
  // second set with digest B and import 2 gives "BA|12", so the bar is added only the first time.
  std::string imports = before.contains('|') ? "" : "|";
  ImportedRatings all;
  if (before.contains(brought)) return all;
  for (const std::string& csv : files) {
    const ImportedRatings ratings = import_one(service, csv);
    all.added += ratings.added;
    if (ratings.import) imports += ratings.import->text();
    // A file without a note doesn't replace one that has a note. Of several with notes, the last
    // is told.
    if (ratings.note || !all.note) all.import = ratings.import, all.note = ratings.note;
    if (ratings.rate_limit) all.rate_limit = ratings.rate_limit;
  }
  // Otherwise the set isn't remembered, and the next run sends all its files again.
  if (!all.note && !all.rate_limit) cache.set_meta(brought_ratings, brought + before + imports);
  return all;
}

}  // namespace features
