#pragma once
#include "app/ui/design/looks.h"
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
bool scrollsPdf(const ReaderModel&, const KeyPress&);  // the key moves an enlarged page, and turns none
bool readsOn(ReaderModel&, const KeyPress&);           // the key has turned the page, or chosen a passage

// What lies over the pages wears the book's colours, not those of the program.
Modifier readerPill(ReaderTheme, bool prominent = false);  // of buttons
Modifier readerPanel(ReaderTheme, const Shape& = QvlShape::panel);

// Most pages are there before anybody would look for a sign of it: it appears late. It stands still, since for each
// change above a page the web engine puts the whole window together again, and a spinner would make it load five times
// as long.
View loadingSign(ReaderTheme);
Motion patience(bool isLoading);

// chrome.cpp: the title with its buttons, and a slider over the whole book
struct ReaderChrome {
  static double top(), bottom();  // heights of what hides with `chromeVisible`
  std::shared_ptr<ReaderModel> model;
  State<bool> toolsFocused{false};
  View body() const;
};

// What the book has to say; nothing while it is silent. It stands in the slider's place and hides no line.
struct ReaderBanner {
  std::shared_ptr<ReaderModel> model;
  State<std::optional<ReaderNotice>> last{};
  View body() const;
};

// contents.cpp: a sheet
struct ReaderContents {
  std::shared_ptr<ReaderModel> model;
  State<std::string> shown{};              // the row to scroll to
  State<std::optional<std::size_t>> at{};  // the row that has the focus
  View body() const;
};

// marks.cpp
View SelectionMenu(const std::shared_ptr<ReaderModel>&, Action copy);  // the context menu of selected text
struct SelectionBar {                   // beside the selected text; fills the area of its page
  static constexpr Size room{340, 56};  // above the text, or below it
  std::shared_ptr<ReaderModel> model;
  double scale = 1;  // of the page
  View body() const;
};
struct HighlightEditor {  // a sheet
  std::shared_ptr<ReaderModel> model;
  State<bool> asksToDelete{false};
  View body() const;
};

}  // namespace app
