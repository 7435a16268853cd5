/*
 * Keeps blobs as files named by their hash, with a row for each in the blobs table. Storing writes
 * the file, then `note_blob` adds the row under the writer's lock; `remove` deletes the file, then
 * the row, under the same lock, so the two cannot interleave. Access times gather in `uses_`, and
 * `write_uses` moves them to the database when a writer is at hand. `evict` relies on those times
 * to pick what to delete.
 */
#include <algorithm>
#include <iterator>
#include <utility>

#include "core/base/enumeration.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/cache/cache.h"

namespace cache {
namespace {

namespace fs = std::filesystem;

// The order must match BlobKind, as `read_blobs` casts an index to the enumerator. A name moved
// out of step would change the kind of blobs already stored.
constexpr std::string_view kinds[] = {"original", "derived", "reading", "cover", "thumbnail"};
constexpr std::int64_t an_hour = 3600;
constexpr std::string_view columns =
    "SELECT hash, kind, size, book_id, pinned, pending_upload, last_access FROM blobs ";

std::uint64_t natural(std::int64_t number) { return static_cast<std::uint64_t>(std::max<std::int64_t>(number, 0)); }

std::vector<Blob> read_blobs(core::Database& database, std::string_view rest, std::string_view value) {
  std::vector<Blob> blobs;
  for (core::Statement row = database.query(std::string(columns).append(rest), value); row.next();) {
    // A kind that is not among the names reads as original.
    const auto* const kind = std::ranges::find(kinds, row.text(1));
    Blob blob{BlobHash::parse(row.text(0)), kind == std::end(kinds) ? BlobKind::original : BlobKind(kind - kinds),
              natural(row.integer(2))};
    if (!row.is_null(3)) blob.book_id = Id::parse(row.text(3));
    blob.pinned = row.integer(4) != 0;
    blob.pending_upload = row.integer(5) != 0;
    blob.last_access = row.integer(6);
    blobs.push_back(std::move(blob));
  }
  return blobs;
}

fs::path path_of(const fs::path& folder, const BlobHash& hash) {
  return folder / hash.text().substr(0, 2) / hash.text();
}

// One that was cut short, by a failing disk or a half restored backup, is fetched and stored anew.
bool is_stored(const fs::path& file, std::uint64_t size) {
  std::error_code unknown;
  return fs::file_size(file, unknown) == size && !unknown;
}

// Known to be gone, and not just out of reach: on a volume that is not there, behind a folder without rights.
bool is_gone(const fs::path& folder, const fs::path& file) {
  std::error_code unknown;
  return fs::is_directory(folder, unknown) && fs::status(file, unknown).type() == fs::file_type::not_found;
}

// The file goes first, so that none is left without a row. The caller holds on to the writer all the while: a file that
// is just being stored again must not lose its row.
void remove(core::Database& database, const fs::path& folder, const BlobHash& hash) {
  const fs::path file = path_of(folder, hash);
  std::error_code error;
  // A file that is already missing is no error, so its row still goes. Any other failure throws
  // and leaves the row.
  fs::remove(file, error);
  if (error) throw core::FileError(error.value(), file);
  database.run("DELETE FROM blobs WHERE hash = ?", hash.text());
}

std::optional<Blob> read_blob(core::Database& database, const BlobHash& hash) {
  auto blobs = read_blobs(database, "WHERE hash = ?", hash.text());
  return blobs.empty() ? std::nullopt : std::optional(std::move(blobs.front()));
}

}  // namespace

void Cache::write_uses(core::Database& database) {
  Uses uses = std::exchange(*uses_.lock(), {});
  if (uses.blobs.empty() && uses.pages.empty()) return;
  try {
    core::Transaction transaction(database);
    // max keeps a time from moving back when the row already has a newer one, as after
    // `note_blob`.
    for (const auto& [hash, time] : uses.blobs)
      database.run("UPDATE blobs SET last_access = max(last_access, ?2) WHERE hash = ?1", hash.text(), time);
    for (const auto& [row, time] : uses.pages)
      database.run("UPDATE page_cache SET last_access = ?2 WHERE rowid = ?1", row, time);
    transaction.commit();
  } catch (...) {  // on a full disk, say: what is in use must not look unused later
    // merge leaves keys that are already there, so a use noted meanwhile wins over the older one
    // put back.
    auto later = uses_.lock();
    later->blobs.merge(uses.blobs);
    later->pages.merge(uses.pages);
    throw;
  }
}

std::optional<Blob> Cache::note_blob(const Blob& stored) {
  auto writer = writer_.lock();
  std::error_code unknown;
  // The file may have been evicted since it was written or found. An empty result tells the caller
  // to store it again.
  if (!fs::exists(path_of(blobs_, stored.hash), unknown)) return {};
  write_uses(writer->database);
  // For a known hash, kind, size and pinned stay as they were. If no book is given the old one
  // stays, and a pending upload is not cleared here: max(0, 1) is 1.
  writer->database.run(
      "INSERT INTO blobs(hash, kind, size, book_id, pending_upload, last_access) VALUES (?, ?, ?, ?, ?, ?) "
      "ON CONFLICT(hash) DO UPDATE SET last_access = excluded.last_access, "
      "book_id = coalesce(excluded.book_id, book_id), pending_upload = max(excluded.pending_upload, pending_upload)",
      stored.hash.text(), core::row_of(kinds, stored.kind), stored.size,
      stored.book_id ? core::SqlValue(stored.book_id->text()) : nullptr, stored.pending_upload, now_seconds());
  return read_blob(writer->database, stored.hash);
}

Blob Cache::put_blob(std::string_view bytes, BlobKind kind, const std::optional<Id>& book, bool pending_upload) {
  const BlobHash hash(core::blake3(bytes));
  const fs::path path = path_of(blobs_, hash);
  // Content already on disk at the right size is not written again. The loop repeats if an
  // eviction took the file before its row was noted.
  for (;;) {
    if (!is_stored(path, bytes.size())) {
      core::make_private_folder(path.parent_path());
      core::NewFile file(blobs_ / "new");  // where a later start finds what is left of it
      file.write(bytes);
      file.commit_as(path);
    }
    if (auto blob = note_blob({hash, kind, bytes.size(), book, false, pending_upload})) return *blob;
  }
}

Blob Cache::put_blob_file(const fs::path& source, BlobKind kind, const std::optional<Id>& book, bool pending_upload,
                          const core::Stop& stop) {
  core::make_private_folder(blobs_);
  for (;;) {
    // The final name depends on the hash, known after the whole source is read, so the copy is
    // made first. If the content is stored already, the copy is not committed.
    core::NewFile copy(blobs_ / "new");
    const core::FileDigest digest = core::copy_file(source, copy, stop);
    const fs::path path = path_of(blobs_, digest.hash);
    if (!is_stored(path, digest.size)) {
      core::make_private_folder(path.parent_path());
      copy.commit_as(path);
    }
    if (auto blob = note_blob({digest.hash, kind, digest.size, book, false, pending_upload})) return *blob;
  }
}

std::optional<Blob> Cache::blob(const BlobHash& hash) const { return read_blob(*lookups_.lock(), hash); }

std::optional<fs::path> Cache::blob_path(const BlobHash& hash) {
  const auto known = blob(hash);
  if (!known) return {};
  const std::int64_t now = now_seconds();
  uses_.lock()->blobs[hash] = now;  // before the look at the file: what was just used is not evicted
  fs::path path = path_of(blobs_, hash);
  if (is_stored(path, known->size)) {
    const bool is_picture = known->kind == BlobKind::cover || known->kind == BlobKind::thumbnail;
    // Pictures leave their times in memory for a later write. For others the stored time must be
    // an hour old: 3700 seconds lead to a write, 600 do not.
    if (!is_picture && now - known->last_access >= an_hour) try {
        write_uses(writer_.lock()->database);
      } catch (const core::DatabaseError& error) {  // on a full disk, say, which is no reason not to read
        core::log(core::Level::warn, "qvl_cache", "access times not kept yet", {{"error", error}});
      }
    return path;
  }
  auto writer = writer_.lock();
  // Looked at under the writer's lock, so that a file stored anew meanwhile keeps its row. A file
  // of the wrong size keeps it too.
  if (is_gone(blobs_, path)) writer->database.run("DELETE FROM blobs WHERE hash = ?", hash.text());
  return {};
}

std::vector<Blob> Cache::book_blobs(const Id& book) const {
  return read_blobs(*lookups_.lock(), "WHERE book_id = ? ORDER BY kind, hash", book.text());
}

// Ignores pinned and pending_upload, which `evict` respects.
void Cache::remove_blob(const BlobHash& hash) {
  auto writer = writer_.lock();
  remove(writer->database, blobs_, hash);
}

void Cache::pass_on_blobs() {
  // A book appears twice in `shared`: with its blake3 for its files, and with its cover version,
  // or else blake3, for pictures. If a deleted book and a live one have the same version, the
  // blobs move to the live one. Two books with one blake3 but different cover versions thus pass
  // on the original and not the thumbnail. A NULL version equals nothing and moves nothing.
  writer_.lock()->database.run(R"(
WITH shared(id, is_gone, is_cover, version) AS MATERIALIZED (
  SELECT id, deleted = 1, 0, blake3 FROM books INDEXED BY books_links WHERE json_valid(doc)
  UNION ALL SELECT id, deleted = 1, 1, coalesce(json_extract(doc, '$.cover_version'), blake3)
  FROM books INDEXED BY books_links WHERE json_valid(doc))
UPDATE blobs SET book_id = other.id FROM shared own JOIN shared other USING (is_cover, version)
WHERE own.id = blobs.book_id AND own.is_cover = (blobs.kind IN ('cover', 'thumbnail')) AND own.is_gone
  AND NOT other.is_gone)");
}

std::uint32_t Cache::set_book_pinned(const Id& book, bool pinned) {
  // Pictures are left out, so pinning a book does not exempt its cover from eviction.
  return static_cast<std::uint32_t>(writer_.lock()->database.run(
      "UPDATE blobs SET pinned = ?2 WHERE book_id = ?1 AND kind NOT IN ('cover', 'thumbnail')", book.text(), pinned));
}

std::vector<MissingCover> Cache::missing_covers(std::string_view notes) const {
  std::vector<MissingCover> covers;
  auto database = lists_.lock();
  // `notes` is a prefix of keys in meta: with prefix "n:" and version "v1", a key "n:v1" leaves
  // that cover out. IS NOT also keeps books whose status is NULL, which <> would drop.
  for (core::Statement row = database->query(R"(
WITH covers(id, version) AS (
  SELECT id, coalesce(json_extract(doc, '$.cover_version'), blake3) FROM books INDEXED BY books_links
  WHERE json_valid(doc) AND deleted = 0 AND blake3 IS NOT NULL),
missing AS MATERIALIZED (
  SELECT * FROM covers WHERE NOT EXISTS (SELECT 1 FROM meta WHERE key = ?1 || version))
SELECT id, version FROM missing JOIN books USING (id) WHERE status_fold IS NOT 'pending' ORDER BY sort_title, id)",
                                             notes);
       row.next();)
    covers.push_back({Id::parse(row.text(0)), std::string(row.text(1))});
  return covers;
}

BlobUsage Cache::blob_usage() const {
  auto database = lookups_.lock();
  core::Statement row = database->query(
      "SELECT count(*), coalesce(sum(size), 0), coalesce(sum(CASE WHEN pinned THEN size ELSE 0 END), 0) FROM blobs");
  // An aggregate without GROUP BY gives one row even for an empty table, and coalesce turns its
  // NULL sums into 0.
  row.next();
  return {static_cast<std::uint32_t>(row.integer(0)), natural(row.integer(1)), natural(row.integer(2))};
}

Eviction Cache::evict(std::uint64_t budget_bytes, std::int64_t min_age_seconds) {
  Eviction result;
  result.remaining_bytes = blob_usage().total_bytes;
  if (result.remaining_bytes <= budget_bytes) return result;

  const std::int64_t unused_since = now_seconds() - min_age_seconds;
  std::vector<BlobHash> oldest;
  {
    auto writer = writer_.lock();
    // Brings the times up to date first, so that a blob read just now is not among the candidates.
    write_uses(writer->database);
    for (core::Statement row = writer->database.query(
             "SELECT hash FROM blobs WHERE pinned = 0 AND pending_upload = 0 AND last_access < ? "
             "ORDER BY last_access, hash",
             unused_since);
         row.next();)
      oldest.push_back(BlobHash::parse(row.text(0)));
  }
  for (const BlobHash& hash : oldest) {
    // Oldest first and no more than needed: with 60, 50 and 40 bytes and a budget of 100, removing
    // the 60 leaves 90 and ends the loop.
    if (result.remaining_bytes <= budget_bytes) break;
    auto writer = writer_.lock();  // anew for each: edits need not wait for all, and files may come into use meanwhile
    write_uses(writer->database);
    const auto blob = read_blob(writer->database, hash);
    // The blob may have been pinned, used or removed since the list was made.
    if (!blob || blob->pinned || blob->pending_upload || blob->last_access >= unused_since) continue;
    remove(writer->database, blobs_, hash);
    result.removed.push_back(hash);
    result.freed_bytes += blob->size;
    // Clamped so that it cannot wrap: the total was taken earlier, and blobs may have changed
    // since.
    result.remaining_bytes -= std::min(result.remaining_bytes, blob->size);
  }
  // True if what is pinned, waiting for upload or recently used still exceeds the budget.
  result.over_budget = result.remaining_bytes > budget_bytes;
  return result;
}

}  // namespace cache
