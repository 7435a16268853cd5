#pragma once
#include <memory>

#include "core/devices/volume/engine.h"

namespace kobo {

// A Kobo, or a tolino with its firmware. Books and covers are written at once. The changes of its database wait for the
// eject, since each write-back takes a copy of all of it, or for the update of a book that somebody has read there.
// Reading states and additions to shelves also wait in the context's `pending_ops`, so that they outlast a pulled
// cable.
//
// `apply_collection` makes the shelf hold just the books that are named.
std::unique_ptr<devices::Device> open(const devices::VolumeOpening& opening, const core::Stop& stop);

}  // namespace kobo
