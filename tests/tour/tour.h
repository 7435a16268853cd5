#pragma once
// A reader's eyes and hands on the real program. A feature adds a file to stops/:
//
//   const tour::Stops stops([](tour::Tour& tour) {
//     tour.create_account().add_books();
//     tour.menu("File", "New Smart Shelf…").type("Name", "Austen").picture("new-shelf");
//   });
//
// Each file has a program, a data folder and an empty service of its own, and begins at the first screen. Things are
// named by their tag, their spoken label or its beginning, and looked for in the window in front, or its uppermost
// sheet; rows of long lists only while they are near what is in sight.
// Files whose name begins with "phone" get the layout for phones, at 390 x 844.
// A step waits for what it names; what never comes fails the tour and prints what is there.

#include <filesystem>
#include <functional>
#include <source_location>
#include <string>
#include <vector>

namespace local {
class Hub;
class LocalService;
}  // namespace local

namespace tour {

class Tour {
 public:
  Tour(local::LocalService& service, local::Hub& readers, std::filesystem::path folder, std::filesystem::path pictures);

  local::LocalService& service;
  local::Hub& readers;                 // readers.plug("kobo"); see local/readers/hub.h
  const std::filesystem::path folder;  // for files of one's own; goes with the tour

  bool is_phone() const { return pictures_.filename().string().starts_with("phone"); }

  void begin();  // before all steps: on Wayland, menus open only for somebody who has touched the program

  Tour& wait_for(const std::string& name);
  Tour& wait_for_text(const std::string& name);  // of a page whose letters come after its picture
  Tour& wait_until_gone(const std::string& name);
  Tour& rest();   // until nothing in sight is loading
  Tour& go_on();  // until nothing in sight has failed either; presses "Try Again" where that is offered
  Tour& press(const std::string& name);
  Tour& select(const std::string& row);                           // of a list, grid or table
  Tour& act(const std::string& name, const std::string& action);  // a named action
  Tour& menu(const std::string& name, const std::string& item);   // "Group By > Author" is in a submenu
  Tour& context_menu(const std::string& name, const std::string& item);
  Tour& point_at(const std::string& name);                         // with the mouse, until a tooltip shows
  Tour& type(const std::string& field, const std::string& text);   // replaces what is there
  Tour& key(const std::string& keys);                              // "Ctrl+F", "Escape"
  Tour& write(const std::string& text);                            // with the keys, where the focus is
  Tour& tab_to(const std::string& name);                           // until that has the focus
  Tour& drop(const std::vector<std::filesystem::path>& files);     // on the middle of the window
  Tour& choose_file(const std::filesystem::path& file);            // in the dialog that asks for one
  Tour& drag(double x, double y, double to_x, double to_y);        // the mouse, in parts of the window from 0 to 1
  Tour& swipe(const std::string& name, double dx, double dy = 0);  // a finger, from its middle; nothing glides on
  Tour& long_press(const std::string& name);                       // until its menu is open
  Tour& long_press(const std::string& name, const std::string& item);
  Tour& resize(int width, int height);
  Tour& window(const std::string& title);  // waits for it, and goes on there
  Tour& picture(const std::string& name);  // FILE-name-light.png and FILE-name-dark.png
  Tour& fits_width();                      // nothing reaches over a side, but what scrolls sideways
  // With a screen reader, which starts at the first of these steps. All that it says is in FILE.txt.
  Tour& hear(const std::string& words);   // after what was heard before
  Tour& listen(const std::string& name);  // to all of a screen: every text is to be found, and all that Tab reaches
  Tour& expect_error(const std::string& part);  // from now on, one with these words does not fail the tour

  // How most tours begin.
  Tour& create_account();  // Ada, ada@example.org; goes on to her books
  Tour& add_books();       // "Emma" and five more EPUBs, and the PDF "A Walk by the Sea"
  // The catalog, with the books of local/sample/books.h.
  Tour& add_sample_books();

 private:
  void until(const std::string& what, const std::function<bool()>& there);
  void strike_on_desktop(const std::string& key);  // which gives it to whom it wants; named as X11 does
  Tour& choose(const std::string& item);           // in the open menu
  void check() const;
  void find_floating() const;  // on the screen
  void take_in();

  const std::filesystem::path pictures_;  // how their paths begin
  std::vector<std::string> expected_;
  std::vector<std::string> said_;
};

struct Stops {
  explicit Stops(void (*walk)(Tour&), std::source_location = std::source_location::current());
};

}  // namespace tour
