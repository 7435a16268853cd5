/*
 * Puts books of the library on a connected reader, renews single copies there and deletes books
 * from it. Each book is prepared in a format that the reader takes, converted and retitled where
 * needed, then put over its old copy or beside it, and linked so that later listings know it. What
 * was read and marked in copies that are to be replaced or deleted is taken in first. In a send or
 * delete of several books an error of one becomes its own result, while a lost connection ends the
 * job. After a send the reader is listed again, even if the send broke off.
 */
#include "core/features/devices/send.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/base/files.h"
#include "core/convert/convert_file.h"
#include "core/convert/retitle.h"
#include "core/devices/volume/naming.h"
#include "core/features/devices/library_files.h"
#include "core/features/devices/presence.h"
#include "core/features/devices/progress.h"
#include "core/features/library/covers.h"

namespace features {
namespace {

using core::Id;
using devices::DeviceError;
using model::BookFormat;
using Phase = model::Progress::Phase;

constexpr std::uint64_t largest_cover = 32 << 20;
constexpr std::uint64_t most_coming = 64 << 20;  // bytes of books that a pulled cable may cost

std::string converted(const LibraryFile& file, const BookFormat& to, const DeviceReport& report,
                      const core::Stop& stop) try {
  const devices::Report tell = reporting(report, Phase::converting);
  tell(0, 100);
  std::uint64_t told = 0;
  const auto progress = [&](float part) {
    // Held to 99, as 100 is told only when the converted bytes are there. A part of 0.426 gives
    // 42; zero, negative or undefined values give 0.
    const auto percent = static_cast<std::uint64_t>(part > 0 ? std::min(part * 100, 99.f) : 0);
    // Stores the new percent and compares the old one in one step, so that many small steps within
    // a percent make a single report.
    if (std::exchange(told, percent) != percent) tell(percent, 100);
  };
  std::string bytes = convert::convert_file(file.path, file.format, to, progress, stop);
  tell(100, 100);
  return bytes;
} catch (const core::FileError& error) {
  throw DeviceError::io("the library file can't be read: " + error.error().message);
} catch (const core::Failure& error) {
  throw DeviceError::io("conversion failed: " + std::string(error.what()), core::Cause::conversion_failed);
}

std::unique_ptr<devices::BookSource> opened(const LibraryFile& file) try {
  return devices::file_source(file.path);
} catch (const DeviceError& error) {
  // The cached file belongs to the library, not to the reader. As a plain Failure it becomes a
  // library problem in problem_with().
  throw core::Failure(core::ErrorCategory::internal, "the cached file can't be read: " + error.error().message);
}

std::optional<std::string> stored_cover(service::Account& account, const Id& book) {
  std::optional<std::string> cover;
  // The full cover is tried first; the thumbnail stands in when there is no path for it or it
  // can't be read. If both fail, the book goes without a cover.
  for (const auto size : {interface::CoverSize::cover, interface::CoverSize::thumbnail}) {
    const auto path = cover_path(account, book, size);
    if (path && devices::attempt([&] { cover = core::read_file(*path, largest_cover); })) break;
  }
  return cover;
}

// A book goes under the names that it has in the library, or as it is where they can't be written into it. A Kindle's
// driver does that by itself.
std::shared_ptr<devices::BookSource> named(std::shared_ptr<devices::BookSource> source, const BookFormat& format,
                                           const model::BookMetadata& names, const core::Stop& stop) {
  const auto retitled = format == BookFormat::epub || format == BookFormat::kepub ? convert::retitled_epub
                        : format == BookFormat::pdf                               ? convert::retitled_pdf
                                                                                  : nullptr;
  // Retitling needs the whole book in memory, so a larger one goes unchanged, as do formats that
  // have no function here.
  if (!retitled || source->size() > devices::largest_in_memory) return source;
  std::optional<std::string> book;
  devices::only_log("qvl_core::devices", "a book keeps the names in its file",
                    [&] { book = retitled(devices::read_all(*source, stop), names); });
  if (book) return devices::bytes_source(*std::move(book));
  // The try has read the source, maybe to its end. Without the rewind the sending would start from
  // there.
  source->rewind();
  return source;
}

// Reads the source to its end and sets it back to the start, since the same source is sent
// afterwards.
core::Digest digest_of(devices::BookSource& source, const core::Stop& stop) {
  core::Blake3 digest;
  for (std::string_view chunk; !(chunk = source.read(stop)).empty();) digest.add(chunk);
  source.rewind();
  return digest.digest();
}

// A converted book goes from memory, where the converter has made it. `old` is its copy on the reader, if there is one.
devices::SendRequest prepare_file(DeviceJob& job, service::Account& account, const Id& book,
                                  const std::optional<model::DeviceBook>& old, model::StorageId storage,
                                  const DeviceReport& report) {
  const LibraryFile file = file_to_send(account, book);
  const auto format = route(job.device().capabilities().formats, file.format);
  // Settled before the file is opened or converted, so a format that the reader can't take costs
  // no work.
  if (!format) throw DeviceError::format_rejected(file.format);
  std::shared_ptr<devices::BookSource> source =
      *format == file.format ? opened(file) : devices::bytes_source(converted(file, *format, report, job.stop()));
  std::optional<devices::SendRequest::Original> original;
  // Has to be taken before the names are written in: this is the digest of the book as the library
  // or the converter gives it, while the one below is of the bytes that are sent.
  if (old) original = {old->path, digest_of(*source, job.stop())};
  source = named(std::move(source), *format, file.book.metadata, job.stop());

  const core::Digest digest = digest_of(*source, job.stop());
  // A book with an old copy goes to that copy's storage, whichever storage was asked for.
  return {old ? old->storage : storage,
          *format,
          file.book.metadata,
          std::move(source),
          digest,
          book.text(),
          stored_cover(account, book),
          std::move(original)};
}

// Runs `work`, and lists the reader after it. Cancelled work has left books there too: then a job of its own lists.
template <class Work>
auto with_new_listing(DeviceService& service, const std::shared_ptr<OpenDevice>& reader, DeviceJob& job,
                      const Work& work) {
  // A listing that fails is only logged, because the books are on the reader all the same and the
  // work's result must stand.
  const auto look = [&service](DeviceJob& job) {
    job.settle();
    devices::only_log("qvl_core::devices", "device not listed after a send", [&] { list_books(service, job, {}); });
  };
  try {
    auto result = work();
    look(job);
    return result;
  } catch (...) {
    if (!reader->is_gone()) {
      // The job's own stop may be what ended the work, so the listing gets a job with the worker's
      // stop. The shared pointer keeps the reader alive until then.
      service.context.workers.start([&service, reader, look](const core::Stop& stop) {
        DeviceJob next(service, reader, stop);
        look(next);
      });
    }
    throw;
  }
}

void expect(const DeviceJob& job, bool model::Capabilities::* what) {
  const model::Capabilities can = job.device().capabilities();
  if (!(can.*what)) throw DeviceError::not_allowed(can.mode);
}

// The books of these that are on the reader already.
std::map<Id, model::BookDevicePresence> copies_on(DeviceService& service, DeviceJob& job,
                                                  const std::vector<Id>& books) {
  // Without a listing, copies on the reader couldn't be found. If this one fails too, the send
  // still goes on with what is known.
  if (!job.reader().books())
    devices::only_log("qvl_core::devices", "device not listed before a send", [&] { list_books(service, job, {}); });
  std::map<Id, model::BookDevicePresence> copies;
  for (model::BookDevicePresence& copy : presence(service, books, job.stop()))
    if (copy.device_id == job.reader().usb.key && copy.device_key) copies.emplace(copy.book_id, std::move(copy));
  return copies;
}

// Under the old name, so that the reader keeps the place and the notes.
model::DeviceSendOutcome write_over(DeviceService& service, DeviceJob& job, const model::DeviceBook& old,
                                    const Id& book, const devices::SendRequest& request,
                                    const devices::Report& report) {
  const model::SentBook sent = job.device().replace_book(old, request, report, job.stop());
  const std::string& device = job.reader().info.stable_id;
  // The reader may give the new file another key. The link of the old one would then point to a
  // file that has been replaced.
  if (sent.device_key != old.device_key) service.store.remove_link(device, old.device_key);
  service.store.save_link(device, sent.device_key, {book, request.metadata});
  return {book, sent.device_key, sent.already_present};
}

// Onto the storage that was asked for or, when that is full, onto one that is not.
model::SentBook send_new(DeviceJob& job, devices::SendRequest request, const devices::Report& report) {
  // A copy, so that the lock isn't held during a long send and the iterator stays valid whatever
  // happens to the reader's own list.
  std::vector<model::StorageInfo> others = job.reader().known.lock()->storages;
  std::erase_if(others, [&](const auto& storage) { return storage.read_only || storage.id == request.storage; });
  for (auto next = others.begin();; ++next) {
    try {
      return job.device().send_book(request, report, job.stop());
    } catch (const DeviceError& error) {
      // Only a full storage leads to the next one. With A asked for, B read-only and C writable, A
      // is tried, then C, and the error of C is thrown if that is full as well.
      if (error.kind != DeviceError::Kind::no_space || next == others.end()) throw;
    }
    request.storage = next->id;
    // The failed try may have read part of the source.
    request.source->rewind();
  }
}

// Over the old copy where that can be replaced and is no file that somebody else has put there, else beside it. A link
// of a book that is there only when the reader has settled goes to `coming`.
model::DeviceSendOutcome put(DeviceService& service, DeviceJob& job, const Id& book,
                             const std::optional<model::DeviceBook>& old, bool is_own,
                             const devices::SendRequest& request, const devices::Report& report, DeviceLinks& coming) {
  const std::string& reader = job.reader().info.stable_id;
  const model::Capabilities can = job.device().capabilities();
  if (old && is_own && can.replace_books) {
    try {
      return write_over(service, job, *old, book, request, report);
    } catch (const DeviceError& error) {  // another format, or protected
      // For these two the book is sent beside the old copy instead. Any other error is thrown, as
      // a second way wouldn't help.
      if (error.kind != DeviceError::Kind::format_rejected && error.kind != DeviceError::Kind::unsupported) throw;
    }
  }
  // With an old copy only that copy's storage is tried, and if it is full, that is the book's
  // error. Only a book without one tries the other storages.
  const model::SentBook sent =
      old ? job.device().send_book(request, report, job.stop()) : send_new(job, request, report);
  if (sent.is_coming)
    coming[sent.device_key] = {book, request.metadata};
  else
    service.store.save_link(reader, sent.device_key, {book, request.metadata});
  // Where only a file's name tells of its book, a new title has made another file. The old one goes as it was sent; a
  // reader may have written notes into it since.
  if (old && !can.read_books && old->device_key != sent.device_key) {
    // Only a file of our own is deleted. If that fails the send still counts, and the link stays
    // because the file is still there.
    if (is_own && devices::attempt([&] { job.device().delete_book(*old, job.stop()); }))
      service.store.remove_link(reader, old->device_key);
  }
  return {book, sent.device_key, sent.already_present};
}

// `copy` is what is known to be on the reader. It stays when nothing has changed.
model::DeviceSendOutcome send_one(DeviceService& service, DeviceJob& job, service::Account& account, const Id& book,
                                  const model::BookDevicePresence* copy, const MatchedListing& listing,
                                  model::StorageId storage, const DeviceReport& report, const devices::Report& of_book,
                                  DeviceLinks& coming) {
  OpenDevice& reader = job.reader();
  auto old = copy ? listed_book(reader, *copy->device_key) : std::nullopt;
  // A copy that may not be edited is left alone: the book is then sent like one that the reader
  // doesn't have.
  if (old && model::edit_access(*old, reader.info.kind)) old.reset();
  const auto known = account.cache->book(book);
  const Id former = old ? listing.former_book(*old) : Id();
  // Nothing is sent only if all of this holds: the copy is up to date, isn't linked to a former
  // book, the library's book isn't protected and the names still match. So a changed title alone
  // is enough to send the book again.
  if (old && !former && known && !known->protection && copy->state == model::DevicePresenceState::on_device &&
      devices::match_key(old->metadata) == devices::match_key(known->metadata))
    return {book, old->device_key, true};

  devices::SendRequest request = prepare_file(job, account, book, old, storage, report);
  // `original` is filled here, because `former` is set only when there is an old copy, and
  // prepare_file() fills it in that case.
  if (former) request.original->former_id = former.text();
  // Allowed here because send_books() settles such books together and stores their links
  // afterwards.
  request.may_wait = true;
  return put(service, job, book, old, old && listing.is_own(*old), request, of_book, coming);
}

// What went wrong with one book. Throws what ends the job for all.
template <class Work>
std::optional<model::DeviceProblem> problem_with(const DeviceJob& job, const Work& work) {
  // Outside the try, so that a stop ends the job for all books and isn't taken for a problem of
  // this one.
  job.check();
  try {
    job.run(work);
    return {};
  } catch (const DeviceError& error) {
    // Without the reader no other book can succeed, so this is not kept as one book's problem.
    if (error.kind == DeviceError::Kind::disconnected) throw;
    return model::device_problem(error.kind, error.error().message, error.error().cause);
  } catch (const core::Failure& failure) { return model::library_problem(failure.error()); }
}

}  // namespace

std::vector<model::DeviceSendOutcome> send_books(DeviceService& service, const std::string& id,
                                                 const std::vector<Id>& books, model::StorageId storage,
                                                 const DeviceReport& report, const core::Stop& stop) {
  const auto account = service.context.accounts.current();
  const auto reader = service.reader(id);
  DeviceJob job(service, reader, stop);
  expect(job, &model::Capabilities::send_books);

  std::vector<std::uint64_t> sizes;
  std::uint64_t total = 0, done = 0;
  for (const Id& book : books) {
    const auto known = account->cache->book(book);
    // Each book gets an entry, even one that is unknown or without a size, which counts 0. The
    // loop below relies on that when it finds a book's size by its position.
    total += sizes.emplace_back(known ? std::max<std::int64_t>(known->size.value_or(0), 0) : 0);
  }

  const auto copies = copies_on(service, job, books);
  const MatchedListing listing(service, job.reader(), *account, job.stop());
  std::vector<model::DeviceBook> replaced;
  // Only copies that will be written over matter here: those that are out of date and those linked
  // to a former book.
  for (const auto& [book, copy] : copies)
    if (auto old = listed_book(*reader, *copy.device_key);
        old && (copy.state == model::DevicePresenceState::update_available || listing.former_book(*old)))
      replaced.push_back(*std::move(old));
  // Comes before the first send: if it throws, nothing on the reader has changed yet.
  take_in_first(service, job, account, replaced);
  return with_new_listing(service, reader, job, [&] {
    std::vector<model::DeviceSendOutcome> outcomes;
    DeviceLinks coming;
    std::uint64_t coming_size = 0;
    // Lets the reader finish the books that are still on their way, and stores their links only
    // when that went well. If it didn't, just the books in `coming` get the problem; those settled
    // earlier keep their results, since `coming` is emptied each time.
    const auto settle = [&] {
      if (!coming.empty() && report) report({Phase::finishing, 0, {}});
      const auto problem = problem_with(job, [&] { job.device().settle(job.stop()); });
      for (model::DeviceSendOutcome& outcome : outcomes)
        if (problem && coming.contains(outcome.device_key.value_or("")))
          outcome = {.book_id = outcome.book_id, .problem = problem};
      if (!problem) service.store.save_links(reader->info.stable_id, coming);
      coming.clear(), coming_size = 0;
    };
    // The number of outcomes so far is the position of the book in hand, so its size has to be
    // taken before its outcome is added.
    for (const Id& book : books) {
      // A book counts as its file in the library does, whatever a conversion makes of it.
      const std::uint64_t size = sizes[outcomes.size()];
      const devices::Report of_all = reporting(report, Phase::transferring, done, total);
      const auto of_book = [&](std::uint64_t sent, std::uint64_t all) {
        // Scales what is sent to the size in the library. If 2 MB there became 3 MB by conversion,
        // 1.5 MB sent count as 1 MB. When no size is known, the bytes are reported as they are.
        const double part = all ? std::min(static_cast<double>(sent) / static_cast<double>(all), 1.0) : 0;
        of_all(total ? static_cast<std::uint64_t>(part * static_cast<double>(size)) : sent, all);
      };
      // The reference holds for this round only, as the next emplace_back may move the outcomes.
      model::DeviceSendOutcome& outcome = outcomes.emplace_back(book);
      outcome.problem = problem_with(job, [&] {
        const auto copy = copies.find(book);
        outcome = send_one(service, job, *account, book, copy == copies.end() ? nullptr : &copy->second, listing,
                           storage, report, of_book, coming);
      });
      // Failed and skipped books count in full too, so that the sum still reaches the total.
      done += size;
      // The size adds up only while something is on its way. Three such books of 30, 30 and 10 MiB
      // make 70 and are settled after the third.
      if (!coming.empty() && (coming_size += size) >= most_coming) settle();
    }
    // For what is left below the limit. Without it the last books would get no links.
    settle();
    return outcomes;
  });
}

model::DeviceSendOutcome update_on_device(DeviceService& service, const std::string& id, const std::string& key,
                                          const Id& book, const DeviceReport& report, const core::Stop& stop) {
  const auto account = service.context.accounts.current();
  const auto reader = service.reader(id);
  if (!reader) throw DeviceError(DeviceError::Kind::disconnected);
  const auto old = listed_book(*reader, key);
  if (!old) throw not_listed();
  if (const auto refusal = model::edit_access(*old, reader->info.kind))
    throw core::Failure(core::ErrorCategory::forbidden, *refusal);

  DeviceJob job(service, reader, stop);
  if (!job.device().capabilities().replace_books) throw DeviceError(DeviceError::Kind::unsupported);
  // Prepared before anything else is done, so a conversion that fails leaves the reader and the
  // library as they were.
  const devices::SendRequest request =
      job.run([&] { return prepare_file(job, *account, book, old, old->storage, report); });
  take_in_first(service, job, account, {*old});
  // Asked while the old file and its link are still there, since put() may change both.
  const bool is_own = MatchedListing(service, *reader, *account, job.stop()).is_own(*old);
  return with_new_listing(service, reader, job, [&] {
    return job.run([&] {
      DeviceLinks none;
      return put(service, job, book, old, is_own, request, reporting(report, Phase::transferring), none);
    });
  });
}

std::vector<model::DeviceDeleteFailure> delete_books(DeviceService& service, const std::string& id,
                                                     const std::vector<std::string>& keys, const core::Stop& stop) {
  const auto account = service.context.accounts.current();
  DeviceJob job(service, id, stop);
  expect(job, &model::Capabilities::delete_books);
  OpenDevice& reader = job.reader();
  std::vector<model::DeviceBook> books;
  // Keys that aren't listed are passed over here, and come back as failures from the loop below.
  for (const std::string& key : keys)
    if (auto book = listed_book(reader, key)) books.push_back(*std::move(book));
  take_in_first(service, job, account, books);

  std::set<std::string> gone;
  // Takes the deleted books out of the last listing without listing the reader anew. It runs on
  // both ways out, so that books already gone don't stay listed when the job breaks off.
  const auto strike_off = [&] {
    if (gone.empty()) return;
    // Others may hold the shared list, so a changed copy takes its place instead of the list being
    // altered under them.
    auto left = std::make_shared<OpenDevice::Books>(*reader.books());
    std::erase_if(*left, [&](const model::DeviceBook& book) { return gone.contains(book.device_key); });
    {
      // The lock covers just the exchange and ends before service.changed(), so whoever that wakes
      // doesn't meet it held here.
      auto known = reader.known.lock();
      known->books = std::move(left);
      for (const std::string& key : gone) known->progress.erase(key);
    }
    service.changed();
    job.settle();
  };

  std::vector<model::DeviceDeleteFailure> failures;
  try {
    for (const std::string& key : keys) {
      const auto problem = problem_with(job, [&] {
        const auto book = listed_book(reader, key);
        if (!book) throw not_listed();
        job.device().delete_book(*book, job.stop());
        service.store.remove_link(reader.info.stable_id, key);
        // Reached only when the delete hasn't thrown, so a book that is still on the reader stays
        // in the listing.
        gone.insert(key);
      });
      if (problem) failures.push_back({key, *problem});
    }
  } catch (...) {
    strike_off();
    throw;
  }
  strike_off();
  return failures;
}

}  // namespace features
