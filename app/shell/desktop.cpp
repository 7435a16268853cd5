/*
 * Gathers what the models need of the computer, and tells the sync when the program comes to the
 * front or leaves it. Preferences are read once while `Inside` is made; later changes go through
 * `unwritten` to a worker, so that the thread that changes them doesn't wait for the disk. A file
 * that can't be read or written is logged and otherwise passed over.
 */
#include "app/shell/desktop.h"

#include <QTimer>

#include "core/base/files.h"
#include "core/base/guarded.h"
#include "core/base/log.h"
#include "view/qt/services.h"

namespace shell {

static void after(std::chrono::milliseconds time, const app::Action& step) {
  QTimer::singleShot(time, [step]() noexcept { step(); });
}

struct Computer::Inside {
  Inside(const std::filesystem::path& data_folder, const core::Clock& clock)
      : file(data_folder / "preferences"), surroundings{after, clock, *desktop, *decoder, preferences} {}

  std::string read() const {
    try {
      return core::read_file_if_there(file, 1 << 20).value_or("");
    } catch (const core::Failure& failure) {
      core::log(core::Level::warn, "app", "preferences can't be read", {{"category", "startup"}, {"error", failure}});
      return {};
    }
  }
  void write(std::string text) {
    *unwritten.lock() = std::move(text);
    writer.run({}, [this](const core::Stop&) {
      // If three texts are asked for before the worker gets to them, its first step writes the
      // third and the other two find nothing. The lock is let go before the file is written.
      const auto newest = std::exchange(*unwritten.lock(), std::nullopt);  // for all that were asked for until now
      if (!newest) return;
      try {
        core::write_file(file, *newest);
      } catch (const core::Failure& failure) {
        core::log(core::Level::warn, "app", "preferences can't be kept", {{"category", "startup"}, {"error", failure}});
      }
    });
  }

  // The order of these members matters: `preferences` calls `read` while it is made, which needs
  // `file`, and `surroundings` takes several of the others, so it comes last.
  const std::filesystem::path file;
  const std::unique_ptr<view::Desktop> desktop = view::makeDesktop();
  const std::unique_ptr<view::Decoder> decoder = view::makeDecoder();
  core::Guarded<std::optional<std::string>> unwritten;
  core::Workers writer{core::Workers::Order::as_asked};
  app::Preferences preferences{read(), [this](std::string text) { write(std::move(text)); }};
  const app::Surroundings surroundings;
};

Computer::Computer(const std::filesystem::path& data_folder, const core::Clock& clock)
    : inside_(std::make_unique<Inside>(data_folder, clock)) {}
Computer::~Computer() = default;
const app::Surroundings& Computer::surroundings() const { return inside_->surroundings; }

// A wake while another program is in front makes two calls, `appActive` and then `appInactive`.
// Their order leaves the sync inactive in the end.
void happened(view::Desktop::Event event, bool is_active, app::SyncRuns& sync) {
  using enum view::Desktop::Event;
  if (event == sleep) sync.appBackgrounded();
  if (event == active || event == wake) sync.appActive();
  if (event == inactive || (event == wake && !is_active)) sync.appInactive();
}

}  // namespace shell
