/*
 * Drives readers that speak MTP. MtpReader holds the session, the storages seen at the opening and
 * the reader's identity; GenericReader adds listing and sending for readers that keep books as
 * plain files, and MtpFiles gives file access to one storage. Client errors pass through over_mtp,
 * which turns them into DeviceError. A book's key joins the MTP storage id and the path, and the
 * same key indexes the notes in the listing cache by which a later send recognises a file it may
 * replace.
 */
#include "core/devices/mtp_reader.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/time.h"
#include "core/devices/identity.h"
#include "core/devices/volume/naming.h"

namespace devices {
namespace {

using Kind = DeviceError::Kind;

constexpr std::string_view key_prefix = "mtp:";

DeviceError of_response(mtp::ResponseCode code) {
  using enum mtp::ResponseCode;
  switch (code) {
    case operation_not_supported:
    case parameter_not_supported:
    case unknown_vendor_code: return DeviceError(Kind::unsupported);
    case store_full:
    case object_too_large: return DeviceError(Kind::no_space);
    case object_write_protected: return DeviceError::io("read-only object");
    case store_read_only: return DeviceError::io("read-only storage");
    // A refusal by the reader itself is shown as a request to unlock it, unlike a refusal by the
    // system, which becomes access_denied in the USB version of to_device_error.
    case access_denied: return DeviceError(Kind::needs_unlock);
    case store_not_available:
    case device_busy: return DeviceError::busy("storage not available");
    case transaction_cancelled: return DeviceError(Kind::cancelled);
    case destination_unsupported: return DeviceError::io("folder not allowed");
    default: return DeviceError::io("MTP response " + mtp::hex(std::to_underlying(code)));
  }
}

// "20261221T093015", and perhaps tenths and a zone. Taken for UTC: it serves to see that a file has changed.
std::optional<std::chrono::nanoseconds> time_of(std::string_view text) {
  if (text.size() < 15) return {};
  std::string full(text.substr(0, 15));
  // Inserting from the back keeps the earlier positions valid: "20261221T093015" becomes
  // "2026-12-21T09:30:15".
  full.insert(13, ":").insert(11, ":").insert(6, "-").insert(4, "-");
  const auto time = core::parse_time(full + "Z");
  // Milliseconds are multiplied by a million on the way to nanoseconds, so a later time would
  // overflow 64 bits. Such a time counts as unknown.
  constexpr std::uint64_t latest = INT64_MAX / 1'000'000;
  if (!time || *time > latest) return {};
  return std::chrono::milliseconds(*time);
}

class GenericReader final : public MtpReader {
 public:
  GenericReader(std::unique_ptr<mtp::Client> client, const MtpOpening& opening, const core::Stop& stop)
      : MtpReader(std::move(client), opening, opening.profile.id, stop) {
    for (const std::string& ending : opening.profile.formats) formats_.push_back(model::format_of_extension(ending));
    // A profile that lists no formats still accepts EPUB and PDF, as otherwise send_book would
    // reject every book.
    if (formats_.empty()) formats_ = {model::BookFormat::epub, model::BookFormat::pdf};
  }

  model::Capabilities capabilities() const override {
    return {.formats = formats_,
            .mode = {model::DeviceMode::files_only},
            .list_books = true,
            .send_books = true,
            .delete_books = true,
            .read_books = false};
  }

  // The metadata is guessed from the file name by the default naming pattern; no book is opened
  // for it.
  std::vector<model::DeviceBook> list_books(std::optional<model::StorageId> only, const Report& report,
                                            const core::Stop& stop) override {
    std::vector<model::DeviceBook> books;
    for (const Slot& slot : slots(only))
      for (const mtp::Found& file : book_files(slot.mtp_id, report, stop))
        books.emplace_back(listed(slot, file)).metadata =
            infer_from_filename(stem_of(file.entry.name), NamingOptions().pattern);
    return books;
  }

  std::unique_ptr<BookSource> read_book(const model::DeviceBook&, const core::Stop&) override {
    throw DeviceError(Kind::unsupported);
  }

  // The format is checked before the reader is asked for anything. choose_place then settles the
  // name and whether the same content is already there, in which case nothing is transferred and
  // just the note is renewed.
  model::SentBook send_book(SendRequest request, const Report& report, const core::Stop& stop) override {
    if (!std::ranges::count(formats_, request.format)) throw DeviceError::format_rejected(request.format);
    const mtp::StorageId id = storage(request.storage);
    const std::string folder = over_mtp([&] { return upload_folder(id, stop); });
    const std::string path = build_path(request.metadata, file_extension(request.format), folder, {});
    const auto [key, is_there] = choose_place(id, path, request, stop);
    model::SentBook sent{key.text(), key.path, is_there};
    // If book 42 has a file of 900 bytes here and one of 1000 replaces it, the note goes from "42
    // 900 " to "42 900 1000 " and, after the transfer, to "42 1000 ". If the transfer breaks off,
    // either file still matches the note. An old note of another book is dropped, not extended.
    const std::string of_book = request.library_book_id.value_or("") + " ",
                      size = std::to_string(request.source->size()) + " ", old = note_of(key);
    // Noted before, beside the file that it replaces, so that ours is known wherever this ends.
    note(key, (old.starts_with(of_book) ? old : of_book) + size);
    if (!is_there) sent = place(key, *request.source, report, stop);
    // Reached when place has not thrown, so the old size can now go.
    note(key, of_book + size);
    return sent;
  }

  void delete_book(const model::DeviceBook& book, const core::Stop& stop) override {
    MtpReader::delete_book(book, stop);
    // Removed after the file, so a failed deletion keeps the note and the file is still recognised
    // by the next send.
    if (context_.listing_cache) context_.listing_cache->remove(info_.stable_id, book.device_key);
  }

 private:
  // "BOOK SIZE ", of the file that was sent to a place; with two sizes while one replaces another. Older ones lack
  // them.
  std::string note_of(const MtpKey& place) const {
    const auto text =
        context_.listing_cache ? context_.listing_cache->get(info_.stable_id, place.text()) : std::nullopt;
    // A place without a note must not read as empty: a request without a library id has an empty
    // book, and choose_place would take an unknown file for its own.
    return text.value_or("?");
  }
  void note(const MtpKey& place, const std::string& text) const {
    if (context_.listing_cache) context_.listing_cache->put(info_.stable_id, place.text(), text);
  }

  // The first of the wanted name and its numbered forms that is free, that has the file of this book that was sent
  // there before, or that holds it, as another computer has sent it. What else has the name may be another edition, or
  // the reader's own.
  std::pair<MtpKey, bool> choose_place(mtp::StorageId storage, const std::string& wanted, const SendRequest& request,
                                       const core::Stop& stop) {
    const std::string book = request.library_book_id.value_or("");
    // There is no upper bound; the loop ends at the first name that is free or may be used. The
    // wanted name is tried first, then the numbered forms from 2 on.
    for (int number = 1;; ++number) {
      const std::string name = number == 1 ? std::string(name_of(wanted)) : numbered(name_of(wanted), number);
      const MtpKey place{storage, join_path(folder_of(wanted), name)};
      const auto there = over_mtp([&] { return client().find(storage, place.path, stop); });
      // Content is compared before the note is looked at, so an identical file is kept even when
      // the cache knows nothing of it. The flag in the result tells send_book to skip the
      // transfer.
      if (there && has_content(*there, request, stop)) return {place, true};
      if (!there) return {place, false};
      const std::string sent = note_of(place);
      // A note that is just the book has no size to compare and is accepted as it is. Otherwise
      // the size on the reader must be one of those noted, so a file that was changed since is
      // left alone. The search starts at the space after the book, and the spaces on both sides
      // keep 90 from matching 900.
      if (sent == book || (sent.starts_with(book + " ") &&
                           sent.find(" " + std::to_string(there->size) + " ", book.size()) != sent.npos))
        return {place, false};
    }
  }

  bool has_content(const mtp::Entry& file, const SendRequest& request, const core::Stop& stop) {
    // The size is compared first because it costs no transfer. A file above largest_in_memory
    // counts as different even if it is the same, since hashing it here would mean holding it in
    // memory whole.
    if (file.is_folder || file.size != request.source->size() || file.size > largest_in_memory) return false;
    return over_mtp([&] { return core::blake3(client().read_chunked(file, stop)) == request.blake3; });
  }

  // Calls the client without over_mtp, so the caller has to wrap it, as send_book does. The first
  // candidate that exists as a folder wins; a plain file of that name is passed over.
  std::string upload_folder(mtp::StorageId storage, const core::Stop& stop) {
    for (const std::string_view candidate : client().rules().upload_candidates)
      if (const auto found = client().find(storage, candidate, stop); found && found->is_folder)
        return std::string(candidate);
    return std::string(client().rules().default_upload);
  }

  std::vector<model::BookFormat> formats_;
};

}  // namespace

DeviceError to_device_error(const usb::UsbError& error) {
  using enum usb::UsbError::Kind;
  switch (error.kind) {
    case access_denied: return DeviceError(Kind::access_denied);
    case in_use: return DeviceError::busy("in use by another process");
    case disconnected: return DeviceError(Kind::disconnected);
    case timeout: return DeviceError::io("timeout");
    case stall:
    case io: break;
  }
  return DeviceError::io(error.detail);
}

DeviceError to_device_error(const mtp::MtpError& error) {
  using enum mtp::MtpError::Kind;
  switch (error.kind) {
    case response: return of_response(error.code);
    case cancelled: return DeviceError(Kind::cancelled);
    case busy: return DeviceError::busy(error.detail);
    case incomplete: return DeviceError::io("incomplete transfer");
    // A locked reader shows no storage, so this asks for the same step as a refused access.
    case no_storage: return DeviceError(Kind::needs_unlock);
    case no_space: return DeviceError(Kind::no_space);
    case protocol:
    case encode:
    case other: break;
  }
  return DeviceError::io(error.detail);
}

MtpKey MtpKey::parse(std::string_view key) {
  // The search begins behind the prefix, so it finds the colon after the storage number. Later
  // colons belong to the path: "mtp:1:a:b" is the path "a:b" on storage 1.
  const std::size_t colon = key.find(':', key_prefix.size());
  if (key.starts_with(key_prefix) && colon != key.npos) {
    const std::string_view number = key.substr(key_prefix.size(), colon - key_prefix.size());
    if (const auto storage = core::read_number<mtp::StorageId>(core::without_plus(number)))
      return {*storage, std::string(key.substr(colon + 1))};
  }
  throw DeviceError::io("not an MTP book");
}

std::string MtpKey::text() const { return std::string(key_prefix) + std::to_string(storage) + ":" + path; }

std::vector<FolderEntry> MtpFiles::list(std::string_view folder, const core::Stop& stop) {
  std::vector<FolderEntry> entries;
  for (mtp::Entry& entry : over_mtp([&] { return client_.list(storage_, folder, stop); }))
    entries.push_back({std::move(entry.name), entry.is_folder});
  // Sorted so that the result does not depend on the order in which the reader lists its objects.
  std::ranges::sort(entries, {}, &FolderEntry::name);
  return entries;
}

std::optional<FileStat> MtpFiles::stat(std::string_view path, const core::Stop& stop) {
  // The empty path is the root of the storage, which has no entry of its own to look up.
  if (path.empty()) return FileStat{.is_folder = true};
  const auto entry = over_mtp([&] { return client_.find(storage_, path, stop); });
  if (!entry) return {};
  // A time that cannot be read leaves the time empty; the file is still reported.
  return FileStat{entry->size, time_of(entry->modified), entry->is_folder};
}

std::string MtpFiles::read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop& stop) {
  // The return type is spelled out because `return {}` gives the compiler nothing to deduce it
  // from. The DeviceErrors thrown inside pass through over_mtp unchanged.
  return over_mtp([&]() -> std::string {
    const auto file = client_.find(storage_, path, stop);
    if (!file || file->is_folder) throw DeviceError::io("no such file");
    // Reading at or past the end gives an empty text, not an error. This also covers an empty
    // file.
    if (offset >= file->size) return {};
    // A request for the whole file takes the chunked way, which needs no partial reads. The cut
    // keeps the promise of at_most even if the reader sends more than the listed size.
    if (offset == 0 && at_most >= file->size) return client_.read_chunked(*file, stop).substr(0, at_most);
    if (offset > UINT32_MAX) throw DeviceError::io("offset past 4 GiB");
    // Offset and length are 32-bit numbers here, so the offset is checked above and the length is
    // capped before the casts. A caller may therefore get fewer bytes than it asked for.
    return client_.read_partial(*file, static_cast<std::uint32_t>(offset),
                                static_cast<std::uint32_t>(std::min<std::uint64_t>({at_most, file->size, UINT32_MAX})),
                                stop);
  });
}

void MtpFiles::put(std::string_view path, std::string_view bytes, const core::Stop& stop) {
  // Checked before the client is called, so a refused path leaves the reader untouched.
  if (!is_safe_path(path)) throw DeviceError::io("unsafe device path");
  over_mtp([&] { client_.send(storage_, path, mtp::DataSource::of(bytes), stop); });
}

void MtpFiles::remove(std::string_view path, const core::Stop& stop) {
  over_mtp([&] { client_.delete_path(storage_, path, stop); });
}

// storages_ is filled through client_, so client_ has to stay declared before it in the class:
// members are initialised in the order of their declaration. The wait for the storage ends before
// the identity is asked for.
MtpReader::MtpReader(std::unique_ptr<mtp::Client> client, const MtpOpening& opening, std::string_view family,
                     const core::Stop& stop)
    : context_(opening.context),
      client_(std::move(client)),
      storages_(over_mtp([&] { return client_->wait_for_storage(opening.storage_wait, stop); })) {
  const mtp::DeviceIdentity identity = client_->identity(opening.usb.serial.value_or(""), stop);
  // The family is hashed together with the identity, so the same identity key under two families
  // gives two stable ids.
  info_ = {.kind = opening.profile.kind,
           .vendor = opening.profile.vendor,
           .transport = model::Transport::usb_mtp,
           .display_name = opening.profile.display_name,
           .profile_id = opening.profile.id,
           .stable_id = stable_id(context_.id_key, family, identity.key)};
}

// Each use goes through here so that an eject takes effect at the next call. flush goes round it,
// because the session has to be closed after an eject too.
mtp::Client& MtpReader::client() {
  if (ejected_) throw DeviceError(Kind::disconnected);
  return *client_;
}

std::vector<model::StorageInfo> MtpReader::storages(const core::Stop& stop) {
  // Starts as the list of the opening and is replaced when the reader delivers a new one.
  std::vector<mtp::SelectedStorage> now = storages_;
  attempt([&] { now = client().storages(stop); });
  std::vector<model::StorageInfo> infos;
  for (const mtp::SelectedStorage& storage : now) {
    // The id is the position in the list, as in slots, so the first storage gets the first
    // StorageId.
    infos.push_back({static_cast<model::StorageId>(infos.size()), storage.label(), storage.info.free_space_bytes,
                     storage.info.max_capacity});
  }
  return infos;
}

std::vector<MtpReader::Slot> MtpReader::slots(std::optional<model::StorageId> only) const {
  std::vector<Slot> slots;
  for (std::size_t i = 0; i < storages_.size(); ++i)
    if (const auto id = static_cast<model::StorageId>(i); id == only.value_or(id))
      slots.push_back({id, storages_[i].id});
  return slots;
}

mtp::StorageId MtpReader::storage(model::StorageId id) const {
  // Ids are positions and thus distinct, so the filter leaves one slot at most.
  const std::vector<Slot> found = slots(id);
  if (found.empty()) throw DeviceError::no_such_storage(id);
  return found[0].mtp_id;
}

std::vector<mtp::Found> MtpReader::book_files(mtp::StorageId storage, const Report& report, const core::Stop& stop) {
  const auto on_object = [&](std::uint64_t count) {
    // The zero stands for a total that is not known while the reader is still being searched.
    if (report) report(count, 0);
  };
  return over_mtp([&] { return client().books(storage, on_object, stop); });
}

model::DeviceBook MtpReader::listed(const Slot& slot, const mtp::Found& file) {
  // The key takes the reader's own storage id, because delete_book hands it back to the client. A
  // file name with an unknown ending gets a default format.
  return {.device_key = MtpKey{slot.mtp_id, file.path}.text(),
          .storage = slot.id,
          .path = file.path,
          .format = model::format_of_file_name(file.entry.name).value_or(model::BookFormat{}),
          .size = file.entry.size};
}

model::SentBook MtpReader::place(const MtpKey& where, BookSource& source, const Report& report,
                                 const core::Stop& stop) {
  // MtpKey::parse lets a key with an empty path through, so it is refused here, where a file is to
  // be written.
  if (where.path.empty()) throw DeviceError::io("empty path");
  std::uint64_t sent = 0;
  // The lambdas use locals of this method by reference, so they are good just until write_path
  // returns.
  const auto read = [&] {
    const std::string_view chunk = source.read(stop);
    if (report && !chunk.empty()) report(sent += chunk.size(), source.size());
    return chunk;
  };
  // The count goes back with the source; otherwise a second attempt would report more bytes than
  // the book has.
  const auto rewind = [&] {
    source.rewind();
    sent = 0;
  };
  over_mtp([&] { client().write_path(where.storage, where.path, {source.size(), read, rewind}, stop); });
  return {where.text(), where.path};
}

void MtpReader::delete_book(const model::DeviceBook& book, const core::Stop& stop) {
  const MtpKey key = MtpKey::parse(book.device_key);
  over_mtp([&] { client().delete_file(key.storage, key.path, stop); });
}

void MtpReader::flush(const core::Stop&) {
  // Uses client_ directly, as client() would throw once the reader is marked as ejected.
  over_mtp([&] { client_->close(); });
}

// Blocks while the constructor waits for the reader to be unlocked, for as long as
// opening.storage_wait allows, and throws DeviceError if that fails.
std::unique_ptr<Device> open_generic_mtp(std::unique_ptr<mtp::Client> client, const MtpOpening& opening,
                                         const core::Stop& stop) {
  return std::make_unique<GenericReader>(std::move(client), opening, stop);
}

}  // namespace devices
