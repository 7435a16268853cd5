/*
 * Checks how a reader is identified and how far its database may be touched. Version text yields a
 * firmware and a model number, the number and the USB product id pick a model, and database
 * version, firmware and integrity result decide the mode.
 */
#include "core/kobo/model.h"

#include <gtest/gtest.h>

namespace kobo {
namespace {

TEST(KoboModel, TheVersionFileGivesWhatItHas) {
  // Firmware is read from the third field and the model number from the last. A missing patch
  // counts as 0, while a trailing dot or a letter voids the whole firmware. An all-zero number, or
  // one beyond 32 bits such as 99999999999, gives no model.
  const struct {
    const char* text;
    Firmware firmware;
    std::optional<std::uint32_t> model_id;
  } cases[] = {{"N1,4.1,4.38.21908,4.1,4.1,0000-000000000383\n", {4, 38, 21908}, 383},
               {"N1,x,+4.38,0395", {4, 38, 0}, 395},
               {"N1,x,4.38.,000000000000", {}, {}},
               {"N1,x,4.3b.1,99999999999", {}, {}},
               {"383", {}, {}},
               {"N1,x", {}, {}},
               {"", {}, {}}};
  for (const auto& [text, firmware, model_id] : cases) {
    EXPECT_EQ(parse_version(text).firmware, firmware) << text;
    EXPECT_EQ(parse_version(text).model_id, model_id) << text;
  }
}

TEST(KoboModel, TheModelNumberCountsBeforeTheProductId) {
  const struct {
    std::uint16_t product_id;
    std::optional<std::uint32_t> model_id;
    std::string_view name;
    // A known number wins over the product id: 0x4237 alone suggests a width of 1264, yet 691
    // makes it 1072.
    std::uint32_t width;
  } cases[] = {{0x4163, 383, "Kobo Sage", 1440},
               {0x4163, {}, "Kobo Touch", 600},
               {0x4237, 999, "Kobo 2024 family (unknown)", 1264},
               {0x5238, {}, "Kobo 2024 family (unknown)", 1072},
               {0x4237, 691, "tolino shine", 1072},
               {0xFFFF, 999, "Kobo", 600}};
  for (const auto& [product_id, model_id, name, width] : cases) {
    const Model model = resolve(product_id, model_id);
    EXPECT_EQ(model.name, name);
    EXPECT_EQ(model.width, width) << name;
    EXPECT_EQ(model.is_tolino(), name.starts_with("tolino"));
  }
}

TEST(KoboModel, OnlyTestedDatabasesMayBeChanged) {
  using Mode = model::DeviceMode;
  EXPECT_EQ(gate(52, {4, 38, 0}, false).kind, Mode::files_only);
  EXPECT_EQ(gate(53, {4, 38, 0}, false).reason, "the device database failed its integrity check");
  EXPECT_EQ(gate(222, {6, 0, 9}, true).kind, Mode::full);
  EXPECT_EQ(gate(222, {6, 1, 0}, true).kind, Mode::degraded);
  EXPECT_EQ(gate(223, {4, 38, 0}, true).kind, Mode::degraded);
  EXPECT_TRUE(gate(170, {}, true).reason.starts_with("untested database 170 / firmware 0.0.0. You can send"));
}

}  // namespace
}  // namespace kobo
