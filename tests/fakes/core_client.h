/*
 * Declares a client for tests that answers from a FakeLibrary it shares with other fakes. The
 * public fields hold what the library doesn't: a test sets them before a call, and signOut and
 * retryParked change them. Answers that are ready at once go through give, changes to one book
 * through edit, and the browsing calls through the private find and facets.
 */
#pragma once
#include <string_view>

#include "core/base/text.h"
#include "core/interface/library.h"
#include "core/model/account/onboarding.h"
#include "core/model/library/texts.h"
#include "tests/fakes/library.h"

namespace fakes {

// The query language is not known here: a query finds the books that hold its text in title, series, authors or tags.
class FakeCoreClient final : public interface::CoreClient {
  using Id = core::Id;
  using Book = model::BookSummary;

 public:
  explicit FakeCoreClient(FakeLibrary& library) : library_(library) {}

  bool is_signed_in = true;
  model::Me account{.id = id(500), .subject = "reader", .onboarding_version = model::onboarding_version};
  // Not worked out from the library: a test sets the numbers it wants to see reported.
  interface::SyncReport sync_report;
  // pendingSummary gives this as it stands; retryParked moves its parked number to queued and
  // clears its last error.
  model::PendingSummary pending;
  std::vector<model::Progress> progress;  // that import and sync report

  bool isSignedIn() const override { return is_signed_in; }
  // Goes by the account's id and not by is_signed_in, so it still answers after signOut. An empty
  // id gives nullopt.
  std::optional<core::Id> accountId() const override { return account.id ? std::optional(account.id) : std::nullopt; }
  core::Call<void> signOut() override;
  core::Call<model::Me> me() override { return give("me", account); }

  core::Call<interface::ImportResult> importFile(std::filesystem::path file, Report report) override;
  core::Call<interface::SyncReport> sync(Report report) override;
  core::Call<interface::SyncReport> backgroundSync(std::chrono::milliseconds) override;
  core::Result<model::PendingSummary> pendingSummary() override;
  core::Call<std::uint32_t> retryParked() override;
  // Listens to the library's own feed, so edits sent there by others are heard too.
  core::Feed<model::Edited>::Listening onEdit(std::function<void(model::Edited)> hear) override {
    return library_.edited.listen(std::move(hear));
  }

  core::Result<Book> book(const Id& id) override;
  core::Call<Books> listBooks(model::BookSort sort) override { return give("listBooks", find({}, {}, sort)); }
  core::Call<Books> search(std::string words, std::optional<std::uint32_t> limit) override {
    Books found = find({}, words, {});
    // Cut after the sort, so the first ones in order stay. Without a limit all are given, and a
    // limit of 0 gives an empty list.
    if (limit && found.size() > *limit) found.resize(*limit);
    return give("search", std::move(found));
  }
  core::Call<Books> queryBooks(std::string query, model::BookSort sort) override;
  core::Call<model::LibraryStart> libraryStart(model::BookSort sort) override;
  core::Call<Books> browse(model::BrowseScope scope, std::string text, model::BookSort sort) override;
  core::Call<model::GroupedBooks> browseGrouped(model::BrowseScope scope, std::string text, model::BookSort sort,
                                                model::GroupKey key) override;
  core::Call<Facets> authors() override { return facets("authors", model::BrowseScope::author); }
  core::Call<Facets> series() override { return facets("series", model::BrowseScope::series); }
  core::Call<Facets> tags() override { return facets("tags", model::BrowseScope::tag); }
  core::Call<Facets> genres() override { return facets("genres", model::BrowseScope::genre); }
  core::Call<Facets> collections() override { return facets("collections", model::BrowseScope::collection); }

  core::Result<std::vector<model::SmartShelf>> shelves() override;
  core::Call<Books> shelfBooks(Id id) override;
  core::Call<model::SmartShelf> createShelf(std::string name, std::string query, model::BookSort sort) override;
  core::Call<void> updateShelf(Id id, std::string name, std::string query, model::BookSort sort) override;
  core::Call<void> deleteShelf(Id id) override;

  core::Call<Book> updateMetadata(Id id, model::MetadataInput input) override;
  core::Call<Book> replaceTags(Id id, std::vector<std::string> tags) override;
  core::Call<Book> setGenreHidden(Id id, std::string genre, bool hidden) override;
  core::Call<void> setTag(std::vector<Id> books, std::string tag, bool present) override;
  core::Call<void> setCollection(std::vector<Id> books, std::string collection, bool present) override;
  core::Call<std::uint32_t> deleteBooks(std::vector<Id> books) override;

 private:
  // The answer is already made when library_.later is called, so this suits calls that can't fail.
  // A method that may throw does its work inside the function it passes to later instead.
  template <class T>
  core::Call<T> give(const char* method, T answer) {
    return library_.later(method, [&] { return answer; });
  }

  // The change works on a copy that is stored only at the end, so it may throw halfway without
  // leaving a half-edited book in the library. The answer is the book as stored.
  template <class F>
  core::Call<Book> edit(const char* method, const Id& id, F change) {
    return library_.later(method, [&] {
      Book book = library_.book(id);
      change(book);
      return library_.book(id) = book;
    });
  }

  model::SmartShelf& shelf(const Id& id);

  static void set(std::vector<std::string>& names, const std::string& name, bool present);

  static std::vector<std::string> names(const Book& book, model::BrowseScope::Kind kind);

  static bool holds(const Book& book, std::string_view text);

  // listBooks passes an empty scope and text to get the whole library.
  Books find(const model::BrowseScope& scope, std::string_view text, model::BookSort sort) const;

  // The method is the name of the public call, since five of them share this and each reaches the
  // library under its own name.
  core::Call<Facets> facets(const char* method, model::BrowseScope::Kind kind);

  // Held by reference and not owned: the library has to outlive this client, and changes made here
  // are seen by the others that use it.
  FakeLibrary& library_;
};

}  // namespace fakes
