/*
 * Plays an MTP device behind usb::Link, with faults that tests can order through its public
 * fields. Bytes written to the Wire pass the harm check into take(), which gathers them until a
 * short packet ends the transfer, parses a container and lets run() act on the objects; answers
 * queue in waiting_ until read() fetches them. A command that brings data is held in command_
 * until its second transfer. The Wire only refers to the Device, which must outlive it.
 */
#pragma once
#include <deque>
#include <functional>
#include <map>
#include <memory>

#include "core/base/clock.h"
#include "core/mtp/container.h"
#include "core/mtp/datasets.h"
#include "core/usb/link.h"

namespace mtp_test {

using namespace mtp;
using usb::EndpointKind, usb::UsbError;

// Every wait is over at once.
struct HurriedClock final : core::Clock {
  // Mutable because wait() is const. Reads that time out add to it as well, so a test can check
  // how long the client would have waited.
  mutable Time time{0};

  Time now() const override { return time; }
  std::uint64_t unix_ms() const override { return 1'710'504'000'000; }  // noon of 15 March 2024
  // The condition isn't looked at, so a wait runs to its deadline; max() keeps a deadline already
  // past from turning the time back.
  void wait(std::unique_lock<std::mutex>&, std::condition_variable_any&, const core::Stop&, Time when,
            const std::function<bool()>&) const override {
    time = std::max(time, when);
  }
};

enum class Harm { cut, lengthened, repeated, refused, stalled, lost, unplugged };

// A strict device in memory. Of a large file it keeps only the size, and it deals out its handles anew in each session.
struct Device {
  static constexpr std::size_t packet = 512;
  static constexpr StorageId storage = 0x10001;

  struct Object {
    Handle parent = root;
    std::string name, bytes, date;
    bool is_folder = false;
    // Taken from bytes unless it is given, which works because bytes is declared earlier. A large
    // file has its size set apart, as its bytes are not kept.
    std::uint64_t size = bytes.size();
  };

  HurriedClock clock;
  std::map<Handle, Object> objects;
  std::string extensions = "android.com: 1.0;";
  std::size_t most_kept = 16 << 20;
  std::uint64_t capacity = 1ull << 40;
  bool is_locked = false, is_gone = false;
  std::function<std::uint16_t(Operation)> refusal;  // a response code, or 0
  std::function<void(std::string_view)> on_bytes;   // of bulk-out
  std::map<Operation, int> counts;
  // Transfers are bulk writes and bulk reads, counted from 1, so a harmed_transfer of 0 strikes
  // none.
  int transactions = 0, transfers = 0, harmed_transfer = 0;
  Harm harm{};

  // Missing folders are made first, from the top down. For a path without a slash npos + 1 is 0,
  // so the whole path becomes the name.
  Handle add(std::string_view path, std::string bytes, bool is_folder = false) {
    const std::size_t slash = path.rfind('/');
    Handle parent = slash == path.npos ? root : handle_of(path.substr(0, slash));
    if (parent == 0) parent = add(path.substr(0, slash), "", true);
    objects[next_] = {parent, std::string(path.substr(slash + 1)), std::move(bytes), "20240101T000000", is_folder};
    return next_++;
  }
  Handle handle_of(std::string_view path) const {
    for (const auto& [handle, object] : objects)
      if (path.ends_with(object.name) && path_of(object) == path) return handle;
    return 0;
  }
  std::map<std::string, std::string> files() const {
    std::map<std::string, std::string> files;
    // Joining with += makes two files of the same path show up as one longer text, where an
    // assignment would hide one of them.
    for (const auto& [handle, object] : objects)
      if (!object.is_folder) files[path_of(object)] += object.bytes;
    return files;
  }

  std::unique_ptr<usb::Link> plug() {
    is_gone = false;
    reset();
    return std::make_unique<Wire>(*this);
  }

 private:
  struct Wire final : usb::Link {
    Device& device;
    explicit Wire(Device& device) : device(device) {}

    // Counts the transfer and throws for the harms that end it here; a halt goes on failing
    // transfers until it is cleared or the device is reset. True is left for the harms that change
    // what arrives, which the caller carries out.
    bool is_harmed(EndpointKind endpoint) {
      const bool is_now = ++device.transfers == device.harmed_transfer;
      if (is_now && device.harm == Harm::unplugged) device.is_gone = true;
      if (is_now && device.harm == Harm::stalled) device.stall(endpoint);
      if (device.is_gone) throw UsbError::disconnected();
      if (device.halted_[endpoint]) throw UsbError::stall(endpoint);
      if (is_now && device.harm == Harm::refused) throw UsbError::io("Fault");
      return is_now;
    }
    void write(std::string_view bytes, usb::Timeout) override {
      // A lost write matches none of the cases that follow: nothing arrives, and the caller hears
      // no error.
      if (!is_harmed(EndpointKind::bulk_out)) return device.take(bytes);
      if (device.harm == Harm::cut) device.take(bytes.substr(0, bytes.size() / 2));
      if (device.harm == Harm::lengthened) device.take(std::string(bytes) + "extra");
      for (int i = 0; i < 2 && device.harm == Harm::repeated; ++i) device.take(bytes);
    }
    std::size_t read(EndpointKind endpoint, std::span<char> buffer, usb::Timeout limit) override {
      auto& waiting = device.waiting_;
      if (buffer.size() % packet_size(endpoint) != 0) throw UsbError::io("InvalidArgument");
      if (endpoint == EndpointKind::bulk_in && is_harmed(endpoint) && !waiting.empty()) {
        if (device.harm == Harm::cut) waiting[0].resize(waiting[0].size() / 2);
        if (device.harm == Harm::lengthened) waiting[0] += "extra";
        if (device.harm == Harm::repeated) waiting.push_front(std::string(waiting[0]));
        if (device.harm == Harm::lost) waiting.clear();  // the operation was done, and no answer comes
      }
      // The interrupt endpoint has no events to give, so it times out just as an empty queue does.
      if (endpoint == EndpointKind::interrupt || waiting.empty()) {
        device.clock.time += limit;
        throw UsbError::timeout(limit);
      }
      const std::size_t count = waiting[0].copy(buffer.data(), buffer.size());
      waiting[0].erase(0, count);  // what fills the buffer exactly leaves a zero-length packet
      if (count < buffer.size()) waiting.pop_front();
      return count;
    }
    std::size_t control(const usb::ControlRequest& request, std::span<char> data, usb::Timeout) override {
      if (device.is_gone) throw UsbError::disconnected();
      // 0x64 drops a half-received command but keeps the queued answers, the halts and the
      // session; 0x66 clears those too.
      if (request.request == 0x64) device.abandon();
      if (request.request == 0x66) device.reset();
      if (request.request != 0x67) return data.size();
      std::string status;
      // The length is corrected at the end: 4 bytes with no halt, 8 with one halted endpoint and
      // 12 with both.
      put(status, std::uint16_t{4}, std::uint16_t{0x2001});
      if (device.halted_[EndpointKind::bulk_in]) put(status, 0x81u);
      if (device.halted_[EndpointKind::bulk_out]) put(status, 0x02u);
      status[0] = static_cast<char>(status.size());
      return status.copy(data.data(), data.size());
    }
    void clear_halt(EndpointKind endpoint) override { device.halted_[endpoint] = false; }
    std::size_t packet_size(EndpointKind endpoint) const override {
      return endpoint == EndpointKind::interrupt ? 28 : packet;
    }
    std::uint8_t interface_number() const override { return 0; }
  };

  std::string path_of(const Object& object) const {
    return object.parent == root ? object.name : path_of(objects.at(object.parent)) + "/" + object.name;
  }

  void abandon() {
    command_.reset();
    incoming_.clear();
    received_ = 0;
  }
  void stall(EndpointKind endpoint) {
    abandon();
    halted_[endpoint] = true;
  }
  void reset() {
    abandon();
    waiting_.clear();
    halted_.clear();
    in_session_ = false;
  }
  // Turns handle h into next_ - h: with next_ at 6, handles 1 and 5 change places and 3 stays. Old
  // handles remain in range and may name another object, so a client that keeps them is found out.
  // A second call brings the first numbers back.
  void renumber() {
    const auto other = [&](Handle handle) { return handle == root ? root : next_ - handle; };
    for (auto& [handle, object] : std::exchange(objects, {})) {
      object.parent = other(object.parent);
      objects[other(handle)] = std::move(object);
    }
  }

  void take(std::string_view bytes) {
    if (on_bytes) on_bytes(bytes);
    // Large files are cut off here, while received_ goes on counting, since the header's length is
    // checked against the true size.
    if (incoming_.size() < most_kept) incoming_ += bytes.substr(0, most_kept);
    received_ += bytes.size();
    // Only a packet that isn't full, or an empty one, ends a transfer: after 1024 bytes the device
    // waits for more, after 1025 it acts.
    if (!bytes.empty() && bytes.size() % packet == 0) return;
    const std::string whole = std::exchange(incoming_, {});
    const std::uint64_t size = std::exchange(received_, 0);
    const bool is_understood = core::attempt([&] {
      if (size == 0 && !command_) return;
      const Header header = Header::parse(whole);
      // A length too large for the field must be given as not_given. Data is accepted only while a
      // command waits for it, and a command only while none does.
      if (header.length != std::min<std::uint64_t>(size, not_given) ||
          header.type != (command_ ? ContainerType::data : ContainerType::command))
        throw MtpError::protocol("unexpected");
      if (!command_) {
        command_ = decode_params(whole);
        // These three bring their data in a transfer of its own, so they get no answer until it
        // has come.
        if (header.code == send_object_info || header.code == send_object || header.code == set_object_prop_value)
          return;
      }
      const Container command = *std::exchange(command_, {});
      Params answer;
      const std::uint16_t code = run(command, whole.substr(Header::size), size - Header::size, answer);
      // Queued after run() has queued any data of its own, because the client reads the data
      // before the response.
      waiting_.push_back(encode_params(ContainerType::response, code, command.header.transaction_id, answer));
    });
    // What can't be parsed or carried out gets no response; both directions halt, and the client
    // has to clear them.
    if (!is_understood) stall(EndpointKind::bulk_in), stall(EndpointKind::bulk_out);
  }

  std::uint16_t run(const Container& command, const std::string& data, std::uint64_t size, Params& answer) {
    using std::uint16_t, std::uint32_t;
    constexpr uint16_t ok = 0x2001;
    const Operation operation{command.header.code};
    const Params& p = command.params;
    std::string out;
    const auto give = [&] {
      const auto length = static_cast<uint32_t>(Header::size + out.size());
      waiting_.push_back(Header{length, ContainerType::data, operation, command.header.transaction_id}.encode() + out);
      return ok;
    };
    ++transactions;
    ++counts[operation];
    // Asked after the counting and before anything is done, so the callback finds the present
    // request in counts, and a refused operation changes nothing itself.
    if (const uint16_t code = refusal ? refusal(operation) : 0) return code;
    if (!in_session_ && operation != get_device_info && operation != open_session) return 0x2003;

    switch (operation) {
      case get_device_info:
        out = std::string(8, '\0') + encode_string(extensions);
        put(out, uint16_t{}, 2u, uint16_t{get_partial_object}, uint16_t{get_object_prop_list}, 0u, 0u, 0u, 0u);
        out += encode_string("Maker") + encode_string("Reader") + encode_string("1") + encode_string("S1");
        return give();
      case open_session:
        if (std::exchange(in_session_, true)) return 0x201E;
        renumber();
        return ok;
      case close_session: in_session_ = false; return ok;
      case get_storage_ids: is_locked ? put(out, 0u) : put(out, 1u, storage); return give();
      case get_storage_info: {
        std::uint64_t free = capacity;
        for (const auto& [handle, object] : objects) free -= object.size;
        put(out, uint16_t{3}, uint16_t{2}, uint16_t{0}, capacity, free, not_given);
        return give();
      }
      case get_object_handles:
      case get_object_prop_list: {
        const bool wants_facts = operation == get_object_prop_list;
        std::string items;
        uint32_t count = 0;
        for (const auto& [handle, object] : objects) {
          if (object.parent != p.at(wants_facts ? 0 : 2)) continue;
          // A property list has three entries for an object, its format, size and name, where the
          // plain listing has one handle: three files count as 9 or as 3.
          count += wants_facts ? 3 : 1;
          put(items, handle);
          if (!wants_facts) continue;
          put(items, property::format, uint16_t{4}, object.is_folder ? format::folder : format::undefined, handle,
              property::size, uint16_t{8}, object.size, handle, property::file_name, uint16_t{0xFFFF});
          items += encode_string(object.name);
        }
        put(out, count);
        out += items;
        return give();
      }
      case send_object_info: {
        const ObjectInfo info = ObjectInfo::parse(data);
        const Handle parent = p.at(1) == 0 ? root : p[1];
        if (parent != root && !(objects.contains(parent) && objects[parent].is_folder)) return 0x201A;
        // From here on the object exists, empty, even if its bytes never come. A name already
        // taken in the folder is accepted; only a rename is checked for that.
        objects[next_] = {parent, info.filename, "", info.modification_date, info.format == format::folder};
        answer = {storage, p[1], next_++};
        return ok;
      }
      case send_object:
        // The data goes to the object announced last, so nothing may be created between the two
        // operations. Bytes are kept only while they and the header stay below most_kept; beyond
        // that the size alone is recorded.
        if (size < most_kept - Header::size) objects.at(next_ - 1).bytes = data;
        objects.at(next_ - 1).size = size;
        return ok;
      default: break;
    }
    if (!objects.contains(p.at(0))) return 0x2009;
    Object& object = objects[p[0]];
    switch (operation) {
      case get_object_info:
        // The size is capped at not_given here, and get_object_prop_value gives it in full.
        out = ObjectInfo{storage,
                         object.is_folder ? format::folder : format::undefined,
                         static_cast<uint32_t>(std::min<std::uint64_t>(object.size, not_given)),
                         object.parent,
                         object.name,
                         object.date}
                  .encode();
        return give();
      case get_object_prop_value: put(out, object.size); return give();
      case get_object: out = object.bytes; return give();
      case get_partial_object: out = object.bytes.substr(p.at(1), p.at(2)); return give();
      case set_object_prop_value: {
        const std::string name = Cursor(data).string();
        // Names are compared exactly, so Emma.epub and EMMA.epub can lie side by side. The object
        // itself isn't left out, so a rename to its present name is refused too.
        for (const auto& [handle, other] : objects)
          if (other.parent == object.parent && other.name == name) return 0x2002;
        object.name = name;
        return ok;
      }
      case delete_object:
        // Only an empty folder can go, so a tree must be removed from the bottom up. path_of()
        // relies on this, as it looks up each parent.
        for (const auto& [handle, other] : objects)
          if (other.parent == p[0]) return 0x2012;
        objects.erase(p[0]);
        return ok;
      default: return 0x2005;
    }
  }

  // Starts at 1 because handle_of() returns 0 for a path it can't find, and never goes down, so
  // that no handle is dealt out twice within a session.
  Handle next_ = 1;
  bool in_session_ = false;
  std::map<EndpointKind, bool> halted_;
  std::optional<Container> command_;  // whose data is still to come
  std::string incoming_;
  std::uint64_t received_ = 0;
  std::deque<std::string> waiting_;
};

// The text of what `step` throws.
template <class Step>
std::string failure_of(const Step& step) {
  try {
    step();
    return "";
  } catch (const std::exception& error) { return error.what(); }
}

}  // namespace mtp_test
