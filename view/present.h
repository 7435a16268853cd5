#pragma once
// Sheets, popovers, alerts: one stack a window. Each is a tree of its own on a surface of its own.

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
  void turned();  // the tree has settled

  Tree* top();          // the uppermost one; null: none
  bool wantsToClose();  // Esc or the close button on the uppermost one: asks the guard, closes, or says no

 private:
  void freshenMenu();
  void show(Element& host, size_t i, const void* object);
  Tree& tree_;
  struct Shown;
  std::vector<std::unique_ptr<Shown>> shown_, closed_;  // closed ones last until the next turn: a button may be running
  std::unique_ptr<Element> menu_;                       // its items, mounted below their host
};

}  // namespace view
