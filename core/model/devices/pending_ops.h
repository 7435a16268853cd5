#pragma once
#include <optional>
#include <string>
#include <variant>

#include "core/json/record.h"

namespace model {

enum class ReadStatus { unread, reading, finished };
JSON_DECLARE(ReadStatus);

struct SetSeries {
  std::string name;
  std::optional<float> index;
};
JSON_DECLARE(SetSeries);

struct ReadingStateUpdate {
  ReadStatus status{};
  std::optional<float> percent;
  std::optional<std::string> last_read;
};
JSON_DECLARE(ReadingStateUpdate);

// A change that waits for its e-reader. The text is the name of a collection that the book joins.
struct PendingOp : std::variant<SetSeries, std::string, ReadingStateUpdate> {
  using variant::variant;
};
JSON_DECLARE(PendingOp);

}  // namespace model
