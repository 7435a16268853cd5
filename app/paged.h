#pragma once
#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "app/job.h"
#include "core/model/page.h"
#include "view/state.h"

namespace app {

// A list that the service gives out page by page, read with one request at a time. No row stands in it twice. Like a
// Job, it is among its model's last members.
template <class T>
class Paged {
 public:
  using Fetch = std::function<core::Call<model::Page<T>>(const model::Cursor&)>;  // no cursor: the first page

  // For pages that are part of another answer: runs one call in the job, and gives its page to `Take`.
  using Take = std::function<void(core::Result<model::Page<T>>)>;
  using Ask = std::function<void(Job&, const model::Cursor&, Take)>;

  // `key` tells rows apart. `refreshed` is called when all rows have been replaced.
  Paged(Fetch fetch, std::function<std::string(const T&)> key, std::function<void()> refreshed = {})
      : Paged([fetch](Job& job, const model::Cursor& cursor, Take take) { job.run(fetch(cursor), std::move(take)); },
              std::move(key), std::move(refreshed)) {}
  Paged(Ask ask, std::function<std::string(const T&)> key, std::function<void()> refreshed = {})
      : ask_(std::move(ask)), key_(std::move(key)), refreshed_(std::move(refreshed)) {}

  view::Prop<std::vector<T>> rows{};  // a stored page may be put here to stand until the first answer
  view::Prop<bool> isLoaded{false}, hasMore{false};
  view::Prop<bool> isRefreshing{false}, isLoadingMore{false};  // also while it waits for its turn
  // Of the last request; the rows stay as they were. That of a refresh stands until one succeeds.
  view::Prop<std::optional<core::CoreError>> error{};

  // Reads as many pages as are shown, at first one, and puts them in place of the rows at once. Asked for during
  // another, it follows that one.
  void refresh() {
    wants_refresh_ = true;
    isRefreshing = true;
    goOn();
  }
  // For news at the top: reads only down to a row that is shown, and leaves those below it as they are.
  void refreshTop() {
    wants_top_ = true;
    isRefreshing = true;
    goOn();
  }
  void more() {
    if (!hasMore.peek()) return;
    isLoadingMore = true;
    goOn();
  }
  // With `refresh` after it: the list is another one now.
  void reset() {
    ++number_;
    job_.cancel();
    is_asking_ = wants_refresh_ = wants_top_ = is_old_ = false;
    shown_ = {};
    rows.edit([](std::vector<T>& all) { all.clear(); });
    isLoaded = false, hasMore = false, isRefreshing = false, isLoadingMore = false;
    error = std::nullopt;
  }

 private:
  struct Walk {                        // how far the list has been read
    std::size_t pages = 0, empty = 0;  // `empty`: the last ones, which brought nothing new
    model::Cursor next;
    std::set<std::string> keys, cursors;

    static constexpr std::size_t most_empty = 20;
    bool seeks() const { return next && empty > 0 && empty < most_empty; }
  };

  void goOn() {
    if (is_asking_) return;
    isRefreshing = wants_refresh_ || wants_top_;
    if (!hasMore.peek()) isLoadingMore = false;
    if (isRefreshing.peek()) {
      is_top_ = !std::exchange(wants_refresh_, false) && isLoaded.peek() && !is_old_;
      wants_top_ = false;
      fresh_ = {};
      fresh_rows_.clear();
      ask(true);
    } else if (isLoadingMore.peek()) {
      ask(false);
    }
  }

  void ask(bool refreshes) {
    is_asking_ = true;
    ask_(job_, (refreshes ? fresh_ : shown_).next,
         [this, refreshes, number = number_](core::Result<model::Page<T>> page) {
           if (number != number_) return;
           if (!page) {
             if (!page.error().is_cancelled()) error = page.error();
           } else if (refreshes) {
             add(std::move(*page), fresh_, fresh_rows_);
             const bool is_joined = is_top_ && join();
             if (!is_joined && fresh_.next && (fresh_.pages < shown_.pages || fresh_.seeks())) return ask(true);
             shown_ = std::move(fresh_);
             rows.edit([&](std::vector<T>& all) { all = std::move(fresh_rows_); });
           } else {
             rows.edit([&](std::vector<T>& all) { add(std::move(*page), shown_, all); });
             if (shown_.seeks()) return ask(false);
           }
           is_asking_ = false;
           if (refreshes) is_old_ = !page;
           if (!refreshes) isLoadingMore = false;
           if (page) isLoaded = true, hasMore = shown_.next.has_value();
           if (page && !is_old_) error = std::nullopt;
           if (page && refreshes && refreshed_) refreshed_();
           goOn();
         });
  }

  // A cursor that comes a second time would lead in a circle, so it is an end too.
  void add(model::Page<T> page, Walk& walk, std::vector<T>& to) const {
    const std::size_t before = to.size();
    for (T& row : page.items)
      if (walk.keys.insert(key_(row)).second) to.push_back(std::move(row));
    walk.empty = to.size() > before ? 0 : walk.empty + 1;
    const model::Cursor& next = page.next_cursor;
    walk.next = next && !next->empty() && walk.cursors.insert(*next).second ? next : model::Cursor();
    ++walk.pages;
  }

  // What is shown below the last fresh row goes on behind it.
  bool join() {
    const std::vector<T>& all = rows.peek();
    if (fresh_rows_.empty()) return false;
    auto row = std::ranges::find(all, key_(fresh_rows_.back()), key_);
    if (row == all.end()) return false;
    const std::size_t a_page = std::max<std::size_t>(1, fresh_rows_.size() / fresh_.pages);
    while (++row != all.end())
      if (fresh_.keys.insert(key_(*row)).second) fresh_rows_.push_back(*row);
    fresh_.pages = std::max(shown_.pages, (fresh_rows_.size() + a_page - 1) / a_page);
    fresh_.next = shown_.next, fresh_.cursors = shown_.cursors;
    return true;
  }

  const Ask ask_;
  const std::function<std::string(const T&)> key_;
  const std::function<void()> refreshed_;
  Walk shown_, fresh_;
  std::vector<T> fresh_rows_;
  bool is_asking_ = false, wants_refresh_ = false, wants_top_ = false, is_top_ = false, is_old_ = false;
  int number_ = 0;  // answers with an earlier one are of another list
  Job job_;
};

}  // namespace app
