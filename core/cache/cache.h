#pragma once
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/base/clock.h"
#include "core/base/feed.h"
#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "core/base/sqlite.h"
#include "core/model/highlights/highlight.h"
#include "core/model/library/book.h"
#include "core/model/library/lists.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"
#include "core/sync/stamp.h"

namespace model::query {
struct Query;
}

namespace cache {

using core::BlobHash;
using core::Id;

struct Applied {
  std::uint32_t applied = 0, duplicate = 0, malformed = 0;
  bool operator==(const Applied&) const = default;
};

struct PendingBatch {
  std::vector<model::SyncOp> ops;
  std::uint32_t parked = 0;  // that could not be read
};

struct LegacyTag {
  std::string tag;
  Id op_id;  // of the operation that counts as its add
};

struct TitledBook {
  Id id;
  std::optional<Id> work_id;
  std::string title, sort_title;
  std::vector<std::string> authors;
};

struct Copy {
  Id book;
  bool is_hidden = false;
};

// Any one of them is enough. The texts are pieces of names in lower case.
struct BookClues {
  std::vector<Id> works;
  std::vector<std::string> in_author;
  std::optional<std::string> in_series;
};

// The second half of a deed, of which the first is done; core/features/owed.h has the kinds.
struct Owed {
  std::string kind, about;   // name it together: noted again, the newer note stands
  std::string details = {};  // as its kind writes them
  std::int64_t number = 0;   // of the note, given by the cache, and to no later one
  bool operator==(const Owed&) const = default;
};

enum class BlobKind { original, derived, reading, cover, thumbnail };
struct Blob {
  BlobHash hash;
  BlobKind kind{};
  std::uint64_t size = 0;
  std::optional<Id> book_id;
  bool pinned = false, pending_upload = false;
  std::int64_t last_access = 0;  // seconds since 1970
};
using model::BlobUsage;
struct MissingCover {
  Id book;
  std::string version;
};
struct Eviction {
  std::vector<BlobHash> removed;
  std::uint64_t freed_bytes = 0, remaining_bytes = 0;
  bool over_budget = false;  // still
};

enum class PageKind {
  author_profile,
  catalog_work,
  work_community,
  profile_page,
  followers,
  following,
  timeline,
  catalog_series
};
std::string_view page_kind_text(PageKind kind);
struct PageLimits {  // over all accounts and kinds
  std::uint64_t max_bytes = 16 << 20;
  std::int64_t max_age_seconds = 30 * 86'400;
  std::uint32_t max_entries = 1'000;
};
struct Page {
  std::string body;
  std::int64_t fetched_at = 0;  // seconds since 1970
};

// The memory of one account on this computer: its library, the edits that the service has not seen, stored files and
// pages. Any thread may call any method. Everything that a method writes is on disk when it returns, or nothing is.
//
// Reading never waits for writing. Look-ups take a moment and may run on the main thread; lists are for workers.
class Cache {
 public:
  // Opens or makes the database in the account's folder, which must be there.
  Cache(const std::filesystem::path& folder, const core::Clock& clock);
  ~Cache();

  const std::string& replica_id() const { return replica_id_; }  // names this copy of the library in its stamps

  // --- cache.cpp: notes by name, of whoever needs them
  std::optional<std::string> get_meta(std::string_view key) const;
  std::map<std::string, std::string> all_meta(std::string_view start) const;  // whose names begin so
  void set_meta(std::string_view key, std::string_view value);
  void delete_meta(std::string_view key);

  // --- record.cpp
  // The one door for the user's own edits (core/sync/op.h makes them). All are stamped in their order, checked, applied
  // and queued for the service, or none is and it throws the issues of all that are refused. An edit keeps the id and
  // the stamp that it has; one whose id was recorded before changes nothing.
  void record(std::vector<model::SyncOp> edits, std::span<const Owed> owed = {});
  core::Feed<model::Edited> edited;  // tells when edits have been queued

  // --- owed.cpp: what is still to be done. `record`, `ack_pushed` and `apply_remote` note it together with the first
  // half, so that both are on disk or neither is.
  void owe(std::span<const Owed> owed);
  std::vector<Owed> owed(std::string_view kind = {}) const;  // or all; the newest first
  void strike_out(std::span<const Owed> done);               // but for what was noted anew since it was read

  // --- outbox.cpp: edits on their way to the service
  PendingBatch pending_batch(std::uint32_t limit);  // the oldest; parks those that cannot be read
  void ack_pushed(std::span<const Id> ops, std::span<const Owed> owed = {});
  void park(const Id& op, std::string_view error);
  std::uint32_t retry_parked();  // how many; they go out under new keys
  model::PendingSummary pending_summary() const;
  std::uint64_t push_generation() const;  // part of the keys by which the service knows a repeated request
  void next_push_generation();
  // Gives edits new stamps that were made while the wall clock was far ahead: the service would refuse them for as
  // long. Gives their number.
  std::uint32_t restamp();

  // --- apply.cpp, snapshot_load.cpp: what comes from the service. Its stamps move this library's clock on.
  std::optional<std::string> cursor() const;  // up to where the service's log is applied
  // Not what was applied before, nor, while the log is read from its start, what the snapshot had.
  bool is_news(const model::SyncOp& op) const;
  Applied apply_remote(std::span<const model::SyncOp> ops, std::string_view next_cursor,
                       std::span<const Owed> owed = {});
  bool is_empty() const;  // nothing was ever applied
  // The number of entities; nothing, and nothing done, when the library is no longer empty.
  std::optional<std::uint32_t> load_snapshot(model::Snapshot snapshot);

  // --- entity_rows.cpp: what the operations add up to, whether or not the entity is there
  model::EntityState entity_state(std::string_view id) const;

  // --- book_queries.cpp
  std::optional<model::BookSummary> book(const Id& id) const;
  std::optional<model::EntityState> book_entity(const Id& id) const;
  std::vector<model::BookSummary> books_of_work(const Id& work) const;    // its copies, by title
  std::vector<model::BookSummary> books_suggested(const Id& work) const;  // to be copies of it
  std::vector<Copy> copies(const Id& work) const;  // the same in short, also hidden ones; or the book of that id
  std::vector<model::BookSummary> books_of_file(std::string_view blake3) const;
  std::vector<model::BookSummary> list_books(model::BookSort sort = {}, std::optional<std::uint32_t> limit = {}) const;
  std::vector<model::BookSummary> deleted_books() const;  // as they were last; also hidden ones
  std::vector<model::BookSummary> hidden_books() const;
  std::vector<model::BookSummary> books_with(const BookClues& clues) const;  // by title; reads indexes, not all books
  std::size_t count_books() const;
  std::vector<model::BookSummary> search(std::string_view words,
                                         std::optional<std::uint32_t> limit = {}) const;  // the best first
  std::vector<model::Facet> authors() const;
  std::vector<model::Facet> series() const;
  std::vector<model::Facet> set_facets(std::string_view set) const;  // "tags", "genres", "collections"
  std::vector<LegacyTag> legacy_tag_adds(const Id& book) const;
  void set_books_hidden(std::span<const Id> books, bool hidden);  // on this computer, while a deletion can be undone
  std::uint32_t unhide_all();                                     // books and highlights

  // --- shelves.cpp
  std::vector<model::BookSummary> query_books(std::string_view query, model::BookSort sort) const;
  std::vector<model::BookSummary> find_books(const model::query::Query& query, model::BookSort sort) const;
  std::vector<model::SmartShelf> shelves() const;
  std::optional<model::SmartShelf> shelf(const Id& id) const;
  std::vector<model::BookSummary> shelf_books(const Id& id) const;
  model::SmartShelf create_shelf(std::string_view name, std::string_view query, model::BookSort sort);
  void update_shelf(const Id& id, std::string_view name, std::string_view query, model::BookSort sort);
  void delete_shelf(const Id& id);
  void restore_shelf(const model::SmartShelf& shelf);

  // --- highlight_queries.cpp
  std::optional<model::Highlight> highlight(const Id& id) const;  // also a deleted one
  std::vector<model::Highlight> list_highlights(const model::HighlightQuery& query) const;
  std::vector<model::Highlight> highlights_with_key_prefix(std::string_view prefix) const;
  std::vector<model::DatedHighlight> highlight_summary_entries() const;
  std::vector<std::uint64_t> review_times() const;  // seconds since 1970, rising
  std::vector<model::Facet> highlight_tags() const;
  std::vector<std::pair<Id, std::uint32_t>> highlight_books() const;
  std::vector<Id> lost_books() const;  // that were deleted and have left highlights
  model::HighlightCounts highlight_counts() const;
  model::ReviewSession review_session(std::uint64_t now_seconds, std::uint32_t daily_size) const;
  void set_highlight_hidden(const Id& id, bool hidden);

  // --- repoint.cpp: the service knows a new highlight already, under another id
  // The same passage's queued edits go on under that one. Another passage gets a key of its own. Gives their number.
  std::uint32_t repoint_highlight(const Id& from, const Id& to, const Id& refused_op);

  // --- reading_queries.cpp
  using Entities = std::vector<std::pair<Id, model::EntityState>>;        // by id
  std::vector<model::ReadingEvent> reading_events(const Id& book) const;  // the newest first
  // Lists are of everything, or of a part: some ids.
  using Part = std::optional<std::vector<Id>>;
  // Works of which any copy, or the work itself, stands on the shelf or was finished in the year, and `others`: their
  // ids, and those of all their copies. A book without a match is a work by itself.
  Part reading_part(model::Shelf shelf, int year, std::vector<Id> others) const;
  std::vector<TitledBook> titled_books(const Part& part = {}) const;  // by title
  Entities reading_fields(const Part& part = {}) const;  // of the books that have fields about reading, with these only
  model::EntityState settings_state() const;
  std::optional<model::EntityState> shelved_work(const Id& work) const;
  Entities shelved_works(const Part& part = {}) const;
  Entities collection_entities() const;
  // The reader's own shelves by name. A work counts once, in however many copies, and also without one.
  std::map<std::string, std::uint32_t> shelf_counts() const;
  std::vector<Id> books_on_shelf(std::string_view shelf) const;  // also hidden ones, which may come back
  std::vector<model::ReadingSession> all_reading_sessions() const;
  bool is_session(const Id& id) const;      // also a deleted one
  std::unordered_set<Id> sessions() const;  // the ids of these
  std::vector<model::ReadingSession> reading_sessions(std::span<const Id> works) const;

  // --- blobs.cpp: files by the digest of their content
  Blob put_blob(std::string_view bytes, BlobKind kind, const std::optional<Id>& book, bool pending_upload = false);
  Blob put_blob_file(const std::filesystem::path& source, BlobKind kind, const std::optional<Id>& book,
                     bool pending_upload, const core::Stop& stop);
  std::optional<Blob> blob(const BlobHash& hash) const;
  std::optional<std::filesystem::path> blob_path(const BlobHash& hash);  // counts as use
  std::vector<Blob> book_blobs(const Id& book) const;
  void remove_blob(const BlobHash& hash);
  void pass_on_blobs();  // what a deleted book shares with another one becomes the other's
  std::uint32_t set_book_pinned(const Id& book, bool pinned);
  // By title, the books whose cover was never stored: the note `notes` + its version would name the file.
  std::vector<MissingCover> missing_covers(std::string_view notes) const;
  BlobUsage blob_usage() const;
  Eviction evict(std::uint64_t budget_bytes, std::int64_t min_age_seconds);

  // --- page_cache.cpp: pages of the service, to show while it is out of reach
  std::optional<Page> get_page(std::string_view account, PageKind kind, std::string_view key,
                               const PageLimits& limits = {});
  void put_page(std::string_view account, PageKind kind, std::string_view key, std::string_view body,
                const PageLimits& limits = {});
  void drop_page(std::string_view account, PageKind kind, std::string_view key);

 private:
  // The connection that writes, and the clock whose stamps it stores: edits lie there in the order of their stamps.
  struct Writer {
    Writer(const std::filesystem::path& path, const core::Clock& clock);
    core::Database database;
    core::sync::StampClock stamps;
  };

  // Connections for lists, which may take seconds: each list has one to itself, so none waits for another.
  class Lists {
   public:
    explicit Lists(std::filesystem::path path) : path_(std::move(path)) {}
    struct GiveBack {
      Lists* to;
      void operator()(core::Database* database) const;
    };
    std::unique_ptr<core::Database, GiveBack> lock();

   private:
    const std::filesystem::path path_;
    core::Guarded<std::vector<std::unique_ptr<core::Database>>> free_;
  };

  // When files and pages were last used. Looking up writes nothing; the next file or page to be stored does.
  struct Uses {
    std::map<BlobHash, std::int64_t> blobs;
    std::map<std::int64_t, std::int64_t> pages;  // by their rows
  };
  void write_uses(core::Database& database);
  std::int64_t now_seconds() const { return static_cast<std::int64_t>(clock_.unix_ms() / 1000); }
  std::optional<Blob> note_blob(const Blob& stored);  // nothing when its file was removed meanwhile

  const std::filesystem::path path_, blobs_;
  const core::Clock& clock_;
  core::Guarded<Writer> writer_;
  mutable core::Guarded<core::Database> lookups_;  // what takes a moment
  mutable Lists lists_;
  core::Guarded<Uses> uses_;
  const std::string replica_id_;
};

}  // namespace cache
