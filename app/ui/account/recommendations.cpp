/*
 * Offers one switch for personal recommendations and keeps it in step with the service. The switch
 * moves at once and the request follows; a failure moves it back and shows why. Reading and saving
 * must not overlap, or an older answer could undo a newer choice.
 */
#include "app/ui/account/recommendations.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "app/ui/timeline/discover_model.h"
#include "core/interface/timeline.h"
#include "core/model/timeline/discover_page.h"

namespace app {
namespace {

// Whether the service picks books for this reader, or only names what is popular.
class RecommendationSettingsModel final : public AccountModel {
 public:
  explicit RecommendationSettingsModel(LibraryModel& library)
      : library_(library), client_(*library.clients.recommendations) {}

  // The switch begins as on merely to have a value; until `loaded` is set it is disabled, so
  // nobody can act on that guess.
  Prop<bool> personalized{true}, loaded{false}, isSaving{false};
  Prop<std::optional<std::string>> errorMessage{};

  void load() {
    // During a save nothing is read, as the answer might still hold the old choice.
    if (!isSaving.peek()) job_.run(client_.recommendationSettings(), [this](const Answer& now) { take(now); });
  }
  void setPersonalized(bool on) {
    // Only a real change passes, one at a time. The way back after a failure relies on this:
    // turning off fails, and `!on` is the true that was there before.
    if (on == personalized.peek() || isSaving.peek()) return;
    personalized = on;
    isSaving = true;
    job_.cancel();  // what is being read is older
    library_.get<Posts>().run(client_.setPersonalizedRecommendations(on), [this, on](const Answer& now) {
      isSaving = false;
      if (now)
        library_.get<DiscoverModel>().load();  // which shows what was picked by the old choice
      else
        personalized = !on;
      // After a success this takes the value the service reports, which has the last word over the
      // one asked for.
      take(now);
    });
  }

 private:
  using Answer = core::Result<model::RecommendationSettings>;
  void take(const Answer& now) {
    // A cancelled call says nothing about the service, so the message and the values stay.
    if (!now && now.error().is_cancelled()) return;
    if (!now) return errorMessage.set(readable(now.error()));
    personalized = now->personalized;
    loaded = true;
    errorMessage = std::nullopt;
  }

  LibraryModel& library_;
  interface::RecommendationsClient& client_;
  Job job_;
};

}  // namespace

View RecommendationSettingsSection(LibraryModel& library) {
  // This must come before the model is fetched, since its constructor dereferences the client.
  if (!library.clients.recommendations) return {};
  RecommendationSettingsModel& setting = library.get<RecommendationSettingsModel>();
  const model::RecommendationSettingLabels labels = model::recommendation_setting_labels();
  const Binding<bool> on{[&setting] { return *setting.personalized; },
                         [&setting](bool now) { setting.setPersonalized(now); }};
  const View row = VStack(
      {.align = Leading},
      {Toggle(labels.title, on).disabled(!setting.loaded || setting.isSaving).tag("recommendations-personalized"),
       Text(labels.footnote).font(Caption).color(QvlColor::inkSecondary).fixed(false, true),
       If(*setting.errorMessage, [&](const std::string& why) {
         // Once a value is known the switch remains usable and the message is enough; before that,
         // the reader needs a way to load again.
         return setting.loaded ? IssueLabel(why).live() : LoadFailure(why, [&setting] { setting.load(); });
       })});
  return Section(
      "Recommendations",
      {row.padding(Vertical, 4).task(std::pair(&setting, *library.sync.returns), [&setting] { setting.load(); })});
}

}  // namespace app
