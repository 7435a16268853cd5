/*
 * Brings the books of a calibre library into the current account: it uploads their files, waits
 * until the service has read them, applies calibre's details and, if wished, sends the ratings.
 * Calibre opens the library on a worker and hands it to one Import, which works in chunks: while
 * the service reads the chunk just sent, the one before it is finished. A note under a book's key,
 * written after its details are applied, lets later runs skip that book. Most faults of a single
 * book go into the report, while a lost sign-in or a full quota ends the run.
 */
#include "core/features/library/calibre_import.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <future>
#include <set>
#include <thread>

#include "core/api_client/books.h"
#include "core/base/gate.h"
#include "core/calibre/discover.h"
#include "core/features/library/covers.h"
#include "core/features/library/import.h"
#include "core/features/makers.h"
#include "core/features/owed.h"
#include "core/features/social/history_import.h"
#include "core/features/sync/sync.h"
#include "core/interface/calibre.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using core::ErrorCategory;
using core::Failure;
using interface::CalibreImportReport;
using interface::CalibreLibraryInfo;
using interface::CalibreStage;
using OnProgress = std::function<void(interface::CalibreProgress)>;
using Books = std::vector<const calibre::Book*>;

constexpr std::size_t chunk_size = 8;  // books that are sent while the service reads those before
constexpr core::Clock::Time patience = 300s, first_look = 250ms, between_looks = 2s;  // for the service

// A variable that is set but empty counts as unset.
std::optional<fs::path> folder_in(const char* variable) {
  const char* const value = std::getenv(variable);
  return value && *value ? std::optional<fs::path>(value) : std::nullopt;
}

// What the window looks up at once may lie on a network disk that is away, and answers after minutes or never.
template <class Look>
auto soon(Look look) {
  // The future of a packaged_task doesn't block in its destructor, as that of std::async would.
  // After three seconds the caller therefore goes on with an empty value while the detached thread
  // still runs, so look has to own what it uses.
  std::packaged_task<decltype(look())()> task(std::move(look));
  auto found = task.get_future();
  std::thread(std::move(task)).detach();
  return found.wait_for(3s) == std::future_status::ready ? found.get() : decltype(look())();
}

// The books with a file that no import has brought, or that were deleted here since.
Books still_to_bring(const service::Account& account, const calibre::Library& library) {
  std::set<core::Id> here;
  for (const cache::TitledBook& book : account.cache->titled_books()) here.insert(book.id);
  const std::string key = library_key(library);
  const auto brought = account.cache->all_meta("calibre.import.");
  // These point into library.books, so the library must outlive the list and stay unchanged.
  Books books;
  for (const calibre::Book& book : library.books) {
    if (book.files.empty()) continue;
    const auto became = brought.find(book_key(key, book));
    if (became == brought.end() || !here.contains(core::Id::parse(became->second))) books.push_back(&book);
  }
  return books;
}

CalibreLibraryInfo summary(const service::Account& account, const calibre::Library& library) {
  CalibreLibraryInfo info{.path = library.folder,
                          .books = static_cast<std::uint32_t>(library.books.size()),
                          .columns = library.columns,
                          .read_columns = calibre::guess_read_columns(library.columns)};
  for (const calibre::Book& book : library.books) {
    info.importable += !book.files.empty();
    info.rated += book.rating.has_value();
    info.marked_read += calibre::read(book, info.read_columns).has_value();
  }
  const Books rest = still_to_bring(account, library);
  // The rest holds only books with files, so this can't fall below zero: with 8 importable books
  // and 3 in the rest, 5 are imported.
  info.imported = info.importable - static_cast<std::uint32_t>(rest.size());
  // Only the first file counts, as the others are sent only when the one before turns out to be
  // damaged.
  for (const calibre::Book* book : rest) info.bytes += book->files.front().size;
  return info;
}

// One run over a library.
class Import {
 public:
  // Keeps references, so the arguments must live until run() has returned.
  Import(const Asking& service, const calibre::Library& library, const calibre::ReadColumns& columns,
         const OnProgress& on_progress)
      : service_(service), library_(library), columns_(columns), on_progress_(on_progress) {}

  CalibreImportReport run(bool ratings) {
    for (const model::BookSummary& book : account_.cache->list_books()) own_files_.insert(book.blake3.value_or(""));
    // A stopped import may have left its files in the library. Where its note says that the file
    // wasn't there before, the digest is taken out again, or the new note would call the file the
    // reader's own.
    for (const cache::Owed& begun : all_owed(*account_.cache, OwedKind::calibre_copy))
      if (!noted_copy(begun.details).was_here) own_files_.erase(begun.about);
    std::vector<Next> queue;
    for (const calibre::Book* book : still_to_bring(account_, library_)) queue.push_back({book});
    total_ = static_cast<std::uint32_t>(queue.size());
    // Books with files first all count as skipped, then those to bring are taken off: of 10 books,
    // 2 without files and 5 to bring, 3 are skipped.
    for (const calibre::Book& book : library_.books) ++(book.files.empty() ? report_.no_file : report_.skipped);
    report_.skipped -= total_;
    {
      const Sync::Series books(*context_.sync);
      // Each round takes the books whose last file failed and that have another. It ends because
      // their file index only grows: a book with two files is in two rounds at most.
      for (; !queue.empty(); queue = std::exchange(with_others_, {})) {
        for (std::size_t first = 0; first < queue.size(); first += chunk_size)
          bring(std::span(queue).subspan(first, std::min(chunk_size, queue.size() - first)));
        // No chunk follows the last one of a round to finish it. This has to come before the queue
        // is exchanged, as it may add to with_others_.
        finish(std::exchange(sent_before_, {}));
      }
    }
    if (total_) sync();
    // Ratings are sent for the whole library, even when there was no book to bring.
    if (ratings && std::ranges::any_of(library_.books, [](const auto& book) { return book.rating.has_value(); }))
      bring_ratings();
    tell(CalibreStage::done);
    return report_;
  }

 private:
  struct Next {
    const calibre::Book* from;
    std::size_t file = 0;  // of its files
  };
  // An aggregate of its two bases, filled in this order by {imported, next}.
  struct Sent : Imported, Next {};

  void go_on() const {
    core::check(service_.stop);
    context_.accounts.check(account_);
  }

  void tell(CalibreStage stage, std::optional<std::string> title = {}) const {
    go_on();
    // A book counts only when it is applied or given up, not when it is uploaded or goes on to its
    // next file, so the sum reaches total_ just once the queue is done.
    const auto done = report_.added + report_.matched + static_cast<std::uint32_t>(report_.failed.size());
    on_progress_({stage, done, total_, std::move(title)});
  }

  void fail(const calibre::Book& book, std::string why) {
    report_.failed.push_back({book.metadata.title, std::move(why)});
  }

  // The book may have another that is whole.
  void fail_file(Next book, std::string why) {
    // The argument is a copy that moves on to the next file. With two files, a fault in file 0
    // queues file 1, and a fault in file 1 reports the book with that last reason.
    if (++book.file == book.from->files.size()) return fail(*book.from, std::move(why));
    with_others_.push_back(book);
  }

  // Tries again while the service is out of reach.
  template <class Step>
  auto patiently(const Step& step) const {
    // The deadline is set once for all tries. A step may run several times, so it has to bear
    // repeating; a failure other than being away goes straight to the caller.
    for (const auto end = context_.clock.now() + patience;;) {
      go_on();
      try {
        return step();
      } catch (const Failure& failure) {
        if (!is_away(failure) || context_.clock.now() > end) throw;
      }
      context_.clock.sleep(between_looks, service_.stop);
    }
  }

  void sync() const {
    patiently([&] { context_.sync->pass([](model::Progress) {}, service_.stop); });
  }

  void bring(std::span<const Next> chunk) {
    std::vector<Sent> sent;
    std::exception_ptr full;  // the books that did fit still get their details
    for (const Next& book : chunk) {
      tell(CalibreStage::uploading, book.from->metadata.title);
      try {
        const fs::path& file = book.from->files[book.file].path;
        const auto note = [&](const std::string& digest) {
          // Noted by digest so that the details can still be applied if this run stops after the
          // upload.
          CalibreCopy copy = details(*book.from);
          copy.was_here = own_files_.contains(digest);
          account_.cache->owe({{owed(OwedKind::calibre_copy, digest, json::encode(copy))}});
        };
        const auto import = [&] {
          return import_file(context_, account_, file, [](model::Progress) {}, service_.stop, note);
        };
        sent.push_back({patiently(import), book});
      } catch (const Failure& failure) {
        // A lost sign-in ends the run at once and a full quota ends the sending. Invalid input is
        // the fault of this file, so another may do; any other failure gives up the book.
        const ErrorCategory why = failure.error().category;
        if (why == ErrorCategory::unauthenticated) throw;
        if (why == ErrorCategory::quota_exceeded) {
          full = std::current_exception();
          break;
        }
        if (why == ErrorCategory::invalid_input)
          fail_file(book, readable(failure.error()));
        else
          fail(*book.from, readable(failure.error()));
      }
    }
    // Finishes the former chunk and keeps this one for later: the first call finishes nothing, the
    // second finishes chunk 1 while the service reads chunk 2.
    finish(std::exchange(sent_before_, std::move(sent)));
    if (!full) return;
    // With the quota full no further chunk comes, so this one is finished now, before the failure
    // ends the run.
    finish(std::exchange(sent_before_, {}));
    std::rethrow_exception(full);
  }

  void finish(std::vector<Sent> sent) {
    if (sent.empty()) return;
    tell(CalibreStage::applying);
    const std::vector<Sent> ready = wait_for_service(std::move(sent));
    // Only a book that is here can be edited, with what its file says, and what the reader has set elsewhere.
    const auto is_behind = [&](const Sent& book) {
      const auto here = account_.cache->book(book.book_id);
      return book.deduplicated || !here || here->status == "pending";
    };
    if (std::ranges::any_of(ready, is_behind)) sync();
    if (!ready.empty()) start_prefetch(context_);  // their covers come while other books are still to be sent
    for (const Sent& book : ready) {
      tell(CalibreStage::applying, book.from->metadata.title);
      // Waits without the run's stop, because the edit holds references to this object and to book
      // until it ends.
      context_.edits.start([&](const core::Stop&) { apply(book); }).wait({});
    }
    sync();
  }

  // Nothing: the book is gone. While the service can't be asked, it counts as busy.
  std::optional<model::BookStatus> status(const Sent& book) const try {
    const auto record = service_.worded(Errors::plain).ask_if_there(api_client::fetch_book(book.book_id));
    return record ? std::optional(record->status) : std::nullopt;
  } catch (const Failure& failure) {
    // Asking again wouldn't bring back a sign-in. Other failures are left to the deadline in
    // wait_for_service().
    if (failure.error().category == ErrorCategory::unauthenticated) throw;
    return model::BookStatus::pending;
  }

  // The books whose files it could read.
  std::vector<Sent> wait_for_service(std::vector<Sent> waiting) {
    std::vector<Sent> ready;
    const auto begun = context_.clock.now();
    for (bool is_over = false;;) {
      // Walks over the old list while books that are still busy go into the emptied one. As long
      // as the first of 8 is being read, a round asks one question, not eight.
      for (Sent& book : std::exchange(waiting, {})) {
        go_on();
        // The others are asked for once the first is read.
        const auto now = waiting.empty() || is_over ? status(book) : model::BookStatus::pending;
        if (now == model::BookStatus::failed) {
          fail_file(book, "the server couldn't read the file");
        } else if (now) {
          (now == model::BookStatus::ready ? ready : waiting).push_back(book);
        } else {
          fail(*book.from, "removed from the library meanwhile");
        }
      }
      if (waiting.empty() || is_over) break;
      const auto waited = context_.clock.now() - begun;
      // Sleeps a quarter of the time waited so far, within the two limits: 250 ms at first, 1 s
      // after 4 s, and 2 s from 8 s on.
      context_.clock.sleep(std::clamp(waited / 4, first_look, between_looks), service_.stop);
      // Being over doesn't end the loop here: one last round asks for each book that is left,
      // whatever the state of the first.
      is_over = context_.clock.now() > begun + patience;
    }
    // These get no note under their keys from this run, so a later import can take them up again.
    for (const Sent& book : waiting) fail(*book.from, "the server took too long to read it; import again to finish");
    return ready;
  }

  CalibreCopy details(const calibre::Book& from) const { return calibre_copy(book_key(key_, from), from, columns_); }

  // The count and the note come after the details, so a book whose details failed is reported and
  // stays to be brought. A deduplicated one gets its note too, under its own key.
  void apply(const Sent& book) {
    try {
      report_.marked_read += apply_calibre(account_, context_.clock, details(*book.from), book.book_id);
    } catch (const Failure& failure) { return fail(*book.from, readable(failure.error())); }
    ++(book.deduplicated ? report_.matched : report_.added);
    account_.cache->set_meta(book_key(key_, *book.from), book.book_id.text());
  }

  void bring_ratings() {
    tell(CalibreStage::ratings);
    const ImportedRatings ratings = import_ratings(service_, ratings_csv(library_.books));
    report_.ratings_import_id = ratings.import;
    report_.ratings_added = ratings.added;
    report_.ratings_note = ratings.note;
    // Without a rate limit nothing is left waiting, and the two fields below keep their defaults.
    if (!ratings.rate_limit) return;
    report_.ratings_waiting = ratings.rate_limit->remaining;
    report_.ratings_retry_after_secs = ratings.rate_limit->retry_after;
  }

  const Asking& service_;
  const calibre::Library& library_;
  const calibre::ReadColumns& columns_;
  const OnProgress& on_progress_;
  // This and the next two members are initialised from those above, so their order matters.
  const Context& context_ = service_.context;
  service::Account& account_ = *service_.account;
  const std::string key_ = library_key(library_);
  std::uint32_t total_ = 0;
  std::set<std::string> own_files_;  // by their digests: in the library before any import
  std::vector<Sent> sent_before_;    // and not finished yet
  std::vector<Next> with_others_;    // books of which a file was damaged
  CalibreImportReport report_;
};

class Calibre final : public interface::CalibreClient {
 public:
  explicit Calibre(const Context& context) : context_(context) {
    std::error_code stays;
    // The error code keeps a folder that can't be removed from making the constructor throw.
    fs::remove_all(scratch_, stays);  // what a killed program has left there
  }

  std::vector<model::CalibreCandidate> findCalibreLibraries() override {
    // calibre's own variable wins and is taken as it stands; the other two get "calibre" appended,
    // as in ~/.config/calibre.
    const fs::path usual = folder_in("XDG_CONFIG_HOME").value_or(home() / ".config") / "calibre";
    return soon([config = folder_in("CALIBRE_CONFIG_DIRECTORY").value_or(usual), home = home()] {
      return calibre::discover(config, home);
    });
  }

  bool canRead(const fs::path& library) override {
    return soon([database = library / "metadata.db"] { return access(database.c_str(), R_OK) == 0; });
  }

  fs::path home() override {
    // Without HOME the user database decides, and without an entry there the root folder.
    if (const auto folder = folder_in("HOME")) return *folder;
    const passwd* const user = getpwuid(getuid());
    return user ? user->pw_dir : "/";
  }

  core::Call<CalibreLibraryInfo> calibreLibraryInfo(fs::path library) override {
    return {context_.workers, [=, this](const core::Stop& stop) {
              const auto account = context_.accounts.current();
              return summary(*account, open(library, stop));
            }};
  }

  core::Call<CalibreImportReport> importCalibreLibrary(fs::path library, model::CalibreReadColumns columns,
                                                       bool ratings, OnProgress on_progress) override {
    return asking(context_, [=, this](const Asking& service) {
      // Held until the lambda returns, so a second import waits here before it opens its library.
      const auto alone = one_import_.enter(service.stop);
      try {
        // The opened library is a temporary that lives to the end of this full expression, and so
        // through run(), which is why Import may refer to it.
        CalibreImportReport report = Import(service, open(library, service.stop), columns, on_progress).run(ratings);
        start_prefetch(context_);
        return report;
      } catch (...) {
        // A run that failed may have brought books before that, and these need covers too.
        start_prefetch(context_);
        throw;
      }
    });
  }

 private:
  calibre::Library open(const fs::path& library, const core::Stop& stop) const {
    return calibre::open(library, scratch_, stop);
  }

  const Context context_;
  const fs::path scratch_ = context_.core.configuration.data_folder / "scratch";
  core::Gate one_import_;  // a stopped one may not have ended when the next begins
};

}  // namespace

std::unique_ptr<interface::CalibreClient> make_calibre(const Context& context) {
  return std::make_unique<Calibre>(context);
}

}  // namespace features
