/*
 * Simulates connected e-readers in memory: plug and unplug fill and empty readers, and the other
 * calls read or change the reader under an id. Questions about a reader's books see none until
 * is_listed is set, as listBooks does. A device book is tied to the library by library_book_id and
 * compared with it by title. Listing, sending, deleting and importing go through job, while plain
 * questions go to library_.later and have an answer for an unplugged reader too.
 */
#include "tests/fakes/device_client.h"

namespace fakes {

auto FakeDeviceClient::plug(const std::string& id, const std::string& name) -> Reader& {
  const model::Capabilities all{
      .list_books = true, .send_books = true, .delete_books = true, .replace_books = true, .read_annotations = true};
  changed();
  // The whole reader is assigned, so plugging in an id again drops the books and settings it had.
  return readers[id] = {{.id = id,
                         .name = name,
                         .kind = model::DeviceKind::kobo,
                         .state = model::DeviceState::ready,
                         .capabilities = all,
                         .storages = {{.label = "Main", .free_bytes = 2'000'000'000}}}};
}

void FakeDeviceClient::unplug(const std::string& id) {
  readers.erase(id);
  changed();
}

core::Call<void> FakeDeviceClient::start() {
  // The library knows this call as startDevices, not by the name of the method.
  return library_.later("startDevices", [] {});
}

std::vector<model::ConnectedDevice> FakeDeviceClient::devices() const {
  std::vector<model::ConnectedDevice> all;
  for (const auto& [id, reader] : readers) all.push_back(reader.device);
  return all;
}

core::Feed<interface::DevicesChanged>::Listening FakeDeviceClient::onChange(
    std::function<void(interface::DevicesChanged)> hear) {
  return changes_.listen(std::move(hear));
}

core::Call<void> FakeDeviceClient::chooseProfile(std::string id, std::string profile) {
  return become("chooseProfile", id, model::DeviceState::ready, profile);
}

core::Call<void> FakeDeviceClient::ignore(std::string id) {
  // Ignoring a reader takes it out of readers just as pulling the plug does.
  return job("ignore", id, [&](Reader&) { unplug(id); });
}

auto FakeDeviceClient::booksOnDevice(std::string id) -> core::Call<std::vector<Book>> {
  return library_.later("booksOnDevice", [&] { return listed(id); });
}

core::Call<std::uint32_t> FakeDeviceClient::notInLibrary(std::string id) {
  return library_.later("notInLibrary", [&] {
    // A reader that is gone or not listed yet gives 0 too, since listed is empty for it.
    return std::uint32_t(std::ranges::count_if(listed(id), [](const Book& book) { return !book.library_book_id; }));
  });
}

core::Call<std::vector<model::BookDevicePresence>> FakeDeviceClient::presence(Ids books) {
  return library_.later("presence", [&] {
    using enum model::DevicePresenceState;
    // Gets one row for each pair of reader and book: 2 readers and 3 books give 6.
    std::vector<model::BookDevicePresence> all;
    for (const auto& [id, reader] : readers)
      for (const core::Id& book : books) {
        // A reader that isn't listed can't rule a book out, so its rows stay unknown and don't say
        // not_on_device.
        auto& copy = all.emplace_back(book, id, reader.device.name, reader.device.is_listed ? not_on_device : unknown);
        for (const Book& there : listed(id)) {
          if (there.library_book_id != book) continue;
          // The title stands for the version of the book: once it is edited in the library, the
          // copy shows as update_available until updateOnDevice writes the new title to the
          // reader.
          copy.state = there.title == library_.book(book).metadata.title ? on_device : update_available;
          copy.device_key = there.device_key;
          copy.is_kept = there.is_kept;
        }
      }
    return all;
  });
}

core::Call<model::DeviceSendPlan> FakeDeviceClient::sendPlan(std::string id, Ids books) {
  return library_.later("sendPlan", [&] {
    // A missing reader is an answer here and not a failure; the plan then has no items.
    if (!readers.contains(id)) return model::DeviceSendPlan{std::string(model::no_device_text)};
    model::DeviceSendPlan plan;
    // A busy reader blocks the plan, but its items are still worked out below.
    if (readers.at(id).device.busy) plan.blocked = "It is busy.";
    for (const core::Id& book : books) {
      const auto& protection = library_.book(book).protection;
      // A protected book stays in the plan and carries its problem, so there is an item for each
      // book asked about.
      plan.items.push_back(
          {book, {}, protection ? std::optional(model::protected_problem(*protection)) : std::nullopt});
    }
    return plan;
  });
}

core::Call<void> FakeDeviceClient::listBooks(std::string id, Report) {
  return job("listBooks", id, [](Reader& reader) { reader.device.is_listed = true; });
}

core::Call<std::vector<model::DeviceSendOutcome>> FakeDeviceClient::sendBooks(std::string id, Ids books,
                                                                              model::StorageId, Report report) {
  return job("sendBooks", id, [&](Reader&) {
    // All the steps are reported before the first book is put, so they don't depend on how many
    // books are sent.
    for (const model::Progress& progress : of_send) report(progress);
    std::vector<model::DeviceSendOutcome> outcomes;
    // A book in unsent gets its problem as the outcome and isn't put on the reader. The others go
    // on under their library title, so one problem doesn't stop the rest.
    for (const core::Id& book : books)
      outcomes.push_back(
          unsent.contains(book)
              ? model::DeviceSendOutcome{.book_id = book, .problem = unsent.at(book)}
              : model::DeviceSendOutcome{book, put(id, library_.book(book).metadata.title, book).device_key});
    return outcomes;
  });
}

core::Call<model::DeviceSendOutcome> FakeDeviceClient::updateOnDevice(std::string id, std::string key, core::Id book,
                                                                      Report) {
  return job(
      "updateOnDevice", id,
      [&](Reader& reader) {
        at(reader, key).title = library_.book(book).metadata.title;
        return model::DeviceSendOutcome{book, key};
      },
      key);
}

core::Call<std::vector<model::DeviceDeleteFailure>> FakeDeviceClient::deleteBooks(std::string id,
                                                                                  std::vector<std::string> keys) {
  return job(
      "deleteBooks", id,
      [&](Reader& reader) {
        std::vector<model::DeviceDeleteFailure> failures;
        // An unknown key and a book with a read_only_reason both erase nothing, so each becomes a
        // failure, while the other keys are still deleted.
        for (const std::string& key : keys)
          if (!std::erase_if(reader.books,
                             [&](const Book& book) { return book.device_key == key && !book.read_only_reason; }))
            failures.push_back({key, stuck});
        return failures;
      },
      keys.front());
}

core::Call<model::DeviceMarkReadOutcome> FakeDeviceClient::markReadOnDevice(std::string id, std::string key) {
  // The answer is fixed and the reader's books stay as they are.
  return job("markReadOnDevice", id, [](Reader&) { return model::DeviceMarkReadOutcome{true, "Marked on both"}; }, key);
}

core::Call<core::Id> FakeDeviceClient::importFromDevice(std::string id, std::string key, Report) {
  return job("importFromDevice", id, [&](Reader& reader) { return add(at(reader, key)); }, key);
}

core::Call<model::HighlightCaptureReport> FakeDeviceClient::importHighlights(std::string id, Report) {
  return job("importHighlights", id, [&](Reader&) { return of_import; });
}

core::Call<model::DevicePullReport> FakeDeviceClient::syncWithLibrary(std::string id, Report) {
  // With auto_add off this gives an empty report; addAllToLibrary pulls without asking for it.
  return job("syncWithLibrary", id,
             [&](Reader& reader) { return reader.auto_add ? pull(reader) : model::DevicePullReport(); });
}

core::Call<model::DevicePullReport> FakeDeviceClient::addAllToLibrary(std::string id, Report) {
  return job("addAllToLibrary", id, [&](Reader& reader) { return pull(reader); });
}

core::Result<void> FakeDeviceClient::setAutoAddBooks(const std::string& id, bool on) {
  // Turning it on adds no books by itself; the next syncWithLibrary does. An id that isn't plugged
  // in fails in reader.
  return library_.now("setAutoAddBooks", [&] { reader(id).auto_add = on; });
}

// An id that isn't in readers fails as a disconnected device, the same as one unplugged between
// two calls.
auto FakeDeviceClient::reader(const std::string& id) -> Reader& {
  if (readers.contains(id)) return readers.at(id);
  throw core::Failure(to_error(model::device_problem(model::DeviceProblemKind::disconnected, "device disconnected")));
}

auto FakeDeviceClient::at(Reader& reader, const std::string& key) -> Book& {
  const auto found = std::ranges::find(reader.books, key, &Book::device_key);
  if (found == reader.books.end()) throw core::Failure(core::ErrorCategory::not_found, "no such book on the reader");
  return *found;
}

auto FakeDeviceClient::listed(const std::string& id) const -> std::vector<Book> {
  // The id is checked first because at throws for a missing one, and here that should just mean no
  // books.
  return readers.contains(id) && readers.at(id).device.is_listed ? readers.at(id).books : std::vector<Book>();
}

core::Id FakeDeviceClient::add(Book& book) {
  // The library book gets an id and the title, nothing else from the device. Writing that id back
  // to the device book is what keeps a later pull from adding it again.
  model::BookSummary& added = library_.books.emplace_back();
  added.id = library_.new_id();
  added.metadata.title = book.title;
  book.is_kept = true, book.possible_book = {};
  return *(book.library_book_id = added.id);
}

model::DevicePullReport FakeDeviceClient::pull(Reader& reader) {
  model::DevicePullReport report;
  // An error set for "backgroundSync" in the library is taken to mean that the service can't be
  // reached.
  const bool isAway = library_.errors.contains("backgroundSync");
  for (Book& book : reader.books) {
    // Of three books with one already linked, two are added, and a second pull adds none.
    if (book.library_book_id) continue;
    // Reached only with a book to add, so a reader with nothing new ends normally even while away.
    // The flag is fixed before the loop, so a stopped pull has added nothing.
    if (isAway) return {.end = model::DevicePullReport::End::stopped, .stop_reason = "Away"};
    report.added.push_back(add(book));
  }
  return report;
}

}  // namespace fakes
