#include "app/ui/account/settings.h"

#include <filesystem>

#include "app/ui/library/app_model.h"
#include "core/base/files.h"

namespace app {

static View remark(const std::string& text) {
  return Text(text).font(Caption).color(QvlColor::inkSecondary).fixed(false, true);
}

static std::string reason(const std::exception& error) {
  const auto* failure = dynamic_cast<const core::Failure*>(&error);
  return failure ? failure->error().message : error.what();
}

struct Diagnostics {
  const Surroundings& computer;
  LogFiles log;
  State<std::string> failure{};
  State<bool> detailed{computer.preferences.get(verboseLogging) == "on"};
  State<std::shared_ptr<Job>> packing{};

  void save() const {
    failure = std::string();
    packing = std::make_shared<Job>();
    packing->run(log.pack(detailed),
                 [failure = failure.bind(), &outside = computer.desktop](core::Result<LogFiles::Archive> archive) {
                   if (archive) return offer(*archive, outside, failure);
                   failure.set("Couldn't export diagnostics: " + archive.error().message);
                 });
  }

  static void offer(const LogFiles::Archive& archive, view::Desktop& outside, const Binding<std::string>& failure) {
    const auto keep = [archive, failure, &outside](const std::string& path) {
      if (path.empty()) return;
      try {
        core::NewFile file(path);
        core::copy_file(*archive, file, {});
        file.commit();
        outside.showInFolder(path);
      } catch (const std::exception& error) { failure.set("Couldn't save the file: " + reason(error)); }
    };
    outside.saveFile(
        {.title = "Export Diagnostics", .endings = {"zip"}, .name = std::filesystem::path(*archive).filename()}, keep);
  }

  View body() const {
    const Binding<bool> verbose{[this] { return detailed.get(); },
                                [this](bool on) {
                                  computer.preferences.set(verboseLogging, on ? "on" : "off");
                                  detailed = on;
                                }};
    const auto row = [](Views parts) { return VStack({.align = Leading}, std::move(parts)).padding(Vertical, 4); };
    return Section(
        "Diagnostics",
        {row({remark("If something goes wrong, export a diagnostics file and send it to us. It holds Quarrendel's logs "
                     "and its version, never your books, passwords or sign-in."),
              HStack({Button(Label("Export Diagnostics…", "square.and.arrow.up"), [this] { save(); }),
                      Button("Show Logs", [this] { computer.desktop.showInFolder(log.folder); })})}),
         row({Toggle("Detailed logging", verbose),
              remark("More detail for a problem we're looking into with you. Takes effect the next time Quarrendel "
                     "opens.")}),
         If(!failure->empty(), [this] {
           return Text(failure).font(Caption).color(QvlColor::red).fixed(false, true).live().tag("diagnostics-failure");
         })});
  }
};

View SettingsWindow::body() const {
  return Form({If(root.settings,
                  [](SettingsModel& settings) {
                    const Binding<QvlTheme> theme{[&settings] { return settings.theme.get(); },
                                                  [&settings](QvlTheme chosen) { settings.setTheme(chosen); }};
                    return Section("Appearance", {QvlThemePicker(theme)});
                  }),
               If(shellSections, [this] { return shellSections(); }),
               If(log, [this](const LogFiles& files) { return Diagnostics{root.surroundings, files}; })})
      .fill(Top)
      .background(QvlColor::paper);
}

}  // namespace app
