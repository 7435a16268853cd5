/*
 * Puts books onto a storage and keeps the notes that tell whose file is where. `place` looks for
 * the same content among the noted files, checks the space, chooses a path, notes the book and
 * only then streams it. The finished file gets its name in `show`, either at once or, for books
 * left in `storage.coming`, when `show_coming` runs. `storage.placed` holds the notes, while
 * `latest` and `unsaved` track what may not be on the storage yet, so that the whole list is not
 * written for each book. `recall_notes` joins the notes cached on this computer with those of the
 * storage.
 */
#include <algorithm>
#include <map>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/devices/volume/engine.h"
#include "core/json/codec.h"

namespace devices {
namespace {

// Counts in whole blocks: with blocks of 4096 bytes, a file of 10000 bytes takes 2 full ones and 1
// for the rest, so 3. An unknown free space lets the book pass.
void check_space(Storage& storage, std::uint64_t size) {
  const auto space = storage.files.space();
  if (!space) return;
  const std::uint64_t margin = storage.id == model::StorageId::main ? 2 << 20 : 1 << 20;
  // A reported block size of 0 would make the division fail, so it counts as 1.
  const std::uint64_t block = std::max<std::uint64_t>(space->block_size, 1),
                      blocks = size / block + (size % block != 0);
  // The margin is compared first, because the unsigned subtraction would wrap round to a huge
  // number if less than the margin were free.
  if (space->available < margin || (space->available - margin) / block < blocks)
    throw DeviceError(DeviceError::Kind::no_space);
}

// Of entries whose names have the same key, `emplace` keeps the first one listed.
std::map<std::string, FolderEntry> entries_by_key(VolumeFiles& files, std::string_view folder) {
  std::map<std::string, FolderEntry> entries;
  for (const FolderEntry& entry : files.list(folder)) entries.emplace(path_key(entry.name), entry);
  return entries;
}

// Makes what is missing of a folder, and gives it as the reader spells it.
std::string resolve_folder(VolumeFiles& files, std::string_view folder) {
  std::string path;
  for (const std::string_view name : split_path(folder)) {
    const auto entries = entries_by_key(files, path);
    const auto entry = entries.find(path_key(name));
    const bool is_there = entry != entries.end();
    if (is_there && !entry->second.is_folder) throw DeviceError::io("a file exists where a folder is needed");
    // The spelling found on the storage wins over the wanted one, so that noted paths agree with
    // those that a scan gives.
    path = join_path(path, is_there ? entry->second.name : name);
    if (!is_there) files.make_folders(path);
  }
  return path;
}

std::string hash_of(VolumeFiles& files, const std::string& path, const core::Stop& stop) {
  const auto source = files.open(path);
  core::Blake3 hash;
  // An empty chunk marks the end of the file.
  for (std::string_view chunk; !(chunk = source->read(stop)).empty();) hash.add(chunk);
  return core::hex(hash.digest());
}

// The size is compared first, since the hash needs the whole file to be read.
bool has_content(VolumeFiles& files, const std::string& path, const CachedBook& book, const core::Stop& stop) {
  const auto facts = files.stat(path);
  return facts && facts->size == book.size && hash_of(files, path, stop) == book.blake3;
}

// Those of files that are coming stand beside those of the files that they replace.
BooksCache notes_of(const Storage& storage) {
  // Added with `push_back` and not with `upsert`, which would drop the note of the file that is
  // still there under the same path.
  BooksCache notes = storage.placed;
  for (const ComingBook& coming : storage.coming) notes.books.push_back(coming.note);
  return notes;
}

bool is_awaited(const Storage& storage, std::string_view path) {
  const auto is_it = [&](const ComingBook& coming) { return path_key(coming.note.rel_path) == path_key(path); };
  return std::ranges::any_of(storage.coming, is_it);
}

// Two editions can share title and author, so these decide only where an id is lacking.
bool is_older_copy(const CachedBook* there, const CachedBook& book) {
  // A note from `note_original` has no match key, while `place` always sets one, so such a note
  // can match only by its id.
  if (!there) return false;
  if (there->library_book_id && book.library_book_id) return there->library_book_id == book.library_book_id;
  return there->match_key == book.match_key;
}

// Where the book was sent under an older title. It keeps its name there, with which its place and notes go.
std::optional<std::string> older_place(Storage& storage, const CachedBook& book, const core::Stop& stop) {
  // The cheap comparisons come before the hash. A file whose content is no longer as noted does
  // not count, so a copy changed on the reader is not given as the place to overwrite.
  for (const CachedBook& placed : storage.placed.books)
    if (placed.library_book_id && placed.library_book_id == book.library_book_id && placed.format == book.format &&
        storage.files.try_stat(placed.rel_path) && has_content(storage.files, placed.rel_path, placed, stop))
      return placed.rel_path;
  return {};
}

// From now on a file that the library has as it is there counts as one that was sent, though another account may have
// sent it, and one that was sent and moved by hand is known where it is.
void note_original(Storage& storage, const SendRequest& request, const core::Stop& stop) {
  // Without a file at the original's path, or with a name that tells no format, nothing is noted.
  const auto facts = request.original ? storage.files.try_stat(request.original->path) : std::nullopt;
  const auto format = facts ? model::format_of_file_name(name_of(request.original->path)) : std::nullopt;
  if (!format) return;
  CachedBook book{.rel_path = request.original->path,
                  .size = facts->size,
                  .blake3 = hash_of(storage.files, request.original->path, stop),
                  .library_book_id = request.library_book_id,
                  .format = file_extension(*format)};
  const auto is_it = [&](const CachedBook& placed) {
    return placed.blake3 == book.blake3 && placed.library_book_id == book.library_book_id;
  };
  const CachedBook* const there = storage.placed.get(book.rel_path);
  // The note for this path already has this content and this id.
  if (there && is_it(*there)) return;
  // The same content was noted here under the id that the book had before, so the note may pass to
  // the present id.
  const bool is_former = there && there->blake3 == book.blake3 && there->library_book_id == request.original->former_id;
  // Besides that case, the file must have the hash that the library gives for the original, or
  // equal a book noted under the same id at some path. Otherwise it stays unknown, and
  // `choose_place` will not take it for an older copy.
  if (is_former || book.blake3 == core::hex(request.original->blake3) ||
      std::ranges::any_of(storage.placed.books, is_it))
    storage.placed.upsert(std::move(book));
}

// The first of the wanted name and its numbered forms that is free, or holds this book or an older copy of it.
model::SentBook choose_place(Storage& storage, std::string_view wanted, const CachedBook& book,
                             const core::Stop& stop) {
  // If "Dune.epub" is taken by a foreign file, number 2 tries "Dune_2.epub", and so on. Number 1
  // stands for the wanted name itself.
  constexpr int last_number = 9'999;
  if (auto path = older_place(storage, book, stop)) return {.path = *std::move(path)};
  const std::string folder = resolve_folder(storage.files, folder_of(wanted));
  const auto entries = entries_by_key(storage.files, folder);
  for (int number = 1; number <= last_number; ++number) {
    const std::string name = number == 1 ? std::string(name_of(wanted)) : numbered(name_of(wanted), number);
    const auto entry = entries.find(path_key(name));
    const std::string path = join_path(folder, entry == entries.end() ? name : entry->second.name);
    // A coming file may not have its name yet, so the listing alone could show this path as free
    // and two books would get it.
    if (is_awaited(storage, path)) continue;
    if (entry == entries.end()) return {.path = path};
    if (entry->second.is_folder) continue;
    // The very content is there already, so `place` only notes it and writes nothing.
    if (has_content(storage.files, path, book, stop)) return {.path = path, .already_present = true};
    // An older copy may be replaced only while its content is still as noted. Otherwise the next
    // number is tried.
    const CachedBook* const there = storage.placed.get(path);
    // Some readers write notes into the file itself. Such a copy stays.
    if (is_older_copy(there, book) && has_content(storage.files, path, *there, stop)) return {.path = path};
  }
  throw DeviceError::io("no free name");
}

// Each turn reports before it reads, so the first report is 0 and the last one counts all the
// bytes written. The check after `finish` lets a stop that came meanwhile take effect before the
// file gets its name.
void write_book(StreamWriter& writer, BookSource& source, const Report& report, const core::Stop& stop) {
  for (std::uint64_t done = 0;;) {
    if (report) report(done, source.size());
    core::check(stop);
    const std::string_view chunk = source.read(stop);
    if (chunk.empty()) break;
    writer.write(chunk);
    done += chunk.size();
  }
  writer.finish(source.size());
  core::check(stop);
}

}  // namespace

// All the folders are looked for before one is made. If only the second of two exists, it is used,
// and the first is not created.
std::string Engine::upload_folder(Storage& storage) {
  const std::vector<std::string>& folders = storage.layout.upload;
  for (const std::string& folder : folders) {
    if (const auto found = find_folder(storage.files, folder, {})) return *found;
  }
  for (const std::string& folder : folders) {
    try {
      return resolve_folder(storage.files, folder);
    } catch (const DeviceError&) {
      // A failure with an earlier folder leads on to the next, and only that of the last is passed
      // on. The addresses can be compared because `folder` refers to the element itself.
      if (&folder == &folders.back()) throw;
    }
  }
  // Reached only if the layout names no folder. The empty path is the top of the storage.
  return "";
}

// The limit grows with the list: below 16 books it is 0, so notes are always due, 160 books give
// 10, and from 1024 on it stays at 64.
bool Engine::must_save_notes(const Storage& storage) {
  constexpr std::size_t part = 16, most = 64;
  return std::max(storage.unsaved, storage.latest.size()) >= std::min(storage.placed.books.size() / part, most);
}

std::string Engine::notes_key(const Storage& storage) { return std::string(storage_name(storage.id)) + ":notes"; }

// Before it is placed, and beside the file that it replaces, so that one knows whose file is there wherever this ends.
void Engine::note_coming(Storage& storage, const CachedBook& book) {
  const bool must_save = must_save_notes(storage);
  // The short list of latest notes goes to this computer for each book, the full list to the
  // storage only when that is due.
  storage.latest.push_back(book);
  if (context_.listing_cache)
    context_.listing_cache->put(info_.stable_id, notes_key(storage), json::encode(storage.latest));
  if (!must_save) return;
  only_log(log_target, "book not noted before it is placed", [&] {
    // `unsaved` and `latest` are not reset after this, as the book is not placed yet and
    // `note_placed` has still to follow.
    BooksCache all = notes_of(storage);
    all.books.push_back(book);
    all.save(storage.files, context_.clock);
  });
}

// The time is cut to whole seconds, and one before 1970 becomes 0. If the file tells no time, the
// note keeps the one it came with. `upsert` drops the note of a replaced file.
void Engine::note_placed(Storage& storage, CachedBook book) {
  if (const auto facts = storage.files.try_stat(book.rel_path); facts && facts->modified)
    book.mtime_utc = std::max<std::int64_t>(0, std::chrono::floor<std::chrono::seconds>(*facts->modified).count());
  storage.placed.upsert(std::move(book));
  ++storage.unsaved;
}

// The counters and the cached notes are cleared only after the save has gone through. If it
// throws, they stay, and a later save can still make up for it.
void Engine::save_notes(Storage& storage, std::string_view warning) {
  only_log(log_target, warning, [&] {
    notes_of(storage).save(storage.files, context_.clock);
    storage.unsaved = 0;
    storage.latest.clear();
    if (context_.listing_cache) context_.listing_cache->remove(info_.stable_id, notes_key(storage));
  });
}

// Those of this computer, too. Of a book whose update was cut off, the old file and the new one are noted. Only the one
// that is there stays so.
void Engine::recall_notes(Storage& storage, const core::Stop& stop) {
  std::vector<CachedBook>& books = storage.placed.books;
  const auto text =
      context_.listing_cache ? context_.listing_cache->get(info_.stable_id, notes_key(storage)) : std::nullopt;
  json::Error unread;
  if (text && json::decode(*text, storage.latest, unread)) {
    // A cached note is dropped if its file is gone or has another size, or if the storage already
    // has the same note.
    std::erase_if(storage.latest, [&](const CachedBook& note) {
      const auto is_it = [&](const CachedBook& book) {
        return book.rel_path == note.rel_path && book.blake3 == note.blake3;
      };
      const auto file = storage.files.try_stat(note.rel_path);
      return !file || file->size != note.size || std::ranges::any_of(books, is_it);
    });
    // Joined without `upsert`, so a path can have two notes here, of which the hashes below
    // decide.
    std::ranges::copy(storage.latest, std::back_inserter(books));
  }
  if (storage.read_only) return;

  std::map<std::string, int> notes;
  // Counted before anything is erased, so both notes of a path are tested, and both go if neither
  // fits the file.
  for (const CachedBook& book : books) ++notes[path_key(book.rel_path)];
  storage.unsaved = storage.latest.size() + std::erase_if(books, [&](const CachedBook& book) {
                      bool is_there = true;  // or can't be read now
                      // A path with one note is not read, which spares hashing every book on the
                      // storage.
                      if (notes[path_key(book.rel_path)] > 1)
                        attempt([&] { is_there = has_content(storage.files, book.rel_path, book, stop); });
                      return !is_there;
                    });
  if (storage.unsaved > 0) save_notes(storage);
}

std::optional<std::string> Engine::older_copy(const SendRequest& request, const model::BookFormat& format,
                                              const core::Stop& stop) {
  // The original is noted first, so that `older_place` can find it in the same call.
  Storage& storage = writable(request.storage);
  note_original(storage, request, stop);
  return older_place(storage, {.library_book_id = request.library_book_id, .format = file_extension(format)}, stop);
}

model::SentBook Engine::place(const SendRequest& request, std::string_view path, const Report& report,
                              const core::Stop& stop, const std::function<bool(const std::string&)>& at_last) {
  Storage& storage = writable(request.storage);
  CachedBook book{.size = request.source->size(),
                  .blake3 = core::hex(request.blake3),
                  .library_book_id = request.library_book_id,
                  .match_key = match_key(request.metadata)};
  if (const auto format = model::format_of_file_name(name_of(path))) book.format = file_extension(*format);
  if (const auto limit = storage.files.max_file_size(); limit && book.size > limit)
    throw DeviceError::file_too_large(*limit);

  // A note with the same hash and size is enough if its file still has that size. The file is not
  // read again. Awaited paths are passed over, as what is there now will be replaced.
  for (const CachedBook& placed : storage.placed.books) {
    if (placed.blake3 != book.blake3 || placed.size != book.size || is_awaited(storage, placed.rel_path)) continue;
    const auto facts = storage.files.try_stat(placed.rel_path);
    if (facts && !facts->is_folder && facts->size == book.size)
      return {key_of(storage.id, placed.rel_path), placed.rel_path, true};
  }

  check_space(storage, book.size);
  // Must come before `choose_place`, which decides by the notes whether a file may be replaced.
  note_original(storage, request, stop);
  model::SentBook sent = choose_place(storage, path, book, stop);
  sent.device_key = key_of(storage.id, sent.path);
  book.rel_path = sent.path;
  book.sent_at = core::utc_text(context_.clock.unix_ms() / 1000);
  if (sent.already_present) {
    note_placed(storage, std::move(book));
    if (must_save_notes(storage)) save_notes(storage);
    return sent;
  }

  forget_listed(storage.id, sent.path);  // FAT counts time in steps of two seconds
  note_coming(storage, book);
  std::vector<ComingBook> coming;
  coming.push_back({std::move(book), std::make_unique<StreamWriter>(storage.files, sent.path)});
  write_book(*coming[0].file, *request.source, report, stop);
  // Asked only once the content is written in full. If `at_last` is given and returns false, the
  // file waits in `storage.coming` for `show_coming`. Otherwise it is shown now.
  sent.is_coming = at_last && !at_last(sent.path);
  if (sent.is_coming)
    storage.coming.push_back(std::move(coming[0]));
  else if (const auto failure = show(storage, std::move(coming)))
    std::rethrow_exception(failure);
  if (report) report(request.source->size(), request.source->size());
  return sent;
}

// All names in one go, and only then what takes longer. Until each is noted, the reader keeps the notes of both files.
std::exception_ptr Engine::show(Storage& storage, std::vector<ComingBook> books) {
  std::exception_ptr failure;
  const auto each = [&](const auto& step) {
    for (ComingBook& book : books) {
      // A book that failed in one step has lost its writer and is left out of the next. The others
      // go on, and the last failure is returned.
      if (!book.file) continue;
      try {
        step(book);
      } catch (const DeviceError&) {
        failure = std::current_exception();
        book.file.reset();
      }
    }
  };
  each([](ComingBook& book) { book.file->take_name(); });
  each([&](ComingBook& book) {
    // If the check throws, the book is not noted as placed, and `storage.placed` keeps the older
    // note.
    book.file->check_placed();
    note_placed(storage, std::move(book.note));
  });
  if (!failure && !books.empty() && must_save_notes(storage))
    save_notes(storage, "device cache write failed after placing the book");
  return failure;
}

// The books stay in `storage.coming`, unchecked and not noted as placed, so `show_coming` still
// has to follow. It asks for the names again.
void Engine::name_coming() {
  for (const Storage& storage : storages_)
    for (const ComingBook& book : storage.coming) attempt([&] { book.file->take_name(); });
}

void Engine::show_coming() {
  std::exception_ptr failure;
  // The list is emptied before `show`, as a save in there also writes the notes of
  // `storage.coming` and would list these books twice. A device error on one storage is thrown
  // only after the others have had their turn.
  for (Storage& storage : storages_)
    if (const auto one = show(storage, std::exchange(storage.coming, {}))) failure = one;
  if (failure) std::rethrow_exception(failure);
}

}  // namespace devices
