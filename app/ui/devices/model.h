#pragma once
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/refresh.h"
#include "app/ui/devices/whereabouts.h"
#include "app/ui/library/leave_question.h"

namespace app {

inline constexpr char devicesKind[] = "devices";  // in the sidebar; its name is a reader's id, or empty

// The e-readers that are plugged in, and what is being done with them. The user runs one operation at a time, which
// only Cancel, the sign-out or its reader's leaving ends. Chores (listing, pulling, highlights) start by themselves,
// yield to the user and go on afterwards. Whatever names a book on a reader also names that reader.
class DevicesModel final : public AccountModel {
 public:
  using Device = model::ConnectedDevice;
  using Book = model::DeviceBookDetail;
  using Books = std::vector<core::Id>;
  static constexpr std::chrono::seconds toastTime{6};
  static constexpr std::chrono::seconds lastWordsTime{2};  // in which a job may still answer when its reader has left

  struct Activity {
    enum Kind : std::uint8_t { sending, listing, deleting, importingHighlights, updating, addingToLibrary, pulling };
    std::string deviceID;
    Kind kind{};
    std::size_t count = 0;              // of `sending`
    std::optional<std::string> note{};  // what is being converted
    std::optional<model::Progress> progress{};
    bool operator==(const Activity&) const = default;
  };
  struct Toast {
    enum Style : std::uint8_t { progress, success, failure };
    std::string message;
    Style style{};
    bool operator==(const Toast&) const = default;
  };
  struct Results {                      // of one reader
    std::vector<std::string> problems;  // of its last send or removal, a line a book
    std::vector<model::DevicePullFailure> notAdded;
    std::optional<model::HighlightCaptureReport> highlights;
    std::optional<std::uint32_t> otherLoose{};  // highlights of the library that had no book before these came
  };
  struct Removal {
    std::string deviceID;
    std::map<std::string, std::string> titles;  // by key
    std::size_t onlyCopies = 0;                 // books that the library does not have
    bool hasDoubtful = false;                   // or may have only in another edition
    bool operator==(const Removal&) const = default;
  };
  struct LinkedEdit {  // of the library's copy of a reader's book
    const std::string deviceID;
    const Book book;
    const std::shared_ptr<MetadataEditor> editor;
    Prop<bool> saved{false};
  };

  explicit DevicesModel(LibraryModel&);

  LibraryModel& library;
  Prop<std::optional<std::string>> unavailable{};  // why no reader can be used
  Prop<std::vector<Device>> devices{};
  Prop<std::string> selectedID{};     // empty only while there is no reader
  Prop<std::vector<Book>> details{};  // of the selected reader, as the next two
  Prop<std::uint32_t> notInLibrary{0};
  Prop<Ids> selectedBookKeys{};
  Prop<std::optional<Activity>> activity{}, chore{};
  Prop<std::optional<Toast>> toast{};
  Prop<std::optional<core::CoreError>> lastError{};
  Prop<std::optional<Removal>> pendingDelete{};  // waits for the user's yes
  Prop<std::shared_ptr<LinkedEdit>> editing{};
  Whereabouts whereabouts;

  // --- model.cpp
  void watch();  // at each sign-in
  void stop() override;
  void reload() override;
  void cancel();  // what is shown as running
  void dismissToast() { toast = working_; }
  void holdToast(bool on) { toast_time_.hold(on); }

  const Device* find(const std::string& id) const;
  const Device* selected() const { return find(selectedID); }
  const Book* selectedDetail() const;  // the only one
  const Results& resultsOf(const std::string& id) const;
  const std::optional<Activity>& running() const { return activity ? *activity : *chore; }

  bool canSend(const Device& device) const { return !activity && device.can(&model::Capabilities::send_books); }
  bool canDelete(const Device& device) const { return !activity && device.can(&model::Capabilities::delete_books); }
  bool canImportHighlights(const Device& device) const {
    return !activity && device.can(&model::Capabilities::read_annotations);
  }
  bool canEject(const Device& device) const {
    return device.state == model::DeviceState::ready && !device.busy && !running();
  }

  void requestDelete(const Ids& keys);  // of the selected reader
  void requestDelete(const model::BookDevicePresence&);
  void confirmDelete(const Removal&);

  void eject(const std::string& id) { control(client_.eject(id)); }
  void retry(const std::string& id) { control(client_.retry(id)); }
  void choose(const std::string& id, const std::string& profile) { control(client_.chooseProfile(id, profile)); }
  void ignore(const std::string& id) { control(client_.ignore(id)); }

  // --- sending.cpp
  std::vector<Device> sendTargets() const;
  // What only the library can tell is missing until it has answered; `send` looks again.
  std::optional<std::string> sendUnavailableReason(const Books&, const std::string& id);
  void send(const Books&, const std::string& id);
  using AccountModel::send;
  void updateOnDevice(const Book&, const std::string& id);
  void updateOnDevice(const model::BookDevicePresence&);
  bool isRead(const Book&) const;
  void markRead(const Book&, const std::string& id);
  void edit(const Book&, const std::string& id);
  void saveEdit(MetadataEditor::Part = MetadataEditor::all);
  void keep() override;

  // --- pulling.cpp
  void listBooks(const std::string& id);
  void importHighlights(const std::string& id);
  void addToLibrary(const Book&, const std::string& id);
  void addAllToLibrary(const std::string& id);
  bool autoAddBooks(const std::string& id) const;
  void setAutoAddBooks(bool on, const std::string& id);

 private:
  void refresh();
  void readAgain();
  void showSelected();
  void say(std::string message, Toast::Style);
  void report(const core::CoreError&);
  void control(core::Call<void>);
  Results& results(const std::string& id);

  // An operation of the user: `begin` refuses a second one, `run` ends it. `done` may `run` its next step.
  bool begin(Activity);
  template <class T, class F>
  void run(core::Call<T> call, F done) {
    ++steps_;
    work_.run(std::move(call), [this, done = std::move(done)](const core::Result<T>& answer) {
      answer ? done(*answer) : failed(answer.error());
      if (--steps_ == 0) ended();
    });
  }
  interface::DeviceClient::Report progressOf(Job&, Prop<std::optional<Activity>>&);
  void failed(const core::CoreError&);
  void ended();
  bool isSending() const;
  std::optional<std::string> refusal(const Books&, const std::string& id) const;
  void sendPlanned(const Device&, const model::DeviceSendPlan&);

  void nextChore();
  void putOffChore();
  template <class T, class F>
  void runChore(core::Call<T>, F done);
  void captured(const std::string& id, const model::HighlightCaptureReport&);
  void countLooseHighlights();
  void pulled(const Device&, const model::DevicePullReport&);
  void libraryChanged();

  interface::DeviceClient& client_;
  std::map<std::string, Results> results_;
  Prop<int> results_version_{0}, settings_version_{0};
  std::map<std::string, std::set<Activity::Kind>> chores_;  // that wait, by reader
  int returns_ = 0;                                         // of the service, after which they were queued anew
  int steps_ = 0;                                           // of the user's operation, that have not ended
  std::optional<Toast> working_;  // its progress; shown again when a toast in between has gone
  bool has_ended_ = false;
  ToastTime toast_time_;
  Timer pull_pause_, last_words_;
  core::Feed<interface::DevicesChanged>::Listening changes_;
  Refresh details_, missing_;
  Job work_, chore_job_, control_;
  const LeaveQuestion::Look* sending_ = nullptr;  // asked about
};

DevicesModel* devicesOf(LibraryModel&);  // null without a client

}  // namespace app
