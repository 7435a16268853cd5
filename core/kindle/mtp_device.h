#pragma once
#include <memory>

#include "core/devices/mtp_reader.h"

namespace kindle {

// A Kindle that speaks MTP. Settles what interrupted sends have left among its documents.
std::unique_ptr<devices::Device> open_mtp(std::unique_ptr<mtp::Client> client, const devices::MtpOpening& opening,
                                          const core::Stop& stop);

}  // namespace kindle
