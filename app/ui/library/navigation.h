#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace model {
struct ShareTarget;
}

namespace app {

class LibraryModel;

// What the sidebar has selected.
struct SidebarItem {
  enum Kind : std::uint8_t { library, shelf, author, series, tag, genre, collection, suggestions } kind = library;
  std::string name{};  // or the id of a shelf
  bool operator==(const SidebarItem&) const = default;

  std::string id() const;  // of its row: "author/Ann Lee"
  static std::optional<SidebarItem> of(std::string_view id);
};

// A page above what the sidebar shows. It knows everything about itself.
class Page {
 public:
  virtual ~Page() = default;
  virtual std::string key() const = 0;  // pages with the same key show the same thing
  virtual std::string title() const = 0;
  virtual View tools() { return {}; }  // in the toolbar
  virtual View view() = 0;
  virtual bool refresh() { return false; }                             // false: there is nothing to refresh
  virtual bool isOf(const core::Id& /*book*/) const { return false; }  // such a page goes with its book
};

// Leads to other places. Models get it when they are made.
class Navigator {
 public:
  virtual ~Navigator() = default;
  virtual void push(std::shared_ptr<Page>) = 0;  // unless the page on top shows the same
  virtual void openBook(const core::Id&) = 0;    // its page; while there are none, the reader
  virtual void openWork(const core::Id&, const std::string& title) = 0;
  virtual void openAuthor(const std::string& name, const std::optional<core::Id>& = {}) = 0;
  virtual void openSeries(const std::string& name, const std::optional<core::Id>& = {}) = 0;
  virtual void openReader(const core::Id& book) = 0;
  virtual void revealBook(const core::Id&) = 0;           // in the library, with the inspector
  virtual bool openLink(const std::string& address) = 0;  // false: not one for this program
};

class Navigation final : public Navigator {
 public:
  explicit Navigation(LibraryModel& library) : library_(library) {}

  Prop<SidebarItem> selection{};  // each change is applied by Browse::selected
  Prop<std::vector<std::shared_ptr<Page>>> path{};
  Prop<bool> showSidebar{true}, showInspector{false};
  Prop<int> searchFocusRequest{0};  // the search field takes the focus when it rises

  std::string title() const;  // of the selection
  Page* top() const;          // null: what the sidebar shows
  void refresh();             // Ctrl+R: the page in front if it can, else the library syncs
  void closePagesOf(const std::vector<core::Id>& books);
  void clear();  // when the account goes

  void push(std::shared_ptr<Page>) override;
  void openBook(const core::Id&) override;
  void openWork(const core::Id&, const std::string& title) override;
  void openAuthor(const std::string& name, const std::optional<core::Id>&) override;
  void openSeries(const std::string& name, const std::optional<core::Id>&) override;
  void openReader(const core::Id& book) override;
  void revealBook(const core::Id&) override;
  bool openLink(const std::string& address) override;

 private:
  void openOnWeb(const model::ShareTarget&);

  LibraryModel& library_;
  Job job_;
};

}  // namespace app
