#pragma once
#include "core/features/context.h"

// The match between a book and a work is the service's to keep. It comes into the library by a sync, which each of
// these runs; once the service has changed it, they succeed.
namespace features {

void confirm_link_suggestion(const Context& context, const core::Id& book, const core::Stop& stop);
void reject_link_suggestion(const Context& context, const core::Id& book, const core::Stop& stop);
void unlink_book(const Context& context, const core::Id& book, const core::Stop& stop);

}  // namespace features
