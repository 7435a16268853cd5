#pragma once
// Sheets, popovers, alerts: one stack a window. Each is a tree of its own on a surface of its own.
// An alert that finds another one on top waits until that is answered.

#include "view/tree.h"

namespace view {

class Presenter {
 public:
  explicit Presenter(Tree&);
  ~Presenter();

  void described(Element&);  // looks for SheetAttribute, PopoverAttribute, AlertAttribute; reads them under Tree::watch
  void gone(Element&);       // closes what it shows
  void readAgain(const void* key);  // hands a changed environment value to the trees shown

  // Opens the menu of an element that has a MenuAttribute, and keeps its items fresh until it closes.
  void openMenu(Element&, Point);
  // What an open menu is told, if it stands in a MenuRow. True: the key was for the row; the pointer is on a title.
  bool menuKey(const KeyPress&);
  bool menuPointer(Point);
  void turned();  // the tree has settled

  Tree* top();  // the uppermost one in this window; null: none
  // Esc or the close button on what was opened last over this tree: asks the guard, closes, or says no.
  bool wantsToClose();
  bool closeThis();  // the same for what this tree shows itself
  bool topStays();   // the uppermost one is kept open and guards no input: the close button is for the window

 private:
  enum class What : uint8_t { sheet, popover, alert, question };  // the last is the guard's own
  struct Shown;
  struct Presented;     // what an attribute says now
  Presenter& window();  // the one that keeps the stack
  Presented presented(Element& host, What, size_t i);
  void asked(Element& host, What, size_t i, const void* object);
  void open(Element& host, What, size_t i, const void* object);
  void close(size_t at);  // in the window's stack, and what cannot stand without it
  static const void* wanted(const Element& host, What, size_t i);   // the object; null: nothing
  static void askAgain(Element& host, What, size_t i);              // later, for what is wanted then
  void end(Element& host, const std::array<size_t, 4>& left = {});  // of each kind, all but the first
  void endMenu();
  void describeMenu();  // its host has another description
  void freshenMenu();

  Tree& tree_;
  std::vector<std::unique_ptr<Shown>> shown_, closed_;  // closed ones last until the next turn: a button may be running
  std::vector<std::pair<Element*, size_t>> waiting_;    // alerts: the host, and which of its own
  std::unique_ptr<Element> menu_;                       // its items, mounted below their host
};

}  // namespace view
