// What a failed comparison shows of our values; see tests/support/googletest.
#include <gtest/gtest.h>

#include "core/base/error.h"
#include "core/base/ids.h"
#include "core/json/codec.h"

namespace shown_values {

struct Note {
  std::string text;
  std::optional<int> page;
};
JSON_DECLARE(Note);
JSON_RECORD(Note, F(text), F(page))

enum class Way { up, down };
struct Step {
  Way way;
  std::optional<core::Id> to;
};

// Note prints as JSON because it has a JSON description; Step has none and is shown member by
// member, with its enumerator by name and the filled optional in parentheses. A Result shows just
// its value, or else the whole error, where the one issue appears twice: joined into the message
// as "way: Up." and again in the list.
TEST(ShownValues, AreTextInPlaceOfBytes) {
  const core::Id id = core::Id::parse("0190a1b2-0000-7000-8000-000000000001");
  const core::Result<Way> failed = std::unexpected(core::CoreError::invalid({{"way", "Up."}}));
  const std::pair<std::string, std::string> cases[] = {
      {testing::PrintToString(std::vector{Note{"Sea", 3}}), R"({ {"text":"Sea","page":3} })"},
      {testing::PrintToString(Step{Way::down, id}), R"({way: down, to: ("0190a1b2-0000-7000-8000-000000000001")})"},
      {testing::PrintToString(core::Result<Way>(Way::up)), "up"},
      {testing::PrintToString(failed),
       R"(error {category: invalid_input, message: "way: Up.", issues: { {field: "way", message: "Up."} }, )"
       "cause: in_message}"}};
  for (const auto& [shown, expected] : cases) EXPECT_EQ(shown, expected);
}

}  // namespace shown_values
