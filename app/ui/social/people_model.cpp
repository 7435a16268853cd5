/*
 * Runs the search for readers, the list of recent ones and the suggestions of whom to follow. A
 * change of the text starts a search, and its answer is stored as the service gave it, with the
 * moment it was asked for. What is shown is worked out anew on each read by laying the reader's
 * wishes over that, so a follow, mute, block or dismissal counts without another request. The
 * highlight is an index into the list in sight, results or recent readers.
 */
#include "app/ui/social/people_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "core/base/text.h"
#include "core/interface/social.h"
#include "core/model/social/handle.h"
#include "core/model/social/optimistic.h"

namespace app {

static WishKey<bool> dismissedKey(const std::string& handle) { return {"dismissed/" + handle}; }

PeopleModel::PeopleModel(LibraryModel& library)
    : social(library.get<SocialModel>()), recent(social.client.recentPeople()) {
  text.react([this] { search(); });
}

// Does two things: it corrects the follow status in place, and it returns whether the person may
// be shown at all.
bool PeopleModel::layWishesOver(model::PersonResult& person, Wishes::Moment asked) const {
  person.relationship.following = social.following(person.handle, person.relationship.following, asked);
  return !social.hides(person.handle, asked);
}

// --- Search

bool PeopleModel::isSearching() const { return !core::trim(*text).empty(); }

PeopleModel::SearchPhase PeopleModel::phase() const {
  // Derived and not stored, since a mute or block can empty the list later. With one hit who is
  // then blocked, the phase turns from results to none without a new search.
  return phase_ == SearchPhase::results && results().empty() ? SearchPhase::noResults : *phase_;
}

std::vector<model::PersonResult> PeopleModel::results() const {
  std::vector<model::PersonResult> shown;
  // Each person is copied, so the stored answer stays as the service gave it and a withdrawn wish
  // leaves no trace in it.
  for (model::PersonResult person : results_->people)
    if (layWishesOver(person, results_->asked)) shown.push_back(std::move(person));
  return shown;
}

void PeopleModel::search() {
  highlighted = std::nullopt;
  searching_.cancel();
  const auto rest = [this] {
    phase_ = SearchPhase::idle;
    results_.set({});
  };
  if (!isSearching()) {
    social.client.cancelPeopleSearch();
    return rest();
  }
  // Hits of the earlier text stay in sight until the new answer comes. Only with nothing to show
  // does the phase turn to searching.
  if (results().empty()) phase_ = SearchPhase::searching;
  searching_.run(social.client.searchPeople(text.peek()),
                 [this, rest, asked = social.library.wishes.now()](core::Result<model::PeopleSearchOutcome> found) {
                   if (!found) {
                     if (!found.error().is_cancelled()) failure = readable(found.error()), phase_ = SearchPhase::failed;
                     return;
                   }
                   if (found->kind == model::PeopleSearchOutcome::superseded) return;
                   if (found->kind == model::PeopleSearchOutcome::idle) return rest();
                   resultsQuery = std::move(found->query);
                   results_.set({std::move(found->items), asked});
                   phase_ = SearchPhase::results;
                   // A highlight of 4 is dropped when only 3 are found. No highlight compares as
                   // less than any number, so it passes through unchanged.
                   if (highlighted.peek() >= results().size()) highlighted = std::nullopt;
                 });
}

void PeopleModel::clear() {
  text = "";
  highlighted = std::nullopt;
}

void PeopleModel::moveHighlight(int step) {
  // Signed, so an empty list gives -1 and not a huge index.
  const long last = long(isSearching() ? results().size() : recent.peek().size()) - 1;
  if (last < 0) return;
  const auto& now = highlighted.peek();
  // With three rows and no highlight, a step down picks 0 and a step up picks 2. From 2, another
  // step down stays at 2, as the ends don't wrap round.
  highlighted = std::size_t(now ? std::clamp(long(*now) + step, 0L, last) : step > 0 ? 0 : last);
}

void PeopleModel::activateHighlighted() {
  const auto chosen = highlighted.peek();
  if (!isSearching()) {
    // The index is checked because `removeRecent` shortens the list and leaves the highlight where
    // it was.
    if (chosen && *chosen < recent.peek().size()) open(model::ProfileSummary(recent.peek()[*chosen]));
    return;
  }
  const auto found = results();
  // Until the answer comes, those in sight were found for fewer letters: only who was chosen among them is meant.
  if (!chosen && *resultsQuery != model::normalize_people_query(text.peek())) return;
  if (found.empty()) {  // no search finds whom the reader has blocked, and the block is lifted on their page
    const std::string_view typed = core::trim(text.peek());
    // Only text with an "@" is taken as a handle: "@ann" can open a page, while "ann" without hits
    // does nothing.
    const auto handle = typed.starts_with('@') ? model::lookup_handle(typed) : std::nullopt;
    return handle ? social.library.navigation.openProfile(*handle) : void();
  }
  // Without a highlight the first hit is meant. The list isn't empty here, so `size() - 1` can't
  // wrap, and a highlight of 4 among 3 hits falls back to 2.
  const model::PersonResult& person = found[std::min(chosen.value_or(0), found.size() - 1)];
  open({person.handle, person.display_name});
}

void PeopleModel::open(const model::ProfileSummary& person) {
  recent = social.client.addRecentPerson(person);
  social.library.navigation.openProfile(person.handle);
}

void PeopleModel::removeRecent(const std::string& handle) { recent = social.client.removeRecentPerson(handle); }

void PeopleModel::clearRecent() {
  social.client.clearRecentPeople();
  recent.set({});
  highlighted = std::nullopt;
}

// --- Following and suggestions

void PeopleModel::toggleFollow(const model::PersonResult& person) {
  social.toggleFollow(person.handle, person.relationship.following, person.account_visibility);
}

void PeopleModel::loadSuggestions(std::uint32_t limit) {
  suggesting_.cancel();
  suggesting_.run(social.client.suggestedPeople(limit),
                  [this, asked = social.library.wishes.now()](core::Result<std::vector<model::SuggestedPerson>> all) {
                    if (!all && all.error().is_cancelled()) return;
                    // A failed load counts as loaded with no suggestions, while a cancelled one
                    // changes nothing.
                    suggestions_.set({std::move(all).value_or(std::vector<model::SuggestedPerson>()), asked});
                    suggestionsLoaded = true;
                  });
}

std::vector<model::SuggestedPerson> PeopleModel::suggestions() const {
  return shown(suggestions_->people, suggestions_->asked);
}

std::vector<model::SuggestedPerson> PeopleModel::shown(const std::vector<model::SuggestedPerson>& said,
                                                       Wishes::Moment asked) const {
  std::vector<model::SuggestedPerson> shown;
  for (model::SuggestedPerson one : said)
    if (layWishesOver(one.person, asked) && !social.library.wishes.shown(dismissedKey(one.person.handle), false, asked))
      shown.push_back(std::move(one));
  return shown;
}

std::vector<model::SuggestedPerson> PeopleModel::starterSet() const {
  constexpr std::size_t most = 5;
  auto set = suggestions();
  // Filtered before it is cut: of eight suggestions with two followed, five remain, and of six
  // with two followed, four.
  std::erase_if(set, [](const auto& one) { return one.person.relationship.following != model::FollowStatus::none; });
  set.resize(std::min(set.size(), most));
  return set;
}

void PeopleModel::followAll() {
  // The set is worked out once, before the first follow changes it. It holds only readers not
  // followed, so the toggle can't unfollow anyone.
  for (const model::SuggestedPerson& one : starterSet()) toggleFollow(one.person);
}

void PeopleModel::dropFollowed(std::vector<model::SuggestedPerson>& all) const {
  std::erase_if(all, [this](const model::SuggestedPerson& one) {
    // Any status but none drops the suggestion. Blocked readers read as none and stay in the list,
    // but `shown` leaves them out.
    return social.following(one.person.handle, one.person.relationship.following, 0) != model::FollowStatus::none;
  });
}

void PeopleModel::dropFollowed() {
  suggestions_.edit([this](auto& said) { dropFollowed(said.people); });
}

void PeopleModel::dismiss(const std::string& handle) {
  // The suggestion stays in the stored list, and `shown` passes over it because of this wish.
  social.library.wishes.want(
      dismissedKey(handle), true,
      WishRequest(std::string(model::phrase(model::OptimisticAction::dismiss_suggestion)), [&client = social.client,
                                                                                            handle] {
        return client.dismissSuggestion(handle);
      }).withoutRetry());
}

}  // namespace app
