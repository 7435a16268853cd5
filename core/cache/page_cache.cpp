/*
 * Keeps fetched pages in SQLite by account, kind and key, within limits of age, number and bytes.
 * Reading a page only notes its use in memory; storing one first calls `write_uses`, and then
 * clears out what is too old, too large or longest unused.
 */
#include "core/base/enumeration.h"
#include "core/cache/cache.h"

namespace cache {

// The words must stand in the order of the enumeration. They are part of the key of stored pages,
// so a changed word no longer finds the old ones.
std::string_view page_kind_text(PageKind kind) {
  constexpr std::string_view words[] = {"author_profile", "catalog_work", "work_community", "profile_page",
                                        "followers",      "following",    "timeline",       "catalog_series"};
  return core::row_of(words, kind);
}

std::optional<Page> Cache::get_page(std::string_view account, PageKind kind, std::string_view key,
                                    const PageLimits& limits) {
  const std::int64_t now = now_seconds();
  std::optional<Page> page;
  std::int64_t place = 0;
  {
    auto database = lookups_.lock();
    core::Statement row =
        database->query("SELECT rowid, fetched_at, body FROM page_cache WHERE account = ? AND kind = ? AND key = ?",
                        account, page_kind_text(kind), key);
    if (!row.next() || now - row.integer(1) > limits.max_age_seconds) return {};  // the next page to come removes it
    place = row.integer(0);
    page = {std::string(row.text(2)), row.integer(1)};
  }
  // The lock on the database is already released here, so the two are never held together.
  uses_.lock()->pages[place] = now;
  return page;
}

void Cache::put_page(std::string_view account, PageKind kind, std::string_view key, std::string_view body,
                     const PageLimits& limits) {
  const std::int64_t now = now_seconds();
  auto writer = writer_.lock();
  core::Database& database = writer->database;
  write_uses(database);
  core::Transaction transaction(database);
  database.run(
      "INSERT INTO page_cache(account, kind, key, body, size, fetched_at, last_access) VALUES (?1, ?2, ?3, ?4, ?5, ?6, "
      "?6) ON CONFLICT(account, kind, key) DO UPDATE SET body = excluded.body, size = excluded.size, "
      "fetched_at = excluded.fetched_at, last_access = excluded.last_access",
      account, page_kind_text(kind), key, body, body.size(), now);
  // A page that never fits must not push out all others.
  database.run("DELETE FROM page_cache WHERE fetched_at < ? OR size > ?", now - limits.max_age_seconds,
               limits.max_bytes);
  // Totals run from the page used last. With sizes 40, 50 and 30 and room for 100 bytes, they are
  // 40, 90 and 120, so the third goes, and so does every page behind it, even a small one.
  database.run(
      "DELETE FROM page_cache WHERE rowid IN (SELECT rowid FROM ("
      "SELECT rowid, row_number() OVER used AS place, sum(size) OVER used AS total FROM page_cache "
      "WINDOW used AS (ORDER BY last_access DESC, fetched_at DESC, rowid DESC ROWS UNBOUNDED PRECEDING)) "
      "WHERE place > ? OR total > ?)",
      limits.max_entries, limits.max_bytes);
  transaction.commit();
}

void Cache::drop_page(std::string_view account, PageKind kind, std::string_view key) {
  writer_.lock()->database.run("DELETE FROM page_cache WHERE account = ? AND kind = ? AND key = ?", account,
                               page_kind_text(kind), key);
}

}  // namespace cache
