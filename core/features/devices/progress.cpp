/*
 * Turns the raw positions that a reader tells into percent, end and time of last reading, and
 * records them in the library through the service's edits. Facts of one pass go two ways: with
 * pending marks added they are shown for the reader, without them they go into the library.
 * Recording decides whether a place is new, whether it is worth an event in the log, and whether
 * the book's status changes. Highlights are read and matched to library books within a job, then
 * captured. Before a change on the reader, take_in_first does both and stops the change if either
 * fails.
 */
#include "core/features/devices/progress.h"

#include <algorithm>
#include <cmath>

#include "core/base/files.h"
#include "core/base/time.h"
#include "core/features/devices/library_files.h"
#include "core/features/highlights/capture.h"
#include "core/features/library/library.h"
#include "core/features/reading/auto_status.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/sync.h"
#include "core/formats/error.h"
#include "core/formats/pdf/metadata.h"
#include "core/model/devices/connected.h"
#include "core/model/devices/listing.h"
#include "core/model/reading/board.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"

namespace features {
namespace {

using core::Id;
using devices::DeviceError;
using model::PositionUnit;
using model::ProgressFacts;
using Facts = std::map<std::string, ProgressFacts>;

constexpr float end_percent = 98;  // the rest is mostly the publisher's
// 2007. A reader that is never online begins again at 1970 when its battery was empty.
constexpr std::uint64_t earliest_time = 1'167'609'600'000;

// --- From positions to percent

std::optional<std::uint64_t> extent(const model::RawProgress& raw, const LibraryCopy& copy) {
  // The number that positions are divided by, or nothing. What the reader tells goes before what
  // the library's file tells.
  if (!raw.unit) return {};
  if (raw.unit == PositionUnit::page) return raw.page_count ? raw.page_count : copy.page_count;
  if (raw.length.value_or(0)) return raw.length;
  // The library's text lengths hold only for the same file, so the reader's identity must be the
  // copy's ASIN. An opaque position has no length to be measured against.
  if (raw.unit == PositionUnit::opaque || !raw.identity || raw.identity != copy.text.asin) return {};
  // Offsets are measured in the KF8 text, the remaining unit in the MOBI7 text; a file may have
  // both, with different lengths.
  return raw.unit == PositionUnit::text_offset ? copy.text.kf8 : copy.text.mobi7;
}

std::optional<std::uint64_t> value_of(const std::optional<model::DevicePosition>& position) {
  return position ? position->value : std::nullopt;
}

// --- Asking the reader

ProgressFacts facts_of(const model::ReadingStateUpdate& state) {
  const bool is_opened = state.status != model::ReadStatus::unread,
             is_finished = state.status == model::ReadStatus::finished;
  // An unread book at 0 gets no percent at all, so that it doesn't look like one opened at its
  // start.
  return {.percent = is_opened || state.percent > 0 ? state.percent : std::nullopt,
          .last_read = state.last_read,
          .opened = is_opened,
          .reached_end = is_finished,
          .finished = is_finished};
}

LibraryCopy copy_if_needed(service::Account& account, const std::optional<Id>& book, const model::RawProgress& raw) {
  LibraryCopy copy;
  // Reading a whole file is costly, so it happens only when a length could help: the last test
  // asks extent with an empty copy, and stops if the reader's own numbers are enough.
  if (!book || !raw.opened || !raw.unit || raw.unit == PositionUnit::opaque || extent(raw, copy)) return copy;
  devices::attempt([&] {
    if (const auto file = cached_file(account, *book))
      copy = LibraryCopy::from_bytes(core::read_file(*file, formats::input_file.most));
  });
  return copy;
}

std::optional<ProgressFacts> facts_of(const model::DeviceBook& book, const std::optional<model::RawProgress>& told,
                                      service::Account& account, const std::optional<Id>& library_book) {
  // What the driver told for this book goes before the state that came with the listing.
  if (told) return compute_progress(*told, copy_if_needed(account, library_book, *told));
  return book.reading ? std::optional(facts_of(*book.reading)) : std::nullopt;
}

Facts read_facts(const DeviceJob& job, service::Account& account, const MatchedListing& listing,
                 const OpenDevice::Books& books) {
  Facts facts;
  for (const model::DeviceBook& book : books) {
    const auto told = ask_progress(job, book);
    // The match only serves to find a file for missing lengths, so it is skipped when the driver
    // told nothing.
    const auto copy_of = told ? listing.match(book).sure() : std::nullopt;
    // A book of which nothing is known gets no entry, and record_facts passes over it.
    if (auto read = facts_of(book, told, account, copy_of)) facts.emplace(book.device_key, *std::move(read));
  }
  return facts;
}

// As the reader will have it once it is ejected: a mark that is older than what was read since does not get there.
Facts with_marks(Facts facts, DeviceStore& store, const std::string& reader) {
  devices::attempt([&] {
    for (const devices::PendingEntry& entry : store.take_for(reader)) {
      const auto* state = std::get_if<model::ReadingStateUpdate>(&entry.op);
      // A book without facts gets an empty entry here; its missing time is never later than the
      // mark's, so the mark fills it.
      ProgressFacts* const read = state ? &facts[entry.device_key] : nullptr;
      // Read at 12:00 and marked at 11:00 keeps what was read; at equal times the mark wins.
      if (read && !(read->last_read > state->last_read)) *read = facts_of(*state);
    }
  });
  return facts;
}

// --- Recording in the library

SourceIds source_of(const OpenDevice& reader, const service::Account& account) {
  return source_device_ids(reader.info.vendor, reader.usb.serial, reader.info.stable_id,
                           device_id_salt(*account.cache));
}

std::string source_kind(model::DeviceKind kind) {
  switch (kind) {
    case model::DeviceKind::generic_msc: return "reader";
    case model::DeviceKind::kobo: return "kobo";
    case model::DeviceKind::android_mtp: return "android";
    case model::DeviceKind::kindle_msc:
    case model::DeviceKind::kindle_mtp: return "kindle";
  }
  return {};
}

std::optional<model::ReadingProgress> wire_reading(const ProgressFacts& facts, const std::string& source,
                                                   model::DeviceKind kind) {
  const auto time = core::parse_time(facts.last_read.value_or(""));
  // Nothing is recorded without a time that can be parsed, nor for a book that was neither opened
  // nor finished and has no percent.
  if (!time || !(facts.opened || facts.reached_end || facts.percent > 0)) return {};
  const bool has_percent = facts.percent && std::isfinite(*facts.percent);
  // A finished book without a usable percent counts as 100, an opened one as 0, and both are
  // called approximate. Times are parsed to milliseconds but written in seconds, hence the
  // division.
  return model::ReadingProgress{.percent = has_percent         ? std::clamp(*facts.percent, 0.f, 100.f)
                                           : facts.reached_end ? 100.f
                                                               : 0.f,
                                .approximate = facts.approximate || !has_percent,
                                .reached_end = facts.reached_end,
                                .source = source,
                                .source_kind = source_kind(kind),
                                .updated_at = core::utc_text(*time / 1000)};
}

// A reader tells its place again at each plugging. It may have been marked as finished there since. One that is older
// than what it told `before` is new only when its clock was ahead then.
bool is_new_place(const model::ReadingProgress& progress, const model::ReadingProgress& before, std::uint64_t now) {
  const auto time = core::parse_time(progress.updated_at), earlier = core::parse_time(before.updated_at);
  // The same time means the same place told again, unless the end is new.
  if (time == earlier) return progress.reached_end && !before.reached_end;
  // A later time is new. An older one is not, as long as the earlier time wasn't in the future and
  // this one is plausible. The shared return gives true for the first and false for the second.
  if (time >= earlier || (earlier <= now && time >= earliest_time)) return time > earlier;
  // From here the times can't be trusted, since one clock was ahead or was reset, so the content
  // decides.
  if (progress.reached_end || before.reached_end) return progress.reached_end != before.reached_end;
  // After 40 percent, 40.5 is the same place and 42 is a new one; so is 35, since going back
  // counts too.
  return progress.percent > 0 && std::abs(progress.percent - before.percent) >= 1;
}

bool belongs_into_log(const model::ReadingProgress& progress, std::vector<model::ReadingEvent> events,
                      const SourceIds& source) {
  // The events are a copy, so giving those of the former id the present one leaves the stored log
  // alone.
  for (model::ReadingEvent& event : events)
    if (event.source == source.former) event.source = source.id;
  return core::sync::is_worth_logging(progress, events);
}

// Whether the book's status has changed by it.
bool record_reading(service::Account& account, const core::Clock& clock, const Id& id, model::ReadingProgress progress,
                    const SourceIds& source, const std::string& device_name) {
  const auto book = account.cache->book(id);
  if (!book) return false;
  const model::BookReading reading = book_reading(account, id);
  // The last place told by this same reader; other readers have their own entry among the sources.
  const auto before = std::ranges::find(reading.sources, source.id, &model::ReadingProgress::source);
  const bool is_first = before == reading.sources.end();
  const std::uint64_t now = clock.unix_ms();
  // A Kindle tells the furthest place, which stays at the end while the book is read again.
  const bool only_was_at_end =
      !is_first && progress.source_kind == "kindle" && progress.reached_end && progress.percent < end_percent;
  // Must come before is_new_place, which compares the end as well. A Kindle that tells 30 percent
  // with the end reached becomes a plain 30 percent, with 100 kept as the furthest.
  if (only_was_at_end && (before->furthest_percent || model::is_read_again(reading, *before)))
    progress.reached_end = false, progress.furthest_percent = 100;
  if (!is_first && !is_new_place(progress, *before, now)) return false;
  std::uint64_t time = core::parse_time(progress.updated_at).value_or(0);
  // A time from a reset clock would sort before everything else, so the moment of recording stands
  // in for it.
  if (time < earliest_time) time = now, progress.updated_at = core::utc_text(now / 1000);

  // While the time of the newest place is still to come, nobody knows what was read after it: this goes beyond it.
  model::ReadingProgress place = progress;
  if (!is_first && core::parse_time(reading.progress->updated_at) > now)
    place.updated_at = core::sync::time_of_place(time, reading.progress);
  // The place may carry a time that is still to come; the event below gets its own.
  core::sync::Edits edits{core::sync::set_progress(id, place)};

  // An event is never dated later than now, even if the reader's clock is ahead.
  progress.updated_at = core::utc_text(std::min(time, now) / 1000);
  if (belongs_into_log(progress, account.cache->reading_events(id), source))
    edits.push_back(core::sync::create("reading_event", Id::at(now).text(), core::sync::progress_event(id, progress)));
  // Cleared only after the place and the event were made, so both keep the end; auto_status alone
  // sees the book as unfinished.
  if (only_was_at_end && before->reached_end)
    progress.reached_end = false;  // who looks something up was asked at the end
  const std::string& title = book->metadata.title;
  AutoStatus status = auto_status(account, clock, id, title, progress, device_name);
  // The edits of the status join those of the place and go to the cache in one call, and tell
  // follows once they are recorded.
  std::ranges::copy(status.edits, std::back_inserter(edits));
  if (status.prompt)
    status.prompt->message = "You reached the end of “" + title + "” on " + device_name + ". Mark it as read?";
  account.cache->record(std::move(edits));
  tell(account, status);
  return status.change.has_value();
}

// Adds up the outcome of one or more books, so that the caller can choose whether a failure
// matters.
struct Recorded {
  std::uint32_t changes = 0;   // of statuses
  std::exception_ptr failure;  // the last one: none keeps the others out

  void add(DeviceService& service, const OpenDevice& reader, service::Account& account, const Id& book,
           const model::ReadingProgress& progress, const SourceIds& source) {
    const std::string &name = reader.info.display_name, named = "reading.source_name." + source.id;
    try {
      // Written only when the name has changed, as this runs for each book.
      if (!name.empty() && account.cache->get_meta(named) != name) account.cache->set_meta(named, name);
      const auto record = [&](const core::Stop&) {  // between two edits of the reader, and overrules neither
        changes += record_reading(account, service.context.clock, book, progress, source, name);
      };
      // The edit works on references to this call's arguments and locals, so add must not return
      // before it is done.
      service.context.edits.start(record).wait({});
    } catch (const core::Failure& error) {
      core::log(core::Level::warn, devices_log, "device reading progress not recorded in the library",
                {{"error", error}});
      failure = std::current_exception();
    }
  }
};

Recorded record_facts(DeviceService& service, const OpenDevice& reader, service::Account& account,
                      const MatchedListing& listing, const Facts& facts, const core::Stop& stop) {
  const SourceIds source = source_of(reader, account);
  Recorded recorded;
  for (const model::DeviceBook& book : *listing.books) {
    core::check(stop);
    const auto read = facts.find(book.device_key);
    // Cheap tests go first: only a book with a progress worth recording is matched, and only a
    // sure match is recorded.
    const auto progress = read == facts.end() ? std::nullopt : wire_reading(read->second, source.id, reader.info.kind);
    const auto id = progress ? listing.match(book).sure() : std::nullopt;
    if (id) recorded.add(service, reader, account, *id, *progress, source);
  }
  return recorded;
}

// --- Highlights

struct Marks {
  HighlightCapture capture;
  std::shared_ptr<const MatchIndex> library;
};

Marks read_marks(DeviceService& service, DeviceJob& job, const service::Account& account, OpenDevice::Books books) {
  Marks marks{{.vendor = job.reader().info.vendor,
               .source = source_of(job.reader(), account),
               .annotations = job.run([&] { return job.device().annotations({}, job.stop()); }),
               .books = std::move(books)}};
  // Matches against the books that were just handed in, not against the reader's last listing, so
  // that the marks and their books belong together.
  const MatchedListing listing(service, job.reader(), account, job.stop(),
                               std::make_shared<const OpenDevice::Books>(marks.capture.books));
  for (const model::DeviceBook& book : marks.capture.books)
    if (const auto copy_of = listing.match(book).sure()) marks.capture.library_books.emplace(book.device_key, *copy_of);
  // Shared, because the capture needs the index after this listing is gone.
  marks.library = listing.library;
  return marks;
}

model::HighlightCaptureReport take_in(DeviceService& service, OpenDevice& reader, service::Account& account,
                                      const Marks& marks, const core::Stop& stop) {
  // Held until the return, so the note of the generation below is still within the pass.
  const auto pass = service.capturing.enter(stop);  // also after one that was cancelled a moment ago
  const auto report =
      capture_highlights(service.context.edits, account, service.context.clock, marks.capture, *marks.library, stop);
  // Set only after the capture has returned. If it throws, the note stays as it was and the next
  // call of take_in_new_marks tries again.
  reader.known.lock()->marks_in = account.generation;
  return report;
}

void take_in_new_marks(DeviceService& service, DeviceJob& job, service::Account& account) {
  OpenDevice& reader = job.reader();
  const auto books = reader.books();
  // Needs a first listing, and runs once for an account's generation: a new generation takes the
  // marks in again.
  if (books && reader.known.lock()->marks_in != account.generation && job.device().capabilities().read_annotations)
    take_in(service, reader, account, read_marks(service, job, account, *books), job.stop());
}

}  // namespace

LibraryCopy LibraryCopy::from_bytes(std::string_view file) {
  LibraryCopy copy;
  // The file's type isn't asked for: what fails as MOBI is tried as PDF. If that fails too the
  // copy stays empty, and extent finds no length in it.
  if (!devices::attempt([&] { copy.text = formats::mobi::text_lengths(file); }))
    devices::attempt([&] { copy.page_count = formats::pdf::read(file).second.page_count; });
  return copy;
}

ProgressFacts compute_progress(const model::RawProgress& raw, const LibraryCopy& copy) {
  // From here 0 stands for an unknown length, and percent_at then gives nothing instead of
  // dividing by it.
  const std::uint64_t total = extent(raw, copy).value_or(0);
  const auto percent_at = [&](std::optional<std::uint64_t> position) -> std::optional<float> {
    if (!position || !total) return {};
    __extension__ using Wide = unsigned __int128;
    // Pages count from 0 and a shown page counts as read: page 49 of 100 gives 50 percent. An
    // offset of 479 in 1000 gives 47, since the division drops the rest. The wide type keeps the
    // multiplication by 100 from overflowing, and a position behind the end is held at 100.
    const Wide behind = Wide(*position) + (raw.unit == PositionUnit::page);
    return static_cast<float>(std::min<Wide>(behind * 100 / total, 100));
  };
  const auto last = value_of(raw.last), furthest = value_of(raw.furthest);
  ProgressFacts facts{
      .percent = percent_at(last), .approximate = total && raw.unit == PositionUnit::location, .opened = raw.opened};
  auto furthest_percent = percent_at(furthest);
  // The reader's own fraction serves only when no position could be measured; 0.479 becomes 47.
  // NaN must be kept out here, since clamp would let it through.
  if (!facts.percent && raw.unit && raw.unit != PositionUnit::page && raw.fraction && std::isfinite(*raw.fraction)) {
    facts.percent = static_cast<float>(std::floor(std::clamp(*raw.fraction, 0.0, 1.0) * 100));
    // An empty furthest place is less than any value, so it takes over the percent.
    furthest_percent = std::max(furthest_percent, facts.percent);
    facts.approximate = true;
  }

  // With an end position told, the positions themselves decide, and the furthest place goes before
  // the last. Otherwise 98 percent is enough. Without any percent the comparison is false, and an
  // unopened book is never at its end.
  if (const auto reached = furthest ? furthest : last; reached && raw.end.value_or(0))
    facts.reached_end = raw.opened && reached >= raw.end;
  else
    facts.reached_end = raw.opened && (furthest_percent ? furthest_percent : facts.percent) >= end_percent;

  if (raw.last) facts.last_read = raw.last->time;
  // Without a time for the last place, the later of the two others is taken; a missing one loses
  // against one that is there.
  if (!facts.last_read) facts.last_read = std::max(raw.furthest ? raw.furthest->time : std::nullopt, raw.file_time);
  return facts;
}

std::optional<model::RawProgress> ask_progress(const DeviceJob& job, const model::DeviceBook& book) {
  job.check();
  if (!job.device().capabilities().read_progress) return {};
  try {
    return job.run([&] { return job.device().reading_progress(book, job.stop()); });
  } catch (const DeviceError& error) {
    // A lost reader ends the whole pass, while another error costs only this one book its
    // progress.
    if (error.kind == DeviceError::Kind::disconnected) throw;
    core::log(core::Level::debug, devices_log, "reading progress unavailable for one book", {{"error", error}});
    return {};
  }
}

std::uint32_t capture_progress(DeviceService& service, const std::shared_ptr<OpenDevice>& reader,
                               service::Account& account, const core::Stop& stop) {
  const MatchedListing listing(service, *reader, account, stop);
  Facts facts;
  {
    DeviceJob job(service, reader, stop);
    facts = read_facts(job, account, listing, *listing.books);
    // Only the shown facts get the pending marks. The plain ones are recorded below, so a mark
    // that still waits isn't taken for something read on the reader.
    Facts shown = with_marks(facts, service.store, reader->info.stable_id);
    reader->known.lock()->progress = std::move(shown);
  }
  // Comes after the block, when the new facts are in place and the job has ended, and before the
  // slower recording.
  service.changed();
  return record_facts(service, *reader, account, listing, facts, stop).changes;
}

std::uint32_t record_progress(DeviceService& service, const OpenDevice& reader, service::Account& account,
                              const model::DeviceBook& book, const std::optional<model::RawProgress>& told,
                              const Id& library_book) {
  const SourceIds source = source_of(reader, account);
  // The caller names the library's book, so no listing is matched here.
  const auto facts = facts_of(book, told, account, library_book);
  const auto progress = facts ? wire_reading(*facts, source.id, reader.info.kind) : std::nullopt;
  Recorded recorded;
  if (progress) recorded.add(service, reader, account, library_book, *progress, source);
  return recorded.changes;
}

void take_in_marks(DeviceService& service, const std::shared_ptr<OpenDevice>& reader, service::Account& account,
                   const core::Stop& stop) {
  DeviceJob job(service, reader, stop);
  take_in_new_marks(service, job, account);
}

model::DeviceMarkReadOutcome mark_read_on_device(DeviceService& service, const std::string& id, const std::string& key,
                                                 const core::Stop& stop) {
  const std::string in_library = "Marked as read in your library";
  const auto reader = service.reader(id);
  const auto book = reader ? listed_book(*reader, key) : std::nullopt;
  // Marking on the reader is an extra: an unknown reader, a book that isn't listed or missing
  // write access gives a plain answer instead of an error.
  if (!book) return {false, in_library};
  DeviceJob job(service, reader, stop);
  if (job.device().capabilities().reading_status_access != model::DeviceAccess::write) return {false, in_library};

  model::ReadingStateUpdate read{model::ReadStatus::finished, 100.f,
                                 core::utc_text(service.context.clock.unix_ms() / 1000)};
  if (book->reading) read.last_read = std::max(read.last_read, book->reading->last_read);  // its clock may be ahead
  job.run([&] { job.device().set_reading_state(*book, read, job.stop()); });
  // Reached only if the write didn't throw. It puts the new state on show without asking the
  // reader again.
  reader->known.lock()->progress[key] = facts_of(read);
  service.changed();
  return {true, in_library + " and on your " + model::family(reader->info.kind, reader->info.display_name)};
}

model::HighlightCaptureReport import_highlights(DeviceService& service, const std::string& id,
                                                const DeviceReport& report, const core::Stop& stop) {
  const auto account = service.context.accounts.current();
  const auto reader = service.reader(id);
  Marks marks;
  {
    DeviceJob job(service, reader, stop);
    devices::Device& device = job.device();
    if (!device.capabilities().read_annotations) throw DeviceError(DeviceError::Kind::unsupported);
    // Lists the books anew, so that the marks are matched to what is on the reader now.
    auto books =
        job.run([&] { return device.list_books({}, reporting(report, model::Progress::Phase::scanning), job.stop()); });
    marks = read_marks(service, job, *account, std::move(books));
  }
  // The job has ended with the block above, so the reader isn't held while the library is searched
  // and edited.
  return take_in(service, *reader, *account, marks, stop);
}

void take_in_first(DeviceService& service, DeviceJob& job, const std::shared_ptr<service::Account>& account,
                   const std::vector<model::DeviceBook>& books) {
  if (books.empty()) return;
  OpenDevice& reader = job.reader();
  const MatchedListing listing(service, reader, *account, job.stop());
  // Outside the try below, so that this conflict keeps its own words. Until the book has arrived,
  // there is nothing to record its progress in.
  for (const model::DeviceBook& book : books)
    if (const DeviceLink* const link = listing.link(book); link && is_on_its_way(*account, link->book_id))
      throw core::Failure(core::ErrorCategory::conflict, "“" + model::display_title(book) +
                                                             "” is still on its way into your library. Try again when "
                                                             "it is there.");
  try {
    // Only the given books are asked, though record_facts walks the whole listing; the others have
    // no facts and are passed over.
    const Facts facts = read_facts(job, *account, listing, books);
    // The recording goes on after a failure and only notes it. Here it has to be thrown, since the
    // caller is about to change the reader.
    if (const auto failure = record_facts(service, reader, *account, listing, facts, job.stop()).failure)
      std::rethrow_exception(failure);
    take_in_new_marks(service, job, *account);
  } catch (const core::Failure& failure) {
    // Goes first, so that what it throws for the job itself leaves without the wrapping below.
    job.check();
    throw core::Failure(failure.error().category,
                        "Nothing was changed on the reader, since what was read and marked there couldn't be saved in "
                        "your library first: " +
                            readable(failure.error()));
  }
}

}  // namespace features
