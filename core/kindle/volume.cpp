/*
 * Runs a Kindle that is mounted as a disk, adding to the general Engine what is particular to it:
 * page files, thumbnails, sidecar folders, clippings and collections. Opening finishes interrupted
 * removals and then restores covers for a limited time. Sending places the book first and adds its
 * companions afterwards, and deleting wraps the Engine's removal in a note. Index changes from
 * both gather in indexes_ for each storage until settle writes them out. Much of this depends on
 * the mode, which follows from the USB product id.
 */
#include "core/kindle/volume.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/formats/kfx.h"
#include "core/kindle/apnx.h"
#include "core/kindle/clippings.h"
#include "core/kindle/collections.h"
#include "core/kindle/companions.h"
#include "core/kindle/head.h"
#include "core/kindle/model.h"
#include "core/kindle/progress.h"
#include "core/kindle/removal.h"
#include "core/kindle/thumbnails.h"

namespace kindle {
namespace {

using devices::attempt, devices::DeviceError, devices::only_log, devices::VolumeFiles;
using model::DeviceBook, model::StorageId;

constexpr std::string_view volume_log = "qvl_kindle::msc";
constexpr std::chrono::seconds longest_restoring{30};  // at an opening

// Runs before the members are set. An unknown product id throws here, which is why the constructor
// may dereference mode_of without a check.
devices::EngineParams params_of(std::uint16_t product_id) {
  const auto mode = mode_of(product_id);
  if (!mode) throw DeviceError(DeviceError::Kind::unsupported);
  devices::EngineParams params{
      .naming = naming(), .sidecars = sidecars(mode != KindleMode::first), .skip_suffixes = {".sdr"}};
  for (const char* ending : {"azw", "mobi", "prc", "azw1", "tpz", "azw3", "azw4", "kfx", "pobi", "pdf", "txt"})
    params.formats.push_back(model::format_of_extension(ending));
  return params;
}

// A store book whose file says nothing better is called by the tags in its name.
void use_name_tags(DeviceBook& book) {
  const std::string_view stem = devices::stem_of(devices::name_of(book.path));
  const auto name = parse_amazon_name(stem);
  model::BookMetadata& about = book.metadata;
  // The name must carry tags, and the metadata must look poor: an author called "Unknown", a title
  // equal to the file's stem, or a title that itself still has the tags. Otherwise the book's own
  // title stands.
  if (!name || (!std::ranges::count(about.authors, "Unknown", &model::Author::name) && about.title != stem &&
                !parse_amazon_name(about.title)))
    return;
  about.title = name->title;
  about.identifiers.push_back({{model::IdentifierScheme::asin}, name->asin});
}

// Whether a Kindle keeps sidecar folders depends on its firmware, which nothing tells but that it has made one.
bool has_sidecar_folders(VolumeFiles& files, std::string_view folder, int depth = 0) {
  constexpr int deepest = 8;
  std::vector<devices::FolderEntry> entries;
  attempt([&] { entries = files.list(folder); });
  return std::ranges::any_of(entries, [&](const devices::FolderEntry& entry) {
    return entry.is_folder &&
           (core::lower_ascii(entry.name).ends_with(".sdr") ||
            (depth < deepest && has_sidecar_folders(files, devices::join_path(folder, entry.name), depth + 1)));
  });
}

// As much of a book as tells its keys; nothing when it cannot be read.
std::string keys_of(VolumeFiles& files, const DeviceBook& book) {
  std::optional<std::string> bytes;
  attempt([&] { bytes = read_mobi_head(files, book.path, book.size, {}); });
  // A book without a readable MOBI head, such as a KFX, is read as a small file instead. A PDF is
  // not, and gives empty bytes.
  if (!bytes && book.format != model::BookFormat::pdf) bytes = files.read_small(book.path);
  return std::move(bytes).value_or("");
}

class KindleVolume final : public devices::Engine {
 public:
  KindleVolume(const devices::VolumeOpening& opening, devices::Stall& stall, const core::Stop& stop)
      : Engine(opening, params_of(opening.usb.product_id), stall, stop),
        product_id_(opening.usb.product_id),
        mode_(*mode_of(product_id_)),
        model_(model_from_serial(opening.usb.serial.value_or(""))) {
    info_.display_name = model_.name;
    // Comes before the covers are restored, or a thumbnail whose book has gone could be put back
    // from its copy just before both are removed.
    for (devices::Storage& storage : storages_)
      if (!storage.read_only) finish_interrupted_removal(storage.files);
    devices::Storage& main = storage(StorageId::main);
    if (!is_modern() || main.read_only) return;
    // The user waits for this. What is left comes back at the next opening.
    const auto is_late = [this, end = context_.clock.now() + longest_restoring] { return context_.clock.now() >= end; };
    // Storing covers needs a writable main storage, which was made sure of above. The time limit
    // is asked between copies, so a copy that has begun is finished.
    if (const auto restored = restore_covers(main.files, stop, is_late))
      core::log(core::Level::info, volume_log, "restored Kindle covers", {{"restored", restored}});
  }

  model::Capabilities capabilities() const override {
    // One writable storage is enough for sending and deleting; a request for a particular storage
    // still goes through writable.
    const bool is_writable = !all_read_only();
    return {.max_file_size = VolumeFiles::fat_limit,
            .formats = send_formats(mode_, model_.code, false),
            .mode = {is_writable ? model::DeviceMode::full : model::DeviceMode::read_only},
            .list_books = true,
            .send_books = is_writable,
            .delete_books = is_writable,
            .read_annotations = true,
            .read_progress = is_modern(),
            .maintenance = is_modern(),
            .collections_access = model::DeviceAccess::read};
  }

  std::vector<DeviceBook> list_books(std::optional<StorageId> only, const devices::Report& report,
                                     const core::Stop& stop) override {
    std::vector<DeviceBook> books = Engine::list_books(only, report, stop);
    const auto marks = clippings::files(present(StorageId::main).files, stop);
    std::erase_if(books, [&](const DeviceBook& book) {
      const bool is_its_own = extension_of(book.path) == "txt" &&  // such as "fonts/readme.txt"
                              !core::lower_ascii(book.path).starts_with("documents/");
      // The marks are paths on the main storage, so a file with the same path on another storage
      // stays in the list.
      return is_its_own || clippings::is_clippings_file(book.path) ||
             (book.storage == StorageId::main && std::ranges::count(marks, book.path));
    });
    for (DeviceBook& book : books) {
      // Must come before the KFX metadata is read, which then replaces the whole record and so
      // wins over the tags in the name.
      use_name_tags(book);
      if (extension_of(book.path) != "kfx") continue;
      core::check(stop);
      // If this file is missing or does not parse, the book keeps what was found so far.
      if (const auto asset = present(book.storage).files.read_small(sidecar_folder(book.path) + "/assets/metadata.kfx"))
        attempt([&] { book.metadata = formats::kfx::read(*asset).first; });
    }
    return books;
  }

  model::SentBook send_book(devices::SendRequest request, const devices::Report& report,
                            const core::Stop& stop) override {
    // KFX is refused here whatever the capabilities say.
    if (request.format == model::BookFormat::kfx || !std::ranges::count(capabilities().formats, request.format))
      throw DeviceError::format_rejected(request.format);
    VolumeFiles& files = writable(request.storage).files;
    const auto book = prepare(request, volume_log, stop);
    const std::string path =
        devices::build_path(request.metadata, file_extension(request.format), documents, params_.naming);
    // The companions below use sent.path, the place where the book really went, not the path that
    // was asked for.
    const model::SentBook sent = place(request, path, report, stop);
    // Without the book's bytes there is nothing to make a page file or a thumbnail from, but the
    // book has been sent all the same.
    if (!book) return sent;

    if (mode_ != KindleMode::first && model_.code != "K2" && apnx::applies_to(sent.path)) {
      // The product id is tested first, so older devices are spared the walk through the folders.
      const bool in_sidecar_folder = product_id_ > 3 && has_sidecar_folders(files, devices::folder_of(sent.path));
      // Wraps the storage so that the page index is held in memory between books. Writing it anew
      // for each book of a long transfer would cost more the larger it grows.
      IndexedFiles indexed(files, indexes_[request.storage]);
      write_apnx(indexed, apnx_path(sent.path, in_sidecar_folder), *book, volume_log);
    }
    // The book is already in place, so a failure here is logged and does not fail the sending. The
    // returned record is dropped, since restore_covers goes by the copies and needs no index.
    only_log(volume_log, "thumbnail not written", [&] {
      if (request.cover && is_modern() && shows_thumbnails(files)) write_thumbnail(files, *book, *request.cover);
    });
    return sent;
  }

  void delete_book(const DeviceBook& book, const core::Stop& stop) override {
    devices::Storage& storage = writable(book.storage);
    VolumeFiles& files = storage.files;
    const devices::CachedBook* const placed = storage.placed.get(book.path);
    const auto library_book = placed ? placed->library_book_id : std::nullopt;
    // The keys have to be read now, while the file is still there.
    Removal removal{book.path, is_modern() ? thumbnail_of(keys_of(files, book)) : std::nullopt};
    // Another copy of the same library book can show it too.
    const auto shows_it = [&](const devices::CachedBook& other) {
      // The book itself is left out by its address in the list. Another copy counts only if its
      // own keys lead to the same thumbnail name, for two formats of one library book can have
      // different ones.
      return &other != placed && other.library_book_id == library_book &&
             thumbnail_of(keys_of(files, {.path = other.rel_path,
                                          .format = model::format_of_extension(other.format),
                                          .size = other.size})) == removal.thumbnail;
    };
    // The cheap tests come first because shows_it reads from the reader. Clearing the name in the
    // note makes a removal finished at a later opening spare the picture, too.
    if (removal.thumbnail && library_book && std::ranges::any_of(storage.placed.books, shows_it))
      removal.thumbnail.reset();

    // The order matters: note, file, belongings. If deleting the file throws, the note stays, and
    // the next opening finds the book still there and just forgets the note.
    begin_removal(files, removal);
    Engine::delete_book(book, stop);
    IndexedFiles indexed(files, indexes_[book.storage]);
    finish_removal(indexed, removal);
  }

  void settle(const core::Stop& stop) override {
    // The indexes held since the last settle are written here. A failed write does not throw and
    // is tried again at the next settle.
    for (devices::Storage& storage : storages_) indexes_[storage.id].save(storage.files);
    Engine::settle(stop);
  }

  void remove_storage(StorageId id, const core::Stop& stop) override {
    // The held bytes speak for the storage that has gone. If they were kept, they would answer for
    // whatever is later attached under the same id.
    indexes_.erase(id);
    Engine::remove_storage(id, stop);
  }

  std::vector<model::DeviceCollection> collections(const core::Stop& stop) override {
    // Read first, so that a Kindle without a collections file is not searched for books.
    const auto file = present(StorageId::main).files.read_small(collections::path);
    if (!file) return {};
    std::vector<collections::BookKey> keys;
    for (const DeviceBook& book : list_books({}, {}, stop)) {
      core::check(stop);
      const std::string extension = extension_of(book.path);
      // Just these two formats have their head read for an ASIN. Other books can be matched by
      // path and device key alone.
      const auto facts = extension == "mobi" || extension == "azw3"
                             ? apnx::mobi_facts(keys_of(present(book.storage).files, book))
                             : std::nullopt;
      keys.push_back({book.path, facts ? facts->asin : std::nullopt, book.device_key});
    }
    return collections::read(*file, keys);
  }

  std::optional<model::RawProgress> reading_progress(const DeviceBook& book, const core::Stop& stop) override {
    if (!is_modern()) return Device::reading_progress(book, stop);
    return sidecars_.progress(present(book.storage).files, book, stop);
  }

  std::vector<model::DeviceAnnotation> annotations(const std::optional<DeviceBook>& book,
                                                   const core::Stop& stop) override {
    return clippings::to_annotations(clippings::read(present(StorageId::main).files, stop), book);
  }

  std::vector<model::MaintenanceReport> maintain(const devices::Report& report, const core::Stop& stop) override {
    if (!is_modern()) return Device::maintain(report, stop);
    // Unlike at the opening, no time limit is passed, so the work runs until it is done or
    // stopped.
    return report_of_restored(restore_covers(storage(StorageId::main).files, stop));
  }

 private:
  bool is_modern() const { return mode_ == KindleMode::third; }

  // Must stay declared before mode_, whose initializer uses it.
  const std::uint16_t product_id_;
  const KindleMode mode_;
  const KindleModel model_;
  SidecarCache sidecars_;
  // One entry for each storage, made when a book is first sent with a page file or deleted there,
  // or at settle.
  std::map<StorageId, HeldIndexes> indexes_;
};

}  // namespace

std::unique_ptr<devices::Device> open_volume(const devices::VolumeOpening& opening, const core::Stop& stop) {
  return devices::open_volumes<KindleVolume>(opening, stop);
}

}  // namespace kindle
