/*
 * Fetches recommended books and passes on what the reader thinks of them, along with the setting
 * for personalized ones. Every method is a single request run through asking, and the answer goes
 * to the caller as the service gave it. Nothing is stored here, so the service alone holds the
 * feedback and the setting.
 */
#include "core/api_client/addresses.h"
#include "core/features/asking.h"
#include "core/features/makers.h"
#include "core/interface/timeline.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using model::RecommendationSettings;
using Service = const Asking&;

// An empty id stands for a book without a catalog entry. The check runs while the request is being
// built, so nothing is sent for such a book.
Id in_catalog(const Id& work) {
  if (!work) throw core::Failure(core::ErrorCategory::not_found, "That book isn't in the catalog.");
  return work;
}

class Recommendations final : public interface::RecommendationsClient {
 public:
  explicit Recommendations(const Context& context) : context_(context) {}

  // Without a cursor the first page is meant; the cursor is handed on unread.
  Call<model::RecommendationPage> recommendations(std::optional<std::string> cursor, std::uint32_t limit) override {
    return asking(context_, [=](Service service) {
      return service.get<model::RecommendationPage>(api_client::page_address("/v1/recommendations", cursor, limit));
    });
  }
  Call<void> notInterested(Id work) override {
    return asking(context_, [=](Service service) {
      service.send({.method = "POST",
                    .address = "/v1/recommendations/feedback",
                    .body = api_client::json_body(model::PostRecommendationFeedback{in_catalog(work)})});
    });
  }
  // The work goes into the address here, whereas notInterested sends it in the body.
  Call<void> undoNotInterested(Id work) override {
    return asking(context_, [=](Service service) {
      service.send({.method = "DELETE", .address = "/v1/recommendations/feedback/" + in_catalog(work).text()});
    });
  }
  Call<RecommendationSettings> recommendationSettings() override {
    return asking(context_,
                  [](Service service) { return service.get<RecommendationSettings>("/v1/recommendations/settings"); });
  }
  // Returns the settings from the service's answer, not an echo of `on`.
  Call<RecommendationSettings> setPersonalizedRecommendations(bool on) override {
    return asking(context_, [=](Service service) {
      return service.ask<RecommendationSettings>({.method = "PUT",
                                                  .address = "/v1/recommendations/settings",
                                                  .body = api_client::json_body(model::PutRecommendationSettings{on})});
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::RecommendationsClient> make_recommendations(const Context& context) {
  return std::make_unique<Recommendations>(context);
}

}  // namespace features
