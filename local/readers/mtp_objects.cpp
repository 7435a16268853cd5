/*
 * Answers MTP operations out of a plain folder on disk. run passes each command to dispatch, whose
 * helpers refuse by throwing a Response that run turns into the answer. Objects go by handles:
 * places_ leads from a handle to its parent and name, handles_ leads back, and both must change
 * together. An upload takes several calls: announce creates the file and sets upload_, take
 * receives the bytes, and finish_upload closes and checks it.
 */
#include "local/readers/mtp_objects.h"

#include <sys/stat.h>

#include "core/base/text.h"
#include "core/base/time.h"

namespace local::ptp {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t all = 0xFFFFFFFF;  // storages; of folders the top, of sizes one that does not fit
constexpr std::uint16_t any_format = 0x3000, folder_format = 0x3001;
constexpr std::uint16_t friendly_name = 0xD402, object_size = 0xDC04, file_name = 0xDC07;
constexpr std::uint64_t capacity = 16'000'000'000;

// A refusal is thrown as its response.
void require(bool holds, Response otherwise) {
  if (!holds) throw otherwise;
}

// An MTP string is a count of UTF-16 units, the units, and a final zero that is counted too: "AB"
// gives 03, 41 00, 42 00, 00 00. An empty one is the single byte 0.
std::string text(std::string_view utf8) {
  std::string units;
  for (std::size_t at = 0; at < utf8.size() && units.size() / 2 < 254;) {
    const char32_t letter = core::next_character(utf8, at);
    // A letter beyond 16 bits takes two units. For U+1F600 the first is D7C0 + 7D = D83D and the
    // second DC00 + 200 = DE00.
    if (letter > 0xFFFF) units += little(0xD7C0 + (letter >> 10), 2);
    units += little(letter > 0xFFFF ? 0xDC00 + (letter & 0x3FF) : letter, 2);
  }
  return units.empty() ? little(0, 1) : little(units.size() / 2 + 1, 1) + units + little(0, 2);
}

std::string name_at(std::string_view bytes, std::size_t at) {
  // The end lies past the final zero: a count of 3 at 0 gives 7, with the zero in bytes 5 and 6.
  const std::size_t end = at + 1 + 2 * std::size_t{little_at(bytes, at, 1)};
  require(end <= bytes.size() && little_at(bytes, end - 2, 2) == 0, invalid_parameter);
  std::string name;
  for (++at; at + 2 < end; at += 2) {
    char32_t letter = little_at(bytes, at, 2);
    // Undoes the pair that text makes: D83D - D7C0 = 7D, which moved up ten bits and joined with
    // 200 is 1F600. The second unit is consumed here, so at moves on by two more.
    if (letter >> 10 == 0xD800 >> 10) letter = (letter - 0xD7C0) << 10 | (little_at(bytes, at += 2, 2) & 0x3FF);
    core::append(name, letter);
  }
  // A name must be one step below its parent, because it is joined to a path as it comes. A count
  // of 0 ends up here as an empty name.
  require(!name.empty() && name != "." && name != ".." && !name.contains('/') && !name.contains('\0'),
          invalid_parameter);
  return name;
}

// The count takes four bytes though each code takes two. An empty list is four zero bytes.
std::string codes(std::initializer_list<std::uint16_t> list) {
  std::string bytes = little(list.size(), 4);
  for (const std::uint16_t code : list) bytes += little(code, 2);
  return bytes;
}

// Expects numbers of four bytes each, joined already: 8 bytes are counted as 2.
std::string counted(const std::string& numbers) { return little(numbers.size() / 4, 4) + numbers; }

std::uint64_t size_of(const fs::path& path) { return fs::is_directory(path) ? 0 : fs::file_size(path); }

// "20260314T210511"
std::string date_of(const fs::path& path) {
  struct stat facts{};
  ::stat(path.c_str(), &facts);
  std::string date = core::utc_text(facts.st_mtime);
  std::erase_if(date, [](char c) { return c == '-' || c == ':' || c == 'Z'; });
  return date;
}

}  // namespace

// The lowest byte comes first: little(0x3001, 2) gives 01 30. What exceeds the width is cut off,
// so callers must cap a number that may be too large.
std::string little(std::uint64_t number, std::size_t width) {
  std::string bytes;
  for (; width > 0; --width, number >>= 8) bytes += static_cast<char>(number);
  return bytes;
}

// Bytes past the end read as zero, so data that is too short gives a smaller number and no access
// out of bounds. The width may be 4 at most.
std::uint32_t little_at(std::string_view bytes, std::size_t at, std::size_t width) {
  std::uint32_t number = 0;
  for (std::size_t i = 0; i < width && at + i < bytes.size(); ++i)
    number |= std::uint32_t{static_cast<std::uint8_t>(bytes[at + i])} << 8 * i;
  return number;
}

// A file system error, such as a file that vanished midway, becomes an answer too and does not end
// the session.
Answer Objects::run(const Command& command) {
  try {
    return dispatch(command);
  } catch (const Response refusal) { return {refusal}; } catch (const fs::filesystem_error&) {
    return {general_error};
  }
}

Answer Objects::dispatch(const Command& command) {
  const auto [first, second, third, fourth, fifth] = command.parameters;
  if (command.operation == get_device_info) return {.data = device_info()};
  if (command.operation == open_session) {
    require(first != 0, invalid_parameter);
    // A second opening is refused, but the session that was open goes on.
    return {std::exchange(has_session_, true) ? session_already_open : ok};
  }
  require(has_session_, session_not_open);

  switch (command.operation) {
    case close_session:
      // Drops an unfinished upload first, so that its file is closed when the firmware's own work
      // starts on the folder.
      end_session();
      if (kind_.after_eject) kind_.after_eject(folder_);
      return {};
    case get_device_property:
      require(first == friendly_name, invalid_device_property);
      return {.data = text(kind_.usb.product.value_or(""))};
    case get_storage_ids: return {.data = counted(storage.is_locked ? "" : little(storage_id, 4))};
    case get_storage_info:
      require(first == storage_id && !storage.is_locked, invalid_storage);
      // Built in, with folders, writable.
      return {.data = little(3, 2) + little(2, 2) + little(0, 2) + little(capacity, 8) + little(free_bytes(), 8) +
                      little(all, 4) + text("Internal Storage") + text("")};
    case get_object_handles: {
      require((first == storage_id || first == all) && !storage.is_locked, invalid_storage);
      // A handle that is unknown fails inside object as invalid_handle; one of a file fails here
      // as invalid_parent.
      require(third == all || third == 0 || fs::is_directory(object(third)), invalid_parent);
      std::string handles;
      // The third parameter has two special values: all lists just the top folder, and 0 lists
      // every object at any depth. Another value lists what lies directly in that folder.
      list(third == all ? 0 : third, third == 0, handles);
      return {.data = counted(handles)};
    }
    case get_object_info: return {.data = object_info(first)};
    case get_object: return read(first, 0, UINT64_MAX);
    case get_partial_object: {
      Answer part = read(first, second, third);
      // The host learns how many bytes really come, which is fewer than it asked for near the end
      // of the file.
      part.parameters = {static_cast<std::uint32_t>(part.file_bytes)};
      return part;
    }
    case get_object_property:
      require(second == object_size || second == file_name, invalid_object_property);
      return {.data =
                  second == file_name ? text(object(first).filename().string()) : little(size_of(object(first)), 8)};
    case set_object_property:
      require(second == file_name, invalid_object_property);
      rename(first, name_at(command.data, 0));
      return {};
    case delete_object: remove(first); return {};
    case send_object_info: return announce(command);
    case send_object: finish_upload(); return {};
    default: return {not_supported};
  }
}

// Bytes that come without an announced object are ignored. If the storage does not keep bytes they
// are merely counted, and finish_upload gives the file its length.
void Objects::take(std::string_view bytes) {
  if (!upload_) return;
  upload_->taken += bytes.size();
  if (storage.keeps_bytes) upload_->file << bytes;
}

void Objects::abandon() { upload_.reset(); }

void Objects::end_session() {
  abandon();
  has_session_ = false;
}

fs::path Objects::path_of(std::uint32_t handle) const {
  if (handle == 0) return folder_ / "main";
  const auto found = places_.find(handle);
  require(found != places_.end(), invalid_handle);
  // The path is put together from the parents at each call. Renaming a folder therefore changes
  // one entry, and everything below follows.
  return path_of(found->second.first) / found->second.second;
}

fs::path Objects::object(std::uint32_t handle) const {
  const fs::path path = path_of(handle);
  // The disk is asked each time, since a handle outlives a file that was deleted behind its back.
  // Handle 0, the top folder, is no object.
  require(handle != 0 && !storage.is_locked && fs::exists(path), invalid_handle);
  return path;
}

std::uint32_t Objects::handle_of(const Place& place) {
  // A place seen before keeps its handle, so repeated listings agree. New ones count up from
  // last_handle_, and a number is not given out again after a removal.
  const auto [entry, is_new] = handles_.try_emplace(place, last_handle_ + 1);
  if (is_new) places_[++last_handle_] = place;
  return entry->second;
}

void Objects::list(std::uint32_t folder, bool is_deep, std::string& handles) {
  for (const fs::directory_entry& entry : fs::directory_iterator(path_of(folder))) {
    const std::uint32_t handle = handle_of({folder, entry.path().filename()});
    handles += little(handle, 4);
    // A folder's handle comes before those of its contents.
    if (is_deep && entry.is_directory()) list(handle, true, handles);
  }
}

std::uint64_t Objects::free_bytes() const {
  if (storage.is_full) return 0;
  std::uint64_t used = 0;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(path_of(0)))
    if (entry.is_regular_file()) used += entry.file_size();
  // The cap keeps the subtraction from wrapping round when the folder holds more than the
  // capacity.
  return capacity - std::min(used, capacity);
}

std::string Objects::device_info() const {
  constexpr std::uint16_t version = 100, microsoft = 6, store_added = 0x4004, plain_text = 0x3004, jpeg = 0x3801;
  return little(version, 2) + little(microsoft, 4) + little(version, 2) + text(kind_.mtp_extensions.value_or("")) +
         little(0, 2) +
         codes({get_device_info, open_session, close_session, get_storage_ids, get_storage_info, get_object_handles,
                get_object_info, get_object, delete_object, send_object_info, send_object, get_device_property,
                get_partial_object, get_object_property, set_object_property}) +
         codes({store_added}) + codes({friendly_name}) + codes({}) +
         codes({any_format, folder_format, plain_text, jpeg}) + text(kind_.usb.manufacturer.value_or("")) +
         text(kind_.usb.product.value_or("")) + text("1.0") + text(kind_.usb.serial.value_or(""));
}

std::string Objects::object_info(std::uint32_t handle) const {
  const fs::path path = object(handle);
  const bool is_folder = fs::is_directory(path);
  const auto& [parent, name] = places_.at(handle);
  const std::string no_picture(26, '\0');
  // A size that needs more than 32 bits is given as FFFFFFFF; the object_size property has the
  // full one. The fields before the name come to 52 bytes, the offset at which announce reads it.
  return little(storage_id, 4) + little(is_folder ? folder_format : any_format, 2) + little(0, 2) +
         little(std::min<std::uint64_t>(size_of(path), all), 4) + no_picture + little(parent, 4) +
         little(is_folder, 2) + little(0, 8) + text(name) + text("") + text(date_of(path)) + text("");
}

Answer Objects::read(std::uint32_t handle, std::uint64_t offset, std::uint64_t at_most) const {
  const fs::path path = object(handle);
  const std::uint64_t size = fs::file_size(path);
  // An offset equal to the size is allowed and gives no bytes.
  require(offset <= size, invalid_parameter);
  Answer answer{.data = "", .file = std::ifstream(path), .file_bytes = std::min(at_most, size - offset)};
  require(answer.file.seekg(static_cast<std::streamoff>(offset)).good(), access_denied);
  return answer;
}

// The file is there from now on, empty.
Answer Objects::announce(const Command& command) {
  // A new announcement replaces one whose bytes never came.
  abandon();
  const std::uint32_t asked = command.parameters[1], parent = asked == all ? 0 : asked;
  require((command.parameters[0] == storage_id || command.parameters[0] == 0) && !storage.is_locked, invalid_storage);
  require(parent == 0 || fs::is_directory(object(parent)), invalid_parent);
  // The offsets follow the layout that object_info writes: format at 4, size at 8, name at 52.
  const std::uint32_t size = little_at(command.data, 8, 4);
  const std::string name = name_at(command.data, 52);
  const fs::path path = path_of(parent) / name;
  require(!fs::exists(path), general_error);
  require(size <= free_bytes(), store_full);

  const std::uint32_t handle = handle_of({parent, name});
  if (little_at(command.data, 4, 2) == folder_format) {
    // A folder is complete with this and sets no upload_, so a send_object after it is refused.
    fs::create_directory(path);
  } else {
    upload_ = {.handle = handle, .announced = size, .file = std::ofstream(path)};
    require(upload_->file.good(), general_error);
  }
  // The parent goes back as it was asked for, so a host that sent FFFFFFFF does not get 0.
  return {.parameters = {storage_id, asked, handle}};
}

void Objects::finish_upload() {
  // Cleared before the first check, so that no refusal below leaves an upload behind.
  auto upload = std::exchange(upload_, {});
  require(upload.has_value(), no_object_info);
  upload->file.close();
  // Closing writes out what is still buffered, so a disk that ran full shows up here at the
  // latest.
  require(upload->file.good(), store_full);
  if (!storage.keeps_bytes) fs::resize_file(object(upload->handle), upload->taken);
  // Capped like the announcement: 5,000,000,000 bytes count as FFFFFFFF and match it. On a
  // mismatch the file stays where it is.
  require(std::min<std::uint64_t>(upload->taken, all) == upload->announced, incomplete_transfer);
}

void Objects::rename(std::uint32_t handle, const std::string& name) {
  const fs::path from = object(handle), to = from.parent_path() / name;
  // The object's own name is let through, although a file of that name exists.
  require(from == to || !fs::exists(to), general_error);
  fs::rename(from, to);
  Place& place = places_.at(handle);
  // place refers into places_ and still has the old name here. Changing it first would leave the
  // old entry in handles_.
  handles_.erase(place);
  place.second = name;
  handles_[place] = handle;
}

void Objects::remove(std::uint32_t handle) {
  fs::remove_all(object(handle));
  // Handles of things inside a removed folder keep their entries, but path_of then fails at the
  // missing parent and refuses them as invalid.
  handles_.erase(places_.extract(handle).mapped());
}

}  // namespace local::ptp
