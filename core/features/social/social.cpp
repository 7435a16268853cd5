/*
 * Answers the app's calls about readers, works, reviews, quotes and the feed. Calls to the service
 * mostly run through `asking`, and their arguments are checked there before a request is sent. The
 * `cached` methods go through `local` and give what this computer has stored, without asking the
 * service. Work of several steps stands in free functions above the class. Changes between the
 * reader and another go through `relate`, which also empties the remembered people searches, since
 * those tell how the two stand.
 */
#include "core/interface/social.h"

#include <utility>

#include "core/api_client/profiles.h"
#include "core/api_client/reviews.h"
#include "core/base/log.h"
#include "core/base/merge.h"
#include "core/base/text.h"
#include "core/features/invalid.h"
#include "core/features/live_search.h"
#include "core/features/makers.h"
#include "core/features/social/avatars.h"
#include "core/features/social/profile_page.h"
#include "core/features/social/work_shelf.h"
#include "core/features/stored_pages.h"
#include "core/features/sync/sync.h"
#include "core/json/codec.h"
#include "core/model/social/content.h"
#include "core/model/social/forms.h"
#include "core/model/social/handle.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using core::Call;
using core::Id;
using model::Page;
using Cursor = std::optional<std::string>;
using Service = const Asking&;

// Gives the handle in its checked form, for use in an address.
std::string reader(const std::string& typed) { return valid(model::check_handle(typed)); }
std::string quote_address(const Id& quote) { return "/v1/social/quotes/" + valid("quote_id", quote).text(); }
constexpr std::string_view own_blocks = "social.blocked";  // a note in the cache
const char* put_or_delete(bool put) { return put ? "PUT" : "DELETE"; }

StoredPage stored_work(service::Account& account, const Id& work) {
  return {account, cache::PageKind::work_community, work.text()};
}
StoredPage stored_feed(service::Account& account) { return {account, cache::PageKind::timeline, ""}; }

void put_where_it_stands(const service::Account& account, model::FeedItem& item) {
  const auto reading = item.work ? work_reading(account, item.work->id) : std::nullopt;
  if (!reading) return;
  // An item the service knows no reading of gets one here, so the local shelf has a place to go.
  auto& mine = item.detail.mine ? *item.detail.mine : item.detail.mine.emplace();
  // `exchange` puts in the local shelf and gives back the old one. If they differ, the progress
  // belonged to the old shelf and is dropped: 40 percent of a book being read means nothing once
  // it is read here. If they agree, it stays.
  if (std::exchange(mine.shelf, reading->status) != reading->status) mine.progress_percent.reset();
}

// Drops items of a kind this app doesn't know, and lays the local reading state over the rest. It
// runs on what comes out of the store, not on what goes in, so a stored feed shows the shelves as
// they are now.
model::FeedPage known_items(const service::Account& account, model::FeedPage page) {
  std::erase_if(page.items, [](const auto& item) { return std::holds_alternative<model::UnknownItem>(item.kind); });
  for (model::FeedItem& item : page.items) put_where_it_stands(account, item);
  return page;
}

StoredPage stored_own_profile(service::Account& account) { return {account, cache::PageKind::profile_page, ""}; }

std::vector<std::string> blocked_here(const service::Account& account) {
  std::vector<std::string> handles;
  json::Error unread;
  // A note that can't be read counts as an empty list. It is cleared, as decoding may have filled
  // a part of it.
  if (!json::decode(account.cache->get_meta(own_blocks).value_or("[]"), handles, unread)) handles.clear();
  return handles;
}

void set_blocked(Service service, const std::string& handle, bool blocks) {
  try {
    // The service comes first. If it refuses, nothing on this computer has changed.
    service.send({.method = put_or_delete(blocks), .address = "/v1/social/me/blocks/" + handle});
  } catch (const api_client::ApiError& error) {
    if (blocks || error.status != 404) throw;  // else it was lifted on another computer
  }
  service::Account& account = *service.account;
  // Only a block drops the stored page and lists of people. Lifting one has nothing to hide.
  if (blocks) forget_reader(account, handle);
  const auto keep = [&](core::Stop) {  // one after the other, or of two at once one would be forgotten
    std::vector<std::string> handles = blocked_here(account);
    // Erased in either case, so blocking the same reader twice leaves one entry, at the end.
    std::erase(handles, handle);
    if (blocks) handles.push_back(handle);
    account.cache->set_meta(own_blocks, json::encode(handles));
  };
  try {
    // Waits with an empty stop and not with the call's own, as the service has taken the change
    // and the note should follow it.
    service.context.edits.start(keep).wait({});
  } catch (const core::Failure& error) {  // the service has taken it
    core::log(core::Level::warn, "qvl_core", "couldn't keep whom the reader blocks", {{"error", error}});
  }
}

// Known while the service is away too, else the reader's own posts would seem another's.
std::optional<model::MyProfile> my_profile(Service service) {
  const StoredPage stored = stored_own_profile(*service.account);
  try {
    return stored.load([&] { return service.ask_if_there(api_client::my_profile()); });
  } catch (const core::Failure& failure) {
    // Only a service that is away is answered from the store. Without a stored profile the failure
    // goes on, so the caller can tell "has no profile" from "couldn't find out".
    if (failure.error().category == core::ErrorCategory::unavailable)
      if (auto mine = stored.read<model::MyProfile>()) return mine;
    throw;
  }
}

model::MyProfile save_profile(Service service, model::ProfileInput typed, const model::ProfileInput& seen) {
  using Input = model::ProfileInput;
  // Checked before any request and the result thrown away, because the merge below needs the input
  // as it was typed.
  valid(model::clean_profile(typed));
  // The profile may have been changed elsewhere since the form was opened, so these four fields
  // are merged from what was seen, what was typed and what stands now. Without a profile at the
  // service there is nothing to merge with.
  if (const auto now = service.ask_if_there(api_client::my_profile()))
    typed = core::merged(seen, std::move(typed), model::profile_input(*now), &Input::handle, &Input::display_name,
                         &Input::bio, &Input::account_visibility);
  // Cleaned again, since the merge may have brought in values that the first check didn't see.
  const Input clean = valid(model::clean_profile(std::move(typed)));
  return stored_own_profile(*service.account).load([&] {
    return service.ask(api_client::save_profile({clean.handle, clean.display_name, clean.bio, clean.account_visibility,
                                                 clean.default_audience, clean.discoverable}));
  });
}

// Among many reviews the reader's own may stand pages below, where they would miss it and write another. Mostly the
// page has shown it before; else it is searched for where they have rated the work.
std::optional<model::Review> own_review(Service service, const Id& work, const model::WorkPage& page,
                                        const std::vector<model::Review>& shown_before) try {
  constexpr int most_pages = 10;
  const auto me = service.ask_if_there(api_client::my_profile());
  // Reads `me` without a test, so it may be called only after `!me` has been ruled out, as the
  // next line does first.
  const auto is_mine = [&](const model::Review& one) { return one.author.handle == me->handle; };
  if (!me || std::ranges::any_of(page.reviews, is_mine)) return {};
  // The stored copy only gives the id. The review is asked for again, as it may have been edited
  // or deleted since, and if it is gone the search goes on.
  if (const auto mine = std::ranges::find_if(shown_before, is_mine); mine != shown_before.end())
    if (auto stands = service.ask_if_there(api_client::review(mine->id))) return stands;
  // Without a rating the reader's reviews aren't paged through, which spares up to ten requests.
  if (!page.my_rating) return {};
  Cursor next;
  // Ten pages of 100 are the limit, so a review beyond the newest or first thousand the service
  // lists isn't found.
  for (int read = 0; read < most_pages; ++read) {
    auto mine = service.ask(api_client::user_page<model::Review>(me->handle, "/reviews", next, 100));
    for (model::Review& one : mine.items)
      if (one.work.id == work) return std::move(one);
    // Takes the next cursor and stops when there is none. Without the stop, an empty cursor would
    // ask for the first page again.
    if (!(next = std::move(mine.next_cursor))) break;
  }
  return {};
} catch (const core::Failure&) { return {}; }  // the others are there

model::WorkPage work_page(Service service, const Id& work) {
  const StoredPage stored = stored_work(*service.account, valid("work_id", work));
  // Read before `load`, which puts the new page in the place of the old. Without a stored page the
  // list is empty.
  const std::vector<model::Review> before = stored.read<model::WorkPage>().value_or(model::WorkPage()).reviews;
  return stored.load([&] {
    // The summary and the reviews are begun first and waited for after the rating, so the three
    // requests overlap.
    const auto summary =
        service.begin<model::RatingSummary>({{.address = api_client::work_address(work, "/rating-summary")}});
    const auto reviews = service.begin(api_client::work_reviews(work, {}, {}));
    model::WorkPage page{.my_rating = service.ask_if_there(api_client::my_rating(work))};
    page.summary = summary.wait(service.stop);
    auto first = reviews.wait(service.stop);
    page.reviews = std::move(first.items), page.next_cursor = std::move(first.next_cursor);
    // The reader's own review can be missing only if there are further pages. It is looked for if
    // they have rated the work or an earlier page with reviews was stored, and is then put on top.
    if (page.next_cursor && (page.my_rating || !before.empty()))
      if (auto mine = own_review(service, work, page, before))
        page.reviews.insert(page.reviews.begin(), *std::move(mine));
    return page;
  });
}

// The client the app holds for all of this. What it keeps itself is the context and the remembered
// people searches; pages, recent people and blocks belong to the account.
class Social final : public interface::SocialClient {
 public:
  explicit Social(const Context& context) : context_(context) {}

  Call<std::optional<model::MyProfile>> myProfile() override { return asking(context_, my_profile); }
  Call<model::MyProfile> saveProfile(model::ProfileInput input, model::ProfileInput seen) override {
    return asking(context_, [=](Service service) { return save_profile(service, input, seen); });
  }
  Call<model::Profile> profile(std::string handle) override {
    return asking(context_, [=](Service service) { return service.ask(api_client::profile(reader(handle))); });
  }
  Call<model::ProfilePageData> profilePage(std::string handle) override {
    return asking(context_, [=](Service service) { return profile_page(service, handle); });
  }
  std::optional<model::ProfilePageData> cachedProfilePage(const std::string& handle) override {
    return local([&](service::Account& account) { return cached_profile_page(account, handle); });
  }
  Call<PeoplePage> profilePeople(std::string handle, bool followers, Cursor cursor) override {
    return asking(context_, [=](Service service) { return profile_people(service, handle, followers, cursor); });
  }
  std::optional<PeoplePage> cachedProfilePeople(const std::string& handle, bool followers) override {
    return local([&](service::Account& account) { return cached_profile_people(account, handle, followers); });
  }
  std::optional<std::string> avatarURL(const std::string& handle, std::uint32_t pixels) override {
    return handle.empty() ? std::nullopt : std::optional(avatar_url(context_, handle, pixels));
  }
  Call<std::string> avatar(std::string url) override {
    return {context_.workers, [=, this](const core::Stop& stop) { return features::avatar(context_, url, stop); }};
  }

  Call<model::FollowStatus> follow(std::string handle) override {
    return relate(handle, [](Service service, const std::string& handle) {
      return service.ask<model::FollowResult>({.method = "PUT", .address = api_client::user_address(handle, "/follow")})
          .status;
    });
  }
  Call<void> unfollow(std::string handle) override {
    return relate(handle, [](Service service, const std::string& handle) {
      service.send({.method = "DELETE", .address = api_client::user_address(handle, "/follow")});
    });
  }
  Call<People> followRequests() override {
    return asking(context_,
                  [](Service service) { return service.get<PeoplePage>("/v1/social/me/follow-requests").items; });
  }
  Call<void> answerFollowRequest(std::string handle, bool approve) override {
    return relate(handle, [=](Service service, const std::string& handle) {
      const std::string address = "/v1/social/me/follow-requests/" + handle;
      // Approving posts to an address below the request, while refusing deletes the request
      // itself.
      service.send({.method = approve ? "POST" : "DELETE", .address = approve ? address + "/approve" : address});
    });
  }
  Call<void> setBlocked(std::string handle, bool blocked) override {
    return relate(handle, [=](Service service, const std::string& handle) { set_blocked(service, handle, blocked); });
  }
  std::vector<std::string> blockedHere() override { return local(blocked_here); }
  Call<void> setMuted(std::string handle, bool muted) override {
    return relate(handle, [=](Service service, const std::string& handle) {
      service.send({.method = put_or_delete(muted), .address = "/v1/social/me/mutes/" + handle});
    });
  }
  Call<void> report(model::ReportTargetType type, std::string target, model::ReportReason reason,
                    std::string note) override {
    return asking(context_, [=](Service service) {
      model::CreateReport report{type, target, reason};
      // A note of nothing but spaces is left out and not sent as text.
      if (!core::trim(note).empty()) report.note = valid("note", model::validate_note(note));
      service.send({.method = "POST",
                    .address = "/v1/social/reports",
                    .body = api_client::json_body(report),
                    .idempotency_key = service.new_key("report")});
    });
  }

  Call<model::PeopleSearchOutcome> searchPeople(std::string text) override {
    using Outcome = model::PeopleSearchOutcome;
    const auto query = model::normalize_people_query(text);
    // With nothing to look for, the running search is cancelled and an idle outcome returned at
    // once, without a worker.
    if (!query) return search_.cancel(), core::Result<Outcome>(Outcome{.kind = Outcome::idle});
    return search_.start(context_.workers, [=, this](const core::Stop& stop) {
      const Asking service(context_, Errors::social, stop);
      // A friend may join at any time: an answer is kept for its minute, and none that found nobody.
      const auto minute = context_.clock.now() / 1min;
      // In minute 812, a search for "Ann" under generation 3 has the key "3 812 ann". The next
      // minute makes another key, so the old answer is no longer found, nor is one from another
      // generation of the account.
      const std::string key =
          std::to_string(service.account->generation) + " " + std::to_string(minute) + " " + core::lower(*query);
      if (auto people = search_.recall(key)) return Outcome{*query, *std::move(people), true};

      // The pause comes after the look at remembered answers, so only a search that has to ask the
      // service waits.
      context_.clock.sleep(200ms, stop);
      // Taken before the request. If `relate` empties the searches while the answer is on its way,
      // this older count shows that the answer is out of date.
      const int emptied = search_.emptied();
      const auto found = service.get<Page<model::PersonResult>>(
          api_client::with_query("/v1/social/people/search", {{"q", query}, {"limit", "8"}}));
      if (!found.items.empty()) search_.remember(key, found.items, emptied);
      return Outcome{*query, found.items};
    });
  }
  void cancelPeopleSearch() override { search_.cancel(); }
  Call<std::vector<model::SuggestedPerson>> suggestedPeople(std::uint32_t limit) override {
    return asking(context_, [=](Service service) {
      return service
          .get<Page<model::SuggestedPerson>>(api_client::page_address("/v1/social/people/suggested", {}, limit))
          .items;
    });
  }
  Call<void> dismissSuggestion(std::string handle) override {
    return asking(context_, [=](Service service) {
      service.send({.method = "POST", .address = "/v1/social/people/suggested/" + reader(handle) + "/dismiss"});
    });
  }
  People recentPeople() override {
    return local([](service::Account& account) { return account.recent_people.list(); });
  }
  People addRecentPerson(model::ProfileSummary person) override {
    // If the account can't be reached, the list is this one person, not empty as `local` would
    // make it.
    return context_.now([&](service::Account& account) { return account.recent_people.add(person); })
        .value_or(People{person});
  }
  People removeRecentPerson(const std::string& handle) override {
    return local([&](service::Account& account) { return account.recent_people.remove(handle); });
  }
  void clearRecentPeople() override {
    // `local` needs a value to return, so an empty list is given after the clearing and then
    // ignored.
    local([](service::Account& account) { return account.recent_people.clear(), People(); });
  }

  Call<model::WorkPage> workPage(Id work) override {
    return asking(context_, [=](Service service) { return work_page(service, work); });
  }
  std::optional<model::WorkPage> cachedWorkPage(const Id& work) override {
    return local([&](service::Account& account) { return stored_work(account, work).read<model::WorkPage>(); });
  }
  Call<Page<model::Review>> moreReviews(Id work, std::string cursor) override {
    return asking(context_, [=](Service service) {
      return service.ask(api_client::work_reviews(valid("work_id", work), cursor, {}));
    });
  }
  Call<std::optional<model::RatingView>> rate(Id work, std::optional<std::int64_t> half_stars,
                                              std::optional<model::Audience> audience) override {
    return asking(context_, [=](Service service) -> std::optional<model::RatingView> {
      valid("work_id", work);
      // No stars means that the rating is taken back, and the answer is then no rating.
      if (!half_stars) return service.send(api_client::delete_my_rating(work)), std::nullopt;
      take_part(*service.account);  // a suggested match counts as confirmed, as it does by a review
      return service.ask(api_client::set_my_rating(work, {valid(model::check_rating(*half_stars)), audience}));
    });
  }
  Call<model::Review> review(Id id) override {
    return asking(context_, [=](Service service) { return service.ask(api_client::review(valid("review_id", id))); });
  }
  Call<model::Review> postReview(Id work, model::CreateReview draft, Id attempt) override {
    return asking(context_, [=](Service service) {
      valid("work_id", work);
      // Captured values can't be changed in this lambda, so the draft is copied before its body is
      // replaced with the checked one.
      model::CreateReview review = draft;
      review.body = valid("body", model::validate_review_body(draft.body)).body;
      if (draft.half_stars) valid(model::check_rating(*draft.half_stars));
      // Comes after the checks, so a draft that is refused here doesn't touch the account.
      take_part(*service.account);
      // The key is made from the work, the attempt and the review as it is sent. It is encoded
      // only after the body has been replaced, so it matches the request.
      return service.ask(api_client::post_review(
          work, review, service.new_key("review-" + work.text(), attempt, json::encode(review))));
    });
  }
  Call<model::Review> editReview(Id id, std::uint32_t version, model::CreateReview draft) override {
    return asking(context_, [=](Service service) {
      // The tag names the version the reader was editing, not the newest one, so the service can
      // notice that the review has changed in between.
      const std::string seen = model::etag({.id = valid("review_id", id), .version = version});
      const std::string body = valid("body", model::validate_review_body(draft.body)).body;
      return service.edit(
          api_client::edit_review(id, seen, {body, draft.spoiler, draft.audience, draft.comments_enabled}),
          [&] { return service.ask(api_client::review(id)); });
    });
  }
  Call<void> deleteReview(Id id) override {
    return asking(context_, [=](Service service) { service.send(api_client::delete_review(valid("review_id", id))); });
  }

  Call<model::Quote> quote(Id id) override {
    return asking(context_, [=](Service service) { return service.get<model::Quote>(quote_address(id)); });
  }
  Call<void> setQuoteLiked(Id id, bool liked) override {
    return asking(context_, [=](Service service) {
      service.send({.method = put_or_delete(liked), .address = quote_address(id) + "/like"});
    });
  }
  Call<void> deleteQuote(Id id) override {
    return asking(context_, [=](Service service) { service.send({.method = "DELETE", .address = quote_address(id)}); });
  }

  Call<model::FeedPage> feed(Cursor cursor) override {
    return asking(context_, [=](Service service) {
      const auto ask = [&] {
        return model::FeedPage{
            service.get<Page<model::FeedItem>>(api_client::page_address("/v1/social/feed/all", cursor, {}))};
      };
      // Only the first page is stored. Later ones are asked for directly, so they don't replace
      // it.
      return known_items(*service.account, cursor ? ask() : stored_feed(*service.account).load(ask));
    });
  }
  std::optional<model::FeedPage> cachedFeed() override {
    return local([](service::Account& account) {
      auto page = stored_feed(account).read<model::FeedPage>();
      return page ? std::optional(known_items(account, *std::move(page))) : std::nullopt;
    });
  }

 private:
  // What this computer has of the account, or nothing.
  template <class F, class T = std::invoke_result_t<const F&, service::Account&>>
  T local(const F& look) const {
    // Where there is no value, `T()` stands in: an empty optional, or a list without entries. So
    // each `look` must return something that can be made from nothing.
    return context_.now(look).value_or(T());
  }

  // A change between the reader and another. Searches tell how the two stand, so none from before its end is kept.
  template <class F, class T = std::invoke_result_t<const F&, Service, const std::string&>>
  Call<T> relate(const std::string& typed, F change) {
    return asking(context_, [=, this](Service service) {
      const std::string handle = reader(typed);
      // Emptied before the change, so a search made during it doesn't find an older answer. The
      // handle has been checked by then, so a mistyped one empties nothing.
      search_.empty();
      // A `shared_ptr` calls its deleter even when it holds null, which a `unique_ptr` wouldn't.
      // So the searches are emptied again when the lambda is left, also if `change` throws: the
      // service may have taken it all the same.
      const std::shared_ptr<void> at_end(nullptr, [this](void*) { search_.empty(); });
      return change(service, handle);
    });
  }

  const Context context_;
  LiveSearch<model::PersonResult> search_;  // its keys begin with the account's generation
};

}  // namespace

std::unique_ptr<interface::SocialClient> make_social(const Context& context) {
  return std::make_unique<Social>(context);
}

}  // namespace features
