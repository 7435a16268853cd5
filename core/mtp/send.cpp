// All that changes a device's objects.
#include <algorithm>
#include <ctime>

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/mtp/client.h"

namespace mtp {
namespace {

using enum ResponseCode;

bool is_answer(const MtpError& error, std::initializer_list<ResponseCode> codes) {
  return std::ranges::count(codes, error.code);
}

// Gives the folder that holds a path: "Books/Austen/Emma.epub" gives "Books/Austen", then "Books",
// then an empty view, which ends the loops that climb with it.
std::string_view above(std::string_view path) { return path.substr(0, path.contains('/') ? path.rfind('/') : 0); }

// Without a zone, devices take it for local time.
std::string date_text(const core::Clock& clock) {
  const auto seconds = static_cast<std::time_t>(clock.unix_ms() / 1000);
  std::tm local{};
  char text[32];
  return {text, std::strftime(text, sizeof text, "%Y%m%dT%H%M%S", ::localtime_r(&seconds, &local))};
}

}  // namespace

// Its facts are forgotten beforehand, since a change may happen though its answer is lost.
void Client::will_change(const Entry& entry) {
  require_current(entry);
  known_.erase(entry.handle);
}

void Client::remove(const Entry& entry, const core::Stop& stop) {
  will_change(entry);
  initiator_.transaction(delete_object, {entry.handle}, {}, stop);
}

void Client::rename(const Entry& entry, std::string_view name) {
  // Encoded before anything is forgotten, so that a failure here changes nothing. The string must
  // live until the transaction returns, as the DataSource only views it.
  const std::string value = encode_string(name);
  will_change(entry);
  initiator_.transaction(set_object_prop_value, {entry.handle, property::file_name}, DataSource::of(value), {});
}

// Sends the dataset and takes the new object's handle from the third response parameter. Only a
// refusal of the root as parent is tried again; any other refusal goes to the caller.
Handle Client::announce(const ObjectInfo& info, const core::Stop& stop) {
  const std::string dataset = info.encode();
  const auto send_to = [&](Handle parent) {
    return initiator_.transaction(send_object_info, {info.storage_id, parent}, DataSource::of(dataset), stop);
  };
  Params answer;
  try {
    answer = send_to(info.parent);
  } catch (const MtpError& error) {
    if (info.parent != root || error.code != invalid_parent_object) throw;
    answer = send_to(0);  // what some devices call their root
  }
  if (answer.size() < 3 || answer[2] == 0 || answer[2] == root) throw MtpError::protocol("no handle for a new object");
  // A device may give a new object the number of a deleted one, whose facts must not be taken for
  // the new one's.
  known_.erase(answer[2]);
  return answer[2];
}

// Repeats the announcement with one thing changed each time: first without the date, or with the
// other format code for an unknown type. Neither change is made twice, so a general_error that
// comes again without the date is thrown. The choice about dates is a member and holds for later
// files too.
Handle Client::announce_file(ObjectInfo info, const core::Stop& stop) {
  while (true) {
    info.modification_date = omit_dates_ ? "" : date_text(clock_);
    try {
      return announce(info, stop);
    } catch (const MtpError& error) {
      if (!omit_dates_ && is_answer(error, {general_error, invalid_object_prop_value}))
        omit_dates_ = true;
      else if (info.format == format::undefined && error.code == invalid_object_format_code)
        info.format = format::undefined_document;
      else
        throw;
    }
  }
}

// Walks down from the root, one name at a time, and creates what is missing. An empty path gives
// the root itself.
Handle Client::ensure_folder(StorageId storage, std::string_view folder, const core::Stop& stop) {
  Handle parent = root;
  for (const std::string_view name : names_of(folder)) {
    const std::vector<Entry> children = settled(storage, parent, stop);
    if (const Entry* child = named(children, name)) {
      if (!child->is_folder) throw MtpError::other("a file exists where a folder is needed");
      parent = child->handle;
    } else {
      parent = announce({storage, format::folder, 0, parent, std::string(name)}, stop);
      // The names are views into the folder's path, so this spans from its start to the end of the
      // current name: at "Austen" in "Books/Austen/Novels" the key is "books/austen". delete_file
      // removes only folders that are noted here, and looks them up in lower case too.
      created_folders_.emplace(storage, core::lower(std::string_view(folder.begin(), name.end())));
    }
  }
  return parent;
}

// A new object that has the source's size. What fails is deleted, unless it may be the only whole copy.
Entry Client::upload(ObjectInfo info, std::string_view folder, const DataSource& source, const core::Stop& stop) {
  // The field has 32 bits, so a larger size is sent as not_given; the check after the transfer
  // uses the full 64-bit size.
  info.compressed_size = static_cast<std::uint32_t>(std::min<std::uint64_t>(source.size, not_given));
  const Entry announced{.handle = announce_file(info, stop), .session = initiator_.session()};
  bool stays = false;
  try {
    initiator_.transaction(send_object, {}, source, stop);
    stays = !can_rename_;  // the file that it replaces is gone
    Entry sent = describe(announced.handle, {});
    require_current(announced);
    // From here on the new object has been described within the session that announced it, so a
    // wrong size proves it incomplete, and it may be deleted even where the old file is gone.
    stays = false;
    if (sent.size != source.size) throw MtpError::incomplete(source.size, sent.size);
    return sent;
  } catch (const std::exception& error) {
    // The cleanup does not use the caller's stop, which may be the very thing that ended the
    // upload.
    if (stays || is_disconnected(error) || core::attempt([&] { remove(announced); })) throw;
    // The handle did not serve, perhaps because its session has ended, so the partial file is
    // looked up by name.
    core::attempt([&] {
      const std::vector<Entry> left = list(info.storage_id, folder, {});
      if (const Entry* partial = named(left, info.filename)) remove(*partial);
    });
    throw;
  }
}

// Nothing has changed when the old file cannot take its backup's name.
void Client::replace_with(const Entry& sent, std::string_view name, const std::optional<Entry>& old) {
  if (old) rename(*old, backup_name(name));
  rename(sent, name);
  if (!old) return;
  // The new file already has its name, so an old one that stays behind as a backup is no reason to
  // fail the upload.
  try {
    remove(*old);
  } catch (const core::Failure& failure) {
    core::log(core::Level::warn, log_target, "couldn't delete the replaced file",
              {{"error", failure}, {"handle", old->handle}});
  }
}

// A rename may have happened though it failed, and handles may have gone with their session: only names can be trusted.
void Client::undo_replacement(StorageId storage, std::string_view path, bool had_old_file) {
  try {
    // Whichever file bears the name now, the old or the new, there is nothing to put right.
    if (find(storage, path, {}) || !had_old_file) return;
    // The search has given a backup its name back, which is cut where the old one was too long.
    const std::string name(path.substr(path.rfind('/') + 1)), backup = backup_name(name);
    // The folder with its slash, to which the backup's name without its ending is added. That
    // differs from the wanted name only where backup_name had to shorten it.
    std::string cut(path.substr(0, path.size() - name.size()));
    const auto old = find(storage, cut.append(*restored_name(backup)), {});
    if (!old) throw MtpError::other("no such file");
    rename(*old, name);
  } catch (const core::Failure& failure) {
    if (!had_old_file) return;
    core::log(core::Level::warn, log_target, "couldn't give the old file its name back; the next connect restores it",
              {{"error", failure}});
  }
}

// Puts a file at the path, replacing one of that name. Where the device can rename, the data goes
// to a temporary name and the old file is touched only once the new one is whole. Otherwise the
// old one is read into memory, deleted, and uploaded again if the new one fails.
Entry Client::send(StorageId storage, std::string_view path, const DataSource& source, const core::Stop& stop) {
  const std::string_view folder = above(path);
  const std::string name(path.substr(path.rfind('/') + 1)), folded = core::lower(name);
  // Names with the temporary or backup ending are refused, since they could not be told from this
  // class's own intermediate files.
  if (name.empty() || utf16_length(name) > string_limit || folded.ends_with(temp_ending) || restored_name(name))
    throw MtpError::encode("invalid file name");
  const bool is_main = storages_.empty() || storages_[0].id == storage;
  if (!free_space_[storage].has_room(source.size, is_main)) {
    core::attempt([&] { storage_info(storage, stop); });  // books may have been removed since
    if (!free_space_[storage].has_room(source.size, is_main)) throw MtpError::no_space();
  }

  ObjectInfo info{.storage_id = storage,
                  .format = format_code_for(name, device_info_.playback_formats),
                  .parent = ensure_folder(storage, folder, stop)};
  // Only one is replaced: a device that has "Emma" beside "EMMA" has two books.
  const std::vector<Entry> children = settled(storage, info.parent, stop);
  const Entry* const found = named(children, name);
  const auto old = found ? std::optional(*found) : std::nullopt;
  if (old && old->is_folder) throw MtpError::other("a folder exists with this name");

  Entry sent;
  if (can_rename_) {
    info.filename = temp_name(name);
    sent = upload(info, folder, source, stop);
    try {
      replace_with(sent, name, old);
      // The entry was described under its temporary name.
      sent.name = name;
      sent.folded = folded;
    } catch (const core::Failure& failure) {
      // Runs before the error is judged, so that the old file has its name back whether the send
      // is tried again or given up.
      undo_replacement(storage, path, old.has_value());
      const auto* refusal = dynamic_cast<const MtpError*>(&failure);
      if (!refusal ||
          !is_answer(*refusal, {operation_not_supported, object_prop_not_supported, invalid_object_prop_code}))
        throw;
      // The second attempt takes the other branch, so this recursion goes one level deep. The
      // source has been read to its end and must start over.
      can_rename_ = false;
      source.rewind();
      return send(storage, path, source, stop);
    }
  } else {
    // Here the old file must go first, and comes back when the new one does not arrive.
    const std::string copy = old ? read_chunked(*old, stop) : "";
    info.filename = name;
    try {
      if (old) remove(*old, stop);
      sent = upload(info, folder, source, stop);
    } catch (const std::exception& error) {
      // A file at the path is either the old one, not yet deleted, or a new one that upload chose
      // to keep; neither may be doubled.
      const auto restore = [&] {
        if (!find(storage, path, {})) upload(info, folder, DataSource::of(copy), {});
      };
      if (old && !is_disconnected(error)) core::attempt(restore);
      throw;
    }
  }
  free_space_[storage].sent(source.size);
  // The file has arrived, so failing to refresh the figures must not fail the send.
  core::attempt([&] { storage_info(storage, {}); });
  return sent;
}

Entry Client::write_path(StorageId storage, std::string_view path, const DataSource& source, const core::Stop& stop) {
  // Each folder up to the root is tested, since a rule may match a parent only:
  // "documents/Emma.sdr/notes" does not itself end in ".sdr".
  for (std::string_view folder = above(path); !folder.empty(); folder = above(folder))
    if (rules_.is_ignored_folder(folder)) throw MtpError::other("destination folder is ignored for this device");
  return send(storage, path, source, stop);
}

void Client::delete_file(StorageId storage, std::string_view path, const core::Stop& stop) {
  const auto file = find(storage, path, stop);
  if (!file) throw MtpError::other("no such file");
  if (file->is_folder) throw MtpError::other("not a file");
  remove(*file, stop);
  // The file is gone by now, so trouble with its folders is not reported. The climb ends at the
  // first folder that is protected, was not created here, or still holds something; the root
  // counts as protected.
  core::attempt([&] {
    for (std::string_view folder = above(path); !rules_.is_protected_folder(folder); folder = above(folder)) {
      const std::pair key(storage, core::lower(folder));
      if (!created_folders_.contains(key) || !delete_empty_folder(storage, folder)) return;
      created_folders_.erase(key);
    }
  });
}

// Deletes the folder only if the device lists no handles in it; the 0 asks for objects of every
// format.
bool Client::delete_empty_folder(StorageId storage, std::string_view folder) {
  const auto entry = find(storage, folder, {});
  if (!entry || !entry->is_folder ||
      !decode_u32_array(query(get_object_handles, {storage, 0, entry->handle}, {})).empty())
    return false;
  remove(*entry);
  return true;
}

// Collects the whole tree before deleting anything, so a failed listing leaves it untouched. The
// set of handles keeps a device that reports an object twice, or a folder inside itself, from
// causing an endless walk.
bool Client::delete_path(StorageId storage, std::string_view path, const core::Stop& stop) {
  const auto top = find(storage, path, stop);
  if (!top) return false;
  std::vector<Entry> all{*top};  // each folder before what it holds
  std::set<Handle> seen{top->handle};
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (!all[i].is_folder) continue;
    for (Entry& child : enumerate(storage, all[i].handle, stop))
      if (seen.insert(child.handle).second) all.push_back(std::move(child));
  }
  // Taken from the back, contents go before their folder: A, A/1, A/B, A/B/2 is deleted as A/B/2,
  // A/B, A/1, A. If it stops midway, the top is still there to try again.
  for (; !all.empty(); all.pop_back()) remove(all.back(), stop);
  return true;
}

}  // namespace mtp
