/*
 * Implements the client interface of the library, in which the signed-in check, signing out and
 * fetching /v1/me do real work. The latter two hand a function to the workers and return a Call.
 * The other methods return not_built, which turns into whichever result type the method declares
 * and carries one fixed error, so callers get an ordinary failure and not an empty list.
 */
#include "core/features/library.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using core::Result;
using core::Stop;

// Stands in place of what is not built yet.
struct NotBuilt {
  static core::CoreError error() { return {core::ErrorCategory::internal, "Not available in this build."}; }
  // T is deduced from the return type of the method, so one object serves a Call of Books, of void
  // and of the rest. The error is wrapped in a Result first and the Call is made from that,
  // without naming the workers.
  template <class T>
  operator Call<T>() const {
    return Result<T>(std::unexpected(error()));
  }
  // For the methods that return a Result directly, such as pendingSummary and shelves.
  template <class T>
  operator Result<T>() const {
    return std::unexpected(error());
  }
};
constexpr NotBuilt not_built;

class Library final : public interface::CoreClient {
 public:
  Library(service::Core& core, const ServiceCall& service)
      : workers_(core.workers), session_(core.session), service_(service) {}

  Call<model::Me> me() override {
    // The function captures the this pointer, not copies of the members, so the Library has to
    // live until the call has run.
    return {workers_, [=, this](Stop stop) { return service_.get<model::Me>(Errors::plain, "/v1/me", stop); }};
  }

  // Answered directly from the session, with no Call to wait for.
  bool isSignedIn() const override { return session_.is_signed_in(); }
  Call<void> signOut() override {
    return {workers_, [this](Stop stop) { session_.sign_out(stop); }};
  }
  // The arguments are dropped, so the report function is never called.
  Call<interface::ImportResult> importFile(std::filesystem::path, Report) override { return not_built; }
  Call<interface::SyncReport> sync(Report) override { return not_built; }
  Call<interface::SyncReport> backgroundSync(std::chrono::milliseconds) override { return not_built; }
  Result<model::PendingSummary> pendingSummary() override { return not_built; }
  Call<std::uint32_t> retryParked() override { return not_built; }
  Result<model::BookSummary> book(const Id&) override { return not_built; }
  Call<Books> listBooks(model::BookSort) override { return not_built; }
  Call<Books> search(std::string) override { return not_built; }
  Call<Books> queryBooks(std::string, model::BookSort) override { return not_built; }
  Call<Books> browse(model::BrowseScope, std::string, model::BookSort) override { return not_built; }
  Call<model::GroupedBooks> browseGrouped(model::BrowseScope, std::string, model::BookSort, model::GroupKey) override {
    return not_built;
  }
  Call<Facets> authors() override { return not_built; }
  Call<Facets> series() override { return not_built; }
  Call<Facets> tags() override { return not_built; }
  Call<Facets> genres() override { return not_built; }
  Call<Facets> collections() override { return not_built; }
  Result<std::vector<model::SmartShelf>> shelves() override { return not_built; }
  Call<Books> shelfBooks(Id) override { return not_built; }
  Call<model::SmartShelf> createShelf(std::string, std::string, model::BookSort) override { return not_built; }
  Call<void> updateShelf(Id, std::string, std::string, model::BookSort) override { return not_built; }
  Call<void> deleteShelf(Id) override { return not_built; }
  Call<model::BookSummary> updateMetadata(Id, model::MetadataInput) override { return not_built; }
  Call<model::BookSummary> replaceTags(Id, std::vector<std::string>) override { return not_built; }
  Call<model::BookSummary> setGenreHidden(Id, std::string, bool) override { return not_built; }
  Call<void> setTag(std::vector<Id>, std::string, bool) override { return not_built; }
  Call<void> setCollection(std::vector<Id>, std::string, bool) override { return not_built; }
  Call<std::uint32_t> deleteBooks(std::vector<Id>) override { return not_built; }
  Call<model::BlobUsage> blobUsage() override { return not_built; }
  Call<std::uint32_t> setPinned(Id, bool) override { return not_built; }

 private:
  // References only: the core's workers and session and the service call must all outlive this
  // object.
  core::Workers& workers_;
  service::Session& session_;
  const ServiceCall& service_;
};

}  // namespace

// Both arguments are kept by reference, so they must outlive the returned client.
std::unique_ptr<interface::CoreClient> make_library(service::Core& core, const ServiceCall& service) {
  return std::make_unique<Library>(core, service);
}

}  // namespace features
