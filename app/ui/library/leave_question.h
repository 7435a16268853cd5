#pragma once
#include <deque>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "app/ui/library/model.h"

namespace app {

struct LeaveWords {
  const char *title = "Unsaved changes", *stay = "Keep Editing", *leave = "Discard Changes";
};
inline constexpr LeaveWords importWords{"Books are still being added", "Keep Importing", "Leave Anyway"};

// What would be lost if the reader left now.
struct Unsaved {
  std::string question{};  // none: it is being stored, which is waited for
  Action discard{};        // none: it is only not waited for any longer
  LeaveWords words{};
  Action stay{};  // leads the reader back to it
};

// The main window asks whether to give something up. Who holds a text that isn't saved enters here, once, what tells of
// it (a FormPlace does so for its forms), and so does who works on what the program's end would break off. Before a
// sign-out or quit they are asked, and the reader about each, one after the other.
class LeaveQuestion final : public AccountModel {
 public:
  using Look = std::function<std::optional<Unsaved>()>;
  explicit LeaveQuestion(LibraryModel& library) : library_(library) {}

  void addText(Look look) { texts_.push_back(std::move(look)); }
  const Look* addWork(Look look) { return &work_.emplace_back(std::move(look)); }
  // After a sign-in that ended by itself, also while it asks, no form can be reached: texts wait for their reader. All
  // who want to leave meanwhile get the same answer.
  void leave(std::function<void(bool mayLeave)> then);
  // About what was typed since, while the rest was sent. `stays` is from before that.
  void askAgain(int stays, std::function<void(bool mayLeave)> then);
  bool isLeaving() const { return !leaving_.empty(); }
  bool waitsFor(const Look* work) const { return isLeaving() && !left_.contains(work); }
  void stay();
  int stays() const { return stays_; }
  void keep() override { soon(); }

  Prop<std::optional<std::string>> message{};
  LeaveWords words;
  void ask(std::string what, std::function<void(bool discards)> then, LeaveWords around = {});
  void answer(bool discards);

 private:
  void goOn();
  void soon();
  void end(bool mayLeave);

  LibraryModel& library_;
  std::deque<Look> texts_, work_;
  std::vector<std::function<void(bool)>> leaving_;
  std::function<void(bool)> then_;
  int stays_ = 0;  // how often somebody did, though the rest is still being sent
  const Look* asked_ = nullptr;
  std::set<const Look*> left_;  // that the reader doesn't wait for
  view::Follower changes_{[this] { soon(); }};
  Job job_;
};

}  // namespace app
