/*
 * Gives a refused request's Problem its JSON fields, and its error category one of nine fixed
 * words.
 */
#include "core/model/problem.h"

#include "core/json/codec.h"

namespace core {
JSON_ENUM(ErrorCategory, "unauthenticated", "forbidden", "not_found", "invalid_input", "conflict", "rate_limited",
          "quota_exceeded", "internal", "unavailable")
}

namespace model {
JSON_RECORD(Problem, F(type), F(title), F(status), F(detail), F(instance), F(category), F(request_id))
}
