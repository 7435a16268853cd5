#pragma once
// The tests' hand on a view: no window, letters of one width, a clock that stands.
//
//   Probe page(BookHero{model, library, true});
//   EXPECT_EQ(page.find("Progress").value, "42 percent");
//   page.menu("More actions").press("Not This Book");
//   page.type("Search books", "austen");  page.key("Ctrl+Z");  page.wait(10s);  page.resize(600, 700);
//   page.drop("Library", files({"a.epub"}));
//
// Things are named by their label, or by `.tag()`. What cannot be found, is disabled or covered throws with a
// picture of the semantic tree in words, which fails the test. Each call ends when nothing is left to do.

#include <chrono>

#include "view/paper.h"
#include "view/semantics.h"

namespace view {

Drop files(std::vector<std::string> paths);

class Probe {
 public:
  explicit Probe(View, Size = {900, 700});
  ~Probe();

  template <class T>
  Probe& with(const Environment<T>& key, std::type_identity_t<T> value) {
    tree().environment(key, std::move(value));
    settle();
    return *this;
  }

  Spoken find(const std::string& name);  // the first of this name that is in sight or can be scrolled to
  std::vector<Spoken> all(const std::string& name);
  bool has(const std::string& name);
  std::string text();  // all that can be read, a line each
  std::string dump();

  Probe& press(const std::string& name);
  Probe& doublePress(const std::string& name);
  Probe& hover(const std::string& name);
  Probe& act(const std::string& name, const std::string& action);  // a named action; "raise" and "lower" too
  Probe& type(const std::string& field, const std::string& text);  // replaces what is there
  Probe& submit(const std::string& field);
  Probe& key(const std::string& keys);  // "Ctrl+Z", "Tab", "J"
  Probe& drop(const std::string& name, Drop);
  Probe& drag(const std::string& from, const std::string& to);
  Probe& click(Point, unsigned modifiers = NoModifier);
  Probe& scroll(const std::string& name, double dy);
  // With a finger. A swipe starts in the middle of what is named, rests, and lifts: nothing glides on.
  Probe& swipe(const std::string& name, double dx, double dy = 0);
  Probe& swipe(Point from, Point to);
  Probe& longPress(const std::string& name);  // then `menu()`; its preview is `sheet()`
  Probe& resize(double w, double h);
  Probe& wait(std::chrono::duration<double>);  // moves the clock: animations, tooltips
  std::string tooltip() const;
  Cursor cursor() const;  // where the mouse was last
  void settle();          // after changing a model from outside

  class Menu {  // open until it goes
   public:
    bool has(const std::string& title) const;
    std::vector<std::string> titles() const;
    const MenuItem& item(const std::string& title) const;
    Menu menu(const std::string& title) const;  // a submenu
    void press(const std::string& title) const;

   private:
    friend class Probe;
    Menu(Probe& probe, std::vector<MenuItem> items) : probe_(probe), items_(std::move(items)) {}
    Probe& probe_;
    std::vector<MenuItem> items_;
  };
  Menu menu(const std::string& name);
  Menu menu();  // the one that is open
  bool hasMenu() const;
  Menu contextMenu(const std::string& name);

  // The uppermost sheet, popover or alert: `page.sheet().press("Save")`.
  Probe& sheet();
  bool hasSheet() const;
  Probe& close();  // as by Esc

  Tree& tree();
  Rect place(const std::string& name) { return find(name).place; }

 private:
  struct Desk;  // surface, clock and letters
  explicit Probe(Desk&);
  Spoken reach(const std::string& name, bool (*fits)(const Spoken&));  // brought into sight
  Point middle(const Spoken&);
  Probe& click(const std::string& name, int times);
  Desk& desk() const;
  std::unique_ptr<Desk> own_;
  Desk* desk_;  // null: the sheet has closed
};

}  // namespace view
