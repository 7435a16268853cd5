/*
 * Checks how sheets, alerts, popovers and menus open, wait for each other and close. What is open
 * is held by values outside the views: a test sets one and settles the page, or presses something
 * that sets it, and closing from within writes back through the same binding. The tests therefore
 * look at both sides, what the probe's sheet shows and what the value says afterwards. Several
 * share one page whose sheet, alerts and popover can be open in different combinations.
 */
#include "view/present.h"

#include <gtest/gtest.h>

#include "view/input.h"
#include "view/probe.h"

using namespace view;

namespace {

struct Editor {
  Prop<std::string> name{"Ada"};
};
// The editor pointer is both the sheet's content and its switch: a sheet is open while it points
// to something, and closing sets it back to null.
struct Model {
  Prop<std::shared_ptr<Editor>> editor;
  Prop<bool> notify{true};
  int refreshed = 0;
};

// Shares ownership of the editor, so the name it binds to lives as long as this view does. Done
// calls the dismiss action taken while the body is built, so the sheet needs to know nothing of
// the model.
struct EditorSheet {
  std::shared_ptr<Editor> editor;
  View body() const {
    return VStack({Field(editor->name.bind(), {.hint = "Name"}), Text("Hello " + editor->name.get()),
                   Button("Done", dismiss.get())});
  }
};

struct Page {
  Model* model;
  State<int> opened{0};
  View body() const {
    return Menu(Label("More", "ellipsis"),
                {
                    Button(Label("Edit…", "pencil"),
                           [this] {
                             // Kept in the page's own state and shown inside the sheet, which
                             // proves that the sheet's content reads the state of the page that
                             // opened it.
                             opened = opened + 1;
                             model->editor = std::make_shared<Editor>();
                           }),
                    Divider(),
                    Toggle("Notifications", model->notify.bind()),
                    Menu("Send to", {Button("Kitchen Reader", [this] { ++model->refreshed; })}),
                })
        .label("Club actions")
        .sheet(model->editor.bind(), [this](const std::shared_ptr<Editor>& editor) {
          return VStack({Text("Opened " + std::to_string(opened)), EditorSheet{editor}});
        });
  }
};

}  // namespace

TEST(Present, AMenuOpensASheetThatEditsAModelAndClosesItself) {
  Model model;
  Probe page(Page{&model});
  // A divider is listed as a dash, and a submenu by its title alone.
  EXPECT_EQ(page.menu("Club actions").titles(), (std::vector<std::string>{"Edit…", "-", "Notifications", "Send to"}));
  page.menu("Club actions").press("Edit…");
  ASSERT_TRUE(page.hasSheet());
  EXPECT_TRUE(page.sheet().has("Opened 1")) << page.sheet().dump();
  page.sheet().type("Name", "Grace");
  EXPECT_EQ(model.editor->name.get(), "Grace");
  EXPECT_TRUE(page.sheet().has("Hello Grace"));
  page.sheet().press("Done");
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(model.editor.get(), nullptr);

  page.menu("Club actions").press("Notifications");
  EXPECT_FALSE(model.notify);
  page.menu("Club actions").menu("Send to").press("Kitchen Reader");
  EXPECT_EQ(model.refreshed, 1);
}

TEST(Present, WhatIsMadeDuringLayoutComesToRest) {
  Prop<double> part{0.25};
  struct Bar {
    Prop<double>* part;
    // The text is chosen from a size known only during layout, so a resize has to lead to a new
    // text within the same pass to rest: 600 is below 900 and gives narrow.
    View body() const {
      return VStack({ProgressBar(part->get()), Geometry([](Size s) { return Text(s.w >= 900 ? "wide" : "narrow"); })});
    }
  };
  Probe page(Bar{&part});
  EXPECT_TRUE(page.has("wide"));
  page.resize(600, 700);
  EXPECT_TRUE(page.has("narrow")) << page.dump();
}

namespace {

// The flags say what is open and the counters how often an action ran. The form sheet and the
// failed alert hang on the page, while the inner alert hangs on the sheet's content, and this
// decides which of them outlasts the sheet.
struct Window {
  Prop<bool> form{false}, failed{false}, tip{false}, inner{false};
  Prop<std::string> note;
  int closed = 0, discarded = 0, retried = 0;

  struct Content {
    Window* w;
    View body() const {
      return VStack({Button("Tip", [w = w] { w->tip = true; })
                         .popover(w->tip.bind(),
                                  [w = w] { return List(w->note.bind(), {Row("a", "First"), Row("b", "Second")}); })})
          .sheet(w->form.bind(),
                 [w = w] {
                   // The closures copy the pointer to the window rather than capture the Content
                   // that makes them, so they do not depend on how long that view lives. The guard
                   // holds only while the note has text; an empty one lets the sheet close
                   // unasked.
                   return VStack({Field(w->note.bind(), {.hint = "Note"}), Button("Ask", [w] { w->inner = true; })})
                       .alert(w->inner.bind(), [] { return Alert{.title = "Within"}; })
                       .guardInput(!w->note->empty(), [w] { ++w->discarded; });
                 },
                 {.onClose = [w = w] { ++w->closed; }})
          .alert(w->failed.bind(), [w = w] {
            return Alert{.title = "Could not save",
                         .message = "The disk is full.",
                         .buttons = {{"Try Again", [w] { ++w->retried; }}}};
          });
    }
  };
};

}  // namespace

TEST(Present, ASheetWithInputAsksBeforeItCloses) {
  Window w;
  Probe page(Window::Content{&w});
  w.form = true;
  page.settle();
  EXPECT_TRUE(page.sheet().find("Note").focused);
  page.close();
  EXPECT_FALSE(page.hasSheet()) << "nothing to lose";
  w.form = true;
  page.settle();
  page.sheet().type("Note", "Ah!");
  page.close();
  EXPECT_TRUE(page.sheet().has("Discard your changes?")) << page.sheet().dump();
  page.sheet().press("Cancel");
  EXPECT_TRUE(page.sheet().has("Note"));
  EXPECT_EQ(w.discarded, 0);
  // Escape has to raise the same question as closing the window did.
  page.sheet().key("Escape");
  page.sheet().press("Discard Changes");
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(w.discarded, 1);
  // One for the close with an empty note and one for the discard; the cancelled attempt adds none.
  EXPECT_EQ(w.closed, 2);
}

TEST(Present, DiscardingClosesASheetAsItsPageSaysByThen) {
  Prop<bool> form{true};
  Prop<int> page_now{1};
  int closed_by = 0;
  Probe page(Later{[&] {
    // The setter copies the page number when the view is built. The question is asked while that
    // is 1, the page is built again with 2, and only then is the discard pressed, so 2 shows that
    // the newest setter was called.
    const Binding<bool> shown{[&] { return form.get(); },
                              [&, now = *page_now](bool on) { closed_by = now, form = on; }};
    return Text("page").sheet(shown, [] { return Text("Typed").guardInput(true); });
  }});
  page.close();
  page_now = 2;
  page.settle();
  page.sheet().press("Discard Changes");
  EXPECT_EQ(closed_by, 2);
  EXPECT_FALSE(page.hasSheet());
}

TEST(Present, WhatIsClosedTogetherStaysClosed) {
  Window w;
  Probe page(Window::Content{&w});
  w.form = true;
  page.settle();
  w.failed = true;
  page.settle();
  ASSERT_TRUE(page.sheet().has("Could not save"));
  // Both flags fall before a single settle, so neither may come back when the other goes. Below,
  // only the form falls and the alert has to stay.
  w.form = false;
  w.failed = false;
  page.settle();
  EXPECT_FALSE(page.hasSheet()) << page.sheet().dump();
  w.form = true;
  page.settle();
  w.failed = true;
  page.settle();
  w.form = false;
  page.settle();
  EXPECT_TRUE(page.sheet().has("Could not save")) << "it was not closed";
}

TEST(Present, APopoverThatChangesWhileItGivesWayToAQuestionGoes) {
  Prop<bool> form{true}, help{true};
  Prop<int> ticks{0};
  const auto clock = [&] { return Text("Tick " + std::to_string(ticks)); };
  Probe page(Text("page").sheet(
      form.bind(), [&] { return VStack({Text("Typed").guardInput(true), Text("Help").popover(help.bind(), clock)}); }));
  ASSERT_TRUE(page.sheet().has("Tick 0"));
  // Left unsettled on purpose: the popover's content is still out of date when the question takes
  // its place.
  ticks = 1;
  page.tree().presenter().wantsToClose();  // the window's close button
  page.settle();
  EXPECT_FALSE(help);
  EXPECT_TRUE(page.sheet().has("Discard your changes?"));
}

TEST(Present, ASheetThatHasToStayOpenIsClosedOnlyByItself) {
  Prop<bool> shown{true}, busy{true};
  struct Busy {
    Prop<bool>*shown, *busy;
    View body() const {
      // Sets the flag directly instead of asking to close, which is why it works while keepOpen
      // holds off the close button and Escape.
      return Button("Finish", [this] { *shown = false; }).keepOpen(*busy);
    }
  };
  Probe page(Text("page").sheet(shown.bind(), [&] { return Busy{&shown, &busy}; }));
  page.close().sheet().key("Escape");
  EXPECT_TRUE(shown);
  busy = false;
  page.settle();
  page.close();
  EXPECT_FALSE(shown);
  shown = true, busy = true;
  page.settle();
  page.sheet().press("Finish");
  EXPECT_FALSE(page.hasSheet());
}

TEST(Present, WhatTheWindowAsksStandsAboveAnOpenSheetAndOutlastsIt) {
  Window w;
  Probe page(Window::Content{&w});
  w.form = true;
  page.settle();
  w.failed = true;
  page.settle();
  EXPECT_TRUE(page.sheet().has("Could not save"));
  w.form = false;
  page.settle();
  ASSERT_TRUE(page.hasSheet());
  EXPECT_TRUE(page.sheet().has("Could not save"));
  // Return chooses Try Again, the one button the alert was given, and the alert closes with it.
  page.sheet().key("Return");
  EXPECT_EQ(w.retried, 1);
  EXPECT_FALSE(page.hasSheet());

  w.form = true;
  page.settle();
  page.sheet().press("Ask");
  EXPECT_TRUE(page.sheet().has("Within"));
  w.form = false;
  page.settle();
  EXPECT_FALSE(page.hasSheet()) << "an alert of the sheet itself goes with it";
}

TEST(Present, AlertsWaitForEachOther) {
  Prop<bool> shown[4];
  View all = Text("page");
  for (int i = 0; i < 4; ++i) all = all.alert(shown[i].bind(), [i] { return Alert{.title = std::to_string(i)}; });
  Probe page(all);
  // Settling after each flag fixes the order of arrival as 2, 3, 1, 0. Alert 1 is withdrawn before
  // its turn, which leaves 2, 3, 0 to be answered.
  for (const int i : {2, 3, 1, 0}) shown[i] = true, page.settle();
  shown[1] = false;  // has been seen to meanwhile
  page.settle();
  for (const char* title : {"2", "3", "0"}) {
    ASSERT_TRUE(page.sheet().has(title)) << page.sheet().dump();
    page.sheet().press("OK");
  }
  EXPECT_FALSE(page.hasSheet());
}

TEST(Present, APopoverTakesTheArrowKeysAndGivesWay) {
  Window w;
  Probe page(Window::Content{&w});
  page.press("Tip");
  // The first Down selects row a and the second row b, and the selection is written to the note.
  page.sheet().key("Down").key("Down");
  EXPECT_EQ(*w.note, "b");
  w.form = true;
  page.settle();
  EXPECT_FALSE(w.tip);
  EXPECT_TRUE(page.sheet().has("Ask"));
}

TEST(Present, AnAlertTakesOneAnswer) {
  Prop<bool> asks{true};
  int removed = 0;
  const auto question = [&] { return Alert{"Remove it?", "", {{"Remove", [&] { ++removed; }}}}; };
  Probe page(Text("page").alert(asks.bind(), question));
  for (int rounds = 1; rounds < 3; ++rounds) {
    // Looked up anew in each round and used only before the settle, since the button goes away
    // with its alert. The second press meets an alert already answered and must not count, so
    // removed equals the number of rounds.
    Element& remove = *page.sheet().find("Remove").element;
    for (int clicks = 0; clicks < 2; ++clicks) remove.tree.input().press(remove);  // while the program is busy
    page.settle();
    EXPECT_EQ(removed, rounds);
    EXPECT_FALSE(page.hasSheet());
    asks = true;
    page.settle();
  }
}

TEST(Present, AlertsOfferAWayOut) {
  struct Case {
    std::vector<AlertButton> buttons;
    std::vector<std::string> shown;
    const char *after_return, *after_escape;
  };
  std::string done;
  const auto does = [&](const char* what) { return [&done, what] { done = what; }; };
  // With no buttons, OK is supplied; a lone button without an action stands alone. A button with
  // an action gets a Cancel before it unless a cancel button is given. Return runs create and save
  // but not the destructive delete, and Escape runs only the action of a cancel button, here
  // later.
  const Case cases[] = {
      {{}, {"OK"}, "", ""},
      {{{"Got It"}}, {"Got It"}, "", ""},
      {{{"Create", does("create")}}, {"Cancel", "Create"}, "create", ""},
      {{{"Delete", does("delete"), ButtonRole::destructive}}, {"Cancel", "Delete"}, "", ""},
      {{{"Save", does("save"), ButtonRole::standard}, {"Later", does("later"), ButtonRole::cancel}},
       {"Later", "Save"},
       "save",
       "later"},
  };
  for (const Case& c : cases)
    for (const bool escape : {false, true}) {
      // A key closes the alert, so each case gets a fresh page for Return and another for Escape.
      Prop<bool> shown{true};
      Probe page(Text("page").alert(shown.bind(), [&] { return Alert{.title = "Title", .buttons = c.buttons}; }));
      std::vector<std::string> names;
      for (const Spoken& s : page.sheet().find("Title").children)
        if (s.role == Role::button) names.push_back(s.label);
      EXPECT_EQ(names, c.shown) << page.sheet().dump();
      done.clear();
      page.sheet().key(escape ? "Escape" : "Return");
      EXPECT_EQ(done, escape ? c.after_escape : c.after_return) << c.shown.back();
    }
}

TEST(Present, WhatAViewDoesNotDescribeAnyMoreCloses) {
  struct Page {
    Prop<bool>&has, &shown;
    View body() const {
      const View page = Text("Page");
      return has ? page.sheet(shown.bind(), [] { return Text("Sheet"); }) : page;
    }
  };
  Prop<bool> has{true}, shown{true};
  Probe page(Page{has, shown});
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(page.hasSheet());
    // Only the description of the sheet goes; shown stays true, which is why the sheet is back
    // once has is true again. Escape, in contrast, writes false to shown.
    has = false, page.settle();
    EXPECT_FALSE(page.hasSheet());
    has = true, page.settle();
  }
  page.sheet().key("Escape");
  EXPECT_FALSE(shown);
}
