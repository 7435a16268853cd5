/*
 * Tests where the keyboard focus goes and who gets a key. A test builds a small page in a Probe,
 * sends keys or clicks, and then asks focused() for a label or reads a bound value, a scroll
 * position or the Log of actions. log.take() hands over the lines so far and begins afresh, so an
 * expectation speaks only of the keys since the one before. After a Prop is changed by hand,
 * settle() has to run before the focus is asked for.
 */
#include <gtest/gtest.h>

#include "tests/view/log.h"
#include "view/input.h"
#include "view/probe.h"
#include "view/touch.h"

using namespace view;

namespace {

// Goes depth first and returns the label of the first focused node it meets. An empty result means
// that nothing is focused or that the focused node has no label, so the views in these tests need
// names.
std::string focused(const Spoken& s) {
  if (s.focused) return s.label;
  for (const Spoken& child : s.children)
    if (const std::string found = focused(child); !found.empty()) return found;
  return {};
}
// Takes the semantics anew at each call, since a key may have changed the tree.
std::string focused(Probe& page) { return focused(semantics(page.tree().root())); }

}  // namespace

// Disabled and silent buttons are passed over. The combined row is no stop itself, but the button
// within it is. Seven presses for six stops show that Tab begins again at the top after the last.
TEST(Focus, TabGoesThroughWhatCanBeUsedInReadingOrder) {
  Log log;
  Prop<std::string> text;
  Prop<double> size{1};
  Probe page(Scroll(VStack({
      HStack({Button("one", log("one")), Button("off", [] {}).disabled(), Button("hidden", [] {}).silent()}),
      Field(text.bind(), {.hint = "field"}),
      Stepper("size", size.bind(), 0, 9).label("stepper"),
      Text("a list").focusable().label("list"),
      HStack({"read as one", Button("within", log("within"))}).combine(),
      Filled({}, Clear).frame(10, 2000),
      Button("last", log("last")),
  })));
  Lines order;
  for (int i = 0; i < 7; ++i) order.push_back(focused(page.key("Tab")));
  EXPECT_EQ(order, (Lines{"one", "field", "stepper", "list", "within", "last", "one"}));
  // From "one" this goes round backwards to "last", which the filler of 2000 had pushed far below
  // the window.
  page.key("Shift+Tab");
  EXPECT_EQ(focused(page), "last");
  EXPECT_LT(page.place("last").bottom(), 701) << "it was scrolled into sight";
  // Space presses "last", Tab goes round to "one", and Return presses that.
  page.key("Space").key("Tab").key("Return");
  EXPECT_EQ(log.take(), (Lines{"last", "one"}));
  // Two Tabs lead from "one" over the field to the stepper. Up gives 2, Right 3 and Down 2 again,
  // so both pairs of arrows count.
  page.key("Tab").key("Tab").key("Up").key("Right").key("Down");
  EXPECT_EQ(size, 2);
}

// A row is over 900 high and the window 700, so the next button lies in a row that may not be
// built yet. The two lists of 1000 texts have nothing to stop at and must be crossed without
// getting stuck.
TEST(Focus, TabReachesRowsThatDoNotExistYet) {
  const auto row = [](size_t i) {
    return VStack({Text("text"), Button(std::to_string(i), [] {}), Filled({}, Clear).frame(10, 900)});
  };
  const auto space = Filled({}, Clear).frame(10, 2000);
  const auto text = [](size_t) { return Text("text"); };
  Probe page(Scroll(VStack({Button("before", [] {}), space, LazyList(0, {.n = 4, .make = row}), space,
                            LazyList(0, {.n = 1000, .make = text}), LazyList(0, {.n = 1000, .make = text}),
                            Button("after", [] {})})));
  const Lines order{"before", "0", "1", "2", "3", "after"};
  for (const std::string& name : order) {
    EXPECT_EQ(focused(page.key("Tab")), name);
    const Rect place = page.place(name);
    EXPECT_TRUE(place.y >= 0 && place.bottom() <= 700) << name << " is out of sight";
  }
  // "after" still has the focus from the way down, so the way back begins with the name before it.
  for (auto name = order.rbegin() + 1; name != order.rend(); ++name) EXPECT_EQ(focused(page.key("Shift+Tab")), *name);
}

// When a focused row is removed, its place is remembered. Six buttons at the side come first, so
// the eighth Tab is on "b". Its removal makes Tab go on to "c". Then "d" is removed, which has
// none after it, and the focus falls back to "c".
TEST(Focus, AfterTheFocusedRowHasGoneTabGoesOnFromThere) {
  Prop<std::vector<std::string>> rows{{"a", "b", "c", "d"}};
  struct Page {
    Prop<std::vector<std::string>>* rows;
    View body() const {
      const View side = VStack({ForEach(std::vector<std::string>{"u", "v", "w", "x", "y", "z"},
                                        [](const std::string& id) { return Button(id, [] {}).id(id); })});
      return HStack({.align = Top},
                    {side, VStack({ForEach(rows->get(), [this](const std::string& id) {
                       // The action keeps its own copy of id, as it erases that entry from the
                       // list while it runs.
                       return Button(id, [this, id] { rows->edit([&](auto& r) { std::erase(r, id); }); }).id(id);
                     })})});
    }
  };
  Probe page(Page{&rows});
  for (int i = 0; i < 8; ++i) page.key("Tab");
  page.key("Return").key("Tab");
  EXPECT_EQ(focused(page), "c");
  page.key("Tab").key("Return").key("Tab");
  EXPECT_EQ(focused(page), "c") << "which is above the last one, and not one at the side";
}

// The two pages have different ids and take turns in one place, below a menu button that stays.
// "sign in" stood 400 down, where the new page has "last", yet Tab has to begin at "first" and
// neither there nor at the menu.
TEST(Focus, TabBeginsAtTheTopOfAPageThatTakesTheWholePlaceOfAnother) {
  Prop<bool> inside{false};
  struct Door {
    Prop<bool>* inside;
    View body() const {
      const View form = VStack({Filled({}, Clear).frame(10, 400), Button("sign in", [this] { *inside = true; })});
      const View home = VStack({Button("first", [] {}), Filled({}, Clear).frame(10, 400), Button("last", [] {})});
      const View page = inside->get() ? home.fill().id("home") : form.fill().id("form");
      return VStack({Button("menu", [] {}), ZStack({page})});
    }
  };
  Probe page(Door{&inside});
  page.key("Tab").key("Tab");
  ASSERT_EQ(focused(page), "sign in");
  EXPECT_EQ(focused(page.key("Return").key("Tab")), "first");
}

// Three Tabs pass the menu and "a" and stop at "b". When the other page comes up, Tab begins with
// its "c" and not with the menu. When the first one returns, "b" has the focus again without a
// key.
TEST(Focus, TabBeginsInAPageThatComesUpAndReturnsWithTheOneBelow) {
  struct Pair {
    Prop<std::size_t>* shown;
    View body() const {
      const auto page = [](const char* one, const char* other) {
        return VStack({Button(one, [] {}), Button(other, [] {})});
      };
      return HStack({Button("menu", [] {}), OneOf(*shown, {page("a", "b"), page("c", "d")})});
    }
  };
  Prop<std::size_t> shown{0};
  Probe page(Pair{&shown});
  EXPECT_EQ(focused(page.key("Tab").key("Tab").key("Tab")), "b");
  shown = 1;
  page.settle();
  EXPECT_EQ(focused(page.key("Tab")), "c");
  shown = 0;
  page.settle();
  EXPECT_EQ(focused(page), "b");
}

// The list has the arrow keys until something in the page is clicked. The new page holds nothing
// that could be focused, and still Down has to scroll it by 40 and not move the list on to "last".
TEST(Focus, APageThatIsClickedHasTheKeysAndNotTheSidebar) {
  Prop<std::string> place{"books"};
  Prop<std::vector<std::string>> path;
  const auto club = [](const std::string&) { return Scroll(Filled({}, Clear).frame(500, 5000).tag("posts")); };
  Probe window(
      HStack({List(place.bind(), {Row("books", "Books"), Row("clubs", "Clubs"), Row("last", "Last")}).frame(200),
              Pages(Scroll(Button("Night Owls", [&] { path = {"club"}; })), path.bind(), club)}));
  window.press("Books").key("Down");
  EXPECT_EQ(*place, "clubs");
  window.press("Night Owls");
  // Measured after the page has come up, so that the difference below is that of the key alone.
  const double top = window.place("posts").y;
  window.key("Down");
  EXPECT_EQ(*place, "clubs");
  EXPECT_EQ(window.place("posts").y, top - 40);
}

// A list uses the arrows but has no use for PageDown, so that key goes to the page beside it while
// "books" stays chosen. Down shows that the list has not lost the arrows by this.
TEST(Focus, PageDownAfterAClickInTheSidebarScrollsThePage) {
  Prop<std::string> place{"books"};
  const View page = Scroll(Filled({}, Clear).frame(500, 5000).tag("page"));
  Probe window(
      HStack({List(place.bind(), {Row("books", "Books"), Row("clubs", "Clubs"), Row("last", "Last")}, {.sidebar = true})
                  .frame(200),
              page}));
  const double top = window.place("page").y;
  window.press("Books").key("PageDown");
  EXPECT_EQ(*place, "books");
  EXPECT_LT(window.place("page").y, top);
  window.press("Books").key("Down");
  EXPECT_EQ(*place, "clubs");
}

// The same field comes up in two ways. After a click on Explore its defaultFocus() takes the keys,
// but when the arrows choose that row, the list keeps them.
TEST(Focus, AFieldThatAClickInTheSidebarBringsUpTakesWhatIsTyped) {
  Prop<std::string> place{"books"}, text;
  struct Page {
    Prop<std::string>&place, &text;
    View body() const {
      return If(place == "explore", [this] { return Field(text.bind(), {.hint = "any book"}).defaultFocus(); });
    }
  };
  Probe window(
      HStack({List(place.bind(), {Row("books", "Books"), Row("explore", "Explore"), Row("last", "Last")}).frame(200),
              Page{place, text}}));
  EXPECT_EQ(focused(window.press("Explore")), "any book");
  // The first Down brings up the field. If that took the focus, the second would not reach the
  // list and place would stay "explore".
  window.press("Books").key("Down").key("Down");
  EXPECT_EQ(*place, "last") << "the arrow keys pass by";
}

// The binding works in both directions: setting which moves the focus, and moving the focus by
// opening, counter or typing writes which.
TEST(Focus, BindingsCountersAndOpeningMoveIt) {
  struct Model {
    Prop<std::string> a, b, which;
    Prop<int> asked{0};
  } model;
  struct Page {
    Model* m;
    View body() const {
      // On opening, defaultFocus() wins over the button that stands first. A later change of asked
      // moves the focus to "a", though "b" has it.
      return VStack({Button("before", [] {}),
                     Field(m->a.bind(), {.hint = "a"}).focus(m->which.bind(), "a").focusWhen(m->asked),
                     Field(m->b.bind(), {.hint = "b"}).focus(m->which.bind(), "b").defaultFocus()});
    }
  };
  Probe page(Page{&model});
  EXPECT_EQ(focused(page), "b");
  EXPECT_EQ(*model.which, "b");
  model.asked = 1;
  page.settle();
  EXPECT_EQ(focused(page), "a");
  EXPECT_EQ(*model.which, "a");
  model.which = "b";
  page.settle();
  EXPECT_EQ(focused(page), "b");
  page.type("a", "x");
  EXPECT_EQ(*model.which, "a");
  model.which = "";
  page.settle();
  EXPECT_EQ(focused(page), "");
}

// Down leaves the search only when a find stands below it. Until then the focus stays, and neither
// Scope beside it nor the Note field further down may take it.
TEST(Focus, DownLeadsFromASearchToWhatItHasFound) {
  Prop<std::string> text, note;
  // Exists only while the text is exactly "sea", so "se" has no find.
  const auto found = [&] { return If(*text == "sea", [] { return Button("The Sea", [] {}); }); };
  Probe page(Later{[&] {
    return VStack({HStack({Field(text.bind(), {.hint = "Search", .search = true}), Button("Scope", [] {})}), found(),
                   Field(note.bind(), {.hint = "Note"})});
  }});
  EXPECT_EQ(focused(page.type("Search", "").key("Down")), "Search");
  EXPECT_EQ(focused(page.type("Search", "se").key("Down")), "Search") << "a note is no find";
  EXPECT_EQ(focused(page.type("Search", "sea").key("Down")), "The Sea");
}

// Both fields watch the same counter, but only the arrangement that is shown may answer. The
// window has room for 400 at first, and at 300 only the field of 200 fits.
TEST(Focus, OfTwoArrangementsTheOneInSightTakesIt) {
  Prop<std::string> text;
  Prop<int> asked{0};
  const auto field = [&](const char* name, double width) {
    // name and width are copied, because this inner function is called after field() has returned.
    // text and asked live as long as the test.
    return View(Later{
        [&text, &asked, name, width] { return Field(text.bind(), {.hint = name}).focusWhen(asked).frame(width); }});
  };
  Probe page(FirstThatFits(Axis::horizontal, {field("wide", 400), field("narrow", 200)}));
  asked = 1;
  page.settle();
  EXPECT_EQ(focused(page), "wide");
  page.resize(300, 300);
  // A new number is needed, as setting an equal value changes nothing.
  asked = 2;
  page.settle();
  EXPECT_EQ(focused(page), "narrow");
}

// While the text is empty, a spacer of 100 stands in the row: 300 + 100 and the button are too
// much for 400, so the field of 200 is used. The first letter removes the spacer, the field of 300
// fits, and the second letter has to arrive in that one.
TEST(Focus, WhoTypesGoesOnInTheOtherArrangement) {
  Prop<std::string> text;
  const auto tools = [&text](double width) {
    return HStack({Button("Go", [] {}), Field(text.bind(), {.hint = "Search"}).frame(width),
                   If(text->empty(), [] { return Spacer().frame(100); })});
  };
  Probe page(Later{[&] { return FirstThatFits(Axis::horizontal, {tools(300), tools(200)}); }}, {400, 100});
  const Rect narrow = page.type("Search", "").place("Search");
  page.key("e").key("m");
  EXPECT_NE(page.place("Search").w, narrow.w);
  EXPECT_EQ(*text, "em");
  EXPECT_TRUE(page.find("Search").focused);
}

// After a jump Tab goes on from the part that was scrolled to, not from the button that was
// pressed. So "Edit" follows "To details", although "To about" and "Read" stand between them.
TEST(Focus, GoesOnInThePartOfAPageThatWasJumpedTo) {
  Prop<std::string> to;
  const auto part = [](const char* name, const char* button) {
    return VStack({Text(name).heading(), If(*button, [&] { return Button(button, [] {}); }),
                   Filled({}, Clear).frame(10, 900)})
        .id(name);
  };
  Probe page(
      VStack({Button("To details", [&] { to = "Details"; }), Button("To about", [&] { to = "About"; }),
              Scroll(Axis::vertical, VStack({part("Overview", "Read"), part("About", ""), part("Details", "Edit")}),
                     {.to = to.bind(), .toward = Top})}));
  EXPECT_EQ(focused(page.key("Tab").key("Return").key("Tab")), "Edit");
  // Backwards the usual order holds: from "Edit" to "Read" and then to "To about".
  page.key("Shift+Tab").key("Shift+Tab");
  EXPECT_EQ(focused(page), "To about");
  EXPECT_EQ(focused(page.key("Return").key("Tab")), "Edit") << "after a part without buttons";
}

// At 250 the tools of 300 no longer fit and those of 200 take over with new buttons. Commands is
// the second of them, so a focus that only began again at the first would be noticed.
TEST(Focus, StaysOnTheButtonOfThatNameInTheOtherArrangement) {
  const auto tools = [](double width) {
    return HStack({Button(Icon("plus"), [] {}).label("Import"), Button(Icon("command"), [] {}).label("Commands")})
        .frame(width);
  };
  Probe page(FirstThatFits(Axis::horizontal, {tools(300), tools(200)}), {400, 100});
  page.key("Tab").key("Tab");
  page.resize(250, 100);
  page.settle();
  EXPECT_TRUE(page.find("Commands").focused) << page.dump();
}

// Of two views with the same shortcut the one around the focus wins, and one elsewhere in the page
// is still found, as J is from "left". Items of closed menus count, also in a submenu, but a
// disabled button does not.
TEST(Focus, ShortcutsAreFoundFromTheFocusOutwards) {
  Log log;
  Prop<std::string> text;
  Probe page(VStack({
                        VStack({Text("left").focusable()}).shortcut("Ctrl+D", log("left D")),
                        VStack({Text("right").focusable(), Button("Next", log("next")).shortcut("J")})
                            .shortcut("Ctrl+D", log("right D")),
                        Field(text.bind(), {.hint = "field"}),
                        Button("Locked", log("locked")).shortcut("Ctrl+L").disabled(),
                        Menu("More", {Button("Export", log("export")).shortcut("Ctrl+Shift+E"),
                                      Menu("To", {Button("Reader", log("reader")).shortcut("Ctrl+R")})}),
                        Button("Help", log("help")).shortcut("?"),
                    })
                 .shortcut("Ctrl+Z", log("undo"))
                 .shortcut("Ctrl+N", log("new"))
                 .refresh(log("refresh")));
  struct Case {
    const char *focus, *key;
    Lines expected;
  };
  // The order of the rows for the field matters. At first it leaves Ctrl+Z to the page, but once J
  // has been typed it keeps that key for itself.
  const Case cases[] = {
      {"left", "Ctrl+D", {"left D"}},
      {"right", "Ctrl+D", {"right D"}},
      {"left", "J", {"next"}},
      {"left", "Ctrl+J", {}},
      {"left", "Shift+?", {"help"}},
      {"left", "Ctrl+L", {}},
      {"left", "Ctrl+Shift+E", {"export"}},
      {"left", "Ctrl+R", {"reader"}},
      {"left", "F5", {"refresh"}},
      {"left", "Ctrl+Z", {"undo"}},
      {"field", "Ctrl+Z", {"undo"}},
      {"field", "J", {}},       // typed
      {"field", "Ctrl+Z", {}},  // the field's own
      {"field", "Ctrl+N", {"new"}},
      {"field", "F5", {"refresh"}},
  };
  for (const Case& c : cases) {
    // Sets the focus directly, so a case does not depend on the number of Tabs that lead there.
    page.tree().input().focus(page.find(c.focus).element);
    page.key(c.key);
    EXPECT_EQ(log.take(), c.expected) << c.focus << " " << c.key;
  }
  EXPECT_EQ(*text, "j");
}

// A key goes from the focused view outwards until somebody takes it. Left on the page is therefore
// logged once by "page" and does not reach "all", which wants it too.
TEST(Focus, KeysAreOfferedToTheViewsAroundTheFocus) {
  Log log;
  Prop<std::string> text;
  const auto taking = [&](const char* who, const char* key) {
    return [&log, who, key](const KeyPress& k) {
      // False passes the key on to the next view outwards, and true below ends its way.
      if (k.key != key) return false;
      log.lines.push_back(who + (" " + k.key));
      return true;
    };
  };
  Probe page(VStack({
                        Field(text.bind(), {.hint = "mention", .search = true}).onKey(taking("names", "Down")),
                        Text("page").focusable().onKey(taking("page", "Left")),
                    })
                 .onKey(taking("all", "Left"))
                 .onKey(taking("all", "Escape")));
  // Returns only what this key has logged, as take() empties the log each time.
  const auto press = [&](const char* focus, const char* key) {
    page.tree().input().focus(page.find(focus).element);
    page.key(key);
    return log.take();
  };
  EXPECT_EQ(press("mention", "Down"), Lines{"names Down"});
  EXPECT_EQ(press("mention", "Left"), Lines{}) << "moves in the text, and turns no page";
  // Nothing has been typed, so the search has nothing to clear and lets Escape go outwards.
  EXPECT_EQ(press("mention", "Escape"), Lines{"all Escape"});
  EXPECT_EQ(press("page", "Left"), Lines{"page Left"});
  page.tree().input().focus(nullptr);
  page.key("Left");
  EXPECT_EQ(log.take(), Lines{"all Left"}) << "without a focus";
}

// The field decides first: one with a submit action runs it, one of several lines writes a line
// break, and the plain one leaves Return to the default button Save. A focused button is pressed
// itself, even if it is Cancel.
TEST(Focus, ReturnSubmitsOrPressesTheDefaultButton) {
  Log log;
  Prop<std::string> text;
  Probe page(VStack({
      Field(text.bind(), {.hint = "search", .submit = log("search")}),
      Field(text.bind(), {.hint = "name"}),
      Field(text.bind(), {.hint = "note", .to = 5}),
      Button("Cancel", log("cancel"), ButtonRole::cancel),
      Button("Save", log("save"), ButtonRole::standard),
  }));
  // The first entry is written as a tuple so that the shorter ones after it get its type.
  for (const auto& [focus, key, expected] : {std::tuple{"search", "Return", Lines{"search"}},
                                             {"name", "Return", {"save"}},
                                             {"note", "Return", {}},
                                             {"note", "Ctrl+Return", {"save"}},
                                             {"Cancel", "Return", {"cancel"}}}) {
    page.tree().input().focus(page.find(focus).element);
    page.key(key);
    EXPECT_EQ(log.take(), expected) << focus << " " << key;
  }
  // All three fields share this text. The one line break is from Return in the note, and
  // Ctrl+Return there has added none.
  EXPECT_EQ(*text, "\n");
}

// Nothing here has the focus. An arrow scrolls by 40, End brings the bottom of the page to 700,
// the height of the window, and Home goes back to the start.
TEST(Focus, KeysScrollWhatNobodyElseWants) {
  Probe page(VStack({Text("bar"), Scroll(Filled({}, Clear).frame(10, 5000).tag("page"))}));
  const double top = page.place("page").y;
  page.key("Down");
  EXPECT_EQ(page.place("page").y, top - 40);
  page.key("End");
  EXPECT_EQ(page.place("page").bottom(), 700);
  page.key("Home");
  EXPECT_EQ(page.place("page").y, top);

  // The long content is in the narrow pane of 100, the short text in the wide one. Keys without a
  // focus belong to the wide pane and are not handed on to the side when it cannot scroll.
  Probe panes(HStack({Scroll(Filled({}, Clear).frame(10, 5000).tag("side")).frame(100), Scroll(Text("page"))}));
  panes.key("Down");
  EXPECT_EQ(panes.place("side").y, 0) << "the page has no more to show, and the keys were meant for it";
}
