/*
 * Plain data for a device that takes push messages: one record carries the whole token, the other
 * only its suffix.
 */
#pragma once
#include <string>

#include "core/model/refs.h"

namespace model {

enum class PushPlatform { apns, apns_sandbox };
JSON_DECLARE(PushPlatform);

struct RegisterPushDevice {
  PushPlatform platform{};
  std::string token;
};
JSON_DECLARE(RegisterPushDevice);

struct PushDevice {
  Id id;
  PushPlatform platform{};
  std::string token_suffix, created_at;
};
JSON_DECLARE(PushDevice);

}  // namespace model
