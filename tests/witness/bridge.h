#pragma once
#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "local/readers/responder.h"

struct _UMockdevTestbed;
struct _UMockdevIoctlBase;
struct _UMockdevIoctlClient;
struct _UMockdevIoctlData;
struct usbdevfs_urb;

namespace witness {

// Plays the kernel: shows a responder as a USB device to this program and its children. umockdev must be preloaded.
class Bridge {
 public:
  Bridge(const usb::UsbDeviceInfo& device, local::Responder& responder);
  ~Bridge();

  std::atomic<int> claim_error = 0;  // an errno

 private:
  // A request of a program, and its buffer.
  struct Urb {
    std::shared_ptr<_UMockdevIoctlData> request, buffer;
    bool is_done = false;
  };

  int handle(_UMockdevIoctlClient* client);                   // gives an errno
  bool serve(usbdevfs_urb& request, std::span<char> buffer);  // false while there is nothing to read
  std::size_t control(std::span<char> setup_and_data);

  const std::unique_ptr<usb::Link> link_;
  _UMockdevTestbed* const testbed_;
  _UMockdevIoctlBase* const handler_;
  std::map<_UMockdevIoctlClient*, std::list<Urb>> submitted_;  // only on umockdev's thread
};

}  // namespace witness
