#pragma once
#include <optional>

#include "app/refresh.h"
#include "app/ui/social/model.h"
#include "core/model/account/account.h"

namespace app {

// The reader's social data as a whole: saving it as a file, and having it deleted. Only where there is a community
// client.
class AccountDataModel final : public AccountModel {
 public:
  explicit AccountDataModel(LibraryModel&);

  Prop<std::optional<model::AccountDeletion>> deletion{};  // a service may say nothing where none is asked for
  Prop<bool> isWorking{false};

  void load() { deletion_.run(); }
  void exportData();  // fetches it, and asks where it shall go
  void setDeletion(bool isWanted);

 private:
  void saveExport(std::string bytes);

  SocialModel& social_;
  interface::CommunityClient& client_;
  Refresh deletion_;
  Job job_;
};

struct ReadingProfileSettings {  // a pane of the settings
  LibraryModel& library;
  View body() const;
};

}  // namespace app
