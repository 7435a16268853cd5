/*
 * Works out how far a book was read from the files in its sidecar folder, with a cache by device
 * key in front. SidecarCache::progress lists the folder, lets choose pick a reader file and its
 * metrics file, and gives back the cached answer while both files and the book's size are
 * unchanged. Otherwise it parses them, merges their positions by preference and takes text length
 * and identity from the book's head. A reader file that cannot be parsed leaves the cached entry
 * alone, so the next call tries again.
 */
#include "core/kindle/progress.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/formats/error.h"
#include "core/formats/mobi.h"
#include "core/kindle/head.h"
#include "core/kindle/krds.h"
#include "core/kindle/model.h"

namespace kindle {
namespace {

using model::PositionUnit;
using SidecarFile = SidecarCache::SidecarFile;

constexpr std::string_view log_target = "qvl_kindle::progress";

// A book's sidecar folder, listed once.
class Sidecars {
 public:
  Sidecars(devices::ReaderFiles& storage, std::string_view book, const core::Stop& stop)
      : storage_(storage), stop_(stop), folder_(sidecar_folder(book)), entries_(storage.list(folder_, stop)) {
    std::erase_if(entries_, [](const devices::FolderEntry& entry) { return entry.is_folder; });
  }

  std::optional<SidecarFile> named(std::string_view name) {
    const auto entry = std::ranges::find(entries_, core::lower(name),
                                         [](const devices::FolderEntry& entry) { return core::lower(entry.name); });
    return entry == entries_.end() ? std::nullopt : file(entry->name);
  }

  // On equal times the later entry of the listing wins. A file that has gone since the listing has
  // no facts and is passed over.
  std::optional<SidecarFile> newest_hashed(std::string_view name) {
    std::optional<SidecarFile> newest;
    for (const devices::FolderEntry& entry : entries_) {
      const auto other = krds::is_hashed_variant(name, entry.name) ? file(entry.name) : std::nullopt;
      if (other && (!newest || other->facts.modified >= newest->facts.modified)) newest = other;
    }
    return newest;
  }

  // A file that does not parse is read once more: the Kindle may have been writing it.
  template <class Data>
  Data read_parsed(const SidecarFile& file, Data (*parse)(std::string_view)) {
    // Checked twice: first by the noted size, to spare a long read, then by the bytes. One byte
    // more than the limit is asked for, so that a file which has grown meanwhile is refused and
    // not silently cut.
    krds::check_size(file.facts.size);
    for (int attempt = 0;; ++attempt) {
      const std::string bytes = storage_.read(file.path, 0, krds::largest + 1, stop_);
      krds::check_size(bytes.size());
      try {
        return parse(bytes);
      } catch (const krds::KrdsError& error) {
        core::log(core::Level::debug, log_target, "kindle sidecar did not parse",
                  {{"attempt", attempt}, {"error", error}});
        // Attempts 0 and 1 make two reads in all; the second error goes to the caller.
        if (attempt == 1) throw;
      }
    }
  }

 private:
  std::optional<SidecarFile> file(std::string_view name) {
    std::string path = devices::join_path(folder_, name);
    const auto facts = storage_.stat(path, stop_);
    return facts ? std::optional(SidecarFile{std::move(path), *facts}) : std::nullopt;
  }

  devices::ReaderFiles& storage_;
  const core::Stop& stop_;
  // Must stay declared before entries_, whose initializer lists this folder.
  const std::string folder_;
  std::vector<devices::FolderEntry> entries_;
};

struct Chosen {
  PositionUnit unit{};
  SidecarFile reader;
  std::optional<SidecarFile> metrics;
};

// Any plain name comes before a hashed one.
std::optional<Chosen> choose(Sidecars& folder, const std::vector<krds::SidecarNames>& families) {
  // The outer loop is over the kind of name, so a plain name of the last family still beats a
  // hashed name of the first.
  for (const auto find : {&Sidecars::named, &Sidecars::newest_hashed}) {
    for (const krds::SidecarNames& names : families) {
      const auto reader = (folder.*find)(names.reader);
      if (!reader) continue;
      // The reader file's stem, hash included, with the ending of the metrics file. It is tried
      // before the newest hashed file, so that a pair written under one hash stays together.
      const std::string same_hash =
          std::string(devices::stem_of(devices::name_of(reader->path))) + "." + extension_of(names.metrics);
      auto metrics = folder.named(names.metrics);
      if (!metrics) metrics = folder.named(same_hash);
      if (!metrics) metrics = folder.newest_hashed(names.metrics);
      return Chosen{names.unit, *reader, std::move(metrics)};
    }
  }
  // The other one has the places, too.
  for (const auto find : {&Sidecars::named, &Sidecars::newest_hashed})
    for (const krds::SidecarNames& names : families)
      if (const auto metrics = (folder.*find)(names.metrics)) return Chosen{names.unit, *metrics, metrics};
  // Neither kind of file is there under any name, which progress takes as a book without sidecars.
  return {};
}

std::optional<std::string> time_text(std::optional<std::int64_t> unix_ms) {
  constexpr std::int64_t year_10000 = 253'402'300'800'000;
  // A missing time compares as less than 0, so it fails the first test and is not dereferenced.
  // Milliseconds are cut to whole seconds: 1999 becomes second 1.
  return unix_ms >= 0 && unix_ms < year_10000 ? std::optional(core::utc_text(*unix_ms / 1000)) : std::nullopt;
}

// The first of these that is there.
std::optional<model::DevicePosition> mark(std::initializer_list<std::optional<krds::Position>> positions,
                                          PositionUnit unit) {
  // The order of the list is the order of preference. The first position present is taken even
  // when it yields no page, and later ones do not fill its gaps.
  for (const auto& position : positions) {
    if (!position) continue;
    const std::optional<std::uint64_t> page = position->pdf_page();
    return model::DevicePosition{unit == PositionUnit::page ? page : position->offset(), position->text,
                                 time_text(position->time)};
  }
  return {};
}

// False when the book could not be read this time.
bool add_file_facts(model::RawProgress& to, devices::ReaderFiles& storage, const model::DeviceBook& book,
                    const core::Stop& stop) try {
  // True means that there is nothing to try again: the unit needs no length, the file has no such
  // head, or its format is broken, which another read would not change. Only a core::Failure gives
  // false.
  if (to.unit != PositionUnit::text_offset && to.unit != PositionUnit::location) return true;
  const auto read = [&](std::uint32_t offset, std::uint32_t at_most) {
    return storage.read(book.path, offset, at_most, stop);
  };
  const auto head = read_mobi_head(book.size, read);
  if (!head) return true;
  const formats::mobi::TextLengths lengths = formats::mobi::text_lengths(*head, read);
  to.length = to.unit == PositionUnit::text_offset ? lengths.kf8 : lengths.mobi7;
  to.identity = lengths.asin;
  return true;
} catch (const formats::FormatError&) { return true; } catch (const core::Failure&) {
  return false;
}

}  // namespace

model::RawProgress SidecarCache::progress(devices::ReaderFiles& storage, const model::DeviceBook& book,
                                          const core::Stop& stop) {
  model::RawProgress progress{.device_key = book.device_key};
  const auto families = krds::sidecar_names(devices::name_of(book.path));
  if (families.empty()) return progress;

  Sidecars folder(storage, book.path, stop);
  const auto chosen = choose(folder, families);
  progress.unit = chosen ? chosen->unit : families[0].unit;
  if (!chosen) {
    // Without this, a later sidecar that does not parse would bring back a place from before the
    // folder was emptied.
    by_key_.erase(book.device_key);
    return progress;
  }
  const auto found = by_key_.find(book.device_key);
  const Cached* const known = found == by_key_.end() ? nullptr : &found->second;
  // The size stands for the book's content. An entry whose head could not be read holds no size,
  // so it does not match and the head is tried again.
  const bool is_same_book = known && known->book_size == book.size;
  if (is_same_book && known->reader == chosen->reader && known->metrics == chosen->metrics) return known->progress;

  progress.opened = true;
  if (const auto modified = chosen->reader.facts.modified)
    progress.file_time = time_text(std::chrono::floor<std::chrono::milliseconds>(*modified).count());

  krds::ReaderData reader;
  try {
    reader = folder.read_parsed(chosen->reader, krds::parse_reader);
  } catch (const krds::KrdsError& error) {
    core::log(core::Level::debug, log_target, "kindle reader file unusable; keeping the previous value",
              {{"error", error}});
    // The whole earlier answer replaces what was gathered so far, marked as stale. The cache keeps
    // the old file facts, so the changed file is parsed again at the next call. With nothing
    // known, the answer tells just that the book was opened, and when.
    if (known) progress = known->progress, progress.stale = true;
    return progress;
  }
  krds::MetricsData metrics;
  try {
    if (chosen->metrics) metrics = folder.read_parsed(*chosen->metrics, krds::parse_metrics);
  } catch (const krds::KrdsError&) {
    // The places are known without them.
  }

  // The reader file's own position comes first, then that of the metrics, and the updated and
  // synced ones last.
  progress.last = mark({reader.lpr, metrics.lpr, reader.updated_lpr, reader.sync_lpr}, chosen->unit);
  progress.furthest = mark({reader.fpr, metrics.fpr}, chosen->unit);
  // The end is an offset, which would mean nothing beside positions counted in pages.
  if (reader.erl && chosen->unit != PositionUnit::page) progress.end = reader.erl->offset();
  progress.fraction = metrics.timer_fraction ? metrics.timer_fraction : metrics.book_info_fraction;
  // Kept as an optional so that a failed read of the head can empty it. The positions are still
  // cached then, but the next call sees no matching size and goes through the work again.
  std::optional book_size = book.size;
  // Just the sidecars have changed, so length and identity are carried over and the book itself is
  // not read.
  if (is_same_book)
    progress.length = known->progress.length, progress.identity = known->progress.identity;
  else if (!add_file_facts(progress, storage, book, stop))
    book_size.reset();

  by_key_[book.device_key] = {progress, chosen->reader, chosen->metrics, book_size};
  return progress;
}

}  // namespace kindle
