#pragma once
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "local/readers/kinds.h"

// What a simulated reader does with the operations of MTP. It shares no code with our client, so that the two cannot
// be wrong together.
namespace local::ptp {

std::string little(std::uint64_t number, std::size_t width);
std::uint32_t little_at(std::string_view bytes, std::size_t at, std::size_t width);  // missing bytes count as 0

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
  get_device_property = 0x1015,
  get_partial_object = 0x101B,
  get_object_property = 0x9803,
  set_object_property = 0x9804
};

enum Response : std::uint16_t {
  ok = 0x2001,
  general_error = 0x2002,
  session_not_open = 0x2003,
  not_supported = 0x2005,
  incomplete_transfer = 0x2007,
  invalid_storage = 0x2008,
  invalid_handle = 0x2009,
  invalid_device_property = 0x200A,
  store_full = 0x200C,
  access_denied = 0x200F,
  no_object_info = 0x2015,
  device_busy = 0x2019,
  invalid_parent = 0x201A,
  invalid_parameter = 0x201D,
  session_already_open = 0x201E,
  invalid_object_property = 0xA801
};

struct Command {
  std::uint16_t operation = 0;
  std::uint32_t transaction = 0, parameters[5]{};
  std::string data;  // but for that of an object
};

struct Answer {
  std::uint16_t code = ok;
  std::vector<std::uint32_t> parameters;
  std::optional<std::string> data;
  std::ifstream file;  // of which `file_bytes` follow the data
  std::uint64_t file_bytes = 0;
};

struct StorageState {
  bool is_locked = false;  // it shows no storage
  bool is_full = false;
  bool keeps_bytes = true;  // or else only the sizes of what is sent
};

// One storage: the folder "main" in the reader's own.
class Objects {
 public:
  static constexpr std::uint32_t storage_id = 0x10001;

  Objects(ReaderKind kind, std::filesystem::path folder) : kind_(std::move(kind)), folder_(std::move(folder)) {}

  Answer run(const Command& command);
  void take(std::string_view bytes);  // of the announced object, before `run` of its send_object
  void abandon();                     // a transfer; what has come of its object stays
  void end_session();

  StorageState storage;

 private:
  using Place = std::pair<std::uint32_t, std::string>;  // the handle of the folder, 0 at the top, and a name
  struct Upload {
    std::uint32_t handle = 0, announced = 0;
    std::uint64_t taken = 0;
    std::ofstream file;
  };

  Answer dispatch(const Command& command);
  std::filesystem::path path_of(std::uint32_t handle) const;
  std::filesystem::path object(std::uint32_t handle) const;  // that is there
  std::uint32_t handle_of(const Place& place);
  void list(std::uint32_t folder, bool is_deep, std::string& handles);
  std::uint64_t free_bytes() const;

  std::string device_info() const;
  std::string object_info(std::uint32_t handle) const;
  Answer read(std::uint32_t handle, std::uint64_t offset, std::uint64_t at_most) const;
  Answer announce(const Command& command);
  void finish_upload();
  void rename(std::uint32_t handle, const std::string& name);
  void remove(std::uint32_t handle);

  const ReaderKind kind_;
  const std::filesystem::path folder_;
  bool has_session_ = false;
  std::map<std::uint32_t, Place> places_;
  std::map<Place, std::uint32_t> handles_;
  std::uint32_t last_handle_ = 0;  // none is given twice
  std::optional<Upload> upload_;
};

}  // namespace local::ptp
