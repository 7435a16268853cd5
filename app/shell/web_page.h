#pragma once
#include "app/ui/reader/book_page.h"

class QWidget;

namespace shell {

// Sets up the web engine. Called before the QApplication is made.
void prepareWebEngine();

// For a window that will show a book, before it comes up.
void prepareForPages(QWidget& window);

// Shows documents of the book and nothing else: no script of theirs runs, nothing outside of the book is loaded.
std::shared_ptr<app::BookPage> makeBookPage(std::shared_ptr<interface::ReaderBook>);

}  // namespace shell
