/*
 * Holds parts that settings panes are put together from: diagnostics, the theme and the spoiler
 * switch. The diagnostics are the larger part: a button packs the logs into an archive, the
 * desktop asks for a path, and a worker copies the archive there, with errors flowing back into a
 * text below the buttons. The objects in that chain keep each other alive, because the view may be
 * gone before it ends.
 */
#include "app/ui/account/settings.h"

#include <filesystem>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/settings_model.h"
#include "app/ui/social/form_sheet.h"
#include "core/base/files.h"

namespace app {

namespace {

// Packs the archive, asks where it shall go, and copies it there.
class Export : public std::enable_shared_from_this<Export> {
 public:
  Export(LogFiles log, view::Desktop& desktop, Binding<std::string> failure)
      : log_(std::move(log)), desktop_(desktop), failure_(std::move(failure)) {}

  void start(bool detailed) {
    job_.run(log_.pack(detailed), [this](core::Result<LogFiles::Archive> archive) {
      if (!archive) return failure_.set("Couldn't export diagnostics: " + readable(archive.error()));
      // The callback holds this object and the archive for as long as the dialog may answer.
      // Without the first, `copy` could run on a destroyed object; without the second, the packed
      // file would vanish before it is copied. An empty path lets go of both.
      desktop_.saveFile(
          {.title = "Export Diagnostics", .endings = {"zip"}, .name = std::filesystem::path(**archive).filename()},
          [self = shared_from_this(), archive = *archive](const std::string& path) {
            if (!path.empty()) self->copy(archive, path);
          });
    });
  }

 private:
  void copy(const LogFiles::Archive& archive, const std::string& path) {
    // The work holds copies of the archive and the path but not `this`, so the source file stays
    // until the copy is done, whatever becomes of this object.
    const auto write = [archive, path](const core::Stop&) {
      core::NewFile file(path);
      core::copy_file(*archive, file, {});
      // Reached only when the copy did not throw, so a partial copy is not committed.
      file.commit();
    };
    job_.run(core::Call<void>(*log_.copying, write), [this, path](core::Result<void> copied) {
      copied ? desktop_.showInFolder(path) : failure_.set("Couldn't save the file: " + readable(copied.error()));
    });
  }

  const LogFiles log_;
  view::Desktop& desktop_;
  const Binding<std::string> failure_;
  Job job_;
};

}  // namespace

struct Diagnostics {
  const Surroundings& computer;
  LogFiles log;
  State<std::string> failure{};
  // Anything but "on" counts as off, a preference with another value included.
  State<bool> detailed{computer.preferences.get(verboseLogging) == "on"};
  State<std::shared_ptr<Export>> running{};

  void save() const {
    // The old message goes first, so that what stands there after a new attempt belongs to that
    // attempt.
    failure = std::string();
    // Made at the first export and used again for later ones. It writes its errors through the
    // binding to `failure`.
    if (!running) running = std::make_shared<Export>(log, computer.desktop, failure.bind());
    running->start(detailed);
  }

  View body() const {
    // Both places must be written: the preference is for the next start, while the state moves the
    // switch and decides at once how the next export is packed.
    const Binding<bool> verbose{[this] { return detailed.get(); },
                                [this](bool on) {
                                  computer.preferences.set(verboseLogging, on ? "on" : "off");
                                  detailed = on;
                                }};
    const auto row = [](Views parts) { return VStack({.align = Leading}, std::move(parts)).padding(Vertical, 4); };
    return Section(
        "Diagnostics",
        {row({Remark("If something goes wrong, export a diagnostics file and send it to us. It holds Quarrendel's logs "
                     "and its version, never your books, passwords or sign-in."),
              HStack({Button(Label("Export Diagnostics…", "square.and.arrow.up"), [this] { save(); }),
                      Button("Show Logs", [this] { computer.desktop.showInFolder(log.folder); })})}),
         row({Toggle("Detailed logging", verbose),
              Remark("More detail for a problem we're looking into with you. Takes effect the next time Quarrendel "
                     "opens.")}),
         If(!failure->empty(), [this] { return IssueLabel(failure).live().tag("diagnostics-failure"); })});
  }
};

View LoreSpoilerToggle(SettingsModel& settings) {
  // Read from the property but written through the model's setter, as with the theme below, so
  // that the model learns of each change.
  const Binding<bool> shown{[&settings] { return settings.alwaysShowSpoilers.get(); },
                            [&settings](bool on) { settings.setAlwaysShowSpoilers(on); }};
  return Toggle(Label("Always Show Spoilers", "eye"), shown).tag("settings-lore-spoilers");
}

View ThemePicker(SettingsModel& settings) {
  const Binding<QvlTheme> theme{[&settings] { return settings.theme.get(); },
                                [&settings](QvlTheme chosen) { settings.setTheme(chosen); }};
  return QvlThemePicker(theme);
}

// With the default of null, the pane of the reading profile leaves out its diagnostics; a phone
// has to supply the pointer.
const Environment<const LogFiles*> logFiles{nullptr};
const Environment<View> widgetSettings{View()};

View DiagnosticsSection(const Surroundings& computer, const LogFiles& log) { return Diagnostics{computer, log}; }

}  // namespace app
