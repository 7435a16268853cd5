/*
 * Copies books from a connected reader into the library, and keeps links that tell which book on
 * the reader is which book of the library. The last listing is matched first; what it can't settle
 * is queued, and each queued book is copied into a scratch folder, then recognised by its content
 * or imported. A run over a whole listing captures reading progress before the books, and again
 * after them when the library has synced since or the first capture failed. Failures are sorted
 * into those of one book, those worth waiting out and those that end the run.
 */
#include "core/features/devices/pull.h"

#include <algorithm>
#include <deque>
#include <set>

#include "core/api_client/client.h"
#include "core/base/ascii.h"
#include "core/base/files.h"
#include "core/base/text.h"
#include "core/convert/drm.h"
#include "core/features/devices/library_files.h"
#include "core/features/devices/progress.h"
#include "core/features/library/import.h"
#include "core/features/owed.h"
#include "core/features/sync/sync.h"
#include "core/formats/book_file.h"
#include "core/formats/sniff.h"
#include "core/model/problem.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using core::ErrorCategory;
using devices::DeviceError;
using model::BookFormat;
using model::DeviceBook;
using End = model::DevicePullReport::End;
using Phase = model::Progress::Phase;

// Large and small books count alike: three books make a total of 3000, and half of the second one
// stands at 1500.
constexpr std::uint64_t units_of_book = 1000;
constexpr std::chrono::seconds retry_pause{1};
// Counted over the whole run and not set back by a book that succeeds, so the eleventh disconnect
// ends it.
constexpr int most_retries = 10;
// `patience` limits only a run that nobody asked for. A rate limit is looked at every 30 seconds
// instead of every 2.
constexpr std::chrono::seconds patience{300}, between_looks{2}, limit_pause{30};  // for the service
constexpr int most_tries = 20;  // of a book that breaks off although the service answers

DeviceLink link_to(const Match& match, const DeviceBook& book, bool is_readable = true) {
  DeviceLink link{.book_id = match.any(),
                  .size = book.size,
                  .title = book.metadata.title,
                  .sign = match.sign(),
                  .is_as_listed = true};
  // The listed metadata is kept as `sent` only for a sure match with a title, on a reader whose
  // books can be read. A guess is linked without it.
  if (is_readable && match.sure() && !book.metadata.title.empty()) link.sent = book.metadata;
  return link;
}

// What brings a book into the library, and so how sure it has to be that it lacks it.
enum class Adding { automatic, all, one };

// A Kindle brings several, which are large, and which nobody reads as books.
bool is_dictionary(const DeviceBook& book, model::DeviceKind kind) {
  const bool is_on_kindle = kind == model::DeviceKind::kindle_msc || kind == model::DeviceKind::kindle_mtp;
  // The path is lowered first, so Documents/Dictionaries/ counts as well. It has to stand at the
  // very start, without a leading slash.
  return is_on_kindle && core::lower_ascii(book.path).starts_with("documents/dictionaries/");
}

// `books` have still to be read, `matched` counts those that need no reading, and `unmatched`
// counts those among `books` that resemble nothing in the library. A guess that the file has to
// settle is in `books` and in neither count.
struct Candidates {
  std::deque<DeviceBook> books;
  std::uint32_t matched = 0, unmatched = 0;
};

// Links those that match. Where that is a guess, the file itself has to tell.
Candidates candidates(DeviceService& service, OpenDevice& reader, const service::Account& account, bool with_all,
                      const core::Stop& stop) {
  const MatchedListing listing(service, reader, account, stop);
  const auto device = service.device(reader.usb.key);
  // When no file can be read from the reader, a guess can't be checked: it then counts as matched,
  // and no book is queued.
  const bool is_readable = device && device->can(&model::Capabilities::read_books);
  Candidates found;
  DeviceLinks links;
  for (const DeviceBook& book : *listing.books) {
    core::check(stop);
    if (book.state == model::DeviceBookState::missing) continue;
    const Match match = listing.match(book);
    const DeviceLink* const link = listing.link(book);  // of another account, maybe
    // An earlier link to the same book settles a guess, so that an automatic run doesn't read that
    // file each time. A run for all reads it again.
    const bool is_known = match.sure() || (link && link->book_id == match.any() && !with_all);
    if (match && (is_known || !is_readable)) {
      ++found.matched;
      // A link that is there already stays as it is, even when it names another book than this
      // match does.
      if (!link) links.emplace(book.device_key, link_to(match, book, is_readable));
    } else if (is_readable &&
               (match || with_all || !(listing.is_deleted(book) || is_dictionary(book, reader.info.kind)))) {
      // Guesses come here, and books without a match. Of the latter an automatic run leaves out
      // those deleted from the library and the dictionaries; a run for all takes them too.
      found.books.push_back(book);
      found.unmatched += !match;
    }
  }
  // Handed over once, after the loop: a stop on the way leaves before this, and the next call
  // finds the same links again.
  service.store.save_links(reader.info.stable_id, links);
  return found;
}

// Names the shop or scheme that protects a file, or gives nothing. The format that the bytes show
// goes before the listed one, which is used only where the bytes tell none.
std::optional<std::string> file_protection(std::string_view file, const DeviceBook& book, model::DeviceKind kind) {
  if (model::is_kobo_store_book(book, kind)) return std::string(model::kobo_store);
  bool is_kindles = false;
  switch (formats::sniff_format(file).value_or(book.format).kind) {
    case BookFormat::epub:
    case BookFormat::kepub:
      if (!convert::epub_drm(file)) return {};
      // The same check serves both: a protected EPUB counts as Kobo's on a Kobo, and as Adobe's on
      // any other reader.
      return std::string(kind == model::DeviceKind::kobo ? model::kobo_store : model::adobe);
    case BookFormat::mobi:
    case BookFormat::azw3:
    case BookFormat::azw:
      // The listed format gives the answer that stands if parsing fails: a broken file listed as
      // AZW counts as protected, a broken one listed as MOBI doesn't. A successful parse overrules
      // both.
      is_kindles = book.format == BookFormat::azw;
      devices::attempt([&] { is_kindles = formats::mobi::read(file).encrypted; });
      break;
    case BookFormat::kfx:
      // Here a file that can't be parsed counts as protected.
      is_kindles = true;
      devices::attempt([&] { is_kindles = formats::kfx::read(file).second.drm_entities; });
      break;
    case BookFormat::azw4:
    // These two are not parsed at all; the format alone decides.
    case BookFormat::topaz: is_kindles = true; break;
    case BookFormat::pdf:
    case BookFormat::cbz:
    case BookFormat::txt:
    case BookFormat::fb2:
    case BookFormat::cbr:
    case BookFormat::djvu:
    case BookFormat::other: break;
  }
  return is_kindles ? std::optional(std::string(model::kindle_store)) : std::nullopt;
}

// The service tells a format by the ending. Readers count the length of names in characters, this computer in bytes.
std::string local_name(std::string_view path) {
  constexpr std::size_t longest_name = 200, longest_ending = 16;
  // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is the name.
  const std::string_view name = path.substr(path.rfind('/') + 1);
  // Joined to the scratch folder, these would name the folder itself or its parent instead of a
  // file in it.
  if (name.empty() || name == "." || name == "..") return "book";
  if (name.size() <= longest_name) return std::string(name);
  // Looks for the first dot within the last 16 bytes, so that a double ending stays whole. A name
  // of 300 bytes that ends in .kepub.epub has that dot at 289: at most 184 bytes of the name are
  // kept and the 11 of the ending added, 195 in all. Without a dot there, the ending is empty.
  const std::string_view ending = name.substr(std::min(name.find('.', name.size() - longest_ending), name.size()));
  return std::string(core::cut_bytes(name, longest_name - longest_ending)).append(ending);
}

// A folder for one pull, under a random name so that two pulls don't meet in it. It goes with all
// it holds when the pull ends, also by an exception.
struct ScratchFolder {
  explicit ScratchFolder(const fs::path& parent) : path(parent / ("import-" + core::Id::random().text())) {
    core::make_private_folder(path);
  }
  // A copy would remove the folder while the other object still uses it.
  ScratchFolder(const ScratchFolder&) = delete;
  ~ScratchFolder() {
    // With an error code remove_all reports a failing file system without throwing, which a
    // destructor must not do while another failure is on its way.
    std::error_code ignored;
    fs::remove_all(path, ignored);
  }
  const fs::path path;
};

void copy_from_reader(DeviceJob& job, const DeviceBook& book, const fs::path& to, const DeviceReport& report) {
  // The category matters: Pull::add notes invalid_input as a refusal, so a book that is too big is
  // not tried at each plugging.
  const auto check_size = [](std::uint64_t size) {
    if (size > devices::largest_in_memory)
      throw core::Failure(ErrorCategory::invalid_input, model::too_big_text(size, devices::largest_in_memory));
  };
  check_size(book.size);  // before all of it is read: over MTP that is one step
  const auto source = job.device().read_book(book, job.stop());
  check_size(source->size());  // it may have grown since it was listed
  const devices::Report tell = reporting(report, Phase::scanning);
  core::NewFile file(to);
  std::uint64_t done = 0;
  // An empty chunk marks the end. A read that throws leaves before commit, so half a book is never
  // committed.
  for (std::string_view chunk; !(chunk = source->read(job.stop())).empty();) {
    file.write(chunk);
    tell(done += chunk.size(), std::max<std::uint64_t>(source->size(), 1));
  }
  file.commit();
}

// Few listings tell the identifiers in a file, which know it under any title, and its series, which tells it from a
// volume of a like one.
std::optional<DeviceLink> find_by_file(DeviceService& service, OpenDevice& reader, const service::Account& account,
                                       std::string_view file, const DeviceBook& book, Adding adding,
                                       const core::Stop& stop) {
  // A book that was asked for by itself is imported whatever it resembles.
  if (adding == Adding::one) return {};
  // The same bytes are the surest sign, so they go before any comparison of titles. If several
  // books have this file, the first is taken.
  if (const auto own = account.cache->books_of_file(core::hex(core::blake3(file))); !own.empty())
    return link_to({Match::file, own.front().id}, book);
  model::BookMetadata about = book.metadata;
  // The listing's data are the start, and the file betters them. Where the file can't be parsed,
  // the match goes by the listing alone.
  devices::attempt([&] {
    const model::BookMetadata read = formats::read_metadata(file).metadata;
    if (book.state == model::DeviceBookState::unindexed) about = read;  // it was listed by its file's name
    about.identifiers = read.identifiers;
    about.series = read.series;
  });
  // Who asks for all wants no volume left out, though one may come twice.
  const Match here = service.match_index.of(account, stop)->match(about);
  // A mere likeness isn't enough when the library's book has a file on this reader already. Volume
  // 2 may resemble volume 1, but with volume 1 on the reader too, it is a book of its own. The
  // second listing is built only when this question comes up.
  const bool is_another =
      here.sign() == Match::likeness &&
      (adding == Adding::all || MatchedListing(service, reader, account, stop).has_file_of(here.any()));
  if (here && !is_another) return link_to(here, book);
  if (adding == Adding::all) return {};
  // An automatic run links a book that was deleted from the library instead of bringing it back.
  // One that was taken for another volume above is looked up here as well.
  const Match gone = service.deleted_index.of(account, stop)->match(about);
  return gone ? std::optional(link_to(gone, book)) : std::nullopt;
}

// For a book that was only linked, all but `id` keep their defaults, and Pull::add counts it as
// matched rather than added.
struct PulledBook {
  core::Id id;
  bool is_protected = false, is_new = false;
  std::uint32_t auto_changes = 0;
};

// One that is known is only linked. Throws DeviceError for the reader's side, any other Failure for the library's.
PulledBook pull_book(DeviceService& service, const std::shared_ptr<OpenDevice>& reader,
                     const std::shared_ptr<service::Account>& account, const DeviceBook& book, Adding adding,
                     const DeviceReport& report, const core::Stop& stop) {
  const ScratchFolder scratch(service.scratch_folder);
  const fs::path file = scratch.path / local_name(book.path);
  std::optional<model::RawProgress> progress;  // now, since the reader may be gone when the library has the book
  {
    // The job ends with this block, before the import, which may take long and needs only the copy
    // on disk.
    DeviceJob job(service, reader, stop);
    job.run([&] { copy_from_reader(job, book, file, report); });
    progress = ask_progress(job, book);
  }
  ListedBook listed{.metadata = book.metadata, .noted_ms = service.context.clock.unix_ms()};
  listed.metadata.title = model::display_title(book);
  core::Digest digest;
  {
    // The bytes live only in this block, so that the whole book isn't kept in memory during the
    // import, which is given the path.
    const std::string bytes = core::read_file(file, devices::largest_in_memory);
    if (const auto link = find_by_file(service, *reader, *account, bytes, book, adding, stop)) {
      service.store.save_link(reader->info.stable_id, book.device_key, *link);
      return {.id = link->book_id};
    }
    listed.protection = file_protection(bytes, book, reader->info.kind);
    digest = core::blake3(bytes);
  }
  // Noted before the import and settled after it. If the import breaks off between the two, the
  // note still has the digest and what the listing told of the book.
  owe_device_book(*account, digest, listed);
  const auto tell = [&](model::Progress progress) {
    if (report) report(progress);
  };
  try {
    listed.id = import_file(service.context, *account, file, tell, stop).book_id;
  } catch (const core::Failure& failure) {
    // A refused file would be refused again, so nothing is owed for it. After any other failure
    // the note stays.
    if (is_refusal(failure)) strike_out(*account->cache, OwedKind::device_book, core::hex(digest));
    throw;
  }
  const core::Id id = *listed.id;
  // Has to be asked before the settling below, which may bring the new book into the cache and
  // make it look like an old one.
  const bool is_new = !account->cache->book(id);  // else it is a file of the library under another title
  service.store.save_link(reader->info.stable_id, book.device_key, link_to({Match::file, id}, book));
  settle_device_book(service.context, account, digest, listed, stop);
  const std::uint32_t changes = record_progress(service, *reader, *account, book, progress, id);
  service.changed();
  return {id, listed.protection.has_value(), is_new, changes};
}

// With these the next book would fail too, so the book in hand must not be blamed for them.
bool hits_every_book(const core::Failure& failure) {
  const ErrorCategory category = failure.error().category;
  return category == ErrorCategory::unauthenticated || category == ErrorCategory::quota_exceeded || is_away(failure);
}

// One run over one reader; an object serves for one run, since its results are not cleared. run()
// takes books from the front of `queue_`, and add() decides what follows: the key goes into
// `handled_`, the book goes back to the front, or `result_.end` changes and stops the loop.
// Because of `handled_` the reader can be listed anew in mid-run without a book coming twice.
class Pull {
 public:
  Pull(DeviceService& service, std::shared_ptr<OpenDevice> reader, std::shared_ptr<service::Account> account,
       bool with_all, const core::Stop& stop)
      : service_(service), reader_(std::move(reader)), account_(std::move(account)), with_all_(with_all), stop_(stop) {}

  model::DevicePullReport run(const DeviceReport& report) {
    Candidates found = candidates(service_, *reader_, *account_, with_all_, stop_);
    // What is missing here may have come into the library elsewhere, or been deleted there.
    has_synced_ = !found.books.empty() && can_sync();
    if (has_synced_) found = candidates(service_, *reader_, *account_, with_all_, stop_);
    queue(std::move(found.books));
    result_.matched = found.matched;
    // Fixed here, although a new listing in mid-run may change the number of books.
    const std::uint64_t count = queue_.size(), total = count * units_of_book;
    std::optional<std::uint64_t> told;  // percent; a book has many steps, and each report wakes who listens

    while (!queue_.empty() && result_.end == End::complete) {
      core::check(stop_);
      const DeviceBook book = std::move(queue_.front());
      queue_.pop_front();
      // `handled_` can outgrow the first count after a new listing. The bound leaves room for the
      // book in hand: with three books this is at most 2000.
      const std::uint64_t before = std::min<std::uint64_t>(handled_.size(), count - 1) * units_of_book;
      add(book, [&](model::Progress step) {
        // A step without a total counts as nothing done, which also avoids dividing by zero. With
        // two of four books handled and 512 of 1024 bytes copied, `done` is 2500 of 4000, told as
        // 62 percent.
        const std::uint64_t all = step.total.value_or(0);
        const std::uint64_t done = before + (all ? std::min(step.done, all) * units_of_book / all : 0);
        const std::uint64_t percent = 100 * done / total;
        // `told` is empty at first and so differs from any number: 0 percent is told too.
        if (!report || told == percent) return;
        told = percent;
        // A step's `done` is the end of one book only, so it is passed on as finishing. The
        // listener hears `done` once, after the loop.
        report({step.phase == Phase::done ? Phase::finishing : step.phase, done, total});
      });
    }
    if (count && report) report({Phase::done, total, total});
    return result_;
  }

  bool has_synced() const { return has_synced_; }  // else no book has come

 private:
  bool can_sync() {
    try {
      service_.context.sync->pass([](model::Progress) {}, stop_);
      return true;
    } catch (const core::Failure& failure) {
      // A cancel has to reach the caller; taken as a failed sync it would give a result as if the
      // run had ended by itself.
      if (failure.error().is_cancelled()) throw;
      end_for(failure.error());
      return false;
    }
  }

  void queue(std::deque<DeviceBook> books) {
    queue_ = std::move(books);
    // Runs again after a new listing, when books already dealt with are listed once more. Refusals
    // hold only for automatic runs.
    std::erase_if(queue_, [&](const DeviceBook& book) {
      return handled_.contains(book.device_key) || (!with_all_ && is_refused(book));
    });
  }

  // A file that the library can't take is not tried again at each plugging, only when asked for or changed.
  std::string refusal_of(const DeviceBook& book) const {
    return "refused." + reader_->info.stable_id + "." + book.device_key;
  }
  bool is_refused(const DeviceBook& book) const {
    std::optional<std::string> size;
    devices::attempt([&] { size = service_.store.get_meta(refusal_of(book)); });
    // Without a note, or when the store can't be read, `size` is empty and equals no text, so the
    // book is tried. A note of 5000 doesn't hold back the same key with 5001 bytes.
    return size == std::to_string(book.size);
  }
  void note_refusal(const DeviceBook& book) const {
    devices::attempt([&] { service_.store.set_meta(refusal_of(book), std::to_string(book.size)); });
  }

  void add(const DeviceBook& book, const DeviceReport& report) {
    try {
      const PulledBook pulled =
          pull_book(service_, reader_, account_, book, with_all_ ? Adding::all : Adding::automatic, report, stop_);
      handled_.insert(book.device_key);
      // A book that came through shows that the service works, so the waiting time and the tries
      // start afresh.
      patience_ends_.reset(), tries_ = 0;
      // A book linked to one that was deleted from the library isn't in the cache, and is counted
      // neither as matched nor as added.
      if (!pulled.is_new) return void(result_.matched += account_->cache->book(pulled.id).has_value());
      result_.added.push_back(pulled.id);
      result_.added_protected += pulled.is_protected;
      result_.auto_changes += pulled.auto_changes;
    } catch (const DeviceError& error) {
      // DeviceError is a Failure as well, so this handler has to stand before the general one.
      error.kind == DeviceError::Kind::disconnected ? recover(book) : give_up(book, error.error());
    } catch (const core::Failure& failure) {
      if (failure.error().is_cancelled()) throw;
      if (failure.error().category == ErrorCategory::invalid_input) note_refusal(book);
      if (!hits_every_book(failure)) return give_up(book, failure.error());
      const bool is_limit = failure.error().category == ErrorCategory::rate_limited;
      // Being signed out or over the quota doesn't pass by waiting, and ends the run at once. An
      // absent service is waited for.
      if (!is_away(failure) || !service_returns(is_limit ? limit_pause : between_looks))
        return end_for(failure.error());
      // Back to the front, so that the same book is tried next. A rate limit isn't the book's
      // doing and doesn't count; otherwise the twentieth break gives the book up and the run goes
      // on.
      if (is_limit || ++tries_ < most_tries) return queue_.push_front(book);
      tries_ = 0;
      give_up(book, failure.error());
    }
  }

  // Waits for it, so that its absence costs no book more than one try. What nobody has asked for ends after a while: it
  // begins anew by itself.
  bool service_returns(core::Clock::Time pause) {
    const core::Clock& clock = service_.context.clock;
    // Set at the first wait and cleared only by a book that succeeds. A service that comes and
    // goes without a book getting through therefore uses up the same 300 seconds.
    if (!patience_ends_) patience_ends_ = clock.now() + patience;
    // A run that was asked for has no time limit here: it waits until the service answers, the
    // reader is gone or the run is stopped.
    while ((with_all_ || clock.now() < *patience_ends_) && !reader_->is_gone()) {
      clock.sleep(pause, stop_);
      try {
        service_.context.sync->pass([](model::Progress) {}, stop_);
        return true;
      } catch (const core::Failure& failure) {
        if (failure.error().is_cancelled()) throw;
        if (!is_away(failure)) return true;  // the book's next try tells what it is
      }
    }
    return reader_->is_gone();  // likewise
  }

  // Stops the loop without listing the book in hand as failed, so a later run finds it again.
  void end_for(const core::CoreError& error) {
    result_.end = End::stopped;
    result_.stop_reason = readable(error);
    if (error.category == ErrorCategory::unavailable)
      result_.stop_reason = std::string("Quarrendel's service can't be reached. ") +
                            (with_all_ ? "Try again when it is back" : "It goes on when the service is back");
  }

  void give_up(const DeviceBook& book, const core::CoreError& error) {
    // Without the message, which may hold the file's name.
    core::log(core::Level::warn, devices_log, "device book not added to the library",
              {{"device", reader_->usb.key}, {"size", book.size}, {"category", json::encode(error.category)}});
    fail(book, readable(error));
  }

  void fail(const DeviceBook& book, std::string message) {
    handled_.insert(book.device_key);
    result_.failed.push_back({book.device_key, model::display_title(book), std::move(message)});
  }

  // Some readers drop off the bus for a moment, and number their files anew.
  void recover(const DeviceBook& book) {
    // The end is assumed first and taken back only in the last line, so each early return below
    // leaves the run ended as disconnected.
    result_.end = End::disconnected;
    if (reader_->is_gone() || ++retries_ > most_retries) return;
    // The first drop gives the book another try, the second under the same key fails it. So one
    // bad file can't use up all the retries while its key stays the same.
    if (!dropped_.insert(book.device_key).second) {
      core::log(core::Level::warn, devices_log, "the reader keeps dropping this book; skipping it",
                {{"device", reader_->usb.key}, {"size", book.size}});
      fail(book, "The reader stopped responding while sending this book. Try Add to Library on it again.");
    }
    const bool is_listed = devices::attempt([&] {
      DeviceJob job(service_, reader_, stop_);
      job.run([&] { service_.context.clock.sleep(retry_pause, job.stop()); });
      core::log(core::Level::info, devices_log, "reader still connected after a disconnect error; listing it again",
                {{"device", reader_->usb.key}, {"size", book.size}});
      list_books(service_, job, {});
    });
    if (!is_listed) return;
    // Keys of the old queue may no longer be valid, so the new listing replaces it as a whole. The
    // dropped book comes back with it, unless it was failed above.
    queue(candidates(service_, *reader_, *account_, with_all_, stop_).books);
    result_.end = End::complete;
  }

  DeviceService& service_;
  const std::shared_ptr<OpenDevice> reader_;
  const std::shared_ptr<service::Account> account_;
  const bool with_all_;
  const core::Stop stop_;
  std::deque<DeviceBook> queue_;
  std::set<std::string> handled_, dropped_;  // keys
  int retries_ = 0;
  bool has_synced_ = false;
  std::optional<core::Clock::Time> patience_ends_;  // while the service is away
  int tries_ = 0;                                   // of the book in hand
  model::DevicePullReport result_;
};

std::shared_ptr<OpenDevice> ready_reader(DeviceService& service, const std::string& id) {
  auto reader = service.reader(id);
  if (!reader) throw DeviceError(DeviceError::Kind::disconnected);
  return reader;
}

model::DevicePullReport pull(DeviceService& service, const std::string& id, bool is_asked_for,
                             const DeviceReport& report, const core::Stop& stop) {
  const auto reader = ready_reader(service, id);
  const auto account = service.context.core.session.account(stop);
  model::DevicePullReport result;
  // First what is soon done and can't be had again, as books take long, and many a reader is unplugged meanwhile.
  std::uint32_t changes = 0;
  const auto capture = [&] { changes += capture_progress(service, reader, *account, stop); };
  // A failure here isn't final: capture() runs once more at the end, and there its failure is
  // thrown.
  bool is_captured = devices::attempt(capture);
  if (is_asked_for)  // the window takes them in before it pulls by itself
    devices::only_log(devices_log, "marks not taken in before books",
                      [&] { take_in_marks(service, reader, *account, stop); });
  if (is_asked_for || service.auto_add_books(id)) {
    Pull pull(service, reader, account, is_asked_for, stop);
    {
      // Spans the syncs of one run, and ends with this block before the closing sync below.
      const Sync::Series series(*service.context.sync);
      result = pull.run(report);
    }
    // The sync may have brought books that the first capture couldn't know, so progress is
    // captured again, and the marks no longer count as taken in.
    if (pull.has_synced()) is_captured = false, reader->known.lock()->marks_in.reset();
    if (!result.added.empty())
      devices::only_log(devices_log, "no sync after the last book",
                        [&] { service.context.sync->pass([](model::Progress) {}, stop); });
  } else {
    // Adding is switched off, so this only counts. `true` counts deleted books and dictionaries
    // too, as not_in_library() does.
    const Candidates left = candidates(service, *reader, *account, true, stop);
    result.matched = left.matched;
    result.not_in_library = left.unmatched;
  }
  if (!is_captured && result.end != End::disconnected && !reader->is_gone()) capture();
  result.auto_changes += changes;
  return result;
}

}  // namespace

std::uint32_t not_in_library(DeviceService& service, const std::string& id, const core::Stop& stop) {
  const auto reader = service.reader(id);
  if (!reader) return 0;
  // More than a count: candidates() also stores the links that it finds.
  return candidates(service, *reader, *service.context.accounts.current(), true, stop).unmatched;
}

core::Id import_from_device(DeviceService& service, const std::string& id, const std::string& key,
                            const DeviceReport& report, const core::Stop& stop) {
  const auto reader = ready_reader(service, id);
  const auto book = listed_book(*reader, key);
  if (!book) throw not_listed();
  // The key has to be in the last listing. With Adding::one nothing is compared beforehand, so the
  // file goes to the import even if the library has one like it.
  return pull_book(service, reader, service.context.core.session.account(stop), *book, Adding::one, report, stop).id;
}

model::DevicePullReport sync_with_library(DeviceService& service, const std::string& id, const DeviceReport& report,
                                          const core::Stop& stop) {
  return pull(service, id, false, report, stop);
}

model::DevicePullReport add_all_to_library(DeviceService& service, const std::string& id, const DeviceReport& report,
                                           const core::Stop& stop) {
  return pull(service, id, true, report, stop);
}

}  // namespace features
