/*
 * Leads a reader through the first steps: `flow_` decides which step comes next, and the code here
 * does the work behind each button. A press enters primary(), which mostly hands a call to work().
 * That sets `busy`, and on success the way leads to advance(), which moves the flow, lets show()
 * prepare the new step and calls `finished_` at the end. A failure goes to fail() and leaves the
 * step where it is. Reading a calibre library, asking for the goal and following people have jobs
 * of their own, so they do not set `busy`.
 */
#include "app/ui/onboarding/model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/calibre_import.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/interface/account.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"

namespace app {

using model::StepOutcome;

static core::Day today(const LibraryModel& library) { return core::local_day(library.surroundings.clock.unix_ms()); }

// Without a calibre client the list is empty, which also tells the flow that no calibre library
// was found.
static std::vector<std::string> calibreFolders(interface::CalibreClient* client) {
  std::vector<std::string> folders;
  if (client)
    for (const model::CalibreCandidate& found : client->findCalibreLibraries()) folders.push_back(found.path);
  return folders;
}

// The initializers depend on the order of declaration in the class: `flow_` reads `year`,
// `calibreLibraries` and, through hasProfile(), `profile_`, so these must be declared before it.
// The account's user must be present, as it is dereferenced without a check.
OnboardingModel::OnboardingModel(LibraryModel& library, model::OnboardingPlatform platform, bool hasPasskey,
                                 NotificationPermission& notifications, Action finished)
    : year(int(std::chrono::year_month_day(today(library)).year())),
      calibreLibraries(calibreFolders(library.clients.calibre)),
      books(library.clients.catalog_search),
      people(library.clients.social ? std::make_unique<PeopleModel>(library) : nullptr),
      library_(library),
      clients_(library.clients),
      notifications_(notifications),
      finished_(std::move(finished)),
      profile_(people ? people->social.me.peek() : std::nullopt),
      flow_({.platform = platform,
             .has_profile = hasProfile(),
             .can_ask_notifications = notifications.canAsk(),
             .year = year,
             .has_passkey = hasPasskey,
             .seen_version = library.account.user.peek()->onboarding_version,
             .calibre_found = !calibreLibraries.peek().empty()}),
      beat_(library.surroundings.after) {
  const model::Me& me = *library.account.user.peek();
  if (const auto& profile = profile_.peek()) {
    handle = profile->handle, displayName = profile->display_name, visibility = profile->account_visibility;
  } else {
    displayName = me.display_name.value_or("");
    handle = model::suggest_handle(displayName.peek(), me.email.value_or(""));
    // Keeps the suggestion as it was before the reader edits it. saveProfile() passes it along as
    // the state the reader started from when there is no stored profile.
    offered_ = {handle.peek(), displayName.peek()};
  }
  // Set before the handlers below are registered, so the first folder does not count as a change
  // by the reader. show() reads it when the calibre step comes up.
  if (!calibreLibraries.peek().empty()) calibrePath = calibreLibraries.peek().front();
  handle.react([this] { issues_.edit([](auto& issues) { issues.erase("handle"); }); });
  displayName.react([this] { issues_.edit([](auto& issues) { issues.erase("display_name"); }); });
  calibrePath.react([this] { banner_ = "", readCalibre(); });
  show();
}

// --- From step to step

void OnboardingModel::show() {
  using namespace std::chrono_literals;
  constexpr std::uint32_t suggestions = 12;
  screen = flow_.screen();
  books.clear();
  // The timer belongs to the step being left. If it kept running after the reader went on by hand,
  // it would press the button of a later step.
  beat_.cancel();
  if (step() == Step::goal_set) beat_.start(1600ms, [this] { primary(); });
  // Info that is already there is kept, so coming back to this step does not read the library
  // again.
  if (step() == Step::calibre && !calibreInfo.peek()) readCalibre();
  if (step() == Step::goal && clients_.reading_year)
    asking_.run(clients_.reading_year->readingYear(year), [this](const auto& now) { followGoal(now); });
  if (step() == Step::friends && people && people->suggestions().empty()) people->loadSuggestions(suggestions);
}

// Clears only the field messages, because the callers have dealt with the banner already. show()
// runs before the test, since it is what updates `screen` from the flow.
void OnboardingModel::advance(StepOutcome outcome) {
  issues_.set({});
  flow_.advance(outcome);
  show();
  if (screen->finished) finished_();
}

bool OnboardingModel::mayLeave() {
  if (busy || screen->finished) return false;
  banner_ = "";
  issues_.set({});
  return true;
}

void OnboardingModel::secondary() {
  if (mayLeave()) advance(StepOutcome::skipped);
}

void OnboardingModel::back() {
  // can_go_back is tested first because mayLeave() clears the messages. Where there is no way
  // back, they stay on screen.
  if (screen->can_go_back && mayLeave()) flow_.back(), show();
}

// Leaves out show(), which would start requests for a step, and so has to update the screen and
// stop the timer itself.
void OnboardingModel::skipAll() {
  if (!mayLeave()) return;
  flow_.skip_all();
  screen = flow_.screen();
  beat_.cancel();
  finished_();
}

// The switch names each step and has no default, so that a compiler can warn when a new step is
// not handled.
bool OnboardingModel::canContinue() const {
  if (busy || screen->finished) return false;
  switch (step()) {
    case Step::profile: return !core::trim(*handle).empty() && !core::trim(*displayName).empty();
    case Step::calibre: return !calibreLoading;
    case Step::passkey:
    case Step::privacy:
    case Step::goal:
    case Step::goal_set:
    case Step::reading_now:
    case Step::loved:
    case Step::friends:
    case Step::notifications:
    case Step::done: break;
  }
  return true;
}

template <class T, class Then>
void OnboardingModel::work(core::Call<T> call, Then then) {
  busy = true;
  working_.run(std::move(call), [this, then](const core::Result<T>& answer) {
    // Reset before `then` runs, because `then` may start another work() that sets it again, as the
    // goal step does. Resetting it afterwards would unlock the buttons during the second call.
    busy = false;
    answer ? then(answer) : fail(answer.error());
  });
}

// A step whose client is missing counts as done.
void OnboardingModel::primary() {
  if (!canContinue()) return;
  banner_ = "";
  // Takes any arguments, so it serves both as a plain next() and as the success handler of work().
  const auto next = [this](const auto&...) { advance(StepOutcome::done); };
  const model::MyProfile stored = profile_.peek().value_or(model::MyProfile{});
  switch (step()) {
    case Step::profile: {
      // Surrounding spaces and one leading @ are dropped, so " @ana " is saved as "ana". The view
      // points into the stored handle and is copied into a string before anything changes it.
      std::string_view typed = core::trim(*handle);
      if (typed.starts_with('@')) typed.remove_prefix(1);
      return saveProfile({std::string(typed), std::string(core::trim(*displayName)), stored.bio,
                          hasProfile() ? std::optional(stored.account_visibility) : std::nullopt});
    }
    case Step::passkey: return work(clients_.account->addPasskey(*library_.hooks.web), next);
    case Step::privacy:  // not what was typed on a step that was then skipped
      return saveProfile({stored.handle, stored.display_name, stored.bio, *visibility});
    case Step::calibre: return importCalibre();
    case Step::goal:
      if (!clients_.reading_year) return next();
      // The goal is read again before it is written, in case it was set elsewhere meanwhile.
      // followGoal() updates `seen_goal_`, and if both are then equal, say 30 and 30, nothing is
      // written. With no goal on the service and none seen before, even an untouched default is
      // saved.
      return work(clients_.reading_year->readingYear(year), [this, next](const core::Result<model::ReadingYear>& now) {
        followGoal(now);
        if (goal.peek() == seen_goal_) return next();
        work(clients_.reading_year->setReadingGoal(year, std::uint32_t(goal.peek())), next);
      });
    case Step::reading_now: return shelve(model::Shelf::reading);
    case Step::loved: return shelve(model::Shelf::read);
    case Step::notifications:
      // Does not use work(), because a refusal or a failure should lead to the next step just as a
      // permission does.
      busy = true;
      return working_.run(notifications_.request(), [this, next](const auto&) { busy = false, next(); });
    case Step::goal_set:
    case Step::friends:
    case Step::done: return next();
  }
}

// --- Failures

void OnboardingModel::fail(const core::CoreError& error) {
  // A cancelled call, such as one ended by cancelPasskey(), is no failure to report.
  if (error.is_cancelled()) return;
  std::map<std::string, std::string> atFields;
  if (step() == Step::profile) {
    // Only these two fields have a place for a message on the step, and emplace keeps the first
    // one for each. If neither has one, the error goes to the banner.
    for (const auto& [field, message] : error.issues)
      if (field == "handle" || field == "display_name") atFields.emplace(field, message);
    // A conflict that names no field is taken to be about the handle.
    if (error.issues.empty() && error.category == core::ErrorCategory::conflict)
      atFields["handle"] = "That handle is taken. Try another.";
  }
  atFields.empty() ? banner_.set(firstIssue(error)) : issues_.set(std::move(atFields));
}

// The model's own message comes first, then a failed book search, then a failed search for people
// on the friends step.
std::string OnboardingModel::banner() const {
  if (!banner_->empty()) return banner_;
  if (books.phase == WorkSearch::Phase::failed) return books.failure;
  if (step() == Step::friends && people && people->phase() == PeopleModel::SearchPhase::failed) return people->failure;
  return {};
}

std::string OnboardingModel::issue(const std::string& field) const {
  const auto found = issues_->find(field);
  return found == issues_->end() ? "" : found->second;
}

// --- Profile, passkey and goal

void OnboardingModel::saveProfile(model::ProfileInput input) {
  // Without a social client there is nowhere to save a profile, so the step counts as done.
  if (!people) return advance(StepOutcome::done);
  if (auto wrong = model::validate_profile(input); !wrong.empty())
    return fail(core::CoreError::invalid(std::move(wrong)));
  const model::ProfileInput seen = profile_.peek() ? model::profile_input(*profile_.peek()) : offered_;
  work(clients_.social->saveProfile(std::move(input), seen), [this](const core::Result<model::MyProfile>& saved) {
    // Must come before `profile_` is set, since hasProfile() would be true from then on and the
    // first saved visibility would never be taken over.
    if (!hasProfile()) visibility = saved->account_visibility;  // later it may be a choice that is not saved yet
    profile_ = *saved;
    handle = saved->handle, displayName = saved->display_name;
    people->social.loadMe();
    advance(StepOutcome::done);
  });
}

void OnboardingModel::openAgain() {
  if (inBrowser()) library_.hooks.web->openAgain();
}

void OnboardingModel::cancelPasskey() {
  if (inBrowser()) working_.cancel();
}

// There may be one, from earlier steps or another computer. It stays unless the reader chooses another here.
void OnboardingModel::followGoal(const core::Result<model::ReadingYear>& now) {
  if (!now || !now->goal) return;
  // Follows the service only while the reader has not moved the goal. If it still shows the
  // default and the service has 30, it becomes 30; if the reader has chosen 40, it stays 40 and
  // only `seen_goal_` becomes 30, so that primary() sees a difference to save.
  if (goal.peek() == seen_goal_.value_or(model::default_goal)) goal = int(*now->goal);
  seen_goal_ = int(*now->goal);
}

void OnboardingModel::changeGoal(int by) { goal = std::clamp(goal + by, 1, model::max_goal); }

// --- calibre

void OnboardingModel::readCalibre(Action then) {
  // Stops the read of the previous path, whose late answer would otherwise be stored for the new
  // one.
  reading_.cancel();
  calibreInfo = std::nullopt;
  // For an unreadable folder the info stays empty and loading is false, so the button remains
  // usable and leads to the folder chooser.
  calibreLoading = clients_.calibre->canRead(*calibrePath);
  if (!calibreLoading) return;
  reading_.run(clients_.calibre->calibreLibraryInfo(*calibrePath),
               [this, then](core::Result<interface::CalibreLibraryInfo> info) {
                 if (!info && info.error().is_cancelled()) return;  // a newer one runs
                 calibreLoading = false;
                 if (info) {
                   calibreReadColumns = info->read_columns;
                   calibreRatings = info->rated > 0 && hasProfile();
                   calibreInfo = std::move(*info);
                 }
                 // The info above is stored even if the reader has left the step, ready for a
                 // return, but no message or import may follow then.
                 if (step() != Step::calibre || screen->finished) return;
                 if (then) return info ? then() : banner_.set("The calibre library couldn’t be read.");
                 if (!info) fail(info.error());
               });
}

// Works through what is still lacking: an unreadable path opens the chooser, and missing info
// starts a read that calls this again. That cannot go round endlessly, because the callback runs
// only once the info is there.
void OnboardingModel::importCalibre() {
  if (!clients_.calibre->canRead(*calibrePath)) return chooseCalibreFolder();
  const auto& info = calibreInfo.peek();
  if (!info) return readCalibre([this] { importCalibre(); });
  if (info->importable == 0)
    return banner_.set(info->books == 0 ? "That calibre library is empty."
                                        : "None of its books has a file we can read.");
  // Only starts the import. The step is done at once and does not wait for the books.
  library_.get<CalibreImportModel>().start(info->path, calibreReadColumns, calibreRatings && hasProfile());
  advance(StepOutcome::done);
}

void OnboardingModel::chooseCalibreFolder() {
  banner_ = "Quarrendel can't read this folder. Choose another, or skip this for now.";  // stays if none is chosen
  library_.get<CalibreImportModel>().chooseFolder([this](const std::string& path) {
    if (step() != Step::calibre || screen->finished) return;
    if (!clients_.calibre->canRead(path))
      return banner_.set("That folder isn’t a calibre library: choose the one with metadata.db in it.");
    if (!std::ranges::count(*calibreLibraries, path)) calibreLibraries.edit([&](auto& all) { all.push_back(path); });
    calibrePath = path;
    banner_ = "";
    // A changed path also starts a plain read through its handler. Each read cancels the one
    // before it, so this one takes over and goes on to the import.
    readCalibre([this] { importCalibre(); });
  });
}

// --- Books and friends

bool OnboardingModel::isPicked(const model::CatalogHit& hit) const {
  return std::ranges::count(picked(), hit.work_id, &model::CatalogHit::work_id);
}

void OnboardingModel::toggle(const model::CatalogHit& hit) {
  (step() == Step::loved ? loved_ : reading_now_).edit([&](auto& hits) {
    // erase_if returns how many it removed; zero means the book was not picked yet, so it is
    // added.
    if (!std::erase_if(hits, [&](const auto& other) { return other.work_id == hit.work_id; })) hits.push_back(hit);
  });
}

// One after the other: who comes back to the step has shelved some already, and may have taken some off since.
void OnboardingModel::shelve(model::Shelf shelf) {
  if (!clients_.rate_read || !clients_.reading) return advance(StepOutcome::done);
  // Callbacks may hold this reference across calls, since a std::map does not move its elements
  // when others are inserted.
  auto& shelved = shelved_[shelf];
  const auto again = [this, shelf] { shelve(shelf); };
  // Each pass makes one change and returns, and `again` starts the next pass. With A and B shelved
  // and B and C now picked, the first pass puts A back where it stood, the second shelves C and
  // the third advances. After a failure, pressing the button again resumes there. The id is copied
  // because erase() destroys the key it came from.
  for (const auto& [id, before] : shelved)
    if (!std::ranges::count(picked(), id, &model::CatalogHit::work_id))
      return work(clients_.reading->setReadingStatus(id, before),
                  [&shelved, id = id, again](const auto&) { shelved.erase(id), again(); });
  const auto next = std::ranges::find_if(picked(), [&](const auto& hit) { return !shelved.contains(hit.work_id); });
  if (next == picked().end()) return advance(StepOutcome::done);
  // A book that was loved was read some day. Without this it would be today, and count for this year's goal.
  std::optional<model::WorkShelf> stands;
  if (shelf == model::Shelf::read && profile_.peek()) stands = {shelf, {}, profile_.peek()->default_audience};
  const core::Id id = next->work_id;
  // Looked up before the change, as it is what a later pass restores. It is recorded only after
  // the shelving has succeeded.
  const auto before = clients_.rate_read->whereItStands(id, {}).transform([](const auto& now) { return now.shelf; });
  work(clients_.rate_read->setWorkShelf(id, shelf, stands, core::day_text(today(library_))),
       [&shelved, id, before, again](const auto&) { shelved[id] = before, again(); });
}

// Not as a wish, whose failure and undo are toasts: the sheet would cover them.
void OnboardingModel::toggleFollow(const model::PersonResult& person) {
  const std::string& who = person.handle;
  // A second press for the same person is ignored until the first request has ended.
  if (!follows_under_way_.insert(who).second) return;
  banner_ = "";
  // Both directions end here. The handle is released before the failure check, or a failed request
  // would block that person for good.
  const auto ended = [this, who](const core::Result<model::FollowStatus>& status) {
    follows_under_way_.erase(who);
    if (!status) return fail(status.error());
    library_.wishes.settle(followKey(who), *status);
    if (const auto& tell = people->social.onChange) tell(SocialModel::Change::related, who);
  };
  if (person.relationship.following == model::FollowStatus::none)
    return following_.run(clients_.social->follow(who), ended);
  // Unfollowing returns no status, so success is turned into `none` to fit the shared handler.
  following_.run(clients_.social->unfollow(who), [ended](const core::Result<void>& done) {
    done ? ended(model::FollowStatus::none) : ended(std::unexpected(done.error()));
  });
}

}  // namespace app
