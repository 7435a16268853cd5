#pragma once
#include <string_view>

#include "core/base/stop.h"
#include "core/service/account.h"

namespace features {

// Whether passages can be from a book, by the words of its text: a translation often has the same title and authors,
// and nothing else tells a Kindle's clippings of the two apart. Also where the text is not on this computer, or they
// have too few words to tell.
bool may_be_from(service::Account& account, const core::Id& book, std::string_view passages, const core::Stop& stop);

}  // namespace features
