#pragma once
#include "app/ui/social/import_model.h"

namespace app {

// import.cpp: `content` with the import's sheet, while that is shown in this window.
View WithImportSheet(ImportModel&, ImportModel::Window, const View& content);

// sheets.cpp: what SocialModel::handle shows, while the reader is in this window
View WithSocialErrors(SocialModel&, const View& content, bool inSettings);

// import_rows.cpp
struct ImportRows {  // a section of the sheet
  ImportModel& import;
  View body() const;
};
View ImportFixSheet(ImportModel&, std::shared_ptr<ImportModel::Fixing>);

// import_bar.cpp: at the foot of the sidebar, while there is something to tell
struct ReadingImportBar {
  ImportModel& import;
  View body() const;
};

}  // namespace app
