#pragma once
#include <concepts>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

namespace core {

enum class Level { error, warn, info, debug, trace };

struct LogField {
  std::string_view name;
  std::string value;
  bool is_text = false;  // the file shows it in quotes

  LogField(std::string_view name, std::string_view text) : name(name), value(text), is_text(true) {}
  LogField(std::string_view name, const char* text) : LogField(name, std::string_view(text)) {}
  LogField(std::string_view name, const std::exception& error) : name(name), value(error.what()) {}
  LogField(std::string_view name, bool truth) : name(name), value(truth ? "true" : "false") {}
  LogField(std::string_view name, std::integral auto number) : name(name), value(std::to_string(number)) {}
  LogField(std::string_view name, double number);
};
using LogFields = std::initializer_list<LogField>;

// log(Level::info, "qvl_sync", "sync done", {{"pushed", 3}, {"cursor", "c1"}}) from any thread. The target names the
// component and decides what passes the filter. Never a token, a password or a proof.
void log(Level level, std::string_view target, std::string_view message, LogFields fields = {}) noexcept;

struct LogConfig {
  std::filesystem::path folder;
  bool verbose = false;
  std::uint64_t max_bytes = 5 << 20;  // of one file
  int keep = 3;                       // older files
};
// Gets every event that passes, on the thread that logs it.
using LogSink = std::function<void(Level, std::string_view target, std::string_view text)>;

// Where log() writes from now on, to the end of the process. Before it, events go nowhere; a second call changes
// nothing. Gives the folder in use. Also logs the exception of a program that is about to end by one.
std::filesystem::path start_log(LogConfig config, LogSink sink = {});

// The log itself, for start_log and tests.
class Log {
 public:
  Log(LogConfig config, LogSink sink);  // throws Failure, "logs: ..."
  ~Log();
  void write(Level level, std::string_view target, std::string_view message, LogFields fields = {});
  const std::filesystem::path& folder() const;

 private:
  struct File;
  std::unique_ptr<File> file_;
  bool verbose_;
  LogSink sink_;
};

}  // namespace core
