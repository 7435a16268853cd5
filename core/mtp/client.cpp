/*
 * Talks to a device over MTP: it opens the session, lists storages and folders, and reads files.
 * Requests pass through query, which gathers an answer in memory up to a limit. enumerate lists a
 * folder and fills known_, settled tidies up interrupted uploads on top of it, and find, list and
 * walk build paths on settled. Handles hold for one session, so entries carry its number and are
 * checked against it; when the session changes midway, the work ends with session_lost or the
 * failure at hand.
 */
#include "core/mtp/client.h"

#include <algorithm>
#include <unordered_set>

#include "core/base/log.h"
#include "core/base/text.h"

namespace mtp {
namespace {

using namespace std::chrono_literals;

// The sink keeps a reference, so the string must live until the transaction ends. The limit is
// tested before the chunk is added, which bounds the memory a device can make us use.
DataSink into(std::string& bytes, std::uint64_t limit) {
  return [&bytes, limit](std::string_view chunk) {
    if (bytes.size() + chunk.size() > limit) throw MtpError::other("the device's answer is too large");
    bytes += chunk;
  };
}

// Paths are split at slashes, so an object with a slash in its name could not be found again by
// its path.
bool has_path(const Entry& entry) { return !entry.name.contains('/'); }

// Tells failures worth a second try, a timeout of the link or an answer cut short, from those that
// would only repeat.
bool may_pass(const std::exception& error) {
  const auto* of_link = dynamic_cast<const usb::UsbError*>(&error);
  const auto* of_device = dynamic_cast<const MtpError*>(&error);
  return (of_link && of_link->kind == usb::UsbError::Kind::timeout) ||
         (of_device && of_device->kind == MtpError::Kind::incomplete);
}

}  // namespace

// The order is fixed: DeviceInfo is fetched before a session exists, the quirks are worked out
// from it, and the session is opened last, so that its transactions already run under the right
// quirks.
Client::Client(std::unique_ptr<usb::Link> link, std::uint16_t vendor_id, std::uint16_t product_id,
               const core::Clock& clock, const core::Stop& stop)
    : initiator_(std::move(link), clock),
      clock_(clock),
      vendor_id_(vendor_id),
      product_id_(product_id),
      rules_(VendorRules::for_device(vendor_id, product_id)) {
  std::string dataset;
  try {
    initiator_.outside_session(get_device_info, into(dataset, query_limit), stop);
  } catch (const MtpError& error) {
    // An answer to whoever had the device before may still have stood in the pipe. Recovery has cleared it.
    if (error.kind != MtpError::Kind::protocol) throw;
    // Bytes of the failed answer may have arrived, and the second answer would be appended to
    // them.
    dataset.clear();
    initiator_.outside_session(get_device_info, into(dataset, query_limit), stop);
  }
  try {
    device_info_ = DeviceInfo::parse(dataset);
  } catch (const MtpError& error) { throw MtpError::protocol("DeviceInfo: " + error.detail); }
  initiator_.quirks = Quirks::detect(device_info_.vendor_extension_desc, vendor_id);
  initiator_.open_session();
}

// To be called before a handle is sent: in a new session the same number may stand for another
// object.
void Client::require_current(const Entry& entry) const {
  if (!is_current(entry)) throw session_lost();
}

std::string Client::query(Operation operation, const Params& params, const core::Stop& stop, std::uint64_t limit) {
  std::string bytes;
  initiator_.transaction(operation, params, into(bytes, limit), stop);
  return bytes;
}

StorageInfo Client::storage_info(StorageId storage, const core::Stop& stop) {
  const StorageInfo info = StorageInfo::parse(query(get_storage_info, {storage}, stop));
  free_space_[storage].reported(info);
  return info;
}

std::vector<SelectedStorage> Client::storages(const core::Stop& stop) {
  std::vector<SelectedStorage> found;
  // A storage that fails to describe itself is left out and the others are still listed. Only a
  // lost connection ends the loop.
  for (const StorageId id : decode_u32_array(query(get_storage_ids, {}, stop))) {
    try {
      const StorageInfo info = storage_info(id, stop);
      found.push_back({id, info});
    } catch (const core::Failure& failure) {
      if (is_disconnected(failure)) throw;
    }
  }
  found = select_storages(std::move(found));
  if (found.empty()) throw MtpError::no_storage();
  // Remembered for identity, which uses the volume identifier of the first. If nothing was found,
  // the throw above leaves the earlier list in place.
  return storages_ = found;
}

std::vector<SelectedStorage> Client::wait_for_storage(core::Clock::Time at_most, const core::Stop& stop) {
  // Asks first and waits afterwards, so even a wait of zero makes one attempt. A device event cuts
  // the pause of two seconds short. The deadline is looked at after a failed attempt, so the last
  // pause may run past it.
  for (const auto end = clock_.now() + at_most;; initiator_.wait_for_event(2s, stop)) {
    try {
      return storages(stop);
    } catch (const MtpError& error) {
      if (error.kind != MtpError::Kind::no_storage || clock_.now() >= end) throw;
    }
  }
}

DeviceIdentity Client::identity(std::string_view usb_serial, const core::Stop& stop) {
  std::string name;
  // The friendly name is asked for only where the device lists that property. If the request
  // fails, the name stays empty and the identity rests on the rest.
  if (std::ranges::count(device_info_.device_properties, property::friendly_name))
    core::attempt([&] { name = Cursor(query(get_device_prop_value, {property::friendly_name}, stop)).string(); });
  return mtp::identity(device_info_, usb_serial, name, vendor_id_, product_id_,
                       storages_.empty() ? "" : storages_[0].info.volume_identifier);
}

Entry Client::describe(Handle handle, const core::Stop& stop) {
  const ObjectInfo info = ObjectInfo::parse(query(get_object_info, {handle}, stop));
  Entry entry{.handle = handle,
              .session = initiator_.session(),
              .name = info.filename,
              .modified = info.modification_date,
              .size = info.compressed_size,
              .is_folder = info.format == format::folder};
  // The handle makes the substitute name distinct within the session, so two nameless objects
  // don't collide.
  if (entry.name.empty()) entry.name = (entry.is_folder ? "Folder-" : "File-") + std::to_string(handle);
  entry.folded = core::lower(entry.name);
  // ObjectInfo has 32 bits for the size, too few for a file of 4 GiB or more. The property has 8
  // bytes. If it can't be read, the size stays not_given.
  if (!entry.is_folder && entry.size == not_given)
    core::attempt([&] { entry.size = Cursor(query(get_object_prop_value, {handle, property::size}, stop)).number(8); });
  return known_[handle] = entry;
}

// With one transaction. An answer that is not about exactly these is dropped.
void Client::describe_children(Handle folder, const std::vector<Handle>& children, const core::Stop& stop) {
  // Depth 1 asks for the direct children, with every property of each in a single answer.
  constexpr std::uint32_t any_format = 0, all_properties = 0xFFFF'FFFF, no_group = 0, depth = 1;
  const auto elements =
      parse_prop_list(query(get_object_prop_list, {folder, any_format, all_properties, no_group, depth}, stop));
  if (!elements) return;
  std::map<Handle, Entry> rows;
  // The answer is a flat list with one property per element, so a row is put together from several
  // elements with the same handle.
  for (const PropElement& element : *elements) {
    Entry& row = rows[element.handle];
    const auto* number = std::get_if<std::uint64_t>(&element.value);
    const auto* text = std::get_if<std::string>(&element.value);
    if (element.property == property::format) row.is_folder = number && *number == format::folder;
    if (element.property == property::size) row.size = number ? *number : 0;
    if (element.property == property::file_name && text) row.name = *text;
    if (element.property == property::modified && text) row.modified = *text;
  }
  const auto is_named = [&](Handle handle) { return rows.contains(handle) && !rows[handle].name.empty(); };
  // Equal counts and a named row for each child prove that both sets are the same, given that
  // children holds no duplicates. If a device adds the folder itself to three children, four rows
  // arrive and known_ stays untouched.
  if (rows.size() != children.size() || !std::ranges::all_of(children, is_named)) return;
  for (auto& [handle, row] : rows) {
    row.handle = handle;
    row.session = initiator_.session();
    row.folded = core::lower(row.name);
    if (row.is_folder) row.size = 0;
    known_[handle] = std::move(row);
  }
}

// Lists the handles, describes the unknown ones together if possible, then goes through them one
// by one. What the bulk request has stored in known_ costs no further transaction.
std::vector<Entry> Client::enumerate(StorageId storage, Handle folder, const core::Stop& stop) {
  std::vector<Handle> handles = decode_u32_array(query(get_object_handles, {storage, 0, folder}, stop));
  const std::uint32_t session = initiator_.session();
  std::unordered_set<Handle> seen{0, root};  // neither is an object; to delete the second is to delete all
  // Inserting fails for what is already in the set, so this drops 0, root and repeated handles in
  // one pass and keeps the device's order.
  std::erase_if(handles, [&](Handle handle) { return !seen.insert(handle).second; });
  // An entry from an earlier session counts as new, since its handle may mean something else by
  // now.
  const auto is_new = [&](Handle handle) {
    const auto entry = known_.find(handle);
    return entry == known_.end() || entry->second.session != initiator_.session();
  };
  // For a single new object the bulk request would save nothing.
  if (folder != root && device_info_.supports(get_object_prop_list) && !initiator_.quirks.no_prop_list &&
      std::ranges::count_if(handles, is_new) > 1) {
    try {
      describe_children(folder, handles, stop);
    } catch (const core::Failure&) {
      // A failed bulk request is no loss while the session lives, because the loop below asks for
      // each object by itself. After a new session the handles are void.
      if (session != initiator_.session()) throw;
    }
  }
  std::vector<Entry> entries;
  for (const Handle handle : handles) {
    try {
      entries.push_back(is_new(handle) ? describe(handle, stop) : known_[handle]);
    } catch (const MtpError& error) {
      if (error.code != ResponseCode::invalid_object_handle) throw;  // the device has removed it since
    }
  }
  // The session may have been replaced during the loop, and then the entries gathered before that
  // are stale.
  if (session != initiator_.session()) throw session_lost();
  return entries;
}

// The folder's objects, once half-sent files are gone and each backup is either gone or has its name back.
std::vector<Entry> Client::settled(StorageId storage, Handle folder, const core::Stop& stop) {
  // Decisions are made on this one listing, while the device changes underneath. Folders are never
  // touched.
  const std::vector<Entry> entries = enumerate(storage, folder, stop);
  int removed = 0;
  const std::uint32_t session = initiator_.session();
  for (const Entry& entry : entries) {
    if (entry.is_folder) continue;
    if (entry.folded.ends_with(temp_ending)) {
      removed += core::attempt([&] { remove(entry); });
    } else if (const auto name = restored_name(entry.name)) {
      // By its exact name: "EMMA.epub" may be another book than "Emma.epub".
      const bool is_replaced = std::ranges::any_of(entries, [&](const Entry& other) {
        // With "Emma.epub" present its backup is superfluous and is deleted. Without it the backup
        // is the last copy and gets its name back. The second test also catches a file whose own
        // backup would bear this entry's name.
        return !other.is_folder && (other.name == *name || backup_name(other.name) == entry.name);
      });
      // A failed removal or renaming leaves the file where it is and adds nothing to the count, so
      // one stubborn file doesn't spoil the listing.
      removed += core::attempt([&] { is_replaced ? remove(entry) : rename(entry, *name); });
    }
  }
  if (removed > 0) core::log(core::Level::info, log_target, "removed interrupted uploads", {{"removed", removed}});
  if (session != initiator_.session()) throw session_lost();
  // Names and objects have changed, so the folder is listed again. Without a change the first
  // listing is still right.
  return removed > 0 ? enumerate(storage, folder, stop) : entries;
}

// Where a device keeps "Notes" beside "notes", each name leads to its own.
const Entry* Client::named(const std::vector<Entry>& entries, std::string_view name) {
  // An exact match wins; letter case is ignored only if there is none. The pointer leads into
  // entries, which must outlive it.
  auto found = std::ranges::find(entries, name, &Entry::name);
  if (found == entries.end()) found = std::ranges::find(entries, core::lower(name), &Entry::folded);
  return found == entries.end() ? nullptr : &*found;
}

std::optional<Entry> Client::find(StorageId storage, std::string_view path, const core::Stop& stop) {
  std::optional<Entry> found;
  // Goes down one name at a time, settling each folder on the way, so a lookup may delete or
  // rename leftovers. A file in the middle of the path ends the search, and a path without names
  // finds nothing.
  for (const std::string_view name : names_of(path)) {
    if (found && !found->is_folder) return {};
    const std::vector<Entry> children = settled(storage, found ? found->handle : root, stop);
    const Entry* child = named(children, name);
    if (!child) return {};
    // Copied, because child points into a list that ends with this round.
    found = *child;
  }
  return found;
}

std::vector<Entry> Client::list(StorageId storage, std::string_view folder, const core::Stop& stop) {
  const auto found = find(storage, folder, stop);
  // An empty path means the root of the storage, for which find has no entry. Any other path must
  // lead to a folder.
  if (!folder.empty() && !(found && found->is_folder)) return {};
  std::vector<Entry> entries = settled(storage, found ? found->handle : root, stop);
  std::erase_if(entries, std::not_fn(has_path));
  return entries;
}

// Walks the tree with a stack of folders rather than by recursion, so depth costs no call stack.
// The result holds files and folders, parents before their contents.
std::vector<Found> Client::walk(StorageId storage, const std::function<void(std::uint64_t)>& on_object,
                                const core::Stop& stop) {
  constexpr std::size_t object_limit = 500'000, deepest = 63;
  std::vector<Found> found, folders{{"", {.handle = root}}};
  std::unordered_set<Handle> seen;
  std::exception_ptr first_failure;
  for (std::size_t count = 0; !folders.empty();) {
    const Found folder = std::move(folders.back());
    folders.pop_back();
    std::vector<Entry> children;
    try {
      children = settled(storage, folder.entry.handle, stop);
    } catch (const core::Failure& failure) {
      // The handles of the folders that wait went with the session.
      if (is_disconnected(failure) || !is_current(folder.entry)) throw;
      // One unreadable folder doesn't end the walk; its failure is kept in case nothing at all is
      // found.
      if (!first_failure) first_failure = std::current_exception();
    }
    for (Entry& child : children) {
      // Counts skipped children too, so a device that repeats itself without end is also stopped.
      // What was found until then is returned.
      if (++count > object_limit) {
        core::log(core::Level::warn, log_target, "MTP walk stopped at " + std::to_string(object_limit) + " objects",
                  {{"storage", storage}});
        return found;
      }
      // A device may list a folder beneath itself. Without the set of seen handles the walk would
      // go round in circles.
      if (!has_path(child) || !seen.insert(child.handle).second) continue;
      std::string path = (folder.path.empty() ? "" : folder.path + "/") + child.name;
      const Found& object = found.emplace_back(Found{std::move(path), std::move(child)});
      // Our own holds no books, but perhaps what an interrupted send has left.
      const bool is_searched = !rules_.is_ignored_folder(object.path) || is_own_folder(object.path);
      // Folders up to 63 names deep are opened; one at 64 is still listed, but not entered. The
      // push copies the object, as the reference ends when found grows.
      if (object.entry.is_folder && is_searched && names_of(object.path).size() <= deepest) folders.push_back(object);
      if (on_object) on_object(found.size());
      core::check(stop);
    }
  }
  // An empty result would look like an empty storage, so the failure is passed on. With a partial
  // result it is dropped.
  if (found.empty() && first_failure) std::rethrow_exception(first_failure);
  return found;
}

std::vector<Found> Client::books(StorageId storage, const std::function<void(std::uint64_t)>& on_object,
                                 const core::Stop& stop) {
  std::vector<Found> found = walk(storage, on_object, stop);
  std::erase_if(found, [](const Found& object) { return object.entry.is_folder || !is_book(object.path); });
  // Ranks the slash below other bytes, so the contents of a folder stay together: "A/z.epub" comes
  // before "A b/c.epub", though a blank is a smaller byte than a slash. Taking the byte as
  // unsigned keeps letters beyond ASCII above -1.
  const auto rank = [](unsigned char c) { return c == '/' ? -1 : c; };  // name by name
  std::ranges::stable_sort(found, [&](const Found& a, const Found& b) {
    return std::ranges::lexicographical_compare(a.path, b.path, {}, rank, rank);
  });
  return found;
}

std::string Client::read(const Entry& file, const core::Stop& stop) {
  require_current(file);
  // The limit grows with the file, so a large book isn't refused, and never falls below
  // query_limit, which helps if the device gave too small a size.
  return query(get_object, {file.handle}, stop, std::max(file.size, query_limit));
}

std::string Client::read_partial(const Entry& file, std::uint32_t offset, std::uint32_t at_most,
                                 const core::Stop& stop) {
  require_current(file);
  // The device may send more than it was asked for, so the answer is cut to at_most.
  if (device_info_.supports(get_partial_object))
    return query(get_partial_object, {file.handle, offset, at_most}, stop).substr(0, at_most);
  if (file.size > at_most) throw MtpError::other("ranged reads are not supported by this device");
  const std::string whole = read(file, stop);
  // Starting a substring past the end would throw, so the offset is held to the length: offset 120
  // in 100 bytes gives an empty string.
  return whole.substr(std::min<std::size_t>(offset, whole.size()), at_most);
}

// A file of 20 MiB is read in pieces of 8, 8 and 4 MiB, so a fault costs one piece and not the
// whole file. Small files gain nothing from this, and offsets beyond 32 bits don't fit the
// request; both are read whole.
std::string Client::read_chunked(const Entry& file, const core::Stop& stop) {
  constexpr std::uint64_t piece_size = 8 << 20;
  if (!device_info_.supports(get_partial_object) || file.size <= piece_size || file.size > UINT32_MAX)
    return read(file, stop);
  std::string bytes;
  while (bytes.size() < file.size) {
    // The offset follows from what has arrived, so after a short piece the next one begins exactly
    // where it ended.
    const auto offset = static_cast<std::uint32_t>(bytes.size());
    const auto want = static_cast<std::uint32_t>(std::min(piece_size, file.size - offset));
    try {
      bytes += read_partial(file, offset, want, stop);
    } catch (const core::Failure& failure) {
      // bytes grows only after a piece has come back, so the second try starts from the same
      // offset without doubling data. If that fails too, the failure goes to the caller.
      if (!may_pass(failure) || !is_current(file)) throw;
      core::log(core::Level::warn, log_target, "ranged read failed; retrying the piece once",
                {{"handle", file.handle}, {"offset", offset}, {"want", want}, {"size", file.size}, {"error", failure}});
      bytes += read_partial(file, offset, want, stop);
    }
    // An empty piece makes no progress, and the loop would ask for it forever.
    if (bytes.size() == offset) throw MtpError::incomplete(file.size, offset);
  }
  return bytes;
}

std::optional<std::string> Client::read_path(StorageId storage, std::string_view path, std::uint64_t limit,
                                             const core::Stop& stop) {
  const auto file = find(storage, path, stop);
  // The size is checked as the device reported it, before any content is sent. A missing file, a
  // folder and a file over the limit all give nothing, while failures of the device are thrown.
  if (!file || file->is_folder || file->size > limit) return {};
  return read(*file, stop);
}

}  // namespace mtp
