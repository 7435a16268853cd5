/*
 * Checks when a view is evaluated again and where its State lives, with a small counter over a
 * shared model. The view counts its evaluations through a pointer, and the tests compare that
 * number and the labels after presses, changes of the model and a new order of a list.
 */
#include <gtest/gtest.h>

#include "view/probe.h"

using namespace view;

namespace {

struct Model {
  Prop<int> total{0};
  Prop<std::string> name{"Ada"};
};

struct Counter {
  Model* model;
  // Lies outside the view, since body() is const and several counters may share one tally.
  int* evaluations;
  State<int> count{0};
  View body() const {
    ++*evaluations;
    return HStack({
        Text("Count " + std::to_string(count)).font(Title),
        Text("Total " + std::to_string(model->total)),
        Button("Add",
               [this] {
                 count = count + 1;
                 model->total = model->total + 1;
               }),
        Button("Locked", [] {}).disabled(),
    });
  }
};

}  // namespace

// One evaluation at the start and one for each press make 3, although a press sets two values.
TEST(Counter, APressChangesStateAndModelWithOneEvaluation) {
  Model model;
  int evaluations = 0;
  Probe page(Counter{&model, &evaluations});
  EXPECT_EQ(evaluations, 1);
  page.press("Add").press("Add");
  EXPECT_TRUE(page.has("Count 2")) << page.dump();
  EXPECT_TRUE(page.has("Total 2"));
  EXPECT_EQ(evaluations, 3);

  model.name = "Grace";  // nobody read it
  model.total = 2;       // equal
  page.settle();
  EXPECT_EQ(evaluations, 3);
  EXPECT_THROW(page.press("Locked"), std::runtime_error);
}

// The same View stands in the page twice, and a press in one place must leave the other at 0.
TEST(Counter, TwoPlacesOfOneViewCountForThemselves) {
  Model model;
  int evaluations = 0;
  const View counter = Counter{&model, &evaluations};
  Probe page(VStack({counter, counter}));
  page.press("Add");
  EXPECT_EQ(page.all("Count 1").size(), 1u) << page.dump();
  EXPECT_EQ(page.all("Count 0").size(), 1u);
}

// "a" moves from the first place to the third and keeps its 1. If State followed the place, "c"
// would take it over.
TEST(Counter, StateFollowsTheId) {
  Model model;
  int evaluations = 0;
  Prop<std::vector<std::string>> names{{"a", "b", "c"}};
  struct List {
    Model* model;
    int* evaluations;
    Prop<std::vector<std::string>>* names;
    View body() const {
      return VStack({ForEach(names->get(), [&](const std::string& name) {
        return View(Counter{model, evaluations}).id(name).tag(name).role(Role::group);
      })});
    }
  };
  Probe page(List{&model, &evaluations, &names});
  page.press("Add");  // that of "a"
  names = {"c", "x", "a"};
  page.settle();
  // Two texts and two buttons, which the indexes below rely on.
  ASSERT_EQ(page.find("a").children.size(), 4u) << page.dump();
  EXPECT_EQ(page.find("a").children[0].label, "Count 1");
  EXPECT_EQ(page.find("c").children[0].label, "Count 0");
}
