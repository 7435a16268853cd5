#pragma once
#include <functional>
#include <memory>
#include <string>
#include <variant>

#include "core/base/clock.h"
#include "core/mtp/container.h"
#include "core/usb/link.h"

namespace mtp {

struct DataSource {
  std::uint64_t size = 0;
  std::function<std::string_view()> read;  // the next chunk, good until the next call; empty at the end
  std::function<void()> rewind;

  static DataSource of(std::string_view bytes);  // they must outlive it
};
using DataSink = std::function<void(std::string_view chunk)>;
// What a source or a sink throws cancels the transaction, and passes through.
using DataPhase = std::variant<std::monostate, DataSink, DataSource>;

struct Quirks {
  bool no_prop_list = false, long_timeouts = false, reset_on_close = false, lenient_data_header = false;

  static Quirks detect(std::string_view vendor_extension_desc, std::uint16_t vendor_id);
};
constexpr std::uint16_t amazon_vendor = 0x1949;

// The host's side of MTP: one transaction after another. After one that fails, the link is fit for the next.
// A Stop is looked at before a transaction and between the transfers of its data. Throws MtpError and usb::UsbError.
class Initiator {
 public:
  Initiator(std::unique_ptr<usb::Link> link, const core::Clock& clock);

  // Waits for a busy device, and opens a lost session for what names no object. Any response but OK is thrown.
  Params transaction(Operation, const Params&, const DataPhase&, const core::Stop&);
  void outside_session(Operation, const DataPhase&, const core::Stop&);

  void open_session();
  void close_session();
  std::uint32_t session() const { return session_; }  // another once one has ended: its handles mean nothing then

  void wait_for_event(core::Clock::Time at_most, const core::Stop&);

  Quirks quirks;

 private:
  static constexpr std::size_t transfer_size = 1 << 20;
  static constexpr usb::Timeout control_timeout{1000};

  struct Response {
    ResponseCode code;
    Params params;
    bool had_data = false;
  };
  struct Command {
    Operation operation;
    std::uint32_t id;
  };

  std::uint32_t next_id();
  usb::Timeout timeout() const { return std::chrono::seconds(quirks.long_timeouts ? 60 : 20); }
  std::size_t packet(usb::EndpointKind endpoint) const;
  std::size_t whole_packets(std::size_t size) const;
  std::string_view receive(std::size_t wanted, usb::Timeout);  // good until the next

  Response execute(Command, const Params&, const DataPhase&, usb::Timeout, const core::Stop&);
  void end_transfer(std::uint64_t length);
  void send_data(Command, const DataSource&, const core::Stop&);
  bool receive_data(Command, const DataSink&, const core::Stop&);
  Container receive_response(Command, usb::Timeout);
  void open_once();
  void lose_session();

  void recover(const std::exception& error, std::uint32_t id);
  void drain();
  bool wait_until_ready();
  void reset_and_reopen();

  std::unique_ptr<usb::Link> link_;
  const core::Clock& clock_;
  bool session_open_ = false, recovering_ = false;
  std::uint32_t next_id_ = 1, session_ = 0;
  std::string buffer_;  // of one transfer
  std::string stash_;   // what came of the response while data was read
};

}  // namespace mtp
