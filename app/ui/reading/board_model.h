#pragma once
#include "app/freeing.h"
#include "app/refresh.h"
#include "app/ui/library/model.h"
#include "core/model/reading/board.h"

namespace app {

class ReadingYearModel;

inline constexpr char boardKind[] = "reading";  // of its SidebarItem

// The books by reading status, and what reading has changed by itself or asks about. Needs a client for reading.
// Who changes a status or a progress elsewhere calls Browse::reload; the board is read only while a view shows it.
class ReadingBoardModel final : public AccountModel {
 public:
  using Status = std::optional<model::Shelf>;
  using Prompts = std::vector<model::MarkReadPrompt>;
  explicit ReadingBoardModel(LibraryModel&);

  LibraryModel& library;
  Prop<std::vector<model::BoardColumn>> columns{model::reading_columns()};  // written with `edit`: one is very long
  Prop<bool> isLoaded{false};
  Prop<int> answers{0};  // rises when the columns have been read anew
  Prop<model::BoardSort> sort{model::BoardSort::recent_activity};
  Prop<std::string> search{};                       // only the view of the board hides what it does not find
  Prop<std::optional<std::string>> errorMessage{};  // of the last load; failures of actions are toasts

  struct Landed {
    core::Id card;
    bool takesFocus = false;  // it was moved by keys
    bool operator==(const Landed&) const = default;
  };
  Prop<Landed> landed{};  // for a moment after a move

  Prop<std::optional<model::ReadingAutoChange>> toast{};  // the newest
  Prop<Prompts> prompts{};
  Prop<bool> reviewingPrompts{false};
  Prop<bool> autoMarkReadOnFinish{false};
  Prop<std::shared_ptr<ReadingYearModel>> goal{};  // while the reader looks at the year's goal, which they may change

  View keepLoaded(const View&);  // while that view of the sidebar's selection is in sight
  void reload() override;

  // Each shows at once. A card that is not on the board, or stands there already, is left alone.
  void move(const core::Id& card, Status, bool byKeys = false);
  void step(const core::Id& card, int columns);
  bool drop(const std::vector<core::Id>& cards, Status);  // false: none is on the board

  void openCard(const model::BoardCard&);
  const model::BoardCard* workCard(const core::Id&) const;  // of a work without a copy

  void undoToast();
  void dismissToast();
  void holdToast(bool on) { toast_time_.hold(on); }
  void markRead(Prompts);  // one after the other, past those that fail
  void dismiss(const Prompts&);
  void setAutoMarkReadOnFinish(bool);

 private:
  std::optional<std::size_t> columnIndex(const core::Id& card) const;
  void readNotices();
  void ended(std::string_view wish, const core::Result<void>&);

  interface::ReadingClient& client_;
  Prop<int> reloads_{0};
  std::set<core::Id> answered_;  // books of prompts, and changes, whose call still runs
  int settings_ = 0;             // changes of the setting that still run
  Timer settling_;
  ToastTime toast_time_;
  Freeing freeing_;
  Refresh board_;
  Job job_;
};

std::optional<std::string> promptSummary(const ReadingBoardModel::Prompts&);  // of two or more

}  // namespace app
