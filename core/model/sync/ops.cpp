/*
 * Gives the operations, pages and entity states of ops.h their JSON form, with one macro line for
 * each type that names its members.
 */
#include "core/model/sync/ops.h"

#include "core/json/codec.h"

namespace model {

// Words pair with enumerators by position, so both lists must keep one order; "delete" belongs to
// delete_, as the bare name is a C++ keyword.
JSON_ENUM(OpKind, "create", "set_field", "add_to_set", "remove_from_set", "delete")
JSON_RECORD(SyncOp, F(seq), F(op_id), F(hlc), F(entity), F(entity_id), F(kind), F(field), F(value, dflt))
JSON_RECORD(SyncPage, F(ops), F(next_cursor), F(has_more))
JSON_RECORD(PushOps, F(replica_id), F(ops))
JSON_RECORD(PushResult, F(accepted), F(duplicates))
JSON_RECORD(Stamp, F(hlc), F(op_id))
JSON_RECORD(FieldState, F(value), F(hlc), F(op_id))
JSON_RECORD(SetElement, F(adds, dflt), F(removed, dflt))
JSON_RECORD(EntityState, F(created, dflt), F(deleted), F(fields, dflt), F(sets, dflt))
JSON_RECORD(EntitySnapshot, F(entity), F(entity_id), F(state, flat))
JSON_RECORD(Snapshot, F(entities), F(cursor))
JSON_STRICT(SetAdd, F(element))
JSON_STRICT(SetRemove, F(element), F(observed))
JSON_RECORD(DeviceIdSalt, F(salt), F(created_at))

}  // namespace model
