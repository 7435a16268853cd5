/*
 * Looks through a text character by character for controls and direction marks, and folds it to
 * see whether anything visible remains.
 */
#include "core/model/social/controls.h"

#include "core/base/folded.h"
#include "core/base/text.h"

namespace model {

bool has_control(std::string_view text, std::string_view allowed) {
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = core::next_character(text, at);
    // `allowed` counts only below 0x20; 0x7F to 0x9F are refused whatever it holds.
    if (c < 0x20 ? !allowed.contains(static_cast<char>(c)) : c >= 0x7F && c <= 0x9F) return true;
  }
  return false;
}

bool shows_nothing(std::string_view text) { return core::trim(core::folded(text)).empty(); }

bool turns_direction(std::string_view text) {
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = core::next_character(text, at);
    // The Unicode embeddings, overrides and isolates.
    if ((c >= 0x202A && c <= 0x202E) || (c >= 0x2066 && c <= 0x2069)) return true;
  }
  return false;
}

}  // namespace model
