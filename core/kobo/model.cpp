/*
 * Works out which reader is at hand and how far its database may be changed. parse_version takes
 * the firmware and the model number out of the version text, resolve joins that number with the
 * product id into one model, and gate weighs the firmware against the database's version and
 * soundness. Unreadable input is no error: it becomes an unknown firmware, an absent model number
 * or a generic model, and gate then grants less than full mode.
 */
#include "core/kobo/model.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/log.h"
#include "core/base/text.h"

namespace kobo {
namespace {

constexpr std::string_view model_log = "qvl_kobo::ident";

// Of models with the same product id, the first is taken when nothing else is known.
constexpr Model models[] = {
    {"Kobo Touch", 310, 0x4163, 600, 800},
    {"Kobo Touch C", 320, 0x4163, 600, 800},
    {"Kobo Glo", 330, 0x4173, 758, 1024},
    {"Kobo Mini", 340, 0x4183, 600, 800},
    {"Kobo Aura HD", 350, 0x4193, 1080, 1440},
    {"Kobo Aura", 360, 0x4203, 758, 1014},
    {"Kobo Aura H2O", 370, 0x4213, 1080, 1429},
    {"Kobo Glo HD", 371, 0x4223, 1072, 1448},
    {"Kobo Touch 2.0", 372, 0x4224, 600, 800},
    {"Kobo Aura ONE", 373, 0x4225, 1404, 1872},
    {"Kobo Aura ONE Limited Edition", 381, 0x4225, 1404, 1872},
    {"Kobo Aura H2O Edition 2", 374, 0x4227, 1080, 1440},
    {"Kobo Aura H2O Edition 2", 378, 0x4227, 1080, 1440},
    {"Kobo Aura Edition 2", 375, 0x4226, 758, 1024},
    {"Kobo Aura Edition 2", 379, 0x4226, 758, 1024},
    {"Kobo Clara HD", 376, 0x4228, 1072, 1448},
    {"Kobo Forma", 377, 0x4229, 1440, 1920},
    {"Kobo Forma 32GB", 380, 0x4229, 1440, 1920},
    {"Kobo Nia", 382, 0x4230, 758, 1024},
    {"Kobo Sage", 383, 0x4231, 1440, 1920},
    {"Kobo Libra H2O", 384, 0x4232, 1264, 1680},
    {"Kobo Clara 2E", 386, 0x4235, 1072, 1448},
    {"Kobo Elipsa", 387, 0x4233, 1404, 1872},
    {"Kobo Libra 2", 388, 0x4234, 1264, 1680},
    {"Kobo Elipsa 2E", 389, 0x4236, 1404, 1872},
    {"Kobo Libra Colour", 390, 0x4237, 1264, 1680},
    {"Kobo Clara BW", 391, 0x4239, 1072, 1448},
    {"Kobo Clara BW", 395, 0x4239, 1072, 1448},
    {"Kobo Clara Colour", 393, 0x4238, 1072, 1448},
    {"tolino vision color", 690, 0x5237, 1264, 1680},
    {"tolino shine", 691, 0x5239, 1072, 1448},
    {"tolino shine color", 693, 0x5238, 1072, 1448},
};

// The newest readers share their product ids.
bool is_shared(std::uint16_t product_id) {
  // For these ids a product id alone does not settle the model: 0x4239 stands for Kobo Clara BW in
  // the table, yet with model number 691 resolve answers tolino shine and logs no mismatch.
  return (product_id >= 0x4237 && product_id <= 0x4239) || (product_id >= 0x5237 && product_id <= 0x5239);
}

// The pieces are views into the text, which must outlive them. Neighbouring separators give an
// empty piece, so fields keep their positions; an empty text gives no pieces at all.
std::vector<std::string_view> split(std::string_view text, char separator) {
  std::vector<std::string_view> pieces;
  for (const auto piece : std::views::split(text, separator)) pieces.emplace_back(piece.begin(), piece.end());
  return pieces;
}

Firmware parse_firmware(std::string_view text) {
  std::vector<std::uint32_t> numbers;
  for (const std::string_view piece : split(text, '.')) {
    const auto number = core::read_number<std::uint32_t>(core::without_plus(piece));
    // One unreadable part makes the whole firmware unknown, since a half-read number could pass
    // the comparison in gate.
    if (!number) return {};
    numbers.push_back(*number);
  }
  numbers.resize(3);
  return {numbers[0], numbers[1], numbers[2]};
}

}  // namespace

Version parse_version(std::string_view text) {
  const auto fields = split(core::trim(text), ',');
  // Only a warning. The fields that are there are still used, each behind its own check of the
  // count.
  if (fields.size() < 6)
    core::log(core::Level::warn, model_log, ".kobo/version has fewer than 6 fields", {{"fields", fields.size()}});
  Version version;
  if (fields.size() >= 3) version.firmware = parse_firmware(fields[2]);
  if (fields.size() >= 2) {
    const std::string_view last = fields.back();
    // Takes the digits at the end of the last field: "0000-000000000384" gives 384. If all are
    // digits, npos + 1 wraps to 0 and the whole field is read.
    const auto number = core::read_number<std::uint32_t>(last.substr(last.find_last_not_of("0123456789") + 1));
    // Zero marks a model that is not in the table, so it is never passed on as a number.
    if (number != 0u) version.model_id = number;
  }
  return version;
}

Model resolve(std::uint16_t product_id, std::optional<std::uint32_t> model_id) {
  // An absent number becomes 0, which no row of the table has. A known model number outranks the
  // product id.
  if (const auto known = std::ranges::find(models, model_id.value_or(0), &Model::id); known != std::end(models)) {
    if (!is_shared(product_id) && known->product_id != product_id) {
      core::log(core::Level::info, model_log, "PID differs from the model table; trusting the model number",
                {{"pid", product_id}, {"model", known->id}});
    }
    return *known;
  }
  // The first row with a shared id would be a mere guess at the name, so the answer has the id 0
  // instead.
  if (is_shared(product_id)) {
    const bool is_large = product_id == 0x4237;
    return {"Kobo 2024 family (unknown)", 0, product_id, is_large ? 1264u : 1072u, is_large ? 1680u : 1448u};
  }
  const auto likely = std::ranges::find(models, product_id, &Model::product_id);
  return likely != std::end(models) ? *likely : Model{"Kobo", 0, product_id, 600, 800};
}

// The order of the checks decides: a database older than 53 gives files_only even when it is
// damaged. Version 222 with firmware 6.0.9 gives full mode; version 223 or firmware 6.1.0 gives
// degraded mode.
model::DeviceMode gate(std::uint32_t db_version, Firmware firmware, bool is_intact) {
  constexpr std::uint32_t oldest_database = 53, newest_database = 222;
  constexpr Firmware first_untested{6, 1, 0};
  using Mode = model::DeviceMode;
  if (db_version < oldest_database) return {Mode::files_only};
  if (!is_intact) return {Mode::degraded, "the device database failed its integrity check"};
  // An unknown firmware is 0.0.0 and would count as older than 6.1.0, hence the separate check.
  if (db_version <= newest_database && firmware.is_known() && firmware < first_untested) return {Mode::full};
  return {Mode::degraded, "untested database " + std::to_string(db_version) + " / firmware " +
                              std::to_string(firmware.major) + "." + std::to_string(firmware.minor) + "." +
                              std::to_string(firmware.build) +
                              ". You can send and remove books, but not change reading status and shelves on it."};
}

}  // namespace kobo
