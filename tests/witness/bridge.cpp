/*
 * Shows a Responder as a USB device in umockdev's testbed and answers the usbfs requests that
 * programs make on its node. The constructor describes the device as text and attaches a handler,
 * through which each request reaches handle. A submitted transfer is only put on its client's
 * list; the work is done when the client reaps, by serve, which passes it to the link or, for
 * control transfers, to control. Failures of the link come back as an errno or as the status of
 * the transfer.
 */
#include "tests/witness/bridge.h"

#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>
#include <umockdev.h>

#include <cstring>

namespace witness {
namespace {

using local::Responder;
using local::ptp::little;
using local::ptp::little_at;
using usb::EndpointKind;
using usb::UsbError;
using namespace std::string_literals;

constexpr const char* node = "/dev/bus/usb/001/002";
constexpr int interface_name = 4, vendor_code = 0xFE;

// The length byte counts itself and the type byte: "MTP" as 6 bytes of UTF-16 gives a length of 8.
std::string descriptor(int type, const std::string& body) {
  return little(2 + body.size(), 1) + little(type, 1) + body;
}

// Each byte becomes one UTF-16 unit, so this is right for ASCII only. No terminator is added.
std::string string_descriptor(std::string_view ascii) {
  std::string units;
  for (const unsigned char letter : ascii) units += little(letter, 2);
  return descriptor(3, units);
}

std::string descriptors(const usb::UsbDeviceInfo& device) {
  const auto endpoint = [](std::uint8_t address, int type, std::size_t packet_size) {
    return descriptor(5, little(address, 1) + little(type, 1) + little(packet_size, 2) + '\6');
  };
  // The literals need their s suffix: without it they would end at the first zero byte. The
  // interface takes 9 bytes and each endpoint 7, 30 together, so the configuration below announces
  // 9 + 30 = 39.
  const std::string interface = descriptor(4, "\0\0\3\xFF\xFF\0"s + little(interface_name, 1)) +
                                endpoint(Responder::bulk_in, 2, Responder::packet_size) +
                                endpoint(Responder::bulk_out, 2, Responder::packet_size) +
                                endpoint(Responder::interrupt, 3, 28);
  return descriptor(1, "\0\2\0\0\0\x40"s + little(device.vendor_id, 2) + little(device.product_id, 2) +
                           little(device.release, 2) + "\0\0\0\1"s) +
         descriptor(2, little(9 + interface.size(), 2) + "\1\1\0\x80\xFA"s) + interface;
}

std::string description(const usb::UsbDeviceInfo& device) {
  std::string hex;
  for (const unsigned char byte : descriptors(device))
    hex += {"0123456789ABCDEF"[byte / 16], "0123456789ABCDEF"[byte % 16]};
  // The cuts below count on four characters of vendor, one separator and then the product.
  const std::string ids = usb::ids_text(device);
  return "P: /devices/usb1/1-1/1-1:1.0\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_interface\n"
         "A: bInterfaceNumber=00\nA: bInterfaceClass=ff\nA: bInterfaceSubClass=ff\nA: interface=MTP\n\n"
         "P: /devices/usb1/1-1\nN: bus/usb/001/002=" +
         hex + "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nE: ID_SERIAL=Maker_Reader_1\nE: DEVNAME=" + node +
         "\nA: busnum=1\\n\nA: devnum=2\\n\nA: speed=480\\n\nA: bConfigurationValue=1\\n\nA: bNumInterfaces=1\nA: "
         "idVendor=" +
         ids.substr(0, 4) + "\nA: idProduct=" + ids.substr(5) + "\nH: descriptors=" + hex + '\n';
}

// What a pointer in the other program's memory points at.
std::shared_ptr<UMockdevIoctlData> resolve(UMockdevIoctlData* data, std::size_t offset, std::size_t size) {
  // The shared_ptr owns the reference that resolving gives and drops it with the last copy.
  return {umockdev_ioctl_data_resolve(data, offset, size, nullptr), umockdev_ioctl_data_unref};
}

// The reference holds only as long as the data does. A temporary from resolve lasts to the end of
// its full expression, enough for one read or write.
template <class T>
T& as(const std::shared_ptr<UMockdevIoctlData>& data) {
  return *reinterpret_cast<T*>(data->data);
}

}  // namespace

Bridge::Bridge(const usb::UsbDeviceInfo& device, Responder& responder)
    : link_(responder.claim()), testbed_(umockdev_testbed_new()), handler_(umockdev_ioctl_base_new()) {
  // The plus turns the lambda into a plain function pointer, which G_CALLBACK can cast. An errno
  // becomes a result of -1 with that errno, as a real ioctl would end.
  const auto on_ioctl = +[](UMockdevIoctlBase*, UMockdevIoctlClient* client, Bridge* self) -> gboolean {
    const int error = self->handle(client);
    umockdev_ioctl_client_complete(client, error ? -1 : 0, error);
    return true;
  };
  // Connected before the node is attached, so that no request can come in unanswered. The handler
  // keeps a bare pointer to this object.
  g_signal_connect(handler_, "handle-ioctl", G_CALLBACK(on_ioctl), this);
  if (!umockdev_in_mock_environment() ||
      !umockdev_testbed_add_from_string(testbed_, description(device).c_str(), nullptr) ||
      !umockdev_testbed_attach_ioctl(testbed_, node, handler_, nullptr))
    throw std::runtime_error("no mocked device: start this through umockdev-wrapper");
}

// Detaching comes first, while the handler and this object are still there for a request that
// arrives late.
Bridge::~Bridge() {
  umockdev_testbed_detach_ioctl(testbed_, node, nullptr);
  g_object_unref(testbed_);
  g_object_unref(handler_);
}

int Bridge::handle(UMockdevIoctlClient* client) {
  UMockdevIoctlData* const argument = umockdev_ioctl_client_get_arg(client);
  std::list<Urb>& urbs = submitted_[client];
  switch (umockdev_ioctl_client_get_request(client)) {
    case USBDEVFS_GET_CAPABILITIES:  // with these, a transfer is one request
      as<std::uint32_t>(resolve(argument, 0, 4)) = USBDEVFS_CAP_NO_PACKET_SIZE_LIM | USBDEVFS_CAP_BULK_SCATTER_GATHER;
      return 0;
    // No kernel driver holds the interface, so there is none to detach.
    case USBDEVFS_GETDRIVER: return ENODATA;
    case USBDEVFS_CLAIMINTERFACE:
    case USBDEVFS_DISCONNECT_CLAIM: return claim_error;
    // An address other than that of bulk_in is taken for bulk_out.
    case USBDEVFS_CLEAR_HALT: {
      const bool is_in = as<unsigned>(resolve(argument, 0, sizeof(unsigned))) == Responder::bulk_in;
      try {
        link_->clear_halt(is_in ? EndpointKind::bulk_in : EndpointKind::bulk_out);
      } catch (const UsbError&) { return ENODEV; }
      return 0;
    }
    case USBDEVFS_SUBMITURB: {
      // Nothing is transferred yet. An empty transfer keeps a null buffer.
      Urb& urb = urbs.emplace_back(resolve(argument, 0, sizeof(usbdevfs_urb)));
      if (const int size = as<usbdevfs_urb>(urb.request).buffer_length; size > 0)
        urb.buffer = resolve(urb.request.get(), offsetof(usbdevfs_urb, buffer), size);
      return 0;
    }
    // The argument is the address of the transfer in the client's memory and serves as its name,
    // so it is compared and not followed. A discarded transfer stays listed until it is reaped.
    case USBDEVFS_DISCARDURB:
      for (Urb& urb : urbs) {
        if (urb.request->client_addr != *reinterpret_cast<gulong*>(argument->data)) continue;
        as<usbdevfs_urb>(urb.request).status = -ENOENT;
        urb.is_done = true;
        return 0;
      }
      return EINVAL;
    // Goes from the oldest on and skips what has nothing to read, so a waiting interrupt read does
    // not hold up a bulk transfer behind it. The client gets back the address of its own request,
    // which must be written before the entry is erased.
    case USBDEVFS_REAPURBNDELAY:
      for (auto urb = urbs.begin(); urb != urbs.end(); ++urb) {
        auto& request = as<usbdevfs_urb>(urb->request);
        const std::span buffer(urb->buffer ? &as<char>(urb->buffer) : nullptr, request.buffer_length);
        if (!urb->is_done && !serve(request, buffer)) continue;
        umockdev_ioctl_data_set_ptr(resolve(argument, 0, sizeof(void*)).get(), 0, urb->request.get());
        urbs.erase(urb);
        return 0;
      }
      return EAGAIN;
    default: return 0;
  }
}

// True means that the transfer is over, well or badly. After a timeout it stays listed, and the
// next reap tries it again.
bool Bridge::serve(usbdevfs_urb& request, std::span<char> buffer) {
  std::size_t count = buffer.size();
  try {
    if (request.type == USBDEVFS_URB_TYPE_CONTROL) {
      count = control(buffer);
    } else if (request.endpoint == Responder::bulk_out) {
      link_->write({buffer.data(), buffer.size()}, {});
    } else {
      // libmtp also asks for less than whole packets. That goes well as long as no more comes.
      const EndpointKind pipe =
          request.endpoint == Responder::bulk_in ? EndpointKind::bulk_in : EndpointKind::interrupt;
      const std::size_t packet = link_->packet_size(pipe);
      // Rounds up to whole packets, at least one. With packets of 512, a request for 100 bytes
      // reads up to 512: if 24 come they fit, if 200 come 100 are copied and the status is
      // -EOVERFLOW.
      std::string packets(std::max<std::size_t>((buffer.size() + packet - 1) / packet, 1) * packet, '\0');
      packets.resize(link_->read(pipe, packets, {}));
      count = packets.copy(buffer.data(), buffer.size());
      if (count < packets.size()) request.status = -EOVERFLOW;
    }
    request.actual_length = static_cast<int>(count);
  } catch (const UsbError& error) {
    if (error.kind == UsbError::Kind::timeout) return false;
    request.status = error.kind == UsbError::Kind::stall ? -EPIPE : -ENODEV;
  }
  return true;
}

// The buffer must hold at least the 8 bytes of setup. The count returned leaves them out.
std::size_t Bridge::control(std::span<char> setup_and_data) {
  const std::string_view setup(setup_and_data.data(), 8);
  const std::span data = setup_and_data.subspan(8);
  const usb::ControlRequest request{static_cast<std::uint8_t>(setup[0]), static_cast<std::uint8_t>(setup[1]),
                                    static_cast<std::uint16_t>(little_at(setup, 2, 2)),
                                    static_cast<std::uint16_t>(little_at(setup, 4, 2))};
  // An answer is cut to the room there is, so a host may first ask for just the start of a
  // descriptor.
  const auto give = [&](const std::string& answer) { return answer.copy(data.data(), data.size()); };
  if (request.type == 0x80 && request.request == 6) {
    if (request.value == 0x0300) return give(descriptor(3, little(0x0409, 2)));  // its languages
    if (request.value == 0x0300 + interface_name) return give(string_descriptor("MTP"));
    // The last unit carries the vendor code, with which the host then makes the request answered
    // below.
    if (request.value == 0x03EE) return give(string_descriptor("MSFT100" + little(vendor_code, 1)));
  }
  // The parts add up to the 40 announced: 4 + 2 + 2 + 8 + 5 + 19. A longer text needs less
  // padding.
  if (request.type == 0xC0 && request.request == vendor_code && request.index == 4)
    return give(little(40, 4) + little(0x0100, 2) + little(4, 2) + little(1, 8) + "\0\1MTP"s + std::string(19, '\0'));
  return link_->control(request, data, {});
}

}  // namespace witness
