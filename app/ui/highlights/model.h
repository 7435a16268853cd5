#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/freeing.h"
#include "app/refresh.h"
#include "app/ui/library/drafts.h"
#include "app/ui/library/highlight_scope.h"
#include "app/ui/library/leave_question.h"
#include "core/base/time.h"
#include "core/interface/highlights.h"

namespace app {

// Behind every screen of highlights: what is listed, what is counted beside it, and the reader's changes. Needs the
// client for highlights.
class HighlightsModel final : public AccountModel {
 public:
  explicit HighlightsModel(LibraryModel&);
  ~HighlightsModel() override;

  using Highlight = model::Highlight;
  using Highlights = std::vector<Highlight>;
  using Order = model::HighlightOrder;
  enum class Lens : std::uint8_t { withNotes, shuffle };
  struct ChapterGroup {  // neighbours in `items`
    std::optional<std::string> chapter;
    std::size_t first = 0, count = 0;
    bool operator==(const ChapterGroup&) const = default;
  };

  LibraryModel& library;
  interface::HighlightsClient& client;

  // --- The list. A change of these four reads it again, and nothing else.
  Prop<HighlightScope> scope{};
  Prop<std::string> search{};
  Prop<bool> notesOnly{false};
  Prop<std::optional<std::string>> colour{};
  Prop<Order> order{Order::automatic};  // by `setOrder`

  Prop<Highlights> items{};     // written with `edit`, so that nobody compares long lists
  Prop<bool> isListed{false};   // false: the first list of this scope is on its way
  Prop<bool> isSifting{false};  // that of another search or filter is
  Prop<std::string> selectedID{};

  // The list is read only while somebody shows it: until the returned function is called.
  [[nodiscard]] Action watch();
  void show(HighlightScope);  // without filters
  void show(Lens);
  void setOrder(Order);  // shuffles anew each time

  const Highlight* find(const core::Id&) const;  // in the list
  const Highlight* selected() const { return find(core::Id::parse(*selectedID)); }
  bool isBookOrder() const;
  std::string title() const;
  std::string orderLabel() const;
  std::vector<ChapterGroup> chapterGroups() const;

  // --- Beside the list
  Prop<std::optional<model::HighlightCounts>> counts{};  // absent until they are known
  Prop<std::vector<model::Facet>> tags{};
  Prop<model::HighlightSummary> summary{};
  Prop<int> version{0};  // rises when highlights may have changed
  Prop<std::optional<core::CoreError>> lastError{};

  void reload() override;
  std::optional<std::string> reviewLabel() const;  // "3 of 10 done"
  std::uint64_t today() const;                     // for the review: a day of UTC

  // --- What a highlight is of. These look its book up, so they are for what is in sight.
  struct Source {
    std::string title;
    std::vector<std::string> authors;
  };
  Source sourceOf(const Highlight&) const;
  std::optional<std::string> bookTitle(const core::Id&) const;
  std::string copyText(const Highlight&) const;

  // --- Notes. What is typed stays here until it is stored or given up, whatever becomes of its field.
  std::string noteOf(const Highlight&) const;  // as typed, else as stored
  Binding<std::string> note(const Highlight&);
  using NoteSaved = std::function<void(const core::Result<Highlight>&)>;
  void saveNote(const core::Id&, NoteSaved = {});  // a failure goes to who asks for the answer, else to `lastError`
  void discardNote(const core::Id&);

  // --- Other changes
  void toggleFavourite(const core::Id&);
  void addTag(const core::Id&, std::string_view tag);
  void removeTag(const core::Id&, const std::string& tag);
  void setInReview(const core::Id&, bool include);
  void link(const core::Id&, const std::optional<core::Id>& book);
  Prop<std::optional<Highlight>> linking{};  // its sheet is open
  bool canUndo() const { return library.clients.undo; }
  void remove(const core::Id&);
  Prop<std::set<core::Id>> removed{};  // the client still finds them by id while they can be brought back

  void changed();  // by the reader, in these screens: also open books show it
  void failed(const core::CoreError&);

  // --- A highlight that is added by hand
  struct Draft {
    std::string text{}, note{};
    std::optional<core::Id> book{};
    bool operator==(const Draft&) const = default;
    bool isBlank() const;
  };
  Prop<bool> adding{false};  // its sheet is open; closing gives the draft up
  Prop<Draft> draft{};
  Prop<bool> isAdding{false};
  Prop<std::string> addError{};
  void add();  // success closes the sheet and selects it

  void keep() override;

 private:
  model::HighlightQuery query() const;
  void list();
  void setItems(Highlights);
  std::optional<Highlight> current(const core::Id&) const;
  void change(const core::Id&, const std::function<void(Highlight&)>&);  // in the list
  void apply(core::Call<Highlight>, std::function<void(const core::Result<Highlight>&)> ended = {});
  void setTags(const core::Id&, const std::vector<std::string>&);
  void joinNote(const Highlight& now);
  std::vector<std::vector<std::string>> typedNotes() const;
  void storeWhatWasLeft(const std::vector<std::vector<std::string>>&);
  void keepPassage();
  std::optional<Unsaved> unsaved();
  core::Day calendar() const;  // the reader's day, for the summary

  std::uint64_t seed_ = 1;
  int watchers_ = 0;
  Prop<int> edits_{0};  // that are not answered yet
  bool is_batching_ = false;
  mutable std::size_t found_last_ = 0;
  struct Typed {
    std::string text;
    std::set<std::string> known;  // what it was written over, and what was sent since
    bool isNew = true;            // nobody has tried to store it yet
    bool operator==(const Typed&) const = default;
  };
  Prop<std::map<core::Id, Typed>> typed_{};
  DraftKeeper typed_keeper_;
  std::optional<DraftKeeper> passage_keeper_;  // while its sheet is open
  std::map<core::Id, std::string> sent_;       // the newest that is not answered yet
  std::set<core::Id> removing_;
  Freeing freeing_;
  Refresh list_, counts_, tags_, summary_;
  std::uint64_t day_ = 0;  // of what was read last
  core::Day calendar_{};
  Timer midnight_;
  const Action unlisten_;
  Job job_;
};

// Where the sidebar lists them.
SidebarItem highlightsItem(const HighlightScope&);
inline SidebarItem dailyReviewItem() { return {"dailyReview"}; }

}  // namespace app
