#pragma once
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/call.h"
#include "core/base/feed.h"
#include "core/base/ids.h"
#include "core/model/account/account.h"
#include "core/model/library/browse.h"
#include "core/model/library/lists.h"
#include "core/model/library/metadata_form.h"
#include "core/model/progress.h"

// All interfaces: what gives a value or a Result answers at once and may be asked on the main thread; a Call answers
// later. Times and days are those of the core's clock.
namespace interface {

// What one pass of sync did, in changes.
struct SyncReport {
  std::uint32_t pushed = 0, push_duplicates = 0;  // the service has them now; had them already
  std::uint32_t pulled = 0, rejected = 0;         // applied here; not understood here
  std::uint32_t parked = 0, pending = 0;          // refused by the service; still to be sent
  std::uint32_t repointed = 0;                    // highlights that the service knew under another id

  bool operator==(const SyncReport&) const = default;
};

struct ImportResult {
  core::Id book_id;           // it comes into the library with the next sync
  bool deduplicated = false;  // the service had the file already
  bool operator==(const ImportResult&) const = default;
};

// The account and its library.
class CoreClient {
 public:
  using Books = std::vector<model::BookSummary>;
  using Facets = std::vector<model::Facet>;
  using Report = std::function<void(model::Progress)>;  // called on any thread; Job::report makes one
  virtual ~CoreClient() = default;

  virtual bool isSignedIn() const = 0;
  virtual std::optional<core::Id> accountId() const = 0;  // whose library is open
  virtual core::Call<void> signOut() = 0;
  virtual core::Call<model::Me> me() = 0;

  virtual core::Call<ImportResult> importFile(std::filesystem::path file, Report) = 0;
  virtual core::Call<SyncReport> sync(Report) = 0;
  virtual core::Call<SyncReport> backgroundSync(std::chrono::milliseconds budget) = 0;
  virtual core::Result<model::PendingSummary> pendingSummary() = 0;
  virtual core::Call<std::uint32_t> retryParked() = 0;  // how many changes go out again
  // Tells when changes were made that the service must get, in the library that is open now, by whatever.
  virtual core::Feed<model::Edited>::Listening onEdit(std::function<void(model::Edited)>) = 0;

  virtual core::Result<model::BookSummary> book(const core::Id& id) = 0;
  virtual core::Call<Books> listBooks(model::BookSort) = 0;
  virtual core::Call<Books> search(std::string words, std::optional<std::uint32_t> limit = {}) = 0;  // the best first
  virtual core::Call<Books> queryBooks(std::string query, model::BookSort) = 0;
  virtual core::Call<model::LibraryStart> libraryStart(model::BookSort) = 0;
  virtual core::Call<Books> browse(model::BrowseScope, std::string text, model::BookSort) = 0;
  virtual core::Call<model::GroupedBooks> browseGrouped(model::BrowseScope, std::string text, model::BookSort,
                                                        model::GroupKey) = 0;
  virtual core::Call<Facets> authors() = 0;
  virtual core::Call<Facets> series() = 0;
  virtual core::Call<Facets> tags() = 0;
  virtual core::Call<Facets> genres() = 0;
  virtual core::Call<Facets> collections() = 0;

  virtual core::Result<std::vector<model::SmartShelf>> shelves() = 0;
  virtual core::Call<Books> shelfBooks(core::Id shelf) = 0;
  virtual core::Call<model::SmartShelf> createShelf(std::string name, std::string query, model::BookSort) = 0;
  virtual core::Call<void> updateShelf(core::Id shelf, std::string name, std::string query, model::BookSort) = 0;
  virtual core::Call<void> deleteShelf(core::Id shelf) = 0;

  virtual core::Call<model::BookSummary> updateMetadata(core::Id book, model::MetadataInput) = 0;
  virtual core::Call<model::BookSummary> replaceTags(core::Id book, std::vector<std::string> tags) = 0;
  virtual core::Call<model::BookSummary> setGenreHidden(core::Id book, std::string genre, bool hidden) = 0;
  virtual core::Call<void> setTag(std::vector<core::Id> books, std::string tag, bool present) = 0;
  virtual core::Call<void> setCollection(std::vector<core::Id> books, std::string collection, bool present) = 0;
  virtual core::Call<std::uint32_t> deleteBooks(std::vector<core::Id> books) = 0;  // how many were there
};

// Choices that all devices of the account share, by name.
class SettingsClient {
 public:
  virtual ~SettingsClient() = default;
  virtual core::Result<bool> settingBool(std::string_view field) = 0;
  virtual core::Result<std::string> settingChoice(std::string_view field) = 0;
  virtual core::Call<void> setSettingBool(std::string field, bool on) = 0;
  virtual core::Call<void> setSettingChoice(std::string field, std::string value) = 0;
};
namespace setting {
inline constexpr std::string_view theme = "theme", dark_palette = "dark_palette",
                                  lore_always_show_spoilers = "lore_always_show_spoilers";
}  // namespace setting

enum class CoverSize { thumbnail, cover };
struct CoverReady {
  core::Id book;
  CoverSize size{};
  bool operator==(const CoverReady&) const = default;
};

// Covers as files on this computer.
class CoverClient {
 public:
  using Path = std::optional<std::filesystem::path>;
  virtual ~CoverClient() = default;
  virtual Path coverPath(const core::Id& book, CoverSize) = 0;
  virtual core::Call<Path> fetchCover(core::Id book, CoverSize) = 0;    // nothing: the book has none
  virtual std::optional<core::Id> coverBook(const core::Id& work) = 0;  // the library's copy of a work
  // To show that the reader has it: also a book whose match with the work is only suggested and waits for their word,
  // if its names leave no doubt.
  virtual std::optional<core::Id> ownedBook(const core::Id& work) = 0;
  // The cover of that copy, else the catalog's, which has one size.
  virtual Path workCoverPath(const core::Id& work, CoverSize) = 0;
  virtual core::Call<Path> fetchWorkCover(core::Id work, CoverSize) = 0;
  virtual core::Feed<CoverReady>::Listening onCoverReady(std::function<void(CoverReady)>) = 0;
};

}  // namespace interface
