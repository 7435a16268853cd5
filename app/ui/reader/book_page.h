#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/interface/reader.h"
#include "view/view.h"

namespace app {

// Shows one document of an open EPUB, with the script in `page` beside it. `view::Native(page)` puts it into a window,
// whose context menu there is for selected text only. All of its callbacks run on the main thread, none after it has
// gone.
class BookPage : public view::NativeObject {
 public:
  void* makeWidget(void*) override { return nullptr; }

  virtual void open(std::string path) = 0;    // a document of the book, by the path of its spine entry
  virtual void run(std::string command) = 0;  // JavaScript, such as "qvl.next()"
  virtual void ask(std::string command, std::function<void(std::optional<std::string> json)>) = 0;
  virtual void setGround(std::uint32_t /*rgb*/) {}  // what shows before the document is drawn
  virtual void passTab(bool /*backwards*/) {}       // that the document had no use for, on to the window

  std::function<void(std::string json)> onMessage;  // that the script has posted
  std::function<void(bool ok)> onLoaded;            // the document that was opened last; later too, if it is lost
};
using MakeBookPage = std::function<std::shared_ptr<BookPage>(std::shared_ptr<interface::ReaderBook>)>;

}  // namespace app
