#pragma once
#include <cstdint>

// The numbers of MTP 1.1 that we use. A device may name any other.
namespace mtp {

using Handle = std::uint32_t;  // of an object, for one session
using StorageId = std::uint32_t;

constexpr Handle root = 0xFFFF'FFFF;              // as a parent; to some operations it means all objects
constexpr std::uint32_t not_given = 0xFFFF'FFFF;  // a length, size or count

enum Operation : std::uint16_t {
  get_device_info = 0x1001,
  open_session = 0x1002,
  close_session = 0x1003,
  get_storage_ids = 0x1004,
  get_storage_info = 0x1005,
  get_object_handles = 0x1007,
  get_object_info = 0x1008,
  get_object = 0x1009,
  delete_object = 0x100B,
  send_object_info = 0x100C,
  send_object = 0x100D,
  get_device_prop_value = 0x1015,
  get_partial_object = 0x101B,
  get_object_prop_value = 0x9803,
  set_object_prop_value = 0x9804,
  get_object_prop_list = 0x9805,
};

enum class ResponseCode : std::uint16_t {
  ok = 0x2001,
  general_error = 0x2002,
  session_not_open = 0x2003,
  operation_not_supported = 0x2005,
  parameter_not_supported = 0x2006,
  invalid_object_handle = 0x2009,
  invalid_object_format_code = 0x200B,
  store_full = 0x200C,
  object_write_protected = 0x200D,
  store_read_only = 0x200E,
  access_denied = 0x200F,
  store_not_available = 0x2013,
  unknown_vendor_code = 0x2017,
  device_busy = 0x2019,
  invalid_parent_object = 0x201A,
  session_already_open = 0x201E,
  transaction_cancelled = 0x201F,
  destination_unsupported = 0x2020,
  invalid_object_prop_code = 0xA801,
  invalid_object_prop_value = 0xA803,
  object_too_large = 0xA809,
  object_prop_not_supported = 0xA80A,
};

namespace format {
constexpr std::uint16_t undefined = 0x3000, folder = 0x3001, text = 0x3004, jpeg = 0x3801, png = 0x380B,
                        undefined_document = 0xBA80;
}

namespace property {
constexpr std::uint16_t friendly_name = 0xD402, format = 0xDC02, size = 0xDC04, file_name = 0xDC07, modified = 0xDC09;
}

}  // namespace mtp
