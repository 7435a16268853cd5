/*
 * Brings an event's row in line with its operations: a readable event fills the columns and goes
 * live, anything else only loses its live mark.
 */
#include "core/cache/entity_rows.h"
#include "core/cache/projection.h"
#include "core/sync/reading.h"

namespace cache {

void project_reading_event(core::Database& database, std::string_view id) {
  bool is_there = false;
  {
    // The table has to be asked, since `read_entity` reports any id as created.
    core::Statement row =
        database.query("SELECT 1 FROM reading_events WHERE id = ? AND deleted = 0 AND created_hlc IS NOT NULL", id);
    is_there = row.next();
  }
  const auto event = is_there ? core::sync::read_event(id, read_entity(database, id)) : std::nullopt;
  if (event)
    database.run("UPDATE reading_events SET live = 1, book_id = ?2, at = ?3, doc = ?4 WHERE id = ?1", id,
                 event->book_id, event->at, json::encode(*event));
  else
    database.run("UPDATE reading_events SET live = 0 WHERE id = ?", id);
}

}  // namespace cache
