/*
 * Sends the core's log to syslog as well as to its files, and packs those files into an archive
 * for the user. start_system_log opens syslog before the core's log starts, so that a failure
 * there can still be reported. The export reads the same log_folder that the log is started with,
 * and adds about_text to it.
 */
#include "app/shell/system_log.h"

#include <syslog.h>

#include <QLocale>
#include <QStandardPaths>
#include <QSysInfo>
#include <algorithm>

#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/time.h"
#include "core/base/version.h"
#include "core/service/diagnostics.h"

namespace shell {
namespace fs = std::filesystem;
using core::Level;

namespace {

// Levels up to warn, warnings included, go out as LOG_ERR. The views needn't end in a null byte,
// so their lengths go along, and a percent sign in the text is never taken for a format.
void write_to_system(Level level, std::string_view target, std::string_view text) {
  const int priority = level <= Level::warn ? LOG_ERR : level == Level::info ? LOG_INFO : LOG_DEBUG;
  syslog(priority, "%.*s: %.*s", static_cast<int>(target.size()), target.data(), static_cast<int>(text.size()),
         text.data());
}

// Empty when the file can't be read, which about_text shows as "?".
std::string hardware() {
  try {
    const std::string name = core::read_file("/sys/devices/virtual/dmi/id/product_name", 4096);
    return QString::fromUtf8(name).trimmed().toStdString();
  } catch (const core::FileError&) { return {}; }
}

}  // namespace

fs::path log_folder() {
  return fs::path(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation).toStdString()) /
         "Quarrendel/Logs";
}

void start_system_log(bool verbose) {
  openlog("quarrendel", LOG_PID, LOG_USER);
  try {
    core::start_log({.folder = log_folder(), .verbose = verbose}, write_to_system);
  } catch (const core::Failure& failure) {
    // Straight to syslog, as the core's log has just failed to start.
    write_to_system(Level::error, "logging", std::string("logging didn't start: ") + failure.what());
  }
}

std::string about_text(bool verbose, std::uint64_t unix_ms) {
  const auto known = [](const std::string& text) { return text.empty() ? "?" : text; };
  std::string text = "Quarrendel ";
  text.append(core::program_version).append(" (").append(program_build).append(")");
  text += "\nBundle: " + std::string(program_id);
  text += "\nSystem: " + known(QSysInfo::prettyProductName().toStdString());
  text += "\nHardware: " + known(hardware());
  text += "\nLocale: " + QLocale::system().name().toStdString();
  text += std::string("\nDetailed logging: ") + (verbose ? "on" : "off");
  text += "\nExported: " + core::utc_text(unix_ms / 1000);
  return text;
}

std::shared_ptr<const std::string> export_diagnostics(bool verbose, std::uint64_t unix_ms) {
  std::string folder_id = core::Id::random().text();
  // Only small letters change: digits and hyphens come before 'a' in ASCII, so "3f-a" becomes
  // "3F-A".
  std::ranges::transform(folder_id, folder_id.begin(), [](char c) { return c >= 'a' ? static_cast<char>(c - 32) : c; });
  const fs::path folder = fs::temp_directory_path() / ("diagnostics-" + folder_id);

  std::string time = core::utc_text(unix_ms / 1000);
  // Some file systems, such as FAT, allow no colon in a name.
  std::erase(time, ':');
  time.pop_back();  // the zone
  const fs::path archive = folder / ("Quarrendel Diagnostics " + time + ".zip");

  core::log(Level::info, "app", "exporting diagnostics", {{"category", "diagnostics"}});
  core::make_private_folder(folder);
  // Made before the archive is written, so that the folder also goes when write_diagnostics
  // throws. The deleter has its own copy of the folder's path, as it runs after this function has
  // returned.
  const std::shared_ptr<const std::string> held(new std::string(archive), [folder](const std::string* path) {
    std::error_code ignored;
    fs::remove_all(folder, ignored);
    delete path;
  });
  service::write_diagnostics(log_folder(), archive, about_text(verbose, unix_ms));
  return held;
}

}  // namespace shell
