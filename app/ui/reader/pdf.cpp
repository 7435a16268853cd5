#include "app/ui/reader/window.h"

namespace app {

View PdfView(std::shared_ptr<ReaderModel> /*model*/, const OpenPdf& /*open*/) { return {}; }

}  // namespace app
