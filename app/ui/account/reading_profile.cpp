/*
 * Lays out the settings pane for the reader's social profile, and carries out the export and the
 * deletion of the social data. The view takes its models from the library and hands them to the
 * sections; buttons call the models, whose answers change the properties that the sections read.
 * Errors go to the social model, around which the whole pane is wrapped. Exporting takes two
 * steps, fetching and then saving, with the question for a path between them.
 */
#include "app/ui/account/reading_profile.h"

#include "app/ui/account/plan.h"
#include "app/ui/account/recommendations.h"
#include "app/ui/account/settings.h"
#include "app/ui/library/posts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/import.h"
#include "app/ui/social/inbox.h"
#include "core/base/time.h"
#include "core/model/library/texts.h"

namespace app {

using core::Result;
using model::AccountDeletion;

// The community client is dereferenced here, so this model must not be asked for where there is
// none.
AccountDataModel::AccountDataModel(LibraryModel& library)
    : social_(library.get<SocialModel>()),
      client_(*library.clients.community),
      deletion_([this] { return client_.accountDeletion(); },
                [this](Result<std::optional<AccountDeletion>> state) {
                  // An answer without a deletion is a success too: it empties the property, and
                  // the section offers the deletion again.
                  if (state)
                    deletion = std::move(*state);
                  else if (state.error().category != core::ErrorCategory::unavailable)  // which the other sections tell
                    social_.handle(state.error());
                }) {}

// The buttons are disabled while the data is fetched, not while the reader picks a path or the
// file is written.
void AccountDataModel::exportData() {
  isWorking = true;
  job_.run(client_.exportSocialData(), [this](Result<std::string> bytes) {
    isWorking = false;
    bytes ? saveExport(std::move(*bytes)) : social_.handle(bytes.error());
  });
}

void AccountDataModel::saveExport(std::string bytes) {
  social_.library.surroundings.desktop.saveFile(
      {.title = "Export Social Data", .endings = {"json"}, .name = "quarrendel-social-export.json"},
      [this, library = social_.library.weak_from_this(), bytes = std::move(bytes)](const std::string& path) {
        // The answer to the dialog may come after the library is gone, and `this` is a plain
        // pointer. So the weak pointer is tested before any member is touched. An empty path ends
        // the export without a message.
        if (library.expired() || path.empty()) return;
        job_.run(client_.saveSocialData(path, bytes), [this](Result<void> saved) {
          if (!saved) social_.handle(saved.error());
        });
      });
}

void AccountDataModel::setDeletion(bool isWanted) {
  isWorking = true;
  // `changing()` is called while this lambda is made, thus before the request starts. What it
  // returns is called after the answer has been handled, on failure as well, so the two stay
  // paired.
  const auto ended = [this, changed = deletion_.changing()](const Result<AccountDeletion>& state) {
    isWorking = false;
    state ? deletion.set(*state) : social_.handle(state.error());
    changed();
    if (state) social_.loadMe();  // a service may hide the profile until it is deleted
  };
  // The request goes through the library's `Posts` and not through `job_`, which an export may be
  // using.
  social_.library.get<Posts>().run(client_.setAccountDeletion(isWanted), ended);
}

static std::string pendingText(const AccountDeletion& deletion) {
  // Without a time that parses, the text still says that a deletion is coming, but promises no
  // day.
  const auto time = core::parse_time(deletion.purge_after.value_or(""));
  if (!time) return "Your reading profile is scheduled for deletion.";
  return "Your reading profile will be deleted on " + model::friendly_date(core::day_text(core::local_day(*time))) +
         ". Until then you can change your mind.";
}

static View Stacked(Views parts) { return VStack({.align = Leading}, std::move(parts)).padding(Vertical, 4); }

namespace {

struct DeletionSection {
  AccountDataModel& data;
  bool hasProfile;
  State<bool> confirmDelete{false};

  View content() const {
    // A pending deletion is looked for before the profile. The service may already hide the
    // profile by then, and with the other order the reader would find no button to cancel.
    if (*data.deletion && data.deletion->state == model::AccountState::pending_deletion)
      return Stacked({Text(pendingText(**data.deletion)).fixed(false, true),
                      Button("Cancel Deletion", [this] { data.setDeletion(false); }).disabled(data.isWorking)});
    if (!hasProfile) return Text("You don't have a reading profile.").color(QvlColor::inkSecondary);
    return Stacked({Remark("Deletes your profile, ratings, reviews, comments, lists and follows after a grace period. "
                           "Your library and book files are not affected."),
                    Button(
                        "Delete Reading Profile…", [this] { confirmDelete = true; }, ButtonRole::destructive)
                        .disabled(data.isWorking)});
  }

  View body() const {
    // The button in the section does no more than open this alert; the request to delete is sent
    // from the alert's own button. Its action holds the model, not this view.
    return Section("Delete reading profile", {content()}).alert(confirmDelete.bind(), [&data = data] {
      return Alert{"Delete your reading profile?",
                   "Everything social is removed when the grace period ends. You can cancel until then.",
                   {{"Delete After Grace Period", [&data] { data.setDeletion(true); }, ButtonRole::destructive}}};
    });
  }
};

}  // namespace

View ReadingProfileSettings::body() const {
  SocialModel& social = library.get<SocialModel>();
  ImportModel& import = library.get<ImportModel>();
  AccountDataModel& data = library.get<AccountDataModel>();
  // Every state but `missing` counts as having a profile, so an undecided one shows the sections
  // for a profile too.
  const bool hasProfile = social.profileState != SocialModel::ProfileState::missing;
  // The first and the last section are for a phone: storage also needs a plan client, and
  // diagnostics a pointer to log files that is not null.
  const Views sections{
      If(qvlPhone && library.clients.plan, [&] { return StoragePlanSection{library}; }),
      Section("Your profile", {Button(Label(hasProfile ? "Edit Profile…" : "Create Profile…", "pencil"),
                                      [&social] { social.editProfile(); })}),
      If(hasProfile, [&] { return NotificationSettingsSection(library); }),
      RecommendationSettingsSection(library),
      Section("Reading history", {Button(Label("Import from Goodreads or StoryGraph…", "square.and.arrow.down"),
                                         [&import] { import.shownIn = ImportModel::Window::settings; })}),
      Section("Your data",
              {Stacked({Button(Label("Export Social Data…", "square.and.arrow.up"), [&data] { data.exportData(); })
                            .disabled(data.isWorking),
                        Remark("A JSON archive of your profile, ratings, reviews, comments, lists, follows and "
                               "settings.")})}),
      DeletionSection{data, hasProfile},
      If(qvlPhone ? *logFiles : nullptr,
         [&](const LogFiles& log) { return DiagnosticsSection(library.surroundings, log); })};
  // The state of the profile is part of the key, so a profile that comes or goes changes the key
  // of the task that asks for the deletion. Leaving the pane closes an import that was opened from
  // here.
  const View form = Form(sections)
                        .task(std::pair(*social.profileState, *library.sync.returns), [&data] { data.load(); })
                        .onDisappear([&import] { import.closeIn(ImportModel::Window::settings); });
  return WithSocialErrors(social, WithImportSheet(import, ImportModel::Window::settings, form), true)
      .environment(covers, library.covers.get());
}

}  // namespace app
