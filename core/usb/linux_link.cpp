/*
 * Opens a device through libusb by its bus and address and runs blocking transfers on it.
 * OpenDevice holds the context and the handle and does control transfers; LinuxLink builds on it,
 * claims one interface and adds transfers on its endpoints. The Microsoft descriptor is read with
 * an OpenDevice alone, so no interface is claimed for it. Failures of libusb become UsbError, by
 * check for the setup and by check_transfer for transfers.
 */
#include "core/usb/linux_link.h"

#include <libusb-1.0/libusb.h>

#include <algorithm>
#include <array>
#include <climits>

namespace usb {
namespace {

// The 1 also drops the list's references to its devices. An open handle holds one of its own, so
// its device stays.
void free_list(libusb_device** list) { libusb_free_device_list(list, 1); }

// Takes a long because the device list returns its count as a wider type than int. Zero and counts
// pass.
void check(long status) {
  if (status >= 0) return;
  switch (status) {
    case LIBUSB_ERROR_NO_DEVICE:
    case LIBUSB_ERROR_NOT_FOUND: throw UsbError::disconnected();
    case LIBUSB_ERROR_BUSY: throw UsbError::in_use();
    case LIBUSB_ERROR_ACCESS: throw UsbError::access_denied();
    default: throw UsbError::io(libusb_strerror(static_cast<int>(status)));
  }
}

// The status may also be a count of bytes, which passes. The endpoint and the timeout serve only
// the error.
void check_transfer(int status, EndpointKind endpoint, Timeout timeout) {
  if (status >= 0) return;
  switch (status) {
    case LIBUSB_ERROR_TIMEOUT: throw UsbError::timeout(timeout);
    case LIBUSB_ERROR_PIPE: throw UsbError::stall(endpoint);
    case LIBUSB_ERROR_NO_DEVICE: throw UsbError::disconnected();
    case LIBUSB_ERROR_IO:
    case LIBUSB_ERROR_OVERFLOW: throw UsbError::io("Fault");
    case LIBUSB_ERROR_INVALID_PARAM: throw UsbError::io("InvalidArgument");
    default: throw UsbError::io("Unknown(" + std::to_string(status) + ")");
  }
}

// With 0 libusb would wait for ever.
unsigned limit(Timeout timeout) { return static_cast<unsigned>(std::clamp<Timeout::rep>(timeout.count(), 1, INT_MAX)); }

// With a context of its own, so that no reader's transfers are served by the thread of another.
class OpenDevice {
 public:
  explicit OpenDevice(BusAddress address) {
    libusb_context* context = nullptr;
    check(libusb_init(&context));
    // Owned at once, so that the context is freed if a later step throws.
    context_.reset(context);

    libusb_device** list = nullptr;
    check(libusb_get_device_list(context, &list));
    // Keeps the start of the list, which must be freed, while `list` itself moves on to the
    // closing null.
    const Owned<libusb_device*, free_list> owned_list(list);
    while (*list && (libusb_get_bus_number(*list) != address.bus || libusb_get_device_address(*list) != address.device))
      ++list;
    if (!*list) throw UsbError::disconnected();
    libusb_device_handle* handle = nullptr;
    check(libusb_open(*list, &handle));
    handle_.reset(handle);
  }

  libusb_device_handle* handle() const { return handle_.get(); }

  std::size_t control(const ControlRequest& request, std::span<char> data, Timeout timeout) const {
    // The length is sent in 16 bits, so `data` may have at most 65535 bytes.
    const int count = libusb_control_transfer(handle(), request.type, request.request, request.value, request.index,
                                              reinterpret_cast<unsigned char*>(data.data()),
                                              static_cast<std::uint16_t>(data.size()), limit(timeout));
    // A refused control request is reported as a stall of a bulk endpoint, chosen by bit 7 of the
    // type: 0xA1 gives bulk-in, 0x21 gives bulk-out.
    check_transfer(count, request.type & LIBUSB_ENDPOINT_IN ? EndpointKind::bulk_in : EndpointKind::bulk_out, timeout);
    return count;
  }

 private:
  // Declared before the handle and so destroyed after it: a handle must be closed before its
  // context ends.
  Owned<libusb_context, libusb_exit> context_;
  Owned<libusb_device_handle, libusb_close> handle_;
};

class LinuxLink final : public Link {
 public:
  LinuxLink(BusAddress address, std::uint8_t interface) : device_(address), interface_(interface) {
    // Comes before the claim, so an interface that is absent or lacks bulk endpoints is refused
    // while the kernel's driver is still in place.
    find_endpoints();
    // This never takes the interface from another program.
    libusb_set_auto_detach_kernel_driver(device_.handle(), 1);
    // With the setting above, the claim detaches the kernel's driver and the release attaches it
    // again, so the setting has to come first. If the claim throws, the destructor does not run,
    // and nothing unclaimed is released.
    check(libusb_claim_interface(device_.handle(), interface));
  }
  // Runs before device_ is destroyed, so the handle is still open.
  ~LinuxLink() override { libusb_release_interface(device_.handle(), interface_); }

  void write(std::string_view bytes, Timeout timeout) override {
    // libusb has one buffer type for both directions; bytes that go out are not written to.
    transfer(EndpointKind::bulk_out, {const_cast<char*>(bytes.data()), bytes.size()}, timeout);
  }

  std::size_t read(EndpointKind kind, std::span<char> buffer, Timeout timeout) override {
    // Only the interrupt endpoint can be missing, as find_endpoints insists on both bulk ones. It
    // gives the timeout at once, without waiting, and this test also keeps the division below from
    // zero.
    if (packet_size(kind) == 0) throw UsbError::timeout(timeout);
    // A device may send a full packet where less room is left, which would overflow. With packets
    // of 512 bytes, 1024 is accepted and 1000 is not.
    if (buffer.size() % packet_size(kind) != 0) throw UsbError::io("InvalidArgument");
    return transfer(kind, buffer, timeout);
  }

  std::size_t control(const ControlRequest& request, std::span<char> data, Timeout timeout) override {
    return device_.control(request, data, timeout);
  }

  void clear_halt(EndpointKind kind) override {
    if (packet_size(kind) != 0) check(libusb_clear_halt(device_.handle(), endpoint(kind).address));
  }

  std::size_t packet_size(EndpointKind kind) const override { return endpoint(kind).packet_size; }
  std::uint8_t interface_number() const override { return interface_; }

 private:
  struct Endpoint {
    std::uint8_t address = 0;
    std::size_t packet_size = 0;
  };
  const Endpoint& endpoint(EndpointKind kind) const { return endpoints_[std::to_underlying(kind)]; }

  void find_endpoints() {
    libusb_config_descriptor* config = nullptr;
    check(libusb_get_active_config_descriptor(libusb_get_device(device_.handle()), &config));
    const Owned<libusb_config_descriptor, libusb_free_config_descriptor> owned_config(config);
    const std::span faces(config->interface, config->bNumInterfaces);
    // Searched by number, as an interface's number need not be its place in the list. Only the
    // first alternate setting is looked at.
    const auto face = std::ranges::find_if(faces, [&](const libusb_interface& one) {
      return one.num_altsetting > 0 && one.altsetting->bInterfaceNumber == interface_;
    });
    if (face == faces.end()) throw UsbError::disconnected();

    using enum EndpointKind;
    for (const auto& found : std::span(face->altsetting->endpoint, face->altsetting->bNumEndpoints)) {
      const int type = found.bmAttributes & LIBUSB_TRANSFER_TYPE_MASK;
      const bool is_in = found.bEndpointAddress & LIBUSB_ENDPOINT_IN;
      // The low 11 bits are the size; the bits above them have another meaning. So 0x1400 gives
      // 1024.
      const Endpoint one{found.bEndpointAddress, found.wMaxPacketSize & 0x7FFu};
      // Of several endpoints of one kind, the last is kept.
      if (type == LIBUSB_TRANSFER_TYPE_BULK) endpoints_[std::to_underlying(is_in ? bulk_in : bulk_out)] = one;
      if (type == LIBUSB_TRANSFER_TYPE_INTERRUPT && is_in) endpoints_[std::to_underlying(interrupt)] = one;
    }
    if (!packet_size(bulk_in) || !packet_size(bulk_out)) throw UsbError::io("MTP interface lacks bulk endpoints");
  }

  std::size_t transfer(EndpointKind kind, std::span<char> bytes, Timeout timeout) {
    // libusb takes the length as an int, so a longer buffer would not survive the cast below.
    if (bytes.size() > INT_MAX) throw UsbError::io("InvalidArgument");
    const auto run = kind == EndpointKind::interrupt ? libusb_interrupt_transfer : libusb_bulk_transfer;
    int count = 0;
    check_transfer(run(device_.handle(), endpoint(kind).address, reinterpret_cast<unsigned char*>(bytes.data()),
                       static_cast<int>(bytes.size()), &count, limit(timeout)),
                   kind, timeout);
    // Less than the buffer's size when a short packet ended the transfer.
    return count;
  }

  const OpenDevice device_;
  const std::uint8_t interface_;
  // Indexed by EndpointKind. A packet size of 0 marks an endpoint that was not found.
  std::array<Endpoint, 3> endpoints_;
};

}  // namespace

std::unique_ptr<Link> linux_link(BusAddress address, std::uint8_t interface) {
  return std::make_unique<LinuxLink>(address, interface);
}

std::optional<MsOsCompat> linux_ms_os_descriptor(BusAddress address, Timeout timeout) {
  // Failing to open the device throws, while a refused request inside read_ms_os_descriptor gives
  // nothing. The device is closed again on return.
  const OpenDevice device(address);
  return read_ms_os_descriptor(
      [&](const ControlRequest& request, std::span<char> answer) { return device.control(request, answer, timeout); });
}

}  // namespace usb
