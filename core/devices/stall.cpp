/*
 * Puts a blocking driver behind a Device whose calls run on a worker while the caller waits with a
 * movable deadline. TimedDevice and TimedSource turn each blocking call into a body for the one
 * Runner they share; the Runner waits for the body or gives it up, and counts those given up.
 * Since such a body may go on after its caller has left, whatever it touches is copied or held by
 * shared pointers: arguments, result, driver, Runner and the line for reports.
 */
#include "core/devices/stall.h"

#include <atomic>
#include <mutex>

#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "core/usb/volumes.h"

namespace devices {
namespace {

using core::Stop;
using namespace model;

constexpr std::string_view usual_reason = "the device stopped responding; unplug it and reconnect";

// Runs the operations of one reader, and knows whether one of them hangs.
class Runner final : public Stall, public std::enable_shared_from_this<Runner> {
 public:
  Runner(core::Workers& workers, const core::Clock& clock) : workers_(workers), clock_(clock) {}

  // Wakes nobody: wait sees the new time when its old deadline comes. The driver calls this on the
  // worker without the lock, hence the atomic.
  void progress() override { last_progress_ = clock_.now(); }

  // Gives a reason only while an abandoned operation still runs. When the last of them returns,
  // the reader takes work again.
  std::optional<std::string> refusal() {
    const auto state = state_.lock();
    return state->abandoned ? std::optional(state->refusal) : std::nullopt;
  }

  // The result lives in shared memory and not on the caller's stack, because an abandoned body may
  // still write it after the caller has left with an exception. It is made empty first, so its
  // type needs a default constructor.
  template <class Body>
  auto run(Body body, const Stop& stop) {
    using Value = std::invoke_result_t<Body&, const Stop&>;
    if constexpr (std::is_void_v<Value>) {
      run_and_wait(std::move(body), stop);
    } else {
      const auto value = std::make_shared<Value>();
      run_and_wait([value, body = std::move(body)](const Stop& stop) mutable { *value = body(stop); }, stop);
      return std::move(*value);
    }
  }

 private:
  struct State {
    core::Clock::Time limit = usual_limit;
    // The reason belongs to the limit now in force. The refusal is a copy taken at the timeout, so
    // that the end of a Patience, which clears the reason, does not change it.
    std::string reason, refusal;
    int abandoned = 0;  // operations that still run though nobody waits for them
  };
  struct Turn {  // under the lock of the state
    bool has_ended = false, is_abandoned = false;
    std::exception_ptr thrown;
  };

  // The new limit counts from now: an operation silent for 25 seconds that asks for the long limit
  // gets the full 120. The changed limit also ends the current sleep in wait, which then works out
  // a new deadline.
  void allow(core::Clock::Time limit, std::string_view reason) override {
    progress();
    const auto state = state_.lock();
    state->limit = limit;
    state->reason = reason;
  }

  void run_and_wait(std::function<void(const Stop&)> body, const Stop& stop) {
    core::check(stop);
    if (const auto reason = refusal()) throw DeviceError::io(*reason);
    const auto turn = std::make_shared<Turn>();
    // The body gets a stop of its own, which either the caller's stop or a timeout can request.
    // The callback refers to this local, so it is declared after it and goes first.
    std::stop_source own;
    const std::stop_callback pass_on(stop, [&] { own.request_stop(); });
    progress();
    // Holding self keeps the state alive for a thread that ends after the reader has been dropped.
    workers_.run(own, [self = shared_from_this(), turn, body = std::move(body)](const Stop& stop) mutable {
      std::exception_ptr thrown;
      try {
        body(stop);
      } catch (...) { thrown = std::current_exception(); }
      body = nullptr;  // whoever closes the reader next must be its last holder
      const auto state = self->state_.lock();
      turn->has_ended = true;
      turn->thrown = std::move(thrown);
      // Pays back what wait added. Both sides hold the lock, so an operation either ends in time
      // or is counted as abandoned, not both.
      if (turn->is_abandoned) --state->abandoned;
    });

    if (!wait(*turn)) {
      own.request_stop();
      throw DeviceError::io("timeout");
    }
    // Needs no lock: has_ended was seen under it, and the worker does not touch the turn after
    // that.
    if (turn->thrown) std::rethrow_exception(std::exchange(turn->thrown, {}));
  }

  // Also after a stop: the next operation must not begin while this one still clears up.
  bool wait(Turn& turn) {
    auto state = state_.lock();
    while (!turn.has_ended) {
      // With a limit of 30 seconds and progress at 0 the sleep lasts until 30. If the driver
      // reported progress at 12 meanwhile, the next round finds the deadline at 42 and sleeps on.
      const core::Clock::Time limit = state->limit, deadline = last_progress_.load() + limit;
      if (clock_.now() >= deadline) {
        turn.is_abandoned = true;
        ++state->abandoned;
        state->refusal = state->reason.empty() ? usual_reason : state->reason;
        return false;
      }
      state.wait_until(clock_, deadline, {}, [&] { return turn.has_ended || state->limit != limit; });
    }
    return true;
  }

  core::Workers& workers_;
  const core::Clock& clock_;
  std::atomic<core::Clock::Time> last_progress_{};
  core::Guarded<State> state_;
};

// Hands reports on for as long as their caller is there.
class Relay {
 public:
  explicit Relay(const Report& report) : line_(std::make_shared<Line>()) { line_->report = report; }
  Relay(const Relay&) = delete;
  // Waits for a report that is just being delivered; later ones find nothing to call. So the
  // caller's function is not used after the operation returns or times out, even if the worker
  // goes on reporting.
  ~Relay() {
    const std::lock_guard lock(line_->mutex);
    line_->report = nullptr;
  }

  // The function holds the shared line and not the Relay, which is a temporary that lives only
  // until the call it was made for is over.
  Report report() const {
    return [line = line_](std::uint64_t done, std::uint64_t total) {
      const std::lock_guard lock(line->mutex);
      if (line->report) line->report(done, total);
    };
  }

 private:
  struct Line {
    std::mutex mutex;
    Report report;
  };
  std::shared_ptr<Line> line_;
};

class TimedSource final : public BookSource {
 public:
  TimedSource(std::shared_ptr<Runner> runner, std::shared_ptr<BookSource> source)
      : runner_(std::move(runner)), source_(std::move(source)) {}

  std::uint64_t size() const override { return source_->size(); }
  std::string_view read(const Stop& stop) override {
    const bool from_start = std::exchange(from_start_, false);
    return runner_->run(
        [source = source_, from_start](const Stop& stop) {
          // Runs on the worker in the same operation as the read, so it cannot meet an earlier
          // read that still uses the source.
          if (from_start) source->rewind();
          return source->read(stop);
        },
        stop);
  }
  void rewind() override { from_start_ = true; }  // not at once: a read that has stalled may still run

 private:
  const std::shared_ptr<Runner> runner_;
  const std::shared_ptr<BookSource> source_;
  bool from_start_ = false;
};

class TimedDevice final : public Device {
  // The driver's operation with copies of its arguments.
  template <class Operation, class... Arguments>
  auto call(const Stop& stop, Operation operation, Arguments... arguments) {
    // Everything is captured by value, the driver by shared pointer, since the caller's references
    // may be gone while the operation still runs.
    return runner_->run([driver = driver_, operation,
                         arguments...](const Stop& stop) { return (*driver.*operation)(arguments..., stop); },
                        stop);
  }

 public:
  TimedDevice(std::shared_ptr<Runner> runner, std::shared_ptr<Device> driver)
      : runner_(std::move(runner)), driver_(std::move(driver)) {}

  const DeviceInfo& info() const override { return driver_->info(); }
  Capabilities capabilities() const override {
    Capabilities capabilities = driver_->capabilities();
    // The driver's own mode is covered only while work is refused, and shows again afterwards.
    if (auto reason = runner_->refusal()) capabilities.mode = {DeviceMode::degraded, std::move(*reason), true};
    return capabilities;
  }
  std::vector<StorageInfo> storages(const Stop& stop) override { return call(stop, &Device::storages); }
  void add_storage(StorageId id, const usb::VolumeInfo& volume, const Stop& stop) override {
    call(stop, &Device::add_storage, id, volume);
  }
  void remove_storage(StorageId id, const Stop& stop) override { call(stop, &Device::remove_storage, id); }

  std::vector<DeviceBook> list_books(std::optional<StorageId> id, const Report& report, const Stop& stop) override {
    return call(stop, &Device::list_books, id, Relay(report).report());
  }
  std::unique_ptr<BookSource> read_book(const DeviceBook& book, const Stop& stop) override {
    return std::make_unique<TimedSource>(runner_, call(stop, &Device::read_book, book));
  }
  SentBook send_book(SendRequest request, const Report& report, const Stop& stop) override {
    return call(stop, &Device::send_book, std::move(request), Relay(report).report());
  }
  SentBook replace_book(const DeviceBook& book, SendRequest request, const Report& report, const Stop& stop) override {
    return call(stop, &Device::replace_book, book, std::move(request), Relay(report).report());
  }
  void delete_book(const DeviceBook& book, const Stop& stop) override { call(stop, &Device::delete_book, book); }
  void settle(const Stop& stop) override { call(stop, &Device::settle); }

  std::vector<DeviceCollection> collections(const Stop& stop) override { return call(stop, &Device::collections); }
  void apply_collection(const DeviceCollection& collection, const Stop& stop) override {
    call(stop, &Device::apply_collection, collection);
  }
  std::vector<DeviceReadingState> reading_states(const Stop& stop) override {
    return call(stop, &Device::reading_states);
  }
  void set_reading_state(const DeviceBook& book, const ReadingStateUpdate& update, const Stop& stop) override {
    call(stop, &Device::set_reading_state, book, update);
  }
  std::optional<RawProgress> reading_progress(const DeviceBook& book, const Stop& stop) override {
    return call(stop, &Device::reading_progress, book);
  }
  std::vector<DeviceAnnotation> annotations(const std::optional<DeviceBook>& book, const Stop& stop) override {
    return call(stop, &Device::annotations, book);
  }
  std::vector<MaintenanceReport> maintain(const Report& report, const Stop& stop) override {
    return call(stop, &Device::maintain, Relay(report).report());
  }

  void flush(const Stop& stop) override { call(stop, &Device::flush); }
  // Goes straight to the driver, without a worker or a time limit, so it also gets through while
  // the reader refuses work.
  void mark_ejected() override { driver_->mark_ejected(); }

 private:
  const std::shared_ptr<Runner> runner_;
  const std::shared_ptr<Device> driver_;
};

}  // namespace

std::unique_ptr<Device> open_with_time_limit(core::Workers& workers, const core::Clock& clock, OpenDriver open,
                                             const Stop& stop) {
  const auto runner = std::make_shared<Runner>(workers, clock);
  const auto make = [runner, open = std::move(open)](const Stop& stop) {
    // The deleter holds the Runner, which is the Stall that the driver refers to. If opening was
    // given up and still succeeds later, the worker drops the last hold on the result and so
    // closes the driver.
    return std::shared_ptr<Device>(open(*runner, stop).release(), [runner](const Device* driver) { delete driver; });
  };
  return std::make_unique<TimedDevice>(runner, runner->run(make, stop));
}

}  // namespace devices
