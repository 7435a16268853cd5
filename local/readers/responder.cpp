/*
 * Plays the device end of MTP over USB. A claimed link passes each bulk write to the state, which
 * collects a command and, where one is due, its data, runs it on the stored objects and queues a
 * data container and a response; bulk reads then drain that queue. The link and the controlling
 * methods of the responder share this state under one lock, so refusals, damage, locking or
 * unplugging can be arranged while a client is at work. Bulk transfers are counted from 1, and
 * planned damage is found by that number.
 */
#include "local/readers/responder.h"

#include <deque>

namespace local {
namespace {

using ptp::little;
using ptp::little_at;
using usb::EndpointKind;
using usb::UsbError;

enum ContainerType : std::uint16_t { command_type = 1, data_type, response_type, event_type };
constexpr std::size_t header_size = 12;
constexpr std::uint64_t untold_length = 0xFFFFFFFF;

std::string header(std::uint64_t payload, ContainerType type, std::uint16_t code, std::uint32_t transaction) {
  // The length counts the 12 bytes of the header too: a payload of 5 gives 17. From 0xFFFFFFFF on,
  // that value is written instead, and the receiver must find the end by the short packet.
  return little(std::min(payload + header_size, untold_length), 4) + little(type, 2) + little(code, 2) +
         little(transaction, 4);
}

// A container that waits to be read.
struct Outgoing {
  std::string bytes;
  std::ifstream file;
  std::uint64_t file_bytes = 0;
};

// A command that waits for its data.
struct Incoming {
  ptp::Command command;
  std::uint64_t length = 0, received = 0;  // of the container; 0 before its header
};

}  // namespace

struct Responder::State {
  State(const ReaderKind& kind, const std::filesystem::path& folder) : objects(kind, folder) {}

  void expect_plugged() const {
    if (is_gone) throw UsbError::disconnected();
  }

  std::optional<Harm> begin_transfer(EndpointKind pipe) {
    // Taking the entry out makes a harm strike once. The transfer is counted even if it then
    // fails, so the numbers do not depend on the outcome.
    const auto due = harms.extract(++transfers);
    const auto harm = due ? std::optional(due.mapped()) : std::nullopt;
    if (harm == Harm::unplug) is_gone = true;
    expect_plugged();
    if (harm == Harm::stall) stall({pipe});
    if (stalled.contains(pipe)) throw UsbError::stall(pipe);
    return harm;
  }

  void end_transaction() {
    if (incoming) objects.abandon();
    incoming.reset();
    outgoing.clear();
  }

  // A stalled pipe refuses transfers until `clear_halt` or a reset, and the transaction is dropped
  // at once, queued answers included.
  void stall(std::initializer_list<EndpointKind> pipes) {
    end_transaction();
    stalled.insert(pipes);
  }

  // So a device says that it has not understood.
  void balk() { stall({EndpointKind::bulk_in, EndpointKind::bulk_out}); }

  void take_command(std::string_view bytes) {
    if (bytes.empty()) return;
    // A command has 12 to 32 bytes, as up to five parameters of 4 bytes follow the header; those
    // left out count as 0 below.
    if (bytes.size() < header_size || bytes.size() > header_size + sizeof ptp::Command::parameters ||
        little_at(bytes, 0, 4) != bytes.size() || little_at(bytes, 4, 2) != command_type)
      return balk();
    ptp::Command command{static_cast<std::uint16_t>(little_at(bytes, 6, 2)), little_at(bytes, 8, 4)};
    for (std::size_t i = 0; i < std::size(command.parameters); ++i)
      command.parameters[i] = little_at(bytes, header_size + 4 * i, 4);
    ++operations[command.operation];
    if (command.operation == ptp::send_object_info || command.operation == ptp::send_object ||
        command.operation == ptp::set_object_property)
      incoming = {std::move(command)};
    else
      run(command);
  }

  // Only a short packet ends the data, if need be one of no bytes. The header may come by itself.
  void take_data(std::string_view bytes) {
    // References into `incoming`, which `balk` destroys: nothing here may be used after it, hence
    // the returns.
    auto& [command, length, received] = *incoming;
    bool is_last = bytes.empty() || bytes.size() % packet_size != 0;
    received += bytes.size();
    if (length == 0) {
      length = little_at(bytes, 0, 4);
      if (bytes.size() < header_size || length < header_size ||
          !bytes.starts_with(header(length - header_size, data_type, command.operation, command.transaction)))
        return balk();
      bytes.remove_prefix(header_size);
      // 12 bytes alone look like a short packet. With a length of 1012 there are 1000 still to
      // come, so only a length of 12 makes this the end.
      if (bytes.empty()) is_last = length == header_size;
    }
    if (length != untold_length && received > length) return balk();
    // An object goes on piece by piece instead of being held in memory. If send_object is refused
    // its bytes are dropped, and `run` answers with the refusal.
    if (command.operation != ptp::send_object)
      command.data += bytes;
    else if (!refusals.contains(ptp::send_object))
      objects.take(bytes);
    if (!is_last) return;

    if (received >= length)
      run(command);
    else
      answer(command, {ptp::incomplete_transfer});
    incoming.reset();
  }

  void run(const ptp::Command& command) {
    const auto refusal = refusals.find(command.operation);
    answer(command, refusal == refusals.end() ? objects.run(command) : ptp::Answer{refusal->second});
  }

  void answer(const ptp::Command& command, ptp::Answer answer) {
    // Data that is present but empty still makes a container, of 12 bytes. The response goes
    // behind it; with two parameters it has 20 bytes.
    if (answer.data) {
      const std::uint64_t size = answer.data->size() + answer.file_bytes;
      outgoing.push_back({header(size, data_type, command.operation, command.transaction) + *answer.data,
                          std::move(answer.file), answer.file_bytes});
    }
    outgoing.push_back({header(4 * answer.parameters.size(), response_type, answer.code, command.transaction)});
    for (const std::uint32_t parameter : answer.parameters) outgoing.back().bytes += little(parameter, 4);
  }

  // A container that just fills the buffer stays, empty: its packet of no bytes is still to come.
  std::size_t give(std::span<char> buffer) {
    // With a buffer of 1024, a container of 1500 gives 1024 and then 476, while one of 1024 gives
    // 1024 and then 0.
    Outgoing& next = outgoing.front();
    const std::size_t held = next.bytes.copy(buffer.data(), buffer.size());
    const std::size_t from_file = std::min<std::uint64_t>(buffer.size() - held, next.file_bytes);
    next.bytes.erase(0, held);
    next.file.read(buffer.data() + held, static_cast<std::streamsize>(from_file));
    next.file_bytes -= from_file;
    if (held + from_file < buffer.size()) outgoing.pop_front();
    return held + from_file;
  }

  std::string status() const {
    std::string pipes;
    for (const EndpointKind pipe : stalled) pipes += little(pipe == EndpointKind::bulk_in ? bulk_in : bulk_out, 4);
    // 8 bytes with one pipe stalled: the length, the code and the endpoint's address widened to 4.
    return little(4 + pipes.size(), 2) + little(pipes.empty() ? ptp::ok : ptp::device_busy, 2) + pipes;
  }

  ptp::Objects objects;
  std::optional<Incoming> incoming;
  std::deque<Outgoing> outgoing;
  std::optional<std::string> event;
  std::set<EndpointKind> stalled;
  bool is_claimed = false, is_denied = false, is_gone = false;

  std::map<std::uint16_t, std::uint16_t> refusals;
  std::map<std::size_t, Harm> harms;
  std::map<std::uint16_t, std::size_t> operations;
  std::size_t transfers = 0;
};

class Responder::Claim final : public usb::Link {
 public:
  Claim(std::shared_ptr<core::Guarded<State>> state, std::function<void()> before_transfer)
      : state_(std::move(state)), before_transfer_(std::move(before_transfer)) {}
  ~Claim() override { state_->lock()->is_claimed = false; }

  void write(std::string_view bytes, usb::Timeout) override {
    // Called before the lock is taken because it may wait: `unplug` needs this lock, and holding
    // it here would keep the unplugging that ends the wait from happening.
    before_transfer_();
    auto state = state_->lock();
    state->begin_transfer(EndpointKind::bulk_out);
    state->incoming ? state->take_data(bytes) : state->take_command(bytes);
  }

  std::size_t read(EndpointKind pipe, std::span<char> buffer, usb::Timeout timeout) override {
    if (buffer.empty() || buffer.size() % packet_size(pipe) != 0) throw UsbError::io("InvalidArgument");
    if (pipe == EndpointKind::interrupt) return read_event(buffer, timeout);
    before_transfer_();
    auto state = state_->lock();
    const auto harm = state->begin_transfer(pipe);
    if (state->outgoing.empty()) throw UsbError::timeout(timeout);
    const std::size_t size = state->give(buffer);
    if (harm == Harm::damage) buffer[4] = '\x7F';  // a container's type
    if (harm == Harm::repeat) state->outgoing.push_front({std::string(buffer.data(), size)});
    // Up to 7 bytes more, as far as the buffer has room: 600 become 607. With `cut` they would be
    // 300, and the other half is lost.
    if (harm == Harm::lengthen)
      return size + std::string_view("surplus").copy(buffer.data() + size, buffer.size() - size);
    return harm == Harm::cut ? size / 2 : size;
  }

  std::size_t control(const usb::ControlRequest& request, std::span<char> data, usb::Timeout) override {
    constexpr int cancel = 0x2164, reset = 0x2166, get_status = 0xA167;
    auto state = state_->lock();
    state->expect_plugged();
    // Type and request share one number, 0x21 and 0x64 giving 0x2164. Control requests work while
    // bulk pipes are stalled, which is how a client reads the status and recovers.
    switch (request.type << 8 | request.request) {
      case cancel: state->end_transaction(); return data.size();
      case reset:
        state->end_transaction();
        state->stalled.clear();
        state->objects.end_session();
        return 0;
      case get_status: return state->status().copy(data.data(), data.size());
      default: throw UsbError::stall(request.type & 0x80 ? EndpointKind::bulk_in : EndpointKind::bulk_out);
    }
  }

  void clear_halt(EndpointKind pipe) override {
    auto state = state_->lock();
    state->expect_plugged();
    state->stalled.erase(pipe);
  }

  std::size_t packet_size(EndpointKind pipe) const override {
    return pipe == EndpointKind::interrupt ? 28 : Responder::packet_size;
  }
  std::uint8_t interface_number() const override { return 0; }

 private:
  std::size_t read_event(std::span<char> buffer, usb::Timeout timeout) {
    const core::SystemClock clock;
    auto state = state_->lock();
    // Ends early for an event or an unplugging; being taken out below, an event is given once.
    state.wait_until(clock, clock.now() + timeout, {}, [&] { return state->event || state->is_gone; });
    state->expect_plugged();
    if (!state->event) throw UsbError::timeout(timeout);
    return std::exchange(state->event, {})->copy(buffer.data(), buffer.size());
  }

  const std::shared_ptr<core::Guarded<State>> state_;
  const std::function<void()> before_transfer_;
};

Responder::Responder(const ReaderKind& kind, const std::filesystem::path& folder)
    : state_(std::make_shared<core::Guarded<State>>(kind, folder)) {}

std::unique_ptr<usb::Link> Responder::claim(std::function<void()> before_transfer) {
  auto state = state_->lock();
  state->expect_plugged();
  if (state->is_denied) throw UsbError::access_denied();
  if (std::exchange(state->is_claimed, true)) throw UsbError::in_use();
  return std::make_unique<Claim>(state_, std::move(before_transfer));
}

void Responder::unplug() { state_->lock()->is_gone = true; }
void Responder::deny(bool is_denied) { state_->lock()->is_denied = is_denied; }

void Responder::set_storage(const ptp::StorageState& storage) {
  constexpr std::uint16_t store_added = 0x4004;
  auto state = state_->lock();
  // Only the change from locked to unlocked makes an event, of 16 bytes. An unread one is
  // replaced.
  if (std::exchange(state->objects.storage, storage).is_locked && !storage.is_locked)
    state->event = header(4, event_type, store_added, 0) + little(ptp::Objects::storage_id, 4);
}

void Responder::refuse(std::uint16_t operation, std::optional<std::uint16_t> response) {
  auto state = state_->lock();
  state->refusals.erase(operation);
  if (response) state->refusals[operation] = *response;
}

void Responder::harm(std::size_t n, Harm harm) {
  auto state = state_->lock();
  // With 7 transfers so far, n = 1 strikes the eighth; a second harm for the same one replaces the
  // first.
  state->harms[state->transfers + n] = harm;
}

std::size_t Responder::transfers() { return state_->lock()->transfers; }

std::size_t Responder::operations(std::optional<std::uint16_t> only) {
  auto state = state_->lock();
  std::size_t sum = 0;
  // Without a filter, value_or gives each operation itself and so all are counted, refused
  // commands too.
  for (const auto& [operation, count] : state->operations)
    if (operation == only.value_or(operation)) sum += count;
  return sum;
}

}  // namespace local
