#pragma once
#include <cstdint>
#include <string>

#include "core/features/context.h"

// Pictures of readers. They are public, so they are asked for without a credential and kept for all accounts.
namespace features {

std::string avatar_url(const Context& context, std::string_view handle, std::uint32_t pixels);

// From the disk for as long as the service has allowed, and after that while it says that it is the same, or is away.
std::string avatar(const Context& context, const std::string& url, const core::Stop& stop);

}  // namespace features
