#pragma once
#include "core/interface/devices.h"
#include "tests/fakes/library.h"

namespace fakes {

// Readers that a test plugs in. As everywhere among the fakes, a job does its work at once.
class FakeDeviceClient final : public interface::DeviceClient {
 public:
  using Book = model::DeviceBookDetail;
  struct Reader {
    model::ConnectedDevice device;
    std::vector<Book> books{};
    bool auto_add = false;
  };

  explicit FakeDeviceClient(FakeLibrary& library) : library_(library) {}

  std::map<std::string, Reader> readers;            // after a change: `changed`
  std::map<core::Id, model::DeviceProblem> unsent;  // books whose sending fails
  std::vector<std::string> jobs;                    // "sendBooks kobo", "deleteBooks kobo kobo/1", in order

  // A ready one that can do everything. The keys of its books begin with its id.
  Reader& plug(const std::string& id, const std::string& name) {
    const model::Capabilities all{
        .list_books = true, .send_books = true, .delete_books = true, .read_annotations = true};
    changed();
    return readers[id] = {{.id = id,
                           .name = name,
                           .kind = model::DeviceKind::kobo,
                           .state = model::DeviceState::ready,
                           .capabilities = all,
                           .storages = {{.label = "Main", .free_bytes = 2'000'000'000}}}};
  }
  Book& put(const std::string& id, const std::string& title, const std::optional<core::Id>& copy_of = {}) {
    const std::string key = id + "/" + std::to_string(++keys_);
    return readers.at(id).books.emplace_back(
        Book{.device_key = key, .path = key, .title = title, .library_book_id = copy_of, .can_update_in_place = true});
  }
  void unplug(const std::string& id) {
    readers.erase(id);
    changed();
  }
  void changed() { changes_.send({}); }

  core::Call<void> start() override {
    return library_.later("startDevices", [] {});
  }
  std::vector<model::ConnectedDevice> devices() const override {
    std::vector<model::ConnectedDevice> all;
    for (const auto& [id, reader] : readers) all.push_back(reader.device);
    return all;
  }
  core::Feed<interface::DevicesChanged>::Listening onChange(
      std::function<void(interface::DevicesChanged)> hear) override {
    return changes_.listen(std::move(hear));
  }

  core::Call<void> eject(std::string id) override { return become("eject", id, model::DeviceState::ejected); }
  core::Call<void> retry(std::string id) override { return become("retry", id, model::DeviceState::ready); }
  core::Call<void> chooseProfile(std::string id, std::string profile) override {
    return become("chooseProfile", id, model::DeviceState::ready, profile);
  }
  core::Call<void> ignore(std::string id) override {
    return job("ignore", id, [&](Reader&) { unplug(id); });
  }

  core::Call<std::vector<Book>> booksOnDevice(std::string id) override {
    return library_.later("booksOnDevice", [&] { return listed(id); });
  }
  core::Call<std::uint32_t> notInLibrary(std::string id) override {
    return library_.later("notInLibrary", [&] {
      return std::uint32_t(std::ranges::count_if(listed(id), [](const Book& book) { return !book.library_book_id; }));
    });
  }
  core::Call<std::vector<model::BookDevicePresence>> presence(Ids books) override {
    return library_.later("presence", [&] {
      using enum model::DevicePresenceState;
      std::vector<model::BookDevicePresence> all;
      for (const auto& [id, reader] : readers)
        for (const core::Id& book : books) {
          auto& copy =
              all.emplace_back(book, id, reader.device.name, reader.device.is_listed ? not_on_device : unknown);
          for (const Book& there : listed(id)) {
            if (there.library_book_id != book) continue;
            copy.state = there.title == library_.book(book).metadata.title ? on_device : update_available;
            copy.device_key = there.device_key;
          }
        }
      return all;
    });
  }
  core::Call<model::DeviceSendPlan> sendPlan(std::string id, Ids books) override {
    return library_.later("sendPlan", [&] {
      if (!readers.contains(id)) return model::DeviceSendPlan{std::string(model::no_device_text)};
      model::DeviceSendPlan plan;
      if (readers.at(id).device.busy) plan.blocked = "It is busy.";
      for (const core::Id& book : books) {
        const auto& protection = library_.book(book).protection;
        plan.items.push_back(
            {book, {}, protection ? std::optional(model::protected_problem(*protection)) : std::nullopt});
      }
      return plan;
    });
  }

  core::Call<void> listBooks(std::string id, Report) override {
    return job("listBooks", id, [](Reader& reader) { reader.device.is_listed = true; });
  }
  core::Call<std::vector<model::DeviceSendOutcome>> sendBooks(std::string id, Ids books, model::StorageId,
                                                              Report report) override {
    return job("sendBooks", id, [&](Reader&) {
      report({model::Progress::Phase::transferring, 1, 2});
      std::vector<model::DeviceSendOutcome> outcomes;
      for (const core::Id& book : books)
        outcomes.push_back(
            unsent.contains(book)
                ? model::DeviceSendOutcome{.book_id = book, .problem = unsent.at(book)}
                : model::DeviceSendOutcome{book, put(id, library_.book(book).metadata.title, book).device_key});
      return outcomes;
    });
  }
  core::Call<model::DeviceSendOutcome> updateOnDevice(std::string id, std::string key, core::Id book, Report) override {
    return job(
        "updateOnDevice", id,
        [&](Reader& reader) {
          at(reader, key).title = library_.book(book).metadata.title;
          return model::DeviceSendOutcome{book, key};
        },
        key);
  }
  core::Call<std::vector<model::DeviceDeleteFailure>> deleteBooks(std::string id,
                                                                  std::vector<std::string> keys) override {
    return job(
        "deleteBooks", id,
        [&](Reader& reader) {
          std::vector<model::DeviceDeleteFailure> failures;
          for (const std::string& key : keys)
            if (!std::erase_if(reader.books,
                               [&](const Book& book) { return book.device_key == key && !book.read_only_reason; }))
              failures.push_back({key, model::device_problem(model::DeviceProblemKind::device_io, "io: stuck")});
          return failures;
        },
        keys.front());
  }
  core::Call<model::DeviceMarkReadOutcome> markReadOnDevice(std::string id, std::string key) override {
    return job(
        "markReadOnDevice", id, [](Reader&) { return model::DeviceMarkReadOutcome{true, "Marked on both"}; }, key);
  }
  core::Call<core::Id> importFromDevice(std::string id, std::string key, Report) override {
    return job("importFromDevice", id, [&](Reader& reader) { return add(at(reader, key)); }, key);
  }
  core::Call<model::HighlightCaptureReport> importHighlights(std::string id, Report) override {
    return job("importHighlights", id, [](Reader&) { return model::HighlightCaptureReport{.unchanged = 2}; });
  }
  core::Call<model::DevicePullReport> syncWithLibrary(std::string id, Report) override {
    return job("syncWithLibrary", id,
               [&](Reader& reader) { return reader.auto_add ? pull(reader) : model::DevicePullReport(); });
  }
  core::Call<model::DevicePullReport> addAllToLibrary(std::string id, Report) override {
    return job("addAllToLibrary", id, [&](Reader& reader) { return pull(reader); });
  }

  bool autoAddBooks(const std::string& id) override { return readers.contains(id) && readers.at(id).auto_add; }
  core::Result<void> setAutoAddBooks(const std::string& id, bool on) override {
    return library_.now("setAutoAddBooks", [&] { reader(id).auto_add = on; });
  }

 private:
  Reader& reader(const std::string& id) {
    if (readers.contains(id)) return readers.at(id);
    throw core::Failure(to_error(model::device_problem(model::DeviceProblemKind::disconnected, "device disconnected")));
  }
  static Book& at(Reader& reader, const std::string& key) {
    const auto found = std::ranges::find(reader.books, key, &Book::device_key);
    if (found == reader.books.end()) throw core::Failure(core::ErrorCategory::not_found, "no such book on the reader");
    return *found;
  }
  std::vector<Book> listed(const std::string& id) const {
    return readers.contains(id) && readers.at(id).device.is_listed ? readers.at(id).books : std::vector<Book>();
  }
  core::Id add(Book& book) {
    model::BookSummary& added = library_.books.emplace_back();
    added.id = library_.new_id();
    added.metadata.title = book.title;
    return *(book.library_book_id = added.id);
  }
  model::DevicePullReport pull(Reader& reader) {
    model::DevicePullReport report;
    for (Book& book : reader.books)
      if (!book.library_book_id) report.added.push_back(add(book));
    return report;
  }

  template <class F>
  core::Call<std::invoke_result_t<F, Reader&>> job(const std::string& method, const std::string& id, F work,
                                                   const std::string& what = {}) {
    jobs.push_back(method + " " + id + (what.empty() ? "" : " " + what));
    changed();
    return library_.later(method, [&] { return work(reader(id)); });
  }
  core::Call<void> become(const std::string& method, const std::string& id, model::DeviceState state,
                          const std::string& what = {}) {
    return job(method, id, [&](Reader& reader) { reader.device.state = state; }, what);
  }

  FakeLibrary& library_;
  int keys_ = 0;
  core::Feed<interface::DevicesChanged> changes_{1};
};

}  // namespace fakes
