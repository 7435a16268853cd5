/*
 * Draws the main window for whatever state AppModel is in. LibraryWindow::body chooses between the
 * library, the sign-in page and a plain notice, and SignedIn wraps the phone's tabs or the wide
 * panes in layers of sheets and alerts. Each layer is bound to state in a model, so a model opens
 * a sheet by setting that state, and closing it writes back through the same binding. Alerts that
 * may be needed when no library is shown hang on the window itself and not on SignedIn.
 */
#include <algorithm>

#include "app/ui/account/sign_in.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/onboarding/onboarding.h"
#include "app/ui/phone/screens.h"
#include "app/ui/program/views.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/views.h"
#include "app/ui/social/model.h"
#include "app/ui/window/new_shelf.h"
#include "app/ui/window/palette.h"
#include "app/ui/window/views.h"

namespace app {

// --- Alerts

static Alert importFailures(const Imports& imports) {
  // Neighbours with the same message share one bullet. If a.epub and b.epub fail with "Full" and
  // c.epub with "Bad", the list reads "• a.epub, b.epub: Full", then "• c.epub: Bad" on a new
  // line.
  constexpr std::size_t most = 10;
  const std::vector<Imports::Failed>& failed = imports.failed;
  std::string list;
  for (std::size_t i = 0, end = std::min(failed.size(), most); i < end; ++i) {
    const auto& [file, message] = failed[i];
    // The bound also covers the first entry, where i - 1 wraps round to the largest size_t and so
    // counts as not the same. At the last entry listed it makes the message come out even if the
    // run goes on beyond it.
    const auto isSame = [&](std::size_t other) { return other < end && failed[other].message == message; };
    if (!isSame(i - 1)) list += i ? "\n• " : "• ";
    // A message that already names the file does not get the name put before it.
    if (!message.contains(file)) list += file + (isSame(i + 1) ? ", " : ": ");
    if (!isSame(i + 1)) list += message;  // once: a full library refuses all that are left
  }
  // With 12 failures, ten are listed and this adds "and 2 more".
  if (failed.size() > most) list += "\nand " + std::to_string(failed.size() - most) + " more";
  return {.title = std::to_string(failed.size()) + " of " + counted(imports.total(), "file") + " couldn't be added",
          .message = list};
}

// The editor may be null when this is built, and the text is then empty. Both buttons act on
// Editing alone; the alert goes when they change its state, as the window's binding ignores a
// request to close.
static Alert unsavedEdits(Editing& editing) {
  return {.title = "Unsaved changes",
          .message = *editing.editor ? editing.editor->question() : "",
          .buttons = {{"Keep Editing", [&editing] { editing.returnToUnsavedEdits(); }, ButtonRole::cancel},
                      {"Discard Changes", [&editing] { editing.discardUnsavedEdits(); }, ButtonRole::destructive}}};
}

// The answer says whether to leave: false keeps the reader here, true gives up the text.
static Alert unsavedText(LeaveQuestion& question) {
  return {.title = question.words.title,
          .message = question.message.get().value_or(""),
          .buttons = {{question.words.stay, [&question] { question.answer(false); }, ButtonRole::cancel},
                      {question.words.leave, [&question] { question.answer(true); }, ButtonRole::destructive}}};
}

// Deletes nothing by itself. The button confirms, while dismissing the alert empties
// pendingDeletion through the binding in SignedIn::body. The words follow the count, as in "Delete
// Book" for 1 and "Delete 3 Books" for 3.
static Alert deletion(Edits& edits) {
  const std::size_t count = edits.pendingDeletion->size();
  return {.title = edits.deletionTitle(),
          .message = std::string("This removes ") + (count == 1 ? "it" : "them") +
                     " from your library on all your devices, and the copies on this device. Your highlights, ratings "
                     "and reviews are kept.",
          .buttons = {{count == 1 ? "Delete Book" : "Delete " + std::to_string(count) + " Books",
                       [&edits] { edits.confirmDelete(); }, ButtonRole::destructive}}};
}

// --- The library

struct SignedIn {
  std::shared_ptr<LibraryModel> kept;  // for all views in here, until they have gone
  // Must stay declared after `kept`, because members are initialised in that order. In a copy it
  // refers to the same library, which the copy's own `kept` holds.
  LibraryModel& library = *kept;
  State<bool> dropping{false};

  View panes() const {
    Navigation& navigation = library.navigation;
    // Shown only if the flag is set and there is something to inspect. Closing or opening writes
    // the flag alone, so the reader's wish outlasts a selection that has no inspector.
    const Binding<bool> inspector{[&navigation] { return navigation.showInspector && hasInspector(navigation); },
                                  [&navigation](bool shown) { navigation.showInspector = shown; }};
    return Split(Sidebar{library}, Detail{library}, Inspector{library},
                 {.sidebar_ideal = 220,
                  .sidebar_most = Unbounded,
                  .sidebar_shown = navigation.showSidebar.bind(),
                  .inspector_shown = inspector});
  }

  View body() const {
    // The frame marks the window as a target, and is there only while `dropping` is set through
    // the binding given to onDrop.
    const View frame =
        If(dropping, [] { return Filled({}, Clear).border(QvlColor::accent, 3, rounded(12)).padding(4).fill(); });
    return (library.navigation.phone ? PhoneTabsView(library) : panes())
        .onDrop(
            {"files"}, [this](const Drop& drop) { return library.imports.importBooks(drop.files); }, dropping.bind())
        .overlay(frame, Center, false)
        .with([this](const View& window) { return withLinkedBook(window, library); })
        .with([this](const View& window) { return withDeviceQuestions(window, library); })
        .sheet(library.get<Palette>().shown.bind(), [this] { return CommandPalette{library}; },
               {.width = 480, .height = 380})
        .sheet(library.get<NewShelf>().form.bind(),
               [this](const auto& form) { return NewShelfSheet(library.get<NewShelf>(), form); }, {.width = 480})
        .sheet(library.get<ProgressUpdates>().open.bind(),
               [](const auto& update) { return ProgressUpdateSheet{update}; }, {.width = 440})
        .with([this](const View& window) { return CustomShelfSheets(library, window); })
        .alert({[this] { return !library.edits.pendingDeletion->empty(); },
                [this](bool) { library.edits.pendingDeletion = Edits::Books(); }},
               [this] { return deletion(library.edits); })
        .alert({[this] { return !library.imports.importing.get() && !library.imports.failed->empty(); },
                [this](bool) { library.imports.failed = std::vector<Imports::Failed>(); }},
               [this] { return importFailures(library.imports); })
        .with([this](const View& window) { return OnboardingPresenter{library, window}; })
        .task([this] {
          // Runs for the view and not for the model. The test for a running sync keeps this from
          // settling a second time on top of it.
          library.account.refreshUser();
          if (!library.sync.isSyncing.peek()) library.sync.settle();  // a sign-in has begun it
        })
        .with([this](const View& all) {
          // The sheets of the clubs are nested in the social ones, so without the social client
          // neither are added and the view passes through unchanged.
          return library.clients.social ? SocialSheets{library.get<SocialModel>(), ClubSheets(library, all)} : all;
        })
        .environment(covers, library.covers.get())
        .environment(qvlToasts, &library.toasts);
  }
};

// The library's address serves as the identity of its views, so that another reader's LibraryModel
// does not take over view state from the one before. If no library is shown, the sign-in page
// needs `auth`; without an account client only the notice is left.
View LibraryWindow::body() const {
  const std::shared_ptr<LibraryModel>& library = root.library;
  const View content =
      root.shownLibrary() ? View(SignedIn{library}).id(std::to_string(std::uintptr_t(library.get())))
      : root.auth         ? View(SignIn{*root.auth})
                  : EmptyState("person.crop.circle.badge.questionmark", "Signed Out", "Sign in to see your library.");
  return content.fill()
      .background(QvlColor::paper)
      // These two close by their buttons alone; the second asks also after a sign-in that ended by itself.
      .alert({[&root = root] { return root.shownLibrary() && root.library->editing.unsavedEdits; }, [](bool) {}},
             [&root = root] { return root.library ? unsavedEdits(root.library->editing) : Alert{}; })
      .alert({[&root = root] { return root.library && root.library->get<LeaveQuestion>().message; }, [](bool) {}},
             [&root = root] { return root.library ? unsavedText(root.library->get<LeaveQuestion>()) : Alert{}; })
      .alert({[&root = root] { return bool(root.lastError); }, [&root = root](bool) { root.dismissError(); }},
             [&root = root] {
               // Null again once dismissError has run, so a last drawing of the alert gets an
               // empty message.
               const auto& error = root.lastError.get();
               return Alert{.title = "Something went wrong", .message = error ? error->message : ""};
             })
      .environment(desktop, &root.surroundings.desktop)
      .with([this](const View& all) { return root.hooks.isPhone ? onPhone(all) : all; });
}

}  // namespace app
