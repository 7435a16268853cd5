/*
 * Lists the fields that make up a CopyState's JSON document.
 */
#include "core/model/reader/copy_state.h"

#include "core/json/codec.h"

namespace model {

JSON_DOCUMENT(CopyState, F(file), F(status), F(reason, omit), F(version, omit))

}  // namespace model
