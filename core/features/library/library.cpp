/*
 * Offers the library to the interface: signing in and out, importing, syncing, browsing, shelves
 * and edits. Library itself holds little logic; its methods pass the work to the cache, to the
 * sync or to the functions of edit and import, and choose how it runs: at once through `now`, as a
 * Call through `read` or `edit`, or on the workers when the service is involved. Browsing is put
 * together here, from a scope and a typed text, and so is the background sync with its limit on
 * time.
 */
#include "core/features/library/library.h"

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/cache/error.h"
#include "core/features/asking.h"
#include "core/features/invalid.h"
#include "core/features/library/covers.h"
#include "core/features/library/edit.h"
#include "core/features/library/import.h"
#include "core/features/makers.h"
#include "core/features/reading/shelved_works.h"
#include "core/features/reading/shelves.h"
#include "core/features/sync/sync.h"
#include "core/interface/library.h"
#include "core/model/library/query.h"

namespace features {

using core::Call;
using core::Id;
using core::Result;
using core::Stop;
using model::BookSort;

// For callers that can't go on without the book. Where its absence is an ordinary answer, as in
// cached_file, the cache is asked directly.
model::BookSummary library_book(const service::Account& account, const Id& id) {
  if (auto book = account.cache->book(id)) return *std::move(book);
  throw cache::CacheError::not_found("book", id);
}

// As model::browse_query, but not by way of a text, which has a limit: names may be longer.
std::vector<model::BookSummary> browse(const service::Account& account, const model::BrowseScope& scope,
                                       std::string_view text, BookSort sort) {
  using namespace model::query;
  // Indexed by scope.kind below, so the order has to follow the kinds of BrowseScope, and a new
  // kind needs its entry here.
  constexpr Field fields[] = {{}, Field::author, Field::series, Field::tag, Field::genre, Field::collection};
  And all;
  if (scope.kind == model::BrowseScope::query) {
    auto query = parse(scope.text);
    // A scope that can't be parsed is an error with its position. The typed text is treated more
    // gently: below, it is searched for as plain text if it is no query.
    if (!query) throw cache::CacheError::invalid_query(query.error().message, query.error().position);
    all.members.push_back(*std::move(query));
  } else if (scope.kind == model::BrowseScope::collection) {
    all.members.emplace_back(OnShelf{scope.text, core::lower(scope.text)});
  } else if (scope.kind != model::BrowseScope::all) {
    all.members.emplace_back(Compare{fields[scope.kind], Op::equal, core::lower(scope.text)});
  }
  text = core::trim(text);
  // The text is tried as words first. If no book in the scope has them, they are taken out again,
  // so that they don't narrow the second attempt, which reads the same text as a query.
  if (auto words = as_words(text)) {
    all.members.push_back(*std::move(words));
    if (auto books = account.cache->find_books(all, sort); !books.empty()) return books;
    all.members.pop_back();
  }
  if (!text.empty()) all.members.push_back(parse(text).value_or(Text{core::lower(text)}));
  // Without scope and text there is no condition at all, and the plain list is asked for.
  return all.members.empty() ? account.cache->list_books(sort) : account.cache->find_books(all, sort);
}

// Looks for the digest that the book has now, so a file from before a change isn't found. Nothing
// also when the book is unknown or has no digest.
std::optional<std::filesystem::path> cached_file(service::Account& account, const Id& id) {
  const auto book = account.cache->book(id);
  const auto hash = core::BlobHash::parse(book ? book->blake3.value_or("") : "");
  return hash ? account.cache->blob_path(hash) : std::nullopt;
}

namespace {

// Trims for the check only: a name with spaces around it passes and is kept as it was given.
void check_name(std::string_view name) {
  if (core::trim(name).empty()) throw invalid("name", "Give the shelf a name.");
}

// Work that becomes a Call may run after the method has returned, so those lambdas copy their
// arguments, while those for `now` may refer to them. Many reach context_ through `this`, so the
// object has to outlive the Calls it gave out.
class Library final : public interface::CoreClient {
 public:
  explicit Library(const Context& context) : context_(context) {}

  bool isSignedIn() const override { return context_.core.session.is_signed_in(); }
  std::optional<core::Id> accountId() const override {
    try {
      return context_.core.accounts.current()->id;
    } catch (const core::Failure&) { return {}; }  // no library could be opened
  }
  Call<void> signOut() override {
    return {context_.workers, [this](Stop stop) { context_.core.session.sign_out(stop); }};
  }
  Call<model::Me> me() override {
    return asking(context_, [](const Asking& service) { return service.get<model::Me>("/v1/me"); }, Errors::plain);
  }

  Call<interface::ImportResult> importFile(std::filesystem::path file, Report report) override {
    return {context_.workers, [=, this](Stop stop) {
              const auto account = context_.core.session.account(stop);
              const auto done = import_file(context_, *account, file, report, stop);
              return interface::ImportResult{done.book_id, done.deduplicated};
            }};
  }

  Call<interface::SyncReport> sync(Report report) override {
    return {context_.workers, [=, this](Stop stop) {
              const auto done = sync_now(report, stop);
              // Reached only if the sync didn't throw.
              start_prefetch(context_);
              return done;
            }};
  }
  Call<interface::SyncReport> backgroundSync(std::chrono::milliseconds budget) override {
    return {context_.workers, [=, this](Stop stop) { return background_sync(budget, stop); }};
  }
  Result<model::PendingSummary> pendingSummary() override {
    return context_.now([](service::Account& account) { return account.cache->pending_summary(); });
  }
  Call<std::uint32_t> retryParked() override {
    return context_.edit([](service::Account& account) { return account.cache->retry_parked(); });
  }

  // When no account can be had, the caller gets an empty Listening instead of an error and hears
  // nothing.
  core::Feed<model::Edited>::Listening onEdit(std::function<void(model::Edited)> hear) override {
    return context_.now([&](service::Account& account) { return account.cache->edited.listen(std::move(hear)); })
        .value_or(core::Feed<model::Edited>::Listening());
  }

  Result<model::BookSummary> book(const Id& id) override {
    return context_.now([&](service::Account& account) { return library_book(account, id); });
  }
  Call<Books> listBooks(BookSort sort) override {
    return context_.read([=](service::Account& account) { return account.cache->list_books(sort); });
  }
  Call<Books> search(std::string words, std::optional<std::uint32_t> limit) override {
    return context_.read([=](service::Account& account) { return account.cache->search(words, limit); });
  }
  Call<Books> queryBooks(std::string query, BookSort sort) override {
    return context_.read([=](service::Account& account) { return account.cache->query_books(query, sort); });
  }
  Call<model::LibraryStart> libraryStart(BookSort sort) override {
    return context_.read([=](service::Account& account) {
      const cache::Cache& cache = *account.cache;
      // All from one read, for the first screen. The list stops at 100, so the count is asked for
      // separately: with 250 books there are 100 entries and a count of 250.
      return model::LibraryStart{cache.list_books(sort, 100), cache.list_books({model::SortKey::added, false}, 12),
                                 cache.count_books()};
    });
  }
  Call<Books> browse(model::BrowseScope scope, std::string text, BookSort sort) override {
    return context_.read([=](service::Account& account) { return features::browse(account, scope, text, sort); });
  }
  Call<model::GroupedBooks> browseGrouped(model::BrowseScope scope, std::string text, BookSort sort,
                                          model::GroupKey by) override {
    return context_.read([=](service::Account& account) {
      Books books = features::browse(account, scope, text, sort);
      std::map<Id, model::Shelf> statuses;
      // The statuses are gathered only for the grouping that needs them. A book without one gets
      // no entry in the map.
      if (by == model::GroupKey::reading_status)
        for (const ReadingEntry& entry : reading_entries(account))
          if (entry.reading.status) statuses.emplace(entry.id, *entry.reading.status);
      auto groups = model::group_books(books, by, statuses);
      // The books are moved only now, as the grouping above still had to read them.
      return model::GroupedBooks{std::move(books), std::move(groups)};
    });
  }
  Call<Facets> authors() override {
    return context_.read([](service::Account& account) { return account.cache->authors(); });
  }
  Call<Facets> series() override {
    return context_.read([](service::Account& account) { return account.cache->series(); });
  }
  Call<Facets> tags() override { return facets("tags"); }
  Call<Facets> genres() override { return facets("genres"); }
  Call<Facets> collections() override {  // with works that have no copy in the library
    return context_.read([](service::Account& account) {
      Facets facets;
      // Counts come from the shelves themselves and not from set_facets, which knows tags and
      // genres.
      for (model::MyShelf& shelf : custom_shelves(account)) facets.push_back({std::move(shelf.name), shelf.count});
      return facets;
    });
  }

  Result<std::vector<model::SmartShelf>> shelves() override {
    return context_.now([](service::Account& account) { return account.cache->shelves(); });
  }
  Call<Books> shelfBooks(Id shelf) override {
    return context_.read([=](service::Account& account) { return account.cache->shelf_books(shelf); });
  }
  Call<model::SmartShelf> createShelf(std::string name, std::string query, BookSort sort) override {
    return context_.edit([=](service::Account& account) {
      // Checked inside the edit, so a blank name comes back as the failure of the Call, before the
      // cache is touched.
      check_name(name);
      return account.cache->create_shelf(name, query, sort);
    });
  }
  Call<void> updateShelf(Id shelf, std::string name, std::string query, BookSort sort) override {
    return context_.edit([=](service::Account& account) {
      check_name(name);
      account.cache->update_shelf(shelf, name, query, sort);
    });
  }
  Call<void> deleteShelf(Id shelf) override {
    return context_.edit([=](service::Account& account) { account.cache->delete_shelf(shelf); });
  }

  Call<model::BookSummary> updateMetadata(Id book, model::MetadataInput input) override {
    return context_.edit([=](service::Account& account) { return update_metadata(account, book, input); });
  }
  Call<model::BookSummary> replaceTags(Id book, std::vector<std::string> tags) override {
    return context_.edit([=](service::Account& account) { return replace_tags(account, book, tags); });
  }
  Call<model::BookSummary> setGenreHidden(Id book, std::string genre, bool hidden) override {
    return context_.edit([=](service::Account& account) { return set_genre_hidden(account, book, genre, hidden); });
  }
  Call<void> setTag(std::vector<Id> books, std::string tag, bool present) override {
    return context_.edit([=](service::Account& account) { set_tag(account, books, tag, present); });
  }
  Call<void> setCollection(std::vector<Id> books, std::string collection, bool present) override {
    return context_.edit([=](service::Account& account) { set_collection(account, books, collection, present); });
  }
  Call<std::uint32_t> deleteBooks(std::vector<Id> books) override {
    return context_.edit([=](service::Account& account) { return delete_books(account, books); });
  }

 private:
  // The lambda copies the view but not its text, so `set` has to outlive the Call; the callers
  // pass string literals.
  Call<Facets> facets(std::string_view set) const {
    return context_.read([=](service::Account& account) { return account.cache->set_facets(set); });
  }

  interface::SyncReport sync_now(const Report& report, const Stop& stop) {
    // The account isn't used here, but getting it has to succeed before the pass begins.
    context_.core.session.account(stop);
    return context_.sync->pass(report, stop);
  }

  // Out of time is no failure: what has gone out and come in by then stays.
  interface::SyncReport background_sync(std::chrono::milliseconds budget, const Stop& stop) {
    // Joins two reasons to stop, the caller's and the timer's, in one token for the sync. The
    // order of these three matters: they are destroyed in reverse, so the timer has been stopped
    // and joined and the callback removed before the source goes.
    std::stop_source time_is_up;
    // If the caller has stopped already, this runs at once and the sync starts with a stopped
    // token.
    const std::stop_callback with_caller(stop, [&] { time_is_up.request_stop(); });
    const std::jthread timer([&](const Stop& end) {
      try {
        // Sleeps on the thread's own token, so that a sync done early doesn't have to wait out the
        // budget: the jthread's destructor requests the stop, and the sleep ends with Cancelled.
        context_.clock.sleep(budget, end);
        time_is_up.request_stop();
      } catch (const core::Cancelled&) {}
    });
    interface::SyncReport done;
    try {
      done = sync_now([](model::Progress) {}, time_is_up.get_token());
      // Only now: a file that goes while the service is out of reach can't be fetched again.
      context_.core.make_room(*context_.accounts.current(), "background sync");
    } catch (const core::Cancelled&) {
      // Both reasons arrive as Cancelled. If it was the caller, this throws and the Call ends as
      // cancelled. Otherwise the time was up: with a budget of 5 seconds and a sync that needs 8,
      // the report holds its defaults except for the number of edits still queued.
      core::check(stop);
      done.pending = context_.accounts.current()->cache->pending_summary().queued;
    }
    // Also reached when the time ran out, but not when the caller stopped or the sync failed in
    // another way.
    start_prefetch(context_);
    return done;
  }

  // A copy, so the Context given to make_library need not live as long as the Library.
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::CoreClient> make_library(const Context& context) {
  return std::make_unique<Library>(context);
}

}  // namespace features
