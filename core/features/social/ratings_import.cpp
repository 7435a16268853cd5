#include "core/api_client/imports.h"
#include "core/base/digest.h"
#include "core/features/social/history_import.h"
#include "core/model/social/import_texts.h"

namespace features {

static std::string note_of(const core::CoreError& error, bool has_begun) {
  if (error.is_profile_required()) return "Ratings need a reader profile. Create one, then import again to bring them.";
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

ImportedRatings import_ratings(const Asking& service, const std::string& csv) {
  constexpr auto audience = model::Audience::private_;
  const std::string digest = core::hex(core::blake3(csv));
  ImportedRatings ratings;
  if (service.account->cache->get_meta(brought_ratings).value_or("").starts_with(digest)) return ratings;
  try {
    ratings.import = start_import(service, csv, model::ImportFormat::generic, audience).id;
    const model::ImportSummary summary = end_of_import(service, *ratings.import);
    if (model::is_active(summary)) {
      ratings.note = "Your ratings are still being imported. They land on your books by themselves as they're matched.";
      return ratings;
    }
    ratings.added = summary.published;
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
    if (!ratings.note && !ratings.rate_limit)
      service.account->cache->set_meta(brought_ratings, digest + ratings.import->text());
  } catch (const core::Failure& failure) { ratings.note = note_of(failure.error(), ratings.import.has_value()); }
  return ratings;
}

}  // namespace features
