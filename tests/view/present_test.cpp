/*
 * Drives a page with a menu and a sheet from the model's side and the user's side at once.
 * Choosing Edit… puts an editor into the model, which opens the sheet; typing changes that editor,
 * and Done empties the pointer again. A second test checks that a view made from its own size
 * follows a resize.
 */
#include <gtest/gtest.h>

#include "view/probe.h"

using namespace view;

namespace {

struct Editor {
  Prop<std::string> name{"Ada"};
};
// A null editor means no sheet, so opening and closing need no flag of their own.
struct Model {
  Prop<std::shared_ptr<Editor>> editor;
  Prop<bool> notify{true};
  int refreshed = 0;
};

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
                             // The count belongs to the page but is shown in the sheet, so the
                             // test sees state carried across.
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
  EXPECT_EQ(page.menu("Club actions").titles(), (std::vector<std::string>{"Edit…", "-", "Notifications", "Send to"}));
  page.menu("Club actions").press("Edit…");
  ASSERT_TRUE(page.hasSheet());
  EXPECT_TRUE(page.sheet().has("Opened 1")) << page.sheet().dump();
  page.sheet().type("Name", "Grace");
  EXPECT_EQ(model.editor->name.get(), "Grace");
  EXPECT_TRUE(page.sheet().has("Hello Grace"));
  page.sheet().press("Done");
  EXPECT_FALSE(page.hasSheet());
  // Dismissing wrote null through the binding, so the sheet did not merely vanish from the screen.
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
    View body() const {
      // At 600 the width is below 900, so the text must change as a result of layout alone.
      return VStack({ProgressBar(part->get()), Geometry([](Size s) { return Text(s.w >= 900 ? "wide" : "narrow"); })});
    }
  };
  Probe page(Bar{&part});
  EXPECT_TRUE(page.has("wide"));
  page.resize(600, 700);
  EXPECT_TRUE(page.has("narrow")) << page.dump();
}
