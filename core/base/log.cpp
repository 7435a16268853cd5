/*
 * Writes events as lines to a rotating file, and to a sink if there is one. `start_log` creates
 * the one Log of the process and publishes it in `running`; `log` finds it there and does nothing
 * before that. Log::write filters by level and target, formats the line, and lets File append it
 * under a mutex. A handler for std::terminate sends the last exception down the same path before
 * the process ends.
 */
#include "core/base/log.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

#include "core/base/error.h"
#include "core/base/files.h"
#include "core/base/time.h"
#include "core/base/version.h"

namespace core {
namespace {

// The least severe level that passes, by how the target begins. Of all other targets warnings pass.
struct Directive {
  std::string_view target;
  Level level;
};
constexpr Directive normal[] = {
    {"qvl_core", Level::debug}, {"qvl_devices", Level::debug}, {"qvl_kindle", Level::debug},
    {"qvl_kobo", Level::debug}, {"qvl_calibre", Level::debug}, {"app", Level::debug},
    {"qvl_mtp", Level::info},   {"qvl_usb", Level::info},      {"qvl_sync", Level::info},
    {"qvl_cache", Level::info}, {"qvl_auth", Level::info},     {"qvl_api_client", Level::info},
    {"panic", Level::error}};

// A lower level is more severe. The first matching prefix decides: "qvl_usb" at debug is dropped,
// "qvl_core::logging" at debug passes. Even a verbose log leaves out trace.
bool passes(Level level, std::string_view target, bool verbose) {
  if (verbose) return level <= Level::debug;
  for (const Directive& directive : normal) {
    if (target.starts_with(directive.target)) return level <= directive.level;
  }
  return level <= Level::warn;
}

std::string time_stamp() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  const auto microseconds = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
  std::string text = utc_text(static_cast<std::uint64_t>(microseconds / 1'000'000));
  char fraction[16];
  std::snprintf(fraction, sizeof fraction, ".%06dZ", static_cast<int>(microseconds % 1'000'000));
  // Removes the last character of the text in seconds, so that the fraction can follow with a Z of
  // its own. 1'500'000 microseconds end in "01.500000Z".
  text.pop_back();
  return text + fraction;
}

// Control characters are escaped, so that an event stays one line whatever it quotes.
void append_escaped(std::string& line, std::string_view text, bool in_quotes) {
  for (const char c : text) {
    // Quotes and backslashes are escaped just inside quoted values, where they would blur the end
    // of the value.
    if (in_quotes && (c == '"' || c == '\\'))
      (line += '\\') += c;
    else if (c == '\n')
      line += "\\n";
    else if (c == '\r')
      line += "\\r";
    else if (c == '\t')
      line += "\\t";
    else if (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) {
      char code[8];
      std::snprintf(code, sizeof code, "\\u{%x}", static_cast<unsigned>(c));
      line += code;
    } else
      line += c;
  }
}

std::string line_text(Level level, std::string_view target, std::string_view message, LogFields fields) {
  static constexpr std::array<std::string_view, 5> names = {"ERROR", " WARN", " INFO", "DEBUG", "TRACE"};
  std::string line = time_stamp();
  ((line += ' ') += names[static_cast<std::size_t>(level)]) += ' ';
  append_escaped(line, target, false);
  line += ':';
  if (!message.empty()) append_escaped(line += ' ', message, false);
  for (const LogField& field : fields) {
    ((line += ' ') += field.name) += '=';
    // Text is quoted and numbers are not, so "7" and 7 can be told apart in the log.
    if (field.is_text) line += '"';
    append_escaped(line, field.value, field.is_text);
    if (field.is_text) line += '"';
  }
  return line += '\n';
}

// The sink gets plain text: no time, level, quotes or escapes.
std::string sink_text(std::string_view message, LogFields fields) {
  std::string text(message);
  for (const LogField& field : fields) {
    if (!text.empty()) text += ' ';
    ((text += field.name) += '=') += field.value;
  }
  return text;
}

std::atomic<Log*> running;
std::terminate_handler previous_handler;

void log_and_terminate() {
  std::string text = "ended without an exception";
  // Null when std::terminate was called without an exception being handled.
  if (const std::exception_ptr thrown = std::current_exception()) {
    try {
      std::rethrow_exception(thrown);
    } catch (const std::exception& error) { text = std::string("unhandled exception: ") + error.what(); } catch (...) {
      text = "unhandled exception of an unknown type";
    }
  }
  log(Level::error, "panic", text);
  // The earlier handler still has its turn; should it return, abort ends the process all the same.
  if (previous_handler) previous_handler();
  std::abort();
}

}  // namespace

LogField::LogField(std::string_view name, double number) : name(name) {
  char text[32];
  // 15 significant digits hide the rounding of binary fractions: 0.1 + 0.2 is written as 0.3. The
  // longest such number fits into the 32 characters.
  value.assign(text, std::to_chars(text, std::end(text), number, std::chars_format::general, 15).ptr);
}

// The current file and its older ones: quarrendel.log, quarrendel.1.log, ... with the highest number the oldest.
struct Log::File {
  // `open_current` reads `config`, so that member must stay declared before `number`.
  explicit File(LogConfig config) : config(std::move(config)), number(open_current(0)) {
    struct stat info{};
    if (number < 0 || ::fstat(number, &info) != 0) throw FileError(errno, path(0));
    // The file may hold lines of earlier runs, which count towards its limit.
    size = static_cast<std::uint64_t>(info.st_size);
  }
  File(const File&) = delete;
  ~File() {
    if (number >= 0) ::close(number);
  }

  std::filesystem::path path(int age) const {
    return config.folder / (age == 0 ? "quarrendel.log" : "quarrendel." + std::to_string(age) + ".log");
  }

  int open_current(int flags) const {
    // With O_APPEND each write goes to the current end of the file.
    return ::open(path(0).c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | flags, 0600);
  }

  // Moves from the oldest to the newest, so that no file is overwritten before it has moved on.
  // With `keep` 2, quarrendel.2.log is removed, 1 becomes 2, the current one becomes 1, and a new
  // one is opened.
  bool rotate() {
    ::unlink(path(config.keep).c_str());
    for (int age = config.keep; age > 0; --age) ::rename(path(age - 1).c_str(), path(age).c_str());
    const int fresh = open_current(O_TRUNC);
    // The old descriptor is still open here, so `number` stays valid and a later line can try to
    // rotate again.
    if (fresh < 0) return false;
    ::close(std::exchange(number, fresh));
    size = 0;
    return true;
  }

  void write(std::string_view line) {
    // Covers size, rotation and writing together; otherwise two threads could rotate for the same
    // full file.
    const std::lock_guard lock(mutex);
    // With a limit of 100, a line of 20 bytes after 90 rotates first. An empty file takes a line
    // of any length, since rotating would not make room for it. If no new file can be opened, the
    // line is dropped.
    if (size > 0 && size + line.size() > config.max_bytes && !rotate()) return;
    const ssize_t written = ::write(number, line.data(), line.size());
    if (written > 0) size += static_cast<std::uint64_t>(written);
  }

  const LogConfig config;
  std::mutex mutex;
  int number;
  std::uint64_t size = 0;
};

// `verbose` is copied before the body moves `config` into the File.
Log::Log(LogConfig config, LogSink sink) : verbose_(config.verbose), sink_(std::move(sink)) {
  try {
    make_private_folder(config.folder);
    file_ = std::make_unique<File>(std::move(config));
  } catch (const FileError& error) { throw Failure(ErrorCategory::internal, "logs: " + error.error().message); }
}

// Defined here, where File is a complete type and can be deleted.
Log::~Log() = default;

const std::filesystem::path& Log::folder() const { return file_->config.folder; }

void Log::write(Level level, std::string_view target, std::string_view message, LogFields fields) {
  if (!passes(level, target, verbose_)) return;
  file_->write(line_text(level, target, message, fields));
  // Called after the file's mutex is released, so a slow sink doesn't hold up other writers, but
  // calls from several threads may overlap.
  if (sink_) sink_(level, target, sink_text(message, fields));
}

void log(Level level, std::string_view target, std::string_view message, LogFields fields) noexcept try {
  // Acquire pairs with the store in `start_log`: a thread that sees the pointer also sees the
  // finished Log.
  if (Log* const log = running.load(std::memory_order_acquire)) log->write(level, target, message, fields);
} catch (...) {
  // Nothing that happens to an event may fail the work that it tells of.
  std::fputs("an event could not be logged\n", stderr);
}

std::filesystem::path start_log(LogConfig config, LogSink sink) {
  static std::mutex starting;
  const std::lock_guard lock(starting);
  // A second start changes nothing: its config and sink are ignored, and the folder of the running
  // log is returned.
  if (Log* const log = running) return log->folder();
  running = new Log(std::move(config), std::move(sink));  // to the end of the process: any thread may log until then
  // Installed after `running` is set, so the handler has a log to write to. If the Log can't be
  // made, the exception leaves before this and the old handler stays.
  previous_handler = std::set_terminate(log_and_terminate);
  log(Level::info, "qvl_core::logging", "logging started", {{"version", program_version}});
  return running.load()->folder();
}

}  // namespace core
