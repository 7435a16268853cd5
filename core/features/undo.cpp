/*
 * Makes a change at once and keeps the way back for as long as its toast is open. Each undoable
 * method changes the account inside context_.edit, then gives offer a step that reverses the
 * change and, for deletions that only hide at first, a second step that really deletes. The
 * account's ledger holds one open entry, and a newer one moves it to the closing list. undo runs
 * the first step of the open entry, while commitUndo and commitAllUndo hand entries to the service
 * functions that finish them.
 */
#include "core/interface/undo.h"

#include <algorithm>
#include <atomic>
#include <set>
#include <utility>

#include "core/base/text.h"
#include "core/features/highlights/highlights.h"
#include "core/features/library/edit.h"
#include "core/features/library/library.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/shelved_works.h"
#include "core/features/reading/shelves.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using model::UndoToast;
using service::Account;
using service::Undoable;
using Ids = std::vector<Id>;
using Step = std::function<void(Account&)>;

core::Failure gone(std::string message) { return {core::ErrorCategory::not_found, std::move(message)}; }

// A work that is only shelved has no book to ask, so its title comes from the snapshot stored with
// it, or is empty if that can't be read.
std::string title_of(const Account& account, const Id& id) {
  if (!is_shelved_only(account, id)) return library_book(account, id).metadata.title;
  const auto work = core::sync::read_snapshot(account.cache->shelved_work(id).value_or(model::EntityState()));
  return work ? work->title : "";
}

// Both sides are lowered before they are compared, so "SciFi" finds "scifi".
bool has_tag(const std::vector<std::string>& tags, const std::string& tag) {
  return std::ranges::find(tags, core::lower(tag), core::lower) != tags.end();
}

class Undo final : public interface::UndoClient {
 public:
  explicit Undo(const Context& context) : context_(context) {}

  // Deleted books and highlights are only hidden at first.
  Call<UndoToast> deleteBooksUndoable(Ids books, bool assistive) override {
    return context_.edit([=, this](Account& account) {
      model::BooksDeleted done;
      // The set drops ids given twice, and those no longer in the library are passed over. It
      // fails only if none is left, so a partly outdated selection still works.
      for (const Id& id : std::set(books.begin(), books.end())) {
        if (const auto book = account.cache->book(id)) {
          done.books.push_back(id);
          done.titles.push_back(book->metadata.title);
        }
      }
      if (done.books.empty()) throw gone("That book is no longer in your library.");
      account.cache->set_books_hidden(done.books, true);
      const auto show = [books = done.books](Account& account) { account.cache->set_books_hidden(books, false); };
      // The finish step lifts the hiding before it deletes, so the deletion works on books in
      // their usual state and no hidden mark is left behind.
      return offer(account, done, assistive, show, [show, books = done.books](Account& account) {
        show(account);
        delete_books(account, books);
      });
    });
  }
  Call<UndoToast> deleteHighlightUndoable(Id id, bool assistive) override {
    return context_.edit([=, this](Account& account) {
      highlight(account, id);
      account.cache->set_highlight_hidden(id, true);
      const auto show = [id](Account& account) { account.cache->set_highlight_hidden(id, false); };
      return offer(account, model::HighlightDeleted{id}, assistive, show, [show, id](Account& account) {
        show(account);
        const auto there = account.cache->highlight(id);
        if (there && !there->deleted) delete_highlight(account, id);  // another device may have done it
      });
    });
  }

  Call<std::optional<UndoToast>> setReadingStatusUndoable(Id id, std::optional<model::Shelf> status,
                                                          bool assistive) override {
    return context_.edit([=, this](Account& account) -> std::optional<UndoToast> {
      const std::string title = title_of(account, id);
      const auto change = set_reading_status(account, context_.clock, id, status);
      // No change means no toast, and an earlier one stays open, as offer isn't reached.
      if (!change) return {};
      return offer(account, model::ReadingStatusChanged{id, title, core::sync::read_status(change->status), status},
                   assistive, [=](Account& account) { undo_status_change(account, id, *change); });
    });
  }

  // Only what was there comes back.
  Call<UndoToast> removeFromCollectionUndoable(Ids books, std::string collection, bool assistive) override {
    return context_.edit([=, this](Account& account) {
      // Only books that are in the collection now are noted. If A and B are chosen and just A is
      // in it, undoing adds A alone.
      Ids members;
      for (const Id& book : std::set(books.begin(), books.end()))
        if (std::ranges::count(library_book(account, book).collections, collection)) members.push_back(book);
      // The shelf's id is remembered next to its name, because the name may change while the toast
      // is open. If no shelf has that name, undoing uses the old name.
      std::optional<Id> shelf;
      for (const model::MyShelf& one : custom_shelves(account))
        if (one.name == collection) shelf = one.id;
      set_collection(account, members, collection, false);
      return offer(account, model::RemovedFromCollection{members, collection}, assistive, [=](Account& account) {
        Ids books = members;
        // Books deleted since then can't be put back, so they are dropped first.
        std::erase_if(books, [&](const Id& book) { return !account.cache->book(book); });
        std::string name = collection;
        for (const model::MyShelf& one : custom_shelves(account))
          if (shelf && one.id == shelf) name = one.name;  // it was renamed meanwhile
        set_collection(account, books, name, true);
      });
    });
  }
  Call<UndoToast> removeTagUndoable(Id book, std::string tag, bool assistive) override {
    return context_.edit([=, this](Account& account) {
      // Tags are matched without regard to case but kept as they were written. Removing "fantasy"
      // from "Fantasy" and "SF" leaves "SF" and remembers "Fantasy" for the way back.
      std::vector<std::string> kept, removed;
      for (const std::string& one : library_book(account, book).metadata.tags)
        (core::lower(one) == core::lower(tag) ? removed : kept).push_back(one);
      replace_tags(account, book, kept);
      return offer(account, model::TagRemoved{book, tag}, assistive, [=](Account& account) {
        // The tags are read afresh, so those added meanwhile survive. If the tag was given again,
        // nothing is done; otherwise the removed ones go to the end, not to their old places.
        auto tags = library_book(account, book).metadata.tags;
        if (has_tag(tags, tag)) return;
        tags.insert(tags.end(), removed.begin(), removed.end());
        replace_tags(account, book, tags);
      });
    });
  }
  Call<UndoToast> deleteShelfUndoable(Id id, bool assistive) override {
    return context_.edit([=, this](Account& account) {
      // The whole shelf is copied before it is deleted, since the toast and the way back both need
      // it.
      const auto shelf = account.cache->shelf(id);
      if (!shelf) throw gone("That shelf is gone.");
      account.cache->delete_shelf(id);
      return offer(account, model::ShelfDeleted{*shelf}, assistive,
                   [=](Account& account) { account.cache->restore_shelf(*shelf); });
    });
  }

  std::optional<UndoToast> currentUndo() override {
    const auto current = context_.now([&](Account& account) -> std::optional<UndoToast> {
      const auto ledger = account.undo.lock();
      if (!ledger->open) return {};
      UndoToast toast = ledger->open->toast;
      // The window shrinks to the time that is left and doesn't go below zero. The superseded
      // toasts were already named when this one was offered, so they aren't repeated.
      toast.window = std::max(ledger->open->until - context_.clock.now(), core::Clock::Time());
      toast.superseded.clear();
      return toast;
    });
    // The outer optional is empty without an account and the inner one without an open toast; both
    // become nothing.
    return current.value_or(std::nullopt);
  }
  Call<std::optional<model::UndoAction>> undo(std::uint64_t toast) override {
    return context_.edit([=](Account& account) -> std::optional<model::UndoAction> {
      std::optional<Undoable> done;
      // Only the open toast can be undone; an older one that has moved to the closing list gives
      // nothing. The lock ends with this statement, so the undo step runs without it.
      if (auto ledger = account.undo.lock(); ledger->open && ledger->open->toast.id == toast)
        done = ledger->take(toast);
      if (!done) return {};
      done->undo(account);
      return done->toast.action;
    });
  }
  Call<model::UndoCommit> commitUndo(std::uint64_t toast) override {
    return context_.edit([=](Account& account) {
      // Here too the lock lasts for this one statement, and finish runs without it. A toast that
      // is no longer in the ledger gives an empty commit.
      const auto done = account.undo.lock()->take(toast);
      return done ? service::finish(account, *done) : model::UndoCommit();
    });
  }
  Call<std::vector<model::UndoFailure>> commitAllUndo() override { return context_.edit(service::finish_all); }

 private:
  // Stores the steps under a new toast id and returns the toast. If toast 7 is still open when 8
  // is offered, 7 goes to the closing list and 8 names it as superseded, so the caller knows which
  // one to take down.
  UndoToast offer(Account& account, model::UndoAction action, bool assistive, Step undo, Step finish = {}) {
    UndoToast toast{.id = ++last_, .message = model::undo_message(action), .window = model::undo_window(assistive)};
    toast.action = std::move(action);
    {
      // The lock covers only this block, since finish_all below works on the same account.
      auto ledger = account.undo.lock();
      if (auto older = std::exchange(ledger->open, std::nullopt)) {
        toast.superseded.push_back(older->toast.id);
        ledger->closing.push_back(*std::move(older));
      }
      ledger->open = {toast, context_.clock.now() + toast.window, std::move(undo), std::move(finish)};
    }
    try {
      // Checked after the entry is stored: if the account was left during the edit, its changes
      // are finished now instead of staying open in an account that is no longer current.
      context_.accounts.check(account);
    } catch (const core::Failure&) { service::finish_all(account); }  // it was left meanwhile
    return toast;
  }

  const Context context_;
  std::atomic<std::uint64_t> last_ = 0;  // toast of all accounts: an old one must not mean another's change
};

}  // namespace

std::unique_ptr<interface::UndoClient> make_undo(const Context& context) { return std::make_unique<Undo>(context); }

}  // namespace features
