/*
 * Lists the JSON fields of three reading records. BookReading takes in the other two: its progress
 * and sources are ReadingProgress records, its last_event a ReadingEvent.
 */
#include "core/model/reading.h"

#include "core/json/codec.h"

namespace model {

JSON_RECORD(ReadingProgress, F(percent), F(furthest_percent), F(position), F(scheme), F(approximate, dflt),
            F(reached_end, dflt), F(source), F(source_kind), F(updated_at))
JSON_RECORD(ReadingEvent, F(id), F(book_id), F(at), F(kind), F(source), F(percent), F(approximate, dflt), F(status),
            F(origin))
JSON_RECORD(BookReading, F(status), F(started_at), F(finished_at), F(progress), F(sources, dflt), F(log_count, dflt),
            F(last_event))

}  // namespace model
