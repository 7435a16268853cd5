/*
 * Serves the reader's timeline: likes, saved quotes, shared progress, suggestions and the discover
 * page. Each call hands a function to asking, which gives it the Service that sends the requests;
 * input is checked inside that function, before the request that uses it. Sharing progress is the
 * longest path: it builds a status, fills in the date and audience from what is known here and on
 * the service, sends it and then records that the status was told.
 */
#include <algorithm>

#include "core/api_client/addresses.h"
#include "core/api_client/profiles.h"
#include "core/api_client/shelves.h"
#include "core/features/asking.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/social/work_shelf.h"
#include "core/features/sync/sync.h"
#include "core/interface/timeline.h"
#include "core/model/social/content.h"
#include "core/model/social/forms.h"
#include "core/model/social/reasons.h"
#include "core/model/timeline/discover_page.h"

namespace features {
namespace {

using core::Call;
using core::ErrorCategory;
using core::Id;
using Service = const Asking&;

constexpr std::uint32_t discovered_per_section = 12;

// `things` is the plural path segment, such as "reviews"; liking and unliking differ only in the
// method.
void like(Service service, const std::string& things, const Id& id, bool liked) {
  service.send({.method = liked ? "PUT" : "DELETE", .address = "/v1/social/" + things + "/" + id.text() + "/like"});
}

std::string suggestion_address(const std::string& id) {
  if (!model::is_suggestion_id(id))
    throw core::Failure(ErrorCategory::not_found, "That suggestion isn’t available any more.");
  std::string address = "/v1/social/feed/suggestions/" + api_client::segment(id);
  // segment() escapes the colon, and this puts it back: "a%3Ab" becomes "a:b". Each round removes
  // one escape and adds none, so the loop ends.
  for (std::size_t at; (at = address.find("%3A")) != std::string::npos;) address.replace(at, 3, ":");  // stays plain
  return address;
}

// 100 % puts the work on the read shelf and sends no percentage; anything less means reading. So
// 42 is sent as 42, -5 as 0, and 101 is an error.
model::PutReadingStatus progress_post(int percent, const std::optional<std::string>& note) {
  if (percent > 100) throw invalid("percent", "Progress is 0 to 100 %.");
  if (const auto error = model::check_progress_note(note.value_or("")).error) throw invalid("note", *error);
  return {.shelf = percent == 100 ? model::Shelf::read : model::Shelf::reading,
          .progress_percent = percent == 100 ? std::nullopt : std::optional<std::int64_t>(std::max(percent, 0)),
          .announce = true,
          .note = valid("note", model::validate_progress_note(note, true))};
}

// Whoever shares a post means it to be seen, also of a book that came with a private import.
std::optional<model::Audience> audience_of_post(Service service, const Id& work,
                                                std::optional<model::Audience> audience) {
  // The first source that knows an audience wins: the one handed in, the work's status on the
  // service, then the profile's default. Each request is made only if the step before gave
  // nothing, and the result stays empty if none does.
  if (!audience)
    if (const auto status = service.ask_if_there(api_client::my_work_shelf(work))) audience = status->audience;
  if (!audience)
    if (const auto me = service.ask_if_there(api_client::my_profile())) audience = me->default_audience;
  // Private is widened to followers wherever it came from, also from the profile's default.
  return audience == model::Audience::private_ ? model::Audience::followers : audience;
}

class Timeline final : public interface::TimelineClient {
 public:
  explicit Timeline(const Context& context) : context_(context) {}

  Call<void> setLiked(model::FeedItem item, bool liked) override {
    // The actions are worked out before the call starts, so only they are captured and not the
    // whole item. A review goes before a quote and a quote before an activity; an item with none
    // of these can't be liked.
    return asking(context_, [liked, actions = model::timeline_actions(item)](Service service) {
      if (actions.review_id) return like(service, "reviews", valid("review_id", *actions.review_id), liked);
      if (actions.quote_id) return like(service, "quotes", valid("quote_id", *actions.quote_id), liked);
      if (!actions.activity_id) throw core::Failure(ErrorCategory::not_found, "This can't be liked yet.");
      like(service, "activities", valid("activity_id", *actions.activity_id), liked);
    });
  }
  Call<void> setActivityLiked(Id activity, bool liked) override {
    return asking(context_,
                  [=](Service service) { like(service, "activities", valid("activity_id", activity), liked); });
  }
  Call<void> saveQuoteToHighlights(Id quote) override {
    return asking(context_, [=](Service service) {
      // The service will write the highlight into the library, so this has to come before the
      // request.
      take_part(*service.account);
      service.send({.method = "POST", .address = "/v1/social/quotes/" + valid("quote_id", quote).text() + "/save"});
    });
  }
  Call<void> shareProgress(Id work, int percent, std::optional<std::string> note) override {
    // The clock is captured by reference under its own name; naming context_ inside would tie the
    // function to this Timeline object instead.
    return asking(context_, [=, &clock = context_.clock](Service service) {
      valid("work_id", work);
      model::PutReadingStatus post = progress_post(percent, note);
      const auto now = where_it_stands(*service.account, clock, work, {});
      // A finishing date holds only for the same shelf. Sharing 100 % for a work that already
      // stands as read keeps its date, while one still being read brings none along.
      if (now && now->shelf == post.shelf) post.finished_on = now->finished_on;
      // An audience kept from before the work was made private is the first choice, ahead of what
      // the service says now.
      post.audience = audience_of_post(service, work, FormerAudience(*service.account->cache, work).get());
      take_part(*service.account);
      service.ask(api_client::set_work_shelf(work, post));
      // Reached only when the request has returned, so a failed one isn't recorded as told.
      has_told_status(*service.account->cache, work);
    });
  }

  Call<std::vector<model::FeedSuggestionCard>> feedSuggestions() override {
    return asking(context_, [](Service service) {
      std::vector<model::FeedSuggestionCard> cards;
      // A suggestion that gives no card is left out, so the list may be shorter than the answer.
      for (const auto& suggestion : service.get<model::FeedSuggestions>("/v1/social/feed/suggestions").items)
        if (auto card = model::suggestion_card(suggestion)) cards.push_back(*std::move(card));
      return cards;
    });
  }
  Call<void> dismissFeedSuggestion(std::string id) override {
    return asking(context_, [=](Service service) {
      service.send({.method = "POST", .address = suggestion_address(id) + "/dismiss"});
    });
  }
  Call<model::Discover> discover() override {
    return asking(context_, [](Service service) {
      return model::discover_page(
          service.get<model::Discover>(api_client::page_address("/v1/discover", {}, discovered_per_section)));
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::TimelineClient> make_timeline(const Context& context) {
  return std::make_unique<Timeline>(context);
}

}  // namespace features
