/*
 * Presents a connected reader as one device: its books as files, and shelves, reading states and
 * notes out of a copy of its database. Files are written and removed at once, whereas changes of
 * rows gather as edits in memory. `flush()` hands them all to one commit of the copy, and
 * `settle()` or a short supply of space does so earlier for replaced books that somebody has read.
 * Stored operations are acknowledged once such a commit has succeeded. The constructor must settle
 * the mode before it queues anything, for the mode decides whether edits may be gathered at all.
 */
#include "core/kobo/device.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <set>

#include "core/base/files.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/convert/error.h"
#include "core/convert/kepub.h"
#include "core/kobo/book_file.h"
#include "core/kobo/covers.h"
#include "core/kobo/database.h"
#include "core/kobo/model.h"
#include "core/kobo/rows.h"
#include "core/model/library/texts.h"

namespace kobo {
namespace {

using core::Level, core::Stop;
using devices::attempt, devices::DeviceError, devices::only_log, devices::Report, devices::Stall;
using model::BookFormat, model::DeviceBook, model::DeviceBookState, model::DeviceMode, model::StorageId;

constexpr std::string_view kobo_target = "qvl_kobo::device", upload_folder_name = "Quarrendel";
// Both come to 268,435,456 bytes. A larger book isn't read into memory for conversion or for a
// look at its chapters, and with less free space than this a replaced book can't wait for a common
// commit.
constexpr std::uint64_t largest_converted = 256 << 20, room_to_wait = 256 << 20;

constexpr const char* stopped_text =
    "the device stopped responding while its database was being written; unplug it and reconnect";
// `mode_now()` shows this from the first failed write-back on, in place of the mode found at the
// start.
constexpr const char* failed_text =
    "writing the device database failed, so Quarrendel won't change it again until you eject and reconnect. Your "
    "changes stay queued.";
constexpr const char* unsafe_update_text =
    "Its database can't be changed now, and without that it would lose your place in this book.";
constexpr const char* unclean_text =
    "the reader didn't shut down cleanly (its database has a recovery file), so Quarrendel won't change the device "
    "database this time. Eject, unplug, let the reader finish starting up, then reconnect.";

// CBR stands here but not in `capabilities()`, so `send_book()` rejects it.
devices::EngineParams params() {
  return {.formats = {BookFormat::kepub, BookFormat::epub, BookFormat::pdf, BookFormat::cbz, BookFormat::cbr,
                      BookFormat::txt},
          .naming = {.path_budget = 197},
          .read_metadata = false};
}

// Takes the metadata by value, since it cleans them in place and the caller's must keep their
// wording.
std::string book_path(model::BookMetadata book, const BookFormat& format, const devices::NamingOptions& naming) {
  const auto clean = [](std::string& text) { text = kobo_component(text); };
  clean(book.title);
  std::ranges::for_each(book.tags, clean);
  std::ranges::for_each(book.subjects, clean);
  for (model::Author& author : book.authors) {
    clean(author.name);
    if (author.sort) clean(*author.sort);
  }
  // And once more, since naming normalises: a Greek question mark comes out as a semicolon.
  const std::string named = devices::build_path(book, model::file_extension(format), upload_folder_name, naming);
  std::string path;
  // Cleaned name by name, so that the separators between folders aren't taken for characters of a
  // name.
  for (const std::string_view name : devices::split_path(named)) path = devices::join_path(path, kobo_component(name));
  return path;
}

// A `size` of nothing means that no file was found: the book is then given as missing, with 0
// bytes. A file name whose ending tells no format gives a default `BookFormat`.
DeviceBook row_book(const ContentRow& row, StorageId storage, std::optional<std::uint64_t> size) {
  return {.device_key = row.content_id,
          .storage = storage,
          .path = row.path,
          .format = model::format_of_file_name(devices::name_of(row.path)).value_or(BookFormat()),
          .size = size.value_or(0),
          .metadata = row.metadata,
          .state = size ? DeviceBookState::present : DeviceBookState::missing,
          .reading = row.reading};
}

// A bare string among the stored operations is the name of a shelf to join. Of a reading state
// only the status goes into the edit. Its `last_read` serves `replay()` alone, which compares it
// before it calls this. A new kind of operation needs a branch here, or `std::get` throws.
Edit edit_of(const std::string& content_id, const model::PendingOp& op) {
  if (const auto* series = std::get_if<model::SetSeries>(&op))
    return {content_id, SetSeries{series->name, series->index}};
  if (const auto* shelf = std::get_if<std::string>(&op)) return {content_id, AddToShelf{*shelf}};
  return {content_id, SetReadStatus{std::get<model::ReadingStateUpdate>(op).status}};
}

using Chapters = std::vector<std::string>;
// Too large a book gives an empty list, just like one without chapters. Two books of 300 MiB
// therefore count as having the same chapters in `has_known_chapters()`.
Chapters chapters_in(devices::BookSource& book, const Stop& stop) {
  return book.size() <= largest_converted ? chapters(devices::read_all(book, stop)) : Chapters();
}

// A stored operation passes through three places: its id enters `queued_` with its edit, moves to
// `written_` when the commit has succeeded, and leaves that when the store has acknowledged it. If
// the cable is pulled before, it is still stored and `replay()` finds it at the next connection.
class KoboDevice final : public devices::Engine {
 public:
  KoboDevice(const devices::VolumeOpening& opening, Stall& stall, const Stop& stop);
  // Edits that haven't been committed by now are dropped with the object. Just the ids whose
  // acknowledgement failed before get another try.
  ~KoboDevice() override { acknowledge(); }

  model::Capabilities capabilities() const override;
  std::vector<DeviceBook> list_books(std::optional<StorageId>, const Report&, const Stop&) override;
  model::SentBook send_book(devices::SendRequest, const Report&, const Stop&) override;
  void delete_book(const DeviceBook&, const Stop&) override;
  void settle(const Stop&) override;
  // Comes from the copy alone, so additions and removals that still wait in `edits_` don't show
  // yet.
  std::vector<model::DeviceCollection> collections(const Stop& stop) override { return read(stop, shelves); }
  void apply_collection(const model::DeviceCollection&, const Stop&) override;
  std::vector<model::DeviceReadingState> reading_states(const Stop&) override;
  void set_reading_state(const DeviceBook&, const model::ReadingStateUpdate&, const Stop&) override;
  std::vector<model::DeviceAnnotation> annotations(const std::optional<DeviceBook>&, const Stop&) override;
  void flush(const Stop&) override;

 private:
  // Runs a function of rows.h. Without a database its answer is empty.
  template <class Result, class... Parameters, class... Arguments>
  Result read(const Stop& stop, Result (*query)(core::Database&, const Schema&, Parameters...),
              const Arguments&... arguments) {
    // Database errors become `DeviceError` here, so the callers have one kind of failure to deal
    // with.
    try {
      return copy_ ? query(copy_->database(stop), copy_->schema(), arguments...) : Result();
    } catch (const core::DatabaseError& error) { throw db_error(error); }
  }
  std::vector<ContentRow> rows(const Stop& stop);
  bool is_of_former_file(const ContentRow& row);
  std::optional<RowState> row(const std::string& content_id, const Stop& stop);  // nothing also after a failure

  DeviceMode mode_now() const { return has_failed_ ? DeviceMode{DeviceMode::degraded, failed_text, true} : mode_; }
  // Being editable implies that `copy_` is there, which is why the code behind this check
  // dereferences it without another test.
  bool is_editable() const { return mode_now().kind == DeviceMode::full; }
  void expect_editable();

  void convert_to_kepub(devices::SendRequest& request, const Stop& stop);
  bool expect_file(const std::string& path, const devices::SendRequest& request, const Stop& stop);
  bool has_known_chapters(const std::string& path, const devices::SendRequest& request,
                          std::optional<std::uint64_t> known_size, const Stop& stop);
  void write_covers(StorageId id, const std::string& content_id, const std::optional<std::string>& image_id,
                    std::string_view image);
  void forget_covers(StorageId id, const std::string& content_id, const std::optional<std::string>& image_id);

  void replay(const Stop& stop);
  void queue_lasting(const std::string& content_id, const model::PendingOp& op);
  // All changes of a book that are stored, or only that it joins a shelf.
  void forget_stored(const std::string& content_id, const std::optional<std::string>& shelf = {});
  void commit_or_leave(const Stop& stop);
  void commit(const Stop& stop);
  void acknowledge();

  std::optional<WorkingCopy> copy_;  // always there in the full mode
  Covers covers_;
  DeviceMode mode_;
  std::vector<Edit> edits_, coming_edits_;  // the latter of books whose files appear right behind the commit
  std::set<std::string> purged_;            // rows that the copy has until the commit
  std::vector<core::Id> queued_, written_;  // stored operations: those in `edits_`, and those to be acknowledged
  std::exception_ptr loss_;                 // why books that were coming are not there
  std::atomic<bool> has_failed_ = false;
};

KoboDevice::KoboDevice(const devices::VolumeOpening& opening, Stall& stall, const Stop& stop)
    : Engine(opening, params(), stall, stop) {
  // The version file, the model and the database all come from the main storage, even where there
  // is a card.
  devices::Storage& main = storage(StorageId::main);
  const auto version_file = main.files.read_small(".kobo/version", stop);
  const Version version = version_file ? parse_version(*version_file) : Version();
  const Model model = resolve(opening.usb.product_id, version.model_id);
  info_.display_name = model.name;
  info_.vendor = model.is_tolino() ? model::Vendor::tolino : model::Vendor::kobo;

  try {
    const WorkingCopy::Folders folders{context_.scratch_folder, context_.devices_folder / info_.stable_id};
    copy_.emplace(main.files, folders, context_.clock, stall, stop);
  } catch (const DeviceError& error) {
    // A damaged database leaves `copy_` empty, and the device still opens for its files. With any
    // other failure there is no device.
    if (error.kind != DeviceError::Kind::device_db_corrupt) throw;
  }
  // Version 0 stands for no database.
  covers_ = {model, version.firmware, copy_ ? copy_->version() : 0};
  mode_ = gate(covers_.db_version, version.firmware, copy_.has_value());
  // The mode is asked first, since there may be no copy to ask.
  if (is_editable() && copy_->is_unclean()) {
    core::log(Level::warn, kobo_target,
              "KoboReader.sqlite has a -wal/-journal (unclean shutdown); database read-only this session");
    mode_ = {DeviceMode::degraded, unclean_text, true};
  }
  // Comes last of the modes, since it has to win over the unclean and the degraded one: on such a
  // volume not even files can be written.
  if (main.read_only) mode_ = {DeviceMode::read_only};
  // Needs the final mode. Edits replayed before it was known could end up in a session that may
  // not commit them, and the eject would fail for them.
  if (is_editable() && context_.pending_ops) replay(stop);
}

model::Capabilities KoboDevice::capabilities() const {
  using Access = model::DeviceAccess;
  const DeviceMode mode = mode_now();
  const Access access = mode.kind == DeviceMode::full       ? Access::write
                        : mode.kind == DeviceMode::degraded ? Access::read
                                                            : Access::none;
  std::vector<BookFormat> formats{BookFormat::kepub, BookFormat::epub, BookFormat::pdf, BookFormat::cbz,
                                  BookFormat::txt};
  // Takes away KEPUB by its position, so that must stay the first of the list above.
  if (covers_.model.is_tolino()) formats.erase(formats.begin());
  // Files don't need the database: in the degraded mode books can still be sent and deleted, while
  // shelves and reading states can just be read.
  const bool is_writable = mode.kind != DeviceMode::read_only;
  return {.max_file_size = devices::VolumeFiles::fat_limit,
          .formats = std::move(formats),
          .mode = mode,
          .list_books = true,
          .send_books = is_writable,
          .delete_books = is_writable,
          .read_annotations = access != Access::none,
          .collections_access = access,
          .reading_status_access = access};
}

std::vector<ContentRow> KoboDevice::rows(const Stop& stop) {
  auto all = read(stop, kobo::list_books);
  // The copy still has the rows of deleted books until the commit, so they are held back here.
  std::erase_if(all, [&](const ContentRow& row) { return purged_.contains(row.content_id) || is_of_former_file(row); });
  return all;
}

// Somebody has put another file in its place, into which the reader looks only when it is unplugged. Of those that we
// replace it knows the book.
bool KoboDevice::is_of_former_file(const ContentRow& row) {
  // A row knows only whether it is on the card, so each storage other than the main one matches a
  // row with `on_card`.
  const auto storage = std::ranges::find_if(
      storages_, [&](const devices::Storage& one) { return row.on_card == (one.id != StorageId::main); });
  // Where nothing can be compared, the row is taken to be that of the file.
  if (!row.is_file || !row.file_size || storage == storages_.end() || !devices::is_safe_path(row.path)) return false;
  const auto file = storage->files.try_stat(row.path);
  if (!file || file->size == *row.file_size) return false;
  const devices::CachedBook* const ours = storage->placed.get(row.path);
  // An example: the row says 500 bytes and the file has 700. If our own record of the path says
  // 700 too, the file is ours and the row stays good. With 600 in the record, or without one, the
  // file is somebody else's.
  return !ours || ours->size != file->size;
}

std::optional<RowState> KoboDevice::row(const std::string& content_id, const Stop& stop) {
  std::optional<RowState> state;
  // The purged ones are asked for first, as the copy would still give their rows. When the query
  // fails, `state` just stays empty.
  if (!purged_.contains(content_id)) attempt([&] { state = read(stop, row_state, content_id); });
  return state;
}

void KoboDevice::expect_editable() {
  if (!is_editable()) throw DeviceError::not_allowed(mode_now());
  present(StorageId::main);
}

// Joins the files of each storage with the rows by their content id. A file without a row is
// unindexed, a row whose file is gone is missing, and where both are there the row gives the
// metadata and the file the size.
std::vector<DeviceBook> KoboDevice::list_books(std::optional<StorageId> wanted, const Report& report,
                                               const Stop& stop) {
  const auto all = rows(stop);
  std::vector<DeviceBook> books;
  for (devices::Storage& storage : storages_) {
    if (wanted && *wanted != storage.id) continue;
    const bool is_card = storage.id != StorageId::main;
    // The keys are views into `all`, which must stay unchanged as long as this lives. It is filled
    // anew for each storage, because rows are taken out below.
    std::map<std::string_view, const ContentRow*> unseen;
    for (const ContentRow& row : all) unseen.emplace(row.content_id, &row);

    for (DeviceBook& file : list_storage(storage.id, report, stop)) {
      file.device_key = content_id_of(file.path, is_card);
      file.state = DeviceBookState::unindexed;
      // Taken out and not just looked up, so that the loop below meets only rows which no listed
      // file has claimed.
      const auto row = unseen.extract(file.device_key);
      // Read before `file` may be moved away. A row doesn't know the library's id, so it is put
      // back in either case.
      const auto library_book_id = file.library_book_id;
      books.push_back(row ? row_book(*row.mapped(), storage.id, file.size) : std::move(file));
      books.back().library_book_id = library_book_id;
    }
    for (const auto& [content_id, row] : unseen) {
      if (row->on_card != is_card || !devices::is_safe_path(row->path)) continue;
      // Each row costs a look at the volume, so a stop has to be able to end this between two of
      // them.
      core::check(stop);
      const auto file = storage.files.try_stat(row->path);
      if (!file && !row->is_file) continue;  // an audiobook or a saved article, which is no book in a file
      // A file can be there though the listing left it out. The row then gives a present book with
      // the size found.
      books.push_back(row_book(*row, storage.id, file ? std::optional(file->size) : std::nullopt));
    }
  }
  return books;
}

model::SentBook KoboDevice::send_book(devices::SendRequest request, const Report& report, const Stop& stop) {
  // Checked before the conversion, for the format that was asked for.
  if (std::ranges::count(capabilities().formats, request.format) == 0)
    throw DeviceError::format_rejected(request.format);
  // One that the reader has as an EPUB stays so, since its place and notes go with the file's name.
  if (request.format == BookFormat::epub && !covers_.model.is_tolino() && request.source->size() <= largest_converted &&
      !older_copy(request, BookFormat::epub, stop))
    convert_to_kepub(request, stop);
  const bool is_card = request.storage != StorageId::main;
  // The callback gets the path that the book will have. When it answers false, the new file is
  // held back, and `sent.is_coming` tells so.
  model::SentBook sent = place(request, book_path(request.metadata, request.format, params_.naming), report, stop,
                               [&](const std::string& path) { return expect_file(path, request, stop); });
  sent.device_key = content_id_of(sent.path, is_card);
  if (sent.is_coming) {
    const auto space = request.may_wait ? storage(request.storage).files.space() : std::nullopt;
    // Waiting needs the caller's leave and the space. With 300 MiB free the book waits for
    // `settle()`, with 200 MiB it is committed right here, and so it is where the free space can't
    // be told.
    sent.is_coming = space && space->available >= room_to_wait;
    if (!sent.is_coming) {
      commit({});  // no stop may part the two
      acknowledge();
    }
  }

  // Asked after the file is placed, since the commit above may have changed the row.
  const auto state = row(sent.device_key, stop);
  const auto image_id = state ? state->image_id : std::nullopt;
  // A failed cover doesn't undo the sent book. Without a new cover the old ones go, or they would
  // stand for the new file.
  if (request.cover)
    only_log(kobo_target, "covers not written",
             [&] { write_covers(request.storage, sent.device_key, image_id, *request.cover); });
  else
    forget_covers(request.storage, sent.device_key, image_id);

  // A file without a row gets one from the reader itself.
  if (state && state->is_placeholder && is_editable()) edits_.push_back({sent.device_key, DeleteRow()});
  return sent;
}

// The reader takes a file of another size than it knows for another book, and drops the place and the marks. So its
// database learns of the new file just before that is there, or at the eject where nobody has opened the book yet.
// Where that can't be, the old file stays. The whole database is written for it, so that of several books it is written
// once, while there is room for the old files and the new ones. Gives whether the file may appear now.
bool KoboDevice::expect_file(const std::string& path, const devices::SendRequest& request, const Stop& stop) {
  const std::string content_id = content_id_of(path, request.storage != StorageId::main);
  // The row goes with the next commit, and its place and marks with it, so there is nothing left
  // to protect.
  if (purged_.contains(content_id)) return true;
  std::optional<RowState> known;
  // Tells a book without a row from a failed query, as `known` is empty after both.
  const bool can_tell = copy_ && attempt([&] { known = read(stop, row_state, content_id); });
  if (can_tell && (!known || known->is_placeholder)) return true;
  // Somebody has a place or marks to lose in this book.
  const bool is_used = known && (known->last_read || known->has_marks);
  // Without edits the replacement is refused only where a file is there already and its book is in
  // use, or may be. An unread one is simply replaced.
  if (!can_tell || !is_editable()) {
    if ((!can_tell || is_used) && storage(request.storage).files.try_stat(path))
      throw DeviceError::not_allowed(unsafe_update_text);
    return true;
  }
  // A book sent twice before the eject has its newer size in the waiting edits only. Say the row
  // has 500, and the first sending queued 700 and put down a file of 700: compared with 500, it
  // would look like a file that the reader hasn't opened yet.
  for (const Edit& edit : edits_)
    if (const auto* set = std::get_if<SetFileSize>(&edit.change); set && edit.content_id == content_id)
      known->file_size = set->size;
  // Without an edit the size in the row differs from that of the new file, and that makes the
  // reader look into it.
  if (!has_known_chapters(path, request, known->file_size, stop)) return true;
  // For a book in use the row and the file have to change together, so its edits go with the next
  // commit and the file appears behind it. For others the file may appear now and the row follow
  // at the eject.
  std::vector<Edit>& edits = is_used ? coming_edits_ : edits_;
  edits.push_back({content_id, SetFileSize{request.source->size()}});
  // The reader looks into a file that it knows no more.
  const auto& [title, authors] = std::tie(request.metadata.title, request.metadata.authors);
  if (!title.empty()) edits.push_back({content_id, SetNames{title, authors.empty() ? "" : authors[0].name}});
  return !is_used;
}

// A new edition may have others. The reader would go on with those of the old one, whose contents lead astray there,
// and keep no place. So it has to look into that.
bool KoboDevice::has_known_chapters(const std::string& path, const devices::SendRequest& request,
                                    std::optional<std::uint64_t> known_size, const Stop& stop) {
  devices::VolumeFiles& files = storage(request.storage).files;
  const auto there = files.try_stat(path);
  // With no old file there are no chapters to contradict the row.
  if (!there) return true;
  if (known_size && known_size != there->size) return false;  // it has not even looked into the file that is there
  // Its chapters have to be read from the beginning, wherever earlier reading has left the source.
  request.source->rewind();
  return chapters_in(*files.open(path), stop) == chapters_in(*request.source, stop);
}

void KoboDevice::settle(const Stop& stop) {
  // Done without a stop, since the files appear in the course of the commit. A failure isn't lost
  // by `attempt`: the commit has kept it in `loss_`.
  if (!coming_edits_.empty() && attempt([&] { commit({}); })) acknowledge();
  Engine::settle(stop);
  // Thrown after the engine has settled, so that its work is done in any case. The exchange makes
  // it be told once.
  if (const auto loss = std::exchange(loss_, {})) std::rethrow_exception(loss);
}

void KoboDevice::convert_to_kepub(devices::SendRequest& request, const Stop& stop) {
  // Reading and converting a large book can take long, so the watch on the device is told to be
  // patient, and the progress shows that work goes on.
  const Stall::Patience patience(stall_);
  std::string bytes = devices::read_all(*request.source, stop);
  try {
    // If this throws, `bytes` still holds the EPUB and the format is unchanged, so the end of the
    // method sends the book as it came.
    bytes = convert::to_kepub(bytes, [&](float) { stall_.progress(); }, stop).bytes;
    request.format = BookFormat::kepub;
    const auto older = older_copy(request, request.format, stop);
    // The chapters of the KEPUB that is to be replaced, or none. The front page is chosen with
    // regard to them, before `expect_file()` compares the two books.
    const auto known = older ? chapters_in(*storage(request.storage).files.open(*older), stop) : Chapters();
    if (auto whole = with_front_page(bytes, known)) bytes = *std::move(whole);
    // Has to come after the last change of the bytes, as it is the hash of what is sent.
    request.blake3 = core::blake3(bytes);
  } catch (const convert::ConvertError& error) {
    core::log(Level::info, kobo_target, "sending the EPUB as-is", {{"error", error}});
  }
  // Needed after a failed conversion too, because the original source has been read to its end.
  request.source = devices::bytes_source(std::move(bytes));
}

void KoboDevice::write_covers(StorageId id, const std::string& content_id, const std::optional<std::string>& image_id,
                              std::string_view image) {
  for (const CoverFile& file : covers_.files(content_id, image_id, id != StorageId::main))
    present(id).files.put(file.path, render(image, file));
}

void KoboDevice::forget_covers(StorageId id, const std::string& content_id,
                               const std::optional<std::string>& image_id) {
  devices::VolumeFiles& files = storage(id).files;
  // Descending order puts "a/b" before "a". The other way round, "a" would still hold "b" when its
  // turn comes, and would stay.
  std::set<std::string, std::greater<>> folders;  // the inner one first
  for (const std::string& path : covers_.all_paths(content_id, image_id, id != StorageId::main)) {
    // Each file is tried by itself, so one that can't be removed doesn't keep the others.
    attempt([&] { files.remove_file(path); });
    folders.emplace(devices::folder_of(path));
    folders.emplace(devices::folder_of(devices::folder_of(path)));
  }
  // A short path leads up to the root of the volume, which isn't ours to remove.
  folders.erase("");
  for (const std::string& folder : folders) attempt([&] { files.remove_empty_folder(folder); });
}

void KoboDevice::delete_book(const DeviceBook& book, const Stop& stop) {
  if (!book.device_key.starts_with("file://")) throw DeviceError(DeviceError::Kind::unsupported);  // from the store
  // The file goes first: if that fails, no edit is queued and the book keeps its row.
  Engine::delete_book(book, stop);
  // Otherwise a later connection would replay them on a book that has come back under the same
  // key.
  only_log(kobo_target, "stored changes of a removed book not forgotten", [&] { forget_stored(book.device_key); });
  // Must come before the id enters `purged_`, for `row()` then gives nothing, and the image id
  // would be lost.
  forget_covers(book.storage, book.device_key, row(book.device_key, stop).value_or(RowState()).image_id);
  // The row stays in the reader's database then, and the listing shows the book as missing.
  if (!is_editable()) return;
  edits_.push_back({book.device_key, PurgeBook()});
  purged_.insert(book.device_key);
}

// Queues just the difference between the shelf as it will be and as it is wanted. Say the copy has
// A and B, and waiting edits add C and remove A: the members are B and C. If B and D are wanted, D
// is added and C removed.
void KoboDevice::apply_collection(const model::DeviceCollection& shelf, const Stop& stop) {
  expect_editable();
  if (!has_shelves(copy_->schema())) throw DeviceError(DeviceError::Kind::unsupported);

  std::set<std::string> members;  // as they will be after the edits that wait
  for (const auto& known : read(stop, shelves))
    if (known.name == shelf.name) members.insert(known.device_keys.begin(), known.device_keys.end());
  // Gone through in the order in which they were queued, since a later edit of the same book
  // overrides an earlier one.
  for (const auto& [content_id, change] : edits_) {
    const auto* added = std::get_if<AddToShelf>(&change);
    const auto* removed = std::get_if<RemoveFromShelf>(&change);
    if (added && added->shelf == shelf.name) members.insert(content_id);
    if ((removed && removed->shelf == shelf.name) || std::holds_alternative<PurgeBook>(change))
      members.erase(content_id);
  }

  // Wanted books are struck from `members`, so what is left after this loop has to leave the
  // shelf.
  for (const std::string& content_id : shelf.device_keys)
    if (!members.erase(content_id)) queue_lasting(content_id, shelf.name);
  for (const std::string& content_id : members) {
    forget_stored(content_id, shelf.name);  // or a later connection would put the book back
    // A removal has no stored form, unlike an addition: if the cable is pulled before the eject,
    // it is lost.
    edits_.push_back({content_id, RemoveFromShelf{shelf.name}});
  }
}

std::vector<model::DeviceReadingState> KoboDevice::reading_states(const Stop& stop) {
  std::vector<model::DeviceReadingState> states;
  for (const ContentRow& row : rows(stop)) states.push_back({row.reading, row.content_id});
  return states;
}

// Marks of a deleted book, or of one whose file somebody has replaced, are still given but lose
// their key, so that they aren't taken for marks of the file that is there now.
std::vector<model::DeviceAnnotation> KoboDevice::annotations(const std::optional<DeviceBook>& book, const Stop& stop) {
  auto marks = read(stop, kobo::annotations, book ? std::optional(book->device_key) : std::nullopt);
  for (const ContentRow& row : read(stop, kobo::list_books)) {
    if (!purged_.contains(row.content_id) && !is_of_former_file(row)) continue;
    for (model::DeviceAnnotation& mark : marks)
      if (mark.device_key == row.content_id) mark.device_key.reset();
  }
  return marks;
}

void KoboDevice::set_reading_state(const DeviceBook& book, const model::ReadingStateUpdate& update, const Stop& stop) {
  expect_editable();
  if (!copy_->schema().has("content", "ReadStatus")) throw DeviceError(DeviceError::Kind::unsupported);
  // Without a row there is nothing to change yet: it waits for a connection at which the reader has made one.
  if (context_.pending_ops && !row(book.device_key, stop))
    context_.pending_ops->enqueue(info_.stable_id, book.device_key, update);
  else
    queue_lasting(book.device_key, update);
}

void KoboDevice::replay(const Stop& stop) {
  for (const devices::PendingEntry& entry : context_.pending_ops->take_for(info_.stable_id)) {
    const auto known = row(entry.device_key, stop);
    // It isn't acknowledged, so it stays stored for a later connection.
    if (!known) continue;
    const auto* state = std::get_if<model::ReadingStateUpdate>(&entry.op);
    // If the reader has 2000 and the operation 1000, the operation is out of date and is
    // acknowledged without being written. A book without a date on the reader compares as older,
    // so the operation applies.
    if (state && state->last_read && known->last_read > state->last_read) {  // the book was read since
      written_.push_back(entry.op_id);
      continue;
    }
    edits_.push_back(edit_of(entry.device_key, entry.op));
    queued_.push_back(entry.op_id);
  }
}

void KoboDevice::queue_lasting(const std::string& content_id, const model::PendingOp& op) {
  // Stored before the edit is queued: if storing fails, the caller hears of it and no edit is left
  // behind.
  if (context_.pending_ops) queued_.push_back(context_.pending_ops->enqueue(info_.stable_id, content_id, op));
  edits_.push_back(edit_of(content_id, op));
}

void KoboDevice::forget_stored(const std::string& content_id, const std::optional<std::string>& shelf) {
  if (!context_.pending_ops) return;
  // An acknowledgement is what takes an operation out of the store. With a shelf given, reading
  // states and series of the book stay, and so do its other shelves.
  for (const devices::PendingEntry& entry : context_.pending_ops->take_for(info_.stable_id)) {
    const auto* name = std::get_if<std::string>(&entry.op);
    if (entry.device_key == content_id && (!shelf || (name && *name == *shelf)))
      context_.pending_ops->ack(info_.stable_id, {&entry.op_id, 1});
  }
}

void KoboDevice::flush(const Stop& stop) {
  if (!edits_.empty()) commit_or_leave(stop);
  // Also without edits, as `replay()` may have found outdated operations.
  acknowledge();
  Engine::flush(stop);
}

// A full reader could never be ejected while changes wait for it. So only the first eject fails, and the next goes
// without them: those that are stored stay so.
void KoboDevice::commit_or_leave(const Stop& stop) {
  // Lies outside the object and bears the reader's id, so that a second eject finds it even after
  // a new connection.
  const std::filesystem::path has_told = context_.scratch_folder / (info_.stable_id + ".unwritten");
  std::error_code ignored;
  try {
    commit(stop);
  } catch (const std::exception& failure) {
    // A stop is passed on each time, since the caller wanted an end and not an eject without the
    // changes.
    if (stop.stop_requested() || !std::filesystem::exists(has_told, ignored)) {
      attempt([&] { core::write_file(has_told, ""); });
      throw;
    }
    core::log(Level::warn, kobo_target, "ejecting without the changes of the database", {{"error", failure.what()}});
    // The eject goes on, so `settle()` must not throw this failure afterwards.
    loss_ = {};
  }
  // Removed after a success too, so that the next failure is told again.
  std::filesystem::remove(has_told, ignored);
}

// The outer handler covers the whole body, also a refusal by `expect_editable()`: books that were
// coming can't appear then, and have to be given up.
void KoboDevice::commit(const Stop& stop) try {
  expect_editable();
  const Stall::Patience patience(stall_, stopped_text);
  const core::Clock& clock = context_.clock;
  // Logs only if the stop comes after the long limit has passed. One that comes sooner is
  // somebody's wish and no timeout.
  const std::stop_callback given_up(stop, [&clock, began = clock.now()] {
    if (clock.now() - began >= Stall::long_limit)
      core::log(Level::error, kobo_target, "Kobo DB write-back timed out", {{"deadline", Stall::long_limit.count()}});
  });
  // A copy, so that `edits_` is still whole if the commit fails. Those of coming books follow, and
  // so apply after older edits of the same book.
  std::vector<Edit> all = edits_;
  std::ranges::copy(coming_edits_, std::back_inserter(all));
  try {
    // The coming files get their names in the moment in which the new database is there, so that
    // the reader meets the new size together with the new file.
    copy_->commit(all, covers_.model.is_tolino(), core::utc_text(clock.unix_ms() / 1000), stop,
                  [this] { name_coming(); });
  } catch (...) {
    // After a failed commit the copy may not be committed again, so the session turns degraded.
    // The next eject then fails at once in `expect_editable()`, and `commit_or_leave()` lets it
    // go.
    has_failed_ = true;
    throw;
  }
  // The copy has the changes now. Kept any longer, they would be applied a second time.
  edits_.clear(), coming_edits_.clear();
  purged_.clear();
  std::ranges::copy(std::exchange(queued_, {}), std::back_inserter(written_));
  show_coming();
} catch (...) {
  // Kept for `settle()`, which tells why the coming books aren't there. `edits_` stays as it is.
  loss_ = std::current_exception();
  coming_edits_.clear();
  for (devices::Storage& storage : storages_) storage.coming.clear();
  throw;
}

// The reader has the changes, so a failure here is not the eject's. It is tried again at the close.
void KoboDevice::acknowledge() {
  if (written_.empty()) return;
  only_log(kobo_target, "written changes not acknowledged", [&] {
    context_.pending_ops->ack(info_.stable_id, written_);
    // Reached only if the store took them. Otherwise the ids stay for the next call.
    written_.clear();
  });
}

}  // namespace

std::unique_ptr<devices::Device> open(const devices::VolumeOpening& opening, const Stop& stop) {
  return devices::open_volumes<KoboDevice>(opening, stop);
}

}  // namespace kobo
