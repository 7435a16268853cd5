#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/features/asking.h"
#include "core/model/social/pages.h"

// Highlights that are shared.
namespace features {

// `max_chars` is the service's, or 0 while that is not known.
model::QuotePreview quote_preview(const service::Account& account, const core::Id& highlight,
                                  const std::string& comment, std::uint32_t max_chars);
std::uint32_t quote_max_chars(const Asking& service);
model::Quote share_quote(const Asking& service, const core::Id& highlight, std::optional<model::Audience> audience,
                         const std::optional<std::string>& comment, bool spoiler, const core::Id& attempt);

}  // namespace features
