#include "core/cache/apply.h"
#include "core/cache/cache.h"

namespace cache {

void write_owed(core::Database& database, std::span<const Owed> owed) {
  for (const Owed& one : owed)  // the number is read before an older note goes, so it is never that one's
    database.run(
        "INSERT OR REPLACE INTO owed(number, kind, about, details) "
        "VALUES ((SELECT coalesce(max(number), 0) + 1 FROM owed), ?, ?, ?)",
        one.kind, one.about, one.details);
}

void Cache::owe(std::span<const Owed> owed) {
  if (owed.empty()) return;
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  write_owed(writer->database, owed);
  transaction.commit();
}

std::vector<Owed> Cache::owed() const {
  std::vector<Owed> all;
  const auto database = lookups_.lock();
  for (core::Statement row = database->query("SELECT kind, about, details, number FROM owed ORDER BY number DESC");
       row.next();)
    all.push_back({std::string(row.text(0)), std::string(row.text(1)), std::string(row.text(2)), row.integer(3)});
  return all;
}

void Cache::strike_out(const Owed& done) {
  writer_.lock()->database.run("DELETE FROM owed WHERE number = ?", done.number);
}

}  // namespace cache
