/*
 * Keeps a list of things owed in the table `owed`, each with a kind, a subject and details.
 * Entries are added in a transaction, read back with the number of their row, and deleted by that
 * number.
 */
#include "core/cache/apply.h"
#include "core/cache/cache.h"

namespace cache {

// Opens no transaction, so that `ack_pushed` can store these together with its own changes.
void write_owed(core::Database& database, std::span<const Owed> owed) {
  for (const Owed& one : owed)
    database.run("INSERT OR REPLACE INTO owed(kind, about, details) VALUES (?, ?, ?)", one.kind, one.about,
                 one.details);
}

void Cache::owe(std::span<const Owed> owed) {
  if (owed.empty()) return;
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  write_owed(writer->database, owed);
  transaction.commit();
}

// An empty kind asks for all. The highest number comes first.
std::vector<Owed> Cache::owed(std::string_view kind) const {
  std::vector<Owed> all;
  const auto database = lookups_.lock();
  const std::string select = "SELECT kind, about, details, number FROM owed ";
  for (core::Statement row = kind.empty() ? database->query(select + "ORDER BY number DESC")
                                          : database->query(select + "WHERE kind = ? ORDER BY number DESC", kind);
       row.next();)
    all.push_back({std::string(row.text(0)), std::string(row.text(1)), std::string(row.text(2)), row.integer(3)});
  return all;
}

// The entries must come from `owed`, since only the number is compared.
void Cache::strike_out(std::span<const Owed> done) {
  if (done.empty()) return;
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  for (const Owed& one : done) writer->database.run("DELETE FROM owed WHERE number = ?", one.number);
  transaction.commit();
}

}  // namespace cache
