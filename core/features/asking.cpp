#include "core/features/asking.h"

#include "core/base/digest.h"
#include "core/base/text.h"

namespace features {

std::string Asking::new_key(const std::string& prefix, const core::Id& attempt, std::string_view text) const {
  constexpr std::size_t enough = 16;
  return attempt ? prefix + "-" + attempt.text() + "-" + core::hex(core::sha256(text)).substr(0, enough)
                 : new_key(prefix);
}

}  // namespace features
