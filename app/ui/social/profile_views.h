#pragma once
// The pages of readers. Each part is in the file of its name.

#include "app/ui/social/profile_model.h"

namespace app {

// profile_page.cpp
std::shared_ptr<Page> profilePage(LibraryModel&, const std::string& handle);
View ProfileView(std::shared_ptr<ProfilePageModel>);  // the page as a sheet, where there is no window to open it in
View OwnProfileView(std::shared_ptr<ProfilePageModel>, View extra);  // `extra` stands below the bio
View ProfileNotice(const char* symbol, const std::string& title,
                   const std::string& message);  // in place of a page's parts

// profile_hero.cpp
View ProfileHero(ProfilePageModel&, const model::Profile&, bool wide);
struct ProfileSkeleton {
  bool wide = false, showsHero = true;
  State<bool> dim{false};
  View body() const;
};

// follow_list.cpp
std::shared_ptr<Page> followListPage(LibraryModel&, const std::string& handle, bool followers);

// public_shelf.cpp
View BooksRow(const std::string& name, const std::string& description, std::uint64_t books, model::Audience,
              model::ModerationState);  // of a shelf or a list
View ProfileShelvesSection(ProfilePageModel&, std::function<void(const model::CustomShelf&)> open);
struct PublicShelfView {  // a sheet
  std::shared_ptr<PublicShelfModel> page;
  View body() const;
};

}  // namespace app
