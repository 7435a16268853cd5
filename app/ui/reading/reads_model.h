#pragma once
#include "app/ui/reading/shelves_model.h"
#include "core/model/reading/reads.h"

namespace app {

// Each time that a work was read, and the private note. To a book without a work no past read is added.
class ReadsModel {
 public:
  ReadsModel(LibraryModel&, PageSubject);

  Prop<PageSubject> subject;
  Prop<bool> isLoaded{false};  // nothing is edited before: a save would replace a note that was never seen
  Prop<std::optional<std::string>> loadError{};
  Prop<std::vector<model::WorkRead>> reads{};

  Prop<std::string> note{};
  Prop<std::optional<std::string>> noteIssue{};

  // The form of a past read. Moments are milliseconds since 1970.
  Prop<bool> adding{false}, knowsStart{false}, knowsFinish{true}, isAdding{false};
  Prop<std::int64_t> startedOn{0}, finishedOn{0};
  Prop<std::optional<std::string>> addIssue{};

  std::int64_t now() const { return std::int64_t(library_.surroundings.clock.unix_ms()); }
  bool noteChanged() const;
  std::optional<Unsaved> unsavedNote();
  bool isAtRest() const { return !noteChanged() && !is_saving_ && !isAdding && removing_.empty(); }

  void load();
  void startAdding();
  void add();
  void remove(const model::WorkRead&);
  void saveNote();                                       // after one that runs
  static constexpr std::chrono::seconds typingPause{2};  // after which it is saved as far as it is written
  void discardNote();

 private:
  void followMatch();
  void joinNote(const model::BookPersonal& now);
  void keepNote();
  void noteAnswered(const std::string& sent, const core::Result<model::BookPersonal>&);
  void changed();

  LibraryModel& library_;
  interface::ReadingSessionsClient& client_;
  Prop<std::string> saved_note_{};
  Prop<bool> is_saving_{false};
  bool saves_again_ = false;
  std::set<core::Id> removing_;
  Timer typing_;
  DraftKeeper keeper_;
  Job job_;
};

// Keeps the models of pages for as long as they have something to store, so a note comes back with its page.
class AllReads final : public AccountModel {
 public:
  explicit AllReads(LibraryModel&);

  std::shared_ptr<ReadsModel> of(const PageSubject&);
  void saveNoteOf(const core::Id& book);
  void keep() override {
    for (const auto& [key, model] : models_) model->saveNote();
  }

 private:
  LibraryModel& library_;
  std::map<core::Id, std::shared_ptr<ReadsModel>> models_;  // by book, else by work
};

std::string readLine(const model::WorkRead&);  // "1 March 2024 – 9 March 2024"

}  // namespace app
