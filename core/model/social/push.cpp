/*
 * Ties the push device types to the JSON codec, field by field.
 */
#include "core/model/social/push.h"

#include "core/json/codec.h"

namespace model {

JSON_ENUM(PushPlatform, "apns", "apns_sandbox")
JSON_RECORD(RegisterPushDevice, F(platform), F(token))
JSON_RECORD(PushDevice, F(id), F(platform), F(token_suffix), F(created_at))

}  // namespace model
