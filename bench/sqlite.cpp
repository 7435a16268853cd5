// Looking up records by their id: our layer beside the C interface with one kept statement.
#include <sqlite3.h>

#include "bench/bench.h"
#include "core/base/ids.h"
#include "core/base/sqlite.h"
#include "tests/support/folder.h"

int main() {
  constexpr std::size_t look_ups = 20'000;
  constexpr const char* select = "SELECT doc FROM books WHERE id = ?";
  const support::Folder folder;
  std::vector<core::Id> ids;
  {
    core::Database database(folder / "library.sqlite3");
    database.script("CREATE TABLE books(id TEXT PRIMARY KEY, doc TEXT) WITHOUT ROWID");
    // One transaction for all the rows; without it, each insert would be committed by itself.
    core::Transaction filling(database);
    for (std::size_t count = 0; count < look_ups; ++count) {
      ids.push_back(core::Id::random());
      database.run("INSERT INTO books VALUES (?, ?)", ids.back().text(), std::string(700, 'x'));
    }
    filling.commit();
  }

  // The block above has closed the database it wrote, so this one starts without its cached pages.
  core::Database database(folder / "library.sqlite3", core::Database::Access::read);
  const auto ours = [&] {
    std::size_t bytes = 0;
    for (const core::Id& id : ids) {
      // The layer is handed the text of the query for each look-up, whereas the baseline prepares
      // it once; the ratio shows what that and the wrapping cost.
      core::Statement book = database.query(select, id.text());
      while (book.next()) bytes += book.text(0).size();
    }
    bench::keep(bytes);
  };

  sqlite3* plain = nullptr;
  sqlite3_stmt* statement = nullptr;
  sqlite3_open_v2((folder / "library.sqlite3").c_str(), &plain, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, nullptr);
  sqlite3_prepare_v2(plain, select, -1, &statement, nullptr);
  const auto baseline = [&] {
    std::size_t bytes = 0;
    for (const core::Id& id : ids) {
      sqlite3_bind_text(statement, 1, id.text().data(), static_cast<int>(id.text().size()), SQLITE_STATIC);
      while (sqlite3_step(statement) == SQLITE_ROW) {
        // Asked for before its length, so that the length is that of the text in UTF-8.
        bench::keep(sqlite3_column_text(statement, 0));
        bytes += static_cast<std::size_t>(sqlite3_column_bytes(statement, 0));
      }
      // A statement that has been stepped takes no new value until it is reset.
      sqlite3_reset(statement);
    }
    bench::keep(bytes);
  };

  bench::report("20,000 look-ups in SQLite", ours, baseline, 1.2);
  // Before closing, which SQLite refuses while a statement is left.
  sqlite3_finalize(statement);
  sqlite3_close(plain);
}
