/*
 * Builds the page shown of a reader, and the lists of their followers and of those they follow.
 * The profile is asked for first, and unless it is locked, six more requests fill the sections
 * side by side. Pages are stored under the kind and the handle, so that the `cached` functions can
 * show them without asking the service. When a profile turns out to be locked, or the service
 * refuses it, the stored lists of people are forgotten. `forget_reader` drops the page and both
 * lists.
 */
#include "core/features/social/profile_page.h"

#include <algorithm>

#include "core/api_client/profiles.h"
#include "core/api_client/shelves.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/invalid.h"
#include "core/features/stored_pages.h"
#include "core/model/social/forms.h"
#include "core/model/social/optimistic.h"

namespace features {
namespace {

using cache::PageKind;
using model::Page;
using model::ProfileSection;

constexpr std::uint32_t most_reading = 6, most_reviews = 3, most_read = 12, most_quotes = 3, most_lists = 4;
constexpr std::uint32_t people_a_page = 50;

StoredPage stored(service::Account& account, PageKind kind, std::string_view handle) {
  // Makes one key of all the ways to type a handle: " @Ann" and "ann" both give "ann". The spaces
  // must go first, or an @ behind them would stay.
  handle = core::trim(handle);
  while (handle.starts_with('@')) handle.remove_prefix(1);
  return {account, kind, core::lower(handle)};
}

StoredPage stored_people(service::Account& account, std::string_view handle, bool followers) {
  return stored(account, followers ? PageKind::followers : PageKind::following, handle);
}

void forget_people(service::Account& account, std::string_view handle) {
  for (const bool followers : {true, false}) stored_people(account, handle, followers).forget();
}

// Cuts the page to what is shown, and tells whether the reader has more.
template <class T>
bool keep_first(Page<T>& page, std::size_t most) {
  // Must be worked out before the cut, after which the size can't exceed `most`. With `most` at 3,
  // three items and a cursor mean there are more, and so do four items without one.
  const bool has_more = page.next_cursor || page.items.size() > most;
  page.items.resize(std::min(page.items.size(), most));
  return has_more;
}

void add_sections(const Asking& service, const std::string& handle, model::ProfilePageData& page) {
  // All six requests are begun before the first is waited for, so the page takes about as long as
  // its slowest section and not the sum of them.
  const auto reading = service.begin(api_client::user_shelf(handle, model::Shelf::reading, {}, most_reading));
  const auto reviews = service.begin(api_client::user_page<model::Review>(handle, "/reviews", {}, most_reviews));
  const auto read = service.begin(api_client::user_shelf(handle, model::Shelf::read, {}, most_read));
  const auto ratings = service.begin(api_client::user_page<model::RatingView>(handle, "/ratings", {}, most_read));
  // No limit is given, as hidden quotes are dropped below before the cut. Out of a page of just
  // three, fewer might be left to show.
  const auto quotes = service.begin(api_client::user_page<model::Quote>(handle, "/quotes", {}, {}));
  const auto lists = service.begin(api_client::user_lists(handle, {}));

  const auto section = [&]<class T>(ProfileSection which, const core::Work<Page<T>>& answer) -> Page<T> {
    try {
      return answer.wait(service.stop);
    } catch (const core::Failure& failure) {
      // Nothing found is an empty section, not a failed one.
      if (failure.error().category == core::ErrorCategory::not_found) return {};
      core::log(core::Level::debug, "qvl_core::profile_page", "profile section failed",
                {{"which", *json::to_value(which).text()}, {"error", failure}});
      // Two requests feed `read_recently`, so it can fail twice but is named once.
      if (!std::ranges::count(page.failed, which)) page.failed.push_back(which);
      return {};
    }
  };

  auto being_read = section(ProfileSection::currently_reading, reading);
  keep_first(being_read, most_reading);
  page.currently_reading = std::move(being_read.items);

  auto written = section(ProfileSection::reviews, reviews);
  page.more_reviews = keep_first(written, most_reviews);
  for (model::Review& review : written.items) page.reviews.push_back(model::preview_review(std::move(review)));

  // If only one of the two answers fails, the other still fills the section.
  const auto finished = section(ProfileSection::read_recently, read);
  page.read_recently =
      model::merge_read_and_rated(finished.items, section(ProfileSection::read_recently, ratings).items, most_read);

  auto shared = section(ProfileSection::quotes, quotes);
  std::erase_if(shared.items,
                [](const auto& each) { return each.moderation_state != model::ModerationState::visible; });
  keep_first(shared, most_quotes);
  page.quotes = std::move(shared.items);

  auto kept = section(ProfileSection::lists, lists);
  page.more_lists = keep_first(kept, most_lists);
  page.lists = std::move(kept.items);
}

}  // namespace

model::ProfilePageData profile_page(const Asking& service, const std::string& typed) {
  const std::string handle = valid(model::check_handle(typed));
  try {
    return stored(*service.account, PageKind::profile_page, handle).load([&] {
      model::ProfilePageData page{service.ask(api_client::profile(handle))};
      page.locked = model::profile_is_locked(page.profile);
      // A locked profile gets no sections, and lists of people stored while it was open must not
      // be shown any longer.
      page.locked ? forget_people(*service.account, handle) : add_sections(service, handle, page);
      return page;
    });
  } catch (const core::Failure& failure) {
    // Other failures leave the stored lists readable.
    if (failure.error().is_refusal()) forget_people(*service.account, handle);
    throw;
  }
}

std::optional<model::ProfilePageData> cached_profile_page(service::Account& account, const std::string& handle) {
  return stored(account, PageKind::profile_page, handle).read<model::ProfilePageData>();
}

Page<model::ProfileSummary> profile_people(const Asking& service, const std::string& typed, bool followers,
                                           const std::optional<std::string>& cursor) {
  const std::string handle = valid(model::check_handle(typed));
  const auto ask = [&] {
    return service.ask(api_client::user_page<model::ProfileSummary>(handle, followers ? "/followers" : "/following",
                                                                    cursor, people_a_page));
  };
  // Only the first page is stored. A later one would overwrite it under the same key.
  return cursor ? ask() : stored_people(*service.account, handle, followers).load(ask);
}

std::optional<Page<model::ProfileSummary>> cached_profile_people(service::Account& account, const std::string& handle,
                                                                 bool followers) {
  return stored_people(account, handle, followers).read<Page<model::ProfileSummary>>();
}

void forget_reader(service::Account& account, const std::string& handle) {
  stored(account, PageKind::profile_page, handle).forget();
  forget_people(account, handle);
}

}  // namespace features
