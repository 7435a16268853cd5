#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "app/ui/library/work_search.h"
#include "app/ui/social/model.h"
#include "core/interface/community.h"

namespace app {

// A reading history on its way in: the file, the import as the service works it off, and its correction. Only where
// there is a community client. It finds a running import by itself.
class ImportModel final : public AccountModel {
 public:
  explicit ImportModel(LibraryModel&);

  SocialModel& social;

  enum class Window : std::uint8_t { none, library, settings };
  Prop<Window> shownIn{Window::none};
  void open(const std::optional<core::Id>& import = {});  // in the library's window
  void closeIn(Window window) {
    if (shownIn.peek() == window) shownIn = Window::none;
  }

  void start();  // at each sign-in
  void reload() override;

  enum class Step : std::uint8_t { pick, uploading, following };
  Prop<Step> step{Step::pick};
  Prop<model::Audience> audience{model::Audience::private_};
  Prop<bool> isWorking{false};  // on a change at the service

  // --- The file
  Prop<std::string> path{};  // each choice reads it anew, as does another format
  Prop<model::ImportFormat> format{model::ImportFormat::auto_};
  Prop<std::optional<model::ImportFile>> file{};
  Prop<std::optional<std::string>> fileIssue{};
  void chooseFile();
  bool canUpload() const { return *file && step == Step::pick && !isWorking; }
  void upload();

  // --- The import, while `following`
  Prop<std::optional<model::ImportSummary>> summary{};
  Prop<std::optional<std::string>> waitNote{}, undoneText{};
  bool isRunning() const;
  double progress() const;  // from 0 to 1
  bool showsBanner() const;
  void dismissBanner() { dismissed_ = summary->id.text(); }
  void follow();  // goes on with one that runs
  bool canManage() const;
  void changeAudience(model::Audience);
  void undo();
  void retry();
  void startAnother();

  // --- Its rows
  enum class Group : std::uint8_t { all, check, failed };
  using RowFilter = std::variant<Group, model::Shelf>;
  struct Listing {
    std::vector<model::ImportedRow> rows;  // in the order of their last report
    std::vector<std::size_t> visible;      // those that pass the filter
    std::size_t toCheck = 0;
    bool hasFailures = false;
    std::set<model::Shelf> shelves;
  };
  Prop<RowFilter> filter{Group::all};
  const Listing& listing() const { return listing_; }

  struct Fixing {
    model::ImportedRow row;
    WorkSearch search;
  };
  Prop<std::shared_ptr<Fixing>> fixing{};
  void beginFix(const model::ImportedRow&);
  void fix(const core::Id& row, const std::optional<core::Id>& work);  // without a work it is left out

 private:
  void readFile();
  void heard(const model::LiveEvent&);
  bool isFree() const;
  void lookAt(const core::Id& import);
  void show(model::ImportSummary);
  void update(model::ImportSummary);
  void forget();
  void followOnce(int round);
  void followFailed(const core::CoreError&);
  void finished();
  void loadRows();
  void merge(std::vector<model::ImportedRow>);
  void sift(Listing&) const;
  template <class T, class Take>
  void change(core::Call<T>, Take);

  interface::CommunityClient& client_;
  Prop<Listing> listing_{};
  std::set<core::Id> known_;           // of its rows
  std::optional<std::string> cursor_;  // goes on after them
  Prop<std::string> dismissed_;        // the import whose banner the reader has closed, now or at an earlier start
  bool is_following_ = false, is_failure_told_ = false, looks_again_ = false;
  core::Feed<model::LiveEvent>::Listening listening_;
  Job reading_;   // the file
  Job looking_;   // for an import to show
  Job watching_;  // the shown one: following it, or reading its rows
};

}  // namespace app
