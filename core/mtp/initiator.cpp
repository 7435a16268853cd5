/*
 * Runs MTP transactions over a USB link and keeps track of the session they need. transaction()
 * repeats what a device refused as busy or, in some cases, for want of a session; execute() does
 * one round of command, data in at most one direction, and response. A failure within that round
 * goes through recover() before it is passed on. Sending and receiving share buffer_, and stash_
 * carries bytes that came with or instead of the data over to receive_response().
 */
#include "core/mtp/initiator.h"

#include <algorithm>

namespace mtp {
namespace {

using namespace std::chrono_literals;
using usb::EndpointKind, usb::UsbError;

std::string type_text(const Header& header) { return std::to_string(std::to_underlying(header.type)); }

// In another session a handle may be that of another object.
bool names_no_object(Operation operation, const Params& params) {
  // Only what means the same in any session may be repeated in a new one. get_object_handles must
  // come with a parameter, as its last one is read here.
  return operation == get_storage_ids || operation == get_storage_info || operation == get_device_prop_value ||
         (operation == get_object_handles && params.back() == root);
}

}  // namespace

DataSource DataSource::of(std::string_view bytes) {
  // Shared, because both functions must see the same position even in copies of the source. The
  // first gives all bytes at once and then an empty view as the end; the second starts over. The
  // bytes are not copied and must outlive the source.
  const auto rest = std::make_shared<std::string_view>(bytes);
  return {bytes.size(), [rest] { return std::exchange(*rest, {}); }, [rest, bytes] { *rest = bytes; }};
}

Quirks Quirks::detect(std::string_view extensions, std::uint16_t vendor_id) {
  if (vendor_id == amazon_vendor || extensions.contains("android.com"))
    return {.no_prop_list = true, .long_timeouts = true, .reset_on_close = true};
  return {.lenient_data_header =
              extensions.contains("microsoft.com/WPDNA") || extensions.contains("sonyericsson.com/SE")};
}

// The size of buffer_ depends on link_, so link_ must be declared ahead of it.
Initiator::Initiator(std::unique_ptr<usb::Link> link, const core::Clock& clock)
    : link_(std::move(link)), clock_(clock), buffer_(whole_packets(transfer_size), '\0') {}

Params Initiator::transaction(Operation operation, const Params& params, const DataPhase& data,
                              const core::Stop& stop) {
  // Five waits, 5.75 s in all; the sixth busy answer throws.
  constexpr core::Clock::Time busy_backoff[] = {250ms, 500ms, 1s, 2s, 2s};
  bool reopened = false;
  for (std::size_t busy = 0;;) {
    const Response response = execute({operation, next_id()}, params, data, timeout(), stop);
    if (response.code == ResponseCode::ok) return response.params;
    if (response.code == ResponseCode::transaction_cancelled) throw MtpError::cancelled();
    // Done even when the call then fails, so that handles of the old session no longer count as
    // current.
    if (response.code == ResponseCode::session_not_open) lose_session();
    // Neither a source nor a sink can go through its data twice.
    if (!response.had_data && response.code == ResponseCode::session_not_open && names_no_object(operation, params) &&
        !std::exchange(reopened, true)) {
      // Once per transaction at most: `reopened` is set by the last test above, and a second
      // refusal throws. The next round takes a new id, since opening restarts the ids.
      open_session();
    } else if (!response.had_data && response.code == ResponseCode::device_busy) {
      if (busy == std::size(busy_backoff)) throw MtpError::busy();
      clock_.sleep(busy_backoff[busy++], stop);
    } else {
      throw MtpError::response(operation, response.code);
    }
  }
}

void Initiator::outside_session(Operation operation, const DataPhase& data, const core::Stop& stop) {
  const Response response = execute({operation, 0}, {}, data, timeout(), stop);
  if (response.code != ResponseCode::ok) throw MtpError::response(operation, response.code);
}

void Initiator::open_session() {
  try {
    return open_once();
  } catch (const UsbError& error) {
    // A second try cannot help when the device is gone or in use. Other failures of the first try
    // are dropped; those of the second reach the caller.
    if (error.kind == UsbError::Kind::disconnected || error.kind == UsbError::Kind::in_use) throw;
  } catch (const MtpError&) {}
  open_once();
}

void Initiator::open_once() {
  const auto open = [&](usb::Timeout limit) { return execute({mtp::open_session, 0}, {1}, {}, limit, {}).code; };
  ResponseCode code = open(5s);
  if (code == ResponseCode::session_already_open) {
    session_open_ = true;
    // The answer is not looked at; the second open shows whether the old session is gone.
    execute({mtp::close_session, next_id()}, {}, {}, timeout(), {});
    lose_session();
    code = open(timeout());
  }
  if (code != ResponseCode::ok) throw MtpError::response(mtp::open_session, code);
  session_open_ = true;
  next_id_ = 1;
}

void Initiator::close_session() {
  if (session_open_) execute({mtp::close_session, next_id()}, {}, {}, timeout(), {});
  lose_session();
  if (quirks.reset_on_close) usb::device_reset(*link_, control_timeout);
}

void Initiator::lose_session() {
  session_open_ = false;
  // An Entry keeps the number under which it got its handle, and Client::is_current compares the
  // two.
  ++session_;
}

void Initiator::wait_for_event(core::Clock::Time at_most, const core::Stop& stop) {
  constexpr core::Clock::Time slice = 250ms;  // the link knows no Stop
  const std::size_t packet = link_->packet_size(EndpointKind::interrupt);
  // Without an interrupt endpoint no event can arrive, so the whole time is slept.
  if (packet == 0) return clock_.sleep(at_most, stop);
  // An event has at most 12 + 3 * 4 = 24 bytes, rounded up here to whole packets: 32 for packets
  // of 16.
  std::string event((24 + packet - 1) / packet * packet, '\0');
  for (const auto end = clock_.now() + at_most; clock_.now() < end;) {
    const auto next = clock_.now() + slice;
    try {
      link_->read(EndpointKind::interrupt, event, slice);
      return;
    } catch (const UsbError& error) {
      if (error.kind != UsbError::Kind::timeout) throw;
    }
    // A read may time out early; sleeping through the rest of the slice keeps the loop from
    // spinning.
    if (const auto now = clock_.now(); now < next) clock_.sleep(next - now, stop);
    core::check(stop);
  }
}

// Runs from 1 to 0xFFFFFFFE and then from 1 again, so 0 stays free for commands outside a session.
std::uint32_t Initiator::next_id() { return std::exchange(next_id_, next_id_ >= 0xFFFF'FFFE ? 1 : next_id_ + 1); }

std::size_t Initiator::packet(EndpointKind endpoint) const {
  return std::max<std::size_t>(link_->packet_size(endpoint), 1);
}

std::size_t Initiator::whole_packets(std::size_t size) const {
  const std::size_t one = packet(EndpointKind::bulk_in);
  // Rounds up, to one packet at least: with packets of 512, 1 gives 512 and 513 gives 1024. A USB
  // read needs room for whole packets.
  return (std::max<std::size_t>(size, 1) + one - 1) / one * one;
}

std::string_view Initiator::receive(std::size_t wanted, usb::Timeout limit) {
  // The view is into buffer_ and holds only until the next receive or send; `wanted` must not
  // exceed transfer_size.
  return {buffer_.data(), link_->read(EndpointKind::bulk_in, {buffer_.data(), whole_packets(wanted)}, limit)};
}

Initiator::Response Initiator::execute(Command command, const Params& params, const DataPhase& data, usb::Timeout limit,
                                       const core::Stop& stop) {
  // A stop or a parameter error here throws before anything is sent, so it needs no recovery.
  core::check(stop);
  const std::string container = encode_params(ContainerType::command, command.operation, command.id, params);
  stash_.clear();  // what came before a command is no answer to it
  try {
    link_->write(container, limit);
    end_transfer(container.size());
    bool had_data = false;
    if (const auto* source = std::get_if<DataSource>(&data)) {
      send_data(command, *source, stop);
      had_data = true;
    } else if (const auto* sink = std::get_if<DataSink>(&data)) {
      had_data = receive_data(command, *sink, stop);
    }
    const Container response = receive_response(command, limit);
    return {ResponseCode{response.header.code}, response.params, had_data};
  } catch (const std::exception& error) {
    recover(error, command.id);
    throw;
  }
}

void Initiator::end_transfer(std::uint64_t length) {
  // 500 bytes of data and the 12 of the header just fill a 512-byte packet, so only an empty write
  // shows the end.
  if (length % packet(EndpointKind::bulk_out) == 0) link_->write({}, timeout());
}

// A short packet ends the data. So all transfers but the last are filled, whatever the sizes of the source's chunks.
void Initiator::send_data(Command command, const DataSource& source, const core::Stop& stop) {
  const std::uint64_t length = source.size + Header::size;
  // The field has 32 bits, so longer data is announced as `not_given`.
  const Header header{static_cast<std::uint32_t>(std::min<std::uint64_t>(length, not_given)), ContainerType::data,
                      command.operation, command.id};
  const std::size_t full = transfer_size - transfer_size % packet(EndpointKind::bulk_out);
  std::size_t filled = header.encode().copy(buffer_.data(), Header::size);
  const auto flush = [&] {
    core::check(stop);
    link_->write({buffer_.data(), std::exchange(filled, 0)}, timeout());
  };
  std::uint64_t taken = 0;
  for (std::string_view chunk; !(chunk = source.read()).empty();) {
    if ((taken += chunk.size()) > source.size) break;
    while (!chunk.empty()) {
      // Sent only once more bytes are waiting, so the last flush below always has something to
      // send.
      if (filled == full) flush();
      const std::size_t count = chunk.copy(buffer_.data() + filled, full - filled);
      filled += count;
      chunk.remove_prefix(count);
    }
  }
  // Too much and too little both end here, before the last transfer goes out.
  if (taken != source.size) throw MtpError::incomplete(source.size, taken);
  flush();
  end_transfer(length);
}

// Whether the sink got anything.
bool Initiator::receive_data(Command command, const DataSink& sink, const core::Stop& stop) {
  const std::size_t one_packet = packet(EndpointKind::bulk_in);
  // Copied, as the next receive overwrites buffer_.
  std::string first(receive(transfer_size, timeout()));
  while (first.size() < Header::size) {
    const std::string_view more = receive(transfer_size, timeout());
    if (more.empty()) throw MtpError::protocol("empty transfer before data header");
    first += more;
  }
  const Header header = Header::parse(first);
  if (header.type == ContainerType::response) {  // a refusal
    // receive_response() takes it from here, and the false lets transaction() repeat the command.
    stash_ = std::move(first);
    return false;
  }
  if (header.type != ContainerType::data)
    throw MtpError::protocol("expected data container, got type " + type_text(header));
  if (!quirks.lenient_data_header && (header.code != command.operation || header.transaction_id != command.id)) {
    throw MtpError::protocol("data header " + hex(header.code) + "/" + std::to_string(header.transaction_id) + " for " +
                             hex(command.operation) + "/" + std::to_string(command.id));
  }

  const bool is_known = header.length != not_given;
  const std::uint64_t expected = is_known ? header.length - Header::size : UINT64_MAX;
  std::uint64_t delivered = 0;
  std::string_view payload = std::string_view(first).substr(Header::size);
  bool ended = !payload.empty() && first.size() < (is_known ? one_packet : transfer_size);  // a header may come alone
  while (true) {
    // What lies beyond the announced length is kept for the response: a payload of 600 bytes with
    // 588 expected leaves 12.
    const std::string_view chunk = payload.substr(0, expected - delivered);
    if (!chunk.empty()) sink(chunk);
    delivered += chunk.size();
    payload.remove_prefix(chunk.size());
    if (delivered == expected) break;
    if (ended && is_known) throw MtpError::incomplete(expected, delivered);
    if (ended) return true;
    core::check(stop);
    payload = receive(std::min<std::uint64_t>(expected - delivered, transfer_size), timeout());
    // With a known length, an empty transfer or a partial packet ends the data; without one, a
    // transfer that is not full does.
    ended = is_known ? payload.empty() || payload.size() % one_packet != 0 : payload.size() < transfer_size;
  }
  // The response may have come joined to the data. If nothing is left over and the container
  // filled its last packet, a brief read looks for what follows, and a timeout there is no
  // failure.
  if (payload.size() > 1)  // a single byte is padding
    stash_ = payload;
  else if (payload.empty() && header.length % one_packet == 0)
    core::attempt([&] { stash_ = receive(1, 200ms); });  // the zero-length packet, or already the response
  return delivered > 0;
}

Container Initiator::receive_response(Command command, usb::Timeout limit) {
  constexpr int most_continuations = 8;
  std::string bytes = stash_.empty() ? std::string(receive(1, limit)) : std::move(stash_);
  const auto is_whole = [&] {
    if (bytes.size() < Header::size) return false;
    const std::uint32_t length = Header::parse(bytes).length;
    // An unknown length counts as whole, so that decode_params refuses it at once instead of more
    // being read.
    return length == not_given || bytes.size() >= length;
  };
  for (int continuations = 0; !is_whole(); ++continuations) {
    // Allows eight more reads after the first piece; empty ones count too.
    if (continuations == most_continuations) throw MtpError::protocol("response never completed");
    bytes += receive(1, limit);
  }
  const Container response = decode_params(bytes);
  if (response.header.type != ContainerType::response)
    throw MtpError::protocol("expected response, got type " + type_text(response.header));
  // An answer with another id belongs to another transaction, so its parameters must not be taken
  // for this one's.
  if (response.header.transaction_id != command.id) {
    throw MtpError::protocol("response txid " + std::to_string(response.header.transaction_id) + " for " +
                             std::to_string(command.id) + " (op " + hex(command.operation) + ")");
  }
  return response;
}

}  // namespace mtp
