#include <cstdlib>

#include "core/mtp/container.h"
#include "core/mtp/datasets.h"

// Containers and datasets, as a device may send them. What was read is written and read as the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace mtp;
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  if (decode_u32_array(bytes).size() > size / 4) std::abort();
  parse_prop_list(bytes);
  core::attempt([&] { DeviceInfo::parse(bytes); });
  core::attempt([&] { StorageInfo::parse(bytes); });
  core::attempt([&] {
    const auto [header, params] = decode_params(bytes);
    if (!bytes.starts_with(encode_params(header.type, header.code, header.transaction_id, params))) std::abort();
  });
  core::attempt([&] {
    const ObjectInfo info = ObjectInfo::parse(bytes);
    if (ObjectInfo::parse(info.encode()) != info) std::abort();
  });
  return 0;
}
