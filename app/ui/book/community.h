#pragma once
// What the pages of books and works show of a work's readers. Each is nothing without the work or without its client.

#include <optional>

#include "app/ui/library/model.h"

namespace app {

using MaybeWork = std::optional<core::Id>;

// community.cpp
// Loads what the others show too. `told` is a failure that the page shows already.
View CommunitySection(LibraryModel&, const MaybeWork&, const std::string& told = {});
View CommunityMenuItems(LibraryModel&, const MaybeWork&, const std::string& title);
View CommunityRating(LibraryModel&, const MaybeWork&, const std::string& facts);  // "★ 3.5 (12)  ·  1887", or the facts
void reloadCommunity(LibraryModel&, const MaybeWork&);
// For the page's scroll: leads to the review that the reader has asked for once it is there, else where `page` does.
Binding<std::string> scrollToReview(LibraryModel&, const MaybeWork&, const Binding<std::string>& page);

// rating.cpp
View RatingControl(LibraryModel&, const MaybeWork&, const std::optional<core::Id>& book);
View WorkShelfMenu(LibraryModel&, const core::Id& work);

}  // namespace app
