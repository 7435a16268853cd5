#pragma once
#include "app/ui/reader/book_page.h"
#include "app/ui/reader/model.h"
#include "app/ui/reader/pdf_pages.h"

namespace app {

// How pages get on the screen. The shell has the real ones.
struct PageMakers {
  MakeBookPage epub;
  OpenPdf pdf;
};

// One open book in a window of its own.
struct ReaderWindow {
  std::shared_ptr<ReaderModel> model;
  PageMakers pages;
  View body() const;
};

// The pages of the model's book, as the window shows them below its controls.
View EpubView(std::shared_ptr<ReaderModel>, const MakeBookPage&);
View PdfView(std::shared_ptr<ReaderModel>, const OpenPdf&);

}  // namespace app
