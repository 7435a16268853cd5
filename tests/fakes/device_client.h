/*
 * Stands in for connected readers in tests, holding each reader and its books in a public map that
 * a test fills with `plug` and `put` or edits directly. Work that goes through `job` is first
 * noted in `jobs`, then announced to listeners, and only then carried out on the reader by way of
 * the FakeLibrary. That library decides whether a call fails or has its answer held back, so a
 * test sets errors and holds there, by method name. A direct edit of the map is announced only
 * when the test calls `changed`.
 */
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

  // Keeps a reference, so the library must outlive this client.
  explicit FakeDeviceClient(FakeLibrary& library) : library_(library) {}

  std::map<std::string, Reader> readers;            // after a change: `changed`
  std::map<core::Id, model::DeviceProblem> unsent;  // books whose sending fails
  // Why read-only books can't be removed.
  model::DeviceProblem stuck = model::device_problem(model::DeviceProblemKind::device_io, "io: stuck");
  std::vector<model::Progress> of_send{{model::Progress::Phase::transferring, 1, 2}};
  model::HighlightCaptureReport of_import{.unchanged = 2};
  std::vector<std::string> jobs;  // "sendBooks kobo", "deleteBooks kobo kobo/1", in order

  // A ready one that can do everything. The keys of its books begin with its id.
  Reader& plug(const std::string& id, const std::string& name);
  // Keys count up across all readers: if the first book is put on kobo it gets kobo/1, and the
  // next gets number 2 whichever reader it goes to. The reader must be in the map already, as
  // std::map::at throws otherwise. The returned reference holds only until that reader's `books`
  // grows or shrinks.
  Book& put(const std::string& id, const std::string& title, const std::optional<core::Id>& copy_of = {}) {
    const std::string key = id + "/" + std::to_string(++keys_);
    return readers.at(id).books.emplace_back(Book{.device_key = key,
                                                  .path = key,
                                                  .title = title,
                                                  .library_book_id = copy_of,
                                                  .is_kept = copy_of.has_value(),
                                                  .can_update_in_place = true});
  }
  void unplug(const std::string& id);
  void changed() { changes_.send({}); }

  core::Call<void> start() override;
  std::vector<model::ConnectedDevice> devices() const override;
  core::Feed<interface::DevicesChanged>::Listening onChange(
      std::function<void(interface::DevicesChanged)> hear) override;

  // Changes just the state: the reader and its books stay in the map, so `retry` can make it ready
  // again.
  core::Call<void> eject(std::string id) override { return become("eject", id, model::DeviceState::ejected); }
  core::Call<void> retry(std::string id) override { return become("retry", id, model::DeviceState::ready); }
  core::Call<void> chooseProfile(std::string id, std::string profile) override;
  core::Call<void> ignore(std::string id) override;

  core::Call<std::vector<Book>> booksOnDevice(std::string id) override;
  core::Call<std::uint32_t> notInLibrary(std::string id) override;
  core::Call<std::vector<model::BookDevicePresence>> presence(Ids books) override;
  core::Call<model::DeviceSendPlan> sendPlan(std::string id, Ids books) override;

  core::Call<void> listBooks(std::string id, Report) override;
  core::Call<std::vector<model::DeviceSendOutcome>> sendBooks(std::string id, Ids books, model::StorageId,
                                                              Report report) override;
  core::Call<model::DeviceSendOutcome> updateOnDevice(std::string id, std::string key, core::Id book, Report) override;
  core::Call<std::vector<model::DeviceDeleteFailure>> deleteBooks(std::string id,
                                                                  std::vector<std::string> keys) override;
  core::Call<model::DeviceMarkReadOutcome> markReadOnDevice(std::string id, std::string key) override;
  core::Call<core::Id> importFromDevice(std::string id, std::string key, Report) override;
  core::Call<model::HighlightCaptureReport> importHighlights(std::string id, Report) override;
  core::Call<model::DevicePullReport> syncWithLibrary(std::string id, Report) override;
  core::Call<model::DevicePullReport> addAllToLibrary(std::string id, Report) override;

  // Reads the map directly, so the question is not noted in `jobs` and an error set in the library
  // doesn't touch it. An unknown id gives false.
  bool autoAddBooks(const std::string& id) override { return readers.contains(id) && readers.at(id).auto_add; }
  core::Result<void> setAutoAddBooks(const std::string& id, bool on) override;

 private:
  Reader& reader(const std::string& id);
  static Book& at(Reader& reader, const std::string& key);
  std::vector<Book> listed(const std::string& id) const;
  core::Id add(Book& book);
  model::DevicePullReport pull(Reader& reader);

  // The work may capture by reference, because the library runs it before `later` returns, even
  // when the answer is held back. Its return type becomes that of the call, so work that returns
  // nothing gives a Call<void>.
  template <class F>
  core::Call<std::invoke_result_t<F, Reader&>> job(const std::string& method, const std::string& id, F work,
                                                   const std::string& what = {}) {
    // Noted before the work runs, so a job that then fails is listed too. An empty `what` adds no
    // trailing space.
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
