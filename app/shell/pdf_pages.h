/*
 * Opens a PDF and answers later, with null if it can't.
 */
#pragma once
#include "app/ui/reader/pdf_pages.h"

namespace shell {

void openPdf(const std::filesystem::path&, std::function<void(std::shared_ptr<app::PdfPages>)>);

}  // namespace shell
