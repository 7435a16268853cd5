/*
 * Lays out the settings window as tabs whose contents are built by callbacks. These ask AppModel
 * for the shown library, so what they offer depends on whether somebody is signed in. Sections
 * whose client is null are left out, and the diagnostics tab exists only where a log was given.
 */
#include "app/ui/account/plan.h"
#include "app/ui/account/reading_profile.h"
#include "app/ui/design/empty.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/toast_view.h"
#include "app/ui/library/settings_model.h"
#include "app/ui/program/views.h"
#include "app/ui/social/form_sheet.h"

namespace app {

static View ReadingProfilePane(LibraryModel* library) {
  // The library is tested first, because its clients are read through it.
  if (!library || !library->clients.social || !library->clients.community)
    return EmptyState("person.crop.circle", "Sign in to set up your reading profile");
  // The library's window, which shows the others, may lie behind this one.
  return View(ReadingProfileSettings{*library}).overlay(ToastHost{library->toasts, Bottom}, Bottom);
}

// Takes a reference, since general() gets here only after it has found root.settings to be there.
static View LoreSettings(SettingsModel& settings) {
  return Section("Lore", {LoreSpoilerToggle(settings),
                          Remark("Lore hides anything past how far you've read; click a hidden passage to see it. "
                                 "Turn this on to always show everything, on every device.")});
}

View SettingsWindow::general() const {
  LibraryModel* const library = root.shownLibrary();
  // Built inside a callback, so that a null library is not dereferenced; without one the plan is
  // simply empty.
  const View plan = If(library && root.clients.plan, [&] { return StoragePlanSection{*library}; });
  if (!library || !root.settings)  // nothing could be stored
    return Form({plan, updates, Text("Sign in to change your settings.").color(QvlColor::inkSecondary)}).fill(Top);
  return Form({plan, updates, Section("Appearance", {ThemePicker(*root.settings)}),
               If(root.clients.lore, [this] { return LoreSettings(*root.settings); }), widgets})
      .fill(Top);
}

View SettingsWindow::body() const {
  std::vector<Tab> tabs{
      {"general", "General", "gearshape", [this] { return general(); }},
      {"profile", "Reading Profile", "person.crop.circle", [this] { return ReadingProfilePane(root.shownLibrary()); }}};
  // The callback dereferences `log`, which holds because the tab is added only when there is one.
  if (log)
    tabs.push_back({"diagnostics", "Diagnostics", "stethoscope",
                    [this] { return Form({DiagnosticsSection(root.surroundings, *log)}).fill(Top); }});
  // `pane` holds the id of the chosen tab, so its starting value "general" has to match an id in
  // the list above.
  return Tabs(pane.bind(), std::move(tabs)).background(QvlColor::paper);
}

}  // namespace app
