/*
 * Gives the changes that wait for a reader their JSON form, with a key for each kind of change.
 */
#include "core/model/devices/pending_ops.h"

#include "core/json/codec.h"

namespace model {

JSON_ENUM(ReadStatus, "unread", "reading", "finished")
JSON_DOCUMENT(SetSeries, F(name), F(index))
JSON_DOCUMENT(ReadingStateUpdate, F(status), F(percent), F(last_read))
JSON_KEYED_UNION(PendingOp, "set_series", "add_to_collection", "set_reading_state")

}  // namespace model
