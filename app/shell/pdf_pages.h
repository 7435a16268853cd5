#pragma once
#include "app/ui/reader/pdf_pages.h"

namespace shell {

std::shared_ptr<app::PdfPages> openPdf(const std::filesystem::path&);  // null: it can't be opened

}  // namespace shell
