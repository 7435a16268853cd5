#include "app/ui/reader/window.h"

namespace app {

View EpubView(std::shared_ptr<ReaderModel> /*model*/, const MakeBookPage& /*make*/) { return {}; }

}  // namespace app
