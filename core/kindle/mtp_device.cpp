/*
 * Lists, reads, sends, replaces and deletes the books of a Kindle over MTP, and keeps its
 * thumbnails, page numbers and reading data in step. list_books notes what it learns of each file
 * in listed_, and sending, replacing and deleting consult those notes to find an older copy,
 * refuse a protected one or name a thumbnail. Sends and replacements both end in upload. The
 * indexes that changes go through are held for each storage and written by settle, which flush
 * calls before the base class does its part.
 */
#include "core/kindle/mtp_device.h"

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "core/formats/book_file.h"
#include "core/kindle/apnx.h"
#include "core/kindle/clippings.h"
#include "core/kindle/companions.h"
#include "core/kindle/model.h"
#include "core/kindle/mtp_metadata.h"
#include "core/kindle/progress.h"
#include "core/kindle/removal.h"
#include "core/kindle/thumbnails.h"

namespace kindle {
namespace {

using devices::DeviceError, devices::MtpFiles, devices::MtpKey, devices::over_mtp, devices::Report;
using model::DeviceBook;

constexpr std::string_view mtp_log = "qvl_kindle::mtp";

// The top folder is compared in lower case, so "Documents/Dune.azw3" counts too. The file of
// clippings lies among the books but is none.
bool is_document(const mtp::Found& file) {
  return core::lower(file.path.substr(0, file.path.find('/'))) == documents && !clippings::is_clippings_file(file.path);
}

// The wanted path, or the first of "Dune (2).azw3" to "Dune (99).azw3" that is free.
std::string free_path(MtpFiles files, const std::string& wanted, const core::Stop& stop) {
  const std::string_view folder = devices::folder_of(wanted), name = devices::name_of(wanted),
                         stem = devices::stem_of(name);
  // Names are compared in lower case, so "DUNE.azw3" on the device also blocks "Dune.azw3".
  std::set<std::string> taken;
  for (const devices::FolderEntry& entry : files.list(folder, stop)) taken.insert(core::lower(entry.name));
  for (int number = 1; number < 100; ++number) {
    std::string candidate(name);
    // The number goes in where the stem ends, which keeps the ending last: "Dune.azw3" has a stem
    // of 4 characters and becomes "Dune (2).azw3".
    if (number > 1) candidate.insert(stem.size(), " (" + std::to_string(number) + ")");
    if (!taken.contains(core::lower(candidate))) return devices::join_path(folder, candidate);
  }
  throw DeviceError::io("no free file name for this book on the device");
}

// A cover given by the caller goes before the one inside the book. The index is touched only after
// write_thumbnail has returned a record, so it gets no entry for a cover that was not written; an
// older record for the same path is replaced.
void add_thumbnail(devices::ReaderFiles& files, const std::string& path, const std::string& book,
                   std::optional<std::string> cover) {
  devices::attempt([&] {
    if (auto own = cover ? std::nullopt : formats::extract_cover(book)) cover = std::move(own->bytes);
  });
  if (!cover) return;
  if (!shows_thumbnails(files))
    return core::log(core::Level::warn, mtp_log,
                     "system/thumbnails is missing; no cover thumbnail (kindle-mtp §5.2, Q-16)");
  const auto record = write_thumbnail(files, book, *cover);
  if (!record) return;
  ThumbIndex index = ThumbIndex::load(files);
  index.files[path] = *record;
  index.save(files);
}

class KindleMtp final : public devices::MtpReader {
 public:
  KindleMtp(std::unique_ptr<mtp::Client> opened, const devices::MtpOpening& opening, const core::Stop& stop)
      : MtpReader(std::move(opened), opening, "kindle-mtp", stop) {
    const std::string_view name = core::trim(client().device_info().model);
    info_.display_name = name.empty() ? "Kindle" : name;
    info_.profile_id = "kindle-mtp";
    // The client settles each folder that it lists.
    for (const Slot& slot : slots()) {
      // The listing has to come before the removal is taken up, so that the folder is settled by
      // then.
      MtpFiles storage = files(slot.mtp_id);
      devices::attempt([&] { storage.list(documents, stop); });
      finish_interrupted_removal(storage);
    }
  }

  model::Capabilities capabilities() const override {
    using enum model::BookFormat::Kind;
    // send_book refuses a format that is not in this list. replace_book doesn't ask it but
    // compares endings.
    return {.formats = {azw3, mobi, azw, pdf, txt},
            .list_books = true,
            .send_books = true,
            .delete_books = true,
            .replace_books = true,
            .read_annotations = true,
            .read_progress = true,
            .maintenance = true};
  }

  std::vector<DeviceBook> list_books(std::optional<model::StorageId> only, const Report& report,
                                     const core::Stop& stop) override {
    std::vector<DeviceBook> books;
    for (const Slot& slot : slots(only)) {
      std::vector<mtp::Found> found = book_files(slot.mtp_id, report, stop);
      MtpFiles storage = files(slot.mtp_id);
      const auto marks = clippings::files(storage, stop);
      // The clippings are matched by path as well, with the files found on this very storage, so
      // that none of them is listed as a book.
      std::erase_if(found,
                    [&](const mtp::Found& file) { return !is_document(file) || std::ranges::count(marks, file.path); });
      for (std::size_t i = 0; i < found.size(); ++i) {
        if (report) report(i, found.size());
        core::check(stop);
        // The reference points into the vector and holds only until the next emplace_back, so it
        // must not outlive this round of the loop.
        DeviceBook& book = books.emplace_back(listed(slot, found[i]));
        // Kept under the device key for later calls; listing the same file again overwrites its
        // record.
        const ListedMeta& meta = listed_[book.device_key] = meta_of(slot.mtp_id, found[i], stop);
        book.metadata = meta.metadata;
        // What we send has the library's id for a key, unless it has one of the store.
        if (core::Id::is_canonical(meta.thumb_key.value_or(""))) book.library_book_id = meta.thumb_key;
      }
    }
    return books;
  }

  std::unique_ptr<devices::BookSource> read_book(const DeviceBook& book, const core::Stop& stop) override {
    const MtpKey key = MtpKey::parse(book.device_key);
    return over_mtp([&] {
      const auto file = client().find(key.storage, key.path, stop);
      if (!file || file->is_folder) throw DeviceError::io("no such file");
      std::string bytes;
      try {
        bytes = client().read_chunked(*file, stop);
      } catch (const core::Failure& failure) {
        // Without its path, which would tell the title.
        core::log(core::Level::warn, mtp_log, "reading a book from the Kindle failed",
                  {{"size", file->size}, {"error", failure}});
        throw;
      }
      // A transfer that ends early without an error is caught here, or a truncated book would be
      // handed on as whole.
      if (bytes.size() != file->size) throw DeviceError::io("incomplete read");
      return devices::bytes_source(std::move(bytes));
    });
  }

  model::SentBook send_book(devices::SendRequest request, const Report& report, const core::Stop& stop) override {
    if (!std::ranges::count(capabilities().formats, request.format)) throw DeviceError::format_rejected(request.format);
    // One that we have sent before goes over its old copy, also where the caller knows only of one in another format.
    const auto is_ours = [&](const auto& listed) {
      // The check for a canonical id is needed because two empty optionals compare equal: without
      // it, a request that has no id would match a listed book that has no key and overwrite it.
      return core::Id::is_canonical(request.library_book_id.value_or("")) &&
             listed.second.thumb_key == request.library_book_id &&
             extension_of(listed.first) == file_extension(request.format);
    };
    // The old copy's own storage is used here, whatever storage the request names.
    if (const auto ours = std::ranges::find_if(listed_, is_ours); ours != listed_.end())
      return upload(request, MtpKey::parse(ours->first), report, stop);
    const mtp::StorageId id = storage(request.storage);
    const auto there = over_mtp([&] { return client().find(id, documents, stop); });
    // Takes the folder's name as the device spells it. The view points into there, which therefore
    // has to live until the path is built.
    const std::string_view folder = there && there->is_folder ? there->name : documents;
    const std::string path = devices::build_path(request.metadata, file_extension(request.format), folder, naming());
    return upload(request, {id, free_path(files(id), path, stop)}, report, stop);
  }

  // Under its old name, by which the Kindle finds the reader's place and notes.
  model::SentBook replace_book(const DeviceBook& book, devices::SendRequest request, const Report& report,
                               const core::Stop& stop) override {
    const MtpKey key = MtpKey::parse(book.device_key);
    const std::string extension = extension_of(key.path);
    const auto known = listed_.find(book.device_key);
    // Protection is known only for a book that has been listed; for others the ending alone
    // decides. This comes before the comparison of formats, so a kfx is reported as unsupported
    // and not as a wrong format.
    if (extension == "kfx" || (known != listed_.end() && known->second.drm))
      throw DeviceError(DeviceError::Kind::unsupported);
    // The new file takes over the old path with its ending, so its format has to be the one that
    // the ending promises.
    if (file_extension(request.format) != extension) throw DeviceError::format_rejected(request.format);
    return upload(request, key, report, stop);
  }

  void delete_book(const DeviceBook& book, const core::Stop& stop) override {
    const MtpKey key = MtpKey::parse(book.device_key);
    if (devices::split_path(key.path).empty()) throw DeviceError::io("empty path");
    MtpFiles all = files(key.storage);
    IndexedFiles storage(all, indexes_[key.storage]);
    const auto known = listed_.find(book.device_key);
    Removal removal{key.path};
    // The thumbnail's name comes from the listed record, so it has to be worked out before that
    // record is erased below.
    if (known != listed_.end()) removal.thumbnail = thumbnail_name(known->second.thumb_key, known->second.cdetype);
    // The removal is announced before the book goes and finished after it, with the same data. If
    // the connection breaks in between, the constructor takes it up the next time with
    // finish_interrupted_removal.
    begin_removal(storage, removal);
    MtpReader::delete_book(book, stop);
    listed_.erase(book.device_key);
    finish_removal(storage, removal);
    remove_calibre_cover(storage, key.path);
    devices::attempt([&] {
      std::string_view folder = devices::folder_of(key.path);  // the one at the top stays
      // Climbs as long as folders prove empty: after "documents/A/B/Dune.azw3" it tries
      // "documents/A/B", then "documents/A", and stops at "documents", which has no slash.
      while (folder.contains('/') && client().delete_empty_folder(key.storage, folder))
        folder = devices::folder_of(folder);
    });
    forget(key.path);
  }

  void settle(const core::Stop&) override {
    for (const Slot& slot : slots()) {
      MtpFiles storage = files(slot.mtp_id);
      indexes_[slot.mtp_id].save(storage);
    }
  }

  void flush(const core::Stop& stop) override {
    // The indexes are written first, so that the base class flushes after the last of our own
    // writes.
    devices::attempt([&] { settle(stop); });
    MtpReader::flush(stop);
  }

  std::optional<model::RawProgress> reading_progress(const DeviceBook& book, const core::Stop& stop) override {
    MtpFiles storage = files(MtpKey::parse(book.device_key).storage);
    return sidecars_.progress(storage, book, stop);
  }

  std::vector<model::DeviceAnnotation> annotations(const std::optional<DeviceBook>& book,
                                                   const core::Stop& stop) override {
    // Clippings are read from the main storage alone. Without a book, the empty optional is passed
    // on as it is.
    MtpFiles main = files(storage(model::StorageId::main));
    return clippings::to_annotations(clippings::read(main, stop), book);
  }

  std::vector<model::MaintenanceReport> maintain(const Report& report, const core::Stop& stop) override {
    std::uint64_t restored = 0;
    for (const Slot& slot : slots()) {
      MtpFiles storage = files(slot.mtp_id);
      restored += restore_recorded_covers(storage, report, stop);
    }
    return report_of_restored(restored);
  }

 private:
  ListedMeta meta_of(mtp::StorageId storage, const mtp::Found& file, const core::Stop& stop) {
    devices::ListingCache* const cache = context_.listing_cache;
    // A cached record counts only while the file's size and time of change are both the same. Text
    // that can't be decoded is treated like a missing record, and the file is read again.
    if (const auto text = cache ? cache->get(info_.stable_id, file.path) : std::nullopt) {
      ListedMeta known;
      json::Error error;
      if (json::decode(*text, known, error) && known.size == file.entry.size && known.modified == file.entry.modified)
        return known;
    }
    const Inferred read = over_mtp([&] { return infer_metadata(client(), storage, file, stop); });
    // A result that a passing failure has cut short is used for this listing but not stored, so
    // the next one tries again.
    if (cache && read.is_lasting) cache->put(info_.stable_id, file.path, json::encode(read.meta));
    return read.meta;
  }

  void forget(const std::string& path) const {
    if (context_.listing_cache) context_.listing_cache->remove(info_.stable_id, path);
  }

  model::SentBook upload(devices::SendRequest& request, const MtpKey& where, const Report& report,
                         const core::Stop& stop) {
    MtpFiles all = files(where.storage);
    IndexedFiles storage(all, indexes_[where.storage]);
    const auto book = prepare(request, mtp_log, stop);
    // The book goes first and its companions follow, as they are named after the path where it now
    // lies.
    const model::SentBook sent = place(where, *request.source, report, stop);
    // Done before the early return below, because a new file may replace one whose metadata is
    // cached under the same path.
    forget(where.path);
    if (!book) return sent;
    if (apnx::applies_to(where.path)) write_apnx(storage, apnx_path(where.path, true), *book, mtp_log);
    // The book is in place by now, so a missing thumbnail is a matter for the log and doesn't undo
    // the send.
    devices::only_log(mtp_log, "thumbnail not written",
                      [&] { add_thumbnail(storage, where.path, *book, request.cover); });
    return sent;
  }

  // Filled by list_books and thinned by delete_book. A file that has not been listed is unknown to
  // the calls that look here, and they then go by its path alone.
  std::map<std::string, ListedMeta> listed_;  // by key
  SidecarCache sidecars_;
  // Outlives the single calls: uploads and deletions on one storage share an entry, and settle
  // saves it.
  std::map<mtp::StorageId, HeldIndexes> indexes_;
};

}  // namespace

std::unique_ptr<devices::Device> open_mtp(std::unique_ptr<mtp::Client> client, const devices::MtpOpening& opening,
                                          const core::Stop& stop) {
  return std::make_unique<KindleMtp>(std::move(client), opening, stop);
}

}  // namespace kindle
